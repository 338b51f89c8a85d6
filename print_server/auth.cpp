#include "print_server/server.h"

#include <algorithm>

namespace tanvoro {

namespace {

const Field *session_of(const Procedure &procedure) noexcept {
    for (const Field &parameter : procedure.parameters)
        if (parameter.type == Type::Session) return &parameter;
    return nullptr;
}

bool takes_password(const Procedure &procedure) noexcept {
    return std::ranges::any_of(procedure.parameters,
                               [](const Field &p) { return std::string_view(p.name) == "password"; });
}

bool closes_session(std::string_view procedure) noexcept {
    return procedure.ends_with("_closeSession") || procedure == "AUTH_logout" || procedure == "DL_cancel";
}

} // namespace

Accounts::Accounts(Server &server) : items(server), server_(server) {
    for (const char *name : {"AUTH_verifyPassword", "AUTH_verifyPasswordUTF8"})
        server.serve(name, [this](Call &call) {
            if (!log_in(call)) throw Refusal{TANVORO_RESULT_ACCESS_DENIED};
        });
    server.serve("AUTH_validateUser", [this](Call &call) {
        if (!items.password(call.text("username"))) throw Refusal{TANVORO_RESULT_ACCESS_DENIED};
    });
    // Only to the user whose password it is.
    server.serve("AUTH_getPassword", [this](Call &call) {
        const std::string user = call.text("username");
        const auto password = items.password(user);
        if (!password || server_.user_of(call.con_handle()) != user) throw Refusal{TANVORO_RESULT_ACCESS_DENIED};
        call.set("password", *password);
    });
}

void Accounts::add(const std::string &user, const std::string &password) {
    items.set_password(user, password);
}

void Accounts::remove(const std::string &user) {
    items.remove({TANVORO_AUTH_TYPE_USER, user});
}

bool Accounts::verify(const std::string &user, const std::string &password) const {
    return items.password(user.empty() ? "guest" : user) == password;
}

/// The connection is the user's from now on.
bool Accounts::log_in(const Call &call) {
    const bool verified = verify(call.text("username"), call.text("password"));
    if (verified) server_.set_user(call.con_handle(), call.text("username"));
    return verified;
}

int Accounts::sessions(const std::string &family) const {
    const auto lock = server_.lock();
    return static_cast<int>(std::ranges::count_if(
        sessions_, [&](const auto &entry) { return family.empty() || entry.second.family == family; }));
}

bool Accounts::has_client(int32_t session) const {
    const auto lock = server_.lock();
    const auto found = sessions_.find(session);
    return found != sessions_.end() && server_.is_connected(found->second.con_handle);
}

bool Accounts::serves(const Procedure &procedure) noexcept {
    const Field *session = session_of(procedure);
    return session && (session->direction == Direction::Out || closes_session(procedure.name));
}

int32_t Accounts::serve(Call &call, const Handler &handler) {
    const Procedure &procedure = *call.procedure();
    const Field *parameter = session_of(procedure);
    if (!parameter) return handler(call);
    if (parameter->direction == Direction::Out) return open_session(call, *parameter, handler);

    const auto session = sessions_.find(static_cast<int32_t>(call.number(parameter->name)));
    if (session == sessions_.end() || session->second.family != procedure.family->name)
        return TANVORO_RESULT_INVALID_HANDLE;
    session->second.con_handle = call.con_handle();
    const int32_t result = handler(call);
    if (result == TANVORO_RESULT_OK && closes_session(procedure.name)) sessions_.erase(session);
    return result;
}

int32_t Accounts::open_session(Call &call, const Field &session, const Handler &handler) {
    if (takes_password(*call.procedure()) && !log_in(call)) return TANVORO_RESULT_ACCESS_DENIED;
    const int32_t id = ++last_session_;
    sessions_[id] = {call.procedure()->family->name, call.con_handle()};
    call.set(session.name, id);
    const int32_t result = handler(call);
    if (result != TANVORO_RESULT_OK) sessions_.erase(id);
    return result;
}

} // namespace tanvoro
