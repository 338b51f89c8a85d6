#include "print_server/jobm.h"

#include <algorithm>
#include <cstdlib>

namespace tanvoro {

namespace {

constexpr char spooling[] = "spooling";
constexpr char done_spooling[] = "done spooling";
constexpr char waiting_to_rip[] = "waiting to rip";
constexpr char ripping[] = "ripping";
constexpr char done_ripping[] = "done ripping";
constexpr char waiting_to_print[] = "waiting to print";
constexpr char printing[] = "printing";
constexpr char done_printing[] = "done printing";
constexpr char deleted[] = "deleted"; // no state: the end of a way

bool is_one_of(std::string_view text, std::initializer_list<const char *> texts) {
    return std::ranges::count(texts, text) > 0;
}

// ---- Attributes

JobAttributes attributes_of(const TanvoroAttributes *list) {
    JobAttributes attributes;
    for (const Attribute &entry : entries(list)) attributes[std::string(entry.key)] = JobAttribute(entry);
    return attributes;
}

bool same(const JobAttribute &one, const JobAttribute &other) noexcept {
    return one.value == other.value && one.locked == other.locked && one.nested == other.nested;
}

JobAttributes status_attributes(const std::string &status) {
    const auto yes = [](bool on) { return on ? "yes" : "no"; };
    return {
        {"status", status},
        {"is spooling?", yes(status == spooling)},
        {"is ripping?", yes(status == ripping)},
        {"is printing?", yes(status == printing)},
        {"has disk raster?", yes(is_one_of(status, {done_ripping, waiting_to_print, printing, done_printing}))}};
}

bool has_raster(const Job &job) {
    return job["has disk raster?"] == "yes";
}

/// The attribute that a call names.
const JobAttribute &attribute_of(const Call &call, const Job &job) {
    const auto found = job.attributes.find(call.text("key"));
    if (found == job.attributes.end()) throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
    return found->second;
}

void give_value(Call &call, const Job &job) {
    if (const auto &value = attribute_of(call, job).value) call.set("value", *value);
}

// ---- Lists

using JobList = std::vector<JobPointer>;

/// Whether a selection gives values, and not only the attributes to list.
bool chooses(const TanvoroAttributes *selection) {
    return std::ranges::any_of(entries(selection), [](const Attribute &wanted) { return wanted.value; });
}

/// The jobs that have the values which a selection gives.
JobList selected(JobList jobs, const TanvoroAttributes *selection) {
    std::erase_if(jobs, [&](const JobPointer &job) {
        return !std::ranges::all_of(entries(selection), [&](const Attribute &wanted) {
            return !wanted.value || (*job)[std::string(wanted.key)] == wanted.value;
        });
    });
    return jobs;
}

/// The part of the list that a client asks for, and has room for.
JobList page_of(const JobList &jobs, const Call &call) {
    const int64_t size = std::ssize(jobs), room = call.number("num_jobs"), most = call.number("max");
    const int64_t first = std::clamp<int64_t>(call.number("skip"), 0, size);
    const int64_t count = std::min({size - first, room, most > 0 ? most : room});
    return {jobs.begin() + first, jobs.begin() + first + std::max<int64_t>(count, 0)};
}

void set_ids(Call &call, const JobList &jobs) {
    std::vector<std::string> ids;
    for (const JobPointer &job : jobs) ids.push_back(job->id);
    call.set("job_list", ids);
}

void set_jobs(Call &call, const JobList &jobs, const TanvoroAttributes *selection = nullptr) {
    set_ids(call, jobs);
    std::vector<AttributeList> lists;
    for (const JobPointer &job : jobs) lists.push_back(list_of(job->attributes, selection));
    std::vector<const TanvoroAttributes *> records;
    for (AttributeList &list : lists) records.push_back(list.get());
    call.set("attributes", records);
}

// ---- Events

void append_text(std::string &payload, std::string_view text) {
    payload.append(text).push_back('\0');
}

/// Each entry has its key and value, and three marks: locked or not, with a nested list or not, and whether another
/// entry follows. A value that is absent is an empty one with an empty nested list.
void append_list(std::string &payload, const TanvoroAttributes *list) {
    if (std::ranges::empty(entries(list))) return append_text(payload, "");
    int32_t left = list->num_attributes;
    for (const Attribute &entry : entries(list)) {
        append_text(payload, entry.key);
        append_text(payload, entry.value ? entry.value : "");
        append_text(payload, entry.locked ? "L" : "U");
        append_text(payload, entry.nested || !entry.value ? "S" : "T");
        if (entry.nested || !entry.value) append_list(payload, entry.nested);
        append_text(payload, --left > 0 ? "P" : "N");
    }
}

std::string payload_of(const std::string &id, const JobAttributes &attributes) {
    std::string payload;
    append_text(payload, id);
    append_list(payload, list_of(attributes).get());
    return payload;
}

int32_t device_of(const Job &job) {
    return std::atoi(job["device index"].c_str());
}

constexpr char path_separator = '\x1f';

/// Tells of a changed attribute, and of each one in its nested list, by the path of its keys.
void report(Server &server, const Job &job, const std::string &path, const Attribute &attribute) {
    for (const Attribute &inner : entries(attribute.nested))
        report(server, job, path + path_separator + std::string(inner.key), inner);
    if (attribute.nested && !attribute.value) return;
    Message message = {.code = message_change, .arg2 = path_separator, .arg3 = attribute.locked};
    for (const std::string &text :
         {job.id, path, std::string(attribute.value ? attribute.value : ""), std::to_string(device_of(job))})
        append_text(message.data, text);
    if (!attribute.value) message.data += '0';
    server.broadcast(message);
}

// ---- Actions

enum class Goal { Held, Spooled, Ripped, Printed, PrintedAndDeleted, Deleted };

struct Action {
    TanvoroJobAction action;
    Goal goal;
    bool copies = false; // the goal is that of a new job
};

/// The actions that the server can do. Proof prints are left to the clients.
constexpr Action actions[] = {
    {TANVORO_JOBACTION_RIP, Goal::Ripped},
    {TANVORO_JOBACTION_RIP_NEXT, Goal::Ripped},
    {TANVORO_JOBACTION_RUSH_RIP, Goal::Ripped},
    {TANVORO_JOBACTION_SAVE_RASTER, Goal::Ripped},
    {TANVORO_JOBACTION_REMOVE_RASTER, Goal::Spooled},
    {TANVORO_JOBACTION_PRINT, Goal::Printed},
    {TANVORO_JOBACTION_UNHOLD, Goal::Printed},
    {TANVORO_JOBACTION_RESUME, Goal::Printed},
    {TANVORO_JOBACTION_START_PRINT, Goal::Printed},
    {TANVORO_JOBACTION_PRINT_NEXT, Goal::Printed},
    {TANVORO_JOBACTION_PRINT_RUSH, Goal::Printed},
    {TANVORO_JOBACTION_PRINT_RUSH_END_OF_COPY, Goal::Printed},
    {TANVORO_JOBACTION_PRINT_RUSH_END_OF_JOB, Goal::Printed},
    {TANVORO_JOBACTION_PRINT_RUSH_BEGIN_NEXTJOB, Goal::Printed},
    {TANVORO_JOBACTION_FORCE_PRINT, Goal::Printed},
    {TANVORO_JOBACTION_PRESS_PRINT, Goal::Printed},
    {TANVORO_JOBACTION_PRESS_WAITING, Goal::Printed},
    {TANVORO_JOBACTION_PRINT_AND_HOLD, Goal::Printed, true},
    {TANVORO_JOBACTION_PRINT_AND_DELETE, Goal::PrintedAndDeleted},
    {TANVORO_JOBACTION_DUPLICATE, Goal::Held, true},
    {TANVORO_JOBACTION_HOLD, Goal::Held},
    {TANVORO_JOBACTION_PRESS_RECALL, Goal::Held},
    {TANVORO_JOBACTION_CANCEL_PROCESSING, Goal::Held},
    {TANVORO_JOBACTION_DELETE, Goal::Deleted},
};

const Action &find_action(TanvoroJobAction action) {
    const auto found = std::ranges::find(actions, action, &Action::action);
    if (found == std::end(actions)) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    return *found;
}

/// Whether the job is in a state for the action: work on it can only be ended.
bool allows(const Job &job, TanvoroJobAction action) {
    const std::string status = job["status"];
    if (action == TANVORO_JOBACTION_DELETE || !is_one_of(status, {spooling, ripping, printing})) return true;
    const bool ends_work =
        action == TANVORO_JOBACTION_CANCEL_PROCESSING || action == TANVORO_JOBACTION_PRESS_RECALL;
    return ends_work && status != spooling;
}

/// The states on the way to a goal, the first one last.
std::vector<const char *> way_to(Goal goal, const Job &job) {
    switch (goal) {
    case Goal::Spooled: return {done_spooling, spooling};
    case Goal::Ripped: return {done_ripping, ripping, waiting_to_rip};
    case Goal::Deleted: return {deleted};
    case Goal::Held: return {has_raster(job) ? done_ripping : done_spooling};
    default: break;
    }
    std::vector<const char *> way = {done_printing, printing, waiting_to_print};
    if (goal == Goal::PrintedAndDeleted) way.insert(way.begin(), deleted);
    if (!has_raster(job)) way.insert(way.end(), {ripping, waiting_to_rip});
    return way;
}

/// Tells of the pages that a job has left behind in the state that it leaves.
void report_pages(Server &server, const Job &job) {
    const std::string status = job["status"];
    const int32_t pages = std::atoi(job["num pages"].c_str());
    std::string payload;
    append_text(payload, job.id);
    if (status == ripping)
        server.broadcast({.code = message_rip_progress, .arg2 = pages, .arg3 = pages, .data = payload});
    else if (status == printing)
        server.broadcast({.code = message_page_printed, .arg2 = device_of(job), .arg3 = pages, .data = payload});
}

} // namespace

AttributeList list_of(const JobAttributes &attributes, const TanvoroAttributes *selection) {
    AttributeList list;
    for (const auto &[key, attribute] : attributes)
        if (!selection || has_key(selection, key))
            list.add(key.c_str(), attribute.value ? attribute.value->c_str() : nullptr, attribute.locked,
                     attribute.nested.get());
    return list;
}

JobAttribute::JobAttribute(const Attribute &attribute)
    : value(attribute.value ? std::optional<std::string>(attribute.value) : std::nullopt), locked(attribute.locked),
      nested(copy_record(attribute.nested), RecordRelease()) {}

std::string Job::operator[](const std::string &key) const {
    const auto found = attributes.find(key);
    return found == attributes.end() ? "" : found->second.value.value_or("");
}

Jobs::Jobs(Server &server, Milliseconds pace) : server_(server), pace_(pace) {
    serve_lists();
    serve_attributes();
    serve_actions();
}

void Jobs::rip_into_new_jobs(bool on) {
    const auto lock = server_.lock();
    rips_into_new_jobs_ = on;
    server_.features.set("rip and hold generates new job", on ? "yes" : "no");
}

// ---- Jobs come and go

Jobs::Entry &Jobs::entry(const std::string &id) {
    const auto found = entries_.find(id);
    if (found == entries_.end()) throw Refusal{TANVORO_RESULT_JOB_NOT_FOUND};
    return found->second;
}

const Jobs::Entry &Jobs::entry(const std::string &id) const {
    return const_cast<Jobs *>(this)->entry(id);
}

void Jobs::listen(Listener listener) {
    const auto lock = server_.lock();
    listeners_.push_back(std::move(listener));
}

void Jobs::listen_for_ends(std::function<void(int32_t session)> listener) {
    const auto lock = server_.lock();
    end_listeners_.push_back(std::move(listener));
}

void Jobs::tell(JobNews news, const JobPointer &job) {
    for (const Listener &listener : listeners_) listener(news, job);
}

std::string Jobs::enter(JobAttributes attributes, const char *status, std::string data) {
    const auto lock = server_.lock();
    const std::string id = std::to_string(++last_id_);
    attributes.merge(JobAttributes{{"device index", "0"}, {"num pages", "1"}});
    for (auto &[key, attribute] : status_attributes(status)) attributes[key] = std::move(attribute);
    server_.broadcast({.code = message_new_job, .data = payload_of(id, attributes)});
    const auto job = std::make_shared<Job>(Job{id, std::move(attributes)});
    entries_.emplace(id, Entry{.job = job, .data = std::move(data)});
    list_.insert(place_of(id), job);
    tell(JobNews::Arrived, job);
    return id;
}

void Jobs::remove(std::string id) {
    const auto removed = entries_.extract(id);
    if (removed.empty()) return;
    list_.erase(place_of(id));
    server_.broadcast({.code = message_deleted, .data = payload_of(id, {})});
    tell(JobNews::Deleted, removed.mapped().job);
}

std::string Jobs::add(JobAttributes attributes, std::string data) {
    return enter(std::move(attributes), done_spooling, std::move(data));
}

std::string Jobs::begin(JobAttributes attributes) {
    return enter(std::move(attributes), spooling);
}

void Jobs::append(const std::string &id, std::string_view data) {
    const auto lock = server_.lock();
    entry(id).data += data;
}

void Jobs::end(const std::string &id) {
    const auto lock = server_.lock();
    send(entry(id), {done_spooling});
}

std::string Jobs::data(const std::string &id) const {
    const auto lock = server_.lock();
    return entry(id).data;
}

JobPointer Jobs::find(const std::string &id) const {
    const auto lock = server_.lock();
    return entry(id).job;
}

std::vector<JobPointer> Jobs::all() const {
    const auto lock = server_.lock();
    return list_;
}

/// Where a job stands in the list, or belongs.
std::vector<JobPointer>::iterator Jobs::place_of(const std::string &id) {
    return std::ranges::lower_bound(list_, id, {}, [](const JobPointer &job) { return std::string_view(job->id); });
}

// ---- What happens to a job

void Jobs::change(const std::string &id, const JobAttributes &changes) {
    const auto lock = server_.lock();
    change(entry(id), changes);
}

/// Whoever hears of a new status can delete the job: the entry may be gone afterwards.
void Jobs::change(Entry &entry, const JobAttributes &changes) {
    Job job = *entry.job;
    JobAttributes different;
    for (const auto &[key, attribute] : changes) {
        const auto [place, added] = job.attributes.try_emplace(key);
        if (!added && same(place->second, attribute)) continue;
        different[key] = place->second = attribute;
    }
    if (different.empty()) return;
    AttributeList list = list_of(different);
    for (const Attribute &attribute : entries(list.get()))
        report(server_, job, std::string(attribute.key), attribute);
    server_.broadcast(
        {.code = message_coalesced_change, .arg2 = device_of(job), .data = payload_of(job.id, different)});
    const JobPointer changed = std::make_shared<Job>(std::move(job));
    *place_of(changed->id) = entry.job = changed;
    if (!different.contains("status")) return;
    tell(JobNews::StatusChanged, changed);
    if ((*changed)["status"] == done_printing) tell(JobNews::Printed, changed);
}

/// Sends a job on its way, whatever it was doing.
void Jobs::send(Entry &entry, std::vector<const char *> way) {
    entry.way = std::move(way);
    entry.halted = false;
    ++entry.turns;
    advance(entry.job->id);
}

/// Brings a job into its next state, and further when its time there is over.
void Jobs::advance(std::string id) {
    Entry &entry = this->entry(id);
    const char *status = entry.way.back();
    entry.way.pop_back();
    if (status == deleted) return remove(id);
    report_pages(server_, *entry.job);
    if (!entry.way.empty())
        server_.after(pace_, [this, id, turns = entry.turns] {
            const auto found = entries_.find(id);
            if (found != entries_.end() && found->second.turns == turns) leave_state(found->second);
        });
    change(entry, status_attributes(status));
}

void Jobs::leave_state(Entry &entry) {
    entry.halted = is_one_of((*entry.job)["status"], {waiting_to_print, printing}) && !may_print_(*entry.job);
    if (!entry.halted) advance(entry.job->id);
}

void Jobs::print_when(std::function<bool(const Job &job)> allowed) {
    const auto lock = server_.lock();
    may_print_ = std::move(allowed);
}

void Jobs::resume_printing() {
    const auto lock = server_.lock();
    for (const JobPointer &job : all()) {
        const auto found = entries_.find(job->id); // what others hear of one job can delete another
        if (found != entries_.end() && found->second.halted) leave_state(found->second);
    }
}

std::string Jobs::perform(TanvoroJobAction action, const std::string &id) {
    const auto lock = server_.lock();
    const Action &known = find_action(action);
    JobPointer job = entry(id).job;
    if (!allows(*job, action)) throw Refusal{TANVORO_RESULT_BUSY};
    const JobAttributes news = {
        {"has been canceled?", action == TANVORO_JOBACTION_CANCEL_PROCESSING ? "yes" : "no"}};
    if (known.copies || (action == TANVORO_JOBACTION_RIP && rips_into_new_jobs_)) {
        JobAttributes attributes = news;
        attributes["original job ID"] = id;
        attributes.insert(job->attributes.begin(), job->attributes.end());
        job = find(enter(std::move(attributes), done_spooling, entry(id).data));
    } else {
        change(entry(id), news);
    }
    send(entry(job->id), way_to(known.goal, *job));
    return job->id;
}

// ---- What clients ask for

void Jobs::serve(const char *name, std::function<void(Call &)> procedure) {
    server_.serve(name, [procedure = std::move(procedure)](Call &call) {
        procedure(call);
        return TANVORO_RESULT_OK;
    });
}

/// The jobs that a session sees: while it has locked the list, those of that moment.
const std::vector<JobPointer> &Jobs::seen_by(const Call &call) const {
    const auto locked = locked_lists_.find(static_cast<int32_t>(call.number("session")));
    return locked == locked_lists_.end() ? list_ : locked->second;
}

void Jobs::serve_lists() {
    serve("JOBM_lockJobList",
          [this](Call &call) { locked_lists_[static_cast<int32_t>(call.number("session"))] = all(); });
    serve("JOBM_unlockJobList",
          [this](Call &call) { locked_lists_.erase(static_cast<int32_t>(call.number("session"))); });
    serve("JOBM_closeSession", [this](Call &call) {
        const auto session = static_cast<int32_t>(call.number("session"));
        locked_lists_.erase(session);
        for (const auto &listener : end_listeners_) listener(session);
    });

    serve("JOBM_getNumJobs", [this](Call &call) { call.set("num_jobs", seen_by(call).size()); });
    serve("JOBM_getJobList", [this](Call &call) { set_ids(call, page_of(seen_by(call), call)); });
    serve("JOBM_getJobListWithAttributes", [this](Call &call) { set_jobs(call, page_of(seen_by(call), call)); });
    serve("JOBM_getJobListWithSelectedAttributes", [this](Call &call) {
        const auto *selection = call.record<TanvoroAttributes>("selected_attributes");
        const JobList &jobs = seen_by(call);
        set_jobs(call, chooses(selection) ? page_of(selected(jobs, selection), call) : page_of(jobs, call),
                 selection);
    });
}

void Jobs::serve_attributes() {
    serve("JOBM_getJobAttribute", [this](Call &call) { give_value(call, *find(call.text("job_id"))); });
    serve("JOBM_getJobAttributes",
          [this](Call &call) { call.set("attributes", *list_of(find(call.text("job_id"))->attributes).get()); });
    serve("JOBM_getJobKeyAttributes", [this](Call &call) {
        if (const auto &nested = attribute_of(call, *find(call.text("job_id"))).nested)
            call.set("attributes", *nested);
    });
    serve("JOBM_setJobAttribute", [this](Call &call) {
        JobAttribute attribute;
        if (call.has("value")) attribute = call.text("value");
        change(call.text("job_id"), {{call.text("key"), attribute}});
    });
    serve("JOBM_setJobAttributes", [this](Call &call) {
        change(call.text("job_id"), attributes_of(call.record<TanvoroAttributes>("attributes")));
    });

    serve("JOBM_getDocumentSetting",
          [this](Call &call) { give_value(call, *entry(call.text("job_id")).submitted); });
    serve("JOBM_revertValueToDocumentSetting", [this](Call &call) {
        const std::string id = call.text("job_id");
        change(id, {{call.text("key"), attribute_of(call, *entry(id).submitted)}});
        give_value(call, *find(id));
    });
}

void Jobs::serve_actions() {
    const auto act = [this](const std::vector<std::string> &ids, int64_t number) {
        const TanvoroJobAction action = find_action(static_cast<TanvoroJobAction>(number)).action;
        for (const std::string &id : ids)
            if (!allows(*find(id), action)) throw Refusal{TANVORO_RESULT_BUSY};
        for (const std::string &id : ids) perform(action, id);
    };
    serve("JOBM_performAction", [=](Call &call) { act(call.texts("joblist"), call.number("action")); });
    serve("JOBM_performActionWithAttrs", [=, this](Call &call) {
        change(call.text("job_id"), attributes_of(call.record<TanvoroAttributes>("attr")));
        act({call.text("job_id")}, call.number("action"));
    });
    serve("JOBM_duplicateJob", [this](Call &call) {
        call.set("new_job_id", perform(TANVORO_JOBACTION_DUPLICATE, call.text("job_id")));
    });

    const auto cancel_all = [this](const char *status) {
        for (const JobPointer &job : all())
            if ((*job)["status"] == status) perform(TANVORO_JOBACTION_CANCEL_PROCESSING, job->id);
    };
    serve("JOBM_cancelAllRipping", [=](Call &) { cancel_all(ripping); });
    serve("JOBM_cancelAllPrinting", [=](Call &) { cancel_all(printing); });
    serve("JOBM_deleteJobsWithSelectedAttributes", [this](Call &call) {
        const auto *selection = call.record<TanvoroAttributes>("selected_attributes");
        if (std::ranges::empty(entries(selection))) throw Refusal{TANVORO_RESULT_BAD_PARAM};
        for (const JobPointer &job : selected(all(), selection)) remove(job->id);
    });
}

} // namespace tanvoro
