// The calls of the connection itself, which the interface does not declare.
#include "print_server/state.h"

#include "platform/message.h"

#include <cstring>
#include <filesystem>
#include <system_error>

namespace tanvoro {

namespace {

// Statuses of the server that are no failures.
constexpr int32_t services_ready = -7246;
constexpr int32_t thread_dedicated = -7248;

Message status(bool asleep) {
    return {.code = message_server_sleeps, .arg2 = asleep ? 1 : 2};
}

} // namespace

PrivateFolder::PrivateFolder() : path(std::filesystem::temp_directory_path() / "print_server.XXXXXX") {
    if (!::mkdtemp(path.data())) throw std::system_error(errno, std::generic_category(), path);
}

PrivateFolder::~PrivateFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

void ServerState::add_own_calls() {
    const auto accept = [](Call &) { return 0; };
    for (const char *name : {"trpc_ping", "trpc_set_application_name", "trpc_set_application_key",
                             "trpc_set_utf8_connection_version", "trpc_set_authenticated_user"})
        server.serve(name, accept);
    server.serve("are_all_services_ready", [](Call &) { return services_ready; });
    server.serve("trpc_dedicated_thread", [](Call &) { return thread_dedicated; });

    for (const bool encrypted : {true, false})
        server.serve(encrypted ? "trpc_encrypt" : "trpc_unencrypt", [this, encrypted](Call &call) {
            const std::lock_guard lock(mutex);
            if (const ConnectionPointer connection = find(call.con_handle()))
                connection->end->set_encrypted(encrypted);
            return 0;
        });

    server.serve("trpc_use_pipe2", [this](Call &call) {
        if (!pipe_folder) {
            pipe_folder.emplace();
            listen({.pipe = pipe_folder->path + "/pipe"});
        }
        call.reply = pipe_folder->path + "/pipe";
        return 0;
    });

    server.serve("trpc_get_fingerprints", [this](Call &call) {
        const std::lock_guard lock(mutex);
        for (const Procedure *procedure : procedures()) {
            const auto other = fingerprints.find(procedure->name);
            const bool usual = other == fingerprints.end();
            if (!has(*procedure) || (!usual && other->second.empty())) continue;
            call.reply += procedure->name;
            for (const std::string text : {procedure->first_fingerprint, procedure->second_fingerprint})
                call.reply += ' ' + (usual ? text : other->second);
            call.reply += '\n';
        }
        return 0;
    });

    server.serve("get_server_status_event", [this](Call &call) {
        const std::lock_guard lock(mutex);
        const ConnectionPointer connection = find(call.con_handle());
        if (!connection) return 0;
        connection->interests.insert(message_server_sleeps);
        post(connection, status(asleep));
        return 0;
    });
    server.serve("CON_report_event", [this](Call &call) -> int32_t {
        int32_t words[5]; // the con handle, and those of the message
        if (call.body().size() < sizeof words) return codec_undecodable;
        std::memcpy(words, call.body().data(), sizeof words);
        const auto data = call.body().subspan(sizeof words);
        server.broadcast({.code = words[1],
                          .arg1 = words[2],
                          .arg2 = words[3],
                          .arg3 = words[4],
                          .data = std::string(data.begin(), data.end())});
        return 0;
    });
}

void Server::sleep(bool asleep) {
    {
        const std::lock_guard lock(state_->mutex);
        state_->asleep = asleep;
    }
    broadcast(status(asleep));
}

} // namespace tanvoro
