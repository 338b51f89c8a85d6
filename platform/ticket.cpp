// The ticket registry.
//
// A ticket goes through these states. It leaves the registry from the last one, at once when it was abandoned:
//
//     running ──the function returns──▶ returned ──the last callbacks have run──▶ settled ──nb_destroy──▶ gone
//
// The result shows from `returned` on, waits end at `settled`. A cancel is a mark beside that. The ticket of nb_run
// lies on the stack of the thread that runs the work and is gone when nb_run returns; others who wait for it learn
// of the end, but not of the result.
//
// A remote call on a caller's ticket has no thread. Who waits for the end of the ticket waits for the call's reply
// first, and so reads for itself.
//
// Locks. The registry consists of shards with a lock each, which guards everything in the shard's tickets. Ids are
// handed to threads in blocks, and a block lies in one shard, so that a thread that makes one call after another
// finds its lock free and its memory in its cache. A thread never holds two of these locks, and none while it
// waits, runs the work, a callback or a hook. What follows from that:
//
// - After such a pause a ticket is looked up again, because it may have gone. A ticket whose callback runs stays:
//   `calling` keeps it from being settled, and others from running a second callback at the same time.
// - A ticket that works for another one has a hook on it, which carries a cancel inwards. The hook is set before
//   the outer ticket is asked whether it is canceled, and a cancel sets its mark before it looks for hooks: one of
//   the two always sees the other.
// - A hook leaves its list before it is woken, and its destructor waits while that runs.
//
// A child made by fork has none of the threads that worked on tickets or held locks. It begins with an empty
// registry, and what the forking thread was in the middle of finds its tickets gone.
#include "platform/ticket.h"

#include "platform/client_end.h"
#include "platform/thread.h"
#include "platform/trace.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <new>
#include <optional>
#include <pthread.h>
#include <thread>
#include <utility>

namespace tanvoro {

namespace {

constexpr int32_t no_such_ticket = TANVORO_RESULT_BAD_PARAM;

void link(TicketLink *&first, TicketLink &link) noexcept {
    link.next = first;
    link.place = &first;
    if (first) first->place = &link.next;
    first = &link;
}

/// False when the link is in no list.
bool unlink(TicketLink &link) noexcept {
    if (!link.place) return false;
    *link.place = link.next;
    if (link.next) link.next->place = link.place;
    link.place = nullptr;
    return true;
}

/// A thread that waits for something to happen to a ticket.
struct Waiter : TicketLink {
    std::condition_variable signal;
    bool for_progress = false; // too; thousands may wait for the end of a call that reports often
};

struct Callback {
    TicketCallback function = nullptr;
    char *state = nullptr;
    float percent_step = 0; // 0 or less: no condition
    int32_t count_step = 0;
    float percent = 0; // at its last call
    int32_t count = 0;
    bool last = false; // it has been called for the end
};

enum CallbackKind { on_end, on_end_too, on_progress, callback_kinds };

/// How far a thread has seen a ticket come.
struct Reader {
    uint32_t thread;
    float percent;
    int32_t count;
};

bool has_grown(float percent, float before, float step) noexcept {
    return step > 0 && percent - before >= step;
}
bool has_grown(int32_t count, int32_t before, int32_t step) noexcept {
    return step > 0 && int64_t{count} - before >= step;
}

struct ThreadState {
    int32_t ticket_id = -1; // the ticket that the thread works for
    TicketScope::LateCalls late_calls = TicketScope::LateCalls::Made;
    const TicketScope *scope = nullptr; // the innermost
    uint32_t number = 0;                // 0: not numbered yet
    uint32_t next_id = 0;               // in the thread's block of ids; at the border of one, it has none
};
constinit thread_local ThreadState this_thread;

struct Ticket : TicketLink {
    Ticket(TanvoroNBTicket *record, const Work &work, const char *name, bool on_stack) noexcept
        : record(record), server(record->server_handle), work(work), name(name), on_stack(on_stack) {}

