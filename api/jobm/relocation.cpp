// Jobs go to another server. The server that has them is asked to send them; when it cannot, the library archives
// each job in a folder of this workstation and restores it on the other server.
#include "api/jobm/archive_folder.h"
#include "api/shared/answers.h"
#include "api/shared/broken_links.h"
#include "api/shared/inner_call.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/handle.h"
#include "platform/system.h"
#include "platform/ticket.h"
#include <tanvoro/init.h>
#include <tanvoro/jobm.h>

#include <optional>
#include <span>

namespace tanvoro {

namespace {

/// All relocations of the user share it: each job has a folder of its own there.
constexpr char working_folder[] = "c:\\JOBM_relocateJobs\\";

// ---- The other server

/// A connection to the server that gets the jobs, for the length of the call.
class Destination {
public:
    Destination(const TanvoroServerHandle *source, const char *host, const char *user, const char *password) {
        // A connect that went on after a cancel would wait for a silent server at each of its steps.
        const TicketScope scope(nb_current_ticket(), TicketScope::LateCalls::Refused);
        result_ = connect(INIT_connectUTF8_auto, source, host, user, password);
        if (result_ != TANVORO_RESULT_OK && result_ != TANVORO_RESULT_CANCELED)
            result_ = connect(INIT_connect_auto, source, host, user, password);
    }
    ~Destination() {
        if (server_) INIT_disconnect(server_, nullptr);
    }
    Destination(const Destination &) = delete;
    Destination &operator=(const Destination &) = delete;

    TanvoroResult result() const noexcept { return result_; }
    TanvoroServerHandle *server() const noexcept { return server_; }

private:
    /// The application shows itself to the other server as it did to the first one.
    template <class Connect>
    TanvoroResult connect(Connect connect, const TanvoroServerHandle *source, const char *host, const char *user,
                          const char *password) {
        constexpr int32_t newest_version = 16;
        const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(source);
        return connect(host, user, password, extension ? extension->application_name : nullptr,
                       extension ? extension->application_key : nullptr, "qpl4", -1, newest_version, -1, 1, false,
                       extension && extension->domain_authenticated, &server_, nullptr);
    }

    TanvoroServerHandle *server_ = nullptr;
    TanvoroResult result_;
};

/// The address that a server tells of one of its network interfaces; empty when that is off.
std::string published_address(AttributeSession &session, const std::string &interface) {
    const auto read = [&](const char *key) {
        Returned<char> value;
        ATTR_getDefault(session.get(), 0, (interface + key).c_str(), &value.value, nullptr);
        return std::string(value.value ? value.value : "");
    };
    return read("_enabled") == "yes" ? read("_ip_address") : "";
}

/// The address by which the first server finds the other one: this workstation's names for itself mean something
/// else there.
std::string address_for_source(const char *host, TanvoroServerHandle *destination) {
    const std::vector<std::string> own = host_addresses();
    if (!std::string_view(host).starts_with("127.0") && std::ranges::count(own, host) == 0) return host;
    std::string address;
    if (AttributeSession session(destination); session)
        for (const char *interface : {"eth0", "tr0"})
            if (address.empty()) address = published_address(session, interface);
    if (!address.empty() && address[0] != ' ') return address;
    return own.empty() ? host : own.back();
}

// ---- The jobs and what becomes of them

struct Relocation {
    TanvoroSessionHandle *session;
    TANVORO_TEXTS jobs;
    const int32_t number;
    const bool copies; // else the jobs are moved
    TanvoroNBTicket *caller;

    int32_t count = number; // of the lists below
    TextList new_ids{count};
    Returned<TanvoroResult> results;
    Moment settled{}; // when a job that the server has sent has left it: perhaps a moment after the answer

