// What makes up a logical printer: its settings as a hot folder, a virtual printer and a preset, and the initial
// actions of its jobs.
#include "api/lp/attributes.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "bodies/dev.h"
#include "bodies/lp.h"
#include "call/records.h"

namespace tanvoro {

namespace {

// ---- Initial actions: what a server does with a new job at first

enum Flag : uint8_t {
    rip = 0x20,
    print = 0x10,
    hold_raster = 0x08,
    may_swap = 0x04,
    hold_pdl = 0x02,
    deletes = 0x01
};

constexpr struct {
    const char *key;
    Flag flag;
} flags[] = {{"rip", rip},           {"print", print},       {"hold raster", hold_raster},
             {"may swap", may_swap}, {"hold pdl", hold_pdl}, {"delete when done printing", deletes}};

struct InitialAction {
    TanvoroInitialAction action;
    const char *name;
    uint8_t flags;
};

constexpr InitialAction actions[] = {
    {TANVORO_INITIAL_ACTION_HOLD, "Spool", may_swap | hold_pdl},
    {TANVORO_INITIAL_ACTION_RIP_HOLD, "Process And Hold", rip | hold_raster | may_swap | hold_pdl},
    {TANVORO_INITIAL_ACTION_PRINT, "Print", rip | print | may_swap},
    {TANVORO_INITIAL_ACTION_PRINT_HOLD, "Print And Hold", rip | print | hold_raster | may_swap | hold_pdl},
    {TANVORO_INITIAL_ACTION_PRINT_DELETE, "Print And Delete", rip | print | may_swap | deletes},
};

/// NULL for a value that is no initial action.
const InitialAction *find(TanvoroInitialAction action) noexcept {
    const auto *found = std::ranges::find(actions, action, &InitialAction::action);
    return found == std::end(actions) ? nullptr : found;
}

constexpr const char *yes_or_no(bool yes) noexcept {
    return yes ? "yes" : "no";
}

bool says_yes(const TanvoroAttributes *list, std::string_view path) {
    const std::optional<Attribute> attribute = find_attribute(list, path, Twin::Last);
    return attribute && equal(attribute->value, "yes");
}

AttributeList flags_of(const InitialAction &action) {
    AttributeList list;
    for (const auto &[key, flag] : flags) list.add(key, yes_or_no(action.flags & flag));
    return list;
}

/// The action with exactly these flags; -1 when there is none.
TanvoroInitialAction action_of(const TanvoroAttributes *list) {
    uint8_t set = 0;
    for (const auto &[key, flag] : flags)
        if (says_yes(list, key)) set |= flag;
    const auto *found = std::ranges::find(actions, set, &InitialAction::flags);
    return found == std::end(actions) ? -1 : found->action;
}

// ---- Settings
//
// A printer can be a hot folder, a virtual printer and a preset, each with a group of settings in a nested list.

constexpr char queue_of_printers[] = "print";

struct Group {
    Group(bool is_type, bool is_active, TanvoroInitialAction initial_action = -1) {
        list.add("is_type", yes_or_no(is_type)).add("is_active", yes_or_no(is_active));
        const InitialAction *action = find(initial_action);
        if (!action) return;
        number = std::to_string(action->action);
        action_flags = flags_of(*action);
        list.add("initial_action", number.c_str(), false, action_flags.get());
    }
    Group(const Group &) = delete;
    Group &operator=(const Group &) = delete;

