// The job log: an entry for every job that was printed, with the job's attributes and its id as "ID", and counters
// of the printed pages.
//
// An entry has an index that grows from entry to entry and is never given twice, so a client that follows the log
// knows which entries are new to it; and a position, counted from the oldest entry that is left. The indexes of the
// entries have no gap: when the newest ones are deleted, those before them move up.
#pragma once

#include "print_server/jobm.h"
#include "tables/acct.h"

#include <deque>

namespace tanvoro {

class JobLog {
public:
    JobLog(Server &server, Jobs &jobs);

    /// Logs a job that was printed.
    void add(const Job &job);
    size_t size() const;
    /// The index of the next entry, for a log that is old already. It must not have entries yet.
    void begin_at(uint64_t index);

private:
    using Entry = JobAttributes;
    struct Pages {
        int64_t color = 0, black = 0;
    };

    uint64_t first_index() const { return next_index_ - entries_.size(); }
    void apply_limit();
    void give(Call &call, const char *output, uint64_t position, int64_t most,
              const TanvoroAttributes *selection = nullptr) const;

    void serve_log();
    void serve_portions();
    void serve_counters();

    Server &server_;
    std::deque<Entry> entries_;
    uint64_t next_index_ = 0;
    int32_t limit_ = 0;                          // of the number of entries; 0 for none
    std::map<int64_t, Pages> pages_ = {{0, {}}}; // by device
};

} // namespace tanvoro
