// The connect loop, and the connect that renews its connection:
//
//                 ┌─────────── the link is lost: the old connection is closed ───────────┐
//                 v                                                                      │
//    prepared ─> connecting ── an attempt succeeds: the ticket counts one more ──> connected
//                 │                                                                      │
//                 │ canceled, refused for good, or no tries left                         │ canceled
//                 v                                                                      │
//                released, unless calls still run on the handle <────────────────────────┘
//
// Without auto-reconnect the connect returns as soon as it is connected. With it, the connect's thread owns the
// handle for as long as the connection lasts. It sleeps on a semaphore that others give: the transport when the
// link breaks, and whoever cancels the connect's ticket. A disconnect of the handle does that too, and waits until
// the handle is released. No lock is held while anything waits.
#include "api/init/connect.h"

#include "api/init/attempt.h"
#include "api/shared/broken_links.h"
#include "api/shared/memory.h"
#include "call/function.h"
#include "platform/connection.h"

namespace tanvoro {

namespace {

constexpr size_t hostname_max = 255;

TanvoroResult check_hostname(const char *hostname) {
    if (!hostname) {
        tanvoro_trace("WHOA!!! passed NULL hostname to INIT_connect...\n");
        return TANVORO_RESULT_HOST_NOT_FOUND;
    }
    if (std::strlen(hostname) > hostname_max) {
        tanvoro_trace("init_connect: ERROR!!! hostname is too long!...\n");
        return TANVORO_RESULT_BAD_PARAM;
    }
    return TANVORO_RESULT_OK;
}

/// How long to wait when so many attempts have failed.
Milliseconds pause_after(int32_t attempts) noexcept {
    return Milliseconds(attempts < 4 ? 256 : attempts < 10 ? 512 : attempts < 33 ? 1000 : 2000);
}

/// Whether another attempt would end in the same way. A certificate that was good before may soon be so again: it
/// is being renewed, or a clock is wrong.
bool is_final(TanvoroResult result, bool renews) noexcept {
    switch (result) {
    case TANVORO_RESULT_OK:
    case TANVORO_RESULT_ACCESS_DENIED:
    case TANVORO_RESULT_ITEM_NOT_FOUND: return true;
    case TANVORO_RESULT_CERT_INVALID_CERTIFICATE: return !renews;
    default: return false;
    }
}

/// Makes attempts until one connects or the next would be in vain.
TanvoroResult try_to_connect(const ConnectRequest &request, int32_t max_tries, TanvoroServerHandle &handle,
                             TanvoroNBTicket *ticket) {
    const bool renews = read_shared(handle.uid) > 0;
    for (int32_t tried = 1;; tried++) {
        Attempt attempt(request, handle, ticket);
        const TanvoroResult result = attempt.run();
        const bool in_vain = is_final(result, renews) || attempt.refuses_domain_user();
        if (in_vain || tried == max_tries || !pause(ticket, pause_after(tried))) return result;
    }
}

/// Whether the program uses the handle's memory for something else now, without a disconnect.
bool is_forgotten(const TanvoroServerHandle &handle, const TanvoroServerHandleExtension &extension) noexcept {
    return tanvoro_get_tshx(&handle) != &extension;
}

/// Connects again and again until the ticket is canceled or the tries are used up.
TanvoroResult keep_connected(const ConnectRequest &request, int32_t max_tries, TanvoroServerHandle &handle,
                             TanvoroServerHandleExtension &extension, TanvoroNBTicket *ticket) {
    void *const record = &extension; // as the debug lines name it
    const CancelHook canceled(
        ticket->ticket_id, [](void *signal) { osa_mutex_give(static_cast<osa_mutex *>(signal)); },
        extension.fbsignal);
    for (;;) {
        osa_mutex_trytake(extension.fbsignal); // what it was given for is over
        const TanvoroResult result = try_to_connect(request, max_tries, handle, ticket);
        if (nb_is_canceled(ticket)) {
            trace_debug("init_connect: auto_reconnect: we have been canceled...\n");
            return TANVORO_RESULT_CANCELED;
        }
        if (result != TANVORO_RESULT_OK) {
            trace_debug("init_connect: auto_reconnect: exceeded max retries...\n");
            return TANVORO_RESULT_TIMEOUT;
        }
        trace_debug("init_connect: auto_reconnect: (%s:%d) indicating progress...\n", request.hostname,
                    request.port);
        trace_debug("init_connect: tshx:fubar == %p:%d\n", record, extension.fubar.load());
        nb_update_progress(ticket, 0, 1);
        const auto stands = [&] {
            const int32_t state = extension.fubar;
            return state == connection_up || state == connection_forced_down;
        };
        while (!nb_is_canceled(ticket) && stands()) osa_mutex_take(extension.fbsignal);
        if (nb_is_canceled(ticket) || is_forgotten(handle, extension)) {
            trace_debug("init_connect: auto_reconnect: canceled...\n");
            return TANVORO_RESULT_OK;
        }
        trace_debug("init_connect: auto_reconnect: handle is now fubar, disconnecting (tshx %p)...\n", record);
        close_connection(handle, true);
        trace_debug("init_connect: auto_reconnect: handle is now fubar, reconnecting (tshx %p)...\n", record);
    }
}

/// A handle while it is being connected. It is released unless the connect leaves it to the program.
class NewHandle {
public:
    /// The ticket is that of a connect that renews the connection. The program sees the handle when it is complete.
    NewHandle(TanvoroServerHandle **place, const char *hostname, TanvoroNBTicket *auto_reconnect_ticket)
        : place_(place), handle_(static_cast<TanvoroServerHandle *>(tanvoro_core_calloc(1, sizeof *handle_))) {
        if (!handle_ || !prepare(*handle_, /* allocated */ true)) throw std::bad_alloc();
        if (auto_reconnect_ticket) attach_new_extension(*handle_, hostname, auto_reconnect_ticket);
        publish_handle(place_, handle_.get());
    }
    ~NewHandle() {
        if (!handle_) return;
        publish_handle(place_, nullptr);
        release_connection(*handle_);
    }
    NewHandle(const NewHandle &) = delete;
    NewHandle &operator=(const NewHandle &) = delete;

