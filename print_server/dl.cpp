/*
 * Takes print data in sessions and passes it on to the job queue. open() makes the job and its
 * submission, the data procedures append to it, and complete() ends the spooling and starts the
 * initial action. Written data is answered at once; pushed data leaves its first failure in the
 * submission, where check() finds it before DL_endData or DL_closeSession completes the job. say()
 * works in the other direction and gathers text that the client reads in portions.
 */
#include "print_server/dl.h"

#include <algorithm>

namespace tanvoro {

namespace {

std::string_view data_of(const Call &call) {
    const std::span<const char> data = call.numbers<char>("buf");
    return {data.data(), data.size()};
}

} // namespace

PrintData::PrintData(Server &server, Jobs &jobs, const Files &files)
    : printers(server.add<LogicalPrinters>()), server_(server), jobs_(jobs), files_(files) {
    serve_sessions();
    serve_data();
    serve_results();
}

void PrintData::say(const std::string &job, const std::string &text) {
    const auto lock = server_.lock();
    for (auto &[session, submission] : submissions_)
        if (submission.job == job) submission.results += text;
    // A zero byte divides the id from the text. It is added as a character, since the literal "\0"
    // would add nothing.
    server_.broadcast({.code = message_backchannel, .data = job + '\0' + text});
}

PrintData::Submission &PrintData::find(int32_t session) {
    const auto found = submissions_.find(session);
    if (found == submissions_.end()) throw Refusal{TANVORO_RESULT_INVALID_HANDLE};
    return found->second;
}

// Procedures report failure by throwing a Refusal, so one that returns has succeeded.
void PrintData::serve(const char *name, std::function<void(Call &)> procedure) {
    server_.serve(name, [procedure = std::move(procedure)](Call &call) {
        procedure(call);
        return TANVORO_RESULT_OK;
    });
}

// ---- Sessions

void PrintData::open(const Call &call, TanvoroInitialAction action, JobAttributes settings) {
    // Title and user come from the call and replace any that the logical printer's settings bring.
    settings["title"] = call.text("jobtitle");
    settings["username"] = call.text("jobuser");
    const std::string job = jobs_.begin(std::move(settings));
    submissions_[call.new_session()] = {.job = job, .action = action};
}

/// The job begins its way through the server.
void PrintData::complete(Submission &submission) {
    // DL_endData and DL_closeSession both come here, and the action must not be performed twice.
    if (submission.complete) return;
    jobs_.end(submission.job);
    submission.complete = true;
    switch (submission.action) {
    case TANVORO_INITIAL_ACTION_RIP_HOLD: jobs_.perform(TANVORO_JOBACTION_SAVE_RASTER, submission.job); break;
    case TANVORO_INITIAL_ACTION_PRINT:
    case TANVORO_INITIAL_ACTION_PRINT_HOLD: jobs_.perform(TANVORO_JOBACTION_PRINT, submission.job); break;
    case TANVORO_INITIAL_ACTION_PRINT_DELETE:
        jobs_.perform(TANVORO_JOBACTION_PRINT_AND_DELETE, submission.job);
        break;
    default: break; // the job waits for somebody
    }
}

void PrintData::abandon(Submission &submission) {
    // Marked first, so that later data is refused and a later complete() does not start the job,
    // even when the deletion is refused.
    submission.complete = true;
    try {
        jobs_.perform(TANVORO_JOBACTION_DELETE, submission.job);
    } catch (const Refusal &) { // somebody has deleted it already
    }
}

void PrintData::serve_sessions() {
    serve("DL_openSession", [this](Call &call) {
        LogicalPrinters::JobSettings settings = printers.job_settings(call.text("logical_printer"));
        open(call, settings.action, std::move(settings.attributes));
    });
    serve("DL_openSessionWithInitialAction",
          [this](Call &call) { open(call, static_cast<TanvoroInitialAction>(call.number("action"))); });
    serve("DL_getJobID", [this](Call &call) { call.set("job_id", of(call).job); });

    serve("DL_endData", [this](Call &call) {
        check(call);
        complete(of(call));
    });
    serve("DL_closeSession", [this](Call &call) {
        // When check() refuses, the session stays in the list, and the client can still cancel it.
        check(call);
        complete(of(call));
        submissions_.erase(static_cast<int32_t>(call.number("handle")));
    });
    serve("DL_cancel2", [this](Call &call) { abandon(of(call)); });
    serve("DL_cancel", [this](Call &call) {
        abandon(of(call));
        submissions_.erase(static_cast<int32_t>(call.number("handle")));
    });
    serve("DL_signalSpoolReady", [this](Call &call) {
        // The call names the job and no session, hence the search through the submissions.
        const std::string job = std::to_string(call.number("job_id"));
        const auto found =
            std::ranges::find_if(submissions_, [&](const auto &entry) { return entry.second.job == job; });
        if (found == submissions_.end()) throw Refusal{TANVORO_RESULT_JOB_NOT_FOUND};
        complete(found->second);
    });
}

// ---- Data

void PrintData::append(Submission &submission, std::string_view data) {
    if (submission.complete) throw Refusal{TANVORO_RESULT_JOB_NOT_FOUND}; // it is none that still spools
    jobs_.append(submission.job, data);
    submission.size += std::ssize(data);
    // The attribute is the running total: after pieces of 300 and 200 bytes it is "500".
    jobs_.change(submission.job, {{"size", std::to_string(submission.size)}});
}

void PrintData::append_file(Submission &submission, const std::string &name) {
    append(submission, files_.content(name).text());
}

/// When a connection breaks, what was pushed on it last may be lost: the job is not continued on another one.
PrintData::Submission &PrintData::with_pushes(const Call &call) {
    Submission &submission = of(call);
    // 0 means that no push is outstanding. A push on connection 5 followed by a call on connection
    // 6 counts as lost, unless a check in between has succeeded.
    const bool lost = submission.pushed_on && submission.pushed_on != call.con_handle();
    if (lost && submission.failure == TANVORO_RESULT_OK) submission.failure = TANVORO_RESULT_GENERAL_FAILURE;
    return submission;
}

/// Nobody learns what becomes of pushed data until the client asks.
void PrintData::push(const Call &call) {
    Submission &submission = with_pushes(call);
    submission.pushed_on = call.con_handle();
    // What follows a failed piece is dropped: if it were appended, the job would go on behind a
    // gap.
    if (submission.failure != TANVORO_RESULT_OK) return;
    try {
        append(submission, data_of(call));
    } catch (const Refusal &refusal) {
        submission.failure = refusal.result;
    }
}

/// Refuses a job whose data is not all there.
void PrintData::check(const Call &call) {
    Submission &submission = with_pushes(call);
    // The failure is kept, so a later check refuses the job again.
    if (submission.failure != TANVORO_RESULT_OK) throw Refusal{submission.failure};
    submission.pushed_on = 0; // all of that has come
}

void PrintData::serve_data() {
    serve("DL_writeBuffer", [this](Call &call) { append(of(call), data_of(call)); });
    serve("DL_pushBuffer", [this](Call &call) { push(call); });
    serve("DL_checkError", [this](Call &call) { check(call); });
    serve("DL_appendShowpageForEPS", [this](Call &call) { append(of(call), "\nshowpage\n"); });
    serve("DL_writeRemoteFile", [this](Call &call) { append_file(of(call), call.text("filePath")); });
    serve("DL_writeLocalFile", [this](Call &call) {
        // The handle has another parameter name in this procedure, so of() cannot look it up.
        append_file(find(static_cast<int32_t>(call.number("dl_handle"))), call.text("filename"));
    });
}

// ---- Results

/// As much as the client has room for.
void PrintData::read_results(Call &call) {
    std::string &results = of(call).results;
    // A negative length is raised to 0 before the cast, which would make it huge. With "abcdef"
    // waiting and room for 4, the client gets "abcd" and "ef" stays.
    const size_t size = std::min(results.size(), static_cast<size_t>(std::max<int64_t>(call.number("length"), 0)));
    call.set("buf", results.substr(0, size));
    results.erase(0, size);
}

void PrintData::serve_results() {
    serve("DL_readResult", [this](Call &call) { read_results(call); });
    serve("DL_readResultBuffer", [this](Call &call) {
        read_results(call);
        const Submission &submission = of(call);
        // Judged after the reading, so the end is told together with the portion that empties the
        // results, provided that the data is complete.
        call.set("eoj", submission.complete && submission.results.empty());
    });
}

} // namespace tanvoro
