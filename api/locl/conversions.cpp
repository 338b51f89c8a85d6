// Texts that a program converts and measures by itself, without a server.
#include "api/shared/memory.h"
#include "bodies/locl.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace tanvoro {

// ---- UTF-8 and 16-bit units, the high byte first

namespace {

/// Takes a character off the input. What is no whole UTF-8 sequence is taken byte by byte and gives zeros; a
/// character above U+FFFF loses its upper bits.
uint16_t take_character(const uint8_t *&next, const uint8_t *end) noexcept {
    const uint8_t lead = *next++;
    if (lead < 0x80) return lead;
    const int more = (lead & 0xe0) == 0xc0 ? 1 : (lead & 0xf0) == 0xe0 ? 2 : (lead & 0xf8) == 0xf0 ? 3 : 0;
    if (more == 0 || end - next < more) return 0;
    uint32_t character = lead & (0x3f >> more);
    for (int i = 0; i < more; i++) character = character << 6 | (*next++ & 0x3f);
    return static_cast<uint16_t>(character);
}

uint8_t *to_units(const uint8_t *next, const uint8_t *end, uint8_t *output) noexcept {
    while (next < end) {
        const uint16_t unit = take_character(next, end);
        *output++ = static_cast<uint8_t>(unit >> 8);
        *output++ = static_cast<uint8_t>(unit);
    }
    return output;
}

uint8_t *to_utf8(const uint8_t *next, const uint8_t *end, uint8_t *output) noexcept {
    for (; end - next >= 2; next += 2) {
        const int unit = next[0] << 8 | next[1];
        if (unit < 0x80) {
            *output++ = static_cast<uint8_t>(unit);
            continue;
        }
        if (unit < 0x800) {
            *output++ = static_cast<uint8_t>(0xc0 | unit >> 6);
        } else {
            *output++ = static_cast<uint8_t>(0xe0 | unit >> 12);
            *output++ = static_cast<uint8_t>(0x80 | (unit >> 6 & 0x3f));
        }
        *output++ = static_cast<uint8_t>(0x80 | (unit & 0x3f));
    }
    return output;
}

/// What a program gives a conversion, and where it wants the new text.
struct Conversion {
    const char *input;
    int32_t input_size;
    char **output;
    int32_t *output_size;

    /// `growth` is how many bytes a byte of the input can become.
    TanvoroResult run(size_t growth, uint8_t *(*convert)(const uint8_t *, const uint8_t *, uint8_t *)) const {
        if (output) *output = nullptr;
        if (output_size) *output_size = 0;
        if (!input || input_size < 1 || !output) return TANVORO_RESULT_OK;
        const size_t room = input_size * growth;
        if (room > std::numeric_limits<int32_t>::max()) return TANVORO_RESULT_OUT_OF_MEMORY;
        constexpr size_t ending = 32; // zeros behind the text
        auto *text = static_cast<uint8_t *>(tanvoro_core_calloc(room + ending, 1));
        if (!text) return TANVORO_RESULT_OUT_OF_MEMORY;
        const auto *first = reinterpret_cast<const uint8_t *>(input);
        const uint8_t *end = convert(first, first + input_size, text);
        *output = reinterpret_cast<char *>(text);
        if (output_size) *output_size = static_cast<int32_t>(end - text);
        return TANVORO_RESULT_OK;
    }
};

} // namespace

TanvoroResult trpc_blocking_LOCL_UTF8_to_UCS2(const char *input_string, int32_t input_size, char **output_string,
                                              int32_t *output_size) {
    return Conversion{input_string, input_size, output_string, output_size}.run(2, to_units);
}

TanvoroResult trpc_blocking_LOCL_UCS2_to_UTF8(const char *input_string, int32_t input_size, char **output_string,
                                              int32_t *output_size) {
    return Conversion{input_string, input_size, output_string, output_size}.run(2, to_utf8);
}

// ---- Columns on a display

