// Fonts: real ones arrive so that a PostScript interpreter finds them under their names, damaged ones are refused,
// and everything else arrives byte for byte.
#include "kit.h"
#include "print_server/dl.h"
#include "print_server/font.h"

#include <csignal>
#include <cstdlib>

using namespace tanvoro;

namespace {

// Debian's package fonts-urw-base35, which Ghostscript brings with it.
const std::string type1_fonts = "/usr/share/fonts/type1/urw-base35/";

/// Where the clear text of a Type 1 font ends, and where the text behind its encrypted part begins.
struct Borders {
    explicit Borders(const std::string &font)
        : encrypted(font.find("eexec") + 6), trailer(font.rfind("cleartomark") - 520) {
        while (font[trailer] != '0') ++trailer;
    }
    size_t encrypted, trailer;
};

std::string segment(char type, const std::string &content) {
    std::string head = {'\x80', type};
    for (int shift = 0; shift < 32; shift += 8) head += static_cast<char>(content.size() >> shift);
    return head + content;
}

const std::string end_mark = "\x80\x03";

/// The font in segments. The text behind the encrypted part is in one of its own, or in that of the encrypted part.
std::string segmented(const std::string &font, bool own_trailer = true) {
    const Borders borders(font);
    const std::string text = font.substr(0, borders.encrypted), trailer = font.substr(borders.trailer);
    const std::string encrypted = font.substr(borders.encrypted, borders.trailer - borders.encrypted);
    if (!own_trailer) return segment(1, text) + segment(2, encrypted + trailer) + end_mark;
    return segment(1, text) + segment(2, encrypted) + segment(1, trailer) + end_mark;
}

const std::string type3_font = "%!PS-Adobe-3.0 Resource-Font\n"
                               "8 dict begin /FontType 3 def /FontMatrix [.001 0 0 .001 0 0] def\n"
                               "/FontName /Squares def\n/FontBBox [0 0 700 700] def\n"
                               "/Encoding 256 array def 0 1 255 {Encoding exch /square put} for\n"
                               "/BuildChar {pop pop 750 0 0 0 700 700 setcachedevice 0 0 700 700 rectfill} def\n"
                               "FontName currentdict end definefont pop\n";

/// The usual form of large fonts, with one empty letter. Its data says where the letter is, and how wide.
const std::string cid_font =
    "%!PS-Adobe-3.0 Resource-CIDFont\n"
    "/CIDInit /ProcSet findresource begin 20 dict begin\n"
    "/CIDFontName /Blank def /CIDFontType 0 def /CIDCount 1 def /FontBBox [0 0 750 700] def\n"
    "/CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> def\n"
    "/CIDMapOffset 0 def /FDBytes 0 def /GDBytes 1 def /FDArray [<< /FontName /Blank\n"
    "/FontType 1 /PaintType 0 /FontMatrix [.001 0 0 .001 0 0] /Private << /lenIV -1\n"
    "/MinFeature {16 16} /password 5839 /BlueValues [] /SubrCount 0 /SDBytes 0\n"
    "/SubrMapOffset 0 >> >>] def\n";
const std::string cid_data = "(Binary) 7 StartData \x02\x07\x8B\xF9\x82\x0D\x0E";
const std::string hexadecimal_cid_data = "(Hex) 7 StartData 02078BF9820D0E>";

class FontTest : public testing::Test {
protected:
    TanvoroResult send(const std::string &font, TanvoroFontFormatType format = TANVORO_FONT_FORMAT_PS) {
        return FONT_downloadEx(session, local.file(font).c_str(), format, nullptr);
    }
    /// The data of the last job, which is there once it has been printed.
    std::string last_job() {
        const std::vector<JobPointer> all = jobs.all();
        if (all.empty()) return "(none)";
        EXPECT_TRUE(eventually([&] { return (*jobs.find(all.back()->id))["status"] == "done printing"; }));
        return jobs.data(all.back()->id);
    }
    /// Runs PostScript programs one after another, with a printer's folder of fonts, and gives what they say.
    std::string interpret(const std::string &programs) const {
        std::filesystem::create_directory(local.path("fonts"));
        const std::string command = "cd '" + local.path() + "' && gs -q -dNOSAFER -dNODISPLAY -dBATCH -dNOPAUSE " +
                                    programs + " >said 2>&1 </dev/null";
        EXPECT_EQ(std::system(command.c_str()), 0) << contents(local.path("said"));
        return contents(local.path("said"));
    }
    /// What an interpreter says about the font when it has run its file: its name as it defines itself, and the
    /// width of a letter.
    std::string measure(const std::string &file, const std::string &name) const {
        store(local.path("ask"),
              "FontDirectory /" + name + " known = /" + name +
                  " findfont dup /FontName get = 1000 scalefont setfont (A) stringwidth pop round "
                  "cvi = count =");
        return interpret("'" + file + "' ask");
    }

    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    Files &files = server.add<Files>();
    PrintData &print_data = server.add<PrintData>(jobs, files);
    Fonts &fonts = server.add<Fonts>(files, jobs);
    Connection connection{server};
    Session session{connection, FONT_openSession, FONT_closeSession};
    LocalFolder local;
};

TEST_F(FontTest, AnInterpreterFindsWhatWasStored) {
    const std::string font = contents(type1_fonts + "NimbusRoman-Regular.t1"), name = "NimbusRoman-Regular";
    const std::string whole = segmented(font);
    const std::string forms[] = {
        whole,
        segmented(font, false),
        whole.substr(0, whole.size() - end_mark.size()),
        whole + "something else",
    };
    for (const std::string &form : forms) {
        ASSERT_EQ(send(form), TANVORO_RESULT_OK);
        store(local.path("job"), last_job());
        interpret("job"); // which stores the font
        EXPECT_EQ(measure("fonts/" + name, name), "true\n" + name + "\n722\n0\n");
        // The print server understands such jobs too.
        EXPECT_TRUE(fonts.all().at("0/1/1/" + name) == contents(local.path("fonts/" + name)));
        std::filesystem::remove(local.path("fonts/" + name));
    }
    EXPECT_EQ((*jobs.all().back())["title"], name);

    EXPECT_EQ(FONT_deleteEx(session, name.c_str(), nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(last_job(), "(fonts/" + name + ") deletefile\r\n");
    EXPECT_TRUE(fonts.all().empty());
}

TEST_F(FontTest, AFontThatAnInterpreterReadsTravelsUnchanged) {
    const std::string font = contents(type1_fonts + "NimbusSans-Bold.t1");
    EXPECT_EQ(send(font), TANVORO_RESULT_OK);
    store(local.path("job"), last_job());
    EXPECT_TRUE(contents(local.path("job")) == font);
    EXPECT_EQ(measure("job", "NimbusSans-Bold"), "true\nNimbusSans-Bold\n722\n0\n");
    EXPECT_EQ((*jobs.all().back())["title"], local.path("file"));

    // One of Type 3 becomes a file of the server's; when there is one of its name, it is a job.
    EXPECT_EQ(send(type3_font), TANVORO_RESULT_OK);
    EXPECT_EQ(jobs.all().size(), 1);
    store(local.path("stored"), files.content("/not-scsi0/adobe/fonts/Squares").text());
    EXPECT_EQ(measure("stored", "Squares"), "true\nSquares\n750\n0\n");
    EXPECT_EQ(send(type3_font + "% newer\n"), TANVORO_RESULT_OK);
    EXPECT_EQ(last_job(), type3_font + "% newer\n");
    EXPECT_TRUE(files.content("/not-scsi0/adobe/fonts/Squares").text() == type3_font);

    for (const std::string &data : {cid_data, hexadecimal_cid_data}) {
        EXPECT_EQ(send(cid_font + data + "\n%%EOF\n"), TANVORO_RESULT_OK);
        store(local.path("job"), last_job());
        store(local.path("ask"), "/Sent /Identity-H [/Blank /CIDFont findresource] composefont 1000 scalefont "
                                 "setfont <0000> stringwidth pop round cvi = count =");
        EXPECT_EQ(interpret("job ask"), "750\n0\n");
    }

    const std::string pcl = "\x1b)s64W" + pattern(300000);
    for (const TanvoroFontFormatType format :
         {TANVORO_FONT_FORMAT_PCL_DISK, TANVORO_FONT_FORMAT_PCL_SOFT, TANVORO_FONT_FORMAT_PCL_INTERNAL}) {
        EXPECT_EQ(send(pcl, format), TANVORO_RESULT_OK);
        EXPECT_TRUE(last_job() == pcl);
    }
}

TEST_F(FontTest, ADamagedFontIsRefused) {
    const std::string font = contents(type1_fonts + "P052-Italic.t1"), whole = segmented(font);
    const Borders borders(font);
    const auto changed = [](std::string bytes, size_t place) {
        bytes[place] ^= 1;
        return bytes;
    };
    const size_t encrypted = borders.encrypted + 12;
    const struct {
        const char *what;
        std::string font;
    } cases[] = {
        {"only an end mark", end_mark + whole},
        {"cut in its text", whole.substr(0, 1000)},
        {"cut behind its text", whole.substr(0, borders.encrypted + 6)},
        {"cut in a header", whole.substr(0, borders.encrypted + 9)},
        {"cut in its encrypted part", whole.substr(0, whole.size() / 2)},
        {"cut in the text at its end", whole.substr(0, whole.size() - 100)},
        {"a wrong mark", changed(whole, borders.encrypted + 6)},
        {"an unknown segment", changed(changed(whole, 1), 1).replace(1, 1, "\x04")},
        {"a length beyond all files", std::string(whole).replace(2, 4, "\xff\xff\xff\xff")},
        {"a wrong byte early in the encrypted part", changed(whole, encrypted + 5)},
        {"a wrong byte late in the encrypted part", changed(whole, borders.trailer)},
        {"an end of job in its text", std::string(whole).replace(100, 1, "\x04")},
        {"text form, cut", font.substr(0, font.size() / 2)},
        {"text form, a wrong byte", changed(font, font.size() / 2)},
        {"Type 3, cut", type3_font.substr(0, type3_font.size() - 20)},
        {"CID-keyed, cut", cid_font + cid_data.substr(0, cid_data.size() - 1)},
        {"CID-keyed, cut digits", cid_font + hexadecimal_cid_data.substr(0, hexadecimal_cid_data.size() - 2)},
    };
    for (const auto &[what, bytes] : cases) EXPECT_EQ(send(bytes), TANVORO_RESULT_BAD_PARAM) << what;
    EXPECT_EQ(send(""), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FONT_downloadEx(session, local.path("none").c_str(), TANVORO_FONT_FORMAT_PS, nullptr),
              TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FONT_downloadEx(session, nullptr, TANVORO_FONT_FORMAT_PS, nullptr),
              TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    for (const TanvoroFontFormatType format :
         {TANVORO_FONT_FORMAT_ALL, TANVORO_FONT_FORMAT_TTF, TANVORO_FONT_FORMAT_UNKNOWN})
        EXPECT_EQ(send(whole, format), TANVORO_RESULT_ACTION_NOT_SUPPORTED);
    EXPECT_TRUE(jobs.all().empty());
    EXPECT_TRUE(fonts.all().empty());
}

TEST_F(FontTest, ANameStaysAName) {
    const auto font = [](const std::string &name) {
        return segment(1, "%!PS-AdobeFont-1.0: " + name + " 1.0\r/A 1 def\r") + segment(2, pattern(100)) + end_mark;
    };
    const std::string trick = "A)(x)deletefile(";
    EXPECT_EQ(send(font(trick)), TANVORO_RESULT_OK);
    const std::string job = last_job();
    EXPECT_TRUE(job.starts_with("/fd (fonts/A\\)\\(x\\)deletefile\\() (w) file def \n")) << job;
    EXPECT_TRUE(job.ends_with("\n%%EOF"));
    store(local.path("job"), job);
    interpret("job");
    const std::string stored = contents(local.path("fonts/" + trick));
    EXPECT_TRUE(stored.starts_with("%!PS-AdobeFont-1.0: " + trick + " 1.0\n/A 1 def\n"));

    // A name that leads out of the folder is none: then the file travels as it is.
    for (const char *name : {"../startup", "..", "a\\b"}) {
        EXPECT_EQ(send(font(name)), TANVORO_RESULT_OK);
        EXPECT_TRUE(last_job() == font(name)) << name;
        EXPECT_EQ(FONT_deleteEx(session, name, nullptr), TANVORO_RESULT_BAD_PARAM);
    }
    EXPECT_EQ(FONT_deleteEx(session, "", nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(FONT_deleteEx(session, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    EXPECT_EQ(FONT_deleteEx(session, "a)\n\x04(b", nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(last_job(), "(fonts/a\\)\\012\\004\\(b) deletefile\r\n");
}

TEST_F(FontTest, AFailureOfAnyStepLeavesNothing) {
    const std::string font = segmented(contents(type1_fonts + "D050000L.t1"));
    const struct {
        const std::string &font;
        const char *step;
    } steps[] = {
        {font, "DL_openSession"},       {font, "DL_pushBuffer"},       {font, "DL_closeSession"},
        {type3_font, "FT_openSession"}, {type3_font, "FT_fileExists"}, {type3_font, "FT_write64"},
    };
    for (const auto &[bytes, step] : steps) {
        server.answer(step, {.result = TANVORO_RESULT_DISK_FULL});
        if (std::string(step) == "DL_pushBuffer")
            server.answer("DL_checkError", {.result = TANVORO_RESULT_DISK_FULL});
        EXPECT_EQ(send(bytes), TANVORO_RESULT_DISK_FULL) << step;
        server.answer(step, {});
        server.answer("DL_checkError", {});
        EXPECT_TRUE(jobs.all().empty()) << step;
        EXPECT_TRUE(fonts.all().empty()) << step;
    }
    server.answer("DL_openSession", {.result = TANVORO_RESULT_DISK_FULL});
    EXPECT_EQ(FONT_deleteEx(session, "A", nullptr), TANVORO_RESULT_DISK_FULL);
    server.answer("DL_openSession", {});
    server.answer("DL_closeSession", {.result = TANVORO_RESULT_DISK_FULL});
    EXPECT_EQ(FONT_deleteEx(session, "A", nullptr), TANVORO_RESULT_DISK_FULL);
    server.answer("DL_closeSession", {});

    // Somebody who gives up, also while the job is being made, and a server that is always too busy.
    const std::string file = local.file(font);
    for (const char *step : {"DL_openSession", "DL_query_api_version"}) {
        server.forget();
        server.answer(step, {.held = true, .times = 1});
        Ticket ticket;
        EXPECT_EQ(FONT_downloadEx(session, file.c_str(), TANVORO_FONT_FORMAT_PS, ticket), TANVORO_RESULT_OK);
        ASSERT_TRUE(server.wait_for_calls(step));
        EXPECT_EQ(NB_cancel(ticket), TANVORO_RESULT_OK);
        server.release();
        EXPECT_EQ(ticket.result(), TANVORO_RESULT_CANCELED);
        EXPECT_TRUE(jobs.all().empty()) << step;
    }
    server.answer("DL_checkError", {.silent = true});
    server.forget();
    Ticket ticket;
    EXPECT_EQ(FONT_downloadEx(session, file.c_str(), TANVORO_FONT_FORMAT_PS, ticket), TANVORO_RESULT_OK);
    ASSERT_TRUE(server.wait_for_calls("DL_checkError"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_TRUE(jobs.all().empty());
    server.answer("DL_checkError", {});
    server.answer("DL_query_api_version", {.serve = outputs("major_version", 1, "minor_version", 4)});
    server.answer("DL_writeBuffer", {.result = TANVORO_RESULT_BUSY});
    EXPECT_EQ(INIT_setTimeout(connection, 2, nullptr), TANVORO_RESULT_OK);
    clock_set_speed(10);
    EXPECT_EQ(send(font), TANVORO_RESULT_TIMEOUT);
    clock_set_speed(1);
    EXPECT_TRUE(jobs.all().empty());
}

TEST_F(FontTest, ALostConnectionLeavesNoPartOfAJobAndMakesNoSecondOne) {
    const std::string font = segmented(contents(type1_fonts + "D050000L.t1"));
    const ShortSleeps no_pauses;
    LastingConnection lasting(server);
    Session session(lasting, FONT_openSession, FONT_closeSession);
    const struct {
        const char *step;
        ScriptedAnswer answer;
        TanvoroResult result;
    } cuts[] = {
        {"DL_openSession", {.cut_before = true, .times = 1}, TANVORO_RESULT_OK}, // there is no data yet
        {"DL_checkError", {.cut_before = true, .times = 1}, TANVORO_RESULT_CONNECTION_FAILED},
        {"DL_closeSession",
         {.cut_before = true, .times = 1},
         TANVORO_RESULT_CONNECTION_FAILED}, // it may have arrived
    };
    int32_t connections = 1;
    for (const auto &[step, answer, result] : cuts) {
        SCOPED_TRACE(step);
        server.forget();
        server.answer(step, answer);
        EXPECT_EQ(FONT_downloadEx(session, local.file(font).c_str(), TANVORO_FONT_FORMAT_PS, nullptr), result);
        EXPECT_TRUE(lasting.made(++connections));
        EXPECT_EQ(server.received("DL_openSession").size(), result == TANVORO_RESULT_OK ? 2 : 1);
        EXPECT_EQ(jobs.all().size(), 1) << "that of the first step";
        if (result == TANVORO_RESULT_OK) continue;
        server.answer(step, answer);
        server.answer("DL_cancel", answer); // which takes the job back
        EXPECT_EQ(FONT_deleteEx(session, "A", nullptr), result);
        EXPECT_TRUE(lasting.made(connections += 2));
        EXPECT_EQ(jobs.all().size(), 1);
    }
}

/// The step that sends the data takes its job back, and so would the whole call.
TEST_F(FontTest, AServerThatHasGoneIsWaitedForOnce) {
    const ShortSleeps no_pauses;
    LastingConnection lasting(server);
    EXPECT_EQ(INIT_setTimeout(lasting, 4, nullptr), TANVORO_RESULT_OK);
    Session session(lasting, FONT_openSession, FONT_closeSession);
    server.answer("DL_pushBuffer", {.cut_before = true});
    server.welcome({.silent = true});
    const Moment start = clock_now();
    EXPECT_NE(FONT_deleteEx(session, "A", nullptr), TANVORO_RESULT_OK);
    EXPECT_LT(clock_now() - start, 20s);
}

/// Without a time limit, the program waits for work as long as that takes, but not for a session of the library's.
TEST_F(FontTest, AServerThatClosesNoSessionHoldsNobodyUp) {
    server.answer("FT_closeSession", {.silent = true});
    clock_set_speed(20);
    EXPECT_EQ(FONT_download(session, 0, local.file("a font").c_str(), 1, 1, nullptr), TANVORO_RESULT_OK);
    clock_set_speed(1);
}

TEST_F(FontTest, TheFontServiceInstallsFiles) {
    const std::string font = pattern(200000), name = "Foo.pfb";
    store(local.path(name), font);
    EXPECT_EQ(FONT_download(session, 2, local.path(name).c_str(), TANVORO_FONT_FORMAT_PCL_SOFT,
                            TANVORO_SERVER_PDL_PCL5, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_TRUE(fonts.all().at("2/4/2/" + name) == font);
    EXPECT_EQ(files.list("/not-scsi0/tmp").size(), 0);

    TanvoroFontType **list = nullptr;
    char **maps = nullptr;
    int32_t count = 0;
    EXPECT_EQ(FONT_getFontListEx(session, 2, TANVORO_FONT_FORMAT_ALL, TANVORO_SERVER_PDL_PCL5, &maps, &list, &count,
                                 nullptr),
              TANVORO_RESULT_OK);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(list[0]->str_1, name);
    EXPECT_EQ(FONT_freeFontList(nullptr, list, count, nullptr), TANVORO_RESULT_OK);
    freeStringList(maps, count);
    EXPECT_EQ(FONT_getFontList(session, 2, TANVORO_FONT_FORMAT_PS, TANVORO_SERVER_PDL_ALL, &list, &count, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(FONT_freeFontList(nullptr, list, count, nullptr), TANVORO_RESULT_OK);

    // All fonts in an archive, here and on the server.
    const ArchiveContent all = fonts.all();
    const std::string folders[] = {local.path(), local.path() + "\\", "/harddisk0/"};
    for (const std::string &folder : folders) {
        const int32_t here = folder != "/harddisk0/";
        EXPECT_EQ(FONT_backup(session, here, folder.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(
            FONT_delete(session, 2, name.c_str(), TANVORO_FONT_FORMAT_PCL_SOFT, TANVORO_SERVER_PDL_PCL5, nullptr),
            TANVORO_RESULT_OK);
        EXPECT_TRUE(fonts.all().empty());
        EXPECT_EQ(FONT_restore(session, here, folder.c_str(), nullptr), TANVORO_RESULT_OK);
        EXPECT_TRUE(fonts.all() == all);
    }
    EXPECT_TRUE(files.exists("/harddisk0/FONT1.DAT"));
    const std::string backup = contents(local.path("FONT1.DAT"));
    server.answer("FT_read64", {.result = TANVORO_RESULT_SYSTEM_ERROR, .times = 1});
    EXPECT_EQ(FONT_backup(session, 1, local.path().c_str(), nullptr), TANVORO_RESULT_SYSTEM_ERROR);
    EXPECT_EQ(contents(local.path("FONT1.DAT")), backup) << "the last good one has gone";

    EXPECT_EQ(FONT_download(session, 0, nullptr, 1, 1, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(FONT_backup(session, 1, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
    server.forget();
    EXPECT_EQ(FONT_restore(session, 1, local.path("none").c_str(), nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FONT_download(session, 0, local.path("none").c_str(), 1, 1, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_TRUE(server.received("FONT_restore").empty());
    EXPECT_TRUE(server.received("FONT_download").empty());
    EXPECT_EQ(files.list("/not-scsi0/tmp").size(), 0);
}

TEST_F(FontTest, ABackupSaysThatItIsCanceled) {
    server.answer("FONT_backup", {.silent = true});
    for (const int backups : {1, 2}) {
        testing::internal::CaptureStderr();
        Ticket ticket;
        EXPECT_EQ(FONT_backup(session, 1, local.path().c_str(), ticket), TANVORO_RESULT_OK);
        EXPECT_TRUE(server.wait_for_calls("FONT_backup", backups));
        EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "cancel nbticket\n");
        EXPECT_EQ(INIT_useDedicatedThread(connection, nullptr), TANVORO_RESULT_OK); // for the second one
    }
}

TEST_F(FontTest, NobodyHasToReadWhatARestoreSays) {
    static std::atomic<int> signals;
    signals = 0;
    const auto former = std::signal(SIGPIPE, [](int) { ++signals; });
    const int standard_error = ::dup(STDERR_FILENO);
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    ::dup2(ends[1], STDERR_FILENO);
    for (const int end : ends) ::close(end);
    const TanvoroResult result = FONT_restore(session, 0, "/none/", nullptr);
    ::dup2(standard_error, STDERR_FILENO);
    ::close(standard_error);
    std::signal(SIGPIPE, former);
    EXPECT_EQ(result, TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(signals, 0);
}

} // namespace
