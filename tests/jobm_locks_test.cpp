// Lock flags, the contexts that hold them, their events, and ownership of the server.
#include "jobm_fixture.h"
#include "print_server/jobm_locks.h"

using namespace tanvoro;

namespace {

class JobLocksTest : public testing::Test {
protected:
    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    JobLocks &locks = server.add<JobLocks>(jobs);
    JobProgram program{server};
    Session &session = program.session;
};

std::string own_context(Session &session) {
    char *tag = nullptr;
    EXPECT_EQ(JOBM_getSessionContext(session, &tag, nullptr), TANVORO_RESULT_OK);
    return taken(tag);
}

TEST_F(JobLocksTest, ContextsOfTwoProgramsContendForAFlag) {
    const std::string job = jobs.add();
    JobProgram other(server);
    const std::string mine = own_context(session), theirs = own_context(other.session);
    char *tag = nullptr;
    EXPECT_EQ(JOBM_addLockContext(other.session, "second window", &tag, nullptr), TANVORO_RESULT_OK);
    const std::string window = taken(tag);

    const struct {
        decltype(&JOBM_testAndSetContextLock) change;
        std::string tag;
        bool force;
        TanvoroLockResult result;
        std::string former_holder, holder;
    } steps[] = {
        {JOBM_testAndSetContextLock, mine, false, TANVORO_LOCK_RESULT_OK, "(none)", mine},
        {JOBM_testAndSetContextLock, mine, false, TANVORO_LOCK_RESULT_ALREADY, mine, mine},
        {JOBM_testAndSetContextLock, theirs, false, TANVORO_LOCK_RESULT_LOCKOUT, mine, mine},
        {JOBM_clearContextLock, theirs, false, TANVORO_LOCK_RESULT_LOCKOUT, mine, mine},
        {JOBM_testAndSetContextLock, window, true, TANVORO_LOCK_RESULT_FORCED, mine, window},
        {JOBM_clearContextLock, mine, true, TANVORO_LOCK_RESULT_FORCED, window, ""},
        {JOBM_clearContextLock, mine, false, TANVORO_LOCK_RESULT_ALREADY, "(none)", ""},
        {JOBM_testAndSetContextLock, window, false, TANVORO_LOCK_RESULT_OK, "(none)", window},
    };
    for (const auto &[change, context, force, result, former_holder, holder] : steps) {
        TanvoroLockResult outcome = 9;
        char *former = nullptr;
        EXPECT_EQ(change(session, context.c_str(), job.c_str(), "edit", force, &outcome, &former, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(outcome, result);
        EXPECT_EQ(taken(former), former_holder);
        char **flags = nullptr, **tags = nullptr;
        int32_t count = 0;
        EXPECT_EQ(JOBM_readJobLockFlags(session, job.c_str(), &flags, &tags, &count, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(count ? std::string(flags[0]) + tags[0] : "", holder.empty() ? "" : "edit" + holder);
        freeStringList(flags, count);
        freeStringList(tags, count);
    }

    EXPECT_EQ(JOBM_testAndSetLockFlag(session, job.c_str(), "edit", nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(JOBM_removeLockContext(other.session, window.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_testAndSetLockFlag(other.session, job.c_str(), "edit", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_clearLockFlag(session, job.c_str(), "edit", nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(other.session.close(), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_testAndSetLockFlag(session, job.c_str(), "edit", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(locks.flags(job), (JobLocks::Flags{{"edit", mine}}));
    jobs.perform(TANVORO_JOBACTION_DELETE, job);
    EXPECT_TRUE(locks.flags(job).empty());
}

TEST_F(JobLocksTest, OneProgramOwnsTheServer) {
    JobProgram other(server);
    char *token = nullptr;
    EXPECT_EQ(JOBM_acquireOwnership(session, "first", &token, nullptr), TANVORO_RESULT_OK);
    EXPECT_NE(taken(std::exchange(token, nullptr)), "(none)");
    EXPECT_EQ(JOBM_acquireOwnership(other.session, "second", &token, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(JOBM_releaseOwnership(other.session, nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(locks.owner(), "first");
    EXPECT_EQ(session.close(), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_acquireOwnership(other.session, "second", &token, nullptr), TANVORO_RESULT_OK);
    EXPECT_NE(taken(token), "(none)");
    EXPECT_EQ(JOBM_releaseOwnership(other.session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(locks.owner(), "");
}

/// It had no time to close its session.
TEST_F(JobLocksTest, AProgramThatHasGoneKeepsNobodyOut) {
    {
        Connection gone(server);
        TanvoroSessionHandle holder{};
        ASSERT_EQ(JOBM_openSession(gone, &holder, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(JOBM_acquireOwnership(&holder, "first", nullptr, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(JOBM_testAndSetLockFlag(&holder, "", "edit", nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(JOBM_testAndSetLockFlag(session, "", "edit", nullptr), TANVORO_RESULT_BUSY);
    }
    ASSERT_TRUE(server.wait_for_connections(1));
    EXPECT_EQ(JOBM_acquireOwnership(session, "second", nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_testAndSetLockFlag(session, "", "edit", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(locks.flags(), (JobLocks::Flags{{"edit", own_context(session)}}));
}

TEST_F(JobLocksTest, GlobalFlagsAreFollowed) {
    Follower<TanvoroLockFlagEvent> follower;
    follower.follow(JOBM_getGlobalLockEvents, session);
    ASSERT_TRUE(server.wait_for_interest(message_lock_flag));
    EXPECT_EQ(JOBM_testAndSetLockFlag(session, "", "maintenance", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_clearLockFlag(session, "", "maintenance", nullptr), TANVORO_RESULT_OK);
    const std::string tag = own_context(session);
    const auto changes = follower.take(2);
    for (size_t i = 0; i < 2; i++) {
        EXPECT_STREQ(changes.at(i)->str_1, "maintenance");
        EXPECT_EQ(changes.at(i)->str_2, tag);
        EXPECT_EQ(changes.at(i)->bool_1, i == 0);
        EXPECT_EQ(changes.at(i)->server_handle, session->server_handle);
    }

    const struct {
        Message message;
        std::string event; // empty: none
    } cases[] = {
        {{message_lock_flag, 0, 7, 0, "a/b/c"}, "a|b/c|1"},
        {{message_lock_flag, 0, -1, 0, "/"}, "||1"},
        {{message_lock_flag, 0, 0, 0, {"a/b\0c", 5}}, "a|b|0"},
        {{message_lock_flag, 0, 0, 0, "no separator"}, ""},
        {{message_lock_flag, 0, 0, 0, {"a\0/b", 4}}, ""},
        {{message_lock_flag}, ""},
        {{message_deleted, 0, 0, 0, "a/b"}, ""},
    };
    for (const auto &[message, event] : cases) {
        for (const Message &sent : {message, Message{message_lock_flag, 0, 0, 0, "last/"}})
            server.send(server.received("JOBM_openSession").at(0).con_handle, sent);
        const auto events = follower.take(event.empty() ? 1 : 2);
        const auto &first = *events.at(0);
        if (event.empty())
            EXPECT_STREQ(first.str_1, "last");
        else
            EXPECT_EQ(std::string(first.str_1) + "|" + first.str_2 + "|" + std::to_string(first.bool_1), event);
    }
    EXPECT_EQ(follower.ticket.count(), 0) << "events are not counted";
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(JOBM_getGlobalLockEvents(session, nullptr, nullptr, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
}

} // namespace
