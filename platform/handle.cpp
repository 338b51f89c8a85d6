#include "platform/handle.h"

#include "platform/heap.h"
#include "platform/thread.h"
#include "platform/ticket.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <new>
#include <string.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace tanvoro {

// ---- The registry
//
// Looking a handle up takes no lock: entries stay where they are for ever and serve one handle after another.

struct HandleEntry {
    enum State : int32_t { open, counting, closing };

    std::atomic<const TanvoroServerHandle *> handle{nullptr}; // nullptr: the entry is free
    std::atomic<TanvoroServerHandleExtension *> extension{nullptr};
    std::atomic<int32_t> uses{0};
    std::atomic<int32_t> state{open};
    std::atomic<bool> allocated{false};
    HandleEntry *next = nullptr;
};

namespace {

constexpr uintptr_t golden = 0x9E3779B97F4A7C15; // spreads addresses

using Chain = std::atomic<HandleEntry *>;

constinit std::array<Chain, 1024> chains;
ProcessMutex registry_mutex; // for whoever takes or adds an entry

Chain &chain_of(const TanvoroServerHandle *handle) noexcept {
    return chains[(reinterpret_cast<uintptr_t>(handle) * golden) >> 54];
}

HandleEntry *find_entry(const TanvoroServerHandle *handle) noexcept {
    if (!handle) return nullptr;
    HandleEntry *entry = chain_of(handle).load(std::memory_order_acquire);
    while (entry && entry->handle.load(std::memory_order_acquire) != handle) entry = entry->next;
    return entry;
}

/// Records that can be read. Whoever finds the place taken is remembered instead: the other is asked for again. So
/// are all when a handle goes, because its sessions may go with it.
constinit std::array<std::atomic<const void *>, 1024> remembered;

std::atomic<const void *> &memory_for(const void *record) noexcept {
    return remembered[(reinterpret_cast<uintptr_t>(record) * golden) >> 54];
}

constinit thread_local HandleUse *innermost_use = nullptr;

/// In a child made by fork, a connection of its parent's is lost, and nobody is there who would renew it.
void forsake(TanvoroServerHandleExtension &extension) noexcept {
    extension.fubar = connection_lost;
    extension.auto_reconnect_ticket = nullptr;
    extension.farewell = nullptr;
    for (osa_mutex *mutex : {extension.fbsignal, extension.texts})
        if (mutex) osa_mutex_renew(mutex);
}

/// Nor are the other threads that used handles, or were just making or closing one.
void forsake_all() noexcept {
    for (Chain &chain : chains)
        for (HandleEntry *entry = chain; entry; entry = entry->next) {
            if (entry->state == HandleEntry::closing) entry->handle = nullptr;
            entry->state = HandleEntry::open;
            entry->uses = HandleUse::of_this_thread(entry->handle);
            TanvoroServerHandleExtension *extension = entry->extension;
            if (entry->handle && extension) forsake(*extension);
        }
}

} // namespace

Adding add_handle(const TanvoroServerHandle *handle, bool allocated) {
    static const int prepared = pthread_atfork(nullptr, nullptr, forsake_all);
    static_cast<void>(prepared);
    const std::lock_guard lock(registry_mutex);
    if (HandleEntry *former = find_entry(handle)) {
        int32_t state = former->state;
        if (state != HandleEntry::open || read_shared(handle->self) == handle) return Adding::Taken;
        const bool forgotten = former->state.compare_exchange_strong(state, HandleEntry::closing);
        return forgotten ? Adding::Forgotten : Adding::Taken;
    }
    Chain &chain = chain_of(handle);
    HandleEntry *entry = chain;
    while (entry && (entry->handle || entry->uses != 0))
        entry = entry->next; // a forgotten handle may still be used
    if (!entry) {
        entry = new HandleEntry;
        entry->next = chain;
        chain.store(entry, std::memory_order_release);
    }
    entry->extension = nullptr;
    entry->state = HandleEntry::closing;
    entry->allocated = allocated;
    entry->handle.store(handle, std::memory_order_release);
    return Adding::Begun;
}

void open_handle(const TanvoroServerHandle *handle) noexcept {
    if (HandleEntry *entry = find_entry(handle)) entry->state = HandleEntry::open;
}

void remove_handle(const TanvoroServerHandle *handle) noexcept {
    const std::lock_guard lock(registry_mutex);
    if (HandleEntry *entry = find_entry(handle)) entry->handle = nullptr;
    for (std::atomic<const void *> &record : remembered) record.store(nullptr, std::memory_order_relaxed);
}

bool is_registered(const TanvoroServerHandle *handle) noexcept {
    return find_entry(handle);
}

bool is_handle(const TanvoroServerHandle *handle) noexcept {
    return find_entry(handle) && read_shared(handle->self) == handle;
}

bool is_allocated(const TanvoroServerHandle *handle) noexcept {
    const HandleEntry *entry = find_entry(handle);
    return entry && entry->allocated;
}

HandleUse::HandleUse(const TanvoroServerHandle *handle) noexcept : entry_(find_entry(handle)), outer_(nullptr) {
    if (!entry_) return;
    for (;;) {
        ++entry_->uses;
        const int32_t state = entry_->state;
        if (state == HandleEntry::open && entry_->handle == handle) break;
        --entry_->uses;
        if (state != HandleEntry::counting || entry_->handle != handle) {
            entry_ = nullptr;
            return;
        }
        std::this_thread::yield(); // who counts has soon done
    }
    outer_ = std::exchange(innermost_use, this);
}

