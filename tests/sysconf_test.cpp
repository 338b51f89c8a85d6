// The server's configuration: what is saved equals the server's and restores to it, nothing of it stays on the
// server, and a transfer that fails at any step is a failure of the call.
#include "api/server/configuration.h"
#include "kit.h"
#include "print_server/sysconf.h"

using namespace tanvoro;

namespace {

using Statuses = std::vector<TanvoroSaveRestoreStatus>;

class ConfigurationTest : public testing::Test {
protected:
    /// What lies on the server's disk for a while.
    std::vector<std::string> left() const {
        std::vector<std::string> names;
        for (const std::string &name : files.list("/not-scsi0"))
            for (const std::string &file : files.list("/not-scsi0/" + name)) names.push_back(name + "/" + file);
        return names;
    }
    static Statuses taken_statuses(TanvoroSaveRestoreStatus *statuses, int32_t count) {
        const BlockOwner<TanvoroSaveRestoreStatus> owner(statuses);
        return {statuses, statuses + count};
    }

    Server server;
    Files &files = server.add<Files>();
    Configuration &configuration = server.add<Configuration>(files);
    Connection connection{server, "guest", nullptr};
    LocalFolder local;
    const std::string file = local.path("configuration");
};

TEST_F(ConfigurationTest, WhatIsSavedRestoresToTheSame) {
    const struct {
        decltype(&SYSCONF_saveConfiguration) save, restore;
    } roads[] = {{SYSCONF_saveConfiguration, SYSCONF_restoreConfiguration},
                 {SERVER_saveConfiguration, SERVER_restoreConfiguration}};
    for (const auto &[save, restore] : roads) {
        configuration.set("Color", "profile=" + pattern(300000));
        const std::string archive = configuration.archive();
        const auto settings = configuration.settings();
        ASSERT_EQ(save(connection, file.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_TRUE(contents(file) == archive);
        configuration.set("Color", "profile=none");
        configuration.set("Media", "new");
        ASSERT_EQ(restore(connection, file.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_TRUE(configuration.settings() == settings);
        EXPECT_EQ(left(), std::vector<std::string>());
    }
    // On the server's own disk it is moved, not carried.
    const std::string archive = configuration.archive();
    files.make_folder("/not-scsi0/backup");
    ASSERT_EQ(SERVER_saveConfiguration(connection, "/not-scsi0/backup/today", nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(files.content("/not-scsi0/backup/today").text() == archive);
    EXPECT_EQ(SERVER_restoreConfiguration(connection, "/not-scsi0/backup/today", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(SERVER_saveConfiguration(connection, nullptr, nullptr), TANVORO_RESULT_BAD_PARAM);
}

TEST_F(ConfigurationTest, AnArchiveIsFetchedFromWhereTheServerHasIt) {
    for (const char *name : {"/scsi0/a/tmp/b", "/scsi0/backup", "/not-scsi0/backup"}) {
        files.put(name, name);
        server.answer("SYSCONF_saveConfiguration", {.serve = outputs("server_file", std::string(name))});
        EXPECT_EQ(SYSCONF_saveConfiguration(connection, file.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(contents(file), name);
        EXPECT_FALSE(files.exists(name));
    }
}

TEST_F(ConfigurationTest, RestoresAtOnceDoNotMixTheirArchives) {
    const auto first = configuration.settings();
    store(file, configuration.archive());
    configuration.set("Color", "profile=" + pattern(300000));
    const auto second = configuration.settings();
    store(local.path("other"), configuration.archive());
    server.answer("FT_checkError", {.held = true, .times = 1});
    Ticket ticket;
    EXPECT_EQ(SYSCONF_restoreConfiguration(connection, file.c_str(), ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_checkError")); // all of it has come
    EXPECT_EQ(SYSCONF_restoreConfiguration(connection, local.path("other").c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(configuration.settings() == second);
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    EXPECT_TRUE(configuration.settings() == first);
    EXPECT_EQ(left(), std::vector<std::string>());

    // A server that makes no folder on the disk from which it restores.
    for (const ScriptedAnswer &answer :
         {ScriptedAnswer{.unknown = true}, ScriptedAnswer{.serve = outputs("dirName", "/harddisk0/tmp/")}}) {
        configuration.set("Color", "none");
        server.answer("FT_mktmpdir", answer);
        EXPECT_EQ(SYSCONF_restoreConfiguration(connection, file.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_TRUE(configuration.settings() == first);
        EXPECT_EQ(left(), std::vector<std::string>());
    }
    // One that cannot begin takes nobody's archive away.
    files.put("/not-scsi0/tmp/finalEncryptedZip", "another program's");
    server.answer("FT_mktmpdir", {.result = TANVORO_RESULT_DISK_FULL});
    EXPECT_EQ(SYSCONF_restoreConfiguration(connection, file.c_str(), nullptr), TANVORO_RESULT_DISK_FULL);
    EXPECT_EQ(left().size(), 1u);
}

TEST_F(ConfigurationTest, AnArchiveThatTheServerMayStillBeReadingStays) {
    store(file, configuration.archive());
    const std::pair<decltype(&SYSCONF_restoreConfiguration), const char *> restores[] = {
        {SYSCONF_restoreConfiguration, "SYSCONF_restoreConfiguration"},
        {SERVER_restoreConfiguration, "SERVER_restoreConfiguration"},
    };
    for (const auto &[call, procedure] : restores) {
        server.answer(procedure, {.result = TANVORO_RESULT_TIMEOUT});
        EXPECT_EQ(call(connection, file.c_str(), nullptr), TANVORO_RESULT_TIMEOUT);
        const std::string place = server.received(procedure).at(0).text("filename");
        ASSERT_TRUE(files.exists(place)) << place;
        EXPECT_TRUE(files.content(place).text() == configuration.archive());
    }
}

TEST_F(ConfigurationTest, CategoriesHaveTheirStatuses) {
    const char *names[] = {"Color", "Weather"};
    const Statuses unknown = {TANVORO_SAVE_RESTORE_STATUS_OK, TANVORO_SAVE_RESTORE_STATUS_CAT_UNKNOWN};
    const Statuses missing = {TANVORO_SAVE_RESTORE_STATUS_OK, TANVORO_SAVE_RESTORE_STATUS_CAT_NOT_FOUND};
    const auto settings = configuration.settings();
    TanvoroSaveRestoreStatus *statuses = nullptr;
    int32_t count = 2;
    char *on_server = nullptr;
    EXPECT_EQ(SYSCONF_saveConfigByCategories(connection, names, &statuses, &count, file.c_str(), nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken_statuses(statuses, count), unknown);
    EXPECT_EQ(left(), std::vector<std::string>());
    EXPECT_EQ(SYSCONF_saveConfigByCategoriesEx(connection, names, &statuses, &count, &on_server, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken_statuses(statuses, count), unknown);
    const std::string kept = taken(on_server);
    EXPECT_TRUE(files.exists(kept)) << kept;

    configuration.set("Color", "none");
    configuration.set("Network", "none");
    EXPECT_EQ(SYSCONF_restoreConfigByCategories(connection, names, &statuses, &count, file.c_str(), nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken_statuses(statuses, count), missing);
    EXPECT_EQ(configuration.settings().at("Color"), settings.at("Color"));
    EXPECT_EQ(configuration.settings().at("Network"), "none");
    configuration.set("Color", "none");
    EXPECT_EQ(SYSCONF_restoreConfigByCategoriesEx(connection, names, &statuses, &count, kept.c_str(), nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(taken_statuses(statuses, count), missing);
    EXPECT_EQ(configuration.settings().at("Color"), settings.at("Color"));

    // A server that gives none.
    server.answer("SYSCONF_restoreConfigByCategories", {.result = 0});
    EXPECT_EQ(SYSCONF_restoreConfigByCategoriesEx(connection, names, &statuses, &count, kept.c_str(), nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(statuses, nullptr);
    count = 2;
    server.answer("SYSCONF_saveConfigByCategories", {.result = 0});
    on_server = const_cast<char *>("of an earlier call");
    EXPECT_EQ(SYSCONF_saveConfigByCategoriesEx(connection, names, &statuses, &count, &on_server, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(on_server, nullptr);
    char **listed = const_cast<char **>(names);
    count = 2;
    EXPECT_EQ(SYSCONF_getFileCategories(connection, &listed, &count, file.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(listed, nullptr);
    EXPECT_EQ(count, 0);
    count = 2;

    server.forget();
    for (const char *name : {static_cast<const char *>(nullptr), "/scsi0/tmp/x", "/not-scsi0/x"})
        EXPECT_EQ(SYSCONF_restoreConfigByCategoriesEx(connection, names, &statuses, &count, name, nullptr),
                  TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(SYSCONF_saveConfigByCategories(connection, nullptr, &statuses, &count, file.c_str(), nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(SYSCONF_restoreConfigByCategories(connection, names, &statuses, nullptr, file.c_str(), nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    count = -1;
    EXPECT_EQ(SYSCONF_saveConfigByCategories(connection, names, &statuses, &count, file.c_str(), nullptr),
              TANVORO_RESULT_BAD_PARAM);
    EXPECT_TRUE(server.received().empty());
}

TEST_F(ConfigurationTest, AReportIsFetched) {
    TanvoroVkrStatus status = TANVORO_VKR_ERR;
    EXPECT_EQ(SYSCONF_getSystemConfiguration(connection, SYSCONF_VKR_FLAG_ALL_SECTIONS, SYSCONF_VKR_TEXT_FILE,
                                             "de_DE", file.c_str(), &status, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(status, TANVORO_VKR_OK);
    EXPECT_NE(contents(file).find("(de_DE)\nColor: "), std::string::npos);
    EXPECT_EQ(left(), std::vector<std::string>());
}

TEST_F(ConfigurationTest, AFailureOfAnyStepIsOneOfTheCall) {
    using Call = std::function<TanvoroResult()>;
    const Call save = [&] { return SYSCONF_saveConfiguration(connection, file.c_str(), nullptr); };
    const Call restore = [&] { return SYSCONF_restoreConfiguration(connection, file.c_str(), nullptr); };
    const Call server_save = [&] { return SERVER_saveConfiguration(connection, file.c_str(), nullptr); };
    const Call server_restore = [&] { return SERVER_restoreConfiguration(connection, file.c_str(), nullptr); };
    const Call move = [&] { return SERVER_saveConfiguration(connection, "/not-scsi0/backup", nullptr); };
    constexpr TanvoroResult refused = TANVORO_RESULT_DISK_FULL, not_found = TANVORO_RESULT_FILE_NOT_FOUND;
    const struct {
        const Call &call;
        const char *step;
        TanvoroResult result;
        bool cleaned = true; // nothing stays on the server
    } steps[] = {
        {save, "SYSCONF_saveConfiguration", not_found},
        {save, "FT_openSession", refused, false},
        {save, "FT_read64", refused},
        {save, "FT_delete", TANVORO_RESULT_OK, false}, // the program has its file
        {restore, "FT_openSession", not_found},
        {restore, "FT_write64", refused},
        {restore, "SYSCONF_restoreConfiguration", refused},
        {server_save, "FT_openSession", refused},
        {server_save, "FT_mktmpdir", refused},
        {server_save, "SERVER_saveConfiguration", refused},
        {server_save, "FT_read64", refused},
        {server_save, "FT_delete", refused},
        {move, "FT_move", refused},
        {server_restore, "FT_mktmpdir", refused},
        {server_restore, "FT_write64", refused},
        {server_restore, "SERVER_restoreConfiguration", refused},
    };
    store(file, configuration.archive());
    for (const auto &[call, step, result, cleaned] : steps) {
        SCOPED_TRACE(step);
        server.answer(step, {.result = refused});
        EXPECT_EQ(call(), result);
        server.answer(step, {});
        EXPECT_TRUE(contents(file) == configuration.archive()) << "the last good one has gone";
        EXPECT_EQ(left().empty(), cleaned);
        for (const std::string &name : left()) files.remove("/not-scsi0/" + name);
        store(file, configuration.archive());
    }
    EXPECT_EQ(SYSCONF_restoreConfiguration(connection, nullptr, nullptr), not_found);
    // A server that names no folder, and a caller who gives up.
    server.answer("FT_mktmpdir", {.result = 0, .times = 2});
    EXPECT_EQ(server_save(), TANVORO_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(server_restore(), TANVORO_RESULT_SYSTEM_ERROR);
    server.answer("FT_read64", {.silent = true});
    server.forget();
    Ticket ticket;
    EXPECT_EQ(SYSCONF_saveConfiguration(connection, file.c_str(), ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_read64"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(left(), std::vector<std::string>());
}

TEST_F(ConfigurationTest, WorkWhoseAnswerIsLostIsDone) {
    clock_set_speed(1);
    const ShortSleeps sleeps;
    LastingConnection lasting(server);
    files.make_folder("/not-scsi0/backup");
    const std::pair<const char *, std::function<TanvoroResult()>> steps[] = {
        {"FT_delete", [&] { return SERVER_saveConfiguration(lasting, file.c_str(), nullptr); }},
        {"FT_move", [&] { return SERVER_saveConfiguration(lasting, "/not-scsi0/backup/today", nullptr); }},
        {"ATTR_closeSession", [&] { return SERVER_setServerName(lasting, "press", nullptr); }},
    };
    for (const auto &[step, call] : steps) {
        server.answer(step, {.held = true, .times = 1});
        std::thread link([&, step = step] {
            EXPECT_TRUE(server.wait_for_calls(step));
            server.cut();
        });
        EXPECT_EQ(call(), TANVORO_RESULT_OK) << step;
        link.join();
    }
    EXPECT_TRUE(files.content("/not-scsi0/backup/today").text() == configuration.archive());
}

TEST_F(ConfigurationTest, ARestoreCleansUpAfterTheRestartThatItCauses) {
    const ShortSleeps sleeps;
    store(file, configuration.archive());
    const std::pair<decltype(&SYSCONF_restoreConfiguration), const char *> restores[] = {
        {SYSCONF_restoreConfiguration, "SYSCONF_restoreConfiguration"},
        {SERVER_restoreConfiguration, "SERVER_restoreConfiguration"},
    };
    for (const auto &[call, procedure] : restores) {
        SCOPED_TRACE(procedure);
        LastingConnection lasting(server);
        server.answer(procedure, {.cut_after = true, .times = 1});
        server.answer("FT_rmrfdir", {.result = TANVORO_RESULT_INVALID_HANDLE, .times = 1}); // an earlier session
        EXPECT_EQ(call(lasting, file.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(left(), std::vector<std::string>());
    }
}

/// A file, a folder and a session are left there, and a link that stands tells nothing.
TEST_F(ConfigurationTest, AServerThatHasGoneOrHangsIsWaitedForOnce) {
    store(file, configuration.archive());
    const auto hang = [&] {
        for (const char *step : {"FT_delete", "FT_rmrfdir", "FT_closeSession"})
            server.answer(step, {.silent = true});
    };
    for (const bool gone : {true, false}) {
        LastingConnection lasting(server);
        Ticket ticket;
        server.answer("SYSCONF_restoreConfiguration", {.silent = !gone, .cut_after = gone, .times = 1});
        if (gone) server.welcome({.silent = true});
        clock_set_speed(20);
        const Moment start = clock_now();
        EXPECT_EQ(SYSCONF_restoreConfiguration(lasting, file.c_str(), ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls("SYSCONF_restoreConfiguration", gone ? 1 : 2));
        if (!gone) hang();
        EXPECT_EQ(gone ? ticket.result() : ticket.cancel(), gone ? TANVORO_RESULT_OK : TANVORO_RESULT_CANCELED);
        EXPECT_LT(clock_now() - start, 25s) << "three times ten seconds";
        clock_set_speed(1);
        server.welcome({});
    }
}

TEST_F(ConfigurationTest, WhatACanceledSaveHasMadeIsRemoved) {
    char *on_server = nullptr;
    int32_t count = 0;
    const std::pair<const char *, std::function<TanvoroResult(TanvoroNBTicket *)>> saves[] = {
        {"SYSCONF_saveConfiguration",
         [&](auto *ticket) { return SYSCONF_saveConfiguration(connection, file.c_str(), ticket); }},
        {"SYSCONF_saveConfigByCategories",
         [&](auto *ticket) {
             return SYSCONF_saveConfigByCategories(connection, nullptr, nullptr, &count, file.c_str(), ticket);
         }},
        {"SYSCONF_getSystemConfiguration",
         [&](auto *ticket) {
             return SYSCONF_getSystemConfiguration(connection, 0, 0, "de_DE", file.c_str(), nullptr, ticket);
         }},
        {"SERVER_saveConfiguration",
         [&](auto *ticket) { return SERVER_saveConfiguration(connection, file.c_str(), ticket); }},
        {"FT_mktmpdir", [&](auto *ticket) { return SERVER_saveConfiguration(connection, file.c_str(), ticket); }},
        {"SYSCONF_saveConfigByCategories",
         [&](auto *ticket) {
             return SYSCONF_saveConfigByCategoriesEx(connection, nullptr, nullptr, &count, &on_server, ticket);
         }},
    };
    for (const auto &[procedure, save] : saves) {
        EXPECT_EQ(left(), std::vector<std::string>());
        SCOPED_TRACE(procedure);
        server.forget();
        server.answer(procedure, {.held = true, .times = 1});
        Ticket ticket;
        EXPECT_EQ(save(ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls(procedure));
        EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
        server.release();
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
    }
    // The last one stays for the program, which is told of it.
    EXPECT_TRUE(files.exists(taken(on_server)));
    EXPECT_EQ(left().size(), 1u);
}

/// The result for a lost server is that for a wrong path.
TEST_F(ConfigurationTest, TheTraceHookHearsWhyThereIsNoFile) {
    static std::string heard;
    const auto why = [&](decltype(&SYSCONF_saveConfiguration) call, const char *name) {
        heard.clear();
        EXPECT_EQ(call(connection, name, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
        return heard;
    };
    tanvoro_setTraceHook([](char *text, void *) { heard += text; }, nullptr);
    EXPECT_NE(why(SYSCONF_restoreConfiguration, "nowhere").find("Cannot open nowhere: No such"), std::string::npos);
    server.answer("SYSCONF_saveConfiguration", {.result = TANVORO_RESULT_ACCESS_DENIED});
    EXPECT_NE(why(SYSCONF_saveConfiguration, file.c_str()).find("(-2). Invalid user"), std::string::npos);
    server.answer("SYSCONF_saveConfiguration", {.cut_before = true});
    EXPECT_NE(why(SYSCONF_saveConfiguration, file.c_str()).find("(-9). Not able to connect"), std::string::npos);
    tanvoro_setTraceHook(nullptr, nullptr);
}

TEST_F(ConfigurationTest, ACancelDoesNotStopTheTidyingUp) {
    server.answer("FT_delete", {.silent = true, .times = 1});
    Ticket ticket;
    EXPECT_EQ(SYSCONF_saveConfiguration(connection, file.c_str(), ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_delete"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(left(), std::vector<std::string>());
}

/// The sessions that the library has opened for it are gone with the old server.
TEST(ConfigurationSave, BeginsAnewWhenTheServerRestarts) {
    const LocalFolder folder;
    const std::string file = folder.path("saved");
    auto server = std::make_unique<Server>();
    server->add<Configuration>(server->add<Files>());
    const ListenOptions same_port{.port = server->port()};
    LastingConnection lasting(*server);
    server->answer("FT_read64", {.silent = true});
    Ticket save;
    ASSERT_EQ(SYSCONF_saveConfiguration(lasting, file.c_str(), save), TANVORO_RESULT_OK);
    ASSERT_TRUE(server->wait_for_calls("FT_read64"));
    server.reset();
    server = std::make_unique<Server>(same_port);
    server->add<Configuration>(server->add<Files>());
    EXPECT_EQ(save.result(), TANVORO_RESULT_OK);
}

TEST(ConfigurationPaths, OnlyWhatLiesBelowTheRootIsOnTheServersDisk) {
    const std::pair<const char *, const char *> cases[] = {
        {"e:\\qvz\\server\\a\\b.txt", "/not-scsi0\\a\\b.txt"},
        {"E:\\QVZ\\Server\\.\\c.txt", "/not-scsi0\\c.txt"},
        {"e:/qvz/server/a/b.txt", "/not-scsi0\\a\\b.txt"},
        {"e:\\qvz\\server\\..\\c.txt", ""},
        {"e:\\qvz\\server2\\c.txt", ""},
        {"e:\\qvz\\server", ""},
        {"/not-scsi0/a", "/not-scsi0/a"},
        {"/not-scsi0", "/not-scsi0"},
        {"/not-scsi01/a", ""},
        {"/NOT-SCSI0/a", ""},
        {"a.txt", ""},
    };
    for (const auto &[path, name] : cases) EXPECT_EQ(server_path_of(path, usual_install_root), name) << path;
    EXPECT_EQ(server_path_of("/srv/./disk/x/../y", "/srv/disk"), "/not-scsi0/y");
}

TEST(ConfigurationPaths, NobodyHasToReadWhatIsSaidAboutThem) {
    const auto say = [] {
        int ends[2];
        if (::pipe(ends) != 0 || ::dup2(ends[1], STDERR_FILENO) < 0) std::exit(1);
        for (const int end : ends) ::close(end);
        server_path_of("a.txt", usual_install_root);
        ::_exit(0); // without what a sanitizer says at the end
    };
    EXPECT_EXIT(say(), testing::ExitedWithCode(0), "");
}

} // namespace
