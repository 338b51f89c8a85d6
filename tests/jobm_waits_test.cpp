// Actions whose outcome the library waits for: the job that an action creates, the end of a rip, and a new rip of a
// job that has to be spooled first.
#include "jobm_fixture.h"
#include <tanvoro/blocking.h>

#include <latch>

using namespace tanvoro;

namespace {

class JobWaitsTest : public testing::Test {
protected:
    JobWaitsTest() { clock_set_speed(20); }
    ~JobWaitsTest() override { clock_set_speed(1); }

    /// Has the server carry out every action with success, and send these messages.
    void answer_actions(std::vector<Message> messages) {
        server.answer("JOBM_performAction", {.serve = [this, messages](Call &) {
                          for (const Message &message : messages) server.broadcast(message);
                          return 0;
                      }});
    }

    struct Found {
        TanvoroResult result;
        std::string id;
        bool operator==(const Found &) const = default;
    };
    Found act_and_find(TanvoroJobAction action, const std::string &job) {
        char id[TANVORO_JOB_ID_MAX] = "?";
        const TanvoroResult result =
            JOBM_performActionAndWaitForNewJobID(program.session, action, job.c_str(), id, nullptr);
        return {result, id};
    }
    Found rip(const std::string &job) {
        char id[TANVORO_JOB_ID_MAX] = "?";
        const TanvoroResult result = JOBM_ripJob(program.session, job.c_str(), id, nullptr);
        return {result, id};
    }

