// Disconnecting. A handle on which other calls run stays as it is.
#include "api/init/server_handle.h"
#include "api/shared/memory.h"
#include "bodies/init.h"
#include "platform/connection.h"
#include "platform/ticket.h"

#include <optional>

namespace tanvoro {

namespace {

/// Ends the connect that renews the handle's connection. That one releases the handle, and frees it, or answers
/// BUSY. No result when there is no such connect, or it has just ended by itself.
std::optional<TanvoroResult> end_connect(TanvoroServerHandleExtension &extension, int32_t own_uses) {
    Farewell farewell{own_uses}, *other = nullptr;
    if (!extension.farewell.compare_exchange_strong(other, &farewell)) return TANVORO_RESULT_BUSY;
    TanvoroNBTicket connect{extension.auto_reconnect_ticket_id, nullptr};
    if (!extension.auto_reconnect_ticket.exchange(nullptr)) {
        extension.farewell = nullptr;
        return std::nullopt;
    }
    void *const record = &extension; // as the debug lines name it: from now on it may go at any time
    trace_debug("init_disconnect_ex: canceling auto_reconnect (tshx %p)...\n", record);
    nb_cancel(&connect);
    trace_debug("init_disconnect_ex: waiting for auto_reconnect to finish (tshx %p)...\n", record);
    nb_destroy(&connect);
    trace_debug("init_disconnect_ex: auto_reconnect thread has exited (tshx %p).\n", record);
    if (!farewell.handle_stays) return TANVORO_RESULT_OK;
    extension.farewell = nullptr;
    return TANVORO_RESULT_BUSY;
}

TanvoroResult end_connection(TanvoroServerHandle *handle, bool frees, TanvoroNBTicket *ticket) {
    const HandleUse use(handle);
    if (!use && is_registered(handle)) return TANVORO_RESULT_BUSY; // another thread is ending it
    if (!use || !is_handle(handle)) { // without a use, another thread may just be connecting the record again
        trace_debug("init_disconnect_ex: server handle is %s...\n", handle ? "invalid" : "NULL");
        return TANVORO_RESULT_INVALID_HANDLE;
    }
    // Another disconnect takes a use for one that ends in a moment, but a ticket for a call that goes on. If each
    // of two saw the other's ticket, both would give up, again and again.
    if (ticket && ticket->server_handle == handle) nb_leave_server_handle(ticket);
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    if (called_by_connect(extension)) {
        tanvoro_trace("INIT_disconnect: a callback of the handle's own connect cannot wait for its end. Cancel the "
                      "ticket of the connect instead.\n");
        return TANVORO_RESULT_BUSY;
    }
    const int32_t own_uses = HandleUse::of_this_thread(handle);
    const auto busy = [&] {
        trace_debug("init_disconnect_ex: BUSY: %d other nbtickets are active...\n",
                    nb_server_handle_in_use(handle, 0));
        return TANVORO_RESULT_BUSY;
    };
    if (nb_server_handle_in_use(handle, 0)) return busy();
    if (extension)
        if (const auto result = end_connect(*extension, own_uses)) return *result;
    if (!begin_closing(handle, own_uses)) return busy();
    if (read_shared(handle->uid) <= 0) {
        open_handle(handle);
        trace_debug("init_disconnect_ex: WARNING: uid=%d, (handle %p) cannot do the core disconnect\n",
                    read_shared(handle->uid), static_cast<void *>(handle));
        return TANVORO_RESULT_BAD_PARAM;
    }
    const bool freed = frees && is_allocated(handle);
    release_connection(*handle);
    if (freed) {
        trace_debug("INIT_disconnect: freeing server handle (%p)...\n", static_cast<void *>(handle));
        tanvoro_core_free(handle);
    }
    return TANVORO_RESULT_OK;
}

TanvoroResult disconnect(TanvoroServerHandle *handle, bool frees, TanvoroNBTicket *ticket) {
    const TanvoroResult result = end_connection(handle, frees, ticket);
    trace_debug("init_disconnect_ex: returning result %d\n", result);
    return result;
}

/// Ends the calls that run on a handle without a connection. False when one does not end: a callback of the
/// program's may hold it up.
bool end_calls(const TanvoroServerHandle &handle) {
    const Moment end = moment_after(5);
    nb_cancel_calls(&handle);
    while (is_used(&handle, 0)) {
        if (clock_now() > end) return false;
        Sleep(1);
    }
    return true;
}

} // namespace

void release_forgotten(TanvoroServerHandle &handle) {
    TanvoroServerHandleExtension *extension = forgotten_extension(&handle);
    const bool in_callback = called_by_connect(extension);
    if (extension) end_connect(*extension, 0);
    // The record looks like a handle again, so that everything that belongs to it is found. Calls may be reading
    // it.
    for (const auto text :
         {&TanvoroServerHandle::hostname, &TanvoroServerHandle::username, &TanvoroServerHandle::password})
        write_shared(handle.*text, nullptr);
    write_shared(handle.uid, bound_connection(&handle));
    write_shared(handle.self, &handle);
    close_connection(handle, false);
    if (!end_calls(handle) || in_callback) detach_extension(&handle); // somebody may still look at it
    release_connection(handle);
}

/// Frees a record that the library has allocated. The program's own records stay.
TanvoroResult trpc_blocking_INIT_disconnect(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return disconnect(handle, true, nbticket);
}

/// Leaves the record in place, also one that the library has allocated. Only a connect that renews it frees it.
TanvoroResult trpc_blocking_INIT_disconnectFromServer(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return disconnect(handle, false, nbticket);
}

} // namespace tanvoro
