// What the result of a call says of the server.
#pragma once

#include <tanvoro/common.h>

namespace tanvoro {

/// Whether the call ended without an answer. Nobody knows then whether the server has done its work, or does it
/// still.
inline bool is_unanswered(TanvoroResult result) noexcept {
    switch (result) {
    case TANVORO_RESULT_CONNECTION_FAILED:
    case TANVORO_RESULT_TIMEOUT:
    case TANVORO_RESULT_PROTOCOL_ERROR:
    case TANVORO_RESULT_OUT_OF_MEMORY: // the answer needed it
    case TANVORO_RESULT_CANCELED: return true;
    default: return false;
    }
}

/// Whether the server lacks the procedure, or has another version of it.
inline bool is_missing(TanvoroResult result) noexcept {
    return result == TANVORO_RESULT_FUNCTION_NOT_AVAILABLE || result == TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE;
}

/// Whether the server does not tell the caller what it has told before: his rights or the server have changed.
inline bool is_refused(TanvoroResult result) noexcept {
    return result == TANVORO_RESULT_ACCESS_DENIED || result == TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE;
}

} // namespace tanvoro
