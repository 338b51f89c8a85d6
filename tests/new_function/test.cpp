// Functions that are only declared work from end to end: addition.api is all that there is of these.
#include "print_server/server.h"
#include "tables/font.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

namespace tanvoro {
namespace {

TEST(NewFunction, NeedsItsDeclarationOnly) {
    Server server;
    TanvoroServerHandle handle;
    TanvoroSessionHandle session;
    ASSERT_EQ(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, server.port(), -1, 10,
                                              &handle, nullptr),
              TANVORO_RESULT_OK);
    ASSERT_EQ(FONT_openSession(&handle, &session, nullptr), TANVORO_RESULT_OK);

    server.answer("FONT_describeFont", {.serve = outputs("texts", std::vector<std::string>{"slim", "old"})});
    const int32_t tags[] = {3, 1, 4};
    char **texts = nullptr;
    int32_t number = 0;
    TanvoroAttributes *details = nullptr;
    EXPECT_EQ(FONT_describeFont(&session, "Serif", tags, 3, &texts, &number, &details, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(number, 2);
    EXPECT_STREQ(texts[0], "slim");
    EXPECT_STREQ(texts[1], "old");
    EXPECT_EQ(details, nullptr);
    freeStringList(texts, number);

    const ReceivedCall call = std::move(server.received("FONT_describeFont").at(0));
    EXPECT_EQ(call.text("font"), "Serif");
    EXPECT_EQ(call.numbers<int32_t>("tags")[2], 4);

    server.answer("FONT_moveFont", {});
    char name[] = "upper";
    TanvoroFontSlot slot = {name, 7}, *copy = nullptr;
    ASSERT_EQ(FONT_copySlot(&copy, &slot), TANVORO_RESULT_OK);
    name[0] = 'U';
    EXPECT_EQ(FONT_moveFont(&session, "Serif", copy, nullptr), TANVORO_RESULT_OK);
    FONT_freeSlot(copy);
    const ReceivedCall move = std::move(server.received("FONT_moveFont").at(0));
    EXPECT_STREQ(move.record<TanvoroFontSlot>("slot")->name, "upper");
    EXPECT_EQ(move.text("arguments"), "Serif");
    EXPECT_EQ(INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_OK);
}

} // namespace
} // namespace tanvoro
