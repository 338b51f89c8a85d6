// The utilities that a program uses beside the remote calls: memory, lists, conversions, names and versions.
#include "platform/owner.h"
#include "platform/trace.h"
#include <tanvoro/blocking.h>
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

using namespace tanvoro;

namespace {

using Text = BlockOwner<char>;
using Attributes = std::unique_ptr<TanvoroAttributes, decltype(&freeTanvoroAttributes)>;

Attributes empty_list() {
    return {static_cast<TanvoroAttributes *>(tanvoro_calloc(1, sizeof(TanvoroAttributes))), freeTanvoroAttributes};
}

Attributes list_of(std::initializer_list<const char *> keys) {
    Attributes list = empty_list();
    for (const char *key : keys) tanvoro_update_attribute(list.get(), key, "value", 0);
    return list;
}

/// What a call stores through the address of a text.
template <class Call>
std::string text_from(Call call) {
    char *text = const_cast<char *>("untouched");
    call(&text);
    const Text owner(text);
    return text ? text : "NULL";
}

TEST(Memory, SizesHaveThirtyTwoBits) {
    Text block(static_cast<char *>(tanvoro_malloc(8)));
    ASSERT_TRUE(block);
    std::strcpy(block.get(), "content");
    block.reset(static_cast<char *>(tanvoro_realloc(block.release(), 4096)));
    EXPECT_STREQ(block.get(), "content");
    block.reset(static_cast<char *>(tanvoro_realloc(block.release(), 0)));
    EXPECT_TRUE(block) << "NULL would say that the old block is still there";
    constexpr uint32_t large = 0x90000000; // 2.25 GiB
    block.reset(static_cast<char *>(tanvoro_malloc(static_cast<int32_t>(large))));
    ASSERT_TRUE(block);
    block.get()[large - 1] = 'x';
    tanvoro_free(nullptr);
}

TEST(Memory, ListsOfTextsAreFreedWithTheirTexts) { // the address sanitizer sees what is left over or freed twice
    const auto list = [] {
        auto **texts = static_cast<char **>(tanvoro_calloc(3, sizeof(char *)));
        texts[0] = tanvoro_core_strdup("first");
        texts[2] = tanvoro_core_strdup("last");
        return texts;
    };
    freeStringList(list(), 3);
    trpc_blocking_freeStringList(list(), 3);
    freeStringList(static_cast<char **>(tanvoro_malloc(8)), -1);
    freeStringList(nullptr, 5);
}

TEST(Attributes, UpdateChangesTheFirstEntryOrAppends) {
    const Attributes list = empty_list();
    tanvoro_update_attribute(list.get(), "copies", "1", 0);
    ASSERT_EQ(list->num_attributes, 1);
    EXPECT_EQ(list->subattributes[0], nullptr);

    tanvoro_update_attribute(list.get(), "Copies", nullptr, 1);
    tanvoro_update_attribute(list.get(), "copies", "2", 1);
    ASSERT_EQ(list->num_attributes, 2);
    EXPECT_STREQ(list->keys[1], "Copies");
    EXPECT_EQ(list->values[1], nullptr);
    EXPECT_STREQ(list->values[0], "2");
    EXPECT_EQ(list->locked[0], 1);

    // Texts of the list itself, one of which the update releases.
    tanvoro_update_attribute(list.get(), list->keys[0], list->values[0], 0);
    EXPECT_STREQ(list->values[0], "2");

    tanvoro_update_attribute(list.get(), nullptr, "value", 0);
    tanvoro_update_attribute(nullptr, "key", "value", 0);
    EXPECT_EQ(list->num_attributes, 2);
}

TEST(Attributes, UpdateMakesTheArraysThatAreAbsent) {
    const Attributes list = list_of({"a", "b"});
    for (void **array : {reinterpret_cast<void **>(&list->locked), reinterpret_cast<void **>(&list->subattributes)})
        tanvoro_free(std::exchange(*array, nullptr));
    tanvoro_update_attribute(list.get(), "b", "new", 1);
    EXPECT_EQ(list->locked[0], 0);
    EXPECT_EQ(list->locked[1], 1);
    tanvoro_update_attribute(list.get(), "c", "third", 0);
    ASSERT_EQ(list->num_attributes, 3);
    EXPECT_EQ(list->subattributes[0], nullptr);
    EXPECT_STREQ(list->values[2], "third");
}

TEST(Attributes, CopiesShareNothing) {
    Attributes list = list_of({"outer"});
    list->subattributes[0] = list_of({"inner"}).release();
    list->subattributes[0]->subattributes[0] = list_of({"innermost"}).release();
    tanvoro_free(std::exchange(list->locked, nullptr));
    TanvoroAttributes *copy = nullptr;
    duplicateTanvoroAttributes(&copy, list.get());
    list.reset();
    const Attributes owner(copy, freeTanvoroAttributes);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->locked, nullptr);
    EXPECT_STREQ(copy->subattributes[0]->subattributes[0]->keys[0], "innermost");

