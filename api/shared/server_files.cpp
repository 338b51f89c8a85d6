#include "api/shared/server_files.h"

#include "api/shared/broken_links.h"
#include "api/shared/newer_call.h"
#include "platform/files.h"

namespace tanvoro {

namespace {

/// The folder is removed with all that it holds, so it must not be the root.
bool names_folder(const char *name) noexcept {
    return name && std::string_view(name).find_first_not_of("/\\") != std::string_view::npos;
}

} // namespace

TanvoroResult ServerFiles::make_folder() {
    if (!session_) return session_.result();
    Returned<char> name;
    const TanvoroResult result = FT_mktmpdir(session_.get(), &name.value, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    if (!names_folder(name.value)) return TANVORO_RESULT_SYSTEM_ERROR;
    made_folder_.value = name.release();
    folder_ = made_folder_.value;
    if (folder_.back() != '/' && folder_.back() != '\\') folder_ += '/';
    return TANVORO_RESULT_OK;
}

void ServerFiles::keep() noexcept {
    temporary_.clear();
    temporary_folders_.clear();
    tanvoro_core_free(made_folder_.release());
}

/// Removes something of this object's own with FT_delete or FT_rmrfdir. Nobody else has anything of that name, so
/// what is not there any more is removed.
template <class Remove>
TanvoroResult ServerFiles::remove(Remove function, const char *name) {
    if (!session_) return session_.result();
    TanvoroServerHandle *server = session_.get()->server_handle;
    TanvoroResult result = undo_surely(server, [&] { return function(session_.get(), name, nullptr); });
    if (result == TANVORO_RESULT_INVALID_HANDLE) { // a server that has restarted forgets its sessions
        FileSession session(server);
        if (session) result = function(session.get(), name, nullptr);
    }
    return result == TANVORO_RESULT_FILE_NOT_FOUND ? TANVORO_RESULT_OK : result;
}

TanvoroResult ServerFiles::remove(const std::string &name) {
    const TanvoroResult result = remove(FT_delete, name.c_str());
    if (result == TANVORO_RESULT_OK) std::erase(temporary_, name);
    return result;
}

TanvoroResult ServerFiles::send(const char *local_name, const std::string &name, TanvoroNBTicket *caller,
                                const StepProgress &progress) {
    if (!session_) return session_.result();
    return run_inner_call(caller, progress, [&](TanvoroNBTicket *ticket) {
        return FT_putFile(session_.get(), local_name, name.c_str(), ticket);
    });
}

TanvoroResult ServerFiles::fetch(const std::string &name, const char *local_name, TanvoroNBTicket *caller,
                                 const StepProgress &progress) {
    if (!session_) return session_.result();
    FileSuccessor file(local_name);
    const TanvoroResult result = run_inner_call(caller, progress, [&](TanvoroNBTicket *ticket) {
        return FT_getFile(session_.get(), name.c_str(), file.name(), ticket);
    });
    if (result != TANVORO_RESULT_OK) return result;
    return file.take_over() == 0 ? TANVORO_RESULT_OK : TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH;
}

TanvoroResult ServerFiles::finish() noexcept {
    TanvoroResult first = TANVORO_RESULT_OK;
    const auto note = [&](TanvoroResult result) {
        if (first == TANVORO_RESULT_OK) first = result;
    };
    for (const std::string &name : std::exchange(temporary_, {})) note(remove(FT_delete, name.c_str()));
    for (const std::string &name : std::exchange(temporary_folders_, {})) note(remove(FT_rmrfdir, name.c_str()));
    if (made_folder_.value) note(remove(FT_rmrfdir, made_folder_.value));
    tanvoro_core_free(made_folder_.release());
    note(session_.close());
    return first;
}

TanvoroResult remote_length(TanvoroSessionHandle *session, const char *name, int64_t &length) {
    return newer_or_older([&] { return FT_getFileLength64(session, name, &length, nullptr); },
                          [&] {
                              int32_t short_length = 0;
                              const TanvoroResult result = FT_getFileLength(session, name, &short_length, nullptr);
                              length = short_length;
                              return result;
                          });
}

} // namespace tanvoro
