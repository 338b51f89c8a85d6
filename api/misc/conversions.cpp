// Conversions of texts: times, hexadecimal digits, and the character sets of old workstations.
#include "bodies/misc.h"
#include "platform/owner.h"

#include <cstdio>
#include <ctime>
#include <string>

namespace tanvoro {

namespace {

constexpr int64_t latest_time = 32535215999; // 3000-12-31 23:59:59 UTC

/// A copy for the program, which frees it.
char *handed_out(const std::string &text) noexcept {
    return tanvoro_core_strdup(text.c_str());
}

/// The local time as "Thu Jan 01 00:00:00 1970", whatever the language of the program; empty when there is none.
std::string time_text(int64_t seconds) {
    static constexpr char days[][4] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr char months[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const time_t time = seconds;
    tm local;
    tzset(); // the zone may have changed since the last time
    if (seconds < 0 || seconds > latest_time || !localtime_r(&time, &local)) return {};
    char text[64];
    std::snprintf(text, sizeof text, "%s %s %02d %02d:%02d:%02d %04d", days[local.tm_wday], months[local.tm_mon],
                  local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, local.tm_year + 1900);
    return text;
}

constexpr size_t length_to_seconds = 19; // of a time text: all but the year

} // namespace

void trpc_blocking_tanvoro_intTimeToString(int64_t t, char **strOut) {
    if (!strOut) return;
    const std::string text = time_text(t);
    *strOut = text.empty() ? nullptr : handed_out(text);
}

void trpc_blocking_tanvoro_stringTimeToString(const char *strIn, uint8_t keep_usec, char **strOut) {
    if (!strOut) return;
    *strOut = nullptr;
    if (!strIn) return;
    char *end = nullptr;
    const int64_t seconds = std::strtoll(strIn, &end, 10);
    std::string text = end == strIn ? std::string() : time_text(seconds);
    if (text.empty()) return;
    const char *colon = std::strchr(strIn, ':');
    if (keep_usec && colon && colon[1]) {
        std::string fraction = colon + 1;
        if (fraction.size() < 6) fraction.insert(0, 6 - fraction.size(), '0');
        text.insert(length_to_seconds, "." + fraction);
    }
    *strOut = handed_out(text);
}

void trpc_blocking_tanvoro_hexify(char **result, const uint8_t *source, int32_t length) {
    if (!result) return;
    *result = nullptr;
    if (!source || length <= 0) return;
    char *text = static_cast<char *>(tanvoro_core_malloc(size_t(length) * 2 + 1));
    if (!text) return;
    static constexpr char digits[] = "0123456789ABCDEF";
    for (size_t i = 0; i < size_t(length); i++) {
        text[2 * i] = digits[source[i] >> 4];
        text[2 * i + 1] = digits[source[i] & 15];
    }
    text[size_t(length) * 2] = 0;
    *result = text;
}

void trpc_blocking_tanvoro_unhexify(uint8_t **result, int32_t *length, const char *source) {
    if (!result) return;
    *result = nullptr;
    if (length) *length = 0;
    const size_t size = source ? std::strlen(source) / 2 : 0;
    if (size == 0 || size > INT32_MAX) return;
    BlockOwner<uint8_t> bytes(static_cast<uint8_t *>(tanvoro_core_malloc(size)));
    if (!bytes) return;
    for (size_t i = 0; i < size; i++) {
        const char pair[] = {source[2 * i], source[2 * i + 1], 0};
        char *end = nullptr;
        bytes.get()[i] = static_cast<uint8_t>(std::strtoul(pair, &end, 16)); // a blank or a sign may come first
        if (end == pair) return;
    }
    *result = bytes.release();
    if (length) *length = static_cast<int32_t>(size);
}

// ---- Mac OS Roman and Windows-1252
//
// The tables leave out what the other set lacks, and are not the inverse of one another.

namespace {

using UpperHalf = uint8_t[128];

constexpr UpperHalf macroman_to_ansi = {
    0xc4, 0xc5, 0xc7, 0xc9, 0xd1, 0xd6, 0xdc, 0xe1, 0xe0, 0xe2, 0xe4, 0xe3, 0xe5, 0xe7, 0xe9, 0xe8,
    0xea, 0xeb, 0xed, 0xec, 0xee, 0xef, 0xf1, 0xf3, 0xf2, 0xf4, 0xf6, 0xf5, 0xfa, 0xf9, 0xfb, 0xfc,
    0x86, 0xb0, 0xa2, 0xa3, 0xa7, 0xb7, 0xb6, 0xdf, 0xae, 0xa9, 0x99, 0xb4, 0xa8, 0xb7, 0xc6, 0xd8,
    0xb7, 0xb1, 0xb7, 0xb7, 0xa5, 0xb5, 0xa0, 0xb7, 0xb7, 0xb7, 0xb7, 0xb7, 0xb7, 0xb7, 0xe6, 0xf8,
    0xbf, 0xa1, 0xac, 0xb7, 0xb7, 0xb7, 0xb7, 0xab, 0xbb, 0x85, 0xb7, 0xc0, 0xc3, 0xd5, 0xc6, 0xe6,
    0xad, 0x97, 0x93, 0x94, 0x91, 0x92, 0xf7, 0xb7, 0xff, 0xd9, 0x2f, 0x80, 0xab, 0xbb, 0xde, 0xdf,
    0xa1, 0xb7, 0xb8, 0xe3, 0xe4, 0xc2, 0xca, 0xc1, 0xcb, 0xc8, 0xcd, 0xce, 0xcf, 0xcc, 0xd3, 0xd4,
    0xf0, 0xd2, 0xda, 0xdb, 0xd9, 0xf5, 0x5e, 0x7e, 0xaf, 0xf9, 0xb7, 0xb0, 0xb8, 0xa8, 0xb8, 0xff,
};

constexpr UpperHalf ansi_to_macroman = {
    0xdb, 0x81, 0xe2, 0xc4, 0xfd, 0xc9, 0x86, 0x87, 0xf6, 0x89, 0x8a, 0xdc, 0xce, 0x8d, 0x8e, 0x8f,
    0x90, 0xd4, 0xd5, 0x22, 0x22, 0xe1, 0xd0, 0xd1, 0xf7, 0xaa, 0x9a, 0xdd, 0xcf, 0x9d, 0x9e, 0xd9,
    0xca, 0xe0, 0xa2, 0xa3, 0xdb, 0xb4, 0xa6, 0xa4, 0xac, 0xa9, 0xaa, 0xab, 0xc2, 0xd0, 0xa8, 0xd1,
    0xa1, 0xb1, 0xb2, 0xb3, 0xab, 0xb5, 0xba, 0xf8, 0xfc, 0xb9, 0xbc, 0xbb, 0xbc, 0xbd, 0xbe, 0xbf,
    0xcb, 0xe7, 0xe5, 0xcc, 0x80, 0x81, 0xae, 0x82, 0xe9, 0x83, 0xe6, 0xe8, 0xed, 0xea, 0xeb, 0xec,
    0xd0, 0x84, 0xf1, 0xee, 0xef, 0xcd, 0x85, 0x78, 0xaf, 0xf4, 0xf2, 0xf3, 0x86, 0xdd, 0xde, 0xa7,
    0x88, 0x87, 0x89, 0x8b, 0x8a, 0x8c, 0xbe, 0x8d, 0x8f, 0x8e, 0x90, 0x91, 0x93, 0x92, 0x94, 0x95,
    0xf0, 0x96, 0x98, 0x97, 0x99, 0x9b, 0x9a, 0xd6, 0xbf, 0x9d, 0x9c, 0x9e, 0x9f, 0xfd, 0xfe, 0xd8,
};

void convert(char *text, int64_t size, const UpperHalf &table) noexcept {
    for (int64_t i = 0; text && i < size; i++)
        if (const uint8_t byte = text[i]; byte >= 0x80) text[i] = static_cast<char>(table[byte - 0x80]);
}

} // namespace

void trpc_blocking_tanvoro_macromanToAnsi(char *buf, int64_t size) {
    convert(buf, size, macroman_to_ansi);
}

void trpc_blocking_tanvoro_ansiToMacroman(char *buf, int64_t size) {
    convert(buf, size, ansi_to_macroman);
}

} // namespace tanvoro
