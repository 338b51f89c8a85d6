// Tickets: calls that run on worker threads, their progress, results, cancels and callbacks.
//
// A ticket record is found by its ticket_id. Every operation answers 0 when it was done and non-zero for a
// record that names no ticket, unless it says otherwise.
#pragma once

#include "platform/clock.h"
#include "platform/table.h"
#include <tanvoro/common.h>

namespace tanvoro {

using TicketCallback = void (*)(char *state);

/// What runs on a ticket; its return value is the ticket's result.
struct Work {
    int32_t (*run)(void *state);
    void *state;
    bool remote_call = false; // makes one remote call and nothing else
};

// An exception that leaves the work becomes its result: out of memory, or a general failure.
//
// A ticket's own callbacks may wait for it and release it: for them it has ended as soon as its function has
// returned, and it goes when the callback returns. A thread that works for a ticket would hold up the end that it
// waits for: TANVORO_RESULT_BUSY as long as the function runs, and a release takes effect when it returns.

/// Starts the work on a worker thread of its own and writes the record's ticket_id. The ticket's handle is the
/// record's server_handle as it stands. TANVORO_RESULT_CANNOT_REUSE_NBTICKET when the record holds a ticket that
/// was neither released nor abandoned; TANVORO_RESULT_OUT_OF_MEMORY when there is no thread to be had.
TANVORO_CORE_API int32_t trpc_nb_spawn2(TanvoroNBTicket *ticket, Work work, const char *name);

// A remote call needs no thread while its server works: it begins on a ticket of its own kind, and whoever learns
// of its end ends the ticket.

/// Begins a ticket that no thread works for. Answers like trpc_nb_spawn2; the record receives the ticket_id.
TANVORO_CORE_API int32_t nb_begin(TanvoroNBTicket *ticket, const char *name);
/// The remote call of a connection that the ticket runs from now on: a wait for the ticket waits for it, a cancel
/// reaches it.
TANVORO_CORE_API void nb_follow(int32_t ticket_id, int32_t uid, uint32_t call) noexcept;
/// Ends the ticket. Like nb_report, for threads that must not wait: callbacks run on a worker.
TANVORO_CORE_API void nb_end(int32_t ticket_id, int32_t result) noexcept;
TANVORO_CORE_API void nb_report(int32_t ticket_id, float percent, int32_t count_increment) noexcept;
/// Has a worker go on for the ticket, because something has to be waited for. False when there is no thread to be
/// had.
TANVORO_CORE_API bool nb_go_on(int32_t ticket_id, Work work) noexcept;

/// Runs the work on the calling thread, on a ticket of its own that lives as long, and returns its result. The
/// ticket works for the one that the thread worked for before: a cancel of that one reaches it.
TANVORO_CORE_API int32_t nb_run(TanvoroNBTicket *ticket, Work work, const char *name);

/// Waits for the end, stores what is asked for (NULL: not asked for) and releases the ticket.
TANVORO_CORE_API int32_t nb_wait_check_progress_and_destroy(TanvoroNBTicket *ticket, float *percent, int32_t *count,
                                                            int32_t *result);

/// The percent and count last reported and the result: TANVORO_RESULT_PENDING until the function has returned,
/// then, together with exactly 100 percent, what it returned. Outputs that are NULL are skipped.
TANVORO_CORE_API int32_t nb_check_progress(TanvoroNBTicket *ticket, float *percent, int32_t *count,
                                           int32_t *result);
/// Sets the percent, which may fall, and adds to the count. 1: the ticket, or one that it works for, is canceled.
/// Without a ticket (NULL) nothing is set, and the answer tells whether the calling thread's ticket is canceled.
TANVORO_CORE_API int32_t nb_update_progress(TanvoroNBTicket *ticket, float percent, int32_t count_increment);
/// Waits until the percent or the count has grown by its increment since this thread last read the ticket or
/// waited on it; an increment of 0 or less is no condition. 0: reached, 2: canceled, 3: the function has ended, or
/// the ticket that the waiting thread works for is canceled.
TANVORO_CORE_API int32_t nb_wait_for_progress(TanvoroNBTicket *ticket, float percent_increment,
                                              int32_t count_increment);
TANVORO_CORE_API int32_t nb_wait(TanvoroNBTicket *ticket);
/// Waits for the end and releases the ticket. Several may wait for one ticket; the first to release it gets a 0.
TANVORO_CORE_API int32_t nb_destroy(TanvoroNBTicket *ticket);
TANVORO_CORE_API int32_t nb_cancel(TanvoroNBTicket *ticket);
/// Whether a remote call runs on the ticket, and nothing else: one that a dedicated thread serves cannot be
/// canceled.
TANVORO_CORE_API bool nb_runs_remote_call(const TanvoroNBTicket *ticket) noexcept;
/// Gives the ticket up: it goes when its function has returned, and none of its callbacks starts any more.
TANVORO_CORE_API int32_t nb_abandon(TanvoroNBTicket *ticket);
/// Non-zero when the ticket, or one that it works for, is canceled. NULL stands for the calling thread's ticket.
TANVORO_CORE_API int32_t nb_is_canceled(const TanvoroNBTicket *ticket) noexcept;
/// Pauses for so long, or until the ticket, or one that it works for, is canceled. Whether it is not. NULL stands
/// for the calling thread's ticket.
TANVORO_CORE_API bool pause(const TanvoroNBTicket *ticket, Milliseconds time) noexcept;
/// Waits until the inner function has returned (its result), the outer ticket is canceled (-103) or the time is
/// over (-102; 0 seconds: no limit). Without an outer ticket it is that of the calling thread.
TANVORO_CORE_API int32_t nb_wait_on_nbt_or_cancel_or_timeout(TanvoroNBTicket *inner, TanvoroNBTicket *outer,
                                                             int32_t seconds);
/// Waits in the same way, and tells whether the time is over and the inner function still runs. It may have
/// returned a -102 of its own.
TANVORO_CORE_API bool nb_outlasts(TanvoroNBTicket *inner, TanvoroNBTicket *outer, int32_t seconds);

/// Called once when the function has returned; at once when it had already.
TANVORO_CORE_API int32_t nb_register_callback(TanvoroNBTicket *ticket, TicketCallback callback, char *state);
TANVORO_CORE_API int32_t nb_register_aux_callback(TanvoroNBTicket *ticket, TicketCallback callback, char *state);
/// Called when the percent or the count has grown by its step since the last call, and a last time when the
/// function has returned. It runs on the thread that reports the progress, without a lock held, and never after a
/// wait for the end has returned.
TANVORO_CORE_API int32_t nb_register_progress_callback(TanvoroNBTicket *ticket, TicketCallback callback,
                                                       char *state, float percent_step, int32_t count_step);

/// Whether the ticket's work runs on the thread of a caller who waits for it.
TANVORO_CORE_API bool nb_runs_on_caller(const TanvoroNBTicket *ticket) noexcept;

/// How many running calls name the handle, beside `own` of them; never below 0.
TANVORO_CORE_API int32_t nb_server_handle_in_use(const TanvoroServerHandle *handle, int32_t own);
/// Cancels the running calls that name the handle. One whose caller waits for it goes on: it was not him who
/// canceled.
TANVORO_CORE_API void nb_cancel_calls(const TanvoroServerHandle *handle) noexcept;
/// The call that runs on the ticket has ended its handle: neither it nor the record that the caller started it with
/// names the handle any more.
TANVORO_CORE_API int32_t nb_leave_server_handle(TanvoroNBTicket *ticket) noexcept;

/// Whether the calling thread is inside a callback of the ticket, and so must not wait for its end.
TANVORO_CORE_API bool nb_calls_back(const TanvoroNBTicket *ticket) noexcept;

/// For tests: the next ticket gets this id, or the next one that is free.
TANVORO_CORE_API void nb_set_next_id(int32_t id) noexcept;

// Plain threads, which have no ticket.

struct nb_thread;
TANVORO_CORE_API int32_t nb_spawn_thread2(nb_thread **thread, void (*entry)(void *), void *argument);
TANVORO_CORE_API void nb_wait_thread(nb_thread *thread) noexcept;

// The ticket that a thread works for. A call that is started without a ticket belongs to it: canceling that
// ticket reaches the call.

/// The id of the ticket that the calling thread works for, -1 for none.
TANVORO_CORE_API int32_t nb_current_ticket() noexcept;

/// Makes the calling thread work for another ticket while it lives: a message callback for its subscription.
class TANVORO_CORE_API TicketScope {
public:
    /// What becomes of calls that begin after the ticket's cancel.
    enum class LateCalls {
        Made,    // canceled work cleans up with them
        Refused, // they answer TANVORO_RESULT_CANCELED: a callback has nothing left to do, and must not be held up
    };

