// Sockets, as both ends of the wire use them. Streams do not block, unless for a moment if asked to; whoever must
// wait longer calls wait_for_socket().
#pragma once

#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/system.h"

#include <atomic>
#include <memory>
#include <string>
#include <utility>

struct sockaddr;
struct sockaddr_un;

namespace tanvoro {

/// An open descriptor; closed at the end of its life.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) noexcept : number_(off_standard_streams(number)) {}
    Descriptor(Descriptor &&other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor &operator=(Descriptor &&other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor();

    int get() const noexcept { return number_; }
    explicit operator bool() const noexcept { return number_ >= 0; }

private:
    int number_ = -1;
};

/// Ends another thread's wait for a socket, the present one or the next.
class Interrupt {
public:
    /// Makes it usable; to be called before a wait. Without descriptors left, waits look around every 100 ms.
    void prepare() noexcept;
    /// Nobody waits with it for now.
    void release() noexcept { descriptor_ = Descriptor(); }
    void raise() noexcept;
    bool raised() const noexcept { return raised_; }
    void clear() noexcept;
    int descriptor() const noexcept { return descriptor_.get(); }

private:
    Descriptor descriptor_;
    std::atomic<bool> raised_{false};
};

enum class SocketWait { Ready, TimeOver, Interrupted };

/// Waits until the socket can be read (POLLIN) or written (POLLOUT), or has failed.
SocketWait wait_for_socket(int descriptor, short events, Moment end, const Interrupt *interrupt) noexcept;

/// Whether a read or write waits in the system, which nobody can interrupt but by cut(). For what goes on at once,
/// this saves system calls. A socket from connect_socket() lingers only for a moment.
enum class Linger {
    No,
    ForSome, // bytes
    ForAll,  // that there is room for
};

/// Both directions of a connection. One thread may read while another one writes.
class Stream {
public:
    explicit Stream(Descriptor socket) noexcept;
    virtual ~Stream() = default;

    int descriptor() const noexcept { return socket_.get(); }
    uint64_t key = 0; // its name in the event loop

    /// Reads what has arrived: the number of bytes, 0 for none, -1 when the stream has ended. Unless the room was
    /// filled, nothing more is there until the socket can be read again.
    virtual ssize_t read(std::span<uint8_t> room, Linger linger = Linger::No);

    using Pieces = std::span<std::span<const uint8_t>>;
    /// Sends as much as the socket takes and cuts it off the pieces. false when the stream is broken.
    virtual bool write(Pieces pieces, Linger linger = Linger::No);
    /// Whether bytes that write() took have still to go out, with the next write().
    virtual bool unsent() const noexcept { return false; }

    virtual bool encrypted() const noexcept { return false; }
    /// Whether the peer's machine has no room for all that was sent.
    bool held_back() const noexcept;
    /// Another number whenever the peer has taken some of what waited for it.
    uint64_t taken() const noexcept;
    /// Has the system end the stream when the peer's machine cannot be reached any more, also while nobody waits
    /// here: after so long without a sign of it the system asks for one, and waits for as long again.
    void watch_path(std::chrono::seconds silence) noexcept;
    /// Gives a slow path twice that time, as long as a thread that waits for the peer judges for itself.
    void be_patient(bool patient) noexcept;
    /// Whether the peer is on this machine.
    bool local() const noexcept;
    /// Whether it is a local pipe.
    bool pipe() const noexcept { return pipe_; }
    /// The name of the pipe at which a server has accepted the stream; empty for every other stream.
    std::string pipe_name() const;

    /// Ends both directions at once, for whoever waits here and for the peer.
    void cut() noexcept;
    /// Ends it for a peer that has fallen silent. What that one has not taken does not reach it when it is back:
    /// the program knows that it has failed, and may have repeated it since.
    void give_up() noexcept;
    /// Closes this process's end of the socket, without a word to the peer.
    void forsake() noexcept { socket_ = Descriptor(); }

protected:
    /// The socket itself.
    ssize_t receive(std::span<uint8_t> room, Linger linger) noexcept;
    bool send(Pieces pieces, Linger linger) noexcept;

private:
    Descriptor socket_;
    const bool pipe_;
    std::atomic<int> path_limit_{0}; // in milliseconds; 0: the system does not watch the path
    std::atomic<bool> patient_{false};
};

inline bool all_sent(Stream::Pieces pieces) noexcept {
    for (const auto &piece : pieces)
        if (!piece.empty()) return false;
    return true;
}

/// false when the name is too long for a local pipe.
bool pipe_address(const char *name, sockaddr_un &address) noexcept;

/// Has the socket linger only for a moment when it writes.
void limit_writing(int descriptor) noexcept;

/// A connected socket, or none with errno set.
Descriptor connect_socket(const sockaddr *address, size_t length, Moment end, const Interrupt *interrupt) noexcept;

} // namespace tanvoro