    bool is_canceled() const noexcept { return canceled || outer_canceled; }
    bool settled() noexcept { return returned && !calling && !due(); }
    bool calls_back() const noexcept { return calling && caller == std::this_thread::get_id(); }
    /// Whether the calling thread need not wait for the end any more.
    bool over() noexcept { return settled() || (returned && calls_back()); }

    /// The callback that should be called next.
    Callback *due() noexcept {
        for (Callback &callback : callbacks)
            if (callback.function && !callback.last &&
                (returned || has_grown(percent, callback.percent, callback.percent_step) ||
                 has_grown(count, callback.count, callback.count_step)))
                return &callback;
        return nullptr;
    }

    /// What the calling thread has seen.
    Reader &reader() noexcept {
        static constinit std::atomic<uint32_t> threads{0};
        if (this_thread.number == 0) this_thread.number = ++threads;
        const auto end = readers.begin() + std::min<size_t>(reader_count, readers.size());
        const auto known = std::find_if(readers.begin(), end,
                                        [](const Reader &reader) { return reader.thread == this_thread.number; });
        if (known != end) return *known;
        return readers[reader_count++ % readers.size()] = {this_thread.number, 0, 0};
    }

    /// Has everybody who waits for something of this ticket look again.
    void notify() noexcept {
        for (TicketLink *waiter = waiters; waiter; waiter = waiter->next)
            static_cast<Waiter *>(waiter)->signal.notify_one();
    }
    void progress(float now, int32_t count_increment) noexcept {
        percent = now;
        count = static_cast<int32_t>(static_cast<uint32_t>(count) + static_cast<uint32_t>(count_increment));
        for (TicketLink *waiter = waiters; waiter; waiter = waiter->next)
            if (static_cast<Waiter *>(waiter)->for_progress) static_cast<Waiter *>(waiter)->signal.notify_one();
    }

    int32_t id = 0;
    TanvoroNBTicket *record;
    const TanvoroServerHandle *server;
    Work work;
    const char *name;
    bool on_stack;
    int32_t uid = 0;   // the connection and the number of the remote call that runs without a thread
    uint32_t call = 0; // 0: none

    bool returned = false;
    bool calling = false;
    bool left = false;      // a worker will call the callbacks
    bool stranded = false;  // none was to be had: whoever waits for the end calls them, or a worker later on
    std::thread::id caller; // runs the callback
    bool abandoned = false;
    bool canceled = false;
    bool outer_canceled = false; // a ticket that this one works for is canceled
    int32_t result = TANVORO_RESULT_PENDING;
    float percent = 0; // as reported; readers see 100 once the function has returned
    int32_t count = 0;
    std::array<Callback, callback_kinds> callbacks;
    TicketLink *hooks = nullptr;
    TicketLink *waiters = nullptr;

    std::array<Reader, 8> readers; // the latest ones; whoever fell out counts as one that has seen nothing
    size_t reader_count = 0;
};

constexpr uint32_t block_size = 64; // ids

struct alignas(64) Shard {
    std::mutex mutex;
    std::condition_variable hook_returned;
    std::array<TicketLink *, block_size> tickets{};

