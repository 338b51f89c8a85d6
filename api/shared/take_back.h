// Taking back what is on the server for nobody any more: a job, a file, a folder.
#pragma once

#include "api/shared/pause.h"

namespace tanvoro {

/// Makes the call that removes it: once the connection is there, and again when the link has broken meanwhile or a
/// cancel has ended the call, so it must be one that may be made twice.
template <class Call>
TanvoroResult take_back(const TanvoroServerHandle *server, Call call) {
    TanvoroResult result = TANVORO_RESULT_CONNECTION_FAILED;
    for (int attempts = 0; attempts < 3; attempts++) { // one for each of the two, and one that gets through
        await_connection(server);
        if (!is_connected(server)) break;
        result = call();
        if (result != TANVORO_RESULT_CONNECTION_FAILED && result != TANVORO_RESULT_CANCELED) break;
    }
    return result;
}

} // namespace tanvoro
