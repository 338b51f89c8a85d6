// Finding servers whose names nobody knows: what programs call.
#include "bodies/discov.h"
#include "api/discov/addresses.h"
#include "api/discov/search.h"
#include "api/shared/traced_attributes.h"
#include "platform/thread.h"
#include "platform/trace.h"

namespace tanvoro {

namespace {

constexpr int32_t usual_rate = 5000; // packets in a second

const char *first_device(const TanvoroDiscoveredKyrelEx &server) noexcept {
    return server.num_devices > 0 && server.device_names ? server.device_names[0] : nullptr;
}

} // namespace

TanvoroResult trpc_blocking_DISCOV_getKyrelList(int32_t timeout_seconds, int32_t packets_per_second,
                                                const char *ip_lo, const char *ip_hi, TanvoroAttributes *,
                                                void(MSWSTDCALL *callback)(TanvoroDiscoveredKyrelEx *, void *),
                                                void *local_state, TanvoroDiscoveredKyrelEx ***kyrels,
                                                int32_t *num_kyrels, TanvoroNBTicket *nbticket) {
    if (kyrels) *kyrels = nullptr;
    if (kyrels && num_kyrels) *num_kyrels = 0;
    Search search = {.seconds = timeout_seconds,
                     .packets_per_second = packets_per_second == -1 ? usual_rate : packets_per_second,
                     .low = ip_lo,
                     .high = ip_hi,
                     .ticket = nbticket};
    if (callback)
        search.report = [&](TanvoroDiscoveredKyrelEx &server) {
            run_program([&] { callback(&server, local_state); });
        };
    std::vector<ServerRecord> servers;
    const TanvoroResult result = run(search, servers);
    if (!kyrels || !num_kyrels || servers.empty()) return result; // nobody could free a list of unknown length
    *kyrels = new_array<TanvoroDiscoveredKyrelEx *>(servers.size());
    *num_kyrels = static_cast<int32_t>(servers.size());
    for (size_t i = 0; i < servers.size(); ++i) (*kyrels)[i] = servers[i].release();
    return result;
}

TanvoroResult trpc_blocking_DISCOV_getKyrelListEx(int32_t timeout_seconds, TanvoroDiscoveredKyrel ***kyrels,
                                                  int32_t *num_kyrels, const char *ip_lo, const char *ip_hi,
                                                  TanvoroNBTicket *nbticket) {
    if (num_kyrels) *num_kyrels = 0;
    std::vector<ServerRecord> servers;
    const TanvoroResult result = run({.seconds = timeout_seconds,
                                      .packets_per_second = usual_rate,
                                      .low = ip_lo,
                                      .high = ip_hi,
                                      .ticket = nbticket},
                                     servers);
    if (result != TANVORO_RESULT_OK || !kyrels || !num_kyrels) return result;
    std::vector<RecordOwner<TanvoroDiscoveredKyrel>> copies;
    for (const ServerRecord &server : servers) {
        TanvoroDiscoveredKyrel texts = {server->address, server->name, const_cast<char *>(first_device(*server))};
        copies.push_back(own_copy(&texts));
    }
    *kyrels = new_array<TanvoroDiscoveredKyrel *>(std::max<size_t>(copies.size(), 1));
    *num_kyrels = static_cast<int32_t>(copies.size());
    for (size_t i = 0; i < copies.size(); ++i) (*kyrels)[i] = copies[i].release();
    return result;
}

TanvoroResult
trpc_blocking_DISCOV_getKyrelListExCallback(int32_t timeout_seconds, const char *ip_lo, const char *ip_hi,
                                            void(MSWSTDCALL *callback)(TanvoroDiscoveredKyrel *, void *),
                                            void *local_state, TanvoroNBTicket *) {
    Search search = {.seconds = timeout_seconds, .packets_per_second = usual_rate, .low = ip_lo, .high = ip_hi};
    if (callback)
        search.report = [&](const TanvoroDiscoveredKyrelEx &server) {
            TanvoroDiscoveredKyrel texts = {server.address, server.name, const_cast<char *>(first_device(server))};
            run_program([&] { callback(&texts, local_state); });
        };
    std::vector<ServerRecord> servers;
    return run(search, servers);
}

TanvoroResult trpc_blocking_DISCOV_isHostLocal(const char *host, int32_t *flag, TanvoroNBTicket *) {
    if (!host) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    tanvoro_core_append_to_dumpfile("-", std::string(host) + '\n'); // to standard output
    if (flag) *flag = is_local_host(host);
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_DISCOV_freeDiscoveredKyrelEx(TanvoroDiscoveredKyrelEx *kyrel, TanvoroNBTicket *) {
    return free_with_attributes(kyrel);
}

TanvoroResult trpc_blocking_DISCOV_freeDiscoveredKyrelExList(TanvoroDiscoveredKyrelEx **kyrels, int32_t num_kyrels,
                                                             TanvoroNBTicket *) {
    for (int32_t i = 0; kyrels && i < num_kyrels; ++i) free_with_attributes(kyrels[i]);
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