    Ticket *find(int32_t id) const noexcept {
        TicketLink *link = tickets[static_cast<uint32_t>(id) % block_size];
        while (link && static_cast<Ticket *>(link)->id != id) link = link->next;
        return static_cast<Ticket *>(link);
    }
};

using Shards = std::array<Shard, 64>;

constinit std::atomic<uint32_t> next_block{1};
constinit uint32_t process = 0; // how many forks lie behind it

Shards &shards() noexcept {
    alignas(Shards) static char memory[sizeof(Shards)]; // never released: threads may need it until the very end
    static Shards *shards = [] {
        pthread_atfork(nullptr, nullptr, [] {
            ++process;
            new (memory) Shards;
        });
        return new (memory) Shards;
    }();
    return *shards;
}

Shard &shard_of(int32_t id) noexcept {
    return shards()[static_cast<uint32_t>(id) / block_size % std::tuple_size_v<Shards>];
}

/// Gives the ticket an id and makes it known.
int32_t enter(Ticket &ticket) noexcept {
    for (;;) {
        if (this_thread.next_id % block_size == 0) this_thread.next_id = next_block++ * block_size;
        ticket.id = static_cast<int32_t>(this_thread.next_id++ & INT32_MAX);
        Shard &shard = shard_of(ticket.id);
        const std::lock_guard lock(shard.mutex);
        if (ticket.id == 0 || shard.find(ticket.id)) continue; // 0 stands in records that were only zeroed
        link(shard.tickets[static_cast<uint32_t>(ticket.id) % block_size], ticket);
        return ticket.id;
    }
}

} // namespace

/// A ticket and the lock of its shard. Without a ticket when the id names none, or when it has gone during a pause.
class HeldTicket {
public:
    explicit HeldTicket(int32_t id) noexcept
        : id_(id), shard_(shard_of(id)), lock_(shard_.mutex), ticket_(shard_.find(id)) {}
    explicit HeldTicket(const TanvoroNBTicket *record) noexcept : HeldTicket(record ? record->ticket_id : -1) {}

    explicit operator bool() const noexcept { return ticket_; }
    Ticket *operator->() const noexcept { return ticket_; }

    /// Waits until the condition holds or the ticket has gone; false when the moment has come before.
    template <class Condition>
    bool wait(Moment end, Condition holds, bool for_progress = false) {
        if (holds(*ticket_)) return true;
        Waiter waiter;
        waiter.for_progress = for_progress;
        link(ticket_->waiters, waiter);
        const bool result = wait_until(waiter.signal, lock_, end, [&] { return !waiter.place || holds(*ticket_); });
        if (!unlink(waiter)) ticket_ = nullptr;
        return result;
    }
    /// Whether the calling thread holds up the end, so that a wait for it would never return.
    bool held_up() const noexcept { return !ticket_->returned && TicketScope::has(id_); }
    void wait_for_end() noexcept {
        if (ticket_->call != 0) pause([uid = ticket_->uid, call = ticket_->call] { attend_call(uid, call); });
        while (ticket_ && !ticket_->over()) {
            wait(never, [](Ticket &ticket) { return ticket.over() || (ticket.returned && ticket.stranded); });
            if (ticket_ && ticket_->stranded) call_callbacks();
        }
    }

    /// Notes a cancel in one of the ticket's marks and wakes whoever waits for it. Hooks that are set from now on
    /// belong to work that cleans up: neither this cancel nor a further one is for them.
    void cancel(bool Ticket::*mark) noexcept {
        if (std::exchange(ticket_->*mark, true)) return;
        ticket_->notify();
        TicketLink *hooks = std::exchange(ticket_->hooks, nullptr);
        if (hooks) hooks->place = &hooks;
        while (hooks) {
            auto &hook = static_cast<CancelHook &>(*hooks);
            unlink(hook);
            hook.running_ = true;
            pause([&] { hook.wake_(hook.state_); });
            hook.running_ = false;
            shard_.hook_returned.notify_all();
        }
        if (ticket_ && ticket_->call != 0)
            pause([uid = ticket_->uid, call = ticket_->call] { cancel_call(uid, call); });
    }

    /// Calls the callbacks that are due, one after another. A thread that is at it already goes on with them.
    /// `worker`: the thread works for nobody yet, and does for the ticket as long as that runs.
    void call_callbacks(bool worker = false) noexcept {
        if (ticket_->calling) return;
        ticket_->left = ticket_->stranded = false;
        while (Callback *due = ticket_->due()) {
            due->percent = ticket_->percent;
            due->count = ticket_->count;
            due->last = ticket_->returned;
            ticket_->calling = true;
            ticket_->caller = std::this_thread::get_id();
            pause([this, callback = *due, works = worker && !ticket_->returned] {
                std::optional<TicketScope> scope;
                if (works) scope.emplace(id_);
                call_program(callback.function, callback.state);
            });
            if (!ticket_) return;
            ticket_->calling = false;
            if (ticket_->returned) ticket_->notify();
        }
        if (ticket_->returned && ticket_->abandoned) remove();
    }

