// Copies and releases of the records that the library hands to the program. The functions that do nothing else are
// made from their declarations and call these.
#pragma once

#include "platform/owner.h"
#include <tanvoro/common.h>

namespace tanvoro {

/// Releases a list of records with everything in it.
template <class T>
void free_list(T **list, int32_t count) noexcept {
    for (int32_t i = 0; list && i < count; i++) free_record(list[i]);
    tanvoro_core_free(list);
}
/// The same for the program's variable that holds the list.
template <class T>
void free_list(T ***list, int32_t count) noexcept {
    if (list) free_list(*list, count);
}

/// Copies a record for the program. A copy of nothing is nothing.
template <class T>
TanvoroResult copy_if_any(T **copy, const T *record) {
    if (!copy) return TANVORO_RESULT_OK;
    *copy = copy_record(record);
    return *copy || !record ? TANVORO_RESULT_OK : TANVORO_RESULT_SYSTEM_ERROR;
}

/// Copies a record that must be there.
template <class T>
TanvoroResult copy_for_program(T **copy, const T *record) {
    return copy && record ? copy_if_any(copy, record) : TANVORO_RESULT_BAD_PARAM;
}

} // namespace tanvoro
