#include "platform/channel.h"

#include "platform/clock.h"
#include "platform/thread.h"

#include <algorithm>

namespace tanvoro {

namespace {

/// All channels, because a callback is looked for in every one.
struct Channels {
    std::mutex mutex;                 // guards the channels too; held only for a few steps
    std::condition_variable returned; // a callback has
    std::vector<Channel *> all;
    uint64_t last_entry = 0;
};

Channels &channels() {
    return process_wide<Channels>();
}

std::mutex &guard() {
    return channels().mutex;
}

} // namespace

Channel::Channel() {
    std::lock_guard lock(guard());
    channels().all.push_back(this);
}

Channel::~Channel() {
    std::lock_guard lock(guard());
    std::erase(channels().all, this);
}

void Channel::post(const TanvoroConMessage &message, Buffer payload) {
    {
        std::lock_guard lock(guard());
        if (entries_.empty()) return;
        queue_.push_back({message, std::move(payload), channels().last_entry});
    }
    if (!settle()) EventLoop::instance().attend(weak_from_this()); // which tries again: no other message may come
}

bool Channel::settle() {
    std::lock_guard lock(guard());
    if (delivering_ || queue_.empty()) return true;
    try {
        run_on_pool([self = shared_from_this()] { self->deliver(); });
        return delivering_ = true;
    } catch (...) { // no memory, or no more threads to be had
        return false;
    }
}

void Channel::deliver() noexcept {
    std::unique_lock lock(guard());
    thread_ = std::this_thread::get_id();
    while (!queue_.empty()) {
        Waiting waiting = std::move(queue_.front());
        queue_.pop_front();
        call(lock, waiting);
    }
    thread_ = {};
    delivering_ = false;
}

/// Hands a message to every callback that was there when it came, and still is.
void Channel::call(std::unique_lock<std::mutex> &lock, Waiting &waiting) noexcept {
    TanvoroConMessage &message = waiting.message;
    for (uint64_t last = 0;;) {
        auto next = std::ranges::find_if(entries_, [&](const Entry &entry) { return entry.number > last; });
        if (next == entries_.end() || next->number > waiting.last_entry) return;
        running_ = *next;
        last = next->number;
        lock.unlock();
        message.data_length = static_cast<int32_t>(waiting.payload.size());
        message.data = reinterpret_cast<const char *>(waiting.payload.data());
        TanvoroConMessage copy = message; // a callback may change what it gets
        call_program(running_.callback, &copy, running_.state);
        lock.lock();
        running_ = {};
        channels().returned.notify_all();
    }
}

void Channel::add(MessageCallback callback, void *state) {
    std::lock_guard lock(guard());
    entries_.push_back({++channels().last_entry, callback, state});
}

bool Channel::remove(MessageCallback callback, void *state) noexcept {
    auto same = [&](const Entry &entry) { return entry.callback == callback && entry.state == state; };
    std::unique_lock lock(guard());
    bool found = false;
    for (Channel *channel : channels().all) {
        auto place = std::ranges::find_if(channel->entries_, same);
        if (place == channel->entries_.end()) continue;
        channel->entries_.erase(place);
        found = true;
        break;
    }
    wait_until(channels().returned, lock, never, [&] {
        return std::ranges::none_of(channels().all, [&](const Channel *channel) {
            return same(channel->running_) && channel->thread_ != std::this_thread::get_id();
        });
    });
    return found;
}

void Channel::close() noexcept {
    std::lock_guard lock(guard());
    entries_.clear();
    interests_.clear();
    queue_.clear();
}

Channel::Interest Channel::want(int32_t code, bool wanted) {
    std::lock_guard lock(guard());
    int32_t &count = interests_[code];
    if (wanted) ++count;
    if (!wanted && count > 0) --count;
    return {code, count > 0, ++last_interest_};
}

std::vector<Channel::Interest> Channel::interests() const {
    std::lock_guard lock(guard());
    std::vector<Interest> all;
    for (auto [code, count] : interests_)
        if (count > 0) all.push_back({code, true, last_interest_});
    return all;
}

} // namespace tanvoro
