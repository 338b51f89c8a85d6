// Users and access: what the library does itself. It makes the auth ids by which a server knows its users, reads
// them back, rates passwords, counts users and classes, and follows their changes.
#include "bodies/auth.h"
#include "api/shared/answers.h"
#include "api/shared/memory.h"
#include "api/shared/newer_call.h"
#include "api/shared/subscription.h"
#include "api/shared/traced_attributes.h"
#include "platform/attribute_list.h"
#include "tables/auth.h"

#include <bit>
#include <string>
#include <string_view>

namespace tanvoro {

namespace {

// ---- Auth ids
//
// An auth id is a name, or a directory domain and a name with "/:" between them. In both, every "/" is doubled.

constexpr size_t auth_id_max = 1023;

void append_doubled(std::string &id, const char *text) {
    for (; *text; text++) id.append(*text == '/' ? 2 : 1, *text);
}

/// Leaves *auth_id NULL when there is no name, or when the id would be too long for a server.
TanvoroResult make_auth_id(const char *domain, const char *name, char **auth_id) {
    if (auth_id) *auth_id = nullptr;
    if (!name || !*name) return TANVORO_RESULT_BAD_PARAM;
    std::string id;
    if (domain && *domain) {
        append_doubled(id, domain);
        id += "/:";
    }
    append_doubled(id, name);
    if (id.size() > auth_id_max) return TANVORO_RESULT_BAD_PARAM;
    if (auth_id) *auth_id = copy_text(id.c_str());
    return TANVORO_RESULT_OK;
}

/// An id without a domain is all name; one without a name has its domain read as the name. A text that is too long
/// for an id gives neither.
TanvoroResult split_auth_id(const char *auth_id, char **domain, char **name) {
    if (domain) *domain = nullptr;
    if (name) *name = nullptr;
    if (!auth_id || std::strlen(auth_id) > auth_id_max) return TANVORO_RESULT_BAD_PARAM;
    std::string first, second;
    std::string *part = &first;
    for (std::string_view rest = auth_id; !rest.empty();) {
        const bool pair = rest.starts_with("//");
        if (part == &first && rest.starts_with("/:")) {
            part = &second;
            rest.remove_prefix(2);
        } else {
            *part += rest.front();
            rest.remove_prefix(pair ? 2 : 1);
        }
    }
    if (first.empty()) return TANVORO_RESULT_OK;
    BlockOwner<char> found(domain && !second.empty() ? copy_text(first.c_str()) : nullptr);
    if (name) *name = copy_text(second.empty() ? first.c_str() : second.c_str());
    if (domain) *domain = found.release();
    return TANVORO_RESULT_OK;
}

/// A directory domain as the server names it. A server that does not know it leaves it as it is. Without an answer
/// nobody guesses: the id could be that of somebody else.
class ServerDomain {
public:
    ServerDomain(TanvoroServerHandle *server, const char *domain) : given_(domain) {
        if (domain) result_ = AUTH_resolveLdapDomain(server, domain, &answer_.value, nullptr);
    }
    TanvoroResult result() const noexcept { return is_unanswered(result_) ? result_ : TANVORO_RESULT_OK; }
    const char *get() const noexcept { return answer_.value ? answer_.value : given_; }

private:
    const char *given_;
    Returned<char> answer_;
    TanvoroResult result_ = TANVORO_RESULT_OK;
};

/// Whether the attributes say that the account is one of a directory. The last entry of the key counts.
bool is_directory_account(const TanvoroAttributes *attributes) noexcept {
    if (!attributes || !attributes->keys) return false;
    const char *type = nullptr;
    for (int32_t i = 0; i < attributes->num_attributes; i++)
        if (attributes->keys[i] && std::strcmp(attributes->keys[i], "AuthenticationType") == 0)
            type = attributes->values ? attributes->values[i] : nullptr;
    return type && std::strcmp(type, "ldap") == 0;
}

// ---- Passwords

constexpr size_t password_min = 8, password_max = 15; // characters
constexpr int character_max = 6;                      // bytes

/// The first byte of a character tells how many it has; the last one of a text can be cut off.
std::string_view first_character(std::string_view text) noexcept {
    const auto lead = static_cast<uint8_t>(text.front());
    const int length = lead < 0x80 ? 1 : std::min(std::countl_one<uint8_t>(lead | 0x40), character_max);
    return text.substr(0, static_cast<size_t>(length));
}

TanvoroResult rate_password(std::string_view password) noexcept {
    size_t characters = 0;
    bool repetitive = true;
    for (std::string_view rest = password; !rest.empty() && characters <= password_max; characters++) {
        const std::string_view character = first_character(rest);
        repetitive = repetitive && character == first_character(password);
        rest.remove_prefix(character.size());
    }
    if (characters < password_min || characters > password_max) return TANVORO_RESULT_AUTH_PWD_LIMIT_FAIL;
    return repetitive ? TANVORO_RESULT_AUTH_PWD_REPETITIVE_FAIL : TANVORO_RESULT_OK;
}

// ---- Events

/// Texts that are keys and values by turns. The first value names the item; the other pairs are its attributes, the
/// last one first.
void read_pairs(MessageTexts texts, TanvoroAuthEvent &event) {
    std::vector<std::pair<const char *, const char *>> pairs;
    while (texts.has_whole()) {
        const char *key = texts.next();
        if (texts.has_whole()) pairs.emplace_back(key, texts.next());
    }
    if (pairs.empty()) return;
    AttributeList attributes;
    for (size_t i = pairs.size() - 1; i > 0; i--) attributes.add(pairs[i].first, pairs[i].second);
    TanvoroAttributes *list = attributes.get();
    list->subattributes = nullptr;
    event.attributes = own_copy(list).release();
    event.item_name = copy_text(pairs.front().second);
}

TanvoroResult follow_items(TanvoroSessionHandle *session, TanvoroNBTicket *ticket,
                           const EventCallback<TanvoroAuthEvent> &program) {
    const auto read = [&](TanvoroAuthEvent &event, const TanvoroConMessage &message) {
        event.event_type = message.arg2;
        event.auth_type = message.arg3;
        const MessageTexts texts(message);
        switch (event.event_type) {
        case TANVORO_AUTH_EVENT_TYPE_NEW:
        case TANVORO_AUTH_EVENT_TYPE_CHANGED:
            event.item_name = copy_text(texts.rest());
            // The event comes also when the attributes cannot be read.
            fetched(AUTH_getAttributes(session, event.item_name, event.auth_type, &event.attributes, nullptr));
            return true;
        case TANVORO_AUTH_EVENT_TYPE_DELETED: event.item_name = copy_text(texts.rest()); return true;
        case TANVORO_AUTH_EVENT_TYPE_ITEM_ADDED:
        case TANVORO_AUTH_EVENT_TYPE_ITEM_REMOVED: read_pairs(texts, event); return true;
        default: return false;
        }
    };
    return follow_events<TanvoroAuthEvent>(
        session->server_handle, ticket, program,
        {.codes = {message_access}, .read = read, .release = release_attributes<TanvoroAuthEvent>});
}

} // namespace

TanvoroResult trpc_blocking_AUTH_getAuthID(const char *id, const char *domain, TanvoroAuthType type,
                                           TanvoroAttributes *attr, char **auth_id, TanvoroAuthType *auth_type,
                                           TanvoroNBTicket *) {
    if (!id || !*id || !auth_id) return TANVORO_RESULT_BAD_PARAM;
    *auth_id = nullptr;
    const bool directory = type == TANVORO_AUTH_TYPE_LDAP || is_directory_account(attr);
    if (auth_type) *auth_type = directory || (domain && *domain) ? TANVORO_AUTH_TYPE_LDAP : type;
    if (!directory && type != TANVORO_AUTH_TYPE_USER && type != TANVORO_AUTH_TYPE_GROUP)
        return TANVORO_RESULT_BAD_PARAM;
    return make_auth_id(domain, id, auth_id);
}

TanvoroResult trpc_blocking_AUTH_getAuthIDEx(TanvoroServerHandle *server_handle, const char *id, const char *domain,
                                             TanvoroAuthType type, TanvoroAttributes *attr, char **auth_id,
                                             TanvoroAuthType *auth_type, TanvoroNBTicket *nbticket) {
    if (auth_id) *auth_id = nullptr;
    const ServerDomain server_domain(server_handle, domain);
    if (server_domain.result() != TANVORO_RESULT_OK) return server_domain.result();
    return trpc_blocking_AUTH_getAuthID(id, server_domain.get(), type, attr, auth_id, auth_type, nbticket);
}

TanvoroResult trpc_blocking_AUTH_getAuthIDAndType(TanvoroServerHandle *, const char *id, const char *domain,
                                                  TanvoroAuthType type, TanvoroAttributes *attr, char **auth_id,
                                                  TanvoroAuthType *auth_type, TanvoroNBTicket *nbticket) {
    return trpc_blocking_AUTH_getAuthID(id, domain, type, attr, auth_id, auth_type, nbticket);
}

TanvoroResult trpc_blocking_AUTH_setLdapName(TanvoroServerHandle *server_handle, const char *ldap_name,
                                             const char *ldap_domain, char **name, TanvoroNBTicket *) {
    if (name) *name = nullptr;
    const ServerDomain server_domain(server_handle, ldap_domain);
    if (server_domain.result() != TANVORO_RESULT_OK) return server_domain.result();
    return make_auth_id(server_domain.get(), ldap_name, name);
}

void trpc_blocking_AUTH_setLdapNameEx(const char *name, const char *domain, char **auth_id) {
    make_auth_id(domain, name, auth_id);
}

TanvoroResult trpc_blocking_AUTH_setLdapNames(TanvoroServerHandle *, TANVORO_TEXTS ldap_names,
                                              TANVORO_TEXTS ldap_domains, char ***names, int32_t *num_names,
                                              TanvoroNBTicket *) {
    if (!ldap_names || !ldap_domains || !names || !num_names || *num_names < 1) return TANVORO_RESULT_BAD_PARAM;
    *names = new_array<char *>(*num_names);
    TanvoroResult result = TANVORO_RESULT_OK;
    for (int32_t i = 0; i < *num_names && result == TANVORO_RESULT_OK; i++)
        result = make_auth_id(ldap_domains[i], ldap_names[i], &(*names)[i]);
    return result;
}

TanvoroResult trpc_blocking_AUTH_getLdapName(TanvoroServerHandle *, const char *name, char **ldap_name,
                                             char **ldap_domain, TanvoroNBTicket *) {
    return split_auth_id(name, ldap_domain, ldap_name);
}

void trpc_blocking_AUTH_getLdapNameEx(const char *auth_id, char **name, char **domain) {
    split_auth_id(auth_id, domain, name);
}

TanvoroResult trpc_blocking_AUTH_getLdapNames(TanvoroServerHandle *, TANVORO_TEXTS names, char ***ldap_names,
                                              char ***ldap_domains, int32_t *num_names, TanvoroNBTicket *) {
    if (!names || !ldap_names || !ldap_domains || !num_names || *num_names < 1) return TANVORO_RESULT_BAD_PARAM;
    *ldap_domains = new_array<char *>(*num_names);
    *ldap_names = new_array<char *>(*num_names);
    TanvoroResult result = TANVORO_RESULT_OK;
    for (int32_t i = 0; i < *num_names; i++)
        result = split_auth_id(names[i], &(*ldap_domains)[i], &(*ldap_names)[i]);
    return result;
}

TanvoroResult trpc_blocking_AUTH_getNumUsers(TanvoroSessionHandle *handle, int32_t *num_users, TanvoroNBTicket *) {
    return store_count(trpc_physical_AUTH_getNumUsers(handle, nullptr), num_users);
}

TanvoroResult trpc_blocking_AUTH_getNumClasses(TanvoroServerHandle *server_handle, int32_t *num_classes,
                                               TanvoroNBTicket *) {
    return store_count(trpc_physical_AUTH_getNumClasses(server_handle, nullptr), num_classes);
}

TanvoroResult trpc_blocking_AUTH_analyzePassword(const char *password) {
    if (!password) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    // The rules work on a copy in a block as programs have them, which the call trace shows. It holds all that they
    // look at and is as large for every password, so its size gives none away.
    constexpr int32_t size = (password_max + 1) * character_max;
    auto *copy = static_cast<char *>(tanvoro_malloc(size));
    if (!copy) return TANVORO_RESULT_OUT_OF_MEMORY;
    const size_t length = strnlen(password, size);
    std::memcpy(copy, password, length);
    const TanvoroResult result = rate_password({copy, length});
    explicit_bzero(copy, length);
    tanvoro_free(copy);
    return result;
}

TanvoroResult trpc_blocking_AUTH_analyzePasswordEx(TanvoroServerHandle *server_handle, const char *password,
                                                   TanvoroNBTicket *) {
    return newer_or_older([&] { return trpc_physical_AUTH_analyzePasswordEx(server_handle, password, nullptr); },
                          [] { return TANVORO_RESULT_OK; }); // a server without rules takes every password
}

TanvoroResult trpc_blocking_AUTH_getEvents(TanvoroSessionHandle *handle,
                                           void(MSWSTDCALL *callback)(TanvoroAuthEvent *),
                                           TanvoroNBTicket *nbticket) {
    return follow_items(handle, nbticket, callback);
}

TanvoroResult trpc_blocking_AUTH_getEventsEx(TanvoroSessionHandle *handle,
                                             void(MSWSTDCALL *callback)(TanvoroAuthEvent *, void *),
                                             void *local_state, TanvoroNBTicket *nbticket) {
    return follow_items(handle, nbticket, {callback, local_state});
}

} // namespace tanvoro
