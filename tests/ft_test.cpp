// Remote files against the print server: what arrives equals what was sent, and every failure is reported as one.
#include "api/shared/server_files.h"
#include "kit.h"
#include "platform/files.h"
#include "platform/handle.h"
#include "platform/ticket.h"
#include "print_server/ft.h"
#include <tanvoro/blocking.h>

#include <csignal>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>

namespace tanvoro {

namespace {

constexpr int32_t piece = 131072;
constexpr char remote[] = "/harddisk0/a file";

using Lines = std::vector<std::string>;

class RemoteFiles : public testing::Test {
protected:
    RemoteFiles() { server.forget(); }

    /// The requests that move the content of files, as "procedure offset length".
    Lines pieces() const {
        Lines list;
        for (const char *name : {"write", "write64", "pushBuffer", "pushBuffer64", "read", "read64"})
            for (const ReceivedCall &call : server.received(std::string("FT_") + name))
                list.push_back(std::string(name) + " " + std::to_string(call.number("offset")) + " " +
                               std::to_string(call.number("length")));
        return list;
    }

    Server server;
    Files &files = server.add<Files>();
    Connection connection{server};
    Session session{connection, FT_openSession, FT_closeSession};
    const LocalFolder local;
};

// ---- Whole files

struct Road {
    const char *name;
    decltype(&FT_putFile) upload;
    int32_t major, minor;             // the server's version
    std::vector<std::string> missing; // procedures that it does not have
    const char *up, *down;            // the procedures that move the pieces
};

void PrintTo(const Road &road, std::ostream *stream) {
    *stream << road.name;
}

class Roads : public RemoteFiles, public testing::WithParamInterface<Road> {};

TEST_P(Roads, WhatArrivesEqualsWhatWasSent) {
    const Road &road = GetParam();
    server.answer("FT_query_api_version",
                  {.serve = outputs("major_version", road.major, "minor_version", road.minor)});
    for (const std::string &procedure : road.missing) server.answer(procedure, {.unknown = true});

    for (const size_t size : {0, 1, piece - 1, piece, piece + 1, 3 * piece + 17}) {
        SCOPED_TRACE(size);
        const std::string bytes = pattern(size);
        files.put(remote, "what was there before, and is longer than an empty file");
        server.forget();
        ASSERT_EQ(road.upload(session, local.file(bytes).c_str(), remote, nullptr), TANVORO_RESULT_OK);
        // Nobody answers a push: this call is served behind it.
        EXPECT_EQ(FT_checkError(session, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(server.received(road.up).empty(), size == 0 && std::string_view(road.up) == "FT_pushBuffer64");
        EXPECT_TRUE(files.content(remote).text() == bytes);

        ASSERT_EQ(FT_getFile(session, remote, local.path("copy").c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_FALSE(server.received(road.down).empty());
        EXPECT_TRUE(contents(local.path("copy")) == bytes);
    }
}

INSTANTIATE_TEST_SUITE_P(
    Servers, Roads,
    testing::Values(Road{"Written", FT_putFile, 1, 10, {}, "FT_write64", "FT_read64"},
                    Road{"WrittenWithOldCalls",
                         FT_putFile,
                         1,
                         10,
                         {"FT_write64", "FT_read64", "FT_getFileLength64"},
                         "FT_write",
                         "FT_read"},
                    Road{"Pushed1_7", FT_pushFile, 1, 7, {}, "FT_write", "FT_read64"},
                    Road{"Pushed1_9", FT_pushFile, 1, 9, {}, "FT_pushBuffer", "FT_read64"},
                    Road{"Pushed1_10", FT_pushFile, 1, 10, {}, "FT_pushBuffer64", "FT_read64"},
                    Road{"Pushed2_0", FT_pushFile, 2, 0, {}, "FT_pushBuffer64", "FT_read64"},
                    Road{"PushedToUnknownVersion", FT_pushFile, 0, 0, {}, "FT_write64", "FT_read64"}),
    [](const auto &info) { return info.param.name; });

/// Sparse at both ends, and read through a pipe on its way back, so that it takes little memory and no disk. To be
/// quick, it is sent from a file in memory, where holes cost nothing, and comes back without the wire.
TEST_F(RemoteFiles, AFileAboveFourGiBArrivesWhole) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "takes too long under a sanitizer";
#endif
    constexpr int64_t gib = 1 << 30, size = 4 * gib + piece + 5;
    const LocalFile sparse(memfd_create("sparse", MFD_CLOEXEC));
    ASSERT_EQ(ftruncate(sparse.descriptor(), size), 0);
    const std::string name = "/proc/self/fd/" + std::to_string(sparse.descriptor());
    std::fstream file(name, std::ios::binary | std::ios::in | std::ios::out);
    FileContent expected;
    for (const int64_t place : {int64_t{0}, 2 * gib - 3, 4 * gib - 3, size - 6}) {
        file.seekp(place) << "marked";
        expected.write(place, "marked");
    }
    file.close();
    server.keep_calls(false);

    ASSERT_EQ(FT_putFile(session, name.c_str(), remote, nullptr), TANVORO_RESULT_OK);
    const FileContent content = files.content(remote);
    ASSERT_EQ(content.size(), size);
    for (int64_t offset = 0; offset < size; offset += piece)
        ASSERT_TRUE(content.read(offset, piece) == expected.read(offset, piece)) << offset;

    server.serve_in_process();
    ASSERT_EQ(INIT_useLPC(connection, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(mkfifo(local.path("pipe").c_str(), 0600), 0);
    std::thread reader([&] {
        const LocalFile pipe = open_for_reading(local.path("pipe").c_str());
        std::string bytes(piece, '\0');
        int64_t offset = 0, got;
        for (; (got = pipe.read_at(bytes.data(), piece, offset)) > 0; offset += got)
            ASSERT_TRUE(bytes.substr(0, static_cast<size_t>(got)) == expected.read(offset, got)) << offset;
        EXPECT_EQ(offset, size);
    });
    EXPECT_EQ(FT_getFile(session, remote, local.path("pipe").c_str(), nullptr), TANVORO_RESULT_OK);
    reader.join();
}

TEST_F(RemoteFiles, AnUploadSaysWhenItHasEnded) {
    const std::string name = local.file(pattern(2 * piece + 7));
    const auto procedures = [&] {
        Lines names;
        for (const ReceivedCall &call : server.received()) names.push_back(call.name.substr(3));
        server.forget();
        return names;
    };
    ASSERT_EQ(FT_putFile(session, name.c_str(), remote, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(procedures(), (Lines{"delete", "write64", "write64", "write64", "checkError"}));

    ASSERT_EQ(FT_pushFile(session, name.c_str(), remote, nullptr), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_pushBuffer"));
    EXPECT_EQ(procedures(), (Lines{"delete", "query_api_version", "pushBuffer64", "pushBuffer64", "pushBuffer64",
                                   "pushBuffer", "checkError"}));
}

TEST_F(RemoteFiles, EveryFailureIsReported) {
    const std::string bytes = pattern(2 * piece + 7), name = local.file(bytes), copy = local.path("copy");
    const auto put = [&](const std::string &from, const char *to) {
        return FT_putFile(session, from.c_str(), to, nullptr);
    };
    const auto get = [&](const char *from, const std::string &to) {
        return FT_getFile(session, from, to.c_str(), nullptr);
    };
    files.put(remote, "before");

    // Nothing has changed when the local file cannot be read, or there is nothing to fetch.
    EXPECT_EQ(put(local.path("missing"), remote), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(put(local.path(), remote), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(files.content(remote).text(), "before");
    EXPECT_EQ(get("/harddisk0/missing", name), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(get("/harddisk0", name), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_TRUE(contents(name) == bytes);

    EXPECT_EQ(put("/proc/self/mem", remote), TANVORO_RESULT_SYSTEM_ERROR); // opens, but cannot be read at its start
    EXPECT_EQ(FT_pushFile(session, "/proc/self/mem", remote, nullptr), TANVORO_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(put(name, "/harddisk0"), TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH);
    EXPECT_TRUE(server.received("FT_pushBuffer").empty()); // the pushed file has not ended
    EXPECT_EQ(put(name, "/harddisk0/missing/file"), TANVORO_RESULT_FILE_NOT_FOUND);

    files.set_capacity(2 * piece);
    EXPECT_EQ(put(name, remote), TANVORO_RESULT_DISK_FULL);
    EXPECT_EQ(files.content(remote).size(), 2 * piece);
    files.set_capacity(INT64_MAX);
    server.answer("FT_checkError", {.result = TANVORO_RESULT_DISK_FULL, .times = 1});
    EXPECT_EQ(put(name, remote), TANVORO_RESULT_DISK_FULL); // found after the last piece was answered
    EXPECT_EQ(put(name, remote), TANVORO_RESULT_OK);

    // An old file that the server cannot delete must not show behind the end of the new one.
    for (const int32_t size : {2 * piece + 7, 2 * piece + 8}) {
        files.put(remote, pattern(size));
        server.answer("FT_delete", {.result = TANVORO_RESULT_BUSY, .times = 1});
        EXPECT_EQ(put(name, remote), size == 2 * piece + 7 ? TANVORO_RESULT_OK : TANVORO_RESULT_BUSY);
    }
    files.put(remote, bytes);

    EXPECT_EQ(get(remote, local.path()), TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_EQ(get(remote, "/dev/full"), TANVORO_RESULT_DISK_FULL);
    server.answer("FT_read64", {.delay = 0ms, .times = 1});
    server.answer("FT_read64", {.result = TANVORO_RESULT_SYSTEM_ERROR, .times = 1});
    EXPECT_EQ(get(remote, copy), TANVORO_RESULT_SYSTEM_ERROR);
    EXPECT_TRUE(contents(copy) == bytes.substr(0, piece));
}

TEST_F(RemoteFiles, AnUploadDoesNotFailForWhatBecameOfTheOneBefore) {
    const std::string large = local.file(pattern(piece)), small = local.path("small");
    store(small, "bytes");
    for (const char *next : {remote, "/harddisk0/another file"}) {
        files.set_capacity(100);
        EXPECT_EQ(FT_pushFile(session, large.c_str(), remote, nullptr), TANVORO_RESULT_DISK_FULL);
        EXPECT_EQ(FT_putFile(session, small.c_str(), next, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(FT_checkError(session, nullptr), TANVORO_RESULT_OK);
    }
}

TEST_F(RemoteFiles, APushWhoseConnectionHasGoneIsNoSuccess) {
    const std::string name = local.file("bytes");
    server.answer("FT_query_api_version", {.held = true, .times = 1});
    Ticket ticket;
    ASSERT_EQ(FT_pushFile(session, name.c_str(), remote, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_query_api_version"));
    std::function<void()> cut = [&] { // behind the last piece, on the thread that sends
        server.cut();
        while (FT_checkError(session, nullptr) != TANVORO_RESULT_CONNECTION_FAILED) {
        }
    };
    NB_registerProgressCallback(ticket, 1, 0, reinterpret_cast<char *>(&cut),
                                [](char *cut) { (*reinterpret_cast<std::function<void()> *>(cut))(); });
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
}

/// The server lacks what it would need to say so, or to take pushes at all.
TEST_F(RemoteFiles, AFileThatWasPushedInPartIsNoSuccess) {
    const std::string bytes = pattern(3 * piece), name = local.file(bytes);
    const auto push = [&](TanvoroSessionHandle *session) {
        return FT_pushFile(session, name.c_str(), remote, nullptr);
    };
    server.fingerprint("FT_checkError", "another version's");
    Connection other(server);
    Session others(other, FT_openSession, FT_closeSession);
    server.answer("FT_checkError", {.unknown = true});
    for (Session *each : {&session, &others}) {
        files.set_capacity(piece);
        EXPECT_EQ(push(*each), TANVORO_RESULT_SYSTEM_ERROR);
        files.set_capacity(INT64_MAX);
        EXPECT_EQ(push(*each), TANVORO_RESULT_OK);
        EXPECT_TRUE(files.content(remote).text() == bytes);
    }
    // What is there can be an old file that the server did not touch.
    EXPECT_EQ(FT_lockFile(others, remote, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(push(session), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(FT_unlockFile(others, remote, nullptr), TANVORO_RESULT_OK);

    server.answer("FT_checkError", {});
    server.answer("FT_pushBuffer64", {.unknown = true});
    EXPECT_EQ(push(session), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_EQ(push(session), TANVORO_RESULT_OK); // with answers
    EXPECT_TRUE(files.content(remote).text() == bytes);
}

/// A server in this process answers other calls before it has read the connection.
TEST_F(RemoteFiles, APushedFileIsThereWhenTheCallReturns) {
    server.serve_in_process();
    ASSERT_EQ(INIT_useLPC(connection, nullptr), TANVORO_RESULT_OK);
    const std::string bytes = pattern(40 * piece), name = local.file(bytes);
    ASSERT_EQ(FT_pushFile(session, name.c_str(), remote, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(files.content(remote).size(), 40 * piece);
}

TEST_F(RemoteFiles, APipeIsReadOnlyOnce) {
    LastingConnection lasting(server);
    Session session(lasting, FT_openSession, FT_closeSession);
    const std::string name = local.path("pipe"), bytes = pattern(1000);
    ASSERT_EQ(mkfifo(name.c_str(), 0600), 0);
    Ticket ticket;
    ASSERT_EQ(FT_pushFile(session, name.c_str(), remote, ticket), TANVORO_RESULT_OK);
    std::ofstream pipe(name, std::ios::binary);
    pipe << bytes << std::flush;
    ASSERT_TRUE(server.wait_for_calls("FT_pushBuffer64"));
    server.cut();
    ASSERT_TRUE(lasting.made(2));
    pipe << bytes;
    pipe.close();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
}

TEST_F(RemoteFiles, AnUploadOfAFileThatLosesItsEndIsNoSuccess) {
    const std::string name = local.file(pattern(3 * piece));
    server.answer("FT_write64", {.held = true, .times = 1});
    Ticket ticket;
    ASSERT_EQ(FT_putFile(session, name.c_str(), remote, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_write64"));
    std::filesystem::resize_file(name, piece + 100);
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_SYSTEM_ERROR);
}

/// The system takes a part of the second piece, and nothing after that.
TEST_F(RemoteFiles, AShortLocalWriteIsNoSuccess) {
    files.put(remote, pattern(2 * piece));
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit limited = {piece + 100, before.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &limited);
    const TanvoroResult result = FT_getFile(session, remote, local.path("copy").c_str(), nullptr);
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(result, TANVORO_RESULT_SYSTEM_ERROR);
    EXPECT_TRUE(contents(local.path("copy")) == pattern(piece + 100));
}

/// The server answers every read, but one before the end of the file with nothing.
TEST_F(RemoteFiles, HalfADownloadIsNoSuccess) {
    const std::string copy = local.path("copy");
    files.put(remote, pattern(3 * piece));
    for (const char *procedure : {"FT_read64", "FT_read"}) {
        server.answer(procedure, {.times = 1});
        server.answer(procedure, {.result = TANVORO_RESULT_OK, .times = 1});
        EXPECT_EQ(FT_getFile(session, remote, copy.c_str(), nullptr), TANVORO_RESULT_SYSTEM_ERROR) << procedure;
        EXPECT_TRUE(contents(copy) == pattern(piece)) << procedure;
        EXPECT_EQ(FT_getFile(session, remote, copy.c_str(), nullptr), TANVORO_RESULT_OK) << procedure;
        server.answer(procedure, {.unknown = true}); // as on older servers
    }
}

/// A name that is not UTF-8 shows which names are taken for that.
TEST_F(RemoteFiles, NamesAreUtf8WhereTheProgramSaysSo) {
    const std::string file = local.path("\xff");
    const char *name = file.c_str();
    store(file, "bytes");
    EXPECT_EQ(FT_putFile(session, name, remote, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_putFileEx(session, name, false, remote, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_putFileEx(session, name, true, remote, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FT_getFileEx(session, remote, name, true, nullptr), TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH);

    INIT_setClientVersion(connection, "UTF8_version", "3", nullptr);
    EXPECT_EQ(FT_putFile(session, name, remote, nullptr), TANVORO_RESULT_OK);
    INIT_setClientVersion(connection, "UTF8_version", "4", nullptr);
    EXPECT_EQ(FT_putFile(session, name, remote, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FT_pushFile(session, name, remote, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FT_getFile(session, remote, name, nullptr), TANVORO_RESULT_OK); // this one never asks
}

TEST_F(RemoteFiles, ACancelEndsATransferWithinOnePiece) {
    const std::string name = local.file(pattern(9 * piece)), copy = local.path("copy");
    const struct {
        const char *held; // the call that is under way when the cancel comes
        std::function<TanvoroResult(TanvoroNBTicket *)> start;
    } transfers[] = {
        {"FT_delete", [&](TanvoroNBTicket *t) { return FT_putFile(session, name.c_str(), remote, t); }},
        {"FT_write64", [&](TanvoroNBTicket *t) { return FT_putFile(session, name.c_str(), remote, t); }},
        {"FT_query_api_version", [&](TanvoroNBTicket *t) { return FT_pushFile(session, name.c_str(), remote, t); }},
        {"FT_getFileLength64", [&](TanvoroNBTicket *t) { return FT_getFile(session, remote, copy.c_str(), t); }},
        {"FT_read64", [&](TanvoroNBTicket *t) { return FT_getFile(session, remote, copy.c_str(), t); }},
    };
    for (const auto &[held, start] : transfers) {
        SCOPED_TRACE(held);
        files.put(remote, pattern(9 * piece));
        server.answer(held, {.held = true, .times = 1});
        server.forget();
        Ticket ticket;
        ASSERT_EQ(start(ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls(held));
        EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
        server.release();
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
        FT_query_api_version(connection, nullptr, nullptr, nullptr); // arrives behind what was pushed
        EXPECT_LE(pieces().size(), 2u);                              // the end of a pushed file counts as one here
    }
}

/// Its connection stands, but nothing is answered any more.
TEST_F(RemoteFiles, ACancelEndsATransferToAServerThatHangs) {
    clock_set_speed(20);
    const std::string name = local.file(pattern(piece));
    for (const char *procedure : {"FT_write64", "FT_checkError"}) server.answer(procedure, {.silent = true});
    Ticket ticket;
    ASSERT_EQ(FT_putFile(session, name.c_str(), remote, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_write64"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    clock_set_speed(1);
}

/// Whoever has the other end of the pipe does not come, or does nothing.
TEST_F(RemoteFiles, ACancelEndsATransferThatAPipeHoldsUp) {
    const std::string pipe = local.path("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    files.put(remote, pattern(piece));
    for (const bool open : {false, true})
        for (const bool upload : {false, true}) {
            const LocalFile other_end(open ? ::open(pipe.c_str(), O_RDWR) : -1);
            Ticket ticket;
            ASSERT_EQ(upload ? FT_putFile(session, pipe.c_str(), remote, ticket)
                             : FT_getFile(session, remote, pipe.c_str(), ticket),
                      TANVORO_RESULT_OK);
            std::this_thread::sleep_for(20ms);
            EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
            EXPECT_EQ(files.content(remote).size(), piece); // nothing has come in its place
        }
}

TEST_F(RemoteFiles, OnlyACallThatHasEndedIsAtOneHundredPercent) {
    const std::string copy = local.path("copy");
    files.put(remote, pattern(piece + 1));
    server.answer("FT_getFileLength64", {.serve = outputs("length", 1)}); // it has grown since
    server.answer("FT_read64", {.delay = 0ms, .times = 1});
    server.answer("FT_read64", {.held = true, .times = 1});
    Ticket ticket;
    ASSERT_EQ(FT_getFile(session, remote, copy.c_str(), ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_read64", 2));
    EXPECT_EQ(ticket.percent(), 99);
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.percent(), 100);
}

// ---- Pieces of files

TEST_F(RemoteFiles, ReadsAndWritesAreMadeOfPieces) {
    const std::string bytes = pattern(2 * piece + 37856);
    const auto length = static_cast<int32_t>(bytes.size());
    EXPECT_EQ(FT_write(session, remote, bytes.data(), 1000, length, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(pieces(), (Lines{"write 1000 131072", "write 132072 131072", "write 263144 37856"}));
    EXPECT_TRUE(files.content(remote).text() == std::string(1000, '\0') + bytes);

    server.forget();
    EXPECT_EQ(FT_write64(session, remote, bytes.data(), 0, length, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(pieces(), Lines{"write64 0 300000"});

    std::string buffer(bytes.size(), 'x');
    int32_t count = length;
    server.forget();
    files.put(remote, bytes);
    EXPECT_EQ(FT_read(session, remote, buffer.data(), piece, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(count, length - piece);
    EXPECT_TRUE(buffer.substr(0, count) == bytes.substr(piece));
    EXPECT_EQ(pieces(), (Lines{"read 131072 131072", "read 262144 131072", "read 300000 131072"}));

    // The second piece fails: the first one is the caller's.
    server.answer("FT_read", {.delay = 0ms, .times = 1});
    server.answer("FT_read", {.result = TANVORO_RESULT_BUSY, .times = 1});
    count = length;
    EXPECT_EQ(FT_read(session, remote, buffer.data(), 0, &count, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(count, piece);

    // A server that sends more than it was asked for.
    server.answer("FT_read", {.serve = outputs("buf", std::string("0123456789")), .times = 1});
    buffer = "abcdefghijkl";
    count = 4;
    EXPECT_EQ(FT_read(session, remote, buffer.data(), 0, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(buffer, "0123efghijkl");
}

TEST_F(RemoteFiles, WhatCannotBeAskedForIsNotSent) {
    char buffer[4] = {};
    int32_t count = 0;
    EXPECT_EQ(FT_read(session, remote, buffer, 0, &count, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(FT_write(session, remote, buffer, 0, 0, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(FT_read(session, remote, buffer, 0, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(FT_write(session, remote, nullptr, 0, 4, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(FT_write64(session, remote, nullptr, 0, 4, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(FT_putFile(session, nullptr, remote, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(FT_getFile(session, nullptr, "a", nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(FT_getDriveEvents(session, nullptr, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_TRUE(server.received().empty());
}

/// The calls of older servers have 32-bit offsets: a piece behind them would land at the start of the file.
TEST_F(RemoteFiles, NoOffsetIsCutToThirtyTwoBits) {
    const std::string bytes = pattern(piece + 1);
    EXPECT_EQ(FT_write(session, remote, bytes.data(), INT32_MAX - piece + 1, piece + 1, nullptr),
              TANVORO_RESULT_OFFSET_OUT_OF_RANGE);
    EXPECT_EQ(pieces(), Lines{"write 2147352576 131072"});
    EXPECT_EQ(files.content(remote).size(), int64_t{1} << 31);
}

/// The end of what is written has to have a number too.
TEST_F(RemoteFiles, NothingLiesBehindTheLargestOffset) {
    EXPECT_EQ(FT_write64(session, remote, "bytes", INT64_MAX - 4, 5, nullptr), TANVORO_RESULT_OFFSET_OUT_OF_RANGE);
    EXPECT_FALSE(files.exists(remote));
    EXPECT_EQ(FT_write64(session, remote, "bytes", INT64_MAX - 5, 5, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(files.content(remote).read(INT64_MAX - 5, 10), "bytes");
}

// ---- The file tree

TEST_F(RemoteFiles, FoldersAndFilesOnTheServer) {
    char *folder = nullptr;
    ASSERT_EQ(FT_mktmpdir(session, &folder, nullptr), TANVORO_RESULT_OK);
    const std::string base = folder;
    tanvoro_free(folder);
    const std::string a = base + "a", b = base + "b", sub = base + "sub";
    files.put(a, "content");
    EXPECT_EQ(FT_mkdir(session, sub.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_copy(session, a.c_str(), b.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_move(session, a.c_str(), (sub + "/c").c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(files.content(sub + "/c").text(), "content");

    uint8_t exists[3] = {7, 7, 7};
    EXPECT_EQ(FT_fileExists(session, a.c_str(), &exists[1], nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(exists[1], 0);
    EXPECT_EQ(FT_fileExists(session, b.c_str(), &exists[1], nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(exists[1], 1);
    EXPECT_EQ(exists[0] + exists[2], 14); // one byte is written

    int32_t length = 0;
    EXPECT_EQ(trpc_blocking_FT_getFileLength(session, b.c_str(), &length, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(length, 7);
    EXPECT_EQ(FT_getDirListSize(session, base.c_str(), &length, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(length, 2);
    TanvoroDirList *list = nullptr;
    ASSERT_EQ(FT_dirList(session, base.c_str(), &list, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(list->num_entries, 2);
    EXPECT_STREQ(list->names[0], "b");
    EXPECT_STREQ(list->names[1], "sub");
    EXPECT_EQ(list->int64s_1[0], 7);
    EXPECT_EQ(list->attribute_masks[1], TANVORO_FILE_READABLE | TANVORO_FILE_WRITABLE | TANVORO_FILE_IS_DIR);
    EXPECT_EQ(FT_freeDirList(connection, list, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(FT_getPartialDirList(session, base.c_str(), 1, 5, &list, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(list->num_entries, 1);
    EXPECT_STREQ(list->names[0], "sub");
    EXPECT_EQ(FT_freeDirList(nullptr, list, nullptr), TANVORO_RESULT_OK);

    EXPECT_EQ(FT_delete(session, b.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_delete(session, b.c_str(), nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FT_rmrfdir(session, base.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(files.exists(sub + "/c"));
}

TEST_F(RemoteFiles, ALockKeepsOtherSessionsOut) {
    Session other(connection, FT_openSession, FT_closeSession);
    files.put(remote, "mine");
    uint8_t myself = 1;
    EXPECT_EQ(FT_isFileLocked(session, remote, &myself, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_lockFile(session, remote, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_lockFile(other, remote, nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(FT_isFileLocked(session, remote, &myself, nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(myself, 1);
    EXPECT_EQ(FT_isFileLocked(other, remote, &myself, nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(myself, 0);
    EXPECT_EQ(FT_putFile(other, local.file("theirs").c_str(), remote, nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(files.content(remote).text(), "mine");
    EXPECT_EQ(FT_unlockFile(session, remote, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_lockFile(other, remote, nullptr), TANVORO_RESULT_OK);
}

/// It is there for the holder's own changes, and keeps others out meanwhile.
TEST_F(RemoteFiles, ALockOutlivesWhatItsHolderDoes) {
    Session other(connection, FT_openSession, FT_closeSession);
    const std::string folder = "/harddisk0/folder", file = folder + "/file", moved = folder + "/moved";
    const std::string name = local.file("newer");
    files.put(file, "old");
    ASSERT_EQ(FT_lockFile(session, file.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_putFile(session, name.c_str(), file.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_putFile(other, name.c_str(), file.c_str(), nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(FT_rmrfdir(other, folder.c_str(), nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(FT_move(session, file.c_str(), moved.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_delete(other, moved.c_str(), nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(FT_putFile(other, name.c_str(), file.c_str(), nullptr), TANVORO_RESULT_OK);

    // Also when nothing is left of the file.
    EXPECT_EQ(FT_delete(session, moved.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_putFile(other, name.c_str(), moved.c_str(), nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(FT_unlockFile(session, moved.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_putFile(other, name.c_str(), moved.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_lockFile(session, file.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_rmrfdir(session, folder.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(files.exists(folder));
}

TEST_F(RemoteFiles, AClientThatHasGoneKeepsNobodyOut) {
    const ShortSleeps sleeps;
    std::optional<LastingConnection> lasting(std::in_place, server);
    TanvoroSessionHandle holder{}; // which nobody closes
    uint8_t myself = 0;
    files.put(remote, "bytes");
    ASSERT_EQ(FT_openSession(*lasting, &holder, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(FT_lockFile(&holder, remote, nullptr), TANVORO_RESULT_OK);
    server.cut();
    ASSERT_TRUE(lasting->made(2));
    EXPECT_EQ(FT_isFileLocked(&holder, remote, &myself, nullptr), TANVORO_RESULT_FILE_LOCKED);
    EXPECT_EQ(myself, 1);

    Connection connection(server);
    Session session(connection, FT_openSession, FT_closeSession);
    EXPECT_EQ(FT_lockFile(session, remote, nullptr), TANVORO_RESULT_FILE_LOCKED);
    lasting.reset();
    ASSERT_TRUE(server.wait_for_connections(1));
    EXPECT_EQ(FT_isFileLocked(session, remote, &myself, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_lockFile(session, remote, nullptr), TANVORO_RESULT_OK);
}

TEST_F(RemoteFiles, OtherStoresUseTheTreeToo) {
    const std::string folder = "/scsi0/tmp/archives"; // the server's own drive has two names
    files.put(folder + "/b", "bytes");
    files.put(folder + "/a/1", "");
    EXPECT_EQ(files.list("/not-scsi0/tmp/archives"), (Lines{"a", "b"}));
    EXPECT_EQ(files.content(folder + "/b").text(), "bytes");
    int64_t length = 0;
    EXPECT_EQ(FT_getFileLength64(session, (folder + "/b").c_str(), &length, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(length, 5);

    EXPECT_EQ(FT_lockFile(session, (folder + "/b").c_str(), nullptr), TANVORO_RESULT_OK);
    files.set_capacity(10);
    const std::pair<std::function<void()>, TanvoroResult> refusals[] = {
        {[&] { files.content(folder); }, TANVORO_RESULT_FILE_NOT_FOUND},
        {[&] { files.content(folder + "/c"); }, TANVORO_RESULT_FILE_NOT_FOUND},
        {[&] { files.list(folder + "/b"); }, TANVORO_RESULT_FILE_NOT_FOUND},
        {[&] { files.remove(folder + "/c"); }, TANVORO_RESULT_FILE_NOT_FOUND},
        {[&] { files.remove(folder + "/b"); }, TANVORO_RESULT_FILE_LOCKED},
        {[&] { files.remove("/scsi0"); }, TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH},
        {[&] { files.put(folder + "/b", ""); }, TANVORO_RESULT_FILE_LOCKED},
        {[&] { files.put(folder, ""); }, TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH},
        {[&] { files.put(folder + "/a/1/2", ""); }, TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH},
        {[&] { files.put(folder + "/a/1", "123456"); }, TANVORO_RESULT_DISK_FULL},
    };
    for (const auto &[act, expected] : refusals) {
        TanvoroResult result = TANVORO_RESULT_OK;
        try {
            act();
        } catch (const Refusal &refusal) {
            result = refusal.result;
        }
        EXPECT_EQ(result, expected) << &act - &refusals[0].first;
    }
    files.remove(folder);
    EXPECT_FALSE(files.exists(folder + "/a/1"));
}

/// They ask nobody, and still need a connection.
TEST_F(RemoteFiles, OpeningAFileDoesNothing) {
    EXPECT_EQ(FT_open(session, "no such file", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(FT_close(session, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.received().empty());
    INIT_forceDisconnect(connection);
    EXPECT_EQ(FT_open(session, "a file", nullptr), TANVORO_RESULT_CONNECTION_FAILED);
}

// ---- Drives

TEST_F(RemoteFiles, DriveEventsAreDeliveredUntilTheCancel) {
    TanvoroFTDriveEvent *copy = nullptr; // of the first event
    Follower<TanvoroFTDriveEvent> drives([&](TanvoroFTDriveEvent &event) {
        if (!copy) FT_duplicateDriveEvent(&copy, &event);
    });
    drives.follow(FT_getDriveEvents, session);
    ASSERT_TRUE(server.wait_for_interest(message_drive));
    files.insert_drive("/zip0", TANVORO_FILE_IS_ZIP);
    files.eject_drive("/zip0");
    server.broadcast({.code = message_drive, .arg1 = 1, .arg2 = 5, .arg3 = 2});
    const auto events = drives.take(3);
    EXPECT_EQ(drives.ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(files.exists("/zip0"), false);

    ASSERT_EQ(events.size(), 3u);
    EXPECT_STREQ(events[0]->str_1, "/zip0");
    EXPECT_EQ(events[0]->int_1, TANVORO_FILE_IS_ZIP);
    EXPECT_EQ(events[1]->int_1, 0);
    EXPECT_EQ(events[2]->str_1, nullptr);
    EXPECT_EQ(events[2]->int_1, 5);
    EXPECT_STREQ(copy->str_1, "/zip0");
    EXPECT_EQ(copy->int_1, TANVORO_FILE_IS_ZIP);
    TanvoroFTDriveEvent *untouched = copy;
    FT_duplicateDriveEvent(&untouched, nullptr);
    EXPECT_EQ(untouched, copy);
    FT_freeDriveEvent(copy);
    FT_freeDriveEvent(nullptr);
}

// ---- A transfer as a step of a longer call

struct Steps : RemoteFiles {
    /// Starts an upload of nine pieces as a step from 50 to 99 percent of a call on the ticket.
    void start(TanvoroNBTicket *ticket) {
        caller = ticket;
        ASSERT_EQ(trpc_nb_spawn2(ticket, {upload, this}, "steps"), 0);
    }
    /// The step passes its progress and its cancel on once the thread that has started it runs on.
    static bool has_reached(Ticket &ticket, float percent) {
        return eventually([&] { return ticket.percent() >= percent; });
    }
    static int32_t upload(void *state) {
        auto &self = *static_cast<Steps *>(state);
        const TanvoroResult result =
            run_inner_call(self.caller, {.from = 50, .share = 49}, [&](TanvoroNBTicket *step) {
                return FT_putFile(self.session, self.name.c_str(), remote, step);
            });
        NB_checkTicket(self.caller, &self.reached, nullptr, nullptr);
        return result;
    }

    TanvoroNBTicket *caller = nullptr;
    const std::string name = local.file(pattern(9 * piece));
    float reached = 0;
};

TEST_F(Steps, ProgressIsAPartOfTheCallers) {
    server.answer("FT_write64", {.delay = 0ms, .times = 4});
    server.answer("FT_write64", {.held = true, .times = 1});
    Ticket ticket;
    start(ticket);
    ASSERT_TRUE(server.wait_for_calls("FT_write64", 5));
    EXPECT_TRUE(has_reached(ticket, 70));
    EXPECT_FLOAT_EQ(ticket.percent(), 50 + 44 * 0.49f); // four of nine pieces
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    EXPECT_FLOAT_EQ(reached, 99);
}

TEST_F(Steps, ACancelEndsTheStepToo) {
    server.answer("FT_write64", {.delay = 0ms, .times = 1});
    server.answer("FT_write64", {.held = true, .times = 1});
    Ticket ticket;
    start(ticket);
    ASSERT_TRUE(server.wait_for_calls("FT_write64", 2));
    EXPECT_TRUE(has_reached(ticket, 51));
    EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(pieces().size(), 2u);
}

/// The call belongs to work that was canceled before the call began.
TEST_F(Steps, ACancelFromBeforeEndsTheStepToo) {
    const auto work = [](void *state) {
        while (!nb_is_canceled(nullptr)) std::this_thread::yield();
        TanvoroNBTicket own = {-1, nullptr};
        static_cast<Steps *>(state)->caller = &own;
        return nb_run(&own, {upload, state}, "steps");
    };
    server.answer("FT_write64", {.delay = 20ms}); // the step may have begun when the cancel reaches it
    Ticket ticket;
    ASSERT_EQ(trpc_nb_spawn2(ticket, {work, this}, "work"), 0);
    EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
    EXPECT_LT(pieces().size(), 9u);
}

// ---- Files that a longer call leaves on the server for a while

struct LongerCalls : RemoteFiles {
    /// Has the server make a file out of another one, and fetches it.
    TanvoroResult convert(TanvoroNBTicket *ticket) {
        ServerFiles on_server(connection);
        TanvoroResult result = on_server.make_folder();
        if (result != TANVORO_RESULT_OK) return result;
        folder = on_server.folder();
        const std::string source = folder + "source", named_by_server = "/harddisk0/made";
        result = on_server.send(name.c_str(), source, ticket, {.share = 50});
        if (result == TANVORO_RESULT_OK)
            result = FT_copy(on_server.session().get(), source.c_str(), named_by_server.c_str(), nullptr);
        if (result != TANVORO_RESULT_OK) return result;
        on_server.remove_at_end(named_by_server);
        result = on_server.fetch(named_by_server, local.path("made").c_str(), ticket, {.from = 50, .share = 49});
        return result == TANVORO_RESULT_OK ? on_server.finish() : result;
    }
    /// What is left on the server: sessions beside the program's own, the folder and the file.
    int left() {
        return server.accounts.sessions("FT") - 1 + files.exists(folder) + files.exists("/harddisk0/made");
    }

    const std::string name = local.file(pattern(2 * piece));
    std::string folder = "none";
    TanvoroNBTicket *caller = nullptr;
};

TEST_F(LongerCalls, LeaveNothingOnTheServerHoweverTheyEnd) {
    EXPECT_EQ(convert(nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(contents(local.path("made")), contents(name));
    EXPECT_EQ(left(), 0);
    for (const char *procedure : {"FT_openSession", "FT_mktmpdir", "FT_write64", "FT_copy", "FT_read64"}) {
        server.answer(procedure, {.result = TANVORO_RESULT_DISK_FULL, .times = 1});
        EXPECT_EQ(convert(nullptr), TANVORO_RESULT_DISK_FULL) << procedure;
        EXPECT_EQ(left(), 0) << procedure;
    }
    for (const char *procedure : {"FT_write64", "FT_read64"}) {
        server.answer(procedure, {.held = true, .times = 1});
        server.forget();
        Ticket ticket;
        caller = ticket;
        const auto work = [](void *state) -> int32_t {
            auto &self = *static_cast<LongerCalls *>(state);
            return self.convert(self.caller);
        };
        ASSERT_EQ(trpc_nb_spawn2(ticket, {work, this}, "convert"), 0);
        ASSERT_TRUE(server.wait_for_calls(procedure));
        EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
        server.release();
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
        EXPECT_EQ(left(), 0) << procedure;
    }
}

TEST_F(LongerCalls, AskForNothingOnASessionThatTheServerRefuses) {
    server.answer("FT_openSession", {.result = TANVORO_RESULT_ACCESS_DENIED});
    server.forget();
    {
        ServerFiles on_server(connection);
        on_server.remove_at_end("/harddisk0/made");
        EXPECT_EQ(on_server.fetch("/harddisk0/made", local.path("made").c_str(), nullptr, {}),
                  TANVORO_RESULT_ACCESS_DENIED);
    }
    EXPECT_EQ(server.received().size(), 1u);
}

TEST_F(LongerCalls, CloseTheirSessionWhenTheConnectionIsBack) {
    LastingConnection lasting(server);
    FileSession session(lasting);
    std::atomic<int32_t> &state = tanvoro_get_tshx(lasting)->fubar;
    state = connection_lost; // calls are refused from now on
    std::thread link([&] {
        EXPECT_TRUE(eventually([] { return clock_sleepers() > 0; }));
        state = connection_up;
    });
    EXPECT_EQ(session.close(), TANVORO_RESULT_OK);
    state = connection_up;
    link.join();
    EXPECT_EQ(left(), 0);
}

TEST_F(LongerCalls, CanTellWhetherTheServerIsTidy) {
    for (const char *procedure : {"FT_delete", "FT_rmrfdir", "FT_closeSession"}) {
        if (procedure == std::string("FT_delete"))
            server.answer(procedure, {.delay = 0ms, .times = 1}); // the upload's
        server.answer(procedure, {.result = TANVORO_RESULT_ACCESS_DENIED, .times = 1});
        EXPECT_EQ(convert(nullptr), TANVORO_RESULT_ACCESS_DENIED) << procedure;
    }
}

TEST_F(LongerCalls, AFolderNeedsAName) {
    for (const char *answer : {"", "/"}) {
        server.answer("FT_mktmpdir", {.serve = outputs("dirName", answer)});
        EXPECT_EQ(convert(nullptr), TANVORO_RESULT_SYSTEM_ERROR);
    }
    server.answer("FT_mktmpdir", {.result = TANVORO_RESULT_OK});
    EXPECT_EQ(convert(nullptr), TANVORO_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(server.received("FT_rmrfdir").size(), 0u);
}

} // namespace

} // namespace tanvoro
