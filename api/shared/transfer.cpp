#include "api/shared/transfer.h"

#include "platform/handle.h"
#include "platform/ticket.h"
#include "platform/trace.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace tanvoro {

namespace {

/// Since this version a program that declares "UTF8_version" names its files in UTF-8.
constexpr int utf8_file_names = 4;

} // namespace

bool Transfer::report() noexcept {
    double percent = total_ > 0 ? static_cast<double>(moved_) * 99 / static_cast<double>(total_) : 0;
    percent = std::min(percent, 99.0); // a file may have grown since its size was asked for
    if (nb_update_progress(ticket_, static_cast<float>(percent), 0) == 1) canceled_ = true;
    return !canceled_;
}

bool names_files_in_utf8(const TanvoroServerHandle *server) {
    const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server);
    if (!extension) return false;
    const TextsHeld held(extension);
    return extension->client_key && extension->client_version &&
           std::strcmp(extension->client_key, "UTF8_version") == 0 &&
           std::atoi(extension->client_version) >= utf8_file_names;
}

LocalFile open_to_send(const TanvoroServerHandle *server, const char *name, bool utf8) {
    LocalFile file = open_for_reading(name, utf8 || names_files_in_utf8(server));
    if (!file) tanvoro_trace_unopened(name);
    return file;
}

} // namespace tanvoro
