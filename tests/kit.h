// What a test needs to be a program: a connection to the print server, sessions, calls on tickets, subscriptions,
// and a folder for local files. Each ends by itself. A whole test:
//
//     #include "kit.h"
//     #include "print_server/ft.h"
//
//     using namespace tanvoro;
//
//     TEST(Drives, AreFollowed) {
//         Server server;
//         Files &files = server.add<Files>();
//         Connection connection(server);
//         Session session(connection, FT_openSession, FT_closeSession);
//
//         Follower<TanvoroFTDriveEvent> drives;
//         drives.follow(FT_getDriveEvents, session);
//         ASSERT_TRUE(server.wait_for_interest(message_drive));
//         files.insert_drive("/zip0", TANVORO_FILE_IS_ZIP);
//         EXPECT_STREQ(drives.take(1).at(0)->str_1, "/zip0");
//
//         server.answer("FT_delete", {.silent = true});
//         Ticket ticket;
//         EXPECT_EQ(FT_delete(session, "/zip0/a file", ticket), TANVORO_RESULT_OK);
//         EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
//     }
//
// Waits are bounded: they end after a minute of real time and tell whether the condition holds.
#pragma once

#include "platform/clock.h"
#include "platform/owner.h"
#include "print_server/server.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <semaphore>
#include <thread>
#include <unistd.h>

namespace tanvoro {
inline namespace kit { // names of its own, beside those inside the server

using namespace std::chrono_literals;

/// A text that the library has allocated.
inline std::string taken(char *text) {
    const BlockOwner<char> owner(text);
    return text ? text : "(none)";
}

/// Waits for something that another thread does.
template <class Condition>
bool eventually(Condition holds) {
    const auto end = std::chrono::steady_clock::now() + 60s;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(1ms);
    }
    return true;
}

/// Watches over a wait that has no bound of its own: after a minute the test fails at that line, and `end` ends it.
class Bound {
public:
    /// A std::source_location, which Debian 12's clang does not have.
    struct Line {
        const char *file;
        int number;
        static constexpr Line current(const char *file = __builtin_FILE(), int number = __builtin_LINE()) {
            return {file, number};
        }
    };

    template <class End>
    Bound(const Line &line, End end)
        : thread_([this, line, end] {
              if (over_.try_acquire_for(60s)) return;
              ADD_FAILURE_AT(line.file, line.number) << "this has not ended after a minute";
              end();
          }) {}
    ~Bound() {
        over_.release();
        thread_.join();
    }

private:
    std::binary_semaphore over_{0};
    std::thread thread_;
};

/// Whether every other thread of the program waits for something.
inline bool others_wait() {
    const std::string self = std::to_string(::gettid());
    for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task")) {
        char status[128] = ""; // "7 (name) S ..."; nothing when the thread has just ended
        const int file = ::open((thread.path() / "stat").c_str(), O_RDONLY | O_CLOEXEC);
        if (file < 0 || ::read(file, status, sizeof status - 1) < 0) status[0] = '\0';
        ::close(file);
        const char *name_end = std::strrchr(status, ')');
        if (thread.path().filename() != self && name_end && name_end[2] == 'R') return false;
    }
    return true;
}

/// Lets sleeping threads sleep no longer than it takes to notice them. Meanwhile the clock stands still for those
/// who work, as far as possible, so that no time limit ends because the machine is busy.
class ShortSleeps {
public:
    ShortSleeps() {
        clock_set_speed(1); // sleeps that begin before the first of these changes are real
        thread_ = std::thread([this] {
            for (int busy = 0; !ended_; std::this_thread::sleep_for(1ms)) {
                if (clock_sleepers() == 0 || (!others_wait() && ++busy < 50)) continue;
                clock_advance(250ms);
                busy = 0;
            }
        });
    }
    ~ShortSleeps() {
        ended_ = true;
        thread_.join();
        clock_set_speed(1);
    }

private:
    std::atomic<bool> ended_{false};
    std::thread thread_;
};

// ---- Tickets

/// A ticket for one call, which is canceled when nobody has waited for it.
class Ticket {
public:
    Ticket() { NB_zero(&ticket_); }
    ~Ticket() {
        if (ticket_.ticket_id != -1) NB_cancel_block_destroy(&ticket_);
    }
    Ticket(const Ticket &) = delete;
    Ticket &operator=(const Ticket &) = delete;

