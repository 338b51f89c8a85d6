// Listens to what crosses the wire.
#pragma once

#include <netinet/in.h>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace tanvoro {

/// Passes everything on between a client and a server, and keeps a copy.
class Relay {
public:
    explicit Relay(int port) : port_(port) {
        socket_ = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address = local(0);
        socklen_t length = sizeof address;
        ::bind(socket_, reinterpret_cast<sockaddr *>(&address), length);
        ::listen(socket_, 1);
        ::getsockname(socket_, reinterpret_cast<sockaddr *>(&address), &length);
        own_port = ntohs(address.sin_port);
        thread_ = std::thread([this] { run(); });
    }
    /// What has passed, once both ends have gone.
    std::string end() {
        thread_.join();
        return seen_;
    }

    int own_port = 0;

private:
    static sockaddr_in local(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    void run() {
        pollfd ends[2] = {{::accept(socket_, nullptr, nullptr), POLLIN, 0},
                          {::socket(AF_INET, SOCK_STREAM, 0), POLLIN, 0}};
        sockaddr_in address = local(port_);
        ::connect(ends[1].fd, reinterpret_cast<sockaddr *>(&address), sizeof address);
        for (bool open = true; open && ::poll(ends, 2, -1) > 0;)
            for (int i = 0; i < 2; ++i) {
                if (!ends[i].revents) continue;
                char bytes[65536];
                ssize_t count = ::read(ends[i].fd, bytes, sizeof bytes);
                if (count > 0) seen_.append(bytes, static_cast<size_t>(count));
                open =
                    count > 0 && ::send(ends[1 - i].fd, bytes, static_cast<size_t>(count), MSG_NOSIGNAL) == count;
                if (!open) break;
            }
        for (int descriptor : {ends[0].fd, ends[1].fd, socket_}) ::close(descriptor);
    }

    int port_;
    int socket_;
    std::string seen_;
    std::thread thread_;
};

} // namespace tanvoro
