// Job groups: each job can have a value under the name of a group. A group is there as long as a job has one.
#pragma once

#include "print_server/jobm.h"

namespace tanvoro {

class JobGroups {
public:
    JobGroups(Server &server, Jobs &jobs);

private:
    std::map<std::string, std::map<std::string, std::string>> values_; // by job and by group
};

} // namespace tanvoro
