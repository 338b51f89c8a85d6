// Devices against the print server: what they report and in which encoding, pages that they print, and the
// alignment of paper; each on a server that has the newer procedures and on one that lacks them.
#include "kit.h"
#include "platform/attribute_list.h"
#include "print_server/dev.h"

#include <cmath>
#include <limits>

using namespace tanvoro;

namespace {

// Runs a print server inside the test process with a client connected to it, so a test can change
// the devices and jobs directly and then look at what the library makes of them. The helpers fold
// the library's answers into one string, which lets a whole reply be compared in a single line,
// and free what the library allocated.
class DevicesTest : public testing::Test {
protected:
    DevicesTest() {
        server.forget(); // a connect asks for the features too
    }

    /// Takes away what older servers lack.
    void grow_old() {
        // An unknown procedure is what sends the library to its older one. The setting lasts for
        // repeated calls, so a test needs this only once.
        for (const char *procedure :
             {"DEV_getAvailablePages", "DEV_getPageName", "DEV_printPage2", "DEV_printAlignmentPage2",
              "DEV_printAlignmentConfirmationPage2", "DEV_setFineAlignment", "DEV_setDuplexFineAlignment",
              "DEV_getFineAlignTrayInfo"})
            server.answer(procedure, {.unknown = true});
    }

    // Gives the page numbers in the order of the reply, a space after each, as in "1 0 7 ". An
    // empty list has to come back as a null pointer with a count of 0.
    std::string available_pages() {
        // The pointer starts at a local variable so that the call has to overwrite it; freeing or
        // reusing the old value would touch the stack.
        TanvoroPage none, *pages = &none; // as a program leaves it
        int32_t count = -1;
        EXPECT_EQ(DEV_getAvailablePages(connection, &pages, &count, nullptr), TANVORO_RESULT_OK);
        const BlockOwner<TanvoroPage> owner(pages);
        EXPECT_EQ(pages != nullptr, count > 0);
        std::string text;
        for (int32_t i = 0; i < count; i++) text += std::to_string(pages[i]) + " ";
        return text;
    }
    // Gives the key of the page's name, or the result code as text when the call fails, so that a
    // table of expectations can hold both, such as "HELPTITLE" and "-1".
    std::string page_name(TanvoroPage page) {
        char *key = nullptr;
        const TanvoroResult result = DEV_getPageName(connection, page, &key, nullptr);
        return result == TANVORO_RESULT_OK ? taken(key) : std::to_string(result);
    }
    /// The trays in the fine form, with what they are called and their alignment.
    std::string trays() {
        TanvoroFineAlignTrayInfo **trays = nullptr;
        int32_t count = 0;
        EXPECT_EQ(DEV_getFineAlignTrayInfo(connection, 0, &trays, &count, nullptr), TANVORO_RESULT_OK);
        std::string text;
        // Each tray is freed by the library's own function because it owns further strings; the
        // array that held the pointers is a separate block and goes last.
        for (int32_t i = 0; i < count; i++) {
            const TanvoroFineAlignTrayInfo &tray = *trays[i];
            text += tray.str_1;
            for (int32_t k = 0; k < tray.num_entries; k++) text += std::string(" ") + tray.strings_1[k];
            for (const float value :
                 {tray.align_1, tray.align_2, tray.align_3, tray.align_4, tray.align_5, tray.align_6})
                text += " " + std::to_string(value).substr(0, 4);
            // Four characters are kept of each value, so 1.000000 reads "1.00" and -2.000000 reads
            // "-2.0".
            text += "; ";
            EXPECT_EQ(DEV_freeFineAlignTrayInfo(connection, trays[i], nullptr), TANVORO_RESULT_OK);
        }
        tanvoro_free(trays);
        return text;
    }
    std::string titles() const {
        std::string text;
        for (const JobPointer &job : jobs.all()) text += (*job)["title"] + "; ";
        return text;
    }

    int32_t calls(const char *procedure) const { return static_cast<int32_t>(server.received(procedure).size()); }

