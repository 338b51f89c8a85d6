// The connections of the process, and the operations that find theirs by its number or by a server handle.
#include "platform/connection.h"

#include "platform/client_end.h"
#include "platform/dial.h"
#include "platform/thread.h"
#include "platform/ticket.h"

#include <algorithm>
#include <netinet/in.h>
#include <unordered_map>

namespace tanvoro {

namespace {

using EndPointer = std::shared_ptr<ClientEnd>;

struct Open {
    EndPointer end;
    sockaddr_storage address{};
    socklen_t address_length = 0;
};

/// A server handle's connection, or what the last one has left for the next.
struct Bound {
    int32_t uid = 0;
    bool open = false;
    bool encrypted = false;
    TanvoroServerHandleExtension *extension = nullptr;
    std::shared_ptr<Channel> channel;
};

struct Connections {
    std::mutex mutex;
    std::unordered_map<int32_t, Open> open;
    std::unordered_map<const TanvoroServerHandle *, Bound> bound;
};

std::atomic<int32_t> last_uid{0};

Connections &connections() {
    return process_wide<Connections>();
}

EndPointer find_end(int32_t uid) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.open.find(uid);
    return place == all.open.end() ? nullptr : place->second.end;
}

EndPointer find_end(const TanvoroServerHandle *handle) noexcept {
    return handle ? find_end(read_shared(handle->uid)) : nullptr;
}

} // namespace

// ---- Opening and closing

int32_t tanvoro_trpc_io_initialize(const char *host, int32_t port, int32_t *version, int32_t timeout_seconds,
                                   int32_t, int32_t ssl_mode, TanvoroNBTicket *ticket) {
    if (!host) return open_host_not_found;
    int32_t asked = version && *version > 0 ? *version : 0;
    Dialed dialed = dial({.host = host,
                          .port = port,
                          .version = asked,
                          .tls = ssl_mode != 0,
                          .end = timeout_seconds > 0 ? clock_now() + std::chrono::seconds(timeout_seconds) : never,
                          .ticket_id = ticket ? ticket->ticket_id : nb_current_ticket()});
    if (dialed.failure != 0) return dialed.failure;
    if (version) *version = dialed.admission.version;

    auto end = std::make_shared<ClientEnd>(std::move(dialed.stream), std::move(dialed.frames), dialed.admission);
    end->uid = ++last_uid;
    Connections &all = connections();
    {
        std::lock_guard lock(all.mutex);
        all.open[end->uid] = {end, dialed.address, dialed.address_length};
    }
    end->start();
    return end->uid;
}

void tanvoro_trpc_io_disconnect(int32_t uid) noexcept {
    Connections &all = connections();
    EndPointer end;
    {
        std::lock_guard lock(all.mutex);
        auto place = all.open.find(uid);
        if (place == all.open.end()) return;
        end = std::move(place->second.end);
        all.open.erase(place);
    }
    end->cut();
}

int32_t tanvoro_check_for_existing_server_handle(const TanvoroServerHandle *handle) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.bound.find(handle);
    return place != all.bound.end() && place->second.open;
}

void tanvoro_init_packager(TanvoroServerHandle *handle, TanvoroServerHandleExtension *extension) {
    EndPointer end = find_end(handle);
    if (!end) return;
    end->handle_record = handle;
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    Bound &bound = all.bound[handle];
    if (bound.channel && bound.uid != end->uid) {
        end->set_channel(bound.channel);
        for (auto [code, count] : bound.channel->interests()) end->set_interest(code, count, false);
        end->seal_everything(bound.encrypted);
    }
    bound = {end->uid, true, false, extension, end->channel()};
    if (extension && end->lost()) mark_link_lost(*extension);
}

void tanvoro_uninit_packager(TanvoroServerHandle *handle, TanvoroServerHandleExtension *,
                             int32_t killpack) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.bound.find(handle);
    if (place == all.bound.end()) return;
    auto old = all.open.find(place->second.uid);
    place->second.encrypted = old != all.open.end() && old->second.end->seals_everything();
    place->second.open = false;
    place->second.extension = nullptr;
    if (killpack == 0) return;
    place->second.channel->close();
    all.bound.erase(place);
}

void link_lost(int32_t uid) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    for (auto &[handle, bound] : all.bound)
        if (bound.uid == uid && bound.extension) mark_link_lost(*bound.extension);
}

// ---- Calls

namespace {

/// The connection on which the calling thread last found a broken link, and the handle that it belonged to.
thread_local struct {
    int32_t uid;
    const TanvoroServerHandle *handle;
} last_lost;

} // namespace

int32_t trpc_call(int32_t uid, const RemoteCall &call, Buffer &reply) {
    EndPointer end = find_end(uid);
    int32_t status = end ? end->call(call, reply) : call_link_lost;
    if (status == call_link_lost) last_lost = {uid, end ? end->handle_record.load() : nullptr};
    return status;
}

int32_t tanvoro_client_trpc_map_return_codes(int32_t code, TanvoroServerHandle *handle, const char *) noexcept {
    switch (code) {
    case codec_null_input: return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    case codec_bad_count: return TANVORO_RESULT_BAD_PARAM;
    case call_canceled: return TANVORO_RESULT_CANCELED;
    case call_timed_out: return TANVORO_RESULT_TIMEOUT;
    case call_unknown_procedure: return TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    case call_link_lost: break;
    default: return TANVORO_RESULT_PROTOCOL_ERROR;
    }
    // A call that was lost with the handle's connection before says nothing about the present one.
    bool earlier =
        handle && (!last_lost.handle || last_lost.handle == handle) && last_lost.uid != read_shared(handle->uid);
    TanvoroServerHandleExtension *extension = earlier ? nullptr : tanvoro_get_tshx(handle);
    if (extension) mark_link_lost(*extension);
    return TANVORO_RESULT_CONNECTION_FAILED;
}

