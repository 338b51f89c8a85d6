// Pauses of work that waits for something: pause() of platform/ticket.h ends with a cancel, this one when the
// connection is back.
#pragma once

#include "platform/handle.h"
#include "platform/ticket.h"

namespace tanvoro {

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

/// The same for work that tidies up, also after a cancel, though not for long.
inline void await_connection(const TanvoroServerHandle *server) noexcept {
    const TicketScope whatever_is_canceled(-1);
    wait_for_connection(server, 10);
}

/// Makes a step of longer work, and makes it again when it has failed with its connection and that comes back:
/// until a cancel, and as long as the handle's time limit allows. For steps that can be made twice, and for the
/// start of calls on a ticket: one that has failed has begun nothing.
template <class Step>
TanvoroResult repeat_when_connected(const TanvoroServerHandle *server, const TanvoroNBTicket *ticket, Step step) {
    constexpr Milliseconds look(250);
    const Moment end = reconnects(server) ? moment_after(read_shared(server->timeout_seconds)) : Moment::min();
    for (;;) {
        const TanvoroResult result = step();
        if (result != TANVORO_RESULT_CONNECTION_FAILED || clock_now() >= end || !reconnects(server)) return result;
        if (!pause(ticket, look)) return TANVORO_RESULT_CANCELED;
    }
}

} // namespace tanvoro
