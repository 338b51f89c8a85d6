#include "api/locl/string_cache.h"

#include "api/shared/text.h"
#include "bodies/locl.h"
#include "platform/handle.h"
#include "platform/string_table.h"

#include <algorithm>
#include <string>

namespace tanvoro {

// ---- One session's strings

TanvoroResult StringTable::fetch(TanvoroSessionHandle *session) {
    const TanvoroResult result =
        trpc_blocking_LOCL_getTree(session, &keys_.texts, &values_.texts, &count_, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    Strings *part = &strings_;
    for (int32_t i = 0; i < count_; i++) {
        const char *key = keys_[i], *value = values_[i];
        if (!key || !value) continue;
        if (part == &strings_ && equal(key, separator_key) && equal(value, separator_value))
            part = &fallbacks_;
        else
            part->insert_or_assign(key, value); // the last one of a key counts
    }
    return result;
}

const char *StringTable::find(const char *context, const char *key) const {
    const auto look_up = [](const Strings &strings, std::string_view name) {
        const auto found = strings.find(name);
        return found == strings.end() ? nullptr : found->second;
    };
    const char *own = context ? look_up(strings_, std::string(context) + '_' + key) : look_up(strings_, key);
    return own ? own : look_up(fallbacks_, key);
}

// ---- All sessions

namespace {

/// The number of the connection that the session's calls go out on. The record may have changed since the call.
int32_t connection_of(const TanvoroSessionHandle &session) noexcept {
    const TanvoroServerHandle *server = session.server_handle;
    return is_registered(server) ? read_shared(server->uid) : 0;
}

} // namespace

TanvoroResult StringCache::load(TanvoroSessionHandle *session) {
    const EntryPointer entry = entry_of(session);
    const auto table = std::make_shared<StringTable>();
    const TanvoroResult result = table->fetch(session);
    if (result != TANVORO_RESULT_OK || table->empty()) return result;
    Table kept = table;
    const int32_t uid = connection_of(entry->session);
    const std::lock_guard lock(mutex_);
    entry->table.swap(kept); // nobody finds it when the entry has been forgotten
    entry->uid = uid;
    // After a break of the link a program may open new sessions and never close the former ones, but it may go on
    // using their strings: the last ones stay. A load adds one at most, so it is enough that one goes.
    constexpr int most = 16;
    const auto former = [&](const auto &item) {
        return item.second->session.server_handle == entry->session.server_handle && item.second->uid < uid;
    };
    if (std::ranges::count_if(entries_, former) > most)
        entries_.erase(std::ranges::min_element(
            entries_, {}, [&](const auto &item) { return former(item) ? item.second->uid : uid; }));
    return result;
}

StringCache::Table StringCache::find(const TanvoroSessionHandle *session) {
    const int32_t uid = connection_of(*session);
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(session);
    if (found == entries_.end() || !found->second->belongs_to(*session)) return nullptr;
    found->second->uid = uid;
    return found->second->table;
}

void StringCache::forget(const TanvoroSessionHandle *session) {
    const std::lock_guard lock(mutex_);
    // A session whose connection broke cannot be closed. It goes once the program has given the connection up.
    std::erase_if(entries_, [&](const auto &item) {
        const auto &[record, entry] = item;
        return record == session || !is_registered(entry->session.server_handle);
    });
}

StringCache::EntryPointer StringCache::entry_of(const TanvoroSessionHandle *session) {
    const auto entry = std::make_shared<Entry>(*session, connection_of(*session));
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(session);
    if (found != entries_.end() && found->second->belongs_to(*session)) return found->second;
    return entries_.insert_or_assign(session, entry).first->second;
}

} // namespace tanvoro
