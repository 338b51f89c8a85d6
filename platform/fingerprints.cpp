#include "platform/fingerprints.h"

#include <algorithm>

namespace tanvoro {

namespace {

size_t hash(std::string_view text) noexcept {
    return std::hash<std::string_view>()(text);
}

size_t hash(std::string_view first, std::string_view second) noexcept {
    return hash(first) * 31 + hash(second);
}

/// Takes the text up to the separator, and the separator, off the front.
std::string_view take(std::string_view &text, char separator) noexcept {
    size_t end = std::min(text.find(separator), text.size());
    std::string_view part = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return part;
}

} // namespace

FingerprintTable::FingerprintTable(std::string_view text) {
    while (!text.empty()) {
        std::string_view line = take(text, '\n');
        std::string_view name = take(line, ' ');
        std::string_view first = take(line, ' ');
        if (!first.empty() && !line.empty()) entries_.push_back({hash(name), hash(first, line)});
    }
    std::ranges::sort(entries_);
    entries_.shrink_to_fit();
}

int32_t FingerprintTable::compare(const Procedure &procedure) const noexcept {
    if (entries_.empty() || !procedure.first_fingerprint || !procedure.second_fingerprint) return -2;
    const size_t name = hash(procedure.name);
    auto entry = std::ranges::lower_bound(entries_, name, {}, &Entry::name);
    if (entry == entries_.end() || entry->name != name) return -2;
    return entry->fingerprints == hash(procedure.first_fingerprint, procedure.second_fingerprint);
}

} // namespace tanvoro
