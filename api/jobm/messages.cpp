#include "api/jobm/messages.h"

#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/attribute_list.h"
#include "platform/trace.h"

#include <string>

namespace tanvoro {

namespace {

using Event = TanvoroJobEvent;
using Attributes = RecordOwner<TanvoroAttributes>;

Attributes copy(AttributeList list) {
    return own_copy(list.get());
}

/// What a message has behind the job's id.
enum class Content { Nothing, Attributes, AttributesIfLong, Change };

struct MessageForm {
    int32_t code;
    TanvoroJobEventType type;
    Content content;
    int32_t Event::*arg2 = nullptr; // the field that gets this number of the message
    int32_t Event::*arg3 = nullptr;
    bool finds_device = false; // among the attributes
};

constexpr MessageForm forms[] = {
    {message_new_job, TANVORO_JOBEVENTTYPE_NEW_JOB, Content::Attributes, nullptr, nullptr, true},
    {message_job_list, TANVORO_JOBEVENTTYPE_INITIAL, Content::Attributes, nullptr, nullptr, true},
    {message_change, TANVORO_JOBEVENTTYPE_CHANGED, Content::Change},
    {message_deleted, TANVORO_JOBEVENTTYPE_DELETED, Content::AttributesIfLong, nullptr, nullptr, true},
    {message_page_printed, TANVORO_JOBEVENTTYPE_PAGE_PRINTED, Content::Nothing, &Event::device_index,
     &Event::int_2},
    {message_rip_progress, TANVORO_JOBEVENTTYPE_RIP_PROGRESS, Content::Nothing, &Event::int_1, &Event::int_3},
    {message_coalesced_change, TANVORO_JOBEVENTTYPE_COALESCED_CHANGE, Content::Attributes, &Event::device_index},
    {message_raster_progress, TANVORO_JOBEVENTTYPE_RIP_PROGRESS_RASTER, Content::Nothing, &Event::int_1,
     &Event::int_2},
    {message_redirect_start, TANVORO_JOBEVENTTYPE_REDIRECT_START, Content::Attributes, &Event::device_index,
     nullptr, true},
    {message_redirect_end, TANVORO_JOBEVENTTYPE_REDIRECT_END, Content::Attributes, &Event::device_index, nullptr,
     true},
    {message_page_committed, TANVORO_JOBEVENTTYPE_PAGE_COMMITTED, Content::Attributes, &Event::device_index,
     &Event::int_2},
    {message_document_page, TANVORO_JOBEVENTTYPE_DOCUMENT_PAGE_PRINTED, Content::Attributes, &Event::device_index,
     &Event::int_2, true},
};

// ---- Lists of attributes
//
// An empty list is an empty text. Else each entry has its key, its value and three marks: L or U, locked or not; S
// or T, with a nested list behind the mark or not; P or N, with another entry behind it or not.

constexpr size_t marks_size = 5; // the byte behind the last one may be missing

/// Reads a mark. Any other than the two expected is reported, and the list is read on.
char read_mark(MessageTexts &payload, std::string_view expected, const char *meaning) {
    const char *place = payload.rest();
    const char mark = payload.next_mark();
    if (expected.find(mark) == std::string_view::npos)
        tanvoro_trace("ERROR: parse error for job event (attributes, %s) [%s]\n", meaning, place);
    return mark;
}

/// NULL for an empty list. The payload ends for the reader with an entry that is cut off or nests too deep.
Attributes read_list(MessageTexts &payload, int depth = 1) {
    AttributeList list;
    std::vector<Attributes> nested;
    for (bool more = true; more;) {
        const char *key = payload.next();
        if (!*key) break;
        const char *value = payload.next();
        if (payload.left() < marks_size || depth > record_depth_max) {
            payload = MessageTexts(TanvoroConMessage());
            break;
        }
        const bool locked = read_mark(payload, "LU", "locked") != 'U';
        nested.emplace_back();
        if (read_mark(payload, "ST", "subattr") == 'S') {
            nested.back() = read_list(payload, depth + 1);
            if (!nested.back() && !*value) value = nullptr;
        }
        more = read_mark(payload, "PN", "previous") == 'P';
        list.add(key, value, locked, nested.back().get());
    }
    return nested.empty() ? nullptr : copy(list);
}

// ---- One changed attribute

/// The keys of a path, from the outermost list to the innermost. One separator in front of a key does not count.
std::vector<std::string> split(std::string_view path, char separator) {
    std::vector<std::string> keys;
    for (;;) {
        if (separator && path.starts_with(separator)) path.remove_prefix(1);
        const bool last = !separator || keys.size() + 1 == record_depth_max;
        const size_t end = last ? std::string_view::npos : path.find(separator);
        keys.emplace_back(path.substr(0, end));
        if (end == std::string_view::npos) return keys;
        path.remove_prefix(end + 1);
    }
}

Attributes read_change(MessageTexts &payload, const TanvoroConMessage &message, int32_t &device_index) {
    const std::vector<std::string> keys = split(payload.next(), static_cast<char>(message.arg2));
    const char *value = payload.next();
    if (payload.more()) read_number(payload.next(), device_index);
    if (payload.next_mark() == '0') value = nullptr;
    Attributes change = copy(AttributeList().add(keys.back().c_str(), value, message.arg3 & 0xff));
    for (size_t i = keys.size() - 1; i-- > 0;)
        change = copy(AttributeList().add(keys[i].c_str(), "", false, change.get()));
    return change;
}

} // namespace

void find_device(const TanvoroAttributes *attributes, int32_t &device_index) noexcept {
    for (const Attribute &entry : entries(attributes))
        if (entry.key == "device index") read_number(entry.value, device_index);
}

bool read_job_message(const TanvoroConMessage &message, TanvoroJobEvent &event) {
    const auto form = std::ranges::find(forms, message.code, &MessageForm::code);
    if (form == std::end(forms)) return false;
    event.event_type = form->type;
    event.int_1 = event.int_2 = event.int_3 = -1;
    if (form->arg2) event.*form->arg2 = message.arg2;
    if (form->arg3) event.*form->arg3 = message.arg3;

    MessageTexts payload(message);
    event.job_id = copy_text(payload.next());
    constexpr size_t no_attributes = 8; // so many bytes at most
    if (form->content == Content::Change)
        event.attributes = read_change(payload, message, event.device_index).release();
    else if (form->content == Content::Attributes ||
             (form->content == Content::AttributesIfLong && payload.left() > no_attributes))
        event.attributes = read_list(payload).release();
    if (form->finds_device) find_device(event.attributes, event.device_index);
    return true;
}

} // namespace tanvoro
