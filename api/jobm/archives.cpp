// Archives of jobs, on the server or on this workstation: they are made, restored as new jobs, and deleted.
#include "api/jobm/prepared_archive.h"
#include "api/shared/answers.h"
#include "api/shared/broken_links.h"
#include "api/shared/features.h"
#include "api/shared/text.h"
#include "api/shared/transfer.h"
#include "bodies/jobm.h"
#include "platform/handle.h"
#include "platform/system.h"
#include "platform/trace.h"

namespace tanvoro {

namespace {

// ---- What a job says of its archive

constexpr char archive_path_key[] = "archive path";
constexpr char on_client_key[] = "is archived on client?";

TanvoroResult read_attribute(TanvoroSessionHandle *session, const char *job_id, const char *key,
                             Returned<char> &value) {
    return JOBM_getJobAttribute(session, job_id, key, &value.value, nullptr);
}

/// Where a job's archive lies, and on which side.
struct ArchivePlace {
    Returned<char> path;
    Returned<char> on_client;

    TanvoroResult read(TanvoroSessionHandle *session, const char *job_id) {
        const TanvoroResult result = read_attribute(session, job_id, archive_path_key, path);
        return result == TANVORO_RESULT_OK ? read_attribute(session, job_id, on_client_key, on_client) : result;
    }

