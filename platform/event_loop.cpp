#include "platform/event_loop.h"
#include "platform/thread.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace tanvoro {

namespace {

constexpr int moment = 2; // milliseconds

} // namespace

EventLoop &EventLoop::instance() {
    // Never destroyed: its thread may outlive every static object of the program.
    alignas(EventLoop) static char memory[sizeof(EventLoop)];
    static EventLoop *loop = [] {
        // A child made by fork must know every socket that it has to close, so nobody changes the loop meanwhile.
        static EventLoop *parent = nullptr;
        parent = new (memory) EventLoop;
        pthread_atfork([] { parent->mutex_.lock(); }, [] { parent->mutex_.unlock(); },
                       [] {
                           parent->forsake_all();
                           new (memory) EventLoop;
                       });
        return parent;
    }();
    return *loop;
}

void EventLoop::forsake_all() noexcept {
    for (const auto &[key, watched] : watched_)
        if (std::shared_ptr<Watched> alive = watched.lock()) alive->forsake();
    epoll_ = Descriptor();
    wake_ = Descriptor();
}

/// Needs the lock.
void EventLoop::start() {
    Descriptor epoll(::epoll_create1(EPOLL_CLOEXEC));
    Descriptor wake(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    epoll_event event{};
    event.events = EPOLLIN;
    if (!epoll || !wake || ::epoll_ctl(epoll.get(), EPOLL_CTL_ADD, wake.get(), &event) != 0)
        throw std::system_error(errno, std::generic_category(), "epoll");
    start_thread([this] { run(); }); // which begins when the lock is free
    epoll_ = std::move(epoll);
    wake_ = std::move(wake);
}

uint64_t EventLoop::add(std::weak_ptr<Watched> watched) {
    std::lock_guard lock(mutex_);
    if (!epoll_) start();
    watched_.emplace(++last_key_, std::move(watched));
    return last_key_;
}

bool EventLoop::watch(int descriptor, uint64_t key, bool read, bool write) noexcept {
    epoll_event event{};
    event.events = EPOLLONESHOT | (read ? EPOLLIN | EPOLLRDHUP : 0u) | (write ? EPOLLOUT : 0u);
    event.data.u64 = key;
    // A socket that is not watched is not even known to the system's part of the loop: it would cost something with
    // everything that arrives.
    if (!read && !write) {
        ::epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, descriptor, &event);
        return true;
    }
    return ::epoll_ctl(epoll_.get(), EPOLL_CTL_MOD, descriptor, &event) == 0 ||
           (errno == ENOENT && ::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, descriptor, &event) == 0);
}

void EventLoop::remove(int descriptor, uint64_t key) noexcept {
    watch(descriptor, key, false, false);
    std::lock_guard lock(mutex_);
    watched_.erase(key);
}

void EventLoop::wake() noexcept {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = ::write(wake_.get(), &one, sizeof one);
}

void EventLoop::attend(std::weak_ptr<Watched> watched) {
    std::unique_lock lock(mutex_);
    attended_.push_back(std::move(watched));
    const bool sleeps = std::exchange(wakes_, Moment::min()) != Moment::min();
    lock.unlock();
    if (sleeps) wake();
}

void EventLoop::look_at(std::weak_ptr<Watched> watched, Moment moment) {
    std::unique_lock lock(mutex_);
    const auto known = std::ranges::find_if(looks_, [&](const Look &look) {
        return !look.watched.owner_before(watched) && !watched.owner_before(look.watched);
    });
    if (known == looks_.end())
        looks_.push_back({std::move(watched), moment});
    else
        known->moment = std::min(known->moment, moment);
    const bool late = moment < wakes_;
    if (late) wakes_ = Moment::min();
    lock.unlock();
    if (late) wake();
}

/// Looks at whom the moment has come for. Only this removes anything from the list.
void EventLoop::look_all(Moment now) noexcept {
    std::unique_lock lock(mutex_);
    for (size_t i = 0; i < looks_.size();) {
        if (looks_[i].moment > now) {
            ++i;
            continue;
        }
        looks_[i].moment = never;
        std::shared_ptr<Watched> watched = looks_[i].watched.lock();
        lock.unlock();
        const Moment next = watched ? watched->look() : never;
        watched = nullptr; // its end may need the lock
        lock.lock();
        looks_[i].moment = std::min(looks_[i].moment, next);
        if (looks_[i].moment != never) continue;
        std::swap(looks_[i], looks_.back());
        looks_.pop_back();
    }
}

std::shared_ptr<Watched> EventLoop::find(uint64_t key) {
    std::lock_guard lock(mutex_);
    auto place = watched_.find(key);
    return place == watched_.end() ? nullptr : place->second.lock();
}

void EventLoop::settle_all() noexcept {
    std::unique_lock lock(mutex_);
    for (size_t place = attended_.size(); place-- > 0;) { // who comes meanwhile waits for the next moment
        std::shared_ptr<Watched> watched = attended_[place].lock();
        lock.unlock();
        const bool done = !watched || watched->settle();
        watched = nullptr; // its end may need the lock
        lock.lock();
        if (!done) continue;
        attended_[place].swap(attended_.back());
        attended_.pop_back();
    }
}

void EventLoop::run() noexcept {
    using Clock = std::chrono::steady_clock;
    Clock::time_point settled = Clock::now();
    epoll_event events[64];
    for (;;) {
        bool attending;
        Moment next_look = never;
        {
            std::lock_guard lock(mutex_);
            attending = !attended_.empty();
            for (const Look &look : looks_) next_look = std::min(next_look, look.moment);
            wakes_ = attending ? Moment::min() : next_look;
        }
        int count =
            ::epoll_wait(epoll_.get(), events, std::size(events), attending ? moment : clock_poll_time(next_look));
        for (int i = 0; i < count; ++i) {
            uint64_t key = events[i].data.u64;
            if (key == 0) {
                uint64_t woken;
                [[maybe_unused]] ssize_t read = ::read(wake_.get(), &woken, sizeof woken);
            } else if (std::shared_ptr<Watched> watched = find(key))
                watched->ready((events[i].events & ~(EPOLLIN | EPOLLRDHUP)) != 0);
        }
        if (next_look != never && clock_now() >= next_look) look_all(clock_now());
        Clock::time_point now = Clock::now();
        if (!attending || now - settled < std::chrono::milliseconds(moment)) continue;
        settled = now;
        settle_all();
    }
}

} // namespace tanvoro
