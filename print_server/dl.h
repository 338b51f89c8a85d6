// Print-data sessions. Each is one job in the queue, which spools until the client says that its data is complete.
// What happens then, and with which settings, is up to the logical printer that the job was sent to, or to the
// initial action that the client chose.
#pragma once

#include "print_server/ft.h"
#include "print_server/jobm.h"
#include "print_server/lp.h"
#include "tables/dl.h"

namespace tanvoro {

class PrintData {
public:
    PrintData(Server &server, Jobs &jobs, const Files &files);

    /// Where jobs can be sent.
    LogicalPrinters &printers;

    /// Has the printer say something about a job. The client reads it as a result of the job's session, and those
    /// who follow the back channel get it with the job's id.
    void say(const std::string &job, const std::string &text);

private:
    struct Submission {
        std::string job;
        TanvoroInitialAction action = TANVORO_INITIAL_ACTION_PRINT;
        int64_t size = 0;
        bool complete = false;
        int32_t failure = TANVORO_RESULT_OK; // of data that nobody answers
        int32_t pushed_on = 0;               // the connection on which it came, until the client has asked for it
        std::string results = {};            // that the client has not read yet
    };

    void open(const Call &call, TanvoroInitialAction action, JobAttributes settings = {});
    Submission &find(int32_t session);
    Submission &of(const Call &call) { return find(static_cast<int32_t>(call.number("handle"))); }
    void append(Submission &submission, std::string_view data);
    void append_file(Submission &submission, const std::string &name);
    Submission &with_pushes(const Call &call);
    void push(const Call &call);
    void check(const Call &call);
    void complete(Submission &submission);
    void abandon(Submission &submission);
    void read_results(Call &call);

    void serve(const char *name, std::function<void(Call &)> procedure);
    void serve_sessions();
    void serve_data();
    void serve_results();

    Server &server_;
    Jobs &jobs_;
    const Files &files_;
    std::map<int32_t, Submission> submissions_; // by session
};

} // namespace tanvoro
