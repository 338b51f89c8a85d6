#include "platform/files.h"

#include "platform/clock.h"
#include "platform/system.h"
#include "platform/thread.h"
#include "platform/ticket.h"
#include "platform/trace.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <new>
#include <poll.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace tanvoro {

namespace {

constexpr size_t utf8_name_max = 779; // UTF-16 units

int fail(int error) noexcept {
    errno = error;
    return -1;
}

/// Makes a system call again as long as a signal interrupts it.
template <class Call>
auto repeated(Call call) {
    for (;;) {
        const auto result = call();
        if (result != -1 || errno != EINTR) return result;
    }
}

/// Keeps the signal from the calling thread by which a pipe without a reader answers a write: it would end the
/// program, which may not even know that it writes. The write fails with EPIPE all the same.
class WithoutPipeSignal {
public:
    WithoutPipeSignal() noexcept {
        sigemptyset(&signal_);
        sigaddset(&signal_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signal_, &before_);
    }
    ~WithoutPipeSignal() {
        const int error = errno;
        const timespec at_once{};
        if (error == EPIPE) sigtimedwait(&signal_, nullptr, &at_once);
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
        errno = error;
    }
    WithoutPipeSignal(const WithoutPipeSignal &) = delete;
    WithoutPipeSignal &operator=(const WithoutPipeSignal &) = delete;

private:
    sigset_t signal_, before_;
};

/// Makes a system call with the path that a name stands for.
template <class Call>
int with_path(const char *name, Call call) noexcept {
    if (!name) return fail(EINVAL);
    try {
        const std::string path = local_path(name);
        return repeated([&] { return call(path.c_str()); });
    } catch (...) {
        return fail(ENOMEM);
    }
}

// ---- The root folder

ProcessMutex root_mutex;

/// What set_local_root was given. Never released: threads may ask for it until the program has ended.
std::string &chosen_root() {
    static auto *root = new std::string;
    return *root;
}

/// Where a program has other rights than its caller, the caller's environment does not choose its folders.
std::filesystem::path home_folder() {
    if (const char *home = secure_getenv("HOME"); home && *home) return home;
    passwd user, *found = nullptr; // getpwuid would write over what the program itself has asked for
    std::array<char, 4096> texts;
    getpwuid_r(geteuid(), &user, texts.data(), texts.size(), &found);
    return found ? user.pw_dir : "/";
}

std::filesystem::path user_data_folder() {
    if (const char *folder = secure_getenv("XDG_DATA_HOME"); folder && *folder == '/') return folder;
    return home_folder() / ".local/share";
}

std::string default_root() {
    const std::filesystem::path folder = user_data_folder();
    const std::string root = folder / "tanvoro";
    if (mkdir(root.c_str(), 0700) != 0 && errno == ENOENT) {
        std::error_code error; // an attempt to use the folder will tell
        std::filesystem::create_directories(folder, error);
        mkdir(root.c_str(), 0700);
    }
    return root;
}

// ---- Names

/// Takes one character off a UTF-8 text; 0 when the bytes are none.
char32_t take_character(const unsigned char *&text) noexcept {
    constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000}; // by the number of bytes that follow the first
    const unsigned char first = *text++;
    const int more = first < 0x80 ? 0 : first >> 5 == 6 ? 1 : first >> 4 == 14 ? 2 : first >> 3 == 30 ? 3 : -1;
    if (more < 0) return 0;
    char32_t character = more == 0 ? first : first & (0x3F >> more);
    for (int i = 0; i < more; ++i, ++text) {
        if (*text >> 6 != 2) return 0;
        character = character << 6 | (*text & 0x3F);
    }
    const bool surrogate = character >> 11 == 0xD800 >> 11;
    return character < smallest[more] || character > 0x10FFFF || surrogate ? 0 : character;
}

/// 0 when a file may have the name.
int name_error(const char *name, bool utf8) noexcept {
    if (!name) return EINVAL;
    if (!utf8) return 0;
    size_t units = 0;
    for (const auto *next = reinterpret_cast<const unsigned char *>(name); *next;) {
        const char32_t character = take_character(next);
        if (character == 0) return EILSEQ;
        units += character > 0xFFFF ? 2 : 1;
    }
    return units > utf8_name_max ? ENAMETOOLONG : 0;
}

// Whoever has the other end of a pipe may be long in coming, or do nothing. A cancel ends the wait.

constexpr int pipe_look = 50; // milliseconds between two looks at the ticket

