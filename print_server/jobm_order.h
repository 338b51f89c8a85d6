// The order of the server's queues: of the jobs that are held, that wait to be ripped and that wait to be printed.
// A job comes to the end of a queue when its status takes it there, and clients move it from there.
#pragma once

#include "print_server/jobm.h"

namespace tanvoro {

class JobOrder {
public:
    using Ids = std::vector<std::string>;

    JobOrder(Server &server, Jobs &jobs);

    /// The jobs of a queue, the first one first.
    Ids queue(JobQueue queue) const;

private:
    void place(const std::string &id);
    Ids &queue_of(const Call &call);
    int32_t set_position(Call &call);

    Server &server_;
    Jobs &jobs_;
    std::map<JobQueue, Ids> queues_{{QUEUE_HELD, {}}, {QUEUE_WAITING_TO_RIP, {}}, {QUEUE_WAITING_TO_PRINT, {}}};
};

} // namespace tanvoro