    explicit TicketScope(int32_t ticket_id, LateCalls late_calls = LateCalls::Made) noexcept;
    ~TicketScope();
    TicketScope(const TicketScope &) = delete;
    TicketScope &operator=(const TicketScope &) = delete;

    /// Whether the calling thread works for the ticket, or for one that this one was started from.
    static bool has(int32_t ticket_id) noexcept;

private:
    int32_t before_;
    LateCalls late_calls_before_;
    const TicketScope *outer_;
};

/// A place in one of a ticket's lists.
struct TicketLink {
    TicketLink *next = nullptr;
    TicketLink **place = nullptr; // what points here, NULL when the link is in no list
};

/// Something that waits on behalf of a ticket and must learn of its cancel: a remote call. While it lives, `wake`
/// is called once, on the canceling thread, when the ticket or one that it works for is canceled; at once when the
/// ticket itself is canceled already. `wake` must not block. The destructor returns only when no call of it runs.
///
/// Calls that begin after an enclosing ticket was canceled are not woken for that: canceled work cleans up with
/// calls of its own, and they must reach the server. So it is with the id -1, which stands for the ticket that the
/// calling thread works for.
class TANVORO_CORE_API CancelHook : private TicketLink {
public:
    CancelHook(int32_t ticket_id, void (*wake)(void *state), void *state) noexcept;
    ~CancelHook();
    CancelHook(const CancelHook &) = delete;
    CancelHook &operator=(const CancelHook &) = delete;

private:
    friend class HeldTicket;
    void (*wake_)(void *);
    void *state_;
    int32_t ticket_id_;
    uint32_t process_; // the hook's place in the list means nothing in a child made by fork
    bool running_ = false;
};

} // namespace tanvoro
