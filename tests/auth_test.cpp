// Users and access against the print server: who may do what, the password rules, the events, and that no password
// shows anywhere.
#include "kit.h"
#include "platform/attribute_list.h"
#include "platform/trace.h"
#include "tables/auth.h"

#include <array>

using namespace tanvoro;

namespace {

using Names = std::vector<std::string>;

// Takes over the list: the texts are copied first, as freeing it ends the life of the entries. A
// null list with a count of zero gives no names.
Names take(char **list, int32_t count) {
    const Names names(list, list + count);
    freeStringList(list, count);
    return names;
}

/// Buffers for names, as programs pass them.
struct NameBuffers {
    std::array<std::array<char, TANVORO_USER_TEXT_MAX>, 4> buffers{};
    // These point into the object's own buffers, so a copy of a NameBuffers would still point into
    // the one it was copied from. The buffers have to be declared first.
    std::array<char *, 4> places{buffers[0].data(), buffers[1].data(), buffers[2].data(), buffers[3].data()};
    int32_t count = 4;

    // Relies on count, which goes into a call as the room for names and comes back as how many
    // were filled; it must not be above 4.
    Names names() const { return {places.begin(), places.begin() + count}; }
};

class AuthTest : public testing::Test {
protected:
    // The session used here is declared further down, but members are complete before the body of
    // the constructor runs.
    AuthTest() {
        for (const auto &[name, password] : {std::pair("anna", "first secret"), std::pair("kim", "second secret")})
            EXPECT_EQ(AUTH_createUser(session, name, password, nullptr), TANVORO_RESULT_OK);
    }

    // Gives copies, so callers have nothing to free. A failed call is noted with EXPECT, since
    // ASSERT cannot be used in a function that returns a value, and then an empty list comes back.
    Names list(const char *mask, TanvoroAuthType type, const char *container = nullptr,
               TanvoroAuthType container_type = TANVORO_AUTH_TYPE_NONE) {
        char **names = nullptr;
        int32_t count = 0;
        EXPECT_EQ(AUTH_list(session, mask, type, container, container_type, &names, &count, nullptr),
                  TANVORO_RESULT_OK);
        return take(names, count);
    }

