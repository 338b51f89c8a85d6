#include "platform/client_end.h"

#include "platform/ticket.h"


namespace tanvoro {

namespace {

constexpr std::chrono::seconds default_silence{8};

Moment after(int32_t seconds) noexcept {
    return seconds > 0 ? clock_now() + std::chrono::seconds(seconds) : never;
}

constexpr int32_t sleeping = 1;
constexpr int32_t awake = 2;

} // namespace

/// A thread that waits for the answer to its frame. Its fields change under the link's lock.
struct ClientEnd::Call : Link::Seat {
    ClientEnd *end = nullptr;
    uint32_t id = 0; // 0: nobody sits here
    bool answered = false;
    bool canceled = false;
    int32_t status = 0;
    Buffer reply;
    bool progressed = false; // the server has reported progress, which the thread passes on to its ticket
    float percent = 0;
    int32_t count = 0;
};

/// The calling thread's place for the time of one exchange.
struct ClientEnd::Sitting {
    ClientEnd &end;
    Call &call;

    Sitting(ClientEnd &e, Milliseconds silence) : end(e), call(*e.sit(silence)) {}
    ~Sitting() {
        std::lock_guard lock(end.mutex_);
        call.id = 0;
    }
};

ClientEnd::ClientEnd(std::unique_ptr<Stream> stream, FrameReader frames, const Admission &admission)
    : Link(std::move(stream), std::move(frames)), admission_(admission), channel_(std::make_shared<Channel>()) {}

ClientEnd::~ClientEnd() = default;

ClientEnd::Call *ClientEnd::sit(Milliseconds silence) {
    std::lock_guard lock(mutex_);
    Call *call = find(0);
    if (!call) {
        calls_.push_back(std::make_unique<Call>());
        call = calls_.back().get();
        call->end = this;
    }
    if (++last_id_ == 0) ++last_id_;
    call->id = last_id_;
    call->done = call->answered = call->canceled = call->progressed = false;
    call->count = 0;
    call->silence = silence;
    call->since = clock_now();
    call->interrupt.clear();
    return call;
}

ClientEnd::Call *ClientEnd::find(uint32_t id) noexcept {
    for (const auto &call : calls_)
        if (call->id == id) return call.get();
    return nullptr;
}

int32_t ClientEnd::call(const RemoteCall &call, Buffer &reply) {
    std::chrono::seconds silence(call.idle_timeout_seconds);
    Sitting place(*this, silence.count() > 0 ? silence : default_silence);
    FrameStart start(FrameType::Call, place.call.id, 0, call.one_way ? frame_one_way : 0);
    start.put(call.major).put(call.minor).put_text(call.name).put_text(call.fingerprint ? call.fingerprint : "");
    int32_t ticket = call.ticket ? call.ticket->ticket_id : -1;
    int32_t status =
        exchange(place.call, start, call.request, after(call.timeout_seconds), ticket, call.ticket, !call.one_way);
    if (status < 0 || call.one_way) return status;
    reply = std::move(place.call.reply);
    return static_cast<int32_t>(reply.size());
}

int32_t ClientEnd::set_interest(int32_t code, int32_t change, bool wait) {
    Sitting place(*this, default_silence);
    FrameStart start(FrameType::Interest, wait ? place.call.id : 0, code);
    start.put(change);
    return exchange(place.call, start, {}, wait ? never : at_once, -1, nullptr, wait);
}

/// Sends a frame and waits for its answer, if there is to be one. The status that the server sent, or a
/// CallFailure.
int32_t ClientEnd::exchange(Call &call, FrameStart &start, std::span<const uint8_t> body, Moment end,
                            int32_t ticket_id, TanvoroNBTicket *ticket, bool answered) {
    auto cancel = [](void *state) {
        auto *canceled = static_cast<Call *>(state);
        canceled->end->cancel(*canceled);
    };
    CancelHook hook(ticket_id, cancel, &call);

    Sent sent = send(start, body, end, &call);
    if (sent == Sent::Lost) return call_link_lost;
    if (sent == Sent::No) return call.canceled ? call_canceled : call_timed_out;
    if (!answered) return 0;

    std::unique_lock lock(mutex_);
    for (;;) {
        wait(lock, call, end);
        if (!call.progressed || call.canceled) break;
        call.progressed = false;
        call.done = call.answered;
        float percent = call.percent;
        int32_t count = std::exchange(call.count, 0);
        lock.unlock();
        if (ticket) nb_update_progress(ticket, percent, count);
        lock.lock();
    }
    if (call.answered) return call.status;
    if (lost()) return call_link_lost;
    uint32_t id = std::exchange(call.id, 0); // a reply that comes now is too late
    int32_t failure = call.canceled ? call_canceled : call_timed_out;
    lock.unlock();
    FrameStart cancel_frame(FrameType::Cancel, id);
    send(cancel_frame, {}, at_once);
    return failure;
}

void ClientEnd::cancel(Call &call) noexcept {
    {
        std::lock_guard lock(mutex_);
        if (call.answered) return;
        call.canceled = true;
    }
    interrupt(call);
}

bool ClientEnd::handle(Frame &frame) {
    const FrameHeader &header = frame.header;
    switch (header.type) {
    case FrameType::Reply: {
        Buffer reply;
        frame.take_body(reply);
        std::unique_lock lock(mutex_);
        Call *call = header.id == 0 ? nullptr : find(header.id);
        if (!call) return true; // its caller has gone
        call->status = header.value;
        call->reply = std::move(reply);
        call->answered = true;
        finish(lock, *call);
        return true;
    }
    case FrameType::Progress: {
        HeadReader head(frame.head);
        float percent = head.get<float>();
        std::unique_lock lock(mutex_);
        Call *call = header.id == 0 ? nullptr : find(header.id);
        if (!head.good() || !call) return head.good();
        call->percent = percent;
        call->count =
            static_cast<int32_t>(static_cast<uint32_t>(call->count) + static_cast<uint32_t>(header.value));
        call->progressed = true;
        finish(lock, *call);
        return true;
    }
    case FrameType::Message: return handle_message(frame);
    default: return false;
    }
}

bool ClientEnd::handle_message(Frame &frame) {
    HeadReader head(frame.head);
    TanvoroConMessage message;
    message.uid = uid;
    message.code = frame.header.value;
    message.arg1 = head.get<int32_t>();
    message.arg2 = head.get<int32_t>();
    message.arg3 = head.get<int32_t>();
    if (!head.good()) return false;
    if (message.code == message_server_sleeps && (message.arg2 == sleeping || message.arg2 == awake))
        asleep_ = message.arg2 == sleeping;
    Buffer payload;
    frame.take_body(payload);
    channel()->post(message, std::move(payload));
    return true;
}

void ClientEnd::ended() noexcept {
    link_lost(uid);
}

} // namespace tanvoro
