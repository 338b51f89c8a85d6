// The localized strings: a table of them for each locale.
#pragma once

#include "print_server/server.h"

namespace tanvoro {

class StringTables {
public:
    /// Begins with a few strings in the locales en_US, which is the default, de_DE and fr_FR.
    explicit StringTables(Server &server);

    /// Adds or changes a string, in UTF-8. One that belongs to a context has the key CONTEXT_KEY.
    void put(const std::string &locale, const std::string &key, const std::string &string);
    /// The same for the string that a key has in every context without one of its own.
    void put_fallback(const std::string &locale, const std::string &key, const std::string &string);

private:
    using Strings = std::map<std::string, std::string>;
    struct Table {
        Strings strings;
        Strings fallbacks;
    };
    struct Session {
        std::string locale;
        std::string encoding;
    };

    void serve_sessions();
    void serve_strings();
    void serve_encodings();

    Session &session(const Call &call) { return sessions_.at(static_cast<int32_t>(call.number("handle"))); }
    std::string known_locale(const Call &call) const;
    /// In the session's encoding; none when the locale has no such string. The context can be NULL.
    std::optional<std::string> find(const Session &session, const char *context, const std::string &key) const;

    Server &server_;
    std::map<std::string, Table> tables_; // by their locales
    std::map<int32_t, Session> sessions_;
};

} // namespace tanvoro
