// The devices: print engines with trays, engine tables and pages of their own. What a device reports is current
// until it is taken back, and those who follow its events hear of it at once. Pages that the server has of its own,
// and those for aligning paper, are printed as jobs.
#pragma once

#include "print_server/jobm.h"
#include "tables/dev.h"

#include <array>

namespace tanvoro {

struct Tray {
    std::string name;
    std::vector<std::string> page_sizes;
    std::array<float, 6> alignment = {}; // three values for the front of the sheet, three for its back
};

struct Device {
    std::string name;
    std::string title; // for people
    std::vector<Tray> trays;
    std::vector<std::pair<TanvoroDeviceEventID, std::string>> events = {}; // the current ones, with their texts
    std::map<int32_t, std::string> engine_tables = {};
    bool paused = false;
    bool sample_print = false;
};

class Devices {
public:
    /// There is one device at first.
    Devices(Server &server, Jobs &jobs);

    void add(Device device);
    Device operator[](int32_t index) const;

    /// Has the device report something. The text is in the encoding of devices, Mac OS Roman.
    void report(int32_t device, TanvoroDeviceEventID event, const std::string &text = "");
    /// What it has reported is over.
    void take_back(int32_t device, TanvoroDeviceEventID event);

private:
    Device &find(int64_t index);
    Device &of(const Call &call) { return find(call.number("device_index")); }
    /// The device that prints a job; NULL when there is none.
    const Device *printer_of(const Job &job) const;
    void check_user(const Call &call) const;
    void report_printing(JobNews news, const Job &job);

    void serve_lists();
    void serve_reports();
    void serve_engine();
    void serve_page(const std::string &procedure, std::function<std::string(const Call &)> title);
    void serve_pages();
    void serve_alignment();

    Server &server_;
    Jobs &jobs_;
    std::vector<Device> devices_;
};

} // namespace tanvoro
