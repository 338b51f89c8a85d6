#include "api/jobm/archive_folder.h"

#include "platform/clock.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <functional>

namespace tanvoro {

namespace {

constexpr size_t path_max = 1023;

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
    std::snprintf(digits.data(), digits.size(), "%05x", static_cast<unsigned>(unique_time() & 0xFFFFF));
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

ArchiveFolder::~ArchiveFolder() {
    if (!path_.empty()) remove_flat_folder(path_.c_str());
}

bool ArchiveFolder::make(const std::string &parent, const char *title) {
    const std::string plain = std::string("QVZ-") + (title ? title : "") + '-' + new_digits();
    if (make_named(parent, plain)) return true;
    std::string simple = plain;
    std::ranges::replace_if(simple, std::not_fn(fits_everywhere), '_');
    return make_named(parent, simple) || make_named(parent, "QVZ" + new_digits());
}

/// The name holds a title from the server, which must not lead to another place.
bool ArchiveFolder::make_named(const std::string &parent, std::string name) {
    std::string path = parent + name + '\\';
    if (!safe_name(name.c_str()) || path.size() > path_max || create_folder(path.c_str()) != 0) return false;
    name_ = std::move(name);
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
    constexpr int attempts = 3; // somebody else may just remove it
    for (int i = 0; i < attempts; i++) {
        if (create_or_take_folder(path.c_str()) != 0) return false;
        if (own_.emplace().make(path, "in use")) return true;
    }
    own_.reset();
    return false;
}

} // namespace tanvoro
