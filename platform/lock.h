// Binary semaphores: given by any thread, a give is remembered, a second give does not add up.
#pragma once

#include "platform/table.h"

namespace tanvoro {

struct osa_mutex;

struct osa_time {
    int32_t seconds;
    int32_t microseconds;
};

/// A new semaphore, free to take.
TANVORO_CORE_API osa_mutex *osa_mutex_create();
TANVORO_CORE_API void osa_mutex_destroy(osa_mutex *mutex) noexcept;
/// In a child made by fork: makes it free, because those who had it or waited for it are not there.
void osa_mutex_renew(osa_mutex *mutex) noexcept;
TANVORO_CORE_API void osa_mutex_take(osa_mutex *mutex);
TANVORO_CORE_API void osa_mutex_give(osa_mutex *mutex) noexcept;
// 0: obtained.
TANVORO_CORE_API int32_t osa_mutex_trytake(osa_mutex *mutex);
TANVORO_CORE_API int32_t osa_mutex_take_timed(osa_mutex *mutex, osa_time time);

} // namespace tanvoro
