/*
 * Counts heap use, reads the memory, threads and processor time of this process, and prints
 * figures beside their limits. The allocator's functions pass their blocks through two hooks,
 * which change shared counters only while a HeapWatch is at work. Its start zeroes the counters
 * and its end stops the counting, so two watches must not overlap. An ExtraMemory has to be made
 * before the work and asked for the peak after it.
 */
#include "bench/measure.h"

#include <atomic>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <malloc.h>
#include <stdexcept>
#include <sys/resource.h>

// ---- The heap. These take the place of the allocator's functions for the whole program, the library included.

namespace {

std::atomic<bool> heap_watched{false};
std::atomic<int64_t> heap_allocations{0};
std::atomic<int64_t> heap_growth{0};

// Counts the usable size, not the requested one, as released() can read only that back: 20 bytes
// asked of 64-bit glibc count as 24 both times.
void *allocated(void *block) noexcept {
    if (heap_watched.load(std::memory_order_relaxed) && block) {
        heap_allocations += 1;
        heap_growth += static_cast<int64_t>(malloc_usable_size(block));
    }
    return block;
}

// Must run before the block is given back, since the size is read from it. Blocks older than the
// watch are subtracted too, so the growth can be negative.
void released(void *block) noexcept {
    if (heap_watched.load(std::memory_order_relaxed) && block)
        heap_growth -= static_cast<int64_t>(malloc_usable_size(block));
}

} // namespace

extern "C" {

void *__libc_malloc(size_t size);
void *__libc_calloc(size_t count, size_t size);
void *__libc_realloc(void *block, size_t size);
void __libc_free(void *block);

void *malloc(size_t size) {
    return allocated(__libc_malloc(size));
}
void *calloc(size_t count, size_t size) {
    return allocated(__libc_calloc(count, size));
}
void *realloc(void *block, size_t size) {
    released(block);
    return allocated(__libc_realloc(block, size));
}
void free(void *block) {
    released(block);
    __libc_free(block);
}
}

namespace tanvoro::bench {

HeapWatch::HeapWatch() {
    heap_allocations = heap_growth = 0;
    heap_watched = true;
}

HeapWatch::~HeapWatch() {
    heap_watched = false;
}

int64_t HeapWatch::allocations() const {
    return heap_allocations;
}

int64_t HeapWatch::growth() const {
    return heap_growth;
}

// ---- The process

namespace {

// Looks for the label with its colon as a word and returns the number after it, which for Threads
// is a plain count.
double process_status(const std::string &name) {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;)
        if (double kibibytes; word == name + ':' && status >> kibibytes) return kibibytes;
    throw std::runtime_error("the system does not tell this process's " + name);
}

} // namespace

double resident_memory() {
    return process_status("VmRSS");
}

int threads() {
    return static_cast<int>(process_status("Threads"));
}

double processor_seconds() {
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval &time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// The order matters: free heap pages go back first, so that using them again shows as growth; then
// the peak falls to the present size, and that size is noted.
ExtraMemory::ExtraMemory() {
    ::malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << "5"; // forgets the peak
    before_ = resident_memory();
}

double ExtraMemory::peak() const {
    return process_status("VmHWM") - before_;
}

// Blocks below 32 MiB now come from the heap, whose free top is kept up to 1 GiB. This holds for
// later measurements too, as nothing sets it back.
void keep_freed_memory() {
    ::mallopt(M_TRIM_THRESHOLD, 1 << 30);
    ::mallopt(M_MMAP_THRESHOLD, 32 << 20);
}

// ---- The table

namespace {

// The verdict goes by the unrounded figure: 1.504 against at most 1.5 is printed as 1.5 and
// missed.
void print(const std::string &what, double figure, const char *relation, double limit, bool good) {
    std::printf("%-68s %7g   %-8s %4g   %s\n", what.c_str(), std::round(figure * 100) / 100, relation, limit,
                good ? "ok" : "missed");
    std::fflush(stdout);
}

} // namespace

void print_figure(const std::string &what, double figure) {
    std::printf("%-68s %7g\n", what.c_str(), std::round(figure * 100) / 100);
    std::fflush(stdout);
}

void print_at_most(const std::string &what, double figure, double limit) {
    print(what, figure, "at most", limit, figure <= limit);
}

void print_at_least(const std::string &what, double figure, double limit) {
    print(what, figure, "at least", limit, figure >= limit);
}

} // namespace tanvoro::bench
