// What a program can learn of the archives on its own workstation, without a server: which there are, and the
// attributes of their jobs.
#include "api/jobm/archive_folder.h"
#include "api/shared/memory.h"
#include "bodies/jobm.h"
#include "platform/attribute_file.h"
#include <tanvoro/jobm.h>

#include <cerrno>

namespace tanvoro {

namespace {

constexpr size_t title_max = 1023;

/// The first line of an archive's title file; empty when the folder holds no archive. False when the program can
/// open no more files, so that nobody can tell.
bool read_title(const std::string &folder, std::string &title) {
    errno = 0;
    const std::optional<std::string> lines = read_plain_file((folder + title_file).c_str(), title_max);
    if (!lines) return errno != EMFILE && errno != ENFILE && errno != ENOMEM;
    title = lines->substr(0, lines->find_first_of(std::string_view("\r\n\0", 3)));
    return true;
}

template <class T>
void give(T *place, T value) noexcept {
    if (place) *place = value;
}

void give_none(char ***titles, uint64_t **times, char ***paths, int32_t *count) noexcept {
    give(count, 0);
    give<uint64_t *>(times, nullptr);
    give<char **>(titles, nullptr);
    give<char **>(paths, nullptr);
}

/// The archives of a list, as the program gets them: each in the same place of every array.
struct Archives {
    std::vector<std::string> titles, paths;
    std::vector<uint64_t> times;

    void add(std::string title, std::string path, int64_t time) {
        titles.push_back(std::move(title));
        paths.push_back(std::move(path));
        times.push_back(static_cast<uint64_t>(std::max<int64_t>(time, 0)));
    }
    int32_t size() const noexcept { return static_cast<int32_t>(titles.size()); }
};

TanvoroResult find_archives(const char *parent, Archives &archives) {
    if (!parent) return TANVORO_RESULT_BAD_PARAM;
    const std::string path = folder_path(parent);
    if (path.empty()) return TANVORO_RESULT_BAD_PATH;
    std::vector<LocalEntry> entries;
    if (!list_folder(path.c_str(), entries)) return TANVORO_RESULT_FILE_NOT_FOUND;
    for (const LocalEntry &entry : entries) {
        const std::string folder = path + entry.name + '\\';
        if (!entry.folder) continue;
        std::string title;
        if (!read_title(folder, title)) return TANVORO_RESULT_SYSTEM_ERROR;
        if (!title.empty()) archives.add(std::move(title), folder, entry.modified);
    }
    return TANVORO_RESULT_OK;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_getLocalArchiveList(TanvoroServerHandle *, const char *path, char ***titles,
                                                     uint64_t **filetimes, char ***paths, int32_t *num_archives,
                                                     TanvoroNBTicket *) {
    give_none(titles, filetimes, paths, num_archives);
    Archives archives;
    const TanvoroResult result = find_archives(path, archives);
    if (result != TANVORO_RESULT_OK) return result;
    const int32_t count = archives.size();
    TextList title_list(count), path_list(count);
    Returned<uint64_t> times;
    title_list.texts = copy_texts(archives.titles);
    path_list.texts = copy_texts(archives.paths);
    times.value = copy_numbers(archives.times);
    if (titles) *titles = std::exchange(title_list.texts, nullptr);
    if (paths) *paths = std::exchange(path_list.texts, nullptr);
    if (filetimes) *filetimes = times.release();
    give(num_archives, count);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_JOBM_getLocalArchiveListWithAttrs(const char *path, char ***titles,
                                                              uint64_t **filetimes, char ***paths,
                                                              TanvoroAttributes ***attrs, int32_t *num_archives,
                                                              TanvoroNBTicket *) {
    give_none(titles, filetimes, paths, num_archives);
    give<TanvoroAttributes **>(attrs, nullptr);
    int32_t count = 0;
    TextList title_list(count), path_list(count);
    Returned<uint64_t> times;
    TanvoroResult result = trpc_blocking_JOBM_getLocalArchiveList(nullptr, path, &title_list.texts, &times.value,
                                                                  &path_list.texts, &count, nullptr);
    const bool found = result == TANVORO_RESULT_OK && count > 0;
    if (result == TANVORO_RESULT_OK && !found) result = TANVORO_RESULT_ITEM_NOT_FOUND;

    RecordList<TanvoroAttributes> attributes(count);
    if (found) attributes.records = new_array<TanvoroAttributes *>(count);
    for (int32_t i = 0; i < count; i++) {
        const TanvoroResult read = JOBM_getLocalArchiveAttributes(path_list[i], &attributes.records[i]);
        if (result == TANVORO_RESULT_OK) result = read;
    }
    give(num_archives, count);
    if (titles) *titles = std::exchange(title_list.texts, nullptr);
    if (paths) *paths = std::exchange(path_list.texts, nullptr);
    if (filetimes) *filetimes = times.release();
    if (attrs) *attrs = std::exchange(attributes.records, nullptr);
    return result;
}

TanvoroResult trpc_blocking_JOBM_getLocalArchiveAttributes(const char *client_path,
                                                           TanvoroAttributes **archived_attrs) {
    if (!archived_attrs) return TANVORO_RESULT_BAD_PARAM;
    *archived_attrs = nullptr;
    if (!client_path) return TANVORO_RESULT_ITEM_NOT_FOUND;
    for (const auto &[form, name] : attribute_file_names) {
        const std::optional<std::string> content = read_plain_file((std::string(client_path) + '/' + name).c_str());
        if (!content) continue;
        const AttributeFile file(*content, form, "");
        if (!file.list()) break;
        *archived_attrs = own_copy(file.list()).release();
        return TANVORO_RESULT_OK;
    }
    return TANVORO_RESULT_ITEM_NOT_FOUND;
}

} // namespace tanvoro
