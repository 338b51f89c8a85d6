// One thread for the sockets that nobody else reads at the moment, so that an idle connection costs no thread and
// no polling.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace tanvoro {

/// Somebody with a socket, who is told when it can be read or written. `ready` runs on the loop's thread and must
/// not block.
class Watched {
public:
    virtual ~Watched() = default;
    virtual void ready(bool readable, bool writable) = 0;
};

class EventLoop {
public:
    /// The process's loop; its thread starts with the first use.
    static EventLoop &instance();

    /// Makes a socket known. The key names it from now on.
    uint64_t add(int descriptor, std::weak_ptr<Watched> watched);
    /// Reports the next time that the socket can be read or written, once. Both false: no report.
    void watch(int descriptor, uint64_t key, bool read, bool write) noexcept;
    void remove(int descriptor, uint64_t key) noexcept;

private:
    EventLoop();
    void run() noexcept;

    int epoll_;
    std::mutex mutex_;
    uint64_t last_key_ = 0;
    std::unordered_map<uint64_t, std::weak_ptr<Watched>> watched_;
};

} // namespace tanvoro
