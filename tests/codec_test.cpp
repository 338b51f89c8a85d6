// The marshalling engine: what goes in at one end comes out at the other, and nothing else gets in.
#include "sample_values.h"
#include "tables.h"

#include <gtest/gtest.h>

namespace tanvoro {
namespace {

bool same(const Field &field, const void *one, const void *other, int32_t count);

template <class T>
T load(const void *place) {
    T value;
    std::memcpy(&value, place, sizeof value);
    return value;
}

bool same_records(const Record &record, const void *one, const void *other) {
    if (!one || !other) return one == other;
    for (const Field &field : record.fields) {
        const auto at = [&](const Field &f, const void *value) {
            return static_cast<const char *>(value) + f.offset;
        };
        const int32_t count = field.count < 0 ? 0 : load<int32_t>(at(record.fields[field.count], one));
        if (!same(field, at(field, one), at(field, other), count)) return false;
    }
    return true;
}

bool same(const Field &field, const void *one, const void *other, int32_t count) {
    if (field.form == Form::Value && field.type == Type::Record)
        return same_records(*field.record, load<void *>(one), load<void *>(other));
    if (field.form == Form::Value && field.type == Type::Text) {
        const char *texts[] = {load<char *>(one), load<char *>(other)};
        return texts[0] && texts[1] ? std::strcmp(texts[0], texts[1]) == 0 : texts[0] == texts[1];
    }
    if (field.form == Form::Value)
        return field.type >= Type::Session || std::memcmp(one, other, SampleValues::size_of(field)) == 0;
    if (count == 0) return true;
    const char *elements[] = {load<char *>(one), load<char *>(other)};
    if (!elements[0] || !elements[1]) return elements[0] == elements[1];
    const size_t size = SampleValues::size_of(field);
    Field element = field;
    element.form = Form::Value;
    for (int32_t i = 0; i < count; ++i) {
        const void *places[] = {elements[0] + i * size, elements[1] + i * size};
        if (!(field.form == Form::Row ? same_records(*field.record, places[0], places[1])
                                      : same(element, places[0], places[1], 0)))
            return false;
    }
    return true;
}

::testing::AssertionResult same_values(const Procedure &procedure, const Slot *one, const Slot *other,
                                       bool outputs) {
    for (size_t i = 0; i < procedure.parameters.size(); ++i) {
        const Field &parameter = procedure.parameters[i];
        if (outputs ? parameter.direction == Direction::In : parameter.direction == Direction::Out) continue;
        if (parameter.type > Type::Session) continue;
        if (parameter.type == Type::Session) {
            if (argument<TanvoroSessionHandle *>(one[i])->session_id !=
                argument<TanvoroSessionHandle *>(other[i])->session_id)
                return ::testing::AssertionFailure() << procedure.name << " " << parameter.name;
            continue;
        }
        int32_t count = 0;
        if (parameter.count >= 0)
            count = load<int32_t>(place(procedure.parameters[parameter.count], one[parameter.count]));
        if (!same(parameter, place(parameter, one[i]), place(parameter, other[i]), count))
            return ::testing::AssertionFailure() << procedure.name << " " << parameter.name;
    }
    return ::testing::AssertionSuccess();
}

TEST(Codec, EveryProcedureTravelsBothWays) {
    for (const Procedure *procedure : procedures())
        for (int32_t length : {0, 3}) {
            const SampleCall call(*procedure, 1000, length);
            ArgumentBlock server = call.received();
            EXPECT_TRUE(same_values(*procedure, call.slots(), server.slots(), false));

            fill_outputs(*procedure, server.slots(), 5000, length);
            Buffer reply;
            encode_reply(reply, *procedure, -15, server.slots());
            ArgumentBlock caller = call.received();
            int32_t result = 0;
            ASSERT_EQ(trpc_client_trpc_sscanf(reply.bytes(), *procedure, &result, caller.slots()), 0)
                << procedure->name;
            EXPECT_EQ(result, procedure->answer == Answer::None ? 0 : -15);
            EXPECT_TRUE(same_values(*procedure, server.slots(), caller.slots(), true));
        }
}

} // namespace
} // namespace tanvoro
