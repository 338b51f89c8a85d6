// Owners of records and other blocks on the core heap, by their C++ type, for both ends of the wire.
#pragma once

#include "platform/codec.h"

namespace tanvoro {

/// A deep copy; NULL for NULL and when there is no memory.
template <class T>
T *copy_record(const T *value) {
    return static_cast<T *>(copy_record(record_of<T>(), value));
}

/// Releases the record and everything that it owns; NULL is accepted.
template <class T>
void free_record(T *value) noexcept {
    if (value) free_record(record_of<T>(), value);
}

struct RecordRelease {
    template <class T>
    void operator()(T *value) const noexcept {
        free_record(value);
    }
};

/// Owns a record until it is handed out.
template <class T>
using RecordOwner = std::unique_ptr<T, RecordRelease>;

/// Owns a text or another single block until it is handed out.
template <class T>
using BlockOwner = std::unique_ptr<T, HeapDeleter>;

} // namespace tanvoro
