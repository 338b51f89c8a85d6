// The connections of the process, and the operations that find theirs by its number or by a server handle.
#include "platform/connection.h"

#include "platform/client_end.h"
#include "platform/dial.h"
#include "platform/thread.h"
#include "platform/ticket.h"

#include <algorithm>
#include <system_error>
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
    TanvoroServerHandleExtension *extension = nullptr;
    std::shared_ptr<Channel> channel;
};

struct Connections {
    std::mutex mutex;
    std::unordered_map<int32_t, Open> open;
    std::unordered_map<const TanvoroServerHandle *, Bound> bound;
    std::unordered_map<int32_t, std::weak_ptr<Channel>> former; // channels that have gone on to other connections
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

/// Marks the connection as broken and wakes the connect that renews it, if there is one.
void mark_lost(TanvoroServerHandleExtension &extension) noexcept {
    int32_t state = extension.fubar;
    while (state != connection_forced_down && !extension.fubar.compare_exchange_weak(state, connection_lost)) {
    }
    if (extension.fbsignal) osa_mutex_give(extension.fbsignal);
}

} // namespace

// ---- Opening and closing

namespace {

int32_t open_connection(const Dial &call, int32_t *version) {
    Dialed dialed = dial(call);
    if (dialed.failure != 0) return dialed.failure;
    if (version) *version = dialed.admission.version;
    auto end = std::make_shared<ClientEnd>(std::move(dialed.stream), std::move(dialed.frames), dialed.admission);
    end->uid = ++last_uid;
    end->start();
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    all.open[end->uid] = {end, dialed.address, dialed.address_length};
    return end->uid;
}

} // namespace

int32_t tanvoro_trpc_io_initialize(const char *host, int32_t port, int32_t *version, int32_t timeout_seconds,
                                   int32_t ssl_mode, TanvoroNBTicket *ticket) {
    if (!host) return open_host_not_found;
    if (port < 0 || port > 0xFFFF) return open_refused;
    const Dial call = {.host = host,
                       .port = port,
                       .version = version && *version > 0 ? *version : 0,
                       .tls = ssl_mode != 0,
                       .end = moment_after(timeout_seconds),
                       .ticket_id = ticket ? ticket->ticket_id : -1};
    for (;;) {
        try {
            return open_connection(call, version);
        } catch (const std::system_error &error) {
            if (!lacks_descriptors(error.code().value()) || clock_now() >= call.end) return open_system_error;
        } catch (const std::runtime_error &) { // no thread, no TLS
            return open_system_error;
        }
        // Who dials needs more descriptors than a connection keeps, so others soon leave some.
        if (!pause(ticket, Milliseconds(50))) return open_refused;
    }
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

int32_t bound_connection(const TanvoroServerHandle *handle) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.bound.find(handle);
    return place == all.bound.end() ? 0 : place->second.uid;
}

bool tanvoro_read_connection(const TanvoroServerHandle *handle, TanvoroServerHandle &copy) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex); // until the record has left `bound`, nobody releases it
    auto place = all.bound.find(handle);
    if (place == all.bound.end() || !place->second.open) return false;
    const Bound &bound = place->second;
    if (!bound.extension || bound.extension->fubar != connection_up) return false;
    copy.uid = bound.uid;
    copy.timeout_seconds = read_shared(handle->timeout_seconds);
    return true;
}

void tanvoro_init_packager(TanvoroServerHandle *handle, TanvoroServerHandleExtension *extension) {
    EndPointer end = find_end(handle);
    if (!end) return;
    if (extension) end->set_idle_timeout(extension->idle_timeout_secs);
    Connections &all = connections();
    std::unique_lock lock(all.mutex);
    Bound &bound = all.bound[handle];
    bool goes_on = bound.channel && bound.uid != end->uid;
    if (goes_on) end->set_channel(bound.channel);
    bound = {end->uid, true, extension, end->channel()};
    if (extension && end->lost()) mark_lost(*extension);
    lock.unlock();
    if (goes_on)
        for (const Channel::Interest &interest : end->channel()->interests()) end->tell_interest(interest, false);
}

void tanvoro_uninit_packager(TanvoroServerHandle *handle, int32_t killpack) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.bound.find(handle);
    if (place == all.bound.end()) return;
    Bound &bound = place->second;
    if (killpack != 0) {
        bound.channel->close();
        all.bound.erase(place);
        return;
    }
    try {
        // Only who has just read the number of the connection may still come with it.
        std::erase_if(all.former, [&](const auto &entry) {
            const std::shared_ptr<Channel> channel = entry.second.lock();
            return !channel || channel == bound.channel;
        });
        all.former[bound.uid] = bound.channel;
    } catch (const std::bad_alloc &) { // whoever knows only the old number will not find the channel
    }
    bound.open = false;
    bound.extension = nullptr;
}

void tanvoro_set_idle_timeout(int32_t uid, int32_t seconds) noexcept {
    if (EndPointer end = find_end(uid)) end->set_idle_timeout(seconds);
}

void link_lost(int32_t uid) noexcept {
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    for (auto &[handle, bound] : all.bound)
        if (bound.uid == uid && bound.extension) mark_lost(*bound.extension);
}

// ---- Calls

