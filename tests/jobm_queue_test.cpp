// The order of the server's queues, the number of jobs by status, and groups.
#include "jobm_fixture.h"
#include "print_server/jobm_groups.h"
#include "print_server/jobm_order.h"

using namespace tanvoro;

namespace {

using Texts = std::vector<std::string>;

/// Takes a list of texts that the library has allocated.
Texts taken(char **texts, int32_t count) {
    Texts copy(texts, texts + count);
    freeStringList(texts, count);
    return copy;
}

Texts order(Session &session, JobQueue queue) {
    char **jobs = nullptr;
    int32_t count = 0;
    EXPECT_EQ(JOBM_getJobOrder(session, &jobs, &count, queue, nullptr), TANVORO_RESULT_OK);
    return taken(jobs, count);
}

class JobQueueTest : public testing::Test {
protected:
    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    JobOrder &queues = server.add<JobOrder>(jobs);
    JobProgram program{server};
    Session &session = program.session;
};

// ---- Order

TEST_F(JobQueueTest, JobsGetTheirPositionOnOldServersToo) {
    const Texts ids = {jobs.add(), jobs.add(), jobs.add(), jobs.add()};
    const struct {
        int job, reference; // counted from 1; 0 for none, 5 for one that is not there
        int32_t direction;
        const char *expected;
        TanvoroResult result = TANVORO_RESULT_OK;
    } cases[] = {
        {4, 2, 0, "1423"},
        {4, 2, 1, "1243"},
        {1, 3, 1, "2314"},
        {1, 3, 0, "2134"},
        {3, 0, 0, "3124"},
        {2, 0, 1, "1342"},
        {2, 3, 0, "1234"},
        {3, 2, 1, "1234"},
        {2, 2, 1, "1234"},
        {5, 2, 0, "1234", TANVORO_RESULT_JOB_NOT_FOUND},
        {2, 5, 0, "1234", TANVORO_RESULT_JOB_NOT_FOUND},
    };
    for (const bool old : {false, true}) {
        server.answer("JOBM_setJobPosition", {.unknown = old});
        for (const auto &[job, reference, direction, expected, result] : cases) {
            const auto id = [&](int number) {
                return number == 5 ? "J" : ids[static_cast<size_t>(number) - 1].c_str();
            };
            std::vector<const char *> start;
            for (int i = 1; i <= 4; i++) start.push_back(id(i));
            EXPECT_EQ(JOBM_setJobOrder(session, start.data(), 4, QUEUE_HELD, nullptr), TANVORO_RESULT_OK);
            EXPECT_EQ(JOBM_setJobPosition(session, id(job), QUEUE_HELD, reference ? id(reference) : nullptr,
                                          direction, nullptr),
                      result);
            std::string found;
            for (const std::string &one : order(session, QUEUE_HELD))
                found += std::to_string(std::ranges::find(ids, one) - ids.begin() + 1);
            EXPECT_EQ(found, expected) << job << " " << reference << " " << direction << " " << old;
        }
    }
    EXPECT_EQ(server.received("JOBM_moveJobsRelative").size(), 6u) << "only where there is something to do";
    EXPECT_EQ(JOBM_setJobPosition(session, ids[0].c_str(), QUEUE_WAITING_TO_RIP, nullptr, 0, nullptr),
              TANVORO_RESULT_JOB_NOT_FOUND);
    EXPECT_EQ(JOBM_setJobPosition(session, nullptr, QUEUE_HELD, nullptr, 0, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    server.answer("JOBM_setJobPosition", {.result = TANVORO_RESULT_ACCESS_DENIED});
    EXPECT_EQ(JOBM_setJobPosition(session, ids[0].c_str(), QUEUE_HELD, nullptr, 1, nullptr),
              TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(order(session, QUEUE_HELD), queues.queue(QUEUE_HELD));
}

TEST_F(JobQueueTest, JobsMoveTogether) {
    const Texts ids = {jobs.add(), jobs.add(), jobs.add(), jobs.add(), jobs.add()};
    const char *second_and_fourth[] = {ids[1].c_str(), ids[3].c_str()};
    const auto move = [&](int32_t places) {
        EXPECT_EQ(JOBM_moveJobsRelative(session, second_and_fourth, 2, QUEUE_HELD, places, nullptr),
                  TANVORO_RESULT_OK);
        return order(session, QUEUE_HELD);
    };
    EXPECT_EQ(move(1), (Texts{ids[1], ids[0], ids[3], ids[2], ids[4]}));
    EXPECT_EQ(move(7), (Texts{ids[1], ids[3], ids[0], ids[2], ids[4]}));
    EXPECT_EQ(move(INT32_MIN), (Texts{ids[0], ids[2], ids[4], ids[1], ids[3]}));
    EXPECT_EQ(JOBM_moveJobs(session, second_and_fourth, 2, QUEUE_HELD, MOVE_TO_TOP, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(order(session, QUEUE_HELD), (Texts{ids[1], ids[3], ids[0], ids[2], ids[4]}));
    EXPECT_EQ(JOBM_moveJobs(session, second_and_fourth, 1, QUEUE_HELD, MOVE_TO_BOTTOM, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(order(session, QUEUE_HELD).back(), ids[1]);
}

TEST_F(JobQueueTest, AMoveWhoseAnswerIsLostIsNotRepeated) {
    const ShortSleeps short_sleeps;
    const Texts ids = {jobs.add(), jobs.add(), jobs.add()};
    LastingConnection connection(server);
    Session lasting(connection, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_setJobPosition", {.unknown = true});
    server.answer("JOBM_moveJobsRelative", {.cut_before = true, .times = 1});
    EXPECT_EQ(JOBM_setJobPosition(lasting, ids[2].c_str(), QUEUE_HELD, ids[1].c_str(), 0, nullptr),
              TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_TRUE(connection.made(2));
    EXPECT_EQ(server.received("JOBM_moveJobsRelative").size(), 1u);
}

// ---- What two programs leave

TEST_F(JobQueueTest, TheLibraryAgreesWithTheQueueAfterTwoProgramsHaveChangedIt) {
    for (int i = 0; i < 20; i++) jobs.add();
    const auto work = [&](unsigned seed, bool down) {
        JobProgram worker(server);
        for (int i = 0; i < 150; i++) {
            const Texts held = order(worker.session, QUEUE_HELD);
            if (held.size() < 2) continue;
            const auto pick = [&](unsigned step) { return held[(seed += step) % held.size()].c_str(); };
            const char *job = pick(7919), *other = pick(104729);
            // The other program can have taken the job away meanwhile.
            if (i % 5 == 0)
                JOBM_performActionForSingleJob(worker.session, TANVORO_JOBACTION_PRINT, job, nullptr);
            else if (i % 11 == 0)
                JOBM_performActionForSingleJob(worker.session, TANVORO_JOBACTION_DELETE, job, nullptr);
            else if (i % 7 == 0)
                JOBM_performActionForSingleJob(worker.session, TANVORO_JOBACTION_DUPLICATE, job, nullptr);
            else
                JOBM_setJobPosition(worker.session, job, QUEUE_HELD, other, down, nullptr);
        }
    };
    std::thread first(work, 1, false), second(work, 2, true);
    first.join();
    second.join();
    ASSERT_TRUE(eventually([&] { return queues.queue(QUEUE_HELD).size() == jobs.all().size(); }));

    Texts held = order(session, QUEUE_HELD), all;
    EXPECT_EQ(held, queues.queue(QUEUE_HELD));
    std::map<std::string, int32_t> expected, found;
    for (const JobPointer &job : jobs.all()) {
        all.push_back(job->id);
        ++expected[(*job)["status"]];
    }
    std::ranges::sort(held);
    EXPECT_EQ(held, all);

    char **statuses = nullptr;
    int32_t *counts = nullptr, number = 0;
    EXPECT_EQ(JOBM_getNumJobsByStatus(session, &statuses, &counts, &number, nullptr), TANVORO_RESULT_OK);
    for (int32_t i = 0; i < number; i++) found[statuses[i]] = counts[i];
    EXPECT_EQ(found, expected);
    freeStringList(statuses, number);
    tanvoro_free(counts);
}

// ---- Numbers of jobs

TEST_F(JobQueueTest, StatusesAreCounted) {
    std::vector<AttributeList> lists(6);
    std::vector<const TanvoroAttributes *> records;
    lists[0].add("status", "P");
    lists[1].add("status", "Q");
    lists[2].add("title", "R").add("status", "P").add("status", "Q");
    lists[3].add("status", nullptr);
    lists[4].add("status", "p");
    lists[5].add("status", "beyond the number that the server gave");
    for (AttributeList &list : lists) records.push_back(list.get());
    server.answer("JOBM_getNumJobs", {.serve = outputs("num_jobs", 5)});
    server.answer("JOBM_getJobListWithSelectedAttributes",
                  {.serve = outputs("job_list", Texts(6, "J"), "attributes", records)});

    char **statuses = nullptr;
    int32_t *counts = nullptr, number = -1;
    EXPECT_EQ(JOBM_getNumJobsByStatus(session, &statuses, &counts, &number, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(number, 3);
    EXPECT_EQ(std::vector(counts, counts + 3), (std::vector<int32_t>{1, 1, 2}));
    EXPECT_EQ(taken(statuses, number), (Texts{"p", "Q", "P"}));
    tanvoro_free(counts);
    EXPECT_EQ(JOBM_getNumJobsByStatus(session, nullptr, nullptr, nullptr, nullptr), TANVORO_RESULT_OK);

    const struct {
        const char *procedure;
        ScriptedAnswer answer;
        TanvoroResult result;
    } cases[] = {
        {"JOBM_getNumJobs", {.serve = outputs("num_jobs", -1)}, TANVORO_RESULT_BAD_PARAM},
        {"JOBM_getNumJobs", {.serve = outputs("num_jobs", INT32_MAX)}, TANVORO_RESULT_PROTOCOL_ERROR},
        {"JOBM_getNumJobs", {.serve = outputs("num_jobs", 0)}, TANVORO_RESULT_OK},
        {"JOBM_getJobListWithSelectedAttributes", {.result = TANVORO_RESULT_BUSY}, TANVORO_RESULT_BUSY},
        {"JOBM_getNumJobs", {.cut_before = true}, TANVORO_RESULT_CONNECTION_FAILED},
    };
    for (const auto &[procedure, answer, result] : cases) {
        server.answer(procedure, answer);
        EXPECT_EQ(JOBM_getNumJobsByStatus(session, &statuses, &counts, &number, nullptr), result);
        EXPECT_TRUE(!statuses && !counts && number == 0);
    }
}

TEST_F(JobQueueTest, RipDuplicationIsInForceWhereTheServerDoesNotTell) {
    uint8_t on = 7;
    EXPECT_EQ(JOBM_checkRipDuplication(program.connection, &on, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(on, 0);
    server.answer("JOBM_checkRipDuplication", {.unknown = true});
    EXPECT_EQ(JOBM_checkRipDuplication(program.connection, &on, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(on, 1);
    EXPECT_EQ(JOBM_checkRipDuplication(program.connection, nullptr, nullptr), TANVORO_RESULT_OK);
    server.answer("JOBM_checkRipDuplication", {.result = TANVORO_RESULT_BUSY});
    EXPECT_EQ(JOBM_checkRipDuplication(program.connection, &on, nullptr), TANVORO_RESULT_BUSY);
}

// ---- Groups

TEST_F(JobQueueTest, JobsAreFoundByTheirGroups) {
    server.add<JobGroups>(jobs);
    const std::string red = jobs.add(), blue = jobs.add();
    const auto put = [&](const std::string &job, const char *name, const char *value) {
        EXPECT_EQ(JOBM_setJobGroup(session, job.c_str(), name, value, nullptr), TANVORO_RESULT_OK);
    };
    put(red, "colour", "red");
    put(red, "size", "large");
    put(blue, "colour", "blue");

    char **names = nullptr, **values = nullptr, *value = nullptr;
    int32_t count = 0;
    EXPECT_EQ(JOBM_getJobGroup(session, blue.c_str(), "colour", &value, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(kit::taken(value), "blue");
    EXPECT_EQ(JOBM_getJobGroups(session, red.c_str(), &names, &values, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(names, count), (Texts{"colour", "size"}));
    EXPECT_EQ(taken(values, count), (Texts{"red", "large"}));
    EXPECT_EQ(JOBM_findJobsByGroup(session, "colour", "red", &names, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(names, count), Texts{red});

    jobs.perform(TANVORO_JOBACTION_DELETE, red);
    TanvoroJobGroupInfo **groups = nullptr;
    EXPECT_EQ(JOBM_getGroupInfo(session, &groups, &count, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(count, 1) << "no job has a size any more";
    EXPECT_EQ(std::string(groups[0]->name) + " " + groups[0]->values[0], "colour blue");
    JOBM_freeGroupInfo(groups[0]);
    tanvoro_free(groups);
}

} // namespace
