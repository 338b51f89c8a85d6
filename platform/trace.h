// Diagnostics: the trace hook, assertions, the call trace's file name and lock, versions, start and stop.
#pragma once

#include "platform/table.h"

#include <string_view>

namespace tanvoro {

using TraceHook = void (*)(char *text, void *state);
using AssertCallback = void (*)(char *condition, char *file, int line);

// Hook and callback may change while other threads trace: a call that has begun still uses the former one.

/// Hands a text to the trace hook, formatted as printf does. Texts without a hook go nowhere.
TANVORO_CORE_API void tanvoro_trace(const char *format, ...) noexcept __attribute__((format(printf, 1, 2)));
TANVORO_CORE_API void tanvoro_trpc_trace_set_hook(TraceHook hook, void *state) noexcept;
/// Prints to standard error. Like every text of the library's, it is lost when nobody reads it, and raises no
/// signal.
TANVORO_CORE_API void tanvoro_print_error(const char *format, ...) noexcept __attribute__((format(printf, 1, 2)));
/// Tells the trace hook that a file cannot be opened, and why: by the last system error, which stays as it is.
TANVORO_CORE_API void tanvoro_trace_unopened(const char *file) noexcept;
/// Prints the prefix and the last system error to standard error.
TANVORO_CORE_API void tanvoro_perror(const char *prefix) noexcept;

/// Reports a failed condition to the callback and returns.
TANVORO_CORE_API void tanvoro_core_do_assert(const char *condition, const char *file, int32_t line) noexcept;
TANVORO_CORE_API void tanvoro_core_set_assert_callback(AssertCallback callback) noexcept;

/// Bit 1 turns on the connection's debug lines. Taken from the environment variable TRPCDEBUG at load.
TANVORO_CORE_API int32_t trpc_tanvoro_global_get_debug_bitmask() noexcept;

// The call trace.

/// A copy of the process-wide trace file name on the heap, NULL when there is none.
TANVORO_CORE_API char *trpc_tanvoro_global_get_dumpfile() noexcept;
/// Whether there is a process-wide name: one load, for calls that are not traced.
TANVORO_CORE_API bool trpc_tanvoro_global_has_dumpfile() noexcept;
/// Appends a text to a trace file: "-" and "stdout" stand for standard output, "stderr" for standard error. false
/// when the file cannot be opened.
TANVORO_CORE_API bool tanvoro_core_append_to_dumpfile(const char *name, std::string_view text);
TANVORO_CORE_API int32_t tanvoro_core_get_dumpfile_counter() noexcept;
TANVORO_CORE_API void tanvoro_core_take_dumpfile_mutex() noexcept;
TANVORO_CORE_API void tanvoro_core_give_dumpfile_mutex() noexcept;
/// Remembers the value for the call id and returns the one remembered before, -1 for a new call id. Call ids begin
/// with 1. Only the last few thousand are remembered.
TANVORO_CORE_API int32_t tanvoro_core_set_dumpfile_exit_flag(int32_t call_id, int32_t value) noexcept;
TANVORO_CORE_API char tanvoro_printable_char(uint8_t byte) noexcept;

// Versions, start and stop.

/// The phrase by which the client library and this one know that they belong together.
inline constexpr char core_phrase[] = "twelve quiet rolls";
static_assert(sizeof core_phrase == 18 + 1);
/// Non-zero when a client library with this release tag and phrase fits this one.
TANVORO_CORE_API int32_t tanvoro_core_check_lib_version(const char *release, const char *phrase) noexcept;
TANVORO_CORE_API const char *tanvoro_core_report_version() noexcept;
TANVORO_CORE_API int32_t _tanvoro_initialize() noexcept;
TANVORO_CORE_API int32_t _tanvoro_uninitialize() noexcept;

} // namespace tanvoro

/// Changes the process-wide call-trace file name; NULL ends the trace.
extern "C" TANVORO_CORE_API void trpc_tanvoro_global_set_dumpfile(const char *name);
