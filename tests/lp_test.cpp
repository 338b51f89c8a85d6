// Logical printers against the print server: single attributes, selections, settings, events, and what a job takes
// from the printer that it is sent to.
#include "kit.h"
#include "platform/attribute_list.h"
#include "platform/trace.h"
#include "print_server/dev.h"
#include "print_server/dl.h"

using namespace tanvoro;

namespace {

/// "key=value" for each attribute, with as many "!" behind it as its lock says and its nested list in parentheses.
std::string text_of(const TanvoroAttributes *list) {
    std::string text;
    for (const Attribute &attribute : entries(list)) {
        if (!text.empty()) text += ' ';
        text += attribute.key;
        if (attribute.value) text += std::string("=") + attribute.value;
        text.append(attribute.locked, '!');
        if (attribute.nested) text += "(" + text_of(attribute.nested) + ")";
    }
    return text;
}

class LogicalPrintersTest : public testing::Test {
protected:
    std::string content(const char *name) {
        TanvoroAttributes *attributes = nullptr;
        EXPECT_EQ(LP_getAttributes(session, name, &attributes, nullptr), TANVORO_RESULT_OK);
        const RecordOwner<TanvoroAttributes> owner(attributes);
        return text_of(attributes);
    }
    size_t calls(const char *procedure) const { return server.received(procedure).size(); }

    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    Devices &devices = server.add<Devices>(jobs);
    LogicalPrinters &printers = server.add<PrintData>(jobs, server.add<Files>()).printers;
    Connection connection{server};
    Session session{connection, LP_openSession, LP_closeSession};
};

// ---- Single attributes

/// A printer with everything that an attribute can have or lack.
struct SamplePrinter {
    SamplePrinter() {
        folder.add("is_type", "yes").add("is_active", "no", 2);
        twin.add("x", "deep");
        printer.add("description", "a printer", true)
            .add("setting_hotfolder", nullptr, true, folder.get())
            .add("plain", "text")
            .add("twin", "first", false, twin.get())
            .add("twin", "last");
    }
    AttributeList folder, twin, printer;
};
constexpr char sample[] = "description=a printer! setting_hotfolder!(is_type=yes is_active=no!!) plain=text "
                          "twin=first(x=deep) twin=last";

TEST_F(LogicalPrintersTest, OneValueIsReadByItsPath) {
    printers.put("p", SamplePrinter().printer.get());
    const struct {
        const char *path, *value;
        TanvoroResult result = TANVORO_RESULT_OK;
    } cases[] = {
        {"description", "a printer"},
        {"setting_hotfolder/is_active", "no"},
        {"setting_hotfolder", "(none)"},
        {"twin", "last"},
        {"twin/x", "untouched", TANVORO_RESULT_ITEM_NOT_FOUND},
        {"Description", "untouched", TANVORO_RESULT_ITEM_NOT_FOUND},
        {"setting_hotfolder/", "untouched", TANVORO_RESULT_ITEM_NOT_FOUND},
        {"plain/x", "untouched", TANVORO_RESULT_ITEM_NOT_FOUND},
        {"", "untouched", TANVORO_RESULT_ITEM_NOT_FOUND},
        {nullptr, "untouched", TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL},
    };
    for (const auto &[path, value, result] : cases) {
        SCOPED_TRACE(path ? path : "NULL");
        char *text = tanvoro_core_strdup("untouched"), *const before = text;
        EXPECT_EQ(LP_getAttribute(session, "p", path, &text, nullptr), result);
        if (text != before) tanvoro_free(before);
        EXPECT_EQ(taken(text), value);
    }
    EXPECT_EQ(LP_getAttribute(session, "none", "plain", nullptr, nullptr), TANVORO_RESULT_LP_NOT_FOUND);
}

TEST_F(LogicalPrintersTest, OneValueIsChangedAlone) {
    const struct {
        const char *path, *value;
        std::string was, becomes; // in the text of the sample; what is added comes behind it
    } cases[] = {
        {"setting_hotfolder/is_active", "yes", "is_active=no!!", "is_active=yes!!"},
        {"setting_hotfolder/new", "1", "is_active=no!!", "is_active=no!! new=1"},
        {"setting_hotfolder", "v", "setting_hotfolder!", "setting_hotfolder=v!"},
        {"description", nullptr, "description=a printer!", "description!"},
        {"description", "", "description=a printer!", "description=!"},
        {"plain/a/b", "1", "plain=text", "plain=text(a(b=1))"},
        {"twin", "1", "twin=first", "twin=1"},
        {"new/", "1", "twin=last", "twin=last new(=1)"},
        {"new", nullptr, "", ""},
        {"plain/new", nullptr, "", ""},
    };
    for (const auto &[path, value, was, becomes] : cases) {
        SCOPED_TRACE(path);
        printers.put("p", SamplePrinter().printer.get());
        EXPECT_EQ(LP_setAttribute(session, "p", path, value, nullptr), TANVORO_RESULT_OK);
        std::string expected = sample;
        EXPECT_EQ(content("p"), expected.replace(expected.find(was), was.size(), becomes));
    }

    const TanvoroAttributes nothing{};
    printers.put("p", &nothing);
    EXPECT_EQ(LP_setAttribute(session, "p", "setting_hotfolder/is_active", "yes", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(content("p"), "setting_hotfolder(is_active=yes)");
    EXPECT_NE(LP_setAttribute(session, "p", std::string(1000000, '/').c_str(), "yes", nullptr), TANVORO_RESULT_OK);
}

TEST_F(LogicalPrintersTest, AReadThatFailsOrComesBackEmptyIsNotWrittenBack) {
    for (const ScriptedAnswer &answer :
         {ScriptedAnswer{.result = TANVORO_RESULT_OK}, {.result = TANVORO_RESULT_BUSY}, {.cut_before = true}}) {
        server.answer("LP_getAttributes", answer);
        EXPECT_NE(LP_setAttribute(session, "print", "a", "b", nullptr), TANVORO_RESULT_OK);
        char *text = nullptr;
        EXPECT_NE(LP_getAttribute(session, "print", "a", &text, nullptr), TANVORO_RESULT_OK);
        EXPECT_NE(LP_retrieveLogicalPrinter(session, "print", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                            nullptr, nullptr, nullptr, &text, nullptr, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_EQ(text, nullptr);
    }
    EXPECT_EQ(calls("LP_setAttributes"), 0u);
}

TEST_F(LogicalPrintersTest, TheCallTraceShowsThatListsAreReleased) {
    const LocalFolder local;
    const auto releases = [&](const auto &call) {
        const std::string trace = local.file("");
        trpc_tanvoro_global_set_dumpfile(trace.c_str());
        EXPECT_EQ(call(), TANVORO_RESULT_OK);
        trpc_tanvoro_global_set_dumpfile(nullptr);
        return contents(trace).find("freeTanvoroAttributes(") != std::string::npos;
    };
    EXPECT_TRUE(releases([&] { return LP_setAttribute(session, "print", "a", "b", nullptr); }));
    auto *event = static_cast<TanvoroLpEvent *>(tanvoro_calloc(1, sizeof(TanvoroLpEvent)));
    EXPECT_TRUE(releases([&] { return LP_freeTanvoroLpEvent(nullptr, event); }));
}

// ---- Selections

/// The answer as "name(attributes) ..."
std::string selected(TanvoroSessionHandle *session, AttributeList selection) {
    TanvoroAttributes **printers = nullptr;
    char **names = nullptr;
    int32_t count = -1;
    const TanvoroResult result = LP_getLogicalPrinterListWithSelectedAttributes(session, selection.get(), &printers,
                                                                                &names, &count, nullptr);
    if (result != TANVORO_RESULT_OK) {
        EXPECT_EQ(count, -1);
        return std::to_string(result);
    }
    std::string text;
    for (int32_t i = 0; i < count; i++) {
        text += std::string(names[i]) + "(" + text_of(printers[i]) + ") ";
        freeTanvoroAttributes(printers[i]);
    }
    tanvoro_free(printers);
    freeStringList(names, count);
    return text;
}

TEST_F(LogicalPrintersTest, ASelectionFindsPrintersByTheirValues) {
    for (const char *name : {"print", "direct", "hold"}) printers.remove(name);
    SamplePrinter first;
    printers.put("a", first.printer.add("display hidden?", "yes").get());
    AttributeList second;
    printers.put("b", second.add("plain", "Text").add("a/b", "1", true).get());

    const std::pair<AttributeList, const char *> cases[] = {
        {AttributeList().add("plain", "text"), "a(plain=text) "},
        {AttributeList().add("plain", nullptr).add("description", nullptr),
         "a(plain=text description=a printer!) b(plain=Text) "},
        {AttributeList(), "a() b() "},
        {AttributeList().add("plain", "text").add("description", "other"), "-15"},
        {AttributeList().add("setting_hotfolder", nullptr).add("plain", "text"),
         "a(setting_hotfolder!(is_type=yes is_active=no!!) plain=text) "},
        {AttributeList().add("twin", "first"), "a(twin=last) "}, // the first decides, both go to one place
        {AttributeList().add("a/b", "1"), "b(a(b=1!)) "},
        {AttributeList().add("setting_hotfolder/is_type", "yes"), "-15"},
    };
    for (const auto &[selection, answer] : cases) EXPECT_EQ(selected(session, selection), answer);
    EXPECT_EQ(server.accounts.sessions("LP"), 1); // its own are closed
    int32_t seen = 0;
    EXPECT_EQ(LP_getNumLogicalPrinters(session, &seen, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(seen, 1); // the hidden one stays hidden for the program

    for (const char *procedure :
         {"LP_openSession", "LP_enableHiddenLogicalPrinters", "LP_getLogicalPrinterAttributesList"}) {
        server.answer(procedure, {.result = TANVORO_RESULT_BUSY, .times = 1});
        EXPECT_EQ(selected(session, {}), "-6") << procedure;
    }
    EXPECT_EQ(server.accounts.sessions("LP"), 1);
}

// ---- Settings

TEST_F(LogicalPrintersTest, SettingsMakeAPrinterAndComeBack) {
    AttributeList deep, instructions;
    instructions.add("num copies", "3", true).add("finishing", nullptr, false, deep.add("staple", "yes").get());
    for (TanvoroInitialAction action = -1; action <= 5; action++) {
        const std::string name = "printer " + std::to_string(action);
        ASSERT_EQ(LP_initializeLogicalPrinter(session, name.c_str(), 0, 2, 0, action, 0, 1,
                                              TANVORO_INITIAL_ACTION_HOLD, 1, 0, "", instructions.get(), nullptr),
                  TANVORO_RESULT_OK);
        int32_t device = -1;
        uint8_t flags[6];
        TanvoroInitialAction actions[2];
        char *description = nullptr;
        TanvoroAttributes *back = nullptr;
        ASSERT_EQ(LP_retrieveLogicalPrinter(session, name.c_str(), &device, &flags[0], &flags[1], &actions[0],
                                            &flags[2], &flags[3], &actions[1], &flags[4], &flags[5], &description,
                                            &back, nullptr),
                  TANVORO_RESULT_OK);
        const RecordOwner<TanvoroAttributes> owner(back);
        EXPECT_EQ(device, 0);
        EXPECT_EQ(std::vector(flags, flags + 6), (std::vector<uint8_t>{1, 0, 0, 1, 1, 0}));
        EXPECT_EQ(actions[0], action <= 4 ? action : -1);
        EXPECT_EQ(actions[1], TANVORO_INITIAL_ACTION_HOLD);
        EXPECT_EQ(taken(description), "");
        EXPECT_EQ(text_of(back), "num copies=3! finishing(staple=yes)");
    }
    EXPECT_EQ(content("printer 2"),
              "device index=0 setting_hotfolder(is_type=yes is_active=no initial_action=2(rip=yes print=yes hold "
              "raster=no may swap=yes hold pdl=no delete when done printing=no)) "
              "setting_virtualPrinter(is_type=no is_active=yes initial_action=0(rip=no print=no hold raster=no may "
              "swap=yes hold pdl=yes delete when done printing=no)) "
              "setting_preset(is_type=yes is_active=no) description= "
              "processing instructions(num copies=3! finishing(staple=yes))");
}

TEST_F(LogicalPrintersTest, APrinterIsMadeOnlyOnADeviceThatThereIs) {
    const auto make = [&](int32_t device) {
        return LP_initializeLogicalPrinter(session, "new", device, 0, 0, -1, 0, 0, -1, 0, 0, nullptr, nullptr,
                                           nullptr);
    };
    EXPECT_EQ(make(-1), TANVORO_RESULT_BAD_DEVICE_INDEX);
    EXPECT_EQ(make(1), TANVORO_RESULT_BAD_DEVICE_INDEX);
    server.answer("DEV_getNumDevices", {.cut_before = true, .times = 1});
    EXPECT_EQ(make(0), TANVORO_RESULT_CONNECTION_FAILED); // and not that there is no such device
    EXPECT_EQ(calls("LP_createLogicalPrinter"), 0u);
}

TEST_F(LogicalPrintersTest, WhatAPrinterLacksHasDefaults) {
    AttributeList odd, flags;
    odd.add("device index", " 12th")
        .add("setting_hotfolder", "yes")
        .add("setting_virtualPrinter", nullptr, false, flags.add("is_type", "Yes").get());
    printers.put("p", odd.get());
    int32_t device = -1;
    uint8_t hot_folder = 9, virtual_printer = 9;
    TanvoroInitialAction action = 9;
    char *description = nullptr;
    TanvoroAttributes *instructions = nullptr;
    EXPECT_EQ(LP_retrieveLogicalPrinter(session, "p", &device, &hot_folder, nullptr, &action, &virtual_printer,
                                        nullptr, nullptr, nullptr, nullptr, &description, &instructions, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(device, 12);
    EXPECT_EQ(hot_folder, 0);
    EXPECT_EQ(virtual_printer, 0);
    EXPECT_EQ(action, -1);
    EXPECT_EQ(description, nullptr);
    EXPECT_EQ(instructions, nullptr);
}

// ---- Jobs

TEST_F(LogicalPrintersTest, AJobTakesTheSettingsOfItsPrinter) {
    AttributeList instructions;
    instructions.add("num copies", "3", true).add("title", "of the printer");
    const std::pair<TanvoroInitialAction, const char *> actions[] = {
        {TANVORO_INITIAL_ACTION_HOLD, "done spooling"},
        {TANVORO_INITIAL_ACTION_RIP_HOLD, "done ripping"},
        {TANVORO_INITIAL_ACTION_PRINT_HOLD, "done printing"},
    };
    devices.add({.name = "engine1"});
    for (const auto &[action, status] : actions) {
        const std::string name = status;
        ASSERT_EQ(LP_initializeLogicalPrinter(session, name.c_str(), 1, 0, 0, -1, 1, 1, action, 0, 0, nullptr,
                                              instructions.get(), nullptr),
                  TANVORO_RESULT_OK);
        char id[TANVORO_JOB_ID_MAX];
        {
            Session data(connection, DL_openSession, DL_closeSession, name.c_str(), "a title", "a user");
            ASSERT_EQ(DL_getJobID(data, id, nullptr), TANVORO_RESULT_OK);
        }
        EXPECT_TRUE(eventually([&] { return (*jobs.find(id))["status"] == name; }));
        const Job &job = *jobs.find(id);
        EXPECT_EQ(job["num copies"] + job["device index"] + job["title"], "31a title");
        EXPECT_TRUE(job.attributes.at("num copies").locked);
    }
    TanvoroSessionHandle none;
    EXPECT_EQ(DL_openSession(connection, "none", "", "", &none, nullptr), TANVORO_RESULT_LP_NOT_FOUND);
}

// ---- Events

TEST_F(LogicalPrintersTest, ChangesOfPrintersAreFollowed) {
    Follower<TanvoroLpEvent> events;
    events.follow(LP_getEventsEx, session);
    ASSERT_TRUE(server.wait_for_interest(message_logical_printer));
    AttributeList attributes;
    EXPECT_EQ(LP_create(session, "p", attributes.add("a", "b").get(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(events.take(1).size(), 1u);
    EXPECT_EQ(LP_setAttribute(session, "p", "a", "c", nullptr), TANVORO_RESULT_OK);
    auto news = events.take(1);
    EXPECT_EQ(news[0]->event_type, TANVORO_LP_EVENT_TYPE_CHANGED);
    EXPECT_STREQ(news[0]->lp_name, "p");
    EXPECT_EQ(text_of(news[0]->attributes), "a=c");
    EXPECT_TRUE(news[0]->server_handle == connection);

    // Without its attributes a printer is no news, and neither is an event of another kind.
    const std::string name("print\0er", 8);
    server.answer("LP_getAttributes", {.result = TANVORO_RESULT_BUSY, .times = 1});
    server.answer("LP_getAttributes", {.result = TANVORO_RESULT_OK, .times = 1});
    for (const int32_t type : {0, 1, 3, -1, 1, 2})
        server.broadcast({.code = message_logical_printer, .arg2 = type, .data = name});
    EXPECT_EQ(LP_delete(session, "p", nullptr), TANVORO_RESULT_OK);
    news = events.take(3);
    ASSERT_EQ(news.size(), 3u);
    EXPECT_STREQ(news[0]->lp_name, "print");
    EXPECT_NE(news[0]->attributes, nullptr);
    for (const int i : {1, 2}) {
        EXPECT_EQ(news[i]->event_type, TANVORO_LP_EVENT_TYPE_DELETED);
        EXPECT_EQ(news[i]->attributes, nullptr);
    }
    EXPECT_EQ(events.ticket.count(), 5);
    EXPECT_EQ(events.ticket.cancel(), TANVORO_RESULT_CANCELED);
}

} // namespace
