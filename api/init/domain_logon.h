// Logins of a Windows domain, "DOMAIN\user", which Windows itself can check.
#pragma once

#include <tanvoro/common.h>

#include <string>

namespace tanvoro {

/// Lets Windows check the login, if that is possible: `verified` tells. Every other login is left to the server.
TanvoroResult verify_domain_login(const char *login, const char *password, bool &verified);

/// Asks the server whether it knows a user whom Windows has accepted, and for the user's auth id.
TanvoroResult find_domain_user(TanvoroServerHandle &server, const char *login, std::string &auth_id);

} // namespace tanvoro
