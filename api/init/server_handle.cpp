#include "api/init/server_handle.h"

#include "api/shared/memory.h"
#include "platform/connection.h"

#include <cstdarg>
#include <cstdio>

namespace tanvoro {

namespace {

struct SecretRelease {
    void operator()(char *text) const noexcept { tanvoro_core_free_secret(text); }
};
using SecretOwner = std::unique_ptr<char, SecretRelease>;

/// Puts the new text in its place and leaves the old one with the owner.
template <class Owner>
void exchange(char *&place, Owner &text) noexcept {
    text.reset(std::exchange(place, text.release()));
}

struct ExtensionRelease {
    void operator()(TanvoroServerHandleExtension *extension) const noexcept {
        for (char *text : {extension->username, extension->protocol, extension->application_name,
                           extension->client_key, extension->client_version, extension->dumpfile})
            tanvoro_core_free(text);
        for (char *secret : {extension->password, extension->application_key}) tanvoro_core_free_secret(secret);
        for (osa_mutex *mutex : {extension->fbsignal, extension->texts})
            if (mutex) osa_mutex_destroy(mutex);
        std::default_delete<TanvoroServerHandleExtension>()(extension);
    }
};
using ExtensionOwner = std::unique_ptr<TanvoroServerHandleExtension, ExtensionRelease>;

/// Empties a record in writes that other threads may read.
void clear_shared(TanvoroServerHandle &handle) noexcept {
    using Word [[gnu::may_alias]] = uintptr_t;
    static_assert(sizeof handle % sizeof(Word) == 0);
    auto *words = reinterpret_cast<Word *>(&handle);
    for (size_t i = 0; i < sizeof handle / sizeof(Word); i++) __atomic_store_n(&words[i], 0, __ATOMIC_RELAXED);
}

} // namespace

bool prepare(TanvoroServerHandle &handle, bool allocated) {
    static char label[] = "INIT_connect...";
    Adding adding;
    while ((adding = add_handle(&handle, allocated)) == Adding::Forgotten) release_forgotten(handle);
    if (adding == Adding::Taken) return false;
    handle = {};
    handle.uid = uid_before_connect;
    handle.protocol_version = -1;
    handle.is_encrypted = 1;
    handle.progress_label = label;
    handle.self = &handle;
    open_handle(&handle);
    return true;
}

TanvoroServerHandleExtension &attach_new_extension(TanvoroServerHandle &handle, const char *hostname,
                                                   TanvoroNBTicket *auto_reconnect_ticket) {
    ExtensionOwner extension(std::make_unique<TanvoroServerHandleExtension>().release());
    if (auto_reconnect_ticket) {
        extension->fbsignal = osa_mutex_create();
        extension->auto_reconnect_ticket = auto_reconnect_ticket;
        extension->auto_reconnect_ticket_id = auto_reconnect_ticket->ticket_id;
    }
    extension->dumpfile = trpc_tanvoro_global_get_dumpfile();
    extension->traced = extension->dumpfile != nullptr;
    extension->texts = osa_mutex_create();
    attach_extension(&handle, hostname, extension.get());
    return *extension.release();
}

void close_connection(TanvoroServerHandle &handle, bool reconnects) noexcept {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(&handle);
    const int32_t uid = read_shared(handle.uid);
    if (extension) extension->fubar = connection_closed;
    if (uid <= 0) return;
    const auto trace = [&](const char *what) {
        trace_debug("init_do_the_core_disconnect: %s old fubar connection... (tshx %p, uid %d, killpack %d)\n",
                    what, static_cast<void *>(extension), uid, !reconnects);
    };
    trace("disconnecting");
    tanvoro_uninit_packager(&handle, !reconnects);
    tanvoro_trpc_io_disconnect(uid);
    trace("disconnected");
}

void release_connection(TanvoroServerHandle &handle) noexcept {
    close_connection(handle, false);
    const ExtensionOwner extension(tanvoro_get_tshx(&handle));
    detach_extension(&handle);
    clear_shared(handle);
    write_shared(handle.uid, uid_after_disconnect);
    remove_handle(&handle); // from now on another thread may connect the record again
}

void replace_text(const TanvoroServerHandleExtension &extension, char *&place, const char *text) {
    BlockOwner<char> copy(copy_text(text));
    const TextsHeld held(&extension);
    exchange(place, copy);
}

void replace_credentials(TanvoroServerHandle &handle, TanvoroServerHandleExtension &extension, const char *username,
                         const char *password) {
    BlockOwner<char> name(copy_text(username));
    SecretOwner secret(copy_text(password));
    const TextsHeld held(&extension);
    exchange(extension.username, name);
    exchange(extension.password, secret);
    handle.username = extension.username;
    handle.password = extension.password;
}

void trace_debug(const char *format, ...) noexcept {
    if ((trpc_tanvoro_global_get_debug_bitmask() & 1) == 0) return;
    char line[1024];
    va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    tanvoro_trace("%s", line);
}

} // namespace tanvoro