HandleUse::~HandleUse() {
    if (!entry_) return;
    innermost_use = outer_;
    --entry_->uses;
}

int32_t HandleUse::of_this_thread(const TanvoroServerHandle *handle) noexcept {
    const HandleEntry *entry = find_entry(handle);
    int32_t uses = 0;
    for (const HandleUse *use = innermost_use; use; use = use->outer_) uses += use->entry_ == entry;
    return uses;
}

bool is_used(const TanvoroServerHandle *handle, int32_t own_uses) {
    // Calls that are just beginning show on a ticket in a moment, or leave.
    constexpr std::chrono::milliseconds moment(250);
    const HandleEntry *entry = find_entry(handle);
    const auto end = std::chrono::steady_clock::now() + moment;
    bool used = nb_server_handle_in_use(handle, 0) != 0;
    while (!used && entry && entry->uses > own_uses) {
        std::this_thread::yield();
        used = nb_server_handle_in_use(handle, 0) != 0 || std::chrono::steady_clock::now() > end;
    }
    // A use that has ended since may have left a ticket behind.
    return used || nb_server_handle_in_use(handle, 0) != 0;
}

bool begin_closing(const TanvoroServerHandle *handle, int32_t own_uses) {
    HandleEntry *entry = find_entry(handle);
    int32_t state = HandleEntry::open;
    if (!entry || !entry->state.compare_exchange_strong(state, HandleEntry::counting)) return false;
    const bool used = is_used(handle, own_uses);
    entry->state = used ? HandleEntry::open : HandleEntry::closing;
    return !used;
}

TanvoroServerHandleExtension *tanvoro_get_tshx(const TanvoroServerHandle *handle) noexcept {
    const HandleEntry *entry = find_entry(handle);
    return entry && read_shared(handle->self) == handle ? entry->extension.load(std::memory_order_acquire)
                                                        : nullptr;
}

TanvoroServerHandleExtension *forgotten_extension(const TanvoroServerHandle *handle) noexcept {
    const HandleEntry *entry = find_entry(handle);
    return entry ? entry->extension.load() : nullptr;
}

void attach_extension(TanvoroServerHandle *handle, const char *hostname, TanvoroServerHandleExtension *extension) {
    char *copy = tanvoro_core_strdup(hostname);
    if (!copy) throw std::bad_alloc();
    write_shared(handle->hostname, extension->hostname = copy);
    find_entry(handle)->extension.store(extension, std::memory_order_release);
}

void detach_extension(TanvoroServerHandle *handle) noexcept {
    HandleEntry *entry = find_entry(handle);
    TanvoroServerHandleExtension *extension = entry ? entry->extension.exchange(nullptr) : nullptr;
    write_shared(handle->hostname, nullptr);
    if (extension) tanvoro_core_free(std::exchange(extension->hostname, nullptr));
}

bool is_connected(const TanvoroServerHandle *handle) noexcept {
    const HandleEntry *entry = find_entry(handle);
    if (!entry || read_shared(handle->self) != handle || read_shared(handle->uid) <= 0) return false;
    // One that a connect has for itself has no extension.
    const TanvoroServerHandleExtension *extension = entry->extension.load(std::memory_order_acquire);
    return !extension || extension->fubar == connection_up;
}

bool called_by_connect(const TanvoroServerHandleExtension *extension) noexcept {
    if (!extension || !extension->auto_reconnect_ticket.load()) return false;
    const TanvoroNBTicket connect{extension->auto_reconnect_ticket_id, nullptr};
    return nb_calls_back(&connect);
}

bool comes_back(const TanvoroServerHandle *handle) noexcept {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    return extension && extension->fubar != connection_forced_down && extension->auto_reconnect_ticket.load();
}

bool reconnects(const TanvoroServerHandle *handle) noexcept {
    return comes_back(handle) && !called_by_connect(tanvoro_get_tshx(handle));
}

// ---- Copies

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

namespace {

/// Valgrind lets no program give the system an address that cannot be read without complaining.
const bool under_valgrind = [] {
    const char *preloaded = std::getenv("LD_PRELOAD");
    return preloaded && std::strstr(preloaded, "valgrind");
}();

/// The slower way, which asks for a copy of the first and the last byte.
bool can_read(const void *address, size_t size) noexcept {
    const int before = errno;
    char bytes[2];
    const char *first = static_cast<const char *>(address);
    const iovec here = {bytes, 2};
    const iovec there[] = {{const_cast<char *>(first), 1},
                           {const_cast<char *>(first + (size > 0 ? size - 1 : 0)), 1}};
    const bool result = process_vm_readv(getpid(), &here, 1, there, 2, 0) == 2;
    errno = before;
    return result;
}

} // namespace

bool readable(const void *address, size_t size) noexcept {
    if (reinterpret_cast<uintptr_t>(address) < sizeof(uint64_t))
        return false; // the first word has the address NULL
    if (under_valgrind) [[unlikely]]
        return can_read(address, size);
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

void remember_record(const void *record) noexcept {
    memory_for(record).store(record, std::memory_order_relaxed);
}

void forget_record(const void *record) noexcept {
    memory_for(record).compare_exchange_strong(record, nullptr, std::memory_order_relaxed);
}

bool is_remembered(const void *record) noexcept {
    return record && memory_for(record).load(std::memory_order_relaxed) == record;
}

} // namespace tanvoro
