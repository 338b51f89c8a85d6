// Fonts: what the library does itself. It brings font files to the server's font service, sends them to the printer
// as print jobs, and carries the archive of all fonts.
#include "bodies/font.h"
#include "api/font/postscript.h"
#include "api/shared/broken_links.h"
#include "api/shared/server_files.h"
#include "api/shared/transfer.h"
#include "call/function.h"
#include "platform/handle.h"
#include "platform/ticket.h"
#include "platform/trace.h"
#include <tanvoro/dl.h>

#include <algorithm>

namespace tanvoro {

namespace {

/// Where the server keeps the fonts that the printer finds in its own folder "fonts/".
constexpr std::string_view server_fonts = "/not-scsi0/adobe/fonts/";

std::string path_on_printer(const std::string &font) {
    return postscript_string("fonts/" + font);
}

// ---- Print jobs

/// A print job for the printer itself. It is discarded unless it could be completed.
class PrinterJob {
public:
    PrinterJob(const TanvoroSessionHandle *handle, TanvoroNBTicket *caller) noexcept
        : server_(handle->server_handle), caller_(caller) {}
    ~PrinterJob() {
        if (open_) undo_surely(server_, [&] { return DL_cancel(&session_, nullptr); });
    }
    PrinterJob(const PrinterJob &) = delete;
    PrinterJob &operator=(const PrinterJob &) = delete;

    // Each step brings the caller's ticket to a percentage.

    TanvoroResult open(const char *title, float percent) {
        const TanvoroResult result = DL_openSession(server_, "direct", title, "font", &session_, nullptr);
        open_ = result == TANVORO_RESULT_OK;
        nb_update_progress(caller_, percent_ = percent, 0);
        return nb_is_canceled(caller_) ? TANVORO_RESULT_CANCELED : result;
    }
    TanvoroResult write(std::string_view data, float percent) {
        do_not_repeat(); // a job that is begun again would be a second one
        return step(percent, [&](TanvoroNBTicket *ticket) {
            return DL_writeBuffer(&session_, data.data(), static_cast<int32_t>(data.size()), ticket);
        });
    }
    TanvoroResult write_file(const char *filename, float percent) {
        do_not_repeat();
        return step(percent, [&](TanvoroNBTicket *ticket) { return DL_writeFile(&session_, filename, ticket); });
    }
    TanvoroResult complete() {
        const TanvoroResult result =
            step(percent_, [&](TanvoroNBTicket *ticket) { return DL_closeSession(&session_, ticket); });
        open_ = result != TANVORO_RESULT_OK;
        return result;
    }

private:
    template <class Start>
    TanvoroResult step(float percent, Start start) {
        const StepProgress progress = {.from = percent_, .share = percent - percent_};
        percent_ = percent;
        return run_inner_call(caller_, progress, start, read_shared(server_->timeout_seconds));
    }

