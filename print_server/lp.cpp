#include "print_server/lp.h"

#include <algorithm>

namespace tanvoro {

namespace {

bool says_yes(const TanvoroAttributes *list, const char *key) {
    const char *value = find_value(list, key);
    return value && std::string_view(value) == "yes";
}

/// NULL when the list has none at the key.
const TanvoroAttributes *nested_list(const TanvoroAttributes *list, std::string_view key) {
    for (const Attribute &attribute : entries(list))
        if (attribute.key == key) return attribute.nested;
    return nullptr;
}

TanvoroInitialAction action_of(const TanvoroAttributes *flags) {
    if (!flags) return TANVORO_INITIAL_ACTION_PRINT;
    if (!says_yes(flags, "print"))
        return says_yes(flags, "rip") ? TANVORO_INITIAL_ACTION_RIP_HOLD : TANVORO_INITIAL_ACTION_HOLD;
    if (says_yes(flags, "delete when done printing")) return TANVORO_INITIAL_ACTION_PRINT_DELETE;
    return says_yes(flags, "hold raster") ? TANVORO_INITIAL_ACTION_PRINT_HOLD : TANVORO_INITIAL_ACTION_PRINT;
}

/// A virtual printer with these flags of its initial action.
RecordOwner<TanvoroAttributes> virtual_printer(std::initializer_list<std::string_view> set) {
    AttributeList flags, settings, printer;
    for (const char *flag : {"rip", "print", "hold raster", "may swap", "hold pdl", "delete when done printing"})
        flags.add(flag, std::ranges::count(set, flag) ? "yes" : "no");
    settings.add("is_type", "yes").add("is_active", "yes").add("initial_action", nullptr, false, flags.get());
    printer.add("device index", "0").add("setting_virtualPrinter", nullptr, false, settings.get());
    return RecordOwner<TanvoroAttributes>(copy_record(printer.get()));
}

} // namespace

LogicalPrinters::LogicalPrinters(Server &server) : server_(server) {
    for (const char *name : {"print", "direct"}) put(name, virtual_printer({"rip", "print", "may swap"}).get());
    put("hold", virtual_printer({"may swap", "hold pdl"}).get());

    server_.serve("LP_enableHiddenLogicalPrinters", [this](Call &call) {
        sessions_that_see_all_.insert(static_cast<int32_t>(call.number("handle")));
    });
    server_.serve("LP_closeSession", [this](Call &call) {
        sessions_that_see_all_.erase(static_cast<int32_t>(call.number("handle")));
    });

    server_.serve("LP_getNumLogicalPrinters",
                  [this](Call &call) { call.set("numLogicalPrinters", seen_by(call).size()); });
    const auto list_names = [this](Call &call) {
        std::vector<std::string> names;
        for (const auto &[name, printer] : seen_by(call)) names.push_back(name);
        call.set("names", names);
    };
    server_.serve("LP_getLogicalPrinterNameList", list_names);
    server_.serve("LP_getLogicalPrinterAttributesList", [=, this](Call &call) {
        std::vector<const TanvoroAttributes *> printers;
        for (const auto &[name, printer] : seen_by(call)) printers.push_back(printer.get());
        call.set("attributes", printers);
        list_names(call);
    });

    server_.serve("LP_create",
                  [this](Call &call) { create(call.text("name"), call.record<TanvoroAttributes>("LP")); });
    server_.serve("LP_createLogicalPrinter", [this](Call &call) {
        const std::string device = std::to_string(call.number("device_index"));
        AttributeList attributes;
        attributes.add("device index", device.c_str());
        for (const Attribute &attribute : entries(call.record<TanvoroAttributes>("LP")))
            attributes.add(attribute.key.data(), attribute.value, attribute.locked, attribute.nested);
        create(call.text("name"), attributes.get());
    });
    server_.serve("LP_delete", [this](Call &call) { remove(call.text("lpName")); });
    server_.serve("LP_getAttributes", [this](Call &call) { call.set("attributes", *find(call.text("lpName"))); });
    server_.serve("LP_setAttributes", [this](Call &call) {
        find(call.text("lpName"));
        put(call.text("lpName"), call.record<TanvoroAttributes>("attributes"));
    });
}

const LogicalPrinters::Printer &LogicalPrinters::find(const std::string &name) const {
    const auto found = printers_.find(name);
    if (found == printers_.end()) throw Refusal{TANVORO_RESULT_LP_NOT_FOUND};
    return found->second;
}

std::map<std::string, LogicalPrinters::Printer> LogicalPrinters::seen_by(const Call &call) const {
    auto printers = printers_;
    if (!sessions_that_see_all_.contains(static_cast<int32_t>(call.number("handle"))))
        std::erase_if(printers, [](const auto &entry) { return says_yes(entry.second.get(), "display hidden?"); });
    return printers;
}

void LogicalPrinters::create(const std::string &name, const TanvoroAttributes *attributes) {
    if (name.empty()) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    if (printers_.contains(name)) throw Refusal{TANVORO_RESULT_LP_EXISTS};
    put(name, attributes);
}

void LogicalPrinters::put(const std::string &name, const TanvoroAttributes *attributes) {
    const auto lock = server_.lock();
    const TanvoroAttributes nothing{};
    const bool known = printers_.contains(name);
    printers_[name] = Printer(copy_record(attributes ? attributes : &nothing), RecordRelease());
    const TanvoroLpEventType event = known ? TANVORO_LP_EVENT_TYPE_CHANGED : TANVORO_LP_EVENT_TYPE_NEW;
    server_.broadcast({.code = message_logical_printer, .arg2 = event, .data = name});
}

void LogicalPrinters::remove(const std::string &name) {
    const auto lock = server_.lock();
    find(name);
    printers_.erase(name);
    server_.broadcast({.code = message_logical_printer, .arg2 = TANVORO_LP_EVENT_TYPE_DELETED, .data = name});
}

LogicalPrinters::JobSettings LogicalPrinters::job_settings(const std::string &name) const {
    const auto lock = server_.lock();
    const TanvoroAttributes *printer = find(name).get();
    JobSettings settings = {
        {}, action_of(nested_list(nested_list(printer, "setting_virtualPrinter"), "initial_action"))};
    if (const char *device = find_value(printer, "device index")) settings.attributes["device index"] = device;
    for (const Attribute &attribute : entries(nested_list(printer, "processing instructions")))
        settings.attributes[std::string(attribute.key)] = JobAttribute(attribute);
    return settings;
}

} // namespace tanvoro
