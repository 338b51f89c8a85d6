// What a body does about links that break and come back, and about its own cancel. Most need nothing of this: a
// body that returns TANVORO_RESULT_CONNECTION_FAILED begins anew on the next connection. Else:
//
//     what was done must not be done twice          do_not_repeat()             (call/function.h)
//     a step of such work may be made twice         repeat_when_connected()
//     an inner call on a ticket, in such work       when_connected()
//     a step must be made, whatever comes           call_surely()
//     what was made there is for nobody any more    undo_surely()
//     is it still the link on which work began?     FirstConnection
//     more is read about an event                   read_about_event()          (api/shared/subscription.h)
//     a failed body leaves something in its outputs outputs_are_set()           (call/function.h)
//     it waits for something else                   pause()                     (platform/ticket.h)
#pragma once

#include "call/function.h"
#include "platform/handle.h"
#include "platform/ticket.h"

namespace tanvoro {

/// The connection on which work began. When a link breaks, nobody knows how much of what is not answered has
/// reached the server, and the messages in between are lost, also when another link has taken its place.
class FirstConnection {
public:
    explicit FirstConnection(const TanvoroServerHandle *server) noexcept
        : FirstConnection(server, read_shared(server->uid)) {}
    FirstConnection(const TanvoroServerHandle *server, int32_t uid) noexcept : server_(server), uid_(uid) {}

    bool stands() const noexcept { return read_shared(server_->uid) == uid_ && is_connected(server_); }
    int32_t uid() const noexcept { return uid_; }

private:
    const TanvoroServerHandle *server_;
    int32_t uid_;
};

/// Whether the server cannot be reached any more.
inline bool is_gone(const TanvoroServerHandle *server) noexcept {
    return !is_connected(server) && !reconnects(server);
}

/// Waits for a connection that comes back, as long as the calling thread's work is not canceled, and for so many
/// seconds at most (0 or less: without a limit). Whether it is there.
inline bool wait_for_connection(const TanvoroServerHandle *server, int32_t seconds = 0) noexcept {
    const Moment end = moment_after(seconds);
    while (!is_connected(server))
        if (clock_now() >= end || !reconnects(server) || !pause(nullptr, Milliseconds(250))) return false;
    return true;
}

/// Makes a step of longer work, and makes it again when it has failed with its connection and that comes back:
/// until a cancel of the ticket (NULL: the calling thread's), or until `end`. For steps that can be made twice.
template <class Step>
TanvoroResult repeat_when_connected(const TanvoroServerHandle *server, const TanvoroNBTicket *ticket, Moment end,
                                    Step step) {
    constexpr Milliseconds look(250);
    for (;;) {
        const FirstConnection connection(server);
        const bool stood = connection.stands();
        const TanvoroResult result = step();
        if (result != TANVORO_RESULT_CONNECTION_FAILED || !reconnects(server) || clock_now() >= end) return result;
        if (stood && connection.stands()) return result; // the server itself has answered that
        if (!pause(ticket, look)) return TANVORO_RESULT_CANCELED;
    }
}

/// The same for as long as the handle's time limit allows.
template <class Step>
TanvoroResult repeat_when_connected(const TanvoroServerHandle *server, const TanvoroNBTicket *ticket, Step step) {
    return repeat_when_connected(server, ticket, moment_after(read_shared(server->timeout_seconds)), step);
}

/// The start of an inner call whose caller's work does not begin anew: on a connection that is just coming back, it
/// waits for that. A call that has failed to start has begun nothing.
template <class Start>
auto when_connected(const TanvoroServerHandle *server, const TanvoroNBTicket *caller, Start start) {
    return [=](TanvoroNBTicket *ticket) {
        return repeat_when_connected(server, caller, [&] { return start(ticket); });
    };
}

// ---- Calls that longer work must not leave out, however it ends: they complete what it has begun on the server,
// or take back what is there for nobody any more, such as a job, a file or a folder.

/// Waits for the connection of such a call, also after a cancel, for as long as time_to_tidy() allows. False: the
/// call is left out.
inline bool wait_for_connection_surely(const TanvoroServerHandle *server) noexcept {
    const TicketScope whatever_is_canceled(-1);
    const int32_t seconds = time_to_tidy(server, !is_connected(server));
    return seconds > 0 && wait_for_connection(server, seconds);
}

/// Makes the call once the connection is there, and again when the link has broken meanwhile or a cancel has ended
/// it, so it must be one that may be made twice.
template <class Call>
TanvoroResult call_surely(const TanvoroServerHandle *server, Call call) {
    TanvoroResult result = TANVORO_RESULT_CONNECTION_FAILED;
    // One attempt for each of the two, and one that gets through.
    for (int attempts = 0; attempts < 3 && wait_for_connection_surely(server); attempts++) {
        result = call();
        if (result != TANVORO_RESULT_CONNECTION_FAILED && result != TANVORO_RESULT_CANCELED) break;
    }
    return result;
}

/// The same for a call that takes something back.
template <class Call>
TanvoroResult undo_surely(const TanvoroServerHandle *server, Call call) {
    return call_surely(server, [&] {
        const LimitedCalls calls(tidying_limit(server));
        return call();
    });
}

} // namespace tanvoro
