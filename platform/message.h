// A message of a connection's event channel.
#pragma once

#include <cstdint>

namespace tanvoro {

/// The message with which a server tells that it sleeps, or is awake; the connection itself takes note of it.
inline constexpr int32_t message_server_sleeps = 76000;

/// What a message callback gets; valid only during the call. The payload has a NUL behind its last byte.
struct TanvoroConMessage {
    int32_t uid = 0; // the connection that it came on
    int32_t reserved_1 = 0;
    int32_t code = 0;
    int32_t arg1 = 0;
    int32_t arg2 = 0;
    int32_t arg3 = 0;
    int32_t reserved_2[4] = {};
    int32_t data_length = 0;
    const char *data = nullptr;
};

} // namespace tanvoro
