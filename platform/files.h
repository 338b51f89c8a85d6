// Local files. Programs and this library name them in the Windows form; local_path() turns such a name into a path
// of this system, and every open, list, create and delete goes through the functions here.
#pragma once

#include "platform/table.h"

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace tanvoro {

/// "\" becomes "/", and a drive letter becomes the root folder.
TANVORO_CORE_API std::string local_path(const char *name);
/// The name from the root on, without "." and "..". Behind a drive letter, its separators are "\", else they stay.
/// No such file needs to exist.
TANVORO_CORE_API std::string full_path(const char *name);
/// The folder that stands for the root of every drive and for the Windows directory: by default one in the user's
/// data folder, made when it is first used. An empty text brings the default back.
TANVORO_CORE_API void set_local_root(const std::string &folder);
TANVORO_CORE_API std::string local_root();

/// An open file; closed at the end of its life.
class TANVORO_CORE_API LocalFile {
public:
    LocalFile() = default;
    explicit LocalFile(int descriptor) noexcept : descriptor_(descriptor) {}
    LocalFile(LocalFile &&other) noexcept : descriptor_(other.descriptor_) { other.descriptor_ = -1; }
    LocalFile &operator=(LocalFile &&other) noexcept;
    ~LocalFile();

    explicit operator bool() const noexcept { return descriptor_ >= 0; }
    int descriptor() const noexcept { return descriptor_; }
    /// Leaves it to somebody else to close it.
    int release() noexcept { return std::exchange(descriptor_, -1); }

    /// Bytes read at the offset, fewer only at the end of the file; -1 with errno set.
    int64_t read_at(void *buffer, size_t size, int64_t offset) const noexcept;
    /// Writes everything or fails: 0, or -1 with errno set.
    int write(const void *buffer, size_t size) const noexcept;
    /// -1 when it has none.
    int64_t size() const noexcept;
    /// Closes the file and tells whether everything reached it: 0, or -1 with errno set.
    int close() noexcept;

private:
    int descriptor_ = -1;
};

/// Opens for reading. A folder cannot be opened (EISDIR). With `utf8` the name must be valid UTF-8 of at most 779
/// UTF-16 units.
TANVORO_CORE_API LocalFile open_for_reading(const char *name, bool utf8 = false);
/// Creates the file or empties it, mode 0666.
TANVORO_CORE_API LocalFile create_file(const char *name, bool utf8 = false);
TANVORO_CORE_API bool valid_file_name(const char *name, bool utf8) noexcept;

/// A file that takes the place of an earlier one when it is whole, and not before:
///
///     FileSuccessor file("c:\\backup");
///     return fetch(server_name, file.name()) && file.take_over() == 0; // else the earlier one stays
///
/// Until then it lies beside that one, or else in the root folder, under a name that nobody else uses. What has
/// only its one name, such as a pipe or a device, is written where it is. A file that cannot go, or that the
/// program may have made and hold open because it is empty, gets the new content instead.
class TANVORO_CORE_API FileSuccessor {
public:
    explicit FileSuccessor(const char *name);
    /// Removes what has not taken over.
    ~FileSuccessor();
    FileSuccessor(const FileSuccessor &) = delete;
    FileSuccessor &operator=(const FileSuccessor &) = delete;

    /// Under which it is written.
    const char *name() const noexcept { return name_.c_str(); }
    /// 0, or -1 with errno set.
    int take_over() noexcept;

private:
    int write_over() noexcept;

    std::string name_;
    std::string path_, place_; // its own path, and that of the earlier file; empty when it is written where it is
};

/// The first bytes of a plain file; nothing when it is none or cannot be read.
TANVORO_CORE_API std::optional<std::string> read_plain_file(const char *name, size_t most = SIZE_MAX);

struct LocalEntry {
    std::string name;
    bool folder = false;
    bool plain = false; // a file with bytes of its own: no folder, pipe or device
    bool hidden = false;
    int64_t size = -1;    // so it stays when the system does not tell what the entry is
    int64_t modified = 0; // seconds since 1970
};

/// The folder's entries without "." and ".."; false when it cannot be read.
TANVORO_CORE_API bool list_folder(const char *name, std::vector<LocalEntry> &entries);
TANVORO_CORE_API bool local_entry(const char *name, LocalEntry &entry);

/// A folder that stays the same one, whatever takes its name meanwhile. A link is none, nor is the root of a disk,
/// "." or "..".
class TANVORO_CORE_API OpenFolder {
public:
    /// When this fails, errno is set.
    explicit OpenFolder(const char *name) noexcept;
    explicit operator bool() const noexcept { return static_cast<bool>(file_); }

    bool list(std::vector<LocalEntry> &entries) const;
    /// Removes a file or link, or a folder with all that it holds if told so: 0, or -1 with errno set.
    int remove(const char *entry, bool with_content) const noexcept;

private:
    LocalFile file_;
};

// 0, or -1 with errno set.
TANVORO_CORE_API int create_folder(const char *name) noexcept; // fails when it exists
/// The same, but takes a folder that is there, if it is the user's own and no link.
TANVORO_CORE_API int create_or_take_folder(const char *name) noexcept;
TANVORO_CORE_API int remove_folder(const char *name) noexcept; // must be empty
TANVORO_CORE_API int remove_file(const char *name) noexcept;
// These two follow no links, and refuse the root of a disk, "." and "..".
TANVORO_CORE_API int remove_tree(const char *name) noexcept;
/// Removes the files in a folder, and the folder unless it holds others.
TANVORO_CORE_API int remove_flat_folder(const char *name) noexcept;
TANVORO_CORE_API int copy_local_file(const char *from, const char *to) noexcept;

/// Whether a name that came from the server may become part of a local path.
TANVORO_CORE_API bool safe_name(const char *name) noexcept;

} // namespace tanvoro
