// A search for the servers of a network.
#pragma once

#include "api/discov/servers.h"

#include <functional>

namespace tanvoro {

struct Search {
    int32_t seconds;            // how long it takes
    int32_t packets_per_second; // 0: no limit
    const char *low;            // the bounds, as read_targets() has them; NULL: everywhere
    const char *high;           // NULL: the same as `low`
    std::function<void(TanvoroDiscoveredKyrelEx &)> report = {}; // gets each server once
    TanvoroNBTicket *ticket = nullptr; // shows the progress, and ends the search when canceled
};

/// Asks every address, collects the answers until the time is over, and gives the servers found, the newest first:
/// also when it fails, because of bounds that are none or for want of a socket.
TanvoroResult run(const Search &search, std::vector<ServerRecord> &servers);

} // namespace tanvoro
