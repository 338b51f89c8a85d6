// The marshalling engine: what goes in at one end comes out at the other, and nothing else gets in.
#include "platform/owner.h"
#include "sample_values.h"
#include "tables/attr.h"
#include "tables/dev.h"
#include "tables/jobm.h"
#include "tables/lp.h"
#include "tables/server.h"

#include <gtest/gtest.h>

namespace tanvoro {
namespace {

// Declared ahead because it and same_records call each other: records have fields, and fields can
// hold records.
bool same(const Field &field, const void *one, const void *other, int32_t count);

// Compares field by field as the record is described, not byte by byte, since pointers differ
// between equal records. Two absent records are equal; one absent and one present are not. Lengths
// of lists are taken from the first record.
bool same_records(const Record &record, const void *one, const void *other) {
    if (!one || !other) return one == other;
    for (const Field &field : record.fields)
        if (!same(field, field_place(field, one), field_place(field, other), count_in(record, field, one)))
            return false;
    return true;
}

// Both arguments are the places where the values lie, not the values: for a text, the address of a
// char pointer. That is why pointers are loaded from them first. The count matters only for lists.
bool same(const Field &field, const void *one, const void *other, int32_t count) {
    if (field.form == Form::Value && field.type == Type::Record)
        return same_records(*field.record, load<void *>(one), load<void *>(other));
    if (field.form == Form::Value && field.type == Type::Text) {
        const char *texts[] = {load<char *>(one), load<char *>(other)};
        return texts[0] && texts[1] ? std::strcmp(texts[0], texts[1]) == 0 : texts[0] == texts[1];
    }
    // Only the id of a session is compared. Both handles must be present.
    if (field.type == Type::Session)
        return load<TanvoroSessionHandle *>(one)->session_id == load<TanvoroSessionHandle *>(other)->session_id;
    // Types listed after Session are taken as equal without a look at them. The remaining plain
    // values are compared by their bytes.
    if (field.form == Form::Value)
        return field.type > Type::Session || std::memcmp(one, other, size_of(field.type)) == 0;
    // An empty list equals an absent one, so the pointers are not looked at.
    if (count == 0) return true;
    const char *elements[] = {load<char *>(one), load<char *>(other)};
    if (!elements[0] || !elements[1]) return elements[0] == elements[1];
    const size_t size = element_size(field);
    // A copy of the description that stands for one element, so that the recursion treats each
    // element as a single value and does not take it for a list again.
    Field element = field;
    element.form = Form::Value;
    for (int32_t i = 0; i < count; ++i) {
        const void *places[] = {elements[0] + i * size, elements[1] + i * size};
        // In a Row the records lie one after another, so the place is the record itself. In an
        // Array each place holds a pointer, which same() loads.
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
        // Checks one direction: inputs skip what is Out, outputs skip what is In. InOut parameters
        // are compared both times.
        if (outputs ? parameter.direction == Direction::In : parameter.direction == Direction::Out) continue;
        const int32_t count = count_of(parameter, procedure.parameters, one);
        if (!same(parameter, place(parameter, one[i]), place(parameter, other[i]), count))
            return ::testing::AssertionFailure() << procedure.name << " " << parameter.name;
    }
    return ::testing::AssertionSuccess();
}

// Sends sample inputs to the server's side and sample outputs back, for each procedure, with empty
// lists and with lists of three.
TEST(Codec, EveryProcedureTravelsBothWays) {
    for (const Procedure *procedure : procedures())
        for (int32_t length : {0, 3}) {
            const SampleCall call(*procedure, 1000, length);
            ArgumentBlock server = call.received();
            EXPECT_TRUE(same_values(*procedure, call.slots(), server.slots(), false));

            // A different start value than for the inputs, 5000 instead of 1000, so that outputs
            // cannot pass by being left as they were.
            fill_outputs(*procedure, server.slots(), 5000, length);
            Buffer reply;
            encode_reply(reply, *procedure, -15, server.slots());
            ArgumentBlock caller = call.received();
            int32_t result = 0;
            ASSERT_EQ(trpc_client_trpc_sscanf(reply.bytes(), *procedure, &result, caller.slots()), 0)
                << procedure->name;
            // A procedure without an answer of its own leaves the result at 0, though -15 was
            // given to encode_reply.
            EXPECT_EQ(result, procedure->answer == Answer::None ? 0 : -15);
            EXPECT_TRUE(same_values(*procedure, server.slots(), caller.slots(), true));
        }
}

// What the engine expects of the declarations, so that a new one that it cannot serve is noticed here.
TEST(Codec, DeclarationsSuitTheEngine) {
    // A list names the index of its count, which must be larger than its own: job_list at 3 with
    // num_jobs at 5 is fine, 3 with 3 is not. A negative index means that there is no count. The
    // bytes written by hand in later tests have the count ahead of its list, so the later field
    // travels first.
    const auto counts_follow = [](Fields fields) {
        for (size_t i = 0; i < fields.size(); ++i)
            if (fields[i].count >= 0 && fields[i].count <= static_cast<int>(i)) return false;
        return true;
    };
    for (const Procedure *procedure : procedures()) {
        EXPECT_TRUE(counts_follow(procedure->parameters)) << procedure->name;
        for (const Field &parameter : procedure->parameters) {
            // InOut is accepted for a 32-bit number behind a pointer and for types listed after
            // Session, and for nothing else.
            const bool number = parameter.type == Type::Int32 && parameter.indirect;
            EXPECT_TRUE(parameter.direction != Direction::InOut || number || parameter.type > Type::Session)
                << procedure->name << " " << parameter.name;
            // The name is read only when the check fails, which takes a record, so a parameter
            // without one is not dereferenced.
            EXPECT_TRUE(!parameter.record || counts_follow(parameter.record->fields)) << parameter.record->name;
            // An array that is written into the caller's own memory needs a count that goes both
            // ways: the room on the way in, the number of entries on the way out.
            const bool in_callers_memory = parameter.direction == Direction::Out && !parameter.indirect;
            if (in_callers_memory && parameter.form != Form::Value) {
                EXPECT_EQ(procedure->parameters[parameter.count].direction, Direction::InOut) << procedure->name;
            }
        }
    }
}

// ---- Calls as the library makes them

/// The reply that a server gives with these outputs in place of a caller's.
Buffer reply_of(const Procedure &procedure, std::vector<Slot> outputs, int32_t result = 0) {
    // Parameters left off at the end of the list become empty slots, so a test gives outputs only
    // as far as it needs them.
    outputs.resize(procedure.parameters.size());
    Buffer reply;
    encode_reply(reply, procedure, result, outputs.data());
    return reply;
}

struct JobList : ::testing::Test {
    // session, skip, max, job_list[], attributes, num_jobs
    const Procedure &procedure = *find_procedure("JOBM_getJobListWithAttributes");
    TanvoroSessionHandle session{7, nullptr};

