#include "print_server/sysconf.h"

#include "print_server/archive.h"
#include "print_server/server.h"

namespace tanvoro {

namespace {

constexpr std::string_view first_line = "print server configuration\n";

} // namespace

Configuration::Configuration(Server &server, Files &files)
    : server_(server), files_(files), settings_{{"Server", "name=practice"},
                                                {"Network", "address=automatic"},
                                                {"Color", "profile=standard"}} {
    files.make_folder("/scsi0/tmp"); // where clients put archives
    const auto serve = [&](const char *name, auto procedure) { server.serve(name, procedure); };
    serve("SYSCONF_saveConfiguration", [this](Call &call) {
        call.set("server_file", store("configuration", archive()));
        return TANVORO_RESULT_OK;
    });
    serve("SYSCONF_restoreConfiguration", [this](Call &call) {
        restore(call.text("filename"));
        return TANVORO_RESULT_OK;
    });
    serve("SYSCONF_saveConfigByCategories", [this](Call &call) { return save_categories(call); });
    serve("SYSCONF_restoreConfigByCategories", [this](Call &call) { return restore_categories(call); });
    serve("SYSCONF_listServerCategories", [this](Call &call) {
        std::vector<std::string> names;
        for (const auto &[category, setting] : settings_) names.push_back(category);
        call.set("categories", names);
        return TANVORO_RESULT_OK;
    });
    serve("SYSCONF_getSystemConfiguration", [this](Call &call) {
        std::string report = "Configuration report (" + call.text("client_locale") + ")\n";
        for (const auto &[category, setting] : settings_)
            report.append(category).append(": ").append(setting) += '\n';
        call.set("filename", store("report", report));
        call.set("results", TANVORO_VKR_OK);
        return TANVORO_RESULT_OK;
    });
    serve("SERVER_saveConfiguration", [this](Call &call) {
        files_.put(call.text("filename"), archive());
        return TANVORO_RESULT_OK;
    });
    serve("SERVER_restoreConfiguration", [this](Call &call) {
        restore(call.text("filename"));
        return TANVORO_RESULT_OK;
    });
}

std::map<std::string, std::string> Configuration::settings() const {
    const auto lock = server_.lock();
    return settings_;
}

void Configuration::set(const std::string &category, const std::string &settings) {
    const auto lock = server_.lock();
    settings_[category] = settings;
}

std::string Configuration::archive() const {
    const auto lock = server_.lock();
    return pack(first_line, settings_);
}

/// Stores a file for the client to fetch, and gives the server's own name of it.
std::string Configuration::store(const std::string &name, const std::string &content) {
    const std::string path = "/scsi0/tmp/" + name + std::to_string(++last_file_);
    files_.put(path, content);
    return path;
}

void Configuration::restore(const std::string &name) {
    settings_ = unpack(first_line, files_.content(name).text());
}

int32_t Configuration::save_categories(Call &call) {
    Settings chosen;
    std::vector<TanvoroSaveRestoreStatus> statuses;
    for (const std::string &category : call.texts("categories")) {
        const auto found = settings_.find(category);
        const bool known = found != settings_.end();
        if (known) chosen.insert(*found);
        statuses.push_back(known ? TANVORO_SAVE_RESTORE_STATUS_OK : TANVORO_SAVE_RESTORE_STATUS_CAT_UNKNOWN);
    }
    call.set("results", statuses);
    call.set("server_file", store("categories", pack(first_line, chosen)));
    return TANVORO_RESULT_OK;
}

int32_t Configuration::restore_categories(Call &call) {
    const Settings saved = unpack(first_line, files_.content(call.text("filename")).text());
    std::vector<TanvoroSaveRestoreStatus> statuses;
    for (const std::string &category : call.texts("categories")) {
        const auto found = saved.find(category);
        const bool known = found != saved.end();
        if (known) settings_[category] = found->second;
        statuses.push_back(known ? TANVORO_SAVE_RESTORE_STATUS_OK : TANVORO_SAVE_RESTORE_STATUS_CAT_NOT_FOUND);
    }
    call.set("results", statuses);
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
