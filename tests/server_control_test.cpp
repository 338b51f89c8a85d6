// Requests that make the server go away: restart, reboot, shutdown and the like.
#include "kit.h"
#include "platform/handle.h"
#include "print_server/server_status.h"

using namespace tanvoro;

namespace {

TanvoroResult wait_and_restart(TanvoroServerHandle *server, TanvoroNBTicket *ticket) {
    return SERVER_waitAndRestart(server, true, -3, ticket);
}

constexpr struct {
    const char *name;
    TanvoroResult (*call)(TanvoroServerHandle *, TanvoroNBTicket *);
} actions[] = {{"SERVER_restart", SERVER_restart},
               {"SERVER_reboot", SERVER_reboot},
               {"SERVER_waitAndRestart", wait_and_restart},
               {"SERVER_shutdown", SERVER_shutdown},
               {"SERVER_clear", SERVER_clear}};

class ControlTest : public testing::Test {
protected:
    ControlTest() { server.accounts.add("operator", "secret"); }
    ~ControlTest() override { clock_set_speed(1); }

    Server server;
    Jobs &jobs = server.add<Jobs>();
    ServerStatus &status = server.add<ServerStatus>(server.add<Attributes>(), jobs);
};

TEST_F(ControlTest, AServerThatGoesAwayOverARequestHasHeededIt) {
    clock_set_speed(1);
    for (const auto &action : actions) {
        SCOPED_TRACE(action.name);
        const struct {
            ScriptedAnswer answer;
            TanvoroResult result;
        } cases[] = {
            {{.result = TANVORO_RESULT_OK}, TANVORO_RESULT_OK},
            {{.result = TANVORO_RESULT_ACCESS_DENIED}, TANVORO_RESULT_ACCESS_DENIED},
            {{.unknown = true}, TANVORO_RESULT_FUNCTION_NOT_AVAILABLE},
            {{.silent = true}, TANVORO_RESULT_OK},
            {{.cut_before = true}, TANVORO_RESULT_OK},
        };
        Connection connection(server, "operator", "secret");
        for (const auto &[answer, result] : cases) {
            server.forget();
            server.answer(action.name, answer);
            Ticket ticket;
            EXPECT_EQ(action.call(connection, ticket), TANVORO_RESULT_OK);
            EXPECT_TRUE(server.wait_for_calls(action.name));
            if (answer.silent) clock_advance(9s);
            EXPECT_EQ(ticket.result(), result);
            const ReceivedCall call = server.received(action.name).at(0);
            EXPECT_EQ(call.text("username") + " " + call.text("password"), "operator secret");
            EXPECT_TRUE(call.sealed);
        }
        server.forget();
        EXPECT_EQ(action.call(connection, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
        // The link breaks between the call's first look at the connection and its request.
        tanvoro_get_tshx(connection)->fubar = connection_up;
        EXPECT_EQ(action.call(connection, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
        EXPECT_TRUE(server.received(action.name).empty());
    }
}

TEST_F(ControlTest, TheTimeLimitTouchesNoOtherCall) {
    clock_set_speed(1);
    Connection connection(server);
    const int32_t limit = connection->timeout_seconds;
    server.answer("SERVER_reboot", {.silent = true});
    server.answer("SERVER_getNumRips", {.held = true});
    Ticket reboot, other;
    EXPECT_EQ(SERVER_reboot(connection, reboot), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("SERVER_reboot"));
    int32_t rips = 0;
    EXPECT_EQ(SERVER_getNumRips(connection, &rips, other), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("SERVER_getNumRips"));
    EXPECT_EQ(connection->timeout_seconds, limit);
    for (int i = 0; i < 10; i++) {
        clock_advance(1s);
        std::this_thread::sleep_for(2ms); // for the probes that a silent link gets
    }
    EXPECT_EQ(reboot.result(), TANVORO_RESULT_OK);
    server.release();
    EXPECT_EQ(other.result(), TANVORO_RESULT_OK);
    EXPECT_EQ(rips, 1);

    Ticket canceled;
    EXPECT_EQ(SERVER_reboot(connection, canceled), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("SERVER_reboot", 2));
    EXPECT_EQ(canceled.cancel(), TANVORO_RESULT_CANCELED);
}

TEST_F(ControlTest, TheServerComesBackAfterARestartAndNotAfterAShutdown) {
    const ShortSleeps sleeps;
    jobs.add();
    Connection stranger(server);
    server.accounts.remove("guest");
    EXPECT_EQ(SERVER_restart(stranger, nullptr), TANVORO_RESULT_ACCESS_DENIED);
    {
        LastingConnection connection(server, "operator", "secret");
        EXPECT_EQ(SERVER_clear(connection, nullptr), TANVORO_RESULT_OK);
        EXPECT_TRUE(jobs.all().empty());
        EXPECT_EQ(SERVER_restart(connection, nullptr), TANVORO_RESULT_OK);
        EXPECT_TRUE(connection.made(2));
        int32_t rips = 0;
        EXPECT_EQ(SERVER_getNumRips(connection, &rips, nullptr), TANVORO_RESULT_OK);
    }
    Connection connection(server, "operator", "secret");
    EXPECT_EQ(SERVER_shutdown(connection, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_connections(0));
    TanvoroServerHandle late;
    EXPECT_NE(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, server.port(), -1, -1, &late,
                                              nullptr),
              TANVORO_RESULT_OK);
}

TEST_F(ControlTest, JobsThatComeLaterAreNotCleared) {
    clock_set_speed(1);
    const ShortSleeps sleeps;
    LastingConnection connection(server);
    const struct {
        const char *name;
        TanvoroResult (*call)(TanvoroServerHandle *, TanvoroNBTicket *);
        TanvoroResult result;
    } clears[] = {
        {"SERVER_clear", SERVER_clear, TANVORO_RESULT_OK},
        {"SERVER_clearVideoMailboxJobs", SERVER_clearVideoMailboxJobs, TANVORO_RESULT_CONNECTION_FAILED},
    };
    for (const auto &[name, call, result] : clears) {
        const int32_t connections = connection.times_made();
        server.answer(name, {.cut_before = true, .times = 1});
        EXPECT_EQ(call(connection, nullptr), result) << name;
        EXPECT_TRUE(connection.made(connections + 1));
        EXPECT_EQ(server.received(name).size(), 1u);
    }
}

} // namespace
