// What the baselines are made of: a socket, and the bytes that the library and the server exchange.
#pragma once

#include <string>
#include <thread>
#include <utility>

namespace tanvoro::bench {

/// A request and its reply, as whole frames.
struct Exchange {
    std::string request;
    std::string reply;
};

/// A blocking TCP socket of this machine. Whatever fails throws.
class BareSocket {
public:
    BareSocket();
    explicit BareSocket(int descriptor) noexcept : descriptor_(descriptor) {}
    BareSocket(BareSocket &&other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
    BareSocket &operator=(BareSocket &&) = delete;
    ~BareSocket();

    int descriptor() const noexcept { return descriptor_; }
    void send(std::string_view bytes) const;
    /// Fills the room.
    void receive(void *room, size_t size) const;
    /// Sends a recorded request and waits for a reply that is as long as the recorded one.
    void exchange(const Exchange &recorded) const;

private:
    int descriptor_;
};

BareSocket connect_to(int port);

class BareListener {
public:
    BareListener();
    int port() const noexcept { return port_; }
    BareSocket accept() const;

private:
    BareSocket socket_;
    int port_ = 0;
};

/// Stands between the library and a server, passes on what they say, and remembers it.
class Recorder {
public:
    explicit Recorder(int server_port) : thread_([this, server_port] { relay(server_port); }) {}
    ~Recorder() { stop(); }
    Recorder(const Recorder &) = delete;
    Recorder &operator=(const Recorder &) = delete;

    /// Where the library has to connect to, once.
    int port() const noexcept { return listener_.port(); }
    /// Waits until that connection has ended.
    void stop() {
        if (thread_.joinable()) thread_.join();
    }

    // Afterwards:

    /// What opened the connection.
    Exchange greeting() const;
    /// The last call of a procedure. The reply is empty for a one-way call.
    Exchange call(std::string_view procedure) const;

private:
    void relay(int server_port);

    BareListener listener_;
    std::string sent_, received_;
    std::thread thread_;
};

} // namespace tanvoro::bench
