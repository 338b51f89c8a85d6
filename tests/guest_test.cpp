// The library lives in a program that it does not know: it leaves the program's names, signals, children and end to
// the program.
#include "platform/clock.h"
#include "print_server/attr.h"
#include "print_server/server.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <optional>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace tanvoro {
namespace {

/// A server with a user, one that never answers a question for a job's attribute.
class Guest : public testing::Test {
protected:
    Guest() {
        server.accounts.add("operator", "secret");
        server.add<Attributes>();
        server.answer("JOBM_getJobAttribute", {.silent = true});
    }

    TanvoroResult connect(TanvoroServerHandle &handle) {
        return INIT_connectToNonStandardServer("127.0.0.1", "operator", "secret", nullptr, port, -1, 10, &handle,
                                               nullptr);
    }

    static TanvoroResult feature(TanvoroServerHandle &handle) {
        return FEAT_getFeatureValue(&handle, "UTF8_VERSION", nullptr, nullptr);
    }

    Server server;
    const int port = server.port();
};

/// The exit status of a program, -1 when it ended in another way. With `error` it traces its calls to standard
/// error, which is this descriptor or, for -1, closed like standard output.
int run(std::vector<std::string> command, std::optional<int> error = {}) {
    std::vector<char *> arguments;
    for (std::string &word : command) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    // What a program leaves behind when it ends like this is no leak.
    char no_leaks[] = "ASAN_OPTIONS=detect_leaks=0", at_once[] = "TSAN_OPTIONS=atexit_sleep_ms=0";
    char trace[] = "TRPCDUMP=stderr";
    char *environment[] = {no_leaks, at_once, error ? trace : nullptr, nullptr};
    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    if (error && *error >= 0) posix_spawn_file_actions_adddup2(&streams, *error, STDERR_FILENO);
    if (error && *error < 0)
        for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) posix_spawn_file_actions_addclose(&streams, stream);
    pid_t process;
    int status = -1;
    const int failure = posix_spawn(&process, arguments[0], &streams, nullptr, arguments.data(), environment);
    posix_spawn_file_actions_destroy(&streams);
    if (failure != 0) return -1;
    waitpid(process, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST_F(Guest, AProgramWithTheSameNamesEndsAtAnyTime) {
    for (const char *how : {"return", "exit", "_exit", "thread"})
        for (int i = 0; i < 5; ++i) EXPECT_EQ(run({GUEST_PROGRAM, std::to_string(port), how}), 3) << how;
}

/// As interpreters do with callbacks that come at their end.
TEST_F(Guest, ACallbackMayEndItsThread) {
    static std::atomic<int> calls;
    struct Program {
        [[noreturn]] static void end() {
            ++calls;
            pthread_exit(nullptr);
        }
    };
    calls = 0;
    clock_set_speed(20); // the next call of the program comes after a pause
    TanvoroServerHandle handle;
    TanvoroNBTicket events;
    NB_zero(&events);
    ASSERT_EQ(connect(handle), TANVORO_RESULT_OK);
    ASSERT_EQ(ATTR_getEventsEx(
                  &handle, [](TanvoroAttrEvent *, void *) { Program::end(); }, nullptr, &events),
              TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_interest(message_attribute));
    for (int event = 1; event <= 3; ++event) {
        server.broadcast({.code = message_attribute});
        while (calls < event) std::this_thread::yield();
    }
    EXPECT_EQ(NB_registerCallback(&events, nullptr, [](char *) { Program::end(); }), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_cancel_block_destroy(&events), TANVORO_RESULT_OK);
    EXPECT_EQ(calls, 4);

    const auto work = [](void *) -> TanvoroResult { Program::end(); };
    EXPECT_EQ(NB_spawn(work, nullptr, nullptr), TANVORO_RESULT_GENERAL_FAILURE);
    TanvoroResult result = TANVORO_RESULT_OK;
    EXPECT_EQ(NB_spawn(work, nullptr, &events), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_blockAndCheck(&events, &result), TANVORO_RESULT_OK);
    EXPECT_EQ(result, TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(NB_destroy(&events), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_OK);
    clock_set_speed(1);
}

TEST_F(Guest, ACallbackMayEndAThreadOfTheProgram) {
    static int value;
    static std::atomic<bool> went_on, tidied_up;
    struct Program {
        TanvoroServerHandle handle;
        ~Program() { tidied_up = INIT_disconnectFromServer(&handle, nullptr) == TANVORO_RESULT_INVALID_HANDLE; }
    };
    went_on = tidied_up = false;
    tanvoro_setTraceHook([](char *, void *) { pthread_exit(&value); }, nullptr); // hears why a connect fails
    const auto work = [](void *) -> void * {
        Program program;
        INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "unknown", 1, -1, 1, &program.handle,
                                        nullptr);
        went_on = true;
        return nullptr;
    };
    pthread_t thread;
    void *given = nullptr;
    ASSERT_EQ(pthread_create(&thread, nullptr, work, nullptr), 0);
    ASSERT_EQ(pthread_join(thread, &given), 0);
    tanvoro_setTraceHook(nullptr, nullptr);
    EXPECT_FALSE(went_on);
    EXPECT_TRUE(tidied_up);
    EXPECT_EQ(given, &value);
}

/// Some languages wait for that when they end.
TEST_F(Guest, AThreadThatHasCalledTheProgramIsSoonGone) {
    static std::atomic<bool> gone;
    struct Attached {
        TanvoroResult result = TANVORO_RESULT_OK;
        ~Attached() { gone = true; }
    };
    gone = false;
    const auto work = [](void *) -> TanvoroResult {
        static thread_local Attached attached;
        return attached.result;
    };
    EXPECT_EQ(NB_spawn(work, nullptr, nullptr), TANVORO_RESULT_OK);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    while (!gone && std::chrono::steady_clock::now() < end) std::this_thread::yield();
    EXPECT_TRUE(gone);
}

TEST_F(Guest, AFaultInACallbackReachesTheProgramsHandler) {
    std::thread news([&] {
        if (server.wait_for_interest(message_attribute)) server.broadcast({.code = message_attribute});
    });
    EXPECT_EQ(run({GUEST_PROGRAM, std::to_string(port), "fault"}), 3);
    news.join();
}

TEST_F(Guest, AProgramWithoutStandardErrorMayTrace) {
    const std::vector<std::string> program{GUEST_PROGRAM, std::to_string(port), "return"};
    EXPECT_EQ(run(program, -1), 3) << "the trace goes nowhere, and not into a connection";
    int ends[2];
    ASSERT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    ::close(ends[0]);
    EXPECT_EQ(run(program, ends[1]), 3) << "nobody reads the trace";
    ::close(ends[1]);
}

TEST_F(Guest, TheLibraryStaysWhenItIsUnloaded) {
    EXPECT_EQ(run({GUEST_PLUGIN, TANVORO_LIBRARY, std::to_string(port)}), 3);
}

TEST_F(Guest, NoSignalTellsOfALinkThatIsCut) {
    static std::atomic<int> signals;
    signals = 0;
    const auto former = std::signal(SIGPIPE, [](int) { ++signals; });
    for (int i = 0; i < 20; ++i) {
        TanvoroServerHandle handle;
        ASSERT_EQ(connect(handle), TANVORO_RESULT_OK);
        if (i % 2) {
            EXPECT_EQ(INIT_usePipe(&handle, nullptr), TANVORO_RESULT_OK);
        }
        std::vector<std::thread> callers;
        for (int caller = 0; caller < 4; ++caller)
            callers.emplace_back([&] {
                TanvoroResult result;
                while ((result = feature(handle)) == TANVORO_RESULT_OK) {
                }
                EXPECT_EQ(result, TANVORO_RESULT_CONNECTION_FAILED);
            });
        server.cut();
        for (std::thread &caller : callers) caller.join();
        EXPECT_EQ(INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_OK);
    }
    EXPECT_EQ(signals, 0);
    std::signal(SIGPIPE, former);
}

/// Profilers and players have such timers.
TEST_F(Guest, ASignalEveryFewMillisecondsLeavesACallItsTimeLimit) {
    server.answer("FEAT_getFeatureValue", {.silent = true});
    TanvoroServerHandle handle;
    ASSERT_EQ(connect(handle), TANVORO_RESULT_OK);
    ASSERT_EQ(INIT_setTimeout(&handle, 1, nullptr), TANVORO_RESULT_OK);
    const auto former = std::signal(SIGUSR1, [](int) {});
    std::atomic<int> left{1500};
    std::thread timer([&, caller = pthread_self()] {
        for (; left > 0; --left) {
            pthread_kill(caller, SIGUSR1);
            std::this_thread::sleep_for(std::chrono::milliseconds(4));
        }
    });
    EXPECT_EQ(feature(handle), TANVORO_RESULT_TIMEOUT);
    EXPECT_GT(left.exchange(0), 0);
    timer.join();
    std::signal(SIGUSR1, former);
    EXPECT_EQ(INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_OK);
}

#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__) // their own locks do not survive a fork
TanvoroResult follow_settings(TanvoroServerHandle &handle, TanvoroNBTicket &ticket) {
    return ATTR_getEventsEx(
        &handle, [](TanvoroAttrEvent *, void *) {}, nullptr, &ticket);
}

TEST_F(Guest, AChildHasConnectionsOfItsOwn) {
    TanvoroServerHandle inherited;
    TanvoroNBTicket events;
    NB_zero(&events);
    ASSERT_EQ(connect(inherited), TANVORO_RESULT_OK);
    ASSERT_EQ(follow_settings(inherited, events), TANVORO_RESULT_OK);
    std::atomic<bool> ended{false};
    std::thread busy([&] {
        while (!ended) {
            EXPECT_EQ(feature(inherited), TANVORO_RESULT_OK);
            server.broadcast({.code = message_attribute});
        }
    });
    for (int i = 0; i < 30; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(60);
            TanvoroServerHandle own;
            TanvoroNBTicket own_events;
            NB_zero(&own_events);
            const bool good =
                feature(inherited) == TANVORO_RESULT_CONNECTION_FAILED && connect(own) == TANVORO_RESULT_OK &&
                follow_settings(own, own_events) == TANVORO_RESULT_OK && feature(own) == TANVORO_RESULT_OK &&
                NB_cancel_block_destroy(&own_events) == TANVORO_RESULT_OK &&
                INIT_disconnectFromServer(&own, nullptr) == TANVORO_RESULT_OK;
            _exit(good ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    ended = true;
    busy.join();
    EXPECT_EQ(NB_cancel_block_destroy(&events), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_disconnectFromServer(&inherited, nullptr), TANVORO_RESULT_OK);
}
#endif

} // namespace
} // namespace tanvoro