/// Waits until a pipe can be read or written: 0, or -1 with errno set.
int await_pipe(int descriptor, short event) noexcept {
    pollfd pipe = {descriptor, event, 0};
    while (repeated([&] { return poll(&pipe, 1, pipe_look); }) == 0)
        if (nb_is_canceled(nullptr)) return fail(ECANCELED);
    return 0;
}

bool is_pipe(const char *path) noexcept {
    struct stat status;
    return stat(path, &status) == 0 && S_ISFIFO(status.st_mode);
}

LocalFile open_file(const char *name, bool utf8, int flags) noexcept {
    if (const int error = name_error(name, utf8)) return LocalFile(fail(error));
    return LocalFile(with_path(name, [flags](const char *path) {
        const int all_flags = flags | O_CLOEXEC | (is_pipe(path) ? O_NONBLOCK : 0);
        for (;;) {
            const int descriptor = off_standard_streams(open(path, all_flags, 0666));
            const bool unread = descriptor < 0 && errno == ENXIO && all_flags & O_NONBLOCK;
            if (!unread || nb_is_canceled(nullptr)) return descriptor;
            Sleep(pipe_look);
        }
    }));
}

/// The path without separators at its end: behind them, a link stands for what it leads to.
std::string own_path(std::string_view path) {
    while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
    return std::string(path);
}

/// Whether the name is that of something in a folder, which can be removed.
bool names_entry(std::string_view name) noexcept {
    while (name.ends_with('/') || name.ends_with('\\')) name.remove_suffix(1);
    const size_t separator = name.find_last_of("/\\");
    const std::string_view last = separator == name.npos ? name : name.substr(separator + 1);
    const bool drive = last.size() == 2 && last[1] == ':' && last.size() == name.size();
    return !last.empty() && last != "." && last != ".." && !drive;
}

void describe(const struct stat &status, LocalEntry &entry) noexcept {
    entry.folder = S_ISDIR(status.st_mode);
    entry.plain = S_ISREG(status.st_mode);
    entry.hidden = entry.name.starts_with('.');
    entry.size = status.st_size;
    entry.modified = status.st_mtime;
}

} // namespace

std::string local_path(const char *name) {
    std::string path = name;
    std::replace(path.begin(), path.end(), '\\', '/');
    const bool drive = path.size() >= 2 && path[1] == ':' && std::isalpha(static_cast<unsigned char>(path[0]));
    if (!drive) return path;
    const bool separated = path.size() > 2 && path[2] == '/';
    return local_root() + (separated ? "" : "/") + path.substr(2);
}

std::string full_path(const char *name) {
    constexpr char separators[] = "/\\";
    std::string text = name;
    const bool drive = text.size() > 1 && text[1] == ':';
    if (drive) std::ranges::replace(text, '/', '\\');
    if (!drive && text.find_first_of(separators) != 0) text = std::filesystem::current_path().string() + "/" + text;
    std::string result = drive ? text.substr(0, 2) : "";
    const size_t root = result.size();
    for (size_t from = root; from < text.size();) {
        const size_t end = std::min(text.find_first_of(separators, from + 1), text.size());
        const std::string_view part = std::string_view(text).substr(from, end - from);
        const std::string_view entry = part.substr(std::min(part.find_first_not_of(separators), part.size()));
        if (entry == "..")
            result.resize(std::max(root, std::min(result.find_last_of(separators), result.size())));
        else if (!entry.empty() && entry != ".")
            result += part;
        from = end;
    }
    return result;
}

void set_local_root(const std::string &folder) {
    const std::lock_guard lock(root_mutex);
    chosen_root() = folder;
}

std::string local_root() {
    {
        const std::lock_guard lock(root_mutex);
        if (!chosen_root().empty()) return chosen_root();
    }
    return default_root();
}

// ---- An open file

LocalFile &LocalFile::operator=(LocalFile &&other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
}

LocalFile::~LocalFile() {
    close();
}

int64_t LocalFile::read_at(void *buffer, size_t size, int64_t offset) const noexcept {
    size_t done = 0;
    while (done < size) {
        char *place = static_cast<char *>(buffer) + done;
        ssize_t got =
            repeated([&] { return pread(descriptor_, place, size - done, offset + static_cast<int64_t>(done)); });
        // A pipe can only be read on from where it is. Its data goes on at once: more may be long in coming.
        if (got < 0 && errno == ESPIPE) {
            if (await_pipe(descriptor_, POLLIN) != 0) return -1;
            return repeated([&] { return read(descriptor_, place, size - done); });
        }
        if (got < 0) return -1;
        if (got == 0) break;
        done += static_cast<size_t>(got);
    }
    return static_cast<int64_t>(done);
}

