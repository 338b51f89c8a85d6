#include "print_server/dev.h"

#include <algorithm>

namespace tanvoro {

namespace {

/// The pages that the server has of its own.
constexpr struct {
    TanvoroPage page;
    const char *key;
} pages[] = {
    {TANVORO_PS_TEST_PAGE, "PSTESTPAGE"}, {TANVORO_CONFIG_PAGE, "CONFIGTITLE"}, {TANVORO_JOB_LOG, "JOBLOGTITLE"}};
constexpr char page_bits[] = "13"; // the same as a feature

std::string key_of(const Call &call) {
    const auto *found = std::ranges::find(pages, call.number("page"), [](const auto &page) { return page.page; });
    if (found == std::end(pages)) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return found->key;
}

/// The text of the last event of a kind.
std::string message_of(const Device &device, TanvoroDeviceEventID event) {
    std::string text;
    for (const auto &[id, message] : device.events)
        if (id == event) text = message;
    return text;
}

/// A device's trays in one of the two forms, whose alignment values have different types.
template <class TrayInfo>
void tell_trays(Call &call, const Device &device) {
    using Value = decltype(TrayInfo::align_1);
    std::vector<RecordOwner<TrayInfo>> trays;
    std::vector<const TrayInfo *> records;
    for (const Tray &tray : device.trays) {
        std::vector<char *> sizes;
        for (const std::string &size : tray.page_sizes) sizes.push_back(const_cast<char *>(size.c_str()));
        TrayInfo info{};
        info.str_1 = const_cast<char *>(tray.name.c_str());
        info.strings_1 = sizes.data();
        info.num_entries = static_cast<int32_t>(sizes.size());
        Value *const places[] = {&info.align_1, &info.align_2, &info.align_3,
                                 &info.align_4, &info.align_5, &info.align_6};
        for (size_t i = 0; i < tray.alignment.size(); i++) *places[i] = static_cast<Value>(tray.alignment[i]);
        trays.emplace_back(copy_record(&info));
        records.push_back(trays.back().get());
    }
    call.set("tray_info", records);
}

} // namespace

Devices::Devices(Server &server, Jobs &jobs) : server_(server), jobs_(jobs) {
    server.features.set("LCDPages", page_bits);
    add({.name = "engine0", .title = "Print engine", .trays = {{"Tray 1", {"A4", "A3"}}, {"Tray 2", {"A4"}}}});
    serve_lists();
    serve_reports();
    serve_engine();
    serve_pages();
    serve_alignment();
    jobs.listen([this](JobNews news, const JobPointer &job) { report_printing(news, *job); });
    jobs.print_when([this](const Job &job) {
        const Device *device = printer_of(job);
        return !device || !device->paused;
    });
}

void Devices::add(Device device) {
    const auto lock = server_.lock();
    devices_.push_back(std::move(device));
}

Device Devices::operator[](int32_t index) const {
    const auto lock = server_.lock();
    return devices_.at(static_cast<size_t>(index));
}

Device &Devices::find(int64_t index) {
    if (index < 0 || index >= std::ssize(devices_)) throw Refusal{TANVORO_RESULT_BAD_DEVICE_INDEX};
    return devices_[static_cast<size_t>(index)];
}

const Device *Devices::printer_of(const Job &job) const {
    const int32_t index = std::atoi(job["device index"].c_str());
    return index < 0 || index >= std::ssize(devices_) ? nullptr : &devices_[static_cast<size_t>(index)];
}

void Devices::report(int32_t device, TanvoroDeviceEventID event, const std::string &text) {
    const auto lock = server_.lock();
    take_back(device, event);
    find(device).events.emplace_back(event, text);
    server_.broadcast({.code = message_device, .arg2 = event, .arg3 = device, .data = text});
}

void Devices::take_back(int32_t device, TanvoroDeviceEventID event) {
    const auto lock = server_.lock();
    std::erase_if(find(device).events, [&](const auto &entry) { return entry.first == event; });
}

/// A device reports that it prints for as long as it has a job to print.
void Devices::report_printing(JobNews news, const Job &job) {
    const Device *printer = printer_of(job);
    if (!printer) return;
    const auto device = static_cast<int32_t>(printer - devices_.data());
    const auto prints = [&](const Job &other) {
        return other["is printing?"] == "yes" && printer_of(other) == printer;
    };
    const bool reports_printing = std::ranges::any_of(
        printer->events, [](const auto &entry) { return entry.first == TANVORO_EVENT_DEVICE_PRINTING; });
    if (news != JobNews::Deleted && prints(job))
        report(device, TANVORO_EVENT_DEVICE_PRINTING, job["title"]);
    else if (reports_printing &&
             std::ranges::none_of(jobs_.all(), [&](const auto &other) { return prints(*other); }))
        take_back(device, TANVORO_EVENT_DEVICE_PRINTING);
}

void Devices::serve_lists() {
    server_.serve("DEV_getNumDevices", [this](Call &) { return static_cast<int32_t>(devices_.size()); });
    const auto serve_names = [this](const char *procedure, std::string Device::*name) {
        server_.serve(procedure, [this, name](Call &call) {
            std::vector<std::string> names;
            for (const Device &device : devices_) names.push_back(device.*name);
            call.set("names", names);
        });
    };
    serve_names("DEV_getDeviceNameList", &Device::name);
    serve_names("DEV_getPrettyDeviceNameList", &Device::title);
    server_.serve("DEV_getInfo", [this](Call &call) {
        const Device &device = of(call);
        TanvoroDeviceInfo info{};
        info.int_1 = device.paused ? TANVORO_DEVICE_STATE_OFFLINE : TANVORO_DEVICE_STATE_ONLINE;
        info.str_1 = const_cast<char *>(device.name.c_str());
        info.str_2 = const_cast<char *>(device.title.c_str());
        call.set("info", info);
    });
    server_.serve("DEV_getDeviceAttributes", [this](Call &call) {
        const Device &device = of(call);
        AttributeList attributes;
        attributes.add("name", device.name.c_str()).add("sample print", device.sample_print ? "yes" : "no");
        call.set("attrs", *attributes.get());
    });
    server_.serve("DEV_getTrayInfo", [this](Call &call) { tell_trays<TanvoroTrayInfo>(call, of(call)); });
    server_.serve("DEV_getFineAlignTrayInfo",
                  [this](Call &call) { tell_trays<TanvoroFineAlignTrayInfo>(call, of(call)); });
}

void Devices::serve_reports() {
    server_.serve("DEV_getDeviceEventDescription",
                  [](Call &call) { call.set("description", "Device event " + std::to_string(call.number("id"))); });
    server_.serve("DEV_getCurrentEvents", [this](Call &call) {
        std::vector<TanvoroDeviceEventID> events;
        std::vector<std::string> messages;
        for (const auto &[event, message] : of(call).events) {
            events.push_back(event);
            messages.push_back(message);
        }
        call.set("events", events);
        call.set("messages", messages);
    });
    server_.serve("DEV_getMessages", [this](Call &call) {
        call.set("status_message", message_of(of(call), TANVORO_EVENT_DEVICE_STATUS_MESSAGE));
        call.set("error_message", message_of(of(call), TANVORO_EVENT_DEVICE_ERROR_MESSAGE));
    });
}

/// Refuses users that the server does not know.
void Devices::check_user(const Call &call) const {
    if (!server_.accounts.verify(call.text("username"), call.text("password")))
        throw Refusal{TANVORO_RESULT_ACCESS_DENIED};
}

void Devices::serve_engine() {
    server_.serve("DEV_pause", [this](Call &call) { of(call).paused = true; });
    server_.serve("DEV_resume", [this](Call &call) {
        of(call).paused = false;
        jobs_.resume_printing();
    });
    server_.serve("DEV_setSamplePrint", [this](Call &call) { of(call).sample_print = call.number("flag") != 0; });
    server_.serve("DEV_diagnostic", [this](Call &call) {
        check_user(call);
        of(call);
        throw Refusal{TANVORO_RESULT_FUNCTION_NOT_AVAILABLE}; // there is no engine behind a device
    });
    server_.serve("DEV_readEngineTable", [this](Call &call) {
        const auto &tables = of(call).engine_tables;
        const auto table = tables.find(static_cast<int32_t>(call.number("table_num")));
        if (table == tables.end()) throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
        call.set("table_data", table->second);
    });
    server_.serve("DEV_setEngineTable", [this](Call &call) {
        of(call).engine_tables[static_cast<int32_t>(call.number("table_num"))] = call.text("table_data");
    });
}

/// Newer clients ask for a page with the rights of a user, older ones without.
void Devices::serve_page(const std::string &procedure, std::function<std::string(const Call &)> title) {
    const auto print = [=, this](const Call &call, const std::string &user) {
        of(call);
        jobs_.perform(TANVORO_JOBACTION_PRINT,
                      jobs_.add({{"title", title(call)},
                                 {"username", user},
                                 {"device index", std::to_string(call.number("device_index"))}}));
    };
    server_.serve(procedure + "2", [=, this](Call &call) {
        check_user(call);
        print(call, call.text("username"));
    });
    server_.serve(procedure, [=](Call &call) { print(call, ""); });
}

void Devices::serve_pages() {
    server_.serve("DEV_getPageName", [](Call &call) { call.set("page_key", key_of(call)); });
    server_.serve("DEV_getAvailablePages", [](Call &call) {
        std::vector<TanvoroPage> list;
        for (const auto &[page, key] : pages) list.push_back(page);
        call.set("page_list", list);
    });
    serve_page("DEV_printPage", key_of);
    const auto named = [](const char *what) {
        return [=](const Call &call) { return what + call.text("tray_name") + ", " + call.text("pageSize"); };
    };
    serve_page("DEV_printAlignmentPage", named("Alignment of "));
    serve_page("DEV_printAlignmentConfirmationPage", named("Alignment confirmation of "));
}

void Devices::serve_alignment() {
    using Names = std::vector<const char *>;
    const auto serve_setter = [this](const char *procedure, const Names &names, auto read) {
        server_.serve(procedure, [=, this](Call &call) {
            std::vector<Tray> &trays = of(call).trays;
            const int64_t tray = call.number("tray_num");
            if (tray < 0 || tray >= std::ssize(trays)) throw Refusal{TANVORO_RESULT_BAD_PARAM};
            for (size_t i = 0; i < names.size(); i++)
                trays[static_cast<size_t>(tray)].alignment[i] = read(call, names[i]);
        });
    };
    const Names front = {"valA", "valB", "valC"};
    const Names both = {"valA", "valB", "valC", "duplex_valA", "duplex_valB", "duplex_valC"};
    const auto whole = [](const Call &call, const char *name) { return static_cast<float>(call.number(name)); };
    const auto fine = [](const Call &call, const char *name) { return call.real(name); };
    serve_setter("DEV_setAlignmentValues", front, whole);
    serve_setter("DEV_setAlignmentValuesWithPageSize", front, whole);
    serve_setter("DEV_setDuplexAlignmentValuesWithPageSize", both, whole);
    serve_setter("DEV_setFineAlignment", front, fine);
    serve_setter("DEV_setDuplexFineAlignment", both, fine);
}

} // namespace tanvoro
