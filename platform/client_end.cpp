#include "platform/client_end.h"

#include "platform/dial.h"
#include "platform/ticket.h"

#include <algorithm>
#include <cmath>

namespace tanvoro {

namespace {

constexpr std::chrono::seconds default_silence{8};
constexpr size_t request_max = 0x7f000000; // leaves room for what sealing adds

std::chrono::seconds silence_of(int32_t idle_timeout_seconds) noexcept {
    return idle_timeout_seconds > 0 ? std::chrono::seconds(idle_timeout_seconds) : default_silence;
}

/// How long a canceled call waits for an answer that names something: nobody else could find that on the server.
constexpr std::chrono::seconds patience_for_names{10};

constexpr int32_t sleeping = 1;
constexpr int32_t awake = 2;

} // namespace

/// An exchange with the server. Its fields change under the link's lock, until it is answered or waits for nothing.
struct ClientEnd::Call : Link::Seat {
    ClientEnd *end = nullptr;
    Call *next = nullptr; // of the same chain, or of the free ones
    uint32_t id = 0;      // of the answer that it waits for, 0 for none
    std::atomic<bool> answered{false};
    bool canceled = false;
    bool names = false; // a cancel does not end it, but leaves it only a moment; it has none left then
    int32_t status = 0;
    Buffer reply;
    size_t landed = 0;       // bytes of the reply that lie where it could land
    bool progressed = false; // the server has reported progress, which the thread passes on to its ticket
    float percent = 0;
    int32_t count = 0;

    // A call that was started has no thread, unless one attends to it.
    StartedCall *started = nullptr;
    bool attended = false;
    int32_t ticket_id = -1;
    Moment limit = never;
    bool alone() const noexcept { return started && id != 0 && !attended; }
};

/// The calling thread's place for the time of one exchange.
struct ClientEnd::Sitting {
    uint32_t id; // the call's own may go at any moment, with whatever the server sends
    Call *call;

