/*
 * Lets clients hold named flags, on a job or, with an empty job id, for the whole server, and lets
 * one session at a time be the owner. A flag belongs to a context, and a context to a session.
 * Requests to set or clear go through change(), which decides, and store(), which writes. When a
 * session ends, its contexts, their flags and its ownership go with it; when a job is deleted, its
 * flags do.
 */
#include "print_server/jobm_locks.h"

#include <algorithm>

namespace tanvoro {

namespace {

int32_t session_of(const Call &call) {
    return static_cast<int32_t>(call.number("session"));
}

} // namespace

JobLocks::JobLocks(Server &server, Jobs &jobs) : server_(server), jobs_(jobs) {
    jobs.listen([this](JobNews news, const JobPointer &job) {
        if (news == JobNews::Deleted) flags_.erase(job->id);
    });
    jobs.listen_for_ends([this](int32_t session) { end_session(session); });
    serve_flags();
    serve_contexts();
    serve_ownership();
}

// Gives a copy, which stays good after the lock is released and while store() alters the original.
JobLocks::Flags JobLocks::flags(const std::string &job) const {
    const auto lock = server_.lock();
    const auto found = flags_.find(job);
    return found == flags_.end() ? Flags() : found->second;
}

std::string JobLocks::owner() const {
    const auto lock = server_.lock();
    return owner_.name;
}

// ---- Flags

void JobLocks::serve_flags() {
    for (const bool set : {true, false}) {
        // This pair acts for the session's own context and never with force. A flag that is
        // already as wanted counts as success.
        server_.serve(set ? "JOBM_testAndSetLockFlag" : "JOBM_clearLockFlag", [this, set](Call &call) {
            const Change made =
                change(context(session_of(call)), call.text("job_id"), call.text("flagname"), set, false);
            return made.result == TANVORO_LOCK_RESULT_LOCKOUT ? TANVORO_RESULT_BUSY : TANVORO_RESULT_OK;
        });
        // Here a lockout is no failed call: the outcome stands in "result", and the call itself
        // returns OK.
        server_.serve(set ? "JOBM_testAndSetContextLock" : "JOBM_clearContextLock", [this, set](Call &call) {
            const Change made = change(call.text("context_tag"), call.text("job_id"), call.text("flagname"), set,
                                       call.number("force_override") != 0);
            call.set("result", made.result);
            if (!made.former_holder.empty()) call.set("previous_tag", made.former_holder);
            return TANVORO_RESULT_OK;
        });
    }
    server_.serve("JOBM_readGlobalLockFlags", [this](Call &call) {
        give_flags(call, "");
        return TANVORO_RESULT_OK;
    });
    server_.serve("JOBM_readJobLockFlags", [this](Call &call) {
        give_flags(call, jobs_.find(call.text("job_id"))->id);
        return TANVORO_RESULT_OK;
    });
}

void JobLocks::give_flags(Call &call, const std::string &job) const {
    std::vector<std::string> names, tags;
    for (const auto &[name, tag] : flags(job)) {
        names.push_back(name);
        tags.push_back(tag);
    }
    call.set("flagnames", names);
    call.set("context_tags", tags);
}

/// Sets or clears a flag for a context, if nobody else holds it or with force.
JobLocks::Change JobLocks::change(const std::string &tag, const std::string &job, const std::string &flag, bool set,
                                  bool force) {
    if (!contexts_.contains(tag)) throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
    if (!job.empty()) jobs_.find(job);
    // The broadcast in store() joins flag and tag with a slash, so a slash within the name would
    // blur where the tag begins.
    if (flag.empty() || flag.find('/') != std::string::npos) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    const Flags now = flags(job);
    const auto found = now.find(flag);
    const std::string holder = found == now.end() ? "" : found->second;
    // To set, the flag is as wanted if this context holds it; to clear, if nobody does.
    if (holder == (set ? tag : "")) return {TANVORO_LOCK_RESULT_ALREADY, holder};
    // A holder whose session has no client left does not count, so its flag can be taken without
    // force. If "context 1" holds the flag and its client is there, "context 2" gets a lockout, or
    // with force the flag, and is told of "context 1" either way.
    const bool held_by_another =
        !holder.empty() && holder != tag && server_.accounts.has_client(contexts_.at(holder).session);
    if (held_by_another && !force) return {TANVORO_LOCK_RESULT_LOCKOUT, holder};
    store(tag, job, flag, set);
    return {held_by_another ? TANVORO_LOCK_RESULT_FORCED : TANVORO_LOCK_RESULT_OK, holder};
}

void JobLocks::store(const std::string &tag, const std::string &job, const std::string &flag, bool set) {
    if (set)
        flags_[job][flag] = tag;
    else
        flags_[job].erase(flag);
    // Only flags of the whole server are announced. The tag is that of the context that made the
    // change, which after a forced clearing is not the former holder.
    if (job.empty()) server_.broadcast({.code = message_lock_flag, .arg2 = set, .data = flag + '/' + tag});
}

// ---- Contexts

void JobLocks::serve_contexts() {
    server_.serve("JOBM_getSessionContext", [this](Call &call) {
        call.set("context_tag", context(session_of(call)));
        return TANVORO_RESULT_OK;
    });
    server_.serve("JOBM_addLockContext", [this](Call &call) -> int32_t {
        const std::string instance = call.text("instance");
        if (instance.empty()) return TANVORO_RESULT_BAD_PARAM;
        call.set("context_tag", context(session_of(call), instance));
        return TANVORO_RESULT_OK;
    });
    server_.serve("JOBM_removeLockContext", [this](Call &call) -> int32_t {
        const std::string tag = call.text("context_tag");
        if (!contexts_.contains(tag)) return TANVORO_RESULT_ITEM_NOT_FOUND;
        remove_context(tag);
        return TANVORO_RESULT_OK;
    });
}

/// The tag of a session's context, which comes to be when it is first asked for.
std::string JobLocks::context(int32_t session, const std::string &instance) {
    for (const auto &[tag, context] : contexts_)
        if (context.session == session && context.instance == instance) return tag;
    // The counter only goes up, so a client that still has the tag of a removed context cannot
    // reach another's by it.
    const std::string tag = "context " + std::to_string(++last_context_);
    contexts_[tag] = {session, instance};
    return tag;
}

void JobLocks::remove_context(const std::string &tag) {
    // Walks a copy, since store() erases from the map that is being searched.
    for (const auto &[job, flags] : std::map(flags_))
        for (const auto &[flag, holder] : flags)
            if (holder == tag) store(tag, job, flag, false);
    // Comes after the flags are cleared: change() looks up the context of each holder and would
    // throw if a flag outlived it.
    contexts_.erase(tag);
}

void JobLocks::end_session(int32_t session) {
    // The copy keeps both the loop and the tag valid while remove_context() erases the original
    // entry.
    for (const auto &[tag, context] : std::map(contexts_))
        if (context.session == session) remove_context(tag);
    if (owner_.session == session) owner_ = {};
}

// ---- Ownership

void JobLocks::serve_ownership() {
    server_.serve("JOBM_acquireOwnership", [this](Call &call) -> int32_t {
        const int32_t session = session_of(call);
        // An owner without a client does not block others. The owner itself may ask again, which
        // replaces its name.
        if (owner_.session != session && server_.accounts.has_client(owner_.session)) return TANVORO_RESULT_BUSY;
        owner_ = {session, call.text("myname")};
        call.set("token", "owner " + std::to_string(session));
        return TANVORO_RESULT_OK;
    });
    server_.serve("JOBM_releaseOwnership", [this](Call &call) -> int32_t {
        // The session decides, not the token that was handed out: session 5 got "owner 5", but
        // need not show it.
        if (owner_.session != session_of(call)) return TANVORO_RESULT_ACCESS_DENIED;
        owner_ = {};
        return TANVORO_RESULT_OK;
    });
}

} // namespace tanvoro
