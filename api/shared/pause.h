// Pauses that end early when the work is not wanted any more.
#pragma once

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

} // namespace tanvoro
