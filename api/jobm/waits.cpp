// Waiting for what an action brings about: the job that it creates, or the end of a rip.
//
// A wait watches the job events through a subscription of its own, on a ticket of its own. It begins before the
// action is sent, so that nothing is missed:
//
//     the caller's worker thread         the watch's worker thread        the connection's message thread
//     ──────────────────────────         ─────────────────────────        ───────────────────────────────
//     starts the watch            ──▶    subscribes
//     waits until it stands       ◀──    reports the first progress
//     sends the action                   waits for its cancel             looks at each event
//     waits for the watch's end          ends                      ◀──    has seen the outcome: cancels the watch
//     ends the watch              ──▶    stops listening           ──▶    no event is being looked at
//
// The watch's ticket is all that they wait on. What the message thread finds out is read only after the watch has
// ended, and so needs no lock. An event that is lost for want of memory may have been the outcome, so it ends the
// watch too, with a failure. The caller's cancel ends its own waits, and thereby the watch; a lost connection
// brings no more events, so the caller looks for that now and then. Ripping a job watches it twice: for the job
// that the rip creates, and for the end of the rip when there is none.
#include "api/shared/memory.h"
#include "api/shared/pause.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/attribute_list.h"
#include <tanvoro/jobm.h>
#include <tanvoro/nb.h>

#include <functional>
#include <string>
#include <utility>

namespace tanvoro {

namespace {

class Watch {
public:
    enum class Verdict {
        GoOn,
        Gone, // the job: the outcome comes soon, or never
        Over,
    };
    /// Looks at a job event, on the connection's message thread.
    using Look = std::function<Verdict(const TanvoroJobEvent &event)>;

    Watch(TanvoroSessionHandle *session, Look look) : session_(session), look_(std::move(look)) {}
    ~Watch() {
        if (started_) NB_cancel_block_destroy(&ticket_);
    }
    Watch(const Watch &) = delete;
    Watch &operator=(const Watch &) = delete;

    /// From its success on, no event is missed.
    TanvoroResult start() {
        const TanvoroResult result = JOBM_getEventsEx(session_, false, receive, this, &ticket_);
        if (result != TANVORO_RESULT_OK) return result;
        started_ = true;
        if (nb_wait_for_progress(&ticket_, 0.1f, 1, 0) == 0) return TANVORO_RESULT_OK;
        const TanvoroResult end = result_so_far();
        return end == TANVORO_RESULT_PENDING ? TANVORO_RESULT_CANCELED : end;
    }

    /// Returns when the watch is over or the caller's ticket is canceled. `uid` is the connection on which the
    /// action was answered: when another one has taken its place, the events in between are lost. Once the job has
    /// gone, the outcome has as long as a call on the connection: the server may be slow to tell of it, and others
    /// who follow the connection's events may be slow to take theirs.
    TanvoroResult wait(TanvoroNBTicket *caller, int32_t uid) {
        constexpr int32_t moment = 1; // second
        constexpr int32_t usual_limit = 30;
        const int32_t limit = read_shared(session_->server_handle->timeout_seconds);
        int32_t left = limit > 0 ? limit : usual_limit;
        while (nb_wait_on_nbt_or_cancel_or_timeout(&ticket_, caller, moment) == TANVORO_RESULT_TIMEOUT) {
            if (!is_connected(session_->server_handle) || read_shared(session_->server_handle->uid) != uid) {
                do_not_repeat(); // the action has been carried out
                return TANVORO_RESULT_CONNECTION_FAILED;
            }
            if (gone_ && left-- <= 0) return TANVORO_RESULT_JOB_NOT_FOUND;
        }
        const TanvoroResult end = result_so_far();
        if (end == TANVORO_RESULT_PENDING) return TANVORO_RESULT_CANCELED;
        return end == TANVORO_RESULT_CANCELED ? failure_ : end; // else the subscription has lost an event
    }

private:
    TanvoroResult result_so_far() noexcept {
        TanvoroResult result = TANVORO_RESULT_PENDING;
        nb_check_progress(&ticket_, nullptr, nullptr, &result);
        return result;
    }

    static void MSWSTDCALL receive(TanvoroJobEvent *event, void *watch) {
        auto &self = *static_cast<Watch *>(watch);
        Verdict verdict = Verdict::Over;
        try {
            verdict = self.look_(*event);
        } catch (...) { // this event may have been the outcome
            self.failure_ = result_of_exception();
        }
        if (verdict == Verdict::Gone) self.gone_ = true;
        if (verdict == Verdict::Over) NB_cancel(&self.ticket_);
    }

