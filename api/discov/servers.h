// The records of servers that a search has found, and the answers and files that they are made from.
#pragma once

#include "platform/discovery.h"
#include <tanvoro/discov.h>

#include <memory>
#include <string_view>

namespace tanvoro {

/// How many devices a server can have: in SNMP requests, seven bits number them.
inline constexpr uint32_t most_devices = 127;

struct ReleaseServer {
    void operator()(TanvoroDiscoveredKyrelEx *record) const noexcept;
};
using ServerRecord = std::unique_ptr<TanvoroDiscoveredKyrelEx, ReleaseServer>;

ServerRecord new_server(const std::string &address, const std::string &name);
void add_device(TanvoroDiscoveredKyrelEx &server, const std::string &name);

/// Reads what a server answers to the probe. NULL when it is no such answer.
ServerRecord read_probe_reply(std::span<const uint8_t> bytes, const std::string &address);

/// The servers that a settings file names, in its order and each address once, as far as they lie between the
/// bounds.
std::vector<ServerRecord> read_settings(std::string_view text, const char *low, const char *high);
/// The same for this computer's settings file, if it has one.
std::vector<ServerRecord> servers_in_settings(const char *low, const char *high);

} // namespace tanvoro