    Buffer reply(std::vector<const char *> ids) {
        std::vector<TanvoroAttributes> jobs(ids.size());
        std::vector<TanvoroAttributes *> addresses;
        // The addresses stay valid because the vector of jobs has its final size already.
        for (TanvoroAttributes &job : jobs) addresses.push_back(&job);
        // The identifiers are an array in the caller's memory, so their slot holds the array. The
        // attributes are an array that the library allocates, so their slot holds the address of a
        // pointer to it.
        TanvoroAttributes **attributes = addresses.data();
        int32_t count = static_cast<int32_t>(ids.size());
        return reply_of(procedure, {{}, {}, {}, slot(ids.data()), slot(&attributes), slot(&count)});
    }
};

TEST_F(JobList, IsCutToTheRoomOfTheCaller) {
    char first[TANVORO_JOB_ID_MAX], second[TANVORO_JOB_ID_MAX], third[] = "untouched";
    char *ids[] = {first, second, third};
    TanvoroAttributes **attributes = nullptr;
    // The count goes in as the room for two entries. The result starts at 1 so that a 0 afterwards
    // is known to come from the reply.
    int32_t count = 2, result = 1;
    const Slot arguments[] = {slot(&session), {}, {}, slot(ids), slot(&attributes), slot(&count), {}};
    // Four jobs arrive for two places. Both lists are cut to the same two entries, and the count
    // says 2, not 4.
    ASSERT_EQ(trpc_client_trpc_sscanf(reply({"a", "b", "c", "d"}).bytes(), procedure, &result, arguments), 0);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(count, 2);
    EXPECT_STREQ(first, "a");
    EXPECT_STREQ(second, "b");
    EXPECT_STREQ(third, "untouched");
    for (int i = 0; i < count; ++i) free_record(attributes[i]); // the others were released
    tanvoro_core_free(attributes);
}

TEST_F(JobList, IsRefusedWhenAnIdentifierIsTooLong) {
    // The terminating zero needs a place too, so an identifier may have at most TANVORO_JOB_ID_MAX
    // - 1 characters.
    const std::string fitting(TANVORO_JOB_ID_MAX - 1, 'x'), too_long(TANVORO_JOB_ID_MAX, 'x');
    char first[TANVORO_JOB_ID_MAX] = "before", second[TANVORO_JOB_ID_MAX] = "before";
    char *ids[] = {first, second};
    int32_t count = 2, result = 1;
    const Slot arguments[] = {slot(&session), {}, {}, slot(ids), {}, slot(&count), {}};
    EXPECT_EQ(trpc_client_trpc_sscanf(reply({"a", too_long.c_str()}).bytes(), procedure, &result, arguments),
              codec_undecodable);
    EXPECT_STREQ(first, "before");
    // Only the buffer whose identifier does not fit is emptied. The other buffer, the count and
    // the result keep what they had, so the same arguments can be used again below.
    EXPECT_STREQ(second, "");
    EXPECT_EQ(count, 2);
    EXPECT_EQ(result, 1);
    EXPECT_EQ(trpc_client_trpc_sscanf(reply({"a", fitting.c_str()}).bytes(), procedure, &result, arguments), 0);
    EXPECT_EQ(second, fitting);
}

TEST_F(JobList, WritesNothingUnlessAllArrived) {
    const Buffer whole = reply({"a", "b"});
    // Tries each length short of the whole reply and one byte more than it. A reply with something
    // left over is refused like one that is incomplete.
    for (size_t size = 0; size <= whole.size() + 1; ++size) {
        if (size == whole.size()) continue;
        std::vector<uint8_t> bytes(whole.data(), whole.data() + std::min(size, whole.size()));
        // Adds a zero byte when the size is one beyond the whole; for shorter sizes it changes
        // nothing.
        bytes.resize(size);
        char first[TANVORO_JOB_ID_MAX] = "before", second[TANVORO_JOB_ID_MAX] = "before";
        char *ids[] = {first, second};
        TanvoroAttributes **attributes = nullptr;
        int32_t count = 2, result = 1;
        const Slot arguments[] = {slot(&session), {}, {}, slot(ids), slot(&attributes), slot(&count), {}};
        ASSERT_EQ(trpc_client_trpc_sscanf(bytes, procedure, &result, arguments), codec_undecodable) << size;
        // Even the result, which travels at the front, must not be written before the rest has
        // proved good.
        EXPECT_TRUE(result == 1 && !attributes && first == std::string("before") &&
                    second == std::string("before"));
    }
}

// In contrast to the identifiers in a job list, this text is shortened to the buffer and the call
// succeeds.
TEST(Codec, CutsOnlyTextsThatMayBeCut) {
    const std::string text(100, 'x');
    char buffer[TANVORO_JOB_ID_MAX];
    const Procedure &job_id = *find_procedure("DL_getJobID");
    const Buffer reply = reply_of(job_id, {{}, slot(text.c_str())});
    const Slot arguments[] = {{}, slot(buffer), {}};
    int32_t result = 0;
    ASSERT_EQ(trpc_client_trpc_sscanf(reply.bytes(), job_id, &result, arguments), 0);
    EXPECT_EQ(buffer, text.substr(0, TANVORO_JOB_ID_MAX - 1));
}

TEST(Codec, OutputsThatAreNotWantedAreDropped) {
    const Procedure &features = *find_procedure("FEAT_getFeatureList"); // handle, features, values, num_features
    const SampleCall call(features, 1, 2);
    char **values = nullptr;
    // Only the values are wanted: neither the features nor the number of entries has a place to
    // go.
    const Slot arguments[] = {{}, {}, slot(&values), {}, {}};
    Buffer request;
    ASSERT_EQ(trpc_client_trpc_sprintf(request, features.parameters, arguments), 0);
    ArgumentBlock server;
    ASSERT_EQ(trpc_client_trpc_sscanf_with_alloc_tail(request.bytes(), features.parameters, server), 0);
    // The server is told which outputs the caller left out by a null slot.
    EXPECT_EQ(server.slots()[1].pointer, nullptr);
    ASSERT_NE(server.slots()[3].pointer, nullptr); // without a count there are no values

    // A server that fills in everything regardless. The caller's side has to read past what it
    // does not want and release it.
    ArgumentBlock generous = call.received();
    fill_outputs(features, generous.slots(), 1, 2);
    Buffer reply;
    encode_reply(reply, features, 0, generous.slots());
    int32_t result = 1;
    ASSERT_EQ(trpc_client_trpc_sscanf(reply.bytes(), features, &result, arguments), 0);
    // The number was not asked for, so the loop relies on the length of 2 given to the sample
    // call.
    for (int i = 0; i < 2; ++i) tanvoro_core_free(values[i]);
    tanvoro_core_free(values);
}

// The contents of the buffer can be received straight into the caller's memory, ahead of decoding.
// Then the reply holds only what comes before them, and the length it tells must match the bytes
// that have landed.
TEST(Codec, WhatHasLandedMustBeTheWholeArray) {
    const Procedure &read = *find_procedure("DL_readResult"); // session, buf, length
    char buffer[10];
    for (const int32_t told : {5, 4, 6}) {
        int32_t length = sizeof buffer, result = 1;
        const Slot arguments[] = {{}, slot(buffer), slot(&length), {}};
        const Landing landing = landing_of(read, arguments);
        Buffer reply;
        for (const int32_t number : {0, told, told}) reply.put(number); // result, length, length of buf
        // What precedes the contents is three numbers, and landing.before must agree with that.
        ASSERT_EQ(reply.size(), landing.before);
        // Five bytes are said to have landed. A told length of 4 or 6 is refused, and the caller's
        // length stays at 10.
        EXPECT_EQ(trpc_client_trpc_sscanf(reply.bytes(), read, &result, arguments, landing.room.first(5)),
                  told == 5 ? 0 : codec_undecodable)
            << told;
        EXPECT_EQ(length, told == 5 ? 5 : 10);
    }
}

TEST(Codec, ListsThatTheLibraryAllocatesAreNotCut) {
    const Procedure &strings = *find_procedure("LOCL_getStrings"); // handle, keys, values, num_keys
    const char *answers[] = {"one", "two"}, *keys[] = {"key"};
    const char **list = answers;
    int32_t count = 2, result = 1;
    const Buffer reply = reply_of(strings, {{}, {}, slot(&list), slot(&count)});
    char **values = nullptr;
    // The reply is encoded already with two entries. From here on the variable is the caller's
    // count, for one key.
    count = 1;
    const Slot arguments[] = {{}, slot(keys), slot(&values), slot(&count), {}};
    ASSERT_EQ(trpc_client_trpc_sscanf(reply.bytes(), strings, &result, arguments), 0);
    // The count that went in is no limit here, because the library makes the list as long as the
    // answer.
    ASSERT_EQ(count, 2);
    EXPECT_STREQ(values[1], "two");
    for (int i = 0; i < count; ++i) tanvoro_core_free(values[i]);
    tanvoro_core_free(values);
}

TEST(Codec, AFailureMayLeaveArraysUnmade) {
    const Procedure &features = *find_procedure("FEAT_getFeatureList");
    char **none = nullptr, **values = nullptr;
    int32_t count = 5, result = 0;
    // A failed call that claims five entries but has no arrays.
    const Buffer reply = reply_of(features, {{}, slot(&none), slot(&none), slot(&count)}, TANVORO_RESULT_BUSY);
    const Slot arguments[] = {{}, {}, slot(&values), slot(&count), {}};
    ASSERT_EQ(trpc_client_trpc_sscanf(reply.bytes(), features, &result, arguments), 0);
    EXPECT_EQ(result, TANVORO_RESULT_BUSY);
    // Set to 0, so that a caller who loops up to the count does not touch the arrays that are
    // absent.
    EXPECT_EQ(count, 0);
}

TEST(Codec, RefusesInputsThatCannotBeSent) {
    TanvoroSessionHandle session{7, nullptr};
    const char *job = "a job";
    // A null entry within a list can be sent, unlike a missing list with a count above 0.
    const char *const jobs[] = {job, nullptr};
    TanvoroAttributes circle{};
    TanvoroAttributes *inner[] = {&circle, &circle};
    // Contains itself, so encoding would go on for ever without a limit on the depth.
    circle.subattributes = inner;
    circle.num_attributes = 2;
    int32_t count = -1;
    // The rules by example: a missing array is fine with count 0 but not with 2, a negative count
    // is refused whether given directly or through a pointer, and a session or the pointer to a
    // count must be there. A missing text may be sent.
    const struct {
        const char *procedure;
        std::vector<Slot> arguments;
        int32_t answer;
    } cases[] = {
        {"JOBM_performAction", {slot(&session), slot(jobs), slot(2), slot(1), {}}, 0},
        {"JOBM_performAction", {slot(&session), {}, slot(0), slot(1), {}}, 0},
        {"JOBM_performAction", {slot(&session), {}, slot(2), slot(1), {}}, codec_null_input},
        {"JOBM_performAction", {slot(&session), slot(jobs), slot(-1), slot(1), {}}, codec_bad_count},
        {"JOBM_performAction", {{}, slot(jobs), slot(2), slot(1), {}}, codec_null_input},
        {"JOBM_getJobAttribute", {slot(&session), {}, {}, {}, {}}, 0},
        {"JOBM_getJobList", {slot(&session), {}, {}, {}, slot(&count), {}}, codec_bad_count},
        {"JOBM_getJobList", {slot(&session), {}, {}, {}, {}, {}}, codec_null_input},
        {"JOBM_setJobAttributes", {slot(&session), slot(job), slot(&circle), {}}, codec_undecodable},
    };
    for (const auto &c : cases) {
        Buffer request;
        const Procedure &procedure = *find_procedure(c.procedure);
        // The engine takes one slot per parameter without knowing how many were given, so a short
        // list would be read beyond its end.
        ASSERT_EQ(procedure.parameters.size(), c.arguments.size()) << c.procedure;
        EXPECT_EQ(trpc_client_trpc_sprintf(request, procedure.parameters, c.arguments.data()), c.answer)
            << c.procedure;
    }
}

TEST(Codec, ASnapshotHasCopiesOfTheInputsOnly) {
    char text[] = "before";
    char *texts[] = {text, nullptr};
    char *new_text = nullptr;
    TanvoroAttributes attributes{};
    TanvoroSessionHandle session{7, nullptr};
    int32_t count = 2;
    // The list named "texts" refers to the field at index 3 for its count, which holds 2 when the
    // snapshot is taken.
    const Field fields[] = {
        {.name = "session", .type = Type::Session},
        {.name = "text", .type = Type::Text},
        {.name = "texts", .type = Type::Text, .form = Form::Array, .count = 3},
        {.name = "count", .type = Type::Int32, .direction = Direction::InOut, .indirect = true},
        {.name = "released", .type = Type::Record, .kept = true, .record = &TanvoroAttributes_record},
        {.name = "state", .type = Type::Opaque},
        {.name = "output", .type = Type::Text, .direction = Direction::Out, .indirect = true, .allocated = true},
        {.name = "number", .type = Type::Int64},
    };
    const Slot arguments[] = {slot(&session),    slot(text),  slot(texts),     slot(&count),
                              slot(&attributes), slot(&text), slot(&new_text), slot(int64_t{1} << 40)};
    const ArgumentBlock block = ArgumentBlock::snapshot(fields, arguments);
    const Slot *copies = block.slots();
    // Changes the originals after the snapshot, so that the texts below can be right only if they
    // were copied.
    std::strcpy(text, "after");
    count = 0; // the copies are still released whole
    EXPECT_STREQ(argument<char *>(copies[1]), "before");
    EXPECT_STREQ(argument<char **>(copies[2])[0], "before");
    EXPECT_EQ(argument<char **>(copies[2])[1], nullptr);
    // These slots are passed on bit for bit: the session, the pointer to the count, the record
    // marked as kept, the opaque state, the output and the plain number. What they point to must
    // outlive the snapshot. The number needs more than 32 bits, which shows that the slot is kept
    // in full.
    for (int same : {0, 3, 4, 5, 6, 7}) EXPECT_EQ(copies[same].bits, arguments[same].bits) << fields[same].name;
}

// ---- Records

struct Lists {
    int32_t *first;
    int32_t *second;
    // Two counts, so that the second list can be described as governed by its own count or by that
    // of the first.
    int32_t first_count;
    int32_t second_count;
};

TEST(Records, ListsOfOneCountAreEquallyLongOrAbsent) {
    // Index 2 is first_count and index 3 is second_count. The argument chooses which of them
    // governs the second list.
    const auto described = [](int16_t count_of_second) {
        return std::array{
            Field{.type = Type::Int32, .form = Form::Array, .count = 2, .offset = offsetof(Lists, first)},
            Field{.type = Type::Int32,
                  .form = Form::Array,
                  .count = count_of_second,
                  .offset = offsetof(Lists, second)},
            Field{.type = Type::Int32, .offset = offsetof(Lists, first_count)},
            Field{.type = Type::Int32, .offset = offsetof(Lists, second_count)},
        };
    };
    const auto own = described(3), shared = described(2);
    // Encoding uses a count for each list, decoding expects one for both. That is how lists of
    // different lengths get into the bytes at all.
    const Record sent = {"Lists", sizeof(Lists), own}, expected = {"Lists", sizeof(Lists), shared};
    int32_t numbers[] = {1, 2, 3};
    const auto arrives = [&](const Lists &lists) {
        Buffer bytes;
        encode_record(bytes, sent, &lists);
        const std::unique_ptr<void, RecordDeleter> value(decode_record(bytes.bytes(), expected), {&expected});
        return value != nullptr;
    };
    EXPECT_TRUE(arrives({numbers, numbers, 3, 3}));
    // A list that is absent fits any count.
    EXPECT_TRUE(arrives({numbers, nullptr, 3, 3}));
    EXPECT_FALSE(arrives({numbers, numbers, 3, 2}));
    EXPECT_FALSE(arrives({numbers, numbers, 2, 3}));
    // An empty list is not an absent one: its length 0 contradicts the other's 3.
    EXPECT_FALSE(arrives({numbers, numbers, 0, 3}));
}

/// The bytes of an attribute list with one entry that has only a nested list.
Buffer nested(int levels) {
    constexpr uint32_t none = 0xFFFFFFFF;
    Buffer bytes;
    // Opens the levels from the outside in: a byte 1 for a record that is present, its count, then
    // the length of its nested list, whose only entry comes next.
    for (int i = 0; i < levels; ++i) {
        bytes.put<uint8_t>(1);
        bytes.put<int32_t>(1);  // num_attributes
        bytes.put<uint32_t>(1); // subattributes
    }
    // The innermost list has one entry, and it is absent. After it each level is closed with its
    // three other lists, all absent. For one level that gives 1, 1, 1, 0 and three times none.
    bytes.put<uint8_t>(0);
    for (int i = 0; i < levels; ++i)
        for (int list = 0; list < 3; ++list) bytes.put(none);
    return bytes;
}

// A chain of lists at the limit is read and written again in the same size; one level more is
// refused.
TEST(Records, NestToALimit) {
    RecordOwner<TanvoroAttributes> deepest(static_cast<TanvoroAttributes *>(
        decode_record(nested(record_depth_max).bytes(), TanvoroAttributes_record)));
    ASSERT_TRUE(deepest);
    Buffer again;
    encode_record(again, TanvoroAttributes_record, deepest.get());
    EXPECT_EQ(again.size(), nested(record_depth_max).size());
    EXPECT_EQ(decode_record(nested(record_depth_max + 1).bytes(), TanvoroAttributes_record), nullptr);
}

TEST(Records, CountsAreComparedWithTheBytesThatAreLeft) {
    // Where memory was asked for first, there would not be enough for rows of this size.
    const Field number[] = {{.type = Type::Int32}};
    // Each row claims a megabyte in memory, while its only field takes a few bytes in the message.
    // The count of 0x7FFFFFFF below would ask for about 2^51 bytes.
    const Record row{"Row", 1 << 20, number};
    const Field list[] = {
        {.type = Type::Record, .form = Form::Row, .count = 1, .offset = offsetof(Lists, first), .record = &row},
        {.type = Type::Int32, .offset = offsetof(Lists, first_count)}};
    Buffer rows;
    rows.put<uint8_t>(1);
    rows.put(0x7FFFFFFF);
    rows.put(0x7FFFFFFF);
    rows.put<int32_t>(0);
    EXPECT_EQ(decode_record(rows.bytes(), {"Rows", sizeof(Lists), list}), nullptr);

    // 3 is one more than the entries that follow. 0x10000000 pointers of 8 bytes make 2^31 bytes,
    // too many for a signed 32-bit size. 0x7FFFFFFF is the largest count, 0x80000000 is negative
    // as one, and 0xFFFFFFFF is the mark of an absent list with a count of -1.
    for (uint32_t count : {3u, 0x10000000u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu}) {
        Buffer bytes;
        bytes.put<uint8_t>(1);
        bytes.put(count);
        bytes.put(count); // subattributes, of which two follow
        // Two zero bytes, which are two absent entries.
        bytes.put<uint16_t>(0);
        EXPECT_EQ(decode_record(bytes.bytes(), TanvoroAttributes_record), nullptr) << count;
    }

    // With no list to contradict it, a count of 0 is accepted, but a negative one is refused all
    // the same.
    for (const int32_t count : {0, -1}) { // of lists that are absent
        Buffer bytes;
        bytes.put<uint8_t>(1);
        bytes.put(count);
        for (int list = 0; list < 4; ++list) bytes.put<uint32_t>(0xFFFFFFFF);
        const RecordOwner<TanvoroAttributes> read(
            static_cast<TanvoroAttributes *>(decode_record(bytes.bytes(), TanvoroAttributes_record)));
        EXPECT_EQ(read != nullptr, count == 0) << count;
    }
}

// Encoding, decoding and releasing one level of recursion per entry could exhaust the stack with
// 200000 of them. The limit on nesting does not apply to such chains.
TEST(Records, ChainsMayBeLong) {
    std::vector<TanvoroServerStatusInfo> infos(200000);
    for (size_t i = 0; i < infos.size(); ++i) {
        infos[i].int_1 = static_cast<int32_t>(i);
        infos[i].next = i + 1 < infos.size() ? &infos[i + 1] : nullptr;
    }
    Buffer bytes;
    encode_record(bytes, TanvoroServerStatusInfo_record, infos.data());
    RecordOwner<TanvoroServerStatusInfo> first(
        static_cast<TanvoroServerStatusInfo *>(decode_record(bytes.bytes(), TanvoroServerStatusInfo_record)));
    int32_t length = 0;
    // Stops at the first entry out of order, so the length is right only if all entries arrived in
    // their order.
    for (const auto *info = first.get(); info && info->int_1 == length; info = info->next) ++length;
    EXPECT_EQ(length, 200000);
    const RecordOwner<TanvoroServerStatusInfo> copy(copy_record(first->next));
    EXPECT_EQ(copy->int_1, 1);
    EXPECT_EQ(copy->next, nullptr); // a copy is one entry
}

TEST(Records, CopiesShareNothingButAServerHandle) {
    char key[] = "key";
    char *keys[] = {key, nullptr};
    uint8_t locked[] = {1, 0};
    TanvoroAttributes inner{};
    TanvoroAttributes *lists[] = {nullptr, &inner};
    // Covers an absent list (values), a list with an absent entry (keys) and a nested list whose
    // first entry is absent. The copy must keep each of these gaps.
    TanvoroAttributes attributes{keys, nullptr, locked, lists, 2};
    TanvoroServerHandle server{};
    char name[] = "name";
    TanvoroLpEvent event{};
    event.attributes = &attributes;
    event.lp_name = name;
    event.server_handle = &server;
    const RecordOwner<TanvoroLpEvent> copy(copy_record(&event));
    // Overwrites the originals, so that a copy that still pointed to them would show the new text.
    std::strcpy(key, "???");
    std::strcpy(name, "???");
    EXPECT_STREQ(copy->lp_name, "name");
    // The handle is passed on as the same pointer, so it has to outlive the copy.
    EXPECT_EQ(copy->server_handle, &server);
    EXPECT_STREQ(copy->attributes->keys[0], "key");
    EXPECT_EQ(copy->attributes->keys[1], nullptr);
    EXPECT_EQ(copy->attributes->values, nullptr);
    EXPECT_EQ(copy->attributes->locked[0], 1);
    EXPECT_EQ(copy->attributes->subattributes[0], nullptr);
    EXPECT_NE(copy->attributes->subattributes[1], &inner);

    // The lists are left out of such a copy even though the original still points to some.
    attributes.num_attributes = -3; // counts without entries are copied as they are
    const RecordOwner<TanvoroAttributes> empty(copy_record(&attributes));
    EXPECT_EQ(empty->num_attributes, -3);
    EXPECT_EQ(empty->keys, nullptr);
    EXPECT_EQ(copy_record<TanvoroAttributes>(nullptr), nullptr);
}

// Unlike a TanvoroLpEvent, the copy of a job event gets a server handle of its own, which is
// released together with it.
TEST(Records, JobEventsOwnTheirServerHandle) {
    TanvoroServerHandle server{};
    server.self = &server;
    TanvoroJobEvent event{};
    event.server_handle = &server;
    const RecordOwner<TanvoroJobEvent> copy(copy_record(&event));
    ASSERT_TRUE(copy && copy->server_handle);
    EXPECT_NE(copy->server_handle, &server);
}

} // namespace
} // namespace tanvoro
