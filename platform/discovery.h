// How servers are found on a network: what the two ends have to agree on.
#pragma once

#include "platform/snmp.h"

namespace tanvoro {

/// What a program that looks for servers sends to the probe port, with its NUL.
inline constexpr char probe_text[] = "Knock Knock!";

struct DiscoverySettings {
    uint16_t probe_port = 9906;
    uint16_t snmp_port = 161;
    std::string community = "public";
    uint32_t enterprise = 32473; // the servers' maker, whose numbers begin with it; this one is for documentation

    // A search of the whole network.
    uint32_t broadcast = 0xFFFFFFFF;          // where it asks
    std::vector<std::string> interfaces = {}; // from which addresses; empty: from all of this computer

    ObjectId name_object() const { return {1, 3, 6, 1, 4, 1, enterprise, 1, 1, 1, 3, 1, 0}; }
    /// Devices are counted from 1.
    ObjectId device_object(uint32_t row) const { return {1, 3, 6, 1, 4, 1, enterprise, 1, 3, 2, 1, 1, 4, row}; }
};

TANVORO_CORE_API DiscoverySettings discovery_settings();
/// Holds for searches that begin later.
TANVORO_CORE_API void set_discovery_settings(const DiscoverySettings &settings);

} // namespace tanvoro
