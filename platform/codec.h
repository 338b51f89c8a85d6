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
    codec_null_input = -41,  // TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL, which is also the call's result
    codec_bad_count = -88,   // a count that is negative
    codec_undecodable = -89, // bytes that do not fit the fields, or records that nest too deep
};

// A text, a record, an array or an entry of an array that is NULL at one end is NULL at the other. An array has as
// many elements as its count says; only inside a record may it be absent whatever the count. Running out of memory
// throws std::bad_alloc, and what had been made is released.

// The client's end.

/// A large array that packed bytes leave out, because it can be sent from where it lies.
struct LeftOut {
    size_t place = 0; // where it belongs among them
    std::span<const uint8_t> bytes = {};
};

/// Packs the inputs of a call, and for each output whether the caller wants it. 0; codec_bad_count when a count is
/// negative; codec_null_input when an array with a positive count, a count that is also an output, or a session is
/// missing; codec_undecodable when records nest deeper than the other end takes. The first large array is left out
/// if there is a place to say so.
TANVORO_CORE_API int32_t trpc_client_trpc_sprintf(Buffer &request, Fields parameters, const Slot *arguments,
                                                  LeftOut *left_out = nullptr);

/// Unpacks a reply into the result (none for a version query) and into the caller's outputs; outputs that are NULL
/// are dropped. Arrays in the caller's memory are cut to the count that was passed in, and the count that is stored
/// is that of the elements stored. When the bytes do not fit it writes no output, releases what it had made and
/// answers codec_undecodable; so it does for a text that is too long for the caller's buffer and may not be cut,
/// which leaves an empty text there.
TANVORO_CORE_API int32_t trpc_client_trpc_sscanf(std::span<const uint8_t> reply, const Procedure &procedure,
                                                 int32_t *result, const Slot *arguments,
                                                 std::span<const uint8_t> landed = {});

/// Where the end of a large reply can arrive, so that it need not be copied.
struct Landing {
    size_t before = 0; // bytes of the reply that stand in front
    std::span<uint8_t> room = {};
};

/// The array of the caller's that the replies of a call end with, if it can be told beforehand where it begins.
/// What has arrived there is `landed` for trpc_client_trpc_sscanf; it stays when the rest does not fit.
TANVORO_CORE_API Landing landing_of(const Procedure &procedure, const Slot *arguments) noexcept;

/// Releases what a call has stored in its outputs and leaves NULL, 0 or an empty text there, except in those that a
/// canceled call hands out too, with their counts; `all`: in those as well.
TANVORO_CORE_API void clear_outputs(Fields parameters, const Slot *arguments, bool all = false) noexcept;

// The server's end, and input snapshots: arguments that the engine makes itself.

/// The arguments of a call in memory of its own. At the server's end: the inputs as they were packed, and room for
/// the outputs that the caller wants (NULL for the others), which the server's code fills as a procedure fills its
/// caller's; what it allocates for them comes from the core heap. A session is a record with its session_id, the
/// server handle and the ticket are NULL. The block releases everything that it holds, the outputs included.
class TANVORO_CORE_API ArgumentBlock {
public:
    /// The arguments with copies of the inputs, for work that goes on after the caller has got its thread back.
    /// Everything else stays the caller's own: outputs, counts that are also outputs, handles, the ticket, opaque
    /// pointers, callbacks, and the records that a function releases.
    static ArgumentBlock snapshot(Fields parameters, const Slot *arguments);

    ArgumentBlock() = default;
    ArgumentBlock(ArgumentBlock &&) noexcept;
    ArgumentBlock &operator=(ArgumentBlock &&) noexcept;
    ~ArgumentBlock();

    Slot *slots() noexcept { return slots_; }
    const Slot *slots() const noexcept { return slots_; }
    Fields parameters() const noexcept { return parameters_; }

private:
    friend class BlockReader;
    explicit ArgumentBlock(Fields parameters);
    void release(size_t index) noexcept;

    Fields parameters_;
    Slot *slots_ = nullptr; // the slots, behind them room for what they point to
    bool snapshot_ = false;
};

/// Unpacks what trpc_client_trpc_sprintf packed. 0 or codec_undecodable.
TANVORO_CORE_API int32_t trpc_client_trpc_sscanf_with_alloc_tail(std::span<const uint8_t> request,
                                                                 Fields parameters, ArgumentBlock &block);

/// Packs a reply: the result (not for a version query) and the outputs that are wanted.
TANVORO_CORE_API void encode_reply(Buffer &reply, const Procedure &procedure, int32_t result,
                                   const Slot *arguments);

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
