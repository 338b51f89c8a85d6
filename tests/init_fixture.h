// What the tests of connecting share: a print server, a record that nobody has initialised, and the diagnostics
// that were written.
#pragma once

#include "kit.h"

#include <cstring>

namespace tanvoro {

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
