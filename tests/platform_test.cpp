// Clock, semaphores, heap, trace and server handles of the core library.
#include "platform/clock.h"
#include "platform/handle.h"
#include "platform/heap.h"
#include "platform/lock.h"
#include "platform/thread.h"
#include "platform/trace.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace tanvoro {
namespace {

using Text = std::unique_ptr<char, HeapDeleter>;
using namespace std::chrono_literals;

// ---- Clock. The first test needs one that nobody has taken control of.

TEST(Clock, ATimedWaitDoesNotPoll) {
    std::mutex mutex;
    std::condition_variable signal;
    std::unique_lock lock(mutex);
    int looks = 0;
    const Moment end = clock_now() + 50ms;
    EXPECT_GE(clock_poll_time(end), 40);
    EXPECT_FALSE(wait_until(signal, lock, end, [&] { return ++looks > 1000; }));
    EXPECT_GE(clock_now(), end);
    EXPECT_LE(looks, 10);
    EXPECT_EQ(clock_poll_time(end), 0);
    EXPECT_EQ(clock_poll_time(never), -1);
}

TEST(Clock, TestsMoveIt) {
    const auto started = std::chrono::steady_clock::now();
    clock_set_speed(0);
    const Moment now = clock_now();
    const int64_t time = tanvoro_core_time(nullptr);
    std::atomic<bool> awake{false};
    std::thread sleeper([&] {
        Sleep(3'600'000);
        awake = true;
    });
    while (clock_sleepers() == 0) std::this_thread::yield();
    clock_advance(3599s);
    EXPECT_EQ(clock_now(), now + 3599s);
    std::this_thread::sleep_for(5ms);
    EXPECT_FALSE(awake);
    clock_advance(1s);
    sleeper.join();
    EXPECT_EQ(clock_sleepers(), 0);
    EXPECT_NEAR(static_cast<double>(tanvoro_core_time(nullptr) - time), 3600, 5);

    clock_set_speed(100'000);
    Sleep(600'000);
    EXPECT_GE(clock_now(), now + 4200s);
    clock_set_speed(1);
    EXPECT_LT(std::chrono::steady_clock::now() - started, 60s);
}

// ---- Semaphores

TEST(Semaphore, AGiveOfAnyThreadIsRememberedOnce) {
    const std::unique_ptr<osa_mutex, void (*)(osa_mutex *)> semaphore(osa_mutex_create(), osa_mutex_destroy);
    osa_mutex *signal = semaphore.get();
    EXPECT_EQ(osa_mutex_trytake(signal), 0); // free at first
    EXPECT_NE(osa_mutex_trytake(signal), 0);
    EXPECT_NE(osa_mutex_take_timed(signal, {0, 1000}), 0);
    std::thread([&] {
        osa_mutex_give(signal);
        osa_mutex_give(signal);
    }).join();
    osa_mutex_take(signal);
    EXPECT_NE(osa_mutex_trytake(signal), 0);
    std::thread giver([&] { osa_mutex_give(signal); });
    EXPECT_EQ(osa_mutex_take_timed(signal, {60, 0}), 0);
    giver.join();
}

// ---- Heap

TEST(Heap, ABufferKeepsItsContentAsItGrows) {
    Buffer buffer;
    std::string expected;
    for (int i = 0; i < 5000; ++i) {
        buffer.put(i);
        expected.append(reinterpret_cast<const char *>(&i), sizeof i);
    }
    Buffer moved = std::move(buffer);
    EXPECT_TRUE(buffer.empty());
    EXPECT_EQ(std::string(reinterpret_cast<const char *>(moved.data()), moved.size()), expected);
    EXPECT_THROW(moved.extend(SIZE_MAX - 8), std::bad_alloc);
    EXPECT_EQ(moved.size(), expected.size());
    EXPECT_EQ(tanvoro_core_strdup(nullptr), nullptr);
}

// ---- Trace

void append(char *text, void *log) {
    static_cast<std::string *>(log)->append(text);
    throw 1; // the program's own affair
}

TEST(Trace, TheHookGetsTheFormattedText) {
    std::string log;
    tanvoro_trace("to nobody");
    tanvoro_trpc_trace_set_hook(append, &log);
    tanvoro_trace("%s %d\n", "uid", 7);
    tanvoro_trace("%s", std::string(5000, 'x').c_str());
    tanvoro_trpc_trace_set_hook(nullptr, nullptr);
    tanvoro_trace("to nobody");
    EXPECT_EQ(log, "uid 7\n" + std::string(5000, 'x'));
}

TEST(Trace, HooksChangeWhileOthersTrace) {
    struct Log {
        std::atomic<int> right{0}, wrong{0};
    } one, other;
    const auto to_one = [](char *, void *log) { ++(static_cast<Log *>(log)->right); };
    const auto to_other = [](char *, void *log) { ++(static_cast<Log *>(log)->wrong); };
    std::atomic<bool> over{false};
    std::thread tracer([&] {
        while (!over) tanvoro_trace("%d", 1);
    });
    for (int i = 0; i < 2000 || one.right == 0 || other.wrong == 0; ++i) {
        tanvoro_trpc_trace_set_hook(to_one, &one);
        tanvoro_trpc_trace_set_hook(to_other, &other);
    }
    over = true;
    tracer.join();
    tanvoro_trpc_trace_set_hook(nullptr, nullptr);
    EXPECT_EQ(one.wrong + other.right, 0); // a hook always gets its own state
}

TEST(Trace, Assertions) {
    static std::string seen;
    tanvoro_core_do_assert("p!=NULL", "nobody.cpp", 1);
    tanvoro_core_set_assert_callback([](char *condition, char *file, int line) {
        seen = std::string(condition) + " " + file + " " + std::to_string(line);
    });
    tanvoro_core_do_assert("p!=NULL", "file.cpp", 589);
    tanvoro_core_set_assert_callback(nullptr);
    EXPECT_EQ(seen, "p!=NULL file.cpp 589");
}

TEST(Trace, TheFileNameOfTheProcess) {
    trpc_tanvoro_global_set_dumpfile(nullptr); // whatever the environment says
    EXPECT_FALSE(trpc_tanvoro_global_has_dumpfile());
    trpc_tanvoro_global_set_dumpfile("a.log");
    trpc_tanvoro_global_set_dumpfile("b.log");
    EXPECT_TRUE(trpc_tanvoro_global_has_dumpfile());
    EXPECT_STREQ(Text(trpc_tanvoro_global_get_dumpfile()).get(), "b.log");
    trpc_tanvoro_global_set_dumpfile(nullptr);
    EXPECT_EQ(trpc_tanvoro_global_get_dumpfile(), nullptr);
}

TEST(Trace, SettingsOfTheEnvironment) {
    // The test program runs anew for this, and so loads the library with the variables set.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    setenv("TRPCDUMP", "from the environment", 1);
    setenv("TRPCDEBUG", "3", 1);
    EXPECT_EXIT(std::exit(std::strcmp(Text(trpc_tanvoro_global_get_dumpfile()).get(), "from the environment") ||
                          trpc_tanvoro_global_get_debug_bitmask() != 3),
                testing::ExitedWithCode(0), "");
    unsetenv("TRPCDUMP");
    unsetenv("TRPCDEBUG");
}

TEST(Trace, ExitFlagsOfCalls) {
    const int32_t first = tanvoro_core_get_dumpfile_counter(), second = tanvoro_core_get_dumpfile_counter();
    EXPECT_GT(first, 0);
    EXPECT_EQ(second, first + 1);
    EXPECT_EQ(tanvoro_core_set_dumpfile_exit_flag(first, first), -1);
    EXPECT_EQ(tanvoro_core_set_dumpfile_exit_flag(second, second), -1);
    EXPECT_EQ(tanvoro_core_set_dumpfile_exit_flag(first, -2), first);
    EXPECT_EQ(tanvoro_core_set_dumpfile_exit_flag(first, 0), -2);
}

TEST(Trace, OnlyTheOwnClientLibraryFits) {
    EXPECT_TRUE(tanvoro_core_check_lib_version("R3.4.011", core_phrase));
    EXPECT_FALSE(tanvoro_core_check_lib_version("R3.4.012", core_phrase));
    EXPECT_FALSE(tanvoro_core_check_lib_version("R3.4.011", "another phrase"));
    EXPECT_FALSE(tanvoro_core_check_lib_version(nullptr, nullptr));
}

// ---- Server handles

TEST(Handle, ReadableMemory) {
    const auto page = static_cast<size_t>(::sysconf(_SC_PAGESIZE));
    char *memory =
        static_cast<char *>(mmap(nullptr, 3 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_NE(memory, MAP_FAILED);
    char *end = memory + 2 * page;
    mprotect(end, page, PROT_NONE);
    errno = ENOENT;
    EXPECT_TRUE(readable(memory, 2 * page));
    EXPECT_TRUE(readable(end - 1, 1));
    EXPECT_TRUE(readable(end - page - 3, 6));
    EXPECT_FALSE(readable(end - 1, 2));
    EXPECT_FALSE(readable(end, 1));
    EXPECT_FALSE(readable(nullptr, 8));
    EXPECT_FALSE(readable(reinterpret_cast<void *>(3), 8));
    EXPECT_FALSE(readable(reinterpret_cast<void *>(-16), 64));
    EXPECT_EQ(errno, ENOENT);
    munmap(memory, 3 * page);
}

struct HandleTest : testing::Test {
    TanvoroServerHandle handle{};
    TanvoroServerHandleExtension extension;
    char username[8] = "jo", password[16] = "a secret word";

    HandleTest() {
        handle.self = &handle;
        add_handle(&handle);
        open_handle(&handle);
        handle.username = username;
        handle.password = password;
        handle.uid = 5;
        extension.texts = osa_mutex_create();
    }
    ~HandleTest() override {
        detach_extension(&handle);
        remove_handle(&handle);
        osa_mutex_destroy(extension.texts);
    }
};

TEST_F(HandleTest, Extension) {
    EXPECT_EQ(tanvoro_get_tshx(nullptr), nullptr);
    EXPECT_EQ(tanvoro_get_tshx(&handle), nullptr);
    attach_extension(&handle, "one.example", &extension);
    EXPECT_STREQ(handle.hostname, "one.example");
    EXPECT_EQ(tanvoro_get_tshx(&handle), &extension);

    TanvoroServerHandle moved = handle; // its hostname is not looked at
    moved.hostname = reinterpret_cast<char *>(8);
    EXPECT_EQ(tanvoro_get_tshx(&moved), nullptr);

    detach_extension(&handle);
    EXPECT_EQ(handle.hostname, nullptr);
    EXPECT_EQ(tanvoro_get_tshx(&handle), nullptr);
}

TEST_F(HandleTest, OneThatIsUsedIsNotClosed) {
    EXPECT_FALSE(is_handle(nullptr));
    {
        const HandleUse use(&handle);
        EXPECT_TRUE(use);
        EXPECT_EQ(HandleUse::of_this_thread(&handle), 1);
        EXPECT_FALSE(begin_closing(&handle, 0));
        EXPECT_TRUE(begin_closing(&handle, 1));
        EXPECT_FALSE(HandleUse(&handle)) << "who comes now";
        open_handle(&handle);
        EXPECT_TRUE(HandleUse(&handle));
    }
    EXPECT_TRUE(begin_closing(&handle, 0));
    remove_handle(&handle);
    EXPECT_FALSE(is_handle(&handle)) << "though it points to itself";
    EXPECT_EQ(add_handle(&handle), Adding::Begun);
    EXPECT_FALSE(HandleUse(&handle)) << "one that is not complete";
    open_handle(&handle);
    EXPECT_TRUE(HandleUse(&handle)) << "a new one at the same place";
}

TEST_F(HandleTest, CopiesCannotBeUsedForCalls) {
    attach_extension(&handle, "server.example", &extension);
    TanvoroServerHandle *copy = nullptr, *again = nullptr;
    tanvoro_duplicateTanvoroServerHandle(&copy, &handle);
    tanvoro_duplicateTanvoroServerHandle(&again, copy);
    tanvoro_freeTanvoroServerHandle(copy);
    EXPECT_STREQ(again->hostname, "server.example");
    EXPECT_STREQ(again->username, "jo");
    EXPECT_EQ(again->password, nullptr);
    EXPECT_EQ(again->uid, 5);
    EXPECT_NE(again->self, again);
    tanvoro_freeTanvoroServerHandle(again);
    tanvoro_duplicateTanvoroServerHandle(&copy, nullptr);
    EXPECT_EQ(copy, nullptr);
}

TEST_F(HandleTest, Credentials) {
    attach_extension(&handle, "server.example", &extension);
    const tanvoro::Credentials known = handle_credentials(&handle);
    EXPECT_EQ(known.username, "jo");
    EXPECT_EQ(known.password, "a secret word");
    EXPECT_EQ(handle_credentials(std::make_unique<TanvoroServerHandle>().get()).password, "");
}

} // namespace
} // namespace tanvoro
