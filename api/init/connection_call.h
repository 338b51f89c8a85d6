// The connection's own calls to the server. They have a name and bytes, but neither tables nor parameters.
#pragma once

#include "platform/connection.h"

namespace tanvoro {

/// Answers of the server that are no failure.
enum ConnectionAnswer : int32_t {
    services_not_ready = -7245,
    services_ready = -7246,
    thread_given = -7248,
    no_thread_free = -7249,
};

/// Makes the call and gives its answer: the length of the reply, a status of the server, or a CallFailure.
inline int32_t connection_call(const TanvoroServerHandle &server, const RemoteCall &call, Buffer *reply = nullptr) {
    Buffer unread;
    return trpc_call(read_shared(server.uid), call, reply ? *reply : unread);
}

/// The bytes of a text, its NUL included.
inline std::span<const uint8_t> bytes_of(const char *text) noexcept {
    return {reinterpret_cast<const uint8_t *>(text), std::strlen(text) + 1};
}

} // namespace tanvoro
