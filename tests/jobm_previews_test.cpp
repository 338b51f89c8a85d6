// Previews of jobs: the first page, thumbnails that the server sends, and preflight results.
#include "jobm_fixture.h"
#include "print_server/attr.h"
#include "print_server/jobm_pages.h"

using namespace tanvoro;

namespace {

class JobPreviewsTest : public testing::Test {
protected:
    Server server;
    Jobs &jobs = server.add<Jobs>(0ms);
    JobProgram program{server};
    Session &session = program.session;
};

// ---- The first page

TEST_F(JobPreviewsTest, TheFirstPageIsTheKeptImageOrANewOne) {
    server.answer("JOBM_getPreviewFilename2", {.serve = outputs("remote_path", "new", "rotation", 90)});
    const struct {
        const char *raster, *image, *format, *rotation;
        bool prefer_cache;
        const char *path; // NULL: there is none
        int32_t turned = 0;
    } cases[] = {
        {"yes", "kept", "3", "180", true, "kept", 180},   {"yes", "kept", "3", "180", false, "new", 90},
        {"yes", "kept", "6", "180", true, "new", 90},     {"yes", nullptr, "3", "180", true, "new", 90},
        {"no", "kept", " 03", "?", false, "kept", 0},     {"Yes", "kept", "3", nullptr, false, "kept", 0},
        {"no", "", "3", "180", false, "", 180},           {"no", "kept", "JPG", "180", true, nullptr},
        {"no", nullptr, nullptr, nullptr, true, nullptr},
    };
    for (const auto &[raster, image, format, rotation, prefer_cache, path, turned] : cases) {
        const std::string job = jobs.add();
        for (const auto &[key, value] :
             {std::pair("has disk raster?", raster), std::pair("cached preview image", image),
              std::pair("cached preview format", format), std::pair("cached preview rotation", rotation)})
            if (value) jobs.change(job, {{key, value}});
        char *found = nullptr;
        int32_t found_turned = 7;
        EXPECT_EQ(JOBM_previewFirstPage2(session, job.c_str(), prefer_cache, &found, &found_turned, nullptr),
                  path ? TANVORO_RESULT_OK : TANVORO_RESULT_FILE_NOT_FOUND);
        EXPECT_EQ(taken(found), path ? path : "(none)");
        EXPECT_EQ(found_turned, turned);
    }
}

TEST_F(JobPreviewsTest, ANewImageHasTheSizeThatTheServerWants) {
    const std::string job = jobs.add({});
    jobs.change(job, {{"has disk raster?", "yes"}});
    const auto ask = [&] {
        server.forget();
        char *path = nullptr;
        EXPECT_EQ(JOBM_previewFirstPage(session, job.c_str(), &path, nullptr), TANVORO_RESULT_OK);
        tanvoro_free(path);
        const auto call = server.received("JOBM_getPreviewFilename2").at(0);
        EXPECT_EQ(call.number("user_height"), call.number("user_width"));
        EXPECT_EQ(call.number("page_number"), 1);
        EXPECT_EQ(call.real("scale"), 1.0f);
        return std::pair(call.number("size"), call.number("user_width"));
    };
    server.answer("JOBM_query_api_version", {.serve = outputs("major_version", 3, "minor_version", 56)});
    EXPECT_EQ(ask(), std::pair(int64_t{TANVORO_IMAGE_SIZE_THUMBNAIL}, int64_t{512}));
    server.answer("JOBM_query_api_version", {.serve = outputs("major_version", 4, "minor_version", 0)});
    server.add<Attributes>().add(0, {"THUMBNAIL_IMAGE_SIZE", "server", "", TANVORO_ATTR_TYPE_STRING, "256"});
    EXPECT_EQ(ask(), std::pair(int64_t{TANVORO_IMAGE_SIZE_USER_SIZE_MAX}, int64_t{256}));
    EXPECT_EQ(server.accounts.sessions("ATTR"), 0);
}

TEST_F(JobPreviewsTest, AFailureIsNoMissingImage) {
    const std::string job = jobs.add({{"cached preview image", "kept"}, {"cached preview format", "3"}});
    const char *id = job.c_str();
    char *path = nullptr;
    EXPECT_EQ(JOBM_previewFirstPage(session, nullptr, &path, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_previewFirstPage(session, id, nullptr, nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_previewFirstPage(session, "J", &path, nullptr), TANVORO_RESULT_FILE_NOT_FOUND);
    jobs.change(job, {{"has disk raster?", "yes"}});
    server.answer("JOBM_getPreviewFilename2", {.serve = outputs("remote_path", std::string(512, 'x')), .times = 1});
    EXPECT_EQ(JOBM_previewFirstPage(session, id, &path, nullptr), TANVORO_RESULT_PROTOCOL_ERROR);
    server.answer("JOBM_getPreviewFilename2", {.unknown = true});
    EXPECT_EQ(JOBM_previewFirstPage(session, id, &path, nullptr), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);

    server.answer("JOBM_getJobAttribute", {.silent = true});
    Ticket ticket;
    server.forget();
    EXPECT_EQ(JOBM_previewFirstPage(session, id, &path, ticket), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("JOBM_getJobAttribute"));
    EXPECT_EQ(ticket.cancel(), TANVORO_RESULT_CANCELED);
    server.answer("JOBM_getJobAttribute", {.cut_before = true});
    EXPECT_EQ(JOBM_previewFirstPage(session, id, &path, nullptr), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(path, nullptr);
}

// ---- The server's images

TEST_F(JobPreviewsTest, ARippedJobShowsItsPages) {
    Files &files = server.add<Files>();
    server.add<JobPages>(jobs, files);
    const std::string early = jobs.add(), late = jobs.add({{"num pages", "3"}});
    jobs.rip_into_new_jobs(false);
    jobs.perform(TANVORO_JOBACTION_RIP, early);
    ASSERT_TRUE(eventually([&] { return (*jobs.find(early))["status"] == "done ripping"; }));

    Follower<TanvoroPreviewEvent> follower;
    follower.follow(JOBM_getPreviewEvents, session);
    EXPECT_EQ(follower.take(1).at(0)->text, early);
    jobs.perform(TANVORO_JOBACTION_RIP, late);
    const auto events = follower.take(1);
    EXPECT_EQ(events.at(0)->text, late);

    char *path = nullptr;
    EXPECT_EQ(JOBM_previewFirstPage2(session, late.c_str(), true, &path, nullptr, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(files.content(taken(path)).text(),
              std::string(events.at(0)->data, static_cast<size_t>(events.at(0)->data_length)));
    EXPECT_EQ(JOBM_previewFirstPage(session, late.c_str(), &path, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(files.content(taken(path)).text().starts_with("\xff\xd8"));

    char place[TANVORO_SERVER_PATH_MAX] = "";
    const auto preview = [&](int32_t page, TanvoroImageFormat format) {
        return JOBM_getPreviewFilename(session, late.c_str(), page, TANVORO_IMAGE_SIZE_USER_SIZE, 1, 20, 30, format,
                                       place, nullptr);
    };
    EXPECT_EQ(preview(3, TANVORO_IMAGE_FORMAT_JPG), TANVORO_RESULT_OK);
    EXPECT_TRUE(files.exists(place));
    EXPECT_EQ(JOBM_deletePageRange(session, late.c_str(), 1, 2, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(preview(3, TANVORO_IMAGE_FORMAT_JPG), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(preview(1, TANVORO_IMAGE_FORMAT_PDF), TANVORO_RESULT_ACTION_NOT_SUPPORTED);

    EXPECT_EQ(JOBM_getPreflightResultFile(session, false, late.c_str(), place, nullptr),
              TANVORO_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(JOBM_getPreflightResultFile(session, true, late.c_str(), place, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(files.content(place).text(), "The job has no data.\n");
    const std::string copy = jobs.perform(TANVORO_JOBACTION_DUPLICATE, late);
    jobs.perform(TANVORO_JOBACTION_DELETE, late);
    EXPECT_FALSE(files.exists(place));
    EXPECT_EQ(JOBM_previewFirstPage(session, copy.c_str(), &path, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(files.exists(taken(path)));
}

// ---- Events

TEST_F(JobPreviewsTest, MessagesBecomeEvents) {
    Follower<TanvoroPreviewEvent> previews;
    previews.follow(JOBM_getPreviewEvents, session);
    Follower<TanvoroInvisibleRipEvent> rips;
    rips.follow(JOBM_getInvisibleRipEvents, session);
    ASSERT_TRUE(server.wait_for_calls("JOBM_sendThumbnailEvents"));
    ASSERT_TRUE(server.wait_for_interest(message_invisible_rip));

    const struct {
        std::string data, image, text;
    } cases[] = {
        {{"image\0abc", 9}, "image", "abc"},
        {{"im\0age\0", 7}, {"im\0age", 6}, ""},
        {{"\0", 1}, "", ""},
        {"no end", "no end", ""},
        {std::string("image\0", 6) + std::string(200, 'x'), "image", std::string(127, 'x')},
    };
    server.broadcast({.code = message_preview}); // which is no event
    for (const auto &[data, image, text] : cases) {
        server.broadcast({.code = message_preview, .arg2 = 5, .data = data});
        const auto events = previews.take(1);
        const TanvoroPreviewEvent &event = *events.at(0);
        EXPECT_EQ(std::string(event.data ? event.data : "", static_cast<size_t>(event.data_length)), image);
        EXPECT_EQ(event.text, text);
        EXPECT_EQ(event.value, 5);
        EXPECT_EQ(event.server_handle, session->server_handle);
    }
    server.broadcast({.code = message_invisible_rip, .arg2 = 3, .data = "ripped"});
    server.broadcast({.code = message_invisible_rip, .arg2 = 4});
    const auto events = rips.take(2);
    EXPECT_STREQ(events.at(0)->data, "ripped");
    EXPECT_EQ(events.at(0)->value, 3);
    EXPECT_EQ(events.at(1)->value, 4);
    EXPECT_EQ(previews.ticket.cancel(), TANVORO_RESULT_CANCELED);

    server.answer("JOBM_sendThumbnailEvents", {.unknown = true});
    Follower<TanvoroPreviewEvent> refused;
    refused.follow(JOBM_getPreviewEvents, session);
    EXPECT_EQ(refused.ticket.result(), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
}

} // namespace
