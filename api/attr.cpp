// Attributes: what the library does itself. It reads and writes on/off defaults as booleans, resolves the defaults
// of range keys, and follows the server's events.
#include "bodies/attr.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/text.h"
#include "platform/attribute_list.h"
#include "platform/trace.h"

namespace tanvoro {

namespace {

// ---- On/off defaults

/// The two words of an on/off key. Each key has its own pair, which a change of its default keeps to.
struct BinaryWords {
    const char *on;
    const char *off;
};

constexpr BinaryWords binary_default_words[] = {
    {"1", "0"},        {"yes", "no"},     {"YES", "NO"},     {"Yes", "No"},
    {"true", "false"}, {"TRUE", "FALSE"}, {"True", "False"},
};

/// The pair that the text belongs to, NULL for any other text.
const BinaryWords *find_words(const char *text) noexcept {
    for (const BinaryWords &words : binary_default_words)
        if (equal(text, words.on) || equal(text, words.off)) return &words;
    return nullptr;
}

// ---- Defaults of range keys

constexpr char any_value[] = "*"; // the default of a key that takes every value of a range

/// The default that a range key names beside its value "*"; NULL when there is none.
const char *concrete_default(const TanvoroKey *key) noexcept {
    if (!key || !key->values) return nullptr;
    for (int32_t i = 0; i < key->num_values; i++)
        if (key->values[i] && equal(key->values[i]->value, any_value))
            return find_value(key->values[i]->attrs, "default");
    return nullptr;
}

// ---- Events

/// The texts come in the order first, third, second.
bool read_attribute_event(TanvoroAttrEvent &event, const TanvoroConMessage &message) {
    MessageTexts texts(message);
    event.event_type = message.arg2;
    for (char **text : {&event.str_1, &event.str_3, &event.str_2}) *text = copy_text(texts.next());
    return true;
}

/// An empty text means that there is none.
bool read_scope_event(TanvoroScopeEvent &event, const TanvoroConMessage &message) {
    MessageTexts texts(message);
    event.event_type = message.arg2;
    event.int_1 = message.arg3;
    for (char **field : {&event.str_1, &event.str_2, &event.str_3, &event.str_4})
        if (const char *text = texts.next(); *text) *field = copy_text(text);
    return true;
}

void complain_of_attributes() {
    tanvoro_print_error("trpc_blocking_ATTR_getEvents: nb_block_until_canceled failed\n");
}
void complain_of_scopes() {
    tanvoro_print_error("trpc_blocking_ATTR_getScopeEvents: nb_block_until_canceled failed\n");
}

TanvoroResult follow_attributes(TanvoroServerHandle *server, TanvoroNBTicket *ticket,
                                const EventCallback<TanvoroAttrEvent> &callback) {
    return follow_events<TanvoroAttrEvent>(server, ticket, callback,
                                           {.codes = {message_attribute},
                                            .read = read_attribute_event,
                                            .reports_ready = true,
                                            .complain = complain_of_attributes});
}

} // namespace

TanvoroResult trpc_blocking_ATTR_getBinaryDefaults(TanvoroSessionHandle *handle, int32_t device_index,
                                                   TANVORO_TEXTS keys, uint8_t **values, int32_t num_keys,
                                                   int32_t *num_values, TanvoroNBTicket *) {
    if (num_values) *num_values = 0;
    if (num_keys < 1) return TANVORO_RESULT_BAD_PARAM;
    if (!keys) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;

    int32_t count = 0;
    TextList defaults(count);
    const TanvoroResult result =
        ATTR_getMultipleDefaults(handle, device_index, keys, &defaults.texts, num_keys, &count, nullptr);
    if (result != TANVORO_RESULT_OK) return result;

    BlockOwner<uint8_t> states(static_cast<uint8_t *>(tanvoro_core_malloc(static_cast<size_t>(num_keys))));
    if (!states) return TANVORO_RESULT_OUT_OF_MEMORY;
    for (int32_t i = 0; i < num_keys; i++) {
        const BinaryWords *words = find_words(defaults[i]);
        if (!words) return TANVORO_RESULT_VALUE_NOT_FOUND;
        states.get()[i] = equal(defaults[i], words->on);
    }
    if (values) *values = states.release();
    if (num_values) *num_values = num_keys;
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_ATTR_setBinaryDefaults(TanvoroSessionHandle *handle, int32_t device_index,
                                                   TANVORO_TEXTS keys, const uint8_t *values, int32_t num_keys,
                                                   TanvoroNBTicket *) {
    if (num_keys < 1) return TANVORO_RESULT_BAD_PARAM;
    if (!keys || !values) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;

    int32_t count = 0;
    TextList defaults(count);
    const TanvoroResult result =
        ATTR_getMultipleDefaults(handle, device_index, keys, &defaults.texts, num_keys, &count, nullptr);
    if (result != TANVORO_RESULT_OK) return result;

    std::vector<char *> words(static_cast<size_t>(num_keys));
    for (int32_t i = 0; i < num_keys; i++) {
        const BinaryWords *pair = find_words(defaults[i]);
        if (!pair) return TANVORO_RESULT_VALUE_NOT_FOUND;
        words[i] = const_cast<char *>(values[i] ? pair->on : pair->off);
    }
    std::vector<uint8_t> locked(words.size());
    std::vector<TanvoroAttributes *> nested(words.size());
    TanvoroAttributes changes{const_cast<char **>(keys), words.data(), locked.data(), nested.data(), num_keys};
    return ATTR_setMultipleDefaults(handle, device_index, &changes, nullptr);
}

TanvoroResult trpc_blocking_ATTR_getKeyDefault(TanvoroSessionHandle *handle, int32_t device_index, const char *key,
                                               char **value, TanvoroNBTicket *) {
    if (!key) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    Returned<char> answer, concrete;
    const TanvoroResult result = trpc_blocking_ATTR_getDefault(handle, device_index, key, &answer.value, nullptr);
    if (result != TANVORO_RESULT_OK) return result;

    if (equal(answer.value, any_value)) {
        Returned<TanvoroKey> description;
        Returned<char> scopes;
        const TanvoroResult found = trpc_blocking_ATTR_getAttributeKey(handle, device_index, key,
                                                                       &description.value, &scopes.value, nullptr);
        const bool range = fetched(found) && scopes.value && std::strstr(scopes.value, "qvzrange");
        if (range) concrete.value = copy_text(concrete_default(description.value));
    }
    if (value) *value = concrete.value ? concrete.release() : answer.release();
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_ATTR_getEvents(TanvoroServerHandle *server_handle,
                                           void(MSWSTDCALL *callback)(TanvoroAttrEvent *),
                                           TanvoroNBTicket *nbticket) {
    return follow_attributes(server_handle, nbticket, callback);
}

TanvoroResult trpc_blocking_ATTR_getEventsEx(TanvoroServerHandle *server_handle,
                                             void(MSWSTDCALL *callback)(TanvoroAttrEvent *, void *),
                                             void *local_state, TanvoroNBTicket *nbticket) {
    return follow_attributes(server_handle, nbticket, {callback, local_state});
}

TanvoroResult trpc_blocking_ATTR_getScopeEvents(TanvoroServerHandle *server_handle,
                                                void(MSWSTDCALL *callback)(TanvoroScopeEvent *, void *),
                                                void *local_state, TanvoroNBTicket *nbticket) {
    return follow_events<TanvoroScopeEvent>(server_handle, nbticket, {callback, local_state},
                                            {.codes = {message_scope},
                                             .read = read_scope_event,
                                             .reports_ready = true,
                                             .complain = complain_of_scopes});
}

} // namespace tanvoro
