// The files of the jobs, in the server's file tree, and the archives that are made of them. A job has a folder,
// "/not-scsi0/jobs/<id>":
//
//     00000000.000    its source
//     deadf33d.010    its attributes, as they were when it was archived last
//     ...             what others have put there, such as a ticket or, in names that end in ".00C", previews
//
// An archive is a copy of that folder: on the server, or on the client, which fetches the files. An archive that
// cannot be read is refused, and no job comes of it.
#pragma once

#include "print_server/ft.h"
#include "print_server/jobm.h"

namespace tanvoro {

class JobFiles {
public:
    JobFiles(Server &server, Jobs &jobs, Files &files);

    // For other stores and for tests. Where a client would get a result that is no success, Refusal is thrown.

    /// The job's folder, with its source in it.
    std::string folder_of(const std::string &job);
    /// Copies the job's files into a folder of the tree.
    void archive(const std::string &job, const std::string &folder, bool with_previews = true);
    /// Makes a new job of the archive in a folder of the tree, and gives its id.
    std::string restore(const std::string &folder);

private:
    std::vector<std::string> prepare(const std::string &job, bool with_previews);

    void serve(const char *name, std::function<void(Call &)> procedure);
    void serve_archives();
    void serve_sources();
    void prepare_archive(Call &call);
    void list_archives(Call &call);

    Server &server_;
    Jobs &jobs_;
    Files &files_;
};

} // namespace tanvoro
