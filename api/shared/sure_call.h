// Calls that longer work must not leave out, however it ends: they complete what it has begun on the server, or
// take back what is there for nobody any more, such as a job, a file or a folder.
#pragma once

#include "api/shared/pause.h"

namespace tanvoro {

/// Waits for the connection of such a call, also after a cancel, though not for long.
inline void wait_for_connection_surely(const TanvoroServerHandle *server) noexcept {
    const TicketScope whatever_is_canceled(-1);
    wait_for_connection(server, 10);
}

/// Makes the call once the connection is there, and again when the link has broken meanwhile or a cancel has ended
/// it, so it must be one that may be made twice.
template <class Call>
TanvoroResult call_surely(const TanvoroServerHandle *server, Call call) {
    TanvoroResult result = TANVORO_RESULT_CONNECTION_FAILED;
    for (int attempts = 0; attempts < 3; attempts++) { // one for each of the two, and one that gets through
        wait_for_connection_surely(server);
        if (!is_connected(server)) break;
        result = call();
        if (result != TANVORO_RESULT_CONNECTION_FAILED && result != TANVORO_RESULT_CANCELED) break;
    }
    return result;
}

} // namespace tanvoro