    bool on_server() const noexcept { return on_client.value && on_client.value[0] == 'n'; }
    /// Whether there is something that can be deleted: a few characters may name a whole disk.
    bool is_known() const noexcept { return path.value && std::strlen(path.value) >= 4 && on_client.value; }
};

// ---- Archiving

/// The language of this workstation, with the country where it is English. Both should have a code of two letters.
std::string workstation_locale() {
    constexpr char module[] = "api/virtual_jobm"; // programs that watch the checks know these by module and line
    const std::string locale = system_locale();
    const std::string language = locale.substr(0, locale.find('_'));
    if (!locale.empty() && language.size() != 2) tanvoro_core_do_assert("strlen(buf1)==2", module, 1309);
    if (language != "en") return language;
    if (locale.size() != 5) tanvoro_core_do_assert("strlen(buf2)==2", module, 1315);
    return locale;
}

/// The encoding that servers expect of paths from a workstation with that language.
const char *encoding_for(std::string_view locale) noexcept {
    return locale.starts_with("ja") ? "SJIS" : locale.starts_with("zh") ? "GBK" : "ISO8859_1";
}

/// Tells the server where the job's archive lies.
TanvoroResult record_path(TanvoroSessionHandle *session, const char *job_id, const std::string &path) {
    const std::string locale = workstation_locale();
    const char *encoding = encoding_for(locale);
    LoclSession texts(session->server_handle, 0, locale.empty() ? nullptr : locale.c_str(), encoding);
    if (!texts) return texts.result();
    Returned<char> utf8;
    TanvoroResult result = LOCL_decodeString(texts.get(), encoding, path.c_str(), "UTF8", &utf8.value, nullptr);
    const TanvoroResult closed = texts.close();
    if (result == TANVORO_RESULT_OK) result = closed;
    if (result != TANVORO_RESULT_OK) return result;
    return JOBM_setJobAttribute(session, job_id, "UTF8 archive path", utf8.value ? utf8.value : path.c_str(),
                                nullptr);
}

/// Brings a prepared archive into a folder of its own, and gives its name and path. Nothing of the folder is left
/// when that fails.
TanvoroResult fetch_archive(TanvoroServerHandle *server, PreparedArchive &archive, std::string &path,
                            TanvoroNBTicket *caller) {
    ServerFiles files(server);
    if (!files.session()) return files.session().result();
    ArchiveFolder folder;
    if (!folder.make(path, archive.title(), names_files_in_utf8(server)))
        return archive.has_files() ? TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH : TANVORO_RESULT_SYSTEM_ERROR;
    const TanvoroResult result = archive.fetch(files, folder, PreparedArchive::Purpose::Archive, 99, caller);
    if (result != TANVORO_RESULT_OK) return result;
    if (!archive.write_titles(folder)) return TANVORO_RESULT_SYSTEM_ERROR;
    archive.name.value = copy_text(folder.name().c_str());
    path = folder.path();
    folder.keep();
    return TANVORO_RESULT_OK;
}

// ---- Restoring

/// Titles are in UTF-8 on servers of this level.
constexpr int utf8_titles = 2;

int utf8_level(TanvoroServerHandle *server) {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server);
    if (!extension || !extension->utf8_connection_accepted) return 0;
    FeatureList features;
    features.read(server);
    const std::string_view level = features["UTF8_VERSION"];
    return level.empty() ? 0 : level[0] - '0';
}

/// The plain files in a folder; false when it, or what one of its entries is, cannot be read.
bool list_files(const std::string &folder, std::vector<LocalEntry> &files) {
    if (!list_folder(folder.c_str(), files)) return false;
    if (std::ranges::any_of(files, [](const LocalEntry &entry) { return entry.size < 0; })) return false;
    std::erase_if(files, [](const LocalEntry &entry) { return !entry.plain; });
    return true;
}

enum class NamedBy { Program, Server };

/// Sends the files of a folder into the one that the server has made for them.
TanvoroResult send_folder(const std::string &folder, NamedBy who, ServerFiles &server_files,
                          TanvoroNBTicket *caller) {
    std::vector<LocalEntry> files;
    if (!list_files(folder, files)) return TANVORO_RESULT_ITEM_NOT_FOUND;
    if (who == NamedBy::Server && !may_be_archive(files)) return TANVORO_RESULT_ITEM_NOT_FOUND;
    std::vector<int64_t> sizes;
    for (const LocalEntry &file : files) {
        if (!safe_name(file.name.c_str())) return TANVORO_RESULT_BAD_PATH; // the server would take it for another
        sizes.push_back(file.size);
    }
    SizedSteps steps(sizes, 99);
    for (const LocalEntry &file : files) {
        const TanvoroResult result = server_files.send((folder + file.name).c_str(),
                                                       server_files.folder() + file.name, caller, steps.next());
        if (result != TANVORO_RESULT_OK) return result;
    }
    return TANVORO_RESULT_OK;
}

TanvoroResult restore_from_path(TanvoroSessionHandle *session, bool from_client, const char *path, NamedBy who,
                                char **job_id, TanvoroNBTicket *caller) {
    if (!session) return TANVORO_RESULT_INVALID_HANDLE;
    if (!path) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    if (from_client && !*path) return TANVORO_RESULT_BAD_PARAM; // the root of a disk
    const std::string folder = folder_path(path);
    if (folder.empty()) return TANVORO_RESULT_BAD_PATH;
    const auto restore = [&](const std::string &place) -> TanvoroResult {
        if (nb_is_canceled(caller)) return TANVORO_RESULT_CANCELED;
        return trpc_physical_JOBM_unarchiveFromPath(session, from_client, place.c_str(), job_id, nullptr);
    };
    if (!from_client) return restore(folder);

    ServerFiles files(session->server_handle);
    TanvoroResult result = files.make_folder();
    if (result == TANVORO_RESULT_OK) result = send_folder(folder, who, files, caller);
    return result == TANVORO_RESULT_OK ? restore(files.folder()) : result;
}

/// Restores the archive in a folder of this workstation, and gives the new job the title that the old one has now.
TanvoroResult restore_from_client(TanvoroSessionHandle *session, const char *job_id, const char *folder,
                                  const char *title, char **new_job_id, TanvoroNBTicket *caller) {
    const bool utf8 = utf8_level(session->server_handle) >= utf8_titles;
    Returned<char> utf8_title, id;
    if (utf8) read_attribute(session, job_id, "utf8title", utf8_title);
    const TanvoroResult result = restore_from_path(session, true, folder, NamedBy::Server, &id.value, caller);
    const char *new_title = utf8 ? utf8_title.value : title;
    if (result == TANVORO_RESULT_OK && id.value && new_title)
        call_surely(session->server_handle, [&] {
            return JOBM_setJobAttribute(session, id.value, utf8 ? "utf8title" : "title", new_title, nullptr);
        });
    if (new_job_id) *new_job_id = id.release();
    return result;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_archiveJobEx(TanvoroSessionHandle *session, const char *job_id,
                                              uint8_t save_thumbnail, uint8_t save_raster,
                                              uint8_t archive_to_client, const char *archive_path,
                                              char **archive_name, uint8_t full_archive,
                                              TanvoroNBTicket *nbticket) {
    if (archive_name) *archive_name = nullptr;
    if (!archive_path || !*archive_path) return TANVORO_RESULT_BAD_PARAM;
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    std::string path = folder_path(archive_path);
    if (path.empty()) return TANVORO_RESULT_BAD_PATH;

    PreparedArchive archive;
    const PreparedArchive::Wishes wishes = {save_thumbnail != 0, save_raster != 0, archive_to_client != 0,
                                            full_archive != 0};
    TanvoroResult result = archive.prepare(session, job_id, path, wishes, nbticket);
    if (result == TANVORO_RESULT_OK && archive_to_client)
        result = fetch_archive(session->server_handle, archive, path, nbticket);
    if (result == TANVORO_RESULT_CONNECTION_FAILED) return result; // nothing is there, and it may be tried again
    // Whatever fails from here on, the program has the archive's name, and there shall be no second archive. The
    // server may also have made one before it heard of a cancel.
    if (archive_name) *archive_name = archive.name.release();
    do_not_repeat();
    if (result != TANVORO_RESULT_OK) return result;
    return repeat_when_connected(session->server_handle, nbticket, [&] {
        if (full_archive)
            result = trpc_physical_JOBM_finalizeArchive(session, job_id, archive_to_client, path.c_str(), nullptr);
        return result == TANVORO_RESULT_OK ? record_path(session, job_id, path) : result;
    });
}

TanvoroResult trpc_blocking_JOBM_archiveJob(TanvoroSessionHandle *session, const char *job_id,
                                            uint8_t save_thumbnail, uint8_t save_raster, uint8_t archive_to_client,
                                            const char *archive_path, char **archive_name,
                                            TanvoroNBTicket *nbticket) {
    return trpc_blocking_JOBM_archiveJobEx(session, job_id, save_thumbnail, save_raster, archive_to_client,
                                           archive_path, archive_name, true, nbticket);
}

TanvoroResult trpc_blocking_JOBM_unarchiveFromPath(TanvoroSessionHandle *session, uint8_t unarchive_from_client,
                                                   const char *path, char **job_id, TanvoroNBTicket *nbticket) {
    return restore_from_path(session, unarchive_from_client, path, NamedBy::Program, job_id, nbticket);
}

TanvoroResult trpc_blocking_JOBM_unarchiveJob(TanvoroSessionHandle *session, const char *job_id, char **new_job_id,
                                              TanvoroNBTicket *nbticket) {
    if (new_job_id) *new_job_id = nullptr;
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    ArchivePlace place;
    Returned<char> title;
    TanvoroResult result = place.read(session, job_id);
    if (result == TANVORO_RESULT_OK) result = read_attribute(session, job_id, "title", title);
    if (result != TANVORO_RESULT_OK) return result;
    if (!place.on_server())
        return restore_from_client(session, job_id, place.path.value, title.value, new_job_id, nbticket);
    return run_inner_call(nbticket, {}, [&](TanvoroNBTicket *ticket) {
        return trpc_physical_JOBM_unarchiveJob(session, job_id, new_job_id, ticket);
    });
}

TanvoroResult trpc_blocking_JOBM_unarchiveFromClientWithAction(TanvoroSessionHandle *session, const char *path,
                                                               TanvoroJobAction action, char **job_id,
                                                               TanvoroNBTicket *nbticket) {
    if (job_id) *job_id = nullptr;
    Returned<char> id;
    TanvoroResult result = run_inner_call(nbticket, {}, [&](TanvoroNBTicket *ticket) {
        return JOBM_unarchiveFromPath(session, true, path, &id.value, ticket);
    });
    if (result == TANVORO_RESULT_OK && !id.value) return TANVORO_RESULT_GENERAL_FAILURE; // on which job to act?
    if (result == TANVORO_RESULT_OK) {
        do_not_repeat(); // there would be a second job
        wait_for_connection(session->server_handle, read_shared(session->server_handle->timeout_seconds));
        result = nb_is_canceled(nbticket) ? TANVORO_RESULT_CANCELED
                                          : JOBM_performActionForSingleJob(session, action, id.value, nullptr);
    }
    if (job_id) *job_id = id.release(); // also that of a job which the server has made before it heard of a cancel
    return result;
}

TanvoroResult trpc_blocking_JOBM_deleteClientArchivePath(const char *path, const char *archive, TanvoroNBTicket *) {
    std::string folder = path ? path : "";
    const std::string_view name = archive ? archive : "";
    if (folder.empty() && name.empty()) return TANVORO_RESULT_BAD_PARAM;
    if (!folder.empty() && folder.back() != '\\') folder += '\\';
    return remove_tree(folder.append(name).c_str()) == 0 ? TANVORO_RESULT_OK : TANVORO_RESULT_SYSTEM_ERROR;
}

TanvoroResult trpc_blocking_JOBM_deleteLocalArchiveDir(TanvoroSessionHandle *session, const char *job_id,
                                                       TanvoroNBTicket *) {
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    ArchivePlace place;
    const TanvoroResult result = place.read(session, job_id);
    if (result != TANVORO_RESULT_OK) return result;
    if (place.on_server() || !place.is_known()) return TANVORO_RESULT_ACTION_NOT_SUPPORTED;
    const TanvoroResult removed = remove_archive(place.path.value, true);
    return removed == TANVORO_RESULT_FILE_NOT_FOUND ? TANVORO_RESULT_SYSTEM_ERROR : removed;
}

TanvoroResult trpc_blocking_JOBM_deleteArchivePath(TanvoroSessionHandle *jobm_session,
                                                   TanvoroSessionHandle *ft_session, const char *job_id,
                                                   char **archive_path, int32_t *syscode, TanvoroNBTicket *) {
    if (archive_path) *archive_path = nullptr;
    if (syscode) *syscode = 0;
    outputs_are_set();
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    ArchivePlace place;
    const TanvoroResult result = place.read(jobm_session, job_id);
    const std::string path = place.path.value ? place.path.value : "";
    const bool known = place.is_known();
    if (result == TANVORO_RESULT_CONNECTION_FAILED) do_not_repeat(); // the program has the path already
    if (archive_path) *archive_path = place.path.release();
    if (result != TANVORO_RESULT_OK) return result;
    if (!known) return TANVORO_RESULT_ACTION_NOT_SUPPORTED;
    if (place.on_server()) {
        if (path == "/archive") return TANVORO_RESULT_OK; // where the server keeps them all
        const TanvoroResult removed = FT_rmrfdir(ft_session, path.c_str(), nullptr);
        if (removed == TANVORO_RESULT_OK) return removed;
        if (!is_unanswered(removed)) return TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH;
        do_not_repeat(); // the archive may be gone, and another one in its place
        return removed;
    }
    const TanvoroResult removed = remove_archive(path.c_str(), false);
    if (removed == TANVORO_RESULT_OK || removed == TANVORO_RESULT_FILE_NOT_FOUND) return TANVORO_RESULT_OK;
    if (syscode) *syscode = -1;
    return removed == TANVORO_RESULT_ITEM_NOT_FOUND ? removed : TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH;
}

} // namespace tanvoro
