// What a program gets from a call that it has canceled, and what stays on the server.
#include "kit.h"
#include "platform/clock.h"
#include "platform/handle.h"
#include "print_server/ft.h"
#include "tables/ft.h"

using namespace tanvoro;

namespace {

// Each test runs against a server of its own. The connection is declared after the server, so it
// is made later and goes away first.
class CanceledCalls : public testing::Test {
protected:
    using Start = std::function<TanvoroResult(TanvoroNBTicket *ticket)>;

    /// Cancels a call while the server works for it, and lets the server answer then.
    TanvoroResult cancel(const char *procedure, Handler serve, const Start &start) {
        // The answer is held back until release(), so the cancel is sure to come before it. The
        // rule serves one call only.
        server.answer(procedure, {.serve = std::move(serve), .held = true, .times = 1});
        Ticket ticket;
        EXPECT_EQ(start(ticket), TANVORO_RESULT_OK);
        // A cancel that came sooner could stop the call before the server has made anything, and
        // there would be nothing to clean up.
        EXPECT_TRUE(server.wait_for_calls(procedure));
        EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
        // Has to come before the result is asked for, since the answer is what the canceled call
        // may still be waiting for.
        server.release();
        return ticket.result();
    }

    Server server;
    Connection connection{server};
};

TEST_F(CanceledCalls, LeaveNoSessionOpen) {
    TanvoroSessionHandle session;
    // Names of procedures as the server sees them, which can differ from the function called:
    // AUTH_openSession arrives as AUTH_login.
    const struct {
        const char *open, *close;
        Start start;
    } cases[] = {
        {"LP_openSession", "LP_closeSession",
         [&](TanvoroNBTicket *ticket) { return LP_openSession(connection, &session, ticket); }},
        {"AUTH_login", "AUTH_logout",
         [&](TanvoroNBTicket *ticket) { return AUTH_openSession(connection, &session, ticket); }},
        {"LOCL_openSession", "LOCL_closeSession",
         [&](TanvoroNBTicket *ticket) {
             return LOCL_openSession(connection, 0, "en_US", "UTF-8", &session, ticket);
         }},
        {"DL_openSession", "DL_cancel", // a job that nobody can end would spool for ever
         [&](TanvoroNBTicket *ticket) {
             return DL_openSession(connection, "print", "title", "user", &session, ticket);
         }},
    };
    for (const auto &[open, close, start] : cases) {
        SCOPED_TRACE(open);
        // The id starts as something other than 0, so that the check below shows that the library
        // has reset it.
        session = {-5, nullptr};
        EXPECT_EQ(cancel(open, outputs("handle", 4711), start), TANVORO_RESULT_CANCELED);
        EXPECT_EQ(session.session_id, 0);
        const auto closed = server.received(close);
        // Exactly one closing call, with the handle from the answer that came too late. The size
        // is asserted first because the next line reads the entry.
        ASSERT_EQ(closed.size(), 1u);
        EXPECT_EQ(closed.at(0).number(0), 4711);
    }

    // Nor one that the library opens for itself.
    server.answer("SERVER_getProductID", {.unknown = true});
    // With that procedure unknown to the server, the library turns to a file session of its own.
    // The cancel hits while that session is being opened, and the caller never learns of its
    // handle 4712.
    const auto ask = [&](TanvoroNBTicket *ticket) { return SERVER_getProductID(connection, nullptr, ticket); };
    EXPECT_EQ(cancel("FT_openSession", outputs("handle", 4712), ask), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(server.received("FT_closeSession").at(0).number(0), 4712);
}

TEST_F(CanceledCalls, CloseTheirSessionThoughTheLinkBreaks) {
    LastingConnection lasting(server);
    TanvoroSessionHandle session = {};
    const struct {
        const char *open, *close;
        Start start;
    } cases[] = {
        {"LP_openSession", "LP_closeSession",
         [&](TanvoroNBTicket *ticket) { return LP_openSession(lasting, &session, ticket); }},
        {"DL_openSession", "DL_cancel",
         [&](TanvoroNBTicket *ticket) {
             return DL_openSession(lasting, "print", "title", "user", &session, ticket);
         }},
    };
    const ShortSleeps sleeps;
    for (const auto &[open, close, start] : cases) {
        SCOPED_TRACE(open);
        // The link is cut once, at the first closing call. The call has to be made again on a new
        // link, hence two calls received below.
        server.answer(close, {.cut_before = true, .times = 1});
        EXPECT_EQ(cancel(open, outputs("handle", 4711), start), TANVORO_RESULT_CANCELED);
        EXPECT_EQ(server.received(close).size(), 2);
        // The next case would otherwise start while the connection is still being restored.
        EXPECT_TRUE(eventually([&] { return is_connected(lasting); }));
    }
}

TEST_F(CanceledCalls, LeaveNoSessionOfACallbackOpen) {
    Files &files = server.add<Files>();
    Session session(connection, FT_openSession, FT_closeSession);
    TanvoroNBTicket *ticket = nullptr;
    // The callback cancels the very call that it serves while a session of its own is open.
    // Closing that session must still work afterwards.
    Follower<TanvoroFTDriveEvent> drives([&](TanvoroFTDriveEvent &) {
        Session jobs(connection, JOBM_openSession, JOBM_closeSession);
        EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
        EXPECT_EQ(jobs.close(), TANVORO_RESULT_OK);
    });
    // The callback holds a reference to this variable, so it is set before follow() lets events
    // come.
    ticket = drives.ticket;
    drives.follow(FT_getDriveEvents, session);
    // A drive inserted before the server knows of the interest could go unreported.
    ASSERT_TRUE(server.wait_for_interest(message_drive));
    files.insert_drive("/zip0", TANVORO_FILE_IS_ZIP);
    drives.take(1);
}

TEST_F(CanceledCalls, LeaveNoTemporaryFolder) {
    Session files(connection, FT_openSession, FT_closeSession);
    char *name = nullptr;
    const auto start = [&](TanvoroNBTicket *ticket) { return FT_mktmpdir(files, &name, ticket); };
    // The server has made the folder although the call is canceled. The library has to remove it
    // by the name in the late answer, and gives the caller no name.
    EXPECT_EQ(cancel("FT_mktmpdir", outputs("dirName", "/tmp/one/"), start), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(name, nullptr);
    EXPECT_EQ(server.received("FT_rmrfdir").at(0).text("dirName"), "/tmp/one/");
}

TEST_F(CanceledCalls, HandOutNothingButWhatNobodyElseCouldTell) {
    // The text has arrived when the cancel comes, and its file is being left.
    server.answer("SERVER_getProductID", {.unknown = true});
    server.answer("FT_read", {.serve = outputs("buf", "A press")});
    char *product = nullptr;
    const auto ask = [&](TanvoroNBTicket *ticket) { return SERVER_getProductID(connection, &product, ticket); };
    // The cancel comes at the last step, when FT_read has already delivered "A press". The caller
    // still gets no text.
    EXPECT_EQ(cancel("FT_closeSession", {}, ask), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(product, nullptr);

    // So has the path, and the call fails without the next answer.
    Session jobs(connection, JOBM_openSession, JOBM_closeSession);
    Session files(connection, FT_openSession, FT_closeSession);
    // Only the question for the archive path gets a path; other attributes are answered with "no".
    const auto attribute = [](Call &call) {
        call.set("value", call.text("key") == "archive path" ? "/archive/menu" : "no");
        return 0;
    };
    server.answer("JOBM_getJobAttribute", {.serve = attribute});
    // The removal never gets an answer, so the canceled call has to end without one, though the
    // path is known by then.
    server.answer("FT_rmrfdir", {.silent = true});
    char *path = nullptr;
    Ticket ticket;
    EXPECT_EQ(JOBM_deleteArchivePath(jobs, files, "job 1", &path, nullptr, ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("FT_rmrfdir"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(path, nullptr);

    // Here the output is filled in spite of the cancel: the server has made the copy, and its id
    // stands in no other place the caller could look.
    char copy[TANVORO_JOB_ID_MAX] = "";
    const auto duplicate = [&](TanvoroNBTicket *ticket) { return JOBM_duplicateJob(jobs, "job 1", copy, ticket); };
    EXPECT_EQ(cancel("JOBM_duplicateJob", outputs("new_job_id", "job 2"), duplicate), TANVORO_RESULT_CANCELED);
    EXPECT_STREQ(copy, "job 2");
}

TEST_F(CanceledCalls, WaitNotLongForAServerThatDoesNotAnswer) {
    server.answer("LP_openSession", {.silent = true});
    TanvoroSessionHandle session = {};
    Ticket ticket;
    ASSERT_EQ(LP_openSession(connection, &session, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("LP_openSession"));
    // The clock runs a hundred times faster, so that the limit on waiting for the late answer is
    // soon reached.
    clock_set_speed(100);
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);

    // And not at all when nobody wants to know what the answer names.
    Session jobs(connection, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_duplicateJob", {.silent = true});
    // No buffer is given for the new id, so there is nothing the answer could still tell the
    // caller.
    Ticket copy;
    ASSERT_EQ(JOBM_duplicateJob(jobs, "job 1", nullptr, copy), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("JOBM_duplicateJob"));
    // With the clock standing still, a wait for a time limit would not end. That cancel() returns
    // shows that there is none.
    clock_set_speed(0);
    EXPECT_EQ(copy.cancel(), TANVORO_RESULT_CANCELED);
    // The tests that follow need the normal speed again.
    clock_set_speed(1);
}

} // namespace
