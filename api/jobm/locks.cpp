// Following the server's global lock flags.
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "bodies/jobm.h"
#include "tables/jobm.h"
#include <tanvoro/common.h>

#include <cstring>
#include <utility>

namespace tanvoro {

TanvoroResult trpc_blocking_JOBM_getGlobalLockEvents(TanvoroSessionHandle *session,
                                                     void(MSWSTDCALL *callback)(TanvoroLockFlagEvent *, void *),
                                                     void *local_state, TanvoroNBTicket *nbticket) {
    if (!callback) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    // Both texts lie in one block, which the call trace shows when it is released.
    const auto release = [](TanvoroLockFlagEvent &event) {
        event.str_2 = nullptr;
        tanvoro_free(std::exchange(event.str_1, nullptr));
    };
    const auto read = [&](TanvoroLockFlagEvent &event, const TanvoroConMessage &message) {
        if (!message.data || message.data_length <= 0) return false;
        event.str_1 = copy_text(message.data);
        char *separator = std::strchr(event.str_1, '/');
        if (!separator) {
            release(event);
            return false;
        }
        *separator = '\0';
        event.str_2 = separator + 1;
        event.bool_1 = message.arg2 != 0;
        return true;
    };
    return follow_events<TanvoroLockFlagEvent>(
        session->server_handle, nbticket, {callback, local_state},
        {.codes = {message_lock_flag}, .read = read, .counts_events = false, .release = release});
}

} // namespace tanvoro
