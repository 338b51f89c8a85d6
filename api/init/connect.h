// Connecting to a server: what the connect functions share.
#pragma once

#include <tanvoro/common.h>

namespace tanvoro {

/// What a connect function asks for. The defaults stand for what it leaves out.
struct ConnectRequest {
    const char *hostname = nullptr;
    const char *username = nullptr; // NULL or empty: no login
    const char *password = nullptr;
    const char *application_name = nullptr;
    const char *application_key = nullptr;
    const char *protocol = nullptr; // with the suffix that asks for TLS
    int32_t port = -1;
    int32_t trpc_version = -1;
    int32_t timeout_seconds = -1;
    bool utf8 = false;                  // user name and password are in UTF-8
    const char *domain_login = nullptr; // "DOMAIN\user" whom Windows has accepted; there is no user name then
};

/// How long a connect goes on.
struct Patience {
    int32_t max_tries = 1;       // 0: no limit; negative: the usual number
    bool auto_reconnect = false; // renew the connection until the ticket is canceled
};

/// Connects a record of the program's, in a single attempt.
TanvoroResult connect_record(const ConnectRequest &request, TanvoroServerHandle *record, TanvoroNBTicket *ticket);

/// Connects a new handle, which is in *place from the first attempt on, and not any more when the connect has
/// failed or the connection has ended.
TanvoroResult connect_new_handle(const ConnectRequest &request, Patience patience, TanvoroServerHandle **place,
                                 TanvoroNBTicket *ticket);

/// Writes the program's handle variable, which other threads may be watching.
inline void publish_handle(TanvoroServerHandle **place, TanvoroServerHandle *handle) noexcept {
    if (place) __atomic_store_n(place, handle, __ATOMIC_RELEASE);
}

} // namespace tanvoro
