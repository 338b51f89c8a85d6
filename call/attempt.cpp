// The remote call behind the frame.
#include "call/attempt.h"

#include "platform/connection.h"
#include "platform/ticket.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace tanvoro {

namespace {

Outcome failed(TanvoroResult result) noexcept {
    return {slot(result), false};
}

Outcome returned(TanvoroResult result) noexcept {
    return {slot(result), result == TANVORO_RESULT_OK};
}

thread_local LimitedCalls *limited_calls = nullptr;

/// The request is a copy of everything that the caller sends, secrets included.
struct Request : Buffer {
    const bool secret;
    explicit Request(bool secret) noexcept : secret(secret) {
        if (secret) keep_secret();
    }
};

/// A server gives a secret only to a call that came sealed.
bool exchanges_secret(Fields parameters) noexcept {
    return std::ranges::any_of(parameters, &Field::credential);
}

bool closes_session(const Procedure &procedure) noexcept {
    const std::string_view name(procedure.name);
    return name.ends_with("_closeSession") || name == "AUTH_logout";
}

/// A session that a call opens belongs to the call's connection as soon as the server has answered. Until it is
/// closed, its record can be read.
void bind_session(const Procedure &procedure, const Slot *arguments, TanvoroServerHandle *server) noexcept {
    const Fields parameters = procedure.parameters;
    for (size_t i = 0; i < parameters.size(); i++) {
        auto *session = argument<TanvoroSessionHandle *>(arguments[i]);
        if (parameters[i].type != Type::Session || !session) continue;
        if (parameters[i].direction == Direction::Out) session->server_handle = server;
        if (closes_session(procedure))
            forget_record(session);
        else
            remember_record(session);
    }
}

/// Calls the server's own implementation, for a handle whose server lives in this process.
Outcome call_in_process(const Procedure &procedure, const Slot *arguments) {
    const InProcessFunction implementation =
        trpc_lpc_lookup((std::string("trpc_actual_") + procedure.name).c_str());
    return implementation ? returned(implementation(procedure, arguments))
                          : failed(TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
}

/// The fingerprint that goes out with a call; NULL when the server has another version of the procedure. The
/// version queries work with every server.
const char *fingerprint_for(const TanvoroServerHandle *server, const Procedure &procedure) noexcept {
    const int32_t same = procedure.answer == Answer::None ? -1 : trpc_client_fingerprint_lookup(server, procedure);
    return same == 0 ? nullptr : same == 1 ? "match" : procedure.second_fingerprint;
}

/// Whether the answer names something new to somebody: to a caller who gives no place for that, it does not.
bool names_something(const Procedure &procedure, const Slot *arguments) noexcept {
    if (!procedure.names) return false;
    for (size_t i = 0; i < procedure.parameters.size(); i++)
        if (procedure.parameters[i].direction == Direction::Out && arguments[i].pointer) return true;
    return false;
}

/// A call's request, or the result with which the call ends without one.
struct Question {
    Request request;
    LeftOut left_out;
    const char *fingerprint;
    const bool names;
    int32_t result = TANVORO_RESULT_OK;

    Question(const Procedure &procedure, const TanvoroServerHandle *server, const Slot *arguments)
        : request(exchanges_secret(procedure.parameters)), fingerprint(fingerprint_for(server, procedure)),
          names(names_something(procedure, arguments)) {
        if (!fingerprint)
            result = TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE;
        else if (const int32_t code = trpc_client_trpc_sprintf(request, procedure.parameters, arguments, &left_out))
            result = tanvoro_client_trpc_map_return_codes(code);
    }

    RemoteCall call(const Procedure &procedure, const TanvoroServerHandle *server, TanvoroNBTicket *ticket) const {
        const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server);
        return {.name = procedure.name,
                .request = request.bytes(),
                .left_out = left_out,
                .major = procedure.family->major,
                .minor = procedure.family->minor,
                .idle_timeout_seconds = extension ? extension->idle_timeout_secs.load() : 0,
                .one_way = procedure.one_way,
                .sealed = request.secret,
                .names = names,
                .fingerprint = fingerprint,
                .ticket = ticket};
    }
};

Outcome call_remote(const Function &function, const Slot *arguments) {
    const Procedure &procedure = *function.procedure;
    TanvoroServerHandle *server = server_of(function, arguments);
    if (!server) return failed(TANVORO_RESULT_INVALID_HANDLE);
    TanvoroNBTicket *ticket = ticket_of(function, arguments);
    if (function.exported && !ticket && read_shared(server->use_lpc)) {
        server_has_answered();
        return call_in_process(procedure, arguments);
    }
    const Question question(procedure, server, arguments);
    if (question.result != TANVORO_RESULT_OK) return failed(question.result);
    RemoteCall call = question.call(procedure, server, ticket);
    // Canceled work still tidies up, with calls that its cancel does not end.
    call.timeout_seconds = nb_is_canceled(nullptr) ? tidying_limit(server) : LimitedCalls::time_limit(server);
    call.sent = LimitedCalls::place_for_sent();
    call.landing = landing_of(procedure, arguments);
    size_t landed = 0;
    call.landed = &landed;
    if (function.once) do_not_repeat();
    if (function.sent_once) do_not_send_again();
    Buffer reply;
    const int32_t status = trpc_call(read_shared(server->uid), call, reply);
    if (status >= 0) server_has_answered();
    return end_attempt(function, arguments, server, status, reply, call.landing.room.first(landed));
}

/// Makes the remote call behind a function that has another name or leaves out the user name and password, which
/// are the handle's.
Outcome call_with_credentials(const Function &function, const Slot *arguments) {
    TanvoroServerHandle *server = server_of(function, arguments);
    if (!server) return failed(TANVORO_RESULT_INVALID_HANDLE);
    for (size_t i = 0; i < function.parameters.size(); i++) // nobody could close the session
        if (function.parameters[i].type == Type::Session && !arguments[i].pointer)
            return failed(TANVORO_RESULT_INVALID_HANDLE);
    const Credentials credentials = handle_credentials(server);
    std::vector<Slot> block;
    for (int i = 0; i < static_cast<int>(function.parameters.size()); i++) {
        if (i == function.credentials)
            for (const std::string *text : {&credentials.username, &credentials.password})
                block.push_back(slot(text->c_str()));
        block.push_back(arguments[i]);
    }
    block.back() = {}; // the call gets a ticket of its own, which belongs to this one
    return returned(argument<TanvoroResult>(call(*function.credentialed, block.data())));
}

} // namespace

