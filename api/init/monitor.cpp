// Watching a server: it is pinged over a connection of its own, so that long calls on the program's connection do
// not hide whether it is there.
#include "api/init/connection_call.h"
#include "api/init/server_handle.h"
#include "api/shared/broken_links.h"
#include "bodies/init.h"
#include <tanvoro/auth.h>

#include <string>

namespace tanvoro {

namespace {

/// The monitor's own connection.
struct Watch {
    TanvoroServerHandle server{};
    ~Watch() { INIT_disconnectFromServer(&server, nullptr); }
};

/// Connects to the same server in the same way, as a guest.
TanvoroResult open_watch(const TanvoroServerHandle &watched, TanvoroServerHandle &watch) {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(&watched);
    if (!extension) return TANVORO_RESULT_CONNECTION_FAILED;
    std::string protocol = "trpc";
    if (read_shared(extension->ssl_mode)) protocol += "/ssl";
    const int32_t port = extension->fubar == connection_up ? read_shared(extension->port) : -1;
    return INIT_connectToNonStandardServer(watched.hostname, nullptr, nullptr, protocol.c_str(), port, -1, -1,
                                           &watch, nullptr);
}

/// Whether the server answers. `result` says what to tell the program when it does not. The program's connection is
/// then as lost as the monitor's, unless it has been renewed since the last answer: `uid` was its number then.
bool answers(TanvoroServerHandle &watch, TanvoroServerHandle &watched, int32_t uid, int32_t timeout_seconds,
             TanvoroNBTicket *ticket, TanvoroResult &result) {
    if (watch.protocol_version < 2) { // these servers know no ping
        watch.timeout_seconds = timeout_seconds;
        int32_t classes = 0;
        return AUTH_getNumClasses(&watch, &classes, nullptr) == TANVORO_RESULT_OK;
    }
    if (read_shared(watched.protocol_version) > 14 && check_monitor_host_status(watch.uid)) return true;
    const int32_t answer =
        connection_call(watch, {.name = "trpc_ping", .timeout_seconds = timeout_seconds, .ticket = ticket});
    if (answer == 0) return true;
    tanvoro_trace("INIT_monitorServer: trpc_call returns error %d\n", answer);
    if (answer == call_link_lost) link_lost(uid);
    result = tanvoro_client_trpc_map_return_codes(answer);
    return false;
}

} // namespace

TanvoroResult trpc_blocking_INIT_monitorServer(TanvoroServerHandle *handle, int32_t poll_seconds,
                                               int32_t timeout_seconds, TanvoroNBTicket *nbticket) {
    if (poll_seconds < 1) poll_seconds = 24;
    if (timeout_seconds < 1) timeout_seconds = 96;
    TanvoroResult result = TANVORO_RESULT_HOST_UNREACHABLE;
    Watch watch;
    int32_t uid = read_shared(handle->uid);
    if (open_watch(*handle, watch.server) != TANVORO_RESULT_OK) return result;
    for (;;) {
        if (!pause(nbticket, std::chrono::seconds(poll_seconds))) return TANVORO_RESULT_CANCELED;
        const int32_t present = read_shared(handle->uid);
        if (!answers(watch.server, *handle, uid, timeout_seconds, nbticket, result)) break;
        uid = present;
    }
    return result;
}

} // namespace tanvoro
