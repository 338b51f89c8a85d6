// The job event channel: the jobs that there are, and then everything that happens to them.
//
// A subscription has two threads. The program's callback runs on both, but never on both at once:
//
//     the ticket's worker thread                  the connection's message thread
//     ──────────────────────────                  ───────────────────────────────
//     listens and asks for the messages    ──▶    a job message has come: waits at the gate
//     reads the job list, page by page,
//     and delivers it                                   ┊  (more messages queue up behind)
//     opens the gate                       ──▶    delivers the event, and from now on each as it comes
//     waits until the ticket is canceled
//     stops listening                      ◀──    no delivery is left
//
// So the list comes first, nothing is missed, and events that the list has overtaken follow in their order. The
// gate opens once and for all, whatever becomes of the list; beyond it nothing is shared and nothing locked. Both
// threads may make calls on the connection at any time, because neither of them is the one that reads the replies.
#include "api/jobm/messages.h"
#include "api/shared/answers.h"
#include "api/shared/broken_links.h"
#include "api/shared/inner_call.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/attribute_list.h"
#include "platform/trace.h"

#include <array>
#include <latch>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace tanvoro {

namespace {

using Callback = EventCallback<TanvoroJobEvent>;

// ---- The selection

/// Whether an attribute is one that a selection's entry names. An entry "/a/b" names "a" too.
bool names(const Attribute &entry, const Attribute &attribute) noexcept {
    if (entry.key == attribute.key) return !entry.value || equal(entry.value, attribute.value);
    return entry.key.starts_with('/') && entry.key.substr(1).starts_with(attribute.key);
}

/// Whether an event passes the selection. A locked "ID" entry keeps the events of all other jobs out; other locked
/// entries select nothing, and a selection of nothing else lets everything pass.
bool passes(const TanvoroJobEvent &event, const TanvoroAttributes *selection) noexcept {
    if (!selection || !event.attributes) return true;
    bool selected = false;
    int32_t without_effect = 0;
    for (const Attribute &entry : entries(selection)) {
        if (entry.key == "ID" && entry.value) {
            if (equal(entry.value, event.job_id))
                selected = true;
            else if (entry.locked)
                return false;
        } else if (entry.locked) {
            ++without_effect;
        } else {
            selected = selected || std::ranges::any_of(entries(event.attributes), [&](const Attribute &attribute) {
                           return names(entry, attribute);
                       });
        }
    }
    return selected || without_effect == selection->num_attributes;
}

/// The selection as the server knows it, which then sends less. It has one for each connection.
class SelectionOnServer {
public:
    SelectionOnServer(TanvoroSessionHandle *session, TanvoroAttributes *selection)
        : session_(session), con_handle_(selection ? con_handle() : -1) {
        if (con_handle_ >= 0) trpc_physical_JOBM_registerMask(session_, con_handle_, selection, nullptr);
    }
    ~SelectionOnServer() {
        if (con_handle_ < 0 || con_handle() != con_handle_) return;
        const LimitedCalls calls(1); // second: nobody needs the answer
        trpc_physical_JOBM_registerMask(session_, con_handle_, nullptr, nullptr);
    }
    SelectionOnServer(const SelectionOnServer &) = delete;
    SelectionOnServer &operator=(const SelectionOnServer &) = delete;

private:
    /// Negative when the server takes no selection.
    int32_t con_handle() const noexcept {
        constexpr int32_t first_version = 12; // of which only some servers take one
        const TanvoroServerHandle *server = session_->server_handle;
        const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server);
        const int32_t version = read_shared(server->protocol_version);
        const bool taken = version > first_version ||
                           (version == first_version && extension && read_shared(extension->custom_impose));
        return taken ? tanvoro_lookup_con_handle(server) : -1;
    }

    TanvoroSessionHandle *session_;
    const int32_t con_handle_;
};

// ---- The job list

/// Keeps the list as it is, so that jobs which come and go meanwhile do not shift its pages.
class ListLock {
public:
    explicit ListLock(TanvoroSessionHandle *session) : session_(session) { JOBM_lockJobList(session, nullptr); }
    ~ListLock() { JOBM_unlockJobList(session_, nullptr); }
    ListLock(const ListLock &) = delete;
    ListLock &operator=(const ListLock &) = delete;

private:
    TanvoroSessionHandle *session_;
};

