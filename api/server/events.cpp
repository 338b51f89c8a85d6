// What the server tells of itself: its information, raster processors, secure erase and sleep in one stream, and
// its status messages in another.
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "bodies/server.h"
#include "platform/message.h"
#include <tanvoro/server.h>

namespace tanvoro {

namespace {

// ---- Server events

constexpr TanvoroServerEventID unknown_event = -1;

/// Whether there is nothing new for a program: a server also announces its information when nothing has changed.
/// The two long numbers do not count.
bool same_news(const TanvoroServerInfo &one, const TanvoroServerInfo &other) noexcept {
    for (char *TanvoroServerInfo::*text :
         {&TanvoroServerInfo::str_1, &TanvoroServerInfo::str_2, &TanvoroServerInfo::str_3,
          &TanvoroServerInfo::str_4, &TanvoroServerInfo::str_5})
        if (one.*text != other.*text && !equal(one.*text, other.*text)) return false;
    for (int32_t TanvoroServerInfo::*number : {&TanvoroServerInfo::disk_free_kb, &TanvoroServerInfo::disk_total_kb,
                                               &TanvoroServerInfo::int_3, &TanvoroServerInfo::int_4})
        if (one.*number != other.*number) return false;
    return true;
}

class ServerEvents {
public:
    explicit ServerEvents(TanvoroServerHandle *server) noexcept : server_(server) {}

    bool read(TanvoroServerEvent &event, const TanvoroConMessage &message) {
        switch (message.code) {
        case message_server_info:
            event.event_id = TANVORO_EVENT_SERVER_INFO_CHANGE;
            return read_info(event.server_info);
        case message_rip: return read_rip(event, message);
        case message_secure_erase:
            event.event_id = message.arg1 == 1   ? TANVORO_EVENT_SERVER_SAFE_ERASE_OCURRED
                             : message.arg1 == 2 ? TANVORO_EVENT_SERVER_SAFE_ERASE_FINISHED
                                                 : unknown_event;
            return true;
        case message_server_sleeps: event.event_id = sleep_event(message.arg2); return true;
        default: event.event_id = TANVORO_EVENT_CON_BUFFER_OVERFLOW_NEED_RESYNC_EVENT; return true;
        }
    }

private:
    // An event whose details the server refuses to tell is left out, and the others go on: most have none.

    bool read_info(TanvoroServerInfo *&info) {
        const auto ask = [&] { return SERVER_getInfo(server_, &info, nullptr); };
        if (read_about_event(server_, ask) != TANVORO_RESULT_OK || !info) return false;
        if (same_news(last_ ? *last_ : TanvoroServerInfo(), *info)) return false;
        last_ = own_copy(info);
        return true;
    }

    /// The server can be asked about a raster processor that has come, but not about one that has gone.
    bool read_rip(TanvoroServerEvent &event, const TanvoroConMessage &message) {
        constexpr int32_t gone = -1, online = 1;
        if (message.arg2 == online) {
            event.event_id = TANVORO_EVENT_RIP_ONLINE;
            const auto ask = [&] { return SERVER_getRipInfo(server_, message.arg3, &event.rip_info, nullptr); };
            return read_about_event(server_, ask) == TANVORO_RESULT_OK && event.rip_info;
        }
        if (message.arg2 != gone) return false;
        event.event_id = TANVORO_EVENT_RIP_DISCONNECTED;
        MessageTexts payload(message);
        TanvoroRipInfo rip{};
        rip.rip_index = message.arg3;
        rip.state = TANVORO_RIP_STATE_DISCONNECTED;
        rip.name = payload.more() ? const_cast<char *>(payload.next()) : nullptr;
        rip.int_1 = -1;
        event.rip_info = own_copy(&rip).release();
        return true;
    }