    /// The same on a worker.
    void leave_callbacks() noexcept;

    void finish(int32_t result) noexcept {
        end(result);
        call_callbacks();
    }
    void end(int32_t result) noexcept {
        ticket_->result = result;
        ticket_->returned = true;
        ticket_->call = 0;
        ticket_->notify();
    }

    /// No callback of the ticket starts any more, and it goes once it has settled.
    void abandon() noexcept {
        ticket_->abandoned = true;
        forget_record(ticket_->record); // which the program may release now
        ticket_->callbacks = {};
        if (ticket_->settled()) remove();
    }

    void remove() noexcept {
        ticket_->notify();
        while (ticket_->waiters) unlink(*ticket_->waiters);
        while (ticket_->hooks) unlink(*ticket_->hooks);
        unlink(*ticket_);
        forget_record(ticket_->record);
        if (!ticket_->on_stack) delete ticket_;
        ticket_ = nullptr;
    }

private:
    template <class Action>
    void pause(Action action) noexcept {
        lock_.unlock();
        action();
        lock_.lock();
        ticket_ = shard_.find(id_);
    }

    int32_t id_;
    Shard &shard_;
    std::unique_lock<std::mutex> lock_;
    Ticket *ticket_;
};

namespace {

/// Has a worker call the callbacks of a ticket. false when there is none to be had.
bool call_on_worker(int32_t id) noexcept {
    try {
        run_on_pool([id] {
            HeldTicket ticket(id);
            if (ticket) ticket.call_callbacks(true);
        });
        return true;
    } catch (...) { // no memory, or no more threads
        return false;
    }
}

/// Tries again, after a moment, to find workers for callbacks that have been left.
class Retry : public Watched {
public:
    static void later() noexcept {
        try {
            static const auto retry = std::make_shared<Retry>();
            EventLoop::instance().attend(retry);
        } catch (...) { // then it is up to whoever asks for the ticket next
        }
    }

private:
    void ready(bool) override {}
    void forsake() noexcept override {}
    bool settle() override {
        bool done = true;
        for (Shard &shard : shards())
            for (size_t i = 0; i < block_size; ++i)
                if (const int32_t id = stranded_in(shard, i); id != -1) {
                    call_on_worker(id);
                    done = false; // until nobody is left
                }
        return done;
    }
    static int32_t stranded_in(Shard &shard, size_t place) noexcept {
        const std::lock_guard lock(shard.mutex);
        for (const TicketLink *link = shard.tickets[place]; link; link = link->next)
            if (static_cast<const Ticket *>(link)->stranded) return static_cast<const Ticket *>(link)->id;
        return -1;
    }
};

} // namespace

void HeldTicket::leave_callbacks() noexcept {
    if (!ticket_->due()) {
        if (ticket_->returned && ticket_->abandoned && !ticket_->calling) remove();
        return;
    }
    if (ticket_->calling || std::exchange(ticket_->left, true)) return;
    bool found = false;
    pause([&] { found = call_on_worker(id_); });
    if (found || !ticket_) return;
    ticket_->left = false;
    if (ticket_->calling) return; // who has begun with them meanwhile goes on
    ticket_->stranded = true;
    ticket_->notify();
    pause(Retry::later);
}

// ---- Cancels that reach further than the ticket

CancelHook::CancelHook(int32_t ticket_id, void (*wake)(void *), void *state) noexcept
    : wake_(wake), state_(state), ticket_id_(ticket_id == -1 ? nb_current_ticket() : ticket_id), process_(process) {
    if (ticket_id_ == -1) return;
    {
        const HeldTicket ticket(ticket_id_);
        if (!ticket) return;
        if (ticket_id == -1 || !ticket->canceled) {
            link(ticket->hooks, *this);
            return;
        }
    }
    wake_(state_);
}

CancelHook::~CancelHook() {
    if (ticket_id_ == -1 || process_ != process) return;
    Shard &shard = shard_of(ticket_id_);
    std::unique_lock lock(shard.mutex);
    if (!unlink(*this)) shard.hook_returned.wait(lock, [this] { return !running_; });
}

namespace {

bool refuses_late_calls() noexcept {
    return this_thread.late_calls == TicketScope::LateCalls::Refused;
}

/// Carries the cancel of the ticket that the calling thread works for into one that begins. Where late calls are
/// refused, it counts as a cancel of that one itself, which also ends what begins on it only now.
class CancelFromOutside {
public:
    explicit CancelFromOutside(int32_t inner) noexcept
        : inner_(inner), mark_(refuses_late_calls() ? &Ticket::canceled : &Ticket::outer_canceled),
          hook_(-1, carry, this) {
        if (nb_is_canceled(nullptr)) carry(this);
    }

private:
    static void carry(void *self) noexcept {
        const auto &outside = *static_cast<CancelFromOutside *>(self);
        HeldTicket inner(outside.inner_);
        if (inner) inner.cancel(outside.mark_);
    }

