// What a server does with a new job at first: the names of these actions for people, and their flags.
#include "bodies/lp.h"
#include "api/shared/memory.h"
#include "call/records.h"
#include "platform/attribute_list.h"

#include <algorithm>

namespace tanvoro {

namespace {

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

} // namespace

TanvoroResult trpc_blocking_LP_getActionName(TanvoroInitialAction action, char **action_name) {
    const InitialAction *known = find(action);
    if (!known) return TANVORO_RESULT_KEY_NOT_FOUND;
    if (action_name) *action_name = copy_text(known->name);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_LP_getActionAttributes(TanvoroInitialAction action, TanvoroAttributes **action_attrs) {
    const InitialAction *known = find(action);
    if (!known) return TANVORO_RESULT_KEY_NOT_FOUND;
    AttributeList list;
    for (const auto &[key, flag] : flags) list.add(key, known->flags & flag ? "yes" : "no");
    return copy_if_any(action_attrs, list.get());
}

} // namespace tanvoro
