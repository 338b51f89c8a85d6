#include "api/jobm/archive_folder.h"

#include "platform/clock.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <functional>

namespace tanvoro {

namespace {

constexpr size_t path_max = 1023;
constexpr unsigned last_number = 0xFFFFF; // of an archive's name

/// Seconds since 1970, and never the same twice in a process.
int64_t unique_time() noexcept {
    static std::atomic<int64_t> last{0};
    const int64_t now = tanvoro_core_time(nullptr);
    int64_t before = last, next;
    do next = std::max(now, before + 1);
    while (!last.compare_exchange_weak(before, next));
    return next;
}

std::string new_digits() {
    std::array<char, 6> digits;
    std::snprintf(digits.data(), digits.size(), "%05x", static_cast<unsigned>(unique_time() & last_number));
    return digits.data();
}

bool fits_everywhere(char c) noexcept {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '.';
}

} // namespace

std::string folder_path(const char *name) {
    const std::string path = std::string(name) + '\\';
    return path.size() > path_max ? "" : path;
}

bool may_be_archive(const std::vector<LocalEntry> &entries) noexcept {
    const auto is_title = [](const LocalEntry &entry) { return entry.plain && entry.name == title_file; };
    return entries.empty() || std::ranges::any_of(entries, is_title);
}

TanvoroResult remove_archive(const char *folder, bool with_inner_folders) {
    const OpenFolder archive(folder);
    if (!archive) return errno == ENOENT ? TANVORO_RESULT_FILE_NOT_FOUND : TANVORO_RESULT_SYSTEM_ERROR;
    std::vector<LocalEntry> entries;
    if (!archive.list(entries)) return TANVORO_RESULT_SYSTEM_ERROR;
    if (!may_be_archive(entries)) return TANVORO_RESULT_ITEM_NOT_FOUND;
    bool empty = true; // but for the title, by which the rest of an archive is known
    for (const LocalEntry &entry : entries)
        if (entry.name != title_file && archive.remove(entry.name.c_str(), with_inner_folders) != 0) empty = false;
    if (empty) archive.remove(title_file, false);
    return empty && remove_folder(folder) == 0 ? TANVORO_RESULT_OK : TANVORO_RESULT_SYSTEM_ERROR;
}

ArchiveFolder::~ArchiveFolder() {
    if (!path_.empty()) remove_flat_folder(path_.c_str());
}

bool ArchiveFolder::make(const std::string &parent, const char *title, bool utf8) {
    const std::string plain = std::string("QVZ-") + (title ? title : "") + '-' + new_digits();
    std::string simple = plain;
    std::ranges::replace_if(simple, std::not_fn(fits_everywhere), '_');
    if (make_named(parent, plain, utf8) || make_named(parent, simple, utf8)) return true;
    // Other programs may be archiving jobs there just now. Who makes many archives is ahead of the clock with them.
    for (unsigned i = 0; i <= last_number; i++) {
        if (make_named(parent, "QVZ" + new_digits(), utf8)) return true;
        if (errno != EEXIST) break;
    }
    return false;
}

/// The name holds a title from the server, which must not lead to another place, and may be in an older encoding.
/// When this fails, errno is set.
bool ArchiveFolder::make_named(const std::string &parent, const std::string &name, bool utf8) {
    std::string path = parent + name + '\\';
    const bool fits = safe_name(name.c_str()) && valid_file_name(name.c_str(), true) && path.size() <= path_max &&
                      valid_file_name((path + source_file).c_str(), utf8);
    if (!fits) errno = EINVAL;
    if (!fits || create_folder(path.c_str()) != 0) return false;
    name_ = name;
    path_ = std::move(path);
    return true;
}

SharedFolder::~SharedFolder() {
    if (!own_) return;
    own_.reset();
    remove_flat_folder(path_.c_str());
}

bool SharedFolder::enter(const std::string &path) {
    path_ = path;
    constexpr int attempts = 100; // somebody else may just remove it
    for (int i = 0; i < attempts; i++) {
        if (create_or_take_folder(path.c_str()) == 0 && own_.emplace().make(path, "in use")) return true;
        if (errno != ENOENT) break;
    }
    own_.reset();
    return false;
}

} // namespace tanvoro
