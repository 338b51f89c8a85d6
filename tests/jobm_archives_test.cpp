// Archives of jobs, on this workstation and on the server: what goes in comes out, and whatever goes wrong on the
// way, nothing is lost and nothing stays behind.
#include "jobm_fixture.h"
#include "own_new.h"
#include "platform/attribute_file.h"
#include "platform/files.h"
#include "platform/handle.h"
#include "platform/system.h"
#include "print_server/jobm_files.h"

#include <cmath>
#include <csignal>
#include <set>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/stat.h>

using namespace tanvoro;

/// After so many blocks the thread is refused one.
static thread_local int blocks_left = INT32_MAX;

static void *new_block(size_t size) noexcept {
    const bool refused = blocks_left != INT32_MAX && blocks_left-- == 0;
    return refused ? nullptr : std::malloc(size);
}

namespace {

using Texts = std::vector<std::string>;

/// The attributes of a job that belong to it and not to its place on the server.
std::string attributes_of(const Jobs &jobs, const std::string &id) {
    AttributeList list;
    const JobPointer job = jobs.find(id);
    for (const auto &[key, attribute] : job->attributes)
        if (key.find("archive") == key.npos)
            list.add(key.c_str(), attribute.value ? attribute.value->c_str() : nullptr, attribute.locked,
                     attribute.nested.get());
    return attribute_file_of(list.get());
}

/// A server with a job that has everything that an archive may meet.
struct JobServer {
    explicit JobServer(const ListenOptions &options = {}) : server(options) {}

    std::string add_job(const std::string &title, const std::string &source) {
        AttributeList inner, nested;
        inner.add("tray", "upper").add("weight", nullptr, true);
        nested.add("page 1", "cover", true, inner.get()).add("page 2", "");
        JobAttribute insert("yes", true);
        insert.nested = std::shared_ptr<const TanvoroAttributes>(copy_record(nested.get()), RecordRelease());
        JobAttribute absent;
        absent.locked = true;
        const std::string job = jobs.begin({{"title", title},
                                            {"username", "Зоя"},
                                            {"notes1", "two\r\nlines"},
                                            {"notes2", "見積書"},
                                            {"notes3", "(null)"},
                                            {"inserts", insert},
                                            {"unset", absent}});
        jobs.append(job, source);
        jobs.end(job);
        files.put(job_files.folder_of(job) + "/page1.00C", "a preview");
        return job;
    }
    std::string state(const std::string &job) const { return attributes_of(jobs, job) + jobs.data(job); }
    /// Folders that calls have made for themselves and not removed.
    size_t left() const { return files.list("/not-scsi0/tmp").size(); }

    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    Files &files = server.add<Files>();
    JobFiles &job_files = server.add<JobFiles>(jobs, files);
};

/// Where new sources are put together, and where they leave nothing.
class CurrentFolder {
public:
    explicit CurrentFolder(const std::string &path) { std::filesystem::current_path(path); }
    ~CurrentFolder() { std::filesystem::current_path(before_); }
    CurrentFolder(const CurrentFolder &) = delete;
    CurrentFolder &operator=(const CurrentFolder &) = delete;

private:
    const std::filesystem::path before_ = std::filesystem::current_path();
};

class ArchivesTest : public testing::Test {
protected:
    JobServer peer;
    Server &server = peer.server;
    Jobs &jobs = peer.jobs;
    JobProgram program{server};
    Session &session = program.session;
    LocalFolder local;

