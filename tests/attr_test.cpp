// Attributes against the print server: reading and changing them, the records that carry them, defaults that the
// library translates, and events.
#include "kit.h"
#include "platform/attribute_list.h"
#include "print_server/attr.h"
#include "sample_values.h"

using namespace tanvoro;

namespace {

/// A list that a function returned, and its release.
struct Texts {
    // The list and its count belong together, because the release needs both. When a library call
    // returns one count for two lists, the count has to be copied into the second object by hand,
    // as `KeysAreListedByScope` does.
    char **texts = nullptr;
    int32_t count = 0;
    ~Texts() { freeStringList(texts, count); }
    // Copies the strings, so the result stays valid after the list is released. An untouched
    // object is a null pointer with count 0, which gives an empty vector.
    std::vector<std::string> all() const { return {texts, texts + count}; }
};
using Words = std::vector<std::string>;

/// The content of a record, for comparisons.
template <class T>
std::string content(const T *record) {
    // Encoding follows the pointers of a record, so two records with equal texts at different
    // addresses give equal bytes. The result is a string of its own and can outlive the record,
    // which lets tests take it before they free the source.
    Buffer bytes;
    encode_record(bytes, record_of<T>(), record);
    return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

// The fixture gives each test its own server with one connection and one open session. Most tests
// use `attributes` only to prepare the server's side and make their changes through the library.
class AttributesTest : public testing::Test {
protected:
    // A failing read is reported with its key, since several tests call this in a loop.
    std::string default_of(const char *key) {
        char *text = nullptr;
        EXPECT_EQ(ATTR_getDefault(session, 0, key, &text, nullptr), TANVORO_RESULT_OK) << key;
        return taken(text);
    }

    // The order of these members matters. Each one is built from those above it, and destruction
    // runs backwards: the session is closed first, then the connection ends, and the server goes
    // last.
    Server server;
    Attributes &attributes = server.add<Attributes>();
    Connection connection{server};
    Session session{connection, ATTR_openSession, ATTR_closeSession};
};

TEST_F(AttributesTest, SessionsAreOpenedWithTheCredentialsOfTheHandle) {
    // The handle starts with an impossible id and no server, so the checks below show that opening
    // filled in both fields.
    TanvoroSessionHandle second = {-1, nullptr};
    EXPECT_EQ(ATTR_openSession(connection, &second, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(second.server_handle == connection);
    EXPECT_NE(second.session_id, session->session_id);
    EXPECT_EQ(ATTR_closeSession(&second, nullptr), TANVORO_RESULT_OK);
    // Closing does not make the handle reusable: a second close of the same session is refused.
    EXPECT_EQ(ATTR_closeSession(&second, nullptr), TANVORO_RESULT_INVALID_HANDLE);

    // Without the account, opening is denied, but the handle still receives its server. A caller
    // can therefore find `server_handle` set in a session that was never opened.
    server.accounts.remove("guest");
    second = {-1, nullptr};
    EXPECT_EQ(ATTR_openSession(connection, &second, nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_TRUE(second.server_handle == connection);
    EXPECT_EQ(ATTR_openSession(connection, nullptr, nullptr), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(ATTR_openSession(nullptr, &second, nullptr), TANVORO_RESULT_INVALID_HANDLE);
}

// ---- Keys and values

TEST_F(AttributesTest, KeysAreListedByScope) {
    Texts scopes, groups, names, scopes_of_keys;
    EXPECT_EQ(ATTR_getScopes(session, 0, &scopes.texts, &scopes.count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(scopes.all(), (Words{"network", "job", "qvzrange", "printer"}));
    EXPECT_EQ(ATTR_getGroups(session, 0, "job", &groups.texts, &groups.count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(groups.all(), (Words{"output", "paper"}));

    TanvoroAttributeType *types = nullptr;
    EXPECT_EQ(ATTR_getAttributeKeys(session, 0, "job", &names.texts, &scopes_of_keys.texts, &types, &names.count,
                                    nullptr),
              TANVORO_RESULT_OK);
    // One count covers names, scopes and types alike. Without this line `scopes_of_keys` would
    // count as empty, both in the comparison below and at its release.
    scopes_of_keys.count = names.count;
    EXPECT_EQ(names.all(), (Words{"copies", "duplex", "media"}));
    // Entry i belongs to key i. A key in several scopes has them in one text, separated by a
    // space.
    EXPECT_EQ(scopes_of_keys.all(), (Words{"job qvzrange", "job printer", "job printer"}));
    ASSERT_TRUE(types);
    EXPECT_EQ(types[0], TANVORO_ATTR_TYPE_INTEGER);
    tanvoro_free(types);

    char *command = nullptr;
    EXPECT_EQ(ATTR_getKeyCommand(session, 0, "media", &command, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(command), "set media");
    EXPECT_EQ(ATTR_getValueCommand(session, 0, "media", "coated", &command, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(command), "set media coated");

    // Each wrong argument has its own error: device 7 does not exist, "jobs" is no scope and
    // "medium" is no key.
    Texts nothing;
    EXPECT_EQ(ATTR_getScopes(session, 7, &nothing.texts, &nothing.count, nullptr), TANVORO_RESULT_BAD_DEVICE_INDEX);
    EXPECT_EQ(ATTR_getGroups(session, 0, "jobs", &nothing.texts, &nothing.count, nullptr),
              TANVORO_RESULT_NO_SUCH_SCOPE);
    EXPECT_EQ(ATTR_getDefault(session, 0, "medium", &command, nullptr), TANVORO_RESULT_KEY_NOT_FOUND);
}

TEST_F(AttributesTest, ValuesCanBeChanged) {
    using Flagged = std::vector<std::pair<std::string, TanvoroAttributeFlag>>;
    // Reads the values back from the server and pairs each with its flag. Both arrays share one
    // count but are released differently: the texts by `Texts`, the flags by `tanvoro_free`.
    const auto values = [&] {
        Texts texts;
        TanvoroAttributeFlag *flags = nullptr;
        EXPECT_EQ(ATTR_getAttributeValues(session, 0, "media", &texts.texts, &flags, &texts.count, nullptr),
                  TANVORO_RESULT_OK);
        Flagged all;
        for (int32_t i = 0; i < texts.count; i++) all.emplace_back(texts.texts[i], flags[i]);
        tanvoro_free(flags);
        return all;
    };
    // Flags are sums of bits: 1 marks the current default and 2 the factory's, so "plain" with 3
    // is both.
    EXPECT_EQ(values(), (Flagged{{"plain", 3}, {"coated", 0}, {"transparency", 0}, {"labels", 4}}));

    const auto record = [](const char *text) {
        return TanvoroValue{const_cast<char *>(text), nullptr, nullptr, 0};
    };
    TanvoroValue silk = record("silk"), wool = record("wool"), plain = record("plain");
    TanvoroValue *both[] = {&silk, &wool};
    const TanvoroAttributeFlag custom[] = {16, 18};
    // The new list replaces the old one, and "plain" with it. "wool" was sent with 18, which is 16
    // for a custom value plus the factory's 2. It therefore becomes the default and comes back as
    // 18 + 1 = 19.
    EXPECT_EQ(ATTR_setTanvoroValuesEx(session, 0, "media", both, custom, 2, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(values(), (Flagged{{"silk", 16}, {"wool", 19}})); // the default was gone: the factory's follows
    // This variant takes no flags, so the 16 and the 18 are lost. The 1 of "wool" remains because
    // it is still the default.
    EXPECT_EQ(ATTR_setTanvoroValues(session, 0, "media", both, 2, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(values(), (Flagged{{"silk", 0}, {"wool", 1}}));

    EXPECT_EQ(ATTR_addTanvoroValue(session, 0, "media", &plain, 2, nullptr), TANVORO_RESULT_OK);
    // Both values are in the list already. The refusal changes nothing: "silk" still has 0 below,
    // not the 16 that came with this call.
    EXPECT_EQ(ATTR_addTanvoroValues(session, 0, "media", both, custom, 2, nullptr), TANVORO_RESULT_ITEM_EXISTS);
    // Editing replaces the flags but leaves the default where it is: "wool" is sent with 8 and is
    // read back as 8 + 1 = 9.
    EXPECT_EQ(ATTR_editTanvoroValue(session, 0, "media", &wool, 8, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(values(), (Flagged{{"silk", 0}, {"wool", 9}, {"plain", 2}}));
    EXPECT_EQ(ATTR_editTanvoroValues(session, 0, "media", both, custom, 2, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_deleteTanvoroValue(session, 0, "media", "silk", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_deleteTanvoroValue(session, 0, "media", "silk", nullptr), TANVORO_RESULT_VALUE_NOT_FOUND);
    EXPECT_EQ(values(), (Flagged{{"wool", 19}, {"plain", 2}}));

    // The order differs from that of the server's list, so flags must be matched by text and not
    // by position. The 1 makes "plain" the default and takes that bit from "wool".
    const char *const texts[] = {"plain", "wool"};
    const TanvoroAttributeFlag flags[] = {1, 0};
    EXPECT_EQ(ATTR_setTanvoroValuesFlag(session, 0, "media", texts, flags, 2, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_setTanvoroValueFlag(session, 0, "media", "wool", 4, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(values(), (Flagged{{"wool", 4}, {"plain", 1}}));
    // A count of 1 deletes just the first text, "plain", which was the default at that moment.
    EXPECT_EQ(ATTR_deleteTanvoroValues(session, 0, "media", texts, 1, nullptr), TANVORO_RESULT_OK);
    const char *const sizes[] = {"small", "wool", "large"};
    // Plain texts carry no flags, and a value that was there before keeps its own: "wool" still
    // has its 4 and, as the default, gets 1 more, which makes 5. `ATTR_setTanvoroValues` above
    // reset them instead.
    EXPECT_EQ(ATTR_setValues(session, 0, "media", sizes, 3, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(values(), (Flagged{{"small", 0}, {"wool", 5}, {"large", 0}}));

    // With the log of calls emptied, the last check shows that a negative count and null arrays
    // are refused in the library, before anything reaches the server.
    server.forget();
    EXPECT_EQ(ATTR_setValues(session, 0, "media", sizes, -1, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(ATTR_setTanvoroValuesEx(session, 0, "media", nullptr, nullptr, 2, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_TRUE(server.received().empty());
}

// ---- Nested records

/// A value with attributes and sub-keys, whose values have attributes again.
RecordOwner<TanvoroValue> nested_value(uint32_t seed) {
    // The same seed has to give the same record, so different seeds are used where the records
    // should differ. All parts come zeroed from the library's own allocator.
    SampleValues values(seed, 3, [](size_t size) { return tanvoro_core_calloc(1, size); });
    return RecordOwner<TanvoroValue>(static_cast<TanvoroValue *>(values.record(record_of<TanvoroValue>())));
}

TEST_F(AttributesTest, NestedRecordsTravelBothWaysWithoutLoss) {
    // `values` owns the records, `records` only points to them, and `sent` keeps their bytes. The
    // pointers stay good while `values` grows, since moving an owner does not move its record.
    std::vector<RecordOwner<TanvoroValue>> values;
    std::vector<TanvoroValue *> records;
    std::vector<std::string> sent;
    for (uint32_t i = 0; i < 3; i++) {
        values.push_back(nested_value(i * 1000));
        records.push_back(values.back().get());
        sent.push_back(content(records.back()));
    }
    // With input snapshots the program may release the records before the call has run.
    EXPECT_EQ(INIT_copyNBInputBuffers(connection, 1), TANVORO_RESULT_OK);
    Ticket ticket;
    const TanvoroAttributeFlag flags[] = {0, 2, 16};
    EXPECT_EQ(ATTR_setTanvoroValuesEx(session, 0, "media", records.data(), flags, 3, ticket), TANVORO_RESULT_OK);
    // From here on the pointers in `records` dangle. Only the bytes in `sent` may be used for
    // comparisons.
    values.clear();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);

    TanvoroKey *key = nullptr, *copy = nullptr;
    char *scopes = nullptr;
    ASSERT_EQ(ATTR_getAttributeKey(session, 0, "media", &key, &scopes, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(scopes), "job printer");
    ASSERT_EQ(key->num_values, 3);
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(content(key->values[i]), sent[i]);
    // The second value was sent with the factory's flag alone. The old default is not among the
    // new values, so this one became the current default as well: 2 turned into 3.
    EXPECT_EQ(key->flags[1], TANVORO_ATTR_FLAG_FACTORY | TANVORO_ATTR_FLAG_CURRENT);

    EXPECT_EQ(ATTR_copyKey(connection, &copy, key, nullptr), TANVORO_RESULT_OK);
    // The bytes are taken before the key is freed and compared with the copy afterwards. A copy
    // that shared a text or an array with its source would fail here.
    const std::string whole = content(key);
    EXPECT_EQ(ATTR_freeKey(connection, key, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(content(copy), whole);

    // The other functions that return such records.
    TanvoroKey **keys = nullptr;
    Texts scopes_of_keys;
    // "duplex" and "media" are the keys with the printer scope, in this order, so "media" is at
    // index 1.
    ASSERT_EQ(ATTR_getAttributeKeysEx(session, 0, "printer", &keys, &scopes_of_keys.texts, &scopes_of_keys.count,
                                      nullptr),
              TANVORO_RESULT_OK);
    ASSERT_EQ(scopes_of_keys.count, 2);
    EXPECT_EQ(content(keys[1]), whole);
    // Each key is released on its own, then the array that held them. Records can be freed without
    // a connection, hence the null handle.
    for (int32_t i = 0; i < 2; i++) ATTR_freeKey(nullptr, keys[i], nullptr);
    tanvoro_free(keys);

    TanvoroValue **all = nullptr, *one = nullptr;
    TanvoroAttributeFlag *all_flags = nullptr, flag = 0;
    int32_t count = 0;
    ASSERT_EQ(ATTR_getAttributeValuesEx(session, 0, "media", &all, &all_flags, &count, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(count, 3);
    // The text of the third value serves as the search word. That value was sent with 16, so its
    // flag comes back as the custom one.
    ASSERT_EQ(ATTR_getTanvoroValue(session, 0, "media", all[2]->value, &one, &flag, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(content(one), sent[2]);
    EXPECT_EQ(flag, TANVORO_ATTR_FLAG_VALUE_CUSTOM);
    // The same order of release as for keys: first the records, and the arrays of pointers and
    // flags at the end.
    for (int32_t i = 0; i < 3; i++) {
        EXPECT_EQ(content(all[i]), sent[i]);
        ATTR_freeValue(nullptr, all[i], nullptr);
    }
    ATTR_freeValue(nullptr, one, nullptr);
    ATTR_freeKey(nullptr, copy, nullptr);
    tanvoro_free(all);
    tanvoro_free(all_flags);
}

TEST(AttributeRecords, CopiesOfOddRecords) {
    // Writable arrays, because the fields of the records are not const. They also give addresses
    // that a real copy must not contain.
    char name[] = "key", text[] = "text";
    TanvoroValue value = {text, nullptr, nullptr, 2}; // a count without its array
    // A null element in the array is allowed. The copy keeps it in its place, so the flags still
    // match their values by index.
    TanvoroValue *values[] = {nullptr, &value};
    TanvoroAttributeFlag flags[] = {2, 1};
    TanvoroKey full = {name, nullptr, TANVORO_ATTR_TYPE_FLOAT, flags, values, 2};
    TanvoroKey empty = {name, nullptr, 0, nullptr, nullptr, 0},
               negative = {nullptr, nullptr, 0, nullptr, nullptr, -4};

    TanvoroKey *copy = nullptr;
    EXPECT_EQ(ATTR_copyKey(nullptr, &copy, &full, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(copy->name, "key");
    EXPECT_EQ(copy->type, TANVORO_ATTR_TYPE_FLOAT);
    EXPECT_EQ(copy->values[0], nullptr);
    EXPECT_EQ(copy->flags[0], 2);
    EXPECT_STREQ(copy->values[1]->value, "text");
    EXPECT_NE(copy->values[1]->value, text);
    // Counts are copied as they are, even where the array is null. Whoever walks through `keys`
    // has to check the pointer and not only `num_keys`, and so does the release below.
    EXPECT_EQ(copy->values[1]->num_keys, 2);
    EXPECT_EQ(copy->values[1]->keys, nullptr);
    EXPECT_EQ(ATTR_freeKey(nullptr, copy, nullptr), TANVORO_RESULT_OK);

    // Neither a count of 0 nor one of -4 leads to arrays in the copy, yet the copy keeps the
    // number itself, so -4 stays -4.
    for (TanvoroKey *source : {&empty, &negative}) {
        EXPECT_EQ(ATTR_copyKey(nullptr, &copy, source, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(copy->num_values, source->num_values);
        EXPECT_EQ(copy->values, nullptr);
        EXPECT_EQ(copy->flags, nullptr);
        EXPECT_EQ(ATTR_freeKey(nullptr, copy, nullptr), TANVORO_RESULT_OK);
    }
    // Who takes the values out says so with the count: they stay, and only they.
    EXPECT_EQ(ATTR_copyKey(nullptr, &copy, &full, nullptr), TANVORO_RESULT_OK);
    // The local name hides the helper `taken` of the kit for the rest of this test. With the count
    // at 0 the release passes over the values, so the array and its one record have to be freed
    // here by hand.
    TanvoroValue **taken = copy->values;
    copy->num_values = 0;
    EXPECT_EQ(ATTR_freeKey(nullptr, copy, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(taken[1]->value, "text");
    ATTR_freeValue(nullptr, taken[1], nullptr);
    tanvoro_free(taken);

    // A null source is no error: the result is set to null. A null destination and the release of
    // null are accepted as well. The functions that duplicate events are stricter and answer such
    // arguments with `TANVORO_RESULT_BAD_PARAM`.
    EXPECT_EQ(ATTR_copyKey(nullptr, &copy, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(copy, nullptr);
    EXPECT_EQ(ATTR_copyKey(nullptr, nullptr, &full, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_freeKey(nullptr, nullptr, nullptr), TANVORO_RESULT_OK);

    // Starts at a real record, so that the check can tell a result set to null from one left
    // alone. It also matters for the release that follows, as `value` lives on the stack.
    TanvoroValue *copied = &value;
    EXPECT_EQ(ATTR_copyValue(nullptr, &copied, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(copied, nullptr);
    EXPECT_EQ(ATTR_freeValue(nullptr, copied, nullptr), TANVORO_RESULT_OK);
}

/// Bytes of a reply.
struct Reply : std::string {
    template <class... Numbers>
    Reply &numbers(Numbers... numbers) {
        // Each number takes four bytes in the byte order of this machine. The braces forbid
        // narrowing, so a wider variable does not compile instead of being cut silently.
        for (const int32_t number : std::initializer_list<int32_t>{numbers...})
            append(reinterpret_cast<const char *>(&number), sizeof number);
        return *this;
    }
    // Single bytes say whether a record follows: 1 for one that is there, 0 for null. Absent texts
    // are written as a length of -1 with `numbers`.
    Reply &byte(char value) {
        push_back(value);
        return *this;
    }
};

/// Keys in values in keys, without an end in sight.
Reply endless_key() {
    // A level takes 18 bytes on the way in and 22 on the way out, so the reply has about 8 MB.
    // Each part of it is well formed. Just the depth is wrong, and a decoder that recursed without
    // a limit could run out of stack.
    constexpr int levels = 200'000;
    Reply inwards, outwards;
    inwards.byte(1).numbers(1, 1).byte(1).numbers(1, 1); // a key with one value, which has one sub-key
    outwards.byte(0).numbers(-1);                        // the value's attributes and text
    outwards.numbers(1, 0, 0).byte(0).numbers(-1);       // the key's flags, type, attributes and name
    Reply reply;
    reply.numbers(TANVORO_RESULT_OK, -1); // no scopes
    for (int i = 0; i < levels; i++) reply += inwards;
    // The innermost value announces a sub-key that is null. This ends the nesting, and the
    // remaining fields follow from the inside out, first those of a value and then those of the
    // key around it.
    reply.byte(0);
    for (int i = 0; i < levels; i++) reply += outwards;
    return reply;
}

TEST_F(AttributesTest, RepliesThatDoNotFitAreRefused) {
    // The result, the number of values, the flags and the values, the arrays with their lengths.
    const std::pair<const char *, Reply> replies[] = {
        {"arrays of unequal length", Reply().numbers(0, 2, 2, 0, 0, 1).byte(0)},
        {"a negative count", Reply().numbers(0, -1, -1, -1)},
        {"more elements than bytes", Reply().numbers(0, 1 << 30, 1 << 30, 0)},
        {"a value cut short", Reply().numbers(0, 1, 1, 0, 1).byte(1).numbers(0)},
        {"nothing", Reply()},
    };
    // Two examples in numbers: the first reply announces two values and brings two flags, but a
    // list of one value. The third announces 1 << 30 flags of four bytes each when only four bytes
    // are left, so lengths must be checked against the rest of the reply before memory is
    // allocated.
    for (const auto &[name, reply] : replies) {
        SCOPED_TRACE(name);
        server.answer("ATTR_getAttributeValuesEx", {.reply = reply});
        TanvoroValue **values = nullptr;
        TanvoroAttributeFlag *flags = nullptr;
        // An unlikely number, to show that a refused reply leaves the count untouched. The
        // pointers have to stay null too, so the caller has nothing to free.
        int32_t count = 77;
        EXPECT_EQ(ATTR_getAttributeValuesEx(session, 0, "media", &values, &flags, &count, nullptr),
                  TANVORO_RESULT_PROTOCOL_ERROR);
        EXPECT_EQ(values, nullptr);
        EXPECT_EQ(flags, nullptr);
        EXPECT_EQ(count, 77);
    }
    // The same refusal is expected for a reply that is merely too deep, and it must come back as
    // an error without a crash.
    server.answer("ATTR_getAttributeKey", {.reply = endless_key()});
    TanvoroKey *key = nullptr;
    char *scopes = nullptr;
    EXPECT_EQ(ATTR_getAttributeKey(session, 0, "media", &key, &scopes, nullptr), TANVORO_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(key, nullptr);
}

// ---- Defaults

TEST_F(AttributesTest, DefaultsCanBeChangedWithinTheConstraints) {
    EXPECT_EQ(ATTR_setDefault(session, 0, "media", "transparency", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(default_of("media"), "transparency");
    // "Yes" conflicts with the "transparency" that was just made the default. The next call fails
    // for another reason: "stone" is not among the values of "media".
    EXPECT_EQ(ATTR_setDefault(session, 0, "duplex", "Yes", nullptr), TANVORO_RESULT_CONSTRAINTS_VIOLATED);
    EXPECT_EQ(ATTR_setDefault(session, 0, "media", "stone", nullptr), TANVORO_RESULT_VALUE_NOT_FOUND);

    // Both changes count as one step. "duplex" comes first while "media" is still "transparency",
    // so checking them one by one would refuse what is valid as a whole.
    const auto changes = make_attributes({{"duplex", "Yes"}, {"media", "labels"}});
    EXPECT_EQ(ATTR_setMultipleDefaults(session, 0, changes.get(), nullptr), TANVORO_RESULT_OK);
    // The results follow the order of the keys asked for, not the order in which they were
    // changed.
    const char *const keys[] = {"media", "duplex"};
    Texts defaults, available;
    EXPECT_EQ(ATTR_getMultipleDefaults(session, 0, keys, &defaults.texts, 2, &defaults.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(defaults.all(), (Words{"labels", "Yes"}));
    // One byte for each key, parallel to the texts. A default that cannot be used now is still
    // returned, with status 0.
    uint8_t *status = nullptr;
    EXPECT_EQ(ATTR_getAvailableDefaults(session, 0, keys, &available.texts, &status, 2, &available.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(available.all(), (Words{"labels", "Yes"}));
    ASSERT_TRUE(status);
    EXPECT_EQ(status[0], 0); // not installed
    EXPECT_EQ(status[1], 1);
    tanvoro_free(status);
}

TEST_F(AttributesTest, OnOffDefaultsAreBooleans) {
    // Each pair is a spelling of on and off. The word for on also serves as the name of the key,
    // so the expected spelling can be found from the key's index.
    const std::pair<const char *, const char *> words[] = {{"1", "0"},       {"yes", "no"},     {"YES", "NO"},
                                                           {"Yes", "No"},    {"true", "false"}, {"TRUE", "FALSE"},
                                                           {"True", "False"}};
    std::vector<const char *> keys;
    std::vector<uint8_t> wanted;
    for (const auto &[on, off] : words) { // every other one is on
        // `wanted` has not grown yet, so its size is the index of the current key. "1" at index 0
        // starts as "0", "yes" at index 1 starts as "yes", and so on.
        attributes.add(0, AttributeKey{on, "flags", "", 0, wanted.size() % 2 ? on : off});
        keys.push_back(on);
        wanted.push_back(wanted.size() % 2);
    }
    const auto count = static_cast<int32_t>(keys.size());
    const auto states = [&] {
        uint8_t *values = nullptr;
        int32_t num_values = 0;
        EXPECT_EQ(ATTR_getBinaryDefaults(session, 0, keys.data(), &values, count, &num_values, nullptr),
                  TANVORO_RESULT_OK);
        std::vector<uint8_t> all(values, values + num_values);
        tanvoro_free(values);
        return all;
    };
    EXPECT_EQ(states(), wanted);
    // Flips each state: 1 becomes 0, and 0 becomes 2.
    for (uint8_t &value : wanted) value = value ? 0 : 2; // any other value than 0 is on
    EXPECT_EQ(ATTR_setBinaryDefaults(session, 0, keys.data(), wanted.data(), count, nullptr), TANVORO_RESULT_OK);
    // The new word keeps the spelling of the old one: "yes" turns into "no" but "YES" into "NO".
    // The library therefore has to read the present defaults before it can write the new ones.
    for (size_t i = 0; i < keys.size(); i++)
        EXPECT_EQ(default_of(keys[i]), wanted[i] ? words[i].first : words[i].second);

    // Nothing is read or written when one default is no such word, missing or absent.
    uint8_t *values = nullptr;
    int32_t num_values = 5;
    // Words are compared exactly: "on" is not in the list, and "yes " fails because of its
    // trailing space. One such key spoils the whole call, though the other six are fine.
    for (const char *text : {"on", "yes ", ""}) {
        attributes.add(0, AttributeKey{"1", "flags", "", 0, text});
        server.forget();
        EXPECT_EQ(ATTR_getBinaryDefaults(session, 0, keys.data(), &values, count, &num_values, nullptr),
                  TANVORO_RESULT_VALUE_NOT_FOUND);
        EXPECT_EQ(ATTR_setBinaryDefaults(session, 0, keys.data(), wanted.data(), count, nullptr),
                  TANVORO_RESULT_VALUE_NOT_FOUND);
        // The reading call does reach the server, since the words must be known first. What must
        // not be sent is the writing one.
        EXPECT_TRUE(server.received("ATTR_setMultipleDefaults").empty());
    }
    // One text for two keys: the count of the reply has to be compared with the number of keys
    // asked for.
    server.answer("ATTR_getMultipleDefaults", {.serve = outputs("values", Words{"yes"})});
    EXPECT_EQ(ATTR_getBinaryDefaults(session, 0, keys.data(), &values, 2, &num_values, nullptr),
              TANVORO_RESULT_VALUE_NOT_FOUND);
    EXPECT_EQ(values, nullptr);
    EXPECT_EQ(num_values, 0);

    // These arguments are wrong before any default is read, so nothing may be sent. The number of
    // values is nevertheless reset, here from 5 to 0.
    server.forget();
    num_values = 5;
    EXPECT_EQ(ATTR_getBinaryDefaults(session, 0, keys.data(), &values, 0, &num_values, nullptr),
              TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(num_values, 0);
    EXPECT_EQ(ATTR_setBinaryDefaults(session, 0, keys.data(), wanted.data(), -3, nullptr),
              TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(ATTR_getBinaryDefaults(session, 0, nullptr, &values, 1, &num_values, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_TRUE(server.received().empty());
}

TEST_F(AttributesTest, RangeKeysHaveAConcreteDefault) {
    const auto key_default = [&](const char *key) {
        char *text = nullptr;
        EXPECT_EQ(ATTR_getKeyDefault(session, 0, key, &text, nullptr), TANVORO_RESULT_OK);
        return taken(text);
    };
    EXPECT_EQ(default_of("copies"), "*");
    EXPECT_EQ(key_default("copies"), "1");
    // "plain" is already concrete, so a single call is enough. Only a default of "*" needs a
    // second one, `ATTR_getAttributeKey`, to look for the concrete default.
    server.forget();
    EXPECT_EQ(key_default("media"), "plain");
    EXPECT_EQ(server.received().size(), 1u);

    AttributeList list;
    // The attributes have "default" twice, first without a text and then with "5". The entry
    // without a text has to be passed over.
    const TanvoroValue any = {const_cast<char *>("*"), list.add("default", nullptr).add("default", "5").get(),
                              nullptr, 0};
    const AttributeValue concrete(&any, 0);
    // Three cases around the same value. The first key has the range scope and its first "*"
    // carries the default, so it gives "5". The second lacks that scope. In the third the first
    // "*" has no attributes, and the later one is not considered.
    attributes.add(0, AttributeKey{"range", "qvzrange", "", 0, "*", {concrete, "*"}});
    attributes.add(0, AttributeKey{"no range", "job", "", 0, "*", {concrete}});
    attributes.add(0, AttributeKey{"no concrete default", "qvzrange", "", 0, "*", {"*", concrete}});
    EXPECT_EQ(key_default("range"), "5");
    EXPECT_EQ(key_default("no range"), "*");
    EXPECT_EQ(key_default("no concrete default"), "*");
    // When the second call fails, the "*" from the first is still a valid answer, and the result
    // is OK. Running out of memory is the exception: that error is passed on, below.
    server.answer("ATTR_getAttributeKey", {.result = TANVORO_RESULT_BUSY});
    EXPECT_EQ(key_default("copies"), "*");

    char *text = nullptr;
    server.answer("ATTR_getAttributeKey", {.result = TANVORO_RESULT_OUT_OF_MEMORY});
    EXPECT_EQ(ATTR_getKeyDefault(session, 0, "copies", &text, nullptr), TANVORO_RESULT_OUT_OF_MEMORY);
    EXPECT_EQ(ATTR_getKeyDefault(session, 0, "medium", &text, nullptr), TANVORO_RESULT_KEY_NOT_FOUND);
    EXPECT_EQ(text, nullptr);
}

// ---- Constraints

TEST_F(AttributesTest, ConstraintsNameConflictsAndSolutions) {
    const auto wish = make_attributes({{"duplex", "Yes"}, {"media", "transparency"}});
    // Serves both variants of the function: `device` is one argument for the first and nothing for
    // the second. The checks with ASSERT leave just this lambda, which is why it returns nothing.
    const auto check = [&](auto function, auto... device) {
        TanvoroAttributes *conflict = nullptr, *solutions = nullptr;
        int32_t count = 0;
        EXPECT_EQ(function(session, device..., wish.get(), &conflict, &solutions, &count, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(content(conflict), content(wish.get()));
        ASSERT_EQ(count, 4); // three other media, or no duplex
        EXPECT_STREQ(solutions[3].keys[0], "duplex");
        EXPECT_STREQ(solutions[3].values[0], "No");
        freeTanvoroAttributes(conflict);
        for (int32_t i = 0; i < count; i++) { // as the header tells
            // The solutions are one block of records, while `freeTanvoroAttributes` takes a record
            // allocated by itself. So each is moved into a block of its own and freed there. Its
            // old place must not be read again, and the array is released last.
            auto *record = static_cast<TanvoroAttributes *>(tanvoro_malloc(sizeof(TanvoroAttributes)));
            *record = solutions[i];
            freeTanvoroAttributes(record);
        }
        tanvoro_free(solutions);
    };
    check(ATTR_checkConstraints, 0);
    check(ATTR_checkConstraints2);

    char *key = nullptr, *value = nullptr;
    Texts solutions, none;
    // Asks whether one setting fits the others in `wish`. The key and value name the opposing
    // setting, and the solutions are other values for the key that was asked about.
    EXPECT_EQ(ATTR_checkConstraintsEx(session, wish.get(), "duplex", "Yes", &key, &value, &solutions.texts,
                                      &solutions.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken(key) + "=" + taken(value), "media=transparency");
    EXPECT_EQ(solutions.all(), (Words{"No"}));
    // Reset, so that the null below means no conflict. This variant compares with the server's
    // defaults, where "media" is not "transparency".
    key = nullptr;
    EXPECT_EQ(ATTR_checkConstraint(session, 0, "duplex", "Yes", &key, &value, &none.texts, &none.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(key, nullptr);

    Jobs &jobs = server.add<Jobs>();
    attributes.check_jobs(jobs);
    Session job_session(connection, JOBM_openSession, JOBM_closeSession);
    // Here the job's own settings count. The same question was free of conflicts against the
    // defaults above, so the answer can come only from the job's "transparency".
    const std::string job = jobs.add({{"media", "transparency"}});
    Texts other_values;
    EXPECT_EQ(JOBM_checkConstraint(job_session, job.c_str(), "duplex", "Yes", &key, &value, &other_values.texts,
                                   &other_values.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken(key) + "=" + taken(value), "media=transparency");
    EXPECT_EQ(other_values.all(), (Words{"No"}));

    TanvoroAttrKeyConstraint **constraints = nullptr;
    int32_t count = 0;
    EXPECT_EQ(ATTR_getKeyConstraints(session, 0, "duplex", &constraints, &count, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(count, 1);
    // The constraint names the other key first. The value of the key that was asked about is in
    // the last text.
    EXPECT_STREQ(constraints[0]->str_1, "media");
    EXPECT_STREQ(constraints[0]->str_4, "Yes");
    EXPECT_EQ(ATTR_freeKeyConstraints(connection, constraints, count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_freeKeyConstraints(connection, nullptr, 3, nullptr), TANVORO_RESULT_OK);
}

TEST_F(AttributesTest, SettingsAreGenerated) {
    // The selection leaves "copies" out. Naming that key in the call adds it with its default "*",
    // before the selected attribute.
    const auto selected = make_attributes({{"media", "coated"}});
    const std::string expected = content(make_attributes({{"copies", "*"}, {"media", "coated"}}).get());
    TanvoroAttributes *made = nullptr;
    EXPECT_EQ(ATTR_generatedSettingsWithSelectedAttrs2(session, selected.get(), "copies", &made, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(content(made), expected);
    freeTanvoroAttributes(made);

    // This variant fills a record of the caller instead of returning one. It comes zeroed from the
    // library's allocator because `freeTanvoroAttributes` releases the record as well as its
    // content.
    auto *own = static_cast<TanvoroAttributes *>(tanvoro_calloc(1, sizeof(TanvoroAttributes)));
    // The extra ticket is passed in but not used: its id is still 42 after the call.
    TanvoroNBTicket other = {42, nullptr};
    EXPECT_EQ(ATTR_generatedSettingsWithSelectedAttrs(session, selected.get(), "copies", own, &other, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(content(own), expected);
    EXPECT_EQ(other.ticket_id, 42);
    freeTanvoroAttributes(own);
}

// ---- Events

std::string show(const char *text) {
    // Keeps null apart from an empty text, "-" against "[]". The two kinds of events differ in
    // exactly this when a payload ends early.
    return text ? std::string("[") + text + "]" : "-";
}
std::string text_of(const TanvoroAttrEvent &event) {
    return std::to_string(event.event_type) + " " + show(event.str_1) + show(event.str_2) + show(event.str_3);
}
std::string text_of(const TanvoroScopeEvent &event) {
    return std::to_string(event.event_type) + " " + std::to_string(event.int_1) + " " + show(event.str_1) +
           show(event.str_2) + show(event.str_3) + show(event.str_4);
}

/// The next events, each as one line of text.
template <class Event>
Words lines(Follower<Event> &follower, size_t count) {
    Words lines;
    for (const auto &event : follower.take(count)) lines.push_back(text_of(*event));
    return lines;
}

TEST_F(AttributesTest, SubscribersSeeTheChangesOfOthers) {
    Follower<TanvoroAttrEvent> attribute_events;
    Follower<TanvoroScopeEvent> scope_events;
    attribute_events.follow(ATTR_getEventsEx, connection);
    scope_events.follow(ATTR_getScopeEvents, connection);
    // Both subscriptions must be running before the first change, or its events would be lost and
    // the counts below would be wrong.
    attribute_events.wait_until_ready();
    scope_events.wait_until_ready();
    // The changes come from a second connection with a session of its own, so the events are not
    // just echoes of the subscriber's calls.
    Connection others(server);
    Session other(others, ATTR_openSession, ATTR_closeSession);
    TanvoroValue silk = {const_cast<char *>("silk"), nullptr, nullptr, 0};
    EXPECT_EQ(ATTR_setDefault(other, 0, "media", "coated", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_addTanvoroValue(other, 0, "media", &silk, 0, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_deleteTanvoroValue(other, 0, "media", "coated", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_setTanvoroValueFlag(other, 0, "media", "silk", TANVORO_ATTR_FLAG_CURRENT, nullptr),
              TANVORO_RESULT_OK);

    // Four calls make six events. Deleting "coated" gives a 10 and then a 7, because it was the
    // default and "plain" takes over. Setting the current flag of "silk" likewise gives an 11 for
    // the flag and a 7 for the new default.
    EXPECT_EQ(lines(attribute_events, 6), (Words{"7 [media][coated][job printer]", "8 [media][silk][job printer]",
                                                 "10 [media][coated][job printer]", "7 [media][plain][job printer]",
                                                 "11 [media][silk][job printer]", "7 [media][silk][job printer]"}));
    // The same changes in the same order, but with the scopes in the first text and the last one
    // null.
    EXPECT_EQ(lines(scope_events, 6),
              (Words{"7 0 [job printer][media][coated]-", "8 0 [job printer][media][silk]-",
                     "10 0 [job printer][media][coated]-", "7 0 [job printer][media][plain]-",
                     "11 0 [job printer][media][silk]-", "7 0 [job printer][media][silk]-"}));
    EXPECT_EQ(attribute_events.ticket.count(), 7); // one for the start

    EXPECT_EQ(attribute_events.ticket.cancel(), TANVORO_RESULT_CANCELED);
    // A call on the same connection, made for its reply as much as for the value. After it,
    // `broadcast` reports 0 receivers for the cancelled kind and still 1 for the other.
    EXPECT_EQ(default_of("media"), "silk"); // the server has heard of the end
    EXPECT_EQ(server.broadcast({.code = message_attribute}), 0);
    EXPECT_EQ(server.broadcast({.code = message_scope}), 1);
}

TEST_F(AttributesTest, TextsOfEventsEndWithThePayload) {
    Follower<TanvoroAttrEvent> attribute_events;
    Follower<TanvoroScopeEvent> scope_events;
    attribute_events.follow(ATTR_getEventsEx, connection);
    scope_events.follow(ATTR_getScopeEvents, connection);
    attribute_events.wait_until_ready();
    scope_events.wait_until_ready();
    using namespace std::string_literals;
    // The suffix keeps the zero bytes inside the literals. Without it each payload would end at
    // its first zero. The second payload has an empty text in the middle and a last one without
    // its terminator.
    for (const std::string &payload : {"one\0two\0three\0four\0"s, "one\0\0thr"s, "one"s, ""s}) {
        server.broadcast({.code = message_attribute, .arg2 = 90, .data = payload});
        server.broadcast({.code = message_scope, .arg2 = 91, .arg3 = 5, .data = payload});
    }
    // Here the second and third texts of the payload change places in the event, and texts that
    // are not in the payload become empty, not null.
    EXPECT_EQ(lines(attribute_events, 4),
              (Words{"90 [one][three][two]", "90 [one][thr][]", "90 [one][][]", "90 [][][]"}));
    // Scope events keep the order of the payload, but an empty or absent text becomes null.
    EXPECT_EQ(lines(scope_events, 4),
              (Words{"91 5 [one][two][three][four]", "91 5 [one]-[thr]-", "91 5 [one]---", "91 5 ----"}));
}

TEST_F(AttributesTest, EventsAreCountedWithoutACallbackOrWithOneThatThrows) {
    // The cast and the plus sign give both entries the same pointer type, which the list needs.
    // The exception must neither leave the library nor end the subscription: the start and two
    // events still make 3.
    for (const auto callback :
         {static_cast<void (*)(TanvoroAttrEvent *)>(nullptr), +[](TanvoroAttrEvent *) { throw 1; }}) {
        Ticket ticket;
        EXPECT_EQ(ATTR_getEvents(connection, callback, ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(ticket.counted(1));
        server.broadcast({.code = message_attribute});
        server.broadcast({.code = message_attribute});
        EXPECT_TRUE(ticket.counted(3));
    }
}

TEST(AttributeEvents, GoOnAfterAReconnect) {
    Server server;
    LastingConnection connection(server);
    Follower<TanvoroScopeEvent> follower;
    follower.follow(ATTR_getScopeEvents, connection);
    follower.wait_until_ready();
    server.cut();
    // Waits for the second connection and then for the renewed subscription. A broadcast before
    // that would reach nobody.
    ASSERT_TRUE(connection.made(2));
    ASSERT_TRUE(server.wait_for_interest(message_scope));
    server.broadcast({.code = message_scope, .arg2 = 1});
    EXPECT_EQ(lines(follower, 1), (Words{"1 0 ----"}));
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    // The end of a subscription reaches the server some time after `cancel` returns, so the number
    // of receivers is polled here.
    EXPECT_TRUE(eventually([&] { return server.broadcast({.code = message_scope}) == 0; }));
}

TEST_F(AttributesTest, ASubscriptionWithoutATicketEndsWithItsConnection) {
    const ShortSleeps short_sleeps;
    TanvoroResult result = TANVORO_RESULT_PENDING;
    // Without a ticket the call returns only when the subscription is over, so it needs a thread
    // of its own. `result` is read after `join`, which makes that read free of a race.
    std::thread subscriber([&] { result = ATTR_getEvents(connection, nullptr, nullptr); });
    EXPECT_TRUE(server.wait_for_interest(message_attribute));
    server.cut();
    subscriber.join();
    EXPECT_EQ(result, TANVORO_RESULT_CONNECTION_FAILED);
}

TEST_F(AttributesTest, TheFirstEventIsNotMissed) {
    // The gap between registration and the first event is short, so a single round could pass by
    // luck.
    for (int i = 0; i < 100; i++) {
        Ticket ticket;
        ASSERT_EQ(ATTR_getEvents(connection, nullptr, ticket), TANVORO_RESULT_OK);
        // Waits for the server's side and not for the ticket. The event may thus arrive before the
        // client has counted the start, and it still has to be counted.
        ASSERT_TRUE(server.wait_for_interest(message_attribute));
        server.broadcast({.code = message_attribute});
        ASSERT_TRUE(ticket.counted(2)) << "the start and the event";
        EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
        ATTR_query_api_version(connection, nullptr, nullptr, nullptr); // then the server has heard of the end
    }
}

TEST_F(AttributesTest, ACallbackEndsWithTheSubscriptionThoughTheServerIsSilent) {
    server.answer("ATTR_getDefault", {.silent = true});
    // The callback takes its data through a plain pointer, since a lambda with captures would not
    // convert to a function pointer.
    struct Asked {
        TanvoroSessionHandle *session;
        std::vector<TanvoroResult> results = {};
    } asked = {session};
    const auto ask_twice = [](TanvoroAttrEvent *, void *state) {
        for (int i = 0; i < 2; i++) {
            char *text = nullptr;
            auto &[session, results] = *static_cast<Asked *>(state);
            results.push_back(ATTR_getDefault(session, 0, "media", &text, nullptr));
        }
    };
    Ticket ticket;
    EXPECT_EQ(ATTR_getEventsEx(connection, ask_twice, &asked, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(ticket.counted(1));
    // The first event keeps the callback waiting for a reply that never comes, and the other two
    // queue up behind it.
    for (int i = 0; i < 3; i++) server.broadcast({.code = message_attribute});
    ASSERT_TRUE(server.wait_for_calls("ATTR_getDefault"));
    // Ends the waiting call inside the callback. The second question is then refused without being
    // sent, so the server has seen one call, and the queued events no longer reach the callback.
    // The results are read right after this, so `cancel` must not return while the callback is
    // running.
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(asked.results, std::vector<TanvoroResult>(2, TANVORO_RESULT_CANCELED)) << "those of the first event";
    EXPECT_EQ(server.received("ATTR_getDefault").size(), 1u);
}

TEST_F(AttributesTest, EventsCanBeKept) {
    char text[] = "text";
    TanvoroAttrEvent event = {3, text, nullptr, text, connection}, *copy = nullptr;
    EXPECT_EQ(ATTR_duplicateTanvoroAttrEvent(connection, &copy, &event), TANVORO_RESULT_OK);
    // The null text stays null in the copy, while the other texts are new memory, as the next
    // check shows.
    EXPECT_EQ(content(copy), content(&event));
    EXPECT_NE(copy->str_1, text);
    EXPECT_TRUE(copy->server_handle == connection);

    TanvoroScopeEvent scope_event = {7, connection, 4, nullptr, text, nullptr, text}, *scope_copy = nullptr;
    EXPECT_EQ(ATTR_duplicateTanvoroScopeEvent(nullptr, &scope_copy, &scope_event), TANVORO_RESULT_OK);
    EXPECT_EQ(content(scope_copy), content(&scope_event));

    EXPECT_EQ(ATTR_duplicateTanvoroAttrEvent(connection, nullptr, &event), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(ATTR_duplicateTanvoroScopeEvent(connection, &scope_copy, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(ATTR_freeTanvoroAttrEvent(connection, nullptr), TANVORO_RESULT_OK);

    // A handle without its connection copies and frees nothing.
    EXPECT_EQ(INIT_forceDisconnect(connection), TANVORO_RESULT_OK);
    TanvoroAttrEvent *second = nullptr;
    EXPECT_EQ(ATTR_duplicateTanvoroAttrEvent(connection, &second, &event), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(second, nullptr);
    // The refused release leaves the record intact, so it can still be freed on the next line with
    // a null handle, which needs no connection.
    EXPECT_EQ(ATTR_freeTanvoroScopeEvent(connection, scope_copy), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(ATTR_freeTanvoroScopeEvent(nullptr, scope_copy), TANVORO_RESULT_OK);
    EXPECT_EQ(ATTR_freeTanvoroAttrEvent(nullptr, copy), TANVORO_RESULT_OK);
    // Closed by hand to see the result: with the connection gone, the session cannot be closed in
    // an orderly way.
    EXPECT_EQ(session.close(), TANVORO_RESULT_CONNECTION_FAILED);
}

// ---- Versions and names

TEST(AttributeNames, AreThoseOfSingleValues) {
    EXPECT_STREQ(trpc_enum_TanvoroAttributeType_get_name(2), "TANVORO_ATTR_TYPE_FLOAT");
    EXPECT_STREQ(trpc_enum_TanvoroAttributeType_get_description(0), "A specific choice from a fixed set.");
    EXPECT_STREQ(trpc_enum_TanvoroAttributeFlag_get_name(1), "TANVORO_ATTR_FLAG_CURRENT");
    EXPECT_STREQ(trpc_enum_TanvoroAttributeFlag_get_description(16), "The value is user created.");
    // 3 is the sum of two flags and so has no name of its own. Callers have to split a sum into
    // its bits first.
    EXPECT_EQ(trpc_enum_TanvoroAttributeFlag_get_name(3), nullptr);
    EXPECT_STREQ(trpc_enum_TanvoroScopeEventType_get_name(11), "TANVORO_SCOPE_EVENT_TYPE_VALUE_FLAG_CHANGED");
    // A known value without a description gives this placeholder, while an unknown one gives null.
    // The result therefore needs a null check even though the placeholder exists.
    EXPECT_STREQ(trpc_enum_TanvoroScopeEventType_get_description(7),
                 "<no description for TANVORO_SCOPE_EVENT_TYPE_DEFAULT_CHANGED>");
    EXPECT_EQ(trpc_enum_TanvoroScopeEventType_get_description(-1), nullptr);
}

TEST_F(AttributesTest, VersionsOfBothEnds) {
    int32_t major = 0, minor = 0;
    ATTR_client_api_version(&major, &minor, nullptr);
    // Major and minor are checked as one number: 2 and 18 give 218. The client's version needs no
    // connection, while the server's, below, comes from its reply: 3 and 1 give 301.
    EXPECT_EQ(major * 100 + minor, 218);
    server.answer("ATTR_query_api_version", {.serve = outputs("major_version", 3, "minor_version", 1)});
    ATTR_query_api_version(connection, &major, &minor, nullptr);
    EXPECT_EQ(major * 100 + minor, 301);
}
} // namespace
