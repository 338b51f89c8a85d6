// The server's configuration in one file: the server writes and reads it in a folder of its own, and the library
// carries it from there and back. A path on the server's own disk needs no carrying.
#include "api/server/configuration.h"

#include "api/shared/broken_links.h"
#include "api/shared/server_files.h"
#include "api/shared/text.h"
#include "bodies/server.h"
#include "platform/connection.h"
#include "platform/files.h"
#include "platform/trace.h"

namespace tanvoro {

namespace {

bool is_separator(char c) noexcept {
    return c == '/' || c == '\\';
}

} // namespace

std::string server_path_of(const char *path, std::string_view install_root) {
    constexpr std::string_view disk = "/not-scsi0";
    if (!path) return "";
    const std::string full = full_path(path);
    const size_t name = full.find_last_of("/\\") + 1;
    tanvoro_print_error("fullpath %s %s\n", full.c_str(), full.c_str() + name);
    const std::string_view given = path;
    if (given.starts_with(disk) && (given.size() == disk.size() || is_separator(given[disk.size()]))) return path;
    const std::string_view start = std::string_view(full).substr(0, install_root.size());
    const std::string_view rest = std::string_view(full).substr(start.size());
    if (!equal_but_case(start, install_root) || rest.size() < 2 || !is_separator(rest[0])) return "";
    const std::string result = std::string(disk).append(rest);
    tanvoro_print_error("remote file %s\n", result.c_str());
    return result;
}

namespace {

/// The name that the path has on the server, if the server runs here.
std::string name_on_server(const TanvoroServerHandle *server, const char *filename) {
    const std::string name = server_path_of(filename, usual_install_root);
    return init_he_is_me(server) ? name : "";
}

/// A name for the file in the server's folder.
std::string name_in(const ServerFiles &files, const TanvoroServerHandle *server) {
    return files.folder() + "configfile." + server->hostname + "." + std::to_string(read_shared(server->uid)) +
           ".txt";
}

/// Has the server move its file to another place on its disk.
TanvoroResult move(ServerFiles &files, const std::string &name, const std::string &place) {
    const FirstConnection connection(files.session().get()->server_handle);
    const TanvoroResult result = FT_move(files.session().get(), name.c_str(), place.c_str(), nullptr);
    // The first answer may have been lost with its connection. Nobody knows then whether the file is in its place.
    return result == TANVORO_RESULT_FILE_NOT_FOUND && !connection.stands() ? TANVORO_RESULT_CONNECTION_FAILED
                                                                           : result;
}

} // namespace

TanvoroResult trpc_blocking_SERVER_saveConfiguration(TanvoroServerHandle *server_handle, const char *filename,
                                                     TanvoroNBTicket *nbticket) {
    if (!filename) return TANVORO_RESULT_BAD_PARAM;
    const std::string place = name_on_server(server_handle, filename);
    ServerFiles files(server_handle);
    TanvoroResult result = files.make_folder();
    if (result != TANVORO_RESULT_OK) return result;
    const std::string name = name_in(files, server_handle);
    const Credentials user = handle_credentials(server_handle);
    result = trpc_physical_SERVER_saveConfiguration(server_handle, user.username.c_str(), user.password.c_str(),
                                                    name.c_str(), nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    if (!place.empty()) return move(files, name, place);
    result = files.fetch(name, filename, nbticket, {.from = 50, .share = 49});
    if (result != TANVORO_RESULT_OK) {
        tanvoro_trace("FT_getFile returned error %d %s %s\n", result, name.c_str(), filename);
        return result;
    }
    result = files.remove(name);
    if (result != TANVORO_RESULT_OK) tanvoro_trace("FT_delete returned error %d %s\n", result, name.c_str());
    return result;
}

TanvoroResult trpc_blocking_SERVER_restoreConfiguration(TanvoroServerHandle *server_handle, const char *filename,
                                                        TanvoroNBTicket *nbticket) {
    if (!filename) return TANVORO_RESULT_BAD_PARAM;
    std::string name = name_on_server(server_handle, filename);
    ServerFiles files(server_handle);
    if (!files.session()) return files.session().result();
    if (name.empty()) {
        TanvoroResult result = files.make_folder();
        if (result != TANVORO_RESULT_OK) return result;
        name = name_in(files, server_handle);
        result = files.send(filename, name, nbticket, {.share = 50});
        if (result != TANVORO_RESULT_OK) {
            tanvoro_trace("FT_putFile %s %s %d\n", filename, name.c_str(), result);
            return result;
        }
    }
    const Credentials user = handle_credentials(server_handle);
    const TanvoroResult result = run_inner_call(nbticket, {.from = 50, .share = 49}, [&](TanvoroNBTicket *ticket) {
        return trpc_physical_SERVER_restoreConfiguration(server_handle, user.username.c_str(),
                                                         user.password.c_str(), name.c_str(), ticket);
    });
    if (result == TANVORO_RESULT_TIMEOUT) files.keep(); // the server may still be reading it
    return result;
}

} // namespace tanvoro
