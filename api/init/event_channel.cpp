// Waiting until events reach a connection: the server is asked to send an event back, again and again with growing
// pauses, until one arrives.
#include "api/init/server_handle.h"
#include "bodies/init.h"
#include "platform/connection.h"

#include <memory>

namespace tanvoro {

namespace {

constexpr int32_t usual_limit = 4000; // milliseconds, as are all times here
constexpr int32_t first_wait = 10;
constexpr int32_t wait_step = 20;
constexpr int32_t last_step_below = 500;

/// Listens for the echo on a connection while it lives.
class Echo {
public:
    Echo(TanvoroServerHandle &handle, TanvoroServerHandleExtension &extension, int32_t con_handle)
        : handle_(handle), extension_(extension), con_handle_(con_handle), uid_(read_shared(handle.uid)),
          signal_(osa_mutex_create()) {
        osa_mutex_take(signal_.get());
        con_add_callback(uid_, receive, this);
    }
    ~Echo() {
        con_delete_callback(receive, this);
        try {
            con_unset_interest(read_shared(handle_.uid), message_echo);
        } catch (const std::bad_alloc &) { // the server sends messages that nobody hears
        }
    }
    Echo(const Echo &) = delete;
    Echo &operator=(const Echo &) = delete;

    /// Apart from the constructor: without memory for it the callback must go again.
    void ask(Moment end) { con_set_interests(uid_, {&message_echo, 1}, end); }
    bool wait(int32_t milliseconds) { return osa_mutex_take_timed(signal_.get(), {0, milliseconds * 1000}) == 0; }

private:
    /// Every message that names this connection shows that the channel works.
    static void receive(TanvoroConMessage *message, void *state) noexcept {
        auto *echo = static_cast<Echo *>(state);
        if (message->arg2 != echo->con_handle_) return;
        tanvoro_trace("initial_event_callback (%d) for con handle %d\n", message->arg3, message->arg2);
        echo->extension_.initial_event_received = 1;
        osa_mutex_give(echo->signal_.get());
    }

    struct Destroy {
        void operator()(osa_mutex *mutex) const noexcept { osa_mutex_destroy(mutex); }
    };

    TanvoroServerHandle &handle_;
    TanvoroServerHandleExtension &extension_;
    int32_t con_handle_;
    int32_t uid_;
    std::unique_ptr<osa_mutex, Destroy> signal_;
};

} // namespace

TanvoroResult trpc_blocking_INIT_waitForEventChannelInit(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return trpc_blocking_INIT_waitForEventChannelInit2(handle, usual_limit, nbticket);
}

TanvoroResult trpc_blocking_INIT_waitForEventChannelInit2(TanvoroServerHandle *handle, int32_t timeout_msec,
                                                          TanvoroNBTicket *) {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    if (!extension) return TANVORO_RESULT_GENERAL_FAILURE;
    if (extension->initial_event_received) return TANVORO_RESULT_OK;
    const int32_t con_handle = tanvoro_lookup_con_handle(handle);
    if (con_handle < 0) {
        tanvoro_trace("ERROR, cannot find con handle (%d) for server handle\n", con_handle);
        return TANVORO_RESULT_GENERAL_FAILURE;
    }

    // A server that does not answer at all gets no longer than one whose events do not come.
    const int32_t limit = std::max(timeout_msec, 0) / 1000 + 1; // seconds
    Echo echo(*handle, *extension, con_handle);
    echo.ask(moment_after(limit));
    TanvoroConMessage event;
    event.code = message_echo;
    event.arg1 = 1;
    event.arg2 = con_handle;
    int64_t waited = 0;
    for (int32_t wait = first_wait;; wait += wait < last_step_below ? wait_step : 0) {
        const int32_t reported = trpc_blocking_CON_report_event(handle, con_handle, &event, limit, nullptr);
        event.arg3++;
        waited += wait;
        if (echo.wait(wait)) break;
        if (waited > timeout_msec || reported == TANVORO_RESULT_TIMEOUT) {
            tanvoro_trace("do_con_channel_init: timed out after %d msec\n", static_cast<int32_t>(waited));
            break;
        }
    }
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
