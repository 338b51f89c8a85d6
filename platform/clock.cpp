#include "platform/clock.h"

#include "platform/thread.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <sched.h>

namespace tanvoro {

namespace {

/// While a test controls the clock, nobody waits longer than this before looking at it again.
constexpr Milliseconds glance{1};

std::atomic<bool> controlled{false};
std::atomic<int> sleepers{0};

Moment real_now() noexcept {
    return std::chrono::time_point_cast<Moment::duration>(std::chrono::steady_clock::now());
}

/// The controlled clock: what it showed when it was last touched, and its speed since then.
struct Control {
    ProcessMutex mutex;
    Moment shown = real_now();
    Moment touched = shown;
    double speed = 1;

    Moment now() const noexcept {
        const std::chrono::duration<double, Moment::period> passed = real_now() - touched;
        return shown + std::chrono::duration_cast<Moment::duration>(passed * speed);
    }
    void change(Milliseconds ahead, double new_speed) noexcept {
        shown = now() + ahead;
        touched = real_now();
        speed = new_speed;
        controlled = true;
    }
};

Control &control() noexcept {
    static Control *control = new Control; // threads may ask for the time until the program has ended
    return *control;
}

} // namespace

Moment clock_now() noexcept {
    if (!controlled.load(std::memory_order_acquire)) [[likely]]
        return real_now();
    const std::lock_guard lock(control().mutex);
    return control().now();
}

int64_t tanvoro_core_time(int64_t *time) noexcept {
    const auto ahead = controlled ? clock_now() - real_now() : Moment::duration::zero();
    const auto now = std::chrono::system_clock::now().time_since_epoch() + ahead;
    const int64_t seconds = std::chrono::floor<std::chrono::seconds>(now).count();
    if (time) *time = seconds;
    return seconds;
}

void Sleep(uint32_t milliseconds) noexcept {
    if (milliseconds == 0) {
        sched_yield();
        return;
    }
    const Moment end = clock_now() + Milliseconds(milliseconds);
    std::mutex mutex;
    std::condition_variable nothing;
    std::unique_lock lock(mutex);
    const Sleeper sleeper;
    wait_until(nothing, lock, end, [] { return false; });
}

int clock_poll_time(Moment end) noexcept {
    if (end == never) return -1;
    const auto left = std::chrono::ceil<Milliseconds>(end - clock_now());
    const Milliseconds most = controlled ? glance : Milliseconds(INT_MAX);
    return static_cast<int>(std::clamp(left, Milliseconds(0), most).count());
}

void clock_wait(std::condition_variable &signal, std::unique_lock<std::mutex> &lock, Moment end) {
    if (end == never)
        signal.wait(lock);
    else if (controlled)
        signal.wait_for(lock, glance);
    else
        signal.wait_until(lock, end);
}

void clock_set_speed(double speed) noexcept {
    const std::lock_guard lock(control().mutex);
    control().change(Milliseconds(0), speed);
}

void clock_advance(Milliseconds time) noexcept {
    const std::lock_guard lock(control().mutex);
    control().change(time, control().speed);
}

Sleeper::Sleeper() noexcept {
    ++sleepers;
}

Sleeper::~Sleeper() {
    --sleepers;
}

int clock_sleepers() noexcept {
    return sleepers;
}

} // namespace tanvoro