    TanvoroAttributes *nothing = copy;
    duplicateTanvoroAttributes(&nothing, nullptr);
    EXPECT_EQ(nothing, nullptr);
    duplicateTanvoroAttributes(nullptr, copy);

    // Entries that the count does not tell of are not copied.
    copy->num_attributes = 0;
    TanvoroAttributes *empty = nullptr;
    duplicateTanvoroAttributes(&empty, copy);
    copy->num_attributes = 1;
    const Attributes empty_owner(empty, freeTanvoroAttributes);
    ASSERT_TRUE(empty);
    EXPECT_EQ(empty->keys, nullptr);
}

TEST(Conversions, Times) {
    setenv("TZ", "UTC0", 1);
    const auto number = [](int64_t time) {
        return text_from([=](char **text) { tanvoro_intTimeToString(time, text); });
    };
    EXPECT_EQ(number(0), "Thu Jan 01 00:00:00 1970");
    setenv("TZ", "AAA-1", 1);
    EXPECT_EQ(number(0), "Thu Jan 01 01:00:00 1970");
    setenv("TZ", "UTC0", 1);
    EXPECT_EQ(number(32535215999), "Wed Dec 31 23:59:59 3000");
    EXPECT_EQ(number(32535216000), "NULL");
    EXPECT_EQ(number(-1), "NULL");

    const struct {
        const char *text;
        bool fraction;
        const char *result;
    } cases[] = {
        {"86400:5", true, "Fri Jan 02 00:00:00.000005 1970"},
        {" +7x:123456789:1", true, "Thu Jan 01 00:00:07.123456789:1 1970"},
        {"7:", true, "Thu Jan 01 00:00:07 1970"},
        {"7:5", false, "Thu Jan 01 00:00:07 1970"},
        {"soon", true, "NULL"},
        {":5", true, "NULL"},
        {"99999999999999999999", true, "NULL"},
        {nullptr, true, "NULL"},
    };
    for (const auto &[text, fraction, result] : cases)
        EXPECT_EQ(text_from([text = text, fraction = fraction](char **out) {
                      tanvoro_stringTimeToString(text, fraction, out);
                  }),
                  result);
    tanvoro_intTimeToString(0, nullptr);
    tanvoro_stringTimeToString("0", 0, nullptr);
}

TEST(Conversions, HexadecimalDigits) {
    const uint8_t bytes[] = {0x00, 0xab, 0xff};
    EXPECT_EQ(text_from([&](char **text) { tanvoro_hexify(text, bytes, 3); }), "00ABFF");
    EXPECT_EQ(text_from([&](char **text) { tanvoro_hexify(text, bytes, 0); }), "NULL");
    EXPECT_EQ(text_from([&](char **text) { tanvoro_hexify(text, nullptr, 3); }), "NULL");

    const struct {
        const char *text;
        std::vector<uint8_t> bytes;
    } cases[] = {
        {"00ABff", {0x00, 0xab, 0xff}},
        {"12345", {0x12, 0x34}},
        {" 7-17z", {7, 0xff, 7}}, // as numbers are read
        {"1", {}},
        {"12zz34", {}},
        {nullptr, {}},
    };
    for (const auto &[text, expected] : cases) {
        uint8_t *result = nullptr;
        int32_t length = -1;
        tanvoro_unhexify(&result, &length, text);
        const BlockOwner<uint8_t> owner(result);
        EXPECT_EQ(std::vector<uint8_t>(result, result + length), expected) << (text ? text : "NULL");
        EXPECT_EQ(result == nullptr, expected.empty());
    }
}

