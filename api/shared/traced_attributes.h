// Attribute lists that the library copies and releases as programs do: with the public functions, which the call
// trace shows.
#pragma once

#include "api/shared/memory.h"
#include "call/records.h"

#include <memory>

namespace tanvoro {

struct TracedRelease {
    void operator()(TanvoroAttributes *list) const noexcept { freeTanvoroAttributes(list); }
};
using TracedAttributes = std::unique_ptr<TanvoroAttributes, TracedRelease>;

/// For the records of a subscription: see EventStream::release.
template <class Event>
void release_attributes(Event &event) noexcept {
    TracedAttributes(std::exchange(event.attributes, nullptr));
}

/// Releases a record of the program's.
template <class Record>
TanvoroResult free_with_attributes(Record *record) noexcept {
    if (record) freeTanvoroAttributes(std::exchange(record->attributes, nullptr));
    free_record(record);
    return TANVORO_RESULT_OK;
}

/// Copies a record for the program.
template <class Record>
TanvoroResult copy_with_attributes(Record **copy, const Record *record) {
    if (!copy || !record) return TANVORO_RESULT_BAD_PARAM;
    Record rest = *record;
    rest.attributes = nullptr;
    const TanvoroResult result = copy_if_any(copy, &rest);
    if (result != TANVORO_RESULT_OK || !record->attributes) return result;
    duplicateTanvoroAttributes(&(*copy)->attributes, record->attributes);
    if ((*copy)->attributes) return TANVORO_RESULT_OK;
    free_record(std::exchange(*copy, nullptr));
    return TANVORO_RESULT_SYSTEM_ERROR;
}

} // namespace tanvoro
