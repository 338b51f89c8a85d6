// What a program does with a connection beside its calls: settings, another user, other ways for the calls, waiting
// for the server and watching it, and the end.
#include "init_fixture.h"
#include "platform/handle.h"
#include "platform/ticket.h"
#include "platform/windows_domain.h"
#include <tanvoro/blocking.h>

#include <semaphore>
#include <sys/mman.h>
#include <sys/wait.h>

using namespace tanvoro;

namespace {

/// A connected record, and what a subscription or another long call needs.
class ConnectedTest : public ConnectionTest {
protected:
    void SetUp() override { ASSERT_EQ(connect(), TANVORO_RESULT_OK); }
    void TearDown() override {
        if (handle.self) {
            EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
        }
    }
};

// ---- Settings

TEST_F(ConnectedTest, SettingsAreKeptAsTheyAreGiven) {
    int32_t total = 0, idle = 0;
    for (const int32_t value : {60, 0, -7}) {
        EXPECT_EQ(INIT_setTimeout(&handle, value, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(INIT_getTimeout(&handle, &total, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(total, value);
    }
    EXPECT_EQ(INIT_getTimeoutValues(&handle, &total, &idle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(idle, 8);
    EXPECT_EQ(INIT_setIdleTimeout(&handle, 30, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_getTimeoutValues(&handle, nullptr, &idle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(idle, 30);
    EXPECT_EQ(INIT_getTimeout(&handle, nullptr, nullptr), TANVORO_RESULT_OK);

    EXPECT_EQ(INIT_setClientVersion(&handle, "UTF8_version", "3", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_setClientVersion(&handle, nullptr, "4", nullptr), TANVORO_RESULT_OK);
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(&handle);
    EXPECT_STREQ(extension->client_key, "UTF8_version");
    EXPECT_STREQ(extension->client_version, "4");
}

TEST_F(ConnectedTest, ACallOnATicketCanWorkOnCopiesOfItsInputs) {
    EXPECT_EQ(INIT_copyNBInputBuffers(&handle, 2), TANVORO_RESULT_OK);
    server.accounts.add("anna", "word");
    Ticket ticket;
    std::string user = "anna", password = "word";
    ASSERT_EQ(INIT_reviseConnection(&handle, user.c_str(), password.c_str(), ticket), TANVORO_RESULT_OK);
    user = password = "gone";
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    EXPECT_STREQ(handle.username, "anna");
}

TEST_F(ConnectedTest, TheConnectionDescribesItself) {
    int32_t version = 0;
    char *name = nullptr, *transport = nullptr, *address = nullptr;
    uint8_t encrypted = 7;
    EXPECT_EQ(INIT_getConnectionVersion(&handle, &version, &name, &transport, &encrypted, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(version, 17);
    EXPECT_EQ(taken(name), "trpc");
    EXPECT_EQ(taken(transport), "socket");
    EXPECT_EQ(encrypted, 0);
    EXPECT_EQ(INIT_getConnectionVersion(&handle, nullptr, nullptr, nullptr, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_getConnectedAddress(&handle, &address), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(address), "127.0.0.1");
    EXPECT_EQ(INIT_getConnectedAddress(&handle, nullptr), TANVORO_RESULT_OK);
}

TEST_F(ConnectedTest, TheServerTellsItsFeaturesAndVersions) {
    server.answer("FEAT_getFeatureOptions", {.serve = [](Call &call) {
                      call.set("features", {"duplex", "stapler"});
                      call.set("values", {"yes", "no"});
                      return TANVORO_RESULT_OK;
                  }});
    for (const auto function : {FEAT_getFeatureList, FEAT_getFeatureOptions}) {
        char **names = nullptr, **values = nullptr;
        int32_t count = 0;
        EXPECT_EQ(function(&handle, &names, &values, &count, nullptr), TANVORO_RESULT_OK);
        ASSERT_GT(count, 1);
        EXPECT_TRUE(names[0] && values[0]);
        freeStringList(names, count);
        freeStringList(values, count);
    }
    int32_t major = 0, minor = 0;
    FEAT_query_api_version(&handle, &major, &minor, nullptr);
    EXPECT_EQ(std::pair(major, minor), std::pair(2, 3));
    FEAT_client_api_version(&major, nullptr, nullptr);
    INIT_client_api_version(nullptr, &minor, nullptr);
    EXPECT_EQ(std::pair(major, minor), std::pair(2, 3));
}

TEST_F(ConnectedTest, AConnectionThatIsForcedDownRefusesEverythingButItsEnd) {
    EXPECT_EQ(INIT_forceDisconnect(nullptr), TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(INIT_forceDisconnect(&handle), TANVORO_RESULT_OK);
    server.forget();
    char *address = &trace[0];
    const std::pair<const char *, TanvoroResult> answers[] = {
        {"force", INIT_forceDisconnect(&handle)},
        {"ready", INIT_serverIsReady(&handle, nullptr)},
        {"address", INIT_getConnectedAddress(&handle, &address)},
        {"timeout", INIT_setTimeout(&handle, 5, nullptr)},
        {"event channel", INIT_waitForEventChannelInit(&handle, nullptr)},
    };
    for (const auto &[what, answer] : answers) EXPECT_EQ(answer, TANVORO_RESULT_CONNECTION_FAILED) << what;
    EXPECT_EQ(INIT_handleIsValid(&handle, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(address, &trace[0]);
    EXPECT_TRUE(server.received().empty());
}

TEST_F(ConnectedTest, AConnectionCanHaveACallTraceOfItsOwn) {
    trpc_tanvoro_global_set_dumpfile(nullptr); // whatever the environment says
    const LocalFolder local;
    const std::string file = local.path("trace");
    const auto trace_size = [&] { return contents(file).size(); };
    EXPECT_EQ(trpc_blocking_INIT_enableDumpFile(&handle, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(trpc_blocking_INIT_enableDumpFile(&handle, file.c_str()), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_serverIsReady(&handle, nullptr), TANVORO_RESULT_OK);
    const size_t size = trace_size();
    EXPECT_GT(size, 0u);
    for (int i = 0; i < 2; i++) EXPECT_EQ(trpc_blocking_INIT_disableDumpFile(&handle), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_serverIsReady(&handle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(trace_size(), size);
    EXPECT_EQ(trpc_blocking_INIT_enableDumpFile(nullptr, "-"), TANVORO_RESULT_INVALID_HANDLE);
}

// ---- Another user

TEST_F(ConnectionTest, ARevisedUserIsUsedForSessionsAndForTheNextConnection) {
    server.accounts.add("anna", "word");
    TanvoroServerHandle *made = nullptr;
    Ticket connect;
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    EXPECT_EQ(INIT_reviseConnection(made, "anna", "wrong", nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_STREQ(made->username, "operator");
    EXPECT_EQ(INIT_reviseConnection(made, "anna", "word", nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(made->username, "anna");

    TanvoroSessionHandle session;
    EXPECT_EQ(JOBM_openSession(made, &session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(server.received("JOBM_openSession").back().text("username"), "anna");
    EXPECT_EQ(JOBM_closeSession(&session, nullptr), TANVORO_RESULT_OK);
    server.cut();
    ASSERT_TRUE(connect.counted(2));
    EXPECT_EQ(server.received("AUTH_verifyPassword").back().text("username"), "anna");
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, ASessionRecordMayGoWithItsConnection) {
    const size_t page = static_cast<size_t>(::sysconf(_SC_PAGESIZE));
    auto *session = static_cast<TanvoroSessionHandle *>(
        ::mmap(nullptr, page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    ASSERT_EQ(JOBM_openSession(&handle, session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    ::munmap(session, page);
    EXPECT_EQ(JOBM_closeSession(session, nullptr), TANVORO_RESULT_INVALID_HANDLE);
}

// ---- Other ways for the calls

TEST_F(ConnectedTest, ADedicatedThreadIsGivenOrNot) {
    server.answer("trpc_dedicated_thread", {.result = -7249, .times = 1});
    EXPECT_EQ(INIT_useDedicatedThread(&handle, nullptr), TANVORO_RESULT_BUSY);
    server.answer("trpc_dedicated_thread", {.unknown = true, .times = 1});
    EXPECT_EQ(INIT_useDedicatedThread(&handle, nullptr), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_EQ(handle.dedicated_thread, 0);
    EXPECT_EQ(INIT_useDedicatedThread(&handle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(handle.dedicated_thread, 1);
}

TEST_F(ConnectedTest, AConnectionMovesToALocalPipe) {
    ASSERT_EQ(INIT_encrypt(&handle, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(INIT_usePipe(&handle, nullptr), TANVORO_RESULT_OK);
    char *transport = nullptr, *address = nullptr;
    EXPECT_EQ(INIT_getConnectionVersion(&handle, nullptr, nullptr, &transport, nullptr, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken(transport), "pipe");
    EXPECT_EQ(handle.is_encrypted, 0);
    EXPECT_EQ(INIT_getConnectedAddress(&handle, &address), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(INIT_serverIsReady(&handle, nullptr), TANVORO_RESULT_OK);
}

TEST_F(ConnectedTest, CallsGoToAServerInThisProcess) {
    EXPECT_EQ(INIT_useLPC(&handle, nullptr), TANVORO_RESULT_ACTION_NOT_SUPPORTED);
    server.serve_in_process();
    EXPECT_EQ(INIT_useLPC(&handle, nullptr), TANVORO_RESULT_OK);
    char *transport = nullptr, *value = nullptr;
    EXPECT_EQ(INIT_getConnectionVersion(&handle, nullptr, nullptr, &transport, nullptr, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken(transport), "lpc");
    EXPECT_EQ(FEAT_getFeatureValue(&handle, "operating system", &value, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(value), "Linux");
    EXPECT_EQ(server.received("FEAT_getFeatureValue").back().con_handle, -1);
    EXPECT_EQ(INIT_useLPC(&handle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(handle.use_lpc, 0);
}

// ---- Waiting for the server

TEST_F(ConnectionTest, WaitingForAServerFollowsItsConnect) {
    const ShortSleeps short_sleeps;
    TanvoroServerHandle *made = nullptr;
    Ticket connect, wait;
    server.welcome({.refusal = -16}, 2);
    server.answer("are_all_services_ready", {.result = -7245, .times = 2});
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_waitForServerReady(&made, connect, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(calls("are_all_services_ready"), 3);
    EXPECT_EQ(INIT_waitForServerReady(&made, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);

    server.welcome({.refusal = -73});
    Ticket refused;
    ASSERT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, server.port(), -1, 5, 3, 0,
                           &made, refused),
              TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_waitForServerReady(&made, refused, nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(INIT_waitForServerReady(&made, nullptr, wait), TANVORO_RESULT_OK);
    EXPECT_EQ(wait.cancel(), TANVORO_RESULT_CANCELED);
}

TEST_F(ConnectionTest, AWaitForAServerDoesNotKeepItsHandle) {
    TanvoroServerHandle *made = nullptr;
    Ticket connect, wait;
    server.answer("are_all_services_ready", {.silent = true});
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    ASSERT_EQ(INIT_waitForServerReady(&made, connect, wait), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("are_all_services_ready"));
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
    EXPECT_NE(wait.result(), TANVORO_RESULT_OK);
}

TEST_F(ConnectedTest, TheEventChannelIsProbedUntilAnEventComesBack) {
    clock_set_speed(20);
    server.answer("CON_report_event", {.result = 0});
    EXPECT_EQ(INIT_waitForEventChannelInit(&handle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(calls("CON_report_event"), 21);
    EXPECT_TRUE(traced("timed out after 4410 msec"));
    server.answer("CON_report_event", {});
    server.forget();
    EXPECT_EQ(INIT_waitForEventChannelInit2(&handle, 1000000, nullptr), TANVORO_RESULT_OK);
    EXPECT_GT(calls("CON_report_event"), 0);
    server.forget();
    EXPECT_EQ(INIT_waitForEventChannelInit(&handle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(calls("CON_report_event"), 0);
    clock_set_speed(1);
}

// ---- Watching the server

TEST_F(ConnectedTest, AMonitorPingsTheServerUntilItFails) {
    const ShortSleeps short_sleeps;
    Ticket monitor;
    ASSERT_EQ(INIT_monitorServer(&handle, 1, 1, monitor), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("trpc_ping", 3));
    EXPECT_EQ(disconnect(), TANVORO_RESULT_BUSY);
    server.answer("trpc_ping", {.cut_before = true, .times = 1});
    EXPECT_EQ(monitor.result(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(INIT_handleIsValid(&handle, nullptr), TANVORO_RESULT_INVALID_HANDLE);
}

TEST_F(ConnectedTest, AServerThatAnswersNothingEndsTheWaitForEvents) {
    std::binary_semaphore over{0};
    server.answer("FEAT_getFeatureValue", {.serve = [&](Call &) {
                      over.acquire();
                      return 0;
                  }});
    Ticket ticket;
    char *value = nullptr;
    ASSERT_EQ(FEAT_getFeatureValue(&handle, "operating system", &value, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FEAT_getFeatureValue"));
    EXPECT_EQ(INIT_waitForEventChannelInit2(&handle, 10, nullptr), TANVORO_RESULT_OK);
    over.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, AMonitorDoesNotBreakAConnectionThatHasJustBeenRenewed) {
    const ShortSleeps short_sleeps;
    LastingConnection connection(server);
    for (int32_t breaks = 1; breaks <= 3; breaks++) {
        Ticket monitor;
        ASSERT_EQ(INIT_monitorServer(connection, 1, 10, monitor), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls("trpc_ping", calls("trpc_ping") + 2));
        server.cut();
        ASSERT_TRUE(connection.made(breaks + 1));
        ASSERT_TRUE(server.wait_for_connections(2)) << "the monitor has noticed and begins again";
    }
    char *value = nullptr;
    EXPECT_EQ(FEAT_getFeatureValue(connection, "operating system", &value, nullptr), TANVORO_RESULT_OK);
    taken(value);
    EXPECT_EQ(connection.times_made(), 4) << "one break is one reconnect";
}

TEST_F(ConnectedTest, AMonitorEndsWhenItIsCanceledOrCannotConnect) {
    const ShortSleeps short_sleeps;
    Ticket monitor, refused;
    ASSERT_EQ(INIT_monitorServer(&handle, 1000, 1, monitor), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_connections(2));
    EXPECT_EQ(monitor.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_TRUE(server.wait_for_connections(1));
    server.welcome({.refusal = -16});
    EXPECT_EQ(INIT_monitorServer(&handle, 1, 1, nullptr), TANVORO_RESULT_HOST_UNREACHABLE);
}

TEST_F(ConnectionTest, AMonitorLetsASleepingServerSleep) {
    const ShortSleeps short_sleeps;
    const std::string address = own_address();
    server.listen({.address = address, .port = 8021});
    server.sleep(true);
    ASSERT_EQ(INIT_connectToServer(address.c_str(), nullptr, nullptr, &handle, nullptr), TANVORO_RESULT_OK);
    Ticket monitor;
    ASSERT_EQ(INIT_monitorServer(&handle, 1, 1, monitor), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_connections(2));
    std::this_thread::sleep_for(100ms); // many seconds of the monitor's
    EXPECT_LE(calls("trpc_ping"), 1) << "the news may be slower than the first ping";
    server.sleep(false);
    EXPECT_TRUE(server.wait_for_calls("trpc_ping", 3));
    server.sleep(true);
    std::this_thread::sleep_for(100ms);
    server.welcome({.refusal = -16});
    server.cut();
    EXPECT_NE(monitor.result(), TANVORO_RESULT_OK) << "it was switched off in its sleep";
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
}

// ---- The end of a connection

/// Runs a call on a ticket until release() lets the server answer it.
struct CallInFlight {
    CallInFlight(Server &server, TanvoroServerHandle *handle) : server(server) {
        server.answer("AUTH_getServerLdapDomain", {.held = true, .times = 1});
        EXPECT_EQ(AUTH_getServerLdapDomain(handle, &domain, ticket), TANVORO_RESULT_OK);
        EXPECT_TRUE(server.wait_for_calls("AUTH_getServerLdapDomain"));
    }
    void end() {
        server.release();
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
        taken(std::exchange(domain, nullptr));
    }

    Server &server;
    char *domain = nullptr;
    Ticket ticket;
};

TEST_F(ConnectedTest, ACallInFlightKeepsTheConnection) {
    CallInFlight call(server, &handle);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_BUSY);
    EXPECT_EQ(trpc_blocking_INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(INIT_serverIsReady(&handle, nullptr), TANVORO_RESULT_OK);
    call.end();
    Ticket ticket;
    EXPECT_EQ(INIT_disconnectFromServer(&handle, ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    EXPECT_EQ(static_cast<TanvoroNBTicket *>(ticket)->server_handle, nullptr);
    EXPECT_EQ(INIT_disconnect(nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
}

TEST_F(ConnectionTest, ADisconnectFromTheServerLeavesEveryRecordInPlace) {
    TanvoroServerHandle *made = nullptr;
    ASSERT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, server.port(), -1, 10, 1, 0,
                           &made, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_disconnectFromServer(made, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(made->uid, -1027);
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    tanvoro_free(made);
}

TEST_F(ConnectedTest, ACallWithoutATicketOfItsOwnKeepsTheConnectionToo) {
    Session session(&handle, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_getNumJobs", {.held = true, .times = 1});
    std::thread caller([&] {
        int32_t number = 0;
        EXPECT_EQ(trpc_blocking_JOBM_getNumJobs(session, &number, nullptr), TANVORO_RESULT_OK);
    });
    EXPECT_TRUE(server.wait_for_calls("JOBM_getNumJobs"));
    EXPECT_EQ(disconnect(), TANVORO_RESULT_BUSY);
    server.release();
    caller.join();
}

TEST_F(ConnectionTest, ACallInFlightKeepsAHandleWhoseAutoReconnectEnds) {
    TanvoroServerHandle *made = nullptr;
    Ticket connect;
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    CallInFlight call(server, made);
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(connect.cancel(), TANVORO_RESULT_BUSY);
    ASSERT_NE(made, nullptr);
    call.end();
    EXPECT_EQ(INIT_serverIsReady(made, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, AConnectionThatWasForcedDownIsRenewedByNobody) {
    TanvoroServerHandle *made = nullptr;
    Ticket connect, ticket;
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    char *value = nullptr;
    server.answer("FEAT_getFeatureValue", {.silent = true});
    ASSERT_EQ(FEAT_getFeatureValue(made, "operating system", &value, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FEAT_getFeatureValue"));
    EXPECT_EQ(INIT_forceDisconnect(made), TANVORO_RESULT_OK);
    server.cut();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
}

#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__) // their own locks do not survive a fork
TEST_F(ConnectionTest, AChildCannotRenewTheConnectionOfItsParent) {
    LastingConnection connection(server, "operator", "secret");
    const pid_t child = ::fork();
    if (child == 0) {
        ::alarm(20);
        char *value = nullptr;
        const bool good = INIT_handleIsValid(connection, nullptr) == TANVORO_RESULT_INVALID_HANDLE &&
                          FEAT_getFeatureValue(connection, "operating system", &value, nullptr) ==
                              TANVORO_RESULT_CONNECTION_FAILED &&
                          INIT_disconnect(connection, nullptr) == TANVORO_RESULT_OK;
        ::_exit(good ? 0 : 1);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(INIT_serverIsReady(connection, nullptr), TANVORO_RESULT_OK);
}
#endif

TEST_F(ConnectionTest, AnAutoReconnectThatEndsFreesItsHandle) {
    const ShortSleeps short_sleeps;
    const struct {
        const char *what;
        Welcome welcome;
        bool cancel;
        TanvoroResult result;
    } ends[] = {
        {"canceled while connected", {}, true, TANVORO_RESULT_OK},
        {"canceled while connecting", {.refusal = -16}, true, TANVORO_RESULT_CANCELED},
        {"refused", {.refusal = -73}, false, TANVORO_RESULT_TIMEOUT},
    };
    for (const auto &end : ends) {
        SCOPED_TRACE(end.what);
        server.welcome(end.welcome);
        TanvoroServerHandle *made = nullptr;
        const int knocks = server.knocks();
        Ticket connect;
        ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
        ASSERT_TRUE(end.welcome.refusal ? eventually([&] { return server.knocks() > knocks; })
                                        : connect.counted(1));
        EXPECT_EQ(end.cancel ? connect.cancel() : connect.result(), end.result);
        EXPECT_EQ(made, nullptr);
        EXPECT_TRUE(server.wait_for_connections(0));
    }
    // Without a ticket the connect lasts as long as the connection.
    server.welcome({});
    TanvoroServerHandle *made = nullptr;
    std::thread program([&] {
        const TanvoroResult result = stay_connected(&made, nullptr);
        // The handle is connected a moment before the connect has taken note of it.
        EXPECT_TRUE(result == TANVORO_RESULT_OK || result == TANVORO_RESULT_CANCELED) << result;
    });
    TanvoroServerHandle *connected = nullptr;
    EXPECT_TRUE(eventually([&] {
        connected = __atomic_load_n(&made, __ATOMIC_ACQUIRE);
        return connected && INIT_handleIsValid(connected, nullptr) == TANVORO_RESULT_OK;
    }));
    EXPECT_EQ(INIT_disconnect(connected, nullptr), TANVORO_RESULT_OK);
    program.join();
    EXPECT_EQ(made, nullptr);
}

TEST_F(ConnectionTest, AConnectThatWasGivenUpGoesOnWhileItsTicketServesOthers) {
    TanvoroServerHandle *made = nullptr;
    Ticket ticket;
    ASSERT_EQ(stay_connected(&made, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(ticket.counted(1));
    TanvoroServerHandle *const connected = made;
    EXPECT_EQ(NB_abandon(ticket), TANVORO_RESULT_OK);
    ASSERT_EQ(INIT_waitForServerReady(nullptr, nullptr, ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    server.cut();
    EXPECT_TRUE(server.wait_for_calls("AUTH_verifyPassword", 2));
    EXPECT_TRUE(eventually([&] { return INIT_handleIsValid(connected, nullptr) == TANVORO_RESULT_OK; }));
    EXPECT_EQ(INIT_disconnect(connected, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(made, nullptr);
}

TEST_F(ConnectionTest, ACallbackOfAConnectCannotWaitForItsEnd) {
    struct Program {
        TanvoroServerHandle *made = nullptr;
        std::atomic<TanvoroResult> answer{TANVORO_RESULT_PENDING};
    } program;
    Ticket connect;
    server.welcome({.refusal = -16}, 1); // leaves time for the callback
    ASSERT_EQ(stay_connected(&program.made, connect), TANVORO_RESULT_OK);
    const auto disconnect_now = [](char *state) {
        auto &program = *reinterpret_cast<Program *>(state);
        if (program.answer == TANVORO_RESULT_PENDING) program.answer = INIT_disconnect(program.made, nullptr);
    };
    ASSERT_EQ(NB_registerProgressCallback(connect, 0, 1, reinterpret_cast<char *>(&program), disconnect_now),
              TANVORO_RESULT_OK);
    ASSERT_TRUE(eventually([&] { return program.answer != TANVORO_RESULT_PENDING; }));
    EXPECT_EQ(program.answer, TANVORO_RESULT_BUSY);
    EXPECT_EQ(INIT_disconnect(program.made, nullptr), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, ADisconnectThatWaitsKeepsNobodyFromTheAddressOfItsHandle) {
    struct Program {
        TanvoroServerHandle *made = nullptr, *connected = nullptr;
        std::atomic<int32_t> calls{-1};
    } program;
    Ticket connect;
    ASSERT_EQ(stay_connected(&program.made, connect), TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    program.connected = program.made;
    const auto count_calls = [](char *state) {
        auto &program = *reinterpret_cast<Program *>(state);
        program.calls = nb_server_handle_in_use(program.connected, 0);
    };
    ASSERT_EQ(NB_registerCallback(connect, reinterpret_cast<char *>(&program), count_calls), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_disconnect(program.made, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(program.calls, 0);
}

// ---- Windows domains

/// A workstation on which anna of the domain CORP works, and on which hugo can log on.
class CorpDomain : public WindowsDomain {
public:
    CorpDomain() { set_windows_domain(this); }
    ~CorpDomain() override { set_windows_domain(nullptr); }
    std::string current_user() const override { return "CORP\\anna"; }
    bool accepts(const std::string &domain, const std::string &user, const char *password) const override {
        return domain == "CORP" && user == "hugo" && std::string_view(password) == "word";
    }
};

TEST_F(ConnectionTest, WindowsChecksTheLoginsOfItsDomain) {
    const CorpDomain domain;
    server.accounts.add("CORP/:anna", "");
    server.accounts.add("CORP/:hugo", "");
    const struct {
        const char *login, *password;
        int32_t version;
        TanvoroResult result;
        const char *username;
    } logins[] = {
        {"corp\\ANNA", nullptr, 17, TANVORO_RESULT_ACCESS_DENIED,
         nullptr}, // the server does not know this spelling
        {"CORP\\anna", nullptr, 17, TANVORO_RESULT_OK, "CORP/:anna"},
        {"CORP\\anna", nullptr, 15, TANVORO_RESULT_OK, "guest"},
        {"CORP\\hugo", "word", 17, TANVORO_RESULT_OK, "CORP/:hugo"},
        {"CORP\\hugo", "wrong", 17, TANVORO_RESULT_ACCESS_DENIED, nullptr},
        {"CORP\\", "", 17, TANVORO_RESULT_ACCESS_DENIED, nullptr},
        {"operator", "secret", 17, TANVORO_RESULT_OK, "operator"},
        {nullptr, nullptr, 17, TANVORO_RESULT_OK, "guest"},
    };
    for (const auto &row : logins) {
        SCOPED_TRACE(row.login ? row.login : "nobody");
        server.welcome({.version = row.version});
        TanvoroServerHandle *made = nullptr;
        EXPECT_EQ(INIT_connect_auto("127.0.0.1", row.login, row.password, nullptr, nullptr, nullptr, server.port(),
                                    -1, 10, 1, 0, 0, &made, nullptr),
                  row.result);
        if (row.result != TANVORO_RESULT_OK) {
            EXPECT_EQ(made, nullptr);
            continue;
        }
        EXPECT_STREQ(made->username, row.username);
        EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
    }
    server.answer("AUTH_validateUser", {.unknown = true});
    TanvoroServerHandle *made = nullptr;
    EXPECT_EQ(INIT_connect_auto("127.0.0.1", "CORP\\anna", nullptr, nullptr, nullptr, nullptr, server.port(), -1,
                                10, 1, 0, 0, &made, nullptr),
              TANVORO_RESULT_AUTH_USER_AUTH_NOT_SUPPORTED);
}

TEST_F(ConnectionTest, ADomainUserIsNamedAgainOnlyWhenTheLinkWasLost) {
    const ShortSleeps short_sleeps;
    const CorpDomain domain;
    server.accounts.add("CORP/:anna", "");
    const struct {
        const char *procedure;
        ScriptedAnswer answer;
        TanvoroResult result;
    } steps[] = {
        {"AUTH_validateUser", {.result = TANVORO_RESULT_AUTH_ITEM_NOT_FOUND}, TANVORO_RESULT_AUTH_ITEM_NOT_FOUND},
        {"trpc_set_authenticated_user", {.result = -5}, TANVORO_RESULT_ACCESS_DENIED},
        {"AUTH_resolveLdapDomain", {.cut_before = true, .times = 1}, TANVORO_RESULT_OK},
        {"AUTH_validateUser", {.cut_before = true, .times = 1}, TANVORO_RESULT_OK},
        {"trpc_set_authenticated_user", {.cut_before = true, .times = 1}, TANVORO_RESULT_OK},
    };
    for (const auto &step : steps) {
        SCOPED_TRACE(step.procedure);
        server.forget();
        server.answer(step.procedure, step.answer);
        TanvoroServerHandle *made = nullptr;
        EXPECT_EQ(INIT_connect_auto("127.0.0.1", "CORP\\anna", nullptr, nullptr, nullptr, nullptr, server.port(),
                                    -1, 10, 3, 0, 0, &made, nullptr),
                  step.result);
        EXPECT_EQ(calls(step.procedure), made ? 2 : 1);
        if (made) {
            EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
        }
        server.answer(step.procedure, {});
    }
}

} // namespace
