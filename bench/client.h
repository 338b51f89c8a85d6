// The library as the measurements use it. Whatever fails throws.
#pragma once

#include "bench/bare_socket.h"
#include <tanvoro/tanvoro.h>

#include <stdexcept>

namespace tanvoro::bench {

inline void require(TanvoroResult result) {
    if (result != TANVORO_RESULT_OK) throw std::runtime_error(trpc_enum_TanvoroResult_get_description(result));
}

/// A connection to a port of this machine.
class Client {
public:
    explicit Client(int port) {
        require(INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, port, -1, 10, &handle_,
                                                nullptr));
    }
    ~Client() { INIT_disconnectFromServer(&handle_, nullptr); }
    Client(const Client &) = delete;
    Client &operator=(const Client &) = delete;

    operator TanvoroServerHandle *() noexcept { return &handle_; }

private:
    TanvoroServerHandle handle_;
};

/// A session of a family, such as {client, JOBM_openSession, JOBM_closeSession}.
class Session {
public:
    using Open = TanvoroResult (*)(TanvoroServerHandle *, TanvoroSessionHandle *, TanvoroNBTicket *);
    using Close = TanvoroResult (*)(TanvoroSessionHandle *, TanvoroNBTicket *);

    Session(Client &client, Open open, Close close) : close_(close) { require(open(client, &handle_, nullptr)); }
    ~Session() { close_(&handle_, nullptr); }
    Session(const Session &) = delete;
    Session &operator=(const Session &) = delete;

    operator TanvoroSessionHandle *() noexcept { return &handle_; }
    int32_t id() const noexcept { return handle_.session_id; }

private:
    Close close_;
    TanvoroSessionHandle handle_;
};

/// What the library says when it does something in a session of its own.
class Recording : public Recorder {
public:
    template <class Work>
    Recording(int server_port, Session::Open open, Session::Close close, Work work) : Recorder(server_port) {
        {
            Client client(port());
            Session session(client, open, close);
            work(session);
        }
        stop();
    }
};

} // namespace tanvoro::bench
