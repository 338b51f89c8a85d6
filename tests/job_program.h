// A program with a connection and a job session, for the tests of the job functions.
#pragma once

#include "print_server/jobs.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <array>

namespace tanvoro {

struct JobProgram {
    explicit JobProgram(const Server &server) {
        EXPECT_EQ(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, server.port(), -1, -1,
                                                  &handle, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(JOBM_openSession(&handle, &session, nullptr), TANVORO_RESULT_OK);
    }
    ~JobProgram() { EXPECT_EQ(INIT_disconnectFromServer(&handle, nullptr), TANVORO_RESULT_OK); }
    JobProgram(const JobProgram &) = delete;

    TanvoroServerHandle handle;
    TanvoroSessionHandle session;
};

/// Buffers for job ids, as programs pass them to the list functions.
class IdBuffers {
public:
    explicit IdBuffers(size_t number) : buffers_(number) {
        for (auto &buffer : buffers_) places_.push_back(buffer.data());
    }
    char **places() { return places_.data(); }
    std::vector<std::string> texts(size_t count) const { return {places_.begin(), places_.begin() + count}; }

private:
    std::vector<std::array<char, TANVORO_JOB_ID_MAX>> buffers_;
    std::vector<char *> places_;
};

} // namespace tanvoro