namespace {

struct Range {
    uint16_t first, last;
};

/// Characters that take no column of their own: the non-spacing, enclosing and format characters of Unicode 4.0
/// without U+00AD, and the vowels and final consonants that Korean syllables are composed of.
constexpr Range combining[] = {
    {0x0300, 0x0357}, {0x035d, 0x036f}, {0x0483, 0x0486}, {0x0488, 0x0489}, {0x0591, 0x05a1}, {0x05a3, 0x05b9},
    {0x05bb, 0x05bd}, {0x05bf, 0x05bf}, {0x05c1, 0x05c2}, {0x05c4, 0x05c4}, {0x0600, 0x0603}, {0x0610, 0x0615},
    {0x064b, 0x0658}, {0x0670, 0x0670}, {0x06d6, 0x06e4}, {0x06e7, 0x06e8}, {0x06ea, 0x06ed}, {0x070f, 0x070f},
    {0x0711, 0x0711}, {0x0730, 0x074a}, {0x07a6, 0x07b0}, {0x0901, 0x0902}, {0x093c, 0x093c}, {0x0941, 0x0948},
    {0x094d, 0x094d}, {0x0951, 0x0954}, {0x0962, 0x0963}, {0x0981, 0x0981}, {0x09bc, 0x09bc}, {0x09c1, 0x09c4},
    {0x09cd, 0x09cd}, {0x09e2, 0x09e3}, {0x0a01, 0x0a02}, {0x0a3c, 0x0a3c}, {0x0a41, 0x0a42}, {0x0a47, 0x0a48},
    {0x0a4b, 0x0a4d}, {0x0a70, 0x0a71}, {0x0a81, 0x0a82}, {0x0abc, 0x0abc}, {0x0ac1, 0x0ac5}, {0x0ac7, 0x0ac8},
    {0x0acd, 0x0acd}, {0x0ae2, 0x0ae3}, {0x0b01, 0x0b01}, {0x0b3c, 0x0b3c}, {0x0b3f, 0x0b3f}, {0x0b41, 0x0b43},
    {0x0b4d, 0x0b4d}, {0x0b56, 0x0b56}, {0x0b82, 0x0b82}, {0x0bc0, 0x0bc0}, {0x0bcd, 0x0bcd}, {0x0c3e, 0x0c40},
    {0x0c46, 0x0c48}, {0x0c4a, 0x0c4d}, {0x0c55, 0x0c56}, {0x0cbc, 0x0cbc}, {0x0cbf, 0x0cbf}, {0x0cc6, 0x0cc6},
    {0x0ccc, 0x0ccd}, {0x0d41, 0x0d43}, {0x0d4d, 0x0d4d}, {0x0dca, 0x0dca}, {0x0dd2, 0x0dd4}, {0x0dd6, 0x0dd6},
    {0x0e31, 0x0e31}, {0x0e34, 0x0e3a}, {0x0e47, 0x0e4e}, {0x0eb1, 0x0eb1}, {0x0eb4, 0x0eb9}, {0x0ebb, 0x0ebc},
    {0x0ec8, 0x0ecd}, {0x0f18, 0x0f19}, {0x0f35, 0x0f35}, {0x0f37, 0x0f37}, {0x0f39, 0x0f39}, {0x0f71, 0x0f7e},
    {0x0f80, 0x0f84}, {0x0f86, 0x0f87}, {0x0f90, 0x0f97}, {0x0f99, 0x0fbc}, {0x0fc6, 0x0fc6}, {0x102d, 0x1030},
    {0x1032, 0x1032}, {0x1036, 0x1037}, {0x1039, 0x1039}, {0x1058, 0x1059}, {0x1160, 0x11ff}, {0x1712, 0x1714},
    {0x1732, 0x1734}, {0x1752, 0x1753}, {0x1772, 0x1773}, {0x17b4, 0x17b5}, {0x17b7, 0x17bd}, {0x17c6, 0x17c6},
    {0x17c9, 0x17d3}, {0x17dd, 0x17dd}, {0x180b, 0x180d}, {0x18a9, 0x18a9}, {0x1920, 0x1922}, {0x1927, 0x1928},
    {0x1932, 0x1932}, {0x1939, 0x193b}, {0x200b, 0x200f}, {0x202a, 0x202e}, {0x2060, 0x2063}, {0x206a, 0x206f},
    {0x20d0, 0x20ea}, {0x302a, 0x302f}, {0x3099, 0x309a}, {0xfb1e, 0xfb1e}, {0xfe00, 0xfe0f}, {0xfe20, 0xfe23},
    {0xfeff, 0xfeff}, {0xfff9, 0xfffb}};

/// Ideographs, Korean syllables and full-width forms, which take two columns.
constexpr Range wide[] = {{0x1100, 0x115f}, {0x2329, 0x232a}, {0x2e80, 0x303e}, {0x3040, 0xa4cf}, {0xac00, 0xd7a3},
                          {0xf900, 0xfaff}, {0xfe30, 0xfe6f}, {0xff00, 0xff60}, {0xffe0, 0xffe6}};

template <size_t Size>
bool contains(const Range (&ranges)[Size], uint16_t unit) noexcept {
    const Range *range = std::ranges::lower_bound(ranges, unit, {}, &Range::last);
    return range != std::end(ranges) && unit >= range->first;
}

/// -1 for a control character.
int32_t columns(uint16_t unit) noexcept {
    if (unit < 0x20 || (unit >= 0x7f && unit < 0xa0)) return -1;
    if (contains(combining, unit)) return 0;
    return contains(wide, unit) ? 2 : 1;
}

} // namespace

TanvoroResult trpc_blocking_LOCL_wcswidth(const char *input_string, int32_t input_size, int32_t *width) {
    if (!width) return TANVORO_RESULT_OK;
    *width = 0;
    const auto units = static_cast<uint32_t>(input_size); // a negative size is no limit
    for (uint32_t i = 0; input_string && i < units; i++) {
        uint16_t unit;
        std::memcpy(&unit, input_string + size_t{i} * sizeof unit, sizeof unit);
        if (unit == 0) break;
        const int32_t more = columns(unit);
        if (more < 0) {
            *width = -1;
            break;
        }
        *width += more;
    }
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
