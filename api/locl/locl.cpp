// Localized strings: the sessions in which a server translates, and the look-ups, which ask the server only for
// what is not in the cache.
#include "bodies/locl.h"
#include "api/locl/string_cache.h"
#include "api/shared/answers.h"
#include "api/shared/newer_call.h"
#include "call/function.h"
#include "platform/thread.h"
#include "platform/ticket.h"

#include <utility>

namespace tanvoro {

namespace {

StringCache &cache() {
    return process_wide<StringCache>();
}

/// Copies a string out of the cache. False when the server has to be asked.
bool find_cached(const TanvoroSessionHandle *handle, const char *context, const char *key, char **value) {
    if (!value) return false;
    *value = nullptr;
    outputs_are_set();
    const StringCache::Table table = key ? cache().find(handle) : nullptr;
    const char *text = table ? table->find(context, key) : nullptr;
    *value = copy_text(text);
    return text;
}

TanvoroResult ask_server(TanvoroSessionHandle *handle, const char *context, const char *key, char **value) {
    return newer_or_older(
        [&] { return trpc_physical_LOCL_getStringWithContext(handle, context, key, value, nullptr); },
        [&] { return trpc_blocking_LOCL_getString(handle, key, value, nullptr); });
}

/// The strings that a program asks for in one call, each for itself or each in a context.
struct Wanted {
    TANVORO_TEXTS contexts; // can be NULL, and so can each
    TANVORO_TEXTS keys;
    int32_t count;
};

/// Takes the strings from the table, and from the server those that the table lacks. A string that neither has
/// stays NULL.
TanvoroResult collect(const StringTable &table, TanvoroSessionHandle *handle, const Wanted &wanted, char ***values,
                      const TanvoroNBTicket *nbticket) {
    TextList found(wanted.count);
    found.texts = new_array<char *>(wanted.count);
    for (int32_t i = 0; i < wanted.count; i++) {
        const char *key = wanted.keys[i], *context = wanted.contexts ? wanted.contexts[i] : nullptr;
        if (!key) continue;
        found.texts[i] = copy_text(table.find(context, key));
        if (found.texts[i]) continue;
        if (nb_is_canceled(nbticket)) return TANVORO_RESULT_CANCELED;
        const TanvoroResult result = ask_server(handle, context, key, &found.texts[i]);
        if (is_unanswered(result) || result == TANVORO_RESULT_INVALID_HANDLE) return result;
    }
    *values = std::exchange(found.texts, nullptr);
    return TANVORO_RESULT_OK;
}

/// Looks the strings up in the session's cache; `ask` asks the server for all of them when there is none.
template <class Ask>
TanvoroResult look_up(TanvoroSessionHandle *handle, const Wanted &wanted, char ***values,
                      const TanvoroNBTicket *nbticket, Ask ask) {
    if (!wanted.keys || !values || wanted.count < 1) return ask();
    *values = nullptr;
    const StringCache::Table table = cache().find(handle);
    const TanvoroResult result = table ? collect(*table, handle, wanted, values, nbticket) : ask();
    if (*values) outputs_are_set();
    return result;
}

} // namespace

// ---- Sessions

TanvoroResult trpc_blocking_LOCL_init(TanvoroServerHandle *) {
    cache();
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_LOCL_openSession(TanvoroServerHandle *server_handle, int32_t device_index,
                                             const char *locale, const char *encoding, TanvoroSessionHandle *handle,
                                             TanvoroNBTicket *) {
    if (!handle) return TANVORO_RESULT_INVALID_HANDLE; // nobody could close the session
    const TanvoroResult result =
        trpc_physical_LOCL_openSession(server_handle, device_index, locale, encoding, handle, nullptr);
    if (result == TANVORO_RESULT_OK) cache().forget(handle); // an earlier session may never have been closed
    return result;
}

TanvoroResult trpc_blocking_LOCL_closeSession(TanvoroSessionHandle *handle, TanvoroNBTicket *) {
    const TanvoroResult result = trpc_physical_LOCL_closeSession(handle, nullptr);
    cache().forget(handle);
    return result;
}

TanvoroResult trpc_blocking_LOCL_cacheStrings(TanvoroSessionHandle *handle, TanvoroNBTicket *) {
    return cache().load(handle);
}

// ---- Look-ups

TanvoroResult trpc_blocking_LOCL_getString(TanvoroSessionHandle *handle, const char *key, char **value,
                                           TanvoroNBTicket *) {
    if (find_cached(handle, nullptr, key, value)) return TANVORO_RESULT_OK;
    return trpc_physical_LOCL_getString(handle, key, value, nullptr);
}

TanvoroResult trpc_blocking_LOCL_getStringWithContext(TanvoroSessionHandle *handle, const char *context,
                                                      const char *key, char **value, TanvoroNBTicket *) {
    if (find_cached(handle, context, key, value)) return TANVORO_RESULT_OK;
    return ask_server(handle, context, key, value);
}

TanvoroResult trpc_blocking_LOCL_getStrings(TanvoroSessionHandle *handle, TANVORO_TEXTS keys, char ***values,
                                            int32_t *num_keys, TanvoroNBTicket *nbticket) {
    return look_up(handle, {nullptr, keys, num_keys ? *num_keys : 0}, values, nbticket,
                   [&] { return trpc_physical_LOCL_getStrings(handle, keys, values, num_keys, nullptr); });
}

TanvoroResult trpc_blocking_LOCL_getStringsWithContext(TanvoroSessionHandle *handle, TANVORO_TEXTS contexts,
                                                       TANVORO_TEXTS keys, char ***values, int32_t *num_keys,
                                                       TanvoroNBTicket *nbticket) {
    const Wanted wanted = {contexts, keys, num_keys ? *num_keys : 0};
    const auto with_contexts = [&] {
        return trpc_physical_LOCL_getStringsWithContext(handle, contexts, keys, values, num_keys, nullptr);
    };
    const auto without = [&] {
        if (num_keys) *num_keys = wanted.count; // the refusal may have come with a count of its own
        return trpc_blocking_LOCL_getStrings(handle, keys, values, num_keys, nbticket);
    };
    return look_up(handle, wanted, values, nbticket, [&] { return newer_or_older(with_contexts, without); });
}

} // namespace tanvoro