    TanvoroSessionHandle *session_;
    const Look look_;
    TanvoroNBTicket ticket_ = {-1, nullptr};
    bool started_ = false;
    TanvoroResult failure_ = TANVORO_RESULT_OK; // belongs to the message thread until the watch has ended
    std::atomic<bool> gone_{false};
};

using Verdict = Watch::Verdict;

/// Whether it can be a job's id. One that is too long for a buffer is refused before anything is sent: the outcome
/// of the action could be that very job.
TanvoroResult check_id(const char *job_id) noexcept {
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    return std::strlen(job_id) < TANVORO_JOB_ID_MAX ? TANVORO_RESULT_OK : TANVORO_RESULT_BAD_PARAM;
}

/// Stores an id in the program's buffer, if there is one. An id that is too long would name another job when cut.
TanvoroResult store_id(const std::string &id, char *place) {
    if (!place) return TANVORO_RESULT_OK;
    const bool fits = id.size() < TANVORO_JOB_ID_MAX;
    std::strcpy(place, fits ? id.c_str() : "");
    return fits ? TANVORO_RESULT_OK : TANVORO_RESULT_PROTOCOL_ERROR;
}

// ---- The job that an action creates

bool creates_job(TanvoroJobAction action, const TanvoroServerHandle *server) noexcept {
    if (action == TANVORO_JOBACTION_DUPLICATE) return true;
    if (action != TANVORO_JOBACTION_RIP && action != TANVORO_JOBACTION_PRINT_AND_HOLD) return false;
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server);
    return !extension || read_shared(extension->rip_and_hold_generates_new_job);
}

bool has_no_pages(TanvoroSessionHandle *session, const char *job_id) {
    Returned<char> text;
    const TanvoroResult result = JOBM_getJobAttribute(session, job_id, "num pages", &text.value, nullptr);
    int32_t pages = 0;
    return fetched(result) && read_number(text.value, pages) && pages == 0;
}

/// Looks for the job that an action makes of another one, and for signs that there will be none.
Verdict look_for_new_job(TanvoroSessionHandle *session, const char *job_id, const TanvoroJobEvent &event,
                         std::string &new_id) {
    const bool watched = equal(event.job_id, job_id);
    if (event.event_type == TANVORO_JOBEVENTTYPE_DELETED && watched) return Verdict::Gone;
    if (event.event_type != TANVORO_JOBEVENTTYPE_NEW_JOB && event.event_type != TANVORO_JOBEVENTTYPE_CHANGED)
        return Verdict::GoOn;
    for (const Attribute &entry : entries(event.attributes)) {
        const auto is = [&](const char *key, const char *value) {
            return entry.key == key && equal(entry.value, value);
        };
        if (is("original job ID", job_id) || is("parent job ID", job_id)) {
            new_id = event.job_id;
            return Verdict::Over;
        }
        if (!watched) continue;
        const bool failed = entry.key == "pdl error" && entry.value && *entry.value;
        if (failed || is("has been canceled?", "yes")) return Verdict::Over;
        if ((is("status", "done ripping") || is("status", "done printing")) && has_no_pages(session, job_id)) {
            new_id = job_id;
            return Verdict::Over;
        }
    }
    return Verdict::GoOn;
}

struct Outcome {
    std::string new_id; // the job that the action has left: a new one, the same one, or none when it has failed
    int32_t uid = 0;    // the connection on which it was answered
};

TanvoroResult perform(TanvoroSessionHandle *session, TanvoroJobAction action, const char *job_id,
                      Outcome &outcome) {
    const TanvoroResult result = JOBM_performAction(session, &job_id, 1, action, nullptr);
    outcome.uid = read_shared(session->server_handle->uid);
    return result;
}

/// Carries the action out and finds the job that it leaves.
TanvoroResult perform_and_find(TanvoroSessionHandle *session, TanvoroJobAction action, const char *job_id,
                               Outcome &outcome, TanvoroNBTicket *ticket) {
    if (!creates_job(action, session->server_handle)) {
        outcome.new_id = job_id;
        return perform(session, action, job_id, outcome);
    }
    Watch watch(session, [&](const TanvoroJobEvent &event) {
        return look_for_new_job(session, job_id, event, outcome.new_id);
    });
    TanvoroResult result = watch.start();
    if (result == TANVORO_RESULT_OK) result = perform(session, action, job_id, outcome);
    return result == TANVORO_RESULT_OK ? watch.wait(ticket, outcome.uid) : result;
}

// ---- The end of a rip

Verdict look_for_end_of_rip(const char *job_id, const TanvoroJobEvent &event) {
    if (!equal(event.job_id, job_id)) return Verdict::GoOn;
    if (event.event_type == TANVORO_JOBEVENTTYPE_DELETED) return Verdict::Over;
    const char *status = find_value(event.attributes, "status");
    return !status || equal(status, "waiting to rip") || equal(status, "ripping") ? Verdict::GoOn : Verdict::Over;
}

// ---- A new rip

/// Waits until the server has spooled a recalled job again, as long as the connection's time limit allows. Without
/// one, a job that has gone ends the wait within a second, and a server that does not tell the status for another
/// reason gets half a minute: it may be busy with that very job.
TanvoroResult wait_until_spooled(TanvoroSessionHandle *session, const char *job_id, const TanvoroNBTicket *ticket) {
    constexpr Milliseconds pause_time(100);
    constexpr int32_t pauses_per_second = 10;
    constexpr int32_t patience = 30; // seconds
    const int32_t limit = read_shared(session->server_handle->timeout_seconds);
    for (int32_t pauses = 0, failures = 0;;) {
        Returned<char> status;
        const TanvoroResult result =
            trpc_blocking_JOBM_getJobAttribute(session, job_id, "status", &status.value, nullptr);
        if (equal(status.value, "done spooling")) return TANVORO_RESULT_OK;
        const bool lost = result == TANVORO_RESULT_CONNECTION_FAILED;
        if (lost && !reconnects(session->server_handle)) return result;
        failures = lost || result == TANVORO_RESULT_OK ? 0 : failures + 1;
        const int32_t seconds = result == TANVORO_RESULT_JOB_NOT_FOUND ? 1 : patience;
        if (limit <= 0 && failures > pauses_per_second * seconds) return result;
        if (!pause(ticket, pause_time)) return TANVORO_RESULT_CANCELED;
        if (++pauses / pauses_per_second > limit && limit > 0) return TANVORO_RESULT_TIMEOUT;
    }
}

} // namespace

