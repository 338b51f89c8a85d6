// Job actions, and proof prints on servers that make none: the library makes them out of a duplicate.
#include "api/shared/answers.h"
#include "api/shared/broken_links.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/attribute_list.h"
#include "platform/ticket.h"
#include "platform/trace.h"
#include <tanvoro/jobm.h>

namespace tanvoro {

namespace {

/// NULL when the job lacks the attribute or it cannot be read.
BlockOwner<char> read_attribute(TanvoroSessionHandle *session, const char *job_id, const char *key) {
    char *value = nullptr;
    call_surely(session->server_handle,
                [&] { return JOBM_getJobAttribute(session, job_id, key, &value, nullptr); });
    return BlockOwner<char>(value);
}

/// Whether the job has records of variable data. Jobs in some languages always have them.
bool has_records(TanvoroSessionHandle *session, const char *job_id, const char *language) {
    constexpr const char *record_languages[] = {"vpc", "vps", "ppml", "qdm", "vipp"};
    if (std::ranges::any_of(record_languages, [&](const char *one) { return equal(language, one); })) return true;
    if (!equal(language, "postscript") && !equal(language, "pdf")) return false;
    int32_t records = 0;
    read_number(read_attribute(session, job_id, "record count").get(), records);
    return records > 0;
}

/// The settings of a proof print: one hidden copy, and only the first record.
AttributeList proof_settings(TanvoroSessionHandle *session, const char *job_id, const char *proof_id) {
    AttributeList settings;
    settings.add("display hidden?", "yes", true)
        .add("delete by ui", "yes", true)
        .add("print type", "proof print", true)
        .add("num copies", "1");
    const BlockOwner<char> language = read_attribute(session, job_id, "pdl");
    const BlockOwner<char> imposition = read_attribute(session, job_id, "QVImpLayout");
    if (!has_records(session, job_id, language.get())) return settings;
    if (!imposition)
        return settings.add("QVOutPrintUnits", "Records").add("QVOutPrintRange", "1").add("QVPageRange", nullptr);
    tanvoro_trace("proof print impose job: %s\n", proof_id);
    return settings.add("QVInpPrintUnits", "Records")
        .add("QVInpPrintRange", "1")
        .add("QVOutPrintUnits", "None")
        .add("QVPageRange", nullptr)
        .add("QVPrintUnits", nullptr)
        .add("QVPrintRange", nullptr);
}

/// Prints the copy for a proof print. Nobody else acts on it: when the answer is lost with the link, the copy's
/// status tells whether the request has arrived, though perhaps a moment later. One that has left when a cancel
/// comes does arrive.
TanvoroResult print_copy(TanvoroSessionHandle *session, const char *copy_id) {
    bool has_left = false;
    const auto print = [&] {
        const LimitedCalls calls(LimitedCalls::time_limit(session->server_handle)); // which know what has left
        const TanvoroResult result =
            trpc_physical_JOBM_performAction(session, &copy_id, 1, TANVORO_JOBACTION_PRINT, nullptr);
        has_left = calls.sent();
        return result;
    };
    wait_for_connection_surely(session->server_handle);
    const TanvoroResult result = print();
    const bool arrives = has_left && result == TANVORO_RESULT_CANCELED;
    if (arrives || (result != TANVORO_RESULT_CONNECTION_FAILED && result != TANVORO_RESULT_CANCELED)) return result;
    for (int looks = has_left ? 20 : 1; looks > 0; looks--) {
        if (!equal(read_attribute(session, copy_id, "status").get(), "done spooling")) return result;
        const TicketScope whatever_is_canceled(-1);
        if (looks > 1) pause(nullptr, Milliseconds(100));
    }
    return print();
}

/// Takes back the copy for a proof print that cannot be made. Nobody would look for it in the queue.
void delete_copy(TanvoroSessionHandle *session, const char *copy_id) {
    undo_surely(session->server_handle, [&] {
        return trpc_physical_JOBM_performAction(session, &copy_id, 1, TANVORO_JOBACTION_DELETE, nullptr);
    });
}

/// Once the copy exists, the proof print is completed whatever happens: it would stay in the queue as a plain job.
TanvoroResult print_proof(TanvoroSessionHandle *session, const char *job_id) {
    char proof_id[TANVORO_JOB_ID_MAX] = "";
    TanvoroResult result = JOBM_duplicateJob(session, job_id, proof_id, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    tanvoro_trace("do proof print new job %s\n", proof_id);
    if (!*proof_id) return TANVORO_RESULT_OK;

    AttributeList settings = proof_settings(session, job_id, proof_id);
    result = call_surely(session->server_handle,
                         [&] { return JOBM_setJobAttributes(session, proof_id, settings.get(), nullptr); });
    if (result != TANVORO_RESULT_OK) {
        delete_copy(session, proof_id);
        return result;
    }
    tanvoro_trace("trpc_physical_JOBM_performAction print proof print job %s\n", proof_id);
    result = print_copy(session, proof_id);
    if (result != TANVORO_RESULT_OK)
        tanvoro_trace("trpc_physical_JOBM_performAction print proof print job %s returned error %d\n", proof_id,
                      result);
    if (result != TANVORO_RESULT_OK && !is_unanswered(result)) delete_copy(session, proof_id);
    return result;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_performAction(TanvoroSessionHandle *session, TANVORO_TEXTS joblist,
                                               int32_t num_jobs, TanvoroJobAction action, TanvoroNBTicket *) {
    TanvoroResult result = trpc_physical_JOBM_performAction(session, joblist, num_jobs, action, nullptr);
    const bool refused = result == TANVORO_RESULT_BAD_PARAM || result == TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    if (action != TANVORO_JOBACTION_PROOF_PRINT || !refused) return result;
    for (int32_t i = 0; i < num_jobs && !nb_is_canceled(nullptr); i++) result = print_proof(session, joblist[i]);
    return result;
}

TanvoroResult trpc_blocking_JOBM_performActionForSingleJob(TanvoroSessionHandle *session, TanvoroJobAction action,
                                                           const char *job_id, TanvoroNBTicket *) {
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    return JOBM_performAction(session, &job_id, 1, action, nullptr);
}

} // namespace tanvoro