int LocalFile::write(const void *buffer, size_t size) const noexcept {
    const WithoutPipeSignal no_signal;
    for (const char *next = static_cast<const char *>(buffer); size > 0;) {
        const ssize_t written = repeated([&] { return ::write(descriptor_, next, size); });
        if (written < 0 && errno == EAGAIN && await_pipe(descriptor_, POLLOUT) == 0) continue;
        if (written < 0) return -1;
        next += written;
        size -= static_cast<size_t>(written);
    }
    return 0;
}

int64_t LocalFile::size() const noexcept {
    struct stat status;
    return fstat(descriptor_, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}

int LocalFile::close() noexcept {
    const int descriptor = std::exchange(descriptor_, -1);
    if (descriptor < 0) return 0;
    return ::close(descriptor) == 0 || errno == EINTR ? 0 : -1; // interrupted, it is closed all the same
}

LocalFile open_for_reading(const char *name, bool utf8) {
    LocalFile file = open_file(name, utf8, O_RDONLY);
    struct stat status;
    if (!file || fstat(file.descriptor(), &status) != 0) return file;
    if (S_ISDIR(status.st_mode)) return LocalFile(fail(EISDIR));
    if (S_ISFIFO(status.st_mode) && await_pipe(file.descriptor(), POLLIN) != 0) return LocalFile(fail(ECANCELED));
    return file;
}

LocalFile create_file(const char *name, bool utf8) {
    return open_file(name, utf8, O_WRONLY | O_CREAT | O_TRUNC);
}

// ---- A file that takes another one's place

namespace {

/// The whole path of the file that a name leads to, when another one can take its place: a plain one that the user
/// may write, or none yet. Empty for anything else.
std::string replaceable_path(const char *name) {
    const std::string path = local_path(name);
    if (path.starts_with("/dev/") || path.starts_with("/proc/")) return ""; // the program may have it open
    struct stat status;
    const bool is_link = lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
    const bool exists = stat(path.c_str(), &status) == 0;
    if (!exists && is_link) return "";
    if (exists && (!S_ISREG(status.st_mode) || faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0)) return "";
    std::error_code error;
    return is_link ? std::filesystem::canonical(path, error) : std::filesystem::absolute(path, error);
}

/// Creates a file that nobody has yet, for those who may use the one at `place`.
LocalFile create_successor(const std::string &path, const std::string &place) noexcept {
    struct stat former;
    const bool replaces = stat(place.c_str(), &former) == 0;
    const mode_t rights = replaces ? former.st_mode & 0777 : 0666;
    LocalFile file(off_standard_streams(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, rights)));
    if (!file || !replaces) return file;
    // Only the superuser gives files away. Others can share theirs with a group.
    if (fchown(file.descriptor(), former.st_uid, former.st_gid) != 0 &&
        fchown(file.descriptor(), static_cast<uid_t>(-1), former.st_gid) != 0)
        return file; // it stays as closed as the umask makes it
    fchmod(file.descriptor(), rights);
    return file;
}

/// Copies a stretch of a file to the same place in another one: 0, or -1 with errno set.
int copy_stretch(const LocalFile &from, const LocalFile &to, int64_t begin, int64_t end) noexcept {
    if (lseek(to.descriptor(), begin, SEEK_SET) < 0) return -1;
    std::array<char, 65536> buffer;
    while (begin < end) {
        const auto most = std::min(buffer.size(), static_cast<size_t>(end - begin));
        const int64_t got = from.read_at(buffer.data(), most, begin);
        if (got == 0) return fail(EIO);
        if (got < 0 || to.write(buffer.data(), static_cast<size_t>(got)) != 0) return -1;
        begin += got;
    }
    return 0;
}

} // namespace

