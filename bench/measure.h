// How the measurements are taken, and the table that they are printed in.
#pragma once

#include <algorithm>
#include <chrono>
#include <string>
#include <vector>

namespace tanvoro::bench {

class Stopwatch {
public:
    double seconds() const { return std::chrono::duration<double>(Clock::now() - start_).count(); }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point start_ = Clock::now();
};

/// The time that a quarter of the rounds stayed below: what other programs on the machine disturb hardly counts.
inline double lower_quartile(std::vector<double> times) {
    const auto place = times.begin() + static_cast<ptrdiff_t>(times.size() / 4);
    std::nth_element(times.begin(), place, times.end());
    return *place;
}

/// The seconds that the library and the baseline take.
struct Comparison {
    double library;
    double baseline;
    double ratio() const noexcept { return library / baseline; }
};

/// Runs the library and the baseline by turns, in rounds. Both return the seconds that count. The first round only
/// warms up.
template <class Library, class Baseline>
Comparison compare(int rounds, Library library, Baseline baseline) {
    std::vector<double> library_times, baseline_times;
    for (int round = 0; round <= rounds; ++round) {
        const bool library_first = round % 2 == 0;
        const double before = library_first ? library() : 0;
        const double baseline_time = baseline();
        const double library_time = library_first ? before : library();
        if (round == 0) continue;
        library_times.push_back(library_time);
        baseline_times.push_back(baseline_time);
    }
    return {lower_quartile(std::move(library_times)), lower_quartile(std::move(baseline_times))};
}

/// The processor time of this process so far, in seconds.
double processor_seconds();

/// Prints a line of the table: a figure that should be at most, or at least, so large.
void print_at_most(const std::string &what, double figure, double limit);
void print_at_least(const std::string &what, double figure, double limit);
/// Prints a figure that has no limit.
void print_figure(const std::string &what, double figure);

/// Has the allocator keep what is freed, so that nobody has to wait for pages that somebody else has given back.
void keep_freed_memory();

/// The most memory that the process has taken, in KiB, beyond what it needed when this object was made.
class ExtraMemory {
public:
    ExtraMemory();
    double peak() const;

private:
    double before_;
};
double resident_memory(); // in KiB
int threads();

/// Watches the heap while it lives, in all threads.
class HeapWatch {
public:
    HeapWatch();
    ~HeapWatch();
    HeapWatch(const HeapWatch &) = delete;
    HeapWatch &operator=(const HeapWatch &) = delete;

    int64_t allocations() const; // reallocations included
    int64_t growth() const;      // in bytes
};

} // namespace tanvoro::bench
