// Users and access: what the library does itself. It makes the auth ids by which a server knows its users, reads
// them back, and counts users and classes.
#include "bodies/auth.h"
#include "api/shared/memory.h"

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

/// An id without a domain is all name; one without a name has its domain read as the name.
TanvoroResult split_auth_id(const char *auth_id, char **domain, char **name) {
    if (domain) *domain = nullptr;
    if (name) *name = nullptr;
    if (!auth_id) return TANVORO_RESULT_BAD_PARAM;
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
    if (domain && !second.empty()) *domain = copy_text(first.c_str());
    if (name) *name = copy_text(second.empty() ? first.c_str() : second.c_str());
    return TANVORO_RESULT_OK;
}

/// A directory domain as the server names it. A server that does not know it leaves it as it is.
class ServerDomain {
public:
    ServerDomain(TanvoroServerHandle *server, const char *domain) : given_(domain) {
        char *answer = nullptr;
        if (domain) AUTH_resolveLdapDomain(server, domain, &answer, nullptr);
        answer_.reset(answer);
    }
    const char *get() const noexcept { return answer_ ? answer_.get() : given_; }

private:
    const char *given_;
    BlockOwner<char> answer_;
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

char **text_array(int32_t count) {
    auto **texts = static_cast<char **>(tanvoro_core_calloc(static_cast<size_t>(count), sizeof(char *)));
    if (!texts) throw std::bad_alloc();
    return texts;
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
    const ServerDomain server_domain(server_handle, domain);
    return trpc_blocking_AUTH_getAuthID(id, server_domain.get(), type, attr, auth_id, auth_type, nbticket);
}

TanvoroResult trpc_blocking_AUTH_getAuthIDAndType(TanvoroServerHandle *, const char *id, const char *domain,
                                                  TanvoroAuthType type, TanvoroAttributes *attr, char **auth_id,
                                                  TanvoroAuthType *auth_type, TanvoroNBTicket *nbticket) {
    return trpc_blocking_AUTH_getAuthID(id, domain, type, attr, auth_id, auth_type, nbticket);
}

TanvoroResult trpc_blocking_AUTH_setLdapName(TanvoroServerHandle *server_handle, const char *ldap_name,
                                             const char *ldap_domain, char **name, TanvoroNBTicket *) {
    return make_auth_id(ServerDomain(server_handle, ldap_domain).get(), ldap_name, name);
}

void trpc_blocking_AUTH_setLdapNameEx(const char *name, const char *domain, char **auth_id) {
    make_auth_id(domain, name, auth_id);
}

TanvoroResult trpc_blocking_AUTH_setLdapNames(TanvoroServerHandle *, TANVORO_TEXTS ldap_names,
                                              TANVORO_TEXTS ldap_domains, char ***names, int32_t *num_names,
                                              TanvoroNBTicket *) {
    if (!ldap_names || !ldap_domains || !names || !num_names || *num_names < 1) return TANVORO_RESULT_BAD_PARAM;
    *names = text_array(*num_names);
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
    *ldap_domains = text_array(*num_names);
    *ldap_names = text_array(*num_names);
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

} // namespace tanvoro
