// Reaching a server: its address, the socket, TLS and the greeting.
#pragma once

#include "platform/greeting.h"

#include <sys/socket.h>

namespace tanvoro {

struct Dialed {
    int32_t failure = 0; // an OpenFailure, 0 when the server has let us in
    std::unique_ptr<Stream> stream;
    FrameReader frames; // may hold what the server has sent already
    Admission admission;
    sockaddr_storage address{};
    socklen_t address_length = 0;
};

struct Dial {
    const char *host;
    int32_t port;
    int32_t version; // the one asked for, 0 for any
    bool tls;
    Moment end;
    int32_t ticket_id; // its cancel ends the attempt; -1: that of the calling thread
};
/// Throws std::system_error when the system lacks something for it.
Dialed dial(const Dial &call);

/// A stream over the server's local pipe, on which the connection can go on; NULL when there is none. A cancel of
/// the calling thread's ticket ends the attempt. Throws as dial() does.
std::shared_ptr<Stream> dial_pipe(const char *name, const Admission &connection, Moment end);

} // namespace tanvoro
