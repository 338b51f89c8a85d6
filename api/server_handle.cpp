#include "api/server_handle.h"

#include "api/memory.h"
#include "platform/connection.h"

namespace tanvoro {

namespace {

/// Puts the new text in its place and leaves the old one with the owner.
void exchange(char *&place, BlockOwner<char> &text) noexcept {
    text.reset(std::exchange(place, text.release()));
}

struct ExtensionRelease {
    void operator()(TanvoroServerHandleExtension *extension) const noexcept {
        for (char *text : {extension->protocol, extension->application_name, extension->application_key,
                           extension->client_key, extension->client_version, extension->dumpfile})
            tanvoro_core_free(text);
        for (osa_mutex *mutex : {extension->fbsignal, extension->texts})
            if (mutex) osa_mutex_destroy(mutex);
        std::default_delete<TanvoroServerHandleExtension>()(extension);
    }
};
using ExtensionOwner = std::unique_ptr<TanvoroServerHandleExtension, ExtensionRelease>;

} // namespace

bool in_use(const TanvoroServerHandle &handle) noexcept {
    return tanvoro_check_for_existing_server_handle(&handle) || tanvoro_get_tshx(&handle);
}

bool is_connected(const TanvoroServerHandle *handle) noexcept {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    return extension && extension->fubar == connection_up;
}

void prepare(TanvoroServerHandle &handle) noexcept {
    static char label[] = "INIT_connect...";
    handle = {};
    handle.uid = uid_before_connect;
    handle.protocol_version = -1;
    handle.is_encrypted = 1;
    handle.progress_label = label;
    handle.self = &handle;
}

TanvoroServerHandleExtension &attach_new_extension(TanvoroServerHandle &handle, const char *hostname) {
    ExtensionOwner extension(std::make_unique<TanvoroServerHandleExtension>().release());
    extension->dumpfile = trpc_tanvoro_global_get_dumpfile();
    extension->traced = extension->dumpfile != nullptr;
    extension->texts = osa_mutex_create(1);
    attach_extension(&handle, hostname, extension.get());
    return *extension.release();
}

void close_connection(TanvoroServerHandle &handle, bool reconnects) noexcept {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(&handle);
    const int32_t uid = read_shared(handle.uid);
    if (extension) extension->fubar = connection_closed;
    if (uid <= 0) return;
    tanvoro_uninit_packager(&handle, extension, !reconnects);
    tanvoro_trpc_io_disconnect(uid);
    if (debugging())
        tanvoro_trace("init_do_the_core_disconnect: disconnected old fubar connection... (tshx %p, uid %d, "
                      "killpack %d)\n",
                      static_cast<void *>(extension), uid, !reconnects);
}

void release_connection(TanvoroServerHandle &handle) noexcept {
    close_connection(handle, false);
    const ExtensionOwner extension(tanvoro_get_tshx(&handle));
    detach_extension(&handle);
    tanvoro_core_free(handle.username);
    tanvoro_core_free(handle.password);
    handle = {};
    handle.uid = uid_after_disconnect;
}

void replace_text(const TanvoroServerHandleExtension &extension, char *&place, const char *text) {
    BlockOwner<char> copy(copy_text(text));
    const TextsHeld held(&extension);
    exchange(place, copy);
}

void replace_credentials(TanvoroServerHandle &handle, const TanvoroServerHandleExtension &extension,
                         const char *username, const char *password) {
    BlockOwner<char> name(copy_text(username)), secret(copy_text(password));
    const TextsHeld held(&extension);
    exchange(handle.username, name);
    exchange(handle.password, secret);
}

} // namespace tanvoro
