// What the tests of connections share: a print server, a record to connect, and the diagnostics that were written.
#pragma once

#include "platform/clock.h"
#include "platform/owner.h"
#include "print_server/server.h"
#include <tanvoro/tanvoro.h>

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace tanvoro {

using namespace std::chrono_literals;

/// A text that the library has allocated.
inline std::string taken(char *text) {
    const BlockOwner<char> owner(text);
    return text ? text : "(none)";
}

/// Lets sleeping threads sleep no longer than it takes to notice them.
class ShortSleeps {
public:
    ShortSleeps()
        : thread_([this] {
              while (!ended_) {
                  if (clock_sleepers() > 0) clock_advance(250ms);
                  std::this_thread::sleep_for(1ms);
              }
          }) {}
    ~ShortSleeps() {
        ended_ = true;
        thread_.join();
        clock_set_speed(1);
    }

private:
    std::atomic<bool> ended_{false};
    std::thread thread_;
};

/// Waits for something that another thread does.
template <class Condition>
bool eventually(Condition holds) {
    for (int i = 0; i < 2000; i++) {
        if (holds()) return true;
        std::this_thread::sleep_for(5ms);
    }
    return false;
}

class Ticket {
public:
    Ticket() { NB_zero(&ticket_); }
    ~Ticket() {
        if (ticket_.ticket_id != -1) NB_cancel_block_destroy(&ticket_);
    }
    Ticket(const Ticket &) = delete;
    Ticket &operator=(const Ticket &) = delete;

    operator TanvoroNBTicket *() noexcept { return &ticket_; }
    TanvoroResult result() {
        TanvoroResult result = TANVORO_RESULT_PENDING;
        EXPECT_EQ(NB_blockAndCheck(&ticket_, &result), TANVORO_RESULT_OK);
        return result;
    }
    TanvoroResult cancel() {
        EXPECT_EQ(NB_cancel(&ticket_), TANVORO_RESULT_OK);
        return result();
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

/// A loopback address that no other run of this test uses, because the usual ports have to be free there.
inline std::string own_address() {
    const int id = getpid();
    return "127." + std::to_string(1 + id / 62500 % 250) + "." + std::to_string(id / 250 % 250) + "." +
           std::to_string(1 + id % 250);
}

class ConnectionTest : public testing::Test {
protected:
    ConnectionTest() {
        server.accounts.add("operator", "secret");
        std::memset(&handle, 0xa5, sizeof handle); // a record that nobody has initialised
        tanvoro_setTraceHook(
            [](char *text, void *state) {
                auto *test = static_cast<ConnectionTest *>(state);
                const std::lock_guard lock(test->mutex);
                test->trace += text;
            },
            this);
    }
    ~ConnectionTest() override { tanvoro_setTraceHook(nullptr, nullptr); }

    TanvoroResult connect(const char *user = "operator", const char *password = "secret",
                          const char *protocol = nullptr, int32_t version = -1) {
        return INIT_connectToNonStandardServer("127.0.0.1", user, password, protocol, server.port(), version, 10,
                                               &handle, nullptr);
    }
    /// Starts a connect that renews its connection.
    TanvoroResult stay_connected(TanvoroServerHandle **place, TanvoroNBTicket *ticket, int32_t tries = -1) {
        return INIT_connect("127.0.0.1", "operator", "secret", nullptr, nullptr, nullptr, server.port(), -1, 10,
                            tries, 1, place, ticket);
    }
    TanvoroResult disconnect() { return INIT_disconnectFromServer(&handle, nullptr); }

    bool traced(const std::string &text) {
        const std::lock_guard lock(mutex);
        return trace.find(text) != std::string::npos;
    }
    int32_t calls(const std::string &procedure) { return static_cast<int32_t>(server.received(procedure).size()); }

    Server server;
    TanvoroServerHandle handle;
    std::mutex mutex;
    std::string trace;
};

} // namespace tanvoro
