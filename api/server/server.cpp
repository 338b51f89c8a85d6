// The server: what the library does itself about its identity, disk, date, name and work. Events, control and
// timezones have files of their own.
#include "bodies/server.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"
#include "api/shared/newer_call.h"
#include "call/function.h"
#include "platform/attribute_list.h"
#include "platform/connection.h"
#include <tanvoro/blocking.h>

#include <array>

namespace tanvoro {

namespace {

// ---- Product identifier

/// Reads the beginning of a text file of the server's.
TanvoroResult read_text(TanvoroSessionHandle *session, const char *name, char **text) {
    std::array<char, 1024> buffer;
    int32_t length = buffer.size() - 1;
    const TanvoroResult result = trpc_blocking_FT_read(session, name, buffer.data(), 0, &length, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    buffer[length] = '\0';
    if (text) *text = copy_text(buffer.data());
    return TANVORO_RESULT_OK;
}

/// Older servers have the product identifier in a file, in one of two places. The call trace shows all requests but
/// the last one, which ends the session.
TanvoroResult read_product_file(TanvoroServerHandle *server, char **product_id) {
    InnerSession<trpc_blocking_FT_openSession, trpc_blocking_FT_closeSession> session(server);
    if (!session) return session.result();
    const TanvoroResult result = read_text(session.get(), "/not-scsi0/product.name", product_id);
    return result == TANVORO_RESULT_OK ? result
                                       : read_text(session.get(), "/not-scsi0/persist/product.name", product_id);
}

// ---- Disk

/// Older servers tell of their disk only among their general information, in units of 1024 bytes.
TanvoroResult read_disk_of_info(TanvoroServerHandle *server, int64_t *disk_free, int64_t *disk_total) {
    constexpr int64_t unit = 1024;
    Returned<TanvoroServerInfo> info;
    const TanvoroResult result = trpc_blocking_SERVER_getInfo(server, &info.value, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    if (!info.value) return TANVORO_RESULT_GENERAL_FAILURE;
    if (disk_free) *disk_free = info.value->disk_free_kb * unit;
    if (disk_total) *disk_total = info.value->disk_total_kb * unit;
    // The call trace shows the release, which a connection that has broken meanwhile refuses.
    if (SERVER_freeInfo(server, info.value, nullptr) == TANVORO_RESULT_OK) info.release();
    return TANVORO_RESULT_OK;
}

// ---- Work

/// Counts the jobs for which the server answers the question with yes, up to a few.
TanvoroResult count_jobs(TanvoroSessionHandle *session, const char *question, int32_t &count) {
    constexpr int32_t most = 4;
    std::array<char[TANVORO_JOB_ID_MAX], most> ids{};
    std::array<char *, most> places;
    std::ranges::copy(ids, places.begin());
    AttributeList selection;
    TanvoroAttributes *wanted = selection.add(question, "yes").get();
    wanted->locked = nullptr;
    count = most;
    RecordList<TanvoroAttributes> attributes(count);
    const TanvoroResult result = JOBM_getJobListWithSelectedAttributes(session, 0, 0, places.data(), wanted,
                                                                       &attributes.records, &count, nullptr);
    // The call trace shows their release.
    for (int32_t i = 0; attributes[i]; i++) freeTanvoroAttributes(std::exchange(attributes.records[i], nullptr));
    return result;
}

// ---- Dates

constexpr int32_t first_year = 1970, last_year = 2069; // of those that two digits can stand for

} // namespace

TanvoroResult trpc_blocking_SERVER_getProductID(TanvoroServerHandle *server_handle, char **product_id,
                                                TanvoroNBTicket *) {
    if (product_id) *product_id = nullptr;
    outputs_are_set();
    return newer_or_older([&] { return trpc_physical_SERVER_getProductID(server_handle, product_id, nullptr); },
                          [&] { return read_product_file(server_handle, product_id); });
}

TanvoroResult trpc_blocking_SERVER_getDiskInfo(TanvoroServerHandle *server_handle, int64_t *disk_free,
                                               int64_t *disk_total, TanvoroNBTicket *) {
    return newer_or_older(
        [&] { return trpc_physical_SERVER_getDiskInfo(server_handle, disk_free, disk_total, nullptr); },
        [&] { return read_disk_of_info(server_handle, disk_free, disk_total); });
}

TanvoroResult trpc_blocking_SERVER_isIdle(TanvoroServerHandle *server_handle, TanvoroNBTicket *) {
    JobSession session(server_handle);
    if (!session) return session.result();
    bool busy = false;
    for (const char *question : {"is spooling?", "is ripping?", "is printing?"}) {
        int32_t count = 0;
        const TanvoroResult result = count_jobs(session.get(), question, count);
        if (result != TANVORO_RESULT_OK) return result;
        busy = busy || count > 0;
    }
    const TanvoroResult closed = session.close();
    return closed == TANVORO_RESULT_OK && busy ? TANVORO_RESULT_BUSY : closed;
}

TanvoroResult trpc_blocking_SERVER_checkSleepState(TanvoroServerHandle *server_handle, uint8_t *isAsleep) {
    if (isAsleep) *isAsleep = check_monitor_host_status(read_shared(server_handle->uid)) != 0;
    return TANVORO_RESULT_OK;
}

/// The server keeps its name for itself, for file sharing and for the name service.
TanvoroResult trpc_blocking_SERVER_setServerName(TanvoroServerHandle *server_handle, const char *new_name,
                                                 TanvoroNBTicket *) {
    AttributeList names;
    for (const char *key : {"RM4_SERVER", "smb_server_name", "dnsresolver_dns_hostname"}) names.add(key, new_name);
    AttributeSession session(server_handle);
    if (!session) return session.result();
    const TanvoroResult result = ATTR_setMultipleDefaults(session.get(), 0, names.get(), nullptr);
    return result == TANVORO_RESULT_OK ? session.close() : result;
}

TanvoroResult trpc_blocking_SERVER_getSystemDate_4DY(TanvoroServerHandle *server_handle, int32_t *month,
                                                     int32_t *day, int32_t *year, TanvoroNBTicket *nbticket) {
    int32_t two_digits = 0;
    const TanvoroResult result =
        trpc_blocking_SERVER_getSystemDate(server_handle, month, day, &two_digits, nbticket);
    if (result != TANVORO_RESULT_OK) return result;
    if (two_digits > INT32_MAX - first_year) return TANVORO_RESULT_PROTOCOL_ERROR;
    if (year) *year = two_digits + (two_digits >= first_year % 100 ? 1900 : 2000);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_SERVER_setSystemDate_4DY(TanvoroServerHandle *server_handle, int32_t month, int32_t day,
                                                     int32_t year, TanvoroNBTicket *nbticket) {
    if (year < first_year || year > last_year) return TANVORO_RESULT_BAD_PARAM;
    return trpc_blocking_SERVER_setSystemDate(server_handle, month, day, year % 100, nbticket);
}

} // namespace tanvoro
