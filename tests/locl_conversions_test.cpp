// The conversions and measures of texts that need no server. The address sanitizer sees what is read or written
// beyond a text.
#include "kit.h"

using namespace tanvoro;
using namespace std::string_literals;

namespace {

using Convert = decltype(LOCL_UTF8_to_UCS2);

/// Converts bytes from a block that ends right behind them.
std::string convert(Convert *function, const std::string &text) {
    const std::vector<char> exact(text.begin(), text.end());
    char *output = nullptr;
    int32_t size = -1;
    EXPECT_EQ(function(exact.data(), static_cast<int32_t>(exact.size()), &output, &size), TANVORO_RESULT_OK);
    const BlockOwner<char> owner(output);
    EXPECT_EQ(output != nullptr, !text.empty());
    if (!output) return {};
    EXPECT_EQ(std::string(output + size, 2), "\0\0"s);
    return {output, static_cast<size_t>(size)};
}

TEST(Conversions, BetweenUtf8AndUnits) {
    const struct {
        std::string utf8, units;
    } same[] = {{"", ""},
                {"A\0B"s, "\0A\0\0\0B"s},
                {"\xc3\xa9", "\0\xe9"s},
                {"\xe2\x82\xac!", "\x20\xac\0!"s},
                {"\xed\xa0\xbd\xed\xb8\x80", "\xd8\x3d\xde\0"s}, // surrogates stay by themselves
                {"\xef\xbf\xbf", "\xff\xff"}};
    for (const auto &[utf8, units] : same) {
        EXPECT_EQ(convert(LOCL_UTF8_to_UCS2, utf8), units);
        EXPECT_EQ(convert(LOCL_UCS2_to_UTF8, units), utf8);
    }
    const struct {
        std::string utf8, units;
    } malformed[] = {{"\xf0\x9f\x98\x80", "\xf6\0"s}, // above U+FFFF
                     {"\xc0\x80", "\0\0"s},           {"\xc3", "\0\0"s},
                     {"\xe2\x82", "\0\0\0\0"s},       {"\xf0\x9f\x98", "\0\0\0\0\0\0"s},
                     {"\x80\xff!", "\0\0\0\0\0!"s}};
    for (const auto &[utf8, units] : malformed) EXPECT_EQ(convert(LOCL_UTF8_to_UCS2, utf8), units);
    EXPECT_EQ(convert(LOCL_UCS2_to_UTF8, "\0AB"s), "A"); // half a unit
    EXPECT_EQ(convert(LOCL_UCS2_to_UTF8, "A"), "");
}

TEST(Conversions, GoBothWaysAtEverySize) {
    std::string all_units;
    for (int unit = 0; unit < 0x10000; unit++) all_units += {static_cast<char>(unit >> 8), static_cast<char>(unit)};
    EXPECT_TRUE(convert(LOCL_UTF8_to_UCS2, convert(LOCL_UCS2_to_UTF8, all_units)) == all_units);

    const std::string bytes = pattern(600);
    for (size_t size = 0; size <= bytes.size(); size++) {
        const std::string units = convert(LOCL_UTF8_to_UCS2, bytes.substr(bytes.size() - size));
        EXPECT_EQ(convert(LOCL_UTF8_to_UCS2, convert(LOCL_UCS2_to_UTF8, units)), units);
        convert(LOCL_UCS2_to_UTF8, bytes.substr(0, size));
    }
}

TEST(Conversions, TakeAbsurdSizesAndAbsentPlaces) {
    for (Convert *function : {LOCL_UTF8_to_UCS2, LOCL_UCS2_to_UTF8}) {
        char *output = const_cast<char *>("untouched");
        int32_t size = 5;
        EXPECT_EQ(function("text", -1, &output, &size), TANVORO_RESULT_OK);
        EXPECT_EQ(output, nullptr);
        EXPECT_EQ(size, 0);
        EXPECT_EQ(function(nullptr, 4, &output, &size), TANVORO_RESULT_OK);
        EXPECT_EQ(function("text", 4, nullptr, &size), TANVORO_RESULT_OK);
        EXPECT_EQ(function("text", INT32_MAX, &output, &size), TANVORO_RESULT_OUT_OF_MEMORY); // reads nothing
        EXPECT_EQ(output, nullptr);
        EXPECT_EQ(function("text", 4, &output, nullptr), TANVORO_RESULT_OK);
        tanvoro_free(output);
    }
}

int32_t width(const std::u16string &text, int32_t size) {
    const std::vector<char16_t> exact(text.begin(), text.end());
    int32_t width = -2;
    EXPECT_EQ(LOCL_wcswidth(reinterpret_cast<const char *>(exact.data()), size, &width), TANVORO_RESULT_OK);
    return width;
}

TEST(DisplayWidth, CountsColumns) {
    const struct {
        char16_t character;
        int32_t columns;
    } characters[] = {{u'A', 1},   {0x7f, -1},  {0x9f, -1},  {0xa0, 1},   {0xad, 1},   {0x300, 0},  {0x357, 0},
                      {0x358, 1},  {0x5bf, 0},  {0x10ff, 1}, {0x1100, 2}, {0x1160, 0}, {0x2329, 2}, {0x232b, 1},
                      {0x3000, 2}, {0x303f, 1}, {0x3099, 0}, {0x4e00, 2}, {0xa4cf, 2}, {0xa4d0, 1}, {0xac00, 2},
                      {0xd800, 1}, {0xe000, 1}, {0xfe10, 1}, {0xfe30, 2}, {0xff60, 2}, {0xff61, 1}, {0xffe6, 2},
                      {0xfffb, 0}, {0xfffc, 1}, {0xffff, 1}};
    for (const auto &[character, columns] : characters) EXPECT_EQ(width({character}, 1), columns) << int{character};

    EXPECT_EQ(width(u"e\u0301\u4e00!", 4), 4);
    EXPECT_EQ(width(u"tell\a", 5), -1);
    EXPECT_EQ(width(u"tell\a", 4), 4);
    EXPECT_EQ(width(u"", 0), 0);
    EXPECT_EQ(LOCL_wcswidth(nullptr, 3, nullptr), TANVORO_RESULT_OK);
}

TEST(DisplayWidth, EndsAtAZeroUnitInTheCallTraceToo) {
    const LocalFolder folder;
    const std::u16string text = u"abc\0"s;
    EXPECT_EQ(width(text, 100), 3);
    EXPECT_EQ(width(text, -1), 3);
    trpc_tanvoro_global_set_dumpfile(folder.path("trace").c_str());
    EXPECT_EQ(width(text, 100), 3);
    EXPECT_EQ(width(text, 3), 3);
    trpc_tanvoro_global_set_dumpfile(nullptr);
    const std::string trace = contents(folder.path("trace"));
    const size_t second = trace.rfind("ENTER");
    EXPECT_NE(trace.find("input_string[7]"), std::string::npos);
    EXPECT_EQ(trace.find("input_string[8]"), std::string::npos);
    EXPECT_NE(trace.find("input_string[2]", second), std::string::npos);
    EXPECT_EQ(trace.find("input_string[3]", second), std::string::npos);
}

} // namespace
