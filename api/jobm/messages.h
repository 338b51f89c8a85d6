// The messages in which a server tells of its jobs, and the events that they are.
#pragma once

#include "api/shared/subscription.h"
#include "tables/jobm.h"

namespace tanvoro {

/// Makes an event of a message. False when the message is no job event.
bool read_job_message(const TanvoroConMessage &message, TanvoroJobEvent &event);

/// The device that a job's attributes name. The index stays as it was when they name none.
void find_device(const TanvoroAttributes *attributes, int32_t &device_index) noexcept;

} // namespace tanvoro
