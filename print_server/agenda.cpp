#include "print_server/agenda.h"

namespace tanvoro {

void Agenda::add(Milliseconds delay, std::function<void()> work) {
    {
        const std::lock_guard lock(mutex_);
        work_.emplace(clock_now() + delay, std::move(work));
    }
    changed_.notify_one();
}

void Agenda::stop() {
    {
        const std::lock_guard lock(mutex_);
        stopped_ = true;
    }
    changed_.notify_one();
    if (thread_.joinable()) thread_.join();
    work_.clear();
}

void Agenda::run() {
    std::unique_lock lock(mutex_);
    while (!stopped_) {
        const Moment next = work_.empty() ? never : work_.begin()->first;
        const auto sooner = [&] { return stopped_ || (!work_.empty() && work_.begin()->first < next); };
        if (wait_until(changed_, lock, next, sooner)) continue;
        const auto due = work_.extract(work_.begin());
        lock.unlock();
        due.mapped()();
        lock.lock();
    }
}

} // namespace tanvoro
