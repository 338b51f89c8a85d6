// What the library asks of the machine that it runs on.
#pragma once

#include "platform/table.h"

#include <string>
#include <vector>

namespace tanvoro {

/// The user's locale as "en_US" or "ja"; empty when the environment names none.
TANVORO_CORE_API std::string system_locale();
/// The IPv4 addresses of this machine's network interfaces that are up; loopback only when there is no other.
TANVORO_CORE_API std::vector<std::string> host_addresses();
TANVORO_CORE_API std::string host_name();

} // namespace tanvoro
