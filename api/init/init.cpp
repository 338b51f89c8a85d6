// The connection functions: their entry points and the settings of a connection. What stands behind connecting,
// disconnecting and monitoring has files of its own.
#include "bodies/init.h"
#include "api/init/connect.h"
#include "api/init/connection_call.h"
#include "api/init/domain_logon.h"
#include "api/init/server_handle.h"
#include "api/shared/broken_links.h"
#include "api/shared/memory.h"
#include "bodies/auth.h"

#include <netdb.h>

namespace tanvoro {

namespace {

/// Connects with a login that may be one of a Windows domain. When Windows has accepted it, the connection is a
/// guest's at first, and the server is told who the user is.
TanvoroResult connect_domain_user(ConnectRequest request, Patience patience, TanvoroServerHandle **place,
                                  TanvoroNBTicket *ticket) {
    publish_handle(place, nullptr);
    bool verified = false;
    const TanvoroResult result = verify_domain_login(request.username, request.password, verified);
    if (result != TANVORO_RESULT_OK) return result;
    if (verified) request.domain_login = std::exchange(request.username, nullptr);
    return connect_new_handle(request, patience, place, ticket);
}

/// A call of the connection that changes how the server treats it.
int32_t ask(const TanvoroServerHandle &handle, const char *name, TanvoroNBTicket *ticket, Buffer *reply = nullptr) {
    return connection_call(
        handle, {.name = name, .timeout_seconds = read_shared(handle.timeout_seconds), .ticket = ticket}, reply);
}

int32_t set_encryption(TanvoroServerHandle &handle, bool encrypted) noexcept {
    const int32_t answer = set_encrypted(read_shared(handle.uid), encrypted, read_shared(handle.timeout_seconds));
    write_shared(handle.is_encrypted, encrypted);
    return answer;
}

/// Whether the server in this process is the one that this library can call.
bool passes_self_test() {
    const InProcessFunction test = trpc_lpc_lookup("trpc_server_lpc_test");
    if (!test) return false;
    constexpr Procedure procedure = {.name = "trpc_server_lpc_test", .family = nullptr};
    Returned<char> answer;
    const Slot arguments[] = {slot(&answer.value)};
    test(procedure, arguments);
    return answer.value && std::strcmp(answer.value, lpc_self_test_answer) == 0;
}

template <class T>
void store(T *place, T value) noexcept {
    if (place) *place = value;
}

} // namespace

// ---- Connecting

TanvoroResult trpc_blocking_INIT_connect(const char *hostname, const char *username, const char *password,
                                         const char *application_name, const char *application_key,
                                         const char *protocol, int32_t port, int32_t trpc_version,
                                         int32_t timeout_seconds, int32_t max_tries, uint8_t auto_reconnect,
                                         TanvoroServerHandle **server_handle, TanvoroNBTicket *nbticket) {
    return connect_new_handle({hostname, username, password, application_name, application_key, protocol, port,
                               trpc_version, timeout_seconds},
                              {max_tries, auto_reconnect != 0}, server_handle, nbticket);
}

TanvoroResult trpc_blocking_INIT_connectUTF8(const char *hostname, const char *username, const char *password,
                                             const char *application_name, const char *application_key,
                                             const char *protocol, int32_t port, int32_t trpc_version,
                                             int32_t timeout_seconds, int32_t max_tries, uint8_t auto_reconnect,
                                             TanvoroServerHandle **server_handle, TanvoroNBTicket *nbticket) {
    return connect_new_handle({hostname, username, password, application_name, application_key, protocol, port,
                               trpc_version, timeout_seconds, /* utf8 */ true},
                              {max_tries, auto_reconnect != 0}, server_handle, nbticket);
}

TanvoroResult trpc_blocking_INIT_connect_auto(const char *hostname, const char *username, const char *password,
                                              const char *application_name, const char *application_key,
                                              const char *protocol, int32_t port, int32_t trpc_version,
                                              int32_t timeout_seconds, int32_t max_tries, uint8_t auto_reconnect,
                                              uint8_t, TanvoroServerHandle **server_handle,
                                              TanvoroNBTicket *nbticket) {
    return connect_domain_user({hostname, username, password, application_name, application_key, protocol, port,
                                trpc_version, timeout_seconds},
                               {max_tries, auto_reconnect != 0}, server_handle, nbticket);
}

TanvoroResult trpc_blocking_INIT_connectUTF8_auto(const char *hostname, const char *username, const char *password,
                                                  const char *application_name, const char *application_key,
                                                  const char *protocol, int32_t port, int32_t trpc_version,
                                                  int32_t timeout_seconds, int32_t max_tries,
                                                  uint8_t auto_reconnect, uint8_t,
                                                  TanvoroServerHandle **server_handle, TanvoroNBTicket *nbticket) {
    return connect_domain_user({hostname, username, password, application_name, application_key, protocol, port,
                                trpc_version, timeout_seconds, /* utf8 */ true},
                               {max_tries, auto_reconnect != 0}, server_handle, nbticket);
}

TanvoroResult trpc_blocking_INIT_connectToServer(const char *hostname, const char *username, const char *password,
                                                 TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return connect_record({hostname, username, password}, handle, nbticket);
}

TanvoroResult trpc_blocking_INIT_connectToNonStandardServer(const char *hostname, const char *username,
                                                            const char *password, const char *protocol,
                                                            int32_t port, int32_t trpc_version,
                                                            int32_t timeout_seconds, TanvoroServerHandle *handle,
                                                            TanvoroNBTicket *nbticket) {
    return connect_record(
        {hostname, username, password, nullptr, nullptr, protocol, port, trpc_version, timeout_seconds}, handle,
        nbticket);
}

TanvoroResult trpc_blocking_INIT_connectWithKey(const char *hostname, const char *username, const char *password,
                                                const char *application_name, const char *application_key,
                                                TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return connect_record({hostname, username, password, application_name, application_key}, handle, nbticket);
}

TanvoroResult trpc_blocking_INIT_connectNonStdWithKey(const char *hostname, const char *username,
                                                      const char *password, const char *application_name,
                                                      const char *application_key, const char *protocol,
                                                      int32_t port, int32_t trpc_version, int32_t timeout_seconds,
                                                      TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    return connect_record({hostname, username, password, application_name, application_key, protocol, port,
                           trpc_version, timeout_seconds},
                          handle, nbticket);
}

TanvoroResult trpc_blocking_INIT_forceDisconnect(TanvoroServerHandle *handle) {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    if (!extension) return TANVORO_RESULT_GENERAL_FAILURE;
    int32_t state = connection_up; // a link that breaks at this moment is one that is renewed
    return extension->fubar.compare_exchange_strong(state, connection_forced_down)
               ? TANVORO_RESULT_OK
               : TANVORO_RESULT_CONNECTION_FAILED;
}

// ---- The state of a connection and its server

TanvoroResult trpc_blocking_INIT_handleIsValid(TanvoroServerHandle *handle, TanvoroNBTicket *) {
    const HandleUse use(handle); // none of one that is just going
    return use && is_connected(handle) ? TANVORO_RESULT_OK : TANVORO_RESULT_INVALID_HANDLE;
}

TanvoroResult trpc_blocking_INIT_serverIsReady(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    const int32_t answer = ask(*handle, "are_all_services_ready", nbticket);
    if (answer == services_ready) return TANVORO_RESULT_OK;
    if (answer == services_not_ready) return TANVORO_RESULT_BUSY;
    return tanvoro_client_trpc_map_return_codes(answer);
}

TanvoroResult trpc_blocking_INIT_waitForServerReady(TanvoroServerHandle **handle, TanvoroNBTicket *connect_nbticket,
                                                    TanvoroNBTicket *nbticket) {
    constexpr Milliseconds connect_pause(100), readiness_pause(1000), handle_pause(2000);
    Milliseconds time(0);
    for (int32_t pass = 0; pause(nbticket, time); pass++) {
        int32_t connected = connect_nbticket ? 0 : 1;
        if (connect_nbticket) {
            float percent = 0;
            int32_t result = TANVORO_RESULT_PENDING;
            if (const int32_t failure = nb_check_progress(connect_nbticket, &percent, &connected, &result)) {
                tanvoro_trace("INIT_waitForServerReady (iter %d): nb_check_progress returns ERROR %d\n", pass,
                              failure);
                return TANVORO_RESULT_INVALID_HANDLE;
            }
            trace_debug("INIT_waitForServerReady (iter %d): count=%d, percent=%g, nb_result=%d\n", pass, connected,
                        static_cast<double>(percent), result);
            if (result != TANVORO_RESULT_PENDING) return result;
            if (nb_is_canceled(connect_nbticket)) return TANVORO_RESULT_CANCELED;
        }
        TanvoroServerHandle server{}; // the program's may be disconnected meanwhile
        if (connected > 0 && handle && tanvoro_read_connection(__atomic_load_n(handle, __ATOMIC_ACQUIRE), server)) {
            const TanvoroResult result = trpc_blocking_INIT_serverIsReady(&server, nullptr);
            if (result == TANVORO_RESULT_OK) return result;
            tanvoro_trace("INIT_waitForServerReady (iter %d): server is not ready (%d)\n", pass, result);
            time = readiness_pause;
        } else if (connect_nbticket) {
            trace_debug(
                "INIT_waitForServerReady (iter %d): server handle is not valid, waiting for NB progress...\n",
                pass);
            time = connect_pause;
        } else {
            tanvoro_trace(
                "INIT_waitForServerReady (iter %d): server handle is not valid, and no connect nbticket!\n", pass);
            time = handle_pause;
        }
    }
    return TANVORO_RESULT_CANCELED;
}

TanvoroResult trpc_blocking_INIT_getConnectedAddress(TanvoroServerHandle *handle, char **address) {
    const sockaddr *peer = nullptr;
    int32_t length = 0;
    if (tanvoro_get_connection_address(read_shared(handle->uid), &peer, &length) < 0)
        return TANVORO_RESULT_BAD_PARAM;
    char text[NI_MAXHOST];
    if (getnameinfo(peer, static_cast<socklen_t>(length), text, sizeof text, nullptr, 0, NI_NUMERICHOST) != 0)
        return TANVORO_RESULT_HOST_NOT_FOUND;
    if (address) *address = copy_text(text);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_getConnectionVersion(TanvoroServerHandle *handle, int32_t *protocol_version,
                                                      char **protocol_name, char **transport, uint8_t *is_encrypted,
                                                      TanvoroNBTicket *) {
    const char *carrier = read_shared(handle->use_lpc) ? "lpc" : tanvoro_is_pipe(handle) ? "pipe" : "socket";
    BlockOwner<char> name(copy_text(protocol_name ? "trpc" : nullptr));
    BlockOwner<char> carrier_name(copy_text(transport ? carrier : nullptr));
    store(protocol_version, read_shared(handle->protocol_version));
    store(protocol_name, name.release());
    store(transport, carrier_name.release());
    store(is_encrypted, static_cast<uint8_t>(read_shared(handle->is_encrypted)));
    return TANVORO_RESULT_OK;
}

// ---- Who uses the connection

TanvoroResult trpc_blocking_INIT_reviseConnection(TanvoroServerHandle *handle, const char *new_username,
                                                  const char *new_password, TanvoroNBTicket *) {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    if (!extension) return TANVORO_RESULT_GENERAL_FAILURE;
    const auto verify = read_shared(extension->connect_utf8) ? trpc_blocking_AUTH_verifyPasswordUTF8
                                                             : trpc_blocking_AUTH_verifyPassword;
    const TanvoroResult result = verify(handle, new_username, new_password, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    replace_credentials(*handle, *extension, new_username, new_password);
    extension->logged_in = true;
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_setClientVersion(TanvoroServerHandle *handle, const char *client_key,
                                                  const char *client_version, TanvoroNBTicket *) {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    if (!extension) return TANVORO_RESULT_GENERAL_FAILURE;
    if (client_key) replace_text(*extension, extension->client_key, client_key);
    if (client_version) replace_text(*extension, extension->client_version, client_version);
    return TANVORO_RESULT_OK;
}

// ---- Time limits and copies of inputs

TanvoroResult trpc_blocking_INIT_setTimeout(TanvoroServerHandle *handle, int32_t timeout_seconds,
                                            TanvoroNBTicket *) {
    write_shared(handle->timeout_seconds, timeout_seconds);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_getTimeout(TanvoroServerHandle *handle, int32_t *timeout_seconds,
                                            TanvoroNBTicket *) {
    store(timeout_seconds, read_shared(handle->timeout_seconds));
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_setIdleTimeout(TanvoroServerHandle *handle, int32_t timeout_seconds,
                                                TanvoroNBTicket *) {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    if (!extension) return TANVORO_RESULT_GENERAL_FAILURE;
    extension->idle_timeout_secs = timeout_seconds;
    tanvoro_set_idle_timeout(read_shared(handle->uid), timeout_seconds);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_getTimeoutValues(TanvoroServerHandle *handle, int32_t *total_timeout_secs,
                                                  int32_t *idle_timeout_secs, TanvoroNBTicket *) {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle);
    store(total_timeout_secs, read_shared(handle->timeout_seconds));
    store(idle_timeout_secs, extension ? extension->idle_timeout_secs.load() : -1);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_copyNBInputBuffers(TanvoroServerHandle *handle, uint8_t do_copy) {
    if (TanvoroServerHandleExtension *extension = tanvoro_get_tshx(handle))
        extension->copy_nb_input_buffers = do_copy != 0;
    return TANVORO_RESULT_OK;
}

// ---- How the connection carries its calls

TanvoroResult trpc_blocking_INIT_useDedicatedThread(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    switch (ask(*handle, "trpc_dedicated_thread", nbticket)) {
    case thread_given: write_shared(handle->dedicated_thread, 1); return TANVORO_RESULT_OK;
    case no_thread_free: return TANVORO_RESULT_BUSY;
    default: return TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    }
}

TanvoroResult trpc_blocking_INIT_encrypt(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    const int32_t uid = read_shared(handle->uid);
    int32_t answer = ask(*handle, "trpc_encrypt", nbticket);
    if (answer >= 0) answer = set_encryption(*handle, true);
    if (answer < 0) return tanvoro_client_trpc_map_return_codes(answer);
    // A reconnect that began before that would bring a connection without encryption.
    return is_connected(handle) && uid == read_shared(handle->uid) ? TANVORO_RESULT_OK
                                                                   : TANVORO_RESULT_CONNECTION_FAILED;
}

TanvoroResult trpc_blocking_INIT_unencrypt(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    ask(*handle, "trpc_unencrypt", nbticket);
    set_encryption(*handle, false);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_usePipe(TanvoroServerHandle *handle, TanvoroNBTicket *nbticket) {
    if (!init_he_is_me(handle)) return TANVORO_RESULT_ACTION_NOT_SUPPORTED;
    Buffer name; // with a NUL behind it
    const int32_t length = ask(*handle, "trpc_use_pipe2", nbticket, &name);
    if (length <= 0 || trpc_dpipe_init(read_shared(handle->uid), reinterpret_cast<const char *>(name.data())) != 0)
        return TANVORO_RESULT_SYSTEM_ERROR;
    return trpc_blocking_INIT_unencrypt(handle, nullptr);
}

TanvoroResult trpc_blocking_INIT_useLPC(TanvoroServerHandle *handle, TanvoroNBTicket *) {
    if (read_shared(handle->use_lpc)) {
        write_shared(handle->use_lpc, 0);
        return TANVORO_RESULT_OK;
    }
    if (!init_he_is_me(handle) || !passes_self_test()) return TANVORO_RESULT_ACTION_NOT_SUPPORTED;
    write_shared(handle->use_lpc, 1);
    tanvoro_core_heap_enable_lpc();
    return TANVORO_RESULT_OK;
}

// ---- The connection's own call trace

TanvoroResult trpc_blocking_INIT_enableDumpFile(TanvoroServerHandle *handle, const char *dumpfile) {
    const HandleUse use(handle);
    TanvoroServerHandleExtension *extension = use ? tanvoro_get_tshx(handle) : nullptr;
    if (!extension) return TANVORO_RESULT_INVALID_HANDLE;
    const BlockOwner<char> usual(dumpfile ? nullptr : trpc_tanvoro_global_get_dumpfile());
    if (!dumpfile) dumpfile = usual.get();
    if (!dumpfile) return TANVORO_RESULT_FILE_NOT_FOUND;
    replace_text(*extension, extension->dumpfile, dumpfile);
    extension->traced = true;
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_INIT_disableDumpFile(TanvoroServerHandle *handle) {
    const HandleUse use(handle);
    TanvoroServerHandleExtension *extension = use ? tanvoro_get_tshx(handle) : nullptr;
    if (!extension) return TANVORO_RESULT_INVALID_HANDLE;
    extension->traced = false;
    replace_text(*extension, extension->dumpfile, nullptr);
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
