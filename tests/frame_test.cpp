// The call frame around remote calls: its checks, the way to the server and back, tickets, and the repeats on a
// connection that comes back by itself.
#include "platform/ticket.h"
#include "print_server/ft.h"
#include "test_calls.h"
#include "wire.h"

#include <algorithm>
#include <string>
#include <thread>

using namespace tanvoro;

namespace {

using Text = BlockOwner<char>;

template <class T>
T *garbage() {
    return reinterpret_cast<T *>(64);
}

/// Stops the library's clock for a test that walks through the pauses.
class StoppedClock {
public:
    StoppedClock() { clock_set_speed(0); }
    ~StoppedClock() { clock_set_speed(1); }

    void wait_for_pause() const {
        while (clock_sleepers() == 0) std::this_thread::yield();
    }
    /// Lets the pause between two attempts pass.
    void pass_pause() const {
        wait_for_pause();
        clock_advance(Milliseconds(2001)); // it always takes a little longer
    }
};

class Frame : public testing::Test {
protected:
    Frame() { server.forget(); }

    /// Reads an attribute of a job.
    TanvoroResult read(std::string *value = nullptr, const char *key = "status") {
        char *text = nullptr;
        const TanvoroResult result = JOBM_getJobAttribute(&connection.session, "job 7", key, &text, nullptr);
        const Text owner(text);
        if (value) *value = text ? text : "";
        return result;
    }

    TanvoroResult wait_for(TanvoroNBTicket &ticket) {
        TanvoroResult result = TANVORO_RESULT_PENDING;
        EXPECT_EQ(NB_blockAndCheck(&ticket, &result), TANVORO_RESULT_OK);
        EXPECT_EQ(NB_destroy(&ticket), TANVORO_RESULT_OK);
        return result;
    }

