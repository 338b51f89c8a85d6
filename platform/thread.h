// Threads that work for the library inside somebody's program. They leave its signals to its own threads, and
// nobody joins them: they may still run when the program ends.
#pragma once

#include <cxxabi.h>
#include <functional>
#include <mutex>
#include <new>
#include <pthread.h>
#include <unistd.h>

namespace tanvoro {

/// Starts a thread. Throws std::system_error when there are no more to be had.
void start_thread(std::function<void()> work);

/// The same for work that comes often: on a thread that has finished with other work, or on a new one. There is no
/// limit to their number, because the work may wait for other work. A thread ends when it has been idle for a
/// while.
void run_on_pool(std::function<void()> work);

/// The process's one object of this type. It is never destroyed, because threads may need it until the program has
/// ended. A child made by fork begins with a new one: the threads that may have been changing it are not there.
template <class T>
T &process_wide() {
    alignas(T) static char memory[sizeof(T)];
    static T *object = [] {
        pthread_atfork(nullptr, nullptr, [] { new (memory) T; });
        return new (memory) T;
    }();
    return *object;
}

/// A mutex of the whole process, for a static variable. In a child made by fork it is free, because the thread that
/// may have held it is not there.
class ProcessMutex : public std::mutex {
public:
    ProcessMutex() noexcept;

private:
    static void free_all() noexcept;

    ProcessMutex *next_;
};

/// Calls a callback of the program's. False when it has thrown, which is its own affair and ends here. Where it
/// ends its thread, as programs in Python do with callbacks that come at their end, the thread stops in here for
/// good: the library's work on it cannot be given up half done, and the program ends all the same.
template <class Callback, class... Arguments>
[[gnu::no_sanitize("undefined")]] // there is no object behind __forced_unwind
bool call_program(Callback callback, Arguments... arguments) noexcept {
    try {
        callback(arguments...);
        return true;
    } catch (const abi::__forced_unwind &) {
        for (;;) ::pause();
    } catch (...) {
        return false;
    }
}

} // namespace tanvoro
