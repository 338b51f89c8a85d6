// Local files by their names in the Windows form, and what the library asks of the machine.
#include "kit.h"
#include "own_new.h"
#include "platform/files.h"
#include "platform/system.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sched.h>
#include <sys/auxv.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

/// After so many blocks the program is refused one.
static int blocks_left = INT32_MAX;

static void *new_block(size_t size) noexcept {
    const bool refused = blocks_left != INT32_MAX && blocks_left-- == 0;
    return refused ? nullptr : std::malloc(size);
}

namespace tanvoro {
namespace {

namespace fs = std::filesystem;

struct FilesTest : testing::Test {
    const LocalFolder folder;
    const fs::path root = folder.path();

    FilesTest() { set_local_root(root); }
    ~FilesTest() override { set_local_root(""); }
    void write(const char *name, std::string_view content) {
        LocalFile file = create_file(name);
        ASSERT_TRUE(file) << name << ": " << std::strerror(errno);
        ASSERT_EQ(file.write(content.data(), content.size()), 0);
        ASSERT_EQ(file.close(), 0);
    }
    static std::string read(const char *name) {
        const LocalFile file = open_for_reading(name);
        std::string content(100, '\0');
        content.resize(static_cast<size_t>(std::max<int64_t>(file.read_at(content.data(), content.size(), 0), 0)));
        return content;
    }
};

TEST_F(FilesTest, NamesBecomePaths) {
    const std::string drive = root;
    const std::pair<const char *, std::string> names[] = {
        {"c:\\JOBM_relocateJobs\\00000000.000", drive + "/JOBM_relocateJobs/00000000.000"},
        {"Z:/a", drive + "/a"},
        {"c:", drive + "/"},
        {"c:file", drive + "/file"},
        {".\\impose.7\\", "./impose.7/"},
        {"/tmp/a b", "/tmp/a b"},
        {"1:\\x", "1:/x"},
        {"\xC3\xA9:x", "\xC3\xA9:x"},
        {"", ""},
    };
    for (const auto &[name, path] : names) EXPECT_EQ(local_path(name), path);
}

TEST_F(FilesTest, TheDefaultRootLiesInTheUsersDataFolder) {
    set_local_root("");
    setenv("XDG_DATA_HOME", (root / "not there yet").c_str(), 1);
    EXPECT_EQ(local_root(), root / "not there yet/tanvoro");
    write("c:\\file", "x");
    struct stat status;
    ASSERT_EQ(stat(local_root().c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
    unsetenv("XDG_DATA_HOME");
}

/// This program runs again, with the rights of a user who has no home, and says where its root folder is.
TEST_F(FilesTest, ACallerDoesNotChooseTheRootOfAProgramWithOtherRights) {
    constexpr uid_t nobody = 65534;
    set_local_root("");
    if (const char *answer = std::getenv("ANSWER")) {
        if (getauxval(AT_SECURE)) store(answer, local_root());
        return;
    }
    const std::string program = root / "program", answer = root / "answer";
    fs::copy("/proc/self/exe", program);
    fs::permissions(root, fs::perms::all);
    if (getuid() != 0 || chown(program.c_str(), nobody, nobody) != 0 || chmod(program.c_str(), 04755) != 0)
        GTEST_SKIP() << "needs root";
    const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    const std::string command = "cd '" + root.string() + "' && ANSWER='" + answer +
                                "' HOME=$PWD XDG_DATA_HOME=$PWD ./program --gtest_filter='*" + test +
                                "' >said 2>&1";
    if (std::system(command.c_str()) != 0 || !fs::exists(answer)) GTEST_SKIP() << contents(root / "said");
    EXPECT_FALSE(contents(answer).starts_with(root.string())) << contents(answer);
}

/// The signal that comes with it would end this program.
TEST_F(FilesTest, APipeWithoutAReaderIsAnError) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    close(ends[0]);
    const LocalFile file(ends[1]);
    EXPECT_EQ(file.write("x", 1), -1);
    EXPECT_EQ(errno, EPIPE);
}

TEST_F(FilesTest, ReadsAndWrites) {
    write("c:\\file", "longer than before");
    write("c:\\file", "0123456789");
    LocalFile file = open_for_reading("c:/file");
    char part[4] = {};
    EXPECT_EQ(file.size(), 10);
    EXPECT_EQ(file.read_at(part, 4, 3), 4);
    EXPECT_EQ(std::string(part, 4), "3456");
    EXPECT_EQ(file.read_at(part, 4, 8), 2);
    EXPECT_EQ(file.read_at(part, 4, 99), 0);

    ASSERT_EQ(truncate(local_path("c:\\file").c_str(), 5LL << 30), 0);
    EXPECT_EQ(file.size(), 5LL << 30);
    EXPECT_EQ(file.read_at(part, 4, (5LL << 30) - 1), 1);

    EXPECT_FALSE(open_for_reading("c:\\"));
    EXPECT_EQ(errno, EISDIR);
    EXPECT_FALSE(open_for_reading("c:\\nothing"));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_FALSE(open_for_reading(nullptr));

    if (const LocalFile full = create_file("/dev/full")) { // a disk without room
        EXPECT_EQ(full.write("x", 1), -1);
        EXPECT_EQ(errno, ENOSPC);
    }
}

TEST_F(FilesTest, ReadsAPipeFromWhereItIs) {
    ASSERT_EQ(mkfifo((root / "pipe").c_str(), 0600), 0);
    std::thread writer([&] { std::ofstream(root / "pipe") << "abcdef"; });
    const LocalFile pipe = open_for_reading("c:\\pipe");
    char part[4] = {};
    EXPECT_EQ(pipe.size(), -1);
    EXPECT_EQ(pipe.read_at(part, 4, 0), 4);
    EXPECT_EQ(pipe.read_at(part, 4, 4), 2);
    EXPECT_EQ(std::string(part, 2), "ef");
    writer.join();
}

TEST_F(FilesTest, Utf8Names) {
    const std::string wide = "\xF0\x9F\x96\xA8"; // two UTF-16 units
    std::string longest;
    for (int i = 0; i < 389; ++i) longest += wide;
    const std::pair<std::string, int> names[] = {
        {"\xC3\xA9\xE2\x82\xAC" + wide, 0},
        {longest + "x", 0},
        {longest + wide, ENAMETOOLONG},
        {"\xE9", EILSEQ},             // Latin 1
        {"\xC3", EILSEQ},             // cut
        {"\xC0\xAE", EILSEQ},         // longer than it needs to be
        {"\xED\xA0\x80", EILSEQ},     // half of a pair
        {"\xF4\x90\x80\x80", EILSEQ}, // beyond the last character
    };
    for (const auto &[name, error] : names) {
        EXPECT_EQ(valid_file_name(name.c_str(), true), error == 0) << name;
        EXPECT_TRUE(valid_file_name(name.c_str(), false));
        if (error == 0) continue;
        errno = 0;
        EXPECT_FALSE(create_file(("c:\\" + name).c_str(), true));
        EXPECT_EQ(errno, error) << name;
    }
    EXPECT_TRUE(create_file("c:\\\xE9"));
}

TEST_F(FilesTest, Folders) {
    EXPECT_EQ(create_folder("c:\\folder"), 0);
    EXPECT_EQ(create_folder("c:\\folder\\"), -1);
    EXPECT_EQ(errno, EEXIST);
    write("c:\\folder\\.hidden", "four");
    EXPECT_EQ(create_folder("c:\\folder\\inner"), 0);
    fs::create_symlink("nowhere", root / "folder/broken");

    std::vector<LocalEntry> entries;
    ASSERT_TRUE(list_folder("c:\\folder", entries));
    std::ranges::sort(entries, {}, &LocalEntry::name);
    ASSERT_EQ(entries.size(), 3u);
    EXPECT_EQ(entries[0].name, ".hidden");
    EXPECT_TRUE(entries[0].hidden && !entries[0].folder);
    EXPECT_EQ(entries[0].size, 4);
    EXPECT_NEAR(static_cast<double>(entries[0].modified), static_cast<double>(time(nullptr)), 100);
    EXPECT_EQ(entries[1].name, "broken");
    EXPECT_TRUE(entries[2].folder && !entries[2].hidden);
    EXPECT_FALSE(list_folder("c:\\folder\\.hidden", entries));
    EXPECT_FALSE(list_folder("c:\\nothing", entries));

    LocalEntry entry;
    EXPECT_TRUE(local_entry("c:\\folder\\inner", entry));
    EXPECT_EQ(entry.name, "inner");
    EXPECT_FALSE(local_entry("c:\\folder\\other", entry));

    EXPECT_EQ(remove_folder("c:\\folder"), -1); // not empty
    EXPECT_EQ(remove_folder("c:\\folder\\inner"), 0);
    EXPECT_EQ(remove_file("c:\\folder\\.hidden"), 0);
    EXPECT_EQ(remove_file("c:\\folder\\.hidden"), -1);
}

TEST_F(FilesTest, RemovingATreeFollowsNoLinks) {
    create_folder("c:\\kept");
    write("c:\\kept\\file", "x");
    fs::create_directories(root / "tree/a/b");
    write("c:\\tree\\a\\b\\file", "x");
    fs::create_directory_symlink(root / "kept", root / "tree/a/link");
    fs::create_directory_symlink(root / "kept", root / "link");
    EXPECT_EQ(remove_tree("c:\\tree\\"), 0);
    EXPECT_EQ(remove_tree("c:\\link\\"), 0);
    EXPECT_FALSE(fs::exists(root / "tree"));
    EXPECT_EQ(read("c:\\kept\\file"), "x");
    EXPECT_EQ(remove_tree("c:\\tree"), -1);
}

TEST_F(FilesTest, AnOpenFolderIsNoOtherThatTakesItsName) {
    for (const char *name : {"folder", "other"}) {
        fs::create_directories(root / name / "inner");
        std::ofstream(root / name / "inner/file") << "x";
    }
    const OpenFolder folder("c:\\folder\\");
    fs::rename(root / "folder", root / "moved");
    fs::create_directory_symlink("other", root / "folder");
    EXPECT_EQ(folder.remove("inner", false), -1);
    EXPECT_EQ(folder.remove("inner", true), 0);
    EXPECT_TRUE(fs::is_empty(root / "moved"));
    EXPECT_TRUE(fs::exists(root / "other/inner/file"));
    for (const char *name : {"c:\\folder\\", "c:\\", "c:\\moved\\."}) EXPECT_FALSE(OpenFolder(name)) << name;
}

TEST_F(FilesTest, CopiesReplaceButNeverTheOriginal) {
    write("c:\\from", "content");
    write("c:\\to", "something that was there");
    EXPECT_EQ(copy_local_file("c:\\from", "c:\\to"), 0);
    EXPECT_EQ(read("c:\\to"), "content");
    EXPECT_EQ(copy_local_file("c:\\from", "c:/from"), -1);
    EXPECT_EQ(read("c:\\from"), "content");
    EXPECT_EQ(copy_local_file("c:\\nothing", "c:\\to"), -1);
    EXPECT_EQ(read("c:\\to"), "content");
}

TEST_F(FilesTest, AFileTakesAnothersPlaceWhenItIsWhole) {
    const auto entries = [&] { return std::distance(fs::directory_iterator(root), {}); };
    const auto put = [&](const FileSuccessor &file, const char *content) { write(file.name(), content); };
    for (const char *before : {"", "former"}) {
        if (*before) write("c:\\backup", before);
        {
            const FileSuccessor first("c:\\backup"), second("c:\\backup");
            put(first, "half");
            put(second, "another half");
            EXPECT_EQ(read(first.name()), "half");
            EXPECT_EQ(read("c:\\backup"), before);
        }
        EXPECT_EQ(entries(), *before ? 1 : 0);
    }
    // Whoever may read the former file may read this one, and a link to it stays.
    fs::permissions(root / "backup", fs::perms::owner_read | fs::perms::owner_write);
    fs::create_symlink("backup", root / "link");
    FileSuccessor file("c:\\link");
    put(file, "new");
    EXPECT_EQ(file.take_over(), 0);
    EXPECT_EQ(read("c:\\backup"), "new");
    EXPECT_TRUE(fs::is_symlink(root / "link"));
    EXPECT_EQ(fs::status(root / "backup").permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(entries(), 2);
}

TEST_F(FilesTest, NothingStaysBesideAFileForWantOfMemory) {
    write("c:\\backup", "former");
    for (int blocks = 0, refused = true; refused; blocks++) {
        blocks_left = blocks;
        try {
            const FileSuccessor file("c:\\backup");
        } catch (const std::bad_alloc &) {
        }
        refused = blocks_left < 0;
        blocks_left = INT32_MAX;
        EXPECT_EQ(std::distance(fs::directory_iterator(root), {}), 1) << blocks;
    }
}

TEST_F(FilesTest, WhatHasOneNameIsWrittenUnderIt) {
    const std::string long_name = "c:\\" + std::string(255, 'n');
    ASSERT_EQ(mkfifo((root / "pipe").c_str(), 0600), 0);
    fs::create_symlink("nowhere", root / "link");
    const LocalFile open_file = create_file("c:\\open");
    for (const std::string &name :
         {"/dev/fd/" + std::to_string(open_file.descriptor()), std::string("/dev/null"), std::string("c:\\pipe"),
          std::string("c:\\link"), std::string("c:\\no folder\\file"), long_name}) {
        FileSuccessor file(name.c_str());
        EXPECT_EQ(file.name(), name);
        EXPECT_EQ(file.take_over(), 0);
    }
    EXPECT_TRUE(fs::is_fifo(root / "pipe"));
}

TEST_F(FilesTest, TheProgramGoesToAnotherFolderMeanwhile) {
    const fs::path before = fs::current_path();
    write("c:\\backup", "former");
    fs::current_path(root);
    FileSuccessor file("backup");
    fs::current_path(before);
    write(file.name(), "new");
    EXPECT_EQ(file.take_over(), 0);
    EXPECT_EQ(read("c:\\backup"), "new");
}

/// So has one in a folder that takes no new file.
TEST_F(FilesTest, AFileWhoseNameTakesNoEndingHasASuccessorToo) {
    const std::string name = "c:\\" + std::string(255, 'n');
    write(name.c_str(), "former");
    write(FileSuccessor(name.c_str()).name(), "half");
    EXPECT_EQ(read(name.c_str()), "former");
    FileSuccessor file(name.c_str());
    write(file.name(), "new");
    EXPECT_EQ(file.take_over(), 0);
    EXPECT_EQ(read(name.c_str()), "new");
    EXPECT_EQ(std::distance(fs::directory_iterator(root), {}), 1);
}

/// The program may have made it to get the content, and hold it open.
TEST_F(FilesTest, AnEmptyFileStaysTheSameOne) {
    write("c:\\made", "");
    const LocalFile held = open_for_reading("c:\\made");
    write(FileSuccessor("c:\\made").name(), "half");
    EXPECT_EQ(held.size(), 0);
    FileSuccessor file("c:\\made");
    write(file.name(), "new");
    EXPECT_EQ(file.take_over(), 0);
    EXPECT_EQ(held.size(), 3);
    EXPECT_EQ(read("c:\\made"), "new");
}

/// Only in a name it is a separator.
TEST_F(FilesTest, ALinkLeadsToAPathWithABackslash) {
    fs::create_directory(root / "a\\b");
    for (const char *target : {"a\\b/backup", "back\\up"}) {
        std::ofstream(root / target) << "former";
        fs::remove(root / "link");
        fs::create_symlink(target, root / "link");
        FileSuccessor file("c:\\link");
        write(file.name(), "new");
        EXPECT_EQ(read("c:\\link"), "former");
        EXPECT_EQ(file.take_over(), 0);
        EXPECT_EQ(contents(root / target), "new");
    }
    EXPECT_EQ(std::distance(fs::directory_iterator(root), {}), 3);
}

/// Runs what changes the mounted disks where only its own thread sees that. False when the system refuses it.
bool with_own_mounts(const std::function<bool()> &work) {
    bool done = false;
    std::thread([&] {
        done = ::unshare(CLONE_NEWNS) == 0 && ::mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) == 0 && work();
    }).join();
    return done;
}

bool mount_over(const fs::path &file, const fs::path &place) {
    return ::mount(file.c_str(), place.c_str(), "", MS_BIND, nullptr) == 0;
}

/// As containers have them: it cannot go, whatever takes its place.
TEST_F(FilesTest, AFileThatIsMountedGetsTheNewContent) {
    write("c:\\outside", "former");
    write("c:\\backup", "");
    const bool mounted = with_own_mounts([&] {
        if (!mount_over(root / "outside", root / "backup")) return false;
        for (const char *content : {"longer than the former", "new"}) {
            FileSuccessor file("c:\\backup");
            write(file.name(), content);
            EXPECT_EQ(file.take_over(), 0) << std::strerror(errno);
            EXPECT_EQ(read("c:\\backup"), content);
        }
        return true;
    });
    if (!mounted) GTEST_SKIP() << "needs root";
    EXPECT_EQ(read("c:\\outside"), "new");
    EXPECT_EQ(std::distance(fs::directory_iterator(root), {}), 2);
}

TEST_F(FilesTest, AFullDiskLeavesTheFormerFileThatIsMounted) {
    fs::create_directory(root / "disk");
    const bool mounted = with_own_mounts([&] {
        const fs::path backup = root / "disk/backup";
        if (::mount("", (root / "disk").c_str(), "tmpfs", 0, "size=256k") != 0) return false;
        write("c:\\disk\\backup", "former");
        if (!mount_over(backup, backup)) return false;
        {
            FileSuccessor file("c:\\disk\\backup");
            write(file.name(), std::string(150000, 'x')); // there is room for one of them
            EXPECT_EQ(file.take_over(), -1);
            EXPECT_EQ(errno, ENOSPC);
        }
        EXPECT_EQ(read("c:\\disk\\backup"), "former");
        EXPECT_EQ(std::distance(fs::directory_iterator(root / "disk"), {}), 1);
        return true;
    });
    if (!mounted) GTEST_SKIP() << "needs root";
}

TEST(Names, FromAServer) {
    for (const char *name : {"job.ps", "..x", "a b", "\xC3\xA9"}) EXPECT_TRUE(safe_name(name)) << name;
    for (const char *name : {"", ".", "..", "a/b", "a\\b", "c:", "x:stream"}) EXPECT_FALSE(safe_name(name)) << name;
    EXPECT_FALSE(safe_name(nullptr));
}

TEST(System, Locale) {
    const std::array<const char *, 4> cases[] = {
        {"de_DE.UTF-8", "fr_FR", "ja_JP", "de_DE"},
        {"", "ja", "en_US", "ja"},
        {"", "", "en_US@x", "en_US"},
        {"C.UTF-8", "", "en_US", ""},
        {"POSIX", "", "", ""},
        {"", "", "", ""},
    };
    for (const auto &[all, type, language, expected] : cases) {
        setenv("LC_ALL", all, 1);
        setenv("LC_CTYPE", type, 1);
        setenv("LANG", language, 1);
        EXPECT_EQ(system_locale(), expected);
    }
}

TEST(System, Addresses) {
    const std::vector<std::string> addresses = host_addresses();
    ASSERT_FALSE(addresses.empty());
    const bool loopback = std::ranges::find(addresses, "127.0.0.1") != addresses.end();
    EXPECT_TRUE(!loopback || addresses.size() == 1);
    EXPECT_FALSE(host_name().empty());
}

} // namespace
} // namespace tanvoro