    TanvoroResult by_server(const std::string &address, const char *user, const char *password);
    TanvoroResult by_client(TanvoroServerHandle *destination);
    bool is_done(int32_t job);
    void give_rest(TanvoroResult result);
    TanvoroResult relocate_all(TanvoroServerHandle *destination);
    TanvoroResult relocate(int32_t job, JobSession &source, JobSession &destination);
};

/// Whether the server, which has failed, had sent the job before. A copy is there when it has a name, and a job
/// that was moved has left.
bool Relocation::is_done(int32_t job) {
    if (!results.value || job >= count || results.value[job] != TANVORO_RESULT_OK) return false;
    if (copies) return new_ids[job] && *new_ids[job];
    for (;;) {
        Returned<char> status;
        const TanvoroResult result = JOBM_getJobAttribute(session, jobs[job], "status", &status.value, nullptr);
        if (result == TANVORO_RESULT_JOB_NOT_FOUND) return true;
        if (clock_now() >= settled || !pause(caller, Milliseconds(100))) return false;
    }
}

/// Gives every job that is not done the same result, whatever the server has said of it.
void Relocation::give_rest(TanvoroResult result) {
    std::vector<TanvoroResult> outcomes(number, result);
    TextList ids(number);
    if (copies) ids.texts = new_array<char *>(number);
    for (int32_t i = 0; i < number; i++) {
        if (!is_done(i)) continue;
        outcomes[i] = TANVORO_RESULT_OK;
        if (copies) std::swap(ids.texts[i], new_ids.texts[i]);
    }
    TanvoroResult *const list = copy_numbers(outcomes);
    tanvoro_core_free(std::exchange(results.value, list));
    trpc_blocking_freeStringList(std::exchange(new_ids.texts, std::exchange(ids.texts, nullptr)), count);
    count = number;
}

/// Has the source server do it. Success means that it has told what became of the jobs. Without an answer it may be
/// at it still, so that is the result of every job.
TanvoroResult Relocation::by_server(const std::string &address, const char *user, const char *password) {
    const StepProgress progress = {.share = 100, .most = 99.5f, .every = 1, .count = true};
    TanvoroResult none, *answer = &none; // until the server's list takes its place, or NULL for an empty one
    const auto start = [&](TanvoroNBTicket *ticket) {
        return trpc_physical_JOBM_relocateJobs(session, jobs, copies ? &new_ids.texts : nullptr, &answer, &count,
                                               address.c_str(), user, password, ticket);
    };
    const TanvoroResult result =
        run_inner_call(caller, progress, when_connected(session->server_handle, caller, start));
    settled = moment_after(2);
    const bool answered = answer != &none;
    if (answered) results.value = answer;
    // With such an answer the server tells of its own link to the other one.
    const bool other_lost = result == TANVORO_RESULT_CONNECTION_FAILED || result == TANVORO_RESULT_TIMEOUT;
    if (answered && other_lost) return TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    for (; count > number; count--) // the program's list is no longer than it said
        if (new_ids.texts) tanvoro_core_free(new_ids.texts[count - 1]);
    const bool told = count > 0 && results.value && (!copies || new_ids.texts);
    if (told && result == TANVORO_RESULT_CANCELED) return result; // it had answered before it heard of that
    if (is_unanswered(result)) give_rest(result);
    return result == TANVORO_RESULT_OK && !told ? TANVORO_RESULT_FUNCTION_NOT_AVAILABLE : result;
}

/// The archive of a job on its way. It goes whatever becomes of the job.
class CarriedArchive {
public:
    ~CarriedArchive() {
        if (!path_.empty()) remove_flat_folder(path_.c_str());
    }
    CarriedArchive() = default;
    CarriedArchive(const CarriedArchive &) = delete;
    CarriedArchive &operator=(const CarriedArchive &) = delete;