    operator TanvoroNBTicket *() noexcept { return &ticket_; }

    /// Waits for the end of the call.
    TanvoroResult result(const Bound::Line &line = Bound::Line::current()) {
        const Bound bound(line, [this] { NB_cancel(&ticket_); });
        TanvoroResult result = TANVORO_RESULT_PENDING;
        EXPECT_EQ(NB_blockAndCheck(&ticket_, &result), TANVORO_RESULT_OK);
        return result;
    }
    TanvoroResult cancel(const Bound::Line &line = Bound::Line::current()) {
        EXPECT_EQ(NB_cancel(&ticket_), TANVORO_RESULT_OK);
        return result(line);
    }
    float percent() {
        float percent = -1;
        EXPECT_EQ(NB_checkTicket(&ticket_, &percent, nullptr, nullptr), TANVORO_RESULT_OK);
        return percent;
    }
    int32_t count() {
        int32_t count = -1;
        EXPECT_EQ(NB_checkTicket(&ticket_, nullptr, &count, nullptr), TANVORO_RESULT_OK);
        return count;
    }
    /// Waits until the call has counted so many.
    bool counted(int32_t count) {
        return eventually([&] {
            int32_t now = 0;
            return NB_checkTicket(&ticket_, nullptr, &now, nullptr) == TANVORO_RESULT_OK && now >= count;
        });
    }

private:
    TanvoroNBTicket ticket_;
};

// ---- Connections and sessions

class Connection {
public:
    explicit Connection(const Server &server, const char *user = nullptr, const char *password = nullptr) {
        EXPECT_EQ(INIT_connectToNonStandardServer("127.0.0.1", user, password, nullptr, server.port(), -1, -1,
                                                  &handle_, nullptr),
                  TANVORO_RESULT_OK);
    }
    ~Connection() { EXPECT_EQ(INIT_disconnectFromServer(&handle_, nullptr), TANVORO_RESULT_OK); }
    Connection(const Connection &) = delete;
    Connection &operator=(const Connection &) = delete;

    operator TanvoroServerHandle *() noexcept { return &handle_; }
    TanvoroServerHandle *operator->() noexcept { return &handle_; }

private:
    TanvoroServerHandle handle_;
};

/// A connection that comes back by itself when it breaks.
class LastingConnection {
public:
    explicit LastingConnection(const Server &server, const char *user = nullptr, const char *password = nullptr) {
        EXPECT_EQ(INIT_connect("127.0.0.1", user, password, nullptr, nullptr, nullptr, server.port(), -1, 10, -1,
                               true, &handle_, connect_),
                  TANVORO_RESULT_OK);
        EXPECT_TRUE(made(1));
    }
    ~LastingConnection() { EXPECT_EQ(INIT_disconnect(handle_, nullptr), TANVORO_RESULT_OK); }
    LastingConnection(const LastingConnection &) = delete;
    LastingConnection &operator=(const LastingConnection &) = delete;

    operator TanvoroServerHandle *() noexcept { return handle_; }
    TanvoroServerHandle *operator->() noexcept { return handle_; }

    /// Waits until the connection has been made so many times, the first one included.
    bool made(int32_t times) { return connect_.counted(times); }
    int32_t times_made() { return connect_.count(); }

private:
    TanvoroServerHandle *handle_ = nullptr;
    Ticket connect_;
};

/// A session of any family: `Session session(connection, FT_openSession, FT_closeSession);`. What else the function
/// that opens it takes follows behind.
class Session {
public:
    using Close = TanvoroResult(TanvoroSessionHandle *, TanvoroNBTicket *);

    template <class Open, class... Arguments>
    Session(TanvoroServerHandle *server, Open *open, Close *close, Arguments... arguments) : close_(close) {
        EXPECT_EQ(open(server, arguments..., &handle_, nullptr), TANVORO_RESULT_OK);
    }
    ~Session() {
        if (!close_) return;
        const TanvoroResult result = close();
        EXPECT_TRUE(result == TANVORO_RESULT_OK || result == TANVORO_RESULT_CONNECTION_FAILED) << result;
    }
    Session(const Session &) = delete;
    Session &operator=(const Session &) = delete;

