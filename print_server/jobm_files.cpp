/*
 * Moves jobs between the queue and folders of the file tree. On the way out, prepare() has
 * folder_of() write the job's data as its source, puts the attributes beside it and names the
 * files to take; archive() copies these and adds a title, by which list_archives() knows an
 * archive. On the way back, restore() reads attributes and source, begins a job, fills it and ends
 * it. A job's folder comes to be when it is first needed, and goes on the news that the job is
 * deleted.
 */
#include "print_server/jobm_files.h"

#include "platform/attribute_file.h"

#include <algorithm>

namespace tanvoro {

namespace {

// These two begin with a slash because they are put straight behind a folder's path. Listings give
// bare names, so restore() adds a slash before it compares one with the title file.
constexpr char source_file[] = "/00000000.000";
constexpr char title_file[] = "/00000000.004";
constexpr char preview_end[] = ".00C";

/// What ties a job to its archive. A job that is made of the archive has none.
constexpr const char *archive_keys[] = {"archive path", "is archived on client?", "UTF8 archive path", "PQM ID"};

// An attribute without a value goes in as null, which keeps it apart from one whose value is an
// empty text.
std::string attribute_file(const Job &job) {
    AttributeList list;
    for (const auto &[key, attribute] : job.attributes)
        if (std::ranges::find(archive_keys, key) == std::end(archive_keys))
            list.add(key.c_str(), attribute.value ? attribute.value->c_str() : nullptr, attribute.locked,
                     attribute.nested.get());
    return attribute_file_of(list.get());
}

/// What clients show of an archive, a line each.
std::string title_lines(const Job &job) {
    // A job that lacks one of these gives an empty line, so there are five in any case and the
    // title stays first, where list_archives() reads it. Title "Poster", user "ann" and no notes
    // give "Poster", "ann" and three empty lines.
    std::string lines;
    for (const char *key : {"title", "username", "notes1", "notes2", "notes3"}) lines += job[key] + '\n';
    return lines;
}

std::string job_folder(const std::string &job) {
    return "/not-scsi0/jobs/" + job;
}

// Takes off every slash at the end, so that callers can add exactly one: "/a/b//" becomes "/a/b",
// and "/" becomes empty.
std::string without_end(std::string path) {
    while (path.ends_with('/') || path.ends_with('\\')) path.pop_back();
    return path;
}

bool is_attribute_file(const std::string &name) {
    return std::ranges::any_of(attribute_file_names, [&](const auto &entry) { return name == entry.name; });
}

/// The attributes in an archive that is all there.
JobAttributes archived_attributes(const Files &files, const std::string &folder) {
    for (const auto &[form, name] : attribute_file_names) {
        if (!files.exists(folder + '/' + name)) continue;
        const std::string content = files.content(folder + '/' + name).text();
        const AttributeFile file(content, form);
        // The first attribute file that exists decides. If it is damaged, the search ends in the
        // refusal below, and no file of another form is tried.
        if (!file.list() || !file.whole()) break;
        JobAttributes attributes;
        for (const Attribute &entry : entries(file.list()))
            attributes[std::string(entry.key)] = JobAttribute(entry);
        return attributes;
    }
    throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
}

} // namespace

JobFiles::JobFiles(Server &server, Jobs &jobs, Files &files) : server_(server), jobs_(jobs), files_(files) {
    // The job store keeps this function and offers no way to take it out again, so this object
    // must last as long as the store sends news.
    jobs.listen([this](JobNews news, const JobPointer &job) {
        // A job whose files nobody has asked for has no folder, hence the test.
        if (news == JobNews::Deleted && files_.exists(job_folder(job->id))) files_.remove(job_folder(job->id));
    });
    serve_archives();
    serve_sources();
}

std::string JobFiles::folder_of(const std::string &job) {
    // archive() holds this lock already when it gets here through prepare(), so one thread must be
    // able to take it twice.
    const auto lock = server_.lock();
    // While a job spools, its data is incomplete, and a source written now would stay cut short:
    // the line below leaves a source alone once it is there.
    if ((*jobs_.find(job))["status"] == "spooling") throw Refusal{TANVORO_RESULT_BUSY};
    const std::string folder = job_folder(job);
    if (!files_.exists(folder + source_file)) files_.put(folder + source_file, jobs_.data(job));
    return folder;
}

/// Completes the job's folder, and names the files there that belong into an archive.
std::vector<std::string> JobFiles::prepare(const std::string &job, bool with_previews) {
    const std::string folder = folder_of(job);
    // Written anew each time, as the attributes may have changed since the last archive, and
    // before the listing, so that the names include it.
    files_.put(folder + '/' + attribute_file_names[0].name, attribute_file(*jobs_.find(job)));
    std::vector<std::string> names = files_.list(folder);
    if (!with_previews) std::erase_if(names, [](const std::string &name) { return name.ends_with(preview_end); });
    return names;
}

void JobFiles::archive(const std::string &job, const std::string &folder, bool with_previews) {
    const auto lock = server_.lock();
    const std::string source = job_folder(job) + '/';
    try {
        for (const std::string &name : prepare(job, with_previews))
            files_.put(folder + '/' + name, files_.content(source + name));
        // Coming last, the title makes list_archives() show the folder only when the copies are in
        // it.
        files_.put(folder + title_file, title_lines(*jobs_.find(job)));
    } catch (const Refusal &) { // a part of an archive is none
        // The whole folder goes, with anything it held before the call, so the caller must name
        // one that is not in use, as prepare_archive() does.
        if (files_.exists(folder)) files_.remove(folder);
        throw;
    }
}

std::string JobFiles::restore(const std::string &folder) {
    const auto lock = server_.lock();
    // Both reads come before begin(): an archive that is refused here leaves no job to take back.
    const JobAttributes attributes = archived_attributes(files_, folder);
    const std::string source = files_.content(folder + source_file).text();
    const std::string job = jobs_.begin(attributes);
    try {
        jobs_.append(job, source);
        // The source is among these files although its text was appended above. folder_of() then
        // finds it in place and does not write it again.
        for (const std::string &name : files_.list(folder))
            if (!is_attribute_file(name) && '/' + name != title_file)
                files_.put(job_folder(job) + '/' + name, files_.content(folder + '/' + name));
        jobs_.end(job);
    } catch (const Refusal &) {
        // Deleting the job also clears away the files copied so far, through the listener set up
        // in the constructor.
        jobs_.perform(TANVORO_JOBACTION_DELETE, job);
        throw;
    }
    return job;
}

// ---- What clients ask for

void JobFiles::serve(const char *name, std::function<void(Call &)> procedure) {
    // The answer is OK whenever the procedure returns, so throwing a Refusal is its one way to
    // report a failure.
    server_.serve(name, [procedure = std::move(procedure)](Call &call) {
        procedure(call);
        return TANVORO_RESULT_OK;
    });
}

void JobFiles::prepare_archive(Call &call) {
    const std::string id = call.text("job_id");
    const JobPointer job = jobs_.find(id);
    const bool with_previews = call.number("save_thumbnail") != 0;
    std::string name = "archive of job " + id;
    // For a client nothing is copied: it gets the paths in the job's folder and, at the same
    // positions, the names to save them under. The job is marked as archived only when
    // JOBM_finalizeArchive is called.
    if (call.number("archive_to_client")) {
        const std::vector<std::string> names = prepare(id, with_previews);
        std::vector<std::string> paths;
        for (const std::string &file : names) paths.push_back(job_folder(id) + '/' + file);
        call.set("server_names", paths);
        call.set("client_names", names);
    } else {
        const std::string parent = without_end(call.text("archive_path")) + '/';
        const std::string first = name;
        // Looks for a free name: if "archive of job 100001" is taken, it tries "archive of job
        // 100001, 2", then ", 3" and so on.
        for (int i = 2; files_.exists(parent + name); ++i) name = first + ", " + std::to_string(i);
        archive(id, parent + name, with_previews);
        // Reached only if the copy succeeded, so the path never names an archive that was given
        // up. JOBM_unarchiveJob relies on both attributes.
        jobs_.change(id, {{"archive path", parent + name}, {"is archived on client?", "no"}});
    }
    call.set("archive_name", name);
    call.set("job_title", (*job)["title"]);
    call.set("user_name", (*job)["username"]);
    for (const char *notes : {"notes1", "notes2", "notes3"})
        call.set((std::string("job_") + notes).c_str(), (*job)[notes]);
}

/// An archive is a folder with a title.
void JobFiles::list_archives(Call &call) {
    const std::string parent = without_end(call.text("path"));
    std::vector<std::string> titles, paths;
    std::vector<uint64_t> times;
    for (const std::string &name : files_.list(parent)) {
        const std::string path = parent + '/' + name;
        // Skipping here, before anything is added, keeps the three lists in step: one position
        // speaks of one archive in all of them.
        if (!files_.exists(path + title_file)) continue;
        const std::string lines = files_.content(path + title_file).text();
        titles.push_back(lines.substr(0, lines.find('\n')));
        paths.push_back(path);
        times.push_back(static_cast<uint64_t>(files_.modified(path)));
    }
    call.set("titles", titles);
    call.set("paths", paths);
    call.set("filetimes", times);
}

void JobFiles::serve_archives() {
    for (const char *name : {"JOBM_prepareArchive", "JOBM_prepareArchiveEx"})
        serve(name, [this](Call &call) { prepare_archive(call); });
    serve("JOBM_finalizeArchive", [this](Call &call) {
        const std::string job = call.text("job_id");
        jobs_.find(job);
        // An archive on the server needs nothing more, as prepare_archive() has recorded its path.
        if (call.number("archive_to_client"))
            jobs_.change(job, {{"archive path", call.text("archive_path")}, {"is archived on client?", "yes"}});
    });
    serve("JOBM_getRemoteArchiveList", [this](Call &call) { list_archives(call); });
    serve("JOBM_unarchiveFromPath",
          [this](Call &call) { call.set("job_id", restore(without_end(call.text("path")))); });
    serve("JOBM_unarchiveJob", [this](Call &call) {
        const JobPointer job = jobs_.find(call.text("job_id"));
        // A job that was never archived gives an empty text here and one archived on a client
        // gives "yes". Neither has a folder on the server to restore from, so both are refused.
        if ((*job)["is archived on client?"] != "no") throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
        call.set("new_job_id", restore((*job)["archive path"]));
    });
    // It sends no jobs to other servers: clients carry them.
    serve("JOBM_relocateJobs", [](Call &) { throw Refusal{TANVORO_RESULT_FUNCTION_NOT_AVAILABLE}; });
}

void JobFiles::serve_sources() {
    // The handlers below capture this function by copy, since they run long after serve_sources()
    // has returned. It writes the source if need be, so the path they give leads to a file.
    const auto folder_of_first = [this](const Call &call) { // a job has one source
        if (call.number("subfile_index") != 0) throw Refusal{TANVORO_RESULT_BAD_PARAM};
        return folder_of(call.text("job_id"));
    };
    serve("JOBM_getSourceDirectoryPath", [=](Call &call) { call.set("remote_path", folder_of_first(call)); });
    serve("JOBM_getSourceFilename",
          [=](Call &call) { call.set("remote_path", folder_of_first(call) + source_file); });
    serve("JOBM_duplicateInvisible", [this](Call &call) {
        // The id given back is that of the copy, so the original stays visible.
        const std::string job = jobs_.perform(TANVORO_JOBACTION_DUPLICATE, call.text("original_job_id"));
        jobs_.change(job, {{"display hidden?", "yes"}});
        call.set("invisible_job_id", job);
    });
}

} // namespace tanvoro
