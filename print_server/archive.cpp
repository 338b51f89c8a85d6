#include "print_server/archive.h"

#include "print_server/call.h"

#include <cstdlib>

namespace tanvoro {

namespace {

/// The length stands in front.
void append_text(std::string &archive, const std::string &text) {
    archive.append(std::to_string(text.size())).append(" ").append(text).append("\n");
}

std::string take_text(std::string_view &archive) {
    const size_t space = archive.find(' ');
    const size_t size = space == std::string_view::npos ? 0 : std::strtoul(archive.data(), nullptr, 10);
    if (space == std::string_view::npos || size + 1 >= archive.size() - space)
        throw Refusal{TANVORO_RESULT_BAD_PARAM};
    const std::string text(archive.substr(space + 1, size));
    archive.remove_prefix(space + size + 2);
    return text;
}

} // namespace

std::string pack(std::string_view first_line, const ArchiveContent &content) {
    std::string archive(first_line);
    for (const auto &[name, text] : content) {
        append_text(archive, name);
        append_text(archive, text);
    }
    return archive;
}

ArchiveContent unpack(std::string_view first_line, std::string_view archive) {
    if (!archive.starts_with(first_line)) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    archive.remove_prefix(first_line.size());
    ArchiveContent content;
    while (!archive.empty()) {
        const std::string name = take_text(archive);
        content[name] = take_text(archive);
    }
    return content;
}

} // namespace tanvoro
