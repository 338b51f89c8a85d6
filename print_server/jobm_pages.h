// The pages of jobs: their number, previews and preflight results. The server does not know what is on a page, so
// previews show blank ones. It makes them as JPG files, and keeps that of the first page when it has ripped a job.
#pragma once

#include "print_server/ft.h"
#include "print_server/jobm.h"

namespace tanvoro {

class JobPages {
public:
    JobPages(Server &server, Jobs &jobs, Files &files);

private:
    void serve_ranges();
    void serve_previews();
    void serve_preflight();
    int32_t pages(const std::string &id) const;
    std::string make_preview(const std::string &id, int64_t page, int64_t height, int64_t width);
    void keep_first_page(const std::string &id);
    Message thumbnail(const std::string &id) const;
    void remove_files(const std::string &id);

    Server &server_;
    Jobs &jobs_;
    Files &files_;
};

} // namespace tanvoro
