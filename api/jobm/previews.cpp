// What the server shows of a job before it is printed: the first page, thumbnails and preflight results. The images
// stay on the server; the functions give their paths.
#include "api/shared/answers.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "tables/jobm.h"
#include <tanvoro/jobm.h>

#include <algorithm>
#include <string_view>
#include <utility>

namespace tanvoro {

namespace {

// ---- The first page

/// The height and width that the server wants thumbnails to have.
int32_t thumbnail_edge(TanvoroServerHandle *server) {
    int32_t edge = 512;
    AttributeSession session(server);
    if (!fetched(session.result())) return edge;
    Returned<char> text;
    fetched(ATTR_getDefault(session.get(), 0, "THUMBNAIL_IMAGE_SIZE", &text.value, nullptr));
    read_number(text.value, edge);
    return edge;
}

/// Older servers make no images of a size that the client chooses. One that does not tell its version counts as
/// old.
TanvoroImageSize thumbnail_size(TanvoroServerHandle *server) {
    int32_t major = 0, minor = 0;
    trpc_blocking_JOBM_query_api_version(server, &major, &minor, nullptr);
    return std::pair(major, minor) >= std::pair(3, 57) ? TANVORO_IMAGE_SIZE_USER_SIZE_MAX
                                                       : TANVORO_IMAGE_SIZE_THUMBNAIL;
}

/// What a job's attributes say about its first page.
struct FirstPage {
    Returned<char> image, format, rotation, raster;

    /// Attributes that the server does not give are absent. It fails only when the server does not answer.
    TanvoroResult read(TanvoroSessionHandle *session, const char *job_id) {
        const std::pair<const char *, Returned<char> &> attributes[] = {{"cached preview image", image},
                                                                        {"cached preview format", format},
                                                                        {"cached preview rotation", rotation},
                                                                        {"has disk raster?", raster}};
        for (const auto &[key, text] : attributes) {
            const TanvoroResult result =
                trpc_blocking_JOBM_getJobAttribute(session, job_id, key, &text.value, nullptr);
            if (is_unanswered(result)) return result;
        }
        return TANVORO_RESULT_OK;
    }
    bool is_cached() const noexcept {
        int32_t number = -1;
        return image.value && read_number(format.value, number) && number == TANVORO_IMAGE_FORMAT_JPG;
    }
    bool can_be_made() const noexcept { return equal(raster.value, "yes"); }
};

/// Finds the image that the server keeps, or has it make one.
TanvoroResult find_first_page(TanvoroSessionHandle *session, const char *job_id, bool prefer_cache,
                              Returned<char> &path, int32_t &rotation) {
    const int32_t edge = thumbnail_edge(session->server_handle);
    const TanvoroImageSize size = thumbnail_size(session->server_handle);
    if (nb_is_canceled(nullptr)) return TANVORO_RESULT_CANCELED;
    FirstPage page;
    TanvoroResult result = page.read(session, job_id);
    if (result != TANVORO_RESULT_OK) return result;
    if (page.is_cached() && (prefer_cache || !page.can_be_made())) {
        path.value = page.image.release();
        read_number(page.rotation.value, rotation);
        return TANVORO_RESULT_OK;
    }
    if (!page.can_be_made()) return TANVORO_RESULT_FILE_NOT_FOUND;
    char made[TANVORO_SERVER_PATH_MAX] = "";
    result = trpc_blocking_JOBM_getPreviewFilename2(session, job_id, 1, size, 1.0f, edge, edge,
                                                    TANVORO_IMAGE_FORMAT_JPG, made, &rotation, nullptr);
    if (result == TANVORO_RESULT_OK) path.value = copy_text(made);
    return result;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_previewFirstPage2(TanvoroSessionHandle *session, const char *JobID,
                                                   uint8_t prefer_cache, char **remote_path, int32_t *rotation,
                                                   TanvoroNBTicket *) {
    if (!JobID || !remote_path) return TANVORO_RESULT_BAD_PARAM;
    *remote_path = nullptr;
    if (rotation) *rotation = 0;
    Returned<char> path;
    int32_t turned = 0;
    const TanvoroResult result = find_first_page(session, JobID, prefer_cache, path, turned);
    if (result != TANVORO_RESULT_OK) return result;
    *remote_path = path.release();
    if (rotation) *rotation = turned;
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_JOBM_previewFirstPage(TanvoroSessionHandle *session, const char *JobID,
                                                  char **remote_path, TanvoroNBTicket *nbticket) {
    return trpc_blocking_JOBM_previewFirstPage2(session, JobID, false, remote_path, nullptr, nbticket);
}

TanvoroResult trpc_blocking_JOBM_getPreflightResultFile(TanvoroSessionHandle *session, uint8_t generate,
                                                        const char *job_id, char *result_file, TanvoroNBTicket *) {
    return trpc_physical_JOBM_getPreflightResultFile(session, generate, job_id, result_file, nullptr);
}

TanvoroResult trpc_blocking_JOBM_getPreviewEvents(TanvoroSessionHandle *session,
                                                  void(MSWSTDCALL *callback)(TanvoroPreviewEvent *, void *),
                                                  void *local_state, TanvoroNBTicket *nbticket) {
    if (!callback) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    char text[128]; // of one event after another
    // The message has the image, which can hold NULs itself, then a NUL and the text. Nothing of the image is
    // copied.
    const auto read = [&text](TanvoroPreviewEvent &event, const TanvoroConMessage &message) {
        if (!message.data || message.data_length <= 0) return false;
        const std::string_view content(message.data, static_cast<size_t>(message.data_length));
        const size_t end = std::min(content.rfind('\0'), content.size());
        const std::string_view rest = content.substr(std::min(end + 1, content.size()));
        text[rest.copy(text, sizeof text - 1)] = '\0';
        event.text = text;
        event.value = message.arg2;
        event.data = const_cast<char *>(message.data);
        event.data_length = static_cast<int32_t>(end);
        return true;
    };
    return follow_events<TanvoroPreviewEvent>(
        session->server_handle, nbticket, {callback, local_state},
        {.codes = {message_preview},
         .read = read,
         .request = [=] { return trpc_physical_JOBM_sendThumbnailEvents(session, nullptr); },
         .counts_events = false,
         .release = [](TanvoroPreviewEvent &event) { event.text = event.data = nullptr; }});
}

TanvoroResult trpc_blocking_JOBM_getInvisibleRipEvents(TanvoroSessionHandle *session,
                                                       void(MSWSTDCALL *callback)(TanvoroInvisibleRipEvent *,
                                                                                  void *),
                                                       void *local_state, TanvoroNBTicket *nbticket) {
    if (!callback) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const auto read = [](TanvoroInvisibleRipEvent &event, const TanvoroConMessage &message) {
        event.data = const_cast<char *>(message.data);
        event.value = message.arg2;
        return true;
    };
    return follow_events<TanvoroInvisibleRipEvent>(
        session->server_handle, nbticket, {callback, local_state},
        {.codes = {message_invisible_rip},
         .read = read,
         .counts_events = false,
         .release = [](TanvoroInvisibleRipEvent &event) { event.data = nullptr; }});
}

} // namespace tanvoro
