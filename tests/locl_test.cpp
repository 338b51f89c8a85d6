// Localized strings against the print server.
#include "kit.h"

using namespace tanvoro;

TEST(LocalizedStrings, SessionsAreOpenedForADeviceALocaleAndAnEncoding) {
    Server server;
    Connection connection(server);
    Session session(connection, LOCL_openSession, LOCL_closeSession, 2, "de_DE", "UTF-8");
    const ReceivedCall opening = server.received("LOCL_openSession").at(0);
    EXPECT_EQ(opening.number("device_index"), 2);
    EXPECT_EQ(opening.text("locale"), "de_DE");
    EXPECT_EQ(opening.text("encoding"), "UTF-8");
    EXPECT_TRUE(session->server_handle == connection);
    EXPECT_EQ(server.accounts.sessions("LOCL"), 1);
    EXPECT_EQ(session.close(), TANVORO_RESULT_OK);
    EXPECT_EQ(server.accounts.sessions("LOCL"), 0);

    server.answer("LOCL_openSession", {.result = TANVORO_RESULT_LOCL_INVALID_LOCALE});
    EXPECT_EQ(LOCL_openSession(connection, 0, "xx", nullptr, session, nullptr), TANVORO_RESULT_LOCL_INVALID_LOCALE);
    EXPECT_EQ(LOCL_openSession(connection, 0, "xx", nullptr, nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(server.received("LOCL_openSession").size(), 2u);
}
