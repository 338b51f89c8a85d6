// The heap of everything that the library hands out, and a growing block on it.
#pragma once

#include "platform/table.h"

#include <cstdlib>
#include <cstring>
#include <span>
#include <string.h>
#include <utility>

namespace tanvoro {

// One heap with the standard allocator: a block may be released by either.
TANVORO_CORE_API void *tanvoro_core_malloc(size_t size) noexcept;
TANVORO_CORE_API void *tanvoro_core_calloc(size_t count, size_t size) noexcept;
TANVORO_CORE_API void *tanvoro_core_realloc(void *block, size_t size) noexcept;
TANVORO_CORE_API void tanvoro_core_free(void *block) noexcept;
/// A copy of the text; NULL for NULL, and when there is no memory.
TANVORO_CORE_API char *tanvoro_core_strdup(const char *text) noexcept;

/// Releases a text of which nothing may stay in memory; NULL is accepted.
inline void tanvoro_core_free_secret(char *text) noexcept {
    if (text) explicit_bzero(text, std::strlen(text));
    tanvoro_core_free(text);
}

struct HeapDeleter {
    void operator()(void *block) const noexcept { tanvoro_core_free(block); }
};

/// A block of bytes on the heap that grows as it is written. Running out of memory throws std::bad_alloc.
class Buffer {
public:
    Buffer() = default;
    Buffer(Buffer &&other) noexcept
        : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)),
          capacity_(std::exchange(other.capacity_, 0)), secret_(std::exchange(other.secret_, false)) {}
    Buffer &operator=(Buffer &&other) noexcept {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
        std::swap(secret_, other.secret_);
        return *this;
    }
    ~Buffer() {
        clear();
        tanvoro_core_free(data_);
    }

    /// From now on nothing of the content stays in memory that is released or used again.
    void keep_secret() noexcept { secret_ = true; }

    uint8_t *data() noexcept { return data_; }
    const uint8_t *data() const noexcept { return data_; }
    size_t size() const noexcept { return size_; }
    bool empty() const noexcept { return size_ == 0; }
    std::span<const uint8_t> bytes() const noexcept { return {data_, size_}; }
    void clear() noexcept {
        if (secret_ && size_ != 0) explicit_bzero(data_, size_);
        size_ = 0;
    }

    /// Room for `size` more bytes behind the content, which then count as written.
    uint8_t *extend(size_t size) {
        if (capacity_ - size_ < size) grow(size);
        uint8_t *place = data_ + size_;
        size_ += size;
        return place;
    }
    void append(const void *bytes, size_t size) {
        if (size != 0) std::memcpy(extend(size), bytes, size);
    }
    template <class T>
    void put(T value) {
        std::memcpy(extend(sizeof value), &value, sizeof value);
    }
    /// Makes the content shorter.
    void truncate(size_t size) noexcept { size_ = size; }

private:
    TANVORO_CORE_API void grow(size_t more);

    uint8_t *data_ = nullptr;
    size_t size_ = 0;
    size_t capacity_ = 0;
    bool secret_ = false;
};

} // namespace tanvoro
