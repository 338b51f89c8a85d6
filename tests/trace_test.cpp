// The call trace, block by block.
#include "platform/trace.h"
#include "wire.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <vector>

using namespace tanvoro;

namespace {

/// The trace file of a test. It reads a trace as its blocks, with the calls numbered from 1.
class Trace {
public:
    Trace() { trpc_tanvoro_global_set_dumpfile(path_.c_str()); }
    ~Trace() { trpc_tanvoro_global_set_dumpfile(nullptr); }

    const std::string &path() const { return path_; }

    /// The blocks since the last read, without their time lines.
    std::vector<std::string> blocks() {
        std::ifstream file(path_);
        std::vector<std::string> blocks;
        std::string block = "\n";
        for (std::string line; std::getline(file, line);) {
            if (line.empty())
                blocks.push_back(std::exchange(block, "\n"));
            else if (block != "\n" || !is_time(line))
                block += with_own_number(line) + "\n";
        }
        EXPECT_EQ(block, "\n");
        std::filesystem::remove(path_);
        ids_.clear();
        return blocks;
    }

private:
    /// Such as "T=1791234567.891000".
    static bool is_time(const std::string &line) {
        return line.starts_with("T=") && line.find_first_not_of("0123456789", 2) == line.size() - 7 &&
               line[line.size() - 7] == '.' && line.ends_with("000");
    }

    std::string with_own_number(const std::string &line) {
        constexpr std::string_view mark = "call id ";
        const size_t found = line.find(mark);
        if (found == line.npos) return line;
        const size_t start = found + mark.size(), end = line.find_first_not_of("0123456789", start);
        const std::string id = line.substr(start, end - start);
        if (std::ranges::find(ids_, id) == ids_.end()) ids_.push_back(id);
        const auto number = std::ranges::find(ids_, id) - ids_.begin() + 1;
        return line.substr(0, start) + std::to_string(number) + line.substr(end);
    }

    const LocalFolder folder_;
    const std::string path_ = folder_.path("trace");
    std::vector<std::string> ids_;
};

std::string joined(const std::vector<std::string> &blocks) {
    std::string text;
    for (const std::string &block : blocks) text += block;
    return text;
}

class CallTrace : public testing::Test {
protected:
    Trace trace;
};

class RemoteCallTrace : public testing::Test {
protected:
    TanvoroResult read(TanvoroNBTicket *ticket) {
        return JOBM_getJobAttribute(&connection.session, "job 7", "status", &value, ticket);
    }
    ~RemoteCallTrace() override { tanvoro_free(value); }

    Server server;
    PlainConnection connection{server}; // before the trace file is set, so that the handle has none of its own
    Trace trace;
    char *value = nullptr;
};

class RemoteCallTraceOn : public RemoteCallTrace {
protected:
    RemoteCallTraceOn() {
        connection.extension.dumpfile = tanvoro_core_strdup(trace.path().c_str());
        connection.extension.traced = true;
        trpc_tanvoro_global_set_dumpfile(nullptr);
        server.answer("JOBM_getJobAttribute", {.serve = outputs("value", "done")});
    }
};

constexpr char enter[] = R"~(
JOBM_getJobAttribute(  // <-- ENTER outer wrapper (call id 1)
  TanvoroSessionHandle *session  (IN)
    (*session) = <struct TanvoroSessionHandle>
  char *job_id  (IN)
    job_id = "job 7"
  char *key  (IN)
    key = "status"
  char **value  (OUT,MALLOC)
    value = (value is ignored during INPUT)
  TanvoroNBTicket *nbticket  (IN,OUT)
    nbticket = NULL
) ;  /* JOBM_getJobAttribute */
)~";

constexpr char enter_work[] = R"~(
JOBM_getJobAttribute()  // <-- ENTER nonblocking function (call id 1)
)~";

constexpr char exit_work[] = R"~(
JOBM_getJobAttribute(  // <-- EXIT nonblocking function (call id 1)
  TanvoroSessionHandle *session  (IN)
    session = (value is unmodified during OUTPUT)
  char *job_id  (IN)
    job_id = (value is unmodified during OUTPUT)
  char *key  (IN)
    key = (value is unmodified during OUTPUT)
  char **value  (OUT,MALLOC)
    (*value) = "done"
  TanvoroNBTicket *nbticket  (IN,OUT)
    (*nbticket) = <struct TanvoroNBTicket>
) ;  /* JOBM_getJobAttribute */
  TanvoroResult return_value  (OUT)
    return_value = 0 (TANVORO_RESULT_OK)
)~";