/// A number that changes, for all that matters, whenever an attribute does.
size_t digest(const TanvoroAttributes *attributes) noexcept {
    size_t sum = 0;
    const auto add = [&](size_t part) { sum = (sum ^ part) * 0x100000001b3; };
    for (const Attribute &attribute : entries(attributes)) {
        add(std::hash<std::string_view>()(attribute.key));
        add(attribute.value ? std::hash<std::string_view>()(attribute.value) : 0);
        add(attribute.locked);
        add(digest(attribute.nested));
    }
    return sum;
}

/// The jobs that there are when a subscription begins.
class JobList {
public:
    JobList(const Callback &program, TanvoroServerHandle *server, const TanvoroAttributes *selection) noexcept
        : program_(program), server_(server), selection_(selection) {}

    /// Delivers every job, and an event without one as the end. A list that breaks off has no end, and gives the
    /// reason; with its connection it comes back, and tells behind the end, like live events, of jobs that have
    /// changed or gone meanwhile.
    TanvoroResult deliver() {
        const TanvoroResult result = repeat_when_connected(server_, nullptr, never, [&] { return read(); });
        if (nb_is_canceled(nullptr)) return TANVORO_RESULT_CANCELED;
        const bool refused = delivered_.empty() && !is_unanswered(result); // which leaves the events to follow
        if (result != TANVORO_RESULT_OK && !refused) return result;
        deliver(TANVORO_JOBEVENTTYPE_INITIAL, nullptr, nullptr);
        for (auto &[id, attributes] : changed_) {
            if (nb_is_canceled(nullptr)) return TANVORO_RESULT_CANCELED;
            std::string job = id;
            deliver(TANVORO_JOBEVENTTYPE_CHANGED, job.data(), attributes.get());
        }
        for (std::string &id : gone_) deliver(TANVORO_JOBEVENTTYPE_DELETED, id.data(), nullptr);
        return TANVORO_RESULT_OK;
    }

    /// The connection on which the whole list was read, or 0. News that came on an earlier one is older.
    int32_t uid() const noexcept { return uid_; }

private:
    static constexpr int32_t page_size = 16;

    struct Delivered {
        int32_t reading = 0; // the last one that has found the job
        size_t digest = 0;   // of what it was like then
    };

    TanvoroResult read() {
        const FirstConnection connection(server_);
        JobSession session(server_);
        TanvoroResult result = session ? read_pages(session.get()) : session.result();
        // Nobody knows whether the lock has outlasted the connection: jobs may have moved to pages that were read.
        if (!connection.stands()) result = TANVORO_RESULT_CONNECTION_FAILED;
        if (result == TANVORO_RESULT_CONNECTION_FAILED) wait_for_connection(server_); // on which the session ends
        if (result == TANVORO_RESULT_OK) uid_ = connection.uid();
        return result;
    }

    TanvoroResult read_pages(TanvoroSessionHandle *session) {
        const ListLock lock(session);
        ++readings_;
        int32_t jobs = 0, page = 1;
        TanvoroResult result = JOBM_getNumJobs(session, &jobs, nullptr);
        for (int32_t skip = 0; result == TANVORO_RESULT_OK && page > 0 && skip < jobs; skip += page) {
            if (nb_is_canceled(nullptr)) return TANVORO_RESULT_CANCELED;
            result = read_page(session, skip, page);
        }
        return result == TANVORO_RESULT_OK ? find_gone(session) : result;
    }

    /// Delivers a few jobs and gives their number: 0 when there are no more.
    TanvoroResult read_page(TanvoroSessionHandle *session, int32_t skip, int32_t &count) {
        std::array<char[TANVORO_JOB_ID_MAX], page_size> ids{};
        std::array<char *, page_size> places;
        std::ranges::copy(ids, places.begin());
        count = page_size;
        RecordList<TanvoroAttributes> jobs(count);
        const TanvoroResult result =
            JOBM_getJobListWithAttributes(session, skip, page_size, places.data(), &jobs.records, &count, nullptr);
        if (result != TANVORO_RESULT_OK) return result;
        if (!jobs.records) count = 0;
        for (int32_t i = 0; i < count; i++) {
            const auto [job, is_new] = delivered_.try_emplace(places[i]);
            const Delivered before = std::exchange(job->second, {readings_, digest(jobs.records[i])});
            if (is_new)
                deliver(TANVORO_JOBEVENTTYPE_INITIAL, places[i], jobs.records[i]);
            else if (job->second.digest != before.digest)
                changed_[places[i]] = own_copy(jobs.records[i]);
        }
        return result;
    }

