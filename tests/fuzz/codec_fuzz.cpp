// Decodes requests, replies and records from arbitrary bytes. What can be decoded is packed again, must be readable
// then and give the same bytes once more.
#include "driver.h"
#include "sample_values.h"

#include <algorithm>
#include <cstdio>

using namespace tanvoro;

namespace {

void require(bool condition, const char *what) {
    if (condition) return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

bool equal(const Buffer &one, const Buffer &other) {
    return std::ranges::equal(one.bytes(), other.bytes());
}

void try_request(const Procedure &procedure, std::span<const uint8_t> bytes) {
    Buffer packed[2];
    for (Buffer &request : packed) {
        ArgumentBlock block;
        if (trpc_client_trpc_sscanf_with_alloc_tail(bytes, procedure.parameters, block) != 0) {
            require(&request == packed, "a request that was packed again cannot be read");
            return;
        }
        const ArgumentBlock copy = ArgumentBlock::snapshot(procedure.parameters, block.slots());
        require(trpc_client_trpc_sprintf(request, procedure.parameters, copy.slots()) == 0,
                "what a request holds cannot be packed");
        bytes = request.bytes();
    }
    require(equal(packed[0], packed[1]), "a request changes on the way");
}

void try_reply(const Procedure &procedure, std::span<const uint8_t> bytes) {
    const SampleCall call(procedure, 1, 2);
    Buffer packed[2];
    for (Buffer &reply : packed) {
        ArgumentBlock caller = call.received();
        int32_t result = 0;
        if (trpc_client_trpc_sscanf(bytes, procedure, &result, caller.slots()) != 0) {
            require(&reply == packed, "a reply that was packed again cannot be read");
            return;
        }
        encode_reply(reply, procedure, result, caller.slots());
        bytes = reply.bytes();
    }
    require(equal(packed[0], packed[1]), "a reply changes on the way");
}

void try_record(const Record &record, std::span<const uint8_t> bytes) {
    const std::unique_ptr<void, RecordDeleter> value(decode_record(bytes, record), {&record});
    if (!value) return;
    Buffer packed;
    encode_record(packed, record, value.get());
    const std::unique_ptr<void, RecordDeleter> again(decode_record(packed.bytes(), record), {&record});
    require(again != nullptr, "a record that was packed again cannot be read");
    const std::unique_ptr<void, RecordDeleter> copy(copy_record(record, value.get()), {&record});
    require(copy != nullptr, "a record cannot be copied");
}

void collect(Fields fields, std::vector<const Record *> &records) {
    for (const Field &field : fields)
        if (field.type == Type::Record && std::ranges::find(records, field.record) == records.end()) {
            records.push_back(field.record);
            collect(field.record->fields, records);
        }
}

const std::vector<const Record *> &all_records() {
    static const std::vector<const Record *> records = [] {
        std::vector<const Record *> found;
        for (const Procedure *procedure : procedures()) collect(procedure->parameters, found);
        return found;
    }();
    return records;
}

enum Kind : uint8_t { request, reply, record, kinds };

/// An input says what it is in its first three bytes: the kind, and the number of the procedure or record.
std::string input(Kind kind, size_t number, const Buffer &bytes) {
    std::string text{static_cast<char>(kind), static_cast<char>(number), static_cast<char>(number >> 8)};
    return text.append(reinterpret_cast<const char *>(bytes.data()), bytes.size());
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    if (size < 3) return 0;
    const size_t number = data[1] | data[2] << 8;
    const std::span<const uint8_t> bytes(data + 3, size - 3);
    const Procedure &procedure = *procedures()[number % procedures().size()];
    switch (data[0] % kinds) {
    case request: try_request(procedure, bytes); break;
    case reply: try_reply(procedure, bytes); break;
    default: try_record(*all_records()[number % all_records().size()], bytes);
    }
    return 0;
}

std::vector<std::string> valid_inputs() {
    std::vector<std::string> inputs;
    for (size_t i = 0; i < procedures().size(); ++i) {
        const Procedure &procedure = *procedures()[i];
        const SampleCall call(procedure, 1, 2);
        inputs.push_back(input(request, i, call.request()));
        ArgumentBlock server = call.received();
        fill_outputs(procedure, server.slots(), 500, 2);
        Buffer bytes;
        encode_reply(bytes, procedure, 0, server.slots());
        inputs.push_back(input(reply, i, bytes));
    }
    for (size_t i = 0; i < all_records().size(); ++i) {
        const Record &kind = *all_records()[i];
        const std::unique_ptr<void, RecordDeleter> value(SampleValues(1, 2, tanvoro_core_malloc).record(kind),
                                                         {&kind});
        Buffer bytes;
        encode_record(bytes, kind, value.get());
        inputs.push_back(input(record, i, bytes));
    }
    return inputs;
}
