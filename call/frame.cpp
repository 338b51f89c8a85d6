// The call frame: what happens between an exported function and the work behind it.
#include "call/attempt.h"

#include "platform/clock.h"
#include "platform/codec.h"
#include "platform/connection.h"
#include "platform/thread.h"
#include "platform/ticket.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <new>
#include <optional>
#include <utility>
#include <vector>

namespace tanvoro {

namespace {

constexpr Milliseconds retry_pause(2000);

Slot failure(const Function &function, TanvoroResult result) noexcept {
    const bool number = function.returns == Returns::Result || function.returns == Returns::Int32;
    return number ? slot(result) : Slot();
}

Outcome failed(const Function &function, TanvoroResult result) noexcept {
    return {failure(function, result), false};
}

// ---- Repeating a call on a connection that comes back by itself

/// Since when a call has been tidying up without an answer, and at whose server; see time_to_tidy(). The calls that
/// it starts share this.
struct Silence {
    std::atomic<Moment> since{never};
    std::atomic<const TanvoroServerHandle *> server{nullptr};
};

/// What is known of the work that runs on this thread: whether it may be started again, and whether it leaves
/// something in its outputs when it fails. Work that must not run twice takes the work that called it along: that
/// would run it again. A request that must not go out twice only ends the call that sent it.
class RunningWork {
public:
    /// `silence`: that of the work which has started this one, when that runs on another thread.
    explicit RunningWork(std::shared_ptr<Silence> silence) noexcept
        : outer_(std::exchange(innermost_, this)), outermost_(outer_ ? outer_->outermost_ : this),
          silence_(std::move(silence)) {}
    ~RunningWork() {
        innermost_ = outer_;
        if (!repeatable_) forbid_repeats();
    }
    RunningWork(const RunningWork &) = delete;
    RunningWork &operator=(const RunningWork &) = delete;

    bool may_repeat() const noexcept { return repeatable_ && !sent_; }
    bool outputs_set() const noexcept { return outputs_set_; }
    static void forbid_repeats() noexcept {
        if (innermost_) innermost_->repeatable_ = false;
    }
    static void forbid_repeats_of_this_call() noexcept {
        if (innermost_) innermost_->sent_ = true;
    }
    static void set_outputs() noexcept {
        if (innermost_) innermost_->outputs_set_ = true;
    }
    /// NULL when no work runs on this thread, or without memory.
    static std::shared_ptr<Silence> silence() noexcept {
        if (!innermost_) return nullptr;
        std::shared_ptr<Silence> &silence = innermost_->outermost_->silence_;
        try {
            if (!silence) silence = std::make_shared<Silence>();
        } catch (const std::bad_alloc &) { // then each step has the whole time
        }
        return silence;
    }
    static void end_silence() noexcept {
        if (innermost_ && innermost_->outermost_->silence_) innermost_->outermost_->silence_->since = never;
    }

private:
    static thread_local RunningWork *innermost_;

