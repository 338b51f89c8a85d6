// The ticket functions, on calls of a function of the program's own.
#include "platform/clock.h"
#include "platform/ticket.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <latch>
#include <thread>

using namespace tanvoro;

namespace {

/// A call that runs until it is told to return.
class RunningCall {
public:
    explicit RunningCall(TanvoroResult result = TANVORO_RESULT_BUSY) : result_(result) {
        EXPECT_EQ(NB_spawn(
                      [](void *state) -> TanvoroResult {
                          auto &call = *static_cast<RunningCall *>(state);
                          call.end_.wait();
                          return call.result_;
                      },
                      this, &ticket),
                  TANVORO_RESULT_OK);
    }
    ~RunningCall() {
        end();
        if (ticket.ticket_id != -1) NB_destroy(&ticket);
    }
    void end() {
        if (!end_.try_wait()) end_.count_down();
    }

    TanvoroNBTicket ticket = {-1, nullptr};

private:
    const TanvoroResult result_;
    std::latch end_{1};
};

struct Progress {
    TanvoroResult answer;
    float percent = -1;
    int32_t count = -1;
    TanvoroResult result = -1;

    explicit Progress(TanvoroNBTicket &ticket) { answer = NB_checkTicket(&ticket, &percent, &count, &result); }
};

void ignore(char *) {}

TEST(TicketFunctions, RefuseWhatIsNoTicket) {
    using Call = TanvoroResult (*)(TanvoroNBTicket *);
    static float percent = 0;
    static int32_t number = 0;
    const Call calls[] = {
        [](TanvoroNBTicket *t) { return NB_checkTicket(t, &percent, &number, &number); },
        NB_block,
        [](TanvoroNBTicket *t) { return NB_blockAndCheck(t, &number); },
        [](TanvoroNBTicket *t) { return NB_waitForProgress(t, 1, 1); },
        [](TanvoroNBTicket *t) { return NB_updateProgress(t, 1, 1); },
        NB_cancel,
        NB_destroy,
        NB_abandon,
        NB_cancel_block_destroy,
        [](TanvoroNBTicket *t) { return NB_registerCallback(t, nullptr, ignore); },
        [](TanvoroNBTicket *t) { return NB_registerAuxCallback(t, nullptr, ignore); },
        [](TanvoroNBTicket *t) { return NB_registerProgressCallback(t, 1, 1, nullptr, ignore); },
    };
    TanvoroNBTicket empty, unknown = {0x7ffffff0, nullptr};
    EXPECT_EQ(NB_zero(&empty), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_zero(nullptr), TANVORO_RESULT_INVALID_HANDLE);
    for (const Call call : calls) {
        SCOPED_TRACE(&call - calls);
        EXPECT_EQ(call(nullptr), TANVORO_RESULT_INVALID_HANDLE);
        EXPECT_EQ(call(reinterpret_cast<TanvoroNBTicket *>(64)), TANVORO_RESULT_INVALID_HANDLE);
        EXPECT_EQ(call(&empty), TANVORO_RESULT_BAD_PARAM);
        EXPECT_EQ(call(&unknown), TANVORO_RESULT_BAD_PARAM);
    }
    EXPECT_EQ(number, 0);
    EXPECT_EQ(unknown.ticket_id, 0x7ffffff0);

    static bool called = false;
    const auto work = [](void *) -> TanvoroResult { return called = true; };
    EXPECT_EQ(NB_spawn(work, nullptr, reinterpret_cast<TanvoroNBTicket *>(64)), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_FALSE(called);
}

TEST(TicketFunctions, FollowACallToItsResult) {
    RunningCall call;
    EXPECT_EQ(Progress(call.ticket).answer, TANVORO_RESULT_OK);
    EXPECT_EQ(Progress(call.ticket).result, TANVORO_RESULT_PENDING);
    EXPECT_EQ(NB_checkTicket(&call.ticket, nullptr, nullptr, nullptr), TANVORO_RESULT_OK);

    call.end();
    TanvoroResult result = TANVORO_RESULT_OK;
    EXPECT_EQ(NB_blockAndCheck(&call.ticket, &result), TANVORO_RESULT_OK);
    EXPECT_EQ(result, TANVORO_RESULT_BUSY);
    EXPECT_EQ(NB_blockAndCheck(&call.ticket, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(Progress(call.ticket).percent, 100);

    EXPECT_EQ(NB_destroy(&call.ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(call.ticket.ticket_id, -1);
    EXPECT_EQ(NB_destroy(&call.ticket), TANVORO_RESULT_BAD_PARAM);
}

TEST(TicketFunctions, SpawnWithoutATicketReturnsTheResult) {
    const auto work = [](void *state) -> TanvoroResult { return *static_cast<int *>(state); };
    int result = TANVORO_RESULT_DISK_FULL;
    EXPECT_EQ(NB_spawn(work, &result, nullptr), TANVORO_RESULT_DISK_FULL);
    EXPECT_EQ(NB_spawn(nullptr, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    const auto elsewhere = [](void *thread) -> TanvoroResult {
        return *static_cast<std::thread::id *>(thread) != std::this_thread::get_id();
    };
    std::thread::id here = std::this_thread::get_id();
    EXPECT_EQ(NB_spawn(elsewhere, &here, nullptr), 1) << "on a thread of its own";
    const auto failing = [](void *) -> TanvoroResult { throw std::bad_alloc(); };
    EXPECT_EQ(NB_spawn(failing, nullptr, nullptr), TANVORO_RESULT_OUT_OF_MEMORY);
}

TEST(TicketFunctions, ProgressNeverFalls) {
    RunningCall call;
    const struct {
        float percent;
        int32_t count;
        float percent_then;
        int32_t count_then;
    } steps[] = {{40, 5, 40, 5}, {50, 3, 50, 5}, {45, 7, 50, 7}, {30, 1, 50, 7}, {NAN, -1, 50, 7}};
    for (const auto &[percent, count, percent_then, count_then] : steps) {
        EXPECT_EQ(NB_updateProgress(&call.ticket, percent, count), TANVORO_RESULT_OK);
        EXPECT_EQ(Progress(call.ticket).percent, percent_then);
        EXPECT_EQ(Progress(call.ticket).count, count_then);
    }
    NB_cancel(&call.ticket);
    EXPECT_EQ(NB_updateProgress(&call.ticket, 60, 0), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(NB_updateProgress(&call.ticket, 10, 0), TANVORO_RESULT_OK); // raises nothing
}

TEST(TicketFunctions, ACancelDoesNotChangeASpawnedFunctionsResult) {
    RunningCall call;
    EXPECT_EQ(NB_cancel(&call.ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_waitForProgress(&call.ticket, 0, 1), TANVORO_RESULT_BAD_PARAM);
    call.end();
    TanvoroResult result = TANVORO_RESULT_OK;
    NB_blockAndCheck(&call.ticket, &result);
    EXPECT_EQ(result, TANVORO_RESULT_BUSY);
    EXPECT_EQ(NB_cancel_block_destroy(&call.ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(call.ticket.ticket_id, -1);
}

TEST(TicketFunctions, CallbacksTellOfProgressAndTheEnd) {
    static std::atomic<int> ends, steps;
    ends = steps = 0;
    const auto count = [](char *counter) { ++*reinterpret_cast<std::atomic<int> *>(counter); };
    RunningCall call;
    EXPECT_EQ(NB_registerCallback(&call.ticket, reinterpret_cast<char *>(&ends), count), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_registerAuxCallback(&call.ticket, reinterpret_cast<char *>(&ends), count), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_registerProgressCallback(&call.ticket, 10, 0, reinterpret_cast<char *>(&steps), count),
              TANVORO_RESULT_OK);
    NB_updateProgress(&call.ticket, 5, 0);
    NB_updateProgress(&call.ticket, 15, 0);
    EXPECT_EQ(ends, 0);
    call.end();
    NB_destroy(&call.ticket);
    EXPECT_EQ(ends, 2);

    RunningCall other;
    NB_registerCallback(&other.ticket, reinterpret_cast<char *>(&ends), count);
    EXPECT_EQ(NB_registerCallback(&other.ticket, nullptr, nullptr), TANVORO_RESULT_OK) << "takes it back";
    other.end();
    NB_destroy(&other.ticket);
    EXPECT_EQ(ends, 2);
    EXPECT_EQ(steps, 2); // one step, and the end
}

TEST(TicketFunctions, ATicketInUseStartsNoOtherCall) {
    RunningCall call;
    TanvoroServerHandle server = {};
    call.ticket.server_handle = &server;
    const auto work = [](void *) -> TanvoroResult { return TANVORO_RESULT_OK; };
    EXPECT_EQ(NB_spawn(work, nullptr, &call.ticket), TANVORO_RESULT_CANNOT_REUSE_NBTICKET);
    EXPECT_EQ(call.ticket.server_handle, &server);
    call.ticket.server_handle = nullptr;
}

TEST(TicketFunctions, AnAbandonedCallGoesOn) {
    static std::latch abandoned(1), ended(1);
    const auto work = [](void *) -> TanvoroResult {
        abandoned.wait();
        ended.count_down();
        return TANVORO_RESULT_OK;
    };
    TanvoroNBTicket ticket;
    ASSERT_EQ(NB_spawn(work, nullptr, &ticket), TANVORO_RESULT_OK);
    const int32_t id = ticket.ticket_id;
    EXPECT_EQ(NB_abandon(&ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.ticket_id, id);
    abandoned.count_down();
    ended.wait();
}

} // namespace
