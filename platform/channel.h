// The messages of a connection on their way to the program's callbacks, and who asked for which.
#pragma once

#include "platform/connection.h"
#include "platform/event_loop.h"

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace tanvoro {

/// Callbacks, interests and waiting messages of a connection. A reconnected one takes over those of the connection
/// before. Messages are delivered one at a time and in order, on a thread that comes when there is something to
/// deliver and leaves when there is nothing more; so a callback that waits holds up nobody else.
class Channel : public Watched, public std::enable_shared_from_this<Channel> {
public:
    Channel();
    ~Channel() override;

    /// Queues a message. The payload has a NUL behind it.
    void post(const TanvoroConMessage &message, Buffer payload);

    /// The callback gets what comes from now on, and nothing that waits already.
    void add(MessageCallback callback, void *state);
    /// Takes a callback out of whatever channel has it, and waits for its end unless called from inside it. false
    /// when there is none.
    static bool remove(MessageCallback callback, void *state) noexcept;
    /// Drops callbacks, interests and waiting messages.
    void close() noexcept;

    /// Whether messages of a code are wanted, as it stood at some moment: the higher the number, the later.
    struct Interest {
        int32_t code;
        bool wanted;
        uint32_t number;
    };
    /// Counts one who wants messages of the code more, or less.
    Interest want(int32_t code, bool wanted);
    std::vector<Interest> interests() const;

private:
    struct Entry {
        uint64_t number; // in the order of the additions
        MessageCallback callback;
        void *state;
    };
    struct Waiting {
        TanvoroConMessage message;
        Buffer payload;
        uint64_t last_entry; // that was there when it came
    };

    /// Has a thread deliver what waits. False when there is none to be had now.
    bool settle() override;
    void ready(bool) override {}
    void forsake() noexcept override {}
    void deliver() noexcept;
    void call(std::unique_lock<std::mutex> &lock, Waiting &waiting) noexcept;

    std::vector<Entry> entries_;
    std::map<int32_t, int32_t> interests_; // how many want messages of a code
    uint32_t last_interest_ = 0;
    std::deque<Waiting> queue_;
    bool delivering_ = false; // a thread is there
    Entry running_{};         // the callback that it is in
    std::thread::id thread_;
};

} // namespace tanvoro
