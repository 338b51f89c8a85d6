// What happens when the library is loaded, and the start, stop and diagnostics of the core library.
#include "bodies/misc.h"
#include "platform/trace.h"

#include <cstdio>

namespace tanvoro {

namespace {

constexpr char release_tag[] = "R3.4.011";

/// A program that runs with another core library than the one this library was built for must not go on into it.
/// The program itself is not ours to end: it gets the refusal as the result of every call.
bool check_core_library() noexcept {
    if (tanvoro_core_check_lib_version(release_tag, core_phrase)) return true;
    std::fputs("\nERROR: tanvoro_core library version mismatch, exiting!\n", stderr);
    return false;
}

} // namespace

const bool core_library_fits = check_core_library();

void trpc_blocking_tanvoro_load() {
    _tanvoro_initialize();
}

void trpc_blocking_tanvoro_unload() {
    _tanvoro_uninitialize();
}

void trpc_blocking_get_tanvoro_version(char *version) {
    if (version) std::snprintf(version, TANVORO_VERSION_TEXT_MAX, "%s", tanvoro_core_report_version());
}

void trpc_blocking_tanvoro_setTraceHook(void (*callback)(char *, void *), void *local_state) {
    tanvoro_trpc_trace_set_hook(callback, local_state);
}

void trpc_blocking_tanvoro_set_assert_callback(void (*callback)(char *, char *, int)) {
    tanvoro_core_set_assert_callback(callback);
}

// Sockets are waited for with poll and epoll, which need no such help.
void trpc_blocking_avoid_broken_winsock_select() {}

} // namespace tanvoro
