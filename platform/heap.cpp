#include "platform/heap.h"

#include <algorithm>
#include <new>

namespace tanvoro {

void *tanvoro_core_malloc(size_t size) noexcept {
    return std::malloc(size);
}

void *tanvoro_core_calloc(size_t count, size_t size) noexcept {
    return std::calloc(count, size);
}

void *tanvoro_core_realloc(void *block, size_t size) noexcept {
    return std::realloc(block, std::max<size_t>(size, 1)); // 0 frees the block, and the answer looks like a failure
}

void tanvoro_core_free(void *block) noexcept {
    std::free(block);
}

char *tanvoro_core_strdup(const char *text) noexcept {
    return text ? strdup(text) : nullptr;
}

void Buffer::grow(size_t more) {
    constexpr size_t least = 256;
    constexpr size_t most = PTRDIFF_MAX;
    if (more > most - size_) throw std::bad_alloc();
    const size_t capacity = std::max({least, size_ + more, std::min(capacity_ * 2, most)});
    void *data = secret_ ? tanvoro_core_malloc(capacity) : tanvoro_core_realloc(data_, capacity);
    if (!data) throw std::bad_alloc();
    if (secret_ && data_) {
        std::memcpy(data, data_, size_);
        explicit_bzero(data_, size_);
        tanvoro_core_free(data_);
    }
    data_ = static_cast<uint8_t *>(data);
    capacity_ = capacity;
}

} // namespace tanvoro
