// One end of a connection: the threads that write on it, and the one that reads.
//
//              writers                                     readers
//   send() ──> writing_ free? ── yes ──> socket     wait() ──> reader_ free? ── yes ──> poll, read, handle()
//                    │ no                                            │ no                      │
//                    v                                               v                         │ wakes the others
//                queued_ ── the one who writes sends it too      waiting_ <────────────────────┘
//                    │ socket full and nobody waits for it           │ the reader leaves: its role goes to one of
//                    v                                               v them, or, when there is none,
//                event loop                                      event loop
//
// A thread that waits for something from the other end reads for itself: a hand-over to another thread would cost
// as much as the whole exchange. Whoever has the read role also hands out what came for others.
//
// Locks: `mutex_` guards the read role and the seats, `out_mutex_` the write role and the queue. The event loop
// takes them for all connections, so neither is held during a system call on the socket, while something is
// encrypted, while a thread waits, or while the other one is taken. `streams_mutex_` guards the pointers to the
// streams, which their roles alone change, and what the event loop watches.
//
// A connection can move to another socket and go on there as if nothing had happened: each end sends Moved as its
// last frame on the old one, and reads on the new one once it has read the other end's.
//
// What must not be changed lightly:
// - A thread takes the read role only once its request is out. The event loop, or another thread, reads meanwhile;
//   otherwise both ends could block writing.
// - A seat becomes `done` under the lock under which the role becomes free. Otherwise its thread could be given
//   the role at the moment in which it leaves, and nobody would read.
// - Who has given the role away touches neither the frame reader nor the stream's reading side any more.
#pragma once

#include "platform/codec.h"
#include "platform/event_loop.h"
#include "platform/frame.h"
#include "platform/tls.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <vector>

namespace tanvoro {

/// End of a wait that must not take place.
inline constexpr Moment at_once = Moment::min();

class Link : public Watched, public std::enable_shared_from_this<Link> {
public:
    /// Where a thread sits while it waits. Seats live as long as the link, because others may still wake one whose
    /// thread has just left.
    struct Seat {
        std::atomic<bool> done{false}; // what the thread waits for has happened; becomes true under the lock
        // After so long without a sign of the other end it is probed, and after as long again it is gone; 0: never.
        // A sign is a byte that arrives or, while bytes wait to be sent, one that it takes.
        Milliseconds silence{0};
        Moment since;         // when the thread sat down
        ReplyLanding landing; // where the reply that it waits for may arrive when it reads for itself

        void take() noexcept {
            interrupt_.clear();
            done = false;
        }

    private:
        friend class Link;
        enum class Call { None, ToLeave, ToRead };
        void wake(Call call);
        Call sleep(Moment end);

        Interrupt interrupt_; // ends a wait for the socket
        // A thread that waits for others to read sleeps on a lock of its own, so that those who are woken together
        // do not queue up for the link's.
        std::mutex mutex_;
        std::condition_variable signal_;
        Call call_ = Call::None;
        size_t place_ = 0; // its position in waiting_, from 1 on; whoever takes it out of there wakes the thread
    };

    enum class Sent {
        Yes,      // or it is on its way
        No,       // not a byte of it in time
        Unsealed, // there is no session yet to seal it in
        Lost,     // the link
    };

    ~Link() override;

    /// Begins to read. The link must be owned by a shared pointer.
    void start();
    /// Ends the link for whoever waits on it and for the peer.
    void cut() noexcept { fail(); }
    bool lost() const noexcept { return lost_; }
    std::shared_ptr<Stream> stream() const {
        std::lock_guard lock(streams_mutex_);
        return in_;
    }

protected:
    Link(std::shared_ptr<Stream> stream, FrameReader frames);

    /// Takes a frame that has arrived, on the thread that reads; holds no lock and must not wait. false: the peer
    /// breaks the rules.
    virtual bool handle(Frame &frame) = 0;
    /// Whether the link is read also while nobody waits on it.
    virtual bool reads_always() const noexcept = 0;
    /// The link was lost. Called once.
    virtual void ended() noexcept = 0;

    /// Makes room for so many threads that wait: a wait must not fail, for its request is on its way. Needs the
    /// lock on `mutex_`.
    void expect_seats(size_t number) { waiting_.reserve(number); }
    /// Waits until the seat is done, the link is lost or the moment has come.
    void wait(Seat &seat, Moment end);
    /// Marks a seat as done and wakes its thread, for whoever reads. Needs the lock on `mutex_`, and releases it.
    void finish(std::unique_lock<std::mutex> &lock, Seat &seat) noexcept;
    /// The same for any thread, and also when the seat's thread waits to write.
    void interrupt(std::unique_lock<std::mutex> &lock, Seat &seat) noexcept;

    // What nobody waits for has no seat. The event loop reads for it.

    /// Has the event loop read as soon as something arrives, if nobody else reads.
    void listen() noexcept;
    /// Does what a thread that waits does when it has heard nothing for so long. When to call it again.
    Moment probe_for_others(Milliseconds silence) noexcept;
    /// A thread that has waited for the other end does so no more. The system judges a silent one again, unless
    /// somebody writes.
    void leave_to_system() noexcept;
    /// When the other end last gave a sign.
    Moment heard() const noexcept { return heard_; }

    struct Sending {
        Moment end = at_once; // until when to wait for the socket; a frame that has been begun goes out later
        Seat *seat = nullptr; // when it is done, the wait ends too
        bool sealed = false;  // carries a secret, and goes out sealed or not at all
        bool later = false;   // may wait for the next frame, for flush(), or for a moment
        bool waits_for_nobody = false; // goes out at once, or not at all when it is too large or the socket full
    };
    /// What follows the head of a frame: bytes, among which others may have been left out.
    struct Body {
        std::array<std::span<const uint8_t>, 3> parts;

