#include "platform/event_loop.h"
#include "platform/thread.h"

#include <cerrno>
#include <sys/epoll.h>
#include <system_error>

namespace tanvoro {

EventLoop &EventLoop::instance() {
    // Never destroyed: its thread may outlive every static object of the program.
    static EventLoop *loop = new EventLoop;
    return *loop;
}

EventLoop::EventLoop() : epoll_(::epoll_create1(EPOLL_CLOEXEC)) {
    if (epoll_ < 0) throw std::system_error(errno, std::generic_category(), "epoll_create1");
    start_thread([this] { run(); });
}

uint64_t EventLoop::add(int descriptor, std::weak_ptr<Watched> watched) {
    uint64_t key;
    {
        std::lock_guard lock(mutex_);
        key = ++last_key_;
        watched_.emplace(key, std::move(watched));
    }
    epoll_event event{};
    event.events = EPOLLONESHOT;
    event.data.u64 = key;
    if (::epoll_ctl(epoll_, EPOLL_CTL_ADD, descriptor, &event) != 0) {
        int error = errno;
        std::lock_guard lock(mutex_);
        watched_.erase(key);
        throw std::system_error(error, std::generic_category(), "epoll_ctl");
    }
    return key;
}

void EventLoop::watch(int descriptor, uint64_t key, bool read, bool write) noexcept {
    epoll_event event{};
    event.events = EPOLLONESHOT | (read ? EPOLLIN | EPOLLRDHUP : 0u) | (write ? EPOLLOUT : 0u);
    event.data.u64 = key;
    ::epoll_ctl(epoll_, EPOLL_CTL_MOD, descriptor, &event);
}

void EventLoop::remove(int descriptor, uint64_t key) noexcept {
    epoll_event event{};
    ::epoll_ctl(epoll_, EPOLL_CTL_DEL, descriptor, &event);
    std::lock_guard lock(mutex_);
    watched_.erase(key);
}

void EventLoop::run() noexcept {
    epoll_event events[64];
    for (;;) {
        int count = ::epoll_wait(epoll_, events, std::size(events), -1);
        for (int i = 0; i < count; ++i) {
            std::shared_ptr<Watched> watched;
            {
                std::lock_guard lock(mutex_);
                auto place = watched_.find(events[i].data.u64);
                if (place != watched_.end()) watched = place->second.lock();
            }
            uint32_t what = events[i].events;
            if (watched) watched->ready(what & ~EPOLLOUT, what & ~EPOLLIN & ~EPOLLRDHUP);
        }
    }
}

} // namespace tanvoro
