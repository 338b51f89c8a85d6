// A server handle that is connected through the platform layer alone, with a session of the job functions, for
// tests of what stands on it: they set its state by hand.
#pragma once

#include "platform/connection.h"
#include "print_server/server.h"
#include <tanvoro/jobm.h>

#include <gtest/gtest.h>

namespace tanvoro {

class PlainConnection {
public:
    explicit PlainConnection(const Server &server, const char *user = "guest", const char *password = "")
        : port_(server.port()) {
        extension.texts = osa_mutex_create(3);
        attach_extension(&handle, "127.0.0.1", &extension);
        handle.self = &handle;
        handle.username = tanvoro_core_strdup(user);
        handle.password = tanvoro_core_strdup(password);
        connect();
        EXPECT_EQ(JOBM_openSession(&handle, &session, nullptr), TANVORO_RESULT_OK);
    }
    ~PlainConnection() {
        disconnect(1);
        detach_extension(&handle);
        osa_mutex_destroy(extension.texts);
        for (char *text : {handle.username, handle.password, extension.dumpfile}) tanvoro_core_free(text);
    }
    PlainConnection(const PlainConnection &) = delete;
    PlainConnection &operator=(const PlainConnection &) = delete;

    /// Comes back with a new link, as an automatic reconnect does.
    void reconnect() {
        disconnect(0);
        connect();
    }

    /// Takes the server's fingerprints, as a connect does.
    void fetch_fingerprints() {
        Buffer reply;
        ASSERT_GT(trpc_call(handle.uid, {.name = "trpc_get_fingerprints"}, reply), 0);
        trpc_client_add_fingerprints(&handle, reply.bytes());
    }

    TanvoroServerHandleExtension extension;
    TanvoroServerHandle handle = {};
    TanvoroSessionHandle session = {};

private:
    void connect() {
        int32_t version = -1;
        const int32_t uid = tanvoro_trpc_io_initialize("127.0.0.1", port_, &version, 10, 0, 0);
        ASSERT_GT(uid, 0);
        handle.protocol_version = version;
        write_shared(handle.uid, uid);
        tanvoro_init_packager(&handle, &extension);
        extension.fubar = 0;
    }
    void disconnect(int32_t killpack) {
        extension.fubar = 3333;
        tanvoro_uninit_packager(&handle, &extension, killpack);
        tanvoro_trpc_io_disconnect(handle.uid);
    }

    int port_;
};

} // namespace tanvoro
