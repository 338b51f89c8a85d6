// Named contents in one file, as the stores save them for clients to carry away and bring back.
#pragma once

#include <map>
#include <string>

namespace tanvoro {

using ArchiveContent = std::map<std::string, std::string>;

/// The first line says what the archive holds.
std::string pack(std::string_view first_line, const ArchiveContent &content);
/// Throws Refusal when that is something else, or the archive is damaged.
ArchiveContent unpack(std::string_view first_line, std::string_view archive);

} // namespace tanvoro
