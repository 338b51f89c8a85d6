// Accounting: the job log that the printed jobs fill, its searches and its events, and what a broken connection
// does to it.
#include "kit.h"
#include "platform/attribute_list.h"
#include "platform/handle.h"
#include "print_server/acct.h"

#include <thread>

using namespace tanvoro;

namespace {

using Entries = std::vector<RecordOwner<TanvoroAttributes>>;

/// The entries that a call has returned.
Entries take(TanvoroAttributes **list, int32_t count) {
    Entries entries(list, list + count);
    tanvoro_free(list);
    return entries;
}

std::string ids_of(const Entries &entries) {
    std::string ids;
    for (const auto &entry : entries) ids += std::string(find_value(entry.get(), "ID")) + " ";
    return ids;
}

class AcctTest : public testing::Test {
protected:
    void log(const std::string &id, const JobAttributes &attributes = {}) { job_log.add({id, attributes}); }

    Server server;
    Jobs &jobs = server.add<Jobs>(Milliseconds(0));
    JobLog &job_log = server.add<JobLog>(jobs);
    Connection connection{server};
    Session session{connection, ACCT_openSession, ACCT_closeSession};
};

TEST_F(AcctTest, PrintedJobsAreLoggedAndCounted) {
    Follower<TanvoroAccountingEvent> log;
    log.follow(ACCT_getEventsEx, session);
    log.wait_until_ready();
    jobs.add({{"title", "held"}});
    const std::string id = jobs.add({{"title", "Menu"}, {"num pages", "3"}, {"num copies", "2"}, {"color", "yes"}});
    jobs.perform(TANVORO_JOBACTION_PRINT, id);
    const auto events = log.take(1);
    EXPECT_EQ(events.at(0)->event_type, TANVORO_ACCTEVENTTYPE_NEW_ENTRY);
    EXPECT_STREQ(find_value(events.at(0)->attributes, "title"), "Menu");

    TanvoroAttributes **list = nullptr, *counters = nullptr;
    int32_t count = 0;
    ASSERT_EQ(ACCT_getJobLog(session, &list, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ids_of(take(list, count)), id + " ");
    ASSERT_EQ(ACCT_getGlobalPageCounters(session, 0, &counters, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(find_value(counters, "color"), "6");
    freeTanvoroAttributes(counters);
    EXPECT_EQ(ACCT_getGlobalPageCounters(session, 7, &counters, nullptr), TANVORO_RESULT_BAD_DEVICE_INDEX);
}

TEST_F(AcctTest, AJobLogThatDoesNotComeLeavesTheFormerOne) {
    TanvoroAttributes **list = nullptr;
    int32_t count = 0;
    log("7");
    ASSERT_EQ(ACCT_getJobLog(session, &list, &count, nullptr), TANVORO_RESULT_OK);
    server.answer("ACCT_getJobLog", {.cut_before = true});
    EXPECT_EQ(ACCT_getJobLog(session, &list, &count, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    ASSERT_TRUE(list);
    EXPECT_EQ(ids_of(take(list, count)), "7 ");
}

TEST_F(AcctTest, WhoSubscribesAndThenReadsTheLogHasEachEntryOnce) {
    constexpr int entries = 10000;
    constexpr uint64_t first = uint64_t{1} << 33;
    server.keep_calls(false);
    job_log.begin_at(first);
    std::thread printer([&] {
        for (int i = 0; i < entries; i++) log(std::to_string(i));
    });

    std::map<uint64_t, std::string> known; // guarded by the follower's mutex
    std::vector<std::pair<uint64_t, std::string>> news;
    Follower<TanvoroExtendedAccountingEvent> follower([&](const TanvoroExtendedAccountingEvent &event) {
        news.emplace_back(event.log_index64, find_value(event.attributes, "ID"));
    });
    {
        AttributeList selection; // which goes when the subscription stands
        selection.add("ID", nullptr);
        follower.follow([&](auto callback, void *state, TanvoroNBTicket *ticket) {
            return ACCT_getEventsWithSelectedAttributes(session, callback, state, selection.get(), ticket);
        });
        follower.wait_until_ready();
    }
    uint64_t next = 0;
    ASSERT_EQ(ACCT_getFirstIndex(session, &next, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(next, first);
    for (;;) {
        TanvoroAttributes **list = nullptr;
        int32_t count = 0;
        const TanvoroResult result = ACCT_getJobLogPortionEx(session, &list, &count, next, 300, nullptr);
        if (result == TANVORO_RESULT_OFFSET_OUT_OF_RANGE) break;
        ASSERT_EQ(result, TANVORO_RESULT_OK);
        for (const auto &entry : take(list, count)) known[next++] = find_value(entry.get(), "ID");
    }
    printer.join();
    ASSERT_TRUE(follower.wait(
        [&] { return next == first + entries || (!news.empty() && news.back().first == first + entries - 1); }));
    follower.end();
    for (const auto &[index, id] : news)
        if (index >= next) {
            EXPECT_TRUE(known.emplace(index, id).second) << index;
        }
    ASSERT_EQ(known.size(), static_cast<size_t>(entries));
    for (const auto &[index, id] : known) ASSERT_EQ(id, std::to_string(index - first));
}

// ---- Searches

TEST_F(AcctTest, ASearchFindsTheEntriesOnEveryPage) {
    const auto search = [&](const char *id) {
        TanvoroAttributes **list = nullptr;
        int32_t count = -1;
        const TanvoroResult result = ACCT_searchLogByJobID(session, id, &list, &count, nullptr);
        return result == TANVORO_RESULT_OK ? take(list, count) : Entries();
    };
    TanvoroAttributes *latest = nullptr;
    EXPECT_EQ(ACCT_getLatestLogEntryWithSelectedID(session, "7", &latest, nullptr), TANVORO_RESULT_ITEM_NOT_FOUND);
    for (int i = 0; i < 2000; i++) log(std::to_string(i), {{"place", std::to_string(i)}});
    for (const char *id : {"0", "999", "1000", "1999"}) EXPECT_EQ(ids_of(search(id)), std::string(id) + " ");
    EXPECT_TRUE(search("2000").empty());
    EXPECT_TRUE(search(" 7").empty());

    log("7", {{"place", "last"}});
    EXPECT_EQ(search("7").size(), 2u);
    ASSERT_EQ(ACCT_getLatestLogEntryWithSelectedID(session, "7", &latest, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(find_value(latest, "place"), "last");
    freeTanvoroAttributes(latest);
    EXPECT_EQ(ACCT_getLatestLogEntryWithSelectedID(session, nullptr, &latest, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
}

TEST_F(AcctTest, ASearchThatFailsReturnsNothing) {
    for (int i = 0; i < 1500; i++) log("7");
    const auto page = [&](int32_t result) {
        return [result](Call &call) -> int32_t {
            if (call.number("offset") > 0) return result;
            AttributeList entry, nameless, twice;
            entry.add("ID", "7");
            nameless.add("ID", nullptr);
            twice.add("ID", "8").add("ID", "7");
            std::vector<const TanvoroAttributes *> records(1000, entry.get());
            records[0] = nullptr;
            records[1] = nameless.get();
            records[2] = twice.get();
            call.set("jobLog", records);
            return TANVORO_RESULT_OK;
        };
    };
    for (const TanvoroResult result : {TANVORO_RESULT_OFFSET_OUT_OF_RANGE, TANVORO_RESULT_ACCESS_DENIED}) {
        server.answer("ACCT_getJobLogPortion", {.serve = page(result)});
        TanvoroAttributes **list = nullptr;
        int32_t count = -1;
        const bool ends = result == TANVORO_RESULT_OFFSET_OUT_OF_RANGE;
        EXPECT_EQ(ACCT_searchLogByJobID(session, "7", &list, &count, nullptr), ends ? TANVORO_RESULT_OK : result);
        EXPECT_EQ(count, ends ? 997 : 0);
        EXPECT_EQ(list != nullptr, ends);
        take(list, count);
    }
}

TEST_F(AcctTest, ASearchEndsWithItsTicket) {
    const struct {
        const char *name;
        ScriptedAnswer answer;
    } servers[] = {
        {"silent", {.silent = true}},
        {"endless",
         {.serve =
              [](Call &call) {
                  AttributeList entry;
                  call.set("jobLog", std::vector<const TanvoroAttributes *>(1000, entry.add("ID", "8").get()));
                  return 0;
              }}},
    };
    for (const auto &row : servers) {
        SCOPED_TRACE(row.name);
        server.forget();
        server.answer("ACCT_getJobLogPortion", row.answer);
        TanvoroAttributes **list = nullptr;
        int32_t count = 0;
        Ticket ticket;
        EXPECT_EQ(ACCT_searchLogByJobID(session, "7", &list, &count, ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls("ACCT_getJobLogPortion"));
        EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
        EXPECT_EQ(list, nullptr);
    }
}

// ---- Events

TEST_F(AcctTest, MessagesBecomeEvents) {
    for (int i = 0; i < 50; i++) log(std::to_string(i), {{"title", "A"}});
    const auto message = [](int32_t code, int32_t position, std::string text) {
        return Message{.code = code, .arg3 = position, .data = std::move(text)};
    };
    // Without a number in its text, a message tells the position alone.
    const struct {
        Message message;
        std::string plain, extended; // type, position, index and entry; empty: none
    } cases[] = {
        {message(message_job_logged, 7, "42"), "0 7 42", "0 7 42 42"},
        {message(message_job_logged, 7, " 42 "), "0 7 42", "0 7 42 42"},
        {message(message_job_logged, 7, ""), "0 7 7", "0 7 0 7"},
        {message(message_job_logged, 7, "x"), "0 7 7", "0 7 0 7"},
        {message(message_job_logged, 7, "99999999999999999999"), "0 7 7", "0 7 0 7"},
        {message(message_job_logged, 7, "50"), "", ""},
        {message(message_job_logged, -1, ""), "", ""},
        {message(message_log_cleared, 7, "42"), "1 0 -", "1 0 0 -"},
        {message(message_log_rolled, 7, "77"), "2 0 -", "2 0 77 -"},
        {message(message_log_cleared, 0, ""), "1 0 -", "1 0 0 -"},
    };
    const auto id_of = [](const TanvoroAttributes *entry) {
        return entry ? std::string(find_value(entry, "ID")) : "-";
    };
    std::vector<std::string> plain, extended, all, expected_plain, expected_extended;
    Follower<TanvoroAccountingEvent> follower([&](const TanvoroAccountingEvent &event) {
        plain.push_back(std::to_string(event.event_type) + " " + std::to_string(event.log_index) + " " +
                        id_of(event.attributes));
    });
    const auto text_of = [&](const TanvoroExtendedAccountingEvent &event) {
        return std::to_string(event.event_type) + " " + std::to_string(event.log_index) + " " +
               std::to_string(event.log_index64) + " " + id_of(event.attributes);
    };
    Follower<TanvoroExtendedAccountingEvent> selecting([&](const TanvoroExtendedAccountingEvent &event) {
        extended.push_back(text_of(event));
        EXPECT_EQ(event.attributes ? event.attributes->num_attributes : 1, 1);
    });
    Follower<TanvoroExtendedAccountingEvent> whole([&](const TanvoroExtendedAccountingEvent &event) {
        all.push_back(text_of(event));
        EXPECT_EQ(event.attributes ? event.attributes->num_attributes : 2, 2);
    });
    AttributeList selection;
    selection.add("ID", nullptr);
    const auto subscribe = [&](TanvoroAttributes *attributes) {
        return [&, attributes](auto callback, void *state, TanvoroNBTicket *ticket) {
            return ACCT_getEventsWithSelectedAttributes(session, callback, state, attributes, ticket);
        };
    };
    follower.follow(ACCT_getEventsEx, session);
    selecting.follow(subscribe(selection.get()));
    whole.follow(subscribe(nullptr));
    follower.wait_until_ready();
    selecting.wait_until_ready();
    whole.wait_until_ready();
    for (const auto &row : cases) {
        server.broadcast(row.message);
        if (!row.plain.empty()) expected_plain.push_back(row.plain);
        if (!row.extended.empty()) expected_extended.push_back(row.extended);
    }
    follower.take(expected_plain.size());
    selecting.take(expected_extended.size());
    whole.take(expected_extended.size());
    EXPECT_EQ(follower.ticket.count(), static_cast<int32_t>(expected_plain.size()) + 1) << "one for its start";
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(plain, expected_plain);
    EXPECT_EQ(extended, expected_extended);
    EXPECT_EQ(all, expected_extended);
}

TEST_F(AcctTest, AnEntryThatCannotBeHadEndsTheSubscription) {
    for (const TanvoroResult result : {TANVORO_RESULT_TIMEOUT, TANVORO_RESULT_SYSTEM_ERROR}) {
        Follower<TanvoroAccountingEvent> follower;
        follower.follow(ACCT_getEventsEx, session);
        follower.wait_until_ready();
        server.answer("ACCT_getJobLogPortionEx", {.result = result, .times = 1});
        log("7");
        EXPECT_EQ(follower.ticket.result(), result);
    }
}

TEST_F(AcctTest, AnEntryIsReadWhenTheConnectionIsBack) {
    const ShortSleeps sleeps;
    LastingConnection lasting(server);
    Session session(lasting, ACCT_openSession, ACCT_closeSession);
    Follower<TanvoroAccountingEvent> follower;
    follower.follow(ACCT_getEventsEx, session);
    follower.wait_until_ready();
    std::atomic<int32_t> &state = tanvoro_get_tshx(lasting)->fubar;
    state = connection_lost; // calls are refused from now on
    server.forget();
    log("7");
    EXPECT_TRUE(eventually([] { return clock_sleepers() > 0; }));
    state = connection_up;
    EXPECT_STREQ(find_value(follower.take(1).at(0)->attributes, "ID"), "7");
}

TEST_F(AcctTest, TheLogKeepsToItsLimit) {
    Follower<TanvoroExtendedAccountingEvent> log;
    log.follow([&](auto callback, void *state, TanvoroNBTicket *ticket) {
        return ACCT_getEventsWithSelectedAttributes(session, callback, state, nullptr, ticket);
    });
    log.wait_until_ready();
    for (const char *id : {"a", "b", "c", "d", "e"}) this->log(id);
    EXPECT_EQ(log.take(5).size(), 5u);
    const auto entries = [&] {
        TanvoroAttributes **list = nullptr;
        int32_t count = 0;
        EXPECT_EQ(ACCT_getJobLog(session, &list, &count, nullptr), TANVORO_RESULT_OK);
        return ids_of(take(list, count));
    };
    int32_t limit = 0;
    uint64_t first = 0;
    EXPECT_EQ(ACCT_setLimit(session, -1, nullptr), TANVORO_RESULT_BAD_LIMIT);
    EXPECT_EQ(ACCT_setLimit(session, 3, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(ACCT_getLimit(session, &limit, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(limit, 3);
    EXPECT_EQ(ACCT_applyLimit(session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(log.take(1).at(0)->log_index64, 2u);
    EXPECT_EQ(entries(), "c d e ");
    EXPECT_EQ(ACCT_deleteLastJobs(session, 1, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(entries(), "c d ");
    this->log("f");
    EXPECT_EQ(log.take(1).at(0)->log_index64, 5u) << "an index that was there before";
    EXPECT_EQ(ACCT_getFirstIndex(session, &first, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(first, 3u);
    EXPECT_EQ(ACCT_clearJobLog(session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(log.take(1).at(0)->event_type, TANVORO_ACCTEVENTTYPE_JOBLOG_CLEARED);
    EXPECT_EQ(entries(), "");
}

// ---- Broken connections

TEST(AcctBreaks, DeleteNothingTwice) {
    const ShortSleeps sleeps;
    Server server;
    JobLog &log = server.add<JobLog>(server.add<Jobs>());
    LastingConnection connection(server);
    Session session(connection, ACCT_openSession, ACCT_closeSession);
    const struct {
        const char *procedure;
        std::function<TanvoroResult(TanvoroNBTicket *)> call;
        size_t left;
    } deletions[] = {
        {"ACCT_deleteLastJobs", [&](auto *ticket) { return ACCT_deleteLastJobs(session, 2, ticket); }, 3},
        {"ACCT_clearJobLog", [&](auto *ticket) { return ACCT_clearJobLog(session, ticket); }, 0},
    };
    int32_t connections = 1;
    for (int i = 0; i < 5; i++) log.add({"7", {}});
    for (const auto &row : deletions) {
        SCOPED_TRACE(row.procedure);
        server.answer(row.procedure, {.held = true, .times = 1});
        Ticket ticket;
        EXPECT_EQ(row.call(ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(eventually([&] { return log.size() == row.left; }));
        server.cut(); // the work is done, and its answer is lost
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
        EXPECT_TRUE(connection.made(++connections));
        EXPECT_EQ(log.size(), row.left);
        EXPECT_EQ(server.received(row.procedure).size(), 1u);
    }
}

} // namespace
