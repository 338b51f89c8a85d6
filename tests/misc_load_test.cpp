// A program whose core library is not the one that the client library was built for: the library refuses every
// call, and the program goes on.
#include "platform/trace.h"
#include <tanvoro/blocking.h>
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>

static bool asked_as_expected;

/// Takes the place of the core library's own check.
int32_t tanvoro::tanvoro_core_check_lib_version(const char *release, const char *phrase) noexcept {
    asked_as_expected = std::strcmp(release, "R3.4.011") == 0 && std::strcmp(phrase, core_phrase) == 0;
    return 0;
}

namespace {

TEST(Load, TellsOfAnotherCoreLibraryOnce) {
    const std::string path = std::filesystem::read_symlink("/proc/self/exe");
    std::FILE *program = popen(("'" + path + "' --gtest_filter=none 2>&1 >/dev/null").c_str(), "r");
    ASSERT_TRUE(program);
    char written[256] = "";
    const size_t size = std::fread(written, 1, sizeof written - 1, program);
    pclose(program);
    EXPECT_TRUE(asked_as_expected);
    EXPECT_EQ(std::string(written, size), "\nERROR: tanvoro_core library version mismatch, exiting!\n");
}

TEST(Load, RefusesEveryCall) {
    TanvoroNBTicket ticket = {7, nullptr};
    EXPECT_EQ(NB_zero(&ticket), TANVORO_RESULT_LIBRARIES_NOT_COMPATIBLE);
    EXPECT_EQ(ticket.ticket_id, 7);
    EXPECT_EQ(JOBM_closeSession(nullptr, nullptr), TANVORO_RESULT_LIBRARIES_NOT_COMPATIBLE);
    EXPECT_EQ(trpc_blocking_DL_closeSession(nullptr, nullptr), TANVORO_RESULT_LIBRARIES_NOT_COMPATIBLE);
    EXPECT_EQ(tanvoro_malloc(1), nullptr);
}

} // namespace
