// Lets arbitrary bytes come in as frames: at the reader, and over a socket at a server's and at a client's end,
// which must get over them and be free for the next peer.
#include "driver.h"
#include "platform/connection.h"
#include "platform/greeting.h"
#include "platform/server_end.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstdio>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace tanvoro;

namespace {

using Bytes = std::span<const uint8_t>;

void require(bool condition, const char *what) {
    if (condition) return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

/// Reads frames from bytes that arrive in pieces. What comes out must have come in.
void read_frames(Bytes bytes, size_t piece) {
    FrameReader reader;
    size_t given = 0, taken = 0;
    for (;;) {
        Frame frame;
        FrameReader::Next next;
        while ((next = reader.next(frame)) == FrameReader::Next::Frame) {
            taken += sizeof frame.header + frame.head.size() + frame.body.size();
            require(taken <= given, "a frame is longer than what has arrived");
            Hello hello;
            Admission admission;
            read_hello(frame, hello);
            read_welcome(frame, admission);
            Buffer body;
            frame.take_body(body);
            require(body.data()[body.size()] == 0, "a body without a NUL behind it");
        }
        if (next == FrameReader::Next::Broken || given == bytes.size()) return;
        const std::span<uint8_t> room = reader.room();
        const size_t count = std::min({piece, room.size(), bytes.size() - given});
        require(room.size() <= std::max<size_t>(given, 512 * 1024), "more room than what has arrived justifies");
        std::ranges::copy(bytes.subspan(given, count), room.begin());
        reader.received(count);
        given += count;
    }
}

/// Sends everything and waits until the other end has closed.
void send_all(int socket, Bytes bytes) {
    while (!bytes.empty()) {
        const ssize_t count = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count <= 0) break;
        bytes = bytes.subspan(static_cast<size_t>(count));
    }
    ::shutdown(socket, SHUT_WR);
    char answer[4096];
    while (::recv(socket, answer, sizeof answer, 0) > 0) continue;
    ::close(socket);
}

sockaddr_in local(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

/// Each connection keeps a port for a minute: libFuzzer runs through them, and goes on with its other inputs.
bool ports_are_used_up() {
    return errno == EADDRINUSE || errno == EADDRNOTAVAIL;
}

/// Comes to a server's end as a client that says these bytes.
void visit_server(Bytes bytes) {
    static Listener &listener = []() -> Listener & {
        Listener *made = listen({}).release();
        require(made != nullptr, "no port for the server");
        std::thread([made] { // which serves until the program ends
            while (std::unique_ptr<ServerEnd> end = made->accept({})) {
                Request request;
                while (end->receive(request))
                    if (request.kind == Request::Kind::Call) end->reply(request.id, 0, request.body.bytes());
            }
        })
            .detach();
        return *made;
    }();
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = local(listener.port());
    const bool connected = ::connect(socket, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0;
    require(connected || ports_are_used_up(), "no server");
    if (!connected)
        ::close(socket);
    else
        send_all(socket, bytes);
}

/// Lets a client's end come to a server that says these bytes.
void receive_client(Bytes bytes) {
    const int listening = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = local(0);
    socklen_t length = sizeof address;
    if (::bind(listening, reinterpret_cast<sockaddr *>(&address), length) != 0 || ::listen(listening, 1) != 0 ||
        ::getsockname(listening, reinterpret_cast<sockaddr *>(&address), &length) != 0) {
        require(ports_are_used_up(), "no port");
        ::close(listening);
        return;
    }
    std::thread server([&] { send_all(::accept(listening, nullptr, nullptr), bytes); });
    int32_t version = 0;
    const int32_t uid = tanvoro_trpc_io_initialize("127.0.0.1", ntohs(address.sin_port), &version, 0, 0);
    Buffer reply;
    if (uid > 0) require(trpc_call(uid, {.name = "x"}, reply) != call_timed_out, "a call ran out of no time");
    tanvoro_trpc_io_disconnect(uid);
    server.join();
    ::close(listening);
}

std::string frame(FrameStart start, size_t body = 0) {
    const Bytes bytes = start.bytes(body);
    return std::string(bytes.begin(), bytes.end()) + std::string(body, 'b');
}

FrameStart call(uint32_t id, uint8_t flags = 0) {
    return FrameStart(FrameType::Call, id, 0, flags)
        .put(int32_t{3})
        .put(int32_t{57})
        .put_text("JOBM_x")
        .put_text("match");
}

} // namespace

/// The first byte says who gets the others, and in pieces of which size. Few random inputs get a connection,
/// because each keeps a port for a minute.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    if (size == 0) return 0;
    const Bytes bytes(data + 1, size - 1);
    switch (data[0]) {
    case 0: visit_server(bytes); break;
    case 1: receive_client(bytes); break;
    default: read_frames(bytes, 1 + data[0] * 131);
    }
    return 0;
}

std::vector<std::string> valid_inputs() {
    const std::string to_server = frame(hello_frame({.version = 17})) + frame(call(1), 100) +
                                  frame(call(2, frame_one_way)) +
                                  frame(FrameStart(FrameType::Interest, 3, 68757).put(int32_t{1})) +
                                  frame(FrameStart(FrameType::Secure, 4), 40) +
                                  frame(FrameStart(FrameType::Probe, 5)) + frame(FrameStart(FrameType::Cancel, 1));
    const std::string to_client =
        frame(welcome_frame({.version = 17, .con_handle = 1001})) +
        frame(FrameStart(FrameType::Progress, 1, 1).put(50.0f)) +
        frame(FrameStart(FrameType::Message, 0, 76000).put(std::array<int32_t, 3>{0, 1, 0}), 5) +
        frame(FrameStart(FrameType::Reply, 1), 200);
    std::vector<std::string> inputs{std::string(1, 0) + to_server, std::string(1, 1) + to_client};
    inputs.push_back(std::string(1, 0) + frame(hello_frame({.version = 17})) + frame(call(1), 40000));
    for (char pieces : {2, 7, 100})
        inputs.push_back(pieces + to_client + frame(FrameStart(FrameType::Reply, 9), 30000));
    return inputs;
}
