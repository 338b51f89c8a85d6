// The frames in which both ends talk, and the reader that checks what comes in.
//
// A frame is a header, a head of a few fields and a body. Numbers are little-endian.
//
//   client to server                                   server to client
//   Hello     opens the connection                     Welcome   answers it
//   Call      a request; one-way without a reply       Reply     ends the call, or answers the frame, with its id
//   Cancel    nobody waits for this call any more      Progress  of a call that still runs
//   Interest  in messages of a code; gets a Reply      Message   of the event channel
//   Probe     is anybody there? gets a Reply
//   Secure    handshake of the inner TLS session;
//             gets a Reply with the server's part
//   Sealed    in both directions: records of the inner TLS session, inside which frames like these travel
//   Moved     in both directions: the last frame on this socket; the next one follows on another
//
// For a one-way call of a procedure that the server lacks it sends a Reply too, without an id but with the name.
#pragma once

#include "platform/heap.h"

#include <array>
#include <bit>
#include <memory>
#include <string_view>

namespace tanvoro {

static_assert(std::endian::native == std::endian::little, "frames are written as they lie in memory");

enum class FrameType : uint8_t {
    Hello = 1,
    Welcome,
    Call,
    Reply,
    Cancel,
    Progress,
    Interest,
    Message,
    Probe,
    Secure,
    Sealed,
    Moved,
};
inline constexpr uint8_t frame_one_way = 1; // flag of a Call

struct FrameHeader {
    uint32_t body = 0; // bytes of the body
    uint16_t head = 0; // bytes of the head
    FrameType type = FrameType::Hello;
    uint8_t flags = 0;
    uint32_t id = 0;
    int32_t value = 0; // status of a Reply, code of a Message or Interest, count of a Progress
};
static_assert(sizeof(FrameHeader) == 16);

inline constexpr size_t frame_head_max = 1024;
inline constexpr uint32_t frame_body_max = 0x7fffff00;

/// The header and head of a frame that goes out; its body is sent from where it lies.
class TANVORO_CORE_API FrameStart {
public:
    explicit FrameStart(FrameType type, uint32_t id = 0, int32_t value = 0, uint8_t flags = 0) noexcept;

    template <class T>
    FrameStart &put(const T &value) noexcept {
        return append(&value, sizeof value);
    }
    /// A text with its length before it; what does not fit is cut.
    FrameStart &put_text(std::string_view text) noexcept;

    void set_id(uint32_t id) noexcept { header_.id = id; }
    /// The bytes to send in front of a body of this length.
    std::span<const uint8_t> bytes(size_t body = 0) noexcept;

private:
    FrameStart &append(const void *bytes, size_t size) noexcept;

    FrameHeader header_;
    size_t size_ = sizeof(FrameHeader);
    std::array<uint8_t, sizeof(FrameHeader) + frame_head_max> bytes_;
};

/// Reads the fields of a head, never beyond its end.
class HeadReader {
public:
    explicit HeadReader(std::span<const uint8_t> head) noexcept : rest_(head) {}

    /// The next field; a value of zeros, and a reader that is not good any more, when the head is too short.
    template <class T>
    T get() noexcept {
        T value{};
        if (const uint8_t *bytes = take(sizeof value)) std::memcpy(&value, bytes, sizeof value);
        return value;
    }
    std::string_view get_text() noexcept {
        size_t size = get<uint8_t>();
        const uint8_t *bytes = take(size);
        return bytes ? std::string_view(reinterpret_cast<const char *>(bytes), size) : std::string_view();
    }
    bool good() const noexcept { return good_; }

private:
    const uint8_t *take(size_t size) noexcept {
        if (size > rest_.size()) good_ = false;
        if (!good_) return nullptr;
        const uint8_t *bytes = rest_.data();
        rest_ = rest_.subspan(size);
        return bytes;
    }

    std::span<const uint8_t> rest_;
    bool good_ = true;
};

/// A frame that has arrived; valid until the reader is used again.
struct Frame {
    FrameHeader header;
    std::span<const uint8_t> head;
    std::span<const uint8_t> body;
    Buffer *owned = nullptr; // the buffer that holds nothing but the body, when there is one
    size_t landed = 0;       // so many bytes of the body's end lie where ReplyLanding says
    bool sealed = false;     // nobody on the way could read it

    /// Puts the body, with a NUL behind it, into a buffer. It is not copied when it has a buffer of its own.
    TANVORO_CORE_API void take_body(Buffer &target);
};

/// Where the end of the large reply with this number may arrive, behind its first bytes.
struct ReplyLanding {
    uint32_t id = 0; // 0: of none
    size_t before = 0;
    std::span<uint8_t> room = {};
};

/// Makes frames of a stream of bytes. It takes no more memory than the bytes that arrive justify, whatever length
/// a header claims. Small frames are read into one buffer, large bodies straight into a buffer of their own.
class TANVORO_CORE_API FrameReader {
public:
    /// Where the next bytes of the stream belong. Frames handed out before are no longer valid.
    std::span<uint8_t> room();
    /// So many bytes were written there.
    void received(size_t size) noexcept;

    enum class Next {
        Frame,
        Incomplete, // more bytes are needed
        Broken,     // the stream holds no frames; what follows cannot be read either
    };
    Next next(Frame &frame);

    /// Whether the next bytes are those of a large body, and room() holds nothing else.
    bool in_body() const noexcept { return large_; }
    /// Lets a reply arrive in memory that stays until take_off().
    void land(const ReplyLanding &landing) noexcept { landing_ = landing; }
    /// What has landed of a reply that is not complete is moved away from there.
    void take_off();

private:
    Next finish_large(Frame &frame);

    static constexpr size_t capacity = 16 * 1024;
    struct Release { // what was encrypted on the way stands here in clear
        void operator()(uint8_t *buffer) const noexcept {
            explicit_bzero(buffer, capacity);
            delete[] buffer;
        }
    };
    std::unique_ptr<uint8_t[], Release> buffer_;
    size_t begin_ = 0; // of what has not been handed out yet
    size_t end_ = 0;

    // While a large body arrives, the buffer holds the frame's header and head.
    bool large_ = false;
    size_t body_size_ = 0;
    Buffer body_;
    size_t room_ = 0; // bytes of body_ that room() has offered
    ReplyLanding landing_;
    size_t landed_ = 0; // bytes of it that have landed
};

} // namespace tanvoro