    RunningWork *outer_;
    RunningWork *outermost_;
    std::shared_ptr<Silence> silence_; // the outermost one's is made when somebody asks for it
    bool repeatable_ = true;
    bool sent_ = false;
    bool outputs_set_ = false;
};

thread_local RunningWork *RunningWork::innermost_ = nullptr;

/// The counts that the caller passed in and gets back changed.
class Counts {
public:
    Counts() = default;
    Counts(Fields parameters, const Slot *arguments) {
        for (size_t i = 0; i < parameters.size(); i++) {
            const Field &parameter = parameters[i];
            if (parameter.direction != Direction::InOut || parameter.type != Type::Int32 || !arguments[i].pointer)
                continue;
            auto *place = argument<int32_t *>(arguments[i]);
            kept_.emplace_back(place, *place);
        }
    }
    void restore() const noexcept {
        for (const auto &[place, value] : kept_) *place = value;
    }

private:
    std::vector<std::pair<int32_t *, int32_t>> kept_;
};

/// A first attempt that was made without a thread.
struct First {
    Moment start;
    Counts counts = {};
    Outcome outcome = {};
};

// ---- Canceled calls

/// Whether the server has made something for the call that somebody has to take back.
bool has_made_something(const Function &function, const Outcome &outcome) noexcept {
    return function.undone_by && outcome.written && outcome.value.i32 == TANVORO_RESULT_OK;
}

Outcome work(const Function &function, const Slot *arguments, bool own_ticket, std::optional<First> first = {},
             std::shared_ptr<Silence> silence = {});

/// Closes the session that the call has opened, or removes what its answer names. When the link has broken
/// meanwhile, that is done on the next one, if it comes soon.
void take_back(const Function &function, const Slot *arguments) noexcept {
    const Function &undoing = *function.undone_by;
    std::array<Slot, 3> block{}; // a session, perhaps a name, and no ticket
    for (size_t i = 0; i < function.parameters.size(); i++) {
        const Field &parameter = function.parameters[i];
        if (parameter.type == Type::Session) block[0] = arguments[i];
        if (parameter.type == Type::Text && parameter.direction == Direction::Out && undoing.parameters.size() == 3)
            if (const void *name = arguments[i].pointer) block[1] = slot(*static_cast<char *const *>(name));
    }
    const TicketScope whatever_is_canceled(-1);
    const int32_t seconds = time_to_tidy(server_of(function, arguments));
    if (seconds == 0) return;
    const LimitedCalls calls(seconds);
    // One that has gone out on a link that was just breaking is made again: finding nothing does no harm, and what
    // stays would stay for ever.
    const int32_t result = call(undoing, block.data()).i32;
    const bool may_be_left = result == TANVORO_RESULT_CONNECTION_FAILED || result == TANVORO_RESULT_OUT_OF_MEMORY;
    if (!may_be_left) return;
    try {
        work(undoing, block.data(), true);
    } catch (...) { // still no memory for that: it stays
    }
}

/// What a call gives whose ticket has been canceled, though it was answered.
Outcome canceled(const Function &function, const Slot *arguments, const Outcome &outcome) noexcept {
    if (has_made_something(function, outcome)) take_back(function, arguments);
    if (outcome.written) clear_outputs(function.parameters, arguments);
    const auto count = function.answer >= 0 ? argument<int32_t *>(arguments[function.answer]) : nullptr;
    if (count) *count = TANVORO_RESULT_CANCELED;
    return {slot(TANVORO_RESULT_CANCELED), outcome.written};
}

// ---- The work

/// Whether a body has failed because its own session on the server has ended with the connection `uid`. One of the
/// program's would be gone the next time, too.
bool has_lost_own_session(const Function &function, const Outcome &outcome, const TanvoroServerHandle *server,
                          int32_t uid) noexcept {
    const auto is_session = [](const Field &parameter) { return parameter.type == Type::Session; };
    return server && function.body && outcome.value.i32 == TANVORO_RESULT_INVALID_HANDLE &&
           read_shared(server->uid) != uid && std::ranges::none_of(function.parameters, is_session);
}

/// Runs the work of a call. On a handle that reconnects by itself it starts again, as long as the connection is
/// down and the handle's time limit allows.
Outcome work(const Function &function, const Slot *arguments, bool own_ticket, std::optional<First> first,
             std::shared_ptr<Silence> silence) {
    const TanvoroServerHandle *server = function.checks == Checks::Full ? server_of(function, arguments) : nullptr;
    const bool single = function.checks == Checks::Ticket || function.returns != Returns::Result;
    TanvoroNBTicket *ticket = ticket_of(function, arguments);
    const Moment start = first ? first->start : clock_now();
    const RunningWork running(std::move(silence));
    if (first && function.once) do_not_repeat();
    if (first && function.sent_once) do_not_send_again();
    const Counts counts = first                ? first->counts
                          : reconnects(server) ? Counts(function.parameters, arguments)
                                               : Counts();
    for (;;) {
        if (server && !is_handle(server)) return failed(function, TANVORO_RESULT_INVALID_HANDLE);
        const bool repeats = !single && reconnects(server);
        const int32_t limit = server ? LimitedCalls::time_limit(server) : 0;
        const int32_t uid = server ? read_shared(server->uid) : 0;
        Outcome outcome = first                             ? std::exchange(first, std::nullopt)->outcome
                          : server && !is_connected(server) ? failed(function, TANVORO_RESULT_CONNECTION_FAILED)
                                                            : attempt(function, arguments);
        if (single) return outcome;
        if (has_lost_own_session(function, outcome, server, uid))
            outcome.value = slot(TANVORO_RESULT_CONNECTION_FAILED);
        // With what a body leaves in its outputs when it fails.
        const auto end = [&] { return Outcome{outcome.value, outcome.written || running.outputs_set()}; };
        if (!own_ticket && nb_is_canceled(ticket)) return canceled(function, arguments, end());
        // The limit counts whole seconds: an attempt right at it, a little late after its pauses, is not the last.
        const auto late = [&] {
            return limit > 0 && std::chrono::floor<std::chrono::seconds>(clock_now() - start).count() > limit;
        };
        if (outcome.value.i32 != TANVORO_RESULT_CONNECTION_FAILED || !repeats || late() || !running.may_repeat())
            return end();
        // Canceled may also be a ticket that this one works for.
        if (!pause(ticket, retry_pause)) return canceled(function, arguments, end());
        // An answer can have that result, too. What has come with it goes before the counts that belong to it.
        if (end().written) clear_outputs(function.parameters, arguments, true);
        counts.restore();
    }
}

// ---- Work on a ticket

/// A call on its way to its work.
struct Job {
    const Function &function;
    const Slot *arguments;
    bool traced;
    int32_t call_id;
    bool own_ticket; // the frame's, not the caller's
    std::optional<First> first = {};
    std::shared_ptr<Silence> silence = {};
};

/// The work as the call trace sees it.
int32_t serve(const Job &job) noexcept {
    const auto &[function, arguments, traced, call_id, own_ticket, first, silence] = job;
    CallTrace trace;
    if (traced) [[unlikely]] {
        trace = CallTrace(tanvoro_get_tshx(server_of(function, arguments)));
        trace.enter_work(function, call_id);
    }
    Outcome outcome;
    try {
        outcome = work(function, arguments, own_ticket, first, silence);
    } catch (...) {
        outcome = failed(function, result_of_exception());
    }
    if (trace) [[unlikely]]
        trace.exit_work(function, arguments, call_id, outcome);
    return outcome.value.i32;
}

/// A call that goes on after its caller has got its thread back: it has its own argument block, copies of the
/// inputs when the handle asks for them, and a ticket record of its own, because an abandoned one may serve the
/// next call. It releases itself when it has ended the ticket.
struct Detached : StartedCall {
    ArgumentBlock inputs;
    std::vector<Slot> arguments;
    TanvoroNBTicket ticket;
    Job job;

