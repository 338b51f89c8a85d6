// Files that a longer call brings to the server or fetches from there as one of its steps. What lies on the server
// only for that time is removed when the call ends, however it ends:
//
//     ServerFiles files(server);
//     TanvoroResult result = files.make_folder();
//     if (result != TANVORO_RESULT_OK) return result;
//     const std::string place = files.folder() + "configuration";
//     result = files.send(filename, place, nbticket, {.share = 50});
//     return result == TANVORO_RESULT_OK ? restore_from(server, place) : result;
#pragma once

#include "api/shared/inner_call.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"

#include <string>
#include <vector>

namespace tanvoro {

/// A remote-file session and what it leaves on the server for a while. Without the session, because the server
/// refused it, every step answers what the server said to that.
class ServerFiles {
public:
    explicit ServerFiles(TanvoroServerHandle *server) : session_(server) {}
    ~ServerFiles() { finish(); }
    ServerFiles(const ServerFiles &) = delete;
    ServerFiles &operator=(const ServerFiles &) = delete;

    FileSession &session() noexcept { return session_; }

    /// Has the server make a folder, which is removed at the end with all that it holds then. One for each object.
    TanvoroResult make_folder();
    /// Its name, with the separator behind it.
    const std::string &folder() const noexcept { return folder_; }

    /// Has a file removed at the end, if it is there: before it is sent, or as soon as the server has named it.
    void remove_at_end(std::string name) { temporary_.push_back(std::move(name)); }
    /// The same for a folder, with all that it holds then.
    void remove_folder_at_end(std::string name) { temporary_folders_.push_back(std::move(name)); }
    /// Leaves on the server what is there, because the server may still need it.
    void keep() noexcept;
    /// Removes a file now, where it matters whether that can be done.
    TanvoroResult remove(const std::string &name);

    // Transfers as steps of the caller's: see run_inner_call().
    TanvoroResult send(const char *local_name, const std::string &name, TanvoroNBTicket *caller,
                       const StepProgress &progress);
    /// An earlier file of that name, such as the last backup, stays until this one is whole.
    TanvoroResult fetch(const std::string &name, const char *local_name, TanvoroNBTicket *caller,
                        const StepProgress &progress);

    /// Removes what is temporary and closes the session now, where it matters whether that can be done: gives the
    /// first failure.
    TanvoroResult finish() noexcept;

private:
    template <class Remove>
    TanvoroResult remove(Remove function, const char *name);

    FileSession session_;
    Returned<char> made_folder_; // as the server named it
    std::string folder_;
    std::vector<std::string> temporary_;
    std::vector<std::string> temporary_folders_; // beside the one that the server has made for this
};

/// Asks for a file's length, also on servers that know only short ones.
TanvoroResult remote_length(TanvoroSessionHandle *session, const char *name, int64_t &length);

} // namespace tanvoro
