// Comparing texts.
#pragma once

#include <algorithm>
#include <string_view>

namespace tanvoro {

/// Whether the texts are the same but for the case of ASCII letters.
inline bool equal_but_case(std::string_view one, std::string_view other) noexcept {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; };
    return std::ranges::equal(one, other, {}, lower, lower);
}

} // namespace tanvoro
