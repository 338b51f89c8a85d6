// Where a program's path lies on the server's disk, when both run on one machine.
#pragma once

#include <string>
#include <string_view>

namespace tanvoro {

/// The folder that the server's disk is on its own machine.
inline constexpr std::string_view usual_install_root = "e:\\qvz\\server";

/// The remote-file name of a local path: of one below the root, or of one that is such a name itself. Empty for any
/// other path.
std::string server_path_of(const char *path, std::string_view install_root);

} // namespace tanvoro
