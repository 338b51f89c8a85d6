#include "platform/thread.h"

#include "platform/clock.h"

#include <algorithm>
#include <csignal>
#include <deque>
#include <new>
#include <pthread.h>
#include <setjmp.h>
#include <thread>
#include <utility>

// Of these glibc makes its pthread_cleanup_push in C, and so it declares them there alone.
extern "C" void __pthread_register_cancel(__pthread_unwind_buf_t *place);
extern "C" void __pthread_unregister_cancel(__pthread_unwind_buf_t *place);
extern "C" [[noreturn]] void __pthread_unwind_next(__pthread_unwind_buf_t *place);

namespace tanvoro {

namespace {

/// How long the thread waits for other work when it has done its own. Some languages wait at their end until the
/// threads that have called them are gone. One that the program has ended takes no other work: for the system it is
/// in its last steps, and setuid() leaves it out.
constinit thread_local Milliseconds idle_time{10000};

bool ended_by_program() noexcept {
    return idle_time.count() == 0;
}

/// The calls that the program is making on the thread. One of the library's own counts as in a call from the start.
constinit thread_local int32_t program_calls = 0;

struct Pool {
    std::mutex mutex;
    std::condition_variable signal;
    std::deque<std::function<void()>> work;
    size_t idle = 0; // threads that wait for work, or have been woken for what is in `work`
};

void work_in_pool(std::function<void()> work) {
    Pool &all = process_wide<Pool>();
    for (;;) {
        work();
        if (ended_by_program()) return;
        work = nullptr;
        std::unique_lock lock(all.mutex);
        ++all.idle;
        const bool found = wait_until(all.signal, lock, clock_now() + idle_time, [&] { return !all.work.empty(); });
        --all.idle;
        if (!found) return;
        work = std::move(all.work.front());
        all.work.pop_front();
    }
}

} // namespace

namespace {
constinit ProcessMutex *process_mutexes = nullptr;
}

ProcessMutex::ProcessMutex() noexcept : next_(std::exchange(process_mutexes, this)) {
    if (!next_) pthread_atfork(nullptr, nullptr, free_all);
}

void ProcessMutex::free_all() noexcept {
    for (ProcessMutex *mutex = process_mutexes; mutex; mutex = mutex->next_)
        new (static_cast<std::mutex *>(mutex)) std::mutex;
}

void start_thread(std::function<void()> work) {
    // The new thread inherits the mask, so it never takes a signal that is for others, not even at its start. But
    // it calls the program: a fault in a callback reaches the handler that a language or a crash report has for
    // it, and so does a real-time signal, with which some languages stop their threads to collect garbage.
    sigset_t blocked, before;
    pthread_sigmask(SIG_SETMASK, nullptr, &before);
    sigfillset(&blocked);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT}) sigdelset(&blocked, fault);
    for (int signal = SIGRTMIN; signal <= SIGRTMAX; ++signal)
        if (!sigismember(&before, signal)) sigdelset(&blocked, signal);
    pthread_sigmask(SIG_SETMASK, &blocked, nullptr);
    struct Restore {
        const sigset_t &mask;
        ~Restore() { pthread_sigmask(SIG_SETMASK, &mask, nullptr); }
    } restore{before};
    std::thread([work = std::move(work)] {
        ++program_calls;
        work();
    }).detach();
}

void run_on_pool(std::function<void()> work) {
    Pool &all = process_wide<Pool>();
    {
        std::lock_guard lock(all.mutex);
        if (all.idle > all.work.size()) {
            all.work.push_back(std::move(work));
            all.signal.notify_one();
            return;
        }
    }
    start_thread([work = std::move(work)]() mutable { work_in_pool(std::move(work)); });
}

void run_program(void (*code)(void *), void *state) {
    // pthread_exit() leaves all frames up to the innermost place that is registered, and jumps there.
    struct Place {
        __pthread_unwind_buf_t buffer;
        ~Place() { __pthread_unregister_cancel(&buffer); }
    } place;
    if (__sigsetjmp_cancel(place.buffer.__cancel_jmp_buf, 0) != 0) {
        idle_time = Milliseconds(0);
        // An interpreter that ends its threads frees its callbacks next, and then ends the program. Nothing is
        // called meanwhile.
        Sleep(1000);
        return;
    }
    idle_time = std::min(idle_time, Milliseconds(100));
    __pthread_register_cancel(&place.buffer);
    code(state);
}

ProgramCall::ProgramCall() noexcept {
    ++program_calls;
}

ProgramCall::~ProgramCall() noexcept(false) {
    if (program_calls > 1 || !ended_by_program()) {
        --program_calls;
        return;
    }
    // This one stays counted, so that calls return which the program makes while it leaves its frames.
    __pthread_unwind_buf_t here;
    __pthread_register_cancel(&here);
    __pthread_unwind_next(&here); // unlike pthread_exit(), this keeps the value that the program has given
}

} // namespace tanvoro
