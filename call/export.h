// What the generated exports use beside the call frame.
#pragma once

#include "call/function.h"
#include "call/records.h"
#include "platform/thread.h"

namespace tanvoro {

/// The name or the description of an enumeration's value, NULL for a value outside the table.
inline Slot enum_name(const Enumeration &enumeration, int32_t value) noexcept {
    const EnumValue *entry = enumeration.find(value);
    return slot(entry ? entry->name : nullptr);
}

inline Slot enum_description(const Enumeration &enumeration, int32_t value) noexcept {
    const EnumValue *entry = enumeration.find(value);
    return slot(entry ? entry->description : nullptr);
}

inline void store_version(const Family &family, int32_t *major, int32_t *minor) noexcept {
    if (major) *major = family.major;
    if (minor) *minor = family.minor;
}

/// Runs the body of an export that has no frame: no exception may reach the program.
template <class Result, class Work>
Result guarded(Work work) {
    const ProgramCall outermost;
    TanvoroResult failure = TANVORO_RESULT_LIBRARIES_NOT_COMPATIBLE;
    try {
        if (core_library_fits) return work();
    } catch (...) {
        failure = result_of_exception();
    }
    if constexpr (std::is_integral_v<Result>) return failure;
    return Result();
}

} // namespace tanvoro
