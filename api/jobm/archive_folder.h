// Archives in folders of this workstation. Each has a folder of its own, with the job's files as the server names
// them:
//
//     QVZ-Menu-0a3f2\  00000000.000    the source
//                      00000000.004    title, user and notes, a line each: the only file that the library writes
//                      deadf33d.010    the job's attributes (see platform/attribute_file.h)
//                      ...             whatever else the server needs to make the job again
#pragma once

#include "platform/files.h"
#include <tanvoro/common.h>

#include <optional>
#include <string>

namespace tanvoro {

inline constexpr char source_file[] = "00000000.000";
inline constexpr char title_file[] = "00000000.004";

/// The folder that a program names, with the separator that calls and job attributes expect behind it. Servers know
/// only paths of a certain length: a longer one gives an empty text.
std::string folder_path(const char *name);

/// Whether a folder with these entries holds an archive, or nothing. The server names the folder of a job's
/// archive: it must not get or remove any other files of this workstation in that way.
bool may_be_archive(const std::vector<LocalEntry> &entries) noexcept;
/// Removes such a folder, and inner folders if told so. Else: TANVORO_RESULT_FILE_NOT_FOUND when there is none,
/// TANVORO_RESULT_ITEM_NOT_FOUND when it holds something else.
TanvoroResult remove_archive(const char *folder, bool with_inner_folders);

/// A folder that goes with the files in it when this object does, unless it is kept.
class ArchiveFolder {
public:
    ArchiveFolder() = default;
    ~ArchiveFolder();
    ArchiveFolder(const ArchiveFolder &) = delete;
    ArchiveFolder &operator=(const ArchiveFolder &) = delete;

    /// Makes a new folder in another one, and names it after the job. With `utf8`, the program must be able to open
    /// the files in it by names in UTF-8, which may not be long. False when none of its names can be had.
    bool make(const std::string &parent, const char *title, bool utf8 = false);
    void keep() noexcept { path_.clear(); }

    const std::string &name() const noexcept { return name_; }
    /// With a separator behind it.
    const std::string &path() const noexcept { return path_; }

private:
    bool make_named(const std::string &parent, const std::string &name, bool utf8);

    std::string name_;
    std::string path_; // empty while there is nothing to remove
};

/// A working folder that calls share, also those of other programs: each has a folder of its own in it, and whoever
/// ends last removes it.
class SharedFolder {
public:
    SharedFolder() = default;
    ~SharedFolder();
    SharedFolder(const SharedFolder &) = delete;
    SharedFolder &operator=(const SharedFolder &) = delete;

    /// The path has a separator at its end. False when the folder cannot be made, or is another user's.
    bool enter(const std::string &path);
    /// The call's own folder.
    const ArchiveFolder &own() const noexcept { return *own_; }

private:
    std::string path_;
    std::optional<ArchiveFolder> own_;
};

} // namespace tanvoro