    Detached(const Function &function, const Slot *caller, TanvoroServerHandle *server, bool copies, bool traced,
             int32_t call_id)
        : arguments(caller, caller + function.parameters.size()), ticket{-1, server}, job{function, nullptr, traced,
                                                                                          call_id, false} {
        if (copies) {
            inputs = ArgumentBlock::snapshot(function.parameters, caller);
            std::copy_n(inputs.slots(), arguments.size(), arguments.begin());
        }
        arguments.back() = slot(&ticket);
        job.arguments = arguments.data();
        job.silence = RunningWork::silence();
    }

    /// What a worker does with it.
    Work work() noexcept {
        const auto run = [](void *state) noexcept {
            const std::unique_ptr<Detached> call(static_cast<Detached *>(state));
            call->ticket.ticket_id = nb_current_ticket();
            return serve(call->job);
        };
        return {run, this, job.function.procedure != nullptr};
    }

    /// Makes a remote call on a ticket that has begun. It takes a worker only when something has to be waited for.
    void begin() noexcept {
        int32_t result;
        try {
            job.first = First{.start = clock_now()};
            if (comes_back(ticket.server_handle)) job.first->counts = {job.function.parameters, job.arguments};
            result = begin_attempt(job.function, job.arguments, *this);
        } catch (...) {
            result = result_of_exception();
        }
        if (result == call_must_wait) {
            job.first = {};
            go_on(TANVORO_RESULT_OUT_OF_MEMORY);
        } else if (result != 0) {
            end(failed(job.function, static_cast<TanvoroResult>(result)));
        }
    }

    void ended(int32_t status, Buffer &reply) noexcept override {
        Outcome outcome;
        try {
            outcome = end_attempt(job.function, job.arguments, ticket.server_handle, status, reply);
        } catch (...) {
            outcome = failed(job.function, result_of_exception());
        }
        end(outcome);
    }

private:
    void end(const Outcome &outcome) noexcept {
        const bool is_canceled = job.function.returns == Returns::Result && nb_is_canceled(&ticket);
        const bool is_lost =
            outcome.value.i32 == TANVORO_RESULT_CONNECTION_FAILED && comes_back(ticket.server_handle);
        // What was made is taken back with another call, and a lost call may be repeated: both wait.
        if (job.first && (is_canceled ? has_made_something(job.function, outcome) : is_lost)) {
            job.first->outcome = outcome;
            return go_on(outcome.value.i32);
        }
        finish((is_canceled ? canceled(job.function, job.arguments, outcome) : outcome).value.i32);
    }
    /// Leaves the call to a worker, or ends it when there is none.
    void go_on(int32_t otherwise) noexcept {
        if (!nb_go_on(ticket.ticket_id, work())) finish(otherwise);
    }
    void finish(int32_t result) noexcept {
        const int32_t id = ticket.ticket_id;
        delete this;
        nb_end(id, result);
    }
};

// ---- The frame

/// What the frame makes of a call's handle and ticket.
enum class Verdict {
    Passed,
    Refused, // the call ends here
    Foreign, // the record is no server handle: nothing is called
    Down,    // no connection: nothing is called
};

class CallFrame {
public:
    CallFrame(const Function &function, Slot *arguments) noexcept : function_(function), arguments_(arguments) {}

