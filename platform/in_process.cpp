// Functions of a server that lives in this process.
#include "platform/connection.h"

#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>

namespace tanvoro {

namespace {

struct InProcessTable {
    std::shared_mutex mutex;
    std::map<std::string, InProcessFunction, std::less<>> functions;
};

InProcessTable &table() {
    static auto *all = new InProcessTable; // calls may look here while the program ends
    return *all;
}

} // namespace

InProcessFunction trpc_lpc_lookup(const char *key) noexcept {
    std::shared_lock lock(table().mutex);
    auto place = table().functions.find(std::string_view(key));
    return place == table().functions.end() ? nullptr : place->second;
}

void trpc_lpc_register(const char *key, InProcessFunction function) {
    std::lock_guard lock(table().mutex);
    if (function)
        table().functions.insert_or_assign(key, function);
    else
        table().functions.erase(key);
}

/// Client and server share the heap already.
void tanvoro_core_heap_enable_lpc() noexcept {}

} // namespace tanvoro
