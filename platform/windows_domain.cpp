#include "platform/windows_domain.h"

#include <atomic>

namespace tanvoro {

static std::atomic<const WindowsDomain *> joined{nullptr};

const WindowsDomain *windows_domain() noexcept {
    return joined;
}

void set_windows_domain(const WindowsDomain *domain) noexcept {
    joined = domain;
}

} // namespace tanvoro
