// Event subscriptions: a program's callback gets the server's messages of some codes, as records, until the ticket
// of the subscription is canceled. Every family with events uses follow_events(), and gives what is its own: the
// codes, the function that fills the record, and what differs from the usual course.
//
//     TanvoroResult trpc_blocking_LP_getEventsEx(TanvoroSessionHandle *handle,
//                                                void(MSWSTDCALL *callback)(TanvoroLpEvent *, void *),
//                                                void *local_state, TanvoroNBTicket *nbticket) {
//         const auto read = [&](TanvoroLpEvent &event, const TanvoroConMessage &message) {
//             event.event_type = message.arg2;
//             event.lp_name = copy_text(MessageTexts(message).next());
//             if (message.arg2 == TANVORO_LPEVENTTYPE_DELETED) return true;
//             const auto ask = [&] { return LP_getAttributes(handle, event.lp_name, &event.attributes, nullptr); };
//             return fetched(handle->server_handle, ask) && event.attributes;
//         };
//         return follow_events<TanvoroLpEvent>(handle->server_handle, nbticket, {callback, local_state},
//                                              {.codes = {message_logical_printer}, .read = read});
//     }
//
// A subscription leaves nothing out. An event that cannot be delivered, because there is no memory for it or the
// server is not heard in time or refuses to tell more, ends the subscription, whose result says why: the program
// knows then that it has to look at the server anew. Left out is only what has gone on the server meanwhile, and a
// server event whose details are refused.
#pragma once

#include "api/shared/answers.h"
#include "api/shared/broken_links.h"
#include "platform/connection.h"
#include "platform/owner.h"
#include "platform/thread.h"
#include "platform/ticket.h"
#include "platform/trace.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <new>
#include <vector>

namespace tanvoro {

/// The steps of a subscription, for a family that does more between them than follow_events() lets it. The order of
/// the steps is fixed: who listens only after the server was asked misses what arrives in between.
class Subscription {
public:
    /// Turns a message into an event. It gets every message of the connection, also those that others asked for,
    /// one at a time and on the connection's message thread. The calls that it makes belong to the subscription's
    /// ticket: a cancel ends them, and none begins afterwards, except those that close a session. Nor does the
    /// handler get another message then. An exception means that an event is lost.
    using Handler = std::function<void(Subscription &, const TanvoroConMessage &)>;

    /// From now on the handler gets messages.
    Subscription(TanvoroServerHandle *server, TanvoroNBTicket *ticket, Handler handler);
    /// Ends the subscription.
    ~Subscription();
    Subscription(const Subscription &) = delete;
    Subscription &operator=(const Subscription &) = delete;

    /// Asks the server for messages of these codes, in this order.
    void ask_for(const std::vector<int32_t> &codes);
    /// Counts one on the ticket, which tells whoever watches it that the subscription stands.
    void report_ready();
    /// Returns when the ticket is canceled: TANVORO_RESULT_OK; or when an event is lost: the reason. Without a
    /// ticket of the caller's, the end of the connection ends it too. Meanwhile it calls `look` every second.
    TanvoroResult wait_for_cancel(const std::function<void()> &look = {}) noexcept;
    /// The handler gets no further message and does not run any more.
    void stop_listening() noexcept;

    /// Counts an event on the ticket. False when the ticket is canceled: the event is not delivered.
    bool count_event();
    TanvoroServerHandle *server() const noexcept { return server_; }

private:
    int32_t uid() const noexcept;
    void end(TanvoroResult result) noexcept;
    void lose(const TanvoroConMessage &message, TanvoroResult reason) noexcept;
    static void receive(TanvoroConMessage *message, void *subscription) noexcept;
    static void cancel(void *subscription) noexcept;

    TanvoroServerHandle *server_;
    TanvoroNBTicket *ticket_;
    Handler handler_;
    std::vector<int32_t> codes_;
    bool listening_ = false;
    std::atomic<TanvoroResult> result_{TANVORO_RESULT_PENDING}; // until the subscription is over
    CancelHook hook_;
};

/// Thrown where an event is lost: the subscription ends with that result.
struct LostEvent {
    TanvoroResult reason;
};

/// Makes a call that reads more about an event, and gives the server's answer. A connection that is just coming
/// back is waited for. When the server is not heard, or has forgotten the session, the event is lost.
template <class Call>
TanvoroResult read_about_event(const TanvoroServerHandle *server, Call call) {
    const TanvoroResult result = repeat_when_connected(server, nullptr, never, call);
    if (is_unanswered(result) || result == TANVORO_RESULT_INVALID_HANDLE) throw LostEvent{result};
    return result;
}

/// Whether such a call has brought more. What the server does not tell, without refusing it, has gone there.
template <class Call>
bool fetched(const TanvoroServerHandle *server, Call call) {
    const TanvoroResult result = read_about_event(server, call);
    if (is_refused(result)) throw LostEvent{result};
    return result == TANVORO_RESULT_OK;
}

/// The same for the result of a call without whose answer the event comes all the same. Only memory must not lack.
inline bool fetched(TanvoroResult result) {
    if (result == TANVORO_RESULT_OUT_OF_MEMORY) throw std::bad_alloc();
    return result == TANVORO_RESULT_OK;
}

/// A program's callback for events, with or without a state of the program's. It may be NULL: then events are only
/// counted.
template <class Event>
class EventCallback {
public:
    using Plain = void(MSWSTDCALL *)(Event *event);
    using WithState = void(MSWSTDCALL *)(Event *event, void *local_state);

