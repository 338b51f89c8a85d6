// The addresses that a search is given as texts, and those of this computer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tanvoro {

/// Four numbers with dots between them; what follows is not looked at. 0.0.0.0 is no address.
std::optional<uint32_t> read_address(const char *text);

/// What stands for a search of the whole network, on every interface of this computer.
inline constexpr char everywhere[] = "255.255.255.255";

/// Whom a search asks.
struct Targets {
    uint32_t first;
    uint32_t last;
    bool broadcast = false; // one address, at which many hear
};

/// Reads the bounds of a search: the first and the last address, or "1.2.3.0/24" or "1.2.3.0/255.255.255.0" for a
/// broadcast there. When they are neither, it says so on standard error.
std::optional<Targets> read_targets(const char *low, const char *high);

/// Whether an address lies between the bounds of a search, themselves included.
bool is_between(const char *address, const char *low, const char *high);

/// Whether the host is this computer, by its name or by one of its addresses. Nothing is looked up.
bool is_local_host(const std::string &host);

} // namespace tanvoro
