// Procedures that only newer servers have, and what to do with an older server.
//
//     return newer_or_older([&] { return trpc_physical_DEV_printPage2(server, user, password, device, page,
//     nullptr); },
//                           [&] { return trpc_physical_DEV_printPage(server, device, page, nullptr); });
#pragma once

#include <tanvoro/common.h>

namespace tanvoro {

/// Makes the newer call, and the older one when the server lacks the newer. Any other failure is the answer: also a
/// procedure of another version (TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE) and a lost connection, on which the call
/// may have been carried out.
template <class Newer, class Older>
TanvoroResult newer_or_older(Newer newer, Older older) {
    const TanvoroResult result = newer();
    return result == TANVORO_RESULT_FUNCTION_NOT_AVAILABLE ? older() : result;
}

} // namespace tanvoro
