// The call trace: a text record of every call that goes through the call frame, for diagnosis. Each call is traced
// by its outer wrapper and, when it runs on a ticket, by its nonblocking function; each of the two writes an ENTER
// and an EXIT block to the handle's own trace file or to the process-wide one.
#pragma once

#include "call/function.h"
#include "platform/handle.h"
#include "platform/heap.h"
#include "platform/trace.h"

#include <memory>

namespace tanvoro {

/// What a call returned, and whether its outputs hold anything: a text, an array or a record that nobody wrote yet
/// must not be followed.
struct Outcome {
    Slot value;
    bool written = false;
};

/// Whether an EXIT block lists the outputs of its call.
enum class Listing {
    Always,
    Once,  // unless another block of the call has listed them
    Never, // the call goes on: they may not be written yet
};

/// One writer of a call's blocks. It chooses its trace file once, so that both of its blocks go to the same one
/// even when a setting changes meanwhile. Without a trace it does nothing.
class CallTrace {
public:
    CallTrace() = default;
    /// For a call on a handle with this extension record, or without one (NULL).
    explicit CallTrace(const TanvoroServerHandleExtension *extension) noexcept {
        if (extension ? extension->traced.load(std::memory_order_relaxed) : trpc_tanvoro_global_has_dumpfile())
            choose_file(extension);
    }
    explicit operator bool() const noexcept { return file_ != nullptr; }

    // The outer wrapper's blocks; the first gives the call its id, which is 0 without a trace.
    int32_t enter_wrapper(const Function &function, const Slot *arguments) const noexcept;
    void exit_wrapper(const Function &function, const Slot *arguments, int32_t call_id, Listing listing,
                      const Outcome &outcome) const noexcept;

    // The nonblocking function's blocks.
    void enter_work(const Function &function, int32_t call_id) const noexcept;
    void exit_work(const Function &function, const Slot *arguments, int32_t call_id,
                   const Outcome &outcome) const noexcept;

private:
    void choose_file(const TanvoroServerHandleExtension *extension) noexcept;

    std::unique_ptr<char, HeapDeleter> file_;
};

} // namespace tanvoro
