#include "platform/trace.h"

#include "platform/files.h"
#include "platform/heap.h"
#include "platform/system.h"
#include "platform/thread.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <fcntl.h>
#include <unistd.h>
#include <utility>

namespace tanvoro {

namespace {

constexpr char release_tag[] = "R3.4.011";

struct Hook {
    TraceHook function = nullptr;
    void *state = nullptr;
};

// Nothing here has a destructor: other threads may trace until the program has ended.
ProcessMutex guard; // for the hook and the file name
constinit Hook hook;
constinit char *dumpfile = nullptr;
constinit std::atomic<bool> hooked{false}, has_dumpfile{false};
constinit std::atomic<AssertCallback> assert_callback{nullptr};

ProcessMutex dumpfile_mutex;
constinit std::atomic<uint32_t> call_ids{0};

int32_t debug_bitmask = 0;

/// The values last remembered for call ids. A value is asked for soon after it was given, so the places can serve
/// again and again. Call ids begin with 1: an empty place matches none.
constinit std::array<std::atomic<uint64_t>, 4096> exit_flags{};

Hook current_hook() noexcept {
    const std::lock_guard lock(guard);
    return hook;
}

/// Keeps a closed pipe from ending the program: what the calling thread writes to it raises no signal.
class PipeSignal {
public:
    PipeSignal() noexcept {
        sigset_t pending;
        sigpending(&pending);
        raised_before_ = sigismember(&pending, SIGPIPE);
        sigemptyset(&pipe_);
        sigaddset(&pipe_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
    }
    ~PipeSignal() {
        const timespec at_once{};
        if (closed && !raised_before_)
            while (sigtimedwait(&pipe_, nullptr, &at_once) < 0 && errno == EINTR) continue;
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }
    PipeSignal(const PipeSignal &) = delete;
    PipeSignal &operator=(const PipeSignal &) = delete;

    bool closed = false; // a write has found that nobody reads

private:
    sigset_t pipe_, before_;
    bool raised_before_;
};

void print(int descriptor, std::string_view text) noexcept {
    PipeSignal signal;
    while (!text.empty()) {
        const ssize_t written = ::write(descriptor, text.data(), text.size());
        if (written < 0 && errno == EINTR) continue;
        signal.closed = written < 0 && errno == EPIPE;
        if (written < 0) return;
        text.remove_prefix(static_cast<size_t>(written));
    }
}

const bool loaded = [] {
    if (const char *mask = std::getenv("TRPCDEBUG"))
        debug_bitmask = static_cast<int32_t>(std::strtol(mask, nullptr, 0));
    trpc_tanvoro_global_set_dumpfile(secure_getenv("TRPCDUMP"));
    return true;
}();

} // namespace

void tanvoro_trace(const char *format, ...) noexcept {
    if (!hooked.load(std::memory_order_relaxed)) return;
    const Hook to = current_hook();
    if (!to.function) return;
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    char short_text[512];
    const int length = std::vsnprintf(short_text, sizeof short_text, format, arguments);
    if (length < static_cast<int>(sizeof short_text)) {
        if (length >= 0) call_program(to.function, short_text, to.state);
    } else if (char *text = static_cast<char *>(tanvoro_core_malloc(static_cast<size_t>(length) + 1))) {
        std::vsnprintf(text, static_cast<size_t>(length) + 1, format, again);
        call_program(to.function, text, to.state);
        tanvoro_core_free(text);
    }
    va_end(again);
    va_end(arguments);
}

void tanvoro_trace_unopened(const char *file) noexcept {
    const int error = errno;
    char text[256];
    tanvoro_trace("Cannot open %s: %s\n", file, ::strerror_r(error, text, sizeof text));
    errno = error;
}

void tanvoro_trpc_trace_set_hook(TraceHook function, void *state) noexcept {
    const std::lock_guard lock(guard);
    hook = {function, state};
    hooked = function != nullptr;
}

void tanvoro_print_error(const char *format, ...) noexcept {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (length > 0) print(STDERR_FILENO, {text, std::min<size_t>(length, sizeof text - 1)});
}

void tanvoro_perror(const char *prefix) noexcept {
    char text[256];
    tanvoro_print_error("%s: %s\n", prefix, ::strerror_r(errno, text, sizeof text));
}

void tanvoro_core_do_assert(const char *condition, const char *file, int32_t line) noexcept {
    if (const AssertCallback callback = assert_callback)
        call_program(callback, const_cast<char *>(condition), const_cast<char *>(file), line);
}

void tanvoro_core_set_assert_callback(AssertCallback callback) noexcept {
    assert_callback = callback;
}

int32_t trpc_tanvoro_global_get_debug_bitmask() noexcept {
    return debug_bitmask;
}

char *trpc_tanvoro_global_get_dumpfile() noexcept {
    if (!trpc_tanvoro_global_has_dumpfile()) return nullptr;
    const std::lock_guard lock(guard);
    return tanvoro_core_strdup(dumpfile);
}

bool tanvoro_core_append_to_dumpfile(const char *name, std::string_view text) {
    const std::string_view file = name;
    if (file == "stderr") {
        print(STDERR_FILENO, text);
        return true;
    }
    if (file == "-" || file == "stdout") {
        {
            PipeSignal signal;
            signal.closed = std::fflush(stdout) != 0 && errno == EPIPE; // the program's own texts come first
        }
        print(STDOUT_FILENO, text);
        return true;
    }
    // Without waiting for somebody who reads a pipe.
    const int flags = O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK;
    const int descriptor = off_standard_streams(::open(local_path(name).c_str(), flags, 0666));
    if (descriptor < 0) return false;
    ::fcntl(descriptor, F_SETFL, O_APPEND);
    print(descriptor, text);
    ::close(descriptor);
    return true;
}

bool trpc_tanvoro_global_has_dumpfile() noexcept {
    return has_dumpfile.load(std::memory_order_relaxed);
}

int32_t tanvoro_core_get_dumpfile_counter() noexcept {
    int32_t id;
    do id = static_cast<int32_t>(++call_ids & INT32_MAX);
    while (id == 0); // stands for a call that is not traced
    return id;
}

void tanvoro_core_take_dumpfile_mutex() noexcept {
    dumpfile_mutex.lock();
}

void tanvoro_core_give_dumpfile_mutex() noexcept {
    dumpfile_mutex.unlock();
}

int32_t tanvoro_core_set_dumpfile_exit_flag(int32_t call_id, int32_t value) noexcept {
    const uint32_t id = static_cast<uint32_t>(call_id);
    const uint64_t entry = uint64_t{id} << 32 | static_cast<uint32_t>(value);
    const uint64_t before = exit_flags[id % exit_flags.size()].exchange(entry);
    return before >> 32 == id ? static_cast<int32_t>(before) : -1;
}

char tanvoro_printable_char(uint8_t byte) noexcept {
    return byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
}

int32_t tanvoro_core_check_lib_version(const char *release, const char *phrase) noexcept {
    return release && phrase && std::strcmp(release, release_tag) == 0 && std::strcmp(phrase, core_phrase) == 0;
}

const char *tanvoro_core_report_version() noexcept {
    return TANVORO_CORE_VERSION;
}

// The services of this library start when they are first needed and rest when nothing is left to do.
int32_t _tanvoro_initialize() noexcept {
    return 0;
}
int32_t _tanvoro_uninitialize() noexcept {
    return 0;
}

} // namespace tanvoro

void trpc_tanvoro_global_set_dumpfile(const char *name) {
    using namespace tanvoro;
    char *copy = name && *name ? tanvoro_core_strdup(name) : nullptr;
    char *former;
    {
        const std::lock_guard lock(guard);
        former = std::exchange(dumpfile, copy);
        has_dumpfile = copy != nullptr;
    }
    tanvoro_core_free(former);
}
