#include "platform/discovery.h"

#include "platform/thread.h"

namespace tanvoro {

namespace {

ProcessMutex mutex;

DiscoverySettings &settings() {
    static auto *settings = new DiscoverySettings; // never released: a search may run until the program has ended
    return *settings;
}

} // namespace

DiscoverySettings discovery_settings() {
    const std::lock_guard lock(mutex);
    return settings();
}

void set_discovery_settings(const DiscoverySettings &changed) {
    const std::lock_guard lock(mutex);
    settings() = changed;
}

} // namespace tanvoro
