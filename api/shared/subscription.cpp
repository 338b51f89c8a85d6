#include "api/shared/subscription.h"

#include "call/function.h"

#include <algorithm>

namespace tanvoro {

Subscription::Subscription(TanvoroServerHandle *server, TanvoroNBTicket *ticket, Handler handler)
    : server_(server), ticket_(ticket), handler_(std::move(handler)), hook_(ticket->ticket_id, cancel, this) {
    if (nb_is_canceled(ticket)) cancel(this); // perhaps from further out and before, which the hook misses
    int32_t connection;
    do { // again when a reconnect has just given the connection another number
        connection = uid();
    } while (con_add_callback(connection, receive, this) != 0 && connection != uid());
    listening_ = true;
}

Subscription::~Subscription() {
    stop_listening();
    try {
        for (const int32_t code : codes_) con_unset_interest(uid(), code);
    } catch (const std::bad_alloc &) { // the server sends messages that nobody hears
    }
}

int32_t Subscription::uid() const noexcept {
    return read_shared(server_->uid);
}

void Subscription::ask_for(const std::vector<int32_t> &codes) {
    codes_.reserve(codes_.size() + codes.size());
    con_set_interests(uid(), codes, moment_after(read_shared(server_->timeout_seconds)));
    codes_.insert(codes_.end(), codes.begin(), codes.end());
}

void Subscription::stop_listening() noexcept {
    if (std::exchange(listening_, false)) con_delete_callback(receive, this);
}

void Subscription::report_ready() {
    nb_update_progress(ticket_, 0.1f, 1);
}

TanvoroResult Subscription::wait_for_cancel(const std::function<void()> &look) noexcept {
    // Nobody can cancel it for a caller without a ticket. So it ends with its connection, which is looked at now
    // and then.
    constexpr Milliseconds moment(1000);
    while ((look || nb_runs_on_caller(ticket_)) && result_ == TANVORO_RESULT_PENDING) {
        try {
            if (look) look();
        } catch (...) {
            end(result_of_exception());
        }
        if (nb_runs_on_caller(ticket_) && is_gone(server_)) end(TANVORO_RESULT_CONNECTION_FAILED);
        if (result_ == TANVORO_RESULT_PENDING) pause(ticket_, moment);
    }
    result_.wait(TANVORO_RESULT_PENDING);
    return result_;
}

bool Subscription::count_event() {
    return nb_update_progress(ticket_, 0.0f, 1) == 0;
}

/// The first end holds.
void Subscription::end(TanvoroResult result) noexcept {
    TanvoroResult pending = TANVORO_RESULT_PENDING;
    if (result_.compare_exchange_strong(pending, result)) result_.notify_all();
}

void Subscription::cancel(void *subscription) noexcept {
    static_cast<Subscription *>(subscription)->end(TANVORO_RESULT_OK);
}

void Subscription::lose(const TanvoroConMessage &message, TanvoroResult reason) noexcept {
    if (nb_is_canceled(ticket_)) return; // nobody wants it any more
    tanvoro_trace("an event of message code %d could not be delivered\n", message.code);
    end(reason);
}

void Subscription::receive(TanvoroConMessage *message, void *subscription) noexcept {
    auto &self = *static_cast<Subscription *>(subscription);
    if (self.result_ != TANVORO_RESULT_PENDING) return;
    const TicketScope scope(self.ticket_->ticket_id, TicketScope::LateCalls::Refused);
    try {
        self.handler_(self, *message);
    } catch (const LostEvent &event) {
        self.lose(*message, event.reason);
    } catch (...) {
        self.lose(*message, result_of_exception());
    }
}

const char *MessageTexts::next() noexcept {
    const char *text = rest();
    pass(strnlen(text, left_) + 1);
    return text;
}

char MessageTexts::next_mark() noexcept {
    const char mark = *rest();
    pass(2);
    return mark;
}

void MessageTexts::pass(size_t size) noexcept {
    size = std::min(size, left_);
    next_ += size;
    left_ -= size;
}

} // namespace tanvoro