LimitedCalls::LimitedCalls(int32_t seconds) noexcept
    : outer_(std::exchange(limited_calls, this)), seconds_(seconds) {}

LimitedCalls::~LimitedCalls() {
    limited_calls = outer_;
}

int32_t LimitedCalls::time_limit(const TanvoroServerHandle *server) noexcept {
    return limited_calls ? limited_calls->seconds_ : read_shared(server->timeout_seconds);
}

bool *LimitedCalls::place_for_sent() noexcept {
    return limited_calls ? &limited_calls->sent_ : nullptr;
}

TanvoroServerHandle *server_of(const Function &function, const Slot *arguments) noexcept {
    if (function.parameters.empty()) return nullptr;
    const Slot &place = arguments[function.connection];
    switch (function.parameters[function.connection].type) {
    case Type::Server: return argument<TanvoroServerHandle *>(place);
    case Type::Session: {
        const auto *session = argument<const TanvoroSessionHandle *>(place);
        return session ? session->server_handle : nullptr;
    }
    default: return nullptr;
    }
}

int32_t begin_attempt(const Function &function, const Slot *arguments, StartedCall &started) {
    const Procedure &procedure = *function.procedure;
    TanvoroServerHandle *server = server_of(function, arguments);
    if (!server) return TANVORO_RESULT_INVALID_HANDLE;
    const Question question(procedure, server, arguments);
    if (question.result != TANVORO_RESULT_OK) return question.result;
    RemoteCall call = question.call(procedure, server, ticket_of(function, arguments));
    call.timeout_seconds = read_shared(server->timeout_seconds);
    const int32_t status = trpc_start_call(read_shared(server->uid), call, started);
    return status < 0 ? tanvoro_client_trpc_map_return_codes(status) : status;
}

Outcome end_attempt(const Function &function, const Slot *arguments, TanvoroServerHandle *server, int32_t status,
                    Buffer &reply, std::span<const uint8_t> landed) {
    const Procedure &procedure = *function.procedure;
    if (exchanges_secret(procedure.parameters)) reply.keep_secret();
    int32_t result = TANVORO_RESULT_OK;
    if (status >= 0) bind_session(procedure, arguments, server);
    if (status >= 0 && !procedure.one_way)
        status = trpc_client_trpc_sscanf(reply.bytes(), procedure, &result, arguments, landed);
    if (status < 0) return failed(tanvoro_client_trpc_map_return_codes(status));
    if (result == TANVORO_RESULT_PENDING) result = TANVORO_RESULT_PROTOCOL_ERROR; // who waits would wait for ever
    return {slot(result), true};
}

Outcome attempt(const Function &function, const Slot *arguments) {
    if (function.credentialed) return call_with_credentials(function, arguments);
    if (!function.body) return call_remote(function, arguments);
    const Slot value = function.body(arguments);
    return {value, function.returns != Returns::Result || value.i32 == TANVORO_RESULT_OK};
}

Slot run(const Function &function, const Slot *arguments) {
    const HandleUse use(server_of(function, arguments)); // no ticket tells a disconnect of this call
    return attempt(function, arguments).value;
}

} // namespace tanvoro