FileSuccessor::FileSuccessor(const char *name) : name_(name), place_(replaceable_path(name)) {
    static std::atomic<uint32_t> last{0};
    if (place_.empty()) return;
    // The program may go to another folder meanwhile. But in a name "\" is a separator: a link to a file with one
    // in its path has the successor beside itself.
    const bool as_named = place_ == local_path(name) || place_.find('\\') != std::string::npos;
    // A folder may take no new file, and a name no more characters. Then an earlier file has its successor in the
    // root folder.
    for (const std::string &beside : {as_named ? std::string(name) : place_, std::string("c:\\")}) {
        LocalFile file;
        do {
            name_ = beside + "." + std::to_string(getpid()) + "-" + std::to_string(++last) + ".part";
            path_ = std::filesystem::absolute(local_path(name_.c_str()));
            file = create_successor(path_, place_); // once it is there, nothing may fail
        } while (!file && errno == EEXIST);
        if (file || errno == ENOSPC || errno == EDQUOT) return; // where there is no room, the earlier file stays
        if (access(place_.c_str(), F_OK) != 0) break;           // nothing can be lost
    }
    path_.clear();
    name_ = name;
}

FileSuccessor::~FileSuccessor() {
    if (!path_.empty()) unlink(path_.c_str());
}

int FileSuccessor::take_over() noexcept {
    if (path_.empty()) return 0;
    struct stat former;
    const bool replaces = stat(place_.c_str(), &former) == 0;
    if (replaces) { // which goes only when this one is on the disk
        const LocalFile file(open(path_.c_str(), O_RDONLY | O_CLOEXEC));
        if (!file || fsync(file.descriptor()) != 0) return -1;
    }
    const bool may_be_open = replaces && former.st_size == 0;
    // One that is mounted by itself, or somebody else's in a folder for everybody, cannot go.
    if (may_be_open || rename(path_.c_str(), place_.c_str()) != 0) return write_over();
    path_.clear();
    return 0;
}

/// Gives the earlier file the new content. What needs more room is written first, so that a full disk costs
/// nothing.
int FileSuccessor::write_over() noexcept {
    const LocalFile source(open(path_.c_str(), O_RDONLY | O_CLOEXEC));
    constexpr int flags = O_WRONLY | O_NONBLOCK | O_CLOEXEC; // a pipe may have come there, which would wait
    const LocalFile target(off_standard_streams(open(place_.c_str(), flags)));
    const int64_t size = source.size(), former = target.size();
    if (size < 0 || former < 0) return -1;
    if (copy_stretch(source, target, former, size) != 0 || fsync(target.descriptor()) != 0) {
        const int error = errno;
        [[maybe_unused]] const int as_before = ftruncate(target.descriptor(), former);
        return fail(error);
    }
    if (copy_stretch(source, target, 0, std::min(former, size)) == 0 && ftruncate(target.descriptor(), size) == 0 &&
        fsync(target.descriptor()) == 0)
        return 0;
    tanvoro_trace("%s is damaged; what it should hold is in %s\n", place_.c_str(), path_.c_str());
    path_.clear(); // nothing else is whole
    return -1;
}

std::optional<std::string> read_plain_file(const char *name, size_t most) {
    const LocalFile file = open_file(name, false, O_RDONLY | O_NONBLOCK); // a pipe would wait for its other end
    const int64_t size = file ? file.size() : -1;
    if (size < 0) return std::nullopt;
    std::string content(std::min(static_cast<size_t>(size), most), '\0');
    const int64_t got = file.read_at(content.data(), content.size(), 0);
    if (got < 0) return std::nullopt;
    content.resize(static_cast<size_t>(got));
    return content;
}

bool valid_file_name(const char *name, bool utf8) noexcept {
    return name_error(name, utf8) == 0;
}

// ---- Folders and entries

namespace {

using Folder = std::unique_ptr<DIR, int (*)(DIR *)>;

constexpr int folder_itself = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC; // and no link to one

/// NULL with errno set when that fails.
Folder open_folder(int parent, const char *name) noexcept {
    LocalFile opened(openat(parent, name, folder_itself));
    DIR *folder = opened ? fdopendir(opened.descriptor()) : nullptr;
    if (folder) opened.release();
    return {folder, closedir};
}

/// The next entry, without "." and ".."; NULL at the end, and with errno set when the folder cannot be read.
const char *next_entry(DIR *folder) noexcept {
    errno = 0;
    while (const dirent *found = readdir(folder))
        if (std::strcmp(found->d_name, ".") != 0 && std::strcmp(found->d_name, "..") != 0) return found->d_name;
    return nullptr;
}

bool list_entries(DIR *folder, std::vector<LocalEntry> &entries) {
    while (const char *name = next_entry(folder)) {
        LocalEntry &entry = entries.emplace_back();
        entry.name = name;
        struct stat status;
        for (const int flags : {0, AT_SYMLINK_NOFOLLOW}) // a link that leads nowhere describes itself
            if (fstatat(dirfd(folder), name, &status, flags) == 0) {
                describe(status, entry);
                break;
            }
    }
    return errno == 0;
}

int remove_entry(int folder, const char *name, bool with_content) noexcept {
    if (unlinkat(folder, name, 0) == 0) return 0;
    if (errno != EISDIR || !with_content) return -1;
    if (const Folder inner = open_folder(folder, name))
        while (const char *entry = next_entry(inner.get())) remove_entry(dirfd(inner.get()), entry, true);
    return unlinkat(folder, name, AT_REMOVEDIR);
}

} // namespace

