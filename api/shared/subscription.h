// Event subscriptions: a program's callback gets the server's messages of some codes, as records, until the ticket
// of the subscription is canceled. Every family with events uses this one. A family says which codes it wants and
// turns a message into its record:
//
//     TanvoroResult trpc_blocking_LP_getEvents(TanvoroSessionHandle *handle, void (*callback)(TanvoroLpEvent *),
//                                              TanvoroNBTicket *nbticket) {
//         const EventCallback<TanvoroLpEvent> program(callback);
//         Subscription subscription(handle->server_handle, nbticket,
//                                   [&](Subscription &events, const TanvoroConMessage &message) {
//             if (message.code != lp_event) return;
//             EventRecord<TanvoroLpEvent> event(events);
//             event->lp_name = copy_text(message.data);
//             if (events.count_event()) program(event.get());
//         });
//         subscription.ask_for({lp_event});
//         subscription.listen();
//         subscription.wait_for_cancel();
//         return TANVORO_RESULT_OK;
//     }
#pragma once

#include "platform/connection.h"
#include "platform/owner.h"
#include "platform/trace.h"

#include <functional>
#include <initializer_list>
#include <vector>

namespace tanvoro {

class Subscription {
public:
    /// Turns a message into an event. It gets every message of the connection, also those that others asked for,
    /// one at a time and on the connection's message thread. The calls that it makes belong to the subscription's
    /// ticket, so that a cancel ends them.
    using Handler = std::function<void(Subscription &, const TanvoroConMessage &)>;

    Subscription(TanvoroServerHandle *server, TanvoroNBTicket *ticket, Handler handler);
    /// Ends the subscription.
    ~Subscription();
    Subscription(const Subscription &) = delete;
    Subscription &operator=(const Subscription &) = delete;

    /// Asks the server for messages of these codes, in this order.
    void ask_for(std::initializer_list<int32_t> codes);
    /// From now on the handler gets messages.
    void listen();
    /// Counts one on the ticket, which tells whoever watches it that the subscription stands.
    void report_ready();
    /// Returns when the ticket is canceled; false when the wait failed, which ends the subscription too.
    bool wait_for_cancel();
    /// The handler gets no further message and does not run any more.
    void stop_listening() noexcept;

    /// Counts an event on the ticket. False when the ticket is canceled: the event is not delivered.
    bool count_event();
    TanvoroServerHandle *server() const noexcept { return server_; }

private:
    int32_t uid() const noexcept;
    static void receive(TanvoroConMessage *message, void *subscription) noexcept;

    TanvoroServerHandle *server_;
    TanvoroNBTicket *ticket_;
    Handler handler_;
    std::vector<int32_t> codes_;
    bool listening_ = false;
};

/// A program's callback for events, with or without a state of the program's. It may be NULL: then events are only
/// counted.
template <class Event>
class EventCallback {
public:
    using Plain = void(MSWSTDCALL *)(Event *event);
    using WithState = void(MSWSTDCALL *)(Event *event, void *local_state);

    explicit EventCallback(Plain callback) noexcept : plain_(callback) {}
    EventCallback(WithState callback, void *local_state) noexcept : with_state_(callback), state_(local_state) {}

    /// A callback that throws has had its event, and gets the next one.
    void operator()(Event *event) const noexcept {
        try {
            if (plain_) plain_(event);
            if (with_state_) with_state_(event, state_);
        } catch (...) {
            tanvoro_trace("an event callback has thrown an exception\n");
        }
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

/// The NUL-terminated texts of a message's payload, one after another. Nothing is read behind its end.
class MessageTexts {
public:
    explicit MessageTexts(const TanvoroConMessage &message) noexcept
        : next_(message.data), left_(message.data && message.data_length > 0 ? message.data_length : 0) {}

    /// Whether a text begins within the payload.
    bool more() const noexcept { return left_ > 0; }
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
