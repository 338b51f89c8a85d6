#include "platform/handle.h"

#include "platform/heap.h"

#include <cerrno>
#include <csignal>
#include <new>
#include <string.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tanvoro {

namespace {

/// What stands in front of the host name's text in a handle that has an extension record.
struct HostBlock {
    TanvoroServerHandleExtension *extension;

    char *text() noexcept { return reinterpret_cast<char *>(this + 1); }
    static HostBlock *of(char *hostname) noexcept { return reinterpret_cast<HostBlock *>(hostname) - 1; }
};

} // namespace

TanvoroServerHandleExtension *tanvoro_get_tshx(const TanvoroServerHandle *handle) noexcept {
    if (!handle || read_shared(handle->self) != handle) return nullptr;
    char *hostname = __atomic_load_n(&handle->hostname, __ATOMIC_ACQUIRE);
    return hostname ? HostBlock::of(hostname)->extension : nullptr;
}

void attach_extension(TanvoroServerHandle *handle, const char *hostname, TanvoroServerHandleExtension *extension) {
    const size_t size = std::strlen(hostname) + 1;
    void *memory = tanvoro_core_malloc(sizeof(HostBlock) + size);
    if (!memory) throw std::bad_alloc();
    HostBlock *block = new (memory) HostBlock{extension};
    std::memcpy(block->text(), hostname, size);
    detach_extension(handle);
    __atomic_store_n(&handle->hostname, block->text(), __ATOMIC_RELEASE);
}

void detach_extension(TanvoroServerHandle *handle) noexcept {
    char *hostname = __atomic_exchange_n(&handle->hostname, nullptr, __ATOMIC_ACQ_REL);
    if (hostname) tanvoro_core_free(HostBlock::of(hostname));
}

namespace {

void wipe(std::string &text) noexcept {
    text.resize(text.capacity());
    explicit_bzero(text.data(), text.size());
}

} // namespace

void tanvoro_duplicateTanvoroServerHandle(TanvoroServerHandle **copy, const TanvoroServerHandle *handle) {
    *copy = nullptr;
    if (!handle) return;
    auto *made = static_cast<TanvoroServerHandle *>(tanvoro_core_calloc(1, sizeof *handle));
    if (!made) return;
    const TextsHeld held(tanvoro_get_tshx(handle));
    made->hostname = tanvoro_core_strdup(handle->hostname);
    made->username = tanvoro_core_strdup(handle->username);
    for (const auto field : {&TanvoroServerHandle::uid, &TanvoroServerHandle::timeout_seconds,
                             &TanvoroServerHandle::protocol_version, &TanvoroServerHandle::dedicated_thread,
                             &TanvoroServerHandle::is_encrypted, &TanvoroServerHandle::use_lpc})
        made->*field = read_shared(handle->*field);
    made->progress_label = read_shared(handle->progress_label);
    *copy = made;
}

void tanvoro_freeTanvoroServerHandle(TanvoroServerHandle *copy) noexcept {
    if (!copy) return;
    tanvoro_core_free(copy->hostname);
    tanvoro_core_free(copy->username);
    tanvoro_core_free(copy);
}

Credentials::~Credentials() {
    wipe(password);
}

Credentials handle_credentials(const TanvoroServerHandle *handle) {
    const TextsHeld held(tanvoro_get_tshx(handle));
    return {handle->username ? handle->username : "", handle->password ? handle->password : ""};
}

bool readable(const void *address, size_t size) noexcept {
    if (reinterpret_cast<uintptr_t>(address) < sizeof(uint64_t))
        return false; // the first word has the address NULL
    // The system reads the new mask before it looks at the first argument, which is invalid: nothing changes.
    const auto word_readable = [](uintptr_t place) {
        constexpr uintptr_t word = sizeof(uint64_t);
        return syscall(SYS_rt_sigprocmask, -1, place & ~(word - 1), nullptr, word) == 0 || errno != EFAULT;
    };
    constexpr int page_bits = 12; // what lies in one page is all readable or all not
    const uintptr_t first = reinterpret_cast<uintptr_t>(address);
    const uintptr_t last = first + (size > 0 ? size - 1 : 0);
    const int before = errno;
    const bool result =
        last >= first && word_readable(first) && (first >> page_bits == last >> page_bits || word_readable(last));
    errno = before;
    return result;
}

} // namespace tanvoro
