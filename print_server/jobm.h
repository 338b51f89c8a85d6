// The job store: the server's queue. Clients list its jobs, read and change their attributes, act on them and
// follow what happens to them. The attribute "status" tells how far a job is:
//
//     spooling ▷ done spooling ▷ waiting to rip ▷ ripping ▷ done ripping ▷ waiting to print ▷ printing ▷ done
//     printing
//
// A job is held in a state that begins with "done" until somebody acts on it. The way through the others takes the
// same time for each, on the library's clock.
#pragma once

#include "platform/attribute_list.h"
#include "print_server/server.h"
#include "tables/jobm.h"

#include <list>

namespace tanvoro {

struct JobAttribute {
    JobAttribute() = default;
    JobAttribute(const char *text, bool locked = false) : value(text), locked(locked) {}
    JobAttribute(std::string text) : value(std::move(text)) {}
    explicit JobAttribute(const Attribute &attribute);

    std::optional<std::string> value;
    bool locked = false;
    std::shared_ptr<const TanvoroAttributes> nested = {};
};
using JobAttributes = std::map<std::string, JobAttribute>;

/// The attributes, or those that a selection names, as a list. It points into them.
AttributeList list_of(const JobAttributes &attributes, const TanvoroAttributes *selection = nullptr);

struct Job {
    std::string id;
    JobAttributes attributes;

    /// An empty text when the job lacks the attribute, or its value.
    std::string operator[](const std::string &key) const;
};
/// A job as it was at some moment: a change makes a new one.
using JobPointer = std::shared_ptr<const Job>;

/// What other stores hear of.
enum class JobNews { Arrived, StatusChanged, Printed, Deleted };

class Jobs {
public:
    /// `pace` is the time that a job spends in a state that it passes.
    explicit Jobs(Server &server, Milliseconds pace = std::chrono::seconds(1));

    /// In the order in which they came.
    std::vector<JobPointer> all() const;

    // For other stores and for tests. Where a client would get a result that is no success, Refusal is thrown.

    /// Adds a job whose data is there already, and gives its id.
    std::string add(JobAttributes attributes = {}, std::string data = {});
    JobPointer find(const std::string &id) const;
    void change(const std::string &id, const JobAttributes &changes);
    /// Gives the id of the job on which the action works: some make a new one, whose attribute "original job ID"
    /// names the one given.
    std::string perform(TanvoroJobAction action, const std::string &id);

    /// Calls a store whenever there is news of a job, with the job as it is then, or was when it was deleted. This
    /// happens as handlers run, and the store may do anything with the job.
    using Listener = std::function<void(JobNews news, const JobPointer &job)>;
    void listen(Listener listener);
    /// Calls a store when a client closes a job session, with the session's id.
    void listen_for_ends(std::function<void(int32_t session)> listener);

    // Jobs whose data is still to come. They spool until it has ended or they are deleted.

    std::string begin(JobAttributes attributes = {});
    void append(const std::string &id, std::string_view data);
    void end(const std::string &id);
    std::string data(const std::string &id) const;

    /// Jobs for which this says no wait before they print, and while they do, until resume_printing() is called.
    void print_when(std::function<bool(const Job &job)> allowed);
    void resume_printing();

    /// Whether ripping a job makes a new one of it, as at first, or leaves it the same.
    void rip_into_new_jobs(bool on);

private:
    struct Entry {
        JobPointer job;
        JobPointer submitted = job; // as it came, with the settings of its document
        std::string data = {};
        std::vector<const char *> way = {}; // the states before it, the next one last
        int turns = 0;                      // how often it was sent another way
        bool halted = false;                // its time in a state is over, but it may not print
    };

    Entry &entry(const std::string &id);
    const Entry &entry(const std::string &id) const;
    std::string enter(JobAttributes attributes, const char *status, std::string data = {});
    void tell(JobNews news, const JobPointer &job);
    void change(Entry &entry, const JobAttributes &changes);
    void send(Entry &entry, std::vector<const char *> way);
    void advance(std::string id);
    void leave_state(Entry &entry);
    void remove(std::string id);
    const std::vector<JobPointer> &seen_by(const Call &call) const;
    std::vector<JobPointer>::iterator place_of(const std::string &id);

    void serve(const char *name, std::function<void(Call &)> procedure);
    void serve_lists();
    void serve_attributes();
    void serve_actions();

    Server &server_;
    const Milliseconds pace_;
    std::list<Listener> listeners_;
    std::list<std::function<void(int32_t session)>> end_listeners_;
    std::function<bool(const Job &job)> may_print_ = [](const Job &) { return true; };
    bool rips_into_new_jobs_ = true;
    std::map<std::string, Entry> entries_;
    std::vector<JobPointer>
        list_; // the jobs of the entries, so that a part of the list costs no more than it holds
    int32_t last_id_ = 100000;
    std::map<int32_t, std::vector<JobPointer>> locked_lists_; // as the sessions see it that have locked it
};

} // namespace tanvoro
