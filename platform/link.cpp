#include "platform/link.h"

#include <algorithm>
#include <poll.h>

namespace tanvoro {

namespace {

/// More than this is not queued: who wants to send waits for the socket.
constexpr size_t queue_max = 128 * 1024;

} // namespace

Link::Link(std::unique_ptr<Stream> stream, FrameReader frames)
    : stream_(std::move(stream)), frames_(std::move(frames)), heard_(clock_now()) {}

Link::~Link() {
    if (key_ != 0) EventLoop::instance().remove(stream_->descriptor(), key_);
}

void Link::start() {
    key_ = EventLoop::instance().add(stream_->descriptor(), weak_from_this());
    idle_ = watched_ = true;
    watch();
}

/// Tells the event loop what to watch for.
void Link::watch() noexcept {
    std::lock_guard lock(watch_mutex_);
    EventLoop::instance().watch(stream_->descriptor(), key_, watched_, stuck_);
}

/// Has the event loop look after the link when nobody has come back to it after a moment.
void Link::leave_to_loop() noexcept {
    if (attended_.exchange(true)) return;
    try {
        EventLoop::instance().attend(weak_from_this());
    } catch (const std::bad_alloc &) {
        attended_ = false;
        watched_ = true;
        watch();
    }
}

bool Link::settle() {
    uint32_t readers = readers_;
    if (std::exchange(settled_readers_, readers) != readers) return false;
    attended_ = false;
    // Whoever leaves the role from here on asks for attention again.
    if (idle_ && !watched_.exchange(true)) watch();
    return true;
}

void Link::fail() noexcept {
    {
        std::lock_guard lock(mutex_);
        if (lost_.exchange(true)) return;
        for (Seat *seat : waiting_) seat->signal.notify_all();
        if (reader_) reader_->interrupt.raise();
    }
    stream_->cut();
    {
        std::lock_guard lock(out_mutex_);
        out_free_.notify_all();
    }
    ended();
}

// ---- Reading

void Link::wait(std::unique_lock<std::mutex> &lock, Seat &seat, Moment end) {
    while (!seat.done && !lost_ && (end == never || clock_now() < end)) {
        if (reader_ && reader_ != &seat) {
            waiting_.push_back(&seat);
            clock_wait(seat.signal, lock, end);
            if (reader_ != &seat) std::erase(waiting_, &seat);
            continue;
        }
        reader_ = &seat;
        idle_ = false;
        ++readers_;
        seat.interrupt.prepare();
        lock.unlock();
        if (watched_.exchange(false)) watch();
        read(seat, end);
        lock.lock();
    }
    if (reader_ == &seat) pass_role(lock);
}

/// Gives the read role to somebody who waits, or back to the event loop.
void Link::pass_role(std::unique_lock<std::mutex> &lock) noexcept {
    if (waiting_.empty()) {
        reader_ = nullptr;
        idle_ = true;
        lock.unlock();
        leave_to_loop();
        lock.lock();
        return;
    }
    // The one who asked last is probably answered last, and can read for the others until then.
    idle_ = false;
    reader_ = waiting_.back();
    waiting_.pop_back();
    reader_->signal.notify_one();
}

void Link::finish(std::unique_lock<std::mutex> &lock, Seat &seat) noexcept {
    seat.done = true;
    bool reads = reader_ == &seat; // then it sees that for itself
    lock.unlock();
    if (!reads) seat.signal.notify_one();
}

void Link::interrupt(Seat &seat) noexcept {
    {
        std::lock_guard lock(mutex_);
        seat.done = true;
        seat.interrupt.raise();
        seat.signal.notify_one();
    }
    std::lock_guard lock(out_mutex_);
    out_free_.notify_all();
}

/// Reads, with the read role, until the seat is done, the link is lost or the moment has come.
void Link::read(Seat &seat, Moment end) {
    while (!seat.done && !lost_) {
        Moment probe = never;
        if (seat.silence.count() != 0)
            probe = (probed_ == never ? std::max(heard_, seat.since) : probed_) + seat.silence;
        switch (wait_for_socket(stream_->descriptor(), POLLIN, std::min(end, probe), &seat.interrupt)) {
        case SocketWait::Ready:
            if (!receive()) return;
            break;
        case SocketWait::Interrupted: seat.interrupt.clear(); break;
        case SocketWait::TimeOver:
            if (end <= probe || !probe_peer()) return;
            break;
        }
    }
}

/// Nothing was heard for too long: the first time the other end is probed, the second time the link is lost.
bool Link::probe_peer() {
    if (probed_ != never) {
        fail();
        return false;
    }
    probed_ = clock_now();
    FrameStart probe(FrameType::Probe);
    send(probe, {}, at_once);
    return true;
}

/// Takes what the socket has. false when the link is lost.
bool Link::receive() {
    try {
        for (;;) {
            std::span<uint8_t> room = frames_.room();
            ssize_t count = stream_->read(room);
            if (count < 0) break;
            if (count == 0) return true;
            frames_.received(static_cast<size_t>(count));
            heard_ = clock_now();
            probed_ = never;
            if (!handle_frames()) break;
            if (static_cast<size_t>(count) < room.size()) return true;
        }
    } catch (const std::bad_alloc &) {
        // A frame without memory for it cannot be skipped.
    }
    fail();
    return false;
}

bool Link::handle_frames() {
    Frame frame;
    for (;;) {
        switch (frames_.next(frame)) {
        case FrameReader::Next::Incomplete: return true;
        case FrameReader::Next::Broken: return false;
        case FrameReader::Next::Frame:
            if (!handle(frame)) return false;
        }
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
    if (!reader_ && !lost_) {
        reader_ = &loop_seat_;
        lock.unlock();
        receive();
        lock.lock();
        if (waiting_.empty()) {
            reader_ = nullptr;
            watched_ = true;
        } else
            pass_role(lock);
    }
    lock.unlock();
    if (watched_ || stuck_) watch();
}

// ---- Writing

Link::Sent Link::send(std::span<const uint8_t> head, std::span<const uint8_t> body, Moment end, Seat *seat) {
    std::unique_lock lock(out_mutex_);
    if (writing_ && end != at_once && queued_.size() + head.size() + body.size() > queue_max) {
        wait_until(out_free_, lock, end, [&] { return !writing_ || lost_ || (seat && seat->done); });
        if (writing_ && !lost_) return Sent::No;
    }
    if (lost_) return Sent::Lost;
    if (writing_) {
        queued_.append(head.data(), head.size());
        queued_.append(body.data(), body.size());
        return Sent::Yes;
    }
    writing_ = true;
    lock.unlock();

    std::array<std::span<const uint8_t>, 3> pieces{sending_.bytes().subspan(sent_), head, body};
    bool alive = write(pieces, end, seat);
    // What is left of a frame that has been begun has to follow, or the peer would take the next one for it.
    bool goes = end == at_once || pieces[1].size() < head.size();
    if (!goes) pieces[1] = pieces[2] = {};
    keep(pieces);

    lock.lock();
    write_queue(lock);
    if (!alive) fail();
    return !alive ? Sent::Lost : goes ? Sent::Yes : Sent::No;
}

/// Puts what could not be sent in front of what follows. Needs the write role.
void Link::keep(Stream::Pieces pieces) {
    Buffer rest;
    for (const auto &piece : pieces) rest.append(piece.data(), piece.size());
    if (!rest.empty())
        sending_ = std::move(rest);
    else
        sending_.clear();
    sent_ = 0;
}

/// Writes the pieces, with the write role. What is left of them did not go out in time. false: the link is lost.
bool Link::write(Stream::Pieces pieces, Moment end, Seat *seat) {
    for (;;) {
        if (!stream_->write(pieces)) return false;
        if (all_sent(pieces) && !stream_->unsent()) return true;
        if (end == at_once) return true;
        if (seat) seat->interrupt.prepare();
        SocketWait waited = wait_for_socket(stream_->descriptor(), POLLOUT, end, seat ? &seat->interrupt : nullptr);
        if (waited == SocketWait::TimeOver || lost_) return !lost_;
        if (waited == SocketWait::Interrupted) {
            seat->interrupt.clear();
            if (seat->done) return true;
        }
    }
}

/// Sends what others have queued, as far as the socket takes it, and leaves the write role. Releases the lock.
void Link::write_queue(std::unique_lock<std::mutex> &lock) {
    bool stuck = false;
    while (!lost_ && !stuck) {
        if (sent_ == sending_.size()) {
            sending_.clear();
            sent_ = 0;
            if (queued_.empty() && !stream_->unsent()) break;
            std::swap(sending_, queued_);
        }
        lock.unlock();
        std::array<std::span<const uint8_t>, 1> pieces{sending_.bytes().subspan(sent_)};
        bool alive = stream_->write(pieces);
        sent_ = sending_.size() - pieces[0].size();
        stuck = !pieces[0].empty() || stream_->unsent();
        if (!alive) fail();
        lock.lock();
    }
    writing_ = false;
    out_free_.notify_all();
    lock.unlock();
    if (stuck_.exchange(stuck) != stuck || stuck) watch();
}

} // namespace tanvoro
