// The logical printers: names to which jobs are sent, each with settings of its own. Clients that follow them hear
// of every change. A printer's attributes are one nested list, which has what a job takes from the printer:
//
//     device index                                 the device that prints the job
//     processing instructions ▷ ...                attributes of the job
//     setting_virtualPrinter ▷ initial_action ▷ .. what happens to the job at first, as flags
//
// One whose attribute "display hidden?" says "yes" is listed only for sessions that ask for such printers.
#pragma once

#include "print_server/jobm.h"
#include "tables/lp.h"

#include <set>

namespace tanvoro {

class LogicalPrinters {
public:
    /// Begins with "print" and "direct", whose jobs are printed, and "hold", whose jobs wait.
    explicit LogicalPrinters(Server &server);

    // Where a client would get a result that is no success, Refusal is thrown.

    /// Makes a printer, or gives one other attributes.
    void put(const std::string &name, const TanvoroAttributes *attributes);
    void remove(const std::string &name);

    /// What a job takes from the printer that it is sent to.
    struct JobSettings {
        JobAttributes attributes;
        TanvoroInitialAction action;
    };
    JobSettings job_settings(const std::string &name) const;

private:
    using Printer = std::shared_ptr<const TanvoroAttributes>;

    const Printer &find(const std::string &name) const;
    std::map<std::string, Printer> seen_by(const Call &call) const;
    void create(const std::string &name, const TanvoroAttributes *attributes);

    Server &server_;
    std::map<std::string, Printer> printers_;
    std::set<int32_t> sessions_that_see_all_;
};

} // namespace tanvoro
