// Clients come, ask and go.
#include "print_server/state.h"

namespace tanvoro {

int ServerState::listen(const ListenOptions &options) {
    std::unique_ptr<Listener> listener = tanvoro::listen(options);
    const int port = listener->port();
    const std::lock_guard lock(mutex);
    if (stopping) return 0;
    accepting.emplace_back([this, listener = listener.get()] { accept(*listener); });
    listeners.push_back(std::move(listener));
    return port;
}

void ServerState::accept(Listener &listener) {
    const auto welcome = [this] {
        const std::lock_guard lock(mutex);
        ++knocks;
        return welcomes.take();
    };
    while (std::unique_ptr<ServerEnd> end = listener.accept(welcome)) {
        const auto connection = std::make_shared<Connection>(std::move(end));
        const std::lock_guard lock(mutex);
        connections.push_back(connection);
        connection->thread = std::thread([this, connection] { serve(connection); });
        changed.notify_all();
    }
}

void ServerState::release_ended() {
    std::list<ConnectionPointer> ended;
    {
        const std::lock_guard lock(mutex);
        for (auto next = connections.begin(); next != connections.end();) {
            const auto here = next++;
            if ((*here)->ended) ended.splice(ended.end(), connections, here);
        }
    }
    for (const ConnectionPointer &connection : ended) connection->thread.join();
}

void ServerState::stop() {
    leave_process();
    {
        const std::lock_guard lock(mutex);
        stopping = true; // now no listener joins the others
    }
    for (const auto &listener : listeners) listener->stop();
    for (std::thread &thread : accepting) thread.join();
    std::list<ConnectionPointer> left;
    {
        const std::lock_guard lock(mutex);
        for (const ConnectionPointer &connection : connections) cut(*connection);
        left.swap(connections);
    }
    for (const ConnectionPointer &connection : left) connection->thread.join();
    agenda.stop();
}

void ServerState::serve(const ConnectionPointer &connection) {
    Request request;
    while (connection->end->receive(request)) {
        if (!connection->greeted) {
            const std::lock_guard lock(mutex);
            connection->greeted = true;
        }
        serve(connection, request);
    }
    connection->end->cut();
    const std::lock_guard lock(mutex);
    connection->ended = true;
    changed.notify_all();
    // At once, not when the next client comes: without free descriptors none can.
    agenda.add(Milliseconds(0), [this] { release_ended(); });
}

void ServerState::serve(const ConnectionPointer &connection, const Request &request) {
    if (request.kind == Request::Kind::Call) return answer(connection, request);

    const std::lock_guard lock(mutex);
    if (request.kind == Request::Kind::Interest) {
        if (request.wanted)
            connection->interests.insert(request.code);
        else
            connection->interests.erase(request.code);
    } else {
        const int32_t con_handle = connection->end->con_handle();
        for (ReceivedCall &call : calls)
            if (call.con_handle == con_handle && call.id == request.id) call.canceled = true;
    }
    changed.notify_all();
}

void ServerState::cut(Connection &connection) noexcept {
    connection.cut = true;
    connection.end->cut();
    changed.notify_all();
}

ConnectionPointer ServerState::find(int32_t con_handle) const {
    for (const ConnectionPointer &connection : connections)
        if (connection->greeted && !connection->ended && connection->end->con_handle() == con_handle)
            return connection;
    return nullptr;
}

void ServerState::post(const ConnectionPointer &connection, const Message &message) {
    agenda.add(Milliseconds(0), [connection, message] {
        TanvoroConMessage out;
        out.code = message.code;
        out.arg1 = message.arg1;
        out.arg2 = message.arg2;
        out.arg3 = message.arg3;
        out.data_length = static_cast<int32_t>(message.data.size());
        out.data = message.data.data();
        connection->end->message(out);
    });
}

namespace {

/// Sends what a call is answered with, and does to the link what the script says.
void deliver(ServerEnd &end, uint32_t id, const Outcome &outcome, const ScriptedAnswer &scripted) {
    if (outcome.kind == Outcome::Kind::NoSuchProcedure)
        end.refuse_procedure(id);
    else if (outcome.kind == Outcome::Kind::Reply)
        end.reply(id, outcome.status, outcome.body ? outcome.body->bytes() : std::span<const uint8_t>(),
                  outcome.sealed);
    if (scripted.cut_before || scripted.cut_after) end.cut();
}

} // namespace

void ServerState::answer(const ConnectionPointer &connection, const Request &request) {
    static const ScriptedAnswer usual;
    const int32_t con_handle = connection->end->con_handle();
    const ScriptEntryPointer entry = receive(request, con_handle);
    const ScriptedAnswer &scripted = entry ? entry->answer : usual;
    for (const ScriptedAnswer::Progress &progress : scripted.progress)
        connection->end->progress(request.id, progress.percent, progress.count_increment);

    Outcome outcome = serve(request, con_handle, entry.get());
    if (request.one_way) {
        if (outcome.kind == Outcome::Kind::NoSuchProcedure) connection->end->refuse_one_way(request.procedure);
        outcome.kind = Outcome::Kind::Nothing;
    }
    if (!scripted.held && scripted.delay.count() == 0) {
        deliver(*connection->end, request.id, outcome, scripted);
    } else {
        const auto later = [connection, id = request.id, outcome = std::move(outcome), entry] {
            deliver(*connection->end, id, outcome, entry->answer);
        };
        const std::lock_guard lock(mutex);
        if (scripted.held) {
            held.push_back({request.procedure, later});
            --soon_held;
            changed.notify_all();
        } else {
            agenda.add(scripted.delay, later);
        }
    }
    if (scripted.deaf) {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return connection->cut; });
    }
}

} // namespace tanvoro