    Server server;
    Jobs &jobs = server.add<Jobs>(100ms);
    JobProgram program{server};
    Session &session = program.session;
};

Message change(const char *job, const std::string &key, const std::string &value) {
    return {.code = message_change, .data = job + ('\0' + key) + '\0' + value + '\0'};
}

TEST_F(JobWaitsTest, AnActionLeavesANewJobOrTheSame) {
    const std::string job = jobs.add({{"title", "A"}});
    for (const TanvoroJobAction action :
         {TANVORO_JOBACTION_RIP, TANVORO_JOBACTION_DUPLICATE, TANVORO_JOBACTION_PRINT_AND_HOLD}) {
        const Found found = act_and_find(action, job);
        EXPECT_EQ(found.result, TANVORO_RESULT_OK);
        EXPECT_EQ((*jobs.find(found.id))["original job ID"], job);
    }
    EXPECT_EQ(
        JOBM_performActionAndWaitForNewJobID(session, TANVORO_JOBACTION_DUPLICATE, job.c_str(), nullptr, nullptr),
        TANVORO_RESULT_OK);
    EXPECT_EQ(jobs.all().size(), 5u);
    EXPECT_EQ(act_and_find(TANVORO_JOBACTION_HOLD, job), (Found{TANVORO_RESULT_OK, job}));
    EXPECT_EQ(act_and_find(TANVORO_JOBACTION_DUPLICATE, "J"), (Found{TANVORO_RESULT_JOB_NOT_FOUND, ""}));

    const Found ripped = rip(job);
    EXPECT_EQ(ripped.result, TANVORO_RESULT_OK);
    EXPECT_EQ((*jobs.find(ripped.id))["original job ID"], job);
}

TEST_F(JobWaitsTest, ARipCanLeaveTheSameJob) {
    jobs.rip_into_new_jobs(false);
    JobProgram other(server);
    const std::string job = jobs.add();
    char id[TANVORO_JOB_ID_MAX];
    EXPECT_EQ(trpc_blocking_JOBM_ripJob(other.session, job.c_str(), id, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(id, job);
    EXPECT_EQ((*jobs.find(job))["status"], "done ripping");

    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_getJobAttribute", {.cut_before = true, .times = 1});
    EXPECT_EQ(JOBM_ripJob(own, job.c_str(), nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ((*jobs.find(job))["status"], "done ripping") << "the wait outlasts its connection";
}

/// The server queues it, and the job has its old status still.
TEST_F(JobWaitsTest, ARipMayBeginAfterItsAnswer) {
    clock_set_speed(2);
    jobs.rip_into_new_jobs(false);
    JobProgram program(server);
    const std::string job = jobs.add();
    std::atomic<int> begun{0};
    server.answer("JOBM_performAction", {.serve = [&](Call &) {
                      server.after(200ms, [&] {
                          jobs.perform(TANVORO_JOBACTION_RIP, job);
                          ++begun;
                      });
                      return 0;
                  }});
    for (const int rips : {1, 2}) {
        EXPECT_EQ(JOBM_ripJob(program.session, job.c_str(), nullptr, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(begun, rips);
        EXPECT_EQ((*jobs.find(job))["status"], "done ripping");
    }
    // An answer that was long under way tells how things stood when the server was asked.
    server.answer("JOBM_performAction", {.serve = [&](Call &) {
                      server.after(200ms, [&] { jobs.change(job, {{"status", "ripping"}}); });
                      server.after(4s, [&] { jobs.change(job, {{"status", "done ripping"}}); });
                      return 0;
                  }});
    server.answer("JOBM_getJobAttribute", {.delay = 2500ms, .times = 1});
    EXPECT_EQ(JOBM_ripJob(program.session, job.c_str(), nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ((*jobs.find(job))["status"], "done ripping");
}

TEST_F(JobWaitsTest, ARipThatDoesNotBeginHoldsNobodyUp) {
    clock_set_speed(2);
    jobs.rip_into_new_jobs(false);
    JobProgram program(server);
    server.answer("JOBM_performAction", {.result = TANVORO_RESULT_OK});
    const Moment start = clock_now();
    EXPECT_EQ(JOBM_ripJob(program.session, jobs.add().c_str(), nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_LT(clock_now() - start, 10s);
}

TEST_F(JobWaitsTest, EventsTellTheOutcome) {
    server.answer("JOBM_getJobAttribute", {.serve = [](Call &call) {
                      call.set("value", call.text("job_id") == "J" ? "0" : "3");
                      return 0;
                  }});
    const std::string longest(63, 'x');
    const Message deleted = {.code = message_deleted, .data = "J"};
    const struct {
        const char *job;
        std::vector<Message> messages;
        Found found;
    } cases[] = {
        {"J", {change("I", "pdl error", "bad"), change("K", "parent job ID", "J")}, {0, "K"}},
        {"H", // of another name, because the last message may still come while the next action is waited for
         {change("H", "pdl error", ""), change("H", "pdl error", "bad"), change("K", "parent job ID", "H")},
         {0, ""}},
        {"J", {change("J", "has been canceled?", "no"), change("J", "has been canceled?", "yes")}, {0, ""}},
        {"J", {change("J", "status", "ripping"), change("J", "status", "done printing")}, {0, "J"}},
        {"I", {change("I", "status", "done ripping"), change("K", "original job ID", "I")}, {0, "K"}},
        {"J", {deleted}, {TANVORO_RESULT_JOB_NOT_FOUND, ""}},
        {"J", {deleted, change("K", "original job ID", "J")}, {0, "K"}},
        {"J", {change(longest.c_str(), "original job ID", "J")}, {0, longest}},
        {"J", {change((longest + "x").c_str(), "original job ID", "J")}, {TANVORO_RESULT_PROTOCOL_ERROR, ""}},
    };
    for (const auto &test : cases) {
        answer_actions(test.messages);
        EXPECT_EQ(act_and_find(TANVORO_JOBACTION_PRINT_AND_HOLD, test.job), test.found)
            << test.messages.back().data;
    }
    // A job that fails is one whose rip has ended too.
    answer_actions({change("J", "pdl error", "bad"), change("J", "status", "ripping"),
                    change("J", "status", "done spooling")});
    EXPECT_EQ(rip("J"), (Found{TANVORO_RESULT_OK, ""}));
}

TEST_F(JobWaitsTest, AnIdThatFitsNoBufferIsRefusedBeforeTheAction) {
    const std::string id(TANVORO_JOB_ID_MAX, 'x');
    EXPECT_EQ(act_and_find(TANVORO_JOBACTION_HOLD, id).result, TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(rip(id).result, TANVORO_RESULT_BAD_PARAM);
    EXPECT_TRUE(server.received("JOBM_performAction").empty());
}

TEST_F(JobWaitsTest, ADeletedJobsSuccessorMayBeLate) {
    server.answer("JOBM_performAction", {.serve = [this](Call &) {
                      server.broadcast({.code = message_deleted, .data = "J"});
                      server.after(8s, [this] { server.broadcast(change("K", "original job ID", "J")); });
                      return 0;
                  }});
    EXPECT_EQ(act_and_find(TANVORO_JOBACTION_PRINT_AND_HOLD, "J"), (Found{TANVORO_RESULT_OK, "K"}));
}

// ---- Late news, and others who act on the same job

/// Has the events of a program's connection wait for a busy callback until the server has been asked to act.
class BusyCallback {
public:
    BusyCallback(Server &server, TanvoroSessionHandle *session)
        : follower_(session, false, [this](const TanvoroJobEvent &) { busy_.wait(); }) {
        follower_.wait_until_ready();
        server.forget();
        worker_ = std::thread([&] {
            server.wait_for_calls("JOBM_performAction");
            busy_.count_down();
        });
    }
    ~BusyCallback() { worker_.join(); }

private:
    std::latch busy_{1};
    JobFollower follower_;
    std::thread worker_;
};

TEST_F(JobWaitsTest, NewsFromBeforeAnActionIsNoOutcome) {
    const std::string job = jobs.add();
    const BusyCallback busy(server, session);
    const Found copy = act_and_find(TANVORO_JOBACTION_DUPLICATE, job);
    jobs.change(job, {{"has been canceled?", "yes"}});
    server.answer("JOBM_performAction", {.serve = [&](Call &) {
                      server.broadcast(change(copy.id.c_str(), "original job ID", job)); // a server can be late too
                      server.broadcast(change(job.c_str(), "has been canceled?", "yes"));
                      jobs.perform(TANVORO_JOBACTION_RIP, job);
                      return 0;
                  }});
    const Found ripped = rip(job);
    EXPECT_EQ(ripped.result, TANVORO_RESULT_OK);
    EXPECT_EQ(ripped.id, jobs.all().back()->id);
    EXPECT_NE(ripped.id, copy.id);
}

TEST_F(JobWaitsTest, NewsFromBeforeARipIsNotItsEnd) {
    jobs.rip_into_new_jobs(false);
    JobProgram program(server);
    const BusyCallback busy(server, program.session);
    const std::string job = jobs.add();
    char id[TANVORO_JOB_ID_MAX] = "";
    EXPECT_EQ(JOBM_ripJob(program.session, job.c_str(), id, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(id, job);
    EXPECT_EQ((*jobs.find(job))["status"], "done ripping");
}

TEST_F(JobWaitsTest, ACopyThatSomebodyElseMakesAtTheSameMomentIsNotTaken) {
    const std::string job = jobs.add();
    server.answer("JOBM_duplicateJob", {.serve = [&](Call &call) {
                      jobs.perform(TANVORO_JOBACTION_DUPLICATE, job); // for somebody else
                      call.set("new_job_id", jobs.perform(TANVORO_JOBACTION_DUPLICATE, job));
                      return 0;
                  }});
    const Found copy = act_and_find(TANVORO_JOBACTION_DUPLICATE, job);
    EXPECT_EQ(copy, (Found{TANVORO_RESULT_OK, jobs.all().back()->id}));

    server.answer("JOBM_duplicateJob", {.unknown = true}); // so the events tell
    const Found another = act_and_find(TANVORO_JOBACTION_DUPLICATE, job);
    EXPECT_EQ(another, (Found{TANVORO_RESULT_OK, jobs.all().back()->id}));

    server.fingerprint("JOBM_duplicateJob", std::string(32, '0')); // another version of it
    JobProgram newer(server);
    char id[TANVORO_JOB_ID_MAX] = "";
    EXPECT_EQ(
        JOBM_performActionAndWaitForNewJobID(newer.session, TANVORO_JOBACTION_DUPLICATE, job.c_str(), id, nullptr),
        TANVORO_RESULT_OK);
    EXPECT_EQ(id, jobs.all().back()->id);
}

TEST_F(JobWaitsTest, AJobCanFailAsItDidBefore) {
    const std::string job = jobs.add({{"pdl error", "bad"}});
    answer_actions({change(job.c_str(), "pdl error", "bad")});
    const Moment start = clock_now();
    EXPECT_EQ(rip(job), (Found{TANVORO_RESULT_OK, ""}));
    EXPECT_LT(clock_now() - start, 15s);
}

// ---- Recalls

TEST_F(JobWaitsTest, ARecalledJobIsRippedOnceItIsSpooled) {
    jobs.rip_into_new_jobs(false);
    const std::string job = jobs.add();
    jobs.perform(TANVORO_JOBACTION_PRINT, job);
    EXPECT_EQ(JOBM_recallAndRerip(session, job.c_str(), true, false, nullptr), TANVORO_RESULT_OK);
    const JobPointer ripped = jobs.find(job);
    EXPECT_EQ((*ripped)["status"], "waiting to rip");
    const auto &settings = ripped->attributes.at("post rip settings");
    EXPECT_FALSE(settings.value);
    EXPECT_STREQ(find_value(settings.nested.get(), "job release state"), "production");
    EXPECT_STREQ(find_value(settings.nested.get(), "queued for printing?"), "no");

    server.answer("JOBM_getJobAttribute", {.serve = outputs("value", "spooling")});
    server.forget();
    EXPECT_EQ(INIT_setTimeout(program.connection, 2, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_recallAndRerip(session, job.c_str(), true, true, nullptr), TANVORO_RESULT_TIMEOUT);
    EXPECT_EQ(server.received("JOBM_getJobAttribute").size(), 30u);
    EXPECT_EQ(server.received("JOBM_setJobAttributes").size(), 0u);
    std::vector<int64_t> actions;
    for (const ReceivedCall &call : server.received("JOBM_performAction")) actions.push_back(call.number("action"));
    EXPECT_EQ(actions, (std::vector<int64_t>{TANVORO_JOBACTION_PRESS_RECALL, TANVORO_JOBACTION_REMOVE_RASTER}));
}

TEST_F(JobWaitsTest, ARecalledJobThatHasGoneOrIsGivenUpIsNotRipped) {
    EXPECT_EQ(JOBM_recallAndRerip(session, "J", true, true, nullptr), TANVORO_RESULT_JOB_NOT_FOUND)
        << "without a time limit";

    const std::string job = jobs.add();
    server.answer("JOBM_getJobAttribute", {.result = TANVORO_RESULT_BUSY, .times = 50});
    EXPECT_EQ(JOBM_recallAndRerip(session, job.c_str(), false, false, nullptr), TANVORO_RESULT_OK)
        << "a busy server gets more than a moment";
    server.answer("JOBM_setJobAttributes", {.silent = true});
    server.forget();
    Ticket ticket;
    EXPECT_EQ(JOBM_recallAndRerip(session, job.c_str(), true, true, ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("JOBM_setJobAttributes"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(server.received("JOBM_performAction").size(), 2u) << "the recall and the removal of the raster";
}

TEST_F(JobWaitsTest, ARecallOutlastsABrokenConnection) {
    const std::string job = jobs.add();
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    const std::pair<const char *, ScriptedAnswer> cuts[] = {
        {"JOBM_getJobAttribute", {.serve = outputs("value", "spooling"), .cut_before = true, .times = 1}},
        {"JOBM_getJobAttribute", {.cut_after = true, .times = 1}},
        {"JOBM_setJobAttributes", {.cut_before = true, .times = 1}},
    };
    for (const auto &[step, cut] : cuts) {
        jobs.change(job, {{"post rip settings", "none"}});
        server.forget();
        server.answer(step, cut);
        EXPECT_EQ(JOBM_recallAndRerip(own, job.c_str(), true, false, nullptr), TANVORO_RESULT_OK) << step;
        EXPECT_EQ(server.received("JOBM_performAction").size(), 3u) << step;
        EXPECT_FALSE(jobs.find(job)->attributes.at("post rip settings").value) << step;
    }

    server.forget(); // what is recalled, and whether its raster has gone, has to be known
    server.answer("JOBM_performAction", {.result = 0, .cut_before = true, .times = 1});
    EXPECT_EQ(JOBM_recallAndRerip(own, job.c_str(), false, false, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.received("JOBM_performAction").size(), 1u);
}

// ---- Waits end

TEST_F(JobWaitsTest, ACallThatHasEndedIsNotPending) {
    server.answer("JOBM_deletePreparse", {.result = TANVORO_RESULT_PENDING});
    Ticket ticket;
    EXPECT_EQ(JOBM_deletePreparse(session, "J", false, ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_PROTOCOL_ERROR);
}

/// The job has got a new id, and the server does not say more of it.
TEST_F(JobWaitsTest, AWaitForANewJobEndsWithNewsThatCannotBeRead) {
    clock_set_speed(1); // the wait itself ends a second after the question for the news
    char tag[] = "qpl4";
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(program.connection);
    char *const protocol = std::exchange(extension->protocol, tag);
    program.connection->timeout_seconds = 1;
    server.answer("JOBM_getJobAttributes", {.delay = 0ms, .times = 1});
    server.answer("JOBM_getJobAttributes", {.silent = true});
    answer_actions({change("J", "ID", "K")});
    EXPECT_EQ(rip("J").result, TANVORO_RESULT_TIMEOUT);
    extension->protocol = protocol;
}

TEST_F(JobWaitsTest, ACanceledDuplicateIsNamed) {
    const std::string job = jobs.add();
    server.answer("JOBM_duplicateJob", {.held = true, .times = 1});
    char id[TANVORO_JOB_ID_MAX] = "";
    Ticket ticket;
    EXPECT_EQ(JOBM_performActionAndWaitForNewJobID(session, TANVORO_JOBACTION_DUPLICATE, job.c_str(), id, ticket),
              TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("JOBM_duplicateJob"));
    NB_cancel(ticket);
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(id, jobs.all().back()->id);
}

TEST_F(JobWaitsTest, EveryWaitCanEnd) {
    static constexpr char action[] = "JOBM_performAction", question[] = "JOBM_getJobAttribute";
    struct Wait {
        std::function<TanvoroResult(TanvoroSessionHandle *, TanvoroNBTicket *)> start;
        const char *last_call = action;
        bool new_job = true;
    };
    const auto rip = [](auto *session, auto *ticket) { return JOBM_ripJob(session, "J", nullptr, ticket); };
    const Wait waits[] = {
        {[](auto *session, auto *ticket) {
            return JOBM_performActionAndWaitForNewJobID(session, TANVORO_JOBACTION_PRINT_AND_HOLD, "J", nullptr,
                                                        ticket);
        }},
        {rip},
        {rip, question, false},
        {[](auto *session, auto *ticket) { return JOBM_recallAndRerip(session, "J", true, true, ticket); },
         question},
    };
    using End = std::function<void(TanvoroServerHandle *, TanvoroNBTicket *)>;
    const std::pair<End, TanvoroResult> ends[] = {
        {[](auto *, auto *ticket) { NB_cancel(ticket); }, TANVORO_RESULT_CANCELED},
        {[this](auto *, auto *) { server.cut(); }, TANVORO_RESULT_CONNECTION_FAILED},
        {[](auto *handle, auto *) { INIT_forceDisconnect(handle); }, TANVORO_RESULT_CONNECTION_FAILED},
    };
    for (const char *silent : {"", action, question})
        for (size_t i = 0; i < std::size(waits); i++)
            for (size_t j = 0; j < std::size(ends); j++) {
                if (silent == question && waits[i].last_call != question) continue;
                if (*silent && j == 2) continue; // it leaves calls alone that are under way
                const auto &[end, expected] = ends[j];
                server.answer(action, {.result = 0, .silent = silent == action});
                server.answer(question, {.serve = outputs("value", "ripping"), .silent = silent == question});
                jobs.rip_into_new_jobs(waits[i].new_job);
                server.forget();
                JobProgram program(server);
                Ticket ticket;
                EXPECT_EQ(waits[i].start(program.session, ticket), TANVORO_RESULT_OK);
                EXPECT_TRUE(server.wait_for_calls(*silent ? silent : waits[i].last_call));
                end(program.connection, ticket);
                EXPECT_EQ(ticket.result(), expected) << i << " " << j << " " << silent;
            }
}

TEST_F(JobWaitsTest, AServerThatHangsIsNotAskedForEver) {
    jobs.rip_into_new_jobs(false);
    JobProgram program(server);
    const std::string job = jobs.add();
    program.connection->timeout_seconds = 4;
    server.answer("JOBM_getJobAttribute", {.silent = true});
    EXPECT_EQ(JOBM_recallAndRerip(program.session, job.c_str(), false, false, nullptr), TANVORO_RESULT_TIMEOUT);
    EXPECT_EQ(server.received("JOBM_getJobAttribute").size(), 2u) << "after 4 seconds, it has a last chance";
    server.forget();
    EXPECT_EQ(JOBM_ripJob(program.session, job.c_str(), nullptr, nullptr), TANVORO_RESULT_TIMEOUT);
    EXPECT_EQ(server.received("JOBM_getJobAttribute").size(), 8u) << "half a minute";

    // One that answers the same by itself has not taken that time.
    server.answer("JOBM_getJobAttribute", {.result = TANVORO_RESULT_TIMEOUT, .times = 20});
    server.answer("JOBM_getJobAttribute", {});
    EXPECT_EQ(JOBM_ripJob(program.session, job.c_str(), nullptr, nullptr), TANVORO_RESULT_OK);

    // Nor is one that says on a standing connection that it has failed.
    LastingConnection lasting(server);
    Session own(lasting, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_getJobAttribute", {.result = TANVORO_RESULT_CONNECTION_FAILED});
    Ticket ticket;
    EXPECT_EQ(JOBM_ripJob(own, job.c_str(), nullptr, ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
}

TEST_F(JobWaitsTest, NoWaitOutlastsAConnectionThatIsForcedDown) {
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_getJobAttribute", {.serve = outputs("value", "ripping")});
    const std::string job = jobs.add();
    Ticket ticket;
    EXPECT_EQ(JOBM_recallAndRerip(own, job.c_str(), false, false, ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("JOBM_getJobAttribute"));
    EXPECT_EQ(INIT_forceDisconnect(connection), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
}

TEST_F(JobWaitsTest, AWaitInsideACallbackIsCanceledWithTheSubscription) {
    answer_actions({});
    JobProgram other(server);
    TanvoroResult result = TANVORO_RESULT_OK;
    JobFollower follower(other.session, false, [&](const TanvoroJobEvent &) {
        result = act_and_find(TANVORO_JOBACTION_PRINT_AND_HOLD, "J").result;
    });
    follower.wait_until_ready();
    jobs.add();
    EXPECT_TRUE(server.wait_for_calls("JOBM_performAction"));
    follower.end();
    EXPECT_EQ(result, TANVORO_RESULT_CANCELED);
}

TEST_F(JobWaitsTest, AnActionIsNotRepeatedWhenItsAnswerIsLost) {
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_performAction", {.result = 0, .cut_before = true, .times = 1});
    EXPECT_EQ(JOBM_performActionAndWaitForNewJobID(own, TANVORO_JOBACTION_PRINT_AND_HOLD, "J", nullptr, nullptr),
              TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.received("JOBM_performAction").size(), 1u);
}

TEST_F(JobWaitsTest, AnActionIsNotRepeatedWhenItsOutcomeIsLost) {
    answer_actions({change("J", "status", "done ripping")}); // has the number of pages read, behind the answer
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    Ticket ticket;
    EXPECT_EQ(JOBM_ripJob(own, "J", nullptr, ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("JOBM_getJobAttribute"));
    server.cut();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.received("JOBM_performAction").size(), 1u);
}

} // namespace
