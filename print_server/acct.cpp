#include "print_server/acct.h"

#include <algorithm>
#include <cstdlib>

namespace tanvoro {

JobLog::JobLog(Server &server, Jobs &jobs) : server_(server) {
    jobs.listen([this](JobNews news, const JobPointer &job) {
        if (news == JobNews::Printed) add(*job);
    });
    serve_log();
    serve_portions();
    serve_counters();
}

void JobLog::add(const Job &job) {
    const auto lock = server_.lock();
    const int64_t sheets = std::atoi(job["num pages"].c_str());
    const int64_t copies = std::max(std::atoi(job["num copies"].c_str()), 1);
    Pages &pages = pages_[std::atoi(job["device index"].c_str())];
    (job["color"] == "yes" ? pages.color : pages.black) += sheets * copies;

    entries_.push_back(job.attributes);
    entries_.back()["ID"] = job.id;
    const uint64_t index = next_index_++;
    apply_limit();
    server_.broadcast({.code = message_job_logged,
                       .arg3 = static_cast<int32_t>(index - first_index()),
                       .data = std::to_string(index)});
}

size_t JobLog::size() const {
    const auto lock = server_.lock();
    return entries_.size();
}

void JobLog::begin_at(uint64_t index) {
    const auto lock = server_.lock();
    next_index_ = index;
}

/// Drops the oldest entries that are too many.
void JobLog::apply_limit() {
    const auto limit = static_cast<size_t>(limit_);
    if (limit == 0 || entries_.size() <= limit) return;
    entries_.erase(entries_.begin(), entries_.end() - limit_);
    server_.broadcast({.code = message_log_rolled, .data = std::to_string(first_index())});
}

void JobLog::serve_log() {
    server_.serve("ACCT_getFirstIndex", [this](Call &call) { call.set("index", first_index()); });
    server_.serve("ACCT_getJobLogLength", [this](Call &call) { call.set("length", entries_.size()); });
    server_.serve("ACCT_clearJobLog", [this](Call &) {
        entries_.clear();
        server_.broadcast({.code = message_log_cleared});
    });
    server_.serve("ACCT_deleteLastJobs", [this](Call &call) {
        const int64_t number = call.number("num_jobs");
        if (number < 0) throw Refusal{TANVORO_RESULT_BAD_PARAM};
        entries_.resize(entries_.size() - std::min(static_cast<size_t>(number), entries_.size()));
    });

    server_.serve("ACCT_getLimit", [this](Call &call) { call.set("limit", limit_); });
    server_.serve("ACCT_setLimit", [this](Call &call) {
        if (call.number("limit") < 0) throw Refusal{TANVORO_RESULT_BAD_LIMIT};
        limit_ = static_cast<int32_t>(call.number("limit"));
    });
    server_.serve("ACCT_applyLimit", [this](Call &) { apply_limit(); });
}

/// Answers with the entries from a position on, all of them when the client names no number.
void JobLog::give(Call &call, const char *output, uint64_t position, int64_t most,
                  const TanvoroAttributes *selection) const {
    const size_t left = entries_.size() - position;
    const size_t count = most > 0 ? std::min(left, static_cast<size_t>(most)) : left;
    std::vector<AttributeList> lists;
    for (size_t i = 0; i < count; i++) lists.push_back(list_of(entries_[position + i], selection));
    std::vector<const TanvoroAttributes *> records;
    for (AttributeList &list : lists) records.push_back(list.get());
    call.set(output, records);
}

void JobLog::serve_portions() {
    server_.serve("ACCT_getJobLog", [this](Call &call) { give(call, "jobLog", 0, 0); });

    // What lies before the first entry or behind the last one is out of range.
    const auto position = [this](int64_t position) {
        if (position < 0 || position >= std::ssize(entries_)) throw Refusal{TANVORO_RESULT_OFFSET_OUT_OF_RANGE};
        return static_cast<uint64_t>(position);
    };
    const auto position_of_index = [=, this](int64_t index) {
        return position(static_cast<int64_t>(static_cast<uint64_t>(index) - first_index()));
    };
    server_.serve("ACCT_getJobLogPortion", [=, this](Call &call) {
        give(call, "jobLog", position(call.number("offset")), call.number("max_jobs"));
    });
    server_.serve("ACCT_getJobLogPortionEx", [=, this](Call &call) {
        give(call, "jobLog", position_of_index(call.number("index")), call.number("max_jobs"));
    });
    server_.serve("ACCT_getJobLogWithSelectedAttributes", [=, this](Call &call) {
        give(call, "attributes", position(call.number("skip")), call.number("max"),
             call.record<TanvoroAttributes>("selected_attributes"));
    });
    server_.serve("ACCT_getJobLogWithSelectedAttributesEx", [=, this](Call &call) {
        give(call, "attributes", position_of_index(call.number("offset")), call.number("max"),
             call.record<TanvoroAttributes>("selected_attributes"));
    });
}

void JobLog::serve_counters() {
    server_.serve("ACCT_getGlobalPageCounters", [this](Call &call) {
        const auto device = pages_.find(call.number("device_index"));
        if (device == pages_.end()) throw Refusal{TANVORO_RESULT_BAD_DEVICE_INDEX};
        const Pages &pages = device->second;
        const std::string total = std::to_string(pages.color + pages.black), color = std::to_string(pages.color),
                          black = std::to_string(pages.black);
        AttributeList counters;
        counters.add("total", total.c_str()).add("color", color.c_str()).add("black", black.c_str());
        call.set("counter_data", *counters.get());
    });
}

} // namespace tanvoro