    // The order of these members matters: the jobs and devices live in the server and the devices
    // need the jobs, while the connection comes last so that it is made to a complete server and
    // closed before the server goes.
    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    Devices &devices = server.add<Devices>(jobs);
    Connection connection{server};
};

// ---- Engines

TEST_F(DevicesTest, EnginesTellAboutThemselves) {
    // The server starts with "engine0", so this makes two, with the indexes 0 and 1.
    devices.add({.name = "engine1", .title = "Second engine"});
    int32_t count = 0;
    EXPECT_EQ(DEV_getNumDevices(connection, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(count, 2);
    // Takes either of the two list functions, which share a signature, and joins the names. It
    // reads two entries without looking at the count, so it needs both engines to be there.
    const auto names = [&](auto list) {
        char **names = nullptr;
        EXPECT_EQ(list(connection, &names, &count, nullptr), TANVORO_RESULT_OK);
        const std::string text = std::string(names[0]) + ", " + names[1];
        freeStringList(names, count);
        return text;
    };
    EXPECT_EQ(names(DEV_getDeviceNameList), "engine0, engine1");
    EXPECT_EQ(names(DEV_getPrettyDeviceNameList), "Print engine, Second engine");

    EXPECT_EQ(DEV_pause(connection, 1, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(DEV_setSamplePrint(connection, 1, true, nullptr), TANVORO_RESULT_OK);
    TanvoroDeviceInfo *info = nullptr;
    TanvoroAttributes *attributes = nullptr;
    ASSERT_EQ(DEV_getInfo(connection, 1, &info, nullptr), TANVORO_RESULT_OK);
    // The pause above shows here as the offline state, and the sample print setting shows below
    // among the attributes.
    EXPECT_EQ(info->int_1, TANVORO_DEVICE_STATE_OFFLINE);
    EXPECT_EQ(DEV_freeInfo(connection, info, nullptr), TANVORO_RESULT_OK);
    ASSERT_EQ(DEV_getDeviceAttributes(connection, 1, &attributes, nullptr), TANVORO_RESULT_OK);
    EXPECT_STREQ(find_value(attributes, "sample print"), "yes");
    freeTanvoroAttributes(attributes);

    char *description = nullptr;
    EXPECT_EQ(DEV_getDeviceEventDescription(connection, TANVORO_EVENT_DEVICE_JAM, &description, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken(description), "Device event 29");

    // The negative entry shows that the signed bytes survive the way to the server and back.
    const int8_t table[] = {-1, 0, 1};
    EXPECT_EQ(DEV_setEngineTable(connection, 1, 5, table, 3, nullptr), TANVORO_RESULT_OK);
    int8_t *back = nullptr;
    // Still 2 from the lists above; cleared so that the 3 entries compared below are counted by
    // this call.
    count = 0;
    EXPECT_EQ(DEV_readEngineTable(connection, 1, 5, &back, &count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(std::vector(back, back + count), std::vector(table, table + 3));
    tanvoro_free(back);
    // Index 2 is the first one beyond the two engines.
    EXPECT_EQ(DEV_diagnostic(connection, 2, TANVORO_DEV_DIAG_CABLECHECK, 1, nullptr),
              TANVORO_RESULT_BAD_DEVICE_INDEX);

    // Comes last because the steps above need the link. A lost link has to show as a failed call.
    server.cut();
    count = 9;
    EXPECT_EQ(DEV_getNumDevices(connection, &count, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
}

TEST_F(DevicesTest, APausedDeviceDoesNotPrint) {
    devices.add({.name = "engine1", .title = "Second engine"});
    // The first job names no device and goes to engine 0, which is paused below; the second goes
    // to engine 1.
    const std::string waits = jobs.add(), prints = jobs.add({{"device index", "1"}});
    const auto becomes = [&](const std::string &job, const char *status) {
        return eventually([&] { return (*jobs.find(job))["status"] == status; });
    };
    // The pause has to come before the jobs are started, or the first could be printed already.
    EXPECT_EQ(DEV_pause(connection, 0, nullptr), TANVORO_RESULT_OK);
    jobs.perform(TANVORO_JOBACTION_PRINT, waits);
    jobs.perform(TANVORO_JOBACTION_PRINT, prints);
    // Waiting for the second job first gives the server time to have printed the other one too,
    // had the pause not held it.
    EXPECT_TRUE(becomes(prints, "done printing"));
    EXPECT_TRUE(becomes(waits, "waiting to print"));
    // The waiting job prints without being started again.
    EXPECT_EQ(DEV_resume(connection, 0, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(becomes(waits, "done printing"));
}

// ---- Older servers

TEST_F(DevicesTest, AnOlderServerGivesTheSameAnswers) {
    // Performs the same calls each time and puts all that can be seen of them into one string.
    // Running it twice is harmless to the comparison, since the alignment is set to the same
    // values again.
    const auto answers = [&] {
        EXPECT_EQ(DEV_setFineAlignment(connection, 0, 0, 1, -2, 3, "A4", nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(DEV_setDuplexFineAlignment(connection, 0, 1, 4, 5, 6, -7, 8, 9, "A4", nullptr),
                  TANVORO_RESULT_OK);
        // A length in characters, not a number of jobs: it cuts off the titles of earlier runs, so
        // that the second run compares just the three pages it printed itself.
        const size_t before = titles().size();
        EXPECT_EQ(DEV_printPage(connection, 0, TANVORO_CONFIG_PAGE, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(DEV_printAlignmentPage(connection, 0, "Tray 1", 0, "A4", nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(DEV_printAlignmentConfirmationPage(connection, 0, "Tray 2", 1, "A3", nullptr), TANVORO_RESULT_OK);
        return available_pages() + "| " + page_name(TANVORO_JOB_LOG) + " | " + trays() + "| " +
               titles().substr(before);
    };
    // Tray 1 got three values for A4, the other three staying 0; tray 2 got all six. They are
    // whole numbers because the older procedures carry no fractions, which would make the two runs
    // differ.
    const std::string expected = "1 0 7 | JOBLOGTITLE | Tray 1 A4 A3 1.00 -2.0 3.00 0.00 0.00 0.00; Tray 2 A4 4.00 "
                                 "5.00 6.00 -7.0 8.00 9.00; "
                                 "| CONFIGTITLE; Alignment of Tray 1, A4; Alignment confirmation of Tray 2, A3; ";
    EXPECT_EQ(answers(), expected);
    // Has to be checked before the server grows old, since the second run does use these. The
    // feature list counts as unasked only because the fixture forgot the calls made while
    // connecting.
    for (const char *older : {"DEV_printPage", "DEV_printAlignmentPage", "DEV_printAlignmentConfirmationPage",
                              "DEV_setAlignmentValuesWithPageSize", "DEV_setDuplexAlignmentValuesWithPageSize",
                              "DEV_getTrayInfo", "FEAT_getFeatureList"})
        EXPECT_EQ(calls(older), 0) << older;
    grow_old();
    EXPECT_EQ(answers(), expected);
}

// Only a procedure that the server does not know may lead to the older one. A refusal comes from a
// server that knows it, and asking again by another road could get round that answer or do the
// work twice.
TEST_F(DevicesTest, ARefusalDoesNotLeadToTheOlderProcedure) {
    // One function of the library with the procedure it asks for first and the one it falls back
    // on; the latter is null where no other procedure is asked.
    struct Road {
        const char *newer, *older;
        std::function<TanvoroResult()> call;
    };
    // The calls below share these places, so the checks at the end cover the failures of all of
    // them.
    char *key = nullptr;
    TanvoroPage *pages = nullptr;
    TanvoroFineAlignTrayInfo **trays = nullptr;
    int32_t count = 0;
    const Road roads[] = {
        {"DEV_printPage2", "DEV_printPage", [&] { return DEV_printPage(connection, 0, 0, nullptr); }},
        {"DEV_printAlignmentPage2", "DEV_printAlignmentPage",
         [&] { return DEV_printAlignmentPage(connection, 0, "", 0, "", nullptr); }},
        {"DEV_printAlignmentConfirmationPage2", "DEV_printAlignmentConfirmationPage",
         [&] { return DEV_printAlignmentConfirmationPage(connection, 0, "", 0, "", nullptr); }},
        {"DEV_setFineAlignment", "DEV_setAlignmentValuesWithPageSize",
         [&] { return DEV_setFineAlignment(connection, 0, 0, 0, 0, 0, "", nullptr); }},
        {"DEV_setDuplexFineAlignment", "DEV_setDuplexAlignmentValuesWithPageSize",
         [&] { return DEV_setDuplexFineAlignment(connection, 0, 0, 0, 0, 0, 0, 0, 0, "", nullptr); }},
        {"DEV_getFineAlignTrayInfo", "DEV_getTrayInfo",
         [&] { return DEV_getFineAlignTrayInfo(connection, 0, &trays, &count, nullptr); }},
        {"DEV_getPageName", nullptr, [&] { return DEV_getPageName(connection, 0, &key, nullptr); }},
        {"DEV_getAvailablePages", "FEAT_getFeatureList",
         [&] { return DEV_getAvailablePages(connection, &pages, &count, nullptr); }},
    };
    for (const auto &[newer, older, call] : roads) {
        SCOPED_TRACE(newer);
        // "Not compatible" is among them because it is easily mistaken for an unknown procedure,
        // yet it must be handed on like the others.
        for (const TanvoroResult refusal :
             {TANVORO_RESULT_ACCESS_DENIED, TANVORO_RESULT_BAD_PARAM, TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE}) {
            // Valid for one call, so each refusal is used up before the next is set.
            server.answer(newer, {.result = refusal, .times = 1});
            EXPECT_EQ(call(), refusal);
        }
        if (!older) continue; // but a table
        // Still none after three refusals; one call further down, after the newer procedure has
        // become unknown, brings it to exactly 1.
        EXPECT_EQ(calls(older), 0);
        server.answer(newer, {.unknown = true});
        server.answer(older, {.result = TANVORO_RESULT_BUSY});
        // An error of the older procedure is handed on as it is, except for the feature list,
        // whose failure becomes a system error.
        const bool features = std::string_view(older) == "FEAT_getFeatureList";
        EXPECT_EQ(call(), features ? TANVORO_RESULT_SYSTEM_ERROR : TANVORO_RESULT_BUSY);
        EXPECT_EQ(calls(older), 1);
    }
    // Neither the refusals nor the failed older calls may leave anything in the program's places.
    EXPECT_EQ(key, nullptr);
    EXPECT_EQ(pages, nullptr);
    EXPECT_EQ(trays, nullptr);
}

TEST_F(DevicesTest, OlderServersGetAlignmentInWholeNumbers) {
    constexpr float infinite = std::numeric_limits<float>::infinity();
    // Fractions are cut off towards zero, so -2.75 gives -2 and not -3. What does not fit goes to
    // the nearest limit: 3e9 is above 2147483647 and gives INT32_MAX. Not-a-number gives 0. A
    // plain cast would be undefined for these.
    const std::pair<float, int32_t> values[] = {
        {2.75f, 2},        {-2.75f, -2},       {0.999f, 0},           {3, 3},
        {3e9f, INT32_MAX}, {-3e9f, INT32_MIN}, {infinite, INT32_MAX}, {std::nanf(""), 0},
    };
    for (const auto &[value, whole] : values) {
        // Drops the calls of the round before, so that the first one received below belongs to
        // this value.
        server.forget();
        server.answer("DEV_setDuplexFineAlignment", {.unknown = true});
        // The value under test goes last and arrives as "duplex_valC"; the 1.5 in front arrives as
        // "valA" and shows that the first place is cut to 1 as well.
        EXPECT_EQ(DEV_setDuplexFineAlignment(connection, 0, 1, 1.5f, 2, 3, 4, 5, value, "A4", nullptr),
                  TANVORO_RESULT_OK);
        const auto sent = server.received("DEV_setDuplexAlignmentValuesWithPageSize").at(0);
        EXPECT_EQ(sent.number("valA"), 1);
        EXPECT_EQ(sent.number("duplex_valC"), whole) << value;
        EXPECT_EQ(sent.text("pageSize"), "A4");
    }
    // This newer procedure is still known to the server, so the fraction arrives whole.
    EXPECT_EQ(DEV_setFineAlignment(connection, 0, 1, 0.25f, 0, 0, "A4", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(devices[0].trays[1].alignment[0], 0.25f);
}

TEST_F(DevicesTest, OlderServersNameTheirPagesInAFeature) {
    grow_old();
    // The mask is read as hexadecimal, with or without "0x" and leading space. Hexadecimal 41 has
    // bits 0 and 6 set, which stand for pages 0 and 2; the pages come in a fixed order rather than
    // by bit, hence "2 0 ". Bit 11, in "800", names no page, and text that is no number gives
    // none.
    const std::pair<const char *, const char *> masks[] = {
        {"7ff", "1 2 0 7 5 6 3 4 19 20 21 "}, {" 0x701", "0 19 20 21 "}, {"41", "2 0 "}, {"800", ""}, {"none", ""}};
    for (const auto &[mask, pages] : masks) {
        server.features.set("LCDPages", mask);
        EXPECT_EQ(available_pages(), pages);
    }
    // The feature comes three times, and the last readable value counts. The first alone would
    // give page 0, and both together pages 0 and 1; "x" does not wipe out the 2 before it.
    server.answer("FEAT_getFeatureList", {.serve = outputs("features", std::vector<std::string>(3, "LCDPages"),
                                                           "values", std::vector<std::string>{"1", "2", "x"})});
    EXPECT_EQ(available_pages(), "1 ");

    // With the newer procedure unknown, the names come from the library itself. A page it has no
    // name for fails with -1, and so does a number that is no page.
    const std::pair<TanvoroPage, const char *> names[] = {{TANVORO_CONTROL_PANEL, "HELPTITLE"},
                                                          {TANVORO_FTP_LOG, "SFTP_LOGNAME"},
                                                          {TANVORO_LUMENO_ERROR_LOG, "-1"},
                                                          {TANVORO_SYSTEM_SPECIFIC_PAGE_0, "-1"},
                                                          {-1, "-1"}};
    for (const auto &[page, name] : names) EXPECT_EQ(page_name(page), name);
}

// ---- Pages

TEST_F(DevicesTest, APageIsPrintedOnceWithTheRightsOfTheUser) {
    EXPECT_EQ(DEV_printPage(connection, 0, TANVORO_CONFIG_PAGE, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ((*jobs.all().at(0))["username"], "guest");
    // The account vanishes while the connection stands, which shows that the rights are looked up
    // for each page and not just once at connecting. The refused page must leave no job behind.
    server.accounts.remove("guest");
    EXPECT_EQ(DEV_printPage(connection, 0, TANVORO_CONFIG_PAGE, nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(jobs.all().size(), 1u);
    // The lasting connection below logs in anew and needs the account again.
    server.accounts.add("guest", "");

    // Declared before the connection, so that it still shortens the waits while that one is being
    // closed.
    const ShortSleeps sleeps;
    LastingConnection lasting(server);
    server.forget();
    // Only the first call is cut off, so a repeated one would succeed and print a second page; the
    // count of 1 below rules that out.
    server.answer("DEV_printPage2", {.cut_before = true, .times = 1}); // nobody knows what has become of the page
    EXPECT_EQ(DEV_printPage(lasting, 0, TANVORO_CONFIG_PAGE, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(calls("DEV_printPage2"), 1);
}

// ---- Reports

/// Sets the language of the system.
class Language {
public:
    explicit Language(const char *locale) {
        // Copied, because setting the variable may invalidate the text that getenv points to.
        if (const char *value = std::getenv("LC_ALL")) before_ = value;
        setenv("LC_ALL", locale, 1);
    }
    // A variable that was not set before is removed again, which differs from leaving it empty.
    ~Language() { before_ ? setenv("LC_ALL", before_->c_str(), 1) : unsetenv("LC_ALL"); }

private:
    std::optional<std::string> before_;
};

TEST_F(DevicesTest, TextsArriveInTheEncodingOfTheSystem) {
    // One text in two encodings: byte 8e becomes e9 and 80 becomes c4, while the plain letters
    // stay. The blank after each first code also ends the escape, which would otherwise take in
    // following hexadecimal digits.
    constexpr char sent[] = "Caf\x8e \x80", translated[] = "Caf\xe9 \xc4";
    devices.report(0, TANVORO_EVENT_DEVICE_STATUS_MESSAGE, sent);
    devices.report(0, TANVORO_EVENT_DEVICE_JAM, sent);
    const auto texts = [&](int32_t translation) { // -1: of the functions that do not ask
        char *status = nullptr, *error = nullptr, **messages = nullptr;
        TanvoroDeviceEventID *events = nullptr;
        int32_t count = 0;
        EXPECT_EQ(translation < 0 ? DEV_getMessages(connection, 0, &status, &error, nullptr)
                                  : DEV_getMessages2(connection, 0, &status, &error, translation, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(translation < 0
                      ? DEV_getCurrentEvents(connection, 0, &events, &messages, &count, nullptr)
                      : DEV_getCurrentEvents2(connection, 0, &events, &messages, &count, translation, nullptr),
                  TANVORO_RESULT_OK);
        // An absent text would read "(none)" here, so an empty one can be told apart from it.
        std::string text = taken(status) + "|" + taken(error);
        for (int32_t i = 0; i < count; i++) text += "|" + std::to_string(events[i]) + messages[i];
        tanvoro_free(events);
        freeStringList(messages, count);
        return text;
    };
    // The status message, an empty error, then both events in the order reported, each with its
    // number in front: 51 for the status message and 29 for the jam.
    const auto expected = [](const std::string &text) { return text + "||51" + text + "|29" + text; };
    // Zero switches the translation off and any other number used here asks for it, but Japanese
    // and Chinese systems get the bytes as sent even then. The functions that do not ask behave as
    // if it were asked for.
    const struct {
        const char *locale;
        int32_t translation;
        const char *text;
    } cases[] = {{"en_US.UTF-8", -1, translated}, {"en_US.UTF-8", 0, sent}, {"en_US.UTF-8", 2, translated},
                 {"ja_JP.UTF-8", -1, sent},       {"zh", 1, sent},          {"C", 1, translated}};
    for (const auto &[locale, translation, text] : cases) {
        // Changed while the connection stands, so the language has to be looked up at the time of
        // the call. The end of each round restores it.
        const Language language(locale);
        EXPECT_EQ(texts(translation), expected(text)) << locale << translation;
    }
}

TEST_F(DevicesTest, ReportsThatDoNotComeLeaveTheProgramsPlacesAlone) {
    // Each place holds a recognisable value, so that any write by a failed call shows.
    char text = 'x', *status = &text, *error = &text, **messages = &status;
    TanvoroDeviceEventID id = 5, *events = &id;
    int32_t count = 9;
    for (const char *procedure : {"DEV_getMessages", "DEV_getCurrentEvents"})
        server.answer(procedure, {.result = TANVORO_RESULT_BUSY});
    EXPECT_EQ(DEV_getMessages(connection, 0, &status, &error, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_EQ(DEV_getCurrentEvents(connection, 0, &events, &messages, &count, nullptr), TANVORO_RESULT_BUSY);
    EXPECT_TRUE(status == &text && error == &text && messages == &status && events == &id && count == 9);
    // A success differs from a failure: an absent text is written as null. The null passed for the
    // error shows that a program may leave out a text it does not want.
    server.answer("DEV_getMessages", {.result = TANVORO_RESULT_OK}); // with texts that are absent
    EXPECT_EQ(DEV_getMessages(connection, 0, &status, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(status, nullptr);
}

TEST_F(DevicesTest, ADeviceIsIdleActiveOrInError) {
    const auto state = [&] {
        // The sevens reveal a flag that was not written. After a failure all three must be
        // untouched, which adds up to 21; after a success exactly one is 1.
        int32_t idle = 7, active = 7, error = 7;
        const TanvoroResult result = DEV_classifyCurrentEvents(connection, 0, &idle, &active, &error, nullptr);
        if (result != TANVORO_RESULT_OK)
            return std::to_string(result) + " " + std::to_string(idle + active + error);
        EXPECT_EQ(idle + active + error, 1);
        return std::string(idle ? "idle" : active ? "active" : "error");
    };
    // Each set of events is tried without and with a job that is spooling. Such a job turns idle
    // into active but never hides an error. An error event outweighs printing, and an id that is
    // unknown, such as -5, counts as an error.
    const struct {
        std::vector<TanvoroDeviceEventID> events;
        const char *state, *state_of_busy_server;
    } cases[] = {
        {{}, "idle", "active"},
        {{TANVORO_EVENT_DEVICE_IDLE, TANVORO_EVENT_DEVICE_ERROR_MESSAGE}, "idle", "active"},
        {{TANVORO_EVENT_DEVICE_ONLINE, TANVORO_EVENT_DEVICE_PRINTING}, "active", "active"},
        {{TANVORO_EVENT_DEVICE_PRINTING, TANVORO_EVENT_DEVICE_JAM}, "error", "error"},
        {{TANVORO_EVENT_DEVICE_HARD_DISK_STATUS_NORMAL}, "error", "error"},
        {{-5}, "error", "error"},
    };
    const std::string job = jobs.add();
    for (const auto &[events, idle_server, busy_server] : cases) {
        for (const TanvoroDeviceEventID event : events) devices.report(0, event);
        jobs.change(job, {{"is spooling?", "no"}});
        EXPECT_EQ(state(), idle_server);
        jobs.change(job, {{"is spooling?", "yes"}});
        EXPECT_EQ(state(), busy_server);
        // Leaves the device without events for the next set.
        for (const TanvoroDeviceEventID event : events) devices.take_back(0, event);
    }
    // The job is still spooling from the last round, so "active" would be expected; if the jobs
    // cannot be asked, the events alone decide and the call still succeeds. Failing to get the
    // events, however, is reported, with the flags left alone.
    server.answer("JOBM_openSession", {.result = TANVORO_RESULT_ACCESS_DENIED});
    EXPECT_EQ(state(), "idle");
    server.answer("DEV_getCurrentEvents", {.result = TANVORO_RESULT_BUSY});
    EXPECT_EQ(state(), "-6 21");
}

TEST_F(DevicesTest, ReportsAreFollowed) {
    const Language language("en_US.UTF-8");
    // A second connection lets both followers see the same reports, one with translation and one
    // without.
    Connection other(server);
    Follower<TanvoroDeviceEvent> translated, plain;
    translated.follow(DEV_getEventsEx, connection);
    plain.follow([&](auto callback, void *state, TanvoroNBTicket *ticket) {
        return DEV_getEvents2(other, callback, state, false, ticket);
    });
    // A report sent before both have registered would be missed.
    ASSERT_TRUE(server.wait_for_interest(message_device, 2));
    devices.report(0, TANVORO_EVENT_DEVICE_JAM, "Caf\x8e");
    server.broadcast({.code = message_device, .arg2 = TANVORO_EVENT_DEVICE_DOOR, .arg3 = 7}); // no such device
    // Two followers asking about two events make 4 calls. Waiting for them keeps the changed
    // answer below from hitting the earlier events; the 6 further down adds the third event in the
    // same way.
    ASSERT_TRUE(server.wait_for_calls("DEV_getInfo", 4));
    server.answer("DEV_getInfo", {.result = TANVORO_RESULT_OK}); // without the information
    devices.report(0, TANVORO_EVENT_DEVICE_DOOR);
    ASSERT_TRUE(server.wait_for_calls("DEV_getInfo", 6));
    // Goes back to the server's ordinary answer, so that the next report can be delivered.
    server.answer("DEV_getInfo", {});
    devices.report(0, TANVORO_EVENT_DEVICE_OK);

    for (auto *follower : {&translated, &plain}) {
        // Four events were sent, but the one of a missing device and the one without information
        // are passed over without ending the call, so the jam and the last one remain. The ticket
        // counts just these.
        const auto events = follower->take(2);
        ASSERT_EQ(events.size(), 2u);
        EXPECT_EQ(events[0]->id, TANVORO_EVENT_DEVICE_JAM);
        EXPECT_STREQ(events[0]->message, follower == &plain ? "Caf\x8e" : "Caf\xe9");
        EXPECT_STREQ(events[0]->info->str_1, "engine0");
        EXPECT_EQ(events[1]->id, TANVORO_EVENT_DEVICE_OK);
        EXPECT_EQ(events[1]->message, nullptr);
        EXPECT_EQ(follower->ticket.count(), 2);
    }
    // What the server has told before, it may refuse: the rights have changed, or another version has come.
    server.answer("DEV_getInfo", {.result = TANVORO_RESULT_ACCESS_DENIED, .times = 1});
    server.answer("DEV_getInfo", {.result = TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE, .times = 1});
    devices.report(0, TANVORO_EVENT_DEVICE_JAM);
    EXPECT_EQ(translated.ticket.result() + plain.ticket.result(),
              TANVORO_RESULT_ACCESS_DENIED + TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE);
}

/// With the result of a lost link, though the link stands.
TEST_F(DevicesTest, AServerThatKeepsFailingIsNotAskedForEver) {
    // Lets the waits between attempts pass faster.
    clock_set_speed(20);
    LastingConnection lasting(server);
    EXPECT_EQ(INIT_setTimeout(lasting, 1, nullptr), TANVORO_RESULT_OK);
    Follower<TanvoroDeviceEvent> follower;
    follower.follow(DEV_getEventsEx, lasting);
    ASSERT_TRUE(server.wait_for_interest(message_device));
    // Set without a limit, so each new attempt fails too and the call can end only because the
    // library gives up.
    server.answer("DEV_getInfo", {.result = TANVORO_RESULT_CONNECTION_FAILED});
    devices.report(0, TANVORO_EVENT_DEVICE_JAM);
    EXPECT_EQ(follower.ticket.result(), TANVORO_RESULT_CONNECTION_FAILED);
    // The speed belongs to the whole process and would carry over into the tests that follow.
    clock_set_speed(1);
}

} // namespace
