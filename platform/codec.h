// The marshalling engine: packs the values of a call into bytes and unpacks them, for requests, replies, input
// snapshots and the records in messages. What it walks are the fields of a function or a record, from the last
// one to the first, so that a count is known before the arrays that it counts.
#pragma once

#include "platform/heap.h"
#include "platform/table.h"

#include <memory>
#include <optional>

namespace tanvoro {

/// Records nest at most this deep.
inline constexpr int record_depth_max = 256;

/// Failure codes of the engine, which share their range with those of a remote call (connection.h).
enum CodecFailure : int32_t {
    codec_bad_count = -88,   // a count that is negative
    codec_undecodable = -89, // bytes that do not fit the fields
};

// The client's end.

/// Packs the inputs of a call, and for each output whether the caller wants it. 0, or codec_bad_count when an
/// array's count is negative.
TANVORO_CORE_API int32_t trpc_client_trpc_sprintf(Buffer &request, Fields parameters, const Slot *arguments);

/// Unpacks a reply into the result (none for a version query) and into the caller's outputs. When the bytes do
/// not fit it writes no output, releases what it had made and answers codec_undecodable.
TANVORO_CORE_API int32_t trpc_client_trpc_sscanf(std::span<const uint8_t> reply, const Procedure &procedure,
                                                 int32_t *result, const Slot *arguments);

// The server's end, and input snapshots: arguments that the engine makes itself.

/// The arguments of a call in memory of its own: inputs as they were packed, and room for the outputs that the
/// caller wants (NULL for the others).
class TANVORO_CORE_API ArgumentBlock {
public:
    ArgumentBlock() = default;
    ArgumentBlock(ArgumentBlock &&) noexcept;
    ArgumentBlock &operator=(ArgumentBlock &&) noexcept;
    ~ArgumentBlock();

    Slot *slots() noexcept { return slots_; }
    const Slot *slots() const noexcept { return slots_; }
    Fields parameters() const noexcept { return parameters_; }

private:
    friend TANVORO_CORE_API int32_t trpc_client_trpc_sscanf_with_alloc_tail(std::span<const uint8_t>, Fields,
                                                                           ArgumentBlock &);
    void release() noexcept;

    Fields parameters_;
    Slot *slots_ = nullptr; // the slots, behind them the places of the outputs
};

/// Unpacks what trpc_client_trpc_sprintf packed. 0 or codec_undecodable.
TANVORO_CORE_API int32_t trpc_client_trpc_sscanf_with_alloc_tail(std::span<const uint8_t> request, Fields parameters,
                                                                 ArgumentBlock &block);

/// Packs a reply: the result (not for a version query) and the outputs that are wanted.
TANVORO_CORE_API void encode_reply(Buffer &reply, const Procedure &procedure, int32_t result, const Slot *arguments);

// Records.

TANVORO_CORE_API void encode_record(Buffer &bytes, const Record &record, const void *value);
/// A new record, or NULL when the bytes do not fit.
TANVORO_CORE_API void *decode_record(std::span<const uint8_t> bytes, const Record &record);

/// A deep copy; NULL for NULL and when there is no memory. The copy shares the server handle of the original,
/// unless the record owns one.
TANVORO_CORE_API void *copy_record(const Record &record, const void *value);
/// Releases the record and everything that it owns.
TANVORO_CORE_API void free_record(const Record &record, void *value) noexcept;
/// Releases what the record owns, but not the record itself, and leaves it empty.
TANVORO_CORE_API void clear_record(const Record &record, void *value) noexcept;

struct RecordDeleter {
    const Record *record;
    void operator()(void *value) const noexcept { free_record(*record, value); }
};

} // namespace tanvoro
