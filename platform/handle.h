// The server handle's private half, and how it is found.
#pragma once

#include "platform/lock.h"
#include "platform/table.h"
#include <tanvoro/common.h>

#include <atomic>
#include <string>
#include <vector>

namespace tanvoro {

enum ConnectionState : int32_t {
    connection_up = 0,
    connection_forced_down = 1, // by the program; only a disconnect changes that
    connection_not_made = 2222,
    connection_closed = 3333, // by the library
    connection_lost = 4444,
};

/// A print-data session with data that the server has not confirmed yet, and the connection on which it went out.
struct UnconfirmedData {
    int32_t session_id;
    int32_t uid;
};

/// A disconnect that has canceled the connect which renews a handle's connection, and waits for its end.
struct Farewell {
    int32_t uses;              // of the handle by the disconnect's thread
    bool handle_stays = false; // the connect's answer: other calls run on the handle
};

/// The state of a connection that the public record has no room for. It lives from the first successful
/// connection attempt (with auto-reconnect: from before the first attempt) to the full disconnect. Its texts are
/// on the heap and belong to it.
struct TanvoroServerHandleExtension {
    // Those that the public record shows, which the program may empty.
    char *hostname = nullptr;
    char *username = nullptr;
    char *password = nullptr;

    char *protocol = nullptr; // without its TLS suffix, NULL for the default
    int32_t ssl_mode = 0;     // 0 plain, 1 TLS, 2 TLS when the server speaks it
    std::atomic<int32_t> dl_push_capable{0};
    std::vector<UnconfirmedData> dl_unconfirmed;
    std::atomic<int32_t> idle_timeout_secs{8};
    std::atomic<int32_t> fubar{connection_not_made}; // a ConnectionState; calls pass only while it is connection_up
    int32_t custom_impose = 0;
    int32_t rip_and_hold_generates_new_job = 0;
    osa_mutex *fbsignal = nullptr; // given when an auto-reconnecting link breaks
    // The running connect's; taken out by the disconnect that ends it, or by the connect when it ends by itself.
    std::atomic<TanvoroNBTicket *> auto_reconnect_ticket{nullptr};
    int32_t auto_reconnect_ticket_id = -1;     // stays when the ticket's record has gone
    std::atomic<Farewell *> farewell{nullptr}; // of the disconnect that takes the ticket out, one at a time
    std::atomic<int32_t> copy_nb_input_buffers{0};
    uint8_t domain_authenticated = 0;
    char *application_name = nullptr;
    char *application_key = nullptr;
    std::atomic<bool> logged_in{false}; // the server has accepted the handle's user name and password
    int32_t utf8_connection_accepted = 0;
    int32_t connect_utf8 = 0;
    char *client_key = nullptr;
    char *client_version = nullptr;
    std::atomic<int32_t> initial_event_received{0};
    char *dumpfile = nullptr;        // the handle's own call-trace file name
    std::atomic<bool> traced{false}; // whether there is a dumpfile
    int32_t port = 0;
    // Guards dumpfile, client_key, client_version, dl_unconfirmed, and the handle's user name and password.
    osa_mutex *texts = nullptr;
};

/// Whether the calling thread is inside a callback of the connect that renews the handle's connection. That connect
/// cannot go on before the callback has returned.
TANVORO_CORE_API bool called_by_connect(const TanvoroServerHandleExtension *extension) noexcept;

/// Keeps the texts that `texts` guards as they are while it lives.
class TextsHeld {
public:
    explicit TextsHeld(const TanvoroServerHandleExtension *extension) noexcept
        : texts_(extension ? extension->texts : nullptr) {
        if (texts_) osa_mutex_take(texts_);
    }
    ~TextsHeld() {
        if (texts_) osa_mutex_give(texts_);
    }
    TextsHeld(const TextsHeld &) = delete;
    TextsHeld &operator=(const TextsHeld &) = delete;

private:
    osa_mutex *texts_;
};

/// Reads or writes a field of the public record that changes while calls run on the handle: uid, timeout_seconds
/// ...
template <class T>
T read_shared(const T &field) noexcept {
    return __atomic_load_n(&field, __ATOMIC_RELAXED);
}
template <class T>
void write_shared(T &field, std::type_identity_t<T> value) noexcept {
    __atomic_store_n(&field, value, __ATOMIC_RELAXED);
}

// ---- Which records are server handles
//
// A record says nothing about itself: it may never have been connected, or lie in memory that was used for
// something else since. So the library remembers the addresses of those in use, and looks at no other record.
//
// A handle is closed only when nobody uses it. Who comes counts itself before it looks whether the handle is being
// closed, and who closes marks that before it counts: one of the two always sees the other.

enum class Adding {
    Begun,     // nobody can use the handle before open_handle()
    Taken,     // the record is a handle already, or another thread is just making or closing one there
    Forgotten, // it was one, but the program has used its memory for something else since. Closing has begun.
};

/// Begins to make the record a server handle. `allocated`: its memory is the library's.
TANVORO_CORE_API Adding add_handle(const TanvoroServerHandle *handle, bool allocated = false);
/// Ends add_handle() and begin_closing(): the handle can be used.
TANVORO_CORE_API void open_handle(const TanvoroServerHandle *handle) noexcept;
/// The record is none any more; calls on it are refused from now on.
TANVORO_CORE_API void remove_handle(const TanvoroServerHandle *handle) noexcept;

/// Whether the record is a server handle. Nothing of it is read, so the memory may be gone.
TANVORO_CORE_API bool is_registered(const TanvoroServerHandle *handle) noexcept;
/// Whether the record is a server handle, and points to itself as one does.
TANVORO_CORE_API bool is_handle(const TanvoroServerHandle *handle) noexcept;
/// Whether the library has allocated the handle.
TANVORO_CORE_API bool is_allocated(const TanvoroServerHandle *handle) noexcept;

struct HandleEntry;

/// Keeps a handle from being closed while it lives. It holds none when the record is no handle, or is just going.
class TANVORO_CORE_API HandleUse {
public:
    explicit HandleUse(const TanvoroServerHandle *handle) noexcept;
    ~HandleUse();
    HandleUse(const HandleUse &) = delete;
    HandleUse &operator=(const HandleUse &) = delete;

