// The ticket functions: they check the ticket record and put the question to the core library's tickets.
#include "bodies/nb.h"
#include "platform/handle.h"
#include "platform/thread.h"
#include "platform/ticket.h"

namespace tanvoro {

namespace {

TanvoroResult check(const TanvoroNBTicket *ticket) noexcept {
    if (!readable(ticket)) return TANVORO_RESULT_INVALID_HANDLE;
    return ticket->ticket_id == -1 ? TANVORO_RESULT_BAD_PARAM : TANVORO_RESULT_OK;
}

/// The result of an operation whose answer is 0 when it was done.
TanvoroResult done(int32_t answer) noexcept {
    return answer == 0 ? TANVORO_RESULT_OK : TANVORO_RESULT_BAD_PARAM;
}

/// Checks the ticket and carries the operation out on it.
template <class... Parameters, class... Arguments>
TanvoroResult apply(int32_t (*operation)(TanvoroNBTicket *, Parameters...), TanvoroNBTicket *ticket,
                    Arguments... arguments) {
    const TanvoroResult result = check(ticket);
    return result == TANVORO_RESULT_OK ? done(operation(ticket, arguments...)) : result;
}

template <class... Parameters, class... Arguments>
TanvoroResult register_callback(int32_t (*operation)(TanvoroNBTicket *, TicketCallback, Parameters...),
                                TanvoroNBTicket *ticket, TicketCallback callback, Arguments... arguments) {
    const TanvoroResult result = check(ticket);
    return result == TANVORO_RESULT_OK ? done(operation(ticket, callback, arguments...)) : result;
}

/// A server that gives the connection a thread of its own does not hear of a cancel while that thread works.
bool cannot_cancel(const TanvoroNBTicket *ticket) noexcept {
    const TanvoroServerHandle *server = read_shared(ticket->server_handle);
    return server && nb_runs_remote_call(ticket) && read_shared(server->dedicated_thread);
}

} // namespace

TanvoroResult trpc_blocking_NB_zero(TanvoroNBTicket *ticket) {
    if (!ticket) return TANVORO_RESULT_INVALID_HANDLE;
    *ticket = {-1, nullptr};
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_NB_checkTicket(TanvoroNBTicket *ticket, float *percent, int32_t *count,
                                           TanvoroResult *result) {
    return apply(nb_check_progress, ticket, percent, count, result);
}

TanvoroResult trpc_blocking_NB_block(TanvoroNBTicket *ticket) {
    return apply(nb_wait, ticket);
}

TanvoroResult trpc_blocking_NB_blockAndCheck(TanvoroNBTicket *ticket, TanvoroResult *result) {
    const TanvoroResult waited = trpc_blocking_NB_block(ticket);
    return waited == TANVORO_RESULT_OK ? trpc_blocking_NB_checkTicket(ticket, nullptr, nullptr, result) : waited;
}

TanvoroResult trpc_blocking_NB_waitForProgress(TanvoroNBTicket *ticket, float percent_increment,
                                               int32_t count_increment) {
    return apply(nb_wait_for_progress, ticket, percent_increment, count_increment);
}

TanvoroResult trpc_blocking_NB_updateProgress(TanvoroNBTicket *ticket, float percent, int32_t count) {
    float reached = 0;
    int32_t counted = 0;
    TanvoroResult result = trpc_blocking_NB_checkTicket(ticket, &reached, &counted, nullptr);
    const bool further = percent > reached;
    if (result != TANVORO_RESULT_OK || (!further && count <= counted)) return result;
    const int64_t more = count > counted ? int64_t{count} - counted : 0;
    const int32_t increment = more > INT32_MAX ? INT32_MAX : static_cast<int32_t>(more);
    const int32_t answer = nb_update_progress(ticket, further ? percent : reached, increment);
    return answer == 1 ? TANVORO_RESULT_CANCELED : done(answer);
}

TanvoroResult trpc_blocking_NB_cancel(TanvoroNBTicket *ticket) {
    const TanvoroResult result = check(ticket);
    if (result != TANVORO_RESULT_OK) return result;
    return cannot_cancel(ticket) ? TANVORO_RESULT_BUSY : done(nb_cancel(ticket));
}

TanvoroResult trpc_blocking_NB_destroy(TanvoroNBTicket *ticket) {
    if (const TanvoroResult result = check(ticket); result != TANVORO_RESULT_OK) return result;
    nb_wait(ticket);
    if (nb_destroy(ticket) != 0) return TANVORO_RESULT_BAD_PARAM;
    return trpc_blocking_NB_zero(ticket);
}

TanvoroResult trpc_blocking_NB_abandon(TanvoroNBTicket *ticket) {
    return apply(nb_abandon, ticket);
}

TanvoroResult trpc_blocking_NB_cancel_block_destroy(TanvoroNBTicket *ticket) {
    trpc_blocking_NB_cancel(ticket);
    trpc_blocking_NB_block(ticket);
    return trpc_blocking_NB_destroy(ticket);
}

TanvoroResult trpc_blocking_NB_registerCallback(TanvoroNBTicket *ticket, char *local_state,
                                                void(MSWSTDCALL *callback)(char *)) {
    return register_callback(nb_register_callback, ticket, callback, local_state);
}

TanvoroResult trpc_blocking_NB_registerAuxCallback(TanvoroNBTicket *ticket, char *local_state,
                                                   void(MSWSTDCALL *callback)(char *)) {
    return register_callback(nb_register_aux_callback, ticket, callback, local_state);
}

TanvoroResult trpc_blocking_NB_registerProgressCallback(TanvoroNBTicket *ticket, float percent_step,
                                                        int32_t count_step, char *local_state,
                                                        void(MSWSTDCALL *callback)(char *)) {
    return register_callback(nb_register_progress_callback, ticket, callback, local_state, percent_step,
                             count_step);
}

TanvoroResult trpc_blocking_NB_spawn(TanvoroResult(MSWSTDCALL *callback)(void *), void *local_state,
                                     TanvoroNBTicket *nbticket) {
    if (!callback) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    struct Call {
        TanvoroResult(MSWSTDCALL *callback)(void *);
        void *local_state;
        int32_t ticket_id;
        TanvoroResult result = TANVORO_RESULT_GENERAL_FAILURE; // of a function that ends its thread, too

        void run() {
            run_program([this] { result = callback(local_state); });
        }
    } call = {callback, local_state, nbticket->ticket_id};
    if (!nb_runs_on_caller(nbticket)) {
        call.run();
        return call.result;
    }
    // A program that waits for the function still relies on a thread that is not its own.
    nb_thread *thread = nullptr;
    const auto run = [](void *state) {
        auto &call = *static_cast<Call *>(state);
        const TicketScope scope(call.ticket_id);
        try {
            call.run();
        } catch (...) { // from the program
            call.result = result_of_exception();
        }
    };
    if (const int32_t failure = nb_spawn_thread2(&thread, run, &call)) return failure;
    nb_wait_thread(thread);
    return call.result;
}

} // namespace tanvoro
