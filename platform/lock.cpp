#include "platform/lock.h"

#include "platform/clock.h"

#include <new>

namespace tanvoro {

struct osa_mutex {
    std::mutex mutex;
    std::condition_variable given;
    bool taken = false;

    int32_t take(Moment end) {
        std::unique_lock lock(mutex);
        if (!wait_until(given, lock, end, [this] { return !taken; })) return -1;
        taken = true;
        return 0;
    }
};

osa_mutex *osa_mutex_create() {
    return new osa_mutex;
}

void osa_mutex_destroy(osa_mutex *mutex) noexcept {
    delete mutex;
}

void osa_mutex_renew(osa_mutex *mutex) noexcept {
    new (mutex) osa_mutex;
}

void osa_mutex_take(osa_mutex *mutex) {
    mutex->take(never);
}

void osa_mutex_give(osa_mutex *mutex) noexcept {
    // Notified under the lock: whoever takes the semaphore may destroy it next.
    const std::lock_guard lock(mutex->mutex);
    mutex->taken = false;
    mutex->given.notify_one();
}

int32_t osa_mutex_trytake(osa_mutex *mutex) {
    return mutex->take(Moment::min());
}

int32_t osa_mutex_take_timed(osa_mutex *mutex, osa_time time) {
    return mutex->take(clock_now() + std::chrono::seconds(time.seconds) +
                       std::chrono::microseconds(time.microseconds));
}

} // namespace tanvoro
