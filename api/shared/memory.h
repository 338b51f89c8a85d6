// What bodies get from their inner calls, and what they hand to the program.
#pragma once

#include "bodies/common.h"
#include "platform/owner.h"

#include <new>

namespace tanvoro {

/// A list of texts that an inner call returned, through the addresses of its two fields.
struct TextList {
    char **texts = nullptr;
    int32_t count = 0;

    TextList() = default;
    TextList(const TextList &) = delete;
    TextList &operator=(const TextList &) = delete;
    ~TextList() { trpc_blocking_freeStringList(texts, count); }

    /// NULL where the list has no text.
    const char *operator[](int32_t index) const noexcept { return texts && index < count ? texts[index] : nullptr; }
};

/// The same for a list of records.
template <class T>
struct RecordList {
    T **records = nullptr;
    int32_t count = 0;

    RecordList() = default;
    RecordList(const RecordList &) = delete;
    RecordList &operator=(const RecordList &) = delete;
    ~RecordList() {
        for (int32_t i = 0; records && i < count; i++) free_record(records[i]);
        tanvoro_core_free(records);
    }
};

/// A copy of the text on the core heap; NULL for NULL.
inline char *copy_text(const char *text) {
    char *copy = tanvoro_core_strdup(text);
    if (text && !copy) throw std::bad_alloc();
    return copy;
}

/// A copy of a record for the library's own use, such as a selection that the program may release meanwhile; NULL
/// for NULL.
template <class T>
RecordOwner<T> own_copy(const T *record) {
    RecordOwner<T> copy(copy_record(record));
    if (record && !copy) throw std::bad_alloc();
    return copy;
}

/// The result of a call whose answer is a count. A negative count is a failure, which stays in the place too.
inline TanvoroResult store_count(int32_t count, int32_t *place) noexcept {
    if (place) *place = count;
    return count < 0 ? count : TANVORO_RESULT_OK;
}

} // namespace tanvoro
