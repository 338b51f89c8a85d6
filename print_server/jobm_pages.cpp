#include "print_server/jobm_pages.h"

#include <algorithm>
#include <cstdlib>

namespace tanvoro {

namespace {

constexpr char folder[] = "/not-scsi0/previews/";
constexpr int64_t thumbnail_edge = 128;

std::string job_folder(const std::string &id) {
    return folder + id;
}

std::string kept_image(const std::string &id) {
    return job_folder(id) + "/first.jpg";
}

/// A blank page as a JPG image: one shade of grey, white, and blocks that say "like the one before" in two bits.
std::string blank_page(int64_t height, int64_t width) {
    const auto text = [](std::initializer_list<int64_t> bytes) { return std::string(bytes.begin(), bytes.end()); };
    const std::string head =
        text({0xff, 0xd8, 0xff, 0xdb, 0, 67, 0}) + std::string(64, 8) + // quantization
        text({0xff, 0xc0, 0, 11, 8, height >> 8, height & 255, width >> 8, width & 255, 1, 1, 17, 0}) + // frame
        text({0xff, 0xc4, 0, 21, 0, 1, 1}) + std::string(14, 0) + text({0, 7}) +                        // DC codes
        text({0xff, 0xc4, 0, 20, 16, 1}) + std::string(15, 0) + text({0}) +                             // AC codes
        text({0xff, 0xda, 0, 8, 1, 1, 0, 0, 63, 0});                                                    // scan
    const int64_t bits = 8 + 2 * ((height + 7) / 8) * ((width + 7) / 8);
    std::string blocks(static_cast<size_t>((bits + 7) / 8), 0);
    blocks[0] = '\xbf';
    blocks[1] = '\x80';
    if (bits % 8) blocks.back() = static_cast<char>(blocks.back() | 255 >> bits % 8);
    return head + blocks + text({0xff, 0xd9});
}

/// The height and width of the image that a client asks for.
std::pair<int64_t, int64_t> image_size(const Call &call) {
    constexpr int64_t screen_edge = 1024, full_edge = 4096;
    const auto scaled = [&](int64_t edge) {
        const auto length = static_cast<int64_t>(
            std::clamp(call.real("scale") * static_cast<float>(edge), 1.0f, static_cast<float>(full_edge)));
        return std::pair(length, length);
    };
    switch (call.number("size")) {
    case TANVORO_IMAGE_SIZE_THUMBNAIL: return scaled(thumbnail_edge);
    case TANVORO_IMAGE_SIZE_SCREEN: return scaled(screen_edge);
    case TANVORO_IMAGE_SIZE_FULL: return scaled(full_edge);
    case TANVORO_IMAGE_SIZE_USER_SIZE:
    case TANVORO_IMAGE_SIZE_USER_SIZE_MAX: break;
    default: throw Refusal{TANVORO_RESULT_BAD_PARAM};
    }
    const int64_t height = call.number("user_height"), width = call.number("user_width");
    if (std::min(height, width) < 1 || std::max(height, width) > full_edge) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return {height, width};
}

/// The number of pages in the range that a client names.
int64_t range_of(const Call &call, int32_t pages) {
    const int64_t first = call.number("first_page_number"), last = call.number("last_page_number");
    if (first < 1 || last < first || last > pages) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return last - first + 1;
}

} // namespace

JobPages::JobPages(Server &server, Jobs &jobs, Files &files) : server_(server), jobs_(jobs), files_(files) {
    serve_ranges();
    serve_previews();
    serve_preflight();
    jobs.listen([this](JobNews news, const JobPointer &job) {
        if (news == JobNews::Deleted) remove_files(job->id);
        const bool ripped = news == JobNews::StatusChanged && (*job)["status"] == "done ripping";
        // The copy of a job names the image of the other one, which can go before it.
        const bool copied = news == JobNews::Arrived && !(*job)["cached preview image"].empty();
        if (ripped || copied) keep_first_page(job->id);
    });
}

int32_t JobPages::pages(const std::string &id) const {
    return std::atoi((*jobs_.find(id))["num pages"].c_str());
}

// ---- Page ranges

void JobPages::serve_ranges() {
    server_.serve("JOBM_getNumPages", [this](Call &call) {
        call.set("num_pages", pages(call.text("job_id")));
        return TANVORO_RESULT_OK;
    });
    server_.serve("JOBM_deletePageRange", [this](Call &call) {
        const std::string id = call.text("job_id");
        const int32_t now = pages(id);
        jobs_.change(id, {{"num pages", std::to_string(now - range_of(call, now))}});
        return TANVORO_RESULT_OK;
    });
    server_.serve("JOBM_insertPageRange", [this](Call &call) -> int32_t {
        const std::string id = call.text("destination_job_id");
        const int64_t added = range_of(call, pages(call.text("source_job_id")));
        const int32_t now = pages(id);
        const int64_t entry = call.number("entry_page_number");
        if (entry < 1 || entry > now + 1) return TANVORO_RESULT_BAD_PARAM;
        jobs_.change(id, {{"num pages", std::to_string(now + added)}});
        return TANVORO_RESULT_OK;
    });
}

// ---- Previews

void JobPages::serve_previews() {
    for (const char *procedure :
         {"JOBM_getPreviewFilename", "JOBM_getPreviewFilename2", "JOBM_getPreviewFilename3"})
        server_.serve(procedure, [this](Call &call) -> int32_t {
            const std::string id = call.text("job_id");
            const int64_t page = call.number("page_number");
            if (call.number("format") != TANVORO_IMAGE_FORMAT_JPG) return TANVORO_RESULT_ACTION_NOT_SUPPORTED;
            if (page < 1 || page > pages(id)) return TANVORO_RESULT_BAD_PARAM;
            const auto [height, width] = image_size(call);
            call.set("remote_path", make_preview(id, page, height, width));
            return TANVORO_RESULT_OK;
        });
    server_.serve("JOBM_sendThumbnailEvents", [this](Call &call) {
        for (const JobPointer &job : jobs_.all())
            if (files_.exists(kept_image(job->id))) server_.send(call.con_handle(), thumbnail(job->id));
        return TANVORO_RESULT_OK;
    });
}

std::string JobPages::make_preview(const std::string &id, int64_t page, int64_t height, int64_t width) {
    const std::string name = job_folder(id) + "/" + std::to_string(page) + "-" + std::to_string(height) + "x" +
                             std::to_string(width) + ".jpg";
    files_.put(name, blank_page(height, width));
    return name;
}

void JobPages::keep_first_page(const std::string &id) {
    files_.put(kept_image(id), blank_page(thumbnail_edge, thumbnail_edge));
    server_.broadcast(thumbnail(id));
    jobs_.change(id, {{"cached preview image", kept_image(id)},
                      {"cached preview format", std::to_string(TANVORO_IMAGE_FORMAT_JPG)},
                      {"cached preview rotation", "0"}});
}

/// The image of a job's first page, and behind a NUL the job's id.
Message JobPages::thumbnail(const std::string &id) const {
    return {.code = message_preview, .arg2 = 1, .data = files_.content(kept_image(id)).text() + '\0' + id};
}

void JobPages::remove_files(const std::string &id) {
    if (files_.exists(job_folder(id))) files_.remove(job_folder(id));
}

// ---- Preflight

void JobPages::serve_preflight() {
    server_.serve("JOBM_getPreflightResultFile", [this](Call &call) -> int32_t {
        const std::string id = jobs_.find(call.text("job_id"))->id, name = job_folder(id) + "/preflight.txt";
        if (call.number("generate"))
            files_.put(name, jobs_.data(id).empty() ? "The job has no data.\n" : "The job has data.\n");
        if (!files_.exists(name)) return TANVORO_RESULT_FILE_NOT_FOUND;
        call.set("result_file", name);
        return TANVORO_RESULT_OK;
    });
}

} // namespace tanvoro
