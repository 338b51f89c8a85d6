// The server's own state: its information, raster processors and status messages, its clock, timezone and region,
// and what restarts it. Clients that follow the server's events hear of every change. (Server::sleep() tells of
// sleep.)
#pragma once

#include "print_server/attr.h"
#include "print_server/jobm.h"
#include "tables/server.h"

namespace tanvoro {

struct Timezone {
    std::string tag;
    int32_t offset; // of standard time from UTC, in minutes, positive to the west
    bool daylight_saving;
};

struct Region {
    std::string locale = "en";
    std::string os_locale = "en_US";
    TanvoroDateFormat date_format = TANVORO_DATE_FORMAT_YYYY_MM_DD;
    TanvoroNumberFormat number_format = TANVORO_NUMBER_FORMAT_DECIMAL_POINT_IS_DOT;
    TanvoroMeasurementUnit unit = TANVORO_MEASUREMENT_UNIT_METRIC;
    TanvoroMeasurementUnit paper = TANVORO_MEASUREMENT_UNIT_METRIC;
};

class ServerStatus {
public:
    /// The server's name is kept among the attributes.
    ServerStatus(Server &server, Attributes &attributes, Jobs &jobs);

    void connect_rip(int32_t index, const std::string &name);
    void disconnect_rip(int32_t index);
    /// Jobs take their size from what is free.
    void set_disk(int64_t free, int64_t total);
    /// Tells that a secure erase has begun, or ended.
    void erase(bool finished);
    /// Tells whoever follows the status, and puts the text at the head of the status list.
    void report(const std::string &text, int32_t number = 0);

    /// In place of the few that the server offers at first.
    void offer(std::vector<Timezone> zones);

private:
    struct Space {
        int64_t free = 0;
        int64_t total = 0;
    };
    struct StatusEntry {
        int64_t time;
        int32_t number;
        std::string text;
    };
    using Procedure = std::function<void(Call &)>;

    void serve(const char *name, Procedure procedure);
    void serve_status();
    void serve_clock();
    void serve_timezones();
    void serve_region();
    void serve_control();

    std::string name() const { return attributes_.default_of(0, "RM4_SERVER"); }
    int64_t disk_free() const;
    void tell_info(Call &call) const;
    void tell_status(Call &call) const;
    std::chrono::sys_seconds local_time() const;
    void go_away(Milliseconds delay, bool for_good);

    Server &server_;
    Attributes &attributes_;
    Jobs &jobs_;
    std::string known_name_;
    std::map<int32_t, std::string> rips_;
    Space disk_ = {int64_t(300) << 30, int64_t(500) << 30};
    Space memory_ = {int64_t(12) << 30, int64_t(16) << 30};
    std::vector<StatusEntry> status_;
    std::chrono::seconds clock_shift_{0}; // of the server's clock, against the library's
    std::vector<Timezone> zones_;
    std::string zone_;
    bool daylight_saving_ = false; // as it was set with the zone
    Region region_;
};

} // namespace tanvoro
