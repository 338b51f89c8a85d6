// The ticket registry: progress, results, waits, cancels and callbacks, from many threads at once.
#include "own_new.h"
#include "platform/handle.h"
#include "platform/ticket.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <semaphore>
#include <stdexcept>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {
std::atomic<int> allocations{0};
thread_local void (*instead_of_memory)() = nullptr;
} // namespace

static void *new_block(size_t size) noexcept {
    ++allocations;
    if (instead_of_memory) {
        instead_of_memory();
        return nullptr;
    }
    return std::malloc(size);
}

namespace tanvoro {
namespace {

template <class Function>
Work work_of(const Function &function) {
    const auto run = [](void *state) -> int32_t { return (*static_cast<const Function *>(state))(); };
    return {run, const_cast<Function *>(&function)};
}

/// A call on a ticket of its own. The function must live as long.
struct Started {
    TanvoroNBTicket ticket = {-1, nullptr};

    template <class Function>
    explicit Started(const Function &function, TanvoroServerHandle *server = nullptr) : ticket{-1, server} {
        EXPECT_EQ(trpc_nb_spawn2(&ticket, work_of(function), "test"), 0);
    }
    int32_t end() {
        int32_t result = TANVORO_RESULT_PENDING;
        EXPECT_EQ(nb_wait_check_progress_and_destroy(&ticket, nullptr, nullptr, &result), 0);
        return result;
    }
    int32_t cancel_and_end() {
        EXPECT_EQ(nb_cancel(&ticket), 0);
        return end();
    }
};

const auto nothing = [] { return 0; };
const auto until_canceled = [] { return pause(nullptr, std::chrono::hours(1000)) ? 1 : 0; };

template <class Function>
int32_t run(const Function &function) {
    TanvoroNBTicket ticket = {0, nullptr};
    return nb_run(&ticket, work_of(function), "test");
}

struct TicketTest : testing::Test {};

TEST_F(TicketTest, OneHundredPercentComesWithTheResult) {
    const auto work = [] {
        TanvoroNBTicket own = {nb_current_ticket(), nullptr};
        nb_update_progress(&own, 99, 3);
        return 7;
    };
    for (int i = 0; i < 300; ++i) {
        Started call(work);
        float percent = 0;
        int32_t count = 0, result = 0;
        do ASSERT_EQ(nb_check_progress(&call.ticket, &percent, &count, &result), 0);
        while (result == TANVORO_RESULT_PENDING && percent < 100);
        EXPECT_EQ(percent, 100);
        EXPECT_EQ(count, 3);
        EXPECT_EQ(result, 7);
        EXPECT_EQ(nb_check_progress(&call.ticket, nullptr, nullptr, nullptr), 0);
        call.end();
    }
}

TEST_F(TicketTest, RecordsWithoutATicketAreRefused) {
    Started gone(until_canceled);
    gone.cancel_and_end();
    for (const int32_t id : {-1, 0, 1, gone.ticket.ticket_id, INT32_MIN, INT32_MAX}) {
        TanvoroNBTicket ticket = {id, nullptr};
        for (int32_t (*operation)(TanvoroNBTicket *) : {nb_wait, nb_destroy, nb_cancel, nb_abandon})
            EXPECT_NE(operation(&ticket), 0) << id;
        EXPECT_NE(nb_check_progress(&ticket, nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(nb_update_progress(&ticket, 1, 1), -1); // 1 would mean canceled
        EXPECT_EQ(nb_wait_for_progress(&ticket, 1, 1), -1);
        EXPECT_NE(nb_wait_on_nbt_or_cancel_or_timeout(&ticket, nullptr, 0), 0);
        EXPECT_NE(nb_register_callback(
                      &ticket, [](char *) {}, nullptr),
                  0);
        EXPECT_EQ(nb_is_canceled(&ticket), 0);
    }
}

TEST_F(TicketTest, WaitsForProgressSinceTheLastLook) {
    enum { reached, canceled = 2, ended };
    Started call(until_canceled);
    TanvoroNBTicket *ticket = &call.ticket;

    nb_update_progress(ticket, 0.1f, 1);
    nb_update_progress(ticket, 0, 1);
    EXPECT_EQ(nb_wait_for_progress(ticket, 0.1f, 1), reached); // although the percent has fallen again
    nb_check_progress(ticket, nullptr, nullptr, nullptr);
    nb_update_progress(ticket, 0, 1); // between the look and the wait
    EXPECT_EQ(nb_wait_for_progress(ticket, 0, 1), reached);

    std::atomic<int> answer{-1};
    std::thread other([&] { answer = nb_wait_for_progress(ticket, 0, 3); }); // has its own last look: none
    other.join();
    EXPECT_EQ(answer, reached);
    std::thread late([&] { answer = nb_wait_for_progress(ticket, 50, 0); });
    nb_update_progress(ticket, 49, 1000);
    nb_update_progress(ticket, 50, 0);
    late.join();
    EXPECT_EQ(answer, reached);

    nb_check_progress(ticket, nullptr, nullptr, nullptr);
    nb_cancel(ticket);
    EXPECT_EQ(nb_wait_for_progress(ticket, 1, 1), canceled);
    EXPECT_EQ(call.end(), 0);

    const auto fails = [] { return -5; };
    Started failed(fails);
    EXPECT_EQ(nb_wait_for_progress(&failed.ticket, 0.1f, 1),
              ended); // the 100 percent of the end are no progress
    EXPECT_EQ(failed.end(), -5);
}

/// What a relay of the library does in its callback.
struct Relay {
    TanvoroNBTicket *inner, *outer;
    std::atomic<int> calls{0};
    std::atomic<bool> running{false}, over{false};
    std::vector<float> seen;

    static void pass_on(char *state) {
        auto &relay = *reinterpret_cast<Relay *>(state);
        EXPECT_FALSE(relay.running.exchange(true)); // one at a time
        EXPECT_FALSE(relay.over);
        float percent = 0;
        EXPECT_EQ(nb_check_progress(relay.inner, &percent, nullptr, nullptr), 0);
        relay.seen.push_back(percent);
        if (nb_update_progress(relay.outer, percent / 2, 0) == 1) nb_cancel(relay.inner);
        ++relay.calls;
        relay.running = false;
        throw std::runtime_error("the program's own");
    }
    char *state() { return reinterpret_cast<char *>(this); }
};

TEST_F(TicketTest, ProgressLeavesThoseAloneWhoWaitForTheEnd) {
    Started call(until_canceled);
    long pauses = 0;
    std::thread waiting([&, ticket = call.ticket]() mutable {
        nb_wait(&ticket);
        rusage usage{};
        ::getrusage(RUSAGE_THREAD, &usage);
        pauses = usage.ru_nvcsw;
    });
    for (int i = 0; i < 300; ++i) {
        nb_update_progress(&call.ticket, 1, 1);
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    nb_cancel(&call.ticket);
    waiting.join();
    EXPECT_LT(pauses, 50);
    call.end();
}

TEST_F(TicketTest, ProgressCallbacks) {
    Started outer(until_canceled);
    std::binary_semaphore go{0};
    const auto steps = [&] {
        go.acquire();
        TanvoroNBTicket own = {nb_current_ticket(), nullptr};
        for (int percent = 0; percent <= 99; ++percent)
            if (nb_update_progress(&own, static_cast<float>(percent), 1) == 1) return -103;
        return 5;
    };

    Started inner(steps);
    Relay relay{&inner.ticket, &outer.ticket};
    nb_register_progress_callback(&inner.ticket, Relay::pass_on, relay.state(), 30, 0);
    go.release();
    EXPECT_EQ(nb_wait(&inner.ticket), 0);
    EXPECT_EQ(relay.seen, (std::vector<float>{30, 60, 90, 100})); // the last one before the wait returned
    float percent = 0;
    nb_check_progress(&outer.ticket, &percent, nullptr, nullptr);
    EXPECT_EQ(percent, 50);

    // Registered after the end: called at once.
    Relay late{&inner.ticket, &outer.ticket};
    nb_register_progress_callback(&inner.ticket, Relay::pass_on, late.state(), 30, 0);
    EXPECT_EQ(late.seen, std::vector<float>{100});
    EXPECT_EQ(inner.end(), 5);

    // The callback passes a cancel of the outer call on to the inner one.
    Started canceled(steps);
    Relay ending{&canceled.ticket, &outer.ticket};
    nb_register_progress_callback(&canceled.ticket, Relay::pass_on, ending.state(), 10, 0);
    nb_cancel(&outer.ticket);
    go.release();
    EXPECT_EQ(canceled.end(), -103);
    EXPECT_EQ(ending.seen, (std::vector<float>{10, 100}));
    outer.end();
}

TEST_F(TicketTest, NoCallbackAfterTheEndOfAWait) {
    Started outer(until_canceled);
    for (int i = 0; i < 500; ++i) {
        const auto short_work = [] {
            TanvoroNBTicket own = {nb_current_ticket(), nullptr};
            nb_update_progress(&own, 50, 1);
            return 0;
        };
        Started call(short_work);
        Relay relay{&call.ticket, &outer.ticket};
        std::thread reporter([ticket = call.ticket]() mutable { // as a connection that reports late
            for (int k = 0; k < 20; ++k) nb_update_progress(&ticket, static_cast<float>(k * 5), 1);
        });
        nb_register_progress_callback(&call.ticket, Relay::pass_on, relay.state(), 1, 1);
        EXPECT_EQ(nb_wait(&call.ticket), 0);
        relay.over = true;
        EXPECT_EQ(relay.seen.back(), 100);
        reporter.join();
        call.end();
    }
    outer.cancel_and_end();
}

TEST_F(TicketTest, EndCallbacksRunOnceAndNotAfterAnAbandon) {
    const auto count = [](char *calls) { ++*reinterpret_cast<std::atomic<int> *>(calls); };
    std::atomic<int> calls{0}, none{0};
    Started call(until_canceled);
    nb_register_callback(&call.ticket, count, reinterpret_cast<char *>(&calls));
    nb_register_aux_callback(&call.ticket, count, reinterpret_cast<char *>(&calls));
    nb_update_progress(&call.ticket, 50, 50);
    EXPECT_EQ(calls, 0);
    call.cancel_and_end();
    EXPECT_EQ(calls, 2);

    TanvoroServerHandle server{};
    Started abandoned(until_canceled, &server);
    nb_register_callback(&abandoned.ticket, count, reinterpret_cast<char *>(&none));
    EXPECT_EQ(nb_abandon(&abandoned.ticket), 0);
    EXPECT_EQ(nb_server_handle_in_use(&server, 0), 1);
    EXPECT_EQ(nb_cancel(&abandoned.ticket), 0);
    nb_wait(&abandoned.ticket);
    while (nb_cancel(&abandoned.ticket) == 0) std::this_thread::yield(); // it goes by itself
    EXPECT_EQ(nb_server_handle_in_use(&server, 0), 0);
    EXPECT_EQ(none, 0);
}

TEST_F(TicketTest, AnAbandonedRecordMayGoBeforeItsCallEnds) {
    const size_t page = static_cast<size_t>(::sysconf(_SC_PAGESIZE));
    auto *record = static_cast<TanvoroNBTicket *>(
        ::mmap(nullptr, page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_EQ(nb_begin(record, "abandoned"), 0);
    const int32_t id = record->ticket_id;
    EXPECT_EQ(nb_abandon(record), 0);
    ::munmap(record, page);
    EXPECT_FALSE(readable(record));
    nb_end(id, 0);
}

/// In a new process, where no worker is idle.
TEST_F(TicketTest, CallbacksWithoutAWorkerRunOnWhateverThreadIsAtThem) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
    GTEST_SKIP() << "the sanitizers' own locks do not survive a fork among threads";
#endif
    const pid_t child = ::fork();
    if (child == 0) {
        ::alarm(20);
        static TanvoroNBTicket ticket{};
        static std::binary_semaphore calling{0}, go_on{0};
        static std::atomic<int> calls{0};
        static std::thread registering;
        nb_begin(&ticket, "call");
        nb_register_callback(
            &ticket, [](char *) { ++calls; }, nullptr);
        instead_of_memory = [] { // no worker is to be had, and meanwhile another thread begins with the callbacks
            instead_of_memory = nullptr;
            registering = std::thread([] {
                nb_register_callback(
                    &ticket,
                    [](char *) {
                        calling.release();
                        go_on.acquire();
                        ++calls;
                    },
                    nullptr);
            });
            calling.acquire();
        };
        nb_end(ticket.ticket_id, 0);
        std::thread waiting([] { nb_wait(&ticket); });
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        go_on.release();
        waiting.join();
        registering.join();
        ::_exit(calls == 1 ? 0 : 1);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

/// Waits for its own ticket and releases it.
struct Ending {
    TanvoroNBTicket *ticket;
    std::atomic<int> calls{0};
    int32_t waited = -1, progressed = -1, timed = -1, result = -1, released = -1, again = -1;

    static void end(char *state) {
        auto &self = *reinterpret_cast<Ending *>(state);
        ++self.calls;
        self.waited = nb_wait(self.ticket);
        self.progressed = nb_wait_for_progress(self.ticket, 1, 1);
        self.timed = nb_wait_on_nbt_or_cancel_or_timeout(self.ticket, nullptr, 0);
        self.released = nb_wait_check_progress_and_destroy(self.ticket, nullptr, nullptr, &self.result);
        self.again = nb_destroy(self.ticket);
    }
    char *state() { return reinterpret_cast<char *>(this); }
};

TEST_F(TicketTest, CallbacksMayWaitForTheirTicketAndReleaseIt) {
    std::binary_semaphore go{0};
    const auto work = [&] {
        go.acquire();
        return 7;
    };
    for (const auto add : {nb_register_callback, nb_register_aux_callback}) {
        Started call(work);
        Ending ending{&call.ticket};
        add(&call.ticket, Ending::end, ending.state());
        nb_register_progress_callback(&call.ticket, Ending::end, ending.state(), 1, 1);
        std::thread other([ticket = call.ticket]() mutable { nb_wait(&ticket); });
        go.release();
        other.join();
        EXPECT_NE(nb_wait(&call.ticket), 0) << "it has gone with its callback";
        EXPECT_EQ(ending.calls, 1);
        EXPECT_EQ(ending.waited, 0);
        EXPECT_EQ(ending.progressed, 3);
        EXPECT_EQ(ending.timed, 7);
        EXPECT_EQ(ending.released, 0);
        EXPECT_EQ(ending.result, 7);
        EXPECT_NE(ending.again, 0);
    }
}

TEST_F(TicketTest, WhoeverWorksForATicketCannotWaitForItsEnd) {
    std::binary_semaphore go{0}, ended{0};
    const auto work = [&] {
        go.acquire();
        TanvoroNBTicket own = {nb_current_ticket(), nullptr};
        const int32_t canceled = run([&] { return nb_update_progress(&own, 50, 1); }); // with a call in between
        ended.release();
        return canceled;
    };
    Started call(work);
    Ending ending{&call.ticket};
    nb_register_progress_callback(&call.ticket, Ending::end, ending.state(), 1, 1);
    go.release();
    ended.acquire();
    nb_wait(&call.ticket);
    EXPECT_NE(nb_wait(&call.ticket), 0) << "it goes by itself";
    EXPECT_EQ(ending.calls, 1);
    EXPECT_EQ(ending.waited, TANVORO_RESULT_BUSY);
    EXPECT_EQ(ending.progressed, 3);
    EXPECT_EQ(ending.timed, TANVORO_RESULT_BUSY);
    EXPECT_EQ(ending.released, 0);
    EXPECT_EQ(ending.result, TANVORO_RESULT_PENDING);
    EXPECT_NE(ending.again, 0);
}

TEST_F(TicketTest, ARecordIsReusedOnlyAfterItsRelease) {
    Started call(until_canceled);
    const int32_t id = call.ticket.ticket_id;
    const auto again = [&] { return trpc_nb_spawn2(&call.ticket, work_of(until_canceled), "again"); };
    EXPECT_EQ(again(), TANVORO_RESULT_CANNOT_REUSE_NBTICKET);
    EXPECT_EQ(call.ticket.ticket_id, id);
    nb_cancel(&call.ticket);
    nb_wait(&call.ticket);
    EXPECT_EQ(again(), TANVORO_RESULT_CANNOT_REUSE_NBTICKET);
    nb_destroy(&call.ticket);
    EXPECT_EQ(again(), 0); // the record still names the ticket that was released
    TanvoroNBTicket second = call.ticket;
    nb_abandon(&call.ticket);
    EXPECT_EQ(again(), 0);
    nb_cancel(&second);
    call.cancel_and_end();
}

TEST_F(TicketTest, TwoOwnersMayReleaseOneTicket) {
    for (int i = 0; i < 300; ++i) {
        std::binary_semaphore go{0};
        const auto work = [&] { return go.acquire(), 0; };
        Started call(work);
        std::atomic<int> released{0};
        const auto release = [&, ticket = call.ticket]() mutable {
            nb_wait(&ticket);
            released += nb_destroy(&ticket) == 0;
        };
        std::thread one(release), other(release);
        go.release();
        one.join();
        other.join();
        EXPECT_EQ(released, 1);
    }
}

TEST_F(TicketTest, ExceptionsBecomeResults) {
    const auto out_of_memory = []() -> int32_t { throw std::bad_alloc(); };
    const auto other = []() -> int32_t { throw 5; };
    EXPECT_EQ(Started(out_of_memory).end(), TANVORO_RESULT_OUT_OF_MEMORY);
    EXPECT_EQ(Started(other).end(), TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(run(out_of_memory), TANVORO_RESULT_OUT_OF_MEMORY);
    EXPECT_EQ(run(other), TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(nb_current_ticket(), -1);
}

TEST_F(TicketTest, CancelsReachNestedCalls) {
    struct Waiting {
        std::binary_semaphore ready{0}, woken{0};
    } waiting;
    const auto remote_call = [&] { // waits as a remote call does
        const CancelHook hook(
            nb_current_ticket(), [](void *state) { static_cast<Waiting *>(state)->woken.release(); }, &waiting);
        waiting.ready.release();
        waiting.woken.acquire();
        return nb_is_canceled(nullptr) ? -103 : 0;
    };
    std::atomic<bool> cleaned{false};
    const auto body = [&] {
        const TanvoroNBTicket canceled = {nb_current_ticket(), nullptr};
        const int32_t result = run([&] { return run(remote_call); });
        // It is canceled now. What it calls to clean up must not be cut off, but must not wait for ever either.
        run([&] {
            bool woken = false;
            const auto wake = [](void *state) { *static_cast<bool *>(state) = true; };
            {
                const CancelHook call(nb_current_ticket(), wake, &woken), without_ticket(-1, wake, &woken);
                TanvoroNBTicket again = canceled;
                nb_cancel(&again);
            }
            cleaned = !woken && nb_is_canceled(nullptr) && until_canceled() == 0;
            return 0;
        });
        bool told = false; // a call on the canceled ticket itself does not begin
        const CancelHook own(
            nb_current_ticket(), [](void *state) { *static_cast<bool *>(state) = true; }, &told);
        EXPECT_TRUE(told);
        return result;
    };
    Started call(body);
    waiting.ready.acquire();
    EXPECT_EQ(call.cancel_and_end(), -103);
    EXPECT_TRUE(cleaned);

    // A message callback works for its subscription, on another thread.
    Started subscription(until_canceled);
    std::thread messages([&] {
        const TicketScope scope(subscription.ticket.ticket_id);
        EXPECT_EQ(run(remote_call), -103);
    });
    waiting.ready.acquire();
    nb_cancel(&subscription.ticket);
    messages.join();
    subscription.end();
}

TEST_F(TicketTest, CancelsMeetHooksAtAnyMoment) {
    for (int i = 0; i < 2000; ++i) {
        std::atomic<int> woken{0};
        const auto body = [&] {
            run([&] {
                for (int k = 0; k < 5 && !nb_is_canceled(nullptr); ++k)
                    const CancelHook hook(
                        nb_current_ticket(), [](void *state) { ++*static_cast<std::atomic<int> *>(state); },
                        &woken);
                return 0;
            });
            return until_canceled();
        };
        Started call(body);
        EXPECT_EQ(call.cancel_and_end(), 0);
        EXPECT_LE(woken, 1);
    }
}

// Before the first test that controls the clock: from then on every thread that waits looks at it all the time.
TEST_F(TicketTest, AThousandTicketsInFlight) {
    TanvoroServerHandle server{};
    std::vector<Started> calls;
    calls.reserve(1000);
    for (int i = 0; i < 1000; ++i) calls.emplace_back(until_canceled, &server);
    EXPECT_EQ(nb_server_handle_in_use(&server, 1), 999);
    for (Started &call : calls) nb_cancel(&call.ticket);
    for (Started &call : calls) EXPECT_EQ(call.end(), 0);
    EXPECT_EQ(nb_server_handle_in_use(&server, 1), 0);
}

TEST_F(TicketTest, WaitsForAnInnerCallACancelOrATime) {
    clock_set_speed(1000);
    const auto result = [] { return 8; };
    Started outer(until_canceled), inner(until_canceled), done(result);
    const auto wait = [&](TanvoroNBTicket *ticket, int32_t seconds) {
        return nb_wait_on_nbt_or_cancel_or_timeout(ticket, &outer.ticket, seconds);
    };
    EXPECT_EQ(wait(&done.ticket, 0), 8);
    EXPECT_EQ(wait(&inner.ticket, 3), TANVORO_RESULT_TIMEOUT);
    std::thread cancel([&] { nb_cancel(&outer.ticket); });
    EXPECT_EQ(wait(&inner.ticket, 0), TANVORO_RESULT_CANCELED);
    cancel.join();
    EXPECT_EQ(wait(&inner.ticket, 0), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(wait(&done.ticket, 0), 8);
    for (Started *call : {&outer, &inner, &done}) call->cancel_and_end();
    clock_set_speed(1);
}

TEST_F(TicketTest, IdleThreadsAreReusedAndEndAfterAWhile) {
    const auto threads = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
    const auto settle = [&] { // the clock runs so fast that a while is soon over
        clock_set_speed(10'000);
        while (threads() > 2) std::this_thread::yield(); // this one, and one of a sanitizer's
        clock_set_speed(1);
    };
    settle();
    for (int i = 0; i < 200; ++i) Started(nothing).end();
    EXPECT_LT(threads(), 20);
    settle();
}

TEST_F(TicketTest, IdsWrapAroundAndSkipLiveOnes) {
    nb_set_next_id(INT32_MAX);
    Started last(until_canceled), first(until_canceled);
    EXPECT_EQ(last.ticket.ticket_id, INT32_MAX);
    EXPECT_EQ(first.ticket.ticket_id, 1); // 0 stands in records that were only zeroed
    nb_set_next_id(INT32_MAX);
    Started next(until_canceled);
    EXPECT_EQ(next.ticket.ticket_id, 2);
    for (Started *call : {&last, &first, &next}) call->cancel_and_end();
}

TEST_F(TicketTest, SynchronousCallsAllocateNothing) {
    const auto call = [] {
        return run([] {
            const CancelHook hook(
                nb_current_ticket(), [](void *) {}, nullptr);
            return run([] { return 1; });
        });
    };
    call();
    const int before = allocations;
    for (int i = 0; i < 1000; ++i) call();
    EXPECT_EQ(allocations, before);
}

TEST_F(TicketTest, PlainThreads) {
    std::atomic<int> ticket{0};
    nb_thread *thread = nullptr;
    const auto body = [&] {
        const auto entry = [](void *state) { *static_cast<std::atomic<int> *>(state) = nb_current_ticket(); };
        EXPECT_EQ(nb_spawn_thread2(&thread, entry, &ticket), 0);
        nb_wait_thread(thread);
        return 0;
    };
    Started(body).end();
    EXPECT_EQ(ticket, -1);
}

/// Threads that never stop making calls.
void make_noise(void (*call)()) {
    for (int i = 0; i < 4; ++i)
        std::thread([call] {
            for (;;) call();
        }).detach();
}

TEST_F(TicketTest, AProgramMayEndAtAnyTime) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto end = [] {
        make_noise([] { run(nothing); });
        make_noise([] { Started(nothing).end(); });
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        std::exit(3);
    };
    for (int i = 0; i < 5; ++i) EXPECT_EXIT(end(), testing::ExitedWithCode(3), "");
}

TEST_F(TicketTest, AChildMadeByForkBeginsAnew) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
    GTEST_SKIP() << "the sanitizers' own locks do not survive a fork among threads";
#endif
    make_noise([] { run(nothing); });
    Started inherited(until_canceled);
    for (int i = 0; i < 20; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(20);
            const auto work = [] { return 4; };
            const bool good = nb_destroy(&inherited.ticket) != 0 && run(work) == 4 && Started(work).end() == 4;
            _exit(good ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        ASSERT_EQ(status, 0);
    }
    inherited.cancel_and_end();
}

} // namespace
} // namespace tanvoro
