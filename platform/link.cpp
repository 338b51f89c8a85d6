#include "platform/link.h"

#include <algorithm>
#include <optional>
#include <poll.h>

namespace tanvoro {

namespace {

/// More than this is not queued: who wants to send waits for the socket.
constexpr size_t queue_max = 128 * 1024;

/// So much is encrypted before it is sent, with room left for what sealing adds.
constexpr size_t sealed_at_once = queue_max / 2;

/// What the socket does not take of a frame that nobody waits with has to be copied, so no larger one is begun.
constexpr size_t unattended_max = 1024 * 1024;

/// A call that takes longer pays for its preparations.
constexpr Milliseconds quick{2};

/// Keeps the memory for next time, unless it is much.
void empty(Buffer &buffer) noexcept {
    if (buffer.size() > queue_max)
        buffer = Buffer();
    else
        buffer.clear();
}

/// A thread's wait for a peer that takes nothing of what is sent to it, which may be slow, or gone.
class Patience {
public:
    Patience(const Stream &stream, Milliseconds silence) noexcept
        : stream_(stream), silence_(silence), taken_(stream.taken()), next_look_(after_silence()) {}

    Moment next_look() const noexcept { return next_look_; }
    /// Whether the peer is there. It is gone when it has taken nothing between three looks.
    bool look() noexcept {
        next_look_ = after_silence();
        const uint64_t before = std::exchange(taken_, stream_.taken());
        const bool idle_before = std::exchange(idle_, taken_ == before);
        return !idle_ || !idle_before;
    }

private:
    Moment after_silence() const noexcept { return silence_.count() > 0 ? clock_now() + silence_ : never; }