TanvoroResult trpc_blocking_JOBM_performActionAndWaitForNewJobID(TanvoroSessionHandle *session,
                                                                 TanvoroJobAction action, const char *job_id,
                                                                 char *new_job_id, TanvoroNBTicket *nbticket) {
    if (const TanvoroResult refusal = check_id(job_id); refusal != TANVORO_RESULT_OK) return refusal;
    Outcome outcome;
    const TanvoroResult result = perform_and_find(session, action, job_id, outcome, nbticket);
    const TanvoroResult stored = store_id(outcome.new_id, new_job_id);
    return result == TANVORO_RESULT_OK ? stored : result;
}

TanvoroResult trpc_blocking_JOBM_ripJob(TanvoroSessionHandle *session, const char *job_id, char *new_job_id,
                                        TanvoroNBTicket *nbticket) {
    if (const TanvoroResult refusal = check_id(job_id); refusal != TANVORO_RESULT_OK) return refusal;
    Watch rip(session, [&](const TanvoroJobEvent &event) { return look_for_end_of_rip(job_id, event); });
    TanvoroResult result = rip.start();
    if (result != TANVORO_RESULT_OK) return result;
    Outcome outcome;
    result = perform_and_find(session, TANVORO_JOBACTION_RIP, job_id, outcome, nbticket);
    if (result == TANVORO_RESULT_OK && (outcome.new_id.empty() || outcome.new_id == job_id))
        result = rip.wait(nbticket, outcome.uid);
    const TanvoroResult stored = store_id(outcome.new_id, new_job_id);
    return result == TANVORO_RESULT_OK ? stored : result;
}

TanvoroResult trpc_blocking_JOBM_recallAndRerip(TanvoroSessionHandle *session, const char *job_id, uint8_t release,
                                                uint8_t queued, TanvoroNBTicket *nbticket) {
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    for (const TanvoroJobAction action : {TANVORO_JOBACTION_PRESS_RECALL, TANVORO_JOBACTION_REMOVE_RASTER}) {
        const TanvoroResult result = trpc_blocking_JOBM_performActionForSingleJob(session, action, job_id, nullptr);
        if (nb_is_canceled(nbticket)) return TANVORO_RESULT_CANCELED;
        if (result == TANVORO_RESULT_CONNECTION_FAILED) return result; // nobody knows what was done
    }
    const TanvoroResult spooled = wait_until_spooled(session, job_id, nbticket);
    if (spooled != TANVORO_RESULT_OK) return spooled;
    if (release) {
        AttributeList settings, list;
        settings.add("job release state", "production").add("queued for printing?", queued ? "yes" : "no");
        list.add("post rip settings", nullptr, false, settings.get());
        trpc_blocking_JOBM_setJobAttributes(session, job_id, list.get(), nullptr);
    }
    if (nb_is_canceled(nbticket)) return TANVORO_RESULT_CANCELED;
    return trpc_blocking_JOBM_performAction(session, &job_id, 1, TANVORO_JOBACTION_RIP, nullptr);
}

} // namespace tanvoro