    std::string archive(const std::string &job, bool to_client) {
        char *name = nullptr;
        const std::string place = to_client ? local.path() : "/archive";
        EXPECT_EQ(JOBM_archiveJob(session, job.c_str(), 1, 1, to_client, place.c_str(), &name, nullptr),
                  TANVORO_RESULT_OK);
        return place + '/' + taken(name);
    }
    std::string attribute(const std::string &job, const char *key) { return (*jobs.find(job))[key]; }
};

TEST_F(ArchivesTest, WhatGoesInComesOut) {
    for (const bool to_client : {true, false})
        for (const char *title : {"Menu", "Müller & Söhne", "見積書", "a\\..\\..\\x", "c:/x", ""})
            for (const size_t size : {0, 300000}) {
                const std::string job = peer.add_job(title, pattern(size)), before = peer.state(job);
                const std::string folder = archive(job, to_client);
                EXPECT_EQ(JOBM_performActionForSingleJob(session, TANVORO_JOBACTION_DELETE, job.c_str(), nullptr),
                          TANVORO_RESULT_OK);
                char *id = nullptr;
                EXPECT_EQ(JOBM_unarchiveFromPath(session, to_client, folder.c_str(), &id, nullptr),
                          TANVORO_RESULT_OK);
                const std::string restored = taken(id);
                EXPECT_TRUE(peer.state(restored) == before) << title << size;
                EXPECT_EQ(peer.files.content(peer.job_files.folder_of(restored) + "/page1.00C").text(),
                          "a preview");
                EXPECT_EQ(peer.left(), 0u);
            }
}

/// The server still knows the archived jobs, and where their archives are.
TEST_F(ArchivesTest, AnArchivedJobIsRestoredAndItsArchiveDeleted) {
    for (const bool to_client : {true, false}) {
        const std::string job = peer.add_job("Menu", "source"), folder = archive(job, to_client);
        jobs.change(job, {{"title", "Another menu"}});
        const auto exists = [&] { return to_client ? std::filesystem::exists(folder) : peer.files.exists(folder); };
        ASSERT_TRUE(exists());

        char *id = nullptr, *path = nullptr;
        EXPECT_EQ(JOBM_unarchiveJob(session, job.c_str(), &id, nullptr), TANVORO_RESULT_OK);
        const std::string restored = taken(id);
        EXPECT_EQ(jobs.data(restored), "source");
        EXPECT_EQ(attribute(restored, "title"), to_client ? "Another menu" : "Menu");

        Session files(program.connection, FT_openSession, FT_closeSession);
        int32_t code = 1;
        EXPECT_EQ(JOBM_deleteArchivePath(session, files, job.c_str(), &path, &code, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(taken(path), attribute(job, "archive path"));
        EXPECT_EQ(code, 0);
        EXPECT_FALSE(exists());
        EXPECT_EQ(JOBM_unarchiveJob(session, job.c_str(), &id, nullptr), TANVORO_RESULT_ITEM_NOT_FOUND);
        EXPECT_EQ(id, nullptr);
    }
}

TEST_F(ArchivesTest, ARestoredJobIsActedOn) {
    const std::string folder = archive(peer.add_job("Menu", "source"), true);
    char *id = nullptr;
    EXPECT_EQ(JOBM_unarchiveFromClientWithAction(session, folder.c_str(), TANVORO_JOBACTION_PRINT, &id, nullptr),
              TANVORO_RESULT_OK);
    const std::string printed = taken(id);
    EXPECT_TRUE(eventually([&] { return attribute(printed, "status") == "done printing"; }));
    EXPECT_EQ(JOBM_unarchiveFromClientWithAction(session, folder.c_str(), TANVORO_JOBACTION_ESTIMATE, &id, nullptr),
              TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(jobs.data(taken(id)), "source"); // the job is there all the same
    server.answer("JOBM_unarchiveFromPath", {.result = TANVORO_RESULT_OK});
    EXPECT_EQ(JOBM_unarchiveFromClientWithAction(session, folder.c_str(), TANVORO_JOBACTION_PRINT, &id, nullptr),
              TANVORO_RESULT_GENERAL_FAILURE); // without a name there is nothing to act on
    EXPECT_EQ(server.received("JOBM_performAction").size(), 2u);
}

/// The working folder is in the current one, where an earlier call may have left something.
TEST_F(ArchivesTest, AJobGetsANewSource) {
    const CurrentFolder current(local.path());
    const std::string job = peer.add_job("Menu", "old"), before = attributes_of(jobs, job);
    std::filesystem::create_directory("impose." + job);
    store("impose." + job + "/left over", "x");
    store("new source", pattern(300000));
    char *id = nullptr;
    EXPECT_EQ(JOBM_duplicateAndReplaceSource(session, job.c_str(), "new source", &id, nullptr), TANVORO_RESULT_OK);
    const std::string made = taken(id);
    EXPECT_TRUE(jobs.data(made) == pattern(300000));
    EXPECT_EQ(attributes_of(jobs, made), before);
    EXPECT_EQ(peer.files.list(peer.job_files.folder_of(made)), Texts{"00000000.000"}); // no previews of the old one
    EXPECT_EQ(jobs.data(job), "old");

    EXPECT_EQ(JOBM_duplicateAndReplaceSource(session, job.c_str(), "no file", nullptr, nullptr),
              TANVORO_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(JOBM_duplicateAndReplaceSource(session, "../x", "new source", nullptr, nullptr),
              TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator("."), {}), 1);
}

/// Servers number their jobs alike.
TEST_F(ArchivesTest, TwoJobsWithOneNumberGetNewSourcesAtOnce) {
    const CurrentFolder current(local.path());
    JobServer other;
    JobProgram other_program(other.server);
    const std::string job = peer.add_job("Menu", "old");
    ASSERT_EQ(other.add_job("Letter", "old"), job);
    store("first source", "first");
    store("second source", "second");
    server.answer("FT_mktmpdir", {.held = true, .times = 1});
    Ticket ticket;
    char *first = nullptr, *second = nullptr;
    EXPECT_EQ(JOBM_duplicateAndReplaceSource(session, job.c_str(), "first source", &first, ticket),
              TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_mktmpdir"));
    EXPECT_EQ(JOBM_duplicateAndReplaceSource(other_program.session, job.c_str(), "second source", &second, nullptr),
              TANVORO_RESULT_OK);
    server.release("FT_mktmpdir");
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    const std::string new_menu = taken(first), new_letter = taken(second);
    ASSERT_EQ(jobs.all().size(), 2u);
    EXPECT_EQ(attribute(new_menu, "title") + jobs.data(new_menu), "Menufirst");
    EXPECT_EQ((*other.jobs.find(new_letter))["title"] + other.jobs.data(new_letter), "Lettersecond");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator("."), {}), 2);
}

TEST_F(ArchivesTest, TheSourceOfAJobIsAFileOfTheServer) {
    const std::string job = jobs.begin();
    char path[TANVORO_SERVER_PATH_MAX], copy[TANVORO_JOB_ID_MAX];
    EXPECT_EQ(JOBM_getSourceFilename(session, job.c_str(), 0, path, nullptr), TANVORO_RESULT_BUSY);
    jobs.append(job, "source");
    jobs.end(job);
    EXPECT_EQ(JOBM_getSourceFilename(session, job.c_str(), 0, path, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(peer.files.content(path).text(), "source");
    EXPECT_EQ(JOBM_getSourceDirectoryPath(session, job.c_str(), 0, path, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(peer.files.list(path), Texts{"00000000.000"});
    EXPECT_EQ(JOBM_duplicateInvisible(session, job.c_str(), copy, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(attribute(copy, "display hidden?"), "yes");
    jobs.perform(TANVORO_JOBACTION_DELETE, job);
    EXPECT_FALSE(peer.files.exists(path));
}

// ---- The archives of a workstation

/// A list as a text: "key=value" or "key" without a value, "!" for a locked entry, and what is nested in it.
std::string as_text(const TanvoroAttributes *list) {
    std::string text;
    for (const Attribute &entry : entries(list)) {
        text += (text.empty() ? "" : " ") + std::string(entry.key);
        if (entry.value) text += "=" + std::string(entry.value);
        if (entry.locked) text += "!";
        if (entry.nested) text += "(" + as_text(entry.nested) + ")";
    }
    return text;
}

/// The library reads what it can; a server makes no job of an archive that is not all there.
TEST_F(ArchivesTest, AttributeFilesAreReadHoweverDamaged) {
    std::string deep = "1\n";
    for (int i = 0; i < 100000; i++) deep += "0\n6B\n76\n1\n";
    const std::string hexadecimal = "deadf33d.010", plain = "deadf00d.010";
    const struct {
        std::string name, content, expected;
        bool whole = true;
    } cases[] = {
        {hexadecimal, "2\n1\n4B6579\n76\n0\n257\n4b6579\r\n(null)\r\n1\n0\n6E\n\n0\n", "Key=v!"},
        {hexadecimal, "2\n0\n41\n76\n0\n0\n42\n(null)\n1\n0\n4E\n7A\n0\n", "B=(N=z) A=v"},
        {plain, "2\n0\ntitle\n(null)\n0\n1\nnotes\n\n0\n", "notes=! title=(null)"},
        {hexadecimal, "2\n0\n41\n76\n0\n", "A=v", false},
        {hexadecimal, "1\n0\n41\n7", "A=\x07", false},
        {hexadecimal, "1\n0\n41\n7642xx43\n0\n", "A=vB", false},
        {hexadecimal, "1\nx\nxx\n-1\n-5\n", "=", false},
        {hexadecimal, "2000000000\n0\n41\n76\n2000000000\n", "A=v", false},
        {hexadecimal, "99999999999999999999\n0\n41\n76\n0\n", "", false},
        {hexadecimal, "", "", false},
        {hexadecimal, std::string(70000, '\0'), "", false},
        {hexadecimal, deep, "k=v(", false},
    };
    for (const auto &[name, content, expected, whole] : cases) {
        LocalFolder folder;
        store(folder.path(name), content);
        store(folder.path("00000000.000"), "source");
        TanvoroAttributes *attributes = nullptr;
        EXPECT_EQ(JOBM_getLocalArchiveAttributes(folder.path().c_str(), &attributes),
                  expected.empty() ? TANVORO_RESULT_ITEM_NOT_FOUND : TANVORO_RESULT_OK);
        EXPECT_EQ(as_text(attributes).substr(0, content == deep ? 4 : std::string::npos), expected);
        freeTanvoroAttributes(attributes);

        char *id = nullptr;
        const size_t before = jobs.all().size();
        EXPECT_EQ(JOBM_unarchiveFromPath(session, true, folder.path().c_str(), &id, nullptr),
                  whole ? TANVORO_RESULT_OK : TANVORO_RESULT_ITEM_NOT_FOUND)
            << content.substr(0, 100);
        EXPECT_EQ(jobs.all().size(), before + whole);
        EXPECT_EQ(whole ? jobs.data(taken(id)) : taken(id), whole ? "source" : "(none)");
    }
}

TEST_F(ArchivesTest, TheArchivesOfAFolderAreListed) {
    archive(peer.add_job("A", ""), true);
    std::filesystem::remove(archive(peer.add_job("B", ""), true) + "/deadf33d.010");
    for (const auto &[folder, titles] : std::map<std::string, std::string>{{"empty", ""},
                                                                           {"no title", "\nuser\n"},
                                                                           {"long", std::string(2000, 'x')},
                                                                           {"windows", "C\r\nuser\r\n"}}) {
        std::filesystem::create_directory(local.path(folder));
        store(local.path(folder + "/00000000.004"), titles);
    }
    std::filesystem::create_directory(local.path("pipe"));
    ASSERT_EQ(mkfifo(local.path("pipe/00000000.004").c_str(), 0600), 0);
    store(local.path("file"), "A");

    int32_t count = 0;
    char **titles = nullptr, **paths = nullptr;
    uint64_t *times = nullptr;
    TanvoroAttributes **attributes = nullptr;
    EXPECT_EQ(JOBM_getLocalArchiveListWithAttrs(local.path().c_str(), &titles, &times, &paths, &attributes, &count,
                                                nullptr),
              TANVORO_RESULT_ITEM_NOT_FOUND); // three have no attributes
    ASSERT_EQ(count, 4);
    std::map<std::string, std::string> found;
    for (int32_t i = 0; i < count; i++) {
        found[titles[i]] = as_text(attributes[i]).substr(0, 8);
        EXPECT_EQ(std::string(paths[i]).find(local.path() + "\\"), 0u);
        EXPECT_EQ(std::string(paths[i]).back(), '\\');
        EXPECT_NEAR(static_cast<double>(times[i]), static_cast<double>(time(nullptr)), 100);
        freeTanvoroAttributes(attributes[i]);
    }
    EXPECT_EQ(found, (std::map<std::string, std::string>{
                         {"A", "device i"}, {"B", ""}, {"C", ""}, {std::string(1023, 'x'), ""}}));
    freeStringList(titles, count);
    freeStringList(paths, count);
    tanvoro_free(times);
    tanvoro_free(attributes);

    const struct {
        const char *path;
        TanvoroResult result;
    } nothing[] = {{nullptr, TANVORO_RESULT_BAD_PARAM},
                   {"/no/such/folder", TANVORO_RESULT_FILE_NOT_FOUND},
                   {"/dev/null", TANVORO_RESULT_FILE_NOT_FOUND},
                   {"/proc/self/fdinfo", TANVORO_RESULT_OK}};
    for (const auto &[path, result] : nothing) {
        EXPECT_EQ(JOBM_getLocalArchiveList(nullptr, path, &titles, &times, &paths, &count, nullptr), result);
        EXPECT_TRUE(count == 0 && !titles && !times && !paths);
    }
}

TEST_F(ArchivesTest, TheArchivesOfAServerAreListed) {
    for (const char *title : {"A", "B"}) archive(peer.add_job(title, ""), false);
    const std::string again = peer.add_job("C", "");
    EXPECT_NE(archive(again, false), archive(again, false));
    int32_t count = 0;
    char **titles = nullptr, **paths = nullptr;
    uint64_t *times = nullptr;
    EXPECT_EQ(JOBM_getRemoteArchiveList(session, "/archive", &titles, &times, &paths, &count, nullptr),
              TANVORO_RESULT_OK);
    ASSERT_EQ(count, 4);
    EXPECT_EQ(Texts(titles, titles + count), (Texts{"A", "B", "C", "C"}));
    EXPECT_TRUE(peer.files.exists(paths[3]));
    EXPECT_GT(times[3], 0u);
    freeStringList(titles, count);
    freeStringList(paths, count);
    tanvoro_free(times);
}

// ---- Names

/// Each archive gets a folder, whatever the job is called and whatever is there already.
TEST_F(ArchivesTest, FoldersAreNamedAfterTheJobs) {
    const std::string parent = local.path() + "\\";
    const auto make = [&](const std::string &title) {
        return std::filesystem::path(archive(peer.add_job(title, ""), true)).filename().string();
    };
    EXPECT_EQ(make("Price list").substr(0, 15), "QVZ-Price list-");
    EXPECT_EQ(make("../a:b").substr(0, 11), "QVZ_.._a_b_");
    EXPECT_EQ(make(std::string(300, 'x')).size(), 8u);
    std::set<std::string> names;
    for (int i = 0; i < 20; i++) names.insert(make("same"));
    EXPECT_EQ(names.size(), 20u);
}

/// Other programs make archives of jobs with the same title there, at the same moment.
TEST_F(ArchivesTest, ANameIsFoundAmongThoseOfOtherPrograms) {
    const std::string job = peer.add_job("same", ""), first = archive(job, true);
    const unsigned long time = std::stoul(first.substr(first.size() - 5), nullptr, 16);
    for (unsigned long next = time + 1; next < time + 200; next++) {
        std::array<char, 6> digits;
        std::snprintf(digits.data(), digits.size(), "%05lx", next & 0xFFFFF);
        for (const char *start : {"QVZ-same-", "QVZ_same_", "QVZ"})
            std::filesystem::create_directory(local.path(start + std::string(digits.data())));
    }
    const std::string second = archive(job, true);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(second), {}), 4);
}

/// A program that names its files in UTF-8 can open no names that are written otherwise or too long.
TEST_F(ArchivesTest, AProgramCanRestoreWhatItHasArchived) {
    EXPECT_EQ(INIT_setClientVersion(program.connection, "UTF8_version", "4", nullptr), TANVORO_RESULT_OK);
    std::string parent = local.path();
    for (const size_t size : {200, 200, 200}) parent += "/" + std::string(size, 'x');
    std::filesystem::create_directories(parent);
    for (const std::string &place : {local.path(), parent})
        for (const std::string &title : {std::string("M\xFCller"), std::string(200, 't')}) {
            const std::string job = peer.add_job(title, "source");
            char *name = nullptr, *id = nullptr;
            EXPECT_EQ(JOBM_archiveJob(session, job.c_str(), 1, 1, true, place.c_str(), &name, nullptr),
                      TANVORO_RESULT_OK);
            EXPECT_EQ(JOBM_unarchiveFromPath(session, true, (place + "/" + taken(name)).c_str(), &id, nullptr),
                      TANVORO_RESULT_OK);
            EXPECT_EQ(jobs.data(taken(id)), "source");
        }

    // Nothing is archived where nothing could be restored from.
    const std::string deep = parent + "/" + std::string(200, 'x');
    std::filesystem::create_directory(deep);
    char *name = nullptr;
    EXPECT_EQ(JOBM_archiveJob(session, peer.add_job("Menu", "").c_str(), 1, 1, true, deep.c_str(), &name, nullptr),
              TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_EQ(name, nullptr);
    EXPECT_TRUE(std::filesystem::is_empty(deep));
}

/// The server converts the archive's path from what the workstation's language is written in.
TEST_F(ArchivesTest, TheServerHearsOfTheLanguage) {
    static std::string failed;
    tanvoro_set_assert_callback([](char *check, char *, int line) { failed = check + std::to_string(line); });
    const char *const before = std::getenv("LC_ALL");
    const std::string usual = before ? before : "", job = peer.add_job("Menu", "");
    const struct {
        const char *system, *locale, *encoding, *failed = "";
    } cases[] = {{"en_GB.UTF-8", "en_GB", "ISO8859_1"},
                 {"ja_JP.UTF-8", "ja", "SJIS"},
                 {"zh_CN", "zh", "GBK"},
                 {"ast_ES", "ast", "ISO8859_1", "strlen(buf1)==21309"},
                 {"en", "en", "ISO8859_1", "strlen(buf2)==21315"}};
    for (const auto &[system, locale, encoding, check] : cases) {
        setenv("LC_ALL", system, 1);
        failed.clear();
        archive(job, false);
        const ReceivedCall session = server.received("LOCL_openSession").back();
        EXPECT_EQ(session.text("locale"), locale);
        EXPECT_EQ(session.text("encoding"), encoding);
        EXPECT_EQ(failed, check);
    }
    before ? setenv("LC_ALL", usual.c_str(), 1) : unsetenv("LC_ALL");
    tanvoro_set_assert_callback(nullptr);
}

TEST_F(ArchivesTest, NamesFromTheServerStayInTheFolder) {
    const std::string job = peer.add_job("Menu", "source");
    std::filesystem::create_directory(local.path("inner"));
    for (const Texts &names : std::vector<Texts>{{"../x"}, {"..\\x"}, {"c:\\x"}, {".."}, {""}, {"x", "x"}}) {
        server.answer("JOBM_prepareArchiveEx",
                      {.serve = outputs("client_names", names, "server_names",
                                        Texts(names.size(), peer.job_files.folder_of(job) + "/00000000.000"))});
        char *name = nullptr;
        EXPECT_EQ(JOBM_archiveJob(session, job.c_str(), 0, 0, true, local.path("inner").c_str(), &name, nullptr),
                  TANVORO_RESULT_BAD_PATH);
        EXPECT_EQ(name, nullptr);
        EXPECT_TRUE(std::filesystem::is_empty(local.path("inner")));
        EXPECT_FALSE(std::filesystem::exists(local.path("x")));
    }
}

/// The server says where the archive of a job lies.
TEST_F(ArchivesTest, OnlyArchivesLeaveTheWorkstation) {
    const std::string job = peer.add_job("Menu", "source");
    store(local.path("id_rsa"), "secret");
    jobs.change(job, {{"archive path", local.path()}, {"is archived on client?", "yes"}});
    char *id = nullptr;
    EXPECT_EQ(JOBM_unarchiveJob(session, job.c_str(), &id, nullptr), TANVORO_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(server.received("FT_write64").size(), 0u);

    // The folder is empty until the server answers, which can take as long as the server likes.
    std::filesystem::create_directory(local.path("downloads"));
    jobs.change(job, {{"archive path", local.path("downloads")}});
    server.answer("FT_mktmpdir", {.held = true, .times = 1});
    server.forget();
    Ticket ticket;
    EXPECT_EQ(JOBM_unarchiveJob(session, job.c_str(), &id, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_mktmpdir"));
    store(local.path("downloads/letter"), "secret");
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_ITEM_NOT_FOUND);
    EXPECT_TRUE(server.received("FT_write64").empty());
}

/// Runs the work with the rights that users have who are not root.
template <class Work>
void as_user(Work work) {
    const int before = ::setfsuid(::geteuid() == 0 ? 65534 : ::geteuid());
    work();
    ::setfsuid(static_cast<uid_t>(before));
}

/// The folder tells its files' names, but not what they are. A job without some of them is another one.
TEST_F(ArchivesTest, NoFileOfAnArchiveIsLeftOut) {
    const std::string folder = archive(peer.add_job("Menu", "source"), true);
    ::chmod(local.path().c_str(), 0777);
    ::chmod(folder.c_str(), 0444);
    as_user([&] {
        EXPECT_EQ(JOBM_unarchiveFromPath(session, true, folder.c_str(), nullptr, nullptr),
                  TANVORO_RESULT_ITEM_NOT_FOUND);
    });
    EXPECT_TRUE(server.received("JOBM_unarchiveFromPath").empty());
    ::chmod(folder.c_str(), 0700);
}

/// Each block that these calls ask for is refused once.
TEST_F(ArchivesTest, WithoutMemoryACallFailsAndNothingElse) {
    const std::string folder = archive(peer.add_job("Menu", "source"), true);
    int32_t count = 0;
    char **titles = nullptr, *id = nullptr;
    const std::function<TanvoroResult()> calls[] = {
        [&] {
            return JOBM_getLocalArchiveList(nullptr, local.path().c_str(), &titles, nullptr, nullptr, &count,
                                            nullptr);
        },
        [&] { return JOBM_unarchiveFromPath(session, true, folder.c_str(), &id, nullptr); }};
    for (const auto &call : calls)
        for (int blocks = 0, refused = true; refused; blocks++) {
            blocks_left = blocks;
            const TanvoroResult result = call();
            refused = blocks_left < 0;
            blocks_left = INT32_MAX;
            EXPECT_EQ(result == TANVORO_RESULT_OK, count == 1 || id) << blocks;
            freeStringList(std::exchange(titles, nullptr), std::exchange(count, 0));
            tanvoro_free(std::exchange(id, nullptr));
        }
}

// ---- Deleting

/// Neither the files of a folder that is no archive, nor what lies in its inner folders, nor what is no folder.
TEST_F(ArchivesTest, AServerHasNothingButArchivesDeleted) {
    namespace fs = std::filesystem;
    Session files(program.connection, FT_openSession, FT_closeSession);
    const std::string job = peer.add_job("Menu", "");
    fs::create_directories(local.path("letters/2026"));
    store(local.path("letters/2026/letter"), "x");
    fs::create_directories(local.path("notes/00000000.004")); // a title is a file
    store(local.path("notes/note"), "x");
    fs::create_directory(local.path("links"));
    fs::create_symlink("../letters", local.path("links/letters"));
    fs::create_directory_symlink("letters", local.path("link"));
    store(local.path("file"), "x");
    const auto remove = [&](const std::string &name) {
        jobs.change(job, {{"archive path", local.path(name) + "\\"}, {"is archived on client?", "yes"}});
        return std::pair(JOBM_deleteArchivePath(session, files, job.c_str(), nullptr, nullptr, nullptr),
                         JOBM_deleteLocalArchiveDir(session, job.c_str(), nullptr));
    };
    const std::pair<TanvoroResult, TanvoroResult> other(TANVORO_RESULT_ITEM_NOT_FOUND,
                                                        TANVORO_RESULT_ITEM_NOT_FOUND);
    const std::pair<TanvoroResult, TanvoroResult> no_folder(TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH,
                                                            TANVORO_RESULT_SYSTEM_ERROR);
    const auto entries = [&] { return std::distance(fs::recursive_directory_iterator(local.path()), {}); };
    const auto before = entries();
    for (const char *name : {"letters", "notes", "links"}) EXPECT_EQ(remove(name), other) << name;
    for (const char *name : {"link", "file", "."}) EXPECT_EQ(remove(name), no_folder) << name;
    EXPECT_EQ(entries(), before);

    fs::create_directory(local.path("empty"));
    EXPECT_EQ(remove("empty").first, TANVORO_RESULT_OK);
    EXPECT_EQ(entries(), before);
}

TEST_F(ArchivesTest, DeletingFollowsNoLinks) {
    Session files(program.connection, FT_openSession, FT_closeSession);
    const std::string job = peer.add_job("Menu", "");
    const std::string kept = local.path("kept"), link = local.path("link"), folder = local.path("folder");
    std::filesystem::create_directory(kept);
    store(kept + "/file", "x");
    const auto archive_at = [&](const std::string &path, const char *on_client) {
        jobs.change(job, {{"archive path", path}, {"is archived on client?", on_client}});
    };
    const auto delete_path = [&](int32_t &code) {
        char *path = nullptr;
        const TanvoroResult result = JOBM_deleteArchivePath(session, files, job.c_str(), &path, &code, nullptr);
        EXPECT_EQ(taken(path), attribute(job, "archive path"));
        return result;
    };
    const auto make_folder = [&](bool with_folder) {
        std::filesystem::create_directories(folder + (with_folder ? "/inner" : ""));
        for (const char *name : {"/00000000.004", "/file"}) store(folder + name, "x");
        std::filesystem::create_directory_symlink(kept, folder + "/link");
    };

    int32_t code = 1;
    make_folder(false);
    archive_at(folder + "\\", "yes");
    EXPECT_EQ(delete_path(code), TANVORO_RESULT_OK);
    EXPECT_EQ(delete_path(code), TANVORO_RESULT_OK); // it has gone
    EXPECT_EQ(code, 0);
    make_folder(true);
    EXPECT_EQ(delete_path(code), TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_EQ(code, -1);
    std::filesystem::create_directory_symlink(kept, folder + "/link");
    EXPECT_EQ(JOBM_deleteLocalArchiveDir(session, job.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(std::filesystem::exists(folder));
    EXPECT_EQ(JOBM_deleteLocalArchiveDir(session, job.c_str(), nullptr), TANVORO_RESULT_SYSTEM_ERROR);

    std::filesystem::create_directory_symlink(kept, link);
    archive_at(link + "\\", "yes");
    EXPECT_EQ(delete_path(code), TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    make_folder(true);
    EXPECT_EQ(JOBM_deleteClientArchivePath(local.path().c_str(), "folder", nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(std::filesystem::exists(folder));
    EXPECT_EQ(contents(kept + "/file"), "x");

    const struct {
        const char *path, *on_client;
        TanvoroResult result, local_result;
    } cases[] = {
        {"c:\\", "yes", TANVORO_RESULT_ACTION_NOT_SUPPORTED, TANVORO_RESULT_ACTION_NOT_SUPPORTED},
        {"c:\\\\", "yes", TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH, TANVORO_RESULT_SYSTEM_ERROR},
        {"\\\\\\\\", "yes", TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH, TANVORO_RESULT_SYSTEM_ERROR},
        {"c:\\x\\..", "yes", TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH, TANVORO_RESULT_SYSTEM_ERROR},
        {"/archive", "no", TANVORO_RESULT_OK, TANVORO_RESULT_ACTION_NOT_SUPPORTED},
        {"/archive/x", "no", TANVORO_RESULT_CANNOT_FIND_REMOTE_MEDIA_PATH, TANVORO_RESULT_ACTION_NOT_SUPPORTED}};
    peer.files.make_folder("/archive");
    for (const auto &[path, on_client, result, local_result] : cases) {
        archive_at(path, on_client);
        EXPECT_EQ(delete_path(code), result) << path;
        EXPECT_EQ(JOBM_deleteLocalArchiveDir(session, job.c_str(), nullptr), local_result) << path;
    }
    EXPECT_TRUE(peer.files.exists("/archive"));
    EXPECT_EQ(JOBM_deleteClientArchivePath(nullptr, "", nullptr), TANVORO_RESULT_BAD_PARAM);
}

/// The call goes by the connection of the file session.
TEST_F(ArchivesTest, TwoSessionsMayHaveTwoConnections) {
    JobProgram other(server);
    Session files(other.connection, FT_openSession, FT_closeSession);
    const std::string job = peer.add_job("Menu", "");
    int32_t code;
    char *path = nullptr;
    TanvoroSessionHandle none{};
    EXPECT_EQ(JOBM_deleteArchivePath(&none, files, job.c_str(), &path, &code, nullptr),
              TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(INIT_forceDisconnect(other.connection), TANVORO_RESULT_OK);
    server.forget();
    EXPECT_EQ(JOBM_deleteArchivePath(session, files, job.c_str(), &path, &code, nullptr),
              TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.received().size(), 0u);
}

TEST_F(ArchivesTest, ALostAnswerLeavesADeletionOpen) {
    LastingConnection lasting(server);
    Session files(lasting, FT_openSession, FT_closeSession);
    const std::string job = peer.add_job("Menu", "");
    jobs.change(job, {{"archive path", "/archive/menu"}, {"is archived on client?", "no"}});
    server.answer("FT_rmrfdir", {.cut_before = true});
    const ShortSleeps sleeps;
    EXPECT_EQ(JOBM_deleteArchivePath(session, files, job.c_str(), nullptr, nullptr, nullptr),
              TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(server.received("FT_rmrfdir").size(), 1u);
    EXPECT_TRUE(lasting.made(2));
}

// ---- Whatever goes wrong

enum class Fault { Refused, Cut, AnswerLost, Canceled };

/// Makes a call during which a procedure fails in this way, and gives the call's result.
TanvoroResult spoil(Server &server, const char *procedure, Fault fault,
                    const std::function<TanvoroResult(TanvoroNBTicket *)> &call) {
    server.forget();
    if (fault == Fault::Refused)
        server.answer(procedure, {.result = TANVORO_RESULT_DISK_FULL});
    else if (fault == Fault::Cut)
        server.answer(procedure, {.cut_before = true, .times = 1});
    else
        server.answer(procedure, {.held = true, .times = 1});
    Ticket ticket;
    EXPECT_EQ(call(ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls(procedure)) << procedure;
    if (fault == Fault::AnswerLost) server.cut();
    if (fault == Fault::Canceled) {
        EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
        server.release(procedure);
    }
    const TanvoroResult result = ticket.result();
    server.answer(procedure, {});
    return result;
}

/// The result that a fault gives a call.
TanvoroResult result_of(Fault fault) {
    return fault == Fault::Refused    ? TANVORO_RESULT_DISK_FULL
           : fault == Fault::Canceled ? TANVORO_RESULT_CANCELED
                                      : TANVORO_RESULT_CONNECTION_FAILED;
}

class Faults : public testing::TestWithParam<Fault> {
protected:
    const Fault fault = GetParam();
    const bool linked = fault == Fault::Refused || fault == Fault::Canceled; // the call can tidy up on the server
    JobServer peer;
    Server &server = peer.server;
    const std::string job = peer.add_job("Menu", pattern(300000)), before = peer.state(job);
    LocalFolder local;

    std::vector<std::string> folders() const {
        std::vector<std::string> names;
        for (const auto &entry : std::filesystem::directory_iterator(local.path()))
            names.push_back(entry.path().filename());
        return names;
    }
    TanvoroResult expected() const { return result_of(fault); }
};

TEST_P(Faults, OfAnArchive) {
    const struct {
        const char *procedure;
        bool complete = false;
    } steps[] = {{"JOBM_prepareArchiveEx"},      {"FT_openSession"},
                 {"FT_getFileLength64"},         {"FT_read64"},
                 {"JOBM_finalizeArchive", true}, {"LOCL_openSession", true},
                 {"LOCL_decodeString", true},    {"JOBM_setJobAttribute", true}};
    for (const auto &[procedure, complete] : steps) {
        char *name = nullptr;
        JobProgram program(server);
        EXPECT_EQ(spoil(server, procedure, fault,
                        [&](TanvoroNBTicket *ticket) {
                            return JOBM_archiveJob(program.session, job.c_str(), 1, 1, true, local.path().c_str(),
                                                   &name, ticket);
                        }),
                  expected())
            << procedure;
        const std::string archive = taken(name);
        EXPECT_EQ(folders(), complete ? Texts{archive} : Texts{}) << procedure;
        EXPECT_TRUE(complete || archive == "(none)") << procedure;
        EXPECT_TRUE(peer.state(job) == before);
        if (!complete) continue;
        JobProgram later(server);
        char *id = nullptr;
        EXPECT_EQ(JOBM_unarchiveFromPath(later.session, true, local.path(archive).c_str(), &id, nullptr),
                  TANVORO_RESULT_OK);
        EXPECT_TRUE(peer.state(taken(id)) == before) << procedure;
        std::filesystem::remove_all(local.path(archive));
    }
}

/// What a server has made before its answer was lost cannot be told; after a cancel it is.
TEST_P(Faults, OfARestore) {
    char *name = nullptr;
    JobProgram first(server);
    EXPECT_EQ(JOBM_archiveJob(first.session, job.c_str(), 1, 1, true, local.path().c_str(), &name, nullptr),
              TANVORO_RESULT_OK);
    const std::string folder = local.path(taken(name));
    for (const char *procedure :
         {"FT_openSession", "FT_mktmpdir", "FT_write64", "FT_checkError", "JOBM_unarchiveFromPath"}) {
        char *id = nullptr;
        JobProgram program(server);
        const size_t jobs = peer.jobs.all().size(), left = peer.left();
        EXPECT_EQ(spoil(server, procedure, fault,
                        [&](TanvoroNBTicket *ticket) {
                            return JOBM_unarchiveFromPath(program.session, true, folder.c_str(), &id, ticket);
                        }),
                  expected())
            << procedure;
        const bool made = id;
        EXPECT_EQ(made, fault == Fault::Canceled && procedure == std::string("JOBM_unarchiveFromPath"));
        EXPECT_TRUE(!made || peer.state(taken(id)) == before);
        EXPECT_TRUE(fault == Fault::AnswerLost || peer.jobs.all().size() == jobs + made) << procedure;
        EXPECT_TRUE(!linked || peer.left() == left) << procedure;
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 4);
    }
}

TEST_P(Faults, OfANewSource) {
    const CurrentFolder current(local.path());
    store("new source", "new");
    peer.jobs.change(job, {{"PQM ID", "17"}});
    const struct {
        const char *procedure;
        bool tidy; // the folder that the server has prepared is gone
    } steps[] = {{"FT_openSession", false},
                 {"JOBM_prepareArchiveEx", false},
                 {"JOBM_getJobAttribute", fault == Fault::Canceled},
                 {"FT_read64", linked},
                 {"JOBM_unarchiveFromPath", true}};
    for (const auto &[procedure, tidy] : steps) {
        peer.files.put("/not-scsi0/jobmarch17/file", "x");
        char *id = nullptr;
        JobProgram program(server);
        EXPECT_EQ(spoil(server, procedure, fault,
                        [&](TanvoroNBTicket *ticket) {
                            return JOBM_duplicateAndReplaceSource(program.session, job.c_str(), "new source", &id,
                                                                  ticket);
                        }),
                  expected())
            << procedure;
        EXPECT_EQ(folders(), Texts{"new source"}) << procedure;
        EXPECT_TRUE(peer.jobs.data(job) == pattern(300000));
        EXPECT_EQ(peer.files.exists("/not-scsi0/jobmarch17"), !tidy) << procedure;
        tanvoro_free(id);
    }
}

/// Nobody else could find it there.
TEST_F(ArchivesTest, WhatTheServerHasMadeForACanceledCallIsNamed) {
    const std::string job = peer.add_job("Menu", "source");
    char *name = nullptr, *id = nullptr;
    const auto cancel = [&](const char *procedure, const std::function<TanvoroResult(TanvoroNBTicket *)> &call) {
        EXPECT_EQ(spoil(server, procedure, Fault::Canceled, call), TANVORO_RESULT_CANCELED) << procedure;
    };
    cancel("JOBM_prepareArchiveEx", [&](TanvoroNBTicket *ticket) {
        return JOBM_archiveJob(session, job.c_str(), 1, 1, false, "/archive", &name, ticket);
    });
    EXPECT_EQ(peer.files.list("/archive"), Texts{taken(name)});
    for (const bool to_client : {false, true}) {
        const std::string folder = archive(job, to_client);
        const char *procedure = to_client ? "JOBM_unarchiveFromPath" : "JOBM_unarchiveJob";
        cancel(procedure,
               [&](TanvoroNBTicket *ticket) { return JOBM_unarchiveJob(session, job.c_str(), &id, ticket); });
        EXPECT_EQ(jobs.data(taken(id)), "source");
    }
}

/// The server that gets the jobs, where programs look for one: at the usual port.
ListenOptions usual_place(const std::string &net = "127.78.") {
    const int process = getpid();
    return {.address = net + std::to_string(process / 250 % 250) + "." + std::to_string(process % 250 + 1),
            .port = 8021};
}

/// Names the usual folders of a workstation, and what relocations leave there.
struct Workstation {
    Workstation() { set_local_root(folder.path()); }
    ~Workstation() { set_local_root(""); }
    bool is_tidy() const { return std::filesystem::is_empty(folder.path()); }

    LocalFolder folder;
};

struct Relocated {
    ~Relocated() {
        freeStringList(ids, count);
        tanvoro_free(results);
    }
    TanvoroResult start(TanvoroSessionHandle *session, const Texts &jobs, const std::string &address, bool copy,
                        TanvoroNBTicket *ticket) {
        names = jobs;
        for (const std::string &name : names) list.push_back(name.c_str());
        count = static_cast<int32_t>(jobs.size());
        host = address;
        return JOBM_relocateJobs(session, list.data(), copy ? &ids : nullptr, &results, &count, host.c_str(),
                                 nullptr, nullptr, ticket);
    }

    Texts names;
    std::vector<const char *> list; // the call reads it until it has ended
    std::string host;
    int32_t count = 0;
    char **ids = nullptr;
    TanvoroResult *results = nullptr;
};

/// A job leaves its server only when the other one has named the new job. Whatever fails, it is on one of them.
TEST_P(Faults, OfARelocation) {
    const Workstation workstation;
    const ListenOptions place = usual_place();
    JobServer other(place);
    const struct {
        JobServer &at;
        const char *procedure;
        TanvoroResult refused = TANVORO_RESULT_JOB_NOT_FOUND; // what the job's own result is then
    } steps[] = {
        {peer, "JOBM_openSession", TANVORO_RESULT_DISK_FULL},
        {peer, "JOBM_prepareArchiveEx"},
        {peer, "FT_openSession"},
        {peer, "FT_read64"},
        {peer, "LOCL_decodeString"},
        {peer, "JOBM_setJobAttribute"},
        {other, "FT_openSession", TANVORO_RESULT_DISK_FULL},
        {other, "FT_mktmpdir", TANVORO_RESULT_DISK_FULL},
        {other, "FT_write64", TANVORO_RESULT_DISK_FULL},
        {other, "JOBM_unarchiveFromPath", TANVORO_RESULT_DISK_FULL},
    };
    for (const auto &[at, procedure, refused] : steps)
        for (const bool copy : {false, true}) {
            JobProgram program(peer.server);
            Relocated relocated;
            const size_t jobs = other.jobs.all().size();
            EXPECT_EQ(spoil(at.server, procedure, fault,
                            [&](TanvoroNBTicket *ticket) {
                                return relocated.start(program.session, {job}, place.address, copy, ticket);
                            }),
                      expected())
                << procedure;
            ASSERT_TRUE(relocated.results);
            if (linked)
                EXPECT_EQ(relocated.results[0], fault == Fault::Canceled ? TANVORO_RESULT_CANCELED : refused);
            else
                EXPECT_NE(relocated.results[0], TANVORO_RESULT_OK);
            EXPECT_TRUE(!copy || !relocated.ids[0]);
            EXPECT_TRUE(peer.state(job) == before) << procedure;
            EXPECT_TRUE(fault == Fault::AnswerLost || other.jobs.all().size() == jobs) << procedure;
            EXPECT_TRUE(workstation.is_tidy()) << procedure;
        }
}

INSTANTIATE_TEST_SUITE_P(At, Faults,
                         testing::Values(Fault::Refused, Fault::Cut, Fault::AnswerLost, Fault::Canceled));

/// The workstation's disk takes no more than so many bytes of a file while this lives.
class FullDisk {
public:
    explicit FullDisk(rlim_t size) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit limited = {size, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limited);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }

private:
    rlimit before_{};
    void (*handler_)(int);
};

TEST_F(ArchivesTest, AFullDiskLeavesNothing) {
    const std::string job = peer.add_job("Menu", pattern(300000)), before = peer.state(job);
    const std::string folder = archive(job, true);
    std::filesystem::create_directory(local.path("inner"));
    for (const rlim_t size : {200000, 1}) {
        char *name = nullptr;
        TanvoroResult result;
        {
            const FullDisk disk(size);
            result = JOBM_archiveJob(session, job.c_str(), 1, 1, true, local.path("inner").c_str(), &name, nullptr);
        }
        EXPECT_EQ(result, TANVORO_RESULT_SYSTEM_ERROR);
        EXPECT_EQ(name, nullptr);
        EXPECT_TRUE(std::filesystem::is_empty(local.path("inner")));
    }

    // The server's is full when the files come, when the job is made, and when an archive is.
    const int64_t used = 310000;
    char *id = nullptr;
    for (const int64_t more : {100000, 310000}) {
        peer.files.set_capacity(used + more);
        EXPECT_EQ(JOBM_unarchiveFromPath(session, true, folder.c_str(), &id, nullptr), TANVORO_RESULT_DISK_FULL);
        EXPECT_EQ(JOBM_archiveJob(session, job.c_str(), 1, 1, false, "/archive", &id, nullptr),
                  more > 300000 ? TANVORO_RESULT_OK : TANVORO_RESULT_DISK_FULL);
        EXPECT_EQ(taken(id), more > 300000 ? "archive of job " + job : "(none)");
        EXPECT_EQ(peer.left(), 0u);
        EXPECT_EQ(jobs.all().size(), 1u);
        EXPECT_TRUE(peer.state(job) == before);
    }
}

/// The files weigh as much as they have bytes.
TEST_F(ArchivesTest, ProgressIsThatOfAllFiles) {
    constexpr int piece = 131072;
    const std::string job = peer.add_job("Menu", "");
    peer.files.put("/files/one", pattern(3 * piece));
    peer.files.put("/files/two", pattern(piece));
    server.answer("JOBM_prepareArchiveEx", {.serve = outputs("client_names", Texts{"one", "two"}, "server_names",
                                                             Texts{"/files/one", "/files/two"})});
    server.answer("FT_read64", {.delay = 0ms, .times = 2});
    server.answer("FT_read64", {.held = true, .times = 1});
    server.answer("FT_read64", {.delay = 0ms, .times = 1}); // the end of the first file
    server.answer("FT_read64", {.held = true, .times = 1});
    Ticket ticket;
    const auto reaches = [&](double percent) { // perhaps after the next piece has been asked for
        return eventually([&] { return std::abs(ticket.percent() - percent) < 0.01; });
    };
    char *name = nullptr;
    EXPECT_EQ(JOBM_archiveJob(session, job.c_str(), 1, 1, true, local.path().c_str(), &name, ticket),
              TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("FT_read64", 3));
    EXPECT_TRUE(reaches(99 * 0.99 / 2)) << ticket.percent();
    server.release("FT_read64");
    ASSERT_TRUE(server.wait_for_calls("FT_read64", 5));
    EXPECT_TRUE(reaches(99 * 0.75)) << ticket.percent();
    server.release("FT_read64");
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_OK);
    EXPECT_EQ(contents(local.path(taken(name)) + "/two"), pattern(piece));
}

// ---- Relocation

class RelocationTest : public ArchivesTest {
protected:
    const Workstation workstation;
    const std::string address = usual_place().address;
    JobServer other{usual_place()};
    Relocated relocated;

    TanvoroResult relocate(const Texts &list, bool copy) {
        return relocated.start(session, list, address, copy, nullptr);
    }
};

TEST_F(RelocationTest, JobsAreMovedOrCopied) {
    for (const bool copy : {false, true}) {
        const Texts list = {peer.add_job("A", pattern(1000)), "no job", peer.add_job("B", "")};
        const Texts states = {peer.state(list[0]), "", peer.state(list[2])};
        Relocated relocated;
        EXPECT_EQ(relocated.start(session, list, address, copy, nullptr), TANVORO_RESULT_OK);
        ASSERT_EQ(relocated.count, 3);
        const auto there = other.jobs.all();
        ASSERT_EQ(there.size(), copy ? 4u : 2u);
        for (const int i : {0, 2}) {
            const std::string id = there[there.size() - 2 + i / 2]->id;
            EXPECT_EQ(relocated.results[i], TANVORO_RESULT_OK);
            EXPECT_TRUE(other.state(id) == states[i]);
            EXPECT_TRUE(!copy || relocated.ids[i] == id);
        }
        EXPECT_EQ(relocated.results[1], TANVORO_RESULT_JOB_NOT_FOUND);
        EXPECT_EQ(jobs.all().size(), copy ? 2u : 0u);
        EXPECT_TRUE(workstation.is_tidy());
    }
}

TEST_F(RelocationTest, AJobWithoutANewNameStays) {
    const std::string job = peer.add_job("A", "");
    other.server.answer("JOBM_unarchiveFromPath", {.result = TANVORO_RESULT_OK});
    EXPECT_EQ(relocate({job}, false), TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(relocated.results[0], TANVORO_RESULT_GENERAL_FAILURE);
    EXPECT_EQ(jobs.all().size(), 1u);
}

/// A server that can do it gets the address by which it finds the other one.
TEST_F(RelocationTest, TheServerIsAskedFirst) {
    const std::string job = peer.add_job("A", "");
    server.answer("JOBM_relocateJobs", {.serve = outputs("results", std::vector<int32_t>{TANVORO_RESULT_BUSY},
                                                         "new_job_ids", Texts{"X1"})});
    EXPECT_EQ(relocate({job}, true), TANVORO_RESULT_OK);
    EXPECT_EQ(relocated.results[0], TANVORO_RESULT_BUSY);
    EXPECT_STREQ(relocated.ids[0], "X1");
    const ReceivedCall asked = server.received("JOBM_relocateJobs").at(0);
    EXPECT_EQ(asked.text("destination"), address);
    EXPECT_TRUE(asked.sealed && asked.has("new_job_ids"));
    EXPECT_EQ(other.jobs.all().size(), 0u);

    // One that tells nothing of the jobs has done nothing, as far as anybody knows.
    server.answer("JOBM_relocateJobs", {.result = TANVORO_RESULT_OK});
    Relocated moved;
    EXPECT_EQ(moved.start(session, {job}, address, false, nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(server.received("JOBM_relocateJobs").at(1).has("new_job_ids"));
    EXPECT_EQ(other.jobs.all().size(), 1u);
    EXPECT_EQ(jobs.all().size(), 0u);
}

/// It may be sending the jobs still: they would come twice.
TEST_F(RelocationTest, WhatAServerDoesWithoutAnAnswerIsNotDoneAgain) {
    const std::string job = peer.add_job("A", "");
    program.connection->timeout_seconds = 1;
    const struct {
        ScriptedAnswer answer;
        TanvoroResult result;
    } cases[] = {{{.silent = true}, TANVORO_RESULT_TIMEOUT},
                 {{.reply = "?"}, TANVORO_RESULT_PROTOCOL_ERROR},
                 {{.cut_before = true}, TANVORO_RESULT_CONNECTION_FAILED}};
    for (const auto &[answer, result] : cases) {
        server.answer("JOBM_relocateJobs", answer);
        Relocated copied;
        EXPECT_EQ(copied.start(session, {job, "no job"}, address, true, nullptr), result);
        ASSERT_TRUE(copied.count == 2 && copied.results && copied.ids);
        for (const int i : {0, 1}) EXPECT_TRUE(copied.results[i] == result && !copied.ids[i]);
        EXPECT_EQ(other.jobs.all().size(), 0u);
    }
}

/// A firewall stands between the two servers, for instance.
TEST_F(RelocationTest, AServerThatDoesNotReachTheOtherOneSaysSo) {
    for (const TanvoroResult answer : {TANVORO_RESULT_CONNECTION_FAILED, TANVORO_RESULT_TIMEOUT}) {
        server.answer("JOBM_relocateJobs", {.result = answer});
        Relocated moved;
        EXPECT_EQ(moved.start(session, {peer.add_job("A", "")}, address, false, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(jobs.all().size(), 0u);
    }
    EXPECT_EQ(other.jobs.all().size(), 2u);
}

/// What it says that it has done is not done again, if it can be so.
TEST_F(RelocationTest, AServerFailsHalfWay) {
    for (const bool copy : {true, false}) {
        const Texts list = {peer.add_job("A", ""), peer.add_job("B", ""), peer.add_job("C", "")};
        server.answer("JOBM_relocateJobs", {.serve = [&](Call &call) {
                          if (!copy) server.after(300ms, [&] { jobs.perform(TANVORO_JOBACTION_DELETE, list[0]); });
                          call.set("results", std::vector<int32_t>{TANVORO_RESULT_OK, TANVORO_RESULT_OK});
                          call.set("new_job_ids", Texts{"X1", ""});
                          return TANVORO_RESULT_CONNECTION_FAILED;
                      }});
        Relocated relocated;
        EXPECT_EQ(relocated.start(session, list, address, copy, nullptr), TANVORO_RESULT_OK);
        ASSERT_EQ(relocated.count, 3);
        const auto there = other.jobs.all();
        ASSERT_EQ(there.size(), copy ? 2u : 4u) << "two each time";
        for (const int i : {0, 1, 2}) {
            EXPECT_EQ(relocated.results[i], TANVORO_RESULT_OK);
            EXPECT_TRUE(!copy || relocated.ids[i] == (i == 0 ? "X1" : there[i - 1]->id));
        }
        EXPECT_EQ(jobs.all().size(), 3u) << "the copied ones";
    }
}

/// The program's list is as long as its own count says.
TEST_F(RelocationTest, AServerNamesMoreJobsThanItWasAskedFor) {
    server.answer("JOBM_relocateJobs",
                  {.serve = outputs("results", std::vector<int32_t>{TANVORO_RESULT_OK, TANVORO_RESULT_BUSY},
                                    "new_job_ids", Texts{"X1", "X2"})});
    EXPECT_EQ(relocate({peer.add_job("A", "")}, true), TANVORO_RESULT_OK);
    EXPECT_EQ(relocated.count, 1);
    EXPECT_STREQ(relocated.ids[0], "X1");
}

/// The server reads nothing of a file, or the file has lost its end since the server told its length.
TEST_F(RelocationTest, AJobThatArrivesShortStays) {
    const int64_t size = 300000;
    const std::string job = peer.add_job("A", pattern(size));
    const std::pair<const char *, ScriptedAnswer> faults[] = {
        {"FT_read64", {.result = TANVORO_RESULT_OK, .times = 1}},
        {"FT_getFileLength64", {.serve = outputs("length", size + 1), .times = 1}}};
    for (const auto &[procedure, answer] : faults) {
        server.answer(procedure, answer);
        Relocated moved;
        EXPECT_EQ(moved.start(session, {job}, address, false, nullptr), TANVORO_RESULT_SYSTEM_ERROR) << procedure;
        EXPECT_EQ(moved.results[0], TANVORO_RESULT_JOB_NOT_FOUND);
        ASSERT_EQ(jobs.all().size(), 1u);
        EXPECT_EQ(other.jobs.all().size(), 0u);
    }
}

TEST_F(RelocationTest, AMovedJobThatCannotBeDeletedIsToldOf) {
    server.answer("JOBM_performAction", {.result = TANVORO_RESULT_BUSY});
    EXPECT_EQ(relocate({peer.add_job("A", "")}, false), TANVORO_RESULT_BUSY);
    EXPECT_EQ(relocated.results[0], TANVORO_RESULT_BUSY);
    EXPECT_EQ(jobs.all().size() + other.jobs.all().size(), 2u);
}

TEST_F(RelocationTest, AServerThatHangsKeepsNoSessionOpenOnTheOtherOne) {
    const std::string job = peer.add_job("A", pattern(1000));
    other.server.answer("JOBM_unarchiveFromPath", {.silent = true});
    Ticket ticket;
    ASSERT_EQ(relocated.start(session, {job}, address, false, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(other.server.wait_for_calls("JOBM_unarchiveFromPath"));
    for (const char *step : {"FT_rmrfdir", "FT_closeSession", "JOBM_closeSession"})
        other.server.answer(step, {.silent = true});
    clock_set_speed(20);
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    clock_set_speed(1);
    EXPECT_EQ(server.received("JOBM_closeSession").size(), 1u);
}

/// By this workstation's own address, the source server would find itself.
TEST_F(RelocationTest, TheServerGetsAnAddressThatItCanUse) {
    using Defaults = std::map<std::string, std::string>;
    const ListenOptions place = usual_place("127.0.");
    JobServer near(place);
    const std::string job = peer.add_job("A", ""), own = host_addresses().back();
    server.answer("JOBM_relocateJobs", {.serve = outputs("results", std::vector<int32_t>{TANVORO_RESULT_OK})});
    const struct {
        Defaults defaults;
        std::string address;
    } cases[] = {{{{"eth0_enabled", "yes"}, {"eth0_ip_address", "192.0.2.1"}, {"tr0_enabled", "yes"}}, "192.0.2.1"},
                 {{{"eth0_enabled", "no"}, {"tr0_enabled", "yes"}, {"tr0_ip_address", "192.0.2.2"}}, "192.0.2.2"},
                 {{{"eth0_enabled", "yes"}, {"eth0_ip_address", " 192.0.2.1"}, {"tr0_enabled", "yes"}}, own},
                 {{}, own}};
    for (const auto &[defaults, address] : cases) {
        near.server.answer("ATTR_getDefault", {.serve = [&defaults = defaults](Call &call) {
                               const auto found = defaults.find(call.text("key"));
                               if (found != defaults.end()) call.set("value", found->second);
                               return found == defaults.end() ? TANVORO_RESULT_ITEM_NOT_FOUND : TANVORO_RESULT_OK;
                           }});
        Relocated moved;
        EXPECT_EQ(moved.start(session, {job}, place.address, false, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(server.received("JOBM_relocateJobs").back().text("destination"), address);
    }
}

TEST_F(RelocationTest, WhatCannotBeRelocated) {
    const std::string job = peer.add_job("A", "");
    EXPECT_EQ(relocate({}, false), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(other.server.knocks(), 0);
    Relocated nowhere;
    EXPECT_EQ(nowhere.start(session, {job}, "no such host", true, nullptr), TANVORO_RESULT_HOST_NOT_FOUND);
    EXPECT_EQ(nowhere.results, nullptr);

    // The working folder is another user's, or leads elsewhere.
    std::filesystem::create_directory(local.path("elsewhere"));
    std::filesystem::create_directory_symlink(local.path("elsewhere"),
                                              workstation.folder.path("JOBM_relocateJobs"));
    Relocated refused;
    EXPECT_EQ(refused.start(session, {job}, address, false, nullptr), TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_EQ(refused.results[0], TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_EQ(jobs.all().size(), 1u);
}

/// A call whose connection comes back is completed, wherever it was cut, and nothing is made twice. Only a request
/// that may have been carried out is not sent again.
TEST_F(RelocationTest, ALinkThatComesBack) {
    const ShortSleeps sleeps;
    const CurrentFolder current(local.path());
    LastingConnection connection(server);
    connection->timeout_seconds = 0; // seconds pass too fast here
    Session lasting(connection, JOBM_openSession, JOBM_closeSession);
    const std::string source = pattern(1000), job = peer.add_job("Menu", source);
    const std::string here = archive(job, true);
    std::filesystem::create_directory("archives");
    store("source", source);

    const auto sources = [](const Jobs &jobs) {
        Texts texts;
        for (const JobPointer &made : jobs.all()) texts.push_back(jobs.data(made->id));
        return texts;
    };
    const auto jobs_here = [&] { return sources(jobs); };
    const auto archives_here = [&] {
        Texts texts;
        for (const auto &folder : std::filesystem::directory_iterator("archives"))
            texts.push_back(contents(folder.path() / "00000000.000"));
        return texts;
    };
    const auto archives_there = [&] {
        Texts texts;
        if (!peer.files.exists("/archive")) return texts;
        for (const std::string &name : peer.files.list("/archive"))
            texts.push_back(peer.files.content("/archive/" + name + "/00000000.000").text());
        return texts;
    };
    char *name = nullptr;
    const struct {
        std::function<TanvoroResult()> call;
        std::function<Texts()> made;
        std::string sent_once;
    } cases[] = {
        {[&] { return JOBM_archiveJob(lasting, job.c_str(), 1, 1, true, "archives", &name, nullptr); },
         archives_here},
        {[&] { return JOBM_archiveJob(lasting, job.c_str(), 1, 1, false, "/archive", &name, nullptr); },
         archives_there, "JOBM_prepareArchiveEx"},
        {[&] { return JOBM_unarchiveFromPath(lasting, true, here.c_str(), &name, nullptr); }, jobs_here,
         "JOBM_unarchiveFromPath"},
        {[&] { return JOBM_duplicateAndReplaceSource(lasting, job.c_str(), "source", &name, nullptr); }, jobs_here,
         "JOBM_unarchiveFromPath"},
        {[&] {
             Relocated moved;
             const std::string next = peer.add_job("A", source);
             const TanvoroResult result = moved.start(lasting, {next}, address, false, nullptr);
             EXPECT_EQ(moved.results[0], result);
             if (result != TANVORO_RESULT_OK) jobs.perform(TANVORO_JOBACTION_DELETE, next);
             return result;
         },
         [&] { return sources(other.jobs); }, "JOBM_relocateJobs"},
    };
    for (const auto &[call, made, sent_once] : cases) {
        tanvoro_free(std::exchange(name, nullptr));
        server.forget();
        EXPECT_EQ(call(), TANVORO_RESULT_OK);
        std::set<std::string> steps;
        for (const ReceivedCall &step : server.received()) steps.insert(step.name);
        for (const std::string &step : steps)
            for (const bool answered : {false, true}) {
                SCOPED_TRACE(step + (answered ? " is answered" : ""));
                tanvoro_free(std::exchange(name, nullptr));
                const size_t before = made().size();
                const int32_t times = connection.times_made();
                server.answer(step, {.cut_before = !answered, .cut_after = answered, .times = 1});
                const bool lost = step == sent_once && !answered;
                EXPECT_EQ(call(), lost ? TANVORO_RESULT_CONNECTION_FAILED : TANVORO_RESULT_OK);
                EXPECT_TRUE(made() == Texts(before + !lost, source));
                EXPECT_TRUE(connection.made(times + 1));
            }
    }
    tanvoro_free(name);
    EXPECT_EQ(peer.left(), 0u);
}

/// The call waits for it once, and not for every job.
TEST_F(RelocationTest, ALinkThatDoesNotComeBack) {
    LastingConnection connection(server);
    connection->timeout_seconds = 2;
    Session lasting(connection, JOBM_openSession, JOBM_closeSession);
    const Texts list = {peer.add_job("A", ""), peer.add_job("B", ""), peer.add_job("C", "")};
    server.answer("JOBM_prepareArchiveEx", {.cut_before = true});
    server.welcome({.silent = true});
    clock_set_speed(20);
    EXPECT_EQ(relocated.start(lasting, list, address, false, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    clock_set_speed(1);
    EXPECT_EQ(std::vector(relocated.results, relocated.results + relocated.count),
              (std::vector<TanvoroResult>{TANVORO_RESULT_JOB_NOT_FOUND, TANVORO_RESULT_CONNECTION_FAILED,
                                          TANVORO_RESULT_CONNECTION_FAILED}));
}

/// What has not begun stays so, and each job has its result.
TEST_F(RelocationTest, ACancelEndsItForAllJobs) {
    Texts list;
    for (int i = 0; i < 5; i++) list.push_back(peer.add_job("A", ""));
    const std::pair<Server &, const char *> steps[] = {{server, "JOBM_relocateJobs"},
                                                       {server, "JOBM_prepareArchiveEx"},
                                                       {other.server, "JOBM_unarchiveFromPath"}};
    for (const auto &[at, procedure] : steps)
        for (const bool copy : {false, true}) {
            Relocated canceled;
            EXPECT_EQ(spoil(at, procedure, Fault::Canceled,
                            [&](TanvoroNBTicket *ticket) {
                                return canceled.start(session, list, address, copy, ticket);
                            }),
                      TANVORO_RESULT_CANCELED);
            ASSERT_TRUE(canceled.results);
            EXPECT_EQ(std::vector(canceled.results, canceled.results + canceled.count),
                      std::vector<TanvoroResult>(list.size(), TANVORO_RESULT_CANCELED));
            EXPECT_EQ(at.received(procedure).size(), 1u);
            EXPECT_LE(server.received("JOBM_prepareArchiveEx").size(), 1u);
            EXPECT_EQ(jobs.all().size(), list.size());
            EXPECT_EQ(other.jobs.all().size(), 0u);
            server.forget();
        }

    // The server has sent a job before it heard of the cancel.
    const std::vector<int32_t> results = {TANVORO_RESULT_OK, TANVORO_RESULT_CANCELED};
    server.answer("JOBM_relocateJobs",
                  {.serve = outputs("results", results, "new_job_ids", Texts{"X1", ""}), .held = true});
    Ticket ticket;
    EXPECT_EQ(relocated.start(session, {list[0], list[1]}, address, true, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("JOBM_relocateJobs"));
    EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
    server.release();
    EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
    ASSERT_TRUE(relocated.count == 2 && relocated.results && relocated.ids);
    EXPECT_EQ(std::vector<int32_t>(relocated.results, relocated.results + 2), results);
    EXPECT_STREQ(relocated.ids[0], "X1");
}

/// They share a folder of the workstation.
TEST_F(RelocationTest, SeveralAtOnce) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            JobProgram own(server);
            for (int round = 0; round < 5; round++) {
                Relocated moved;
                EXPECT_EQ(moved.start(own.session, {peer.add_job("same", "source")}, address, false, nullptr),
                          TANVORO_RESULT_OK);
            }
        });
    for (std::thread &thread : threads) thread.join();
    EXPECT_EQ(other.jobs.all().size(), 20u);
    EXPECT_EQ(jobs.all().size(), 0u);
    EXPECT_TRUE(workstation.is_tidy());
}

} // namespace
