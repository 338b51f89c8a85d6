#include "api/jobm/prepared_archive.h"

#include "api/shared/text.h"
#include "bodies/jobm.h"

#include <set>

namespace tanvoro {

TanvoroResult PreparedArchive::prepare(TanvoroSessionHandle *session, const char *job_id, const std::string &path,
                                       const Wishes &wishes, TanvoroNBTicket *caller) {
    const float share = wishes.to_client ? 0 : 99; // of the former, the transfers are what takes its time
    const StepProgress progress = {.share = share, .repeats = !wishes.to_client};
    const TanvoroResult result = run_inner_call(caller, progress, [&](TanvoroNBTicket *ticket) {
        return trpc_physical_JOBM_prepareArchiveEx(
            session, job_id, wishes.thumbnail, wishes.raster, wishes.to_client, &server_names_.texts,
            &client_names_.texts, &count_, &title_.value, &user_.value, &notes1_.value, &notes2_.value,
            &notes3_.value, path.c_str(), &name.value, wishes.full, ticket);
    });
    if (wishes.to_client) tanvoro_core_free(name.release()); // there is none yet
    return result;
}

/// The server names files of this workstation: each must stay in its folder, and be another one.
bool PreparedArchive::has_safe_names() const {
    std::set<std::string_view> names;
    for (int32_t i = 0; i < count_; i++)
        if (!safe_name(client_names_[i]) || !names.insert(client_names_[i]).second) return false;
    return true;
}

bool PreparedArchive::is_wanted(int32_t file, Purpose purpose) const noexcept {
    return purpose == Purpose::Archive || !equal(client_names_[file], source_file);
}

/// Asks for the sizes, by which the progress is weighed and the files are known to be whole: one that the server
/// does not tell counts nothing. The result is that of the last question.
TanvoroResult PreparedArchive::measure(ServerFiles &files, Purpose purpose, std::vector<int64_t> &sizes) const {
    TanvoroResult result = TANVORO_RESULT_OK;
    for (int32_t i = 0; i < count_; i++) {
        int64_t size = 0;
        const bool weighs = purpose == Purpose::Archive || !std::string_view(client_names_[i]).ends_with(".00C");
        if (weighs && is_wanted(i, purpose)) {
            result = remote_length(files.session().get(), server_names_[i], size);
            if (result != TANVORO_RESULT_OK) size = 0;
        }
        sizes.push_back(size);
    }
    return result;
}

TanvoroResult PreparedArchive::fetch(ServerFiles &files, const ArchiveFolder &folder, Purpose purpose, float share,
                                     TanvoroNBTicket *caller) const {
    if (!has_safe_names()) return TANVORO_RESULT_BAD_PATH;
    std::vector<int64_t> sizes;
    const TanvoroResult measured = measure(files, purpose, sizes);
    if (measured != TANVORO_RESULT_OK && purpose == Purpose::Archive) return measured;
    SizedSteps steps(sizes, share);
    for (int32_t i = 0; i < count_; i++) {
        const StepProgress progress = steps.next();
        if (!is_wanted(i, purpose)) continue;
        if (!server_names_[i]) return TANVORO_RESULT_PROTOCOL_ERROR;
        const std::string local_name = folder.path() + client_names_[i];
        const TanvoroResult result = files.fetch(server_names_[i], local_name.c_str(), caller, progress);
        if (result != TANVORO_RESULT_OK) return result;
        // The job may be deleted as soon as it is archived, so nothing of it may be missing.
        LocalEntry file;
        if (!local_entry(local_name.c_str(), file) || file.size < sizes[i]) return TANVORO_RESULT_SYSTEM_ERROR;
    }
    return TANVORO_RESULT_OK;
}

bool PreparedArchive::write_titles(const ArchiveFolder &folder) const {
    std::string lines;
    for (const auto *text : {&title_, &user_, &notes1_, &notes2_, &notes3_})
        lines.append(text->value ? text->value : "").push_back('\n');
    LocalFile file = create_file((folder.path() + title_file).c_str());
    return file && file.write(lines.data(), lines.size()) == 0 && file.close() == 0;
}

} // namespace tanvoro
