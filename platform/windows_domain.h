// The Windows domain of the workstation that the program runs on.
#pragma once

#include "platform/table.h"

#include <string>

namespace tanvoro {

class WindowsDomain {
public:
    virtual ~WindowsDomain() = default;
    /// Who runs the program, as "DOMAIN\user".
    virtual std::string current_user() const = 0;
    /// Whether Windows lets the user log on with this password.
    virtual bool accepts(const std::string &domain, const std::string &user, const char *password) const = 0;
};

/// NULL when the workstation is in no domain. On this system it never is, until a test says so.
TANVORO_CORE_API const WindowsDomain *windows_domain() noexcept;
TANVORO_CORE_API void set_windows_domain(const WindowsDomain *domain) noexcept;

} // namespace tanvoro
