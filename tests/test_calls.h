// Every exported function, callable with the arguments of a block: the interface compiler writes the table.
#pragma once

#include "platform/table.h"

namespace tanvoro {

struct ExportedCall {
    const char *name;
    Fields parameters;
    const Procedure *procedure; // the remote procedure behind the function, if there is one
    bool remote;                // the function is only that
    Slot (*call)(const Slot *arguments);
};

std::span<const ExportedCall> exported_calls() noexcept;

} // namespace tanvoro
