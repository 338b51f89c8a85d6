// What bodies get from their inner calls, and what they hand to the program. A call stores what it returns right in
// its owner, so nothing is lost whatever happens next:
//
//     int32_t count = 0;
//     TextList keys(count), scopes(count);
//     Returned<TanvoroAttributeType> types;
//     const TanvoroResult result = ATTR_getAttributeKeys(session, 0, scope, &keys.texts, &scopes.texts,
//     &types.value,
//                                                        &count, nullptr);
#pragma once

#include "bodies/common.h"
#include "platform/owner.h"

#include <cstring>
#include <new>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace tanvoro {

/// A text, an array of numbers or a record that an inner call returns, through the address of `value`.
template <class T>
struct Returned {
    T *value = nullptr;

    Returned() = default;
    Returned(const Returned &) = delete;
    Returned &operator=(const Returned &) = delete;
    ~Returned() {
        if constexpr (std::is_class_v<T>)
            free_record(value);
        else
            tanvoro_core_free(value);
    }

    /// Hands it on, to the program for instance.
    T *release() noexcept { return std::exchange(value, nullptr); }
};

/// A list of texts that an inner call returns, through the address of `texts`. Its length is a variable of the
/// caller's, which outlives it: some calls return several lists of one length.
class TextList {
public:
    explicit TextList(const int32_t &count) noexcept : count_(count) {}
    ~TextList() { trpc_blocking_freeStringList(texts, count_); }
    TextList(const TextList &) = delete;
    TextList &operator=(const TextList &) = delete;

    /// NULL where the list has no text.
    const char *operator[](int32_t index) const noexcept {
        return texts && index < count_ ? texts[index] : nullptr;
    }

    char **texts = nullptr;

private:
    const int32_t &count_;
};

/// The same for a list of records.
template <class T>
class RecordList {
public:
    explicit RecordList(const int32_t &count) noexcept : count_(count) {}
    ~RecordList() {
        for (int32_t i = 0; records && i < count_; i++) free_record(records[i]);
        tanvoro_core_free(records);
    }
    RecordList(const RecordList &) = delete;
    RecordList &operator=(const RecordList &) = delete;

    /// NULL where the list has no record.
    T *operator[](int32_t index) const noexcept { return records && index < count_ ? records[index] : nullptr; }

    T **records = nullptr;

private:
    const int32_t &count_;
};

/// Gives the program what it has a place for. Anything else stays with its owner.
template <class T>
void hand_out(T *&value, T **place) noexcept {
    if (place) *place = std::exchange(value, nullptr);
}

/// Zeroed elements on the core heap; NULL when there is no memory.
template <class T>
T *new_array(const std::nothrow_t &, size_t count) noexcept {
    return static_cast<T *>(tanvoro_core_calloc(count, sizeof(T)));
}
/// The same, but never NULL.
template <class T>
T *new_array(size_t count) {
    T *array = new_array<T>(std::nothrow, count);
    if (!array) throw std::bad_alloc();
    return array;
}

/// A copy of the text on the core heap; NULL for NULL.
inline char *copy_text(const char *text) {
    char *copy = tanvoro_core_strdup(text);
    if (text && !copy) throw std::bad_alloc();
    return copy;
}

/// A list of copies for the program; NULL for an empty one.
inline char **copy_texts(const std::vector<std::string> &texts) {
    if (texts.empty()) return nullptr;
    const auto count = static_cast<int32_t>(texts.size());
    TextList copies(count);
    copies.texts = new_array<char *>(texts.size());
    for (int32_t i = 0; i < count; i++) copies.texts[i] = copy_text(texts[i].c_str());
    return std::exchange(copies.texts, nullptr);
}

/// A copy of numbers for the program; NULL when there are none.
template <class T>
T *copy_numbers(const std::vector<T> &numbers) {
    if (numbers.empty()) return nullptr;
    void *copy = tanvoro_core_malloc(numbers.size() * sizeof(T));
    if (!copy) throw std::bad_alloc();
    return static_cast<T *>(std::memcpy(copy, numbers.data(), numbers.size() * sizeof(T)));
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
