// Attribute lists that the library releases as programs do: with the public function, which the call trace shows.
#pragma once

#include "api/shared/memory.h"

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

} // namespace tanvoro