    static TanvoroServerEventID sleep_event(int32_t state) noexcept {
        switch (state) {
        case 0: return TANVORO_EVENT_SERVER_ABOUT_SLEEP;
        case 1: return TANVORO_EVENT_SERVER_SLEEP_MODE;
        case 2: return TANVORO_EVENT_SERVER_WAKE_UP_MODE;
        default: tanvoro_trace("Unknown server status event\n"); return unknown_event;
        }
    }

    TanvoroServerHandle *server_;
    RecordOwner<TanvoroServerInfo> last_; // that the program has got
};

TanvoroResult follow_server(TanvoroServerHandle *server, TanvoroNBTicket *ticket,
                            const EventCallback<TanvoroServerEvent> &callback, bool last_event) {
    ServerEvents events(server);
    return follow_events<TanvoroServerEvent>(
        server, ticket, callback,
        {.codes = {message_rip, message_server_info, message_server_sleeps, message_secure_erase,
                   message_messages_lost},
         .read = [&](TanvoroServerEvent &event,
                     const TanvoroConMessage &message) { return events.read(event, message); },
         .last_event = last_event,
         .complain = [] { tanvoro_trace("trpc_blocking_SERVER_getEvents: nb_block_until_canceled failed\n"); }});
}

// ---- Status events

bool read_status(TanvoroServerStatusInfoEvent &event, const TanvoroConMessage &message) {
    event.event_id = TANVORO_EVENT_SERVER_STATUS_EVENT;
    event.int_1 = message.arg3;
    event.int_2 = message.arg2;
    if (MessageTexts payload(message); payload.more()) event.str_1 = copy_text(payload.next());
    return true;
}

/// Releases a block of a status record. The call trace shows each.
template <class T>
void release(T *&block) noexcept {
    if (block) tanvoro_free(std::exchange(block, nullptr));
}

} // namespace

TanvoroResult trpc_blocking_SERVER_getEvents(TanvoroServerHandle *server_handle,
                                             void(MSWSTDCALL *callback)(TanvoroServerEvent *),
                                             TanvoroNBTicket *nbticket) {
    return follow_server(server_handle, nbticket, callback, false);
}

TanvoroResult trpc_blocking_SERVER_getEventsEx(TanvoroServerHandle *server_handle,
                                               void(MSWSTDCALL *callback)(TanvoroServerEvent *, void *),
                                               void *local_state, TanvoroNBTicket *nbticket) {
    return follow_server(server_handle, nbticket, {callback, local_state}, true);
}

TanvoroResult trpc_blocking_SERVER_getStatusEvents(TanvoroServerHandle *server_handle,
                                                   void(MSWSTDCALL *callback)(TanvoroServerStatusInfoEvent *),
                                                   TanvoroNBTicket *nbticket) {
    return follow_events<TanvoroServerStatusInfoEvent>(
        server_handle, nbticket, callback,
        {.codes = {message_server_status},
         .read = read_status,
         .release = [](TanvoroServerStatusInfoEvent &event) { release(event.str_1); },
         .foreign =
             [](const TanvoroConMessage &message) {
                 tanvoro_trace("Unknown server status event %d\n", message.code);
             },
         .complain =
             [] { tanvoro_trace("trpc_blocking_SERVER_getStatusEvents: nb_blocking_until_canceled failed\n"); }});
}

// ---- Status records

TanvoroResult trpc_blocking_SERVER_freeTanvoroServerStatusInfo(TanvoroServerHandle *,
                                                               TanvoroServerStatusInfo *info) {
    while (info) {
        TanvoroServerStatusInfo *const next = info->next;
        release(info->str_1);
        release(info);
        info = next;
    }
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_SERVER_freeTanvoroServerStatusInfoEvent(TanvoroServerHandle *,
                                                                    TanvoroServerStatusInfoEvent *info) {
    if (info) release(info->str_1);
    release(info);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_SERVER_freeTanvoroServerStatusEvent(TanvoroServerHandle *server_handle,
                                                                TanvoroServerStatusEvent *status) {
    if (status) trpc_blocking_SERVER_freeTanvoroServerStatusInfo(server_handle, status->status_info);
    release(status);
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
