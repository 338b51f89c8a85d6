// Lock flags, the contexts that hold them, and who owns the server. A flag is set on a job or, where the job's id
// is empty, on the server as a whole: that is a global one, whose changes clients can follow. A context belongs to
// the session that made it. What a session holds goes when it is closed, or when somebody else wants it and the
// session's client has gone.
#pragma once

#include "print_server/jobm.h"

namespace tanvoro {

class JobLocks {
public:
    using Flags = std::map<std::string, std::string>; // with the tags of the contexts that hold them

    JobLocks(Server &server, Jobs &jobs);

    /// The flags of a job, or the global ones.
    Flags flags(const std::string &job = "") const;
    /// The name that the server's owner has given; empty when there is none.
    std::string owner() const;

private:
    struct Context {
        int32_t session;
        std::string instance; // empty for the session's own one
    };
    struct Owner {
        int32_t session = 0;
        std::string name = {};
    };
    struct Change {
        TanvoroLockResult result;
        std::string former_holder;
    };

    void serve_flags();
    void serve_contexts();
    void serve_ownership();
    void give_flags(Call &call, const std::string &job) const;
    std::string context(int32_t session, const std::string &instance = "");
    void remove_context(const std::string &tag);
    void end_session(int32_t session);
    Change change(const std::string &tag, const std::string &job, const std::string &flag, bool set, bool force);
    void store(const std::string &tag, const std::string &job, const std::string &flag, bool set);

    Server &server_;
    Jobs &jobs_;
    std::map<std::string, Context> contexts_; // by tag
    int last_context_ = 0;
    std::map<std::string, Flags> flags_; // by job
    Owner owner_;
};

} // namespace tanvoro