    // The order counts: the connection needs the server and the session needs the connection.
    // Destruction runs the other way round, so the session goes first.
    Server server;
    Connection connection{server};
    Session session{connection, AUTH_openSession, AUTH_closeSession};
};

TEST_F(AuthTest, UsersLogInWithTheirPasswords) {
    NameBuffers users;
    int32_t count = 0;
    ASSERT_EQ(AUTH_getUserList(session, users.places.data(), &users.count, nullptr), TANVORO_RESULT_OK);
    // The server has guest from the start; the fixture adds just the other two.
    EXPECT_EQ(users.names(), (Names{"anna", "guest", "kim"}));
    EXPECT_EQ(AUTH_getNumUsers(session, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(count, 3);

    EXPECT_EQ(AUTH_setPassword(session, "anna", "third secret", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_verifyPassword(connection, "anna", "first secret", nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(AUTH_setPassword(session, "boris", "", nullptr), TANVORO_RESULT_AUTH_ITEM_NOT_FOUND);
    EXPECT_EQ(AUTH_createUser(session, "anna", "", nullptr), TANVORO_RESULT_AUTH_ITEM_EXISTS);
    const char *names[] = {"anna", "guest", "boris"};
    uint8_t needed[3] = {};
    count = 3;
    ASSERT_EQ(AUTH_needPassword(connection, names, needed, &count, nullptr), TANVORO_RESULT_OK);
    // The unknown boris is reported as needing a password, just like anna, so the answer does not
    // tell that there is no such user. Only guest gets 0.
    EXPECT_EQ((std::vector<int>(needed, needed + count)), (std::vector{1, 0, 1}));

    char *password = nullptr;
    // A password is given out to its own user alone: this connection is refused, anna's gets her
    // own password, and anna is refused that of kim.
    EXPECT_EQ(AUTH_getPassword(connection, "anna", &password, nullptr), TANVORO_RESULT_ACCESS_DENIED);
    Connection anna(server, "anna", "third secret");
    ASSERT_EQ(AUTH_getPassword(anna, "anna", &password, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(password), "third secret");
    EXPECT_EQ(AUTH_getPassword(anna, "kim", &password, nullptr), TANVORO_RESULT_ACCESS_DENIED);

    // An item that is a user has no password yet, so nobody can log in as that user.
    EXPECT_EQ(AUTH_create(session, "dora", TANVORO_AUTH_TYPE_USER, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_verifyPassword(connection, "dora", "", nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(AUTH_deleteUser(session, "anna", nullptr), TANVORO_RESULT_OK);
    // For a deleted user the answer is a denial, not that the item was not found.
    EXPECT_EQ(AUTH_validateUser(connection, "anna", nullptr), TANVORO_RESULT_ACCESS_DENIED);
}

TEST_F(AuthTest, UsersHaveTheRightsOfTheirGroups) {
    constexpr auto group = TANVORO_AUTH_TYPE_GROUP, user = TANVORO_AUTH_TYPE_USER, right = TANVORO_AUTH_TYPE_RIGHT;
    EXPECT_EQ(AUTH_create(session, "operators", group, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_create(session, "x", TANVORO_AUTH_TYPE_MAX, nullptr), TANVORO_RESULT_AUTH_INVALID_TYPE);
    AttributeList attributes;
    attributes.add("scope", "queue");
    // One call makes the right and puts it into the group, so neither name has to exist before.
    for (const char *name : {"print", "delete"})
        EXPECT_EQ(
            AUTH_addAndCreateWithAttributes(session, "operators", group, name, right, attributes.get(), nullptr),
            TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_add(session, "operators", group, "anna", user, nullptr), TANVORO_RESULT_OK);
    // Without a type to select by, users and rights come in one list ordered by name.
    EXPECT_EQ(list("*", TANVORO_AUTH_TYPE_NONE, "operators", group), (Names{"anna", "delete", "print"}));

    const auto rights = [&](const char *name) {
        char **names = nullptr;
        int32_t count = 0;
        EXPECT_EQ(AUTH_getUserRights(session, name, &names, &count, nullptr), TANVORO_RESULT_OK);
        return take(names, count);
    };
    EXPECT_EQ(rights("anna"), (Names{"delete", "print"}));
    EXPECT_EQ(rights("kim"), Names());
    server.accounts.items.add_application("console", "key");
    // Passing takes two things at once, the application's key and a user with the print right.
    // Anna with a wrong key fails, and so does kim with the proper key.
    const auto check = [&](const char *name, const char *key) {
        return AUTH_checkApplicationRights(connection, name, "console", key, "print", nullptr);
    };
    EXPECT_EQ(check("anna", "key"), TANVORO_RESULT_OK);
    EXPECT_EQ(check("anna", "other"), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(check("kim", "key"), TANVORO_RESULT_ACCESS_DENIED);

    const char *replacements[] = {"print", "kim"};
    const TanvoroAuthType types[] = {right, user};
    // Replacing swaps the whole content of the group. Anna and delete are gone because they are
    // not in the new list, so kim now has print and anna has no rights.
    EXPECT_EQ(
        AUTH_replace(session, "operators", group, replacements, const_cast<TanvoroAuthType *>(types), 2, nullptr),
        TANVORO_RESULT_OK);
    EXPECT_EQ(rights("kim"), Names{"print"});
    EXPECT_EQ(rights("anna"), Names());
    // Clearing by type takes out the rights and leaves the user, which is why kim can still be
    // removed once and is missing the second time.
    EXPECT_EQ(AUTH_clear(session, "operators", group, right, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_remove(session, "operators", group, "kim", user, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_remove(session, "operators", group, "kim", user, nullptr), TANVORO_RESULT_AUTH_ITEM_NOT_FOUND);
    EXPECT_EQ(list(nullptr, TANVORO_AUTH_TYPE_NONE, "operators", group), Names());
}

TEST_F(AuthTest, ItemsAreFoundByTheirAttributes) {
    AttributeList north, south;
    north.add("site", "north");
    south.add("site", "south");
    const char *names[] = {"ann", "anton", "berta"};
    const TanvoroAuthType types[] = {TANVORO_AUTH_TYPE_LDAP, TANVORO_AUTH_TYPE_LDAP, TANVORO_AUTH_TYPE_LDAP};
    TanvoroAttributes *attributes[] = {north.get(), south.get(), north.get()};
    EXPECT_EQ(AUTH_create(session, "staff", TANVORO_AUTH_TYPE_GROUP, nullptr), TANVORO_RESULT_OK);
    // The three arrays run in parallel: ann and berta get the northern attributes, anton the
    // southern ones.
    ASSERT_EQ(AUTH_replaceAndCreateWithAttributes(session, "staff", TANVORO_AUTH_TYPE_GROUP, names,
                                                  const_cast<TanvoroAuthType *>(types), attributes, 3, nullptr),
              TANVORO_RESULT_OK);

    char **found = nullptr;
    TanvoroAuthType *found_types = nullptr;
    TanvoroAuthFlag *flags = nullptr;
    TanvoroAttributes **found_attributes = nullptr;
    int32_t count = 0;
    // Each condition drops somebody: the mask an* leaves ann and anton, and the site north then
    // leaves ann. Berta has the site but not the name.
    ASSERT_EQ(AUTH_listWithSelectedAttributes(session, "an*", TANVORO_AUTH_TYPE_LDAP, north.get(), "staff",
                                              TANVORO_AUTH_TYPE_GROUP, nullptr, &found, &found_types, &flags,
                                              &found_attributes, &count, nullptr),
              TANVORO_RESULT_OK);
    // Stops the test here if the count is wrong, because the lines below read the first entry of
    // each array.
    ASSERT_EQ(count, 1);
    EXPECT_EQ(take(found, count), Names{"ann"});
    EXPECT_EQ(found_types[0], TANVORO_AUTH_TYPE_LDAP);
    EXPECT_EQ(flags[0], TANVORO_AUTH_FLAG_OPEN);
    EXPECT_STREQ(find_value(found_attributes[0], "site"), "north");
    // The attributes are released through the array's entry, so this has to come before the array
    // itself is freed.
    freeTanvoroAttributes(found_attributes[0]);
    for (void *array :
         {static_cast<void *>(found_types), static_cast<void *>(flags), static_cast<void *>(found_attributes)})
        tanvoro_free(array);

    // The query takes its condition as text, key and value joined by an equals sign. It answers by
    // result alone: berta is in the north, so asking for the south finds nothing.
    EXPECT_EQ(AUTH_query(session, "b*", TANVORO_AUTH_TYPE_LDAP, "site=north", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_query(session, "b*", TANVORO_AUTH_TYPE_LDAP, "site=south", nullptr),
              TANVORO_RESULT_AUTH_ITEM_NOT_FOUND);
}

TEST_F(AuthTest, ClassesAreGrantedByDevice) {
    for (const char *name : {"draft", "photo"})
        EXPECT_EQ(AUTH_createClass(session, name, "short", "long", nullptr), TANVORO_RESULT_OK);
    // As long as a whole name buffer, which leaves no room for the closing null character. The
    // class is refused, so draft and photo stay the only two.
    const std::string endless(TANVORO_USER_TEXT_MAX, 'x');
    EXPECT_EQ(AUTH_createClass(session, "more", endless.c_str(), "", nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(AUTH_setAccessByName(session, 1, "photo", "anna", true, nullptr), TANVORO_RESULT_OK);
    // Class indexes start at 0: draft is 0 and photo 1, so 2 is just past the end.
    EXPECT_EQ(AUTH_setAccessByIndex(session, 1, 2, "anna", true, nullptr), TANVORO_RESULT_AUTH_ITEM_NOT_FOUND);

    // Filled with 9, which is no valid answer, so that a 0 can only come from the call.
    uint8_t allowed[2] = {9, 9};
    int32_t count = 2;
    EXPECT_EQ(AUTH_checkAccessAll(session, 1, "anna", allowed, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ((std::vector<int>(allowed, allowed + count)), (std::vector{0, 1}));
    EXPECT_EQ(AUTH_checkAccessByIndex(session, 0, 1, "anna", allowed, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(allowed[0], 0) << "another device";
    NameBuffers users, classes, descriptions, more;
    EXPECT_EQ(AUTH_getUserListByClass(session, 1, "photo", users.places.data(), &users.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(users.names(), Names{"anna"});
    // The count limits all three arrays together. With room for one, the call fills in draft and
    // succeeds, and does not report that photo was left out.
    classes.count = 1; // less than there are
    EXPECT_EQ(AUTH_getClassInfoAll(connection, classes.places.data(), descriptions.places.data(),
                                   more.places.data(), &classes.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(classes.names(), Names{"draft"});

    // Who gets the name of a deleted user gets nothing else.
    EXPECT_EQ(AUTH_deleteUser(session, "anna", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_createUser(session, "anna", "", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_checkAccessByName(session, 1, "photo", "anna", allowed, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(allowed[0], 0);
}

// ---- Passwords

TEST(Passwords, AreRatedByTheirCharacters) {
    // The character is a string because it can take several bytes in UTF-8.
    const auto repeated = [](const std::string &character, int times) {
        std::string text;
        while (times-- > 0) text += character;
        return text;
    };
    constexpr TanvoroResult length = TANVORO_RESULT_AUTH_PWD_LIMIT_FAIL;
    constexpr TanvoroResult repetitive = TANVORO_RESULT_AUTH_PWD_REPETITIVE_FAIL;
    const struct {
        std::string password;
        TanvoroResult result;
    } passwords[] = {
        {"", length},
        {"abcdefg", length},
        {"abcdefgh", TANVORO_RESULT_OK},
        {"abcdefghijklmno", TANVORO_RESULT_OK},
        {"abcdefghijklmnop", length},
        {repeated("a", 8), repetitive},
        {repeated("a", 15), repetitive},
        {repeated("a", 16), length},
        {"b" + repeated("a", 7), TANVORO_RESULT_OK},
        {repeated("a", 7) + "b", TANVORO_RESULT_OK},
        {repeated("\u00e4", 7), length},
        {repeated("\u00e4", 8), repetitive},
        {repeated("\u00e4", 8) + "\xc3", TANVORO_RESULT_OK}, // cut off
        {repeated("\U0001f600", 15), repetitive},
        {repeated("\x80x", 8), repetitive}, // a first byte, though of no UTF-8
    };
    for (const auto &row : passwords)
        EXPECT_EQ(AUTH_analyzePassword(row.password.c_str()), row.result) << row.password;
    // Null has a result of its own, unlike the empty password, which is merely too short.
    EXPECT_EQ(AUTH_analyzePassword(nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
}

TEST_F(AuthTest, AServerWithoutRulesTakesEveryPassword) {
    EXPECT_EQ(AUTH_analyzePasswordEx(connection, "short", nullptr), TANVORO_RESULT_AUTH_PWD_LIMIT_FAIL);
    EXPECT_EQ(AUTH_analyzePasswordEx(nullptr, "short", nullptr), TANVORO_RESULT_INVALID_HANDLE);
    // A server that does not know the procedure has no rules, so even the password refused above
    // passes.
    server.answer("AUTH_analyzePasswordEx", {.unknown = true});
    EXPECT_EQ(AUTH_analyzePasswordEx(connection, "short", nullptr), TANVORO_RESULT_OK);
    // An empty reply is not the same as having no rules: it is an error, and the password is not
    // accepted.
    server.answer("AUTH_analyzePasswordEx", {.reply = ""});
    EXPECT_EQ(AUTH_analyzePasswordEx(connection, "short", nullptr), TANVORO_RESULT_PROTOCOL_ERROR);
}

TEST_F(AuthTest, NoPasswordShows) {
    const LocalFolder folder;
    // Its 13 characters are within the limits and differ, so both checks of the rules below accept
    // it.
    const std::string secret = "a Secret of 1";
    // Tracing starts before the connection is made, so the trace covers it from its first call.
    // The connection and session below hide those of the fixture.
    trpc_tanvoro_global_set_dumpfile(folder.path("trace").c_str());
    Connection connection(server);
    Session session(connection, AUTH_openSession, AUTH_closeSession);
    // Leaves out the calls that opened the connection and session, so the check at the end judges
    // those from AUTH_createUser on.
    server.forget();
    char *password = nullptr;
    EXPECT_EQ(AUTH_createUser(session, "dora", secret.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_setPassword(session, "dora", secret.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_verifyPassword(connection, "dora", secret.c_str(), nullptr), TANVORO_RESULT_OK);
    // This connection names no user, but it has just verified dora's password and may therefore
    // read it. Where that check failed, in the first test, the same request is denied.
    EXPECT_EQ(AUTH_getPassword(connection, "dora", &password, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(password), secret);
    EXPECT_EQ(AUTH_analyzePassword(secret.c_str()), TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_analyzePasswordEx(connection, secret.c_str(), nullptr), TANVORO_RESULT_OK);
    // Ends the dump before the file is read.
    trpc_tanvoro_global_set_dumpfile(nullptr);

    const std::string trace = contents(folder.path("trace"));
    // Shows that calls were traced at all; with an empty file, the search for the secret would
    // succeed without proving anything.
    EXPECT_NE(trace.find("AUTH_analyzePasswordEx"), std::string::npos);
    EXPECT_EQ(trace.find(secret), std::string::npos);
    EXPECT_NE(trace.find("tanvoro_free("), std::string::npos) << "the copy that the rules work on";
    for (const ReceivedCall &call : server.received()) EXPECT_TRUE(call.sealed) << call.name;
}

// ---- Events

std::string text_of(const TanvoroAuthEvent &event) {
    // Writes a missing name as a dash and missing attributes as a dash at the end. Attributes that
    // exist but are empty add nothing, so 3 1 b and 2 1 kim - tell the two cases apart.
    std::string text = std::to_string(event.event_type) + " " + std::to_string(event.auth_type) + " " +
                       (event.item_name ? event.item_name : "-");
    if (!event.attributes) return text + " -";
    for (const Attribute &entry : entries(event.attributes))
        text += " " + std::string(entry.key) + "=" + entry.value;
    return text;
}

TEST_F(AuthTest, EventsTellWhatChanges) {
    std::vector<std::string> events;
    Follower<TanvoroAuthEvent> follower([&](const TanvoroAuthEvent &event) {
        // The subscription is made with the session, yet the event names the connection.
        EXPECT_TRUE(event.server_handle == connection);
        events.push_back(text_of(event));
    });
    follower.follow(AUTH_getEventsEx, session);
    // Without this wait, the first change could happen before the server knows of the
    // subscription, and its event would be missed.
    ASSERT_TRUE(server.wait_for_interest(message_access));
    AttributeList attributes;
    attributes.add("site", "north");
    EXPECT_EQ(AUTH_create(session, "staff", TANVORO_AUTH_TYPE_GROUP, nullptr), TANVORO_RESULT_OK);
    // Lets the event of the creation arrive while the group still has no attributes; its expected
    // text shows none.
    follower.take(1);
    EXPECT_EQ(AUTH_setAttributes(session, "staff", TANVORO_AUTH_TYPE_GROUP, attributes.get(), nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(AUTH_add(session, "staff", TANVORO_AUTH_TYPE_GROUP, "anna", TANVORO_AUTH_TYPE_USER, nullptr),
              TANVORO_RESULT_OK);
    // The event of a change asks the server for the attributes, so it has to be through before the
    // group is deleted. Otherwise it would end in a dash instead of site=north.
    follower.take(2);
    EXPECT_EQ(AUTH_delete(session, "staff", TANVORO_AUTH_TYPE_GROUP, nullptr), TANVORO_RESULT_OK);
    follower.take(1);
    EXPECT_EQ(events, (std::vector<std::string>{"0 2 staff", "1 2 staff site=north",
                                                "3 2 staff item type=1 item name=anna", "2 2 staff -"}));
    // The ticket counts the events delivered, one for each text above. Being canceled is the
    // normal end of a subscription.
    EXPECT_EQ(follower.ticket.count(), 4);
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
}

TEST_F(AuthTest, MessagesBecomeEvents) {
    using namespace std::string_literals;
    // The second argument of the message becomes the event type and the third the type of the
    // account, here 1 for a user.
    const auto message = [](int32_t type, std::string data) {
        return Message{.code = message_access, .arg2 = type, .arg3 = 1, .data = std::move(data)};
    };
    // Types 1 and 2 carry a name that ends at the first null character. Types 3 and 4 carry texts
    // that each end in one: the second is the item, the rest are pairs of key and value, with
    // later pairs coming first. In a, b, c, d, e, f without a last null character, f is not
    // complete, so e is dropped with it and c=d stays. Fewer than two complete texts give neither
    // name nor attributes, and types 5 and -1 give no event.
    const struct {
        Message message;
        std::string event; // empty: none
    } cases[] = {
        {message(1, "nobody"), "1 1 nobody -"}, // whose attributes cannot be read
        {message(2, "kim\0more"s), "2 1 kim -"},
        {message(2, ""), "2 1  -"},
        {message(5, "kim"), ""},
        {message(-1, "kim"), ""},
        {message(3, ""), "3 1 - -"},
        {message(3, "a\0b\0"s), "3 1 b"},
        {message(4, "a\0b\0c\0d\0e\0f\0"s), "4 1 b e=f c=d"},
        {message(4, "a\0b\0c\0d\0e\0f"s), "4 1 b c=d"},
        {message(4, "a\0b\0c\0"s), "4 1 b"},
        {message(4, "a"), "4 1 - -"},
    };
    std::vector<std::string> events, expected;
    Follower<TanvoroAuthEvent> follower([&](const TanvoroAuthEvent &event) {
        // The pairs from a message form a flat list, without attributes nested in it.
        EXPECT_TRUE(!event.attributes || !event.attributes->subattributes);
        events.push_back(text_of(event));
    });
    follower.follow(AUTH_getEventsEx, session);
    ASSERT_TRUE(server.wait_for_interest(message_access));
    for (const auto &row : cases) {
        server.broadcast(row.message);
        if (!row.event.empty()) expected.push_back(row.event);
    }
    follower.take(expected.size());
    // The lists are compared after the end and as a whole, so an event too many or out of order
    // fails the test as well.
    follower.end();
    EXPECT_EQ(events, expected);
}

TEST_F(AuthTest, ASubscriptionEndsWhileItsServerIsSilent) {
    // An event of type 1 needs this call to fetch the attributes, so with no answer its delivery
    // hangs in the middle.
    server.answer("AUTH_getAttributes", {.silent = true});
    Follower<TanvoroAuthEvent> follower;
    follower.follow(AUTH_getEventsEx, session);
    ASSERT_TRUE(server.wait_for_interest(message_access));
    server.broadcast({.code = message_access, .arg2 = 1, .arg3 = 1, .data = "anna"});
    // Makes sure that the event is already waiting for the server, so that the cancel below has to
    // break off a call under way and not just an idle subscription.
    ASSERT_TRUE(server.wait_for_calls("AUTH_getAttributes"));
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
}

} // namespace
