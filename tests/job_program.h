// A program with a connection and a job session, and one that follows the queue, for the tests of the job
// functions.
#pragma once

#include "print_server/jobm.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <array>

namespace tanvoro {

struct JobProgram {
    explicit JobProgram(const Server &server) {
        EXPECT_EQ(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, server.port(), -1, -1,
                                                  &handle, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(JOBM_openSession(&handle, &session, nullptr), TANVORO_RESULT_OK);
    }
    ~JobProgram() { EXPECT_EQ(INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_OK); }
    JobProgram(const JobProgram &) = delete;

    TanvoroServerHandle handle;
    TanvoroSessionHandle session;
};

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

/// A job event subscription. What it does with the events, it does one after another.
class Follower {
public:
    using React = std::function<void(const TanvoroJobEvent &event)>;

    Follower(TanvoroSessionHandle *session, bool with_list, React react = {}) : react_(std::move(react)) {
        EXPECT_EQ(JOBM_getEventsEx(session, with_list, receive, this, &ticket), TANVORO_RESULT_OK);
    }
    explicit Follower(React react) : react_(std::move(react)) {}
    ~Follower() { end(); }

    void end() {
        if (ticket.ticket_id == -1) return;
        EXPECT_EQ(NB_cancel_block_destroy(&ticket), TANVORO_RESULT_OK);
    }
    /// Waits until the subscription stands.
    void wait_until_ready() { EXPECT_EQ(NB_waitForProgress(&ticket, 0.1f, 1), TANVORO_RESULT_OK); }

    /// Waits until the condition holds after an event. The events stand still meanwhile.
    template <class Condition>
    bool wait(Condition condition) {
        std::unique_lock lock(mutex);
        return changed_.wait_for(lock, std::chrono::seconds(20), condition);
    }

    static void MSWSTDCALL receive(TanvoroJobEvent *event, void *follower) {
        auto &self = *static_cast<Follower *>(follower);
        const std::lock_guard lock(self.mutex);
        if (self.react_) self.react_(*event);
        apply_event(*event, self.queue);
        self.types.push_back(event->event_type);
        if (event->event_type == TANVORO_JOBEVENTTYPE_INITIAL && !event->job_id) self.listed = true;
        self.changed_.notify_all();
    }

    TanvoroNBTicket ticket = {-1, nullptr};
    std::mutex mutex; // guards the rest, and what the program does with events
    Queue queue;
    std::vector<TanvoroJobEventType> types;
    bool listed = false; // the initial list is complete

private:
    const React react_;
    std::condition_variable changed_;
};

} // namespace tanvoro
