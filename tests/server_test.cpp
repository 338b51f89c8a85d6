// The server's status, events, identity, clock, region and name against the print server.
#include "jobm_fixture.h"
#include "kit.h"
#include "platform/attribute_list.h"
#include "platform/connection.h"
#include "platform/ticket.h"
#include "print_server/ft.h"
#include "print_server/server_status.h"
#include <tanvoro/blocking.h>

using namespace tanvoro;

namespace {

class ServerTest : public testing::Test {
protected:
    Server server;
    Attributes &attributes = server.add<Attributes>();
    Jobs &jobs = server.add<Jobs>();
    ServerStatus &status = server.add<ServerStatus>(attributes, jobs);
    Connection connection{server};
};

// ---- Server events

std::string text_of(const TanvoroServerEvent &event) {
    std::string text = std::to_string(event.event_id);
    if (event.server_info)
        text += std::string(" ") + (event.server_info->str_1 ? event.server_info->str_1 : "-") + " " +
                std::to_string(event.server_info->disk_free_kb);
    if (event.rip_info)
        text += " " + std::to_string(event.rip_info->rip_index) + " " + std::to_string(event.rip_info->state) +
                " " + (event.rip_info->name ? event.rip_info->name : "-") + " " +
                std::to_string(event.rip_info->int_1);
    return text;
}

std::vector<std::string> texts_of(const Follower<TanvoroServerEvent>::Events &events) {
    std::vector<std::string> texts;
    for (const auto &event : events) texts.push_back(text_of(*event));
    return texts;
}

TEST_F(ServerTest, MessagesBecomeEvents) {
    Follower<TanvoroServerEvent> follower;
    follower.follow(SERVER_getEventsEx, connection);
    ASSERT_TRUE(server.wait_for_interest(message_messages_lost));

    status.set_disk(1 << 20, 1 << 21);
    server.broadcast({.code = message_server_info}); // nothing is new
    status.connect_rip(3, "RIP D");
    EXPECT_EQ(texts_of(follower.take(2)), (std::vector<std::string>{"0 print-server 1024", "3 3 2 RIP D 0"}));

    status.disconnect_rip(3);
    server.broadcast({.code = message_rip, .arg2 = -1, .arg3 = 2});
    server.broadcast({.code = message_rip, .arg2 = 0, .arg3 = 2});
    server.broadcast({.code = message_rip, .arg2 = 1, .arg3 = 9}); // which the server does not know
    status.erase(false);
    status.erase(true);
    server.broadcast({.code = message_secure_erase, .arg1 = 3});
    for (const int32_t state : {0, 1, 2, 5}) server.broadcast({.code = message_server_sleeps, .arg2 = state});
    ASSERT_EQ(SERVER_setServerName(connection, "new name", nullptr), TANVORO_RESULT_OK);
    server.broadcast({.code = message_messages_lost});
    EXPECT_EQ(texts_of(follower.take(11)),
              (std::vector<std::string>{"1 3 0 RIP D -1", "1 2 0 - -1", "4", "5", "-1", "6", "7", "8", "-1",
                                        "0 new name 1024", "12"}));
    EXPECT_EQ(follower.ticket.count(), 13);
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
}

TEST_F(ServerTest, NewsThatCannotBeReadInTimeEndTheSubscription) {
    Follower<TanvoroServerEvent> follower;
    follower.follow(SERVER_getEventsEx, connection);
    ASSERT_TRUE(server.wait_for_interest(message_messages_lost));
    server.answer("SERVER_getInfo", {.result = TANVORO_RESULT_TIMEOUT});
    status.set_disk(1 << 20, 1 << 21);
    EXPECT_EQ(follower.ticket.result(), TANVORO_RESULT_TIMEOUT);
}

TEST_F(ServerTest, ARefusedDetailKeepsNoOtherEventBack) {
    server.answer("SERVER_getInfo", {.result = TANVORO_RESULT_ACCESS_DENIED});
    Follower<TanvoroServerEvent> follower;
    follower.follow(SERVER_getEventsEx, connection);
    ASSERT_TRUE(server.wait_for_interest(message_messages_lost));
    status.set_disk(1 << 20, 1 << 21);
    server.broadcast({.code = message_server_sleeps, .arg2 = 1});
    EXPECT_EQ(follower.take(1).at(0)->event_id, TANVORO_EVENT_SERVER_SLEEP_MODE);
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
}

TEST_F(ServerTest, AStreamIsCompleteWhileOthersBeginAndEnd) {
    constexpr int32_t end = 3000;
    std::vector<int32_t> indexes, expected;
    int32_t free_kb = 0;
    bool fresh = true;
    Follower<TanvoroServerEvent> follower([&](const TanvoroServerEvent &event) {
        if (event.rip_info) {
            indexes.push_back(event.rip_info->rip_index);
            fresh = fresh && std::to_string(event.rip_info->rip_index) == event.rip_info->name;
        }
        if (event.server_info) {
            // The room may be the same: another raster processor is news, too.
            fresh =
                fresh && event.server_info->disk_free_kb >= std::exchange(free_kb, event.server_info->disk_free_kb);
            // At least as new as the message that came before this one's.
            fresh = fresh && (indexes.empty() || free_kb >= indexes.back());
        }
    });
    follower.follow(SERVER_getEventsEx, connection);
    ASSERT_TRUE(server.wait_for_interest(message_messages_lost));

    std::atomic<bool> ended{false};
    std::vector<std::thread> others;
    for (int i = 0; i < 3; i++)
        others.emplace_back([&, i] {
            while (!ended) {
                Ticket ticket;
                EXPECT_EQ(i == 0 ? SERVER_getStatusEvents(connection, nullptr, ticket)
                                 : SERVER_getEvents(connection, nullptr, ticket),
                          TANVORO_RESULT_OK);
                std::this_thread::sleep_for(std::chrono::microseconds(i * 300));
                EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
            }
        });
    for (int32_t i = 1; i <= end; i++) {
        if (i % 10 == 0)
            status.connect_rip(i, std::to_string(i));
        else
            server.broadcast({.code = message_rip, .arg2 = -1, .arg3 = i, .data = std::to_string(i)});
        expected.push_back(i);
        if (i % 7 == 0) status.set_disk(int64_t(i) * 1024, int64_t(end) * 1024);
    }
    EXPECT_TRUE(follower.wait([&] { return !indexes.empty() && indexes.back() == end; }));
    ended = true;
    for (std::thread &other : others) other.join();
    follower.end();
    EXPECT_EQ(indexes, expected);
    EXPECT_TRUE(fresh);
}

// ---- Status

TEST_F(ServerTest, StatusMessagesAreFollowedAndListed) {
    static std::vector<std::string> events;
    static TanvoroServerStatusInfoEvent *copy;
    events.clear();
    Ticket ticket;
    EXPECT_EQ(SERVER_getStatusEvents(
                  connection,
                  [](TanvoroServerStatusInfoEvent *event) {
                      events.push_back(std::to_string(event->event_id) + " " + std::to_string(event->int_1) + " " +
                                       std::to_string(event->int_2) + " " + (event->str_1 ? event->str_1 : "-"));
                      if (events.size() > 1) return;
                      EXPECT_EQ(SERVER_duplicateTanvoroServerStatusInfoEvent(event->server_handle, &copy, event),
                                TANVORO_RESULT_OK);
                  },
                  ticket),
              TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_interest(message_server_status));
    status.report("toner is low", 4);
    status.report("out of paper", 5);
    server.broadcast({.code = message_server_status, .arg2 = 7, .arg3 = 6});
    EXPECT_TRUE(ticket.counted(3));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(events, (std::vector<std::string>{"11 4 0 toner is low", "11 5 0 out of paper", "11 6 7 -"}));
    EXPECT_STREQ(copy->str_1, "toner is low");
    EXPECT_TRUE(copy->server_handle == connection);
    EXPECT_EQ(SERVER_freeTanvoroServerStatusInfoEvent(connection, copy), TANVORO_RESULT_OK);

    TanvoroServerStatusEvent *list = nullptr;
    ASSERT_EQ(SERVER_getCurrentStatusEvents(connection, &list, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(list->status_info->str_1, "out of paper");
    EXPECT_STREQ(list->status_info->next->str_1, "toner is low");
    TanvoroServerStatusInfo *entry = nullptr;
    EXPECT_EQ(SERVER_duplicateTanvoroServerStatusInfo(connection, &entry, list->status_info), TANVORO_RESULT_OK);
    EXPECT_EQ(SERVER_freeTanvoroServerStatusEvent(connection, list), TANVORO_RESULT_OK);
    EXPECT_STREQ(entry->str_1, "out of paper");
    EXPECT_EQ(entry->next, nullptr);
    EXPECT_EQ(SERVER_freeTanvoroServerStatusInfo(connection, entry), TANVORO_RESULT_OK);
}

// ---- Storage

TEST_F(ServerTest, StorageEventsAddUpTheJobs) {
    const auto sums = [](const TanvoroStorageInfoEvent &event) {
        std::string text;
        for (const Attribute &entry : entries(event.attributes))
            text += std::string(entry.key) + " " + entry.value + ", ";
        return text;
    };
    const std::string job = jobs.add({{"size", "100"}});
    const std::string other = jobs.add({{"size", "-50"}, {"status", "archived"}});
    jobs.change(other, {{"status", "archived"}});
    std::vector<float> progress;
    Follower<TanvoroStorageInfoEvent> follower;
    follower.follow(SERVER_getStorageInfoEventsEx, connection);
    const auto next = [&] { return sums(*follower.take(1).at(0)); };
    EXPECT_EQ(next(), "completed 0, active 0, held 100, archived -50, scanned 0, unknown 0, ");
    EXPECT_EQ(follower.ticket.percent(), 99);
    EXPECT_EQ(follower.ticket.count(), 2);
    ASSERT_TRUE(eventually([&] { return !server.received("JOBM_unlockJobList").empty(); }));

    jobs.change(job, {{"title", "A"}}); // says nothing of its size
    jobs.change(job, {{"size", "120"}});
    EXPECT_EQ(next(), "completed 0, active 0, held 120, archived -50, scanned 0, unknown 0, ");
    jobs.change(job, {{"status", "Printing"}});
    EXPECT_EQ(next(), "completed 0, active 0, held 0, archived -50, scanned 0, unknown 120, ");
    jobs.perform(TANVORO_JOBACTION_DELETE, other);
    EXPECT_EQ(next(), "completed 0, active 0, held 0, archived 0, scanned 0, unknown 120, ");
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(server.accounts.sessions("JOBM"), 0);

    server.answer("JOBM_openSession", {.result = TANVORO_RESULT_ACCESS_DENIED});
    EXPECT_EQ(SERVER_getStorageInfoEventsEx(connection, nullptr, nullptr, nullptr), TANVORO_RESULT_ACCESS_DENIED);
}

TEST_F(ServerTest, JobsAreCountedAnewOnANewConnection) {
    clock_set_speed(20);
    LastingConnection lasting(server);
    const std::string job = jobs.add({{"size", "100"}});
    Session own(lasting, JOBM_openSession, JOBM_closeSession);
    std::string held;
    Follower<TanvoroStorageInfoEvent> follower([&](const TanvoroStorageInfoEvent &event) {
        held = find_value(event.attributes, "held");
        if (held != "112") return;
        server.answer("JOBM_setJobAttribute", {.delay = 1ms}); // the answer comes behind the news
        EXPECT_EQ(JOBM_setJobAttribute(own, job.c_str(), "size", "103", nullptr), TANVORO_RESULT_OK);
        // So the news meets a link that is away for longer than the handle's time limit.
        server.welcome({.refusal = -16}, 25);
        cut_noticeably(server, lasting);
    });
    follower.follow(SERVER_getStorageInfoEventsEx, lasting);
    EXPECT_TRUE(follower.wait([&] { return held == "100"; }));
    ASSERT_TRUE(eventually([&] { return !server.received("JOBM_unlockJobList").empty(); }));

    server.cut();
    jobs.add({{"size", "10"}}); // while nobody listens
    EXPECT_TRUE(follower.wait([&] { return held == "110"; }));
    jobs.change(job, {{"size", "101"}});
    EXPECT_TRUE(follower.wait([&] { return held == "111"; }));

    jobs.change(job, {{"size", "102"}});
    EXPECT_TRUE(follower.wait([&] { return held == "113"; }));
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    clock_set_speed(1);
}

TEST_F(ServerTest, StorageEventsWithoutATicketEndWithTheirConnection) {
    const auto cut = [](TanvoroStorageInfoEvent *, void *server) { static_cast<Server *>(server)->cut(); };
    EXPECT_EQ(SERVER_getStorageInfoEventsEx(connection, cut, &server, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
}

TEST_F(ServerTest, StorageEventsEndWithAnAnswerThatComesTooLate) {
    jobs.add({{"size", "100"}});
    ASSERT_EQ(INIT_setTimeout(connection, 1, nullptr), TANVORO_RESULT_OK);
    for (const char *list : {"JOBM_getJobListWithAttributes", "JOBM_getJobListWithSelectedAttributes"})
        server.answer(list, {.silent = true});
    Follower<TanvoroStorageInfoEvent> follower;
    follower.follow(SERVER_getStorageInfoEventsEx, connection);
    EXPECT_EQ(follower.ticket.result(), TANVORO_RESULT_TIMEOUT);
}

TEST_F(ServerTest, ACancelEndsStorageEventsThatBeginAgainAndAgain) {
    LastingConnection lasting(server);
    server.answer("JOBM_getNumJobs", {.cut_before = true});
    for (int moment = 0; moment < 8; moment++) { // the cancel meets the link before or behind its break
        server.forget();
        Follower<TanvoroStorageInfoEvent> follower;
        ASSERT_TRUE(eventually([&] { return is_connected(lasting); }));
        follower.follow(SERVER_getStorageInfoEventsEx, lasting);
        ASSERT_TRUE(server.wait_for_calls("JOBM_getNumJobs"));
        EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    }
}

TEST_F(ServerTest, WhoGetsSumsOfJobDataMayGiveThemUpMeanwhile) {
    const std::string job = jobs.add({{"size", "100"}});
    for (const int last : {1, 2}) { // the second one comes on the connection's message thread
        int count = 0;
        Follower<TanvoroStorageInfoEvent> follower([&](const TanvoroStorageInfoEvent &) {
            if (++count < last) return;
            EXPECT_EQ(NB_cancel_block_destroy(follower.ticket), TANVORO_RESULT_OK);
        });
        follower.follow(SERVER_getStorageInfoEventsEx, connection);
        follower.take(1);
        if (last > 1) jobs.change(job, {{"size", "101"}});
        ASSERT_TRUE(eventually([&] { return nb_server_handle_in_use(connection, 0) == 0; }));
        EXPECT_EQ(server.accounts.sessions("JOBM"), 0);
    }
}

// ---- What the server is and does

TEST_F(ServerTest, AnIdleServerHasNoJobInWork) {
    EXPECT_EQ(SERVER_isIdle(connection, nullptr), TANVORO_RESULT_OK);
    for (int i = 0; i < 5; i++) jobs.begin(); // more than are asked for
    EXPECT_EQ(SERVER_isIdle(connection, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(server.received("JOBM_getJobListWithSelectedAttributes").size(), 6u);
    server.answer("JOBM_closeSession", {.result = TANVORO_RESULT_TIMEOUT, .times = 1});
    EXPECT_EQ(SERVER_isIdle(connection, nullptr), TANVORO_RESULT_TIMEOUT);
    server.answer("JOBM_getJobListWithSelectedAttributes", {.result = TANVORO_RESULT_ACCESS_DENIED});
    EXPECT_EQ(SERVER_isIdle(connection, nullptr), TANVORO_RESULT_ACCESS_DENIED);

    tanvoro_get_server_status_event(connection); // as a connect to the usual port does
    uint8_t asleep = 7;
    for (const bool sleeps : {true, false}) {
        server.sleep(sleeps);
        EXPECT_TRUE(eventually(
            [&] { return SERVER_checkSleepState(connection, &asleep) == TANVORO_RESULT_OK && asleep == sleeps; }));
    }
    EXPECT_EQ(SERVER_checkSleepState(nullptr, &asleep), TANVORO_RESULT_INVALID_HANDLE);
}

TEST_F(ServerTest, OlderServersTellTheirProductAndDiskElsewhere) {
    Files &files = server.add<Files>();
    const auto product = [&] {
        char *id = nullptr;
        const TanvoroResult result = SERVER_getProductID(connection, &id, nullptr);
        return std::to_string(result) + " " + taken(id);
    };
    const auto disk = [&] {
        int64_t free = 5, total = 5;
        const TanvoroResult result = SERVER_getDiskInfo(connection, &free, &total, nullptr);
        return std::to_string(result) + " " + std::to_string(free) + " " + std::to_string(total);
    };
    status.set_disk(5000, 9000);
    EXPECT_EQ(product(), "0 Kyrel print server");
    EXPECT_EQ(disk(), "0 5000 9000");
    for (const char *procedure : {"SERVER_getProductID", "SERVER_getDiskInfo"}) {
        server.answer(procedure, {.result = TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE, .times = 1});
        server.answer(procedure, {.unknown = true});
    }
    EXPECT_EQ(product(), "-99 (none)");
    EXPECT_EQ(disk(), "-99 0 0");
    EXPECT_EQ(server.accounts.sessions("FT"), 0);

    EXPECT_EQ(product(), std::to_string(TANVORO_RESULT_FILE_NOT_FOUND) + " (none)");
    files.put("/not-scsi0/persist/product.name", std::string(5000, 'x'));
    EXPECT_EQ(product(), "0 " + std::string(1023, 'x'));
    files.put("/not-scsi0/product.name", std::string("ABC\n\0D", 6));
    EXPECT_EQ(product(), "0 ABC\n");
    EXPECT_EQ(disk(), "0 4096 8192");
    server.answer("SERVER_getInfo", {.result = TANVORO_RESULT_OK});
    EXPECT_EQ(disk(), std::to_string(TANVORO_RESULT_GENERAL_FAILURE) + " 5 5");
}

/// What the library does itself shows in the call trace with the calls that it makes.
TEST_F(ServerTest, TheCallTraceShowsWhatAnOlderServerIsAsked) {
    const LocalFolder local;
    server.add<Files>().put("/not-scsi0/product.name", "ABC");
    for (const char *procedure : {"SERVER_getProductID", "SERVER_getDiskInfo"})
        server.answer(procedure, {.unknown = true});
    const std::string name = local.file("");
    ASSERT_EQ(trpc_blocking_INIT_enableDumpFile(connection, name.c_str()), TANVORO_RESULT_OK);
    char *id = nullptr;
    EXPECT_EQ(SERVER_getProductID(connection, &id, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(id), "ABC");
    EXPECT_EQ(SERVER_getDiskInfo(connection, nullptr, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(trpc_blocking_INIT_disableDumpFile(connection), TANVORO_RESULT_OK);
    std::string calls;
    std::ifstream trace(name);
    for (std::string line; std::getline(trace, line);)
        if (line.find("ENTER outer") != line.npos) calls += line.substr(0, line.find('(')) + " ";
    EXPECT_EQ(calls, "SERVER_getProductID SERVER_getProductID FT_openSession FT_read FT_read "
                     "SERVER_getDiskInfo SERVER_getDiskInfo SERVER_freeInfo ");
}

// ---- Clock, region and name

TEST_F(ServerTest, YearsHaveTwoDigitsOnTheWireAndFourForThePrograms) {
    int32_t month = 0, day = 0, year = 0;
    for (const int32_t wanted : {1970, 1999, 2000, 2069}) {
        EXPECT_EQ(SERVER_setSystemDate_4DY(connection, 2, 28, wanted, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(server.received("SERVER_setSystemDate").back().number("year"), wanted % 100);
        EXPECT_EQ(SERVER_getSystemDate_4DY(connection, &month, &day, &year, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(std::tuple(month, day, year), std::tuple(2, 28, wanted));
    }
    server.forget();
    for (const int32_t impossible : {1969, 2070})
        EXPECT_EQ(SERVER_setSystemDate_4DY(connection, 1, 1, impossible, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_TRUE(server.received("SERVER_setSystemDate").empty());
    const struct {
        int32_t sent;
        TanvoroResult result;
        int32_t year;
    } cases[] = {{116, TANVORO_RESULT_OK, 2016},
                 {-1, TANVORO_RESULT_OK, 1999},
                 {INT32_MAX, TANVORO_RESULT_PROTOCOL_ERROR, 7}};
    for (const auto &test : cases) {
        year = 7;
        server.answer("SERVER_getSystemDate", {.serve = outputs("month", 1, "day", 1, "year", test.sent)});
        EXPECT_EQ(SERVER_getSystemDate_4DY(connection, &month, &day, &year, nullptr), test.result);
        EXPECT_EQ(year, test.year);
    }
}

TEST_F(ServerTest, ClockAndRegionAreSet) {
    int32_t hour = 0, minute = 0, second = -1;
    EXPECT_EQ(SERVER_setSystemTime(connection, 23, 59, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(SERVER_getSystemTimeEx(connection, &hour, &minute, &second, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(std::tuple(hour, minute), std::tuple(23, 59));
    EXPECT_EQ(SERVER_setSystemTime(connection, 24, 0, nullptr), TANVORO_RESULT_BAD_PARAM);

    char **locales = nullptr;
    int32_t count = 0;
    ASSERT_EQ(SERVER_getOSLocales(connection, &locales, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(SERVER_setSystemLocale4(connection, "de", locales[0], TANVORO_DATE_FORMAT_DD_MM_YYYY,
                                      TANVORO_NUMBER_FORMAT_DECIMAL_POINT_IS_COMMA, TANVORO_MEASUREMENT_UNIT_US,
                                      TANVORO_MEASUREMENT_UNIT_METRIC, false, nullptr),
              TANVORO_RESULT_OK);
    char *locale = nullptr, *os_locale = nullptr;
    int32_t date = -1, number = -1, unit = -1, paper = -1;
    EXPECT_EQ(SERVER_getSystemLocale4(connection, &locale, &os_locale, &date, &number, &unit, &paper, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken(locale) + " " + taken(os_locale), std::string("de ") + locales[0]);
    EXPECT_EQ(std::tuple(date, number, unit, paper), std::tuple(1, 1, 1, 0));
    freeStringList(locales, count);
}

TEST_F(ServerTest, TheNameIsSetEverywhereAtOnce) {
    EXPECT_EQ(SERVER_setServerName(connection, "press", nullptr), TANVORO_RESULT_OK);
    for (const char *key : {"RM4_SERVER", "smb_server_name", "dnsresolver_dns_hostname"})
        EXPECT_EQ(attributes.default_of(0, key), "press");
    EXPECT_EQ(server.received("ATTR_setMultipleDefaults").size(), 1u);
    server.answer("ATTR_setMultipleDefaults", {.result = TANVORO_RESULT_ACCESS_DENIED});
    EXPECT_EQ(SERVER_setServerName(connection, "other", nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(server.accounts.sessions("ATTR"), 0);
}

} // namespace