bool list_folder(const char *name, std::vector<LocalEntry> &entries) {
    const Folder folder(opendir(local_path(name).c_str()), closedir);
    return folder && list_entries(folder.get(), entries);
}

OpenFolder::OpenFolder(const char *name) noexcept {
    const auto open_own = [](const char *path) { return open(own_path(path).c_str(), folder_itself); };
    file_ = LocalFile(name && names_entry(name) ? with_path(name, open_own) : fail(EINVAL));
}

bool OpenFolder::list(std::vector<LocalEntry> &entries) const {
    const Folder folder = open_folder(file_.descriptor(), ".");
    return folder && list_entries(folder.get(), entries);
}

int OpenFolder::remove(const char *entry, bool with_content) const noexcept {
    return remove_entry(file_.descriptor(), entry, with_content);
}

bool local_entry(const char *name, LocalEntry &entry) {
    const std::string path = local_path(name);
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return false;
    entry.name = path.substr(path.rfind('/') + 1);
    describe(status, entry);
    return true;
}

int create_folder(const char *name) noexcept {
    return with_path(name, [](const char *path) { return mkdir(path, 0700); });
}

int create_or_take_folder(const char *name) noexcept {
    if (create_folder(name) == 0) return 0;
    if (errno != EEXIST) return -1;
    return with_path(name, [](const char *path) {
        struct stat status;
        if (lstat(own_path(path).c_str(), &status) != 0) return -1;
        return S_ISDIR(status.st_mode) && status.st_uid == geteuid() ? 0 : fail(EPERM);
    });
}

int remove_folder(const char *name) noexcept {
    return with_path(name, rmdir);
}

int remove_file(const char *name) noexcept {
    return with_path(name, unlink);
}

int remove_tree(const char *name) noexcept {
    if (!name || !names_entry(name)) return fail(EINVAL);
    return with_path(name, [](const char *path) {
        std::error_code error;
        const auto removed = std::filesystem::remove_all(own_path(path), error);
        return error ? fail(error.value()) : removed == 0 ? fail(ENOENT) : 0;
    });
}

int remove_flat_folder(const char *name) noexcept {
    if (!name || !names_entry(name)) return fail(EINVAL);
    return with_path(name, [](const char *path) {
        const std::string own = own_path(path);
        const Folder folder = open_folder(AT_FDCWD, own.c_str());
        if (!folder) return -1;
        while (const dirent *found = readdir(folder.get())) unlinkat(dirfd(folder.get()), found->d_name, 0);
        return rmdir(own.c_str());
    });
}

int copy_local_file(const char *from, const char *to) noexcept {
    const LocalFile source = open_for_reading(from);
    struct stat original, present;
    if (!source || fstat(source.descriptor(), &original) != 0) return -1;
    const auto is_original = [&](const char *path) -> int {
        return stat(path, &present) == 0 && present.st_dev == original.st_dev && present.st_ino == original.st_ino;
    };
    if (with_path(to, is_original) == 1) return fail(EEXIST); // it would be emptied before it is read
    LocalFile copy = create_file(to);
    if (!copy) return -1;

    std::array<char, 65536> buffer;
    int64_t offset = 0, got;
    while ((got = source.read_at(buffer.data(), buffer.size(), offset)) > 0 &&
           copy.write(buffer.data(), static_cast<size_t>(got)) == 0)
        offset += got;
    const int error = got != 0 ? errno : copy.close() != 0 ? errno : 0;
    if (error == 0) return 0;
    remove_file(to); // nobody shall take a part for the whole
    return fail(error);
}

bool safe_name(const char *name) noexcept {
    return name && *name && std::strcmp(name, ".") != 0 && std::strcmp(name, "..") != 0 &&
           !std::strpbrk(name, "/\\:");
}

} // namespace tanvoro