    /// An archive can be complete although its making has failed.
    TanvoroResult make(TanvoroSessionHandle *session, const char *job_id, TanvoroNBTicket *caller) {
        Returned<char> name;
        const auto start = [&](TanvoroNBTicket *ticket) {
            return JOBM_archiveJobEx(session, job_id, true, true, true, working_folder, &name.value, false, ticket);
        };
        const TanvoroResult result = run_inner_call(caller, {.share = 49, .every = 1},
                                                    when_connected(session->server_handle, caller, start));
        if (safe_name(name.value) && std::string_view(name.value).starts_with("QVZ"))
            path_ = std::string(working_folder) + name.value;
        return result;
    }
    const std::string &path() const noexcept { return path_; }

private:
    std::string path_;
};

/// Deletes a job that shall not be on both servers. When the answer was lost, or a cancel has cut it off, the
/// server is asked again: it gives no number twice, so a job that is not there any more has been deleted.
TanvoroResult delete_job(JobSession &session, const char *job_id, const TanvoroNBTicket *caller) {
    const TanvoroServerHandle *server = session.get()->server_handle;
    const auto ask = [&] {
        return JOBM_performAction(session.get(), &job_id, 1, TANVORO_JOBACTION_DELETE, nullptr);
    };
    TanvoroResult result = repeat_when_connected(server, caller, ask);
    if (is_unanswered(result)) result = call_surely(server, ask);
    return result == TANVORO_RESULT_JOB_NOT_FOUND ? TANVORO_RESULT_OK : result;
}

/// Brings one job to the other server. It leaves the first one only when the other has named the new job.
TanvoroResult Relocation::relocate(int32_t job, JobSession &source, JobSession &destination) {
    TanvoroResult &outcome = results.value[job];
    CarriedArchive archive;
    TanvoroResult result = archive.make(source.get(), jobs[job], caller);
    if (result != TANVORO_RESULT_OK) {
        outcome = result == TANVORO_RESULT_CANCELED ? result : TANVORO_RESULT_JOB_NOT_FOUND;
        return result;
    }
    if (!copies && is_gone(session->server_handle)) // the job would be on both
        return outcome = TANVORO_RESULT_CONNECTION_FAILED;
    Returned<char> new_id;
    result = run_inner_call(caller, {.share = 49, .every = 1, .count = true}, [&](TanvoroNBTicket *ticket) {
        return JOBM_unarchiveFromPath(destination.get(), true, archive.path().c_str(), &new_id.value, ticket);
    });
    const bool named = new_id.value && *new_id.value;
    if (result == TANVORO_RESULT_OK && !named) result = TANVORO_RESULT_GENERAL_FAILURE;
    outcome = result;
    if (result != TANVORO_RESULT_OK) {
        // A cancel can come when the new job is there already.
        const bool made = named && result == TANVORO_RESULT_CANCELED;
        if (made && delete_job(destination, new_id.value, caller) != TANVORO_RESULT_OK && copies)
            new_ids.texts[job] = new_id.release();
        return result;
    }
    if (copies) {
        new_ids.texts[job] = new_id.release();
        return result;
    }
    return outcome = delete_job(source, jobs[job], caller); // one that stays is on both servers
}

/// Carries the jobs over this workstation that the server has not sent.
TanvoroResult Relocation::by_client(TanvoroServerHandle *destination) {
    give_rest(TANVORO_RESULT_PENDING);
    const TanvoroResult result = relocate_all(destination);
    for (TanvoroResult &outcome : std::span(results.value, number))
        if (outcome == TANVORO_RESULT_PENDING) outcome = result; // it has not begun
    return result;
}

/// The result is that of the last job.
TanvoroResult Relocation::relocate_all(TanvoroServerHandle *destination) {
    JobSession to(destination);
    if (!to) return to.result();
    std::optional<JobSession> from;
    TanvoroResult result = repeat_when_connected(session->server_handle, caller,
                                                 [&] { return from.emplace(session->server_handle).result(); });
    if (result != TANVORO_RESULT_OK) return result;
    SharedFolder folder;
    if (!folder.enter(working_folder)) return TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH;
    for (int32_t i = 0; i < number; i++) {
        if (is_gone(session->server_handle) || is_gone(destination)) return TANVORO_RESULT_CONNECTION_FAILED;
        try {
            result = results.value[i] == TANVORO_RESULT_PENDING ? relocate(i, *from, to) : results.value[i];
        } catch (...) { // the program shall hear of the jobs that have gone before
            result = results.value[i] = result_of_exception();
        }
        // That job has waited for the connection as long as the handle's time limit allows.
        if (result == TANVORO_RESULT_CONNECTION_FAILED && !is_connected(session->server_handle)) return result;
    }
    return result;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_relocateJobs(TanvoroSessionHandle *session, TANVORO_TEXTS joblist,
                                              char ***new_job_ids, TanvoroResult **results, int32_t *num_jobs,
                                              const char *destination, const char *remoteuser,
                                              const char *remotepassword, TanvoroNBTicket *nbticket) {
    if (new_job_ids) *new_job_ids = nullptr;
    if (!num_jobs || *num_jobs < 1 || !joblist || !results) return TANVORO_RESULT_BAD_PARAM;
    if (!destination) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    do_not_repeat(); // some jobs may have gone, or it is the other server that cannot be reached
    const Destination other(session->server_handle, destination, remoteuser, remotepassword);
    if (other.result() != TANVORO_RESULT_OK) return other.result();

    Relocation relocation = {session, joblist, *num_jobs, new_job_ids != nullptr, nbticket};
    TanvoroResult result = TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    if (!session->server_handle->is_bridge && !other.server()->is_bridge)
        result = relocation.by_server(address_for_source(destination, other.server()), remoteuser, remotepassword);
    if (result != TANVORO_RESULT_OK && !is_unanswered(result)) result = relocation.by_client(other.server());
    *num_jobs = relocation.count;
    *results = relocation.results.release();
    if (new_job_ids) *new_job_ids = std::exchange(relocation.new_ids.texts, nullptr);
    outputs_are_set();
    return result;
}

} // namespace tanvoro