int32_t trpc_call(int32_t uid, const RemoteCall &call, Buffer &reply) {
    EndPointer end = find_end(uid);
    int32_t status = end ? end->call(call, reply) : call_link_lost;
    if (status == call_link_lost) link_lost(uid); // the caller may look at its handle before the link has ended
    return status;
}

bool trpc_refused_one_way(int32_t uid, const char *procedure) noexcept {
    EndPointer end = find_end(uid);
    return end && end->refused_one_way(procedure);
}

int32_t trpc_start_call(int32_t uid, const RemoteCall &call, StartedCall &started) {
    EndPointer end = find_end(uid);
    return end ? end->start(call, started) : call_link_lost;
}

void attend_call(int32_t uid, uint32_t call) noexcept {
    if (EndPointer end = find_end(uid)) end->attend(call);
}

void cancel_call(int32_t uid, uint32_t call) noexcept {
    if (EndPointer end = find_end(uid)) end->cancel(call);
}

int32_t tanvoro_client_trpc_map_return_codes(int32_t code) noexcept {
    switch (code) {
    case codec_null_input: return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    case codec_bad_count: return TANVORO_RESULT_BAD_PARAM;
    case call_canceled: return TANVORO_RESULT_CANCELED;
    case call_timed_out: return TANVORO_RESULT_TIMEOUT;
    case call_unknown_procedure: return TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    case call_link_lost: return TANVORO_RESULT_CONNECTION_FAILED;
    default: return TANVORO_RESULT_PROTOCOL_ERROR;
    }
}

int32_t set_encrypted(int32_t uid, bool encrypted, int32_t timeout_seconds) noexcept {
    try {
        EndPointer end = find_end(uid);
        return end ? end->encrypt(encrypted, moment_after(timeout_seconds)) : call_link_lost;
    } catch (const std::exception &) { // no memory for that now: the next call makes the session
        return 0;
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
    static thread_local sockaddr_storage found; // the connection may end before the caller has read it
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.open.find(uid);
    if (place == all.open.end() || place->second.end->stream()->pipe()) return -1;
    found = place->second.address;
    *address = reinterpret_cast<const sockaddr *>(&found);
    *length = static_cast<int32_t>(place->second.address_length);
    return 0;
}

int32_t check_monitor_host_status(int32_t uid) noexcept {
    EndPointer end = find_end(uid);
    return end && end->asleep();
}

void tanvoro_get_server_status_event(TanvoroServerHandle *handle) noexcept {
    EndPointer end = find_end(handle);
    if (!end) return;
    try {
        Buffer reply;
        end->tell_interest(end->channel()->want(message_server_sleeps, true), false);
        end->call({.name = "get_server_status_event", .one_way = true}, reply);
    } catch (const std::bad_alloc &) { // then the server counts as awake
    }
}

// ---- Messages

namespace {

/// The channel of a connection, also when it has gone on to another one or waits for that.
std::shared_ptr<Channel> find_channel(int32_t uid) noexcept {
    if (EndPointer end = find_end(uid)) return end->channel();
    Connections &all = connections();
    std::lock_guard lock(all.mutex);
    auto place = all.former.find(uid);
    return place == all.former.end() ? nullptr : place->second.lock();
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

int32_t con_set_interests(int32_t uid, std::span<const int32_t> codes, Moment end) {
    std::shared_ptr<Channel> channel = find_channel(uid);
    if (!channel) return -1;
    int32_t status = 0;
    for (size_t i = 0; i < codes.size(); ++i) {
        Channel::Interest interest = channel->want(codes[i], true);
        const bool last = i + 1 == codes.size(); // the server takes them in order
        if (EndPointer connection = end_of(channel)) status = connection->tell_interest(interest, last, end);
    }
    return status;
}

int32_t con_unset_interest(int32_t uid, int32_t code) {
    std::shared_ptr<Channel> channel = find_channel(uid);
    if (!channel) return -1;
    Channel::Interest interest = channel->want(code, false);
    EndPointer end = end_of(channel);
    return end ? end->tell_interest(interest, false) : 0;
}

int32_t con_add_callback(int32_t uid, MessageCallback callback, void *state) {
    std::shared_ptr<Channel> channel = find_channel(uid);
    if (!channel) return -1;
    channel->add(callback, state);
    return 0;
}

int32_t con_delete_callback(MessageCallback callback, void *state) {
    return Channel::remove(callback, state) ? 0 : -1;
}

int32_t tanvoro_lookup_con_handle(const TanvoroServerHandle *handle) noexcept {
    EndPointer end = find_end(handle);
    return end ? end->con_handle() : -1;
}

int32_t trpc_blocking_CON_report_event(TanvoroServerHandle *handle, int32_t con_handle,
                                       const TanvoroConMessage *event, int32_t timeout_seconds,
                                       TanvoroNBTicket *ticket) {
    Buffer request;
    for (int32_t word : {con_handle, event->code, event->arg1, event->arg2, event->arg3}) request.put(word);
    if (event->data && event->data_length > 0) request.append(event->data, static_cast<size_t>(event->data_length));
    Buffer reply;
    int32_t status = trpc_call(read_shared(handle->uid),
                               {.name = "CON_report_event",
                                .request = request.bytes(),
                                .timeout_seconds = timeout_seconds,
                                .ticket = ticket},
                               reply);
    return status >= 0 ? 0 : tanvoro_client_trpc_map_return_codes(status);
}

} // namespace tanvoro
