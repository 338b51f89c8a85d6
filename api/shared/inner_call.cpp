#include "api/shared/inner_call.h"

#include "api/shared/answers.h"
#include "call/function.h"
#include "platform/ticket.h"
#include "platform/trace.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace tanvoro {

namespace {

class InnerCall {
public:
    InnerCall(TanvoroNBTicket *caller, const StepProgress &progress) noexcept
        : caller_(caller), progress_(progress) {}
    /// The call writes to variables of the caller's, so nobody may leave before it has ended.
    ~InnerCall() {
        if (running_) end();
    }
    InnerCall(const InnerCall &) = delete;
    InnerCall &operator=(const InnerCall &) = delete;

    TanvoroResult run(const std::function<TanvoroResult(TanvoroNBTicket *)> &start, int32_t seconds) {
        if (nb_is_canceled(caller_)) return TANVORO_RESULT_CANCELED; // the server would do what nobody wants
        if (const TanvoroResult started = start(&ticket_); started != TANVORO_RESULT_OK) return started;
        running_ = true;
        bool late = false;
        {
            const CancelHook hook(caller_ ? caller_->ticket_id : -1, cancel, this);
            if (nb_is_canceled(caller_)) cancel(this); // perhaps from further out and before, which the hook misses
            nb_register_progress_callback(&ticket_, pass_on, reinterpret_cast<char *>(this), progress_.every,
                                          progress_.count);
            late = seconds > 0 && nb_outlasts(&ticket_, caller_, seconds);
            if (late) cancel(this);
            nb_wait(&ticket_);
        }
        TanvoroResult result = end();
        if (late && result == TANVORO_RESULT_CANCELED) result = TANVORO_RESULT_TIMEOUT;
        if (!is_unanswered(result)) server_has_answered();
        // The call has repeated itself on each new connection, as long as it may.
        if (result == TANVORO_RESULT_CONNECTION_FAILED && progress_.repeats) do_not_repeat();
        return nb_is_canceled(caller_) ? TANVORO_RESULT_CANCELED : result;
    }

private:
    TanvoroResult end() noexcept {
        running_ = false;
        int32_t result = TANVORO_RESULT_GENERAL_FAILURE;
        nb_wait_check_progress_and_destroy(&ticket_, nullptr, nullptr, &result);
        return result;
    }

    static void cancel(void *state) {
        auto &self = *static_cast<InnerCall *>(state);
        if (self.canceled_.exchange(true)) return;
        tanvoro_trace("cancel nbticket\n");
        nb_cancel(&self.ticket_); // NB_cancel() refuses that on a connection with a dedicated thread
    }

    static void pass_on(char *state) {
        auto &self = *reinterpret_cast<InnerCall *>(state);
        const StepProgress &progress = self.progress_;
        float percent = 0;
        int32_t count = 0;
        nb_check_progress(&self.ticket_, &percent, &count, nullptr);
        const float part = std::min(percent, progress.most) * progress.share / 100;
        const int32_t more = progress.count ? count - std::exchange(self.counted_, count) : 0;
        nb_update_progress(self.caller_, progress.from + part, more);
    }

    TanvoroNBTicket *caller_;
    const StepProgress &progress_;
    TanvoroNBTicket ticket_ = {-1, nullptr};
    bool running_ = false;
    std::atomic<bool> canceled_{false};
    int32_t counted_ = 0;
};

} // namespace

SizedSteps::SizedSteps(const std::vector<int64_t> &sizes, float share) noexcept : sizes_(sizes) {
    double total = 0;
    for (const int64_t size : sizes) total += static_cast<double>(std::max<int64_t>(size, 0));
    percent_per_byte_ = share / std::max(total, 1.0);
}

StepProgress SizedSteps::next() noexcept {
    const auto size = static_cast<double>(std::max<int64_t>(sizes_[next_++], 0));
    const StepProgress progress = {.from = static_cast<float>(done_ * percent_per_byte_),
                                   .share = static_cast<float>(size * percent_per_byte_),
                                   .every = 1};
    done_ += size;
    return progress;
}

TanvoroResult run_inner_call(TanvoroNBTicket *caller, const StepProgress &progress,
                             const std::function<TanvoroResult(TanvoroNBTicket *ticket)> &start, int32_t seconds) {
    return InnerCall(caller, progress).run(start, seconds);
}

} // namespace tanvoro
