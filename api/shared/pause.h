// Work whose connection breaks and comes back: pause() of platform/ticket.h ends with a cancel, the waits here when
// the connection is there, too. What must be done also after a cancel is in sure_call.h.
#pragma once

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

/// Waits for a connection that comes back, as long as the calling thread's work is not canceled, and for so many
/// seconds at most (0 or less: without a limit). Whether it is there.
inline bool wait_for_connection(const TanvoroServerHandle *server, int32_t seconds = 0) noexcept {
    constexpr Milliseconds step(250);
    constexpr int32_t steps_per_second = 4;
    for (int32_t steps = 0; !is_connected(server); steps++) {
        const bool late = seconds > 0 && steps / steps_per_second >= seconds;
        if (late || !reconnects(server) || !pause(nullptr, step)) return false;
    }
    return true;
}

/// Makes a step of longer work, and makes it again when it has failed with its connection and that comes back:
/// until a cancel of the ticket (NULL: the calling thread's), or until `end`. For steps that can be made twice.
template <class Step>
TanvoroResult repeat_when_connected(const TanvoroServerHandle *server, const TanvoroNBTicket *ticket, Moment end,
                                    Step step) {
    constexpr Milliseconds look(250);
    for (;;) {
        const TanvoroResult result = step();
        if (result != TANVORO_RESULT_CONNECTION_FAILED || !reconnects(server) || clock_now() >= end) return result;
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

} // namespace tanvoro
