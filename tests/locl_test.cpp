// Localized strings against the print server.
#include "connection_fixture.h"

namespace tanvoro {
namespace {

using LocalizedStrings = ConnectionTest;

TEST_F(LocalizedStrings, SessionsAreOpenedForADeviceALocaleAndAnEncoding) {
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    TanvoroSessionHandle session;
    EXPECT_EQ(LOCL_openSession(&handle, 2, "de_DE", "UTF-8", &session, nullptr), TANVORO_RESULT_OK);
    const ReceivedCall opening = server.received("LOCL_openSession").at(0);
    EXPECT_EQ(opening.number("device_index"), 2);
    EXPECT_EQ(opening.text("locale"), "de_DE");
    EXPECT_EQ(opening.text("encoding"), "UTF-8");
    EXPECT_EQ(session.server_handle, &handle);
    EXPECT_EQ(server.accounts.sessions("LOCL"), 1);
    EXPECT_EQ(LOCL_closeSession(&session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(server.accounts.sessions("LOCL"), 0);
    EXPECT_EQ(LOCL_closeSession(&session, nullptr), TANVORO_RESULT_INVALID_HANDLE) << "it has gone";

    server.answer("LOCL_openSession", {.result = TANVORO_RESULT_LOCL_INVALID_LOCALE});
    EXPECT_EQ(LOCL_openSession(&handle, 0, "xx", nullptr, &session, nullptr), TANVORO_RESULT_LOCL_INVALID_LOCALE);
    EXPECT_EQ(LOCL_openSession(&handle, 0, "xx", nullptr, nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(server.received("LOCL_openSession").size(), 2u);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
}

} // namespace
} // namespace tanvoro
