#include "print_server/server_status.h"

#include "platform/connection.h"

#include <algorithm>

namespace tanvoro {

namespace {

using namespace std::chrono;

const std::vector<Timezone> usual_zones = {
    {"Honolulu", 600, false},
    {"Los Angeles", 480, true},
    {"Denver", 420, true},
    {"Phoenix", 420, false},
    {"Chicago", 360, true},
    {"New York", 300, true},
    {"UTC", 0, false},
    {"London", 0, true},
    {"Berlin, Paris, Rome", -60, true},
    {"Athens, Kiev", -120, true},
    {"Delhi", -330, false},
    {"Tokyo, Seoul", -540, false},
    {"Sydney", -600, true},
};

const std::vector<std::string> os_locales = {"de_DE", "en_GB", "en_US", "fr_FR", "ja_JP"};

char *text_of(const std::string &text) {
    return const_cast<char *>(text.c_str());
}

} // namespace

ServerStatus::ServerStatus(Server &server, Attributes &attributes, Jobs &jobs)
    : server_(server), attributes_(attributes), jobs_(jobs), rips_{{0, "RIP A"}}, zones_(usual_zones),
      zone_("UTC") {
    for (const char *key : {"RM4_SERVER", "smb_server_name", "dnsresolver_dns_hostname"})
        attributes_.add(0, {key, "network", "server", TANVORO_ATTR_TYPE_STRING, "print-server"});
    known_name_ = name();
    attributes_.listen([this] {
        if (std::exchange(known_name_, name()) != known_name_) server_.broadcast({.code = message_server_info});
    });
    jobs_.listen([this](JobNews news, const JobPointer &job) {
        server_.broadcast({.code = message_server_info}); // their data takes room on the disk
        if (news == JobNews::Printed) report("printed job " + job->id);
    });
    serve_status();
    serve_clock();
    serve_timezones();
    serve_region();
    serve_control();
}

void ServerStatus::serve(const char *name, Procedure procedure) {
    server_.serve(name, [procedure = std::move(procedure)](Call &call) {
        procedure(call);
        return TANVORO_RESULT_OK;
    });
}

// ---- Changes

void ServerStatus::connect_rip(int32_t index, const std::string &name) {
    const auto lock = server_.lock();
    rips_[index] = name;
    server_.broadcast({.code = message_rip, .arg2 = 1, .arg3 = index, .data = name});
}

void ServerStatus::disconnect_rip(int32_t index) {
    const auto lock = server_.lock();
    const auto rip = rips_.extract(index);
    if (!rip.empty()) server_.broadcast({.code = message_rip, .arg2 = -1, .arg3 = index, .data = rip.mapped()});
}

void ServerStatus::set_disk(int64_t free, int64_t total) {
    const auto lock = server_.lock();
    disk_ = {free, total};
    server_.broadcast({.code = message_server_info});
}

void ServerStatus::erase(bool finished) {
    server_.broadcast({.code = message_secure_erase, .arg1 = finished ? 2 : 1});
}

void ServerStatus::report(const std::string &text, int32_t number) {
    const auto lock = server_.lock();
    status_.insert(status_.begin(), {tanvoro_core_time(nullptr), number, text});
    server_.broadcast({.code = message_server_status, .arg3 = number, .data = text});
}

void ServerStatus::offer(std::vector<Timezone> zones) {
    const auto lock = server_.lock();
    zones_ = std::move(zones);
}

// ---- Status

int64_t ServerStatus::disk_free() const {
    int64_t free = disk_.free;
    for (const JobPointer &job : jobs_.all()) free -= std::atoll((*job)["size"].c_str());
    return free;
}

void ServerStatus::tell_info(Call &call) const {
    const std::string name = this->name();
    TanvoroServerInfo info{};
    info.str_1 = text_of(name);
    info.disk_free_kb = static_cast<int32_t>(disk_free() / 1024);
    info.disk_total_kb = static_cast<int32_t>(disk_.total / 1024);
    info.int_3 = static_cast<int32_t>(rips_.size());
    info.int64_1 = memory_.free;
    info.int64_2 = memory_.total;
    call.set("info", info);
}

void ServerStatus::tell_status(Call &call) const {
    std::vector<TanvoroServerStatusInfo> entries(status_.size());
    for (size_t i = entries.size(); i-- > 0;) {
        entries[i].int64_1 = status_[i].time;
        entries[i].int_1 = status_[i].number;
        entries[i].str_1 = text_of(status_[i].text);
        entries[i].next = i + 1 < entries.size() ? &entries[i + 1] : nullptr;
    }
    TanvoroServerStatusEvent status{};
    status.int_1 = static_cast<int32_t>(entries.size());
    status.status_info = entries.empty() ? nullptr : entries.data();
    call.set("status", status);
}

void ServerStatus::serve_status() {
    serve("SERVER_getInfo", [this](Call &call) { tell_info(call); });
    serve("SERVER_getNumRips", [this](Call &call) { call.set("num_rips", rips_.size()); });
    serve("SERVER_getRipInfo", [this](Call &call) {
        const auto rip = rips_.find(static_cast<int32_t>(call.number("rip_index")));
        if (rip == rips_.end()) throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
        TanvoroRipInfo info{};
        info.rip_index = rip->first;
        info.state = TANVORO_RIP_STATE_ONLINE;
        info.name = text_of(rip->second);
        call.set("info", info);
    });
    serve("SERVER_getCurrentStatusEvents", [this](Call &call) { tell_status(call); });

    serve("SERVER_getProductID", [](Call &call) { call.set("product_id", "Kyrel print server"); });
    serve("SERVER_getSerialString", [](Call &call) { call.set("serial_string", "KY-0001"); });
    serve("SERVER_getTanvoroSupportLevel", [](Call &call) { call.set("support_string", "1.30"); });

    serve("SERVER_getDiskInfo", [this](Call &call) {
        call.set("disk_free", disk_free());
        call.set("disk_total", disk_.total);
    });
    serve("SERVER_reportDiskAvailableInfo",
          [this](Call &call) { set_disk(call.number("available"), call.number("total")); });
    serve("SERVER_reportMemoryAvailableInfo", [this](Call &call) {
        memory_ = {call.number("available"), call.number("total")};
    });
}

// ---- Clock

namespace {

/// Throws the refusal of a date that does not exist.
sys_days date_of(const Call &call) {
    const int64_t two_digits = call.number("year");
    if (two_digits < 0 || two_digits > 99) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    const year_month_day date(year(static_cast<int>(two_digits + (two_digits >= 70 ? 1900 : 2000))),
                              month(static_cast<unsigned>(call.number("month"))),
                              day(static_cast<unsigned>(call.number("day"))));
    if (!date.ok()) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return date;
}

seconds time_of(const Call &call) {
    const int64_t hour = call.number("hour"), minute = call.number("minute");
    if (hour < 0 || hour > 23 || minute < 0 || minute > 59) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return hours(hour) + minutes(minute);
}

} // namespace

/// The server's clock shows the time of its zone.
sys_seconds ServerStatus::local_time() const {
    const auto zone = std::ranges::find(zones_, zone_, &Timezone::tag);
    const minutes offset(zone == zones_.end() ? 0 : zone->offset);
    return sys_seconds(seconds(tanvoro_core_time(nullptr))) + clock_shift_ - offset + hours(daylight_saving_);
}

void ServerStatus::serve_clock() {
    serve("SERVER_getSystemDate", [this](Call &call) {
        const year_month_day date(floor<days>(local_time()));
        call.set("month", static_cast<unsigned>(date.month()));
        call.set("day", static_cast<unsigned>(date.day()));
        call.set("year", static_cast<int>(date.year()) % 100);
    });
    serve("SERVER_setSystemDate",
          [this](Call &call) { clock_shift_ += date_of(call) - floor<days>(local_time()); });
    for (const char *name : {"SERVER_getSystemTime", "SERVER_getSystemTimeEx"})
        serve(name, [this](Call &call) {
            const sys_seconds now = local_time();
            const hh_mm_ss time(now - floor<days>(now));
            call.set("hour", time.hours().count());
            call.set("minute", time.minutes().count());
            if (call.procedure() == &SERVER_getSystemTimeEx_procedure) call.set("second", time.seconds().count());
        });
    serve("SERVER_setSystemTime", [this](Call &call) {
        const sys_seconds now = local_time();
        clock_shift_ += time_of(call) - (now - floor<days>(now));
    });
}

void ServerStatus::serve_timezones() {
    serve("SERVER_getSystemTimezoneList", [this](Call &call) {
        std::vector<std::string> tags;
        std::vector<uint8_t> daylight_saving;
        std::vector<int32_t> offsets;
        for (const Timezone &zone : zones_) {
            tags.push_back(zone.tag);
            daylight_saving.push_back(zone.daylight_saving);
            offsets.push_back(zone.offset);
        }
        call.set("tags", tags);
        call.set("dst_option", daylight_saving);
        call.set("offsets", offsets);
    });
    serve("SERVER_getSystemTimezone", [this](Call &call) {
        call.set("tag", zone_);
        call.set("dst", daylight_saving_);
    });
    serve("SERVER_setSystemTimezone", [this](Call &call) {
        const auto zone = std::ranges::find(zones_, call.text("tag"), &Timezone::tag);
        if (zone == zones_.end()) throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
        const bool daylight_saving = call.number("dst") != 0;
        if (daylight_saving && !zone->daylight_saving) throw Refusal{TANVORO_RESULT_BAD_PARAM};
        zone_ = zone->tag;
        daylight_saving_ = daylight_saving;
    });
}

// ---- Region

void ServerStatus::serve_region() {
    serve("SERVER_getSystemLocale", [this](Call &call) { call.set("server_locale", region_.locale); });
    serve("SERVER_setSystemLocale", [this](Call &call) { region_.locale = call.text("server_locale"); });
    serve("SERVER_getOSLocales", [](Call &call) { call.set("os_locales", os_locales); });

    const auto set_locales = [this](Call &call) {
        if (!std::ranges::count(os_locales, call.text("os_locale"))) throw Refusal{TANVORO_RESULT_VALUE_NOT_FOUND};
        region_.locale = call.text("kyrel_locale");
        region_.os_locale = call.text("os_locale");
    };
    const auto tell_locales = [this](Call &call) {
        call.set("kyrel_locale", region_.locale);
        call.set("os_locale", region_.os_locale);
    };
    const auto restart_if_asked = [this](Call &call) {
        if (call.number("restart") != 0) go_away(Milliseconds(0), false);
    };
    serve("SERVER_getSystemLocale2", tell_locales);
    serve("SERVER_setSystemLocale2", set_locales);
    serve("SERVER_setSystemLocale3", [=](Call &call) {
        set_locales(call);
        restart_if_asked(call);
    });
    serve("SERVER_getSystemLocale4", [=, this](Call &call) {
        tell_locales(call);
        call.set("date_format", region_.date_format);
        call.set("number_format", region_.number_format);
        call.set("measurement_unit", region_.unit);
        call.set("default_paper_size", region_.paper);
    });
    serve("SERVER_setSystemLocale4", [=, this](Call &call) {
        set_locales(call);
        region_.date_format = static_cast<TanvoroDateFormat>(call.number("date_format"));
        region_.number_format = static_cast<TanvoroNumberFormat>(call.number("number_format"));
        region_.unit = static_cast<TanvoroMeasurementUnit>(call.number("measurement_unit"));
        region_.paper = static_cast<TanvoroMeasurementUnit>(call.number("default_paper_size"));
        restart_if_asked(call);
    });
}

// ---- Control

/// Cuts all links a moment after the answer. After a restart clients can come back at once.
void ServerStatus::go_away(Milliseconds delay, bool for_good) {
    constexpr Milliseconds moment(50);
    server_.after(delay + moment, [this, for_good] {
        if (for_good) server_.welcome({.refusal = open_refused});
        server_.cut();
    });
}

void ServerStatus::serve_control() {
    const auto serve_user = [this](const char *name, Procedure procedure) {
        serve(name, [this, procedure = std::move(procedure)](Call &call) {
            if (!server_.accounts.verify(call.text("username"), call.text("password")))
                throw Refusal{TANVORO_RESULT_ACCESS_DENIED};
            procedure(call);
        });
    };
    for (const char *name : {"SERVER_restart", "SERVER_reboot"})
        serve_user(name, [this](Call &) { go_away(Milliseconds(0), false); });
    serve_user("SERVER_waitAndRestart",
               [this](Call &call) { go_away(seconds(std::max<int64_t>(call.number("delay_seconds"), 0)), false); });
    serve_user("SERVER_shutdown", [this](Call &) { go_away(Milliseconds(0), true); });
    serve_user("SERVER_clear", [this](Call &) {
        for (const JobPointer &job : jobs_.all()) jobs_.perform(TANVORO_JOBACTION_DELETE, job->id);
    });
    serve_user("SERVER_restoreDefaults", [this](Call &) {
        region_ = {};
        zone_ = "UTC";
        daylight_saving_ = false;
    });
}

} // namespace tanvoro
