// Pauses of work that waits for something: pause() of platform/ticket.h ends with a cancel, this one when the
// connection is back.
#pragma once

#include "platform/handle.h"
#include "platform/ticket.h"

namespace tanvoro {

/// Waits for a connection that is just being renewed, though not for long: calls on it are refused meanwhile. For
/// work that tidies up, also after a cancel.
inline void await_connection(const TanvoroServerHandle *server) noexcept {
    constexpr uint32_t step = 250; // milliseconds
    constexpr int steps = 40;
    for (int i = 0; i < steps && !is_connected(server) && reconnects(server); i++) Sleep(step);
}

} // namespace tanvoro
