// Restarting the server, and the like: it may be gone before it answers.
#include "bodies/server.h"
#include "platform/handle.h"

namespace tanvoro {

namespace {

constexpr int32_t answer_limit = 8; // seconds

/// Sends a request with the handle's user name and password. A server that goes away over it has done what it was
/// asked for, but only when the request has left.
template <class Request, class... Inputs>
TanvoroResult ask_to_leave(Request request, TanvoroServerHandle *server, Inputs... inputs) {
    const Credentials user = handle_credentials(server);
    const LimitedCalls calls(answer_limit);
    const TanvoroResult result = request(server, user.username.c_str(), user.password.c_str(), inputs..., nullptr);
    const bool unanswered = result == TANVORO_RESULT_TIMEOUT || result == TANVORO_RESULT_CONNECTION_FAILED ||
                            result == TANVORO_RESULT_CANCELED;
    return unanswered && calls.sent() ? TANVORO_RESULT_OK : result;
}

} // namespace

TanvoroResult trpc_blocking_SERVER_restart(TanvoroServerHandle *server_handle, TanvoroNBTicket *) {
    return ask_to_leave(trpc_physical_SERVER_restart, server_handle);
}

TanvoroResult trpc_blocking_SERVER_reboot(TanvoroServerHandle *server_handle, TanvoroNBTicket *) {
    return ask_to_leave(trpc_physical_SERVER_reboot, server_handle);
}

TanvoroResult trpc_blocking_SERVER_waitAndRestart(TanvoroServerHandle *server_handle, uint8_t do_reboot,
                                                  int32_t delay_seconds, TanvoroNBTicket *) {
    return ask_to_leave(trpc_physical_SERVER_waitAndRestart, server_handle, do_reboot, delay_seconds);
}

TanvoroResult trpc_blocking_SERVER_shutdown(TanvoroServerHandle *server_handle, TanvoroNBTicket *) {
    return ask_to_leave(trpc_physical_SERVER_shutdown, server_handle);
}

TanvoroResult trpc_blocking_SERVER_clear(TanvoroServerHandle *server_handle, TanvoroNBTicket *) {
    return ask_to_leave(trpc_physical_SERVER_clear, server_handle);
}

} // namespace tanvoro
