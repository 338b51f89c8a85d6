// What a connect wants to know of a server before it relies on it.
#pragma once

#include <tanvoro/common.h>

namespace tanvoro {

struct ServerTraits {
    bool custom_impose = false;
    bool rip_and_hold_generates_new_job = true;
};

enum class Expected {
    AnyServer,
    FullServer,   // has everything that a management program needs
    ZolkCodebase, // and is built on the code base that only some servers have
};

/// Whether the server is what it should be; reads what it says of itself on the way.
bool check_server(TanvoroServerHandle &server, Expected expected, ServerTraits &traits);

} // namespace tanvoro