    Sitting(ClientEnd &end, Milliseconds silence, bool answered) : call(&end.sit(silence, answered, id)) {}
    ~Sitting() {
        if (call) call->end->leave(*call);
    }
    Sitting(const Sitting &) = delete;
    Sitting &operator=(const Sitting &) = delete;
};

ClientEnd::ClientEnd(std::unique_ptr<Stream> stream, FrameReader frames, const Admission &admission)
    : Link(std::move(stream), std::move(frames)), admission_(admission), channel_(std::make_shared<Channel>()) {
    set_idle_timeout(0);
}

ClientEnd::~ClientEnd() = default;

ClientEnd::Call &ClientEnd::sit(Milliseconds silence, bool answered, uint32_t &id) {
    std::lock_guard lock(mutex_);
    if (!free_) {
        if (calls_.size() == by_id_.size()) {
            std::vector<Call *> chains(std::max<size_t>(4, 2 * by_id_.size()));
            expect_seats(chains.size());
            chains.swap(by_id_);
            for (Call *call : chains)
                while (call) add(*std::exchange(call, call->next));
        }
        free_ = calls_.emplace_back(std::make_unique<Call>()).get();
    }
    Call &call = *free_;
    free_ = call.next;
    call.take();
    call.end = this;
    call.canceled = false;
    call.names = false;
    call.silence = silence;
    call.since = clock_now();
    call.landing = {};
    prepare(call, answered);
    id = call.id;
    return call;
}

void ClientEnd::leave(Call &call) noexcept {
    std::lock_guard lock(mutex_);
    forget(call);
    call.started = nullptr;
    call.attended = false;
    call.next = std::exchange(free_, &call);
}

/// Prepares for a frame, and for its answer when there is to be one. Needs the lock.
void ClientEnd::prepare(Call &call, bool answered) noexcept {
    forget(call);
    if (++last_id_ == 0) ++last_id_;
    if (answered) {
        call.id = call.landing.id = last_id_;
        add(call);
    }
    call.done = call.canceled;
    call.answered = false;
    call.progressed = false;
    call.percent = 0;
    call.count = 0;
}

// Numbers are given in turn, so that hardly two calls share a chain. All of these need the lock.

ClientEnd::Call *&ClientEnd::chain_of(uint32_t id) noexcept {
    return by_id_[id & (by_id_.size() - 1)];
}

void ClientEnd::add(Call &call) noexcept {
    call.next = std::exchange(chain_of(call.id), &call);
}

/// The call that waits for this answer; NULL when there is none any more.
ClientEnd::Call *ClientEnd::find(uint32_t id) noexcept {
    if (id == 0 || by_id_.empty()) return nullptr;
    Call *call = chain_of(id);
    while (call && call->id != id) call = call->next;
    return call;
}

/// The call waits for no answer any more: one that comes now is too late.
void ClientEnd::forget(Call &call) noexcept {
    if (call.id == 0) return;
    if (call.alone()) --unattended_;
    Call **place = &chain_of(call.id);
    while (*place != &call) place = &(*place)->next;
    *place = call.next;
    call.id = 0;
}

/// A frame that a thread sends, and what it does about the answer.
struct ClientEnd::Exchange {
    Body body = {};
    Moment end = never;
    bool answered = true; // the server sends a reply
    bool sealed = false;
    TanvoroNBTicket *ticket = nullptr; // receives the server's progress
    bool *left = nullptr;              // becomes true when the frame is on its way
};

namespace {

FrameStart start_of(const RemoteCall &call, uint32_t id) noexcept {
    FrameStart start(FrameType::Call, id, 0, call.one_way ? frame_one_way : 0);
    start.put(call.major).put(call.minor).put_text(call.name).put_text(call.fingerprint ? call.fingerprint : "");
    return start;
}

} // namespace

int32_t ClientEnd::call(const RemoteCall &call, Buffer &reply) {
    const Body body(call.request, call.left_out);
    if (body.size() > request_max) return codec_undecodable;
    Sitting place(*this, silence_of(call.idle_timeout_seconds), !call.one_way);
    CancelHook hook(call.ticket ? call.ticket->ticket_id : -1, cancel_waiting, place.call);
    place.call->names = call.names;
    place.call->landing.before = call.landing.before;
    place.call->landing.room = call.landing.room;
    Exchange exchange{body,          moment_after(call.timeout_seconds),
                      !call.one_way, call.sealed || seals_everything(),
                      call.ticket,   call.sent};
    FrameStart start = start_of(call, place.id);
    int32_t status = make(exchange, *place.call, start);
    if (status < 0 || call.one_way) return status;
    reply = std::move(place.call->reply);
    if (call.landed) *call.landed = place.call->landed;
    return static_cast<int32_t>(reply.size() + place.call->landed);
}

// ---- Calls without a thread

int32_t ClientEnd::start(const RemoteCall &call, StartedCall &started) {
    const Body body(call.request, call.left_out);
    if (body.size() > request_max) return codec_undecodable;
    const int32_t ticket_id = call.ticket->ticket_id; // the record may go with the call
    Sitting place(*this, silence_of(call.idle_timeout_seconds), !call.one_way);
    Call &own = *place.call;
    const uint32_t id = place.id;
    own.ticket_id = ticket_id;
    own.names = call.names;
    own.limit = moment_after(call.timeout_seconds);
    {
        std::lock_guard lock(mutex_);
        own.started = &started;
        own.attended = true; // nobody else may end it as long as its request is read
    }
    if (!call.one_way) look_after(own);
    FrameStart start = start_of(call, id);
    const Sent sent = send(start, body, {.sealed = call.sealed || seals_everything(), .waits_for_nobody = true});
    if (sent == Sent::Lost) {
        link_lost(uid);
        return call_link_lost;
    }
    if (sent != Sent::Yes) return call_must_wait;
    place.call = nullptr;
    if (call.one_way) {
        conclude(own, 0);
        return 0;
    }
    part(own);
    nb_follow(ticket_id, uid, id);
    return 0;
}

void ClientEnd::attend(uint32_t id) noexcept {
    std::unique_lock lock(mutex_);
    Call *call = find(id);
    if (!call || !call->alone()) return;
    call->attended = true;
    call->done = false;
    --unattended_;
    const Moment limit = call->limit;
    lock.unlock();
    try {
        wait(*call, limit);
    } catch (const std::bad_alloc &) { // then others read
    }
    part(*call);
}

/// Leaves a started call to itself that the calling thread has attended to, or ends it.
void ClientEnd::part(Call &call) noexcept {
    std::unique_lock lock(mutex_);
    if (call.answered) {
        lock.unlock();
        return conclude(call, call.status);
    }
    if (!call.canceled && !lost() && clock_now() < call.limit) {
        call.attended = false;
        ++unattended_;
        lock.unlock();
        return listen();
    }
    const uint32_t id = call.id;
    forget(call);
    const int32_t failure = failure_of(call);
    lock.unlock();
    give_up(id);
    conclude(call, failure);
}

/// Ends a started call that waits for nothing any more, on the calling thread.
void ClientEnd::conclude(Call &call, int32_t status) noexcept {
    StartedCall &started = *call.started;
    Buffer reply = std::move(call.reply);
    leave(call);
    if (status == call_link_lost) link_lost(uid);
    started.ended(status < 0 ? status : static_cast<int32_t>(reply.size()), reply);
}

void ClientEnd::cancel(uint32_t id) noexcept {
    std::unique_lock lock(mutex_);
    Call *call = find(id);
    if (!call || !call->started) return;
    if (std::exchange(call->names, false)) {
        const Moment limit = call->limit = std::min(call->limit, clock_now() + patience_for_names);
        try {
            if (call->attended)
                interrupt(lock, *call);
            else
                lock.unlock();
            return look_at(limit);
        } catch (const std::bad_alloc &) { // then nobody would look after it
            lock.lock();
            call = find(id);
            if (!call) return;
        }
    }
    call->canceled = true;
    if (call->attended) return interrupt(lock, *call);
    forget(*call);
    lock.unlock();
    give_up(id);
    conclude(*call, call_canceled);
}

/// Has the event loop look after a started call in time.
void ClientEnd::look_after(const Call &call) {
    look_at(std::min(call.limit, call.since + call.silence));
}

void ClientEnd::look_at(Moment first) {
    std::lock_guard lock(mutex_);
    if (next_look_ <= first) return;
    EventLoop::instance().look_at(weak_from_this(), first); // or there is no memory for that
    next_look_ = first;
}

/// Does for the calls that nobody waits for what a thread does while it waits.
Moment ClientEnd::look() noexcept {
    const Moment now = clock_now();
    Moment next = never, silent = never;
    Milliseconds silence = Milliseconds::max();
    std::unique_lock lock(mutex_);
    next_look_ = never;
    for (size_t i = 0; i < calls_.size(); ++i) {
        Call &call = *calls_[i];
        if (!call.started || call.id == 0) continue;
        if (call.limit > now) { // it may soon be alone, if it is not yet
            next = std::min(next, call.limit);
            silence = std::min(silence, call.silence);
            silent = std::min(silent, std::max(heard(), call.since) + call.silence);
            continue;
        }
        if (call.attended) continue;
        const uint32_t id = call.id;
        forget(call);
        lock.unlock();
        give_up(id);
        conclude(call, call_timed_out);
        lock.lock();
    }
    if (silent <= now) {
        lock.unlock();
        silent = probe_for_others(silence);
        lock.lock();
    }
    return next_look_ = std::min({next_look_, next, silent});
}

// ---- Exchanges of threads that wait

int32_t ClientEnd::tell_interest(const Channel::Interest &interest, bool wait, Moment end) {
    Sitting place(*this, default_silence, wait);
    CancelHook hook(-1, cancel_waiting, place.call);
    FrameStart start(FrameType::Interest, place.id, interest.code);
    start.put(interest.number).put(interest.wanted);
    return make({.end = wait ? end : at_once, .answered = wait}, *place.call, start);
}

void ClientEnd::set_idle_timeout(int32_t seconds) noexcept {
    stream()->watch_path(silence_of(seconds));
}

int32_t ClientEnd::encrypt(bool on, Moment end) {
    seal_everything(on);
    if (!on) return 0;
    // The server seals its frames too once it has got a sealed one.
    Sitting place(*this, default_silence, true);
    CancelHook hook(-1, cancel_waiting, place.call);
    FrameStart probe(FrameType::Probe, place.id);
    return make({.end = end, .sealed = true}, *place.call, probe);
}

/// Makes the session for sealed frames, unless another thread has made it. 0 or a CallFailure.
int32_t ClientEnd::secure(Call &call, Moment end) {
    std::unique_lock lock(mutex_);
    wait_until(secured_, lock, end, [&] { return session_ != Session::Begun || call.canceled || lost(); });
    if (session_ != Session::None) return session_ == Session::Made ? 0 : failure_of(call);
    session_ = Session::Begun;
    lock.unlock();
    int32_t status = call_no_reply;
    try {
        status = shake_hands(call, end);
    } catch (const std::exception &) { // no memory, or an OpenSSL that cannot do it
    }
    lock.lock();
    session_ = status == 0 ? Session::Made : Session::None;
    secured_.notify_all();
    return status;
}

int32_t ClientEnd::shake_hands(Call &call, Moment end) {
    auto session = std::make_shared<TlsSession>(unchecked_client(), TlsSession::Side::Client);
    Buffer answer;
    for (int32_t step = 0; session->handshake() != TlsSession::Handshake::Done; ++step) {
        Buffer flight;
        session->take_records(flight);
        if (flight.empty()) return call_no_reply; // the session has failed
        FrameStart start(FrameType::Secure, 0, step);
        {
            std::lock_guard lock(mutex_);
            prepare(call, true);
            start.set_id(call.id);
            call.landing.id = 0; // this answer is not the caller's
        }
        int32_t status = make({.body = Body(flight.bytes()), .end = end}, call, start);
        if (status != 0) return status < 0 ? status : call_no_reply;
        answer = std::move(call.reply);
        session->arrived(answer.bytes());
    }
    set_seal(std::move(session)); // which still has a last word for the server, and says it with the first frame
    return 0;
}

/// Sends a frame and waits for its answer, if there is to be one. The status that the server sent, or a
/// CallFailure.
int32_t ClientEnd::make(const Exchange &exchange, Call &call, FrameStart &start) {
    Sent sent;
    while ((sent = send(start, exchange.body, {exchange.end, &call, exchange.sealed})) == Sent::Unsealed) {
        if (int32_t failure = secure(call, exchange.end)) return failure;
        std::lock_guard lock(mutex_);
        prepare(call, exchange.answered);
        start.set_id(call.id);
    }
    if (sent == Sent::Yes && exchange.left) *exchange.left = true;
    if (sent == Sent::Yes && !exchange.answered) {
        std::lock_guard lock(mutex_); // after a cancel some of the frame may still be here
        return call.canceled ? call_canceled : 0;
    }
    Moment end = exchange.end;
    bool canceled = false;
    for (;;) {
        if (sent == Sent::Yes) wait(call, end);
        if (call.answered) return call.status;
        std::unique_lock lock(mutex_);
        if (call.answered) continue;
        if (call.canceled && sent == Sent::Yes && !lost() && std::exchange(call.names, false)) {
            canceled = true;
            call.canceled = call.done = false;
            end = std::min(end, clock_now() + patience_for_names);
            continue;
        }
        if (!call.progressed || call.canceled) {
            int32_t failure = canceled && !lost() ? call_canceled : failure_of(call);
            uint32_t id = call.id;
            forget(call);
            lock.unlock();
            if (sent == Sent::Yes) give_up(id);
            return failure;
        }
        call.progressed = false;
        call.done = false;
        float percent = call.percent;
        int32_t count = std::exchange(call.count, 0);
        lock.unlock();
        if (exchange.ticket) nb_update_progress(exchange.ticket, percent, count);
    }
}

/// Tells the server that nobody waits for this answer any more.
void ClientEnd::give_up(uint32_t id) {
    leave_to_system(); // which must not deliver the request long after this
    FrameStart cancel(FrameType::Cancel, id);
    send(cancel, {}, {});
}

/// Why a call has ended without an answer. Needs the lock.
int32_t ClientEnd::failure_of(const Call &call) const noexcept {
    return call.canceled ? call_canceled : lost() ? call_link_lost : call_timed_out;
}

bool ClientEnd::move_to_pipe(const char *name) {
    if (moved_.exchange(true)) return stream()->pipe();
    std::shared_ptr<Stream> next;
    try {
        next = dial_pipe(name, admission_, clock_now() + default_silence);
    } catch (const std::exception &) {
    }
    if (!next) {
        moved_ = false;
        return false;
    }
    return expect_move(std::move(next)) && move_writing(default_silence);
}

void ClientEnd::cancel_waiting(void *state) noexcept {
    Call &call = *static_cast<Call *>(state);
    ClientEnd &end = *call.end;
    std::unique_lock lock(end.mutex_);
    if (call.answered) return;
    call.canceled = true;
    end.secured_.notify_all();
    end.interrupt(lock, call);
}

bool ClientEnd::handle(Frame &frame) {
    const FrameHeader &header = frame.header;
    switch (header.type) {
    case FrameType::Reply: {
        if (header.id == 0) {
            note_refusal(frame);
            return true;
        }
        Buffer reply;
        frame.take_body(reply);
        std::unique_lock lock(mutex_);
        Call *call = find(header.id);
        if (!call) { // it was given up, perhaps while it asked for a secret
            reply.keep_secret();
            return true;
        }
        call->status = header.value;
        call->reply = std::move(reply);
        call->landed = frame.landed;
        const bool alone = call->alone();
        forget(*call);
        call->answered = true;
        if (!alone) {
            finish(lock, *call);
            return true;
        }
        lock.unlock();
        conclude(*call, header.value);
        return true;
    }
    case FrameType::Progress: {
        HeadReader head(frame.head);
        float percent = head.get<float>();
        std::unique_lock lock(mutex_);
        Call *call = find(header.id);
        if (!head.good() || !call) return head.good();
        // 100 is the end, which only the reply tells.
        if (!std::isnan(percent)) call->percent = std::clamp(percent, 0.0f, 99.0f);
        call->count += std::clamp(header.value, 0, INT32_MAX - call->count);
        if (call->started) {
            const int32_t ticket_id = call->ticket_id, count = std::exchange(call->count, 0);
            percent = call->percent;
            lock.unlock();
            nb_report(ticket_id, percent, count);
            return true;
        }
        call->progressed = true;
        finish(lock, *call);
        return true;
    }
    case FrameType::Message: return handle_message(frame);
    case FrameType::Moved: return true;
    default: return false;
    }
}

/// The server lacks the procedure of a one-way call. It says so for each of them.
void ClientEnd::note_refusal(const Frame &frame) {
    constexpr size_t most = 16; // the interface has fewer one-way procedures
    HeadReader head(frame.head);
    const std::string_view procedure = head.get_text();
    if (frame.header.value != call_unknown_procedure || procedure.empty() || refused_one_way(procedure)) return;
    std::lock_guard lock(mutex_);
    if (refused_.size() < most) refused_.emplace_back(procedure);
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
    std::unique_lock lock(mutex_);
    secured_.notify_all();
    for (size_t i = 0; i < calls_.size(); ++i) {
        Call &call = *calls_[i];
        if (!call.alone()) continue;
        forget(call);
        lock.unlock();
        conclude(call, call_link_lost);
        lock.lock();
    }
}

} // namespace tanvoro
