// The server's file tree, as the remote-file functions and other stores read and change it. It is kept in memory. A
// file's name is "/drive/folder/file"; "\" separates like "/", and "/scsi0" is another name of the server's own
// drive.
#pragma once

#include "print_server/call.h"
#include "tables/ft.h"

#include <map>

namespace tanvoro {

class Server;

/// The bytes of a file. Stretches of zeros take no memory, so a file can be far larger than that.
class FileContent {
public:
    FileContent() = default;
    template <class Text>
    requires std::is_convertible_v<const Text &, std::string_view> FileContent(const Text &bytes) {
        write(0, bytes);
    }

    int64_t size() const noexcept { return size_; }
    /// Bytes that are not there any more are left out.
    std::string read(int64_t offset, int64_t size) const;
    std::string text() const { return read(0, size_); }
    /// The file grows as far as needed.
    void write(int64_t offset, std::string_view bytes);

private:
    std::map<int64_t, std::string> blocks_; // by their number
    int64_t size_ = 0;
};

class Files {
public:
    /// The drives "not-scsi0", which is the server's own, and "harddisk0".
    explicit Files(Server &server);

    // For other stores and for tests. Where a client would get a result that is no success, Refusal is thrown.

    FileContent content(const std::string &name) const;
    /// Puts a file into the tree, in the place of one with its name. The folders above it are made.
    void put(const std::string &name, FileContent content);
    void make_folder(const std::string &name);
    /// Removes a file, or a folder with everything in it.
    void remove(const std::string &name);
    bool exists(const std::string &name) const;
    /// Seconds since 1970.
    int64_t modified(const std::string &name) const;
    /// The names of the files and folders in a folder.
    std::vector<std::string> list(const std::string &folder) const;

    /// How many bytes all files together may have.
    void set_capacity(int64_t bytes);

    // Clients that follow the drives get the drive's name and its kind, 0 for one that has gone.
    void insert_drive(const std::string &drive, TanvoroFileAttributeMask kind);
    void eject_drive(const std::string &drive);

private:
    struct Entry {
        bool folder = false;
        TanvoroFileAttributeMask drive = 0; // its kind, for a drive
        FileContent content = {};
        int64_t modified = 0;
    };
    using Tree = std::map<std::string, Entry>; // by full name, "" for the root

    /// What a session writes, and a failure that nobody has asked for yet.
    struct Upload {
        std::string path;
        int32_t failure = TANVORO_RESULT_OK;
    };

    Entry *find(const std::string &path);
    Entry *find_file(const std::string &path);
    /// The files and folders in a folder.
    std::vector<const Tree::value_type *> children(const std::string &folder) const;
    Entry &add_folder(const std::string &path);
    void remove_folder(const std::string &path);
    /// The session that keeps others away from a file, whose client is still there; 0 for none.
    int32_t holder(const std::string &path) const;
    /// The same for a session that wants to change the file.
    bool is_locked_for(int32_t session, const std::string &path) const;
    /// Whether a session may write a file of this name: TANVORO_RESULT_OK or why not.
    int32_t writable(const std::string &path, int32_t session);
    bool has_room(int64_t bytes) const noexcept;

    void serve_transfers();
    void serve_changes();
    void serve_listings();
    void serve_locks();
    int32_t write(Call &call);
    int32_t read(Call &call);
    int32_t copy(Call &call, bool move);
    int32_t list(Call &call, int64_t offset, int64_t count);

    Server &server_;
    Tree tree_;
    int64_t capacity_ = INT64_MAX;
    std::map<int32_t, Upload> uploads_;    // by session
    std::map<std::string, int32_t> locks_; // sessions by the names that they hold, whatever becomes of the files
    int32_t last_folder_ = 0;
};

} // namespace tanvoro
