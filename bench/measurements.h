// What can be measured.
#pragma once

#include <cstdint>

namespace tanvoro::bench {

class PrintServer;

struct Setting {
    const PrintServer *server = nullptr;
    int server_port = 0;
    int old_server_port = 0; // a server that has to answer print data
    int64_t file_size = 0;
    bool quick = false; // fewer rounds
};

void measure_call(const Setting &setting);
void measure_threads(const Setting &setting);
void measure_allocations(const Setting &setting);
void measure_idle(const Setting &setting);
void measure_wake_ups(const Setting &setting);
void measure_tickets(const Setting &setting);
void measure_attributes(const Setting &setting);
void measure_jobs(const Setting &setting);
void measure_files(const Setting &setting);
void measure_print_data(const Setting &setting);
void measure_strings(const Setting &setting);

} // namespace tanvoro::bench
