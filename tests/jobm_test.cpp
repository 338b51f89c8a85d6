// Jobs against the print server: lists, attributes, document settings, actions, and what becomes of a job.
#include "jobm_fixture.h"
#include "print_server/attr.h"

using namespace tanvoro;

namespace {

using Texts = std::vector<std::string>;

class JobsTest : public testing::Test {
protected:
    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    JobProgram program{server};
    Session &session = program.session;
};

// ---- Lists

/// A page of the job list, as a program reads it.
struct Page {
    explicit Page(int32_t room) : ids(static_cast<size_t>(room)), count(room) {}
    ~Page() {
        for (int32_t i = 0; jobs && i < count; i++) freeTanvoroAttributes(jobs[i]);
        tanvoro_free(jobs);
    }
    Texts titles() const {
        Texts titles;
        for (int32_t i = 0; i < count; i++) titles.emplace_back(find_value(jobs[i], "title"));
        return titles;
    }

    IdBuffers ids;
    int32_t count;
    TanvoroAttributes **jobs = nullptr;
};

TEST_F(JobsTest, ListsArePaged) {
    Texts ids;
    for (const char *title : {"a", "b", "c", "d", "e"}) ids.push_back(jobs.add({{"title", title}}));
    int32_t number = 0;
    EXPECT_EQ(JOBM_getNumJobs(session, &number, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(number, 5);

    const struct {
        int32_t skip, max, room;
        Texts titles;
    } cases[] = {{0, 0, 8, {"a", "b", "c", "d", "e"}},
                 {0, 0, 2, {"a", "b"}},
                 {1, 3, 8, {"b", "c", "d"}},
                 {4, 3, 3, {"e"}},
                 {5, 1, 1, {}}};
    for (const auto &[skip, max, room, titles] : cases) {
        Page plain(room), full(room);
        EXPECT_EQ(JOBM_getJobList(session, skip, max, plain.ids.places(), &plain.count, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(
            JOBM_getJobListWithAttributes(session, skip, max, full.ids.places(), &full.jobs, &full.count, nullptr),
            TANVORO_RESULT_OK);
        EXPECT_EQ(full.titles(), titles);
        EXPECT_EQ(full.ids.texts(full.count), plain.ids.texts(plain.count));
        EXPECT_EQ(full.ids.texts(full.count), Texts(ids.begin() + skip, ids.begin() + skip + titles.size()));
    }
}

TEST_F(JobsTest, ASelectionNamesAttributesAndJobs) {
    jobs.add({{"title", "a"}, {"media", "plain"}});
    jobs.add({{"title", "b"}, {"media", "coated"}});
    const std::string ripping = jobs.begin({{"title", "c"}});

    Page page(4);
    AttributeList selection;
    selection.add("title", nullptr).add("media", "coated");
    EXPECT_EQ(JOBM_getJobListWithSelectedAttributes(session, 0, 0, page.ids.places(), selection.get(), &page.jobs,
                                                    &page.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(page.titles(), Texts{"b"});
    EXPECT_EQ(page.jobs[0]->num_attributes, 2);

    AttributeList spooling;
    spooling.add("is spooling?", "yes");
    EXPECT_EQ(JOBM_deleteJobsWithSelectedAttributes(session, spooling.get(), nullptr), TANVORO_RESULT_OK);
    EXPECT_THROW(jobs.find(ripping), Refusal);
    EXPECT_EQ(jobs.all().size(), 2u);
}

TEST_F(JobsTest, ALockedListStaysAsItIs) {
    const std::string job = jobs.add({{"title", "a"}});
    EXPECT_EQ(JOBM_lockJobList(session, nullptr), TANVORO_RESULT_OK);
    jobs.add();
    jobs.perform(TANVORO_JOBACTION_DELETE, job);
    Page locked(4), unlocked(4);
    EXPECT_EQ(JOBM_getJobList(session, 0, 0, locked.ids.places(), &locked.count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(locked.ids.texts(locked.count), Texts{job});
    EXPECT_EQ(JOBM_unlockJobList(session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_getJobList(session, 0, 0, unlocked.ids.places(), &unlocked.count, nullptr), TANVORO_RESULT_OK);
    EXPECT_NE(unlocked.ids.texts(unlocked.count), Texts{job});
}

TEST_F(JobsTest, NothingFromTheServerOverrunsTheProgram) {
    TanvoroAttributes empty{};
    const std::vector<const TanvoroAttributes *> records(20, &empty);
    server.answer("JOBM_getJobListWithAttributes",
                  {.serve = outputs("job_list", Texts(20, std::string(63, 'x')), "attributes", records)});
    Page page(4);
    EXPECT_EQ(JOBM_getJobListWithAttributes(session, 0, 0, page.ids.places(), &page.jobs, &page.count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(page.ids.texts(page.count), Texts(4, std::string(63, 'x')));
    int32_t no_count = -1;
    EXPECT_EQ(JOBM_getJobList(session, 0, 0, page.ids.places(), &no_count, nullptr), TANVORO_RESULT_BAD_PARAM);

    server.answer("JOBM_getNumJobs", {.serve = outputs("num_jobs", 100)});
    {
        JobFollower follower(session, true);
        EXPECT_TRUE(follower.wait([&] { return follower.listed; }));
        EXPECT_EQ(follower.types.size(), 2u) << "each job once, and the end";
    }
    server.answer("JOBM_duplicateJob", {.serve = outputs("new_job_id", std::string(64, 'x'))});
    char id[TANVORO_JOB_ID_MAX] = "?";
    EXPECT_EQ(JOBM_duplicateJob(session, "J", id, nullptr), TANVORO_RESULT_PROTOCOL_ERROR);
    EXPECT_STREQ(id, "");
}

/// The answer looks like a lost link, so the call is made again.
TEST_F(JobsTest, AListIsNeverShorterThanItsCount) {
    clock_set_speed(20);
    LastingConnection lasting(server);
    Session session(lasting, JOBM_openSession, JOBM_closeSession);
    const auto answer = [](Call &call) {
        const TanvoroAttributes empty{};
        call.set("job_list", Texts{"1", "2"});
        call.set("attributes", std::vector<const TanvoroAttributes *>{&empty, &empty});
        return TANVORO_RESULT_CONNECTION_FAILED;
    };
    for (const bool waits : {true, false}) {
        server.answer("JOBM_getJobListWithAttributes", {.serve = answer, .times = 1});
        server.answer("JOBM_getJobListWithAttributes", {.unknown = true, .times = 1});
        Page page(16);
        Ticket ticket;
        const TanvoroResult result =
            JOBM_getJobListWithAttributes(session, 0, 0, page.ids.places(), &page.jobs, &page.count,
                                          waits ? nullptr : static_cast<TanvoroNBTicket *>(ticket));
        EXPECT_EQ(waits ? result : ticket.result(), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
        EXPECT_EQ(page.jobs, nullptr);
    }
    clock_set_speed(1);
}

// ---- Attributes

TEST_F(JobsTest, AttributesCanBeChanged) {
    const std::string job = jobs.add({{"title", "A"}, {"media", "plain"}});
    const char *id = job.c_str();
    EXPECT_EQ(JOBM_setJobAttribute(session, id, "media", "coated", nullptr), TANVORO_RESULT_OK);
    AttributeList inner, changes;
    inner.add("queued for printing?", "yes");
    changes.add("title", "B", true).add("post rip settings", nullptr, false, inner.get());
    EXPECT_EQ(JOBM_setJobAttributes(session, id, changes.get(), nullptr), TANVORO_RESULT_OK);

    char *value = nullptr;
    EXPECT_EQ(JOBM_getJobAttribute(session, id, "media", &value, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(value), "coated");
    EXPECT_EQ(JOBM_getDocumentSetting(session, id, "media", &value, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(value), "plain");
    EXPECT_EQ(JOBM_revertValueToDocumentSetting(session, id, "media", &value, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(taken(value), "plain");

    TanvoroAttributes *all = nullptr, *nested = nullptr;
    EXPECT_EQ(JOBM_getJobAttributes(session, id, &all, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(find_value(all, "title"), "B");
    EXPECT_STREQ(find_value(all, "media"), "plain");
    freeTanvoroAttributes(all);
    EXPECT_EQ(JOBM_getJobKeyAttributes(session, id, "post rip settings", &nested, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(find_value(nested, "queued for printing?"), "yes");
    freeTanvoroAttributes(nested);

    EXPECT_EQ(JOBM_getJobAttribute(session, id, "colour", &value, nullptr), TANVORO_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(JOBM_getJobAttribute(session, "J", "media", &value, nullptr), TANVORO_RESULT_JOB_NOT_FOUND);

    server.answer("JOBM_checkConstraint", {.serve = outputs("conflict_key", "duplex", "conflict_value", "Yes",
                                                            "solution_values", Texts{"plain", "coated"})});
    char *key = nullptr, **solutions = nullptr;
    int32_t number = 0;
    EXPECT_EQ(
        JOBM_checkConstraint(session, id, "media", "transparency", &key, &value, &solutions, &number, nullptr),
        TANVORO_RESULT_OK);
    EXPECT_EQ(taken(key) + taken(value), "duplexYes");
    ASSERT_EQ(number, 2);
    EXPECT_STREQ(solutions[1], "coated");
    freeStringList(solutions, number);
}

TEST_F(JobsTest, DefaultsCompleteAttributes) {
    Attributes &attributes = server.add<Attributes>();
    attributes.add(2, {"duplex", "job", "output", TANVORO_ATTR_TYPE_STRING, "Tumble"});
    attributes.add(2, {"media", "job", "paper", TANVORO_ATTR_TYPE_STRING, "labels"});
    const std::string job = jobs.add({{"device index", "2"}, {"media", "coated"}});
    const auto read = [&](const char *scope) {
        TanvoroAttributes *list = nullptr;
        EXPECT_EQ(JOBM_getJobAttributesEx(session, job.c_str(), scope, &list, nullptr), TANVORO_RESULT_OK);
        return RecordOwner<TanvoroAttributes>(list);
    };
    const auto plain = read(nullptr), unknown = read("no such scope"), full = read("job");
    EXPECT_EQ(unknown->num_attributes, plain->num_attributes);
    ASSERT_EQ(full->num_attributes, plain->num_attributes + 1) << "device 2 has no copies";
    EXPECT_STREQ(full->keys[plain->num_attributes], "duplex");
    EXPECT_STREQ(find_value(full.get(), "duplex"), "Tumble");
    EXPECT_STREQ(find_value(full.get(), "media"), "coated");
    EXPECT_EQ(server.received("ATTR_openSession").size(), 2u);
    EXPECT_EQ(server.accounts.sessions("ATTR"), 0);
    EXPECT_EQ(server.received("ATTR_getDefault").size(), 2u);

    server.answer("JOBM_getJobAttributes", {.silent = true});
    server.forget();
    TanvoroAttributes *list = nullptr;
    Ticket ticket;
    EXPECT_EQ(JOBM_getJobAttributesEx(session, job.c_str(), "job", &list, ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("JOBM_getJobAttributes"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(list, nullptr);
}

// ---- Actions

TEST_F(JobsTest, ActionsReachEveryJobOrNone) {
    const std::string job = jobs.add(), other = jobs.add(), spooling = jobs.begin();
    const char *list[] = {job.c_str(), other.c_str(), spooling.c_str()};
    EXPECT_EQ(JOBM_performAction(session, list, 3, TANVORO_JOBACTION_PRINT, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ((*jobs.find(job))["status"], "done spooling");
    EXPECT_EQ(JOBM_performAction(session, list, -1, TANVORO_JOBACTION_PRINT, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_performAction(session, nullptr, 1, TANVORO_JOBACTION_PRINT, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(JOBM_performAction(session, list, 3, TANVORO_JOBACTION_DELETE, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(jobs.all().empty());

    char copy[TANVORO_JOB_ID_MAX];
    const std::string source = jobs.add({{"title", "A"}});
    EXPECT_EQ(JOBM_duplicateJob(session, source.c_str(), copy, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ((*jobs.find(copy))["title"], "A");
    AttributeList settings;
    settings.add("media", "labels");
    EXPECT_EQ(JOBM_performActionWithAttrs(session, copy, TANVORO_JOBACTION_FORCE_PRINT, settings.get(),
                                          TANVORO_FPA_TRAY, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ((*jobs.find(copy))["media"], "labels");
    EXPECT_EQ(server.received("JOBM_performActionWithAttrs").at(0).number("extra_action"), TANVORO_FPA_TRAY);
    EXPECT_EQ(JOBM_deletePreparse(session, copy, true, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_performActionForSingleJob(session, TANVORO_JOBACTION_HOLD, nullptr, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
}

TEST_F(JobsTest, ProofPrintsAreMadeOfADuplicate) {
    const Texts usual = {"display hidden?=yes!", "delete by ui=yes!", "print type=proof print!", "num copies=1"};
    const Texts first_record = {"QVOutPrintUnits=Records", "QVOutPrintRange=1", "QVPageRange"};
    const Texts imposed = {"QVInpPrintUnits=Records",
                           "QVInpPrintRange=1",
                           "QVOutPrintUnits=None",
                           "QVPageRange",
                           "QVPrintUnits",
                           "QVPrintRange"};
    const struct {
        JobAttributes job;
        Texts more;
    } cases[] = {
        {{}, {}},
        {{{"pdl", "PDF"}, {"record count", "12"}}, {}},
        {{{"pdl", "pdf"}, {"record count", "0"}}, {}},
        {{{"pdl", "pdf"}, {"QVImpLayout", "2up"}}, {}},
        {{{"pdl", "postscript"}, {"record count", " 12 records"}}, first_record},
        {{{"pdl", "vipp"}, {"QVImpLayout", "2up"}}, imposed},
    };
    for (const auto &[attributes, more] : cases) {
        server.forget();
        const std::string job = jobs.add(attributes);
        const char *list[] = {job.c_str(), "J", job.c_str()};
        EXPECT_EQ(JOBM_performAction(session, list, 3, TANVORO_JOBACTION_PROOF_PRINT, nullptr), TANVORO_RESULT_OK)
            << "the result of the last job";
        const auto changes = server.received("JOBM_setJobAttributes");
        ASSERT_EQ(changes.size(), 2u);
        Texts settings;
        for (const Attribute &entry : entries(changes[1].record<TanvoroAttributes>("attributes")))
            settings.push_back(std::string(entry.key) + (entry.value ? "=" + std::string(entry.value) : "") +
                               (entry.locked ? "!" : ""));
        Texts expected = usual;
        expected.insert(expected.end(), more.begin(), more.end());
        EXPECT_EQ(settings, expected);
        const ReceivedCall print = server.received("JOBM_performAction").back();
        EXPECT_EQ(print.number("action"), TANVORO_JOBACTION_PRINT);
        EXPECT_EQ(print.texts("joblist"), Texts{changes[1].text("job_id")});
        EXPECT_EQ((*jobs.find(changes[1].text("job_id")))["original job ID"], job);
    }
    const std::string job = jobs.add();
    const char *list[] = {job.c_str()};
    EXPECT_EQ(JOBM_performAction(session, list, 0, TANVORO_JOBACTION_PROOF_PRINT, nullptr),
              TANVORO_RESULT_BAD_PARAM);
    server.answer("JOBM_performAction", {.unknown = true, .times = 1});
    EXPECT_EQ(JOBM_performAction(session, list, 1, TANVORO_JOBACTION_PRINT, nullptr),
              TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
}

/// Calls a function with every text of the library's trace.
class TraceListener {
public:
    explicit TraceListener(std::function<void(const char *text)> listen) : listen_(std::move(listen)) {
        tanvoro_setTraceHook([](char *text, void *self) { static_cast<TraceListener *>(self)->listen_(text); },
                             this);
    }
    ~TraceListener() { tanvoro_setTraceHook(nullptr, nullptr); }

private:
    const std::function<void(const char *text)> listen_;
};

TEST_F(JobsTest, AProofPrintLeavesNoPlainCopy) {
    clock_set_speed(20);
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    const std::string job = jobs.add({{"pdl", "vipp"}});
    const auto print = [&](const char *step, TanvoroResult expected, const std::function<void(Ticket &)> &act) {
        const char *list[] = {job.c_str()};
        server.forget();
        server.answer("JOBM_performAction", {.unknown = true, .times = 1});
        Ticket ticket;
        EXPECT_EQ(JOBM_performAction(own, list, 1, TANVORO_JOBACTION_PROOF_PRINT, ticket), TANVORO_RESULT_OK);
        act(ticket);
        EXPECT_EQ(ticket.result(), expected) << step;
        const std::string copy = jobs.all().back()->id;
        EXPECT_EQ((*jobs.find(copy))["QVOutPrintUnits"], "Records") << step;
        EXPECT_EQ(server.received("JOBM_performAction").back().texts("joblist"), Texts{copy}) << step;
    };
    for (const char *step : {"JOBM_duplicateJob", "JOBM_getJobAttribute", "JOBM_setJobAttributes"}) {
        server.answer(step, {.held = true, .times = 1});
        print(step, TANVORO_RESULT_CANCELED, [&](Ticket &ticket) {
            EXPECT_TRUE(server.wait_for_calls(step));
            NB_cancel(ticket);
            server.release();
        });
    }
    for (const char *step : {"JOBM_getJobAttribute", "JOBM_setJobAttributes"}) {
        server.answer(step, {.cut_before = true, .times = 1});
        print(step, TANVORO_RESULT_OK, [](Ticket &) {});
    }
    server.answer("JOBM_setJobAttributes", {.cut_after = true, .times = 1});
    print("behind the last answer", TANVORO_RESULT_OK, [](Ticket &) {});
    const TraceListener listener([&](const char *text) {
        if (!std::strstr(text, "do proof print new job")) return;
        cut_noticeably(server, connection);
    });
    print("behind the first answer", TANVORO_RESULT_OK, [](Ticket &) {});
    clock_set_speed(1);
}

/// A server may answer an action, and begin with it a moment later.
TEST_F(JobsTest, AProofPrintIsPrintedOnceThoughItsLastAnswerIsCutOff) {
    LastingConnection connection(server);
    Session own(connection, JOBM_openSession, JOBM_closeSession);
    const std::string job = jobs.add();
    const char *list[] = {job.c_str()};
    for (const bool cut : {false, true}) {
        server.forget();
        server.answer("JOBM_performAction", {.unknown = true, .times = 1});
        server.answer("JOBM_performAction", {.serve =
                                                 [&](Call &) {
                                                     server.after(500ms, [&, copy = jobs.all().back()->id] {
                                                         jobs.perform(TANVORO_JOBACTION_PRINT, copy);
                                                     });
                                                     return 0;
                                                 },
                                             .held = true,
                                             .times = 1});
        Ticket ticket;
        EXPECT_EQ(JOBM_performAction(own, list, 1, TANVORO_JOBACTION_PROOF_PRINT, ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls("JOBM_performAction", 2));
        if (cut)
            server.cut();
        else
            NB_cancel(ticket);
        EXPECT_EQ(ticket.result(), cut ? TANVORO_RESULT_CONNECTION_FAILED : TANVORO_RESULT_CANCELED);
        EXPECT_EQ(server.received("JOBM_performAction").size(), 2u);
    }
}

TEST_F(JobsTest, AProofPrintThatCannotBeMadeLeavesNoCopy) {
    const std::string job = jobs.add();
    const char *list[] = {job.c_str()};
    const std::pair<const char *, ScriptedAnswer> refusals[] = {
        {"JOBM_setJobAttributes", {.result = TANVORO_RESULT_BUSY, .times = 1}},
        {"JOBM_setJobAttributes", {.reply = "?", .times = 1}},
        {"JOBM_performAction", {.result = TANVORO_RESULT_BUSY, .times = 1}},
    };
    for (const auto &[step, refusal] : refusals) {
        server.answer("JOBM_performAction", {.unknown = true, .times = 1});
        server.answer(step, refusal);
        EXPECT_NE(JOBM_performAction(session, list, 1, TANVORO_JOBACTION_PROOF_PRINT, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(jobs.all().size(), 1u) << step;
    }
}

TEST_F(JobsTest, OneStepWithoutAnAnswerTakesNoTimeFromTheRestOfAProofPrint) {
    clock_set_speed(20);
    EXPECT_EQ(INIT_setTimeout(program.connection, 12, nullptr), TANVORO_RESULT_OK);
    const std::string job = jobs.add();
    const char *list[] = {job.c_str()};
    const auto print = [&](const char *step) {
        server.answer("JOBM_performAction", {.unknown = true, .times = 1});
        server.answer(step, {.silent = true, .times = 1});
        return JOBM_performAction(session, list, 1, TANVORO_JOBACTION_PROOF_PRINT, nullptr);
    };
    EXPECT_EQ(print("JOBM_setJobAttributes"), TANVORO_RESULT_TIMEOUT);
    EXPECT_EQ(jobs.all().size(), 1u) << "the copy is deleted";
    EXPECT_EQ(print("JOBM_getJobAttribute"), TANVORO_RESULT_OK);
    EXPECT_NE((*jobs.all().back())["status"], "done spooling");
    clock_set_speed(1);
}

// ---- What becomes of a job

TEST_F(JobsTest, OtherStoresHearOfIt) {
    Texts news;
    jobs.listen([&](JobNews what, const JobPointer &job) {
        const char *const words[] = {"arrived", "is", "printed", "deleted"};
        news.push_back((*job)["title"] + " " + words[static_cast<int>(what)] + " " + (*job)["status"]);
    });
    jobs.listen([&](JobNews what, const JobPointer &job) { // a store that tidies up
        if (what == JobNews::StatusChanged && (*job)["title"] == "B" && (*job)["status"] == "ripping")
            jobs.perform(TANVORO_JOBACTION_DELETE, job->id);
    });
    for (const char *title : {"A", "B"}) {
        jobs.perform(TANVORO_JOBACTION_PRINT_AND_DELETE, jobs.add({{"title", title}}));
        EXPECT_TRUE(eventually([&] { return jobs.all().empty(); }));
    }
    const auto lock = server.lock();
    EXPECT_EQ(news,
              (Texts{"A arrived done spooling", "A is waiting to rip", "A is ripping", "A is waiting to print",
                     "A is printing", "A is done printing", "A printed done printing", "A deleted done printing",
                     "B arrived done spooling", "B is waiting to rip", "B is ripping", "B deleted ripping"}));
}

TEST(JobStore, JobsGetPrintedInTime) {
    clock_set_speed(0);
    Server server;
    Jobs &jobs = server.add<Jobs>(10s);
    JobProgram program(server);
    Texts statuses;
    JobFollower follower(program.session, false, [&](const TanvoroJobEvent &event) {
        const char *status = find_value(event.attributes, "status");
        if (status) statuses.push_back(status);
        if (event.event_type == TANVORO_JOBEVENTTYPE_PAGE_PRINTED)
            statuses.push_back("page " + std::to_string(event.int_2));
    });
    follower.wait_until_ready();
    const auto wait_for = [&](const char *status) {
        return follower.wait([&] { return !statuses.empty() && statuses.back() == status; });
    };
    const std::string job = jobs.begin({{"num pages", "3"}});
    jobs.append(job, "%!PS ");
    jobs.append(job, "showpage");
    EXPECT_EQ(jobs.data(job), "%!PS showpage");
    jobs.end(job);
    jobs.perform(TANVORO_JOBACTION_PRINT, job);
    for (const char *status : {"waiting to rip", "ripping", "waiting to print", "printing", "done printing"}) {
        EXPECT_TRUE(wait_for(status));
        clock_advance(9s);
        EXPECT_EQ((*jobs.find(job))["status"], status);
        clock_advance(1s);
    }
    jobs.perform(TANVORO_JOBACTION_REMOVE_RASTER, job);
    EXPECT_EQ(JOBM_cancelAllPrinting(program.session, nullptr), TANVORO_RESULT_OK);
    clock_advance(10s);
    EXPECT_TRUE(wait_for("done spooling"));
    jobs.perform(TANVORO_JOBACTION_PRINT, job);
    clock_advance(10s);
    EXPECT_TRUE(wait_for("ripping"));
    EXPECT_EQ(JOBM_cancelAllRipping(program.session, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(wait_for("done spooling"));
    EXPECT_EQ((*jobs.find(job))["has been canceled?"], "yes");
    follower.end();
    EXPECT_EQ(statuses, (Texts{"spooling", "done spooling", "waiting to rip", "ripping", "waiting to print",
                               "printing", "page 3", "done printing", "spooling", "done spooling", "waiting to rip",
                               "ripping", "done spooling"}));
    clock_set_speed(1);
}

} // namespace
