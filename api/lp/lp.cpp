// Logical printers: single attributes of a printer, lists of the printers that have some, and events. The settings
// that make up a printer have a file of their own.
#include "bodies/lp.h"
#include "api/lp/attributes.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"

#include <deque>

namespace tanvoro {

namespace {

// ---- Selections

/// Lists all printers, the hidden ones too. That is asked on a session of its own: the caller's would see them from
/// then on.
TanvoroResult list_all(TanvoroServerHandle *server, TanvoroAttributes **&printers, char **&names, int32_t &count) {
    InnerSession<LP_openSession, LP_closeSession> session(server);
    if (!session) return session.result();
    TanvoroResult result = trpc_blocking_LP_enableHiddenLogicalPrinters(session.get(), nullptr);
    if (result == TANVORO_RESULT_OK)
        result =
            trpc_blocking_LP_getLogicalPrinterAttributesList(session.get(), &printers, &names, &count, nullptr);
    return result;
}

/// Whether the printer has the values that the selection gives. Of attributes with the same key, the first counts.
bool matches(const TanvoroAttributes *printer, const TanvoroAttributes *selection) {
    return std::ranges::all_of(entries(selection), [&](const Attribute &wanted) {
        if (!wanted.value) return true;
        for (const Attribute &attribute : entries(printer))
            if (is_called(attribute, wanted.key)) return equal(attribute.value, wanted.value);
        return false;
    });
}

/// The printer's attributes that the selection names, in its order. A key with "/" leads into nested lists.
RecordOwner<TanvoroAttributes> selected_part(const TanvoroAttributes *printer, const TanvoroAttributes *selection) {
    const TanvoroAttributes nothing{};
    const TanvoroAttributes *part = &nothing;
    std::deque<ChangedList> steps; // each points into the one before it
    for (const Attribute &wanted : entries(selection))
        for (Attribute attribute : entries(printer)) {
            if (!is_called(attribute, wanted.key)) continue;
            attribute.nested = unless_empty(attribute.nested);
            part = steps.emplace_back(part, attribute.key, attribute).get();
        }
    return own_copy(part);
}

// ---- Events

/// An event comes with the attributes of its printer. One whose printer has gone is left out.
TanvoroResult follow(TanvoroSessionHandle *session, TanvoroNBTicket *ticket,
                     const EventCallback<TanvoroLpEvent> &callback) {
    const auto read = [=](TanvoroLpEvent &event, const TanvoroConMessage &message) {
        const bool exists =
            message.arg2 == TANVORO_LP_EVENT_TYPE_NEW || message.arg2 == TANVORO_LP_EVENT_TYPE_CHANGED;
        if (!exists && message.arg2 != TANVORO_LP_EVENT_TYPE_DELETED) return false;
        event.event_type = message.arg2;
        event.lp_name = copy_text(MessageTexts(message).next());
        const auto ask = [&] { return LP_getAttributes(session, event.lp_name, &event.attributes, nullptr); };
        return !exists || (fetched(session->server_handle, ask) && event.attributes);
    };
    return follow_events<TanvoroLpEvent>(
        session->server_handle, ticket, callback,
        {.codes = {message_logical_printer}, .read = read, .release = release_attributes<TanvoroLpEvent>});
}

} // namespace

// ---- Single attributes

TanvoroResult trpc_blocking_LP_getAttribute(TanvoroSessionHandle *handle, const char *lpName, const char *key,
                                            char **value, TanvoroNBTicket *) {
    if (!lpName || !key) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    TracedAttributes printer;
    const TanvoroResult result = read_printer(handle, lpName, printer);
    if (result != TANVORO_RESULT_OK) return result;
    const std::optional<Attribute> attribute = find_attribute(printer.get(), key, Twin::Last);
    if (!attribute) return TANVORO_RESULT_ITEM_NOT_FOUND;
    if (value) *value = copy_text(attribute->value);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_LP_setAttribute(TanvoroSessionHandle *handle, const char *lpName, const char *key,
                                            const char *value, TanvoroNBTicket *) {
    if (!lpName || !key) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    TracedAttributes printer;
    const TanvoroResult result = read_printer(handle, lpName, printer);
    if (result != TANVORO_RESULT_OK) return result;
    std::optional<Attribute> attribute = find_attribute(printer.get(), key, Twin::First);
    if (!attribute && !value) return trpc_blocking_LP_setAttributes(handle, lpName, printer.get(), nullptr);
    if (!attribute) attribute.emplace();
    attribute->value = value;
    ChangedList changed(printer.get(), key, *attribute);
    return trpc_blocking_LP_setAttributes(handle, lpName, changed.get(), nullptr);
}

// ---- Lists

TanvoroResult trpc_blocking_LP_getLogicalPrinterListWithSelectedAttributes(TanvoroSessionHandle *handle,
                                                                           TanvoroAttributes *selected_attributes,
                                                                           TanvoroAttributes ***attributes,
                                                                           char ***names, int32_t *num_lps,
                                                                           TanvoroNBTicket *) {
    if (!selected_attributes) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    int32_t count = 0, matching = 0;
    RecordList<TanvoroAttributes> printers(count), parts(matching);
    TextList printer_names(count), part_names(matching);
    const TanvoroResult result = list_all(handle->server_handle, printers.records, printer_names.texts, count);
    if (result != TANVORO_RESULT_OK) return result;

    parts.records = new_array<TanvoroAttributes *>(static_cast<size_t>(count));
    part_names.texts = new_array<char *>(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; i++) {
        const TracedAttributes printer(std::exchange(printers.records[i], nullptr));
        if (!matches(printer.get(), selected_attributes)) continue;
        const int32_t place = matching++;
        parts.records[place] = selected_part(printer.get(), selected_attributes).release();
        part_names.texts[place] = copy_text(printer_names[i]);
    }
    if (matching == 0) return TANVORO_RESULT_ITEM_NOT_FOUND;
    hand_out(parts.records, attributes);
    hand_out(part_names.texts, names);
    if (num_lps) *num_lps = matching;
    return TANVORO_RESULT_OK;
}

// ---- Events

TanvoroResult trpc_blocking_LP_getEvents(TanvoroSessionHandle *handle, void(MSWSTDCALL *callback)(TanvoroLpEvent *),
                                         TanvoroNBTicket *nbticket) {
    return follow(handle, nbticket, callback);
}

TanvoroResult trpc_blocking_LP_getEventsEx(TanvoroSessionHandle *handle,
                                           void(MSWSTDCALL *callback)(TanvoroLpEvent *, void *), void *local_state,
                                           TanvoroNBTicket *nbticket) {
    return follow(handle, nbticket, {callback, local_state});
}

TanvoroResult trpc_blocking_LP_freeTanvoroLpEvent(TanvoroServerHandle *, TanvoroLpEvent *ev) {
    return free_with_attributes(ev);
}

} // namespace tanvoro
