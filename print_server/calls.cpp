// What happens to one call, whichever way it came.
#include "print_server/state.h"

#include <algorithm>
#include <cstdio>

namespace tanvoro {

ScriptEntryPointer ServerState::receive(const Request &request, int32_t con_handle) {
    const std::lock_guard lock(mutex);
    if (keep_calls) {
        calls.emplace_back(request, con_handle);
        changed.notify_all();
    }
    const auto script = answers.find(request.procedure);
    if (script == answers.end()) return nullptr;
    ScriptEntryPointer entry = script->second.take();
    if (entry && entry->answer.held && con_handle != -1) ++soon_held;
    return entry;
}

namespace {

bool returns_secret(const Procedure &procedure) noexcept {
    return std::ranges::any_of(procedure.parameters, [](const Field &parameter) {
        return parameter.credential && parameter.direction != Direction::In;
    });
}

/// The version queries tell the family's version; everything else succeeds with empty outputs.
int32_t answer_by_default(Call &call) {
    if (call.procedure()->answer == Answer::None) {
        call.set("major_version", call.procedure()->family->major);
        call.set("minor_version", call.procedure()->family->minor);
    }
    return TANVORO_RESULT_OK;
}

Outcome pack(const Call &call, int32_t result) {
    auto reply = std::make_shared<Buffer>();
    if (const Procedure *procedure = call.procedure()) {
        encode_reply(*reply, *procedure, result, call.outputs());
        return {.body = std::move(reply), .sealed = returns_secret(*procedure)};
    }
    reply->append(call.reply.data(), call.reply.size());
    return {.status = result, .body = std::move(reply)};
}

} // namespace

Outcome ServerState::serve(const Request &request, int32_t con_handle, ScriptEntry *entry) {
    const ScriptedAnswer *scripted = entry ? &entry->answer : nullptr;
    if (scripted) {
        if (scripted->unknown) return {.kind = Outcome::Kind::NoSuchProcedure};
        if (scripted->silent || scripted->cut_before) return {.kind = Outcome::Kind::Nothing};
        const std::lock_guard lock(mutex);
        if (entry->reply) return {.body = entry->reply};
    }
    try {
        const Procedure *procedure = find_procedure(request.procedure);
        ArgumentBlock arguments;
        const std::span<const uint8_t> bytes = request.body.bytes();
        if (procedure && trpc_client_trpc_sscanf_with_alloc_tail(bytes, procedure->parameters, arguments) != 0)
            return {.status = codec_undecodable};
        Call call(procedure, arguments.slots(), bytes, con_handle);
        const std::optional<int32_t> result = run(call, request.procedure, scripted);
        if (!result) return {.kind = Outcome::Kind::NoSuchProcedure};
        Outcome outcome = pack(call, *result);
        if (scripted && scripted->prepared) {
            const std::lock_guard lock(mutex);
            entry->reply = outcome.body;
        }
        return outcome;
    } catch (const std::exception &error) { // a mistake of a handler
        std::fprintf(stderr, "print server, %s: %s\n", request.procedure.c_str(), error.what());
        return {.status = codec_undecodable};
    }
}

bool ServerState::has(const Procedure &procedure) const {
    return !refuses_unserved || handlers.contains(procedure.name) || procedure.answer == Answer::None ||
           Accounts::serves(procedure);
}

std::optional<int32_t> ServerState::run(Call &call, const std::string &name, const ScriptedAnswer *scripted) {
    if (scripted && scripted->result) return scripted->result;
    if (scripted && scripted->serve) return scripted->serve(call);

    std::shared_ptr<const Handler> handler;
    {
        const std::lock_guard lock(mutex);
        const auto found = handlers.find(name);
        if (found != handlers.end())
            handler = found->second;
        else if (!call.procedure() || !has(*call.procedure()))
            return std::nullopt;
    }
    const auto serve = [&](Call &call) {
        try {
            return handler ? (*handler)(call) : answer_by_default(call);
        } catch (const Refusal &refusal) {
            return refusal.result;
        }
    };
    const std::lock_guard lock(stores_mutex);
    return call.procedure() ? server.accounts.serve(call, serve) : serve(call);
}

} // namespace tanvoro
