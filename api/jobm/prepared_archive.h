// What a server prepares when a job is archived: a list of the files to fetch, and what people know of the job.
#pragma once

#include "api/jobm/archive_folder.h"
#include "api/shared/server_files.h"

namespace tanvoro {

class PreparedArchive {
public:
    enum class Purpose {
        Archive,
        NewSource, // the job's own source is not wanted
    };
    struct Wishes {
        bool thumbnail = false;
        bool raster = false;
        bool to_client = true;
        bool full = false;
    };

    /// Has the server prepare the archive; one that stays on the server is complete then, and has a name, perhaps
    /// also when this was canceled.
    TanvoroResult prepare(TanvoroSessionHandle *session, const char *job_id, const std::string &path,
                          const Wishes &wishes, TanvoroNBTicket *caller);
    /// Fetches the files into the folder. The caller's ticket counts up to `share` percent.
    TanvoroResult fetch(ServerFiles &files, const ArchiveFolder &folder, Purpose purpose, float share,
                        TanvoroNBTicket *caller) const;
    /// Writes what people know of the job into the folder.
    bool write_titles(const ArchiveFolder &folder) const;

    bool has_files() const noexcept { return count_ > 0; }
    const char *title() const noexcept { return title_.value; }

    Returned<char> name; // of an archive that is there

private:
    bool has_safe_names() const;
    bool is_wanted(int32_t file, Purpose purpose) const noexcept;
    TanvoroResult measure(ServerFiles &files, Purpose purpose, std::vector<int64_t> &sizes) const;

    int32_t count_ = 0;
    TextList server_names_{count_}, client_names_{count_};
    Returned<char> title_, user_, notes1_, notes2_, notes3_;
};

} // namespace tanvoro