void set_encrypted(int32_t uid, bool encrypted) noexcept {
    try {
        if (EndPointer end = find_end(uid)) end->encrypt(encrypted);
    } catch (const std::exception &) { // no memory for that now: the next call makes the session
    }
}

void trpc_client_add_fingerprints(TanvoroServerHandle *handle, std::span<const uint8_t> reply) {
    if (EndPointer end = find_end(handle))
        end->set_fingerprints(FingerprintTable({reinterpret_cast<const char *>(reply.data()), reply.size()}));
}

int32_t trpc_client_fingerprint_lookup(const TanvoroServerHandle *handle, const Procedure &procedure) noexcept {
    EndPointer end = find_end(handle);
    return end ? end->compare_fingerprints(procedure) : -2;
}

// ---- The other end

int32_t init_he_is_me(const TanvoroServerHandle *handle) noexcept {
    EndPointer end = find_end(handle);
    return end && end->stream()->local();
}

int32_t trpc_dpipe_init(int32_t uid, const char *name) {
    EndPointer end = find_end(uid);
    return end && name && end->move_to_pipe(name) ? 0 : -1;
}

int32_t tanvoro_is_pipe(const TanvoroServerHandle *handle) noexcept {
    EndPointer end = find_end(handle);
    return end && end->stream()->pipe();
}

int32_t tanvoro_get_connection_address(int32_t uid, const sockaddr **address, int32_t *length) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.open.find(uid);
    if (place == all.open.end() || place->second.end->stream()->pipe()) return -1;
    *address = reinterpret_cast<const sockaddr *>(&place->second.address);
    *length = static_cast<int32_t>(place->second.address_length);
    return 0;
}

int32_t check_monitor_host_status(int32_t uid) noexcept {
    EndPointer end = find_end(uid);
    return end && end->asleep();
}

void tanvoro_get_server_status_event(TanvoroServerHandle *handle) noexcept {
    Buffer reply;
    con_set_interest(handle, read_shared(handle->uid), message_server_sleeps, 1, 0, 0);
    trpc_call(read_shared(handle->uid), {.name = "get_server_status_event", .one_way = true}, reply);
}

// ---- Messages

namespace {

/// The channel of the handle, or of the connection with that number, also while it is between two connections.
std::shared_ptr<Channel> find_channel(const TanvoroServerHandle *handle, int32_t uid) noexcept {
    if (EndPointer end = find_end(uid)) return end->channel();
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    for (const auto &[record, bound] : all.bound)
        if (record == handle || bound.uid == uid) return bound.channel;
    return nullptr;
}

/// The connection whose channel it is.
EndPointer end_of(const std::shared_ptr<Channel> &channel) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    for (const auto &[uid, open] : all.open)
        if (open.end->channel() == channel) return open.end;
    return nullptr;
}

} // namespace

int32_t con_set_interest(TanvoroServerHandle *handle, int32_t uid, int32_t code, int32_t, int32_t, int32_t) {
    std::shared_ptr<Channel> channel = find_channel(handle, uid);
    if (!channel) return -1;
    channel->want(code);
    EndPointer end = end_of(channel);
    return end ? end->set_interest(code, 1, true) : 0;
}

int32_t con_unset_interest(TanvoroServerHandle *handle, int32_t uid, int32_t code, int32_t, int32_t, int32_t) {
    std::shared_ptr<Channel> channel = find_channel(handle, uid);
    if (!channel || !channel->unwant(code)) return -1;
    EndPointer end = end_of(channel);
    return end ? end->set_interest(code, -1, false) : 0;
}

int32_t con_add_callback(int32_t uid, MessageCallback callback, void *state) {
    std::shared_ptr<Channel> channel = find_channel(nullptr, uid);
    if (!channel) return -1;
    channel->add(callback, state);
    return 0;
}

int32_t con_delete_callback(int32_t, MessageCallback callback, void *state) {
    return Channel::remove(callback, state) ? 0 : -1;
}

int32_t tanvoro_lookup_con_handle(const TanvoroServerHandle *handle) noexcept {
    EndPointer end = find_end(handle);
    return end ? end->con_handle() : -1;
}

int32_t trpc_get_con_handle(int32_t uid) noexcept {
    EndPointer end = find_end(uid);
    return end ? end->con_handle() : -1;
}

int32_t trpc_blocking_CON_report_event(TanvoroServerHandle *handle, int32_t con_handle,
                                       const TanvoroConMessage *event, TanvoroNBTicket *ticket) {
    Buffer request;
    for (int32_t word : {con_handle, event->code, event->arg1, event->arg2, event->arg3}) request.put(word);
    if (event->data && event->data_length > 0) request.append(event->data, static_cast<size_t>(event->data_length));
    Buffer reply;
    int32_t status = trpc_call(read_shared(handle->uid),
                               {.name = "CON_report_event",
                                .request = request.bytes(),
                                .timeout_seconds = read_shared(handle->timeout_seconds),
                                .ticket = ticket},
                               reply);
    return status >= 0 ? 0 : tanvoro_client_trpc_map_return_codes(status, handle, "CON_report_event");
}

} // namespace tanvoro
