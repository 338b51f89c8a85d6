#include "api/init/server_check.h"

#include "api/shared/features.h"
#include "bodies/dl.h"
#include "platform/trace.h"
#include "tables/dev.h"
#include "tables/server.h"
#include <tanvoro/acct.h>
#include <tanvoro/font.h>
#include <tanvoro/init.h>
#include <tanvoro/jobm.h>

namespace tanvoro {

namespace {

/// Stands in every text of the print-data session that is opened only to see whether the server knows the call. No
/// server is expected to accept it.
constexpr char probe_text[] = "justlook";

bool missing(TanvoroResult result, const char *function) noexcept {
    if (result != TANVORO_RESULT_FUNCTION_NOT_AVAILABLE && result != TANVORO_RESULT_FUNCTION_NOT_COMPATIBLE)
        return false;
    tanvoro_trace("FULLTRPC: %s missing\n", function);
    return true;
}

bool is_ready(TanvoroServerHandle &server) {
    const TanvoroResult result = INIT_serverIsReady(&server, nullptr);
    if (result == TANVORO_RESULT_BUSY) tanvoro_trace("FULLTRPC: server is not finished starting yet.\n");
    return result == TANVORO_RESULT_OK;
}

/// Whether the server has the families with sessions. One that refuses the user has them too.
bool opens_sessions(TanvoroServerHandle &server) {
    using Open = decltype(&JOBM_openSession);
    using Close = decltype(&JOBM_closeSession);
    const struct {
        const char *name;
        Open open;
        Close close;
    } families[] = {
        {"JOBM_openSession", JOBM_openSession, JOBM_closeSession},
        {"ACCT_openSession", ACCT_openSession, ACCT_closeSession},
        {"FONT_openSession", FONT_openSession, FONT_closeSession},
    };
    TanvoroSessionHandle session{};
    for (const auto &family : families) {
        const TanvoroResult result = family.open(&server, &session, nullptr);
        if (missing(result, family.name)) return false;
        if (result == TANVORO_RESULT_OK) family.close(&session, nullptr);
    }
    const TanvoroResult result = trpc_blocking_physical_DL_openSession(&server, "hold", probe_text, probe_text,
                                                                       probe_text, probe_text, &session, nullptr);
    if (missing(result, "DL_openSession")) return false;
    if (result == TANVORO_RESULT_OK) DL_cancel(&session, nullptr);
    return true;
}

bool has_server_info(TanvoroServerHandle &server) {
    Returned<TanvoroServerInfo> info;
    const TanvoroResult result = SERVER_getInfo(&server, &info.value, nullptr);
    if (result != TANVORO_RESULT_OK) tanvoro_trace("FULLTRPC: SERVER_getInfo missing\n");
    return result == TANVORO_RESULT_OK;
}

/// A server with this as its first device does not count as a full one.
bool is_excluded(const TanvoroDeviceInfo *device) noexcept {
    return device && device->str_1 && device->str_2 && std::string_view(device->str_1).starts_with("clci") &&
           std::string_view(device->str_2) == "2000";
}

bool has_device(TanvoroServerHandle &server) {
    Returned<TanvoroDeviceInfo> info;
    const TanvoroResult result = DEV_getInfo(&server, 0, &info.value, nullptr);
    if (result != TANVORO_RESULT_OK) tanvoro_trace("FULLTRPC: DEV_getInfo missing\n");
    return result == TANVORO_RESULT_OK && !is_excluded(info.value);
}

bool is_full_server(TanvoroServerHandle &server) {
    return server.protocol_version >= 11 && is_ready(server) && opens_sessions(server) && has_server_info(server) &&
           has_device(server);
}

} // namespace

bool check_server(TanvoroServerHandle &server, Expected expected, ServerTraits &traits) {
    const bool full = expected != Expected::AnyServer;
    if (full && !is_full_server(server)) return false;
    FeatureList features;
    const TanvoroResult result = features.read(&server);
    if (result != TANVORO_RESULT_OK) {
        tanvoro_trace("%s: FEAT_getFeatureList returns error %d\n", full ? "FULLTRPC" : "INIT (ACCF)", result);
        return !full && result == TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    }
    traits.custom_impose = full && features.has("CustomImpose");
    traits.rip_and_hold_generates_new_job = features["rip and hold generates new job"] != "no";
    return expected != Expected::ZolkCodebase || features["ZOLK_CODEBASE"] == "yes";
}

} // namespace tanvoro