    Slot call() {
        const HandleUse use(named_server());
        in_use_ = static_cast<bool>(use);
        const Verdict verdict = examine();
        const CallTrace trace(extension_);
        traced_ = static_cast<bool>(trace);
        if (traced_) [[unlikely]]
            call_id_ = trace.enter_wrapper(function_, arguments_);

        if (verdict == Verdict::Refused) return failed_call(TANVORO_RESULT_INVALID_HANDLE).value;
        if (is_valid()) write_shared(server_->progress_label, const_cast<char *>(function_.name));
        TanvoroNBTicket *ticket = function_.ticketed ? ticket_of(function_, arguments_) : nullptr;
        TanvoroServerHandle *ticket_server = ticket ? std::exchange(ticket->server_handle, nullptr) : nullptr;

        Outcome outcome;
        if (verdict != Verdict::Passed)
            outcome = skip(verdict);
        else if (!function_.ticketed)
            outcome = attempt(function_, arguments_);
        else if (ticket)
            outcome.value = slot(start(ticket, ticket_server));
        else if (is_served_in_process())
            return attempt(function_, arguments_).value;
        else
            outcome.value = slot(run_to_its_end());

        if (traced_) [[unlikely]] {
            const Listing listing = !function_.ticketed ? Listing::Always : ticket ? Listing::Never : Listing::Once;
            trace.exit_wrapper(function_, arguments_, call_id_, listing, outcome);
        }
        return outcome.value;
    }

private:
    /// Looks at the call's handle and ticket. Nothing that they point to is followed before they are known to be
    /// what they should be.
    Verdict examine() noexcept {
        if (function_.checks == Checks::None) return Verdict::Passed;
        if (!find_server()) return Verdict::Refused;
        if (function_.ticketed) {
            const TanvoroNBTicket *ticket = ticket_of(function_, arguments_);
            if (ticket && !readable(ticket)) return Verdict::Refused;
        }
        if (function_.checks != Checks::Full) return Verdict::Passed;
        if (!server_) return function_.null_handle ? Verdict::Passed : Verdict::Refused;
        // The version queries and the counts, which have no TanvoroResult, are skipped instead.
        const bool refusable = function_.returns == Returns::Result || !function_.ticketed;
        if (!is_valid()) return refusable ? Verdict::Refused : Verdict::Foreign;
        if (extension_ && (extension_->copy_nb_input_buffers & ~1) != 0) {
            tanvoro_trace("ERROR: uninitialized field in tshx, when calling %s\n", function_.name);
            if (refusable) return Verdict::Refused;
        }
        return is_connected(server_) ? Verdict::Passed : Verdict::Down;
    }

    /// The handle that the call is for, whatever it is; NULL when the session that should name it cannot be read.
    const TanvoroServerHandle *named_server() noexcept {
        if (function_.checks == Checks::None || function_.parameters.empty()) return nullptr;
        const size_t place = function_.connection;
        const bool in_session = function_.parameters[place].type == Type::Session;
        const auto *session = in_session ? argument<TanvoroSessionHandle *>(arguments_[place]) : nullptr;
        named_ = !session || readable(session);
        return named_ ? server_of(function_, arguments_) : nullptr;
    }

    /// False when the handle, or the session that should name it, cannot be read.
    bool find_server() noexcept {
        if (!named_) return false;
        TanvoroServerHandle *server = server_of(function_, arguments_);
        if (server && !in_use_ && !readable(server, sizeof *server)) return false;
        server_ = server;
        extension_ = in_use_ ? tanvoro_get_tshx(server) : nullptr;
        return true;
    }

    /// Whether the record is a handle on which calls can be made.
    bool is_valid() const noexcept { return in_use_ && read_shared(server_->self) == server_; }

    /// What a call returns without any work. The trace of a version query shows that it has lost its connection.
    Outcome skip(Verdict verdict) noexcept {
        if (verdict == Verdict::Foreign) return failed_call(TANVORO_RESULT_INVALID_HANDLE);
        if (function_.ticketed && function_.returns == Returns::Nothing) arguments_[0] = {};
        return failed_call(TANVORO_RESULT_CONNECTION_FAILED);
    }

