/*
 * Keeps two lists of names and values, features and options, and answers the FEAT_ procedures from
 * them. Both lists are changed under the server's lock and sent in the order in which names were
 * first set. The lookup of a single value searches the features only.
 */
#include "print_server/server.h"

#include <algorithm>

namespace tanvoro {

namespace {

// Gives the list's end when the name is unknown, so callers compare before they use it.
auto find(auto &list, const std::string &name) {
    return std::ranges::find(list, name, [](const auto &entry) { return entry.first; });
}

template <class List>
int32_t tell(const List &list, Call &call) {
    // The client gets two arrays that belong together by index, so both grow in the same step.
    std::vector<std::string> names, values;
    for (const auto &[name, value] : list) {
        names.push_back(name);
        values.push_back(value);
    }
    call.set("features", std::move(names));
    call.set("values", std::move(values));
    return TANVORO_RESULT_OK;
}

} // namespace

Features::Features(Server &server)
    : server_(server), features_{{"UTF8_VERSION", "2"}, {"operating system", "Linux"}, {"ZOLK_CODEBASE", "yes"}} {
    server.serve("FEAT_getFeatureList", [this](Call &call) { return tell(features_, call); });
    server.serve("FEAT_getFeatureOptions", [this](Call &call) { return tell(options_, call); });
    server.serve("FEAT_getFeatureValue", [this](Call &call) -> int32_t {
        const auto feature = find(features_, call.text("key"));
        if (feature == features_.end()) return TANVORO_RESULT_KEY_NOT_FOUND;
        call.set("value", feature->second);
        return TANVORO_RESULT_OK;
    });
}

void Features::set(List &list, const std::string &name, const std::string &value) {
    const auto lock = server_.lock();
    // A known name keeps its place and gets the new value, so no name is listed twice.
    const auto entry = find(list, name);
    if (entry == list.end())
        list.emplace_back(name, value);
    else
        entry->second = value;
}

void Features::set(const std::string &name, const std::string &value) {
    set(features_, name, value);
}

void Features::set_option(const std::string &name, const std::string &value) {
    set(options_, name, value);
}

void Features::remove(const std::string &name) {
    const auto lock = server_.lock();
    // Options of the same name stay, and an unknown name changes nothing.
    std::erase_if(features_, [&](const auto &entry) { return entry.first == name; });
}

} // namespace tanvoro