TEST_F(RemoteCallTraceOn, ASynchronousCallWritesFourBlocks) {
    EXPECT_EQ(read(nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(joined(trace.blocks()), std::string(enter) + enter_work + exit_work + R"~(
JOBM_getJobAttribute(  // <-- EXIT outer wrapper (call id 1)
  /* EXIT parameters already dumped for call id 1 */
) ;
)~");
}

TEST_F(RemoteCallTraceOn, ACallOnATicketListsItsOutputsWhenItEnds) {
    server.answer("JOBM_getJobAttribute", {.serve = outputs("value", "done"), .held = true});
    TanvoroNBTicket ticket;
    ASSERT_EQ(read(&ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("JOBM_getJobAttribute"));
    server.release();
    NB_destroy(&ticket);
    std::vector<std::string> blocks = trace.blocks();
    ASSERT_EQ(blocks.size(), 4u);
    const size_t wrapper = blocks[1] == enter_work ? 2 : 1; // either may come first
    std::string with_ticket = enter;
    constexpr std::string_view none = "nbticket = NULL";
    with_ticket.replace(with_ticket.find(none), none.size(), "(*nbticket) = <struct TanvoroNBTicket>");
    EXPECT_EQ(blocks[0], with_ticket);
    EXPECT_EQ(blocks[wrapper], R"~(
JOBM_getJobAttribute(  // <-- EXIT outer wrapper (call id 1)
  /* EXIT parameters may not be initialized yet for this call which is asynchronous */
) ;
)~");
    EXPECT_EQ(blocks[3 - wrapper], enter_work);
    EXPECT_EQ(blocks[3], exit_work);
}

TEST_F(RemoteCallTraceOn, OutputsThatNobodyWroteAreAbsent) {
    connection.extension.fubar = 1;
    value = reinterpret_cast<char *>(64); // not to be followed
    EXPECT_EQ(read(nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(joined(trace.blocks()), std::string(enter) + R"~(
JOBM_getJobAttribute(  // <-- EXIT outer wrapper (call id 1)
  TanvoroSessionHandle *session  (IN)
    session = (value is unmodified during OUTPUT)
  char *job_id  (IN)
    job_id = (value is unmodified during OUTPUT)
  char *key  (IN)
    key = (value is unmodified during OUTPUT)
  char **value  (OUT,MALLOC)
    (*value) = "(null)"
  TanvoroNBTicket *nbticket  (IN,OUT)
    nbticket = NULL
) ;  /* JOBM_getJobAttribute */
  TanvoroResult return_value  (OUT)
    return_value = -9 (TANVORO_RESULT_CONNECTION_FAILED)
)~");

    // A count that holds the failure has been written.
    int32_t users = 0;
    EXPECT_EQ(AUTH_getNumUsers(&connection.session, &users, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_NE(trace.blocks().at(1).find("(*num_users) = -9"), std::string::npos);

    // What the server or the library refuses leaves the outputs as they are, too.
    connection.extension.fubar = 0;
    server.answer("JOBM_getJobAttribute", {.unknown = true});
    EXPECT_EQ(read(nullptr), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_NE(trace.blocks().at(2).find("(*value) = \"(null)\""), std::string::npos);
    value = nullptr;
}

TEST_F(RemoteCallTraceOn, OutputsThatComeWithAFailureAreShown) {
    const auto fail = [](Call &call) {
        call.set("results", std::vector<TanvoroSaveRestoreStatus>{7});
        return TANVORO_RESULT_DISK_FULL;
    };
    server.answer("SYSCONF_restoreConfigByCategories", {.serve = fail});
    const char *const category[] = {"Color"};
    TanvoroSaveRestoreStatus *results = nullptr;
    int32_t count = 1;
    EXPECT_EQ(SYSCONF_restoreConfigByCategoriesEx(&connection.handle, category, &results, &count,
                                                  "/not-scsi0/tmp/backup", nullptr),
              TANVORO_RESULT_DISK_FULL);
    tanvoro_free(results);
    const std::vector<std::string> blocks = trace.blocks(); // the last one says only that the call has ended
    EXPECT_NE(blocks.at(blocks.size() - 2).find("(*results)[0] = 7"), std::string::npos) << joined(blocks);
}

TEST_F(RemoteCallTraceOn, ARefusedCallIsEntered) {
    connection.handle.self = nullptr; // so the handle's own trace file does not count
    trpc_tanvoro_global_set_dumpfile(trace.path().c_str());
    EXPECT_EQ(read(nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(joined(trace.blocks()), enter);
    connection.handle.self = &connection.handle;
}

TEST_F(RemoteCallTraceOn, ASessionIsOpenedInTwoCallsWithTheCredentialsMasked) {
    TanvoroSessionHandle session;
    EXPECT_EQ(JOBM_openSession(&connection.handle, &session, nullptr), TANVORO_RESULT_OK);
    const std::vector<std::string> blocks = trace.blocks();
    ASSERT_EQ(blocks.size(), 8u);
    EXPECT_EQ(blocks[2], R"~(
JOBM_openSession(  // <-- ENTER outer wrapper (call id 2)
  TanvoroServerHandle *server_handle  (IN,OUT)
    (*server_handle) = <struct TanvoroServerHandle>
  char *username  (IN)
    username = "guest"
  char *password  (IN)
    password = "********"
  TanvoroSessionHandle *session  (OUT)
    session = (value is ignored during INPUT)
  TanvoroNBTicket *nbticket  (IN,OUT)
    nbticket = NULL
) ;  /* JOBM_openSession */
)~");
    EXPECT_NE(blocks[6].find("    (*session) = <struct TanvoroSessionHandle>\n"), std::string::npos);
}

TEST_F(RemoteCallTrace, AHandleWithoutATraceFileIsSilent) {
    EXPECT_EQ(read(nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(trace.blocks().empty());
}

TEST_F(CallTrace, LocalFunctionsAndTheCallsThatTheyMake) {
    char *name = nullptr;
    tanvoro_getResultName(-4, &name);
    EXPECT_EQ(joined(trace.blocks()), R"~(
tanvoro_getResultName(  // <-- ENTER outer wrapper (call id 1)
  TanvoroResult err  (IN)
    err = -4 ((null))
  char **resultName  (OUT,MALLOC)
    resultName = (value is ignored during INPUT)
) ;  /* tanvoro_getResultName */

trpc_enum_TanvoroResult_get_name(  // <-- ENTER outer wrapper (call id 2)
  TanvoroResult enum_value  (IN)
    enum_value = -4 ((null))
) ;  /* trpc_enum_TanvoroResult_get_name */

trpc_enum_TanvoroResult_get_name(  // <-- EXIT outer wrapper (call id 2)
  TanvoroResult enum_value  (IN)
    enum_value = (value is unmodified during OUTPUT)
) ;  /* trpc_enum_TanvoroResult_get_name */
  char *return_value  (OUT)
    return_value = "(null)"

tanvoro_getResultName(  // <-- EXIT outer wrapper (call id 1)
  TanvoroResult err  (IN)
    err = (value is unmodified during OUTPUT)
  char **resultName  (OUT,MALLOC)
    (*resultName) = "(null)"
) ;  /* tanvoro_getResultName */
)~");
}

TEST_F(CallTrace, ValuesOfEveryKind) {
    const auto value_lines = [&](size_t block) {
        std::stringstream lines(trace.blocks().at(block));
        std::string line, values;
        while (std::getline(lines, line))
            if (line.starts_with("    ")) values += line.substr(4) + "\n";
        return values;
    };
    char state = 'x';
    TanvoroNBTicket empty = {-1, nullptr};
    const uint8_t bytes[] = {7, 0xab};
    char roman[] = {'a', '\x8a'}; // without a NUL behind it
    char *text = nullptr;
    uint8_t *unpacked = nullptr;
    int32_t length = 0;
    float percent = 12.5;

    NB_registerProgressCallback(&empty, 2.5, -3, &state, [](char *) {});
    EXPECT_EQ(value_lines(0), "(*ticket) = <struct TanvoroNBTicket>\npercent_step = 2.5\n"
                              "count_step = -3 (0xfffffffd)\n(*local_state) = x (78) (0x120)\n"
                              "callback = <cannot print this data type (16)>\n");
    NB_registerCallback(&empty, reinterpret_cast<char *>(5), [](char *) {}); // a state that is a number
    EXPECT_EQ(value_lines(0), "(*ticket) = <struct TanvoroNBTicket>\nlocal_state = 0x5\n"
                              "callback = <cannot print this data type (16)>\n");
    NB_checkTicket(&empty, &percent, nullptr, &length);
    EXPECT_EQ(value_lines(1), "ticket = (value is unmodified during OUTPUT)\npercent = NULL\ncount = NULL\n"
                              "result = NULL\nreturn_value = -1 (TANVORO_RESULT_BAD_PARAM)\n"); // none is stored
    tanvoro_hexify(&text, bytes, 2);
    EXPECT_EQ(value_lines(0), "result = (value is ignored during INPUT)\nsource[0] = 7 (0x7)\n"
                              "source[1] = 171 (0xab)\nlength = 2 (0x2)\n");
    tanvoro_unhexify(&unpacked, &length, text);
    EXPECT_EQ(value_lines(1), "(*result)[0] = 7 (0x7)\n(*result)[1] = 171 (0xab)\n(*length) = 2 (0x2)\n"
                              "source = (value is unmodified during OUTPUT)\n");
    uint8_t *none = nullptr; // an array without elements
    tanvoro_unhexify(&none, &length, "");
    EXPECT_EQ(value_lines(1), "(*length) = 0 (0x0)\nsource = (value is unmodified during OUTPUT)\n");
    tanvoro_macromanToAnsi(roman, 2);
    EXPECT_EQ(value_lines(1), "buf = \"a\xe4\"\nsize = (value is unmodified during OUTPUT)\n");
    tanvoro_intTimeToString(-1, nullptr);
    EXPECT_EQ(value_lines(0), "t = -1 (0xffffffffffffffff)\nstrOut = (value is ignored during INPUT)\n");
    tanvoro_stringTimeToString(nullptr, 200, nullptr);
    EXPECT_EQ(value_lines(0), "strIn = \"(null)\"\nkeep_usec = 200 (0xc8)\n"
                              "strOut = (value is ignored during INPUT)\n");
    tanvoro_free(text);
    tanvoro_free(unpacked);
}

TEST_F(CallTrace, ArraysAreCutAfter512Elements) {
    const std::vector<uint8_t> bytes(513);
    for (const int32_t size : {511, 512, 513}) {
        char *text = nullptr;
        tanvoro_hexify(&text, bytes.data(), size);
        tanvoro_free(text);
        const std::string block = trace.blocks().at(0);
        EXPECT_EQ(block.find("source[510]") != std::string::npos, true);
        EXPECT_EQ(block.find("source[511]") != std::string::npos, size > 511);
        EXPECT_EQ(block.find("source[512]"), std::string::npos);
        EXPECT_EQ(block.find("    <stopped dumping large array after 512 elements>\n") != std::string::npos,
                  size > 511);
    }
}

TEST_F(CallTrace, GoesToTheStandardStreamsOrNowhere) {
    testing::internal::CaptureStderr();
    trpc_tanvoro_global_set_dumpfile("stderr");
    tanvoro_free(nullptr);
    trpc_tanvoro_global_set_dumpfile("/missing folder/trace");
    tanvoro_free(nullptr);
    const std::string errors = testing::internal::GetCapturedStderr();
    EXPECT_NE(errors.find("tanvoro_free(  // <-- EXIT outer wrapper"), std::string::npos);
    const std::string lost = "TRPCDUMP[/missing folder/trace] : ERROR opening dumpfile\n";
    EXPECT_TRUE(errors.ends_with("\n\n" + lost + lost));

    testing::internal::CaptureStdout();
    for (const char *name : {"-", "stdout"}) {
        trpc_tanvoro_global_set_dumpfile(name);
        tanvoro_free(nullptr);
    }
    std::fflush(stdout);
    const std::string output = testing::internal::GetCapturedStdout();
    const std::string exit = "tanvoro_free(  // <-- EXIT";
    EXPECT_NE(output.find(exit), output.rfind(exit));
}

} // namespace