    EventCallback(Plain callback) noexcept : plain_(callback) {}
    EventCallback(WithState callback, void *local_state) noexcept : with_state_(callback), state_(local_state) {}

    /// A callback that throws has had its event, and gets the next one.
    void operator()(Event *event) const noexcept {
        const bool returned =
            with_state_ ? call_program(with_state_, event, state_) : !plain_ || call_program(plain_, event);
        if (!returned) tanvoro_trace("an event callback has thrown an exception\n");
    }

private:
    Plain plain_ = nullptr;
    WithState with_state_ = nullptr;
    void *state_ = nullptr;
};

/// An event while its message is handled. Its texts, lists and records are on the heap and released with it; the
/// server handle is the subscription's.
template <class Event>
class EventRecord {
public:
    explicit EventRecord(const Subscription &subscription) noexcept {
        if constexpr (requires { event_.server_handle; }) event_.server_handle = subscription.server();
    }
    ~EventRecord() {
        if constexpr (requires { event_.server_handle; }) event_.server_handle = nullptr;
        clear_record(record_of<Event>(), &event_);
    }
    EventRecord(const EventRecord &) = delete;
    EventRecord &operator=(const EventRecord &) = delete;

    Event *operator->() noexcept { return &event_; }
    Event *get() noexcept { return &event_; }

private:
    Event event_{};
};

/// What a family says of its events.
template <class Event>
struct EventStream {
    /// What the server is asked for, in this order.
    std::vector<int32_t> codes;
    /// Fills the record, which is empty but for its server handle, from a message of these codes. False: no event
    /// comes of it. Here a family decides what becomes of an event whose details cannot be read.
    std::function<bool(Event &event, const TanvoroConMessage &message)> read;

    /// A call that has the server begin. It is made when its first message can be received; when it fails, so does
    /// the subscription.
    std::function<TanvoroResult()> request = {};
    bool reports_ready = false; // counts one on the ticket when the subscription stands
    bool counts_events = true;  // on the ticket
    bool last_event = false;    // an event that meets the cancel is still delivered
    /// Gives back, before the record is released, what the call trace has to show.
    void (*release)(Event &event) = nullptr;
    /// Sees the messages that others of the connection asked for.
    void (*foreign)(const TanvoroConMessage &message) = nullptr;
    /// Says in the trace or on standard error that the subscription ends without having been canceled.
    void (*complain)() = nullptr;
};

/// Delivers the events until the ticket is canceled.
template <class Event>
TanvoroResult follow_events(TanvoroServerHandle *server, TanvoroNBTicket *ticket,
                            const EventCallback<Event> &program, const EventStream<Event> &stream) {
    Subscription subscription(server, ticket, [&](Subscription &events, const TanvoroConMessage &message) {
        if (std::ranges::find(stream.codes, message.code) == stream.codes.end()) {
            if (stream.foreign) stream.foreign(message);
            return;
        }
        EventRecord<Event> event(events);
        if (!stream.read(*event.get(), message)) return;
        if (!stream.counts_events || events.count_event() || stream.last_event) program(event.get());
        if (stream.release) stream.release(*event.get());
    });
    subscription.ask_for(stream.codes);
    const TanvoroResult requested = stream.request ? stream.request() : TANVORO_RESULT_OK;
    if (requested != TANVORO_RESULT_OK) return requested;
    if (stream.reports_ready) subscription.report_ready();
    const TanvoroResult result = subscription.wait_for_cancel();
    if (result != TANVORO_RESULT_OK && stream.complain) stream.complain();
    return result;
}

/// The NUL-terminated texts of a message's payload, one after another. Nothing is read behind its end.
class MessageTexts {
public:
    explicit MessageTexts(const TanvoroConMessage &message) noexcept
        : next_(message.data), left_(message.data && message.data_length > 0 ? message.data_length : 0) {}

    /// Whether a text begins within the payload.
    bool more() const noexcept { return left_ > 0; }
    /// Whether the next text also ends within the payload.
    bool has_whole() const noexcept { return more() && std::memchr(next_, '\0', left_); }
    /// The next text, which may end with the payload; an empty one when there is none.
    const char *next() noexcept;
    /// The next character, with the byte behind it; a NUL when there is none.
    char next_mark() noexcept;
    size_t left() const noexcept { return left_; }
    /// What follows, for a trace.
    const char *rest() const noexcept { return more() ? next_ : ""; }

private:
    void pass(size_t size) noexcept;

    const char *next_;
    size_t left_;
};

} // namespace tanvoro
