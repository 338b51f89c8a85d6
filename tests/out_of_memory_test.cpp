// A program that runs out of memory in the middle of anything: its calls fail with a result, nothing ends or hangs
// the program, and once there is memory again everything works.
#include "print_server/jobm_files.h"
#include "print_server/lp.h"
#include "print_server/server.h"
#include "tables/auth.h"
#include "wire.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <malloc.h>
#include <new>
#include <openssl/crypto.h>
#include <semaphore>
#include <string_view>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

std::atomic<int> blocks_left{INT32_MAX};
std::atomic<int> blocks_refused{0};
std::atomic<bool> others_get_theirs{false};         // only one block is refused, not all that follow
std::atomic<bool> openssl_too{false};               // it asks for thousands of blocks
constinit thread_local bool always_gets_its{false}; // and its blocks are not counted

bool refused() noexcept {
    if (always_gets_its) return false;
    const int left = blocks_left.load(std::memory_order_relaxed) == INT32_MAX ? INT32_MAX : blocks_left--;
    if (left > 0 || (left < 0 && others_get_theirs)) return false;
    ++blocks_refused;
    errno = ENOMEM;
    return true;
}

} // namespace

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// The sanitizers have heaps of their own, so here only C++ code runs out of memory.
#include "own_new.h"

static void *new_block(size_t size) noexcept {
    return refused() ? nullptr : std::malloc(size);
}
#else
#define OWN_HEAP

namespace {

// Blocks that are released while they hold this text.
constexpr std::string_view secret = "nothing for others";
std::atomic<bool> looking{false};
std::atomic<int> blocks_with_secret{0};

void look(void *block) noexcept {
    if (block && looking && memmem(block, malloc_usable_size(block), secret.data(), secret.size()))
        ++blocks_with_secret;
}

} // namespace

extern "C" {
void __libc_free(void *block);
void *__libc_malloc(size_t size);
void *__libc_calloc(size_t count, size_t size);
void *__libc_realloc(void *block, size_t size);

TANVORO_API void *malloc(size_t size) {
    return refused() ? nullptr : __libc_malloc(size);
}
TANVORO_API void *calloc(size_t count, size_t size) {
    return refused() ? nullptr : __libc_calloc(count, size);
}
TANVORO_API void *realloc(void *block, size_t size) {
    if (refused()) return nullptr;
    if (!block || !looking) return __libc_realloc(block, size);
    void *other = __libc_malloc(size); // every growth leaves a block behind
    std::memcpy(other, block, std::min(size, malloc_usable_size(block)));
    free(block);
    return other;
}
TANVORO_API void free(void *block) {
    look(block);
    __libc_free(block);
}
}

const int openssl_heap = CRYPTO_set_mem_functions(
    [](size_t size, const char *, int) { return openssl_too ? malloc(size) : __libc_malloc(size); },
    [](void *block, size_t size, const char *, int) {
        return openssl_too ? realloc(block, size) : __libc_realloc(block, size);
    },
    [](void *block, const char *, int) { free(block); });
#endif

namespace tanvoro {
namespace {

/// A print server that has memory, because it is another process.
class ServerProcess {
public:
    ServerProcess() {
        setenv("SSL_CERT_FILE", authority_.file().c_str(), 1);
        const ListenOptions tls = authority_.server("127.0.0.1");
        int from_server[2], to_server[2];
        if (pipe(from_server) != 0 || pipe(to_server) != 0) std::abort();
        process_ = fork();
        if (process_ == 0) {
            close(to_server[1]);
            serve(from_server[1], to_server[0], tls);
            _exit(0);
        }
        close(to_server[0]);
        end_ = to_server[1];
        if (read(from_server[0], ports_, sizeof ports_) != sizeof ports_) std::abort();
    }
    ~ServerProcess() {
        close(end_);
        waitpid(process_, nullptr, 0);
    }

