#include "print_server/state.h"

#include <algorithm>

namespace tanvoro {

Server::Server(const ListenOptions &options)
    : state_(std::make_unique<ServerState>(*this)), accounts(add<Accounts>()), features(add<Features>()) {
    state_->add_own_calls();
    state_->listen(options);
}

Server::~Server() {
    state_->stop();
}

int Server::listen(const ListenOptions &options) {
    return state_->listen(options);
}

int Server::port() const noexcept {
    const std::lock_guard lock(state_->mutex);
    return state_->listeners.front()->port();
}

void Server::serve_in_process() {
    state_->join_process();
}

// ---- The script

void Server::answer(const std::string &procedure, ScriptedAnswer answer) {
    auto entry = std::make_shared<ScriptEntry>();
    if (answer.reply) {
        auto bytes = std::make_shared<Buffer>();
        bytes->append(answer.reply->data(), answer.reply->size());
        entry->reply = std::move(bytes);
    }
    const int times = answer.times;
    entry->answer = std::move(answer);
    const std::lock_guard lock(state_->mutex);
    state_->answers[procedure].add(std::move(entry), times);
}

int Server::release(const std::string &procedure) {
    std::vector<HeldAnswer> released;
    {
        // Whoever has seen a call come expects that its answer can be released.
        std::unique_lock lock(state_->mutex);
        state_->changed.wait(lock, [this] { return state_->soon_held == 0; });
        for (HeldAnswer &answer : std::exchange(state_->held, {})) {
            const bool goes = procedure.empty() || answer.procedure == procedure;
            (goes ? released : state_->held).push_back(std::move(answer));
        }
    }
    for (const HeldAnswer &answer : released) answer.send();
    return static_cast<int>(released.size());
}

void Server::welcome(const Welcome &welcome, int times) {
    const std::lock_guard lock(state_->mutex);
    state_->welcomes.add(welcome, times);
}

void Server::fingerprint(const std::string &procedure, const std::string &fingerprint) {
    const std::lock_guard lock(state_->mutex);
    state_->fingerprints[procedure] = fingerprint;
}

void Server::refuse_unserved() {
    const std::lock_guard lock(state_->mutex);
    state_->refuses_unserved = true;
}

void Server::cut() {
    const std::lock_guard lock(state_->mutex);
    for (const ConnectionPointer &connection : state_->connections) state_->cut(*connection);
}

// ---- Messages

int Server::broadcast(const Message &message) {
    const std::lock_guard lock(state_->mutex);
    int receivers = 0;
    for (const ConnectionPointer &connection : state_->connections) {
        if (!connection->wants(message.code)) continue;
        state_->post(connection, message);
        ++receivers;
    }
    return receivers;
}

void Server::send(int32_t con_handle, const Message &message) {
    const std::lock_guard lock(state_->mutex);
    if (const ConnectionPointer connection = state_->find(con_handle)) state_->post(connection, message);
}

// ---- What happened

ReceivedCall::ReceivedCall(const Request &request, int32_t con_handle)
    : Arguments(nullptr, nullptr), name(request.procedure), fingerprint(request.fingerprint),
      con_handle(con_handle), id(request.id), one_way(request.one_way), sealed(request.sealed) {
    auto bytes = std::make_shared<Buffer>();
    bytes->append(request.body.data(), request.body.size());
    body = std::move(bytes);
}

void ReceivedCall::unpack() {
    const Procedure *procedure = find_procedure(name);
    if (!procedure) return;
    auto block = std::make_shared<ArgumentBlock>();
    if (trpc_client_trpc_sscanf_with_alloc_tail(body->bytes(), procedure->parameters, *block) != 0) return;
    procedure_ = procedure;
    inputs_ = block->slots();
    block_ = std::move(block);
}

std::vector<ReceivedCall> Server::received(const std::string &procedure) const {
    std::vector<ReceivedCall> result;
    {
        const std::lock_guard lock(state_->mutex);
        std::ranges::copy_if(state_->calls, std::back_inserter(result),
                             [&](const ReceivedCall &call) { return procedure.empty() || call.name == procedure; });
    }
    for (ReceivedCall &call : result) call.unpack();
    return result;
}

void Server::forget() {
    const std::lock_guard lock(state_->mutex);
    state_->calls.clear();
}

void Server::keep_calls(bool keep) {
    const std::lock_guard lock(state_->mutex);
    state_->keep_calls = keep;
}

int Server::knocks() const {
    const std::lock_guard lock(state_->mutex);
    return state_->knocks;
}

bool Server::wait_for_calls(const std::string &procedure, int count) const {
    return state_->wait([&] { return std::ranges::count(state_->calls, procedure, &ReceivedCall::name) >= count; });
}

bool Server::wait_for_connections(int count) const {
    return state_->wait(
        [&] { return std::ranges::count(state_->connections, false, &Connection::ended) == count; });
}

bool Server::wait_for_interest(int32_t code, int connections) const {
    return state_->wait([&] {
        return std::ranges::count_if(state_->connections, [&](const auto &connection) {
                   return connection->wants(code);
               }) >= connections;
    });
}

// ---- For stores

void Server::serve(const std::string &procedure, Handler handler) {
    const std::lock_guard lock(state_->mutex);
    state_->handlers[procedure] = std::make_shared<const Handler>(std::move(handler));
}

bool Server::is_connected(int32_t con_handle) const {
    const std::lock_guard lock(state_->mutex);
    return con_handle == -1 || state_->find(con_handle);
}

std::string Server::user_of(int32_t con_handle) const {
    const std::lock_guard lock(state_->mutex);
    const ConnectionPointer connection = state_->find(con_handle);
    return connection ? connection->user : "";
}

void Server::set_user(int32_t con_handle, const std::string &user) {
    const std::lock_guard lock(state_->mutex);
    if (const ConnectionPointer connection = state_->find(con_handle)) connection->user = user;
}

std::unique_lock<std::recursive_mutex> Server::lock() const {
    return std::unique_lock(state_->stores_mutex);
}

void Server::after(Milliseconds time, std::function<void()> work) {
    state_->agenda.add(time, [this, work = std::move(work)] {
        const auto lock = this->lock();
        try {
            work();
        } catch (const Refusal &) { // such as for a job that has gone meanwhile: there is nobody to tell
        }
    });
}

void Server::own(std::shared_ptr<void> store) {
    const std::lock_guard lock(state_->mutex);
    state_->stores.push_back(std::move(store));
}

} // namespace tanvoro
