// How much job data the server holds. The server has no figures for that: the library follows the jobs and adds up
// their sizes.
#include "api/shared/broken_links.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "api/shared/traced_attributes.h"
#include "bodies/server.h"
#include "platform/attribute_list.h"

#include <array>
#include <memory>
#include <string>
#include <unordered_map>

namespace tanvoro {

namespace {

// ---- Classes of jobs

enum Class { completed, active, held, archived, scanned, unknown, class_count };

constexpr std::array<const char *, class_count> class_names = {"completed", "active",  "held",
                                                               "archived",  "scanned", "unknown"};

constexpr struct {
    const char *status;
    Class job_class;
} statuses[] = {
    {"done printing", completed}, {"spooling", active},      {"waiting to rip", active}, {"ripping", active},
    {"waiting to print", active}, {"printing", active},      {"done spooling", held},    {"done ripping", held},
    {"printing suspended", held}, {"gorvelin master", held}, {"archived", archived},     {"scanning", scanned},
    {"done scanning", scanned},
};

Class class_of(const char *status) noexcept {
    for (const auto &known : statuses)
        if (equal(status, known.status)) return known.job_class;
    return unknown;
}

// ---- The sums

/// The bytes of the jobs of each class. They are added as unsigned numbers, which absurd sizes cannot overflow.
class JobData {
public:
    /// Whether the job has changed its class or size.
    bool update(const char *job_id, const TanvoroAttributes *attributes) {
        Job &job = jobs_[job_id];
        const Job before = job;
        for (const Attribute &attribute : entries(attributes)) {
            if (attribute.key == "status") job.job_class = class_of(attribute.value);
            if (attribute.key == "size" && attribute.value) job.size = std::strtoll(attribute.value, nullptr, 10);
        }
        sums_[before.job_class] -= static_cast<uint64_t>(before.size);
        sums_[job.job_class] += static_cast<uint64_t>(job.size);
        return job.job_class != before.job_class || job.size != before.size;
    }

    /// Whether the job was known.
    bool remove(const char *job_id) {
        const auto job = jobs_.find(job_id);
        if (job == jobs_.end()) return false;
        sums_[job->second.job_class] -= static_cast<uint64_t>(job->second.size);
        jobs_.erase(job);
        return true;
    }

    int64_t sum(size_t job_class) const noexcept { return static_cast<int64_t>(sums_[job_class]); }

private:
    struct Job {
        Class job_class = unknown;
        int64_t size = 0;
    };

    std::unordered_map<std::string, Job> jobs_;
    std::array<uint64_t, class_count> sums_{};
};

// ---- The subscription

class StorageEvents {
public:
    StorageEvents(TanvoroServerHandle *server, TanvoroNBTicket *ticket,
                  const EventCallback<TanvoroStorageInfoEvent> &program) noexcept
        : server_(server), connection_(server), ticket_(ticket), program_(program) {}

    /// Returns when the ticket is canceled, or when the connection is not the one on which the jobs were counted.
    TanvoroResult follow() {
        AttributeList keys;
        const TracedAttributes selection(
            own_copy(keys.add("size", nullptr).add("status", nullptr).get()).release());
        JobSession session(server_);
        if (!session) return session.result();
        JOBM_getNumJobs(session.get(), &jobs_at_start_, nullptr);
        TanvoroNBTicket events = {-1, nullptr};
        TanvoroResult result =
            JOBM_getFilteredEvents(session.get(), true, true, selection.get(), receive, this, &events);
        if (result != TANVORO_RESULT_OK) return result;
        constexpr int32_t moment = 1; // second; a new connection need not bring any event
        bool outdated = false;
        // Nobody can cancel it for a caller without a ticket, so it ends with its connection then.
        while (!outdated && nb_outlasts(&events, ticket_, moment))
            outdated = has_new_connection() || (nb_runs_on_caller(ticket_) && is_gone(server_));
        nb_cancel(&events);
        nb_wait_check_progress_and_destroy(&events, nullptr, nullptr, &result);
        if (outdated) result = TANVORO_RESULT_CONNECTION_FAILED;
        if (failure_ != TANVORO_RESULT_OK) result = failure_;
        if (result == TANVORO_RESULT_OUT_OF_MEMORY)
            tanvoro_trace("trpc_blocking_SERVER_getStorageInfoEventsEx: nb_block_until_canceled failed\n");
        return result;
    }