    /// Looks for jobs that only an earlier reading has found. The news of their end was lost with its connection.
    TanvoroResult find_gone(TanvoroSessionHandle *session) {
        gone_.clear();
        for (const auto &[id, job] : delivered_) {
            if (job.reading == readings_) continue;
            Returned<char> status;
            const TanvoroResult result =
                JOBM_getJobAttribute(session, id.c_str(), "status", &status.value, nullptr);
            if (is_unanswered(result)) return result;
            if (result == TANVORO_RESULT_JOB_NOT_FOUND) gone_.push_back(id);
        }
        return TANVORO_RESULT_OK;
    }

    void deliver(TanvoroJobEventType type, char *id, TanvoroAttributes *attributes) const {
        TanvoroJobEvent event{};
        event.event_type = type;
        event.job_id = id;
        event.attributes = attributes;
        event.server_handle = server_;
        find_device(attributes, event.device_index);
        if (type == TANVORO_JOBEVENTTYPE_INITIAL || passes(event, selection_)) program_(&event);
    }

    const Callback &program_;
    TanvoroServerHandle *server_;
    const TanvoroAttributes *selection_;
    int32_t uid_ = 0;
    int32_t readings_ = 0;
    std::unordered_map<std::string, Delivered> delivered_; // a list that begins anew goes on with the other jobs
    std::map<std::string, RecordOwner<TanvoroAttributes>> changed_;
    std::vector<std::string> gone_;
};

// ---- Live events

/// Some servers give a job a new id, and tell of it like of any other change. For the program the old job goes and
/// a new one comes.
bool replace_job(const Callback &program, const TanvoroJobEvent &change) {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(change.server_handle);
    if (!extension || !equal(extension->protocol, "qpl4")) return false;
    const char *id = nullptr;
    for (const Attribute &attribute : entries(change.attributes))
        if (attribute.key == "ID") id = attribute.value;
    if (!id || equal(id, change.job_id)) return false;

    TanvoroJobEvent event = change;
    event.event_type = TANVORO_JOBEVENTTYPE_DELETED;
    event.attributes = nullptr;
    program(&event);

    Returned<TanvoroAttributes> attributes;
    read_about_event(change.server_handle, [&] {
        JobSession session(change.server_handle);
        return session ? JOBM_getJobAttributes(session.get(), id, &attributes.value, nullptr) : session.result();
    });
    event.event_type = TANVORO_JOBEVENTTYPE_NEW_JOB;
    event.job_id = const_cast<char *>(id);
    event.attributes = attributes.value;
    program(&event);
    return true;
}

/// Whether the server can send changes combined; nothing when it does not say so in time.
std::optional<bool> combines_changes(TanvoroServerHandle *server) {
    int32_t major = 0, minor = 0;
    // The query itself has no result, but its ticket has.
    const TanvoroResult result = run_inner_call(nullptr, {.repeats = false}, [&](TanvoroNBTicket *ticket) {
        JOBM_query_api_version(server, &major, &minor, ticket);
        return TANVORO_RESULT_OK;
    });
    if (is_unanswered(result)) return std::nullopt;
    return major > 3 || (major == 3 && minor >= 17);
}

class JobEvents {
public:
    JobEvents(TanvoroSessionHandle *session, const Callback &program) : session_(session), program_(program) {}

    void select(TanvoroAttributes *selection) noexcept { selection_ = selection; }
    /// Has the server send changes combined, if it can.
    void combine_changes() {
        const FirstConnection connection(session_->server_handle);
        if (!combines_changes(session_->server_handle).value_or(false)) return;
        combining_uid_ = connection.uid();
        single_since_ = INT32_MAX;
    }

    /// Returns when the ticket is canceled.
    TanvoroResult follow(bool with_list, TanvoroNBTicket *ticket) {
        Subscription subscription(
            session_->server_handle, ticket,
            [this](Subscription &events, const TanvoroConMessage &message) { receive(events, message); });
        std::optional<Opening> gate(gate_); // the subscription cannot end while a message waits there
        subscription.ask_for({message_deleted});
        const SelectionOnServer selection(session_, selection_);
        const bool combined = single_since_ > 0;
        subscription.ask_for({message_new_job, combined ? message_coalesced_change : message_change,
                              message_page_printed, message_rip_progress, message_raster_progress,
                              message_redirect_start, message_redirect_end, message_page_committed,
                              message_document_page});
        TanvoroResult listed = TANVORO_RESULT_OK;
        if (with_list) {
            JobList list(program_, session_->server_handle, selection_);
            listed = list.deliver();
            list_uid_ = list.uid();
        }
        gate.reset();
        if (listed != TANVORO_RESULT_OK) return listed;
        subscription.report_ready();
        const TanvoroResult result = combined ? subscription.wait_for_cancel([&] { look_at_server(subscription); })
                                              : subscription.wait_for_cancel();
        if (result != TANVORO_RESULT_OK)
            tanvoro_trace("trpc_blocking_JOBM_getEvents: nb_block_until_canceled failed\n");
        subscription.stop_listening();
        return result;
    }

private:
    /// Opens the gate in its end, whatever becomes of the list.
    class Opening {
    public:
        explicit Opening(std::latch &gate) noexcept : gate_(gate) {}
        ~Opening() { gate_.count_down(); }
        Opening(const Opening &) = delete;
        Opening &operator=(const Opening &) = delete;

