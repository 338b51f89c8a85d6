// Work that a server does later, on a thread of its own and in the order of its moments on the library's clock.
#pragma once

#include "platform/clock.h"

#include <functional>
#include <map>
#include <thread>

namespace tanvoro {

class Agenda {
public:
    Agenda() : thread_([this] { run(); }) {}
    ~Agenda() { stop(); }

    void add(Milliseconds delay, std::function<void()> work);
    /// Drops what is left and waits for the thread.
    void stop();

private:
    void run();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::multimap<Moment, std::function<void()>> work_; // equal moments keep the order in which they came
    bool stopped_ = false;
    std::thread thread_;
};

} // namespace tanvoro
