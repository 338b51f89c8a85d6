// The job event channel: the job list and the events behind it, what events carry, the selection, and how a
// subscription ends.
#include "job_program.h"

#include <thread>

using namespace tanvoro;

namespace {

class JobEventsTest : public testing::Test {
protected:
    Server server;
    Jobs &jobs = server.add<Jobs>(Milliseconds(0));
    JobProgram program{server};
    TanvoroSessionHandle *session = &program.session;
};

TEST_F(JobEventsTest, EventsGiveTheQueueOfTheServer) {
    constexpr int connections = 4, changes = 2500;
    server.keep_calls(false);
    for (int i = 0; i < 500; i++) jobs.add({{"title", "early"}});

    const auto work = [&](int seed) {
        JobProgram worker(server);
        TanvoroSessionHandle *session = &worker.session;
        std::vector<std::string> own;
        for (int i = 0; i < changes; i++) {
            char id[TANVORO_JOB_ID_MAX] = "";
            if (own.size() < 10) {
                const std::string source = own.empty() ? std::to_string(100001 + seed) : own.front();
                EXPECT_EQ(JOBM_duplicateJob(session, source.c_str(), id, nullptr), TANVORO_RESULT_OK);
                own.push_back(id);
            } else if (i % 7 == 0) {
                EXPECT_EQ(JOBM_performActionForSingleJob(session, TANVORO_JOBACTION_DELETE, own.back().c_str(),
                                                         nullptr),
                          TANVORO_RESULT_OK);
                own.pop_back();
            } else {
                const std::string title = std::to_string(seed) + "/" + std::to_string(i);
                EXPECT_EQ(JOBM_setJobAttribute(session, own[i % own.size()].c_str(), "title", title.c_str(),
                                               nullptr),
                          TANVORO_RESULT_OK);
            }
        }
    };
    std::vector<std::thread> workers;
    for (int i = 0; i < connections; i++) workers.emplace_back(work, i);

    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    Follower follower(session, true, [&](const TanvoroJobEvent &event) {
        if (!event.job_id || event.event_type == TANVORO_JOBEVENTTYPE_DELETED) return;
        char *title = nullptr; // a call of the callback's own, for a job that may have gone
        JOBM_getJobAttribute(session, event.job_id, "title", &title, nullptr);
        tanvoro_free(title);
    });
    for (std::thread &worker : workers) worker.join();
    const std::string last = jobs.add();
    EXPECT_TRUE(follower.wait([&] { return follower.queue.contains(last); }));
    const std::lock_guard lock(follower.mutex);
    EXPECT_EQ(follower.queue, queue_of(jobs));
    EXPECT_GT(follower.types.size(), 1000u);
}

} // namespace
