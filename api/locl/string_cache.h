// The strings that a program has fetched all at once (LOCL_cacheStrings), so that it need not ask for each.
#pragma once

#include "api/shared/memory.h"

#include <map>
#include <memory>
#include <mutex>
#include <string_view>
#include <unordered_map>

namespace tanvoro {

/// All strings of a session, as the server had them when it was asked.
class StringTable {
public:
    TanvoroResult fetch(TanvoroSessionHandle *session);
    bool empty() const noexcept { return count_ == 0; }

    /// What the server would answer, or NULL when only the server can tell. The context can be NULL.
    const char *find(const char *context, const char *key) const;

private:
    using Strings = std::unordered_map<std::string_view, const char *>;

    /// Keys and values stay where the reply's decoder put them.
    int32_t count_ = 0;
    TextList keys_{count_};
    TextList values_{count_};
    Strings strings_;
    Strings fallbacks_; // for keys whose context has no string of its own
};

/// The tables of all sessions. A session is known by the program's record of it, and only as long as the record
/// names the same session: programs use their memory again.
class StringCache {
public:
    using Table = std::shared_ptr<const StringTable>;

    /// Fetches the session's table and keeps it, unless the session has ended meanwhile.
    TanvoroResult load(TanvoroSessionHandle *session);
    /// NULL when there is none.
    Table find(const TanvoroSessionHandle *session);
    /// Another session begins in this record, or its session ends.
    void forget(const TanvoroSessionHandle *session);

private:
    struct Entry {
        Entry(const TanvoroSessionHandle &session, int32_t uid) noexcept : session(session), uid(uid) {}

        const TanvoroSessionHandle session; // what the record held
        int32_t uid;                        // of the connection on which the table was last asked for
        Table table;

        bool belongs_to(const TanvoroSessionHandle &other) const noexcept {
            return session.session_id == other.session_id && session.server_handle == other.server_handle;
        }
    };
    using EntryPointer = std::shared_ptr<Entry>;

    EntryPointer entry_of(const TanvoroSessionHandle *session);

    std::mutex mutex_; // guards everything below, the entries too; never held while a server is asked
    std::map<const TanvoroSessionHandle *, EntryPointer> entries_;
};

} // namespace tanvoro
