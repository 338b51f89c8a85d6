// Memory that the library and the program exchange: single blocks, lists of texts and attribute lists.
#include "bodies/common.h"
#include "platform/owner.h"

#include <cstring>

namespace tanvoro {

/// Sizes are signed in the interface, but programs count on blocks of up to 4 GiB.
static size_t unsigned_size(int32_t size) noexcept {
    return static_cast<uint32_t>(size);
}

void *trpc_blocking_tanvoro_malloc(int32_t size) {
    return tanvoro_core_malloc(unsigned_size(size));
}

void *trpc_blocking_tanvoro_calloc(int32_t nmemb, int32_t size) {
    return tanvoro_core_calloc(unsigned_size(nmemb), unsigned_size(size));
}

void *trpc_blocking_tanvoro_realloc(void *ptr, int32_t size) {
    return tanvoro_core_realloc(ptr, unsigned_size(size));
}

void trpc_blocking_tanvoro_free(void *ptr) {
    tanvoro_core_free(ptr);
}

void trpc_blocking_freeStringList(TANVORO_TEXTS strings, int32_t num_strings) {
    if (!strings) return;
    for (int32_t i = 0; i < num_strings; i++) tanvoro_core_free(const_cast<char *>(strings[i]));
    tanvoro_core_free(const_cast<const char **>(strings));
}

namespace {

int32_t find(const TanvoroAttributes &attributes, const char *key) noexcept {
    for (int32_t i = 0; attributes.keys && i < attributes.num_attributes; i++)
        if (attributes.keys[i] && std::strcmp(attributes.keys[i], key) == 0) return i;
    return -1;
}

/// Gives an array of a list that has `count` entries room for `size` ones. New elements are zero, and so are those
/// of an array that was absent. False when there is no memory: the array is as it was.
template <class T>
bool resize(T *&array, int32_t count, int32_t size) noexcept {
    if (array && size == count) return true;
    const int32_t kept = array ? count : 0;
    T *block = static_cast<T *>(tanvoro_core_realloc(array, size * sizeof(T)));
    if (!block) return false;
    std::memset(block + kept, 0, (size - kept) * sizeof(T));
    array = block;
    return true;
}

} // namespace

void trpc_blocking_tanvoro_update_attribute(TanvoroAttributes *attrs, const char *key, const char *value,
                                            uint8_t locked) {
    if (!attrs || !key) return;
    const int32_t count = attrs->num_attributes > 0 ? attrs->num_attributes : 0;
    const int32_t found = find(*attrs, key);
    const int32_t size = found < 0 ? count + 1 : count;
    // Both texts may belong to the list itself, so they are copied before anything is released.
    BlockOwner<char> new_key(found < 0 ? tanvoro_core_strdup(key) : nullptr);
    BlockOwner<char> new_value(tanvoro_core_strdup(value));
    if ((found < 0 && !new_key) || (value && !new_value)) return;
    if (!resize(attrs->keys, count, size) || !resize(attrs->values, count, size) ||
        !resize(attrs->locked, count, size))
        return;
    if (found < 0) {
        if (!resize(attrs->subattributes, count, size)) return;
        attrs->keys[count] = new_key.release();
        attrs->num_attributes = size;
    }
    const int32_t entry = found < 0 ? count : found;
    tanvoro_core_free(std::exchange(attrs->values[entry], new_value.release()));
    attrs->locked[entry] = locked;
}

void trpc_blocking_tanvoro_getResultName(TanvoroResult err, char **resultName) {
    const char *name = trpc_enum_TanvoroResult_get_name(err);
    if (resultName) *resultName = tanvoro_core_strdup(name);
}

} // namespace tanvoro