    private:
        std::latch &gate_;
    };

    /// An older server can take the place of one that combines changes. It sends each change by itself.
    void look_at_server(Subscription &subscription) {
        TanvoroServerHandle *server = session_->server_handle;
        const FirstConnection connection(server);
        if (connection.uid() == combining_uid_ || single_since_ < INT32_MAX || !connection.stands()) return;
        const std::optional<bool> combines = combines_changes(server);
        if (!combines || !connection.stands()) return; // it is asked again, or was another server perhaps
        combining_uid_ = connection.uid();
        if (*combines) return;
        single_since_ = connection.uid();
        subscription.ask_for({message_change});
    }

    void receive(Subscription &events, const TanvoroConMessage &message) {
        EventRecord<TanvoroJobEvent> event(events);
        if (!is_wanted(message) || !read_job_message(message, *event.get())) return;
        gate_.wait();
        if (is_outdated(message)) return;
        if (!passes(*event.get(), selection_) || !events.count_event()) return;
        if (!is_change(message) || !replace_job(program_, *event.get())) program_(event.get());
    }

    /// Whether the list was read on a later connection, and knows better what has become of the job.
    bool is_outdated(const TanvoroConMessage &message) const noexcept {
        const bool is_listed =
            message.code == message_new_job || message.code == message_deleted || is_change(message);
        return is_listed && message.uid < list_uid_;
    }

    static bool is_change(const TanvoroConMessage &message) noexcept {
        return message.code == message_change || message.code == message_coalesced_change;
    }

    /// Other subscriptions of the connection may have asked for other messages.
    bool is_wanted(const TanvoroConMessage &message) const noexcept {
        switch (message.code) {
        case message_change: return message.uid >= single_since_;
        case message_coalesced_change: return message.uid < single_since_;
        case message_job_list: return message.arg2 == session_->session_id && !ends_list(message);
        default: return true;
        }
    }

    /// A server that sends the job list by itself ends it with a message that is no event.
    bool ends_list(const TanvoroConMessage &message) const noexcept {
        if (message.arg3 != 1) return false;
        con_unset_interest(message.uid, message_job_list);
        return true;
    }

    TanvoroSessionHandle *session_;
    const Callback program_;
    TanvoroAttributes *selection_ = nullptr;
    int32_t combining_uid_ = 0;            // the last connection whose server combines changes
    std::atomic<int32_t> single_since_{0}; // the connection from which on changes come one by one
    std::latch gate_{1};
    int32_t list_uid_ = 0; // JobList::uid(), once the gate is open
};

} // namespace

TanvoroResult trpc_blocking_JOBM_getEvents(TanvoroSessionHandle *session, uint8_t initialize,
                                           void(MSWSTDCALL *callback)(TanvoroJobEvent *),
                                           TanvoroNBTicket *nbticket) {
    return JobEvents(session, Callback(callback)).follow(initialize, nbticket);
}

TanvoroResult trpc_blocking_JOBM_getEventsEx(TanvoroSessionHandle *session, uint8_t initialize,
                                             void(MSWSTDCALL *callback)(TanvoroJobEvent *, void *),
                                             void *local_state, TanvoroNBTicket *nbticket) {
    return JobEvents(session, Callback(callback, local_state)).follow(initialize, nbticket);
}

TanvoroResult trpc_blocking_JOBM_getFilteredEvents(TanvoroSessionHandle *session, uint8_t initialize,
                                                   uint8_t coalesce_changes, TanvoroAttributes *selected_attributes,
                                                   void(MSWSTDCALL *callback)(TanvoroJobEvent *, void *),
                                                   void *local_state, TanvoroNBTicket *nbticket) {
    JobEvents events(session, Callback(callback, local_state));
    events.select(selected_attributes);
    if (coalesce_changes) events.combine_changes();
    return events.follow(initialize, nbticket);
}

} // namespace tanvoro
