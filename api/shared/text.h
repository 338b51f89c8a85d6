// Comparing texts, and the numbers in them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace tanvoro {

/// Whether both texts are there and the same.
inline bool equal(const char *text, const char *other) noexcept {
    return text && other && std::strcmp(text, other) == 0;
}

/// Whether the texts are the same but for the case of ASCII letters.
inline bool equal_but_case(std::string_view one, std::string_view other) noexcept {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; };
    return std::ranges::equal(one, other, {}, lower, lower);
}

/// Reads the whole number at the start of a text. When there is none, the answer is false and the number stays as
/// it was.
inline bool read_number(const char *text, int32_t &number) noexcept {
    if (!text) return false;
    char *end = nullptr;
    const long long value = std::strtoll(text, &end, 10);
    if (end == text || value < INT32_MIN || value > INT32_MAX) return false;
    number = static_cast<int32_t>(value);
    return true;
}

} // namespace tanvoro
