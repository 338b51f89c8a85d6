// Disconnecting. A handle on which other calls run stays as it is.
#include "api/memory.h"
#include "api/server_handle.h"
#include "bodies/init.h"
#include "platform/ticket.h"

namespace tanvoro {

namespace {

/// Ends the connect that renews the handle's connection. That one releases the handle, and frees it.
TanvoroResult end_connect(TanvoroNBTicket ticket) {
    int32_t result = TANVORO_RESULT_OK;
    nb_cancel(&ticket);
    nb_wait_check_progress_and_destroy(&ticket, nullptr, nullptr, &result);
    return result == TANVORO_RESULT_BUSY ? TANVORO_RESULT_BUSY : TANVORO_RESULT_OK;
}

/// Ends the connection. A handle that the library has allocated is freed, the program's own records stay.
TanvoroResult disconnect(TanvoroServerHandle *handle, bool allocated, TanvoroNBTicket *ticket) {
    if (!handle || read_shared(handle->self) != handle) return TANVORO_RESULT_INVALID_HANDLE;
    const int32_t own_tickets = ticket && ticket->server_handle == handle;
    if (const int32_t others = nb_server_handle_in_use(handle, own_tickets)) {
        if (debugging()) tanvoro_trace("init_disconnect_ex: BUSY: %d other nbtickets are active...\n", others);
        return TANVORO_RESULT_BUSY;
    }
    TanvoroResult result = TANVORO_RESULT_OK;
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    if (extension && extension->auto_reconnect_ticket.load()) extension->disconnect_tickets = own_tickets;
    const TanvoroNBTicket *connect = extension ? extension->auto_reconnect_ticket.exchange(nullptr) : nullptr;
    if (connect) {
        result = end_connect(*connect);
    } else if (read_shared(handle->uid) <= 0) {
        return TANVORO_RESULT_BAD_PARAM;
    } else {
        release_connection(*handle);
        if (allocated) tanvoro_core_free(handle);
    }
    if (result == TANVORO_RESULT_OK && ticket) ticket->server_handle = nullptr;
    return result;
}

} // namespace

TanvoroResult trpc_blocking_INIT_disconnect(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return disconnect(handle, true, nbticket);
}

TanvoroResult trpc_blocking_INIT_disconnectFromServer(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return disconnect(handle, false, nbticket);
}

} // namespace tanvoro
