// The functions that copy and free records for the program: a copy equals its source and is a program's own, and
// nothing is left of what was freed (the address sanitizer sees to that).
#include "sample_values.h"
#include "tables/common.h"
#include "test_calls.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <string_view>

namespace tanvoro {
namespace {

const Field *record_parameter(const ExportedCall &function, bool address) {
    const auto found = std::ranges::find_if(function.parameters, [&](const Field &parameter) {
        return parameter.type == Type::Record && (parameter.levels > 1) == address;
    });
    return found == function.parameters.end() ? nullptr : &*found;
}

bool is_called(const ExportedCall &function, std::string_view part) {
    return std::string_view(function.name).find(part) != std::string_view::npos;
}

std::string bytes_of(const Record &record, const void *value) {
    Buffer bytes;
    encode_record(bytes, record, value);
    return {bytes.bytes().begin(), bytes.bytes().end()};
}

/// Calls the function without a server handle, with the record and perhaps a place for another one.
int32_t call(const ExportedCall &function, void *record, void **copy = nullptr) {
    std::vector<Slot> arguments(function.parameters.size());
    for (size_t i = 0; i < arguments.size(); ++i)
        if (function.parameters[i].type == Type::Record)
            arguments[i] = function.parameters[i].levels > 1 ? slot(copy) : slot(record);
    return function.call(arguments.data()).i32;
}

TEST(Records, ACopyEqualsItsSourceAndIsFreedByItsOwnFunction) {
    std::map<const Record *, const ExportedCall *> frees;
    for (const ExportedCall &function : exported_calls())
        if (const Field *record = record_parameter(function, false); record && is_called(function, "_free"))
            frees[record->record] = &function;

    int copies = 0;
    for (const ExportedCall &function : exported_calls()) {
        const Field *place = record_parameter(function, true), *source = record_parameter(function, false);
        if (!place || !source || function.procedure || place->record != source->record ||
            place->record == &record_of<TanvoroAttributes>())
            continue;
        SCOPED_TRACE(function.name);
        const Record &record = *place->record;
        ASSERT_TRUE(frees.contains(&record));
        const ExportedCall &release = *frees[&record];
        void *original = SampleValues(1000, 2, tanvoro_core_malloc).record(record), *copy = nullptr;
        EXPECT_EQ(call(function, original, &copy), TANVORO_RESULT_OK);
        for (const Field &field : record.fields) {
            if (!links(record, field)) continue; // a copy is one entry of a chain
            free_record(record, load<void *>(field_place(field, original)));
            store<void *>(field_place(field, original), nullptr);
        }
        const std::string bytes = bytes_of(record, original);
        EXPECT_EQ(call(release, original), TANVORO_RESULT_OK);
        ASSERT_TRUE(copy);
        EXPECT_EQ(bytes_of(record, copy), bytes);
        EXPECT_EQ(call(release, copy), TANVORO_RESULT_OK);
        EXPECT_EQ(call(release, nullptr), TANVORO_RESULT_OK);
        call(function, nullptr, &copy); // must not follow anything
        ++copies;
    }
    EXPECT_GE(copies, 14);
}

TEST(Records, ListsAreFreedWithTheirRecords) {
    int lists = 0;
    for (const ExportedCall &function : exported_calls()) {
        if (!is_called(function, "_free") || function.procedure || function.parameters.size() < 3) continue;
        const auto list = std::ranges::find(function.parameters, Type::Record, &Field::type);
        if (list == function.parameters.end() || (list + 1)->type != Type::Int32) continue;
        SCOPED_TRACE(function.name);
        constexpr int32_t count = 3;
        std::vector<Slot> arguments(function.parameters.size());
        auto **records = static_cast<void **>(tanvoro_core_malloc(count * sizeof(void *)));
        for (int i = 0; i < count; ++i)
            records[i] = i == 1 ? nullptr : SampleValues(1000, 2, tanvoro_core_malloc).record(*list->record);
        const size_t position = list - function.parameters.begin();
        arguments[position] = list->levels == 3 ? slot(&records) : slot(records);
        arguments[position + 1] = slot(count);
        EXPECT_EQ(function.call(arguments.data()).i32, TANVORO_RESULT_OK);
        // This one leaves the list to the program.
        if (is_called(function, "ExList")) tanvoro_core_free(records);
        arguments[position] = {};
        EXPECT_EQ(function.call(arguments.data()).i32, TANVORO_RESULT_OK);
        ++lists;
    }
    EXPECT_GE(lists, 4);
}

} // namespace
} // namespace tanvoro
