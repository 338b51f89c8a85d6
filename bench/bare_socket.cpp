#include "bench/bare_socket.h"

#include "platform/frame.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <system_error>
#include <unistd.h>
#include <vector>

/// Every socket of this program, the library's included. Congestion control that estimates the bandwidth finds
/// another one on each connection within the machine, and would be what is measured.
extern "C" TANVORO_CORE_API int socket(int domain, int type, int protocol) noexcept {
    const auto descriptor = static_cast<int>(::syscall(SYS_socket, domain, type, protocol));
    constexpr char control[] = "reno";
    if (descriptor >= 0 && domain == AF_INET)
        ::setsockopt(descriptor, IPPROTO_TCP, TCP_CONGESTION, control, sizeof control - 1);
    return descriptor;
}

namespace tanvoro::bench {

namespace {

int check(int64_t result, const char *what) {
    if (result < 0) throw std::system_error(errno, std::generic_category(), what);
    return static_cast<int>(result);
}

sockaddr_in loopback(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<uint16_t>(port));
    return address;
}

void prepare(int descriptor) {
    const int on = 1;
    check(::setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on), "setsockopt");
}

FrameHeader header_of(std::string_view frame) {
    FrameHeader header;
    std::memcpy(&header, frame.data(), sizeof header);
    return header;
}

/// The frames of one direction.
std::vector<std::string_view> frames(std::string_view bytes) {
    std::vector<std::string_view> frames;
    while (bytes.size() >= sizeof(FrameHeader)) {
        const FrameHeader header = header_of(bytes);
        frames.push_back(bytes.substr(0, sizeof header + header.head + header.body));
        bytes.remove_prefix(frames.back().size());
    }
    return frames;
}

/// The procedure that a frame calls, if it does.
std::string_view procedure_of(std::string_view frame) {
    if (header_of(frame).type != FrameType::Call) return {};
    HeadReader head({reinterpret_cast<const uint8_t *>(frame.data()) + sizeof(FrameHeader), header_of(frame).head});
    head.get<std::array<int32_t, 2>>(); // the version of the family
    return head.get_text();
}

} // namespace

// ---- Sockets

BareSocket::BareSocket() : BareSocket(check(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), "socket")) {
    prepare(descriptor_);
}

BareSocket::~BareSocket() {
    if (descriptor_ >= 0) ::close(descriptor_);
}

void BareSocket::send(std::string_view bytes) const {
    while (!bytes.empty())
        bytes.remove_prefix(check(::send(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL), "send"));
}

void BareSocket::receive(void *room, size_t size) const {
    if (size != 0 && ::recv(descriptor_, room, size, MSG_WAITALL) != static_cast<ssize_t>(size))
        throw std::runtime_error("a server has not sent what was expected");
}

void BareSocket::exchange(const Exchange &recorded) const {
    send(recorded.request);
    std::string reply(recorded.reply.size(), '\0');
    receive(reply.data(), reply.size());
}

BareSocket connect_to(int port) {
    BareSocket socket;
    const sockaddr_in address = loopback(port);
    check(::connect(socket.descriptor(), reinterpret_cast<const sockaddr *>(&address), sizeof address), "connect");
    return socket;
}

BareListener::BareListener() {
    sockaddr_in address = loopback(0);
    socklen_t length = sizeof address;
    check(::bind(socket_.descriptor(), reinterpret_cast<sockaddr *>(&address), length), "bind");
    check(::listen(socket_.descriptor(), 16), "listen");
    check(::getsockname(socket_.descriptor(), reinterpret_cast<sockaddr *>(&address), &length), "getsockname");
    port_ = ntohs(address.sin_port);
}

BareSocket BareListener::accept() const {
    BareSocket socket(check(::accept4(socket_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC), "accept"));
    prepare(socket.descriptor());
    return socket;
}

// ---- What the library says

void Recorder::relay(int server_port) {
    const BareSocket ends[] = {listener_.accept(), connect_to(server_port)};
    std::string *said[] = {&sent_, &received_};
    std::string bytes(65536, '\0');
    for (;;) {
        pollfd ready[] = {{ends[0].descriptor(), POLLIN, 0}, {ends[1].descriptor(), POLLIN, 0}};
        check(::poll(ready, 2, -1), "poll");
        for (int from = 0; from < 2; ++from) {
            if (ready[from].revents == 0) continue;
            const ssize_t count = ::recv(ready[from].fd, bytes.data(), bytes.size(), 0);
            if (count <= 0) return;
            const std::string_view arrived(bytes.data(), static_cast<size_t>(count));
            said[from]->append(arrived);
            ends[1 - from].send(arrived);
        }
    }
}

Exchange Recorder::greeting() const {
    return {std::string(frames(sent_).at(0)), std::string(frames(received_).at(0))};
}

Exchange Recorder::call(std::string_view procedure) const {
    Exchange exchange;
    for (std::string_view frame : frames(sent_))
        if (procedure_of(frame) == procedure) exchange.request = frame;
    if (exchange.request.empty()) throw std::invalid_argument("no call of " + std::string(procedure));
    for (std::string_view frame : frames(received_))
        if (header_of(frame).type == FrameType::Reply && header_of(frame).id == header_of(exchange.request).id)
            exchange.reply = frame;
    return exchange;
}

} // namespace tanvoro::bench
