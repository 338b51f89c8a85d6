// The client's end of one connection: remote calls, and what the server sends between their replies.
#pragma once

#include "platform/channel.h"
#include "platform/connection.h"
#include "platform/fingerprints.h"
#include "platform/greeting.h"
#include "platform/link.h"

#include <algorithm>
#include <string>

namespace tanvoro {

class ClientEnd : public Link {
public:
    ClientEnd(std::unique_ptr<Stream> stream, FrameReader frames, const Admission &admission);
    ~ClientEnd() override;

    int32_t call(const RemoteCall &call, Buffer &reply);
    /// trpc_start_call, and what goes with it.
    int32_t start(const RemoteCall &call, StartedCall &started);
    using Link::start;
    void attend(uint32_t id) noexcept;
    void cancel(uint32_t id) noexcept;
    /// Tells the server which messages are wanted. With `wait` it returns when the server knows, or at the end.
    int32_t tell_interest(const Channel::Interest &interest, bool wait, Moment end = never);
    /// Seals every frame from now on, and has the server do the same once it agrees. Waits for that: 0 or a
    /// CallFailure.
    int32_t encrypt(bool on, Moment end);
    /// Sets how many seconds of silence are borne while nobody calls; 0 or less: the default. Calls bring their
    /// own.
    void set_idle_timeout(int32_t seconds) noexcept;

    int32_t con_handle() const noexcept { return admission_.con_handle; }
    /// A server that has gone in its sleep never tells that it wakes.
    bool asleep() const noexcept { return asleep_ && !lost(); }
    /// Goes on over the local pipe of that name. false when that cannot be done, which changes nothing.
    bool move_to_pipe(const char *name);

    std::shared_ptr<Channel> channel() {
        std::lock_guard lock(mutex_);
        return channel_;
    }
    /// Goes on with the channel of an earlier connection.
    void set_channel(std::shared_ptr<Channel> channel) {
        std::lock_guard lock(mutex_);
        channel_.swap(channel);
    }

    /// 1: the server has the same version of the procedure; 0: it has another one; -2: not known.
    int32_t compare_fingerprints(const Procedure &procedure) {
        std::lock_guard lock(mutex_);
        return fingerprints_.compare(procedure);
    }
    void set_fingerprints(FingerprintTable table) {
        std::lock_guard lock(mutex_);
        std::swap(fingerprints_, table);
    }

    /// Whether the server has refused a one-way call of the procedure.
    bool refused_one_way(std::string_view procedure) {
        std::lock_guard lock(mutex_);
        return std::ranges::find(refused_, procedure) != refused_.end();
    }

    int32_t uid = 0;

private:
    struct Call;
    struct Sitting;
    struct Exchange;

    bool handle(Frame &frame) override;
    void note_refusal(const Frame &frame);
    bool handle_message(Frame &frame);
    bool reads_always() const noexcept override { return true; }
    void ended() noexcept override;
    Moment look() noexcept override;

    Call &sit(Milliseconds silence, bool answered, uint32_t &id);
    void leave(Call &call) noexcept;
    void prepare(Call &call, bool answered) noexcept;
    Call *&chain_of(uint32_t id) noexcept;
    void add(Call &call) noexcept;
    Call *find(uint32_t id) noexcept;
    void forget(Call &call) noexcept;
    void part(Call &call) noexcept;
    void conclude(Call &call, int32_t status) noexcept;
    void look_after(const Call &call);
    void look_at(Moment moment);
    int32_t make(const Exchange &exchange, Call &call, FrameStart &start);
    int32_t secure(Call &call, Moment end);
    int32_t shake_hands(Call &call, Moment end);
    void give_up(uint32_t id);
    int32_t failure_of(const Call &call) const noexcept;
    static void cancel_waiting(void *call) noexcept;

    const Admission admission_;
    std::shared_ptr<Channel> channel_;
    FingerprintTable fingerprints_;
    std::vector<std::string> refused_; // procedures

    enum class Session { None, Begun, Made } session_ = Session::None; // for sealed frames
    std::condition_variable secured_;
    std::atomic<bool> asleep_{false};
    std::atomic<bool> moved_{false};

    std::vector<std::unique_ptr<Call>> calls_; // as many as have ever run at once
    std::vector<Call *> by_id_; // chains of those that wait for an answer; their number is a power of 2
    Call *free_ = nullptr;      // the others
    uint32_t last_id_ = 0;
    Moment next_look_ = never; // when the event loop looks after the calls that nobody waits for
};

} // namespace tanvoro