    std::string number;
    AttributeList action_flags;
    AttributeList list;
};

/// Gives a program the settings of a group that it asks for.
void tell_group(const TanvoroAttributes *printer, const std::string &name, uint8_t *is_type, uint8_t *is_active,
                TanvoroInitialAction *action = nullptr) {
    if (is_type) *is_type = says_yes(printer, name + "/is_type");
    if (is_active) *is_active = says_yes(printer, name + "/is_active");
    const std::optional<Attribute> initial = find_attribute(printer, name + "/initial_action", Twin::First);
    if (action) *action = action_of(initial ? initial->nested : nullptr);
}

} // namespace

// ---- Settings

TanvoroResult trpc_blocking_LP_initializeLogicalPrinter(
    TanvoroSessionHandle *handle, const char *lpname, int32_t device_index, uint8_t hotfolder_type,
    uint8_t hotfolder_active, TanvoroInitialAction hotfolder_action, uint8_t virtualPrinter_type,
    uint8_t virtualPrinter_active, TanvoroInitialAction virtualPrinter_action, uint8_t preset_type,
    uint8_t preset_active, const char *description, TanvoroAttributes *processing_instructions, TanvoroNBTicket *) {
    if (!lpname) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    int32_t devices = 0;
    const TanvoroResult result = trpc_blocking_DEV_getNumDevices(handle->server_handle, &devices, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    if (device_index < 0 || device_index >= devices) return TANVORO_RESULT_BAD_DEVICE_INDEX;

    Group hot_folder(hotfolder_type, hotfolder_active, hotfolder_action);
    Group virtual_printer(virtualPrinter_type, virtualPrinter_active, virtualPrinter_action);
    Group preset(preset_type, preset_active);
    AttributeList printer;
    printer.add("setting_hotfolder", nullptr, false, hot_folder.list.get())
        .add("setting_virtualPrinter", nullptr, false, virtual_printer.list.get())
        .add("setting_preset", nullptr, false, preset.list.get());
    if (description) printer.add("description", description);
    if (processing_instructions)
        printer.add("processing instructions", nullptr, false, unless_empty(processing_instructions));
    return trpc_blocking_LP_createLogicalPrinter(handle, device_index, lpname, queue_of_printers, printer.get(),
                                                 nullptr);
}

TanvoroResult trpc_blocking_LP_retrieveLogicalPrinter(
    TanvoroSessionHandle *handle, const char *lpname, int32_t *device_index, uint8_t *hotfolder_type,
    uint8_t *hotfolder_active, TanvoroInitialAction *hotfolder_action, uint8_t *virtualPrinter_type,
    uint8_t *virtualPrinter_active, TanvoroInitialAction *virtualPrinter_action, uint8_t *preset_type,
    uint8_t *preset_active, char **description, TanvoroAttributes **processing_instructions, TanvoroNBTicket *) {
    if (!lpname) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    TracedAttributes printer;
    const TanvoroResult result = read_printer(handle, lpname, printer);
    if (result != TANVORO_RESULT_OK) return result;

    const auto value = [&](const char *key) {
        const std::optional<Attribute> attribute = find_attribute(printer.get(), key, Twin::Last);
        return attribute ? attribute->value : nullptr;
    };
    const std::optional<Attribute> instructions =
        find_attribute(printer.get(), "processing instructions", Twin::First);
    RecordOwner<TanvoroAttributes> list = own_copy(unless_empty(instructions ? instructions->nested : nullptr));
    BlockOwner<char> text(copy_text(value("description")));
    int32_t index = 0;
    read_number(value("device index"), index);
    if (device_index) *device_index = index;
    tell_group(printer.get(), "setting_hotfolder", hotfolder_type, hotfolder_active, hotfolder_action);
    tell_group(printer.get(), "setting_virtualPrinter", virtualPrinter_type, virtualPrinter_active,
               virtualPrinter_action);
    tell_group(printer.get(), "setting_preset", preset_type, preset_active);
    if (description) *description = text.release();
    if (processing_instructions) *processing_instructions = list.release();
    return TANVORO_RESULT_OK;
}

// ---- Initial actions

TanvoroResult trpc_blocking_LP_getActionName(TanvoroInitialAction action, char **action_name) {
    const InitialAction *known = find(action);
    if (!known) return TANVORO_RESULT_KEY_NOT_FOUND;
    if (action_name) *action_name = copy_text(known->name);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_LP_getActionAttributes(TanvoroInitialAction action, TanvoroAttributes **action_attrs) {
    const InitialAction *known = find(action);
    if (!known) return TANVORO_RESULT_KEY_NOT_FOUND;
    return copy_if_any(action_attrs, flags_of(*known).get());
}

} // namespace tanvoro
