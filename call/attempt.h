// What stands behind the call frame: one run of a hand-written body, or one attempt of a remote call.
#pragma once

#include "call/call_trace.h"
#include "platform/connection.h"

namespace tanvoro {

/// The server handle of a call: the parameter that the function names, or that of the session there. NULL when it
/// has none.
TanvoroServerHandle *server_of(const Function &function, const Slot *arguments) noexcept;

inline TanvoroNBTicket *ticket_of(const Function &function, const Slot *arguments) noexcept {
    return argument<TanvoroNBTicket *>(arguments[function.parameters.size() - 1]);
}

/// Runs the function once, on the calling thread.
Outcome attempt(const Function &function, const Slot *arguments);

// A remote call that no thread waits for.

/// Whether the function is such a call and nothing else.
inline bool is_remote_call(const Function &function) noexcept {
    return function.procedure && !function.body && !function.credentialed;
}
/// Sends the request. 0: `started` learns of the end. call_must_wait: it has to be made by attempt(). Otherwise the
/// call has ended with that result.
int32_t begin_attempt(const Function &function, const Slot *arguments, StartedCall &started);
/// What the call has come to, after trpc_call's status and reply. The end of that may have landed elsewhere.
Outcome end_attempt(const Function &function, const Slot *arguments, TanvoroServerHandle *server, int32_t status,
                    Buffer &reply, std::span<const uint8_t> landed = {});

} // namespace tanvoro
