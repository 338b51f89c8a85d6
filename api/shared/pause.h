// Pauses that end early: when the work is not wanted any more, or when the connection is back.
#pragma once

#include "platform/handle.h"
#include "platform/ticket.h"

#include <algorithm>

namespace tanvoro {

/// Sleeps for so long, or until the ticket is canceled. Whether it is not.
inline bool pause(const TanvoroNBTicket *ticket, Milliseconds time) noexcept {
    constexpr Milliseconds step(250);
    while (!nb_is_canceled(ticket)) {
        if (time.count() <= 0) return true;
        Sleep(static_cast<uint32_t>(std::min(time, step).count()));
        time -= step;
    }
    return false;
}

/// Waits for a connection that is just being renewed, though not for long: calls on it are refused meanwhile. For
/// work that tidies up, also after a cancel.
inline void await_connection(const TanvoroServerHandle *server) noexcept {
    constexpr uint32_t step = 250; // milliseconds
    constexpr int steps = 40;
    for (int i = 0; i < steps && !is_connected(server) && reconnects(server); i++) Sleep(step);
}

} // namespace tanvoro
