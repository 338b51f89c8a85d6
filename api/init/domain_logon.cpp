#include "api/init/domain_logon.h"

#include "api/shared/answers.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "platform/trace.h"
#include "platform/windows_domain.h"
#include <tanvoro/auth.h>

namespace tanvoro {

namespace {

struct DomainLogin {
    std::string domain;
    std::string user;

    explicit DomainLogin(std::string_view login) {
        const size_t backslash = login.find('\\');
        domain = login.substr(0, backslash);
        user = login.substr(backslash + 1);
    }
};

} // namespace

TanvoroResult verify_domain_login(const char *login, const char *password, bool &verified) {
    verified = false;
    const WindowsDomain *windows = windows_domain();
    if (!windows || !login) return TANVORO_RESULT_OK;
    if (!std::strchr(login, '\\')) {
        tanvoro_print_error("none-domain login\n");
        return TANVORO_RESULT_OK;
    }
    const DomainLogin parts(login);
    verified = equal_but_case(login, windows->current_user()) ||
               (!parts.user.empty() && windows->accepts(parts.domain, parts.user, password));
    if (verified) return TANVORO_RESULT_OK;
    tanvoro_trace("Windows refuses the login of \"%s\": check the domain, the user name and the password.\n",
                  login);
    return TANVORO_RESULT_ACCESS_DENIED;
}

TanvoroResult find_domain_user(TanvoroServerHandle &server, const char *login, std::string &auth_id) {
    const DomainLogin parts(login);
    Returned<char> answer;
    const TanvoroResult named =
        AUTH_setLdapName(&server, parts.user.c_str(), parts.domain.c_str(), &answer.value, nullptr);
    if (is_unanswered(named)) return named;
    const char *name = answer.value;
    if (!name) return TANVORO_RESULT_ACCESS_DENIED;
    auth_id = name;
    const TanvoroResult result = AUTH_validateUser(&server, name, nullptr);
    if (result == TANVORO_RESULT_OK) return result;
    tanvoro_print_error("AUTH_validateUser returned error %s\n", name);
    if (is_unanswered(result)) return result;
    const bool unable = result == TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    tanvoro_trace("The server does not accept the Windows user \"%s\": %s.\n", name,
                  unable ? "use a login of its own" : "ask for an account there");
    return unable ? TANVORO_RESULT_AUTH_USER_AUTH_NOT_SUPPORTED : result;
}

} // namespace tanvoro
