#include "platform/stream.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cerrno>
#include <fcntl.h>
#include <linux/sockios.h>
#include <linux/tcp.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <sys/un.h>
#include <unistd.h>

namespace tanvoro {

Descriptor::~Descriptor() {
    if (number_ >= 0) ::close(number_);
}

void Interrupt::prepare() noexcept {
    if (!descriptor_) descriptor_ = Descriptor(::eventfd(raised_ ? 1 : 0, EFD_CLOEXEC | EFD_NONBLOCK));
}

void Interrupt::raise() noexcept {
    uint64_t one = 1;
    if (descriptor_) [[maybe_unused]]
        ssize_t written = ::write(descriptor_.get(), &one, sizeof one);
    raised_ = true;
}

void Interrupt::clear() noexcept {
    uint64_t count;
    if (raised_.exchange(false) && descriptor_) [[maybe_unused]]
        ssize_t read = ::read(descriptor_.get(), &count, sizeof count);
}

SocketWait wait_for_socket(int descriptor, short events, Moment end, const Interrupt *interrupt) noexcept {
    pollfd polled[2] = {{descriptor, events, 0}, {interrupt ? interrupt->descriptor() : -1, POLLIN, 0}};
    bool deaf = interrupt && interrupt->descriptor() < 0;
    for (;;) {
        int time = clock_poll_time(end);
        if (deaf) time = time < 0 ? 100 : std::min(time, 100);
        int found = ::poll(polled, 2, time);
        if (found > 0) return polled[1].revents != 0 ? SocketWait::Interrupted : SocketWait::Ready;
        if (found < 0 && errno != EINTR) return SocketWait::Ready; // the next read or write tells what is wrong
        if (end != never && clock_now() >= end) return SocketWait::TimeOver;
        if (deaf && interrupt->raised()) return SocketWait::Interrupted;
    }
}

namespace {

bool is_pipe(const Descriptor &socket) noexcept {
    sockaddr_storage own{};
    socklen_t length = sizeof own;
    return ::getsockname(socket.get(), reinterpret_cast<sockaddr *>(&own), &length) == 0 &&
           own.ss_family == AF_UNIX;
}

} // namespace

Stream::Stream(Descriptor socket) noexcept : socket_(std::move(socket)), pipe_(is_pipe(socket_)) {}

ssize_t Stream::receive(std::span<uint8_t> room, Linger linger) noexcept {
    int flags = linger == Linger::No ? MSG_DONTWAIT : linger == Linger::ForAll ? MSG_WAITALL : 0;
    for (;; flags = MSG_DONTWAIT) { // a signal ends the moment, as else it might begin anew for ever
        ssize_t count = ::recv(socket_.get(), room.data(), room.size(), flags);
        if (count > 0) return count;
        if (count == 0) return -1;
        if (errno == EAGAIN || errno == EWOULDBLOCK) return 0;
        if (errno != EINTR) return -1;
    }
}

bool Stream::send(Pieces pieces, Linger linger) noexcept {
    // A local pipe would linger anew after each bit that the peer takes.
    int flags = MSG_NOSIGNAL | (linger == Linger::No || pipe_ ? MSG_DONTWAIT : 0);
    for (;;) {
        iovec parts[5];
        msghdr message{};
        message.msg_iov = parts;
        size_t size = 0;
        for (const auto &piece : pieces)
            if (!piece.empty() && message.msg_iovlen < std::size(parts)) {
                parts[message.msg_iovlen++] = {const_cast<uint8_t *>(piece.data()), piece.size()};
                size += piece.size();
            }
        if (size == 0) return true;
        ssize_t count;
        if (std::array<uint8_t, 1024> together; size <= together.size()) {
            // To join a few bytes takes less time than to have the system read a list.
            uint8_t *end = together.data();
            for (size_t i = 0; i < message.msg_iovlen; ++i)
                end = static_cast<uint8_t *>(::mempcpy(end, parts[i].iov_base, parts[i].iov_len));
            count = ::send(socket_.get(), together.data(), size, flags);
        } else {
            count = ::sendmsg(socket_.get(), &message, flags);
        }
        flags |= MSG_DONTWAIT; // if it was not all, or a signal has come, the moment is over
        if (count < 0) {
            if (errno == EINTR) continue;
            return errno == EAGAIN || errno == EWOULDBLOCK;
        }
        size_t sent = static_cast<size_t>(count);
        for (auto &piece : pieces) {
            size_t part = std::min(sent, piece.size());
            piece = piece.subspan(part);
            sent -= part;
        }
    }
}

ssize_t Stream::read(std::span<uint8_t> room, Linger linger) {
    return receive(room, linger);
}

bool Stream::write(Pieces pieces, Linger linger) {
    return send(pieces, linger);
}

bool Stream::held_back() const noexcept {
    int unsent = 0;
    return ::ioctl(socket_.get(), SIOCOUTQNSD, &unsent) == 0 && unsent > 0;
}

uint64_t Stream::taken() const noexcept {
    tcp_info info{};
    socklen_t length = sizeof info;
    if (::getsockopt(socket_.get(), IPPROTO_TCP, TCP_INFO, &info, &length) == 0) return info.tcpi_bytes_acked;
    int waiting = 0; // on a local pipe, which takes nothing new before some of it has gone
    ::ioctl(socket_.get(), SIOCOUTQ, &waiting);
    return static_cast<uint64_t>(waiting);
}

void Stream::watch_path(std::chrono::seconds silence) noexcept {
    if (pipe()) return;
    constexpr int64_t most = 32767; // that the system takes
    const int idle = static_cast<int>(std::clamp<int64_t>(silence.count(), 1, most));
    const int interval = (idle + 3) / 4; // a probe may get lost
    const struct {
        int level, name, value;
    } options[] = {{SOL_SOCKET, SO_KEEPALIVE, 1},
                   {IPPROTO_TCP, TCP_KEEPIDLE, idle},
                   {IPPROTO_TCP, TCP_KEEPINTVL, interval},
                   {IPPROTO_TCP, TCP_KEEPCNT, idle / interval},
                   // There are no probes while something that was sent is not confirmed.
                   {IPPROTO_TCP, TCP_USER_TIMEOUT, 2 * idle * 1000}};
    for (const auto &option : options)
        ::setsockopt(socket_.get(), option.level, option.name, &option.value, sizeof option.value);
    path_limit_ = 2 * idle * 1000;
    patient_ = false;
}

void Stream::be_patient(bool patient) noexcept {
    if (patient_ == patient || path_limit_ == 0) return;
    patient_ = patient;
    const int limit = patient ? 2 * path_limit_ : path_limit_.load();
    ::setsockopt(socket_.get(), IPPROTO_TCP, TCP_USER_TIMEOUT, &limit, sizeof limit);
}

bool Stream::local() const noexcept {
    sockaddr_storage own{}, peer{};
    socklen_t own_length = sizeof own, peer_length = sizeof peer;
    if (::getsockname(socket_.get(), reinterpret_cast<sockaddr *>(&own), &own_length) != 0 ||
        ::getpeername(socket_.get(), reinterpret_cast<sockaddr *>(&peer), &peer_length) != 0)
        return false;
    // A connection to this machine has one of its addresses at both ends.
    switch (peer.ss_family) {
    case AF_UNIX: return true;
    case AF_INET:
        return reinterpret_cast<sockaddr_in &>(own).sin_addr.s_addr ==
                   reinterpret_cast<sockaddr_in &>(peer).sin_addr.s_addr ||
               ntohl(reinterpret_cast<sockaddr_in &>(peer).sin_addr.s_addr) >> 24 == IN_LOOPBACKNET;
    case AF_INET6:
        return IN6_ARE_ADDR_EQUAL(&reinterpret_cast<sockaddr_in6 &>(own).sin6_addr,
                                  &reinterpret_cast<sockaddr_in6 &>(peer).sin6_addr);
    default: return false;
    }
}

std::string Stream::pipe_name() const {
    sockaddr_un own{};
    socklen_t length = sizeof own;
    if (::getsockname(socket_.get(), reinterpret_cast<sockaddr *>(&own), &length) != 0 || own.sun_family != AF_UNIX)
        return {};
    return {own.sun_path, ::strnlen(own.sun_path, sizeof own.sun_path)};
}

void Stream::cut() noexcept {
    ::shutdown(socket_.get(), SHUT_RDWR);
}

void Stream::give_up() noexcept {
    constexpr sockaddr nobody{.sa_family = AF_UNSPEC, .sa_data = {}};
    ::connect(socket_.get(), &nobody, sizeof nobody);
}

bool pipe_address(const char *name, sockaddr_un &address) noexcept {
    address = {};
    address.sun_family = AF_UNIX;
    size_t length = std::strlen(name);
    if (length == 0 || length >= sizeof address.sun_path) return false;
    std::memcpy(address.sun_path, name, length);
    return true;
}

namespace {
constexpr timeval moment{0, 20000};
}

void limit_writing(int descriptor) noexcept {
    ::setsockopt(descriptor, SOL_SOCKET, SO_SNDTIMEO, &moment, sizeof moment);
}

Descriptor connect_socket(const sockaddr *address, size_t length, Moment end, const Interrupt *interrupt) noexcept {
    Descriptor socket(::socket(address->sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) return socket;
    if (::connect(socket.get(), address, static_cast<socklen_t>(length)) != 0) {
        if (errno != EINPROGRESS && errno != EINTR) return Descriptor();
        if (wait_for_socket(socket.get(), POLLOUT, end, interrupt) != SocketWait::Ready) {
            errno = ETIMEDOUT;
            return Descriptor();
        }
        int error = 0;
        socklen_t size = sizeof error;
        ::getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
        if (error != 0) {
            errno = error;
            return Descriptor();
        }
    }
    ::fcntl(socket.get(), F_SETFL, 0); // it was non-blocking for the connect only
    ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &moment, sizeof moment);
    limit_writing(socket.get());
    if (address->sa_family != AF_UNIX) {
        int on = 1;
        ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    return socket;
}

} // namespace tanvoro
