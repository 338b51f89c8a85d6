// How values lie in memory, and what it takes to copy and release them: the part of the marshalling engine that
// knows no bytes.
#pragma once

#include "platform/codec.h"

#include <cstring>

namespace tanvoro {

/// The bytes that a value takes where it lies; texts, records and handles are addresses there.
constexpr size_t size_of(Type type) noexcept {
    switch (type) {
    case Type::Char:
    case Type::Int8:
    case Type::UInt8:
    case Type::Boolean: return 1;
    case Type::Int32:
    case Type::UInt32:
    case Type::Float32:
    case Type::Enum: return 4;
    default: return 8;
    }
}

constexpr size_t element_size(const Field &array) noexcept {
    return array.form == Form::Row ? array.record->size : size_of(array.type);
}

/// Whether the values can be copied as they stand.
constexpr bool flat(const Field &field) noexcept {
    return field.type != Type::Text && field.type != Type::Record;
}

/// Whether the field is the link of a chain: the next record of the same kind. Chains are walked in loops, because
/// they may be long.
constexpr bool links(const Record &record, const Field &field) noexcept {
    return field.record == &record && field.form == Form::Value;
}

template <class T>
T load(const void *place) noexcept {
    T value;
    std::memcpy(&value, place, sizeof value);
    return value;
}

template <class T>
void store(void *place, T value) noexcept {
    std::memcpy(place, &value, sizeof value);
}

inline void *field_place(const Field &field, void *record) noexcept {
    return static_cast<uint8_t *>(record) + field.offset;
}
inline const void *field_place(const Field &field, const void *record) noexcept {
    return static_cast<const uint8_t *>(record) + field.offset;
}

/// The number of elements of an array in a record; 0 for a field that is none.
inline int32_t count_in(const Record &record, const Field &array, const void *value) noexcept {
    return array.count < 0 ? 0 : load<int32_t>(field_place(record.fields[array.count], value));
}

/// The number of elements of an array among the arguments of a call; 0 when the caller gave no count.
inline int32_t count_of(const Field &array, Fields parameters, const Slot *arguments) noexcept {
    if (array.count < 0) return 0;
    const void *count = place(parameters[array.count], arguments[array.count]);
    return count ? load<int32_t>(count) : 0;
}

/// A block of zeros on the core heap, NULL when there is no memory. (For small blocks this is faster than calloc.)
inline void *empty_block(size_t size) noexcept {
    void *block = tanvoro_core_malloc(size);
    return block ? std::memset(block, 0, size) : nullptr;
}

/// Copies the value of a field, with all that it owns, to a place that holds zeros. False when there is no memory;
/// what stands in the new place then can be released like a whole value.
bool copy_value(const Field &field, void *to, const void *from, int32_t count) noexcept;

/// Releases what the value of a field owns, and leaves NULL in its place.
void release_value(const Field &field, void *place, int32_t count) noexcept;

/// Releases what some elements of an array own, but not the array.
void release_elements(const Field &array, void *elements, int32_t first, int32_t end) noexcept;

} // namespace tanvoro