TEST(Conversions, CharacterSets) {
    char text[] = "A\0\x8a\xda\xa5\x80";
    tanvoro_macromanToAnsi(text, 5);
    EXPECT_EQ(std::string(text, 6), std::string("A\0\xe4/\xb7\x80", 6));
    char back[] = "\xe4\x93\xd7\xff";
    tanvoro_ansiToMacroman(back, 4);
    EXPECT_STREQ(back, "\x8a\"x\xd8");
    tanvoro_ansiToMacroman(back, 0);
    tanvoro_ansiToMacroman(nullptr, 4);
    EXPECT_STREQ(back, "\x8a\"x\xd8");
}

TEST(Names, ResultsAndOtherEnumerations) {
    EXPECT_STREQ(trpc_enum_TanvoroResult_get_name(-1303), "TANVORO_RESULT_IMPOSE_TEMPLATE_NOT_LOCKED");
    EXPECT_STREQ(trpc_enum_TanvoroResult_get_description(0), "Operation completed successfully.");
    EXPECT_STREQ(trpc_enum_TanvoroResult_get_description(-600),
                 "<no description for TANVORO_RESULT_CORP_LDAP_INIT_ERROR>");
    EXPECT_STREQ(trpc_blocking_trpc_enum_TanvoroResult_get_name(-6), "TANVORO_RESULT_BUSY");
    for (const TanvoroResult unnamed : {-4, -27, -115, -124, 1}) {
        EXPECT_EQ(trpc_enum_TanvoroResult_get_name(unnamed), nullptr);
        EXPECT_EQ(text_from([=](char **text) { tanvoro_getResultName(unnamed, text); }), "NULL");
    }
    EXPECT_EQ(text_from([](char **text) { tanvoro_getResultName(-6, text); }), "TANVORO_RESULT_BUSY");
    tanvoro_getResultName(-6, nullptr);
    EXPECT_EQ(trpc_enum_TanvoroAttributeFlag_get_name(3), nullptr); // a sum of flags
}

TEST(Versions, OfFamiliesAndOfTheCoreLibrary) {
    int32_t major = 0, minor = 0;
    JOBM_client_api_version(&major, &minor, nullptr);
    EXPECT_EQ(major, 3);
    EXPECT_EQ(minor, 57);
    COMMON_client_api_version(nullptr, &minor, nullptr);
    EXPECT_EQ(minor, 10);

    char version[TANVORO_VERSION_TEXT_MAX];
    get_tanvoro_version(version);
    EXPECT_EQ(version, std::string(tanvoro_core_report_version()).substr(0, sizeof version - 1));
    get_tanvoro_version(nullptr);
}

TEST(Hooks, GetTheDiagnosticsOfTheCoreLibrary) {
    static std::string heard;
    tanvoro_setTraceHook(
        [](char *text, void *state) { heard += static_cast<const char *>(state) + std::string(text); },
        const_cast<char *>("traced: "));
    tanvoro_trace("%d pages\n", 3);
    tanvoro_setTraceHook(nullptr, nullptr);
    tanvoro_trace("nobody hears this\n");
    tanvoro_set_assert_callback([](char *condition, char *file, int line) {
        heard += condition + std::string(file) + std::to_string(line);
    });
    tanvoro_core_do_assert("pages > 0", "printer", 7);
    tanvoro_set_assert_callback(nullptr);
    EXPECT_EQ(heard, "traced: 3 pages\npages > 0printer7");
}

} // namespace