    operator TanvoroSessionHandle *() noexcept { return &handle_; }
    TanvoroSessionHandle *operator->() noexcept { return &handle_; }

    TanvoroResult close() { return std::exchange(close_, nullptr)(&handle_, nullptr); }

private:
    TanvoroSessionHandle handle_{};
    Close *close_;
};

// ---- Subscriptions

/// Follows a subscription and keeps copies of its events.
template <class Event>
class Follower {
public:
    using Events = std::vector<RecordOwner<Event>>;
    using React = std::function<void(Event &event)>;

    /// `react` gets each event first, one after another.
    explicit Follower(React react = {}) : react_(std::move(react)) {}
    ~Follower() { end(); }
    Follower(const Follower &) = delete;
    Follower &operator=(const Follower &) = delete;

    /// Subscribes. The function gets these arguments, and behind them the callback, its state and the ticket; where
    /// it wants more, a lambda that takes these three calls it.
    template <class Subscribe, class... Arguments>
    void follow(Subscribe subscribe, Arguments &&...arguments) {
        EXPECT_EQ(subscribe(std::forward<Arguments>(arguments)..., receive, this, ticket), TANVORO_RESULT_OK);
    }
    /// Waits until the subscription stands. Those that do not tell are waited for with Server::wait_for_interest().
    void wait_until_ready() { EXPECT_TRUE(ticket.counted(1)); }

    /// Waits until so many events have come, and takes all that are there.
    Events take(size_t count) {
        EXPECT_TRUE(wait([&] { return events_.size() >= count; })) << events_.size() << " events have come";
        const std::lock_guard lock(mutex);
        return std::exchange(events_, {});
    }
    /// Waits until the condition holds after an event. The events stand still meanwhile.
    template <class Condition>
    bool wait(Condition condition) {
        std::unique_lock lock(mutex);
        return changed_.wait_for(lock, 60s, condition);
    }

    void end() {
        if (static_cast<TanvoroNBTicket *>(ticket)->ticket_id == -1) return;
        EXPECT_EQ(NB_cancel_block_destroy(ticket), TANVORO_RESULT_OK);
    }

    Ticket ticket;
    std::mutex mutex; // held while an event is dealt with

private:
    static void MSWSTDCALL receive(Event *event, void *follower) {
        auto &self = *static_cast<Follower *>(follower);
        const std::lock_guard lock(self.mutex);
        self.events_.emplace_back(copy_record(event));
        if (self.react_) self.react_(*event);
        self.changed_.notify_all();
    }

    const React react_;
    std::condition_variable changed_;
    Events events_;
};

// ---- Local files

/// Bytes of which no two parts are alike.
inline std::string pattern(size_t size) {
    std::string bytes(size, '\0');
    uint32_t state = 12345;
    for (char &byte : bytes) {
        state = state * 1664525 + 1013904223;
        byte = static_cast<char>(state >> 24);
    }
    return bytes;
}

inline std::string contents(const std::string &name) {
    std::ifstream file(name, std::ios::binary);
    EXPECT_TRUE(file) << name;
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void store(const std::string &name, const std::string &bytes) {
    std::ofstream(name, std::ios::binary) << bytes;
}

/// A folder of the test's own, which goes with everything in it.
class LocalFolder {
public:
    LocalFolder() : path_(testing::TempDir() + "local files XXXXXX") { EXPECT_TRUE(::mkdtemp(path_.data())); }
    ~LocalFolder() { std::filesystem::remove_all(path_); }
    LocalFolder(const LocalFolder &) = delete;
    LocalFolder &operator=(const LocalFolder &) = delete;

    const std::string &path() const noexcept { return path_; }
    /// The name of a file in the folder, whether it exists or not.
    std::string path(const std::string &name) const { return path_ + "/" + name; }
    /// A file with these bytes, in the place of the one that was made before.
    std::string file(const std::string &bytes) const {
        store(path("file"), bytes);
        return path("file");
    }

private:
    std::string path_;
};

} // namespace kit
} // namespace tanvoro
