// The server's queue: what the library works out from it by itself, where the server does not tell or act.
#include "api/shared/memory.h"
#include "api/shared/newer_call.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/attribute_list.h"
#include <tanvoro/jobm.h>

#include <algorithm>
#include <array>
#include <new>
#include <vector>

namespace tanvoro {

namespace {

// ---- Positions

constexpr int32_t before = 0;
constexpr int32_t after = 1;

/// Places a job on a server that can only move it by a number of places.
TanvoroResult move_to_position(TanvoroSessionHandle *session, const char *job_id, JobQueue which_queue,
                               const char *ref_job_id, int32_t direction) {
    int32_t count = 0;
    TextList queue(count);
    const TanvoroResult result = JOBM_getJobOrder(session, &queue.texts, &count, which_queue, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    if (count < 1) return TANVORO_RESULT_JOB_NOT_FOUND;

    if (!ref_job_id) ref_job_id = queue[direction == before ? 0 : count - 1];
    int32_t place = -1, reference = -1;
    for (int32_t i = 0; i < count && (place < 0 || reference < 0); i++) {
        if (equal(queue[i], job_id)) place = i;
        if (equal(queue[i], ref_job_id)) reference = i;
    }
    if (place < 0 || reference < 0) return TANVORO_RESULT_JOB_NOT_FOUND;

    int32_t forward = place - reference; // onto the place of the other job, which makes room
    if (forward > 0 && direction == after) --forward;
    if (forward < 0 && direction == before) ++forward;
    return forward == 0 ? TANVORO_RESULT_OK
                        : JOBM_moveJobsRelative(session, &job_id, 1, which_queue, forward, nullptr);
}

// ---- Numbers of jobs

/// More jobs than this are no queue but a mistake of the server, for which no memory is taken.
constexpr int32_t jobs_max = 1 << 20;

struct StatusCount {
    const char *status;
    int32_t jobs;
};

/// The status that was met last for the first time comes first.
std::vector<StatusCount> count_by_status(const RecordList<TanvoroAttributes> &jobs, int32_t number) {
    std::vector<StatusCount> counts;
    for (int32_t i = 0; jobs.records && i < number; i++) {
        const auto list = entries(jobs.records[i]);
        const auto entry = std::ranges::find_if(list, [](const Attribute &one) { return one.key == "status"; });
        if (entry == list.end() || !(*entry).value) continue;
        const char *status = (*entry).value;
        const auto known = std::ranges::find_if(counts, [&](const auto &one) { return equal(one.status, status); });
        if (known == counts.end())
            counts.push_back({status, 1});
        else
            ++known->jobs;
    }
    std::ranges::reverse(counts);
    return counts;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_setJobPosition(TanvoroSessionHandle *session, const char *job_id,
                                                JobQueue which_queue, const char *ref_job_id,
                                                int32_t direction_flag, TanvoroNBTicket *) {
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    return newer_or_older(
        [&] {
            return trpc_physical_JOBM_setJobPosition(session, job_id, which_queue, ref_job_id, direction_flag,
                                                     nullptr);
        },
        [&] { return move_to_position(session, job_id, which_queue, ref_job_id, direction_flag); });
}

TanvoroResult trpc_blocking_JOBM_getNumJobsByStatus(TanvoroSessionHandle *session, char ***statuses,
                                                    int32_t **counts, int32_t *num_statuses, TanvoroNBTicket *) {
    if (statuses) *statuses = nullptr;
    if (counts) *counts = nullptr;
    if (num_statuses) *num_statuses = 0;

    int32_t number = 0;
    TanvoroResult result = trpc_blocking_JOBM_getNumJobs(session, &number, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    if (number > jobs_max) return TANVORO_RESULT_PROTOCOL_ERROR;
    std::array<char, TANVORO_JOB_ID_MAX> id; // of every job in turn: nobody wants to know them
    std::vector<char *> ids(static_cast<size_t>(std::max(number, 1)), id.data());
    AttributeList selection;
    selection.add("status", nullptr);
    RecordList<TanvoroAttributes> jobs(number);
    result = trpc_blocking_JOBM_getJobListWithSelectedAttributes(session, 0, 0, ids.data(), selection.get(),
                                                                 &jobs.records, &number, nullptr);
    if (result != TANVORO_RESULT_OK) return result;

    const std::vector<StatusCount> found = count_by_status(jobs, number);
    if (found.empty()) return TANVORO_RESULT_OK;
    const auto length = static_cast<int32_t>(found.size());
    BlockOwner<int32_t> jobs_of_each(new_array<int32_t>(found.size()));
    TextList texts(length);
    texts.texts = new_array<char *>(found.size());
    for (size_t i = 0; i < found.size(); i++) {
        texts.texts[i] = copy_text(found[i].status);
        jobs_of_each.get()[i] = found[i].jobs;
    }
    if (statuses) *statuses = std::exchange(texts.texts, nullptr);
    if (counts) *counts = jobs_of_each.release();
    if (num_statuses) *num_statuses = length;
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_JOBM_checkRipDuplication(TanvoroServerHandle *server_handle, uint8_t *dup_flag,
                                                     TanvoroNBTicket *) {
    return newer_or_older([&] { return trpc_physical_JOBM_checkRipDuplication(server_handle, dup_flag, nullptr); },
                          [&] {
                              if (dup_flag) *dup_flag = true;
                              return TANVORO_RESULT_OK;
                          });
}

} // namespace tanvoro
