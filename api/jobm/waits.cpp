// Waiting for what an action brings about: the job that it creates, or the end of a rip.
//
// The server names the copy that JOBM_duplicateJob makes. Of a job that another action creates only the job events
// tell. A wait watches them through a subscription of its own, on a ticket of its own, which begins before the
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
// brings no more events, so the caller looks for that now and then.
//
// Events tell what has happened, perhaps long ago, and not how things stand. So what a job does after an action,
// such as whether its rip is over, is asked of the server.
#include "api/shared/answers.h"
#include "api/shared/broken_links.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/attribute_list.h"
#include <tanvoro/jobm.h>
#include <tanvoro/nb.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace tanvoro {

namespace {

/// In seconds: a server may answer an action, and begin with it a moment later.
constexpr int32_t server_moment = 2;

class Watch {
public:
    enum class Verdict {
        GoOn,
        Gone,   // the job: the outcome comes soon, or never
        Failed, // the same, because that may be old news
        Over,
    };
    /// Looks at a job event, on the connection's message thread.
    using Look = std::function<Verdict(const TanvoroJobEvent &event)>;
    /// Asks the server whether a job that has failed, as the events say, will not go on, on the caller's thread.
    using Ask = std::function<bool()>;

    Watch(TanvoroSessionHandle *session, Look look, Ask is_over)
        : session_(session), look_(std::move(look)), is_over_(std::move(is_over)) {}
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
        if (nb_wait_for_progress(&ticket_, 0.1f, 1) == 0) return TANVORO_RESULT_OK;
        const TanvoroResult end = result_so_far();
        return end == TANVORO_RESULT_PENDING ? TANVORO_RESULT_CANCELED : end;
    }

    /// Returns when the watch is over or the caller's ticket is canceled. When another connection has taken the
    /// place of the one on which the action went out, the events in between are lost. Once the job has gone or
    /// failed, the outcome has as long as a call on the connection: the server may be slow to tell of it, and
    /// others who follow the connection's events may be slow to take theirs.
    TanvoroResult wait(TanvoroNBTicket *caller, const FirstConnection &connection) {
        constexpr int32_t moment = 1; // second
        constexpr int32_t usual_limit = 30;
        const int32_t limit = read_shared(session_->server_handle->timeout_seconds);
        int32_t waited = 0;
        while (nb_outlasts(&ticket_, caller, moment)) {
            if (!connection.stands()) {
                do_not_repeat(); // the action has been carried out
                return TANVORO_RESULT_CONNECTION_FAILED;
            }
            const TanvoroResult last_word = last_word_;
            if (last_word == TANVORO_RESULT_PENDING) continue;
            if (++waited > (limit > 0 ? limit : usual_limit)) return last_word;
            if (last_word == TANVORO_RESULT_OK && waited > server_moment && is_over_()) return last_word;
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
        } catch (const LostEvent &event) { // which may have been the outcome
            self.failure_ = event.reason;
        } catch (...) {
            self.failure_ = result_of_exception();
        }
        if (verdict == Verdict::Gone) self.last_word_ = TANVORO_RESULT_JOB_NOT_FOUND;
        if (verdict == Verdict::Failed) self.last_word_ = TANVORO_RESULT_OK;
        if (verdict == Verdict::Over) NB_cancel(&self.ticket_);
    }

    TanvoroSessionHandle *session_;
    const Look look_;
    const Ask is_over_;
    TanvoroNBTicket ticket_ = {-1, nullptr};
    bool started_ = false;
    TanvoroResult failure_ = TANVORO_RESULT_OK; // belongs to the message thread until the watch has ended
    std::atomic<TanvoroResult> last_word_{TANVORO_RESULT_PENDING}; // the result when nothing more comes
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

bool rips(const char *status) noexcept {
    return equal(status, "waiting to rip") || equal(status, "ripping");
}

// ---- The job that an action creates

bool creates_job(TanvoroJobAction action, const TanvoroServerHandle *server) noexcept {
    if (action == TANVORO_JOBACTION_DUPLICATE) return true;
    if (action != TANVORO_JOBACTION_RIP && action != TANVORO_JOBACTION_PRINT_AND_HOLD) return false;
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server);
    return !extension || read_shared(extension->rip_and_hold_generates_new_job);
}

using Ids = std::set<std::string, std::less<>>;

