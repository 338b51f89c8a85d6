#include "print_server/archive.h"

#include "print_server/call.h"

#include <charconv>

namespace tanvoro {

namespace {

/// The length stands in front.
void append_text(std::string &archive, const std::string &text) {
    archive.append(std::to_string(text.size())).append(" ").append(text).append("\n");
}

std::string take_text(std::string_view &archive) {
    size_t size = 0;
    const auto [end, failure] = std::from_chars(archive.data(), archive.data() + archive.size(), size);
    archive.remove_prefix(end - archive.data());
    if (failure != std::errc() || !archive.starts_with(' ') || size >= archive.size() - 1 ||
        archive[size + 1] != '\n')
        throw Refusal{TANVORO_RESULT_BAD_PARAM};
    const std::string text(archive.substr(1, size));
    archive.remove_prefix(size + 2);
    return text;
}

} // namespace

std::string pack(std::string_view first_line, const ArchiveContent &content) {
    std::string archive(first_line);
    append_text(archive, std::to_string(content.size())); // so that none is missed
    for (const auto &[name, text] : content) {
        append_text(archive, name);
        append_text(archive, text);
    }
    return archive;
}

ArchiveContent unpack(std::string_view first_line, std::string_view archive) {
    if (!archive.starts_with(first_line)) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    archive.remove_prefix(first_line.size());
    const std::string number = take_text(archive);
    ArchiveContent content;
    while (!archive.empty()) {
        const std::string name = take_text(archive);
        content[name] = take_text(archive);
    }
    if (std::to_string(content.size()) != number) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return content;
}

} // namespace tanvoro
