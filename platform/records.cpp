#include "platform/records.h"

#include "platform/handle.h"

#include <algorithm>
#include <new>

namespace tanvoro {

namespace {

void *element(const Field &array, void *elements, int32_t index) noexcept {
    return static_cast<uint8_t *>(elements) + static_cast<size_t>(index) * element_size(array);
}

/// Releases what a record owns, and gives the next record of its chain.
void *release_fields(const Record &record, void *value) noexcept {
    void *next = nullptr;
    for (const Field &field : record.fields) {
        void *place = field_place(field, value);
        if (links(record, field))
            next = load<void *>(place);
        else if (field.type == Type::Server && record.owns_server_handle)
            tanvoro_freeTanvoroServerHandle(load<TanvoroServerHandle *>(place));
        else if (!flat(field) || field.form != Form::Value) {
            const int32_t count = count_in(record, field, value);
            const bool taken = record.takes_arrays && field.form != Form::Value && !flat(field) && count <= 0;
            if (!taken) release_value(field, place, count);
        }
    }
    return next;
}

bool copy_server_handle(void *to, const void *from) noexcept {
    const auto *handle = load<const TanvoroServerHandle *>(from);
    TanvoroServerHandle *copy = nullptr;
    try {
        if (handle) tanvoro_duplicateTanvoroServerHandle(&copy, handle);
    } catch (const std::bad_alloc &) {
    }
    store(to, copy);
    return copy || !handle;
}

/// Copies the fields of a record into an empty one; the copy is no part of a chain.
bool copy_fields(const Record &record, void *to, const void *from) noexcept {
    // From the last field to the first, so that the copy holds a count before the arrays that it counts.
    for (size_t i = record.fields.size(); i-- > 0;) {
        const Field &field = record.fields[i];
        void *copy = field_place(field, to);
        const void *original = field_place(field, from);
        if (links(record, field)) continue;
        const bool done = field.type == Type::Server && record.owns_server_handle
                              ? copy_server_handle(copy, original)
                              : copy_value(field, copy, original, count_in(record, field, from));
        if (!done) return false;
    }
    return true;
}

/// Copies a record with those that follow it in its chain, which belong to whoever has the first one. NULL when
/// there is no memory.
void *copy_chain(const Record &record, const void *value) noexcept {
    void *first = copy_record(record, value);
    const auto link = std::ranges::find_if(record.fields, [&](const Field &field) { return links(record, field); });
    if (link == record.fields.end()) return first;
    for (void *last = first; last;) {
        value = load<const void *>(field_place(*link, value));
        if (!value) return first;
        void *next = copy_record(record, value);
        store(field_place(*link, last), next);
        last = next;
    }
    free_record(record, first);
    return nullptr;
}

bool copy_element(const Field &field, void *to, const void *from) noexcept {
    if (field.form == Form::Row) return copy_fields(*field.record, to, from);
    const void *original = load<const void *>(from);
    void *copy = field.type == Type::Text ? tanvoro_core_strdup(static_cast<const char *>(original))
                                          : copy_chain(*field.record, original);
    store(to, copy);
    return copy || !original;
}

} // namespace

bool copy_value(const Field &field, void *to, const void *from, int32_t count) noexcept {
    if (field.form == Form::Value) {
        if (!flat(field)) return copy_element(field, to, from);
        std::memcpy(to, from, size_of(field.type));
        return true;
    }
    void *original = load<void *>(from);
    if (!original || count <= 0) return true;
    const size_t size = static_cast<size_t>(count) * element_size(field);
    void *copy = flat(field) ? tanvoro_core_malloc(size) : empty_block(size);
    store(to, copy);
    if (!copy) return false;
    if (flat(field)) {
        std::memcpy(copy, original, size);
        return true;
    }
    for (int32_t i = 0; i < count; ++i)
        if (!copy_element(field, element(field, copy, i), element(field, original, i))) return false;
    return true;
}

void release_elements(const Field &array, void *elements, int32_t first, int32_t end) noexcept {
    if (flat(array)) return;
    for (int32_t i = first; i < end; ++i) {
        void *place = element(array, elements, i);
        if (array.form == Form::Row)
            clear_record(*array.record, place);
        else if (array.type == Type::Text)
            tanvoro_core_free(load<void *>(place));
        else
            free_record(*array.record, load<void *>(place));
    }
}

void release_value(const Field &field, void *place, int32_t count) noexcept {
    if (field.form == Form::Value && flat(field)) return;
    void *value = load<void *>(place);
    if (!value) return;
    if (field.form == Form::Value && field.type == Type::Record) {
        free_record(*field.record, value);
    } else if (field.form == Form::Value && (field.masked || field.credential)) {
        tanvoro_core_free_secret(static_cast<char *>(value));
    } else {
        if (field.form != Form::Value) release_elements(field, value, 0, count);
        tanvoro_core_free(value);
    }
    store<void *>(place, nullptr);
}

void *copy_record(const Record &record, const void *value) {
    if (!value) return nullptr;
    void *copy = empty_block(record.size);
    if (!copy) return nullptr;
    if (copy_fields(record, copy, value)) return copy;
    free_record(record, copy);
    return nullptr;
}

void free_record(const Record &record, void *value) noexcept {
    while (value) {
        void *next = release_fields(record, value);
        tanvoro_core_free(value);
        value = next;
    }
}

void clear_record(const Record &record, void *value) noexcept {
    if (!value) return;
    free_record(record, release_fields(record, value));
    std::memset(value, 0, record.size);
}

} // namespace tanvoro
