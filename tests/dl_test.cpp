// Print data against the print server: the job gets exactly the bytes that were sent, and one that lacks some of
// them is never reported as sent.
#include "kit.h"
#include "platform/handle.h"
#include "print_server/dl.h"
#include <tanvoro/blocking.h>

#include <sys/stat.h>

namespace tanvoro {

namespace {

constexpr int32_t piece = 262144;

using Sizes = std::vector<size_t>;

class PrintDataTest : public testing::Test {
protected:
    /// Opens a session on a server of this version of the family.
    void open(int major, int minor, TanvoroServerHandle *server_handle = nullptr) {
        server.answer("DL_query_api_version", {.serve = outputs("major_version", major, "minor_version", minor)});
        ASSERT_EQ(DL_openSession(server_handle ? server_handle : *connection, "hold", "a title", "a user", &session,
                                 nullptr),
                  TANVORO_RESULT_OK);
        char id[TANVORO_JOB_ID_MAX];
        ASSERT_EQ(DL_getJobID(&session, id, nullptr), TANVORO_RESULT_OK);
        job = id;
        server.forget();
    }
    /// What the server has of the job, once it has answered a call that came behind the data.
    std::string arrived() {
        DL_newSubFile(&session, nullptr);
        return jobs.data(job);
    }
    bool job_exists() const {
        return std::ranges::any_of(jobs.all(), [&](const JobPointer &other) { return other->id == job; });
    }
    int32_t calls(const std::string &procedure) const {
        return static_cast<int32_t>(server.received(procedure).size());
    }
    /// The sizes of the pieces that the server got.
    Sizes pieces() const {
        Sizes sizes;
        for (const ReceivedCall &call : server.received())
            if (call.name == "DL_writeBuffer" || call.name == "DL_pushBuffer")
                sizes.push_back(call.number("length"));
        return sizes;
    }

