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

} // namespace tanvoro