    int32_t inner_;
    bool Ticket::*mark_;
    CancelHook hook_;
};

/// Ends a wait for one ticket when another one is canceled: by default that of the calling thread.
class Interruption {
public:
    Interruption(const TanvoroNBTicket *waited_for, const TanvoroNBTicket *canceled) noexcept
        : waited_for_(waited_for->ticket_id), hook_(canceled ? canceled->ticket_id : -1, raise, this) {
        if (nb_is_canceled(canceled)) raised_ = true;
    }
    explicit operator bool() const noexcept { return raised_; }

private:
    static void raise(void *self) noexcept {
        auto &interruption = *static_cast<Interruption *>(self);
        interruption.raised_ = true;
        const HeldTicket ticket(interruption.waited_for_);
        if (ticket) ticket->notify();
    }

    int32_t waited_for_;
    std::atomic<bool> raised_{false};
    CancelHook hook_;
};

int32_t run_work(const Work &work, const char *name) noexcept {
    try {
        return work.run(work.state);
    } catch (const std::bad_alloc &) {
        return TANVORO_RESULT_OUT_OF_MEMORY;
    } catch (...) {
        tanvoro_trace("%s ended with an exception\n", name);
        return TANVORO_RESULT_GENERAL_FAILURE;
    }
}

void serve(const Ticket &ticket) noexcept {
    const int32_t id = ticket.id;
    int32_t result;
    {
        const TicketScope scope(id);
        result = run_work(ticket.work, ticket.name);
    }
    HeldTicket(id).finish(result);
}

} // namespace

// ---- Starting and ending

namespace {

/// Runs the ticket's work on a worker. false when there is none to be had.
bool serve_on_worker(const Ticket &ticket) noexcept {
    try {
        run_on_pool([&ticket] { serve(ticket); });
        return true;
    } catch (...) { // no memory, or no more threads
        return false;
    }
}

/// Makes a ticket for the record: 0 or a TanvoroResult.
int32_t make_ticket(TanvoroNBTicket *record, const Work &work, const char *name, Ticket *&ticket) noexcept {
    {
        const HeldTicket former(record);
        if (former && former->record == record && !former->abandoned) return TANVORO_RESULT_CANNOT_REUSE_NBTICKET;
    }
    ticket = new (std::nothrow) Ticket(record, work, name, false);
    if (!ticket) return TANVORO_RESULT_OUT_OF_MEMORY;
    remember_record(record);
    return 0;
}

} // namespace

int32_t trpc_nb_spawn2(TanvoroNBTicket *record, Work work, const char *name) {
    Ticket *ticket;
    if (const int32_t failure = make_ticket(record, work, name, ticket)) return failure;
    const int32_t former_id = std::exchange(record->ticket_id, enter(*ticket));
    if (serve_on_worker(*ticket)) return 0;
    HeldTicket(record).remove();
    record->ticket_id = former_id;
    return TANVORO_RESULT_OUT_OF_MEMORY;
}

int32_t nb_begin(TanvoroNBTicket *record, const char *name) {
    Ticket *ticket;
    if (const int32_t failure = make_ticket(record, {nullptr, nullptr, true}, name, ticket)) return failure;
    record->ticket_id = enter(*ticket);
    return 0;
}

void nb_follow(int32_t ticket_id, int32_t uid, uint32_t call) noexcept {
    {
        const HeldTicket ticket(ticket_id);
        if (!ticket || ticket->returned) return;
        ticket->uid = uid;
        ticket->call = call;
        if (!ticket->canceled) return;
    }
    cancel_call(uid, call);
}

void nb_end(int32_t ticket_id, int32_t result) noexcept {
    HeldTicket ticket(ticket_id);
    if (!ticket) return; // the child of a fork has none
    ticket.end(result);
    ticket.leave_callbacks();
}

bool nb_go_on(int32_t ticket_id, Work work) noexcept {
    Ticket *going;
    {
        const HeldTicket ticket(ticket_id);
        if (!ticket) return false;
        ticket->work = work;
        ticket->call = 0;
        going = ticket.operator->();
    }
    return serve_on_worker(*going); // it stays as long as it runs
}

int32_t nb_run(TanvoroNBTicket *record, Work work, const char *name) {
    if (refuses_late_calls() && nb_is_canceled(nullptr)) return TANVORO_RESULT_CANCELED;
    Ticket own(record, work, name, true);
    const int32_t id = record->ticket_id = enter(own);
    int32_t result;
    {
        const CancelFromOutside outside(id);
        const TicketScope scope(id);
        result = run_work(work, name);
    }
    HeldTicket ticket(id);
    if (ticket) ticket.finish(result);
    if (ticket) ticket.wait_for_end();
    if (ticket) ticket.remove();
    return result;
}

int32_t nb_wait(TanvoroNBTicket *record) {
    HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    if (ticket.held_up()) return TANVORO_RESULT_BUSY;
    ticket.wait_for_end();
    return 0;
}

int32_t nb_destroy(TanvoroNBTicket *record) {
    return nb_wait_check_progress_and_destroy(record, nullptr, nullptr, nullptr);
}

int32_t nb_wait_check_progress_and_destroy(TanvoroNBTicket *record, float *percent, int32_t *count,
                                           int32_t *result) {
    HeldTicket ticket(record);
    if (ticket && !ticket.held_up()) ticket.wait_for_end();
    if (!ticket || ticket->abandoned) return no_such_ticket;
    if (percent) *percent = ticket->returned ? 100 : ticket->percent;
    if (count) *count = ticket->count;
    if (result) *result = ticket->result;
    ticket.abandon();
    return 0;
}

int32_t nb_abandon(TanvoroNBTicket *record) {
    HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    ticket.abandon();
    return 0;
}

// ---- Progress

int32_t nb_check_progress(TanvoroNBTicket *record, float *percent, int32_t *count, int32_t *result) {
    const HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    ticket->reader().percent = ticket->percent;
    ticket->reader().count = ticket->count;
    if (percent) *percent = ticket->returned ? 100 : ticket->percent;
    if (count) *count = ticket->count;
    if (result) *result = ticket->result;
    return 0;
}

int32_t nb_update_progress(TanvoroNBTicket *record, float percent, int32_t count_increment) {
    if (!record) return nb_is_canceled(nullptr);
    HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    ticket->progress(percent, count_increment);
    ticket.call_callbacks();
    return ticket && ticket->is_canceled();
}

void nb_report(int32_t ticket_id, float percent, int32_t count_increment) noexcept {
    HeldTicket ticket(ticket_id);
    if (!ticket || ticket->returned) return;
    ticket->progress(percent, count_increment);
    ticket.leave_callbacks();
}

int32_t nb_wait_for_progress(TanvoroNBTicket *record, float percent_increment, int32_t count_increment) {
    enum { reached, canceled = 2, ended };
    if (!record) return no_such_ticket;
    const Interruption interruption(record, nullptr);
    HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    if (ticket->calls_back() && ticket.held_up()) return ended; // no progress comes before the callback returns
    const Reader before = ticket->reader();
    int32_t answer = ended;
    const auto look = [&](Ticket &now) {
        if (has_grown(now.percent, before.percent, percent_increment) ||
            has_grown(now.count, before.count, count_increment))
            answer = reached;
        else if (now.is_canceled())
            answer = canceled;
        else
            return now.over() || interruption;
        return true;
    };
    ticket.wait(never, look, true);
    if (ticket) ticket->reader() = {before.thread, ticket->percent, ticket->count};
    return answer;
}

// ---- Cancels

int32_t nb_cancel(TanvoroNBTicket *record) {
    HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    ticket.cancel(&Ticket::canceled);
    return 0;
}

int32_t nb_is_canceled(const TanvoroNBTicket *record) noexcept {
    const int32_t id = record ? record->ticket_id : nb_current_ticket();
    if (id == -1) return 0;
    const HeldTicket ticket(id);
    return ticket && ticket->is_canceled();
}

bool pause(const TanvoroNBTicket *record, Milliseconds time) noexcept {
    const Moment end = clock_now() + time;
    {
        HeldTicket ticket(record ? record->ticket_id : nb_current_ticket());
        if (ticket) {
            const Sleeper sleeper;
            ticket.wait(end, [](Ticket &ticket) { return ticket.is_canceled(); });
            return !ticket || !ticket->is_canceled();
        }
    }
    Sleep(static_cast<uint32_t>(std::max<int64_t>(time.count(), 0)));
    return true;
}

int32_t nb_wait_on_nbt_or_cancel_or_timeout(TanvoroNBTicket *inner, TanvoroNBTicket *outer, int32_t seconds) {
    if (!inner) return no_such_ticket;
    const Moment end = seconds > 0 ? clock_now() + std::chrono::seconds(seconds) : never;
    const Interruption interruption(inner, outer);
    HeldTicket ticket(inner);
    if (!ticket) return no_such_ticket;
    if (ticket.held_up()) return TANVORO_RESULT_BUSY;
    const bool in_time = ticket.wait(end, [&](Ticket &ticket) { return ticket.over() || interruption; });
    if (!ticket) return no_such_ticket;
    if (ticket->over()) return ticket->result;
    return in_time ? TANVORO_RESULT_CANCELED : TANVORO_RESULT_TIMEOUT;
}

bool nb_outlasts(TanvoroNBTicket *inner, TanvoroNBTicket *outer, int32_t seconds) {
    if (nb_wait_on_nbt_or_cancel_or_timeout(inner, outer, seconds) != TANVORO_RESULT_TIMEOUT) return false;
    int32_t result = TANVORO_RESULT_PENDING;
    nb_check_progress(inner, nullptr, nullptr, &result);
    return result == TANVORO_RESULT_PENDING;
}

// ---- Callbacks

namespace {

int32_t add_callback(TanvoroNBTicket *record, CallbackKind kind, const Callback &callback) {
    HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    ticket->callbacks[kind] = callback;
    ticket.call_callbacks();
    return 0;
}

} // namespace

int32_t nb_register_callback(TanvoroNBTicket *record, TicketCallback callback, char *state) {
    return add_callback(record, on_end, {callback, state});
}

int32_t nb_register_aux_callback(TanvoroNBTicket *record, TicketCallback callback, char *state) {
    return add_callback(record, on_end_too, {callback, state});
}

int32_t nb_register_progress_callback(TanvoroNBTicket *record, TicketCallback callback, char *state,
                                      float percent_step, int32_t count_step) {
    return add_callback(record, on_progress, {callback, state, percent_step, count_step});
}

// ---- What others ask

bool nb_runs_remote_call(const TanvoroNBTicket *record) noexcept {
    const HeldTicket ticket(record);
    return ticket && !ticket->returned && ticket->work.remote_call;
}

bool nb_runs_on_caller(const TanvoroNBTicket *record) noexcept {
    const HeldTicket ticket(record);
    return ticket && ticket->on_stack;
}

namespace {

template <class Action>
void for_all_tickets(Action action) noexcept {
    for (Shard &shard : shards()) {
        const std::lock_guard lock(shard.mutex);
        for (const TicketLink *link : shard.tickets)
            for (; link; link = link->next) action(*static_cast<const Ticket *>(link));
    }
}

} // namespace

int32_t nb_server_handle_in_use(const TanvoroServerHandle *handle, int32_t own) {
    int32_t calls = 0;
    for_all_tickets([&](const Ticket &ticket) { calls += ticket.server == handle && !ticket.returned; });
    return std::max(calls - own, 0);
}

void nb_cancel_calls(const TanvoroServerHandle *handle) noexcept {
    for (int32_t id = 0; id != -1;) {
        id = -1;
        for_all_tickets([&](const Ticket &ticket) {
            const bool ends = ticket.returned || ticket.canceled || ticket.on_stack;
            if (ticket.server == handle && !ends) id = ticket.id;
        });
        HeldTicket ticket(id);
        if (ticket) ticket.cancel(&Ticket::canceled);
    }
}

int32_t nb_leave_server_handle(TanvoroNBTicket *record) noexcept {
    record->server_handle = nullptr;
    const HeldTicket ticket(record);
    if (!ticket) return no_such_ticket;
    ticket->server = nullptr;
    if (!ticket->abandoned) write_shared(ticket->record->server_handle, nullptr);
    return 0;
}

bool nb_calls_back(const TanvoroNBTicket *record) noexcept {
    const HeldTicket ticket(record);
    return ticket && ticket->calls_back();
}

void nb_set_next_id(int32_t id) noexcept {
    next_block = static_cast<uint32_t>(id) / block_size + (id % block_size != 0);
    this_thread.next_id = static_cast<uint32_t>(id);
}

int32_t nb_current_ticket() noexcept {
    return this_thread.ticket_id;
}

TicketScope::TicketScope(int32_t ticket_id, LateCalls late_calls) noexcept
    : before_(std::exchange(this_thread.ticket_id, ticket_id)),
      late_calls_before_(std::exchange(this_thread.late_calls, late_calls)),
      outer_(std::exchange(this_thread.scope, this)) {}

TicketScope::~TicketScope() {
    this_thread.ticket_id = before_;
    this_thread.late_calls = late_calls_before_;
    this_thread.scope = outer_;
}

bool TicketScope::has(int32_t ticket_id) noexcept {
    if (this_thread.ticket_id == ticket_id) return true;
    const TicketScope *scope = this_thread.scope;
    while (scope && scope->before_ != ticket_id) scope = scope->outer_;
    return scope;
}

// ---- Plain threads

struct nb_thread {
    osa_mutex *ended = osa_mutex_create();

    nb_thread() { osa_mutex_take(ended); }
    ~nb_thread() { osa_mutex_destroy(ended); }
    nb_thread(const nb_thread &) = delete;
    nb_thread &operator=(const nb_thread &) = delete;
};

int32_t nb_spawn_thread2(nb_thread **thread, void (*entry)(void *), void *argument) {
    try {
        auto made = std::make_unique<nb_thread>();
        run_on_pool([entry, argument, ended = made->ended] {
            entry(argument);
            osa_mutex_give(ended);
        });
        *thread = made.release();
        return 0;
    } catch (...) { // no memory, or no more threads to be had
        return TANVORO_RESULT_OUT_OF_MEMORY;
    }
}

void nb_wait_thread(nb_thread *thread) noexcept {
    osa_mutex_take(thread->ended);
    delete thread;
}

} // namespace tanvoro