    int port() const noexcept { return ports_[0]; }
    int tls_port() const noexcept { return ports_[1]; }

private:
    /// Tells the ports and serves until nobody is left at the other end.
    static void serve(int output, int input, const ListenOptions &tls) {
        Server server;
        server.accounts.add("operator", "secret");
        server.accounts.add("anna", "nothing for others");
        server.answer("AUTH_getPassword", {.delay = 20ms}); // leaves time to give the call up
        Jobs &jobs = server.add<Jobs>();
        server.add<JobFiles>(jobs, server.add<Files>());
        jobs.add({{"title", "Menu"}});
        server.add<LogicalPrinters>();
        server.answer("ACCT_openSession", {.delay = 5ms}); // leaves time to cancel the call
        server.answer("DL_openSession", {.delay = 5ms});
        server.serve("DEV_getNumDevices", [&](Call &) { return server.accounts.sessions(); });
        const int ports[2] = {server.port(), server.listen(tls)};
        char end;
        if (write(output, ports, sizeof ports) != sizeof ports || read(input, &end, 1) < 0) std::abort();
    }

    Authority authority_;
    pid_t process_;
    int end_;
    int ports_[2] = {};
};

/// One for all tests, which begins before the program has threads: the thread sanitizer follows no others into a
/// new process.
const ServerProcess &server_process() {
    static const ServerProcess server;
    return server;
}
int server_port() {
    return server_process().port();
}

/// What a program does with a server, from the first to the last call. Gives the first result that is not OK.
TanvoroResult visit(int port) {
    TanvoroServerHandle server;
    TanvoroResult first =
        INIT_connectToNonStandardServer("no such host", nullptr, nullptr, nullptr, port, -1, 10, &server, nullptr);
    if (first != TANVORO_RESULT_HOST_NOT_FOUND) return first;
    first =
        INIT_connectToNonStandardServer("127.0.0.1", "operator", "secret", nullptr, port, -1, 10, &server, nullptr);
    if (first != TANVORO_RESULT_OK) return first;
    const auto note = [&](TanvoroResult result) {
        if (first == TANVORO_RESULT_OK) first = result;
        return result == TANVORO_RESULT_OK;
    };

    note(INIT_waitForEventChannelInit2(&server, 100, nullptr)); // later messages must not reach its stack
    TanvoroSessionHandle session;
    if (note(JOBM_openSession(&server, &session, nullptr))) {
        TanvoroNBTicket events, number;
        NB_zero(&events);
        NB_zero(&number);
        const bool subscribed = note(JOBM_getEventsEx(
            &session, 1, [](TanvoroJobEvent *, void *) {}, nullptr, &events));

        char id[TANVORO_JOB_ID_MAX];
        char *ids[] = {id};
        TanvoroAttributes **jobs = nullptr;
        int32_t count = 1, jobs_there = 0;
        if (note(JOBM_getJobListWithAttributes(&session, 0, 1, ids, &jobs, &count, nullptr))) {
            for (int32_t i = 0; i < count; ++i) freeTanvoroAttributes(jobs[i]);
            tanvoro_free(jobs);
        }
        if (note(JOBM_getNumJobs(&session, &jobs_there, &number))) {
            std::atomic<bool> called{false};
            note(NB_registerCallback(&number, reinterpret_cast<char *>(&called),
                                     [](char *called) { *reinterpret_cast<std::atomic<bool> *>(called) = true; }));
            TanvoroResult result = TANVORO_RESULT_PENDING;
            note(NB_blockAndCheck(&number, &result));
            note(result);
            EXPECT_TRUE(called);
            note(NB_destroy(&number));
        }
        if (note(INIT_encrypt(&server, nullptr)))
            note(JOBM_setJobAttribute(&session, id, "title", "List", nullptr));
        if (subscribed) note(NB_cancel_block_destroy(&events));
        note(JOBM_closeSession(&session, nullptr));
    }
    // The handle lives on the stack, so it must be free of its connection in the end.
    if (!note(INIT_disconnectFromServer(&server, nullptr))) {
        blocks_left = INT32_MAX;
        INIT_disconnectFromServer(&server, nullptr);
    }
    return first;
}

TEST(OutOfMemory, FailsCallsAndNothingElse) {
    ASSERT_EQ(visit(server_port()), TANVORO_RESULT_OK);
    const struct {
        bool others_get_theirs, openssl_too;
        int step;
    } ways[] = {{true, false, 1}, {false, false, 1}, {true, true, 41}, {false, true, 41}};
    for (const auto &way : ways) {
        others_get_theirs = way.others_get_theirs;
        openssl_too = way.openssl_too;
        int failures = 0;
        for (int blocks = 0;; blocks += way.step) {
            blocks_refused = 0;
            blocks_left = blocks;
            const TanvoroResult result = visit(server_port());
            blocks_left = INT32_MAX;
            failures += result != TANVORO_RESULT_OK;
            if (blocks_refused == 0) break;
        }
        EXPECT_GT(failures, 0);
        EXPECT_EQ(visit(server_port()), TANVORO_RESULT_OK);
    }
}

TEST(OutOfMemory, HoldsUpNoLaterCall) {
    others_get_theirs = true;
    openssl_too = false;
    const std::vector<uint8_t> large(300000);
    for (const bool tls : {false, true})
        for (int blocks = 0;; ++blocks) {
            SCOPED_TRACE((tls ? "TLS " : "plain ") + std::to_string(blocks));
            const BareConnection connection(tls ? server_process().tls_port() : server_port(), 0, tls);
            Buffer reply;
            blocks_refused = 0;
            blocks_left = blocks;
            try {
                trpc_call(connection.handle.uid, {.name = "unknown", .request = large}, reply);
            } catch (const std::bad_alloc &) {
            }
            blocks_left = INT32_MAX;
            const int32_t next = trpc_call(connection.handle.uid, {.name = "unknown", .timeout_seconds = 5}, reply);
            EXPECT_TRUE(next == call_unknown_procedure || next == call_link_lost) << next;
            if (blocks_refused == 0) break;
        }
    others_get_theirs = false;
}

TEST(OutOfMemory, LeavesNoEmptyTrustStoreBehind) {
    others_get_theirs = true;
    openssl_too = false;
    const auto connect = [port = server_process().tls_port()] {
        int32_t version = 0;
        const int32_t uid = tanvoro_trpc_io_initialize("127.0.0.1", port, &version, 10, 1);
        tanvoro_trpc_io_disconnect(uid);
        return uid;
    };
    const auto changed = std::filesystem::file_time_type::clock::now();
    for (int blocks = 0;; ++blocks) {
        std::filesystem::last_write_time(std::getenv("SSL_CERT_FILE"), changed + blocks * 1s); // so that it is read
        blocks_refused = 0;
        blocks_left = blocks;
        try {
            connect();
        } catch (const std::bad_alloc &) {
        }
        blocks_left = INT32_MAX;
        EXPECT_GT(connect(), 0) << blocks;
        if (blocks_refused == 0) break;
    }
    others_get_theirs = false;
}

TEST(OutOfMemory, EndsAConnectWhoseRecordAnotherThreadDisconnects) {
    TanvoroServerHandle server{};
    const auto connect = [&server, port = server_port()] {
        return INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, port, -1, 10, &server,
                                               nullptr);
    };
    std::atomic<bool> over{false};
    std::thread other([&] {
        always_gets_its = true;
        while (!over) INIT_disconnectFromServer(&server, nullptr);
    });
    others_get_theirs = true;
    openssl_too = false;
    for (int round = 0; round < 10; ++round) // the two have to meet
        for (int blocks = 0;; ++blocks) {
            const Bound bound(Bound::Line::current(), connect); // one that hangs ends when the record is used again
            blocks_refused = 0;
            blocks_left = blocks;
            const TanvoroResult result = connect();
            blocks_left = INT32_MAX;
            if (result == TANVORO_RESULT_OK && blocks_refused == 0) break;
        }
    over = true;
    other.join();
    INIT_disconnectFromServer(&server, nullptr);
    others_get_theirs = false;
}

#ifdef OWN_HEAP
/// Neither that of a call which is canceled, nor that of one which waits while another thread reads for both.
TEST(OutOfMemory, LeavesNoSessionOpen) {
    const struct {
        const char *name;
        TanvoroResult (*open)(TanvoroServerHandle *server, TanvoroSessionHandle *session, TanvoroNBTicket *ticket);
        TanvoroResult (*close)(TanvoroSessionHandle *session, TanvoroNBTicket *ticket);
        bool canceled = true;
    } cases[] = {{"ACCT_openSession", ACCT_openSession, ACCT_closeSession},
                 {"ACCT_openSession behind another call", ACCT_openSession, ACCT_closeSession, false},
                 {"DL_openSession",
                  [](TanvoroServerHandle *server, TanvoroSessionHandle *session, TanvoroNBTicket *ticket) {
                      return DL_openSession(server, "print", "title", "user", session, ticket);
                  },
                  DL_cancel}};
    others_get_theirs = true;
    for (const auto &[name, open, close, canceled] : cases)
        for (int blocks = 0;; ++blocks) {
            SCOPED_TRACE(name + (" " + std::to_string(blocks)));
            TanvoroServerHandle server;
            ASSERT_EQ(INIT_connectToNonStandardServer("127.0.0.1", "operator", "secret", nullptr, server_port(), -1,
                                                      10, &server, nullptr),
                      TANVORO_RESULT_OK);
            int32_t before = 0, after = 0; // the server tells the number of sessions
            ASSERT_EQ(DEV_getNumDevices(&server, &before, nullptr), TANVORO_RESULT_OK);
            TanvoroSessionHandle session;
            TanvoroNBTicket ticket;
            NB_zero(&ticket);
            std::thread other;
            if (!canceled) {
                other = std::thread([&] {
                    always_gets_its = true;
                    char *password = nullptr;
                    AUTH_getPassword(&server, "anna", &password, nullptr);
                    tanvoro_core_free_secret(password);
                });
                usleep(5000); // until it reads
            }
            blocks_refused = 0;
            blocks_left = blocks;
            TanvoroResult result = open(&server, &session, canceled ? &ticket : nullptr);
            if (result == TANVORO_RESULT_OK && canceled) {
                EXPECT_EQ(NB_cancel(&ticket), TANVORO_RESULT_OK);
                EXPECT_EQ(NB_blockAndCheck(&ticket, &result), TANVORO_RESULT_OK);
                EXPECT_EQ(NB_destroy(&ticket), TANVORO_RESULT_OK);
            }
            blocks_left = INT32_MAX;
            if (!canceled) other.join();
            if (result == TANVORO_RESULT_OK) close(&session, nullptr);
            // A reply without memory for it costs the connection, on which the session ends.
            if (DEV_getNumDevices(&server, &after, nullptr) == TANVORO_RESULT_OK) {
                EXPECT_EQ(after, before);
            }
            EXPECT_EQ(INIT_disconnectFromServer(&server, nullptr), TANVORO_RESULT_OK);
            if (blocks_refused == 0) break;
        }
    others_get_theirs = false;
}

TEST(FreedMemory, HoldsNoSecrets) {
    looking = true;
    const std::string right(3000, 'r'); // its request outgrows its first buffer
    for (const auto &[protocol, port] :
         {std::pair("trpc", server_port()), {"trpc/ssl", server_process().tls_port()}}) {
        TanvoroServerHandle server;
        ASSERT_EQ(INIT_connectToNonStandardServer("127.0.0.1", "anna", secret.data(), protocol, port, -1, 10,
                                                  &server, nullptr),
                  TANVORO_RESULT_OK);
        std::vector<std::thread> threads; // whose requests wait for each other
        for (int i = 0; i < 8; i++)
            threads.emplace_back([&] {
                for (int k = 0; k < 50; k++) {
                    AUTH_checkApplicationRights(&server, "anna", "tester", secret.data(), right.c_str(), nullptr);
                    AUTH_verifyPassword(&server, "anna", secret.data(), nullptr);
                }
            });
        for (std::thread &thread : threads) thread.join();

        char *password = nullptr, *late = nullptr;
        TanvoroNBTicket given_up;
        NB_zero(&given_up);
        EXPECT_EQ(AUTH_getPassword(&server, "anna", &late, &given_up), TANVORO_RESULT_OK);
        NB_cancel_block_destroy(&given_up);
        EXPECT_EQ(AUTH_getPassword(&server, "anna", &password, nullptr), TANVORO_RESULT_OK); // answered behind it
        EXPECT_EQ(password ? password : "", secret);
        for (char *text : {password, late}) tanvoro_core_free_secret(text);
        EXPECT_EQ(INIT_disconnectFromServer(&server, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(blocks_with_secret.exchange(0), 0) << protocol;
    }
    char *answer = tanvoro_core_strdup(secret.data()); // of a call that is canceled in that moment
    const Slot arguments[] = {{}, {}, slot(&answer), {}};
    clear_outputs(AUTH_getPassword_fields, arguments);
    EXPECT_EQ(blocks_with_secret.exchange(0), 0);
    looking = false;
}
#endif

/// A program whose job events do not all find memory.
class JobsWithLittleMemory : public testing::Test {
protected:
    JobsWithLittleMemory() {
        others_get_theirs = true;
        openssl_too = false;
    }

    /// Runs the work again and again, each time on a new connection and with another block refused, until none is.
    template <class Work>
    void refuse_each_block(Work work) {
        for (int blocks = 0; !HasFailure(); blocks++) {
            blocks_refused = 0;
            ASSERT_EQ(INIT_connectToNonStandardServer("127.0.0.1", "operator", "secret", nullptr, server_port(), -1,
                                                      10, &handle, nullptr),
                      TANVORO_RESULT_OK);
            ASSERT_EQ(JOBM_openSession(&handle, &session, nullptr), TANVORO_RESULT_OK);
            char *place = job;
            int32_t count = 1;
            ASSERT_EQ(JOBM_getJobList(&session, 0, 1, &place, &count, nullptr), TANVORO_RESULT_OK);
            work(blocks);
            ASSERT_EQ(INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_OK);
            if (blocks_refused == 0) break;
        }
    }

    TanvoroServerHandle handle;
    TanvoroSessionHandle session;
    char job[TANVORO_JOB_ID_MAX] = "";
};

TEST_F(JobsWithLittleMemory, AWaitThatLosesAnEventFails) {
    int failures = 0;
    refuse_each_block([&](int blocks) {
        char id[TANVORO_JOB_ID_MAX] = "";
        blocks_left = blocks;
        const TanvoroResult result =
            JOBM_performActionAndWaitForNewJobID(&session, TANVORO_JOBACTION_PRINT_AND_HOLD, job, id, nullptr);
        blocks_left = INT32_MAX;
        failures += result != TANVORO_RESULT_OK;
        EXPECT_TRUE(result != TANVORO_RESULT_OK || *id) << blocks;
        AttributeList made; // the next wait would need more memory, to know them
        made.add("original job ID", job);
        JOBM_deleteJobsWithSelectedAttributes(&session, made.get(), nullptr);
    });
    EXPECT_GT(failures, 0);
}

TEST_F(JobsWithLittleMemory, ASettingOfAPrinterIsChangedAloneOrNotAtAll) {
    int failures = 0;
    std::string written; // by the round before, whose connection may have ended
    refuse_each_block([&](int blocks) {
        TanvoroSessionHandle printers;
        ASSERT_EQ(LP_openSession(&handle, &printers, nullptr), TANVORO_RESULT_OK);
        const auto value = [&](const char *key) {
            char *text = nullptr;
            LP_getAttribute(&printers, "hold", key, &text, nullptr);
            const std::string value = text ? text : "";
            tanvoro_free(text);
            return value;
        };
        EXPECT_EQ(value("setting_virtualPrinter/is_type"), "yes") << blocks;
        EXPECT_TRUE(written.empty() || value("group/news") == written) << blocks;
        written = std::to_string(blocks);
        blocks_left = blocks;
        const TanvoroResult result = LP_setAttribute(&printers, "hold", "group/news", written.c_str(), nullptr);
        blocks_left = INT32_MAX;
        if (result == TANVORO_RESULT_OK) return;
        written.clear();
        ++failures;
    });
    EXPECT_GT(failures, 0);
}

TEST_F(JobsWithLittleMemory, ASubscriberThatLosesAnEventLearnsOfIt) {
    struct Events {
        std::binary_semaphore first{0}, all_sent{0};
        std::atomic<int> count{0};
        int blocks = 0;
    };
    const auto receive = [](TanvoroJobEvent *, void *state) {
        auto &events = *static_cast<Events *>(state);
        if (++events.count != 1) return;
        events.first.release();
        events.all_sent.acquire();
        blocks_left = events.blocks; // from the next event on
    };
    int lost = 0;
    refuse_each_block([&](int blocks) {
        Events events;
        events.blocks = blocks;
        TanvoroNBTicket ticket = {-1, nullptr};
        ASSERT_EQ(JOBM_getEventsEx(&session, false, receive, &events, &ticket), TANVORO_RESULT_OK);
        ASSERT_EQ(NB_waitForProgress(&ticket, 0.1f, 1), TANVORO_RESULT_OK);
        for (const char *title : {"one", "two"}) {
            ASSERT_EQ(JOBM_setJobAttribute(&session, job, "title", title, nullptr), TANVORO_RESULT_OK);
            if (*title == 'o') events.first.acquire();
        }
        int32_t jobs = 0; // its answer mostly comes behind the second event
        ASSERT_EQ(JOBM_getNumJobs(&session, &jobs, nullptr), TANVORO_RESULT_OK);
        events.all_sent.release();
        TanvoroResult result = TANVORO_RESULT_PENDING;
        const auto connected = [&] { return INIT_handleIsValid(&handle, nullptr) == TANVORO_RESULT_OK; };
        bool stands = true; // without memory for an event that is still to come, the connection ends
        while (events.count < 2 && result == TANVORO_RESULT_PENDING && (stands = connected())) {
            usleep(100);
            ASSERT_EQ(NB_checkTicket(&ticket, nullptr, nullptr, &result), TANVORO_RESULT_OK);
        }
        blocks_left = INT32_MAX;
        if (events.count < 2) {
            EXPECT_TRUE(!stands || result == TANVORO_RESULT_OUT_OF_MEMORY) << blocks << ": " << result;
            ++lost;
        }
        NB_cancel_block_destroy(&ticket);
    });
    EXPECT_GT(lost, 0);
}

TEST_F(JobsWithLittleMemory, SumsOfJobDataAreRightOrTheirSubscriptionFails) {
    int failures = 0;
    refuse_each_block([&](int blocks) {
        AttributeList copies; // that other tests have left; a long list takes many blocks
        JOBM_deleteJobsWithSelectedAttributes(&session, copies.add("original job ID", job).get(), nullptr);
        ASSERT_EQ(JOBM_setJobAttribute(&session, job, "size", "100", nullptr), TANVORO_RESULT_OK);
        static std::atomic<int> held; // -1: not told yet
        held = -1;
        const auto receive = [](TanvoroStorageInfoEvent *event, void *) {
            held = std::atoi(event->attributes->values[2]);
        };
        blocks_left = blocks;
        TanvoroNBTicket ticket = {-1, nullptr};
        TanvoroResult result = SERVER_getStorageInfoEventsEx(&handle, receive, nullptr, &ticket);
        const bool started = result == TANVORO_RESULT_OK;
        if (started) result = TANVORO_RESULT_PENDING;
        while (held < 0 && result == TANVORO_RESULT_PENDING) {
            usleep(100);
            ASSERT_EQ(NB_checkTicket(&ticket, nullptr, nullptr, &result), TANVORO_RESULT_OK);
        }
        blocks_left = INT32_MAX;
        failures += held < 0;
        EXPECT_TRUE(held == 100 || result != TANVORO_RESULT_PENDING) << blocks << ": " << held;
        if (started) NB_cancel_block_destroy(&ticket);
    });
    EXPECT_GT(failures, 0);
}

TEST_F(JobsWithLittleMemory, AnswersAboutTheQueueAreWholeOrFail) {
    int failures = 0;
    refuse_each_block([&](int blocks) {
        for (const auto &[key, value] : {std::pair("cached preview image", "kept"), {"cached preview format", "3"}})
            ASSERT_EQ(JOBM_setJobAttribute(&session, job, key, value, nullptr), TANVORO_RESULT_OK);
        int32_t jobs = 0, number = 0, *counts = nullptr, counted = 0;
        char **statuses = nullptr, *path = nullptr;
        ASSERT_EQ(JOBM_getNumJobs(&session, &jobs, nullptr), TANVORO_RESULT_OK);
        blocks_left = blocks;
        const TanvoroResult count_result = JOBM_getNumJobsByStatus(&session, &statuses, &counts, &number, nullptr);
        blocks_left = blocks;
        const TanvoroResult preview_result = JOBM_previewFirstPage2(&session, job, true, &path, nullptr, nullptr);
        blocks_left = INT32_MAX;
        for (int32_t i = 0; i < number; i++) counted += counts[i];
        EXPECT_EQ(counted, count_result == TANVORO_RESULT_OK ? jobs : 0) << blocks;
        EXPECT_EQ(path != nullptr, preview_result == TANVORO_RESULT_OK) << blocks;
        EXPECT_NE(preview_result, TANVORO_RESULT_FILE_NOT_FOUND) << blocks;
        failures += count_result != TANVORO_RESULT_OK && preview_result != TANVORO_RESULT_OK;
        freeStringList(statuses, number);
        tanvoro_free(counts);
        tanvoro_free(path);
    });
    EXPECT_GT(failures, 0);
}

/// An archive is all there, and the program has its name, or nothing of it is left.
TEST_F(JobsWithLittleMemory, AnArchiveIsCompleteOrGone) {
    std::string folder = testing::TempDir() + "archives XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    int failures = 0;
    refuse_each_block([&](int blocks) {
        char *name = nullptr;
        blocks_left = blocks;
        const TanvoroResult result = JOBM_archiveJob(&session, job, 1, 1, 1, folder.c_str(), &name, nullptr);
        blocks_left = INT32_MAX;
        failures += result != TANVORO_RESULT_OK;
        EXPECT_TRUE(result != TANVORO_RESULT_OK || !std::filesystem::is_empty(folder));
        for (const auto &archive : std::filesystem::directory_iterator(folder)) {
            EXPECT_EQ(archive.path().filename(), name ? name : "none") << blocks << ": " << result;
            const auto files = std::filesystem::directory_iterator(archive);
            EXPECT_EQ(std::distance(begin(files), end(files)), 3) << blocks << ": " << result;
            std::filesystem::remove_all(archive);
        }
        tanvoro_free(name);
    });
    EXPECT_GT(failures, 0);
    std::filesystem::remove_all(folder);
}

} // namespace
} // namespace tanvoro