    Server server;
    Jobs &jobs = server.add<Jobs>(Milliseconds(0));
    Files &files = server.add<Files>();
    PrintData &print_data = server.add<PrintData>(jobs, files);
    std::optional<Connection> connection{std::in_place, server};
    TanvoroSessionHandle session{};
    std::string job;
    const LocalFolder local;
};

// ---- Data arrives

struct Road {
    const char *name;
    int major, minor;
    bool pushed;
};

class Roads : public PrintDataTest, public testing::WithParamInterface<Road> {};

TEST_P(Roads, TheJobsBytesEqualThoseThatWereSent) {
    const Road &road = GetParam();
    const ShortSleeps sleeps;
    const auto file = [](TanvoroSessionHandle *session, const char *data, int32_t length, TanvoroNBTicket *ticket) {
        const LocalFolder local;
        return DL_writeFile(session, local.file({data, static_cast<size_t>(length)}).c_str(), ticket);
    };
    const struct {
        const char *name;
        decltype(&DL_writeBuffer) send;
        bool confirmed;
    } functions[] = {
        {"writeBuffer", DL_writeBuffer, true}, {"pushBuffer", DL_pushBuffer, false}, {"file", file, true}};

    for (const auto &[name, send, confirmed] : functions)
        for (const int32_t size : {0, 1, piece - 1, piece, piece + 1, 2 * piece, 3 * piece + 17}) {
            SCOPED_TRACE(name + std::string(" ") + std::to_string(size));
            const std::string bytes = pattern(size);
            open(road.major, road.minor);
            // Busy before the first piece, and between others.
            for (const int busy : {2, 1, 0, 1}) {
                if (busy > 0) server.answer("DL_writeBuffer", {.result = TANVORO_RESULT_BUSY, .times = busy});
                server.answer("DL_writeBuffer", {.times = 1});
            }
            ASSERT_EQ(send(&session, bytes.data(), size, nullptr), TANVORO_RESULT_OK);
            EXPECT_TRUE(arrived() == bytes);
            EXPECT_EQ(calls("DL_pushBuffer"), road.pushed ? (size + piece - 1) / piece : 0);
            EXPECT_EQ(calls("DL_checkError"), road.pushed && confirmed && size > 0);
            EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_OK);
            EXPECT_EQ((*jobs.find(job))["status"], "done spooling");
            server.answer("DL_writeBuffer", {});
        }
}

INSTANTIATE_TEST_SUITE_P(Servers, Roads,
                         testing::Values(Road{"Version1_4", 1, 4, false}, Road{"Version1_5", 1, 5, true},
                                         Road{"Version2_0", 2, 0, true}, Road{"Unknown", 0, 0, false}),
                         [](const auto &info) { return info.param.name; });

TEST_F(PrintDataTest, AWindowOfAFile) {
    const std::string bytes = pattern(2 * piece + 1000), name = local.file(bytes);
    const struct {
        int64_t offset, length;
        size_t begin, size; // what is sent
        Sizes pieces;
    } windows[] = {
        {0, -1, 0, bytes.size(), {piece, piece, 1000}},
        {-5, -1, 0, bytes.size(), {piece, piece, 1000}},
        {100, 50, 100, 50, {50}},
        {100, -1, 100, bytes.size() - 100, {piece - 100, piece, 1000}},
        {piece, piece, piece, piece, {piece}},
        {piece - 1, 2, piece - 1, 2, {1, 1}},
        {2 * piece + 10, INT64_MAX, 2 * piece + 10, 990, {990}},
        {0, 0, 0, 0, {}},
        {100, 0, 0, 0, {}},
        {2 * piece + 1000, -1, 0, 0, {}},
        {INT64_MAX, INT64_MAX, 0, 0, {}},
    };
    for (const auto &[offset, length, begin, size, sizes] : windows) {
        SCOPED_TRACE(std::to_string(offset) + " " + std::to_string(length));
        open(1, 18);
        EXPECT_EQ(DL_writeFilePortion(&session, name.c_str(), offset, length, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(pieces(), sizes);
        EXPECT_TRUE(arrived() == bytes.substr(begin, size));
    }

    // One that can only be read from its start.
    ASSERT_EQ(mkfifo(local.path("pipe").c_str(), 0600), 0);
    std::thread writer([&] { store(local.path("pipe"), bytes); });
    open(1, 18);
    EXPECT_EQ(DL_writeFilePortionEx(&session, local.path("pipe").c_str(), true, piece + 7, piece, nullptr),
              TANVORO_RESULT_OK);
    writer.join();
    EXPECT_TRUE(arrived() == bytes.substr(piece + 7, piece));
}

TEST_F(PrintDataTest, ProgressIsThatOfTheDelivery) {
    const std::string bytes = pattern(614400), name = local.file(bytes);
    const ShortSleeps sleeps;
    struct Progress {
        TanvoroNBTicket *ticket;
        std::vector<float> percents;
    };
    const auto keep = [](char *state) {
        auto &progress = *reinterpret_cast<Progress *>(state);
        NB_checkTicket(progress.ticket, &progress.percents.emplace_back(), nullptr, nullptr);
    };
    const auto follow = [&](auto send) {
        open(1, 4);
        server.answer("DL_writeBuffer", {.held = true, .times = 1});
        server.answer("DL_writeBuffer", {.result = TANVORO_RESULT_BUSY, .times = 2});
        Ticket ticket;
        Progress progress = {ticket, {}};
        EXPECT_EQ(send(ticket), TANVORO_RESULT_OK);
        EXPECT_TRUE(server.wait_for_calls("DL_writeBuffer"));
        NB_registerProgressCallback(ticket, 0.01f, 0, reinterpret_cast<char *>(&progress), keep);
        server.release();
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
        return progress.percents;
    };
    const auto whole = [&](TanvoroNBTicket *ticket) {
        return DL_writeBuffer(&session, bytes.data(), 614400, ticket);
    };
    EXPECT_EQ(follow(whole), (std::vector<float>{42.24f, 84.48f, 99, 100}));
    EXPECT_EQ(pieces(), (Sizes{piece, piece, piece, piece, 90112}));
    // A part of a file is measured against the whole.
    const auto half = [&](TanvoroNBTicket *ticket) {
        return DL_writeFilePortion(&session, name.c_str(), 307200, -1, ticket);
    };
    EXPECT_EQ(follow(half), (std::vector<float>{34.98f, 49.5f, 100}));
}

/// A byte that no UTF-8 text has shows what the name is taken for.
TEST_F(PrintDataTest, NamesAreUtf8WhereTheCallSaysSo) {
    const std::string name = local.path("\xff");
    store(name, "x");
    open(1, 18);
    EXPECT_EQ(DL_writeFileEx(&session, name.c_str(), false, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(DL_writeFileEx(&session, name.c_str(), true, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
}

/// Each opens its sessions, and so asks for the server's version, while the others send.
TEST_F(PrintDataTest, ManySessionsOfOneConnection) {
    const std::string bytes = pattern(2 * piece + 5);
    const auto work = [&](int32_t size) {
        for (int i = 0; i < 10; i++) {
            TanvoroSessionHandle session;
            char id[TANVORO_JOB_ID_MAX];
            ASSERT_EQ(DL_openSession(*connection, "hold", "", "", &session, nullptr), TANVORO_RESULT_OK);
            EXPECT_EQ(DL_getJobID(&session, id, nullptr), TANVORO_RESULT_OK);
            EXPECT_EQ(DL_writeBuffer(&session, bytes.data(), size, nullptr), TANVORO_RESULT_OK);
            EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_OK);
            EXPECT_TRUE(jobs.data(id) == bytes.substr(0, size));
        }
    };
    std::vector<std::thread> threads;
    for (const int32_t size : {2 * piece + 5, 2 * piece, piece + 1, 7}) threads.emplace_back(work, size);
    for (std::thread &thread : threads) thread.join();
}

// ---- Incomplete jobs are not reported as sent

TEST_F(PrintDataTest, EveryFailureIsReported) {
    const std::string bytes = pattern(3 * piece), name = local.file(bytes);
    using Send = std::function<TanvoroResult()>;
    const Send write = [&] { return DL_writeBuffer(&session, bytes.data(), 3 * piece, nullptr); };
    const Send push = [&] { return DL_pushBuffer(&session, bytes.data(), 3 * piece, nullptr); };
    const Send file = [&] { return DL_writeFile(&session, name.c_str(), nullptr); };
    const struct {
        const char *what;
        int minor;             // 4: answered writes, 5: pushes
        const char *procedure; // whose answer is the scripted one, from the second call on
        ScriptedAnswer answer;
        Send send;
        TanvoroResult result;
        int cancels = 0;
    } failures[] = {
        {"refused", 4, "DL_writeBuffer", {.result = TANVORO_RESULT_DISK_FULL}, write, TANVORO_RESULT_DISK_FULL},
        {"refused", 4, "DL_writeBuffer", {.result = TANVORO_RESULT_DISK_FULL}, file, TANVORO_RESULT_DISK_FULL},
        {"no answer", 4, "DL_writeBuffer", {.cut_before = true}, write, TANVORO_RESULT_CONNECTION_FAILED},
        {"cut behind the answer", 4, "DL_writeBuffer", {.cut_after = true}, file, TANVORO_RESULT_CONNECTION_FAILED},
        {"cut push", 5, "DL_pushBuffer", {.cut_before = true}, write, TANVORO_RESULT_CONNECTION_FAILED},
        {"cut push", 5, "DL_pushBuffer", {.cut_before = true}, file, TANVORO_RESULT_CONNECTION_FAILED},
        {"unreadable",
         5,
         "",
         {},
         [&] { return DL_writeFile(&session, "/proc/self/mem", nullptr); },
         TANVORO_RESULT_CANCELED,
         1},
        {"missing",
         5,
         "",
         {},
         [&] { return DL_writeFile(&session, local.path("missing").c_str(), nullptr); },
         TANVORO_RESULT_FILE_NOT_FOUND},
        {"a folder",
         5,
         "",
         {},
         [&] { return DL_writeFile(&session, local.path().c_str(), nullptr); },
         TANVORO_RESULT_FILE_NOT_FOUND},
    };
    for (const auto &[what, minor, procedure, answer, send, result, cancels] : failures) {
        SCOPED_TRACE(what);
        open(1, minor);
        if (*procedure) server.answer(procedure, {.times = 1});
        if (*procedure) server.answer(procedure, answer);
        EXPECT_EQ(send(), result);
        EXPECT_EQ(calls("DL_cancel"), cancels);
        EXPECT_EQ(job_exists(), cancels == 0);
        server.answer(procedure, {});
        connection.emplace(server);
    }

    // The server finds out about pushed data only after it has come.
    for (const auto &[send, cancels] : {std::pair(write, 0), std::pair(file, 1)}) {
        open(1, 18);
        server.answer("DL_checkError", {.result = TANVORO_RESULT_DISK_FULL, .times = 1});
        EXPECT_EQ(send(), TANVORO_RESULT_DISK_FULL);
        EXPECT_EQ(calls("DL_cancel"), cancels);
    }
    open(1, 18);
    jobs.perform(TANVORO_JOBACTION_DELETE, job);
    EXPECT_EQ(push(), TANVORO_RESULT_OK);
    EXPECT_EQ(DL_checkError(&session, nullptr), TANVORO_RESULT_JOB_NOT_FOUND);
    EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_JOB_NOT_FOUND);
}

/// A server can lack what its version promises.
TEST_F(PrintDataTest, DataIsPushedOnlyWhereItCanBeConfirmed) {
    const std::string bytes = pattern(piece + 1), name = local.file(bytes);
    const auto is_written = [&] {
        open(1, 18);
        EXPECT_EQ(DL_writeFile(&session, name.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_OK);
        return calls("DL_pushBuffer") == 0 && jobs.data(job) == bytes;
    };
    server.answer("DL_checkError", {.unknown = true});
    EXPECT_TRUE(is_written());

    // Found out only when the data has gone. Whoever sends it again must not print it twice.
    for (const char *procedure : {"DL_checkError", "DL_pushBuffer"}) {
        SCOPED_TRACE(procedure);
        server.answer(procedure, {});
        open(1, 18);
        server.answer(procedure, {.unknown = true});
        EXPECT_EQ(DL_writeFile(&session, name.c_str(), nullptr), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
        EXPECT_FALSE(job_exists());
        EXPECT_TRUE(is_written());
        server.answer(procedure, {});
    }

    // The program asks by itself.
    connection.emplace(server);
    open(1, 18);
    server.answer("DL_pushBuffer", {.unknown = true});
    for (const TanvoroResult result : {TANVORO_RESULT_FUNCTION_NOT_AVAILABLE, TANVORO_RESULT_OK}) {
        EXPECT_EQ(DL_pushBuffer(&session, "text", 4, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(DL_checkError(&session, nullptr), result);
    }
    EXPECT_EQ(arrived(), "text");

    server.fingerprint("DL_checkError", "another version's");
    connection.emplace(server);
    EXPECT_TRUE(is_written());
}

/// Each cancel comes where the one before was too early or too late: soon all come at the end of the call.
TEST_F(PrintDataTest, ACancelAtTheLastMomentLeavesNoJobEither) {
    using std::chrono::steady_clock;
    const std::string name = local.file("text");
    steady_clock::duration moment = 50us;
    int canceled = 0;
    for (int i = 0; i < 3000; i++) {
        open(1, 4);
        Ticket ticket;
        const auto start = steady_clock::now();
        ASSERT_EQ(DL_writeFile(&session, name.c_str(), ticket), TANVORO_RESULT_OK);
        while (steady_clock::now() < start + moment) {
        }
        const bool in_time = ticket.cancel() == TANVORO_RESULT_CANCELED;
        ASSERT_EQ(job_exists(), !in_time) << i;
        if (!in_time) DL_cancel(&session, nullptr);
        canceled += in_time;
        moment += in_time ? 1us : -1us;
    }
    EXPECT_GT(canceled, 100);
}

TEST_F(PrintDataTest, AFileThatLosesItsEndMeanwhileIsNoJob) {
    const std::string name = local.file(pattern(3 * piece));
    open(1, 4);
    server.answer("DL_writeBuffer", {.held = true, .times = 1});
    Ticket ticket;
    ASSERT_EQ(DL_writeFile(&session, name.c_str(), ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("DL_writeBuffer"));
    std::filesystem::resize_file(name, piece + 100);
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
    EXPECT_FALSE(job_exists());
}

TEST_F(PrintDataTest, ABusyServerIsLeftAloneForAWhile) {
    open(1, 4);
    server.answer("DL_writeBuffer", {.result = TANVORO_RESULT_BUSY, .times = 1});
    clock_set_speed(0);
    Ticket ticket;
    ASSERT_EQ(DL_writeBuffer(&session, "abc", 3, ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(eventually([] { return clock_sleepers() > 0; }));
    clock_advance(255ms);
    std::this_thread::sleep_for(10ms);
    EXPECT_EQ(calls("DL_writeBuffer"), 1);
    clock_advance(1ms);
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    clock_set_speed(1);
}

TEST_F(PrintDataTest, OldServersSayInOtherWordsThatTheyAreBusy) {
    const ShortSleeps sleeps;
    open(1, 4);
    server.answer("DL_writeBuffer", {.result = TANVORO_RESULT_SYSTEM_ERROR, .times = 2});
    EXPECT_EQ(DL_writeBuffer(&session, "abc", 3, nullptr), TANVORO_RESULT_SYSTEM_ERROR);
    (*connection)->protocol_version = 1;
    EXPECT_EQ(DL_writeBuffer(&session, "abc", 3, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(arrived(), "abc");
}

/// Another session, opened while data is on its way, finds that the server takes no pushes any more.
TEST_F(PrintDataTest, EarlierPushesAreCheckedWhateverTheLastPieceWas) {
    const std::string bytes = pattern(piece);
    open(1, 5);
    server.answer("DL_checkError", {.result = TANVORO_RESULT_DISK_FULL});
    server.answer("DL_query_api_version", {.unknown = true});
    const std::string name = local.path("pipe");
    ASSERT_EQ(mkfifo(name.c_str(), 0600), 0);
    Ticket ticket;
    ASSERT_EQ(DL_writeFile(&session, name.c_str(), ticket), TANVORO_RESULT_OK);
    std::ofstream pipe(name, std::ios::binary);
    pipe << bytes << std::flush;
    ASSERT_TRUE(server.wait_for_calls("DL_pushBuffer"));
    TanvoroSessionHandle other;
    ASSERT_EQ(DL_openSession(*connection, "hold", "", "", &other, nullptr), TANVORO_RESULT_OK);
    pipe << bytes;
    pipe.close();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_DISK_FULL);
    EXPECT_GT(calls("DL_writeBuffer"), 0) << "the last piece";
}

/// The server keeps the session, so that data which is sent again would be in the job twice.
TEST_F(PrintDataTest, AJobIsNotContinuedOnAnotherConnection) {
    const std::string bytes = pattern(3 * piece);
    LastingConnection lasting(server);
    const ShortSleeps sleeps;
    int connections = 1;
    for (const int minor : {4, 5}) {
        SCOPED_TRACE(minor);
        const char *procedure = minor == 5 ? "DL_pushBuffer" : "DL_writeBuffer";
        for (const int delivered : {0, 1}) {
            open(1, minor, lasting);
            if (delivered > 0) server.answer(procedure, {.times = delivered});
            server.answer(procedure, {.cut_after = true, .times = 1});
            const TanvoroResult result = DL_writeBuffer(&session, bytes.data(), 3 * piece, nullptr);
            ASSERT_TRUE(lasting.made(++connections));
            // Rarely the link is lost and renewed just when a piece is due, which then goes out on the next one.
            const std::string data = jobs.data(job);
            EXPECT_TRUE(bytes.starts_with(data));
            EXPECT_GE(data.size(), size_t(delivered + 1) * piece);
            if (data != bytes || result != TANVORO_RESULT_OK) {
                EXPECT_EQ(result, TANVORO_RESULT_CONNECTION_FAILED);
            }
        }
    }

    // The next connection stands already when the second piece is due.
    open(1, 4, lasting);
    server.answer("DL_writeBuffer", {.held = true, .times = 1});
    Ticket written;
    ASSERT_EQ(DL_writeBuffer(&session, bytes.data(), 3 * piece, written), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("DL_writeBuffer"));
    std::function<void()> reconnect = [&, once = false]() mutable {
        if (std::exchange(once, true)) return;
        server.cut();
        EXPECT_TRUE(lasting.made(++connections));
    };
    NB_registerProgressCallback(written, 1, 0, reinterpret_cast<char *>(&reconnect),
                                [](char *reconnect) { (*reinterpret_cast<std::function<void()> *>(reconnect))(); });
    server.release();
    EXPECT_EQ(written.result(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(calls("DL_writeBuffer"), 1);

    // What was read from a pipe is not there any more when the call starts again.
    open(1, 5, lasting);
    const std::string name = local.path("pipe");
    ASSERT_EQ(mkfifo(name.c_str(), 0600), 0);
    Ticket ticket;
    ASSERT_EQ(DL_writeFile(&session, name.c_str(), ticket), TANVORO_RESULT_OK);
    std::ofstream pipe(name, std::ios::binary);
    server.forget();
    pipe << bytes.substr(0, 1000) << std::flush;
    ASSERT_TRUE(server.wait_for_calls("DL_pushBuffer"));
    server.cut();
    ASSERT_TRUE(lasting.made(++connections));
    pipe << bytes.substr(1000, 1000);
    pipe.close();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);

    // A cancel reaches the call inside, which waits for the next connection. That one takes the job back.
    open(1, 5, lasting);
    server.welcome({.refusal = -16});
    server.answer("DL_checkError", {.cut_before = true});
    Ticket canceled;
    ASSERT_EQ(DL_writeBuffer(&session, bytes.data(), piece, canceled), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("DL_checkError"));
    EXPECT_EQ(NB_cancel(canceled), TANVORO_RESULT_OK);
    server.welcome({});
    EXPECT_EQ(canceled.result(), TANVORO_RESULT_CANCELED);
    EXPECT_FALSE(job_exists());
}

/// The link breaks between two calls. What the server never saw, only the client can miss.
TEST_F(PrintDataTest, PushesOfAnEarlierConnectionMayBeLost) {
    LastingConnection lasting(server);
    const ShortSleeps sleeps;
    int connections = 1;
    const auto reconnect = [&] {
        server.cut();
        ASSERT_TRUE(lasting.made(++connections));
    };
    open(1, 18, lasting);
    server.answer("DL_pushBuffer", {.unknown = true, .times = 1});
    EXPECT_EQ(DL_pushBuffer(&session, "lost", 4, nullptr), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("DL_pushBuffer"));
    reconnect();
    EXPECT_EQ(DL_pushBuffer(&session, "more", 4, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(DL_writeBuffer(&session, "more", 4, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(DL_checkError(&session, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    server.answer("DL_openSession", {.serve = outputs("handle", session.session_id), .times = 1}); // started anew
    EXPECT_EQ(DL_openSession(lasting, "hold", "", "", &session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(DL_writeBuffer(&session, "another job", 11, nullptr), TANVORO_RESULT_OK);

    // Data that the server has confirmed is there, whatever happens to the link afterwards.
    open(1, 18, lasting);
    EXPECT_EQ(DL_pushBuffer(&session, "This ", 5, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(DL_checkError(&session, nullptr), TANVORO_RESULT_OK);
    reconnect();
    EXPECT_EQ(DL_writeBuffer(&session, "is all.", 7, nullptr), TANVORO_RESULT_OK);
    reconnect();
    EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(jobs.data(job), "This is all.");

    // Some programs do not ask.
    open(1, 18, lasting);
    EXPECT_EQ(DL_pushBuffer(&session, "a part", 6, nullptr), TANVORO_RESULT_OK);
    arrived();
    reconnect();
    EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_GENERAL_FAILURE);
}

/// However many they are.
TEST_F(PrintDataTest, EverySessionHearsThatItsPushesAreLost) {
    LastingConnection lasting(server);
    server.answer("DL_pushBuffer", {.silent = true});
    std::vector<TanvoroSessionHandle> sessions(5000);
    for (TanvoroSessionHandle &one : sessions) {
        ASSERT_EQ(DL_openSession(lasting, "hold", "", "", &one, nullptr), TANVORO_RESULT_OK);
        ASSERT_EQ(DL_pushBuffer(&one, "text", 4, nullptr), TANVORO_RESULT_OK);
    }
    server.cut();
    ASSERT_TRUE(lasting.made(2));
    const auto told = std::ranges::count_if(sessions, [](TanvoroSessionHandle &one) {
        return DL_checkError(&one, nullptr) == TANVORO_RESULT_CONNECTION_FAILED;
    });
    EXPECT_EQ(told, calls("DL_pushBuffer"));
}

TEST_F(PrintDataTest, ACancelTakesTheJobBack) {
    const std::string bytes = pattern(3 * piece);
    const ShortSleeps sleeps;
    const struct {
        const char *what;
        int minor;
        const char *procedure;
        int answered; // calls before the one that waits
        ScriptedAnswer answer;
    } waits[] = {
        {"for an answer", 4, "DL_writeBuffer", 1, {.held = true}},
        {"for the last answer", 4, "DL_writeBuffer", 2, {.held = true}},
        {"for a busy server", 4, "DL_writeBuffer", 1, {.result = TANVORO_RESULT_BUSY}},
        {"for what became of the pushes", 5, "DL_checkError", 0, {.held = true}},
    };
    for (const auto &[what, minor, procedure, answered, answer] : waits) {
        SCOPED_TRACE(what);
        open(1, minor);
        if (answered > 0) server.answer(procedure, {.times = answered});
        server.answer(procedure, answer);
        Ticket ticket;
        ASSERT_EQ(DL_writeBuffer(&session, bytes.data(), 3 * piece, ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls(procedure, answered + 1));
        EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
        EXPECT_EQ(calls("DL_cancel"), 1);
        EXPECT_FALSE(job_exists());
        server.release();
    }
}

// ---- Sessions

TEST_F(PrintDataTest, AnOpenLearnsWhetherTheServerTakesPushes) {
    const std::atomic<int32_t> &pushes = tanvoro_get_tshx(*connection)->dl_push_capable;
    for (const auto &[major, minor, expected] :
         {std::tuple(1, 4, 0), {1, 5, 1}, {0, 9, 0}, {2, 0, 1}, {1, 4, 0}, {1, 18, 1}}) {
        open(major, minor);
        EXPECT_EQ(pushes, expected) << major << "." << minor;
    }
    server.answer("DL_openSession", {.result = TANVORO_RESULT_LP_NOT_FOUND, .times = 1});
    EXPECT_EQ(DL_openSession(*connection, "none", "", "", &session, nullptr), TANVORO_RESULT_LP_NOT_FOUND);
    EXPECT_EQ(pushes, 1);
    server.answer("DL_query_api_version", {.unknown = true});
    EXPECT_EQ(trpc_blocking_DL_openSession(*connection, "hold", "", "", &session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(pushes, 0);

    server.forget();
    EXPECT_EQ(DL_openSession(*connection, "hold", "", "", nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(DL_openSession(nullptr, "hold", "", "", &session, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(trpc_blocking_DL_writeFile(nullptr, "a file", nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_TRUE(server.received().empty());
}

/// Nobody would have its id, and it would spool for ever.
TEST_F(PrintDataTest, ACanceledOpeningLeavesNoJob) {
    const ShortSleeps sleeps;
    for (const char *step : {"DL_openSession", "DL_query_api_version", "DL_checkError"})
        for (const bool breaks : {false, true}) { // the connection, behind the opening
            SCOPED_TRACE(step + std::string(breaks ? " breaks" : ""));
            LastingConnection lasting(server);
            server.forget();
            server.answer(step, {.held = true, .cut_after = breaks, .times = 1});
            Ticket ticket;
            ASSERT_EQ(DL_openSession(lasting, "hold", "", "", &session, ticket), TANVORO_RESULT_OK);
            ASSERT_TRUE(server.wait_for_calls(step));
            EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
            server.release();
            EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
            EXPECT_TRUE(jobs.all().empty());
        }
}

TEST_F(PrintDataTest, AnOpeningWhoseAnswerIsLostMakesNoSecondJob) {
    const ShortSleeps sleeps;
    LastingConnection lasting(server);
    server.answer("DL_openSession", {.held = true, .times = 1});
    Ticket ticket;
    ASSERT_EQ(DL_openSession(lasting, "hold", "", "", &session, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("DL_openSession"));
    server.cut();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(calls("DL_openSession"), 1);
}

TEST_F(PrintDataTest, AJobGoesTheWayThatItsSessionNames) {
    const std::tuple<TanvoroInitialAction, const char *, const char *> actions[] = {
        {TANVORO_INITIAL_ACTION_HOLD, "Spool", "done spooling"},
        {TANVORO_INITIAL_ACTION_RIP_HOLD, "Process And Hold", "done ripping"},
        {TANVORO_INITIAL_ACTION_PRINT, "Print", "done printing"},
        {TANVORO_INITIAL_ACTION_PRINT_HOLD, "Print And Hold", "done printing"},
        {TANVORO_INITIAL_ACTION_PRINT_DELETE, "Print And Delete", nullptr},
    };
    for (const auto &[action, name, status] : actions) {
        SCOPED_TRACE(name);
        char *shown = nullptr, id[TANVORO_JOB_ID_MAX];
        EXPECT_EQ(LP_getActionName(action, &shown), TANVORO_RESULT_OK);
        EXPECT_EQ(taken(shown), name);
        ASSERT_EQ(DL_openSessionWithInitialAction(*connection, action, "", "a title", "a user", &session, nullptr),
                  TANVORO_RESULT_OK);
        ASSERT_EQ(DL_getJobID(&session, id, nullptr), TANVORO_RESULT_OK);
        job = id;
        EXPECT_EQ((*jobs.find(job))["status"], "spooling");
        EXPECT_EQ((*jobs.find(job))["title"] + (*jobs.find(job))["username"], "a titlea user");
        EXPECT_EQ(DL_endData(&session, nullptr), TANVORO_RESULT_OK);
        if (status)
            EXPECT_TRUE(eventually([&, wanted = status] { return (*jobs.find(job))["status"] == wanted; }));
        else
            EXPECT_TRUE(eventually([&] { return !job_exists(); }));
        EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_OK);
    }
    char *untouched = nullptr;
    EXPECT_EQ(LP_getActionName(5, &untouched), TANVORO_RESULT_KEY_NOT_FOUND);
    EXPECT_EQ(untouched, nullptr);
    TanvoroAttributes *flags = nullptr;
    ASSERT_EQ(LP_getActionAttributes(TANVORO_INITIAL_ACTION_PRINT_DELETE, &flags), TANVORO_RESULT_OK);
    std::string text;
    for (const Attribute &flag : entries(flags)) text += std::string(flag.key) + ":" + flag.value + " ";
    EXPECT_EQ(text, "rip:yes print:yes hold raster:no may swap:yes hold pdl:no delete when done printing:yes ");
    freeTanvoroAttributes(flags);
}

/// What the server does when it is told so, beside data and its end.
TEST_F(PrintDataTest, ServerSideCallsOfASession) {
    files.put("/harddisk0/a file", "from the server");
    open(1, 18);
    EXPECT_EQ(DL_writeRemoteFile(&session, "/harddisk0/a file", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(DL_writeRemoteFile(&session, "/harddisk0/none", nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(DL_newSubFile(&session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(trpc_physical_DL_writeLocalFile(*connection, session.session_id, "/harddisk0/a file", nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(DL_appendShowpageForEPS(&session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(arrived(), "from the serverfrom the server\nshowpage\n");

    // The job's results, as much as there is room for.
    print_data.say(job, "out of paper");
    char buffer[16] = "***************";
    int32_t length = 6, end_of_job = 7;
    EXPECT_EQ(DL_readResult(&session, buffer, &length, 3, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(length, 6);
    EXPECT_STREQ(buffer, "out of*********");
    length = 15;
    EXPECT_EQ(DL_signalSpoolReady(*connection, std::stoll(job), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(DL_signalSpoolReady(*connection, (int64_t{1} << 32) + std::stoll(job), nullptr),
              TANVORO_RESULT_JOB_NOT_FOUND);
    EXPECT_EQ(DL_readResultBuffer(&session, buffer, &length, &end_of_job, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(std::string(buffer, length), " paper");
    EXPECT_EQ(end_of_job, 1);
    // A server that sends more than it was asked for.
    server.answer("DL_readResult", {.serve = outputs("buf", std::string("0123456789"))});
    length = 2;
    EXPECT_EQ(DL_readResult(&session, buffer, &length, 0, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(length, 2);
    EXPECT_STREQ(buffer, "01aper*********");
    EXPECT_EQ(DL_readResult(&session, buffer, nullptr, 0, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    length = -1;
    EXPECT_LT(DL_readResult(&session, buffer, &length, 0, nullptr), 0);
    EXPECT_EQ(length, -1);

    for (const size_t size : {63, 64, 200}) {
        server.answer("DL_getJobID", {.serve = outputs("job_id", std::string(size, 'j')), .times = 1});
        char id[TANVORO_JOB_ID_MAX + 1] = {};
        id[TANVORO_JOB_ID_MAX] = '*';
        EXPECT_EQ(DL_getJobID(&session, id, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(std::string_view(id, sizeof id), std::string(63, 'j') + '\0' + '*');
    }

    EXPECT_EQ(DL_cancel2(&session, nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(job_exists());
    EXPECT_EQ(DL_closeSession(&session, nullptr), TANVORO_RESULT_OK);
}

/// The handle can ask for copies of all inputs: also of a buffer that is said to have less than no bytes.
TEST_F(PrintDataTest, NothingIsSentForNothing) {
    open(1, 18);
    for (const int32_t copies : {0, 1}) {
        tanvoro_get_tshx(*connection)->copy_nb_input_buffers = copies;
        for (const auto send : {DL_writeBuffer, DL_pushBuffer}) {
            Ticket ticket;
            EXPECT_EQ(send(&session, "abc", -2, ticket), TANVORO_RESULT_OK);
            EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
            EXPECT_EQ(send(&session, nullptr, 0, nullptr), TANVORO_RESULT_OK);
            EXPECT_EQ(send(&session, nullptr, 1, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
        }
        EXPECT_EQ(DL_writeFile(&session, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
        EXPECT_EQ(DL_readBackchannelEvents(*connection, nullptr, nullptr, nullptr, nullptr),
                  TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    }
    EXPECT_TRUE(server.received().empty());
}

// ---- The back channel

TEST_F(PrintDataTest, BackChannelMessagesAreSplitIntoTextAndData) {
    using namespace std::string_literals;
    const std::string longest(63, 'x');
    const struct {
        std::string payload, text;
        std::optional<std::string> data;
    } messages[] = {
        {"abc\0def"s, "abc", "def"},
        {"abc\0def\0"s, "abc", "def\0"s},
        {"abc\0"s, "abc", {}},
        {"abc", "abc", {}},
        {"\0xyz"s, "", "xyz"},
        {"a\0x\0y"s, "a", "x\0y"s},
        {longest + "\0r"s, longest, "r"},
        {longest + "yz\0r"s, longest, "r"},
    };
    Follower<TanvoroBackchannelEvent> follower([&](const TanvoroBackchannelEvent &event) {
        EXPECT_TRUE(event.server_handle == *connection);
        EXPECT_TRUE(!event.data || event.data[event.data_length] == '\0');
    });
    follower.follow(DL_readBackchannelEvents, *connection, "any job");
    follower.wait_until_ready();
    server.broadcast({.code = message_backchannel});
    server.send(server.received().at(0).con_handle,
                {.code = message_backchannel + 1, .data = "of another channel"});
    for (const auto &message : messages) server.broadcast({.code = message_backchannel, .data = message.payload});
    const auto events = follower.take(std::size(messages));
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    ASSERT_EQ(events.size(), std::size(messages));
    for (size_t i = 0; i < std::size(messages); i++) {
        EXPECT_EQ(events[i]->text, messages[i].text);
        std::optional<std::string> data;
        if (events[i]->data) data.emplace(events[i]->data, events[i]->data_length);
        EXPECT_EQ(data, messages[i].data);
    }
}

} // namespace

} // namespace tanvoro
