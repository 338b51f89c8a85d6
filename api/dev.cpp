// Devices: what the library does itself. It translates the texts that devices send, tells from a device's events
// how busy it is, and brings the newer calls to servers that have only the older ones.
#include "bodies/dev.h"
#include "api/shared/features.h"
#include "api/shared/memory.h"
#include "api/shared/newer_call.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "bodies/misc.h"
#include "bodies/server.h"
#include "platform/handle.h"
#include "platform/system.h"
#include "platform/trace.h"

#include <cmath>
#include <limits>

namespace tanvoro {

namespace {

// ---- Texts

/// Devices write Mac OS Roman, which becomes Windows ANSI. Those for Japanese and Chinese write something else.
void translate(char *text) {
    const std::string locale = system_locale();
    const std::string_view language = std::string_view(locale).substr(0, locale.find('_'));
    if (text && language != "ja" && language != "zh")
        trpc_blocking_tanvoro_macromanToAnsi(text, static_cast<int64_t>(std::strlen(text)));
}

// ---- Events

void complain_of_end() {
    tanvoro_print_error("trpc_blocking_DEV_getEvents: nb_block_until_canceled failed\n");
}

/// An event comes with what the server tells about its device. One whose device it does not know is left out.
TanvoroResult follow(TanvoroServerHandle *server, TanvoroNBTicket *ticket,
                     const EventCallback<TanvoroDeviceEvent> &callback, bool translated) {
    const auto read = [=](TanvoroDeviceEvent &event, const TanvoroConMessage &message) {
        const auto ask = [&] { return DEV_getInfo(server, message.arg3, &event.info, nullptr); };
        if (!fetched(server, ask) || !event.info) return false;
        event.id = message.arg2;
        MessageTexts texts(message);
        if (texts.more()) event.message = copy_text(texts.next());
        if (translated) translate(event.message);
        return true;
    };
    return follow_events<TanvoroDeviceEvent>(
        server, ticket, callback, {.codes = {message_device}, .read = read, .complain = complain_of_end});
}

// ---- What a device does

enum class Activity { None, Active, Error };

/// Events that came with later servers count as errors, whatever their names say.
Activity activity_of(TanvoroDeviceEventID event) noexcept {
    switch (event) {
    case TANVORO_EVENT_DEVICE_UNKNOWN_EVENT:
    case TANVORO_EVENT_DEVICE_OK:
    case TANVORO_EVENT_DEVICE_ONLINE:
    case TANVORO_EVENT_DEVICE_IDLE:
    case TANVORO_EVENT_DEVICE_STATUS_MESSAGE:
    case TANVORO_EVENT_DEVICE_ERROR_MESSAGE: return Activity::None;
    case TANVORO_EVENT_DEVICE_BUSY:
    case TANVORO_EVENT_DEVICE_PRINTING:
    case TANVORO_EVENT_DEVICE_SCANNING: return Activity::Active;
    default: return Activity::Error;
    }
}

// ---- System pages on servers that do not tell about them

struct Page {
    TanvoroPage page;
    const char *key; // of its title
};

constexpr Page page_keys[] = {
    {TANVORO_CONFIG_PAGE, "CONFIGTITLE"},   {TANVORO_PS_TEST_PAGE, "PSTESTPAGE"},
    {TANVORO_PCL_TEST_PAGE, "PCLTESTPAGE"}, {TANVORO_PS_FONT_LIST, "FONTLISTTITLE"},
    {TANVORO_PCL_FONT_LIST, "PCLFONTLIST"}, {TANVORO_CONTROL_PANEL, "HELPTITLE"},
    {TANVORO_COLOR_CHART, "COLREFTITLE"},   {TANVORO_JOB_LOG, "JOBLOGTITLE"},
    {TANVORO_DEMO_PAGE, "DEMOPAGETITLE"},   {TANVORO_EMAIL_LOG, "MAILCOMMLOG"},
    {TANVORO_FTP_LOG, "SFTP_LOGNAME"},
};

/// The bits of the feature "LCDPages", in the order in which the pages are listed.
constexpr struct {
    uint32_t bit;
    TanvoroPage page;
} page_bits[] = {
    {0x002, TANVORO_PS_TEST_PAGE}, {0x040, TANVORO_PCL_TEST_PAGE},    {0x001, TANVORO_CONFIG_PAGE},
    {0x010, TANVORO_JOB_LOG},      {0x004, TANVORO_CONTROL_PANEL},    {0x080, TANVORO_COLOR_CHART},
    {0x008, TANVORO_PS_FONT_LIST}, {0x020, TANVORO_PCL_FONT_LIST},    {0x100, TANVORO_EMAIL_LOG},
    {0x200, TANVORO_FTP_LOG},      {0x400, TANVORO_LUMENO_ERROR_LOG},
};

TanvoroResult find_page_key(TanvoroPage page, char *&key) {
    const Page *known = std::ranges::find(page_keys, page, &Page::page);
    if (known == std::end(page_keys)) return TANVORO_RESULT_BAD_PARAM;
    tanvoro_core_free(std::exchange(key, tanvoro_core_strdup(known->key)));
    return key ? TANVORO_RESULT_OK : TANVORO_RESULT_SYSTEM_ERROR;
}

/// Lists the pages that the server's features name. Of several such features, the last one with a number counts.
TanvoroResult find_pages(TanvoroServerHandle *server, TanvoroPage *&pages, int32_t &count) {
    FeatureList features;
    if (features.read(server) != TANVORO_RESULT_OK) return TANVORO_RESULT_SYSTEM_ERROR;
    unsigned long long bits = 0;
    features.each("LCDPages", [&](const char *text) {
        char *end = nullptr;
        const unsigned long long number = std::strtoull(text, &end, 16);
        if (end != text) bits = number;
    });
    count = 0;
    tanvoro_core_free(std::exchange(pages, new_array<TanvoroPage>(std::nothrow, std::size(page_bits))));
    if (!pages) return TANVORO_RESULT_SYSTEM_ERROR;
    for (const auto &[bit, page] : page_bits)
        if (bits & bit) pages[count++] = page;
    return TANVORO_RESULT_OK;
}

/// Prints with the rights of the connection's user. Older servers do not ask who prints.
template <class... Values>
TanvoroResult print(auto with_user, auto without_user, TanvoroServerHandle *server, Values... values) {
    const Credentials user = handle_credentials(server);
    return newer_or_older(
        [&] { return with_user(server, user.username.c_str(), user.password.c_str(), values..., nullptr); },
        [&] { return without_user(server, values..., nullptr); });
}

// ---- Alignment on servers that take only whole numbers

/// The value without its fraction, and no more than the server can be told.
int32_t whole(float value) noexcept {
    constexpr double least = std::numeric_limits<int32_t>::min(), most = std::numeric_limits<int32_t>::max();
    return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp<double>(value, least, most));
}

template <class... Values>
TanvoroResult align(auto fine, auto coarse, TanvoroServerHandle *server, int32_t device, int32_t tray,
                    const char *page_size, Values... values) {
    return newer_or_older([&] { return fine(server, device, tray, values..., page_size, nullptr); },
                          [&] { return coarse(server, device, tray, whole(values)..., page_size, nullptr); });
}

/// A tray in the finer form. It takes over what the other one owns; NULL when there is no memory.
TanvoroFineAlignTrayInfo *refine(TanvoroTrayInfo &tray) noexcept {
    auto *fine = new_array<TanvoroFineAlignTrayInfo>(std::nothrow, 1);
    if (!fine) return nullptr;
    *fine = {.str_1 = tray.str_1,
             .str_2 = tray.str_2,
             .int_1 = tray.int_1,
             .int_2 = tray.int_2,
             .strings_1 = tray.strings_1,
             .strings_2 = tray.strings_2,
             .ints = tray.ints,
             .num_entries = tray.num_entries,
             .align_1 = static_cast<float>(tray.align_1),
             .align_2 = static_cast<float>(tray.align_2),
             .align_3 = static_cast<float>(tray.align_3),
             .align_4 = static_cast<float>(tray.align_4),
             .align_5 = static_cast<float>(tray.align_5),
             .align_6 = static_cast<float>(tray.align_6),
             .int64_1 = tray.int64_1,
             .int64_2 = tray.int64_2};
    tray = {};
    return fine;
}

TanvoroResult get_refined_trays(TanvoroServerHandle *server, int32_t device, TanvoroFineAlignTrayInfo **&answer,
                                int32_t &answer_count) {
    int32_t count = 0, refined = 0;
    RecordList<TanvoroTrayInfo> trays(count);
    const TanvoroResult result = trpc_blocking_DEV_getTrayInfo(server, device, &trays.records, &count, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    RecordList<TanvoroFineAlignTrayInfo> fine(refined);
    fine.records = new_array<TanvoroFineAlignTrayInfo *>(std::nothrow, static_cast<size_t>(count));
    if (!fine.records) return TANVORO_RESULT_SYSTEM_ERROR;
    for (; refined < count; refined++)
        if (trays[refined] && !(fine.records[refined] = refine(*trays[refined])))
            return TANVORO_RESULT_SYSTEM_ERROR;
    std::swap(answer, fine.records);
    std::swap(answer_count, refined);
    return TANVORO_RESULT_OK;
}

} // namespace

// ---- Devices

TanvoroResult trpc_blocking_DEV_getNumDevices(TanvoroServerHandle *server_handle, int32_t *num_devices,
                                              TanvoroNBTicket *) {
    return store_count(trpc_physical_DEV_getNumDevices(server_handle, nullptr), num_devices);
}

// ---- What a device reports

TanvoroResult trpc_blocking_DEV_getEvents(TanvoroServerHandle *server_handle,
                                          void(MSWSTDCALL *callback)(TanvoroDeviceEvent *),
                                          TanvoroNBTicket *nbticket) {
    return follow(server_handle, nbticket, callback, true);
}

TanvoroResult trpc_blocking_DEV_getEventsEx(TanvoroServerHandle *server_handle,
                                            void(MSWSTDCALL *callback)(TanvoroDeviceEvent *, void *),
                                            void *local_state, TanvoroNBTicket *nbticket) {
    return follow(server_handle, nbticket, {callback, local_state}, true);
}

TanvoroResult trpc_blocking_DEV_getEvents2(TanvoroServerHandle *server_handle,
                                           void(MSWSTDCALL *callback)(TanvoroDeviceEvent *, void *),
                                           void *local_state, int32_t want_ansi_translation,
                                           TanvoroNBTicket *nbticket) {
    return follow(server_handle, nbticket, {callback, local_state}, want_ansi_translation != 0);
}

TanvoroResult trpc_blocking_DEV_getCurrentEvents(TanvoroServerHandle *server_handle, int32_t device_index,
                                                 TanvoroDeviceEventID **events, char ***messages,
                                                 int32_t *num_events, TanvoroNBTicket *nbticket) {
    return trpc_blocking_DEV_getCurrentEvents2(server_handle, device_index, events, messages, num_events, true,
                                               nbticket);
}

TanvoroResult trpc_blocking_DEV_getCurrentEvents2(TanvoroServerHandle *server_handle, int32_t device_index,
                                                  TanvoroDeviceEventID **events, char ***messages,
                                                  int32_t *num_events, int32_t want_ansi_translation,
                                                  TanvoroNBTicket *) {
    int32_t count = 0;
    Returned<TanvoroDeviceEventID> ids;
    TextList texts(count);
    const TanvoroResult result =
        trpc_physical_DEV_getCurrentEvents(server_handle, device_index, &ids.value, &texts.texts, &count, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    for (int32_t i = 0; want_ansi_translation && i < count; i++) translate(texts.texts[i]);
    hand_out(ids.value, events);
    hand_out(texts.texts, messages);
    if (num_events) *num_events = count;
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_DEV_getMessages(TanvoroServerHandle *server_handle, int32_t device_index,
                                            char **status_message, char **error_message,
                                            TanvoroNBTicket *nbticket) {
    return trpc_blocking_DEV_getMessages2(server_handle, device_index, status_message, error_message, true,
                                          nbticket);
}

TanvoroResult trpc_blocking_DEV_getMessages2(TanvoroServerHandle *server_handle, int32_t device_index,
                                             char **status_message, char **error_message,
                                             int32_t want_ansi_translation, TanvoroNBTicket *) {
    Returned<char> status, error;
    const TanvoroResult result =
        trpc_physical_DEV_getMessages(server_handle, device_index, &status.value, &error.value, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    if (want_ansi_translation) {
        translate(status.value);
        translate(error.value);
    }
    hand_out(status.value, status_message);
    hand_out(error.value, error_message);
    return TANVORO_RESULT_OK;
}

/// A server that cannot say whether it is busy adds nothing to what the device tells.
TanvoroResult trpc_blocking_DEV_classifyCurrentEvents(TanvoroServerHandle *server_handle, int32_t device_index,
                                                      int32_t *device_idle, int32_t *device_active,
                                                      int32_t *device_error, TanvoroNBTicket *) {
    int32_t count = 0;
    Returned<TanvoroDeviceEventID> events;
    TextList texts(count);
    const TanvoroResult result = trpc_physical_DEV_getCurrentEvents(server_handle, device_index, &events.value,
                                                                    &texts.texts, &count, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    Activity activity = Activity::None;
    for (int32_t i = 0; i < count; i++) activity = std::max(activity, activity_of(events.value[i]));
    if (trpc_blocking_SERVER_isIdle(server_handle, nullptr) == TANVORO_RESULT_BUSY)
        activity = std::max(activity, Activity::Active);
    if (device_idle) *device_idle = activity == Activity::None;
    if (device_active) *device_active = activity == Activity::Active;
    if (device_error) *device_error = activity == Activity::Error;
    return TANVORO_RESULT_OK;
}

// ---- Pages

TanvoroResult trpc_blocking_DEV_getPageName(TanvoroServerHandle *server_handle, TanvoroPage page, char **page_key,
                                            TanvoroNBTicket *) {
    Returned<char> key;
    const TanvoroResult result =
        newer_or_older([&] { return trpc_physical_DEV_getPageName(server_handle, page, &key.value, nullptr); },
                       [&] { return find_page_key(page, key.value); });
    if (result == TANVORO_RESULT_OK) hand_out(key.value, page_key);
    return result;
}

TanvoroResult trpc_blocking_DEV_getAvailablePages(TanvoroServerHandle *server_handle, TanvoroPage **page_list,
                                                  int32_t *num_pages, TanvoroNBTicket *) {
    int32_t count = 0;
    Returned<TanvoroPage> pages;
    const TanvoroResult result = newer_or_older(
        [&] { return trpc_physical_DEV_getAvailablePages(server_handle, &pages.value, &count, nullptr); },
        [&] { return find_pages(server_handle, pages.value, count); });
    if (result != TANVORO_RESULT_OK) return result;
    if (page_list) *page_list = count > 0 ? pages.release() : nullptr;
    if (num_pages) *num_pages = count;
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_DEV_printPage(TanvoroServerHandle *server_handle, int32_t device_index,
                                          TanvoroPage page, TanvoroNBTicket *) {
    return print(trpc_physical_DEV_printPage2, trpc_physical_DEV_printPage, server_handle, device_index, page);
}

TanvoroResult trpc_blocking_DEV_printAlignmentPage(TanvoroServerHandle *server_handle, int32_t device_index,
                                                   const char *tray_name, int32_t duplex, const char *pageSize,
                                                   TanvoroNBTicket *) {
    return print(trpc_physical_DEV_printAlignmentPage2, trpc_physical_DEV_printAlignmentPage, server_handle,
                 device_index, tray_name, duplex, pageSize);
}

TanvoroResult trpc_blocking_DEV_printAlignmentConfirmationPage(TanvoroServerHandle *server_handle,
                                                               int32_t device_index, const char *tray_name,
                                                               int32_t duplex, const char *pageSize,
                                                               TanvoroNBTicket *) {
    return print(trpc_physical_DEV_printAlignmentConfirmationPage2,
                 trpc_physical_DEV_printAlignmentConfirmationPage, server_handle, device_index, tray_name, duplex,
                 pageSize);
}

// ---- Alignment

TanvoroResult trpc_blocking_DEV_setFineAlignment(TanvoroServerHandle *server_handle, int32_t device_index,
                                                 int32_t tray_num, float valA, float valB, float valC,
                                                 const char *pageSize, TanvoroNBTicket *) {
    return align(trpc_physical_DEV_setFineAlignment, trpc_blocking_DEV_setAlignmentValuesWithPageSize,
                 server_handle, device_index, tray_num, pageSize, valA, valB, valC);
}

TanvoroResult trpc_blocking_DEV_setDuplexFineAlignment(TanvoroServerHandle *server_handle, int32_t device_index,
                                                       int32_t tray_num, float valA, float valB, float valC,
                                                       float duplex_valA, float duplex_valB, float duplex_valC,
                                                       const char *pageSize, TanvoroNBTicket *) {
    return align(trpc_physical_DEV_setDuplexFineAlignment, trpc_blocking_DEV_setDuplexAlignmentValuesWithPageSize,
                 server_handle, device_index, tray_num, pageSize, valA, valB, valC, duplex_valA, duplex_valB,
                 duplex_valC);
}

TanvoroResult trpc_blocking_DEV_getFineAlignTrayInfo(TanvoroServerHandle *server_handle, int32_t device_index,
                                                     TanvoroFineAlignTrayInfo ***tray_info, int32_t *num_trays,
                                                     TanvoroNBTicket *) {
    int32_t count = 0;
    RecordList<TanvoroFineAlignTrayInfo> trays(count);
    const TanvoroResult result = newer_or_older(
        [&] {
            return trpc_physical_DEV_getFineAlignTrayInfo(server_handle, device_index, &trays.records, &count,
                                                          nullptr);
        },
        [&] { return get_refined_trays(server_handle, device_index, trays.records, count); });
    if (result != TANVORO_RESULT_OK) return result;
    hand_out(trays.records, tray_info);
    if (num_trays) *num_trays = count;
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
