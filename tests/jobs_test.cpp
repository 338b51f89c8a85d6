// Jobs against the print server: lists, attributes, document settings, actions, and deletion.
#include "job_program.h"

using namespace tanvoro;

namespace {

class JobsTest : public testing::Test {
protected:
    Server server;
    Jobs &jobs = server.add<Jobs>();
    JobProgram program{server};
    TanvoroSessionHandle *session = &program.session;
};

// ---- Lists

TEST_F(JobsTest, ListsArePaged) {
    std::vector<std::string> ids;
    for (int i = 0; i < 5; i++) ids.push_back(jobs.add({{"title", std::to_string(i)}}));
    int32_t count = 0;
    EXPECT_EQ(JOBM_getNumJobs(session, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(count, 5);

    const struct {
        int32_t skip, max, room, first, count;
    } pages[] = {{0, 0, 8, 0, 5}, {0, 0, 2, 0, 2}, {1, 3, 8, 1, 3}, {4, 3, 3, 4, 1}, {5, 1, 1, 5, 0}};
    for (const auto &page : pages) {
        IdBuffers buffers(page.room);
        int32_t number = page.room;
        EXPECT_EQ(JOBM_getJobList(session, page.skip, page.max, buffers.places(), &number, nullptr),
                  TANVORO_RESULT_OK);
        const auto first = ids.begin() + page.first;
        EXPECT_EQ(buffers.texts(number), std::vector(first, first + page.count));
    }
}

} // namespace
