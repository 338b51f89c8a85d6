// The server's configuration: what the library does itself. It fetches the archives and reports that the server
// writes, and brings archives back. The server names its files by a path of its own; under that of the remote-file
// functions the same disk is "/not-scsi0".
#include "bodies/sysconf.h"
#include "api/shared/answers.h"
#include "api/shared/server_files.h"
#include "platform/trace.h"

namespace tanvoro {

namespace {

constexpr std::string_view client_disk = "/not-scsi0/", server_disk = "/scsi0/";

/// The server's name of a file, from a mark in it on, on another disk. Empty when the name lacks the mark.
std::string move_name(const char *name, std::string_view mark, std::string_view disk) {
    const std::string_view text = name ? name : "";
    const size_t place = text.find(mark);
    return place == std::string_view::npos ? "" : std::string(disk).append(text.substr(place));
}

/// The client's name of a file that lies in a temporary folder of the server's.
std::string temporary_name(const char *name) {
    return move_name(name, "tmp", client_disk);
}

/// The same for a file that lies anywhere.
std::string whole_name(const char *name) {
    const std::string_view text = name ? name : "";
    return text.starts_with(server_disk) ? std::string(client_disk).append(text.substr(server_disk.size()))
                                         : std::string(text);
}

/// The server's own name of a file that the client has named. Empty when it lies on another disk.
std::string name_on_server(std::string_view name) {
    if (name.starts_with(client_disk)) return std::string(server_disk).append(name.substr(client_disk.size()));
    return name.starts_with(server_disk) ? std::string(name) : "";
}

/// Names of categories on their way to the server, and the statuses that come back. The program gets these with the
/// result: a call that starts again begins with the program's own count.
class Categories {
public:
    Categories(TANVORO_TEXTS names, int32_t *count, TanvoroSaveRestoreStatus **statuses) noexcept
        : names(names), place_(count), statuses_place_(statuses), count(count ? *count : 0) {}

    TanvoroResult check() const noexcept {
        if (!place_ || (!names && count > 0)) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
        return count < 0 ? TANVORO_RESULT_BAD_PARAM : TANVORO_RESULT_OK;
    }
    /// A server may answer without any status: that is a count of 0.
    TanvoroResult hand_out(TanvoroResult result) noexcept {
        const bool answered = result == TANVORO_RESULT_OK || statuses.value;
        if (!answered || result == TANVORO_RESULT_CONNECTION_FAILED) return result;
        *place_ = count;
        if (statuses_place_) *statuses_place_ = statuses.release();
        outputs_are_set();
        return result;
    }

