// Connecting to the print server in every way, what breaks on the way, and reconnecting.
#include "init_fixture.h"
#include "platform/connection.h"
#include "platform/handle.h"
#include "tables/attr.h"
#include "tables/dev.h"
#include "wire.h"
#include <tanvoro/blocking.h>

#include <filesystem>
#include <latch>
#include <malloc.h>
#include <set>
#include <sys/resource.h>
#include <unistd.h>

using namespace tanvoro;

namespace {

/// Counts the events of a subscription.
void MSWSTDCALL count_event(TanvoroAttrEvent *, void *count) {
    ++*static_cast<std::atomic<int> *>(count);
}

// ---- Connecting

TEST_F(ConnectionTest, EveryConnectFunctionConnects) {
    const std::string address = own_address();
    server.listen({.address = address, .port = 8021});
    const char *const host = address.c_str();
    TanvoroServerHandle *made = nullptr;
    const struct {
        const char *name;
        std::function<TanvoroResult()> connect;
        bool allocated, named, utf8;
    } functions[] = {
        {"INIT_connect",
         [&] {
             return INIT_connect(host, "operator", "secret", "tester", "key", nullptr, -1, -1, -1, 1, 0, &made,
                                 nullptr);
         },
         true, true, false},
        {"INIT_connectUTF8",
         [&] {
             return INIT_connectUTF8(host, "operator", "secret", "tester", "key", "TRPC", -1, 0, -1, 1, 0, &made,
                                     nullptr);
         },
         true, true, true},
        {"INIT_connect_auto",
         [&] {
             return INIT_connect_auto(host, "operator", "secret", "tester", "key", "fulltrpc", -1, 16, 5, 1, 0, 1,
                                      &made, nullptr);
         },
         true, true, false},
        {"INIT_connectUTF8_auto",
         [&] {
             return INIT_connectUTF8_auto(host, "operator", "secret", "tester", "key", "qpl4", -1, -1, -1, 1, 0, 0,
                                          &made, nullptr);
         },
         true, true, true},
        {"INIT_connectToServer", [&] { return INIT_connectToServer(host, "operator", "secret", &handle, nullptr); },
         false, false, false},
        {"trpc_blocking_INIT_connectToServer",
         [&] { return trpc_blocking_INIT_connectToServer(host, "operator", "secret", &handle, nullptr); }, false,
         false, false},
        {"INIT_connectToNonStandardServer",
         [&] {
             return INIT_connectToNonStandardServer(host, "operator", "secret", "fulltrpcorrqm", 8021, 18, 5,
                                                    &handle, nullptr);
         },
         false, false, false},
        {"INIT_connectWithKey",
         [&] { return INIT_connectWithKey(host, "operator", "secret", "tester", "key", &handle, nullptr); }, false,
         true, false},
        {"INIT_connectNonStdWithKey",
         [&] {
             return INIT_connectNonStdWithKey(host, "operator", "secret", "tester", "key", nullptr, 8021, -1, 5,
                                              &handle, nullptr);
         },
         false, true, false},
    };
    for (const auto &function : functions) {
        SCOPED_TRACE(function.name);
        server.forget();
        ASSERT_EQ(function.connect(), TANVORO_RESULT_OK) << trace;
        TanvoroServerHandle *connected = function.allocated ? made : &handle;
        EXPECT_STREQ(connected->hostname, host);
        EXPECT_STREQ(connected->username, "operator");
        EXPECT_EQ(connected->timeout_seconds, 0);
        EXPECT_EQ(INIT_handleIsValid(connected, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(calls("trpc_set_application_key"), function.named);
        EXPECT_EQ(calls("AUTH_verifyPasswordUTF8"), function.utf8);
        EXPECT_EQ(calls("trpc_set_utf8_connection_version"), function.utf8);
        if (function.allocated) {
            EXPECT_EQ(INIT_disconnect(connected, nullptr), TANVORO_RESULT_OK);
        } else {
            EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
            EXPECT_EQ(handle.uid, -1027);
            EXPECT_EQ(handle.self, nullptr);
            EXPECT_EQ(disconnect(), TANVORO_RESULT_INVALID_HANDLE);
        }
        EXPECT_TRUE(server.wait_for_connections(0));
    }
}

TEST_F(ConnectionTest, GuestsAreNotLoggedIn) {
    for (const char *user : {static_cast<const char *>(nullptr), ""}) {
        ASSERT_EQ(connect(user, nullptr), TANVORO_RESULT_OK);
        EXPECT_STREQ(handle.username, user ? user : "guest");
        EXPECT_STREQ(handle.password, "");
        EXPECT_EQ(handle.timeout_seconds, 10);
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    }
    EXPECT_EQ(calls("AUTH_verifyPassword"), 0);
}

TEST_F(ConnectionTest, EachFailureHasItsResultAndTellsWhatToDo) {
    const std::string too_long(256, 'h');
    const struct {
        const char *what;
        TanvoroResult result;
        const char *advice;
        std::function<TanvoroResult()> connect;
    } failures[] = {
        {"unknown host", TANVORO_RESULT_HOST_NOT_FOUND, "no host of this name is known",
         [&] { return INIT_connectToServer("no such host", nullptr, nullptr, &handle, nullptr); }},
        {"no host", TANVORO_RESULT_HOST_NOT_FOUND, "NULL hostname",
         [&] { return INIT_connectToServer(nullptr, nullptr, nullptr, &handle, nullptr); }},
        {"long host name", TANVORO_RESULT_BAD_PARAM, "hostname is too long",
         [&] { return INIT_connectToServer(too_long.c_str(), nullptr, nullptr, &handle, nullptr); }},
        {"closed port", TANVORO_RESULT_CONNECTION_FAILED, "nothing answers there",
         [&] {
             return INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, 1, -1, 5, &handle,
                                                    nullptr);
         }},
        {"silent server", TANVORO_RESULT_CONNECTION_FAILED, "nothing answers there",
         [&] {
             server.welcome({.silent = true}, 1);
             clock_set_speed(1000);
             const TanvoroResult result = INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr,
                                                                          server.port(), -1, -1, &handle, nullptr);
             clock_set_speed(1);
             return result;
         }},
        {"wrong password", TANVORO_RESULT_ACCESS_DENIED, "check the user name and the password",
         [&] { return connect("operator", "wrong"); }},
        {"not UTF-8", TANVORO_RESULT_ACCESS_DENIED, "check the user name and the password",
         [&] { return connect("op\xff\xfe", "\x80"); }},
        {"old server", TANVORO_RESULT_CONNECTION_FAILED, "speaks protocol version 10",
         [&] {
             server.welcome({.version = 10}, 1);
             return connect();
         }},
        {"other versions", TANVORO_RESULT_CONNECTION_FAILED, "speaks no protocol version that this program knows",
         [&] {
             server.welcome({.refusal = -28}, 2);
             return connect();
         }},
        {"refused", TANVORO_RESULT_ACCESS_DENIED, "does not accept connections from this computer",
         [&] {
             server.welcome({.refusal = -73}, 1);
             return connect();
         }},
        {"unknown protocol", TANVORO_RESULT_CONNECTION_FAILED, "there is no protocol \"morse\"",
         [&] { return connect(nullptr, nullptr, "morse"); }},
        {"no login service", TANVORO_RESULT_BUSY, "login service has not started yet; try again",
         [&] {
             server.answer("AUTH_verifyPassword", {.unknown = true, .times = 1});
             return connect();
         }},
        {"no authentication", TANVORO_RESULT_AUTH_NOT_AVAILABLE, "cannot check passwords now",
         [&] {
             server.answer("AUTH_verifyPassword", {.result = 7733, .times = 1});
             return connect();
         }},
        {"no answer to the login", TANVORO_RESULT_PROTOCOL_ERROR, "the server's answer makes no sense",
         [&] {
             server.answer("AUTH_verifyPassword", {.reply = "", .times = 1});
             return connect();
         }},
    };
    for (const auto &failure : failures) {
        SCOPED_TRACE(failure.what);
        trace.clear();
        EXPECT_EQ(failure.connect(), failure.result);
        EXPECT_TRUE(traced(failure.advice)) << trace;
        EXPECT_NE(INIT_handleIsValid(&handle, nullptr), TANVORO_RESULT_OK);
        EXPECT_TRUE(server.wait_for_connections(0));
    }
    EXPECT_EQ(connect(), TANVORO_RESULT_OK);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, OldServersAreTakenByThoseWhoAskForThem) {
    server.welcome({.version = 10});
    EXPECT_EQ(connect(nullptr, nullptr, "trpc"), TANVORO_RESULT_OK);
    EXPECT_EQ(handle.protocol_version, 10);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    for (const int32_t version : {10, 12, protocol_version_max}) {
        EXPECT_EQ(connect(nullptr, nullptr, nullptr, version), TANVORO_RESULT_OK) << version;
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    }
    EXPECT_EQ(connect(nullptr, nullptr), TANVORO_RESULT_CONNECTION_FAILED) << "no version is named";
    EXPECT_EQ(connect(nullptr, nullptr, "fulltrpc", 10), TANVORO_RESULT_CONNECTION_FAILED);
}

TEST_F(ConnectionTest, FullProtocolsWantAFullServer) {
    const auto device = [](const char *engine, const char *version) {
        return [=](Call &call) {
            TanvoroDeviceInfo info{};
            info.str_1 = const_cast<char *>(engine);
            info.str_2 = const_cast<char *>(version);
            call.set("info", info);
            return TANVORO_RESULT_OK;
        };
    };
    const struct {
        const char *procedure;
        ScriptedAnswer answer;
        bool passes;
    } servers[] = {
        {"are_all_services_ready", {.result = -7245}, false},
        {"JOBM_openSession", {.unknown = true}, false},
        {"ACCT_openSession", {.unknown = true}, false},
        {"FONT_openSession", {.result = TANVORO_RESULT_ACCESS_DENIED}, true},
        {"DL_openSession", {.unknown = true}, false},
        {"SERVER_getInfo", {.result = TANVORO_RESULT_ACCESS_DENIED}, false},
        {"DEV_getInfo", {.unknown = true}, false},
        {"DEV_getInfo", {.serve = device("clci-1", "2000")}, false},
        {"DEV_getInfo", {.serve = device("clci-1", "2001")}, true},
        {"FEAT_getFeatureList", {.unknown = true}, false},
        {"FEAT_getFeatureList", {.result = TANVORO_RESULT_OK}, false}, // no "ZOLK_CODEBASE"
    };
    for (const auto &row : servers) {
        SCOPED_TRACE(row.procedure);
        server.answer(row.procedure, row.answer);
        EXPECT_EQ(connect("operator", "secret", "qpl4"),
                  row.passes ? TANVORO_RESULT_OK : TANVORO_RESULT_CONNECTION_FAILED);
        if (row.passes) {
            EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
        }
        server.answer(row.procedure, {});
    }
    EXPECT_EQ(server.accounts.sessions(), 0);
}

TEST_F(ConnectionTest, ARecordServesOneConnection) {
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    const std::string host = handle.hostname;
    EXPECT_EQ(connect(), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(handle.hostname, host);
    EXPECT_EQ(INIT_serverIsReady(&handle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);

    EXPECT_EQ(INIT_connectToServer("127.0.0.1", nullptr, nullptr, nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(
        INIT_connectToServer("127.0.0.1", nullptr, nullptr, reinterpret_cast<TanvoroServerHandle *>(64), nullptr),
        TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, server.port(), -1, 5, 1, 0,
                           nullptr, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
}

TEST_F(ConnectionTest, ARecordThatHoldsAnythingCanBeConnected) {
    // What a failed connect has left behind was used for something else since.
    EXPECT_EQ(connect("operator", "wrong"), TANVORO_RESULT_ACCESS_DENIED);
    std::memset(&handle, 0x5a, sizeof handle);
    handle.self = &handle;
    EXPECT_EQ(INIT_handleIsValid(&handle, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(connect(), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_handleIsValid(&handle, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_disconnect(&handle, nullptr), TANVORO_RESULT_OK) << "frees nothing that is the program's";
}

TEST_F(ConnectionTest, AForgottenConnectionLeavesNothingToTheNextOne) {
    // A program gives a connection up, and uses the memory of its record for something else without a disconnect.
    for (const bool lost : {true, false}) {
        SCOPED_TRACE(lost ? "lost" : "standing");
        ASSERT_EQ(connect(), TANVORO_RESULT_OK);
        Follower<TanvoroAttrEvent> events;
        events.follow(ATTR_getEventsEx, &handle);
        events.wait_until_ready();
        if (lost) {
            server.cut();
            ASSERT_TRUE(eventually([&] { return INIT_handleIsValid(&handle, nullptr) != TANVORO_RESULT_OK; }));
        }
        handle = {};
        EXPECT_EQ(connect("operator", "wrong"), TANVORO_RESULT_ACCESS_DENIED);
        EXPECT_EQ(events.ticket.result(), TANVORO_RESULT_CANCELED);
        EXPECT_TRUE(server.wait_for_connections(0));
        EXPECT_EQ(connect(), TANVORO_RESULT_OK);
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    }
}

TEST_F(ConnectionTest, AForgottenConnectionIsLostToThoseWhoWaitOnIt) {
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    std::atomic<int> events{0};
    std::thread follower([&] {
        EXPECT_EQ(ATTR_getEventsEx(&handle, count_event, &events, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    });
    ASSERT_TRUE(server.wait_for_interest(message_attribute));
    write_shared(handle.self, nullptr);
    EXPECT_EQ(connect(), TANVORO_RESULT_OK);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    follower.join();
}

TEST_F(ConnectionTest, AForgottenHandleDoesNotReconnect) {
    TanvoroServerHandle *made = nullptr;
    Ticket connect;
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    const BlockOwner<TanvoroServerHandle> memory(made);
    *memory = {};
    EXPECT_EQ(INIT_connectToNonStandardServer("127.0.0.1", "operator", "wrong", nullptr, server.port(), -1, 10,
                                              memory.get(), nullptr),
              TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_TRUE(server.wait_for_connections(0));
    EXPECT_NE(NB_block(connect), TANVORO_RESULT_OK) << "it has ended and gone";
}

TEST_F(ConnectionTest, OneOfTwoConnectsGetsTheRecord) {
    for (int round = 0; round < 200; round++) {
        std::latch start(2);
        const auto begin = [&](TanvoroResult &result) {
            start.arrive_and_wait();
            result = connect(nullptr, nullptr);
        };
        TanvoroResult first, second;
        std::thread other(begin, std::ref(first));
        begin(second);
        other.join();
        EXPECT_EQ(std::min(first, second), TANVORO_RESULT_INVALID_HANDLE);
        EXPECT_EQ(std::max(first, second), TANVORO_RESULT_OK);
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
        EXPECT_TRUE(server.wait_for_connections(0));
    }
}

TEST_F(ConnectionTest, CallsMeetADisconnectOnAnotherThread) {
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    server.keep_calls(false);
    std::atomic<bool> ended{false};
    std::atomic<int> done{0};
    const auto call = [&] {
        while (!ended) {
            char *value = nullptr;
            const TanvoroResult result = FEAT_getFeatureValue(&handle, "operating system", &value, nullptr);
            taken(value);
            done += result == TANVORO_RESULT_OK;
            EXPECT_TRUE(result == TANVORO_RESULT_OK || result == TANVORO_RESULT_CONNECTION_FAILED ||
                        result == TANVORO_RESULT_INVALID_HANDLE)
                << result;
            std::this_thread::sleep_for(std::chrono::microseconds(300)); // now and then nobody calls
        }
    };
    std::thread callers[] = {std::thread(call), std::thread(call)};
    for (int round = 0; round < 50; round++) {
        const int before = done;
        EXPECT_TRUE(eventually([&] { return done > before; }));
        TanvoroResult result = TANVORO_RESULT_BUSY;
        EXPECT_TRUE(eventually([&] { return (result = disconnect()) != TANVORO_RESULT_BUSY; }));
        EXPECT_EQ(result, TANVORO_RESULT_OK);
        EXPECT_EQ(connect(), TANVORO_RESULT_OK);
    }
    ended = true;
    for (std::thread &caller : callers) caller.join();
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, AConnectMeetsADisconnectOnAnotherThread) {
    for (int round = 0; round < 100; round++) {
        TanvoroServerHandle *made = nullptr;
        Ticket connect;
        ASSERT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, server.port(), -1, 10, 1,
                               0, &made, connect),
                  TANVORO_RESULT_OK);
        TanvoroServerHandle *connecting = nullptr;
        ASSERT_TRUE(eventually([&] { return (connecting = __atomic_load_n(&made, __ATOMIC_ACQUIRE)); }));
        TanvoroResult result;
        do result = INIT_disconnect(connecting, nullptr);
        while (result == TANVORO_RESULT_BAD_PARAM || result == TANVORO_RESULT_BUSY); // not connected yet
        EXPECT_EQ(result, TANVORO_RESULT_OK);
        EXPECT_EQ(connect.result(), TANVORO_RESULT_OK);
    }
}

TEST_F(ConnectionTest, AnotherThreadConnectsTheRecordAgainAtOnce) {
    for (int round = 0; round < 200; round++) {
        ASSERT_EQ(connect(), TANVORO_RESULT_OK);
        std::latch start(2);
        std::thread other([&] {
            start.arrive_and_wait();
            TanvoroResult result;
            do result = connect(nullptr, nullptr);
            while (result == TANVORO_RESULT_INVALID_HANDLE); // not free yet
            EXPECT_EQ(result, TANVORO_RESULT_OK);
        });
        start.arrive_and_wait();
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
        other.join();
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK) << "that connection stands";
    }
}

TEST_F(ConnectionTest, OneOfTwoDisconnectsEndsTheConnection) {
    for (int round = 0; round < 50; round++) {
        TanvoroServerHandle *made = nullptr;
        ASSERT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, server.port(), -1, 10, 1,
                               0, &made, nullptr),
                  TANVORO_RESULT_OK);
        const auto end = [made](TanvoroResult &result) {
            do result = INIT_disconnect(made, nullptr);
            while (result == TANVORO_RESULT_BUSY);
        };
        TanvoroResult first, second;
        std::thread other(end, std::ref(first));
        end(second);
        other.join();
        EXPECT_EQ(std::min(first, second), TANVORO_RESULT_INVALID_HANDLE);
        EXPECT_EQ(std::max(first, second), TANVORO_RESULT_OK);
    }
}

TEST_F(ConnectionTest, DisconnectsDoNotHoldEachOtherUp) {
    for (int round = 0; round < 100; round++) {
        const uint8_t lasts = round % 2;
        TanvoroServerHandle *made = nullptr;
        Ticket connect;
        ASSERT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, server.port(), -1, 10, 1,
                               lasts, &made, connect),
                  TANVORO_RESULT_OK);
        ASSERT_TRUE(lasts ? connect.counted(1) : connect.result() == TANVORO_RESULT_OK);
        TanvoroServerHandle *const connected = made;
        std::atomic<int> done{0}, too_late{0};
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; i++)
            threads.emplace_back([&] {
                const auto end = std::chrono::steady_clock::now() + 30s;
                TanvoroResult result;
                do result = INIT_disconnect(connected, nullptr);
                while (result == TANVORO_RESULT_BUSY && std::chrono::steady_clock::now() < end);
                done += result == TANVORO_RESULT_OK;
                too_late += result == TANVORO_RESULT_INVALID_HANDLE;
            });
        for (std::thread &thread : threads) thread.join();
        ASSERT_EQ(done, 1);
        ASSERT_EQ(too_late, 7);
    }
}

TEST_F(ConnectionTest, AConnectIsCanceledWhileItsConnectionIsEnded) {
    for (int round = 0; round < 200; round++) {
        TanvoroServerHandle *made = nullptr;
        Ticket connect;
        ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
        ASSERT_TRUE(connect.counted(1));
        TanvoroServerHandle *const connected = made;
        std::latch start(2);
        std::thread other([&] {
            start.arrive_and_wait();
            NB_cancel(connect);
        });
        start.arrive_and_wait();
        TanvoroResult result;
        do result = INIT_disconnect(connected, nullptr);
        while (result == TANVORO_RESULT_BUSY);
        EXPECT_TRUE(result == TANVORO_RESULT_OK || result == TANVORO_RESULT_INVALID_HANDLE) << result;
        other.join();
        EXPECT_TRUE(server.wait_for_connections(0));
    }
}

TEST_F(ConnectionTest, AProgramLooksAtTheHandleOfAConnectThatFails) {
    TanvoroServerHandle *made = nullptr;
    const std::function<TanvoroResult(TanvoroNBTicket *)> connects[] = {
        [&](TanvoroNBTicket *ticket) {
            return INIT_connect("127.0.0.1", "operator", "wrong", nullptr, nullptr, nullptr, server.port(), -1, 10,
                                1, 0, &made, ticket);
        },
        [&](TanvoroNBTicket *ticket) {
            made = &handle;
            return INIT_connectToNonStandardServer("127.0.0.1", "operator", "wrong", nullptr, server.port(), -1, 10,
                                                   &handle, ticket);
        }};
    server.answer("AUTH_verifyPassword", {.held = true}); // until the program has looked
    for (int round = 0; round < 100; round++) {
        Ticket ticket;
        ASSERT_EQ(connects[round % 2](ticket), TANVORO_RESULT_OK);
        const auto look = [&] {
            TanvoroServerHandle *const connecting = __atomic_load_n(&made, __ATOMIC_ACQUIRE);
            return connecting && INIT_handleIsValid(connecting, nullptr) == TANVORO_RESULT_INVALID_HANDLE;
        };
        ASSERT_TRUE(eventually(look));
        ASSERT_TRUE(eventually([&] { return server.release() == 1; }));
        while (look() && ticket.percent() < 100) continue;
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_ACCESS_DENIED);
    }
}

TEST_F(ConnectionTest, TheUserNameBecomesTheServersIdOfTheUser) {
    server.accounts.add("CORP/:anna", "secret");
    server.accounts.add("a//b", "secret");
    server.answer("AUTH_resolveLdapDomain", {.serve = [](Call &call) {
                      call.set("server_domain", "CORP");
                      return TANVORO_RESULT_OK;
                  }});
    ASSERT_EQ(connect("corp/:anna"), TANVORO_RESULT_OK);
    EXPECT_STREQ(handle.username, "CORP/:anna");
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    ASSERT_EQ(connect("a/b"), TANVORO_RESULT_OK);
    EXPECT_STREQ(handle.username, "a//b");
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, AttemptsAreRepeatedUnlessTheyAreInVain) {
    const ShortSleeps short_sleeps;
    TanvoroServerHandle *made = &handle;
    const auto attempts = [&](const char *password, int32_t tries) {
        const int before = server.knocks();
        const TanvoroResult result = INIT_connect("127.0.0.1", "operator", password, nullptr, nullptr, nullptr,
                                                  server.port(), -1, 5, tries, 0, &made, nullptr);
        EXPECT_EQ(made != nullptr, result == TANVORO_RESULT_OK);
        return server.knocks() - before;
    };
    server.welcome({.refusal = -16}, 13);
    EXPECT_EQ(attempts("secret", -1), 2);
    EXPECT_EQ(attempts("secret", 3), 3);
    EXPECT_EQ(attempts("secret", 0), 9);
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(attempts("wrong", 5), 1);

    Ticket ticket;
    server.welcome({.refusal = -16});
    EXPECT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, nullptr, server.port(), -1, 5, 0, 0,
                           &made, ticket),
              TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(made, nullptr);
}

#ifndef __SANITIZE_ADDRESS__ // with it comes a check of objects that needs descriptors itself
/// As long as it lives, the program gets only so many more file descriptors.
class FewDescriptors {
public:
    explicit FewDescriptors(int count) {
        ::getrlimit(RLIMIT_NOFILE, &before_);
        std::vector<int> next;
        for (int i = 0; i <= count; i++) next.push_back(::dup(STDIN_FILENO));
        const rlimit few{static_cast<rlim_t>(next.back()), before_.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &few);
        for (const int descriptor : next) ::close(descriptor);
    }
    ~FewDescriptors() { ::setrlimit(RLIMIT_NOFILE, &before_); }

private:
    rlimit before_;
};

TEST_F(ConnectionTest, AConnectWaitsForFileDescriptors) {
    Authority authority;
    setenv("SSL_CERT_FILE", authority.file().c_str(), 1);
    TanvoroServerHandle *made = nullptr;
    const auto connect = [&](Ticket &ticket, const char *host, const char *protocol, int port, int32_t seconds) {
        EXPECT_EQ(INIT_connect(host, nullptr, nullptr, nullptr, nullptr, protocol, port, -1, seconds, 1, 0, &made,
                               ticket),
                  TANVORO_RESULT_OK);
        std::this_thread::sleep_for(200ms);
    };
    const struct {
        int descriptors;
        const char *host, *protocol;
        int port;
    } shortages[] = {
        {2, "127.0.0.1", "trpc/ssl", server.listen(authority.server("127.0.0.1"))}, // none for the trust store
        {1, "localhost", nullptr, server.port()},                                   // none to look up the name
        {0, "127.0.0.1", nullptr, server.port()},
    };
    for (const auto &[descriptors, host, protocol, port] : shortages) {
        SCOPED_TRACE(descriptors);
        Ticket ticket;
        std::optional<FewDescriptors> few(descriptors);
        connect(ticket, host, protocol, port, 60);
        few.reset();
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK) << trace;
        EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
    }
    unsetenv("SSL_CERT_FILE");

    const FewDescriptors none(0);
    Ticket canceled, late;
    connect(canceled, "127.0.0.1", nullptr, server.port(), 60);
    EXPECT_EQ(canceled.cancel(), TANVORO_RESULT_CONNECTION_FAILED);
    connect(late, "127.0.0.1", nullptr, server.port(), 1);
    EXPECT_EQ(late.result(), TANVORO_RESULT_SYSTEM_ERROR);
}
#endif

// ---- Links that break

TEST_F(ConnectionTest, ALinkCutWhileConnectingFailsTheConnect) {
    for (const char *step :
         {"are_all_services_ready", "JOBM_openSession", "JOBM_closeSession", "ACCT_openSession", "FONT_openSession",
          "DL_openSession", "SERVER_getInfo", "DEV_getInfo", "FEAT_getFeatureList", "AUTH_resolveLdapDomain",
          "AUTH_verifyPasswordUTF8", "query_meridor_codebase", "trpc_set_application_name",
          "trpc_set_application_key", "trpc_set_utf8_connection_version", "trpc_get_fingerprints"}) {
        SCOPED_TRACE(step);
        server.accounts.add("corp/:operator", "secret");
        server.forget();
        server.answer(step, {.cut_before = true, .times = 1});
        TanvoroServerHandle *made = nullptr;
        EXPECT_EQ(INIT_connectUTF8("127.0.0.1", "corp/:operator", "secret", "tester", "key", "fulltrpc",
                                   server.port(), -1, 10, 1, 0, &made, nullptr),
                  TANVORO_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(made, nullptr);
        EXPECT_EQ(calls(step), 1);
        EXPECT_TRUE(server.wait_for_connections(0));
    }
}

TEST_F(ConnectionTest, ALinkCutDuringACallEndsIt) {
    int32_t number = 0;
    char *text = nullptr;
    const struct {
        const char *procedure;
        std::function<TanvoroResult()> call;
        TanvoroResult result;
    } all[] = {
        {"AUTH_getNumClasses", [&] { return AUTH_getNumClasses(&handle, &number, nullptr); },
         TANVORO_RESULT_CONNECTION_FAILED},
        {"AUTH_resolveLdapDomain", [&] { return AUTH_resolveLdapDomain(&handle, "corp", &text, nullptr); },
         TANVORO_RESULT_CONNECTION_FAILED},
        {"AUTH_verifyPassword", [&] { return INIT_reviseConnection(&handle, "other", "other", nullptr); },
         TANVORO_RESULT_CONNECTION_FAILED},
        {"are_all_services_ready", [&] { return INIT_serverIsReady(&handle, nullptr); },
         TANVORO_RESULT_CONNECTION_FAILED},
        {"trpc_dedicated_thread", [&] { return INIT_useDedicatedThread(&handle, nullptr); },
         TANVORO_RESULT_FUNCTION_NOT_AVAILABLE},
        {"trpc_encrypt", [&] { return INIT_encrypt(&handle, nullptr); }, TANVORO_RESULT_CONNECTION_FAILED},
        {"trpc_unencrypt", [&] { return INIT_unencrypt(&handle, nullptr); }, TANVORO_RESULT_OK},
        {"trpc_use_pipe2", [&] { return INIT_usePipe(&handle, nullptr); }, TANVORO_RESULT_SYSTEM_ERROR},
        {"CON_report_event", [&] { return INIT_waitForEventChannelInit2(&handle, 1, nullptr); }, TANVORO_RESULT_OK},
    };
    for (const auto &row : all) {
        SCOPED_TRACE(row.procedure);
        ASSERT_EQ(connect(), TANVORO_RESULT_OK);
        server.answer(row.procedure, {.cut_before = true, .times = 1});
        EXPECT_EQ(row.call(), row.result);
        EXPECT_STREQ(handle.username, "operator");
        EXPECT_EQ(handle.is_encrypted, 0);
        EXPECT_TRUE(
            eventually([&] { return INIT_handleIsValid(&handle, nullptr) == TANVORO_RESULT_INVALID_HANDLE; }));
        EXPECT_EQ(row.call(), TANVORO_RESULT_CONNECTION_FAILED);
        EXPECT_EQ(connect(), TANVORO_RESULT_INVALID_HANDLE) << "the record still has its broken connection";
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    }
}

TEST_F(ConnectionTest, ASubscriptionOutlivesItsLinkUntilItIsCanceled) {
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    std::atomic<int> events{0};
    Ticket subscription;
    ASSERT_EQ(ATTR_getEventsEx(&handle, count_event, &events, subscription), TANVORO_RESULT_OK);
    ASSERT_TRUE(subscription.counted(1));
    EXPECT_EQ(disconnect(), TANVORO_RESULT_BUSY);
    EXPECT_EQ(server.broadcast({.code = message_attribute}), 1);
    EXPECT_TRUE(eventually([&] { return events == 1; }));
    server.cut();
    EXPECT_TRUE(eventually([&] { return INIT_handleIsValid(&handle, nullptr) == TANVORO_RESULT_INVALID_HANDLE; }));
    EXPECT_EQ(disconnect(), TANVORO_RESULT_BUSY);
    EXPECT_EQ(subscription.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, ALinkCutDuringADisconnectChangesNothing) {
    for (int round = 0; round < 30; round++) {
        ASSERT_EQ(connect(), TANVORO_RESULT_OK);
        std::thread cut([&] { server.cut(); });
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
        cut.join();
        EXPECT_TRUE(server.wait_for_connections(0));
    }
}

// ---- Reconnecting

TEST_F(ConnectionTest, CallsGoOnWhileTheHandleReconnects) {
    const ShortSleeps short_sleeps;
    server.keep_calls(false);
    TanvoroServerHandle *made = nullptr;
    Ticket connect;
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    std::atomic<bool> ended{false};
    std::atomic<int> answered{0};
    std::vector<std::thread> callers;
    for (int i = 0; i < 4; i++)
        callers.emplace_back([&] {
            while (!ended) {
                char *value = nullptr;
                const TanvoroResult result = FEAT_getFeatureValue(made, "operating system", &value, nullptr);
                const std::string text = taken(value);
                if (result == TANVORO_RESULT_OK) {
                    EXPECT_EQ(text, "Linux");
                    answered++;
                } else {
                    EXPECT_EQ(result, TANVORO_RESULT_CONNECTION_FAILED);
                }
            }
        });
    for (int round = 1; round <= 20; round++) {
        const int before = answered;
        EXPECT_TRUE(eventually([&] { return answered > before + 10; })) << round;
        server.cut();
        EXPECT_TRUE(connect.counted(round + 1));
    }
    ended = true;
    for (std::thread &caller : callers) caller.join();
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, AReconnectThatIsCutAtAnyStepBeginsAgain) {
    const ShortSleeps short_sleeps;
    server.accounts.add("corp/:operator", "secret");
    TanvoroServerHandle *made = nullptr;
    std::atomic<int> events{0};
    Ticket connect, subscription;
    ASSERT_EQ(INIT_connectUTF8("127.0.0.1", "corp/:operator", "secret", "tester", "key", "fulltrpc", server.port(),
                               -1, 10, -1, 1, &made, connect),
              TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    ASSERT_EQ(INIT_encrypt(made, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(ATTR_getEventsEx(made, count_event, &events, subscription), TANVORO_RESULT_OK);
    ASSERT_TRUE(subscription.counted(1));
    server.forget();
    server.cut();
    ASSERT_TRUE(connect.counted(2));
    std::set<std::string> steps;
    for (const ReceivedCall &call : server.received()) steps.insert(call.name);
    EXPECT_GT(steps.size(), 14u);
    int done = 0;
    for (const std::string &step : steps) {
        SCOPED_TRACE(step);
        server.answer(step, {.cut_before = true, .times = 1});
        server.cut();
        ASSERT_TRUE(connect.counted(2 + ++done));
        ASSERT_TRUE(server.wait_for_interest(message_attribute));
        server.broadcast({.code = message_attribute});
        EXPECT_TRUE(eventually([&] { return events == done; }));
        EXPECT_EQ(made->is_encrypted, 1);
    }
    EXPECT_EQ(subscription.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, AConnectKeepsItsTextsForTheNextConnection) {
    std::string host = "127.0.0.1", user = "operator", password = "secret", protocol = "fulltrpc";
    TanvoroServerHandle *made = nullptr;
    Ticket connect;
    ASSERT_EQ(INIT_connect(host.c_str(), user.c_str(), password.c_str(), nullptr, nullptr, protocol.c_str(),
                           server.port(), -1, 10, -1, 1, &made, connect),
              TANVORO_RESULT_OK);
    host = user = password = protocol = "gone";
    ASSERT_TRUE(connect.counted(1));
    server.cut();
    ASSERT_TRUE(connect.counted(2));
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
}

/// What the program holds when it has come to rest.
struct Resources {
    size_t threads = entries("/proc/self/task");
    size_t descriptors = entries("/proc/self/fd");
    size_t memory = mallinfo2().uordblks;

    bool operator==(const Resources &) const = default;

    static Resources at_rest() {
        for (Resources last;; last = {}) {
            clock_advance(1min); // threads that wait for work have gone by then
            std::this_thread::sleep_for(50ms);
            if (last == Resources()) return last;
        }
    }

    static size_t entries(const char *folder) {
        return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
    }
};

TEST_F(ConnectionTest, AHandleReconnectsWithItsSubscriptionsAndLeavesNothingBehind) {
    server.keep_calls(false);
    clock_set_speed(1);
    const auto break_and_reconnect = [&](int times) {
        TanvoroServerHandle *made = nullptr;
        std::atomic<int> events{0};
        Ticket connect, subscription;
        ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
        ASSERT_TRUE(connect.counted(1));
        TanvoroServerHandle *const connected = made;
        ASSERT_EQ(INIT_setTimeout(made, 77, nullptr), TANVORO_RESULT_OK);
        ASSERT_EQ(ATTR_getEventsEx(made, count_event, &events, subscription), TANVORO_RESULT_OK);
        ASSERT_TRUE(subscription.counted(1));
        for (int time = 1; time <= times; time++) {
            server.cut();
            ASSERT_TRUE(connect.counted(time + 1)) << trace;
            ASSERT_TRUE(server.wait_for_interest(message_attribute));
            server.broadcast({.code = message_attribute});
            ASSERT_TRUE(eventually([&] { return events == time; })) << time;
        }
        int32_t timeout = 0;
        EXPECT_EQ(INIT_getTimeout(made, &timeout, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(timeout, 77);
        EXPECT_EQ(made, connected);
        EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_BUSY);
        EXPECT_EQ(subscription.cancel(), TANVORO_RESULT_CANCELED);
        EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(made, nullptr);
        EXPECT_TRUE(server.wait_for_connections(0));
        // The server clears up behind others when somebody comes.
        EXPECT_EQ(this->connect(nullptr, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
        EXPECT_TRUE(server.wait_for_connections(0));
    };
    constexpr int many = 100;
    break_and_reconnect(20);
    const Resources before = Resources::at_rest();
    break_and_reconnect(many);
    const Resources after = Resources::at_rest();
    EXPECT_LT(after.threads, before.threads + 5);
    EXPECT_LT(after.descriptors, before.descriptors + 5); // the last connection of the server has one or two
    EXPECT_LT(after.memory, before.memory + many * 600);  // the heap keeps some of what was released
}

} // namespace
