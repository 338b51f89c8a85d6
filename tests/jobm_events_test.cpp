// The job event channel: the job list and the events behind it, what events carry, the selection, and how a
// subscription ends.
#include "jobm_fixture.h"
#include "platform/connection.h"
#include "platform/trace.h"

#include <thread>

using namespace tanvoro;

namespace {

class JobEventsTest : public testing::Test {
protected:
    Server server;
    Jobs &jobs = server.add<Jobs>(Milliseconds(0));
    JobProgram program{server};
    Session &session = program.session;
};

TEST_F(JobEventsTest, EventsGiveTheQueueOfTheServer) {
    constexpr int connections = 4, changes = 2500;
    server.keep_calls(false);
    for (int i = 0; i < 500; i++) jobs.add({{"title", "early"}});

    const auto work = [&](int seed) {
        JobProgram worker(server);
        Session &session = worker.session;
        std::vector<std::string> own;
        for (int i = 0; i < changes; i++) {
            char id[TANVORO_JOB_ID_MAX] = "";
            if (own.size() < 10) {
                const std::string source = own.empty() ? std::to_string(100001 + seed) : own.front();
                EXPECT_EQ(JOBM_duplicateJob(session, source.c_str(), id, nullptr), TANVORO_RESULT_OK);
                own.push_back(id);
            } else if (i % 7 == 0) {
                EXPECT_EQ(
                    JOBM_performActionForSingleJob(session, TANVORO_JOBACTION_DELETE, own.back().c_str(), nullptr),
                    TANVORO_RESULT_OK);
                own.pop_back();
            } else {
                const std::string title = std::to_string(seed) + "/" + std::to_string(i);
                EXPECT_EQ(
                    JOBM_setJobAttribute(session, own[i % own.size()].c_str(), "title", title.c_str(), nullptr),
                    TANVORO_RESULT_OK);
            }
        }
    };
    std::vector<std::thread> workers;
    for (int i = 0; i < connections; i++) workers.emplace_back(work, i);

    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    JobFollower follower(session, true, [&](const TanvoroJobEvent &event) {
        if (!event.job_id || event.event_type == TANVORO_JOBEVENTTYPE_DELETED) return;
        char *title = nullptr; // a call of the callback's own, for a job that may have gone
        JOBM_getJobAttribute(session, event.job_id, "title", &title, nullptr);
        tanvoro_free(title);
    });
    for (std::thread &worker : workers) worker.join();
    const std::string last = jobs.add();
    EXPECT_TRUE(follower.wait([&] { return follower.queue.contains(last); }));
    const std::lock_guard lock(follower.mutex);
    EXPECT_EQ(follower.queue, queue_of(jobs));
    EXPECT_GT(follower.types.size(), 1000u);
}

TEST_F(JobEventsTest, TheListComesBeforeTheEventsThatItHasOvertaken) {
    for (int i = 0; i < 40; i++) jobs.add();
    std::string added;
    JobFollower follower(session, true, [&](const TanvoroJobEvent &event) {
        if (event.event_type == TANVORO_JOBEVENTTYPE_INITIAL && added.empty()) added = jobs.add();
    });
    ASSERT_TRUE(follower.wait([&] { return follower.types.size() == 42; }));
    follower.end();
    std::vector<TanvoroJobEventType> expected(41, TANVORO_JOBEVENTTYPE_INITIAL);
    expected.push_back(TANVORO_JOBEVENTTYPE_NEW_JOB);
    EXPECT_EQ(follower.types, expected);
    EXPECT_EQ(follower.queue, queue_of(jobs));

    std::vector<int64_t> positions;
    for (const ReceivedCall &call : server.received("JOBM_getJobListWithAttributes"))
        positions.push_back(call.number("skip"));
    EXPECT_EQ(positions, (std::vector<int64_t>{0, 16, 32}));
    EXPECT_EQ(server.accounts.sessions("JOBM"), 1) << "the program's own";
}

TEST_F(JobEventsTest, ACallbackThatThrowsGetsTheRestOfTheList) {
    jobs.add();
    jobs.add();
    JobFollower follower(session, true, [](const TanvoroJobEvent &event) {
        if (event.job_id) throw 1;
    });
    EXPECT_TRUE(follower.wait([&] { return follower.listed; }));
}

// ---- What events carry

std::string text_of(const TanvoroAttributes *attributes) {
    std::string text;
    for (const Attribute &entry : entries(attributes)) {
        text += " " + std::string(entry.key);
        if (entry.value) text += "=" + std::string(entry.value);
        if (entry.locked) text += "!";
        if (entry.nested) text += " {" + text_of(entry.nested) + " }";
    }
    return text;
}

std::string text_of(const TanvoroJobEvent &event) {
    const std::string type = trpc_enum_TanvoroJobEventType_get_name(event.event_type);
    std::string text = type.substr(std::string("TANVORO_JOBEVENTTYPE_").size());
    for (const int32_t number : {event.int_1, event.int_2, event.int_3, event.device_index})
        text += " " + std::to_string(number);
    return text + " " + (event.job_id ? event.job_id : "-") + ":" + text_of(event.attributes);
}

/// Texts with a NUL behind each; a mark is one too.
std::string payload(std::initializer_list<const char *> texts) {
    std::string data;
    for (const char *text : texts) data.append(text).push_back('\0');
    return data;
}

TEST_F(JobEventsTest, MessagesBecomeEvents) {
    std::string deep = payload({"J"});
    for (int i = 0; i < 1000; i++) deep += payload({"a", "b", "U", "S"});
    const struct {
        Message message;
        std::string event; // empty: none
    } cases[] = {
        {{message_new_job, 0, 9, 9,
          payload({"J", "title", "A", "L", "T", "P", "device index", "2", "U", "T", "N"})},
         "NEW_JOB -1 -1 -1 2 J: title=A! device index=2"},
        {{message_new_job, 0, 0, 0, payload({"J", ""})}, "NEW_JOB -1 -1 -1 0 J:"},
        {{message_new_job}, "NEW_JOB -1 -1 -1 0 :"},
        {{message_new_job, 0, 0, 0, payload({"J", "a", "", "U", "S", "device index", "5", "U", "T", "N", "N"})},
         "NEW_JOB -1 -1 -1 0 J: a= { device index=5 }"},
        {{message_new_job, 0, 0, 0, payload({"J", "a", "", "U", "S", "", "P", "b", "c", "U", "S", "", "N"})},
         "NEW_JOB -1 -1 -1 0 J: a b=c"},
        {{message_new_job, 0, 0, 0, payload({"J", "a", "b", "U", "T", "P", "c", "d", "U"})},
         "NEW_JOB -1 -1 -1 0 J: a=b"},
        {{message_new_job, 0, 0, 0, payload({"J", "a", "b", "X", "Y", "Z", "c", "d", "U", "T", "N"})},
         "NEW_JOB -1 -1 -1 0 J: a=b!"},
        {{message_change, 0, '/', 1, payload({"J", "copies", "3"})}, "CHANGED -1 -1 -1 0 J: copies=3!"},
        {{message_change, 0, '/', 0, payload({"J", "copies", "3", "1"})}, "CHANGED -1 -1 -1 1 J: copies=3"},
        {{message_change, 0, '/', 0, payload({"J", "copies", "3", "1"}) + "0"}, "CHANGED -1 -1 -1 1 J: copies"},
        {{message_change, 0, '/', 0, payload({"J", "/x//y/z/", "v"})},
         "CHANGED -1 -1 -1 0 J: x= { y= { z= { =v } } }"},
        {{message_change, 0, 0, 0, payload({"J", "x/y", "v"})}, "CHANGED -1 -1 -1 0 J: x/y=v"},
        {{message_preview, 0, 0, 0, payload({"J"})}, ""},
        {{message_deleted, 0, 0, 0, payload({"J", "title", "A"})}, "DELETED -1 -1 -1 0 J:"},
        {{message_deleted, 0, 0, 0, payload({"J", "title", "A", "U", "T", "N"})}, "DELETED -1 -1 -1 0 J: title=A"},
        {{message_page_printed, 0, 2, 7, payload({"J"})}, "PAGE_PRINTED -1 7 -1 2 J:"},
        {{message_rip_progress, 0, 2, 7, payload({"J"})}, "RIP_PROGRESS 2 -1 7 0 J:"},
        {{message_coalesced_change, 0, 2, 7, payload({"J", "a", "b", "U", "T", "N"})}, ""},
        {{message_raster_progress, 0, 2, 7, payload({"J"})}, "RIP_PROGRESS_RASTER 2 7 -1 0 J:"},
        {{message_redirect_start, 0, 2, 7, payload({"J", "device index", "x", "U", "T", "N"})},
         "REDIRECT_START -1 -1 -1 2 J: device index=x"},
        {{message_redirect_end, 0, 2, 7, payload({"J", "device index", "4", "U", "T", "N"})},
         "REDIRECT_END -1 -1 -1 4 J: device index=4"},
        {{message_page_committed, 0, 2, 7, payload({"J", "device index", "4", "U", "T", "N"})},
         "PAGE_COMMITTED -1 7 -1 2 J: device index=4"},
        {{message_document_page, 0, 2, 7, payload({"J", "device index", "4", "U", "T", "N"})},
         "DOCUMENT_PAGE_PRINTED -1 7 -1 4 J: device index=4"},
        {{message_job_list, 0, session->session_id, 0, payload({"J", ""})}, "INITIAL -1 -1 -1 0 J:"},
        {{message_job_list, 0, session->session_id + 1, 0, payload({"J", ""})}, ""},
        {{message_job_list, 0, session->session_id, 1, payload({"J", ""})}, ""},
        {{message_coalesced_change, 0, 0, 0, deep}, ""},
        {{message_new_job, 0, 0, 0, deep}, "deep"},
    };
    int complaints = 0;
    tanvoro_trpc_trace_set_hook(
        [](char *text, void *count) {
            if (std::strstr(text, "parse error for job event")) ++*static_cast<int *>(count);
        },
        &complaints);
    std::vector<std::string> events, expected;
    JobFollower follower(session, false, [&](const TanvoroJobEvent &event) { events.push_back(text_of(event)); });
    follower.wait_until_ready();
    for (const auto &[message, event] : cases) {
        server.send(tanvoro_lookup_con_handle(program.connection), message);
        if (!event.empty()) expected.push_back(event);
    }
    ASSERT_TRUE(follower.wait([&] { return follower.types.size() == expected.size(); }));
    follower.end();
    tanvoro_trpc_trace_set_hook(nullptr, nullptr);
    EXPECT_GT(std::exchange(events.back(), "deep").size(), 1000u);
    EXPECT_EQ(events, expected);
    EXPECT_GE(complaints, 3);
}

TEST_F(JobEventsTest, CopiesOutliveTheCallback) {
    TanvoroJobEvent *copy = nullptr, *end = nullptr;
    jobs.add({{"title", "A"}});
    JobFollower follower(session, true, [&](TanvoroJobEvent &event) {
        EXPECT_TRUE(event.server_handle == program.connection);
        EXPECT_EQ(JOBM_duplicateTanvoroJobEvent(program.connection, event.job_id ? &copy : &end, &event),
                  TANVORO_RESULT_OK);
    });
    ASSERT_TRUE(follower.wait([&] { return follower.listed; }));
    follower.end();
    EXPECT_STREQ(find_value(copy->attributes, "title"), "A");
    EXPECT_TRUE(copy->server_handle != program.connection);
    EXPECT_EQ(end->job_id, nullptr);
    EXPECT_EQ(end->attributes, nullptr);

    EXPECT_EQ(INIT_forceDisconnect(program.connection), TANVORO_RESULT_OK);
    TanvoroJobEvent *second = nullptr;
    EXPECT_EQ(JOBM_duplicateTanvoroJobEvent(program.connection, &second, copy), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(JOBM_duplicateTanvoroJobEvent(nullptr, &second, copy), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_duplicateTanvoroJobEvent(nullptr, &second, nullptr), TANVORO_RESULT_BAD_PARAM);
    for (TanvoroJobEvent *event : {copy, end, second})
        EXPECT_EQ(JOBM_freeTanvoroJobEvent(program.connection, event), TANVORO_RESULT_OK);
}

// ---- What a subscription asks for

TEST_F(JobEventsTest, SelectionsPass) {
    struct Entry {
        const char *key, *value;
        bool locked = false;
    };
    const Message events[] = {
        {message_change, 0, 0, 0, payload({"J", "status", "ripping"})},
        {message_change, 0, 0, 0, payload({"K", "title", "A"})},
        {message_rip_progress, 0, 0, 0, payload({"L"})},
    };
    const struct {
        std::vector<Entry> selection;
        std::string jobs; // whose events pass
    } cases[] = {
        {{{"status", nullptr}}, "JL"},          {{{"status", "done ripping"}}, "L"},
        {{{"/status/page", "5"}}, "JL"},        {{{"ID", "J", true}}, "JL"},
        {{{"ID", "J"}, {"title", "A"}}, "JKL"}, {{{"ID", "J", true}, {"title", "A"}}, "JL"},
        {{{"title", "A", true}}, "JKL"},        {{{"title", "A", true}, {"status", nullptr}}, "JL"},
    };
    for (const auto &test : cases) {
        AttributeList selection;
        for (const Entry &entry : test.selection) selection.add(entry.key, entry.value, entry.locked);
        std::string passed;
        JobFollower follower([&](const TanvoroJobEvent &event) { passed += event.job_id; });
        follower.follow(JOBM_getFilteredEvents, session, false, false, selection.get());
        follower.wait_until_ready();
        for (const Message &event : events) server.broadcast(event);
        EXPECT_TRUE(follower.wait([&] { return passed.ends_with('L'); }));
        follower.end();
        EXPECT_EQ(passed, test.jobs) << test.selection.front().key;
    }
    const auto masks = server.received("JOBM_registerMask");
    ASSERT_EQ(masks.size(), 2 * std::size(cases));
    for (size_t i = 0; i < masks.size(); i++) {
        EXPECT_EQ(masks[i].number("con_handle"), tanvoro_lookup_con_handle(program.connection));
        EXPECT_EQ(masks[i].has("mask"), i % 2 == 0);
    }
}

TEST_F(JobEventsTest, SomeServersTakeNoSelectionOrCombineNoChanges) {
    const struct {
        int32_t protocol, minor;
        bool custom_impose;
        size_t masks;
        TanvoroJobEventType change;
    } cases[] = {
        {11, 16, true, 0, TANVORO_JOBEVENTTYPE_CHANGED},
        {12, 16, false, 0, TANVORO_JOBEVENTTYPE_CHANGED},
        {12, 17, true, 2, TANVORO_JOBEVENTTYPE_COALESCED_CHANGE},
    };
    const std::string job = jobs.add();
    for (const auto &test : cases) {
        server.welcome({.version = test.protocol}, 1);
        JobProgram old(server);
        tanvoro_get_tshx(old.connection)->custom_impose = test.custom_impose;
        server.answer("JOBM_query_api_version",
                      {.serve = outputs("major_version", 3, "minor_version", test.minor)});
        server.forget();
        AttributeList selection;
        selection.add("title", nullptr);
        JobFollower follower;
        follower.follow(JOBM_getFilteredEvents, old.session, false, true, selection.get());
        follower.wait_until_ready();
        jobs.change(job, {{"title", "A"}, {"notes", std::to_string(test.minor)}});
        jobs.change(job, {{"title", "B"}});
        EXPECT_TRUE(follower.wait([&] { return follower.types.size() == 2; }));
        follower.end();
        EXPECT_EQ(follower.types, std::vector(2, test.change));
        EXPECT_EQ(server.received("JOBM_registerMask").size(), test.masks);
    }
}

TEST_F(JobEventsTest, AnOlderServerMayTakeThePlaceOfOneThatCombinesChanges) {
    clock_set_speed(20);
    const std::string job = jobs.add();
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    JobFollower follower;
    follower.follow(JOBM_getFilteredEvents, own, false, true, nullptr);
    follower.wait_until_ready();
    for (const int32_t minor : {16, 17}) { // and a newer one that of the older one
        server.answer("JOBM_query_api_version", {.serve = outputs("major_version", 3, "minor_version", minor)});
        cut_noticeably(server, connection);
        ASSERT_TRUE(server.wait_for_interest(message_change));
        jobs.change(job, {{"title", std::to_string(minor)}});
        const std::string last = jobs.add();
        EXPECT_TRUE(follower.wait([&] { return follower.queue.contains(last); }));
    }
    follower.end();
    EXPECT_EQ(follower.types, (std::vector<int32_t>{TANVORO_JOBEVENTTYPE_CHANGED, TANVORO_JOBEVENTTYPE_NEW_JOB,
                                                    TANVORO_JOBEVENTTYPE_CHANGED, TANVORO_JOBEVENTTYPE_NEW_JOB}));
    clock_set_speed(1);
}

TEST_F(JobEventsTest, AServerThatIsSlowToTellItsVersionIsNoOlderOne) {
    clock_set_speed(20);
    const std::string job = jobs.add();
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    JobFollower follower;
    follower.follow(JOBM_getFilteredEvents, own, false, true, nullptr);
    follower.wait_until_ready();
    server.forget();
    server.answer("JOBM_query_api_version", {.silent = true, .times = 1});
    ASSERT_EQ(INIT_setTimeout(connection, 1, nullptr), TANVORO_RESULT_OK);
    cut_noticeably(server, connection);
    EXPECT_TRUE(server.wait_for_calls("JOBM_query_api_version", 2));
    jobs.change(job, {{"title", "A"}});
    EXPECT_TRUE(follower.wait([&] { return !follower.types.empty(); }));
    follower.end();
    EXPECT_EQ(follower.types, std::vector<int32_t>{TANVORO_JOBEVENTTYPE_COALESCED_CHANGE});
    clock_set_speed(1);
}

TEST_F(JobEventsTest, ANewIdIsANewJobOnSomeServers) {
    char tag[] = "qpl4";
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(program.connection);
    char *const protocol = std::exchange(extension->protocol, tag);
    const std::string job = jobs.add({{"title", "A"}});
    std::vector<std::string> events;
    JobFollower follower(session, false, [&](const TanvoroJobEvent &event) {
        const char *title = find_value(event.attributes, "title");
        events.push_back(std::to_string(event.event_type) + event.job_id + (title ? title : ""));
    });
    follower.wait_until_ready();
    for (const char *id : {"J", job.c_str()})
        server.broadcast({.code = message_change, .data = payload({"J", "ID", id})});
    EXPECT_TRUE(follower.wait([&] { return events.size() == 3; }));
    follower.end();
    EXPECT_EQ(events, (std::vector<std::string>{"3J", "2J", "1" + job + "A"}));
    extension->protocol = protocol;
}

// ---- The end

TEST_F(JobEventsTest, AListWithoutEndEndsWithTheSubscription) {
    jobs.add();
    const RecordOwner<TanvoroAttributes> attributes(copy_record(AttributeList().add("title", "A").get()));
    server.answer("JOBM_getNumJobs", {.serve = outputs("num_jobs", INT32_MAX)});
    server.answer("JOBM_getJobListWithAttributes", {.serve = [&](Call &call) {
                      call.set("job_list", {"J"});
                      call.set("attributes", std::vector<const TanvoroAttributes *>{attributes.get()});
                      return 0;
                  }});
    JobFollower follower(program.session, true);
    ASSERT_TRUE(server.wait_for_calls("JOBM_getJobListWithAttributes", 3));
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
}

TEST_F(JobEventsTest, AListOutlastsItsConnectionOrHasNoEnd) {
    clock_set_speed(20);
    for (int i = 0; i < 40; i++) jobs.add();
    std::vector<std::string> listed;
    const auto cut_after = [&](size_t count) {
        return [&, count](const TanvoroJobEvent &event) {
            if (event.event_type != TANVORO_JOBEVENTTYPE_INITIAL || !event.job_id) return;
            listed.push_back(event.job_id);
            if (listed.size() != count) return;
            const int32_t uid = event.server_handle->uid;
            jobs.perform(TANVORO_JOBACTION_DELETE, listed.front()); // so that the others move up
            jobs.change(listed[1], {{"title", "B"}});
            server.cut(); // behind them: the next link may be there at once, and would bring the news of them, too
            EXPECT_TRUE(
                eventually([&] { return !is_connected(event.server_handle) || event.server_handle->uid != uid; }));
        };
    };
    for (const size_t count : {16, 39}) {
        listed.clear();
        LastingConnection connection(server);
        Session own(connection, JOBM_openSession, JOBM_closeSession);
        JobFollower follower(own, true, cut_after(count));
        EXPECT_TRUE(follower.wait([&] { return follower.listed && follower.queue == queue_of(jobs); }))
            << "a job has gone with the link, and another has changed";
        follower.end();
        EXPECT_EQ(std::ranges::count(follower.types, TANVORO_JOBEVENTTYPE_CHANGED), 1) << "no other has";
        EXPECT_EQ(std::ranges::count(std::ranges::find(follower.types, TANVORO_JOBEVENTTYPE_CHANGED),
                                     follower.types.end(), TANVORO_JOBEVENTTYPE_INITIAL),
                  0)
            << "live events come behind the list";
        std::vector<std::string> expected = {listed.front()};
        for (const JobPointer &job : jobs.all()) expected.push_back(job->id);
        EXPECT_EQ(listed, expected) << "each job once";
    }
    listed.clear();
    Connection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    JobFollower follower(own, true, cut_after(16));
    EXPECT_EQ(follower.ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_FALSE(follower.listed);
    clock_set_speed(1);
}

TEST_F(JobEventsTest, AListThatIsReadAgainTellsOnlyOfSelectedChanges) {
    const std::string selected = jobs.add(), other = jobs.add();
    AttributeList selection;
    selection.add("ID", selected.c_str(), true);
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    JobFollower follower([&](const TanvoroJobEvent &event) {
        if (!event.job_id || event.job_id != other) return;
        for (const std::string &job : {selected, other}) jobs.change(job, {{"title", "A"}});
        cut_noticeably(server, connection);
    });
    follower.follow(JOBM_getFilteredEvents, own, true, false, selection.get());
    follower.wait_until_ready();
    follower.end();
    EXPECT_EQ(follower.queue[selected]["title"], "A");
    EXPECT_EQ(std::ranges::count(follower.types, TANVORO_JOBEVENTTYPE_CHANGED), 1);
}

TEST_F(JobEventsTest, NewsOfALostLinkIsOlderThanTheListBehindIt) {
    const std::string job = jobs.add({{"notes1", "1"}});
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    server.answer("JOBM_getNumJobs", {.silent = true, .times = 1}); // the list takes its time
    JobFollower follower(own, true);
    ASSERT_TRUE(server.wait_for_calls("JOBM_getNumJobs"));
    const std::string gone = jobs.add();
    jobs.change(job, {{"notes1", "2"}});
    server.broadcast({.code = message_page_printed, .data = job + '\0'});
    server.answer("JOBM_setJobAttribute", {.delay = 1ms}); // so that the answer comes behind the news
    EXPECT_EQ(JOBM_setJobAttribute(own, job.c_str(), "notes2", "", nullptr), TANVORO_RESULT_OK);
    server.welcome({.refusal = -16}, 1); // the next link takes a moment
    cut_noticeably(server, connection);
    jobs.perform(TANVORO_JOBACTION_DELETE, gone);
    jobs.change(job, {{"notes1", "3"}});
    EXPECT_TRUE(follower.wait([&] { return follower.listed; }));
    const std::string last = jobs.add();
    EXPECT_TRUE(follower.wait([&] { return follower.queue.contains(last); }));
    const std::lock_guard lock(follower.mutex);
    EXPECT_EQ(follower.queue, queue_of(jobs));
    EXPECT_EQ(std::ranges::count(follower.types, TANVORO_JOBEVENTTYPE_PAGE_PRINTED), 1)
        << "of pages the list knows nothing";
}

TEST_F(JobEventsTest, OnlyACancelEndsASubscription) {
    clock_set_speed(20);
    jobs.add();
    for (const char *procedure : {"JOBM_openSession", "JOBM_lockJobList", "JOBM_getJobListWithAttributes", ""}) {
        server.forget();
        if (*procedure) server.answer(procedure, {.held = true, .times = 1});
        JobFollower follower(session, true);
        if (*procedure)
            EXPECT_TRUE(server.wait_for_calls(procedure));
        else
            follower.wait_until_ready();
        int32_t result = 0;
        EXPECT_EQ(NB_checkTicket(follower.ticket, nullptr, nullptr, &result), TANVORO_RESULT_OK);
        EXPECT_EQ(result, TANVORO_RESULT_PENDING);
        EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED) << procedure;
        EXPECT_EQ(follower.listed, !*procedure) << "only a whole list has an end";
        server.release();
    }
    for (int i = 0; i < 30; i++) jobs.add();
    {
        JobFollower canceled(session, true, [&](const TanvoroJobEvent &) { NB_cancel(canceled.ticket); });
        EXPECT_EQ(NB_block(canceled.ticket), TANVORO_RESULT_OK);
        EXPECT_LT(canceled.types.size(), 31u) << "the page under way";
        EXPECT_FALSE(canceled.listed);
    }
    JobFollower follower(session, true);
    follower.wait_until_ready();
    server.cut();
    EXPECT_TRUE(server.wait_for_connections(0));
    EXPECT_EQ(NB_cancel(follower.ticket), TANVORO_RESULT_OK);
    EXPECT_EQ(NB_block(follower.ticket), TANVORO_RESULT_OK);
    clock_set_speed(1);
}

TEST_F(JobEventsTest, AServerThatAnswersNothingHoldsUpNoCancel) {
    AttributeList selection;
    selection.add("title", nullptr);
    JobFollower follower;
    follower.follow(JOBM_getFilteredEvents, session, false, false, selection.get());
    follower.wait_until_ready();
    server.answer("JOBM_registerMask", {.silent = true}); // which removes the selection
    clock_set_speed(20);
    const Moment start = clock_now();
    EXPECT_EQ(follower.ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_LT(clock_now() - start, 8s) << "nobody needs that answer";
    clock_set_speed(1);
}

} // namespace
