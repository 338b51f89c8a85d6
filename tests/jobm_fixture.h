// What the tests of the job functions share: a program with a job session, and one that follows the queue.
#pragma once

#include "kit.h"
#include "platform/handle.h"
#include "print_server/jobm.h"

#include <array>

namespace tanvoro {

struct JobProgram {
    explicit JobProgram(const Server &server) : connection(server) {}

    Connection connection;
    Session session{connection, JOBM_openSession, JOBM_closeSession};
};

/// Cuts the links, and returns when a connection has noticed. It may be back by then.
inline void cut_noticeably(Server &server, const TanvoroServerHandle *handle) {
    const int32_t uid = read_shared(handle->uid);
    server.cut();
    EXPECT_TRUE(eventually([&] { return !is_connected(handle) || read_shared(handle->uid) != uid; }));
}

/// Buffers for job ids, as programs pass them to the list functions.
class IdBuffers {
public:
    explicit IdBuffers(size_t number) : buffers_(number) {
        for (auto &buffer : buffers_) places_.push_back(buffer.data());
    }
    char **places() { return places_.data(); }
    std::vector<std::string> texts(size_t count) const { return {places_.begin(), places_.begin() + count}; }

private:
    std::vector<std::array<char, TANVORO_JOB_ID_MAX>> buffers_;
    std::vector<char *> places_;
};

/// What a program knows of the queue that follows the job events: the attributes of each job.
using Queue = std::map<std::string, std::map<std::string, std::string>>;

/// The queue as the server has it.
inline Queue queue_of(const Jobs &jobs) {
    Queue queue;
    for (const JobPointer &job : jobs.all())
        for (const auto &[key, attribute] : job->attributes) queue[job->id][key] = attribute.value.value_or("");
    return queue;
}

/// Applies an event to the queue.
inline void apply_event(const TanvoroJobEvent &event, Queue &queue) {
    if (!event.job_id) return;
    if (event.event_type == TANVORO_JOBEVENTTYPE_DELETED) {
        queue.erase(event.job_id);
        return;
    }
    const bool arrives =
        event.event_type == TANVORO_JOBEVENTTYPE_INITIAL || event.event_type == TANVORO_JOBEVENTTYPE_NEW_JOB;
    if (arrives) queue[event.job_id].clear();
    const auto job = queue.find(event.job_id); // one that has gone before the program came gets a late event
    for (const Attribute &attribute : entries(event.attributes))
        if (job != queue.end()) job->second[std::string(attribute.key)] = attribute.value ? attribute.value : "";
}

/// Follows the job events, and knows the queue from them.
struct JobFollower : Follower<TanvoroJobEvent> {
    explicit JobFollower(React react = {})
        : Follower([this, react = std::move(react)](TanvoroJobEvent &event) {
              if (react) react(event);
              apply_event(event, queue);
              types.push_back(event.event_type);
              if (event.event_type == TANVORO_JOBEVENTTYPE_INITIAL && !event.job_id) listed = true;
          }) {}
    JobFollower(TanvoroSessionHandle *session, bool with_list, React react = {}) : JobFollower(std::move(react)) {
        follow(JOBM_getEventsEx, session, with_list);
    }
    ~JobFollower() { end(); }

    Queue queue;
    std::vector<TanvoroJobEventType> types;
    bool listed = false; // the initial list is complete
};

} // namespace tanvoro
