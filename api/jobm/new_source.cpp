// A new job from an old one with another source: the old job's archive is fetched, gets the new source file, and is
// restored.
#include "api/jobm/prepared_archive.h"
#include "api/shared/broken_links.h"
#include "bodies/jobm.h"
#include "platform/ticket.h"
#include <tanvoro/jobm.h>

namespace tanvoro {

namespace {

/// How far the caller's ticket counts, at first while the archive is fetched and again while it is restored.
constexpr float share = 49;

/// Some servers copy what they prepare into a folder of the job's, which nobody else removes.
TanvoroResult find_prepared_folder(TanvoroSessionHandle *session, const char *job_id, ServerFiles &files) {
    Returned<char> number;
    const TicketScope whatever_is_canceled(-1);
    const int32_t seconds = time_to_tidy(session->server_handle);
    if (seconds == 0) return TANVORO_RESULT_CONNECTION_FAILED;
    const LimitedCalls calls(seconds);
    const TanvoroResult result = JOBM_getJobAttribute(session, job_id, "PQM ID", &number.value, nullptr);
    if (safe_name(number.value)) files.remove_folder_at_end(std::string("/not-scsi0/jobmarch") + number.value);
    return result == TANVORO_RESULT_ITEM_NOT_FOUND ? TANVORO_RESULT_OK : result; // the job has none
}

/// Brings everything but the source into the folder. The server is tidy when this returns.
TanvoroResult fetch_without_source(TanvoroSessionHandle *session, const char *job_id, ServerFiles &files,
                                   const ArchiveFolder &folder, TanvoroNBTicket *caller) {
    PreparedArchive archive;
    TanvoroResult result = archive.prepare(session, job_id, folder.path(), {}, caller);
    if (result != TANVORO_RESULT_OK) return result;
    const TanvoroResult found = find_prepared_folder(session, job_id, files);
    result = archive.fetch(files, folder, PreparedArchive::Purpose::NewSource, share, caller);
    files.finish();
    if (result != TANVORO_RESULT_OK) return result;
    archive.write_titles(folder); // people miss it, but the server does not need it
    return found;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_duplicateAndReplaceSource(TanvoroSessionHandle *session, const char *job_id,
                                                           const char *path, char **new_job_id,
                                                           TanvoroNBTicket *nbticket) {
    if (new_job_id) *new_job_id = nullptr;
    if (!job_id || !path) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const std::string folder_name = std::string("impose.") + job_id;
    if (!safe_name(folder_name.c_str())) return TANVORO_RESULT_BAD_PARAM;

    ServerFiles files(session->server_handle);
    if (!files.session()) return files.session().result();
    SharedFolder shared; // servers number their jobs alike
    if (!shared.enter(".\\" + folder_name + '\\')) return TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH;
    const ArchiveFolder &folder = shared.own();
    const TanvoroResult result = fetch_without_source(session, job_id, files, folder, nbticket);
    if (result != TANVORO_RESULT_OK) return result;
    do_not_repeat(); // what is read from a pipe now is gone
    if (copy_local_file(path, (folder.path() + source_file).c_str()) != 0) return TANVORO_RESULT_ITEM_NOT_FOUND;
    const auto start = [&](TanvoroNBTicket *ticket) {
        return JOBM_unarchiveFromPath(session, true, folder.path().c_str(), new_job_id, ticket);
    };
    return run_inner_call(nbticket, {.share = share, .every = 1, .count = true},
                          when_connected(session->server_handle, nbticket, start));
}

} // namespace tanvoro