/// Finds the jobs whose attribute has a value.
TanvoroResult find_jobs(TanvoroSessionHandle *session, const char *key, const char *value, Ids &found) {
    AttributeList selection;
    selection.add(key, value);
    constexpr int32_t most = 1 << 20; // more are a mistake of the server
    for (int32_t room = 64; room <= most; room *= 4) {
        std::vector<std::array<char, TANVORO_JOB_ID_MAX>> ids(static_cast<size_t>(room));
        std::vector<char *> places;
        for (auto &id : ids) places.push_back(id.data());
        int32_t count = room;
        RecordList<TanvoroAttributes> jobs(count);
        const TanvoroResult result = JOBM_getJobListWithSelectedAttributes(
            session, 0, 0, places.data(), selection.get(), &jobs.records, &count, nullptr);
        if (result != TANVORO_RESULT_OK) return result;
        if (count == room) continue; // there may be more
        found.insert(places.begin(), places.begin() + count);
        return TANVORO_RESULT_OK;
    }
    return TANVORO_RESULT_PROTOCOL_ERROR;
}

bool has_no_pages(TanvoroSessionHandle *session, const char *job_id) {
    Returned<char> text;
    read_about_event(session->server_handle,
                     [&] { return JOBM_getJobAttribute(session, job_id, "num pages", &text.value, nullptr); });
    int32_t pages = 0;
    return read_number(text.value, pages) && pages == 0;
}

/// Looks for the job that an action makes of another one, and for signs that there will be none. News of what was
/// so before the action may still come.
class NewJob {
public:
    /// `new_id` receives the id of the job when it is seen.
    NewJob(TanvoroSessionHandle *session, const char *job_id, std::string &new_id) noexcept
        : session_(session), job_id_(job_id), new_id_(new_id) {}

    /// To be called before the action. A server that refuses to tell how things stand must tell its news in time.
    TanvoroResult look_before() {
        Returned<TanvoroAttributes> attributes;
        TanvoroResult result = JOBM_getJobAttributes(session_, job_id_, &attributes.value, nullptr);
        for (const char *key : origins)
            if (!is_unanswered(result)) result = find_jobs(session_, key, job_id_, earlier_);
        for (const Attribute &entry : entries(attributes.value)) is_news(entry);
        return is_unanswered(result) ? result : TANVORO_RESULT_OK;
    }

    /// Whether the job rests, and nothing has been made of it since the action.
    bool is_over() const {
        Ids made;
        for (const char *key : origins)
            if (find_jobs(session_, key, job_id_, made) != TANVORO_RESULT_OK) return false;
        Returned<char> status;
        return std::ranges::includes(earlier_, made) &&
               JOBM_getJobAttribute(session_, job_id_, "status", &status.value, nullptr) == TANVORO_RESULT_OK &&
               status.value && !rips(status.value);
    }

    Verdict look(const TanvoroJobEvent &event) {
        const bool watched = equal(event.job_id, job_id_);
        if (event.event_type == TANVORO_JOBEVENTTYPE_DELETED && watched) return Verdict::Gone;
        if (event.event_type != TANVORO_JOBEVENTTYPE_NEW_JOB && event.event_type != TANVORO_JOBEVENTTYPE_CHANGED)
            return Verdict::GoOn;
        for (const Attribute &entry : entries(event.attributes)) {
            const bool made_of_it = equal(entry.value, job_id_) && std::ranges::count(origins, entry.key) > 0;
            if (made_of_it && !earlier_.contains(event.job_id)) return found(event);
            if (!watched) continue;
            const auto is = [&](const char *key, const char *value) {
                return entry.key == key && equal(entry.value, value);
            };
            const bool news = is_news(entry);
            const bool failed = entry.key == "pdl error" && entry.value && *entry.value;
            if (failed || is("has been canceled?", "yes")) return news ? Verdict::Over : Verdict::Failed;
            if ((is("status", "done ripping") || is("status", "done printing")) && has_no_pages(session_, job_id_))
                return found(event);
        }
        return Verdict::GoOn;
    }

private:
    static constexpr const char *origins[] = {"original job ID", "parent job ID"};

    /// Whether the job has said something else of this attribute before.
    bool is_news(const Attribute &entry) {
        const std::string value = entry.value ? entry.value : "";
        return std::exchange(last_[std::string(entry.key)], value) != value;
    }