    TanvoroServerHandle *server_;
    TanvoroNBTicket *caller_;
    TanvoroSessionHandle session_{};
    float percent_ = 0;
    bool open_ = false;
};

/// Sends a file as it is. What a printer does with it is the file's own affair.
TanvoroResult print_unchanged(const TanvoroSessionHandle *handle, const char *filename, bool shows_progress,
                              TanvoroNBTicket *nbticket) {
    PrinterJob job(handle, nbticket);
    TanvoroResult result = job.open(filename, shows_progress ? 1 : 0);
    if (result == TANVORO_RESULT_OK) result = job.write_file(filename, shows_progress ? 2 : 0);
    return result == TANVORO_RESULT_OK ? job.complete() : result;
}

// ---- PostScript fonts

/// The program in front of a font: the printer stores what follows it in the job.
std::string storing_program(const std::string &font) {
    return "/fd " + path_on_printer(font) +
           " (w) file def \n"
           "/buff 128 string def \n"
           "{ %%loop \n"
           "currentfile buff readstring { %%ifelse \n"
           "fd exch writestring\n"
           "} { %%else\n"
           "dup length 0 gt { %%ifelse\n"
           "fd exch writestring\n"
           "} { %%else\n"
           "pop \n"
           "} ifelse \n"
           "fd closefile \n"
           "exit } ifelse } bind loop ";
}

/// Writes a part of a font file into the job, block by block.
TanvoroResult write_part(PrinterJob &job, const LocalFile &file, const FontPart &part) {
    constexpr int64_t block_size = 4096;
    char block[block_size];
    const int64_t size = file.size();
    for (int64_t begin = part.begin; begin < part.end;) {
        const int64_t block_end = begin - begin % block_size + block_size;
        const int64_t end = std::min(part.end, block_end);
        if (file.read_at(block, static_cast<size_t>(end - begin), begin) != end - begin)
            return TANVORO_RESULT_SYSTEM_ERROR; // it could be read a moment ago
        const std::string_view bytes(block, static_cast<size_t>(end - begin));
        std::string text = part.binary ? hexadecimal(bytes) : std::string(bytes);
        if (!part.binary) std::ranges::replace(text, '\r', '\n');
        const double read = static_cast<double>(std::min(block_end, size)) / static_cast<double>(size);
        const TanvoroResult result = job.write(text, static_cast<float>(3 + 95 * read));
        if (result != TANVORO_RESULT_OK) return result;
        begin = end;
    }
    return TANVORO_RESULT_OK;
}

/// Has the printer store a segmented font, in a form that it can read.
TanvoroResult store_on_printer(const TanvoroSessionHandle *handle, const LocalFile &file,
                               const PostScriptFont &font, TanvoroNBTicket *nbticket) {
    PrinterJob job(handle, nbticket);
    TanvoroResult result = job.open(font.name.c_str(), 1);
    if (result == TANVORO_RESULT_OK) result = job.write(storing_program(font.name), 2);
    for (const FontPart &part : font.parts)
        if (result == TANVORO_RESULT_OK) result = write_part(job, file, part);
    if (result == TANVORO_RESULT_OK) result = job.write("%%EOF", 99);
    return result == TANVORO_RESULT_OK ? job.complete() : result;
}

/// Puts a font file among those of the server, unless it has one of that name: `there`.
TanvoroResult store_on_server(const TanvoroSessionHandle *handle, const char *filename, const PostScriptFont &font,
                              bool &there, TanvoroNBTicket *nbticket) {
    const std::string place = std::string(server_fonts) + "/" + font.name;
    ServerFiles files(handle->server_handle);
    if (!files.session()) return files.session().result();
    nb_update_progress(nbticket, 1, 0);
    uint8_t exists = 0;
    TanvoroResult result = FT_fileExists(files.session().get(), place.c_str(), &exists, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    there = exists;
    if (!there) result = files.send(filename, place, nbticket, {.from = 1, .share = 1});
    if (result == TANVORO_RESULT_OK) return files.finish();
    files.remove_at_end(place); // nobody shall take a part for the font
    return result;
}

TanvoroResult download_postscript(const TanvoroSessionHandle *handle, const char *filename,
                                  TanvoroNBTicket *nbticket) {
    LocalEntry entry;
    if (!local_entry(filename, entry) || entry.size <= 0) return TANVORO_RESULT_FILE_NOT_FOUND;
    const LocalFile file = open_to_send(handle->server_handle, filename, false);
    if (!file) return TANVORO_RESULT_FILE_NOT_FOUND;
    PostScriptFont font;
    const TanvoroResult result = read_font(file, font);
    if (result != TANVORO_RESULT_OK) return result;
    if (font.name.empty()) return print_unchanged(handle, filename, true, nbticket);
    if (font.kind == PostScriptFont::Kind::Segmented) return store_on_printer(handle, file, font, nbticket);

    bool there = false;
    const TanvoroResult stored = store_on_server(handle, filename, font, there, nbticket);
    return there ? print_unchanged(handle, filename, true, nbticket) : stored;
}

// ---- The archive of all fonts

constexpr char archive_name[] = "FONT1.DAT";

/// Where the server writes and reads the archive: in the program's folder there, or in one that is meant for
/// archives which travel.
std::string archive_on_server(const TanvoroSessionHandle *handle, bool travels, const char *path) {
    if (!travels) return std::string(path) + archive_name;
    return "/harddisk0/tmp/TRPCFONTARCH/" + std::to_string(handle->session_id) + "/" + archive_name;
}

std::string archive_here(const std::string &path) {
    return path + (path.ends_with('\\') ? "" : "\\") + archive_name;
}

/// The result of a step, of whose cancel standard error hears.
TanvoroResult told(TanvoroResult result) noexcept {
    if (result == TANVORO_RESULT_CANCELED) tanvoro_print_error("cancel nbticket\n");
    return result;
}

} // namespace

// ---- The font service

TanvoroResult trpc_blocking_FONT_download(TanvoroSessionHandle *handle, int32_t device_index, const char *filename,
                                          TanvoroFontFormatType font_format, TanvoroServerPdlType pdl,
                                          TanvoroNBTicket *) {
    if (!filename) return TANVORO_RESULT_BAD_PARAM;
    ServerFiles files(handle->server_handle);
    TanvoroResult result = files.make_folder();
    if (result != TANVORO_RESULT_OK) return result;
    const std::string name = filename;
    const std::string place = files.folder() + name.substr(name.find_last_of("/\\") + 1);
    result = files.send(filename, place, nullptr, {});
    if (result != TANVORO_RESULT_OK) return result;
    return trpc_physical_FONT_download(handle, device_index, place.c_str(), font_format, pdl, nullptr);
}

// ---- Print jobs

TanvoroResult trpc_blocking_FONT_downloadEx(TanvoroSessionHandle *handle, const char *filename,
                                            TanvoroFontFormatType font_format, TanvoroNBTicket *nbticket) {
    if (!filename) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    switch (font_format) {
    case TANVORO_FONT_FORMAT_PS: return download_postscript(handle, filename, nbticket);
    case TANVORO_FONT_FORMAT_PCL_DISK:
    case TANVORO_FONT_FORMAT_PCL_SOFT:
    case TANVORO_FONT_FORMAT_PCL_INTERNAL: return print_unchanged(handle, filename, false, nbticket);
    default: return TANVORO_RESULT_ACTION_NOT_SUPPORTED;
    }
}

TanvoroResult trpc_blocking_FONT_deleteEx(TanvoroSessionHandle *handle, const char *font_name, TanvoroNBTicket *) {
    if (!font_name) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    if (!can_name_font(font_name)) return TANVORO_RESULT_BAD_PARAM;
    PrinterJob job(handle, nullptr);
    TanvoroResult result = job.open(font_name, 0);
    if (result == TANVORO_RESULT_OK) result = job.write(path_on_printer(font_name) + " deletefile\r\n", 0);
    return result == TANVORO_RESULT_OK ? job.complete() : result;
}

// ---- The archive of all fonts

TanvoroResult trpc_blocking_FONT_backup(TanvoroSessionHandle *handle, int32_t to_client, const char *path,
                                        TanvoroNBTicket *nbticket) {
    if (!path) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const std::string archive = archive_on_server(handle, to_client, path);
    const TanvoroResult result =
        told(run_inner_call(nbticket, {.share = to_client ? 9.0f : 99.0f}, [&](TanvoroNBTicket *ticket) {
            return trpc_physical_FONT_backup(handle, to_client, archive.c_str(), ticket);
        }));
    if (!to_client || result != TANVORO_RESULT_OK) return result;
    ServerFiles files(handle->server_handle);
    return told(files.fetch(archive, archive_here(path).c_str(), nbticket, {.from = 9, .share = 89}));
}

TanvoroResult trpc_blocking_FONT_restore(TanvoroSessionHandle *handle, int32_t from_client, const char *path,
                                         TanvoroNBTicket *nbticket) {
    if (!path) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const std::string archive = archive_on_server(handle, from_client, path);
    if (from_client) {
        ServerFiles files(handle->server_handle);
        const TanvoroResult sent = told(files.send(archive_here(path).c_str(), archive, nbticket, {.share = 89}));
        if (sent != TANVORO_RESULT_OK) return sent;
    }
    tanvoro_print_error("trpc_blocking_FT_restore: put font font file: %s\n", archive.c_str());
    const StepProgress rest = from_client ? StepProgress{.from = 89, .share = 9.9f} : StepProgress{.share = 99};
    return told(run_inner_call(nbticket, rest, [&](TanvoroNBTicket *ticket) {
        return trpc_physical_FONT_restore(handle, from_client, archive.c_str(), ticket);
    }));
}

} // namespace tanvoro
