// The attributes of a job, completed with the defaults of a scope.
#include "api/shared/inner_call.h"
#include "api/shared/inner_session.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "bodies/jobm.h"
#include "platform/attribute_list.h"
#include "platform/trace.h"

#include <string>

namespace tanvoro {

namespace {

using Defaults = std::vector<std::pair<std::string, std::string>>;

/// The defaults of a scope's keys that the attributes lack. What cannot be read is left out.
Defaults missing_defaults(TanvoroServerHandle *server, const TanvoroAttributes *attributes, const char *scope) {
    Defaults defaults;
    AttributeSession session(server);
    if (!fetched(session.result())) return defaults;
    int32_t count = 0;
    TextList keys(count), scopes(count);
    Returned<TanvoroAttributeType> types;
    TanvoroResult result =
        ATTR_getAttributeKeys(session.get(), 0, scope, &keys.texts, &scopes.texts, &types.value, &count, nullptr);
    if (!fetched(result)) {
        tanvoro_trace("ATTR_getAttributeKeys returns error %d\n", result);
        return defaults;
    }
    int32_t device = 0;
    read_number(find_value(attributes, "device index"), device);
    for (int32_t i = 0; i < count; i++) {
        if (!keys[i] || has_key(attributes, keys[i])) continue;
        Returned<char> value;
        result = ATTR_getDefault(session.get(), device, keys[i], &value.value, nullptr);
        if (!fetched(result)) tanvoro_trace("ATTR_getDefault return error %d\n", result);
        if (value.value) defaults.emplace_back(keys[i], value.value);
    }
    return defaults;
}

} // namespace

TanvoroResult trpc_blocking_JOBM_getJobAttributesEx(TanvoroSessionHandle *session, const char *job_id,
                                                    const char *scope, TanvoroAttributes **attributes,
                                                    TanvoroNBTicket *nbticket) {
    if (!job_id) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    Returned<TanvoroAttributes> own;
    const TanvoroResult result = run_inner_call(nbticket, {}, [&](TanvoroNBTicket *ticket) {
        return JOBM_getJobAttributes(session, job_id, &own.value, ticket);
    });
    if (result != TANVORO_RESULT_OK) return result;
    if (own.value && scope)
        for (const auto &[key, value] : missing_defaults(session->server_handle, own.value, scope))
            trpc_blocking_tanvoro_update_attribute(own.value, key.c_str(), value.c_str(), false);
    if (attributes) *attributes = own.release();
    return TANVORO_RESULT_OK;
}

} // namespace tanvoro
