// The server's configuration: settings in categories, which archives carry away and bring back.
#pragma once

#include "print_server/ft.h"
#include "tables/sysconf.h"

namespace tanvoro {

class Configuration {
public:
    /// Archives and reports come into the file tree.
    Configuration(Server &server, Files &files);

    // For tests.

    /// The settings of all categories.
    std::map<std::string, std::string> settings() const;
    void set(const std::string &category, const std::string &settings);
    /// The whole configuration as an archive.
    std::string archive() const;

private:
    using Settings = std::map<std::string, std::string>;

    std::string store(const std::string &name, const std::string &content);
    void restore(const std::string &name);
    int32_t save_categories(Call &call);
    int32_t restore_categories(Call &call);

    Server &server_;
    Files &files_;
    Settings settings_;
    int last_file_ = 0;
};

} // namespace tanvoro
