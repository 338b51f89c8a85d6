// What the library asks of the machine that it runs on.
#pragma once

#include "platform/table.h"

#include <cerrno>
#include <string>
#include <vector>

namespace tanvoro {

/// The user's locale as "en_US" or "ja"; empty when the environment names none.
TANVORO_CORE_API std::string system_locale();
/// The IPv4 addresses of this machine's network interfaces that are up; loopback only when there is no other.
TANVORO_CORE_API std::vector<std::string> host_addresses();
TANVORO_CORE_API std::string host_name();

/// The same open file under a number that is none of the standard streams'. A program may run without these, and
/// what it or the library prints would go where the number leads. A failed open (-1) stays one, with its errno.
int off_standard_streams(int descriptor) noexcept;
/// Whether the error says that there are no more descriptors for open files and sockets.
inline bool lacks_descriptors(int error) noexcept {
    return error == EMFILE || error == ENFILE;
}

} // namespace tanvoro
