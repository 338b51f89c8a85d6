// Threads that work for the library inside somebody's program. They leave its signals to its own threads, and
// nobody joins them: they may still run when the program ends.
#pragma once

#include "platform/table.h"

#include <functional>
#include <mutex>
#include <new>
#include <pthread.h>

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

/// Runs code of the program's, which may throw. It may also end its thread, as interpreters do with callbacks that
/// come at their end. Then this returns, too, so that the library's work around the code is completed. A thread of
/// the program's own ends after that: see ProgramCall.
TANVORO_CORE_API void run_program(void (*code)(void *state), void *state);

template <class Code>
void run_program(Code code) {
    run_program([](void *code) { (*static_cast<Code *>(code))(); }, &code);
}

/// Calls a callback of the program's. False when it has thrown, which is its own affair and ends here.
template <class Callback, class... Arguments>
bool call_program(Callback callback, Arguments... arguments) noexcept {
    try {
        run_program([&] { callback(arguments...); });
        return true;
    } catch (...) {
        return false;
    }
}

/// A call that the program makes. When code that run_program() ran meanwhile has ended the thread, and it is one of
/// the program's own, it ends with the outermost of its calls.
class TANVORO_CORE_API ProgramCall {
public:
    ProgramCall() noexcept;
    ~ProgramCall() noexcept(false); // a thread ends by leaving all of its frames, as with an exception
    ProgramCall(const ProgramCall &) = delete;
    ProgramCall &operator=(const ProgramCall &) = delete;
};

} // namespace tanvoro