        Body(std::span<const uint8_t> bytes = {}, const LeftOut &left_out = {}) noexcept
            : parts{bytes.first(left_out.place), left_out.bytes, bytes.subspan(left_out.place)} {}
        size_t size() const noexcept { return parts[0].size() + parts[1].size() + parts[2].size(); }
    };
    Sent send(std::span<const uint8_t> head, const Body &body, const Sending &how);
    Sent send(FrameStart &start, const Body &body, const Sending &how) {
        return send(start.bytes(body.size()), body, how);
    }

    /// Sends what is queued, as far as the socket takes it.
    void flush();

    /// The session for sealed frames; there is no need for one on a stream that is encrypted itself.
    void set_seal(std::shared_ptr<TlsSession> seal);
    void seal_everything(bool on) noexcept { seal_everything_ = on; }
    bool seals_everything() const noexcept { return seal_everything_; }

    /// For the greeting, before start().
    FrameReader &frames() noexcept { return frames_; }

    /// The stream on which the connection goes on when the other end says so. false when it is moving already.
    bool expect_move(std::shared_ptr<Stream> next);
    /// Hands the stream over to another link that expects it.
    void leave_stream() noexcept;
    /// Writes no more on the present stream, and from now on to that one. false when the link is lost, also to a
    /// peer that takes nothing: `silence` is that of a seat.
    bool move_writing(Milliseconds silence);

    std::mutex mutex_;
    std::atomic<int> unattended_{0}; // how many wait for something without a seat; changes under the lock

private:
    void ready(bool writable) override;
    bool settle() override;
    void forsake() noexcept override;

    // Reading.
    void read(Seat &seat, Moment end);
    SocketWait wait_for_socket(int descriptor, short events, Moment end, Seat &seat) noexcept;
    ssize_t receive(Linger linger = Linger::No);
    bool handle_frames(FrameReader &frames, bool sealed);
    bool unseal(const Frame &frame);
    bool move_reading();
    bool probe_peer();
    bool give_role() noexcept;
    void pass_role(const Seat &seat) noexcept;
    void take_out(Seat &seat) noexcept;

    // Writing.
    bool write(Stream::Pieces pieces, Moment end, Seat *seat, Milliseconds silence);
    bool write(Stream::Pieces pieces, const Sending &how) {
        return write(pieces, how.end, how.seat, how.seat ? how.seat->silence : Milliseconds(0));
    }
    bool take_turn(std::unique_lock<std::mutex> &lock, const Sending &how);
    void pass_turn() noexcept;
    void wake_writers() noexcept;
    bool write_sending(const Sending &how);
    bool write_sealed(TlsSession &session, Stream::Pieces frame, const Sending &how);
    bool queue(Stream::Pieces frame, const std::shared_ptr<TlsSession> &session) noexcept;
    bool take_queue(std::unique_lock<std::mutex> &lock) noexcept;
    bool add(Stream::Pieces pieces) noexcept;
    bool seal(TlsSession &session, Stream::Pieces pieces, size_t least) noexcept;
    void drop_sent(size_t left) noexcept;
    void write_queue(std::unique_lock<std::mutex> &lock);
    void watch() noexcept;
    bool ask_loop() noexcept;
    void leave_to_loop() noexcept;
    void fail() noexcept;
    void replace(std::shared_ptr<Stream> &side);

    mutable std::mutex streams_mutex_;
    std::shared_ptr<Stream> in_;  // belongs to the read role
    std::shared_ptr<Stream> out_; // belongs to the write role; mostly the same one
    std::shared_ptr<Stream> next_;
    std::atomic<bool> lost_{false};

    Seat *reader_ = nullptr; // who has the read role; nullptr: the event loop watches
    Seat loop_seat_;         // stands for the event loop while it reads
    std::vector<Seat *> waiting_;
    FrameReader frames_; // this and the next six belong to the reader
    FrameReader sealed_frames_;
    bool unread_ = false;       // the stream may have more without the socket telling
    bool slow_ = false;         // who read last had to wait for long
    std::atomic<Moment> heard_; // when the peer last gave a sign; others may look
    Moment probed_ = never;     // when it was asked for one since then
    uint64_t taken_ = 0;        // Stream::taken() at that moment
    bool takes_ = false;        // it had changed since the look before
    bool held_ = false;         // something lay here then that was still to be sent

    /// A thread that waits for the write role.
    struct Turn {
        std::condition_variable signal;
        bool come = false; // the role is the thread's now, and it must pass it on, whatever else has happened
        Turn *behind = nullptr;
    };

    std::mutex out_mutex_;
    Turn *next_turn_ = nullptr;                 // who gets the write role next; the others stand behind
    bool writing_ = false;                      // somebody has the write role
    Buffer queued_;                             // frames that the one with the write role sends too
    std::shared_ptr<TlsSession> queue_session_; // that they are to be sealed in; mostly none
    std::shared_ptr<TlsSession> seal_;
    Buffer from_queue_; // this and the next two belong to the write role: what it has taken from there
    Buffer sending_;    // what the socket gets next, with everything sealed that is to be
    size_t sent_ = 0;   // bytes of it that are out
    std::atomic<bool> seal_everything_{false};

    // What the event loop does for the link. It begins to watch an idle one only after a moment, because whoever
    // has left the read role mostly comes back for the next call.
    std::atomic<uint32_t> readers_{0};         // how often it was taken
    std::atomic<uint32_t> settled_readers_{0}; // when the loop last looked
    std::atomic<bool> attended_{false};        // the loop will look again
    std::atomic<bool> watched_{false};         // it watches for what arrives
    std::atomic<bool> stuck_{false};           // something is to be written, and nobody waits for the socket
};

} // namespace tanvoro
