// The messages in which a server tells of its jobs, and the events that they are.
#pragma once

#include "api/shared/subscription.h"
#include <tanvoro/jobm.h>

namespace tanvoro {

enum JobMessage : int32_t {
    message_new_job = 68501,
    message_job_list = 68502, // from servers that send the list by themselves
    message_change = 68503,
    message_deleted = 68505,
    message_page_printed = 68506,
    message_rip_progress = 68507,
    message_coalesced_change = 68511,
    message_raster_progress = 68512,
    message_redirect_start = 68513,
    message_redirect_end = 68514,
    message_page_committed = 68515,
    message_document_page = 68516,
};

/// Makes an event of a message. False when the message is none of the above.
bool read_job_message(const TanvoroConMessage &message, TanvoroJobEvent &event);

/// The device that a job's attributes name. The index stays as it was when they name none.
void find_device(const TanvoroAttributes *attributes, int32_t &device_index) noexcept;

} // namespace tanvoro
