// The one clock: every wait, pause and time limit of the library goes through it. Tests can stop it, move it on
// and let it run faster, so that pauses, retries and time-outs take no real time.
#pragma once

#include "platform/table.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace tanvoro {

using Milliseconds = std::chrono::milliseconds;

/// A moment on the library's clock.
using Moment = std::chrono::time_point<std::chrono::steady_clock, std::chrono::microseconds>;
inline constexpr Moment never = Moment::max();

TANVORO_CORE_API Moment clock_now() noexcept;

/// The end of a time limit; 0 or less seconds are none.
inline Moment moment_after(int32_t seconds) noexcept {
    return seconds > 0 ? clock_now() + std::chrono::seconds(seconds) : never;
}

/// Seconds since 1970 on the library's clock. The argument, when given, receives them too.
TANVORO_CORE_API int64_t tanvoro_core_time(int64_t *time) noexcept;

/// Pauses the calling thread; 0 gives way to other threads.
TANVORO_CORE_API void Sleep(uint32_t milliseconds) noexcept;

/// Waits on the condition until it holds or the moment has come; returns whether it holds.
template <class Condition>
bool wait_until(std::condition_variable &signal, std::unique_lock<std::mutex> &lock, Moment end, Condition holds);

/// How long a system call may wait at most before the moment has come, for poll and epoll: -1 without a limit.
/// While a test controls the clock this is short, and the caller looks at clock_now() again.
TANVORO_CORE_API int clock_poll_time(Moment end) noexcept;

// For tests. A wait that began before the first of these calls notices them only when its own time is over: take
// control of the clock, for instance with speed 1, before the waits begin.

/// 1: real time; 0: the clock stands; n: it runs n times as fast.
TANVORO_CORE_API void clock_set_speed(double speed) noexcept;
/// Moves the clock on at once and wakes whoever waits for a moment that has come.
TANVORO_CORE_API void clock_advance(Milliseconds time) noexcept;
/// The number of threads that pause.
TANVORO_CORE_API int clock_sleepers() noexcept;
/// Counts the calling thread among them while it lives.
class TANVORO_CORE_API Sleeper {
public:
    Sleeper() noexcept;
    ~Sleeper();
    Sleeper(const Sleeper &) = delete;
    Sleeper &operator=(const Sleeper &) = delete;
};

// ------------------------------------------------------------------------------------------------------------

/// One step of wait_until: waits for a notification, at most until the moment or a short time when a test
/// controls the clock.
TANVORO_CORE_API void clock_wait(std::condition_variable &signal, std::unique_lock<std::mutex> &lock, Moment end);

template <class Condition>
bool wait_until(std::condition_variable &signal, std::unique_lock<std::mutex> &lock, Moment end, Condition holds) {
    while (!holds()) {
        if (end != never && clock_now() >= end) return false;
        clock_wait(signal, lock, end);
    }
    return true;
}

} // namespace tanvoro
