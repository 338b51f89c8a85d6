// Connections to a server: opening and closing, remote calls, and the messages that the server sends.
#pragma once

#include "platform/clock.h"
#include "platform/codec.h"
#include "platform/handle.h"
#include "platform/message.h"
#include <tanvoro/common.h>

#include <sys/socket.h>

namespace tanvoro {

/// Highest protocol version that this library speaks.
inline constexpr int32_t protocol_version_max = 17;

/// Answers of tanvoro_trpc_io_initialize that are no connection id.
enum OpenFailure : int32_t {
    open_failed = 0,
    open_host_not_found = -2,
    open_system_error = -4,
    open_refused = -16,   // nobody listens there, or no answer in time
    open_no_server = -17, // what answers there is no print server, or expects TLS
    open_version_refused = -28,
    open_certificate_refused = -72, // TLS: the certificate or the host name does not hold
    open_denied = -73,
    open_no_tls = -74,     // the server speaks no TLS
    open_tls_failed = -75, // it does, but the handshake came to no end
};

/// Negative answers of trpc_call. Other negative values are statuses that the server sent.
enum CallFailure : int32_t {
    call_canceled = -1027,
    call_timed_out = -1028,
    call_link_lost = -1029,
    call_unknown_procedure = -1030,
    call_no_reply = -1031, // a two-way call that ended without a reply
};

struct RemoteCall {
    const char *name;
    std::span<const uint8_t> request = {};
    LeftOut left_out = {}; // of the request
    int32_t major = 0;
    int32_t minor = 0;
    int32_t timeout_seconds = 0;      // 0 or less: no limit
    int32_t idle_timeout_seconds = 0; // seconds of silence before the connection is probed; 0: the default
    bool one_way = false;
    bool sealed = false; // the request or its reply carries a secret
    bool names = false;  // after a cancel the answer is still waited for, though not for long: see Procedure
    const char *fingerprint = nullptr;
    TanvoroNBTicket *ticket = nullptr; // receives the server's progress; its cancel ends the call
    bool *sent = nullptr;              // becomes true when the request has left, whatever comes of the call
    Landing landing = {};              // for the reply
    size_t *landed = nullptr;          // receives how much of the reply has arrived there instead
};

/// Opens a connection. `version` is the one asked for (0 or less: any) and receives the one agreed on. `ssl_mode`
/// is 0 for plain, 1 for TLS, 2 for TLS that the caller can do without. A connection id above 0, or an
/// OpenFailure. Connection ids are never used twice in a process.
TANVORO_CORE_API int32_t tanvoro_trpc_io_initialize(const char *host, int32_t port, int32_t *version,
                                                    int32_t timeout_seconds, int32_t ssl_mode,
                                                    TanvoroNBTicket *ticket = nullptr);
/// Closes a connection; ignores an id that names none.
TANVORO_CORE_API void tanvoro_trpc_io_disconnect(int32_t uid) noexcept;

/// The number of the connection that is bound to the record, or was the last one; 0 when there is none. The record
/// itself is not looked at.
TANVORO_CORE_API int32_t bound_connection(const TanvoroServerHandle *handle) noexcept;
/// Writes the number and the time limit of the record's connection into another record, for calls on it. False when
/// the connection is not up. The first record itself is not looked at: it may go at any moment.
TANVORO_CORE_API bool tanvoro_read_connection(const TanvoroServerHandle *handle,
                                              TanvoroServerHandle &copy) noexcept;
/// Binds the record's new connection to it, with the interests and callbacks that an earlier one left behind. When
/// the link breaks from now on, or has broken already, the extension record is marked, as link_lost() says.
TANVORO_CORE_API void tanvoro_init_packager(TanvoroServerHandle *handle, TanvoroServerHandleExtension *extension);
/// Ends that. killpack 0: a reconnect follows, interests and callbacks are kept for it; 1: they are dropped.
/// Afterwards neither record is touched any more.
TANVORO_CORE_API void tanvoro_uninit_packager(TanvoroServerHandle *handle, int32_t killpack) noexcept;
/// Notes that the connection's link is lost: its handle counts as broken from now on, and the connect that renews
/// the connection wakes up, if there is one.
TANVORO_CORE_API void link_lost(int32_t uid) noexcept;

/// Sets after how many seconds of silence the path to the server is tested while nobody calls; 0 or less: the
/// default. A record's extension says it for the connection that is bound to the record.
TANVORO_CORE_API void tanvoro_set_idle_timeout(int32_t uid, int32_t seconds) noexcept;

/// Makes one remote call and waits for its end. The length of the reply, whose bytes have a NUL behind them; a
/// CallFailure; or the server's own negative status.
TANVORO_CORE_API int32_t trpc_call(int32_t uid, const RemoteCall &call, Buffer &reply);

/// Whether the server has refused a one-way call of the procedure on this connection because it lacks it, so that
/// nothing of what such calls carried has come. It says so before it answers a later call.
TANVORO_CORE_API bool trpc_refused_one_way(int32_t uid, const char *procedure) noexcept;

/// A remote call that no thread waits for.
class StartedCall {
public:
    virtual ~StartedCall() = default;
    /// The call has ended, with what trpc_call would have answered. Runs once, on a thread that must not be held
    /// up.
    virtual void ended(int32_t status, Buffer &reply) noexcept = 0;
};

/// trpc_start_call has sent nothing, because something has to be waited for: the socket, or a session to seal in.
inline constexpr int32_t call_must_wait = 1;

/// Sends the request of a call that runs on its ticket. 0: `started` learns of its end, perhaps before this
/// returns. Otherwise it does not: call_must_wait, or a failure.
TANVORO_CORE_API int32_t trpc_start_call(int32_t uid, const RemoteCall &call, StartedCall &started);

// A started call by the number of its connection and its own. Both do nothing when it has ended.

/// Waits for the end; returns at once when another thread does.
void attend_call(int32_t uid, uint32_t call) noexcept;
void cancel_call(int32_t uid, uint32_t call) noexcept;

/// The result of a call that gave no usable reply, for a codec or call failure. Values that are no failure give
/// TANVORO_RESULT_PROTOCOL_ERROR.
TANVORO_CORE_API int32_t tanvoro_client_trpc_map_return_codes(int32_t code) noexcept;

/// Switches the sealing of every frame on or off; frames with secrets are always sealed. 0, or a CallFailure when
/// the server does not go along in time.
TANVORO_CORE_API int32_t set_encrypted(int32_t uid, bool encrypted, int32_t timeout_seconds) noexcept;

// Fingerprints: the texts by which a server says which version of each procedure it has.

/// Takes the server's table from the reply of "trpc_get_fingerprints", in place of an earlier one.
TANVORO_CORE_API void trpc_client_add_fingerprints(TanvoroServerHandle *handle, std::span<const uint8_t> reply);
/// 1: the server has the same version of the procedure; 0: it has another one; -2: not known.
TANVORO_CORE_API int32_t trpc_client_fingerprint_lookup(const TanvoroServerHandle *handle,
                                                        const Procedure &procedure) noexcept;

// The other end.

/// Non-zero when the server runs on this machine.
TANVORO_CORE_API int32_t init_he_is_me(const TanvoroServerHandle *handle) noexcept;
/// Moves the connection to the local pipe that the server named. 0: done.
TANVORO_CORE_API int32_t trpc_dpipe_init(int32_t uid, const char *name);
TANVORO_CORE_API int32_t tanvoro_is_pipe(const TanvoroServerHandle *handle) noexcept;
/// The server's address, in memory that keeps it until the calling thread asks again. Negative when there is none,
/// as for a pipe.
TANVORO_CORE_API int32_t tanvoro_get_connection_address(int32_t uid, const sockaddr **address,
                                                        int32_t *length) noexcept;
/// Non-zero while the server sleeps, as its messages tell.
TANVORO_CORE_API int32_t check_monitor_host_status(int32_t uid) noexcept;
/// Asks the server to tell whether it sleeps.
TANVORO_CORE_API void tanvoro_get_server_status_event(TanvoroServerHandle *handle) noexcept;

// Messages. Every callback gets every message that comes on its connection once it is there, one at a time and in
// order, on a thread that reads no replies: it may make synchronous calls on the same connection, but must not wait
// for another message.

using MessageCallback = void (*)(TanvoroConMessage *message, void *state);

/// Asks for messages of these codes; counted, so that several may ask. Messages arrive from its return on, which
/// comes by the end.
TANVORO_CORE_API int32_t con_set_interests(int32_t uid, std::span<const int32_t> codes, Moment end);
TANVORO_CORE_API int32_t con_unset_interest(int32_t uid, int32_t code);
TANVORO_CORE_API int32_t con_add_callback(int32_t uid, MessageCallback callback, void *state);
/// Takes it out of whatever connection has it, and returns only when no call of it runs or follows;
/// called from the message thread itself it does not wait.
TANVORO_CORE_API int32_t con_delete_callback(MessageCallback callback, void *state);

/// The connection's number on the server's event channel, negative when there is none.
TANVORO_CORE_API int32_t tanvoro_lookup_con_handle(const TanvoroServerHandle *handle) noexcept;
/// Hands an event to the server, which sends it to everybody who asked for its code, this connection included.
TANVORO_CORE_API int32_t trpc_blocking_CON_report_event(TanvoroServerHandle *handle, int32_t con_handle,
                                                        const TanvoroConMessage *event, int32_t timeout_seconds,
                                                        TanvoroNBTicket *ticket);

// Calls to a server in the same process.

/// A server's own implementation of a procedure. It gets the arguments of the call in declaration order and
/// writes its outputs as the procedure's reply would.
using InProcessFunction = int32_t (*)(const Procedure &procedure, const Slot *arguments);

/// The function registered under "trpc_actual_<name>", NULL when there is none. "trpc_server_lpc_test" stands
/// for the self-test, which answers lpc_self_test_answer through its single text output.
TANVORO_CORE_API InProcessFunction trpc_lpc_lookup(const char *key) noexcept;
/// NULL takes the entry out.
TANVORO_CORE_API void trpc_lpc_register(const char *key, InProcessFunction function);
TANVORO_CORE_API void tanvoro_core_heap_enable_lpc() noexcept;
inline constexpr char lpc_self_test_answer[] = "an in-process print server is here and well";

} // namespace tanvoro
