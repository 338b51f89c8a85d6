#include "platform/datagrams.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cerrno>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

namespace tanvoro {

namespace {

sockaddr_in system_address(const Peer &peer) noexcept {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(peer.address);
    address.sin_port = htons(peer.port);
    return address;
}

Peer peer_of(const sockaddr_in &address) noexcept {
    return {ntohl(address.sin_addr.s_addr), ntohs(address.sin_port)};
}

} // namespace

std::string address_text(uint32_t address) {
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text.append(text.empty() ? "" : ".").append(std::to_string(address >> shift & 255));
    return text;
}

DatagramSocket::DatagramSocket(const Peer &own, bool broadcasts) noexcept
    : descriptor_(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    if (descriptor_ < 0) return;
    const int on = broadcasts;
    ::setsockopt(descriptor_, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    // The system gives what it allows. Many may answer at once. What goes to absent computers stays in the socket
    // for seconds, and the system loses it in silence when they are more than about 1,000: there is room for fewer.
    const int answers = 1 << 20, questions = 1 << 18;
    ::setsockopt(descriptor_, SOL_SOCKET, SO_RCVBUF, &answers, sizeof answers);
    ::setsockopt(descriptor_, SOL_SOCKET, SO_SNDBUF, &questions, sizeof questions);
    const timeval patience = {.tv_usec = 100000}; // with a network that takes nothing
    ::setsockopt(descriptor_, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    const sockaddr_in address = system_address(own);
    if (::bind(descriptor_, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0) return;
    ::close(descriptor_);
    descriptor_ = -1;
}

DatagramSocket::~DatagramSocket() {
    if (descriptor_ >= 0) ::close(descriptor_);
}

Peer DatagramSocket::own() const noexcept {
    sockaddr_in address{};
    socklen_t length = sizeof address;
    ::getsockname(descriptor_, reinterpret_cast<sockaddr *>(&address), &length);
    return peer_of(address);
}

bool DatagramSocket::send(const Peer &to, std::span<const uint8_t> bytes) const noexcept {
    const sockaddr_in address = system_address(to);
    const ssize_t sent = ::sendto(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL,
                                  reinterpret_cast<const sockaddr *>(&address), sizeof address);
    return sent >= 0 || (errno != EAGAIN && errno != EINTR);
}

bool DatagramSocket::receive(Datagram &datagram, Peer &from, size_t room) const {
    datagram.resize(room);
    sockaddr_in address{};
    socklen_t length = sizeof address;
    const ssize_t size = ::recvfrom(descriptor_, datagram.data(), room, MSG_DONTWAIT | MSG_TRUNC,
                                    reinterpret_cast<sockaddr *>(&address), &length);
    if (size < 0 || static_cast<size_t>(size) > room) return false;
    datagram.resize(static_cast<size_t>(size));
    from = peer_of(address);
    return true;
}

void DatagramSocket::shut() const noexcept {
    ::shutdown(descriptor_, SHUT_RDWR);
}

void wait_for_datagrams(std::span<const DatagramSocket> sockets, Moment end) {
    std::vector<pollfd> waits;
    for (const DatagramSocket &socket : sockets) waits.push_back({.fd = socket.descriptor_, .events = POLLIN});
    while (::poll(waits.data(), waits.size(), clock_poll_time(end)) == 0 && clock_now() < end) continue;
}

} // namespace tanvoro