    const Stream &stream_;
    const Milliseconds silence_;
    uint64_t taken_;
    Moment next_look_;
    bool idle_ = false;
};

} // namespace

Link::Link(std::shared_ptr<Stream> stream, FrameReader frames)
    : in_(stream), out_(std::move(stream)), frames_(std::move(frames)), heard_(clock_now()) {}

Link::~Link() {
    for (Stream *stream : {in_.get(), out_.get(), next_.get()})
        if (stream && stream->key != 0)
            EventLoop::instance().remove(stream->descriptor(), std::exchange(stream->key, 0));
}

void Link::start() {
    in_->key = EventLoop::instance().add(weak_from_this());
    if (!handle_frames(frames_, false)) fail(); // what came together with the greeting
    watched_ = reads_always();
    watch();
}

/// Tells the event loop what to watch for.
void Link::watch() noexcept {
    EventLoop &loop = EventLoop::instance();
    std::lock_guard lock(streams_mutex_);
    if (in_->key == 0) return; // not yet
    bool watches = loop.watch(in_->descriptor(), in_->key, watched_, stuck_ && in_ == out_);
    if (in_ != out_) watches &= loop.watch(out_->descriptor(), out_->key, false, stuck_);
    if (!watches) ask_loop(); // then the loop looks for itself, again and again
}

void Link::forsake() noexcept {
    lost_ = true;
    for (Stream *stream : {in_.get(), out_.get(), next_.get()})
        if (stream) stream->forsake();
}

// ---- Moving

bool Link::expect_move(std::shared_ptr<Stream> next) {
    std::lock_guard lock(streams_mutex_);
    if (next_) return false;
    next->key = EventLoop::instance().add(weak_from_this());
    next_ = std::move(next);
    return true;
}

void Link::leave_stream() noexcept {
    std::lock_guard lock(streams_mutex_);
    in_ = out_ = nullptr;
}

/// Puts the next stream in the place of the one that a side has done with.
void Link::replace(std::shared_ptr<Stream> &side) {
    std::lock_guard lock(streams_mutex_);
    std::shared_ptr<Stream> old = std::exchange(side, next_);
    if (in_ != out_) return;
    EventLoop::instance().remove(old->descriptor(), std::exchange(old->key, 0));
    next_ = nullptr;
}

bool Link::move_writing(Milliseconds silence) {
    std::unique_lock lock(out_mutex_);
    if (!take_turn(lock, {.end = never})) return false;
    bool alive = take_queue(lock);
    FrameStart moved(FrameType::Moved);
    std::array<std::span<const uint8_t>, 2> pieces{sending_.bytes().subspan(sent_), moved.bytes()};
    alive = alive && write(pieces, never, nullptr, silence);
    drop_sent(pieces[0].size());
    alive = alive && add(Stream::Pieces(pieces).subspan(1));
    if (!alive) fail();
    lock.lock();
    replace(out_);
    write_queue(lock);
    return alive;
}

/// The other end has said its last word on this stream.
bool Link::move_reading() {
    {
        std::lock_guard lock(streams_mutex_);
        if (!next_ || in_ == next_) return false; // nobody has prepared for that
    }
    replace(in_);
    return true;
}

/// Has the event loop look after the link when nobody has come back to it after a moment. false without memory.
bool Link::ask_loop() noexcept {
    if (attended_.exchange(true)) return true;
    try {
        EventLoop::instance().attend(weak_from_this());
        return true;
    } catch (const std::bad_alloc &) {
        attended_ = false;
        return false;
    }
}

/// The same in any case, if need be at once.
void Link::leave_to_loop() noexcept {
    if (ask_loop()) return;
    settled_readers_ = readers_.load();
    settle();
}

bool Link::settle() {
    uint32_t readers = readers_;
    if (settled_readers_.exchange(readers) != readers) return false;
    attended_ = false;
    // Whoever leaves something to the loop from here on asks for attention again.
    flush();
    ready(true);
    return true;
}

void Link::fail() noexcept {
    {
        std::lock_guard lock(mutex_);
        if (lost_.exchange(true)) return;
        while (!waiting_.empty()) {
            Seat &seat = *waiting_.back();
            take_out(seat);
            seat.wake(Seat::Call::ToLeave);
        }
        if (reader_) reader_->interrupt_.raise();
    }
    {
        std::lock_guard lock(streams_mutex_);
        for (Stream *stream : {in_.get(), out_.get(), next_.get()})
            if (stream) stream->cut();
    }
    {
        std::lock_guard lock(out_mutex_);
        wake_writers();
    }
    ended();
}

// ---- Reading

void Link::Seat::wake(Call call) {
    {
        std::lock_guard lock(mutex_);
        call_ = call;
    }
    signal_.notify_one();
}

/// Sleeps until the thread is called; Call::None when the moment has come before.
Link::Seat::Call Link::Seat::sleep(Moment end) {
    std::unique_lock lock(mutex_);
    wait_until(signal_, lock, end, [&] { return call_ != Call::None; });
    return std::exchange(call_, Call::None);
}

void Link::wait(Seat &seat, Moment end) {
    for (;;) {
        std::unique_lock lock(mutex_);
        if (seat.done || lost_ || (end != never && clock_now() >= end)) {
            if (reader_ != &seat) return;
            lock.unlock();
            return pass_role(seat);
        }
        if (!reader_ || reader_ == &seat) {
            reader_ = &seat;
            ++readers_;
            lock.unlock();
            if (watched_.exchange(false)) watch();
            read(seat, end);
            try {
                frames_.take_off(); // whoever reads on, the room is the caller's again
            } catch (const std::bad_alloc &) {
                fail();
            }
            return pass_role(seat);
        }
        waiting_.push_back(&seat);
        seat.place_ = waiting_.size();
        lock.unlock();
        Seat::Call call = seat.sleep(end);
        if (call == Seat::Call::None) {
            lock.lock();
            if (seat.place_ != 0) return take_out(seat);
            lock.unlock();
            call = seat.sleep(never); // somebody is just waking this thread
        }
        if (call == Seat::Call::ToLeave) return;
    }
}

/// Gives the read role to somebody who waits; false when there is nobody.
bool Link::give_role() noexcept {
    std::unique_lock lock(mutex_);
    if (waiting_.empty()) {
        reader_ = nullptr;
        return false;
    }
    // The one who asked last is probably answered last, and can read for the others until then.
    Seat &next = *(reader_ = waiting_.back());
    take_out(next);
    lock.unlock();
    next.wake(Seat::Call::ToRead);
    return true;
}

void Link::pass_role(const Seat &seat) noexcept {
    // After a quick answer the next call mostly follows at once, and reads for itself.
    slow_ = reads_always() && heard() - seat.since > quick;
    const bool at_once = (slow_ || unattended_ != 0) && !unread_;
    if (give_role() || !reads_always()) return;
    if (at_once)
        listen();
    else
        leave_to_loop();
}

void Link::listen() noexcept {
    {
        std::lock_guard lock(mutex_);
        if (reader_) return;
    }
    if (!watched_.exchange(true)) watch();
}

/// Takes a seat off the list of those whose threads sleep. Needs the lock.
void Link::take_out(Seat &seat) noexcept {
    waiting_[seat.place_ - 1] = waiting_.back();
    waiting_.back()->place_ = seat.place_;
    waiting_.pop_back();
    seat.place_ = 0;
}

void Link::finish(std::unique_lock<std::mutex> &lock, Seat &seat) noexcept {
    seat.done = true;
    bool sleeps = seat.place_ != 0; // otherwise it is the one who reads, or has not yet come to wait
    if (sleeps) take_out(seat);
    lock.unlock();
    if (sleeps) seat.wake(Seat::Call::ToLeave);
}

void Link::interrupt(std::unique_lock<std::mutex> &lock, Seat &seat) noexcept {
    seat.interrupt_.raise();
    finish(lock, seat);
    std::lock_guard out_lock(out_mutex_);
    wake_writers();
}

/// Reads, with the read role, until the seat is done, the link is lost or the moment has come.
void Link::read(Seat &seat, Moment end) {
    frames_.land(seat.landing);
    Linger linger = slow_ ? Linger::No : Linger::ForSome; // mostly that is all
    while (!seat.done && !lost_) {
        if (linger != Linger::No || std::exchange(unread_, false)) {
            const ssize_t count = receive(linger);
            if (count < 0) return;
            const bool goes_on = count > 0 && frames_.in_body() && (end == never || clock_now() < end);
            linger = goes_on ? Linger::ForAll : Linger::No;
            continue;
        }
        Moment probe = never;
        if (seat.silence.count() != 0)
            probe = (probed_ == never ? std::max(heard(), seat.since) : probed_) + seat.silence;
        switch (wait_for_socket(in_->descriptor(), POLLIN, std::min(end, probe), seat)) {
        case SocketWait::Ready: unread_ = true; break;
        case SocketWait::Interrupted: break;
        case SocketWait::TimeOver:
            if (end <= probe || !probe_peer()) return;
            break;
        }
    }
}

/// Waits for the socket, unless the seat is done meanwhile.
SocketWait Link::wait_for_socket(int descriptor, short events, Moment end, Seat &seat) noexcept {
    {
        std::lock_guard lock(mutex_);
        seat.interrupt_.prepare();
    }
    const SocketWait result = tanvoro::wait_for_socket(descriptor, events, end, &seat.interrupt_);
    std::lock_guard lock(mutex_);
    seat.interrupt_.clear();
    seat.interrupt_.release(); // few calls need it, and there may be many connections
    return result;
}

Moment Link::probe_for_others(Milliseconds silence) noexcept {
    const Moment now = clock_now();
    {
        std::lock_guard lock(mutex_);
        if (reader_ || lost_) return now + silence; // who reads does it
        reader_ = &loop_seat_;
    }
    if (probed_ == never || now >= probed_ + silence) probe_peer();
    const Moment next = lost_ ? never : probed_ + silence;
    if (!give_role()) listen(); // whoever wanted to meanwhile has found a reader
    return next;
}

void Link::leave_to_system() noexcept {
    std::lock_guard lock(out_mutex_);
    if (!writing_) out_->be_patient(false);
}

/// Nothing was heard for too long: the first time the other end is probed, the second time the link is lost.
bool Link::probe_peer() {
    std::shared_ptr<Stream> out;
    bool waits;
    {
        std::lock_guard lock(out_mutex_);
        out = out_;
        waits = writing_ || stuck_;
    }
    // As long as the probe itself has not left, a peer that takes what lies before it is slow, but it is there: it
    // has the time of a Patience. A probe that has left since the last look may have done so only just now, so its
    // answer still has time.
    const uint64_t before = std::exchange(taken_, out->taken());
    const bool takes = taken_ != before, took = std::exchange(takes_, takes);
    const bool held = waits || out->held_back(), was_held = std::exchange(held_, held);
    if (probed_ != never && !((takes || took) && (held || was_held))) {
        out->give_up();
        fail();
        return false;
    }
    out->be_patient(true);
    probed_ = clock_now();
    FrameStart probe(FrameType::Probe);
    send(probe, {}, {});
    return true;
}

/// Takes what the socket has: the number of bytes, -1 when the link is lost.
ssize_t Link::receive(Linger linger) {
    try {
        std::span<uint8_t> room = frames_.room();
        ssize_t count = in_->read(room, linger);
        unread_ = count == static_cast<ssize_t>(room.size());
        if (count == 0) return 0;
        if (count > 0) {
            frames_.received(static_cast<size_t>(count));
            heard_ = clock_now();
            probed_ = never;
            in_->be_patient(false);
            if (handle_frames(frames_, false)) return count;
        }
    } catch (const std::bad_alloc &) {
        // A frame without memory for it cannot be skipped.
    }
    fail();
    return -1;
}

bool Link::handle_frames(FrameReader &frames, bool sealed) {
    Frame frame;
    frame.sealed = sealed || in_->encrypted();
    for (;;) {
        FrameReader::Next next = frames.next(frame);
        if (next != FrameReader::Next::Frame) return next == FrameReader::Next::Incomplete;
        bool good;
        switch (frame.header.type) {
        case FrameType::Sealed: good = !sealed && unseal(frame); break;
        case FrameType::Moved: good = !sealed && move_reading() && handle(frame); break;
        default: good = handle(frame);
        }
        if (!good) return false;
    }
}

/// Takes the frames out of the records of a sealed one.
bool Link::unseal(const Frame &frame) {
    std::shared_ptr<TlsSession> seal;
    {
        std::lock_guard lock(out_mutex_);
        seal = seal_;
    }
    if (!seal) return false;
    seal->arrived(frame.body);
    for (;;) {
        ssize_t count = seal->read(sealed_frames_.room());
        if (count <= 0) return count == 0;
        sealed_frames_.received(static_cast<size_t>(count));
        if (!handle_frames(sealed_frames_, true)) return false;
    }
}

void Link::ready(bool writable) {
    watched_ = false; // a report is the only one
    if (writable && stuck_) {
        std::unique_lock lock(out_mutex_);
        if (!writing_) {
            writing_ = true;
            write_queue(lock);
        }
    }
    std::unique_lock lock(mutex_);
    bool reads = !reader_ && !lost_ && reads_always();
    if (reads) reader_ = &loop_seat_;
    lock.unlock();
    if (reads) {
        // Others have sockets too, so one that never falls silent has to wait for its next turn.
        constexpr int rounds = 64;
        bool more = true;
        for (int round = 0; more && round < rounds; ++round) more = receive() > 0 && unread_;
        if (!give_role()) {
            watched_ = !more;
            if (more) leave_to_loop();
        }
    }
    if (watched_ || stuck_) watch();
}

// ---- Writing

/// Waits for the write role, behind those who have come before: who gets it by chance may run into his time limit
/// while others send one frame after another. False when it has not come in time, the seat is done or the link
/// lost.
bool Link::take_turn(std::unique_lock<std::mutex> &lock, const Sending &how) {
    if (lost_) return false;
    if (!std::exchange(writing_, true)) return true;
    Turn own, **place = &next_turn_;
    while (*place) place = &(*place)->behind;
    *place = &own;
    wait_until(own.signal, lock, how.end, [&] { return own.come || lost_ || (how.seat && how.seat->done); });
    if (own.come) return true;
    for (place = &next_turn_; *place != &own;) place = &(*place)->behind;
    *place = own.behind;
    return false;
}

/// Hands the write role to the next one, who also sends what is left.
void Link::pass_turn() noexcept {
    if (!next_turn_) {
        writing_ = false;
        return;
    }
    Turn &next = *std::exchange(next_turn_, next_turn_->behind);
    next.come = true;
    next.signal.notify_one();
}

void Link::wake_writers() noexcept {
    for (Turn *turn = next_turn_; turn; turn = turn->behind) turn->signal.notify_one();
}

Link::Sent Link::send(std::span<const uint8_t> head, const Body &body, const Sending &how) {
    // Behind what is left of other frames.
    std::array<std::span<const uint8_t>, 5> pieces{{{}, head, body.parts[0], body.parts[1], body.parts[2]}};
    const Stream::Pieces frame = Stream::Pieces(pieces).subspan(1);
    std::unique_lock lock(out_mutex_);
    if (lost_) return Sent::Lost;
    const bool large = queued_.size() + head.size() + body.size() > queue_max;
    const bool waits = large && writing_ && how.end != at_once;
    if (waits && !take_turn(lock, how)) return lost_ ? Sent::Lost : Sent::No;
    if (how.waits_for_nobody && (stuck_ || queued_.size() > queue_max || body.size() > unattended_max))
        return Sent::No;
    std::shared_ptr<TlsSession> session; // that the frame is sealed in
    if ((how.sealed || seal_everything_) && !out_->encrypted()) {
        if (seal_ && seal_->ready()) session = seal_;
        if (!session && how.sealed) {
            if (waits) write_queue(lock);
            return Sent::Unsealed;
        }
    }
    if (!waits && (writing_ || how.later)) {
        const bool somebody_sends = writing_;
        const bool queued = queue(frame, session);
        lock.unlock();
        if (!queued)
            fail();
        else if (!somebody_sends)
            leave_to_loop();
        return queued ? Sent::Yes : Sent::Lost;
    }
    writing_ = true;
    bool alive = take_queue(lock);

    bool goes;
    if (session) {
        alive = alive && write_sending(how);
        goes = how.end == at_once || sending_.empty(); // otherwise nothing of it is sealed yet
        if (goes) alive = alive && write_sealed(*session, frame, how);
    } else {
        pieces[0] = sending_.bytes().subspan(sent_);
        alive = alive && write(pieces, how);
        drop_sent(pieces[0].size());
        // What is left of a frame that has been begun has to follow, or the peer would take the next one for it.
        goes = how.end == at_once || frame[0].size() < head.size();
        if (goes) alive = alive && add(frame);
    }
    if (!alive) fail();

    lock.lock();
    write_queue(lock);
    return !alive ? Sent::Lost : goes ? Sent::Yes : Sent::No;
}

/// Puts a frame at the end of the queue. Who takes it from there seals all of it in the session, when there is one.
/// false when there is no memory for it.
bool Link::queue(Stream::Pieces frame, const std::shared_ptr<TlsSession> &session) noexcept {
    if (session) queue_session_ = session;
    if (session || out_->encrypted()) queued_.keep_secret(); // as long as it is here it is in clear
    size_t size = queued_.size();
    try {
        for (const auto &piece : frame) queued_.append(piece.data(), piece.size());
        return true;
    } catch (const std::bad_alloc &) {
        queued_.truncate(size);
        return false;
    }
}

/// Puts what is queued behind what is still to be sent, with the write role. Releases the lock. false when that
/// cannot be done.
bool Link::take_queue(std::unique_lock<std::mutex> &lock) noexcept {
    const std::shared_ptr<TlsSession> session = std::exchange(queue_session_, nullptr);
    std::swap(from_queue_, queued_);
    lock.unlock();
    if (from_queue_.empty()) return true;
    if (!session && sending_.empty()) {
        std::swap(sending_, from_queue_);
        return true;
    }
    std::array<std::span<const uint8_t>, 1> frames{from_queue_.bytes()};
    const bool done = session ? seal(*session, frames, SIZE_MAX) : add(frames);
    empty(from_queue_);
    return done;
}

/// Puts the pieces behind what is still to be sent. false when there is no memory for them.
bool Link::add(Stream::Pieces pieces) noexcept {
    try {
        if (out_->encrypted()) sending_.keep_secret();
        for (const auto &piece : pieces) sending_.append(piece.data(), piece.size());
        return true;
    } catch (const std::bad_alloc &) {
        return false;
    }
}

/// Puts records that hold the pieces, or at least so many bytes of them, behind what is still to be sent. false
/// when the session is broken or memory lacks.
bool Link::seal(TlsSession &session, Stream::Pieces pieces, size_t least) noexcept {
    try {
        const size_t start = sending_.size();
        sending_.extend(sizeof(FrameHeader));
        if (!session.write(pieces, least)) return false;
        session.take_records(sending_);
        FrameStart sealed(FrameType::Sealed);
        std::ranges::copy(sealed.bytes(sending_.size() - start - sizeof(FrameHeader)), sending_.data() + start);
        return true;
    } catch (const std::bad_alloc &) {
        return false;
    }
}

/// Drops what is out: so many bytes are left of what was to be sent.
void Link::drop_sent(size_t left) noexcept {
    sent_ = sending_.size() - left;
    if (left != 0) return;
    empty(sending_);
    sent_ = 0;
}

void Link::flush() {
    std::unique_lock lock(out_mutex_);
    if (writing_ || queued_.empty()) return;
    writing_ = true;
    write_queue(lock);
}

void Link::set_seal(std::shared_ptr<TlsSession> seal) {
    std::lock_guard lock(out_mutex_);
    seal_ = std::move(seal);
}

/// Writes the pieces, with the write role. What is left of them did not go out in time. false: the link is lost.
bool Link::write(Stream::Pieces pieces, Moment end, Seat *seat, Milliseconds silence) {
    std::optional<Patience> patience;
    Linger linger = end == at_once ? Linger::No : Linger::ForAll;
    for (;;) {
        if (!out_->write(pieces, std::exchange(linger, Linger::No))) return false;
        if (all_sent(pieces) && !out_->unsent()) return true;
        if (end == at_once || (end != never && clock_now() >= end)) return !lost_;
        if (!patience) patience.emplace(*out_, silence);
        const Moment look = patience->next_look(), until = std::min(end, look);
        switch (seat ? wait_for_socket(out_->descriptor(), POLLOUT, until, *seat)
                     : tanvoro::wait_for_socket(out_->descriptor(), POLLOUT, until, nullptr)) {
        case SocketWait::Ready: patience.reset(); break;
        case SocketWait::Interrupted: break;
        case SocketWait::TimeOver:
            if (end <= look) return !lost_;
            if (!patience->look()) {
                out_->give_up();
                return false;
            }
            out_->be_patient(true);
            break;
        }
        if (lost_) return false;
        if (seat && seat->done) return true;
    }
}

/// Writes what is to be sent next, with the write role. What is left of it did not go out in time. false: the link
/// is lost.
bool Link::write_sending(const Sending &how) {
    std::array<std::span<const uint8_t>, 1> pieces{sending_.bytes().subspan(sent_)};
    const bool alive = write(pieces, how);
    drop_sent(pieces[0].size());
    return alive;
}

/// Seals a frame and writes it, so much at a time, with the write role. What does not go out in time follows later.
/// false: the link is lost.
bool Link::write_sealed(TlsSession &session, Stream::Pieces frame, const Sending &how) {
    while (!all_sent(frame)) {
        if (!seal(session, frame, sealed_at_once) || !write_sending(how)) return false;
        // What is not sealed yet is in the caller's memory.
        if (!sending_.empty()) return all_sent(frame) || seal(session, frame, SIZE_MAX);
    }
    return true;
}

/// Sends what others have queued, as far as the socket takes it, and leaves the write role. Releases the lock. When
/// somebody waits for the role, that is left to him: more might be queued again and again.
void Link::write_queue(std::unique_lock<std::mutex> &lock) {
    bool stuck = false;
    while (!lost_ && !stuck && !next_turn_) {
        bool alive = true;
        if (!sending_.empty())
            lock.unlock();
        else if (queued_.empty() && !out_->unsent())
            break;
        else
            alive = take_queue(lock);
        alive = alive && write_sending({});
        stuck = !sending_.empty() || out_->unsent();
        if (!alive) fail();
        lock.lock();
    }
    pass_turn();
    const bool changed = stuck_.exchange(stuck) != stuck; // before the next one writes
    lock.unlock();
    if (changed || stuck) watch();
}

} // namespace tanvoro