    /// Nobody has told what happened to the jobs while the connection was down, so they have to be counted anew.
    bool has_new_connection() const noexcept { return !connection_.stands() && FirstConnection(server_).stands(); }

private:
    static void MSWSTDCALL receive(TanvoroJobEvent *event, void *state) noexcept {
        auto &self = *static_cast<StorageEvents *>(state);
        if (self.failure_ != TANVORO_RESULT_OK) return;
        try {
            if (self.connection_.stands()) return self.take(*event);
            self.failure_ = TANVORO_RESULT_CONNECTION_FAILED;
        } catch (...) {
            self.failure_ = result_of_exception();
        }
        // Without this event, or those before it, all further sums would be wrong.
        TanvoroNBTicket subscription = {nb_current_ticket(), nullptr};
        nb_cancel(&subscription);
    }

    void take(const TanvoroJobEvent &event) {
        const bool listed = event.event_type == TANVORO_JOBEVENTTYPE_INITIAL;
        bool changed = false;
        if (event.job_id && event.event_type == TANVORO_JOBEVENTTYPE_DELETED)
            changed = data_.remove(event.job_id);
        else if (event.job_id && event.attributes)
            changed = data_.update(event.job_id, event.attributes);
        if (listed) report(event.job_id == nullptr);
        if (listed ? !event.job_id : changed) deliver();
    }

    /// Of the jobs that there are at the start, the program sees only the progress and, at the end, the sums.
    void report(bool end) noexcept {
        constexpr float all = 98;
        if (end) {
            nb_update_progress(ticket_, all + 1, 0);
            return;
        }
        ++counted_;
        const double part = jobs_at_start_ > 0 ? static_cast<double>(counted_) / jobs_at_start_ : 0;
        nb_update_progress(ticket_, std::min(static_cast<float>(part * all), all), 1);
    }

    void deliver() const {
        std::array<std::string, class_count> sums;
        AttributeList attributes;
        for (size_t i = 0; i < class_count; i++) {
            sums[i] = std::to_string(data_.sum(i));
            attributes.add(class_names[i], sums[i].c_str());
        }
        TanvoroStorageInfoEvent event = {attributes.get(), server_};
        // The program knows only the ticket of this call, which it may release here.
        const TicketScope scope(ticket_->ticket_id, TicketScope::LateCalls::Refused);
        program_(&event);
    }

    TanvoroServerHandle *server_;
    const FirstConnection connection_;
    TanvoroNBTicket *ticket_;
    const EventCallback<TanvoroStorageInfoEvent> program_;
    int32_t jobs_at_start_ = -1;
    int32_t counted_ = 0;
    JobData data_;
    TanvoroResult failure_ = TANVORO_RESULT_OK;
};

} // namespace

TanvoroResult trpc_blocking_SERVER_getStorageInfoEventsEx(TanvoroServerHandle *server_handle,
                                                          void(MSWSTDCALL *callback)(TanvoroStorageInfoEvent *,
                                                                                     void *),
                                                          void *local_state, TanvoroNBTicket *nbticket) {
    for (;;) {
        StorageEvents events(server_handle, nbticket, {callback, local_state});
        const TanvoroResult result = events.follow();
        if (result != TANVORO_RESULT_CONNECTION_FAILED || nb_is_canceled(nbticket)) return result;
        wait_for_connection(server_handle); // after the handle's time limit, the call would not begin anew
        if (!events.has_new_connection()) return result;
    }
}

TanvoroResult trpc_blocking_SERVER_freeTanvoroStorageInfoEvent(TanvoroStorageInfoEvent *evt) {
    return free_with_attributes(evt);
}

} // namespace tanvoro
