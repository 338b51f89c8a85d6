// Timezones: translations between the server's names and those of the Java platform, and what sets the server's
// zone.
#include "api/server/java_zones.h"
#include "kit.h"
#include "print_server/server_status.h"

#include <ranges>

using namespace tanvoro;

namespace {

class TimezonesTest : public testing::Test {
protected:
    struct Translation {
        TanvoroResult result;
        std::string name = "-";
        int32_t from_offset = 1, from_flag = -1, to_offset = 1, to_flag = -1;

        bool operator==(const Translation &) const = default;
    };
    template <class Function>
    Translation translate(Function *function, const std::string &name, bool exact = false) {
        char *to_zone = nullptr;
        Translation all;
        all.result = function(connection, name.c_str(), &to_zone, exact, &all.from_offset, &all.from_flag,
                              &all.to_offset, &all.to_flag, nullptr);
        if (to_zone) all.name = taken(to_zone);
        return all;
    }
    Translation to_server(const std::string &name, bool exact = false) {
        return translate(SERVER_translateJavaToSystemTimezone, name, exact);
    }
    Translation to_java(const std::string &name, bool exact = false) {
        return translate(SERVER_translateSystemToJavaTimezone, name, exact);
    }

    Server server;
    ServerStatus &status = server.add<ServerStatus>(server.add<Attributes>(), server.add<Jobs>());
    Connection connection{server};
};

void PrintTo(const auto &translation, std::ostream *stream) requires requires {
    translation.from_flag;
}
{
    *stream << translation.result << " " << translation.name << " " << translation.from_offset << "/"
            << translation.from_flag << " " << translation.to_offset << "/" << translation.to_flag;
}

TEST_F(TimezonesTest, EveryJavaZoneGoesThereAndBack) {
    // The server names its zones after their cities, in plain words.
    std::vector<Timezone> zones;
    std::vector<std::string> java_names;
    for (const JavaZones &group : java_zones)
        for_each_name(group, [&](std::string_view word) {
            std::string name(word);
            java_names.push_back(name);
            const size_t city = name.find('/') + 1;
            std::ranges::replace(name, '_', ' ');
            if (city > 0)
                zones.push_back(
                    {name.substr(city), static_cast<int32_t>(group.kind.offset), group.kind.daylight_saving});
        });
    EXPECT_EQ(java_names.size(), 322u);
    status.offer(zones);

    const std::map<std::string, std::string> others = {
        // Two cities are less like their own full names than like those of others, letter by letter.
        {"America/La_Paz", "America/Dominica"},
        {"Europe/Rome", "Europe/Copenhagen"},
        // No city has a short name, so these become the most similar city of their group, or the first one.
        {"ACT", "Australia/Darwin"},
        {"AET", "Australia/Hobart"},
        {"AGT", "America/Buenos_Aires"},
        {"ART", "Europe/Athens"},
        {"AST", "America/Anchorage"},
        {"BET", "America/Fortaleza"},
        {"BST", "Asia/Thimbu"},
        {"CAT", "Africa/Tripoli"},
        {"CNT", "America/St_Johns"},
        {"CST", "America/Mexico_City"},
        {"CTT", "Antarctica/Casey"},
        {"EAT", "Africa/Asmera"},
        {"ECT", "Europe/Tirane"},
        {"EET", "Europe/Sofia"},
        {"EST", "America/Grand_Turk"},
        {"GMT", "Africa/Monrovia"},
        {"HST", "Pacific/Tahiti"},
        {"IET", "America/Indianapolis"},
        {"IST", "Asia/Calcutta"},
        {"JST", "Asia/Jayapura"},
        {"MET", "Asia/Tehran"},
        {"MIT", "Pacific/Niue"},
        {"MST", "America/Mazatlan"},
        {"NET", "Asia/Tbilisi"},
        {"NST", "Pacific/Fiji"},
        {"PLT", "Asia/Tashkent"},
        {"PNT", "America/Phoenix"},
        {"PRT", "America/La_Paz"},
        {"PST", "America/Tijuana"},
        {"SST", "Pacific/Ponape"},
        {"UTC", "Africa/Conakry"},
        {"VST", "Asia/Vientiane"},
        {"WET", "Atlantic/Faeroe"},
    };
    std::map<std::string, std::string> found;
    for (const std::string &name : java_names) {
        const Translation there = to_server(name, true);
        const Translation back = to_java(there.name, true);
        ASSERT_EQ(back.result, TANVORO_RESULT_OK) << name;
        EXPECT_EQ(back.to_offset, there.from_offset) << name;
        EXPECT_EQ(back.to_flag, there.from_flag) << name;
        if (back.name != name) found[name] = back.name;
    }
    EXPECT_EQ(found, others);
}

TEST_F(TimezonesTest, TranslationsFindTheNearestKindOfZone) {
    constexpr TanvoroResult ok = TANVORO_RESULT_OK, no_key = TANVORO_RESULT_KEY_NOT_FOUND,
                            no_value = TANVORO_RESULT_VALUE_NOT_FOUND;
    const struct {
        std::vector<Timezone> zones;
        std::string name;
        Translation near, exact;
    } cases[] = {
        {{{"A", 480, true}}, "America/Los_Angeles", {ok, "A", 480, 1, 480, 1}, {ok, "A", 480, 1, 480, 1}},
        {{{"A", 420, true}}, "America/Phoenix", {ok, "A", 420, 0, 420, 1}, {no_value}},
        {{{"A", -300, false}, {"B", -360, false}}, "Asia/Calcutta", {ok, "A", -330, 0, -300, 0}, {no_value}},
        {{{"A", -300, true}, {"B", -360, false}}, "Asia/Katmandu", {ok, "B", -345, 0, -360, 0}, {no_value}},
        {{{"A", -720, true}}, "Pacific/Chatham", {ok, "A", -765, 1, -720, 1}, {no_value}},
        {{{"A", 720, true}}, "Pacific/Auckland", {ok, "A", -720, 1, 720, 1}, {ok, "A", -720, 1, 720, 1}},
        {{{"A", 0, false}}, "Pacific/Auckland", {no_value}, {no_value}},
        {{{"A", 0, false}}, "GMT ", {no_key}, {no_key}},
        {{{"xy", 0, false}, {"yx", 0, false}}, "GMT", {ok, "xy", 0, 0, 0, 0}, {ok, "xy", 0, 0, 0, 0}},
        {{}, "GMT", {TANVORO_RESULT_ITEM_NOT_FOUND}, {TANVORO_RESULT_ITEM_NOT_FOUND}},
    };
    for (const auto &test : cases) {
        status.offer(test.zones);
        EXPECT_EQ(to_server(test.name), test.near) << test.name;
        EXPECT_EQ(to_server(test.name, true), test.exact) << test.name;
    }
    status.offer({{"#", 720, false}, {"far", INT32_MIN, false}, {std::string(100000, 'a'), -540, false}});
    EXPECT_EQ(to_java("#"), (Translation{ok, "Pacific/Niue", 720, 0, 660, 0}));
    EXPECT_EQ(to_java("#", true), (Translation{ok, "Pacific/Tarawa", 720, 0, -720, 0}));
    EXPECT_EQ(to_java("far"), (Translation{no_value}));
    EXPECT_EQ(to_java(std::string(100000, 'a')), (Translation{ok, "Asia/Jayapura", -540, 0, -540, 0}));
}

TEST_F(TimezonesTest, ZonesAreSetByEitherName) {
    const auto current = [&] {
        char *name = nullptr;
        int32_t daylight_saving = -1;
        EXPECT_EQ(SERVER_getSystemTimezoneEx(connection, &name, &daylight_saving, nullptr), TANVORO_RESULT_OK);
        return taken(name) + " " + std::to_string(daylight_saving);
    };
    const auto requests = [&] {
        std::string all;
        for (const ReceivedCall &call : server.received("SERVER_setSystemTimezone"))
            all += call.text("tag") + " " + std::to_string(call.number("dst")) + "; ";
        server.forget();
        return all;
    };
    uint8_t daylight_saving = 7;
    EXPECT_EQ(current(), "UTC 0");
    EXPECT_EQ(SERVER_setTimezoneBySystemName(connection, "Denver", &daylight_saving, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(daylight_saving, 1);
    EXPECT_EQ(current(), "Denver 1");
    EXPECT_EQ(SERVER_setTimezoneByJavaName(connection, "Asia/Tokyo", &daylight_saving, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(daylight_saving, 0);
    EXPECT_EQ(current(), "Tokyo, Seoul 0");
    EXPECT_EQ(requests(), "Denver 0; Tokyo, Seoul 0; ");

    // Only a refusal leads to the second request. Without an answer nobody knows what the server has set.
    const struct {
        TanvoroResult first, result;
        std::string requests;
    } cases[] = {
        {TANVORO_RESULT_BAD_PARAM, TANVORO_RESULT_OK, "Berlin, Paris, Rome 0; Berlin, Paris, Rome 1; "},
        {TANVORO_RESULT_TIMEOUT, TANVORO_RESULT_TIMEOUT, "Berlin, Paris, Rome 0; "},
    };
    for (const auto &test : cases) {
        daylight_saving = 7;
        server.answer("SERVER_setSystemTimezone", {.result = test.first, .times = 1});
        EXPECT_EQ(SERVER_setTimezoneByJavaName(connection, "Europe/Paris", &daylight_saving, nullptr), test.result);
        EXPECT_EQ(daylight_saving, test.result == TANVORO_RESULT_OK ? 1 : 7);
        EXPECT_EQ(requests(), test.requests);
    }

    EXPECT_EQ(SERVER_setTimezoneBySystemName(connection, "denver", nullptr, nullptr), TANVORO_RESULT_KEY_NOT_FOUND);
    EXPECT_EQ(SERVER_setTimezoneByJavaName(connection, nullptr, nullptr, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(SERVER_setTimezoneBySystemName(connection, nullptr, nullptr, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(requests(), "");

    status.offer({{"Denver", 420, true}}); // and no longer the zone that is set
    char *name = nullptr;
    EXPECT_EQ(SERVER_getSystemTimezoneEx(connection, &name, nullptr, nullptr), TANVORO_RESULT_KEY_NOT_FOUND);
    EXPECT_EQ(name, nullptr);
    status.offer({});
    EXPECT_EQ(SERVER_getSystemTimezoneEx(connection, &name, nullptr, nullptr), TANVORO_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(SERVER_setTimezoneBySystemName(connection, "Denver", nullptr, nullptr),
              TANVORO_RESULT_ITEM_NOT_FOUND);
}

} // namespace
