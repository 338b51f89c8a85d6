// One thread for the sockets that nobody else reads at the moment, so that an idle connection costs no thread and
// no polling.
#pragma once

#include "platform/clock.h"
#include "platform/stream.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace tanvoro {

/// Somebody with a socket. What the loop calls must not block.
class Watched {
public:
    virtual ~Watched() = default;
    /// The socket can be read or written.
    virtual void ready(bool writable) = 0;
    /// A moment has passed since EventLoop::attend(). true when the loop need not ask again.
    virtual bool settle() = 0;
    /// The moment of EventLoop::look_at() has come. When it should be called again.
    virtual Moment look() noexcept { return never; }
    /// This is a child made by fork: the socket is the parent's. It is closed here, without a word to the peer.
    virtual void forsake() noexcept = 0;
};

class EventLoop {
public:
    /// The process's loop; its thread starts with the first socket.
    static EventLoop &instance();

    /// Makes somebody known. The key, which is never 0, stands for the socket from now on.
    uint64_t add(std::weak_ptr<Watched> watched);
    /// Reports the next time that the socket can be read or written, once. Both false: no report. false when the
    /// system has no room for another watch.
    bool watch(int descriptor, uint64_t key, bool read, bool write) noexcept;
    void remove(int descriptor, uint64_t key) noexcept;

    /// Calls settle() after a moment, and again until it answers true. For sockets that somebody will probably use
    /// again at once, this costs far less than to begin and end a watch each time.
    void attend(std::weak_ptr<Watched> watched);

    /// Calls look() at the moment, unless it does so before anyway.
    void look_at(std::weak_ptr<Watched> watched, Moment moment);

private:
    EventLoop() = default;
    void start();
    void run() noexcept;
    void settle_all() noexcept;
    void look_all(Moment now) noexcept;
    void wake() noexcept;
    std::shared_ptr<Watched> find(uint64_t key);
    void forsake_all() noexcept;

    Descriptor epoll_;
    Descriptor wake_; // an eventfd
    std::mutex mutex_;
    uint64_t last_key_ = 0;
    std::unordered_map<uint64_t, std::weak_ptr<Watched>> watched_;
    std::vector<std::weak_ptr<Watched>> attended_;
    struct Look {
        std::weak_ptr<Watched> watched;
        Moment moment;
    };
    std::vector<Look> looks_;
    Moment wakes_ = Moment::min(); // until when the thread sleeps, unless it soon looks around anyway
};

} // namespace tanvoro
