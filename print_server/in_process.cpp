// Calls from the library in the same process: they take the way of all others, without a wire.
#include "platform/connection.h"
#include "print_server/state.h"

#include <shared_mutex>
#include <stdexcept>

namespace tanvoro {

namespace {

std::shared_mutex door; // shared by the calls that are inside
ServerState *resident = nullptr;

int32_t visit(const Procedure &procedure, const Slot *arguments) {
    const std::shared_lock lock(door);
    return resident ? resident->serve_in_process(procedure, arguments) : TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
}

int32_t answer_self_test(const Procedure &, const Slot *arguments) {
    *argument<char **>(arguments[0]) = tanvoro_core_strdup(lpc_self_test_answer);
    return TANVORO_RESULT_OK;
}

void offer(InProcessFunction calls, InProcessFunction self_test) {
    for (const Procedure *procedure : procedures())
        trpc_lpc_register((std::string("trpc_actual_") + procedure->name).c_str(), calls);
    trpc_lpc_register("trpc_server_lpc_test", self_test);
}

} // namespace

void ServerState::join_process() {
    const std::lock_guard lock(door);
    if (resident && resident != this) throw std::logic_error("another server serves this process");
    resident = this;
    offer(visit, answer_self_test);
}

void ServerState::leave_process() {
    const std::lock_guard lock(door);
    if (resident != this) return;
    resident = nullptr;
    offer(nullptr, nullptr);
}

int32_t ServerState::serve_in_process(const Procedure &procedure, const Slot *arguments) {
    Request request;
    request.procedure = procedure.name;
    const int32_t failure = trpc_client_trpc_sprintf(request.body, procedure.parameters, arguments);
    if (failure != 0)
        return failure == codec_null_input ? TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL : TANVORO_RESULT_BAD_PARAM;
    const ScriptEntryPointer entry = receive(request, -1);
    const Outcome outcome = serve(request, -1, entry.get());
    if (outcome.kind != Outcome::Kind::Reply) return TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;

    int32_t result = TANVORO_RESULT_OK;
    const bool understood =
        outcome.status == 0 && trpc_client_trpc_sscanf(outcome.body->bytes(), procedure, &result, arguments) == 0;
    return understood ? result : TANVORO_RESULT_PROTOCOL_ERROR;
}

} // namespace tanvoro