    explicit operator bool() const noexcept { return entry_; }

    /// How many uses of the handle the calling thread has.
    static int32_t of_this_thread(const TanvoroServerHandle *handle) noexcept;

private:
    HandleEntry *entry_;
    HandleUse *outer_;
};

/// Whether calls run on the handle beside these uses. Those that are just beginning or ending get a moment.
TANVORO_CORE_API bool is_used(const TanvoroServerHandle *handle, int32_t own_uses);
/// Begins to close the handle: no use of it begins any more. False when calls run on it beside these uses, or
/// another thread is just trying; then it stays as it is. Closing ends with remove_handle(), or with open_handle().
TANVORO_CORE_API bool begin_closing(const TanvoroServerHandle *handle, int32_t own_uses);

/// The handle's extension record; NULL when the record is no handle or has none.
TANVORO_CORE_API TanvoroServerHandleExtension *tanvoro_get_tshx(const TanvoroServerHandle *handle) noexcept;
/// The same for a forgotten handle, whose record holds something else.
TANVORO_CORE_API TanvoroServerHandleExtension *forgotten_extension(const TanvoroServerHandle *handle) noexcept;

/// Whether calls on the handle reach its server.
TANVORO_CORE_API bool is_connected(const TanvoroServerHandle *handle) noexcept;
/// Whether a connect keeps the handle's connection alive.
TANVORO_CORE_API bool comes_back(const TanvoroServerHandle *handle) noexcept;
/// And whether it can do so while the calling thread waits.
TANVORO_CORE_API bool reconnects(const TanvoroServerHandle *handle) noexcept;

/// Attaches the extension record to the handle, with a copy of the host name, which the handle shows.
TANVORO_CORE_API void attach_extension(TanvoroServerHandle *handle, const char *hostname,
                                       TanvoroServerHandleExtension *extension);
/// Detaches the extension record and releases the host name.
TANVORO_CORE_API void detach_extension(TanvoroServerHandle *handle) noexcept;

/// A copy of the handle as copied events carry it: no password, and `self` points elsewhere, so that a call on it
/// is refused.
TANVORO_CORE_API void tanvoro_duplicateTanvoroServerHandle(TanvoroServerHandle **copy,
                                                           const TanvoroServerHandle *handle);
TANVORO_CORE_API void tanvoro_freeTanvoroServerHandle(TanvoroServerHandle *copy) noexcept;

/// The handle's user name and password as they stand.
struct TANVORO_CORE_API Credentials {
    std::string username;
    std::string password;
    ~Credentials();
};
TANVORO_CORE_API Credentials handle_credentials(const TanvoroServerHandle *handle);

/// Whether `size` bytes at the address can be read.
TANVORO_CORE_API bool readable(const void *address, size_t size) noexcept;

// Records of the program's that the library has filled: open sessions and tickets in use. They need not be asked
// for, which costs a system call.

TANVORO_CORE_API void remember_record(const void *record) noexcept;
TANVORO_CORE_API void forget_record(const void *record) noexcept;
TANVORO_CORE_API bool is_remembered(const void *record) noexcept;

template <class Record>
bool readable(const Record *record) noexcept {
    return is_remembered(record) || readable(record, sizeof *record);
}

} // namespace tanvoro