    TanvoroServerHandle &operator*() const noexcept { return *handle_; }
    void leave() noexcept { static_cast<void>(handle_.release()); }

private:
    TanvoroServerHandle **place_;
    BlockOwner<TanvoroServerHandle> handle_;
};

/// The whole life of a connection that renews itself. When calls still run on the handle at its end, the handle
/// stays, with the connection as it is.
TanvoroResult connect_for_good(const ConnectRequest &request, int32_t max_tries, TanvoroServerHandle **place,
                               TanvoroNBTicket *ticket) {
    NewHandle handle(place, request.hostname, ticket);
    TanvoroServerHandleExtension &extension = *tanvoro_get_tshx(&*handle);
    const TanvoroResult result = keep_connected(request, max_tries, *handle, extension, ticket);

    const bool was_connected = read_shared((*handle).uid) > 0;
    const HandleUse use(&*handle); // a disconnect that finds no connect any more does not release it meanwhile
    Farewell *const farewell =
        extension.auto_reconnect_ticket.exchange(nullptr) ? nullptr : extension.farewell.load();
    if (is_forgotten(*handle, extension)) {
        handle.leave();
        return TANVORO_RESULT_INVALID_HANDLE;
    }
    const auto close = [&] { return begin_closing(&*handle, 1 + (farewell ? farewell->uses : 0)); };
    // Without a connection there are only calls that look at the handle and return. Nobody could end it later.
    bool closes = close();
    while (!was_connected && !closes) {
        Sleep(1);
        closes = close();
    }
    if (closes) return result;
    handle.leave();
    if (farewell) farewell->handle_stays = true;
    return result == TANVORO_RESULT_OK ? TANVORO_RESULT_BUSY : result;
}

/// Closes a handle that could not be connected. Whoever has begun to look at it has soon done.
void close_unconnected(const TanvoroServerHandle &handle) {
    while (!begin_closing(&handle, 0)) Sleep(1);
}

} // namespace

TanvoroResult connect_record(const ConnectRequest &request, TanvoroServerHandle *record, TanvoroNBTicket *ticket) {
    if (const TanvoroResult result = check_hostname(request.hostname); result != TANVORO_RESULT_OK) return result;
    if (!readable(record, sizeof *record)) return TANVORO_RESULT_INVALID_HANDLE;
    if (!prepare(*record)) {
        tanvoro_trace("ERROR: tanvoro server handle is already in use\n");
        return TANVORO_RESULT_INVALID_HANDLE;
    }
    TanvoroResult result;
    try {
        result = Attempt(request, *record, ticket).run();
    } catch (...) {
        result = result_of_exception();
    }
    if (result == TANVORO_RESULT_OK) return result;
    close_unconnected(*record);
    release_connection(*record);
    return result;
}

TanvoroResult connect_new_handle(const ConnectRequest &request, Patience patience, TanvoroServerHandle **place,
                                 TanvoroNBTicket *ticket) {
    if (!place) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL; // nobody could end the connection
    publish_handle(place, nullptr);
    if (const TanvoroResult result = check_hostname(request.hostname); result != TANVORO_RESULT_OK) return result;
    if (patience.auto_reconnect) return connect_for_good(request, std::max(patience.max_tries, 0), place, ticket);
    NewHandle handle(place, request.hostname, nullptr);
    const int32_t tries = patience.max_tries < 0 ? 2 : patience.max_tries;
    const TanvoroResult result = try_to_connect(request, tries, *handle, ticket);
    if (result == TANVORO_RESULT_OK)
        handle.leave();
    else
        close_unconnected(*handle);
    return result;
}

} // namespace tanvoro