    Server server;
    PlainConnection connection{server};
    TanvoroServerHandle &handle = connection.handle;
    TanvoroSessionHandle &session = connection.session;
};

TEST_F(Frame, EveryRemoteFunctionRefusesWhatIsNoHandle) {
    TanvoroServerHandle foreign = handle; // a copy: its `self` points elsewhere
    const TanvoroSessionHandle sessions[] = {{1, nullptr}, {1, &foreign}, {1, garbage<TanvoroServerHandle>()}};
    int calls = 0;
    for (const ExportedCall &exported : exported_calls()) {
        if (!exported.remote) continue;
        SCOPED_TRACE(exported.name);
        std::vector<Slot> arguments(exported.parameters.size());
        const auto refused = [&](const void *first) {
            arguments[0] = slot(first);
            const TanvoroResult result = exported.call(arguments.data()).i32;
            EXPECT_EQ(exported.procedure->answer == Answer::None ? TANVORO_RESULT_INVALID_HANDLE : result,
                      TANVORO_RESULT_INVALID_HANDLE);
            calls++;
        };
        refused(nullptr);
        refused(garbage<void>());
        if (exported.parameters[0].type == Type::Session)
            for (const TanvoroSessionHandle &bad : sessions) refused(&bad);
        else
            refused(&foreign);

        arguments.back() = slot(garbage<TanvoroNBTicket>());
        refused(exported.parameters[0].type == Type::Session ? static_cast<void *>(&session) : &handle);
        arguments.back() = {};
    }
    EXPECT_GT(calls, 1000);
    EXPECT_TRUE(server.received().empty());

    std::string heard;
    tanvoro_setTraceHook([](char *text, void *state) { *static_cast<std::string *>(state) += text; }, &heard);
    connection.extension.copy_nb_input_buffers = 2;
    EXPECT_EQ(read(), TANVORO_RESULT_INVALID_HANDLE);
    tanvoro_setTraceHook(nullptr, nullptr);
    EXPECT_EQ(heard, "ERROR: uninitialized field in tshx, when calling JOBM_getJobAttribute\n");
}

TEST_F(Frame, FunctionsThatWorkWithoutAConnectionTakeNoHandle) {
    EXPECT_EQ(INIT_copyNBInputBuffers(nullptr, 1), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_forceDisconnect(nullptr), TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(INIT_setClientVersion(nullptr, "key", "1", nullptr), TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(INIT_waitForEventChannelInit2(nullptr, 1, nullptr), TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(INIT_setTimeout(nullptr, 1, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(INIT_disconnect(nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);

    char text[] = "status";
    TanvoroValue *copy = nullptr, value = {};
    value.value = text;
    EXPECT_EQ(ATTR_copyValue(nullptr, &copy, &value, nullptr), TANVORO_RESULT_OK);
    ASSERT_TRUE(copy);
    EXPECT_STREQ(copy->value, "status");
    EXPECT_EQ(ATTR_freeValue(nullptr, copy, nullptr), TANVORO_RESULT_OK);
}

TEST_F(Frame, GivesWhatTheServerAnswers) {
    server.answer("JOBM_getJobAttribute", {.serve = outputs("value", "done printing")});
    std::string value;
    EXPECT_EQ(read(&value), TANVORO_RESULT_OK);
    EXPECT_EQ(value, "done printing");
    EXPECT_STREQ(handle.progress_label, "JOBM_getJobAttribute");
    const ReceivedCall call = std::move(server.received("JOBM_getJobAttribute").at(0));
    EXPECT_EQ(call.number("session"), session.session_id);
    EXPECT_EQ(call.text("job_id"), "job 7");
    EXPECT_FALSE(call.sealed);

    const struct {
        ScriptedAnswer answer;
        TanvoroResult result;
    } cases[] = {
        {{.result = TANVORO_RESULT_JOB_NOT_FOUND}, TANVORO_RESULT_JOB_NOT_FOUND},
        {{.reply = "no reply that fits"}, TANVORO_RESULT_PROTOCOL_ERROR},
        {{.reply = ""}, TANVORO_RESULT_PROTOCOL_ERROR},
        {{.unknown = true}, TANVORO_RESULT_FUNCTION_NOT_AVAILABLE},
        {{.cut_before = true}, TANVORO_RESULT_CONNECTION_FAILED},
    };
    for (const auto &[answer, result] : cases) {
        server.answer("JOBM_getJobAttribute", answer);
        EXPECT_EQ(read(&value), result);
        EXPECT_EQ(value, "");
    }
}

TEST_F(Frame, WithoutAConnectionNothingIsCalled) {
    connection.extension.fubar = 1;
    TanvoroNBTicket ticket = {77, &handle};
    EXPECT_EQ(read(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(JOBM_closeSession(&session, &ticket), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(ticket.ticket_id, 77);
    EXPECT_EQ(ticket.server_handle, nullptr);
    int32_t major = -5, minor = -5;
    JOBM_query_api_version(&handle, &major, &minor, nullptr);
    EXPECT_EQ(major, -5);
    EXPECT_TRUE(server.received().empty());
}

TEST_F(Frame, MissingInputs) {
    EXPECT_EQ(read(nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(server.received().at(0).has("key"));
    server.forget();

    const auto defaults = [&](int32_t count) {
        return ATTR_getMultipleDefaults(&session, 0, nullptr, nullptr, count, nullptr, nullptr);
    };
    EXPECT_EQ(defaults(2), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(defaults(-1), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_getJobList(&session, 0, 3, nullptr, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_TRUE(server.received().empty());
    server.answer("ATTR_getMultipleDefaults", {.result = TANVORO_RESULT_OK});
    EXPECT_EQ(defaults(0), TANVORO_RESULT_OK);
}

TEST_F(Frame, FingerprintsAreThoseOfTheConnection) {
    EXPECT_EQ(read(), TANVORO_RESULT_OK);
    connection.fetch_fingerprints();
    EXPECT_EQ(read(), TANVORO_RESULT_OK);
    const auto calls = server.received("JOBM_getJobAttribute");
    EXPECT_EQ(calls.at(0).fingerprint, find_procedure("JOBM_getJobAttribute")->second_fingerprint);
    EXPECT_EQ(calls.at(1).fingerprint, "match");

    // An old server makes the function fail on its own connection only.
    Server old;
    old.fingerprint("JOBM_getJobAttribute", "00000000000000000000000000000000");
    old.fingerprint("JOBM_query_api_version", "00000000000000000000000000000000");
    PlainConnection other(old);
    other.fetch_fingerprints();
    char *value = nullptr;
    EXPECT_EQ(JOBM_getJobAttribute(&other.session, "job 7", "status", &value, nullptr),
              TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE);
    int32_t major = 0, minor = 0;
    JOBM_query_api_version(&other.handle, &major, &minor, nullptr);
    EXPECT_TRUE(old.received("JOBM_getJobAttribute").empty());
    EXPECT_EQ(old.received("JOBM_query_api_version").size(), 1u);
    EXPECT_EQ(read(), TANVORO_RESULT_OK);
}

TEST_F(Frame, SessionsAreOpenedWithTheHandlesCredentials) {
    server.accounts.add("operator", "secret");
    PlainConnection operators(server, "operator", "secret");
    server.forget();
    TanvoroSessionHandle opened = {};
    EXPECT_EQ(JOBM_openSession(&operators.handle, &opened, nullptr), TANVORO_RESULT_OK);
    EXPECT_GT(opened.session_id, 0);
    EXPECT_EQ(opened.server_handle, &operators.handle);
    const auto calls = server.received("JOBM_openSession");
    EXPECT_EQ(calls.at(0).text("username"), "operator");
    EXPECT_EQ(calls.at(0).text("password"), "secret");
    EXPECT_TRUE(calls.at(0).sealed);

    EXPECT_EQ(JOBM_openSession(&operators.handle, nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    TanvoroNBTicket ticket;
    EXPECT_EQ(JOBM_openSession(&handle, &opened, &ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(opened.server_handle, &handle);
}

TEST_F(Frame, ACallOnATicketLeavesItsCallerAtOnce) {
    server.answer("JOBM_getJobAttribute", {.serve = outputs("value", "late"), .held = true});
    TanvoroNBTicket ticket;
    char *value = nullptr;
    ASSERT_EQ(JOBM_getJobAttribute(&session, "job 7", "status", &value, &ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.server_handle, &handle);
    EXPECT_EQ(nb_server_handle_in_use(&handle, 0), 1);
    ASSERT_TRUE(server.wait_for_calls("JOBM_getJobAttribute"));
    server.release();
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_OK);
    const Text owner(value);
    EXPECT_STREQ(value, "late");
}

TEST_F(Frame, ADedicatedThreadCannotBeCanceled) {
    server.answer("JOBM_closeSession", {.held = true});
    TanvoroNBTicket remote, own;
    handle.dedicated_thread = 1;
    ASSERT_EQ(JOBM_closeSession(&session, &remote), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("JOBM_closeSession"));
    EXPECT_EQ(NB_cancel(&remote), TANVORO_RESULT_BUSY);
    server.release();
    EXPECT_EQ(wait_for(remote), TANVORO_RESULT_OK);

    // What the library does itself can always be ended.
    ASSERT_EQ(ATTR_getEventsEx(
                  &handle, [](TanvoroAttrEvent *, void *) {}, nullptr, &own),
              TANVORO_RESULT_OK);
    EXPECT_EQ(NB_cancel(&own), TANVORO_RESULT_OK);
    wait_for(own);
}

TEST_F(Frame, WhatTidiesUpAfterACancelWaitsNotLong) {
    server.answer("JOBM_closeSession", {.silent = true});
    const auto work = [](void *session) -> TanvoroResult {
        for (int i = 0; i < 3; i++) JOBM_closeSession(static_cast<TanvoroSessionHandle *>(session), nullptr);
        return TANVORO_RESULT_OK;
    };
    TanvoroNBTicket ticket = {-1, nullptr};
    ASSERT_EQ(NB_spawn(work, &session, &ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("JOBM_closeSession"));
    clock_set_speed(100);
    EXPECT_EQ(NB_cancel(&ticket), TANVORO_RESULT_OK);
    wait_for(ticket);
    clock_set_speed(1);
    EXPECT_EQ(server.received("JOBM_closeSession").size(), 3u);
}

TEST_F(Frame, InProcessCallsGoToTheServersOwnFunction) {
    const auto implementation = [](const Procedure &procedure, const Slot *arguments) -> int32_t {
        EXPECT_STREQ(procedure.name, "JOBM_getNumJobs");
        *argument<int32_t *>(arguments[1]) = 12;
        return TANVORO_RESULT_OK;
    };
    trpc_lpc_register("trpc_actual_JOBM_getNumJobs", implementation);
    handle.use_lpc = 1;
    int32_t number = 0;
    EXPECT_EQ(JOBM_getNumJobs(&session, &number, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(number, 12);
    EXPECT_EQ(JOBM_closeSession(&session, nullptr), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_TRUE(server.received().empty());
    TanvoroNBTicket ticket; // with a ticket the call goes over the wire
    EXPECT_EQ(JOBM_getNumJobs(&session, &number, &ticket), TANVORO_RESULT_OK);
    wait_for(ticket);
    EXPECT_EQ(server.received("JOBM_getNumJobs").size(), 1u);
    trpc_lpc_register("trpc_actual_JOBM_getNumJobs", nullptr);
}

// ---- Connections that come back by themselves

class Reconnecting : public Frame {
protected:
    Reconnecting() { connection.extension.auto_reconnect_ticket = &connect_ticket; }

    TanvoroNBTicket connect_ticket = {-1, nullptr};
    StoppedClock clock;
    TanvoroNBTicket ticket = {-1, nullptr};
};

TEST_F(Reconnecting, CallsRepeatUntilTheTimeLimitHasPassed) {
    handle.timeout_seconds = 4;
    server.answer("JOBM_closeSession", {.result = TANVORO_RESULT_CONNECTION_FAILED});
    ASSERT_EQ(JOBM_closeSession(&session, &ticket), TANVORO_RESULT_OK);
    for (int calls = 1; calls <= 3; calls++) {
        ASSERT_TRUE(server.wait_for_calls("JOBM_closeSession", calls));
        clock.pass_pause();
    }
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.received("JOBM_closeSession").size(), 4u);
}

TEST_F(Reconnecting, RepeatsStartFromTheCallersInputs) {
    connection.extension.copy_nb_input_buffers = 1;
    server.answer("JOBM_getJobList", {.result = TANVORO_RESULT_CONNECTION_FAILED, .times = 1}); // with a count of 0
    server.answer("JOBM_getJobList", {.cut_before = true, .times = 1});
    char ids[3][TANVORO_JOB_ID_MAX] = {};
    char *list[] = {ids[0], ids[1], ids[2]};
    int32_t number = 3;
    ASSERT_EQ(JOBM_getJobList(&session, 0, 3, list, &number, &ticket), TANVORO_RESULT_OK);
    clock.pass_pause();
    ASSERT_TRUE(server.wait_for_calls("JOBM_getJobList", 2));
    clock.wait_for_pause();
    connection.reconnect();
    clock.pass_pause();
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_OK);
    const auto calls = server.received("JOBM_getJobList");
    ASSERT_EQ(calls.size(), 3u);
    for (const ReceivedCall &call : calls) EXPECT_EQ(call.number("num_jobs"), 3);
}

TEST_F(Reconnecting, InputsCanBeCopiedForACallOnATicket) {
    connection.extension.copy_nb_input_buffers = 1;
    server.answer("JOBM_getJobAttribute", {.cut_before = true, .times = 1});
    char key[] = "status";
    char *value = nullptr;
    ASSERT_EQ(JOBM_getJobAttribute(&session, "job 7", key, &value, &ticket), TANVORO_RESULT_OK);
    std::ranges::fill(key, 'x');
    clock.wait_for_pause();
    connection.reconnect();
    clock.pass_pause();
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_OK);
    tanvoro_free(value);
    EXPECT_EQ(server.received("JOBM_getJobAttribute").at(1).text("key"), "status");
}

TEST_F(Reconnecting, ACancelEndsTheRepeats) {
    server.answer("DEV_getNumDevices", {.cut_before = true});
    int32_t devices = 0;
    ASSERT_EQ(DEV_getNumDevices(&handle, &devices, &ticket), TANVORO_RESULT_OK);
    clock.wait_for_pause();
    EXPECT_EQ(NB_cancel(&ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_CANCELED); // though the clock stands
    EXPECT_EQ(devices, TANVORO_RESULT_CANCELED);
}

TEST_F(Reconnecting, AnAbandonedCallHasNothingToDoWithTheNextOneOfItsRecord) {
    server.answer("JOBM_closeSession", {.result = TANVORO_RESULT_CONNECTION_FAILED, .times = 2});
    ASSERT_EQ(JOBM_closeSession(&session, &ticket), TANVORO_RESULT_OK);
    clock.wait_for_pause();
    EXPECT_EQ(NB_abandon(&ticket), TANVORO_RESULT_OK);
    const auto work = [](void *) -> TanvoroResult { return TANVORO_RESULT_OK; };
    ASSERT_EQ(NB_spawn(work, nullptr, &ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_cancel(&ticket), TANVORO_RESULT_OK);
    clock_set_speed(1000);
    EXPECT_TRUE(server.wait_for_calls("JOBM_closeSession", 3));
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_OK);
    while (nb_server_handle_in_use(&handle, 0) > 0) std::this_thread::yield();
}

TEST_F(Reconnecting, ACancelReachesTheCallsThatACallMakes) {
    server.answer("JOBM_closeSession", {.result = TANVORO_RESULT_CONNECTION_FAILED});
    const auto work = [](void *session) {
        return JOBM_closeSession(static_cast<TanvoroSessionHandle *>(session), nullptr);
    };
    ASSERT_EQ(NB_spawn(work, &session, &ticket), TANVORO_RESULT_OK);
    clock.wait_for_pause();
    EXPECT_EQ(NB_cancel(&ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_CANCELED); // though the clock stands
}

TEST_F(Reconnecting, WhatMustNotBeDoneTwiceGoesOutOnce) {
    server.answer("ACCT_clearJobLog", {.cut_before = true});
    EXPECT_EQ(ACCT_clearJobLog(&session, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.received("ACCT_clearJobLog").size(), 1u);
}

TEST_F(Reconnecting, WorkThatIsSafeToRepeatBeginsAnewWithACallThatGoesOutOnce) {
    Files &files = server.add<Files>();
    Session session(&handle, FT_openSession, FT_closeSession);
    server.answer("FT_delete", {.cut_before = true, .times = 1});
    const LocalFolder folder;
    const std::string file = folder.file("a page");
    ASSERT_EQ(FT_putFile(session, file.c_str(), "/harddisk0/page", &ticket), TANVORO_RESULT_OK);
    clock.wait_for_pause();
    connection.reconnect();
    clock.pass_pause();
    EXPECT_EQ(wait_for(ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(files.content("/harddisk0/page").text(), "a page");
    EXPECT_EQ(server.received("FT_delete").size(), 2u);
}

} // namespace
