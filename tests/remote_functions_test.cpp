// Every function that is the client end of a remote procedure, called as a program calls it: the server gets the
// inputs, the program gets the outputs, and each value is where the interface says.
#include "sample_values.h"
#include "test_calls.h"
#include "wire.h"

#include <algorithm>

namespace tanvoro {
namespace {

std::string text_of(const Buffer &buffer) {
    return {buffer.bytes().begin(), buffer.bytes().end()};
}

/// A program's call of an exported function, and the same call as the remote procedure sees it.
class FunctionCall {
public:
    FunctionCall(const ExportedCall &function, TanvoroServerHandle &handle)
        : function_(function), form_{.name = function.name, .parameters = function.parameters},
          memory_(SampleCall(form_, 1000, length).received()) {
        for (size_t i = 0; i < function.parameters.size(); ++i) {
            if (function.parameters[i].type == Type::Server) memory_.slots()[i] = slot(&handle);
            if (function.parameters[i].type == Type::Session && function.parameters[i].direction == Direction::In)
                argument<TanvoroSessionHandle *>(memory_.slots()[i])->server_handle = &handle;
        }
        // A procedure that takes more than the function gets the rest from the handle.
        for (const Field &parameter : function.procedure->parameters) {
            const std::string_view name = parameter.name;
            const auto same = [&](const Field &other) { return name == other.name; };
            const auto found = std::ranges::find_if(function.parameters, same);
            if (found != function.parameters.end())
                places_.push_back(found - function.parameters.begin());
            else
                places_.push_back(name == "username" ? username_ : name == "password" ? password_ : nowhere_);
        }
        user_ = {slot(handle.username), slot(handle.password), Slot{}};
    }

    /// The function's return value.
    Slot operator()() { return function_.call(memory_.slots()); }

    std::string request() const {
        Buffer request;
        EXPECT_EQ(trpc_client_trpc_sprintf(request, function_.procedure->parameters, arguments().data()), 0);
        return text_of(request);
    }
    /// The outputs that the program has, as the server would send them.
    std::string outputs() const { return reply(arguments().data()); }
    /// Outputs that the server can send.
    std::string other_outputs() const {
        ArgumentBlock block;
        const std::string inputs = request();
        const std::span bytes(reinterpret_cast<const uint8_t *>(inputs.data()), inputs.size());
        EXPECT_EQ(trpc_client_trpc_sscanf_with_alloc_tail(bytes, function_.procedure->parameters, block), 0);
        fill_outputs(*function_.procedure, block.slots(), 5000, length);
        return reply(block.slots());
    }

    static constexpr int32_t length = 3;  // of every array
    static constexpr int32_t result = 15; // not what anything returns by itself

private:
    static constexpr int username_ = -3, password_ = -2, nowhere_ = -1;

    std::vector<Slot> arguments() const {
        std::vector<Slot> slots;
        for (const int place : places_)
            slots.push_back(place >= 0 ? memory_.slots()[place] : user_[place - username_]);
        return slots;
    }
    std::string reply(const Slot *slots) const {
        Buffer reply;
        encode_reply(reply, *function_.procedure, result, slots);
        return text_of(reply);
    }

    const ExportedCall &function_;
    const Procedure form_;
    ArgumentBlock memory_;
    std::vector<int> places_; // of the procedure's parameters among the function's
    std::array<Slot, 3> user_;
};

TEST(RemoteFunctions, CarryTheirValuesBothWays) {
    Server server;
    server.accounts.add("operator", "secret");
    PlainConnection connection(server, "operator", "secret");
    int functions = 0;
    for (const ExportedCall &function : exported_calls()) {
        if (!function.remote) continue;
        const Procedure &procedure = *function.procedure;
        SCOPED_TRACE(function.name);
        FunctionCall call(function, connection.handle);
        const std::string inputs = call.request(), outputs = call.other_outputs();
        server.forget();
        server.answer(procedure.name, {.reply = outputs});
        const int32_t returned = call().i32;

        ASSERT_TRUE(server.wait_for_calls(procedure.name));
        const ReceivedCall received = std::move(server.received().at(0));
        EXPECT_EQ(text_of(*received.body), inputs);
        EXPECT_EQ(received.one_way, procedure.one_way);
        EXPECT_EQ(received.sealed, std::ranges::any_of(procedure.parameters, &Field::credential));
        ++functions;
        if (procedure.one_way) continue;
        EXPECT_EQ(returned, procedure.answer == Answer::None ? 0 : FunctionCall::result);
        EXPECT_EQ(call.outputs(), outputs);
    }
    EXPECT_GT(functions, 250);
}

} // namespace
} // namespace tanvoro
