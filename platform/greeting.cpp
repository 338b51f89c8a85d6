#include "platform/greeting.h"

#include <algorithm>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <poll.h>
#include <string>

namespace tanvoro {

namespace {

constexpr uint32_t magic = 0x6b72796c;

} // namespace

FrameStart hello_frame(const Hello &hello) noexcept {
    FrameStart start(FrameType::Hello, 0, hello.version);
    return start.put(magic).put(hello.moves).put(hello.asked).put(hello.challenge);
}

FrameStart welcome_frame(const Admission &admission) noexcept {
    FrameStart start(FrameType::Welcome, 0, admission.refusal);
    return start.put(magic).put(admission.version).put(admission.con_handle).put(admission.token);
}

bool read_hello(const Frame &frame, Hello &hello) noexcept {
    HeadReader head(frame.head);
    bool ours = frame.header.type == FrameType::Hello && head.get<uint32_t>() == magic;
    hello.version = frame.header.value;
    hello.moves = head.get<Token>();
    hello.asked = head.get<int32_t>();
    hello.challenge = head.get<Token>();
    return ours && head.good();
}

bool read_welcome(const Frame &frame, Admission &admission) noexcept {
    HeadReader head(frame.head);
    bool ours = frame.header.type == FrameType::Welcome && head.get<uint32_t>() == magic;
    admission.refusal = frame.header.value;
    admission.version = head.get<int32_t>();
    admission.con_handle = head.get<int32_t>();
    admission.token = head.get<Token>();
    return ours && head.good() && admission.refusal <= 0 && admission.version >= 0;
}

Token prove(const Token &token, const Token &challenge, std::string_view pipe_name) {
    std::string text(challenge.begin(), challenge.end());
    text += pipe_name;
    std::array<uint8_t, EVP_MAX_MD_SIZE> code;
    if (!HMAC(EVP_sha256(), token.data(), static_cast<int>(token.size()),
              reinterpret_cast<const uint8_t *>(text.data()), text.size(), code.data(), nullptr))
        throw std::bad_alloc();
    Token proof;
    std::copy_n(code.begin(), proof.size(), proof.begin());
    return proof;
}

bool write_frame(Stream &stream, FrameStart &start, Moment end, const Interrupt *interrupt) {
    std::array<std::span<const uint8_t>, 1> pieces{start.bytes()};
    for (;;) {
        if (!stream.write(pieces)) return false;
        if (all_sent(pieces) && !stream.unsent()) return true;
        if (wait_for_socket(stream.descriptor(), POLLOUT, end, interrupt) != SocketWait::Ready) return false;
    }
}

bool read_frame(Stream &stream, FrameReader &frames, Frame &frame, Moment end, const Interrupt *interrupt) {
    for (;;) {
        FrameReader::Next next = frames.next(frame);
        if (next != FrameReader::Next::Incomplete) return next == FrameReader::Next::Frame;
        if (frames.in_body()) return false; // no greeting is that long
        ssize_t count = stream.read(frames.room());
        if (count < 0) return false;
        frames.received(static_cast<size_t>(count));
        if (count == 0 && wait_for_socket(stream.descriptor(), POLLIN, end, interrupt) != SocketWait::Ready)
            return false;
    }
}

} // namespace tanvoro
