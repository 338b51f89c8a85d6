// Accounting: what the library does itself. It searches the job log, which servers cannot do, and follows it.
#include "bodies/acct.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "api/shared/traced_attributes.h"
#include "call/function.h"
#include "platform/attribute_list.h"
#include "tables/acct.h"

#include <charconv>
#include <optional>

namespace tanvoro {

namespace {

// ---- Searches

constexpr int32_t page_size = 1000;

bool is_of_job(const TanvoroAttributes *entry, const char *job_id) noexcept {
    for (const Attribute &attribute : entries(entry))
        if (attribute.key == "ID") return equal(attribute.value, job_id);
    return false;
}

/// Reads the log page by page, up to one that is not full, and keeps the entries of the job in their order.
TanvoroResult find_entries(TanvoroSessionHandle *session, const char *job_id,
                           std::vector<TracedAttributes> &found) {
    int32_t count = page_size;
    for (int32_t offset = 0; count == page_size && offset <= INT32_MAX - page_size; offset += page_size) {
        if (nb_is_canceled(nullptr)) return TANVORO_RESULT_CANCELED;
        count = 0;
        RecordList<TanvoroAttributes> page(count);
        const TanvoroResult result =
            trpc_blocking_ACCT_getJobLogPortion(session, &page.records, &count, offset, page_size, nullptr);
        if (result == TANVORO_RESULT_OFFSET_OUT_OF_RANGE) break; // the page before was the last one
        if (result != TANVORO_RESULT_OK) return result;
        for (int32_t i = 0; page.records && i < count; i++) {
            TracedAttributes entry(std::exchange(page.records[i], nullptr));
            if (is_of_job(entry.get(), job_id)) found.push_back(std::move(entry));
        }
    }
    return found.empty() ? TANVORO_RESULT_ITEM_NOT_FOUND : TANVORO_RESULT_OK;
}

// ---- Events

/// The 64-bit index at the start of a message's text.
std::optional<uint64_t> read_index(const TanvoroConMessage &message) noexcept {
    std::string_view text = MessageTexts(message).next();
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    uint64_t index = 0;
    const bool read = std::from_chars(text.data(), text.data() + text.size(), index).ec == std::errc();
    return read ? std::optional(index) : std::nullopt;
}

/// Reads the entry that a message tells of: at its index or, when the message names none, at its position in the
/// log. NULL when it has gone. One that can't be had for another reason must not be missed: programs bill by it.
TanvoroAttributes *read_entry(TanvoroSessionHandle *session, const TanvoroConMessage &message,
                              TanvoroAttributes *selection) {
    int32_t count = 0;
    RecordList<TanvoroAttributes> entry(count);
    const std::optional<uint64_t> index = read_index(message);
    const TanvoroResult result = read_about_event(session->server_handle, [&] {
        if (index)
            return selection ? ACCT_getJobLogWithSelectedAttributesEx(session, *index, 1, selection, &entry.records,
                                                                      &count, nullptr)
                             : ACCT_getJobLogPortionEx(session, &entry.records, &count, *index, 1, nullptr);
        return selection ? ACCT_getJobLogWithSelectedAttributes(session, message.arg3, 1, selection, &entry.records,
                                                                &count, nullptr)
                         : ACCT_getJobLogPortion(session, &entry.records, &count, message.arg3, 1, nullptr);
    });
    const bool gone = result == TANVORO_RESULT_OFFSET_OUT_OF_RANGE || result == TANVORO_RESULT_ITEM_NOT_FOUND;
    if (result != TANVORO_RESULT_OK && !gone) throw LostEvent{result};
    return entry.records && count == 1 ? std::exchange(entry.records[0], nullptr) : nullptr;
}

TanvoroAccountingEventType type_of(const TanvoroConMessage &message) noexcept {
    switch (message.code) {
    case message_log_cleared: return TANVORO_ACCTEVENTTYPE_JOBLOG_CLEARED;
    case message_log_rolled: return TANVORO_ACCTEVENTTYPE_JOBLOG_ROLLED;
    default: return TANVORO_ACCTEVENTTYPE_NEW_ENTRY;
    }
}

/// Reports when it stands. A program that reads the log then and takes only newer entries from the events has each
/// entry once.
template <class Event>
TanvoroResult follow_log(TanvoroSessionHandle *session, TanvoroNBTicket *ticket,
                         const EventCallback<Event> &program, TanvoroAttributes *selection = nullptr) {
    const auto read = [&](Event &event, const TanvoroConMessage &message) {
        event.event_type = type_of(message);
        if constexpr (requires { event.log_index64; })
            if (message.code != message_log_cleared) event.log_index64 = read_index(message).value_or(0);
        if (message.code != message_job_logged) return true;
        event.log_index = message.arg3;
        event.attributes = read_entry(session, message, selection);
        return event.attributes != nullptr;
    };
    return follow_events<Event>(session->server_handle, ticket, program,
                                {.codes = {message_job_logged, message_log_cleared, message_log_rolled},
                                 .read = read,
                                 .reports_ready = true,
                                 .release = release_attributes<Event>});
}

} // namespace

TanvoroResult trpc_blocking_ACCT_getJobLog(TanvoroSessionHandle *handle, TanvoroAttributes ***jobLog,
                                           int32_t *num_jobs, TanvoroNBTicket *) {
    TanvoroAttributes *none, **log = &none; // until the server's list takes its place, or NULL for an empty one
    const TanvoroResult result = trpc_physical_ACCT_getJobLog(handle, jobLog ? &log : nullptr, num_jobs, nullptr);
    if (log == &none) return result;
    *jobLog = log;
    outputs_are_set();
    return result;
}

TanvoroResult trpc_blocking_ACCT_searchLogByJobID(TanvoroSessionHandle *handle, const char *JobID,
                                                  TanvoroAttributes ***jobLogEntries, int32_t *num_entries,
                                                  TanvoroNBTicket *) {
    if (!JobID || !jobLogEntries || !num_entries) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    *jobLogEntries = nullptr;
    *num_entries = 0;
    std::vector<TracedAttributes> found;
    const TanvoroResult result = find_entries(handle, JobID, found);
    if (result != TANVORO_RESULT_OK) return result;
    auto **list = new_array<TanvoroAttributes *>(found.size());
    std::ranges::transform(found, list, &TracedAttributes::release);
    *jobLogEntries = list;
    *num_entries = static_cast<int32_t>(found.size());
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_ACCT_getLatestLogEntryWithSelectedID(TanvoroSessionHandle *handle, const char *JobID,
                                                                 TanvoroAttributes **foundEntry,
                                                                 TanvoroNBTicket *) {
    if (!foundEntry) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    *foundEntry = nullptr;
    if (!JobID) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    std::vector<TracedAttributes> found;
    const TanvoroResult result = find_entries(handle, JobID, found);
    if (result == TANVORO_RESULT_OK) *foundEntry = found.back().release();
    return result;
}

TanvoroResult trpc_blocking_ACCT_getEvents(TanvoroSessionHandle *handle,
                                           void(MSWSTDCALL *callback)(TanvoroAccountingEvent *),
                                           TanvoroNBTicket *nbticket) {
    return follow_log<TanvoroAccountingEvent>(handle, nbticket, callback);
}

TanvoroResult trpc_blocking_ACCT_getEventsEx(TanvoroSessionHandle *handle,
                                             void(MSWSTDCALL *callback)(TanvoroAccountingEvent *, void *),
                                             void *local_state, TanvoroNBTicket *nbticket) {
    return follow_log<TanvoroAccountingEvent>(handle, nbticket, {callback, local_state});
}

TanvoroResult trpc_blocking_ACCT_getEventsWithSelectedAttributes(
    TanvoroSessionHandle *handle, void(MSWSTDCALL *callback)(TanvoroExtendedAccountingEvent *, void *),
    void *local_state, TanvoroAttributes *attrs, TanvoroNBTicket *nbticket) {
    TanvoroAttributes *copy = nullptr; // the program may release its own meanwhile
    if (attrs) duplicateTanvoroAttributes(&copy, attrs);
    const TracedAttributes selection(copy);
    if (attrs && !selection) return TANVORO_RESULT_OUT_OF_MEMORY;
    return follow_log<TanvoroExtendedAccountingEvent>(handle, nbticket, {callback, local_state}, selection.get());
}

TanvoroResult trpc_blocking_ACCT_duplicateTanvoroAccountingEvent(TanvoroServerHandle *,
                                                                 TanvoroAccountingEvent **dest,
                                                                 TanvoroAccountingEvent *source) {
    return copy_with_attributes(dest, source);
}

TanvoroResult trpc_blocking_ACCT_duplicateTanvoroExtendedAccountingEvent(TanvoroServerHandle *,
                                                                         TanvoroExtendedAccountingEvent **dest,
                                                                         TanvoroExtendedAccountingEvent *source) {
    return copy_with_attributes(dest, source);
}

TanvoroResult trpc_blocking_ACCT_freeTanvoroAccountingEvent(TanvoroServerHandle *, TanvoroAccountingEvent *ev) {
    return free_with_attributes(ev);
}

TanvoroResult trpc_blocking_ACCT_freeTanvoroExtendedAccountingEvent(TanvoroServerHandle *,
                                                                    TanvoroExtendedAccountingEvent *ev) {
    return free_with_attributes(ev);
}

} // namespace tanvoro