    Verdict found(const TanvoroJobEvent &event) {
        new_id_ = event.job_id;
        return Verdict::Over;
    }

    TanvoroSessionHandle *session_;
    const char *job_id_;
    std::string &new_id_;
    Ids earlier_;                             // the jobs that were made of it before
    std::map<std::string, std::string> last_; // the values of its attributes
};

TanvoroResult perform(TanvoroSessionHandle *session, TanvoroJobAction action, const char *job_id) {
    return JOBM_performAction(session, &job_id, 1, action, nullptr);
}

TanvoroResult act_and_watch(TanvoroSessionHandle *session, TanvoroJobAction action, const char *job_id,
                            std::string &new_id, TanvoroNBTicket *ticket) {
    NewJob job(session, job_id, new_id);
    TanvoroResult result = job.look_before();
    if (result != TANVORO_RESULT_OK) return result;
    Watch watch(
        session, [&](const TanvoroJobEvent &event) { return job.look(event); }, [&] { return job.is_over(); });
    result = watch.start();
    if (result != TANVORO_RESULT_OK) return result;
    const FirstConnection connection(session->server_handle);
    result = perform(session, action, job_id);
    return result == TANVORO_RESULT_OK ? watch.wait(ticket, connection) : result;
}

TanvoroResult duplicate(TanvoroSessionHandle *session, const char *job_id, std::string &new_id) {
    char id[TANVORO_JOB_ID_MAX] = "";
    const TanvoroResult result = JOBM_duplicateJob(session, job_id, id, nullptr);
    new_id = id;
    return result == TANVORO_RESULT_OK && new_id.empty() ? TANVORO_RESULT_PROTOCOL_ERROR : result;
}

/// Carries the action out and finds the job that it leaves: a new one, the same one, or none when it has failed.
TanvoroResult perform_and_find(TanvoroSessionHandle *session, TanvoroJobAction action, const char *job_id,
                               std::string &new_id, TanvoroNBTicket *ticket) {
    if (!creates_job(action, session->server_handle)) {
        new_id = job_id;
        return perform(session, action, job_id);
    }
    const auto watch = [&] { return act_and_watch(session, action, job_id, new_id, ticket); };
    if (action != TANVORO_JOBACTION_DUPLICATE) return watch();
    const TanvoroResult result = duplicate(session, job_id, new_id);
    return is_missing(result) ? watch() : result;
}

// ---- What becomes of a job

/// Asks for a job's status until it is one that `wanted` accepts, for so many seconds at most. Without a limit (0
/// or less), a job that has gone ends the wait within a second, and a server that does not tell the status for
/// another reason gets half a minute: it may be busy with that very job.
template <class Wanted>
TanvoroResult wait_for_status(TanvoroSessionHandle *session, const char *job_id, Wanted wanted, int32_t limit,
                              const TanvoroNBTicket *ticket) {
    constexpr Milliseconds pause_time(100);
    constexpr int32_t pauses_per_second = 10;
    constexpr int32_t patience = 30; // seconds
    TanvoroServerHandle *server = session->server_handle;
    for (int64_t waited = 0, failing = 0;;) { // in pauses
        const Moment asked = clock_now();
        Returned<char> status;
        TanvoroResult result = TANVORO_RESULT_CONNECTION_FAILED;
        if (is_connected(server))
            result = trpc_blocking_JOBM_getJobAttribute(session, job_id, "status", &status.value, nullptr);
        if (result == TANVORO_RESULT_OK && !status.value) result = TANVORO_RESULT_ITEM_NOT_FOUND;
        if (result == TANVORO_RESULT_OK && wanted(status.value, asked)) return result;
        if (result == TANVORO_RESULT_CONNECTION_FAILED && !reconnects(server)) return result;
        // A question without an answer has waited as long as the handle's limit says. With the same result the
        // server itself can answer at once.
        const int64_t most = result == TANVORO_RESULT_TIMEOUT ? read_shared(server->timeout_seconds) : 0;
        const int64_t silence =
            std::min(most, std::chrono::floor<std::chrono::seconds>(clock_now() - asked).count());
        const int64_t pauses = 1 + std::max<int64_t>(silence, 0) * pauses_per_second;
        failing = result == TANVORO_RESULT_OK || !is_connected(server) ? 0 : failing + pauses;
        const int32_t seconds = result == TANVORO_RESULT_JOB_NOT_FOUND ? 1 : patience;
        if (limit <= 0 && failing > pauses_per_second * seconds) return result;
        if (!pause(ticket, pause_time)) return TANVORO_RESULT_CANCELED;
        waited += pauses;
        if (waited / pauses_per_second > limit && limit > 0) return TANVORO_RESULT_TIMEOUT;
    }
}

