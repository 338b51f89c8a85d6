// What stands behind the call frame: one run of a hand-written body, or one attempt of a remote call.
#pragma once

#include "call/call_trace.h"

namespace tanvoro {

/// The server handle of a call: the parameter that the function names, or that of the session there. NULL when it
/// has none.
TanvoroServerHandle *server_of(const Function &function, const Slot *arguments) noexcept;

inline TanvoroNBTicket *ticket_of(const Function &function, const Slot *arguments) noexcept {
    return argument<TanvoroNBTicket *>(arguments[function.parameters.size() - 1]);
}

/// Runs the function once, on the calling thread.
Outcome attempt(const Function &function, const Slot *arguments);

} // namespace tanvoro