    TANVORO_TEXTS names;

private:
    int32_t *place_;
    TanvoroSaveRestoreStatus **statuses_place_;

public:
    int32_t count;
    Returned<TanvoroSaveRestoreStatus> statuses;
};

/// How the two steps of a transfer show on the caller's ticket. The last percent is the end of the call.
struct Steps {
    StepProgress first;
    StepProgress second;
};

/// What the program gets for want of a file on the server, whatever the reason is. That is for the trace hook.
TanvoroResult no_file(TanvoroResult reason) {
    const char *why = reason == TANVORO_RESULT_OK ? "The server names no file that can be fetched."
                                                  : trpc_enum_TanvoroResult_get_description(reason);
    if (reason != TANVORO_RESULT_CANCELED)
        tanvoro_trace("The configuration was not transferred (%d). %s\n", reason, why ? why : "");
    return TANVORO_RESULT_FILE_NOT_FOUND;
}

/// Has the server write a file and fetches it. `write` starts that on a ticket and gets the server's name of the
/// file. It is removed there at the end; when that cannot be done, the program has its file all the same.
template <class Write>
TanvoroResult fetch_new_file(TanvoroServerHandle *server, const char *filename, const Steps &steps,
                             TanvoroNBTicket *caller, Write write,
                             std::string (*name_of)(const char *) = temporary_name) {
    if (!filename) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    Returned<char> server_name;
    const TanvoroResult result = run_inner_call(
        caller, steps.first, [&](TanvoroNBTicket *ticket) { return write(&server_name.value, ticket); });
    const std::string name = name_of(server_name.value);
    if (name.empty()) return no_file(result);
    ServerFiles files(server);
    files.remove_at_end(name);
    return result == TANVORO_RESULT_OK ? files.fetch(name, filename, caller, steps.second) : result;
}

/// Finds a place for an archive that the server is to read: in a folder of its own, because restores at the same
/// time would write into one another's. They share a name where the server can't make a folder on the disk that it
/// reads.
TanvoroResult make_place(ServerFiles &files, std::string &name) {
    constexpr std::string_view archive = "finalEncryptedZip";
    const TanvoroResult result = files.make_folder();
    if (result != TANVORO_RESULT_OK && !is_missing(result)) return result;
    name = files.folder() + std::string(archive);
    if (!name_on_server(name).empty()) return TANVORO_RESULT_OK;
    name = std::string(client_disk).append("tmp/").append(archive);
    files.remove_at_end(name);
    return TANVORO_RESULT_OK;
}

/// Sends an archive and has the server restore from it: `restore` starts that on a ticket. The server may go away
/// to begin with its new configuration, so what becomes of the archive there says nothing about the call.
template <class Restore>
TanvoroResult restore_from(TanvoroServerHandle *server, const char *filename, const Steps &steps,
                           TanvoroNBTicket *caller, Restore restore) {
    if (!filename) return TANVORO_RESULT_FILE_NOT_FOUND;
    ServerFiles files(server);
    if (!files.session()) return no_file(files.session().result());
    std::string name;
    TanvoroResult result = make_place(files, name);
    if (result == TANVORO_RESULT_OK) result = files.send(filename, name, caller, steps.first);
    if (result != TANVORO_RESULT_OK) return result;
    const std::string server_name = name_on_server(name); // read until the call has ended
    result = run_inner_call(caller, steps.second,
                            [&](TanvoroNBTicket *ticket) { return restore(server_name.c_str(), ticket); });
    if (result == TANVORO_RESULT_TIMEOUT) files.keep(); // the server may still be reading it
    return result;
}

} // namespace

// ---- Saving

TanvoroResult trpc_blocking_SYSCONF_saveConfiguration(TanvoroServerHandle *server_handle, const char *filename,
                                                      TanvoroNBTicket *nbticket) {
    return fetch_new_file(
        server_handle, filename, {{.share = 69}, {.from = 70, .share = 29}}, nbticket,
        [&](char **name, TanvoroNBTicket *ticket) {
            return trpc_physical_SYSCONF_saveConfiguration(server_handle, name, ticket);
        },
        whole_name);
}

TanvoroResult trpc_blocking_SYSCONF_saveConfigByCategories(TanvoroServerHandle *server_handle,
                                                           TANVORO_TEXTS categories,
                                                           TanvoroSaveRestoreStatus **results,
                                                           int32_t *n_categories, const char *filename,
                                                           TanvoroNBTicket *nbticket) {
    Categories chosen(categories, n_categories, results);
    if (const TanvoroResult refusal = chosen.check(); refusal != TANVORO_RESULT_OK) return refusal;
    return chosen.hand_out(fetch_new_file(server_handle, filename, {{.share = 69}, {.from = 70, .share = 29}},
                                          nbticket, [&](char **name, TanvoroNBTicket *ticket) {
                                              return trpc_physical_SYSCONF_saveConfigByCategories(
                                                  server_handle, chosen.names, &chosen.statuses.value,
                                                  &chosen.count, name, ticket);
                                          }));
}

TanvoroResult trpc_blocking_SYSCONF_saveConfigByCategoriesEx(TanvoroServerHandle *server_handle,
                                                             TANVORO_TEXTS categories,
                                                             TanvoroSaveRestoreStatus **results,
                                                             int32_t *n_categories, char **server_file,
                                                             TanvoroNBTicket *nbticket) {
    Categories chosen(categories, n_categories, results);
    if (const TanvoroResult refusal = chosen.check(); refusal != TANVORO_RESULT_OK) return refusal;
    if (server_file) *server_file = nullptr; // a server may name none
    Returned<char> server_name;
    const TanvoroResult result = run_inner_call(nbticket, {.share = 99}, [&](TanvoroNBTicket *ticket) {
        return trpc_physical_SYSCONF_saveConfigByCategories(server_handle, chosen.names, &chosen.statuses.value,
                                                            &chosen.count, &server_name.value, ticket);
    });
    const std::string name = move_name(server_name.value, "tmp/", client_disk);
    if (server_file && !name.empty() && result != TANVORO_RESULT_CONNECTION_FAILED)
        *server_file = copy_text(name.c_str());
    return chosen.hand_out(result);
}

// ---- Restoring

TanvoroResult trpc_blocking_SYSCONF_restoreConfiguration(TanvoroServerHandle *server_handle, const char *filename,
                                                         TanvoroNBTicket *nbticket) {
    return restore_from(server_handle, filename, {{.share = 50, .every = 5}, {.from = 50, .share = 49, .every = 5}},
                        nbticket, [&](const char *name, TanvoroNBTicket *ticket) {
                            return trpc_physical_SYSCONF_restoreConfiguration(server_handle, name, ticket);
                        });
}

TanvoroResult trpc_blocking_SYSCONF_restoreConfigByCategories(TanvoroServerHandle *server_handle,
                                                              TANVORO_TEXTS categories,
                                                              TanvoroSaveRestoreStatus **results,
                                                              int32_t *n_categories, const char *filename,
                                                              TanvoroNBTicket *nbticket) {
    Categories chosen(categories, n_categories, results);
    if (const TanvoroResult refusal = chosen.check(); refusal != TANVORO_RESULT_OK) return refusal;
    return chosen.hand_out(restore_from(server_handle, filename, {{.share = 29}, {.from = 30, .share = 69}},
                                        nbticket, [&](const char *name, TanvoroNBTicket *ticket) {
                                            return trpc_physical_SYSCONF_restoreConfigByCategories(
                                                server_handle, chosen.names, &chosen.statuses.value, &chosen.count,
                                                name, ticket);
                                        }));
}

TanvoroResult trpc_blocking_SYSCONF_restoreConfigByCategoriesEx(TanvoroServerHandle *server_handle,
                                                                TANVORO_TEXTS categories,
                                                                TanvoroSaveRestoreStatus **results,
                                                                int32_t *n_categories, const char *server_name,
                                                                TanvoroNBTicket *nbticket) {
    Categories chosen(categories, n_categories, results);
    if (const TanvoroResult refusal = chosen.check(); refusal != TANVORO_RESULT_OK) return refusal;
    const bool on_disk = server_name && std::string_view(server_name).find(client_disk) != std::string_view::npos;
    const std::string name = move_name(server_name, "tmp/", server_disk);
    if (!on_disk || name.empty()) return TANVORO_RESULT_BAD_PARAM;
    return chosen.hand_out(run_inner_call(nbticket, {.share = 99}, [&](TanvoroNBTicket *ticket) {
        return trpc_physical_SYSCONF_restoreConfigByCategories(server_handle, chosen.names, &chosen.statuses.value,
                                                               &chosen.count, name.c_str(), ticket);
    }));
}

TanvoroResult trpc_blocking_SYSCONF_getFileCategories(TanvoroServerHandle *, char ***categories,
                                                      int32_t *n_categories, const char *, TanvoroNBTicket *) {
    if (categories) *categories = nullptr;
    if (n_categories) *n_categories = 0;
    return TANVORO_RESULT_OK;
}

// ---- The report

TanvoroResult trpc_blocking_SYSCONF_getSystemConfiguration(TanvoroServerHandle *server_handle,
                                                           TanvoroVkrFlags vkr_flags,
                                                           TanvoroVkrFileFormat file_format,
                                                           const char *client_locale, const char *filename,
                                                           TanvoroVkrStatus *results, TanvoroNBTicket *nbticket) {
    return fetch_new_file(server_handle, filename, {{.share = 79}, {.from = 80, .share = 19}}, nbticket,
                          [&](char **name, TanvoroNBTicket *ticket) {
                              return trpc_physical_SYSCONF_getSystemConfiguration(
                                  server_handle, vkr_flags, file_format, client_locale, name, results, ticket);
                          });
}

} // namespace tanvoro