    /// A call that never began. Where the answer is a count, that holds the failure too.
    Outcome failed_call(TanvoroResult result) noexcept {
        if (function_.answer >= 0)
            if (auto *count = argument<int32_t *>(arguments_[function_.answer])) *count = result;
        return failed(function_, result);
    }

    bool is_served_in_process() const noexcept {
        return function_.exported && function_.procedure && read_shared(server_->use_lpc);
    }

    /// Runs the call for a caller that waits for it: on the caller's own thread.
    int32_t run_to_its_end() {
        TanvoroNBTicket own = {0, server_};
        Slot &place = arguments_[function_.parameters.size() - 1];
        place = slot(&own);
        Job job = {function_, arguments_, traced_, call_id_, true};
        const auto run = [](void *state) noexcept { return serve(*static_cast<const Job *>(state)); };
        std::optional<TicketScope> also_in_callbacks; // which make no other calls after a cancel
        if (function_.undoes) also_in_callbacks.emplace(nb_current_ticket());
        const int32_t result = nb_run(&own, {run, &job}, function_.name);
        place = {};
        return result;
    }

    /// Whether the work must not read the caller's inputs. A program can ask for that on a handle. Among the
    /// functions without one are the connects, which may need their inputs for as long as the connection lasts.
    bool needs_copies() const noexcept {
        if (function_.checks == Checks::Ticket) return true;
        return function_.checks == Checks::Full && extension_ && extension_->copy_nb_input_buffers;
    }

    /// Starts the call on the caller's ticket. When that fails, because an earlier call has it still, for instance,
    /// the ticket goes on naming the server that it named before.
    int32_t start(TanvoroNBTicket *ticket, TanvoroServerHandle *ticket_server) {
        auto call = std::make_unique<Detached>(function_, arguments_, server_, needs_copies(), traced_, call_id_);
        ticket->server_handle = server_;
        const bool alone = is_remote_call(function_) && !traced_;
        const int32_t result =
            alone ? nb_begin(ticket, function_.name) : trpc_nb_spawn2(ticket, call->work(), function_.name);
        if (result != 0) {
            ticket->server_handle = ticket_server;
            return result;
        }
        Detached *const going = call.release();
        if (alone) {
            going->ticket.ticket_id = ticket->ticket_id;
            going->begin();
        }
        return 0;
    }

    const Function &function_;
    Slot *arguments_;
    bool named_ = true;   // the call's handle can be told
    bool in_use_ = false; // it is one, and stays as long as the call
    TanvoroServerHandle *server_ = nullptr;
    const TanvoroServerHandleExtension *extension_ = nullptr;
    bool traced_ = false;
    int32_t call_id_ = 0;
};

} // namespace

Slot call(const Function &function, Slot *arguments) {
    const ProgramCall outermost;
    if (!core_library_fits) return failure(function, TANVORO_RESULT_LIBRARIES_NOT_COMPATIBLE);
    try {
        return CallFrame(function, arguments).call();
    } catch (...) {
        return failure(function, result_of_exception());
    }
}

void do_not_repeat() noexcept {
    RunningWork::forbid_repeats();
}

void do_not_send_again() noexcept {
    RunningWork::forbid_repeats_of_this_call();
}

void outputs_are_set() noexcept {
    RunningWork::set_outputs();
}

int32_t time_to_tidy(const TanvoroServerHandle *server, bool waits) noexcept {
    constexpr std::chrono::seconds all(10);
    if (!server) return 0; // a session that was not opened names none
    const std::shared_ptr<Silence> silence = RunningWork::silence();
    if (!silence) return all.count();
    const Moment now = clock_now();
    Moment since = silence->since;
    if (since == never && !waits) return all.count();
    if (since == never && silence->since.compare_exchange_strong(since, now)) {
        silence->server = server;
        return all.count();
    }
    const auto left = std::chrono::ceil<std::chrono::seconds>(since + all - now).count();
    // Another server may answer at once.
    const int32_t least = silence->server != server && is_connected(server);
    return std::max(static_cast<int32_t>(left), least);
}

int32_t tidying_limit(const TanvoroServerHandle *server) noexcept {
    const int32_t limit = LimitedCalls::time_limit(server);
    const int32_t left = std::max(time_to_tidy(server), 1);
    return limit > 0 ? std::min(limit, left) : left;
}

void server_has_answered() noexcept {
    RunningWork::end_silence();
}

TanvoroResult result_of_exception() noexcept {
    try {
        throw;
    } catch (const std::bad_alloc &) {
        return TANVORO_RESULT_OUT_OF_MEMORY;
    } catch (...) {
        return TANVORO_RESULT_GENERAL_FAILURE;
    }
}

} // namespace tanvoro
