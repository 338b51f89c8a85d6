// Compares the library with hand-written code that exchanges the same bytes over a bare socket. Both run by turns
// in this process, against servers in processes of their own.
#include "bench/measurements.h"
#include "bench/servers.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace tanvoro::bench {
namespace {

struct Measurement {
    const char *name;
    void (*take)(const Setting &setting);
};

// Measurements run in the order of this table, whatever the order on the command line, and a name
// given twice runs once. usage() and the check in main() take the names from here.
constexpr Measurement measurements[] = {
    {"call", measure_call},
    {"threads", measure_threads},
    {"allocations", measure_allocations},
    {"idle", measure_idle},
    {"wake-ups", measure_wake_ups},
    {"tickets", measure_tickets},
    {"attributes", measure_attributes},
    {"jobs", measure_jobs},
    {"files", measure_files},
    {"print-data", measure_print_data},
    {"strings", measure_strings},
};

int usage() {
    std::fprintf(stderr, "usage: bench [--quick] [MEASUREMENT]...\n"
                         "  --quick   fewer rounds\n"
                         "Measurements, all of them by default:");
    for (const Measurement &measurement : measurements) std::fprintf(stderr, " %s", measurement.name);
    std::fprintf(stderr, "\n");
    return 2;
}

void run(const std::vector<std::string> &names, bool quick) {
    // Has to stay a multiple of both piece sizes in bench/files.cpp, because send_file() stops at
    // the first short piece: 134,217,728 bytes are 1,024 pieces of 131,072 or 512 of 262,144.
    Setting setting{.file_size = int64_t{128} << 20, .quick = quick}; // more than 1 GiB in all
    const PrintServer server(setting.file_size);
    setting.server = &server;
    setting.server_port = server.port();
    setting.old_server_port = server.old_port();
    for (const Measurement &measurement : measurements)
        if (names.empty() || std::ranges::count(names, measurement.name) > 0) measurement.take(setting);

    double load = 0;
    const unsigned processors = std::thread::hardware_concurrency();
    // Looked at after the measurements, so the average includes their own load. If the system
    // gives no average, nothing is printed.
    if (::getloadavg(&load, 1) == 1 && load > processors)
        std::printf("This machine has other work (load %.0f on %u processors), which disturbs the figures.\n", load,
                    processors);
}

} // namespace
} // namespace tanvoro::bench

int main(int argc, char **argv) {
    using namespace tanvoro::bench;
    std::vector<std::string> names(argv + 1, argv + argc);
    // Removed wherever it stands, and before the names are checked, or it would count as an
    // unknown one.
    const bool quick = std::erase(names, "--quick") > 0;
    // One unknown name ends the program with status 2 before a server is started.
    for (const std::string &name : names)
        if (std::ranges::count(measurements, name, &Measurement::name) == 0) return usage();
    try {
        run(names, quick);
    } catch (const std::exception &error) {
        std::fprintf(stderr, "bench: %s\n", error.what());
        return 1;
    }
    // A missed limit shows in the table alone and leaves the status at 0.
    return 0;
}
