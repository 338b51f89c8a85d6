// Auth ids, by which a server knows its users: made of names and domains, and read back. The counts of users and
// classes.
#include "kit.h"

using namespace tanvoro;

namespace {

constexpr char none[] = "(none)";

struct Parts {
    std::string domain, name;
    bool operator==(const Parts &) const = default;
};
// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of Parts;
// without it a failed comparison would print raw bytes.
void PrintTo(const Parts &parts, std::ostream *out) {
    *out << parts.domain << " and " << parts.name;
}

// Takes the domain first, as it stands in the id, while AUTH_setLdapNameEx wants the name first.
// The pointer starts as null, so a refused pair comes out as none.
std::string join(const char *domain, const char *name) {
    char *id = nullptr;
    AUTH_setLdapNameEx(name, domain, &id);
    return taken(id);
}

Parts split(const char *id) {
    char *domain = nullptr, *name = nullptr;
    AUTH_getLdapNameEx(id, &name, &domain);
    return {taken(domain), taken(name)};
}

// The separator is /: and a slash inside a part is doubled, so the two cannot be confused. From a/
// and /b come a//, /: and //b, joined to a///://b; read in pairs from the left, this gives the
// same parts again.
TEST(AuthIds, JoinADomainAndAName) {
    const struct {
        const char *domain, *name, *id;
    } ids[] = {
        {"corp", "jdoe", "corp/:jdoe"},       {nullptr, "jdoe", "jdoe"},       {"", "jdoe", "jdoe"},
        {"dom/x", "usr/y", "dom//x/:usr//y"}, {"corp", "a/:b", "corp/:a//:b"}, {"a/", "/b", "a///://b"},
    };
    for (const auto &row : ids) {
        EXPECT_EQ(join(row.domain, row.name), row.id);
        EXPECT_EQ(split(row.id), (Parts{row.domain && *row.domain ? row.domain : none, row.name}));
    }
    EXPECT_EQ(join("corp", ""), none);
    EXPECT_EQ(join(nullptr, nullptr), none);
    // The domain takes 4 characters, the separator 2 and the name 1017, which makes 1023, the
    // longest id allowed. One more n gives no id at all, not a shortened one.
    EXPECT_EQ(join("corp", std::string(1017, 'n').c_str()).size(), 1023u);
    EXPECT_EQ(join("corp", std::string(1018, 'n').c_str()), none);
    AUTH_setLdapNameEx("jdoe", nullptr, nullptr);
}

// The first separator divides, so a/:b/:e gives a and b/:e, and a lone slash stays as it is. With
// nothing behind the separator, corp is read as a name without a domain; with nothing before it,
// neither part is read.
TEST(AuthIds, AreReadBackWhateverTheyHold) {
    const struct {
        const char *id;
        Parts parts;
    } ids[] = {
        {"a//:b", {none, "a/:b"}}, {"a/:b/:e", {"a", "b/:e"}}, {"a/b", {none, "a/b"}},  {"corp/:", {none, "corp"}},
        {"/:jdoe", {none, none}},  {"", {none, none}},         {nullptr, {none, none}},
    };
    for (const auto &row : ids) EXPECT_EQ(split(row.id), row.parts) << (row.id ? row.id : none);
    EXPECT_EQ(split(std::string(1023, 'n').c_str()).name.size(), 1023u);
    EXPECT_EQ(split(std::string(1024, 'n').c_str()), (Parts{none, none})) << "longer than an id can be";
}

// A domain turns a user into an LDAP account, an empty one does not. For a scope the attribute
// decides, and its case matters: ldap is accepted, LDAP refused.
TEST(AuthIds, DependOnTheKindOfTheAccount) {
    // Arrays rather than literals, since the attribute lists take pointers to char that is not
    // const.
    char type_key[] = "AuthenticationType", ldap[] = "ldap", upper[] = "LDAP";
    char *keys[] = {type_key, type_key};
    const struct {
        const char *id, *domain;
        TanvoroAuthType type;
        std::vector<char *> kinds; // the values of the attributes that tell it
        TanvoroResult result;
        const char *auth_id;
        TanvoroAuthType auth_type;
    } logins[] = {
        {"jdoe", nullptr, TANVORO_AUTH_TYPE_USER, {}, TANVORO_RESULT_OK, "jdoe", TANVORO_AUTH_TYPE_USER},
        {"jdoe", "corp", TANVORO_AUTH_TYPE_USER, {}, TANVORO_RESULT_OK, "corp/:jdoe", TANVORO_AUTH_TYPE_LDAP},
        {"jdoe", "", TANVORO_AUTH_TYPE_GROUP, {}, TANVORO_RESULT_OK, "jdoe", TANVORO_AUTH_TYPE_GROUP},
        {"jdoe", nullptr, TANVORO_AUTH_TYPE_SCOPE, {ldap}, TANVORO_RESULT_OK, "jdoe", TANVORO_AUTH_TYPE_LDAP},
        {"jdoe",
         nullptr,
         TANVORO_AUTH_TYPE_SCOPE,
         {upper},
         TANVORO_RESULT_BAD_PARAM,
         none,
         TANVORO_AUTH_TYPE_SCOPE},
        {"jdoe",
         nullptr,
         TANVORO_AUTH_TYPE_NONE,
         {ldap, nullptr},
         TANVORO_RESULT_BAD_PARAM,
         none,
         TANVORO_AUTH_TYPE_NONE},
        {"jdoe", "corp", TANVORO_AUTH_TYPE_RIGHT, {}, TANVORO_RESULT_BAD_PARAM, none, TANVORO_AUTH_TYPE_LDAP},
        {"", "corp", TANVORO_AUTH_TYPE_USER, {}, TANVORO_RESULT_BAD_PARAM, none, -1},
    };
    for (const auto &row : logins) {
        SCOPED_TRACE(testing::Message() << (row.domain ? row.domain : none) << " " << row.id << " " << row.type);
        TanvoroAttributes attributes{keys, const_cast<char **>(row.kinds.data()), nullptr, nullptr,
                                     static_cast<int32_t>(row.kinds.size())};
        char *id = nullptr;
        // Starts at -1 to show whether the call wrote a type: an empty name leaves it alone, while
        // a right with a domain fails but still reports LDAP.
        TanvoroAuthType type = -1;
        EXPECT_EQ(AUTH_getAuthID(row.id, row.domain, row.type, &attributes, &id, &type, nullptr), row.result);
        EXPECT_EQ(taken(id), row.auth_id);
        EXPECT_EQ(type, row.auth_type);
    }
    EXPECT_EQ(AUTH_getAuthID("jdoe", nullptr, TANVORO_AUTH_TYPE_USER, nullptr, nullptr, nullptr, nullptr),
              TANVORO_RESULT_BAD_PARAM);
}

TEST(AuthIds, AreWrittenAsTheServerWritesItsDomain) {
    Server server;
    Connection connection(server);
    // The caller's domain is corp in each row. The server's CORP replaces it, an empty answer
    // drops it and leaves a plain user, and a server that does not know the procedure leaves it as
    // given.
    const struct {
        ScriptedAnswer answer;
        const char *id;
        TanvoroAuthType type;
    } servers[] = {
        {{.serve = outputs("server_domain", "CORP")}, "CORP/:jdoe", TANVORO_AUTH_TYPE_LDAP},
        {{.serve = outputs("server_domain", "")}, "jdoe", TANVORO_AUTH_TYPE_USER},
        {{.unknown = true}, "corp/:jdoe", TANVORO_AUTH_TYPE_LDAP},
    };
    for (const auto &row : servers) {
        SCOPED_TRACE(row.id);
        server.answer("AUTH_resolveLdapDomain", row.answer);
        char *id = nullptr, *name = nullptr, *other = nullptr;
        TanvoroAuthType type = -1;
        EXPECT_EQ(
            AUTH_getAuthIDEx(connection, "jdoe", "corp", TANVORO_AUTH_TYPE_USER, nullptr, &id, &type, nullptr),
            TANVORO_RESULT_OK);
        EXPECT_EQ(taken(id), row.id);
        EXPECT_EQ(type, row.type);
        EXPECT_EQ(AUTH_setLdapName(connection, "jdoe", "corp", &name, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(taken(name), row.id);
        // This call keeps the caller's spelling, even where the server answers CORP or an empty
        // domain.
        EXPECT_EQ(AUTH_getAuthIDAndType(connection, "jdoe", "corp", TANVORO_AUTH_TYPE_USER, nullptr, &other,
                                        nullptr, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(taken(other), "corp/:jdoe");
    }
    // Without the server's spelling, the id could be that of somebody else.
    const std::pair<ScriptedAnswer, TanvoroResult> unheard[] = {
        {{.result = TANVORO_RESULT_OUT_OF_MEMORY}, TANVORO_RESULT_OUT_OF_MEMORY},
        {{.result = TANVORO_RESULT_TIMEOUT}, TANVORO_RESULT_TIMEOUT},
        {{.reply = "garbled"}, TANVORO_RESULT_PROTOCOL_ERROR},
        {{.cut_before = true}, TANVORO_RESULT_CONNECTION_FAILED},
    };
    for (const auto &[answer, result] : unheard) {
        Connection caller(server), other(server); // the last answer cuts it
        server.answer("AUTH_resolveLdapDomain", answer);
        char *id = nullptr, *name = nullptr;
        EXPECT_EQ(AUTH_setLdapName(caller, "jdoe", "corp", &name, nullptr), result);
        EXPECT_EQ(AUTH_getAuthIDEx(other, "jdoe", "corp", TANVORO_AUTH_TYPE_USER, nullptr, &id, nullptr, nullptr),
                  result);
        EXPECT_EQ(taken(name) + taken(id), std::string(none) + none);
    }
    char *name = nullptr;
    // With no connection there is no server to ask, so the domain is used as given and the call
    // succeeds.
    EXPECT_EQ(AUTH_setLdapName(nullptr, "jdoe", "corp", &name, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(name), "corp/:jdoe");
}

TEST(AuthIds, AreMadeAndReadInLists) {
    const char *names[] = {"anna", "", "kim"}, *domains[] = {"corp", nullptr, "eu"};
    char **ids = nullptr, **read_names = nullptr, **read_domains = nullptr;
    int32_t count = 3;
    // The empty name at index 1 ends the work: anna before it is made, kim behind it is not. The
    // list is handed over all the same, with null in the places that were not filled.
    EXPECT_EQ(AUTH_setLdapNames(nullptr, names, domains, &ids, &count, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_STREQ(ids[0], "corp/:anna");
    EXPECT_EQ(ids[1], nullptr);
    EXPECT_EQ(ids[2], nullptr) << "made behind a failure";
    // Reading stops in the same way at the null id in the second place and keeps the pair read
    // before it.
    EXPECT_EQ(AUTH_getLdapNames(nullptr, ids, &read_names, &read_domains, &count, nullptr),
              TANVORO_RESULT_BAD_PARAM);
    EXPECT_STREQ(read_names[0], "anna");
    EXPECT_STREQ(read_domains[0], "corp");
    EXPECT_EQ(read_names[2], nullptr);
    // The lists belong to the caller even though both calls failed. They are freed with the full
    // count of 3, null entries included.
    for (char **list : {ids, read_names, read_domains}) freeStringList(list, count);

    char **untouched = nullptr;
    count = 0;
    // A count of zero is refused before a list is made, so there is nothing to free.
    EXPECT_EQ(AUTH_setLdapNames(nullptr, names, domains, &untouched, &count, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(untouched, nullptr);
}

TEST(AuthCounts, ThatFailAreTheResultToo) {
    Server server;
    Connection connection(server);
    Session session(connection, AUTH_openSession, AUTH_closeSession);
    for (const char *procedure : {"AUTH_getNumUsers", "AUTH_getNumClasses"}) {
        SCOPED_TRACE(procedure);
        const bool users = std::string_view(procedure) == "AUTH_getNumUsers";
        const auto count = [&](int32_t *number) {
            return users ? AUTH_getNumUsers(session, number, nullptr)
                         : AUTH_getNumClasses(connection, number, nullptr);
        };
        // The procedure's result carries the count and the error in one number: 12 means success
        // and 12 items, -2 is the error itself. The number is written in both cases, and a null
        // place for it changes nothing in the result.
        for (const int32_t answer : {12, -2}) {
            const TanvoroResult result = answer < 0 ? answer : TANVORO_RESULT_OK;
            server.answer(procedure, {.result = answer});
            int32_t number = 0;
            EXPECT_EQ(count(&number), result);
            EXPECT_EQ(number, answer);
            EXPECT_EQ(count(nullptr), result);
        }
    }
}

} // namespace
