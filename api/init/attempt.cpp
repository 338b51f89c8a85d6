#include "api/init/attempt.h"

#include "api/init/connection_call.h"
#include "api/init/domain_logon.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "platform/ticket.h"
#include <tanvoro/auth.h>

#include <algorithm>
#include <cstdlib>
#include <optional>

namespace tanvoro {

namespace {

constexpr int32_t plain_port = 8021;
constexpr int32_t tls_port = 18021;
constexpr int32_t tls_port_distance = tls_port - plain_port;

constexpr int32_t oldest_version = 11; // of the servers that most protocols accept
constexpr int32_t usual_limit = 128;   // seconds, where the program sets none, and for the password check
constexpr int32_t fingerprint_limit = 64;

struct Failure {
    int32_t answer;
    TanvoroResult result;
    const char *reason;
};

constexpr Failure failures[] = {
    {open_host_not_found, TANVORO_RESULT_HOST_NOT_FOUND, "no host of this name is known; check its spelling"},
    {open_refused, TANVORO_RESULT_CONNECTION_FAILED,
     "nothing answers there; check that the print server is running, and the port"},
    {open_no_server, TANVORO_RESULT_CONNECTION_FAILED,
     "it does not answer as a print server does; check the port, and whether that expects TLS, or try again"},
    {open_certificate_refused, TANVORO_RESULT_CERT_INVALID_CERTIFICATE,
     "its certificate is not trusted, has expired, or belongs to another host name"},
    {open_no_tls, TANVORO_RESULT_CONNECTION_FAILED, "it does not speak TLS at this port"},
    {open_tls_failed, TANVORO_RESULT_CONNECTION_FAILED, "it does not agree on how to encrypt, or does not answer"},
    {open_version_refused, TANVORO_RESULT_CONNECTION_FAILED,
     "it speaks no protocol version that this program knows; the server or the program needs an update"},
    {open_denied, TANVORO_RESULT_ACCESS_DENIED, "it does not accept connections from this computer"},
    {open_system_error, TANVORO_RESULT_SYSTEM_ERROR, "this computer has no resources left for a connection"},
    {open_failed, TANVORO_RESULT_GENERAL_FAILURE, "the connection could not be opened"},
};

const Failure &find_failure(int32_t answer) noexcept {
    const Failure *found = std::ranges::find(failures, answer, &Failure::answer);
    return found != std::end(failures) ? *found : failures[1];
}

constexpr Failure login_failures[] = {
    {TANVORO_RESULT_ACCESS_DENIED, TANVORO_RESULT_ACCESS_DENIED,
     "the server refuses it; check the user name and the password"},
    {TANVORO_RESULT_FUNCTION_NOT_AVAILABLE, TANVORO_RESULT_BUSY,
     "the server's login service has not started yet; try again in a moment"},
    {7733, TANVORO_RESULT_AUTH_NOT_AVAILABLE, "the server cannot check passwords now; ask those who look after it"},
    {TANVORO_RESULT_PROTOCOL_ERROR, TANVORO_RESULT_PROTOCOL_ERROR,
     "the server's answer makes no sense; check that it is a print server"},
    {TANVORO_RESULT_CONNECTION_FAILED, TANVORO_RESULT_CONNECTION_FAILED,
     "the connection broke meanwhile; try again"},
};

void reached(const char *checkpoint) noexcept {
    trace_debug("%s...\n", checkpoint);
}

} // namespace

struct Attempt::Protocol {
    const char *name;
    Expected expected;
    bool takes_old_servers;
};

constexpr Attempt::Protocol Attempt::protocols[] = {
    {nullptr, Expected::AnyServer, false}, // the default
    {"trpc", Expected::AnyServer, true},
    {"fulltrpc", Expected::FullServer, false},
    {"fulltrpcorrqm", Expected::FullServer, false},
    {"qpl4", Expected::FullServer, false},
};

Attempt::Attempt(const ConnectRequest &request, TanvoroServerHandle &handle, TanvoroNBTicket *ticket)
    : request_(request), handle_(handle), ticket_(ticket), renews_(read_shared(handle.uid) > 0),
      time_limit_(request.timeout_seconds < 1 ? usual_limit : request.timeout_seconds),
      login_due_(request.username && *request.username) {
    prepare(server_);
}

Attempt::~Attempt() {
    tanvoro_trpc_io_disconnect(server_.uid);
    remove_handle(&server_);
}

TanvoroResult Attempt::run() noexcept {
    TanvoroResult result;
    try {
        result = connect();
    } catch (...) {
        result = result_of_exception();
    }
    trace_debug("CHECKPOINT 17 (result=%d)...\n", result);
    return result;
}

TanvoroResult Attempt::connect() {
    reached("CHECKPOINT 0");
    const Protocol *protocol = choose_protocol();
    if (!protocol) {
        tanvoro_trace("Cannot connect to %s: there is no protocol \"%s\".\n", request_.hostname, request_.protocol);
        return TANVORO_RESULT_CONNECTION_FAILED;
    }
    TanvoroResult result = open();
    if (result == TANVORO_RESULT_OK) result = check(*protocol);
    reached("CHECKPOINT 7");
    if (result == TANVORO_RESULT_OK && login_due_) result = log_in();
    if (result == TANVORO_RESULT_OK) result = introduce();
    if (result == TANVORO_RESULT_OK && request_.domain_login && !login_due_) {
        result = name_domain_user();
        domain_user_refused_ = result != TANVORO_RESULT_OK && result != TANVORO_RESULT_CONNECTION_FAILED;
    }
    return result == TANVORO_RESULT_OK ? hand_over() : result;
}

/// A renewed connection is that of the user whom the server has accepted last.
void Attempt::choose_user() {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(&handle_);
    if (extension && extension->logged_in) login_due_ = knows_auth_id_ = true;
    reached("CHECKPOINT 3");
    if (knows_auth_id_) {
        const Credentials present = handle_credentials(&handle_);
        use(present.username, present.password.c_str());
    } else {
        use(request_.username ? request_.username : "guest", request_.password ? request_.password : "");
    }
    reached("CHECKPOINT 4");
}

/// The calls of the attempt that need credentials take these.
void Attempt::use(const std::string &username, const char *password) {
    user_.username = username;
    user_.password = password ? password : "";
    server_.username = user_.username.data();
    server_.password = password ? user_.password.data() : nullptr;
}

/// Takes the suffix that asks for TLS off the protocol's name, and finds the protocol.
const Attempt::Protocol *Attempt::choose_protocol() {
    protocol_ = request_.protocol ? request_.protocol : "";
    for (const auto &[suffix, tls] : {std::pair("/sslopt", 2), std::pair("/ssl", 1)}) {
        const size_t place = protocol_.find(suffix);
        if (place == std::string::npos) continue;
        protocol_.resize(place);
        tls_ = tls;
        break;
    }
    port_ = request_.port >= 0 ? request_.port : tls_ ? tls_port : plain_port;
    if (!request_.protocol) return protocols;
    for (const Protocol &protocol : protocols)
        if (protocol.name && equal_but_case(protocol.name, protocol_)) return &protocol;
    return nullptr;
}

// ---- The connection

TanvoroResult Attempt::open() {
    int32_t version = request_.trpc_version;
    if (version > protocol_version_max) {
        tanvoro_trace("WARNING: user requested trpc version %d, but I only know about %d\n", version,
                      protocol_version_max);
        version = 0;
    }
    int32_t answer = open_transport(version);
    if (answer == open_version_refused) answer = open_transport(0);
    if (answer <= 0) {
        const Failure &failure = find_failure(answer);
        tanvoro_trace("Cannot connect to %s, port %d: %s.\n", request_.hostname, port_, failure.reason);
        return failure.result;
    }
    server_.uid = answer;
    reached("CHECKPOINT 2");
    choose_user();
    const bool done = keep_encryption();
    reached("CHECKPOINT 5");
    if (done) return TANVORO_RESULT_OK;
    tanvoro_trace("Cannot use the server %s: it does not encrypt the connection again.\n", request_.hostname);
    return TANVORO_RESULT_CONNECTION_FAILED;
}

int32_t Attempt::open_transport(int32_t version) {
    for (bool optional_failed = false;; optional_failed = true) {
        server_.protocol_version = version > 0 ? version : -1;
        const int32_t answer = tanvoro_trpc_io_initialize(request_.hostname, port_, &server_.protocol_version,
                                                          time_limit_, tls_, ticket_);
        trace_debug("CHECKPOINT 1%c (uid=%d)...\n", optional_failed ? 'b' : 'a', answer);
        // Only a server that has no TLS is spoken to without: one that failed the checks may not be the server.
        if (tls_ != 2 || (answer != open_no_tls && answer != open_refused)) return answer;
        tls_ = 0;
        if (port_ > tls_port_distance) port_ -= tls_port_distance;
    }
}

/// A renewed connection is encrypted if the one before was. Servers before version 12 expect it of every
/// connection.
bool Attempt::keep_encryption() {
    const bool old = server_.protocol_version < 12;
    server_.is_encrypted = old || (renews_ && read_shared(handle_.is_encrypted));
    if (!server_.is_encrypted) return true;
    if (!old && tell("trpc_encrypt") < 0) return false;
    return set_encrypted(server_.uid, true, time_limit_) == 0;
}

// ---- The server

TanvoroResult Attempt::check(const Protocol &protocol) {
    const bool version_named = request_.trpc_version > 0 && request_.trpc_version <= protocol_version_max;
    const bool takes_old =
        protocol.takes_old_servers || (version_named && protocol.expected == Expected::AnyServer);
    if (server_.protocol_version < oldest_version && !takes_old) {
        tanvoro_trace(
            "Cannot use the server %s: it speaks protocol version %d, and %d is the oldest that works here. "
            "The server needs an update.\n",
            request_.hostname, server_.protocol_version, oldest_version);
        return TANVORO_RESULT_CONNECTION_FAILED;
    }
    const Expected expected = protocol_ == "qpl4" ? Expected::ZolkCodebase : protocol.expected;
    server_.timeout_seconds = time_limit_;
    const bool passed = check_server(server_, expected, traits_);
    reached("CHECKPOINT 6");
    if (passed) return TANVORO_RESULT_OK;
    tanvoro_trace("Cannot use the server %s: it is still starting, or lacks something that this program needs.\n",
                  request_.hostname);
    return TANVORO_RESULT_CONNECTION_FAILED;
}

TanvoroResult Attempt::log_in() {
    reached("INIT CHECKPOINT 8");
    server_.timeout_seconds = usual_limit;
    if (!knows_auth_id_) find_auth_id();
    trace_debug("calling AUTH_verifyPassword: [%s] [********]...\n", server_.username);
    reached("INIT CHECKPOINT 9");
    TanvoroResult result = TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    if (request_.utf8) result = AUTH_verifyPasswordUTF8(&server_, server_.username, server_.password, nullptr);
    if (result == TANVORO_RESULT_FUNCTION_NOT_AVAILABLE)
        result = AUTH_verifyPassword(&server_, server_.username, server_.password, nullptr);
    reached("CHECKPOINT 10");
    if (result == TANVORO_RESULT_OK) return result;

    tanvoro_trace("AUTH_verifyPassword (%s,%s,********): returned %d\n", request_.hostname, server_.username,
                  result);
    reached("CHECKPOINT 11");
    const Failure *failure = std::ranges::find(login_failures, result, &Failure::answer);
    if (failure == std::end(login_failures)) return result;
    tanvoro_trace("Cannot log in to %s as \"%s\": %s.\n", request_.hostname, server_.username, failure->reason);
    return failure->result;
}

/// Replaces the user name by the id under which the server knows the user. A name may have a directory domain in
/// front, with "/:" between them.
void Attempt::find_auth_id() {
    const std::string &name = user_.username;
    const size_t separator = name.find("/:");
    const bool has_domain = separator != std::string::npos && separator > 0 && separator + 2 < name.size();
    const std::string domain = has_domain ? name.substr(0, separator) : std::string();
    const std::string user = has_domain ? name.substr(separator + 2) : name;
    const TanvoroAuthType kind = has_domain ? TANVORO_AUTH_TYPE_LDAP : TANVORO_AUTH_TYPE_USER;
    trace_debug("process_connection_username: calling AUTH_getAuthIDEx: typei=[ %d ]  domain_name=[ %s ]  "
                "user_id=[ %s ]\n",
                kind, domain.c_str(), user.c_str());
    Returned<char> answer;
    TanvoroAuthType type = TANVORO_AUTH_TYPE_NONE;
    const TanvoroResult result = AUTH_getAuthIDEx(&server_, user.c_str(), has_domain ? domain.c_str() : nullptr,
                                                  kind, nullptr, &answer.value, &type, nullptr);
    const char *auth_id = answer.value;
    if (result != TANVORO_RESULT_OK)
        tanvoro_trace("process_connection_username: AUTH_getAuthIDEx: result=[ %d ]\n", result);
    else if (auth_id)
        user_.username = auth_id;
    if (auth_id) trace_debug("process_connection_username: resulting_name=[ %s ]  typeo=[ %d ]\n", auth_id, type);
    server_.username = user_.username.data();
}

// ---- The program

int32_t Attempt::tell(const char *name, const char *text, bool secret) {
    return connection_call(server_, {.name = name,
                                     .request = text ? bytes_of(text) : std::span<const uint8_t>(),
                                     .timeout_seconds = time_limit_,
                                     .sealed = secret,
                                     .ticket = ticket_});
}

/// Tells the server who connects, and learns the last things about it. A server that does not know these calls is
/// none the worse for it.
TanvoroResult Attempt::introduce() {
    reached("CHECKPOINT 12");
    if (server_.protocol_version > 15) meridor_codebase_ = tell("query_meridor_codebase") == 0;
    trace_debug("detected %s based server\n", meridor_codebase_ ? "meridor" : "non-meridor");
    reached("CHECKPOINT 13");
    if (server_.protocol_version > 12) introduce_application();

    Buffer table;
    const int32_t answer = connection_call(
        server_, {.name = "trpc_get_fingerprints", .timeout_seconds = fingerprint_limit, .ticket = ticket_},
        &table);
    trace_debug("CHECKPOINT 14... (get_fingerprints r=%d)\n", answer);
    reached(answer > 0 ? "CHECKPOINT 16" : "CHECKPOINT 15");
    if (answer > 0)
        trpc_client_add_fingerprints(&server_, table.bytes());
    else
        tanvoro_trace("INIT trpc_get_fingerprints: trpc_call returns error %d\n", answer);
    return answer == call_link_lost ? TANVORO_RESULT_CONNECTION_FAILED : TANVORO_RESULT_OK;
}

void Attempt::introduce_application() {
    const char *name = request_.application_name ? request_.application_name : std::getenv("_");
    if (name) {
        const int32_t answer = tell("trpc_set_application_name", name);
        if (answer == 0)
            accepted_name_ = name;
        else
            tanvoro_trace("WARNING: trpc_set_application_name returns %d\n", answer);
    }
    if (request_.application_key) {
        const int32_t answer = tell("trpc_set_application_key", request_.application_key, true);
        if (answer == 0)
            accepted_key_ = request_.application_key;
        else
            trace_debug("WARNING: trpc_set_application_key returns %d\n", answer);
    }
    if (request_.utf8 && server_.protocol_version > 15)
        utf8_accepted_ = tell("trpc_set_utf8_connection_version", "1") == 0;
}

TanvoroResult Attempt::name_domain_user() {
    std::string auth_name;
    const TanvoroResult result = find_domain_user(server_, request_.domain_login, auth_name);
    if (result != TANVORO_RESULT_OK || server_.protocol_version <= 15) return result;
    tanvoro_print_error("trpc_set_authenticated_user %s\n", auth_name.c_str());
    const int32_t answer = tell("trpc_set_authenticated_user", auth_name.c_str());
    if (answer == call_link_lost) return TANVORO_RESULT_CONNECTION_FAILED;
    if (answer != 0) return TANVORO_RESULT_ACCESS_DENIED;
    use(auth_name, nullptr);
    domain_user_named_ = true;
    return TANVORO_RESULT_OK;
}

// ---- The program's handle

TanvoroResult Attempt::hand_over() {
    // From now on a disconnect on another thread would find a connection. One that has just looked at the handle,
    // and found none, leaves it in a moment. One that the program has forgotten is released when this connect ends.
    std::optional<HandleUse> use;
    while (!use.emplace(&handle_)) {
        if (nb_is_canceled(ticket_)) return TANVORO_RESULT_CANCELED;
        Sleep(0);
    }
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(&handle_);
    if (!extension) extension = &attach_new_extension(handle_, request_.hostname);
    describe(*extension);
    if (!renews_ || domain_user_named_)
        replace_credentials(handle_, *extension, server_.username, server_.password);
    if (!renews_) write_shared(handle_.timeout_seconds, login_due_ ? 0 : request_.timeout_seconds);
    write_shared(handle_.use_lpc, 0);
    write_shared(handle_.protocol_version, server_.protocol_version);
    write_shared(handle_.is_encrypted, server_.is_encrypted);
    write_shared(handle_.uid, server_.uid);

    extension->fubar = connection_not_made;
    try {
        tanvoro_init_packager(&handle_, extension);
    } catch (...) { // a disconnect that waits for the end of `use` would take it for a connection that stands
        if (!renews_) write_shared(handle_.uid, uid_before_connect);
        throw;
    }
    server_.uid = uid_before_connect;
    int32_t state = connection_not_made; // unless the link has broken meanwhile
    extension->fubar.compare_exchange_strong(state, connection_up);
    if (server_.protocol_version > 14 && port_ % 10000 == plain_port) tanvoro_get_server_status_event(&handle_);
    return TANVORO_RESULT_OK;
}

/// Writes down what the attempt has learned.
void Attempt::describe(TanvoroServerHandleExtension &extension) const {
    // Texts that an earlier connection has left stay, because other threads may be reading them.
    const auto fill = [](char *&place, const char *text) {
        if (!place && text) place = copy_text(text);
    };
    fill(extension.protocol, request_.protocol ? protocol_.c_str() : nullptr);
    fill(extension.application_name, accepted_name_);
    fill(extension.application_key, accepted_key_);
    if (login_due_) extension.logged_in = true;
    if (domain_user_named_) extension.domain_authenticated = 1;

    const int32_t version = server_.protocol_version;
    const bool new_job = traits_.rip_and_hold_generates_new_job && !meridor_codebase_;
    write_shared(extension.ssl_mode, tls_);
    write_shared(extension.port, port_);
    write_shared(extension.custom_impose, traits_.custom_impose || version > 13);
    write_shared(extension.rip_and_hold_generates_new_job, new_job);
    write_shared(extension.utf8_connection_accepted, utf8_accepted_);
    write_shared(extension.connect_utf8, request_.utf8 && version > 12);
    extension.initial_event_received = 0;
}

} // namespace tanvoro
