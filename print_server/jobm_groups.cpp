/*
 * Keeps a table of values by job and group name, and answers clients from it. Setting and reading
 * go through groups_of(), which looks the job up in the job store first; the search and the
 * summary walk the whole table. A job's values go when the store tells that it is deleted.
 */
#include "print_server/jobm_groups.h"

#include <set>

namespace tanvoro {

JobGroups::JobGroups(Server &server, Jobs &jobs) {
    jobs.listen([this](JobNews news, const JobPointer &job) {
        if (news == JobNews::Deleted) values_.erase(job->id);
    });
    // Returns a reference, so that setting changes the table and not a copy. A job without groups
    // gets an empty entry even when it is only read, which adds nothing to the search or the
    // summary.
    const auto groups_of = [ this, &jobs ](const Call &call) -> auto & {
        return values_[jobs.find(call.text("JobID"))->id];
    };
    server.serve("JOBM_setJobGroup", [=](Call &call) { // an empty value takes the job out of the group
        auto &groups = groups_of(call);
        if (const std::string value = call.text("val"); value.empty())
            groups.erase(call.text("name"));
        else
            groups[call.text("name")] = value;
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_getJobGroup", [=](Call &call) -> int32_t {
        const auto &groups = groups_of(call);
        const auto found = groups.find(call.text("name"));
        if (found == groups.end()) return TANVORO_RESULT_ITEM_NOT_FOUND;
        call.set("val", found->second);
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_getJobGroups", [=](Call &call) {
        std::vector<std::string> names, values;
        for (const auto &[name, value] : groups_of(call)) {
            names.push_back(name);
            values.push_back(value);
        }
        call.set("names", names);
        call.set("vals", values);
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_findJobsByGroup", [this](Call &call) {
        std::vector<std::string> found;
        for (const auto &[job, groups] : values_) {
            const auto group = groups.find(call.text("name"));
            // Empty values are never stored, so a search for one finds no job.
            if (group != groups.end() && group->second == call.text("val")) found.push_back(job);
        }
        call.set("jobs", found);
        return TANVORO_RESULT_OK;
    });
    server.serve("JOBM_getGroupInfo", [this](Call &call) {
        // The set merges equal values: jobs with "red", "red" and "blue" under one name give one
        // record with two values.
        std::map<std::string, std::set<std::string>> all;
        for (const auto &[job, groups] : values_)
            for (const auto &[name, value] : groups) all[name].insert(value);
        // The records point into these vectors and into the map above, so all must live until the
        // call has been given them. Growth of the outer vector moves the inner ones, which keep
        // their buffers.
        std::vector<std::vector<char *>> texts;
        std::vector<TanvoroJobGroupInfo> groups;
        for (const auto &[name, values] : all) {
            auto &list = texts.emplace_back();
            for (const std::string &value : values) list.push_back(const_cast<char *>(value.c_str()));
            groups.push_back({const_cast<char *>(name.c_str()), list.data(), static_cast<int32_t>(list.size())});
        }
        // Filled in a second loop, because adding to the groups could move them and leave these
        // pointers dangling.
        std::vector<const TanvoroJobGroupInfo *> records;
        for (const TanvoroJobGroupInfo &group : groups) records.push_back(&group);
        call.set("group_info", records);
        return TANVORO_RESULT_OK;
    });
}

} // namespace tanvoro
