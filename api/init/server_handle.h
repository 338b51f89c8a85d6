// The record of a server handle. Only the code behind the connection functions changes it; every other thread just
// reads it.
//
//    the record is         self     uid       extension   fubar
//    free                  any bytes, -1027 as uid after a disconnect     the library does not look at it
//    being connected       itself   -31       none        not_made        attached already with auto-reconnect
//    connected             itself   above 0   attached    up
//    broken                itself   above 0   attached    lost, forced_down
//    being reconnected     itself   above 0   attached    closed          auto-reconnect only
//
// Calls reach the server only while the record is connected.
#pragma once

#include "platform/handle.h"
#include "platform/trace.h"

namespace tanvoro {

inline constexpr int32_t uid_before_connect = -31;
inline constexpr int32_t uid_after_disconnect = -1027;

/// Makes it a record that is being connected, whatever it held. False when it is a handle already, or is just
/// becoming one. `allocated`: its memory is the library's.
bool prepare(TanvoroServerHandle &handle, bool allocated = false);

/// Attaches a new extension record to the handle. The ticket is that of a connect that renews the connection.
TanvoroServerHandleExtension &attach_new_extension(TanvoroServerHandle &handle, const char *hostname,
                                                   TanvoroNBTicket *auto_reconnect_ticket = nullptr);

/// Closes the handle's connection. When it reconnects, its subscriptions wait for the next one.
void close_connection(TanvoroServerHandle &handle, bool reconnects) noexcept;

/// Closes the connection, releases everything that belongs to it, and leaves a free record.
void release_connection(TanvoroServerHandle &handle) noexcept;

/// Does that for a handle that the program has forgotten: it uses the record's memory for something else.
void release_forgotten(TanvoroServerHandle &handle);

// Texts that calls on other threads may be reading. A copy of the new text takes the place of the old one.

void replace_text(const TanvoroServerHandleExtension &extension, char *&place, const char *text);
void replace_credentials(TanvoroServerHandle &handle, TanvoroServerHandleExtension &extension, const char *username,
                         const char *password);

/// Traces a line that only those want to see who look for a fault of the connection.
void trace_debug(const char *format, ...) noexcept __attribute__((format(printf, 1, 2)));

} // namespace tanvoro