bool is_spooled(const char *status, Moment) {
    return equal(status, "done spooling");
}

/// Waits until a rip is over that the server has just been asked for. One that `begins` may do so a moment later:
/// until it is seen, or that moment has passed, no other status tells its end.
TanvoroResult wait_for_rip(TanvoroSessionHandle *session, const char *job_id, bool begins,
                           const TanvoroNBTicket *ticket) {
    const Moment latest = moment_after(server_moment);
    const auto is_over = [&](const char *status, Moment asked) {
        begins = begins && !rips(status) && asked < latest;
        return !begins && !rips(status);
    };
    return wait_for_status(session, job_id, is_over, 0, ticket);
}

} // namespace

TanvoroResult trpc_blocking_JOBM_performActionAndWaitForNewJobID(TanvoroSessionHandle *session,
                                                                 TanvoroJobAction action, const char *job_id,
                                                                 char *new_job_id, TanvoroNBTicket *nbticket) {
    if (const TanvoroResult refusal = check_id(job_id); refusal != TANVORO_RESULT_OK) return refusal;
    std::string new_id;
    const TanvoroResult result = perform_and_find(session, action, job_id, new_id, nbticket);
    const TanvoroResult stored = store_id(new_id, new_job_id);
    return result == TANVORO_RESULT_OK ? stored : result;
}

TanvoroResult trpc_blocking_JOBM_ripJob(TanvoroSessionHandle *session, const char *job_id, char *new_job_id,
                                        TanvoroNBTicket *nbticket) {
    if (const TanvoroResult refusal = check_id(job_id); refusal != TANVORO_RESULT_OK) return refusal;
    std::string new_id;
    TanvoroResult result = perform_and_find(session, TANVORO_JOBACTION_RIP, job_id, new_id, nbticket);
    if (result == TANVORO_RESULT_OK && (new_id.empty() || new_id == job_id)) {
        const bool has_failed = new_id.empty();
        result = wait_for_rip(session, job_id, !has_failed, nbticket);
        if (result == TANVORO_RESULT_JOB_NOT_FOUND) result = TANVORO_RESULT_OK; // it was deleted
    }
    const TanvoroResult stored = store_id(new_id, new_job_id);
    return result == TANVORO_RESULT_OK ? stored : result;
}

TanvoroResult trpc_blocking_JOBM_recallAndRerip(TanvoroSessionHandle *session, const char *job_id, uint8_t release,
                                                uint8_t queued, TanvoroNBTicket *nbticket) {
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const int32_t limit = read_shared(session->server_handle->timeout_seconds);
    // The connection may have broken behind the step before.
    const auto stay_connected = [&] { wait_for_connection(session->server_handle, limit); };
    for (const TanvoroJobAction action : {TANVORO_JOBACTION_PRESS_RECALL, TANVORO_JOBACTION_REMOVE_RASTER}) {
        stay_connected();
        const TanvoroResult result = trpc_blocking_JOBM_performActionForSingleJob(session, action, job_id, nullptr);
        if (nb_is_canceled(nbticket)) return TANVORO_RESULT_CANCELED;
        if (result == TANVORO_RESULT_CONNECTION_FAILED) return result; // nobody knows what was done
    }
    const TanvoroResult spooled = wait_for_status(session, job_id, is_spooled, limit, nbticket);
    if (spooled != TANVORO_RESULT_OK) return spooled;
    if (release) {
        AttributeList settings, list;
        settings.add("job release state", "production").add("queued for printing?", queued ? "yes" : "no");
        list.add("post rip settings", nullptr, false, settings.get());
        stay_connected();
        JOBM_setJobAttributes(session, job_id, list.get(), nullptr);
    }
    stay_connected();
    if (nb_is_canceled(nbticket)) return TANVORO_RESULT_CANCELED;
    return trpc_blocking_JOBM_performAction(session, &job_id, 1, TANVORO_JOBACTION_RIP, nullptr);
}

} // namespace tanvoro
