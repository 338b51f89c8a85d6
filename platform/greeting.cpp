#include "platform/greeting.h"

#include <poll.h>

namespace tanvoro {

namespace {

constexpr uint32_t magic = 0x6b72796c;

} // namespace

FrameStart hello_frame(const Hello &hello) noexcept {
    FrameStart start(FrameType::Hello, 0, hello.version);
    return start.put(magic).put(hello.moves);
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
        ssize_t count = stream.read(frames.room());
        if (count < 0) return false;
        frames.received(static_cast<size_t>(count));
        if (count == 0 && wait_for_socket(stream.descriptor(), POLLIN, end, interrupt) != SocketWait::Ready)
            return false;
    }
}

} // namespace tanvoro
