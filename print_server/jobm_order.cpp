#include "print_server/jobm_order.h"

#include <algorithm>

namespace tanvoro {

namespace {

using Ids = JobOrder::Ids;

/// The queue of the jobs with a status; none while a job is being worked on.
std::optional<JobQueue> queue_for(const std::string &status) {
    if (status.starts_with("done")) return QUEUE_HELD;
    if (status == "waiting to rip") return QUEUE_WAITING_TO_RIP;
    if (status == "waiting to print") return QUEUE_WAITING_TO_PRINT;
    return std::nullopt;
}

/// The place of a job that a client names.
Ids::iterator find(Ids &queue, const std::string &id) {
    const auto place = std::ranges::find(queue, id);
    if (place == queue.end()) throw Refusal{TANVORO_RESULT_JOB_NOT_FOUND};
    return place;
}

/// Takes the jobs that a client names out of a queue. Nothing changes when one of them is not there, or named
/// twice.
Ids take_out(Ids &queue, const Ids &named) {
    Ids rest = queue;
    for (const std::string &id : named) rest.erase(find(rest, id));
    queue = std::move(rest);
    return named;
}

/// Moves each of the jobs by so many places towards the front. They keep their order, also where the queue ends.
void move_forward(Ids &queue, const Ids &named, int64_t places) {
    int64_t front = 0; // behind those that have been moved
    for (int64_t i = 0; i < std::ssize(queue); i++) {
        if (std::ranges::find(named, queue[static_cast<size_t>(i)]) == named.end()) continue;
        const int64_t target = std::min(i, std::max(i - places, front));
        std::rotate(queue.begin() + target, queue.begin() + i, queue.begin() + i + 1);
        front = target + 1;
    }
}

} // namespace

JobOrder::JobOrder(Server &server, Jobs &jobs) : server_(server), jobs_(jobs) {
    for (const JobPointer &job : jobs.all()) place(job->id);
    jobs.listen([this](JobNews, const JobPointer &job) { place(job->id); });

    server.serve("JOBM_getJobOrder", [this](Call &call) {
        call.set("job_list", queue_of(call));
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_setJobOrder", [this](Call &call) { // what the client has left out follows in its old order
        Ids &queue = queue_of(call);
        const Ids named = take_out(queue, call.texts("job_list"));
        queue.insert(queue.begin(), named.begin(), named.end());
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_moveJobs", [this](Call &call) -> int32_t {
        const int64_t action = call.number("action");
        if (action != MOVE_TO_TOP && action != MOVE_TO_BOTTOM) return TANVORO_RESULT_BAD_PARAM;
        Ids &queue = queue_of(call);
        const Ids named = take_out(queue, call.texts("job_list"));
        queue.insert(action == MOVE_TO_TOP ? queue.begin() : queue.end(), named.begin(), named.end());
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_moveJobsRelative", [this](Call &call) {
        Ids &queue = queue_of(call);
        const Ids named = call.texts("job_list");
        for (const std::string &id : named) find(queue, id);
        const int64_t places = call.number("relative_move_amount");
        if (places < 0) std::ranges::reverse(queue);
        move_forward(queue, named, std::abs(places));
        if (places < 0) std::ranges::reverse(queue);
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_setJobPosition", [this](Call &call) { return set_position(call); });
}

Ids JobOrder::queue(JobQueue queue) const {
    const auto lock = server_.lock();
    return queues_.at(queue);
}

/// Puts a job where it belongs now, which can be later than the news of it.
void JobOrder::place(const std::string &id) {
    std::optional<JobQueue> wanted;
    try {
        wanted = queue_for((*jobs_.find(id))["status"]);
    } catch (const Refusal &) { // it was deleted
    }
    for (auto &[which, queue] : queues_) {
        const bool there = std::ranges::find(queue, id) != queue.end();
        if (there && which != wanted) std::erase(queue, id);
        if (!there && which == wanted) queue.push_back(id);
    }
}

Ids &JobOrder::queue_of(const Call &call) {
    const auto found = queues_.find(static_cast<JobQueue>(call.number("which_queue")));
    if (found == queues_.end()) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return found->second;
}

int32_t JobOrder::set_position(Call &call) {
    const std::string id = call.text("job_id"), reference = call.text("ref_job_id");
    const bool behind = call.number("direction_flag") != 0;
    Ids &queue = queue_of(call);
    find(queue, id);
    if (call.has("ref_job_id")) find(queue, reference);
    if (id == reference) return TANVORO_RESULT_OK;
    take_out(queue, {id});
    const auto place = !call.has("ref_job_id") ? (behind ? queue.end() : queue.begin())
                                               : find(queue, reference) + (behind ? 1 : 0);
    queue.insert(place, id);
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
