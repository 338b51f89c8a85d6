// Localized strings: the sessions in which a server translates.
#include "bodies/locl.h"

namespace tanvoro {

TanvoroResult trpc_blocking_LOCL_openSession(TanvoroServerHandle *server_handle, int32_t device_index,
                                             const char *locale, const char *encoding, TanvoroSessionHandle *handle,
                                             TanvoroNBTicket *) {
    if (!handle) return TANVORO_RESULT_INVALID_HANDLE; // nobody could close the session
    return trpc_physical_LOCL_openSession(server_handle, device_index, locale, encoding, handle, nullptr);
}

TanvoroResult trpc_blocking_LOCL_closeSession(TanvoroSessionHandle *handle, TanvoroNBTicket *) {
    return trpc_physical_LOCL_closeSession(handle, nullptr);
}

} // namespace tanvoro
