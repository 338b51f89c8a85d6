/*
 * Keeps a tree of files and folders in memory and serves the FT_ procedures on it. The tree is
 * sorted by full path, so what is in a folder is a range of keys; locks are kept by the same
 * paths, and the state of uploads by session. Names from callers go through path_of() first,
 * because the tree and the locks know a single spelling. Changes of a file's content ask
 * writable() about folders and locks and has_room() about the capacity before they touch it. The
 * public methods throw a Refusal where the procedures mostly return a result.
 */
#include "print_server/ft.h"

#include "print_server/server.h"

#include <algorithm>
#include <cstring>

namespace tanvoro {

namespace {

constexpr int64_t block_size = 65536;
constexpr char own_drive[] = "/not-scsi0";
constexpr char other_name_of_own_drive[] = "/scsi0";
constexpr char temporary_files[] = "/not-scsi0/tmp";

/// The one spelling of a name: "/drive/folder/file", and "" for the root.
std::string path_of(const std::string &name) {
    // Both kinds of slash divide, and empty parts vanish: "scsi0\tmp//a/" becomes "/scsi0/tmp/a",
    // and then "/not-scsi0/tmp/a", since that drive has two names.
    std::string path;
    for (size_t i = 0; i < name.size();) {
        const size_t end = std::min(name.find_first_of("/\\", i), name.size());
        if (end > i) path.append("/").append(name, i, end - i);
        i = end + 1;
    }
    // The search starts behind the leading slash, so this is the end of the first part. Only a
    // whole first part is replaced: "/scsi01/a" stays as it is.
    const size_t drive = std::min(path.find('/', 1), path.size());
    return path.substr(0, drive) == other_name_of_own_drive ? own_drive + path.substr(drive) : path;
}

std::string folder_of(const std::string &path) {
    // "/a/b" gives "/a", and "/a" gives "", the root. The root is its own folder, so whoever
    // climbs up must stop there.
    return path.substr(0, path.rfind('/'));
}

/// The entries, by full names, of what is below a folder at any depth.
auto below(auto &entries, const std::string &folder) {
    using Place = decltype(entries.begin());
    struct Range { // in place of std::ranges::subrange, which clang 14 refuses
        Place first, last;
        Place begin() const { return first; }
        Place end() const { return last; }
    };
    // The character after '/' is '0', so for "/a" the range runs from "/a/" up to "/a0". It holds
    // "/a/b" and "/a/b/c", but neither "/a" itself nor neighbours such as "/a-b" and "/ab".
    return Range{entries.lower_bound(folder + '/'), entries.lower_bound(folder + char('/' + 1))};
}

int32_t session_of(const Call &call) {
    return static_cast<int32_t>(call.number("handle"));
}

void require_success(int32_t result) {
    // For the methods that have no result to return.
    if (result != TANVORO_RESULT_OK) throw Refusal{result};
}

bool all_zeros(std::string_view bytes) noexcept {
    // If the first byte is zero and each byte equals the next one, all are zero. With a single
    // byte nothing is left to compare, and the first test decides.
    return bytes.empty() || (bytes[0] == 0 && std::memcmp(bytes.data(), bytes.data() + 1, bytes.size() - 1) == 0);
}

} // namespace

// ---- The content of a file

std::string FileContent::read(int64_t offset, int64_t size) const {
    // Cut at the end of the file: of 100 bytes, a read of 20 at offset 90 gives 10, and one behind
    // the end gives none. The zeros stay wherever no block is stored.
    std::string bytes(static_cast<size_t>(std::max<int64_t>(std::min(size, size_ - offset), 0)), '\0');
    const int64_t end = offset + static_cast<int64_t>(bytes.size());
    // A read of 10 bytes at offset 65530 takes 6 from the end of block 0 and 4 from the start of
    // block 1.
    for (auto block = blocks_.lower_bound(offset / block_size);
         block != blocks_.end() && block->first * block_size < end; ++block) {
        const int64_t start = block->first * block_size;
        const int64_t from = std::max(start, offset), to = start + std::min(block_size, end - start);
        std::memcpy(bytes.data() + (from - offset), block->second.data() + (from - start),
                    static_cast<size_t>(to - from));
    }
    return bytes;
}

void FileContent::write(int64_t offset, std::string_view bytes) {
    // The size follows the offset even when there are no bytes: an empty write at 1000 makes a
    // shorter file 1000 bytes long. The gap reads as zeros.
    size_ = std::max(size_, offset + static_cast<int64_t>(bytes.size()));
    while (!bytes.empty()) {
        const int64_t number = offset / block_size, place = offset % block_size;
        const std::string_view part = bytes.substr(0, static_cast<size_t>(block_size - place));
        auto block = blocks_.find(number);
        // Zeros for a block that is not there need no storage, as read() supplies them. In a block
        // that exists they must be written, or the former bytes would show.
        if (block == blocks_.end() && !all_zeros(part))
            block = blocks_.emplace(number, std::string(block_size, '\0')).first;
        if (block != blocks_.end()) part.copy(block->second.data() + place, part.size());
        offset += static_cast<int64_t>(part.size());
        bytes.remove_prefix(part.size());
    }
}

// ---- What other stores and tests do with the tree

Files::Files(Server &server) : server_(server) {
    // The root has to come first: add_folder() climbs towards it and would not stop climbing
    // without it.
    tree_[""].folder = true;
    for (const char *drive : {own_drive, "/harddisk0"}) add_folder(drive).drive = TANVORO_FILE_IS_HARDDISK;
    add_folder(temporary_files);
    serve_transfers();
    serve_changes();
    serve_listings();
    serve_locks();
}

void Files::put(const std::string &name, FileContent content) {
    const auto lock = server_.lock();
    const std::string path = path_of(name);
    // Missing folders are made here, whereas the FT_ procedures that write refuse a name whose
    // folder does not exist.
    add_folder(folder_of(path));
    // Session 0 holds no locks, so a lock of any connected session refuses the change.
    require_success(writable(path, 0));
    const Entry *former = find(path);
    // Just the growth needs room: 500 bytes in place of 300 take 200 more.
    if (!has_room(content.size() - (former ? former->content.size() : 0))) throw Refusal{TANVORO_RESULT_DISK_FULL};
    tree_[path] = {.content = std::move(content), .modified = tanvoro_core_time(nullptr)};
}

void Files::make_folder(const std::string &name) {
    const auto lock = server_.lock();
    add_folder(path_of(name));
}

void Files::remove(const std::string &name) {
    const auto lock = server_.lock();
    const std::string path = path_of(name);
    const Entry *entry = find(path);
    if (!entry) throw Refusal{TANVORO_RESULT_FILE_NOT_FOUND};
    // Drives leave through eject_drive(), and the root stays for good, since other methods count
    // on it.
    if (entry->drive || path.empty()) throw Refusal{TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH};
    if (!entry->folder) require_success(writable(path, 0));
    // This serves files too: nothing is below a file, so its entry and its lock are what goes.
    remove_folder(path);
}

std::vector<std::string> Files::list(const std::string &folder) const {
    const auto lock = server_.lock();
    std::vector<std::string> names;
    for (const auto *child : children(path_of(folder)))
        names.push_back(child->first.substr(child->first.rfind('/') + 1));
    return names;
}

bool Files::exists(const std::string &name) const {
    const auto lock = server_.lock();
    return tree_.contains(path_of(name));
}

int64_t Files::modified(const std::string &name) const {
    const auto lock = server_.lock();
    const auto found = tree_.find(path_of(name));
    if (found == tree_.end()) throw Refusal{TANVORO_RESULT_FILE_NOT_FOUND};
    return found->second.modified;
}

FileContent Files::content(const std::string &name) const {
    const auto lock = server_.lock();
    const auto found = tree_.find(path_of(name));
    if (found == tree_.end() || found->second.folder) throw Refusal{TANVORO_RESULT_FILE_NOT_FOUND};
    return found->second.content;
}

void Files::set_capacity(int64_t bytes) {
    const auto lock = server_.lock();
    // A capacity below what is in use deletes nothing; it refuses growth from now on.
    capacity_ = bytes;
}

void Files::insert_drive(const std::string &drive, TanvoroFileAttributeMask kind) {
    {
        const auto lock = server_.lock();
        add_folder(path_of(drive)).drive = kind;
    }
    // Sent after the lock is released and the tree is changed, so a client that hears of the drive
    // and looks for it can find it.
    server_.broadcast({.code = message_drive, .arg2 = kind, .data = drive});
}

void Files::eject_drive(const std::string &drive) {
    {
        const auto lock = server_.lock();
        // Its files go with it, locked or not, and so do their locks.
        remove_folder(path_of(drive));
    }
    server_.broadcast({.code = message_drive, .arg2 = 0, .data = drive});
}

// ---- The tree

Files::Entry *Files::find(const std::string &path) {
    const auto found = tree_.find(path);
    return found == tree_.end() ? nullptr : &found->second;
}

Files::Entry *Files::find_file(const std::string &path) {
    Entry *entry = find(path);
    return entry && !entry->folder ? entry : nullptr;
}

std::vector<const Files::Tree::value_type *> Files::children(const std::string &folder) const {
    const auto found = tree_.find(folder);
    if (found == tree_.end() || !found->second.folder) throw Refusal{TANVORO_RESULT_FILE_NOT_FOUND};
    std::vector<const Tree::value_type *> children;
    // The range covers all depths, so those whose own folder is another one are passed over. The
    // result keeps the order of the paths.
    for (const auto &entry : below(tree_, folder))
        if (folder_of(entry.first) == folder) children.push_back(&entry);
    return children;
}

Files::Entry &Files::add_folder(const std::string &path) {
    if (Entry *entry = find(path)) {
        // A file in the way refuses the whole path, also when it stands where a parent folder is
        // needed.
        if (!entry->folder) throw Refusal{TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH};
        return *entry;
    }
    // Parents come first, so each entry in the tree has its folder: "/a/b/c" makes "/a", then
    // "/a/b", then itself.
    add_folder(folder_of(path));
    return tree_[path] = {.folder = true, .modified = tanvoro_core_time(nullptr)};
}

void Files::remove_folder(const std::string &path) {
    const auto remove_from = [&](auto &entries) {
        const auto [first, end] = below(entries, path);
        entries.erase(first, end);
        entries.erase(path);
    };
    remove_from(tree_);
    // Locks go by path, so one left behind would lock the next file of that name.
    remove_from(locks_);
}

int32_t Files::holder(const std::string &path) const {
    const auto lock = locks_.find(path);
    // A lock whose session has no client any more counts as none. It stays in the list until it is
    // replaced or erased.
    return lock != locks_.end() && server_.accounts.has_client(lock->second) ? lock->second : 0;
}

bool Files::is_locked_for(int32_t session, const std::string &path) const {
    const int32_t holder = this->holder(path);
    // The holder's own lock does not stop it.
    return holder && holder != session;
}

int32_t Files::writable(const std::string &path, int32_t session) {
    const Entry *entry = find(path), *folder = path.empty() ? nullptr : find(folder_of(path));
    // The path itself may be new, but it must not be a folder. The folder that it is in has to
    // exist.
    if (entry && entry->folder) return TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH;
    if (!folder || !folder->folder) return TANVORO_RESULT_FILE_NOT_FOUND;
    return is_locked_for(session, path) ? TANVORO_RESULT_FILE_LOCKED : TANVORO_RESULT_OK;
}

bool Files::has_room(int64_t bytes) const noexcept {
    // The argument is growth, so a change that adds nothing fits even when the disk is over its
    // capacity. Without a limit the sum over the tree is spared.
    if (bytes <= 0 || capacity_ == INT64_MAX) return true;
    int64_t used = 0;
    for (const auto &[path, entry] : tree_) used += entry.content.size();
    // With a capacity of 1000 and 900 in use, 100 more bytes fit and 101 do not. Sizes count in
    // full, including stretches of zeros that take up no memory.
    return bytes <= capacity_ - used;
}

// ---- The content of files

void Files::serve_transfers() {
    for (const char *procedure : {"FT_write", "FT_write64", "FT_pushBuffer", "FT_pushBuffer64"})
        server_.serve(procedure, [this](Call &call) {
            const int32_t result = write(call);
            Upload &upload = uploads_[session_of(call)];
            const std::string path = path_of(call.text("remoteFileName"));
            // Another file begins a new record. This has to come before the failure is noted, or
            // the first failure for the new file would be wiped out. A later success leaves a
            // noted failure standing.
            if (upload.path != path) upload = {.path = path};
            if (result != TANVORO_RESULT_OK) upload.failure = result;
            return result;
        });
    for (const char *procedure : {"FT_read", "FT_read64"})
        server_.serve(procedure, [this](Call &call) { return read(call); });
    // Tells the failure and empties the record in one step, so the next check reports what has
    // happened since.
    server_.serve("FT_checkError",
                  [this](Call &call) { return std::exchange(uploads_[session_of(call)], {}).failure; });
}

int32_t Files::write(Call &call) {
    const std::string path = path_of(call.text("remoteFileName"));
    const int64_t offset = call.number("offset");
    const std::span<const char> bytes = call.numbers<char>("buf");
    if (const int32_t refusal = writable(path, session_of(call)); refusal != TANVORO_RESULT_OK) return refusal;
    // Keeps the sum of offset and length within 64 bits; the growth below and the file's size are
    // computed from it.
    if (offset < 0 || offset > INT64_MAX - std::ssize(bytes)) return TANVORO_RESULT_OFFSET_OUT_OF_RANGE;
    Entry &file = tree_[path];
    // Writing 50 bytes at offset 80 of a file of 100 grows it by 30. Within the file the growth is
    // zero or negative and needs no room.
    const int64_t growth = offset + static_cast<int64_t>(bytes.size()) - file.content.size();
    if (!has_room(growth)) return TANVORO_RESULT_DISK_FULL;
    file.content.write(offset, {bytes.data(), bytes.size()});
    file.modified = tanvoro_core_time(nullptr);
    return TANVORO_RESULT_OK;
}

int32_t Files::read(Call &call) {
    const Entry *file = find_file(path_of(call.text("remoteFileName")));
    if (!file) return TANVORO_RESULT_FILE_NOT_FOUND;
    const int64_t offset = call.number("offset");
    // The content computes block numbers from the offset and expects it not to be negative. An
    // offset behind the end is no error and gives an empty buffer.
    if (offset < 0) return TANVORO_RESULT_OFFSET_OUT_OF_RANGE;
    call.set("buf", file->content.read(offset, call.number("length")));
    return TANVORO_RESULT_OK;
}

// ---- Changes of the tree

void Files::serve_changes() {
    server_.serve("FT_mkdir", [this](Call &call) -> int32_t {
        const std::string path = path_of(call.text("dirName"));
        // A file refuses the name just as a folder does. After writable() the parent is known to
        // exist, so add_folder() adds the last part alone.
        if (find(path)) return TANVORO_RESULT_ITEM_EXISTS;
        if (const int32_t refusal = writable(path, session_of(call)); refusal != TANVORO_RESULT_OK) return refusal;
        add_folder(path);
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_mktmpdir", [this](Call &call) {
        // The number rises with each call, so a folder that is still in use is not handed out
        // again. The slash in the answer lets a file name follow directly.
        const std::string path = std::string(temporary_files) + "/ft" + std::to_string(++last_folder_);
        add_folder(path);
        call.set("dirName", path + '/');
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_rmrfdir", [this](Call &call) -> int32_t {
        const std::string path = path_of(call.text("dirName"));
        if (find_file(path)) return TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH;
        // All locks below are looked at before anything is removed, so a refusal leaves the folder
        // whole. The session's own locks do not count.
        for (const auto &[name, holder] : below(locks_, path))
            if (is_locked_for(session_of(call), name)) return TANVORO_RESULT_FILE_LOCKED;
        remove(path);
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_delete", [this](Call &call) -> int32_t {
        const std::string path = path_of(call.text("remoteFileName"));
        // What is written under this name from now on is another file.
        if (Upload &upload = uploads_[session_of(call)]; upload.path == path) upload = {};
        if (!find(path)) return TANVORO_RESULT_FILE_NOT_FOUND;
        if (const int32_t refusal = writable(path, session_of(call)); refusal != TANVORO_RESULT_OK) return refusal;
        tree_.erase(path);
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_copy", [this](Call &call) { return copy(call, false); });
    server_.serve("FT_move", [this](Call &call) { return copy(call, true); });
}

int32_t Files::copy(Call &call, bool move) {
    const std::string source = path_of(call.text("remoteFileNameSource"));
    const std::string destination = path_of(call.text("remoteFileNameDestination"));
    Entry *file = find_file(source);
    if (!file) return TANVORO_RESULT_FILE_NOT_FOUND;
    // A move changes the source as well, so a lock of another session on either name refuses it; a
    // copy may read a locked source.
    for (const std::string &changed : {destination, move ? source : destination})
        if (const int32_t refusal = writable(changed, session_of(call)); refusal != TANVORO_RESULT_OK)
            return refusal;
    // Must be settled before the source is erased, or moving a file onto itself would delete it.
    if (source == destination) return TANVORO_RESULT_OK;
    // A move takes no more room than before, so it succeeds on a full disk too.
    if (!move && !has_room(file->content.size())) return TANVORO_RESULT_DISK_FULL;
    tree_[destination] = {.content = file->content, .modified = file->modified};
    if (!move) return TANVORO_RESULT_OK;
    tree_.erase(source);
    if (auto lock = locks_.extract(source)) { // it goes with the file
        // The key of a map entry cannot be changed in place, so the entry is taken out, renamed
        // and put back with the same holder.
        lock.key() = destination;
        locks_.insert(std::move(lock));
    }
    return TANVORO_RESULT_OK;
}

// ---- What is in the tree

void Files::serve_listings() {
    server_.serve("FT_fileExists", [this](Call &call) {
        call.set("fileExists", tree_.contains(path_of(call.text("remoteFileName"))));
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_getFileLength", [this](Call &call) -> int32_t {
        const Entry *file = find_file(path_of(call.text("remoteFileName")));
        if (!file) return TANVORO_RESULT_FILE_NOT_FOUND;
        // The length is a 32-bit number here: a file of 2147483648 bytes is refused, and
        // FT_getFileLength64 can tell its size.
        if (file->content.size() > INT32_MAX) return TANVORO_RESULT_OFFSET_OUT_OF_RANGE;
        call.set("length", file->content.size());
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_getFileLength64", [this](Call &call) -> int32_t {
        const Entry *file = find_file(path_of(call.text("remoteFileName")));
        if (!file) return TANVORO_RESULT_FILE_NOT_FOUND;
        call.set("length", file->content.size());
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_dirList", [this](Call &call) { return list(call, 0, INT64_MAX); });
    server_.serve("FT_getPartialDirList",
                  [this](Call &call) { return list(call, call.number("offset"), call.number("num_entries")); });
    server_.serve("FT_getDirListSize", [this](Call &call) { return list(call, 0, INT64_MAX); });
}

int32_t Files::list(Call &call, int64_t offset, int64_t count) {
    const std::string folder = path_of(call.text("remoteDirName"));
    const auto entries = children(folder);
    if (offset < 0 || count < 0) return TANVORO_RESULT_BAD_PARAM;

    std::vector<char *> names;
    std::vector<int32_t> masks;
    std::vector<int64_t> sizes, times;
    for (const auto *entry : entries) {
        const auto &[path, child] = *entry;
        // The count goes down only once the offset is used up. Of five entries, offset 1 and count
        // 2 skip the first, take the second and third, and pass over the rest.
        if (offset-- > 0 || count-- <= 0) continue;
        // Points into the tree's own key, behind the folder and its slash: in "/not-scsi0" the
        // name "tmp" starts at 11. The entries must stay while the list is handed over.
        names.push_back(const_cast<char *>(path.c_str() + folder.size() + 1));
        masks.push_back(TANVORO_FILE_READABLE | TANVORO_FILE_WRITABLE | (child.folder ? TANVORO_FILE_IS_DIR : 0) |
                        child.drive);
        sizes.push_back(child.content.size());
        times.push_back(child.modified);
    }
    const auto length = static_cast<int32_t>(names.size());
    if (std::string_view(call.procedure()->name) == "FT_getDirListSize")
        call.set("num_elements", length);
    else
        call.set("dirlist", TanvoroDirList{names.data(), masks.data(), sizes.data(), times.data(), length});
    return TANVORO_RESULT_OK;
}

// ---- Locks

void Files::serve_locks() {
    server_.serve("FT_lockFile", [this](Call &call) -> int32_t {
        const std::string path = path_of(call.text("filename"));
        if (!find_file(path)) return TANVORO_RESULT_FILE_NOT_FOUND;
        // The holder is refused as well: a file is locked once, not counted. A lock whose session
        // is gone does not refuse and is overwritten below.
        if (holder(path)) return TANVORO_RESULT_FILE_LOCKED;
        locks_[path] = session_of(call);
        return TANVORO_RESULT_OK;
    });
    server_.serve("FT_unlockFile", [this](Call &call) -> int32_t {
        const std::string path = path_of(call.text("filename"));
        if (is_locked_for(session_of(call), path)) return TANVORO_RESULT_FILE_LOCKED;
        // A lock can outlast its file, as after FT_delete by its holder, and is still released
        // here. Unlocking a file that has no lock succeeds.
        return locks_.erase(path) || find_file(path) ? TANVORO_RESULT_OK : TANVORO_RESULT_FILE_NOT_FOUND;
    });
    server_.serve("FT_isFileLocked", [this](Call &call) -> int32_t {
        const std::string path = path_of(call.text("filename"));
        if (!find_file(path)) return TANVORO_RESULT_FILE_NOT_FOUND;
        call.set("mySelf", holder(path) == session_of(call));
        // The result is the answer and says "locked" to the holder too; mySelf tells the two cases
        // apart.
        return holder(path) ? TANVORO_RESULT_FILE_LOCKED : TANVORO_RESULT_OK;
    });
    server_.serve("FT_closeSession", [this](Call &call) {
        const int32_t session = session_of(call);
        uploads_.erase(session);
        // The locks end with the session, so others can write these files at once.
        std::erase_if(locks_, [&](const auto &lock) { return lock.second == session; });
        return TANVORO_RESULT_OK;
    });
}

} // namespace tanvoro
