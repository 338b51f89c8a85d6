// Localized strings against the print server.
#include "kit.h"
#include "platform/string_table.h"
#include "print_server/locl.h"

#include <deque>

using namespace tanvoro;

namespace {

using Texts = std::vector<std::string>;

/// A session on the strings of a locale.
struct Strings : Session {
    Strings(TanvoroServerHandle *server, const char *locale = "de_DE", const char *encoding = "UTF8")
        : Session(server, LOCL_openSession, LOCL_closeSession, 0, locale, encoding) {}
};

/// A text that a call stores at the given address, or the call's result.
template <class Call>
std::string text_of(Call call) {
    char *text = const_cast<char *>("untouched");
    const TanvoroResult result = call(&text);
    if (result == TANVORO_RESULT_OK) return taken(text);
    EXPECT_EQ(text, nullptr);
    return trpc_enum_TanvoroResult_get_name(result);
}

std::string look_up(TanvoroSessionHandle *session, const char *key) {
    return text_of([&](char **text) { return LOCL_getString(session, key, text, nullptr); });
}

std::string look_up(TanvoroSessionHandle *session, const char *context, const char *key) {
    return text_of([&](char **text) { return LOCL_getStringWithContext(session, context, key, text, nullptr); });
}

Texts taken(char **texts, int32_t count) {
    Texts result;
    for (int32_t i = 0; i < count; i++) result.push_back(texts[i] ? texts[i] : "(none)");
    freeStringList(texts, count);
    return result;
}

/// A text that a call stores in an array, or the call's result.
template <class Call>
Texts texts_of(int32_t count, Call call) {
    char **texts = nullptr;
    const TanvoroResult result = call(&texts, &count);
    if (result == TANVORO_RESULT_OK) return taken(texts, count);
    EXPECT_EQ(texts, nullptr);
    return {trpc_enum_TanvoroResult_get_name(result)};
}

using Keys = std::vector<const char *>;

Texts look_up(TanvoroSessionHandle *session, const Keys &keys) {
    return texts_of(std::ssize(keys), [&](char ***texts, int32_t *count) {
        return LOCL_getStrings(session, keys.data(), texts, count, nullptr);
    });
}

Texts look_up(TanvoroSessionHandle *session, const Keys &contexts, const Keys &keys) {
    return texts_of(std::ssize(keys), [&](char ***texts, int32_t *count) {
        return LOCL_getStringsWithContext(session, contexts.data(), keys.data(), texts, count, nullptr);
    });
}

void cache(TanvoroSessionHandle *session) {
    EXPECT_EQ(LOCL_cacheStrings(session, nullptr), TANVORO_RESULT_OK);
}

class LocalizedStrings : public testing::Test {
protected:
    Server server;
    StringTables &tables = server.add<StringTables>();
    Connection connection{server};
};

// ---- What the server does by itself

TEST_F(LocalizedStrings, SessionsAreOpenedForADeviceALocaleAndAnEncoding) {
    Session session(connection, LOCL_openSession, LOCL_closeSession, 2, "de_DE", "UTF8");
    const ReceivedCall opening = server.received("LOCL_openSession").at(0);
    EXPECT_EQ(opening.number("device_index"), 2);
    EXPECT_EQ(opening.text("locale"), "de_DE");
    EXPECT_EQ(opening.text("encoding"), "UTF8");
    EXPECT_TRUE(session->server_handle == connection);
    EXPECT_EQ(server.accounts.sessions("LOCL"), 1);
    EXPECT_EQ(session.close(), TANVORO_RESULT_OK);
    EXPECT_EQ(server.accounts.sessions("LOCL"), 0);

    const auto open = [&](const char *locale, const char *encoding, TanvoroSessionHandle *handle) {
        return LOCL_openSession(connection, 0, locale, encoding, handle, nullptr);
    };
    EXPECT_EQ(open("xx", nullptr, session), TANVORO_RESULT_LOCL_INVALID_LOCALE);
    EXPECT_EQ(open(nullptr, "xx", session), TANVORO_RESULT_LOCL_INVALID_ENCODING);
    EXPECT_EQ(open(nullptr, nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(server.received("LOCL_openSession").size(), 3u);
}

TEST_F(LocalizedStrings, TheServerKnowsLocalesAndEncodings) {
    const auto names = [&](auto list) {
        return texts_of(0, [&](char ***texts, int32_t *count) { return list(connection, texts, count, nullptr); });
    };
    const auto name = [&](auto ask) {
        return text_of([&](char **text) { return ask(connection, text, nullptr); });
    };
    EXPECT_EQ(names(LOCL_getLocales), (Texts{"de_DE", "en_US", "fr_FR"}));
    EXPECT_EQ(names(LOCL_getServerLocales), (Texts{"de_DE", "en_US", "fr_FR"}));
    EXPECT_EQ(names(LOCL_getEncodings), (Texts{"UTF8", "ISO8859_1", "SJIS", "GBK"}));
    EXPECT_EQ(name(LOCL_getDefaultLocale), "en_US");
    EXPECT_EQ(name(LOCL_getDefaultEncoding), "UTF8");
    EXPECT_EQ(name(LOCL_getDefaultEncodingEx), "UTF8");

    Strings session(connection, nullptr, nullptr);
    EXPECT_EQ(look_up(session, "ready"), "Ready");
    EXPECT_EQ(LOCL_setDefaultLocale(session, "fr_FR", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(look_up(session, "ready"), "Pr\xc3\xaat");
    EXPECT_EQ(LOCL_setDefaultEncoding(session, "ISO8859_1", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(look_up(session, "ready"), "Pr\xeat");
    EXPECT_EQ(LOCL_setFormat(session, "text", nullptr), TANVORO_RESULT_OK);

    EXPECT_EQ(text_of([&](char **text) {
                  return LOCL_decodeString(session, "SJIS", "\x88\xf3\x8d\xfc", "UTF8", text, nullptr);
              }),
              "\xe5\x8d\xb0\xe5\x88\xb7");
    const char *texts[] = {"\xfc", "", "b"};
    EXPECT_EQ(texts_of(3,
                       [&](char ***decoded, int32_t *count) {
                           return LOCL_decodeStrings(session, "ISO8859_1", texts, "UTF8", decoded, count, nullptr);
                       }),
              (Texts{"\xc3\xbc", "", "b"}));
}

// ---- The cache

TEST_F(LocalizedStrings, TheCacheAnswersAsTheServerWould) {
    tables.put("de_DE", "_tray", "a context without a name");
    tables.put("de_DE", "tray_full", "Voll");
    tables.put("de_DE", "full", "nur ohne Zusammenhang");
    tables.put("de_DE", "printing", "");
    tables.put_fallback("de_DE", "ready", "in jedem Zusammenhang bereit");
    const std::string long_name(20000, 'k');
    tables.put("de_DE", long_name + "_" + long_name, "lang");
    Strings asking(connection), cached(connection);
    cache(cached);

    const Keys names = {nullptr, "", "tray", "full", "empty", "ready", "printing", "unknown", long_name.c_str()};
    Keys contexts, keys;
    for (const char *context : names)
        for (const char *key : names) {
            SCOPED_TRACE(std::string(context ? context : "NULL") + ", " + (key ? key : "NULL"));
            EXPECT_EQ(look_up(cached, context, key), look_up(asking, context, key));
            contexts.push_back(context);
            keys.push_back(key);
        }
    for (const char *key : names) EXPECT_EQ(look_up(cached, key), look_up(asking, key));
    EXPECT_EQ(look_up(cached, names), look_up(asking, names));
    EXPECT_EQ(look_up(cached, contexts, keys), look_up(asking, contexts, keys));
    EXPECT_EQ(look_up(cached, Keys{}), look_up(asking, Keys{}));

    server.forget();
    EXPECT_EQ(look_up(cached, "ready"), "Bereit");
    EXPECT_EQ(look_up(cached, "tray", "ready"), "in jedem Zusammenhang bereit");
    EXPECT_EQ(look_up(cached, long_name.c_str(), long_name.c_str()), "lang");
    EXPECT_EQ(look_up(cached, {"ready", nullptr, "empty"}), (Texts{"Bereit", "(none)", "Leer"}));
    EXPECT_EQ(look_up(cached, {"tray", nullptr}, {"full", "ready"}), (Texts{"Voll", "Bereit"}));
    EXPECT_TRUE(server.received().empty());
}

TEST_F(LocalizedStrings, ServersWithoutContextsAreAskedForTheKeyAlone) {
    Strings session(connection);
    const auto expect_strings = [&] {
        EXPECT_EQ(look_up(session, "door", "late"), "Spät");
        EXPECT_EQ(look_up(session, {"door", "door"}, {"late", "ready"}), (Texts{"Spät", "Bereit"}));
        EXPECT_EQ(look_up(session, {"late", "ready"}), (Texts{"Spät", "Bereit"}));
    };
    for (const ScriptedAnswer &refusal :
         {ScriptedAnswer{.unknown = true}, ScriptedAnswer{.result = TANVORO_RESULT_FUNCTION_NOT_AVAILABLE}}) {
        server.answer("LOCL_getStringWithContext", refusal);
        server.answer("LOCL_getStringsWithContext", refusal);
        tables.put("de_DE", "late", "Spät");
        expect_strings();
    }
    tables.put("de_DE", "late", "not loaded");
    cache(session);
    tables.put("de_DE", "late", "Spät"); // the cache has the older one
    EXPECT_EQ(look_up(session, "door", "late"), "not loaded");
    tables.put("de_DE", "new", "Neu");
    EXPECT_EQ(look_up(session, {"door", "door"}, {"new", "late"}), (Texts{"Neu", "not loaded"}));
}

TEST_F(LocalizedStrings, TablesFromTheServerNeedNotBeInOrder) {
    using Column = std::vector<std::optional<std::string>>;
    const Column keys = {"a", "a",           std::nullopt, "absent", separator_key,
                         "b", separator_key, "a",          "c",      separator_key};
    const Column values = {
        "1", "2", "3", std::nullopt, "no separator", "4", separator_value, "5", "6", separator_value};
    server.answer("LOCL_getTree", {.serve = outputs("keys", keys, "values", values)});
    Strings session(connection);
    cache(session);
    server.answer("LOCL_getTree", {.result = TANVORO_RESULT_OK}); // an empty one changes nothing
    cache(session);
    server.answer("LOCL_getTree", {.result = TANVORO_RESULT_LOCL_INTERNAL_ERROR});
    EXPECT_EQ(LOCL_cacheStrings(session, nullptr), TANVORO_RESULT_LOCL_INTERNAL_ERROR);

    server.forget();
    EXPECT_EQ(look_up(session, {"a", "b", "c", separator_key}), (Texts{"2", "4", "6", "no separator"}));
    EXPECT_EQ(look_up(session, "context", "a"), "5");
    EXPECT_TRUE(server.received().empty());
    EXPECT_EQ(look_up(session, "absent"), "TANVORO_RESULT_LOCL_UNKNOWN_KEY");
}

TEST_F(LocalizedStrings, ARecordMayBeUsedForAnotherSession) {
    TanvoroSessionHandle record;
    const auto open = [&](const char *locale) {
        EXPECT_EQ(LOCL_openSession(connection, 0, locale, nullptr, &record, nullptr), TANVORO_RESULT_OK);
    };
    open("de_DE");
    cache(&record);
    open("fr_FR"); // without a close
    EXPECT_EQ(look_up(&record, "empty"), "Vide");

    // A load that began before the session.
    server.answer("LOCL_getTree", {.held = true, .times = 1});
    Ticket load;
    EXPECT_EQ(LOCL_cacheStrings(&record, load), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("LOCL_getTree", 2));
    open("en_US");
    server.release();
    EXPECT_EQ(load.result(), TANVORO_RESULT_OK);
    EXPECT_EQ(look_up(&record, "empty"), "Empty");

    // A server that has begun again gives the same numbers again.
    cache(&record);
    tables.put_fallback("en_US", "empty", "Nothing left");
    server.answer("LOCL_openSession", {.serve = outputs("handle", record.session_id), .times = 1});
    open("en_US");
    EXPECT_EQ(look_up(&record, "empty"), "Nothing left");

    // A session that the program has moved here from another record.
    cache(&record);
    Strings moved(connection, "fr_FR");
    record = *static_cast<TanvoroSessionHandle *>(moved);
    EXPECT_EQ(look_up(&record, "empty"), "Vide");
    cache(&record);
    EXPECT_EQ(look_up(&record, "empty"), "Vide");
}

TEST_F(LocalizedStrings, AClosedSessionHasNoStringsWhateverTheServerSays) {
    Strings session(connection);
    cache(session);
    server.answer("LOCL_closeSession", {.result = TANVORO_RESULT_BUSY, .times = 1});
    EXPECT_EQ(LOCL_closeSession(session, nullptr), TANVORO_RESULT_BUSY);
    server.forget();
    EXPECT_EQ(look_up(session, "ready"), "Bereit");
    EXPECT_EQ(server.received().size(), 1u);
    cache(session);
    EXPECT_EQ(session.close(), TANVORO_RESULT_OK);
    EXPECT_EQ(look_up(session, "ready"), "TANVORO_RESULT_INVALID_HANDLE");
}

TEST_F(LocalizedStrings, WhatWasKeptForALostConnectionGoesWithIt) {
    TanvoroServerHandle lost;
    TanvoroSessionHandle session;
    const auto connect = [&] {
        return INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, nullptr, server.port(), -1, -1, &lost,
                                               nullptr);
    };
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    ASSERT_EQ(LOCL_openSession(&lost, 0, "de_DE", nullptr, &session, nullptr), TANVORO_RESULT_OK);
    cache(&session);
    server.answer("LOCL_setFormat", {.cut_before = true, .times = 1});
    EXPECT_EQ(LOCL_setFormat(&session, "text", nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(LOCL_closeSession(&session, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(INIT_disconnectFromServer(&lost, nullptr), TANVORO_RESULT_OK);

    Strings(connection).close();
    ASSERT_EQ(connect(), TANVORO_RESULT_OK);
    server.forget();
    EXPECT_EQ(look_up(&session, "ready"), "Bereit"); // the session lives on at the server
    EXPECT_EQ(server.received("LOCL_getString").size(), 1u);
    EXPECT_EQ(INIT_disconnectFromServer(&lost, nullptr), TANVORO_RESULT_OK);
}

TEST_F(LocalizedStrings, SessionsThatABreakHasEndedKeepTheirStrings) {
    LastingConnection broken(server), other(server);
    Strings used(broken), left(broken), elsewhere(other);
    for (Strings *session : {&used, &left, &elsewhere}) cache(*session);
    server.cut();
    ASSERT_TRUE(broken.made(2) && other.made(2));
    EXPECT_EQ(look_up(used, "ready"), "Bereit");
    std::deque<Strings> next;
    cache(next.emplace_back(broken));
    server.forget();
    for (Strings *session : {&used, &left, &elsewhere, &next[0]}) EXPECT_EQ(look_up(*session, "ready"), "Bereit");
    EXPECT_TRUE(server.received().empty());

    // But they do not pile up when a program never closes them.
    for (int breaks = 3; breaks < 23; breaks++) {
        server.cut();
        ASSERT_TRUE(broken.made(breaks) && other.made(breaks));
        EXPECT_EQ(look_up(used, "ready"), "Bereit");
        cache(next.emplace_back(broken));
    }
    server.forget();
    for (Strings *session : {&used, &next[10], &elsewhere}) EXPECT_EQ(look_up(*session, "ready"), "Bereit");
    EXPECT_TRUE(server.received().empty());
    EXPECT_EQ(look_up(left, "ready"), "Bereit"); // the session lives on at the server
    EXPECT_EQ(server.received("LOCL_getString").size(), 1u);
}

TEST_F(LocalizedStrings, ALookUpThatNobodyAnswersFails) {
    Strings session(connection);
    cache(session);
    const Keys keys = {"ready", "unknown", "nowhere"};
    EXPECT_EQ(look_up(session, keys), (Texts{"Bereit", "(none)", "(none)"}));

    server.answer("LOCL_getStringWithContext", {.silent = true});
    server.forget();
    Ticket ticket;
    char **values = nullptr;
    int32_t count = 3;
    EXPECT_EQ(LOCL_getStrings(session, keys.data(), &values, &count, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("LOCL_getStringWithContext"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(values, nullptr);
    EXPECT_EQ(server.received().size(), 1u);

    connection->timeout_seconds = 1;
    EXPECT_EQ(look_up(session, keys), Texts{"TANVORO_RESULT_TIMEOUT"});
    connection->timeout_seconds = 0;

    server.answer("LOCL_getStringWithContext", {.cut_before = true});
    EXPECT_EQ(look_up(session, keys), Texts{"TANVORO_RESULT_CONNECTION_FAILED"});
}

TEST_F(LocalizedStrings, AHangingLoadCanBeCanceled) {
    Strings session(connection);
    server.answer("LOCL_getTree", {.silent = true});
    Ticket ticket;
    EXPECT_EQ(LOCL_cacheStrings(session, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("LOCL_getTree"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(look_up(session, "ready"), "Bereit");
}

TEST_F(LocalizedStrings, ManyThreadsUseTheCacheAtOnce) {
    Strings shared(connection);
    cache(shared);
    std::vector<std::thread> threads;
    for (int i = 0; i < 16; i++)
        threads.emplace_back([&, own_locale = i % 2 ? "fr_FR" : "en_US", own_string = i % 2 ? "Vide" : "Empty"] {
            for (int round = 0; round < 10; round++) {
                Strings own(connection, own_locale);
                cache(own);
                if (round % 4 == 0) cache(shared);
                for (int look = 0; look < 20; look++) {
                    EXPECT_EQ(look_up(own, "empty"), own_string);
                    EXPECT_EQ(look_up(shared, {"ready", "empty"}), (Texts{"Bereit", "Leer"}));
                }
            }
        });
    for (std::thread &thread : threads) thread.join();
    EXPECT_TRUE(server.received("LOCL_getString").empty());
    EXPECT_TRUE(server.received("LOCL_getStringWithContext").empty());
}

TEST(LocalizedStringCache, IsPreparedWithoutAConnection) {
    EXPECT_EQ(LOCL_init(nullptr), TANVORO_RESULT_OK);
    TanvoroServerHandle unconnected{};
    EXPECT_EQ(LOCL_init(&unconnected), TANVORO_RESULT_OK);
    EXPECT_EQ(LOCL_init(reinterpret_cast<TanvoroServerHandle *>(8)), TANVORO_RESULT_INVALID_HANDLE);
}

} // namespace
