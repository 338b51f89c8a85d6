// A call that is one step of a longer one: it runs on a ticket of its own, its progress becomes a part of the
// caller's, and a cancel of the caller's ticket ends it.
//
//     TanvoroResult result = run_inner_call(nbticket, {.from = 50, .share = 49}, [&](TanvoroNBTicket *ticket) {
//         return FT_getFile(&session, server_name, filename, ticket);
//     });
#pragma once

#include <tanvoro/common.h>

#include <cstdint>
#include <functional>
#include <vector>

namespace tanvoro {

/// How the progress of a step shows on the caller's ticket.
struct StepProgress {
    float from = 0;     // the caller's percent when the step begins
    float share = 99;   // how much the whole step adds to it
    float most = 100;   // the step's percent counts up to this
    float every = 10;   // the caller hears of so many percent of the step at a time
    bool count = false; // whether the step's count is added to the caller's
    // Whether the step's call repeats itself when its connection comes back. Otherwise the caller's work may begin
    // anew.
    bool repeats = true;
};

/// The progress of steps that follow one another and take as long as their sizes say, such as the transfers of
/// several files. Together they bring the caller from 0 to `share` percent.
class SizedSteps {
public:
    SizedSteps(const std::vector<int64_t> &sizes, float share) noexcept;
    StepProgress next() noexcept;

private:
    const std::vector<int64_t> &sizes_;
    size_t next_ = 0;
    double done_ = 0;
    double percent_per_byte_;
};

/// Starts the call, waits for its end and returns its result: that of the start when it did not begin, and
/// TANVORO_RESULT_CANCELED when the caller's ticket is canceled; after a cancel it starts nothing. Without a ticket
/// of the caller's, nobody sees the progress, and the ticket that the calling thread works for can be canceled. A
/// call that takes longer than `seconds` is canceled too, with the result TANVORO_RESULT_TIMEOUT; 0 or less: none
/// does.
TanvoroResult run_inner_call(TanvoroNBTicket *caller, const StepProgress &progress,
                             const std::function<TanvoroResult(TanvoroNBTicket *ticket)> &start,
                             int32_t seconds = 0);

} // namespace tanvoro
