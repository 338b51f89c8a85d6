#include "api/discov/servers.h"

#include "api/discov/addresses.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "bodies/discov.h"
#include "platform/files.h"
#include "platform/trace.h"

#include <algorithm>
#include <optional>

namespace tanvoro {

/// The public function shows in the call trace what becomes of each server.
void ReleaseServer::operator()(TanvoroDiscoveredKyrelEx *record) const noexcept {
    if (DISCOV_freeDiscoveredKyrelEx(record, nullptr) != TANVORO_RESULT_OK) free_record(record);
}

ServerRecord new_server(const std::string &address, const std::string &name) {
    ServerRecord server(new_array<TanvoroDiscoveredKyrelEx>(1));
    server->address = copy_text(address.c_str());
    server->name = copy_text(name.c_str());
    return server;
}

void add_device(TanvoroDiscoveredKyrelEx &server, const std::string &name) {
    const size_t count = static_cast<size_t>(server.num_devices);
    void *names = tanvoro_core_realloc(server.device_names, (count + 1) * sizeof(char *));
    if (!names) throw std::bad_alloc();
    server.device_names = static_cast<char **>(names);
    server.device_names[count] = copy_text(name.c_str());
    ++server.num_devices;
}

// ---- Answers to the probe

namespace {

/// The fields of an answer, one after another: texts that end with a NUL, and numbers of four bytes.
class ReplyFields {
public:
    explicit ReplyFields(std::span<const uint8_t> bytes) noexcept : rest_(bytes) {}

    std::optional<uint32_t> number() noexcept {
        if (rest_.size() < 4) return std::nullopt;
        uint32_t number = 0;
        for (const uint8_t byte : rest_.first(4)) number = number << 8 | byte;
        rest_ = rest_.subspan(4);
        return number;
    }
    std::optional<std::string> text() {
        const auto end = std::ranges::find(rest_, 0);
        if (end == rest_.end()) return std::nullopt;
        std::string text(rest_.begin(), end);
        rest_ = rest_.subspan(text.size() + 1);
        return text;
    }

private:
    std::span<const uint8_t> rest_;
};

/// A list of texts that belongs to a record; false when the answer does not have so many.
bool read_texts(ReplyFields &fields, uint32_t count, char **&texts) {
    texts = new_array<char *>(std::max(count, 1u));
    for (uint32_t i = 0; i < count; ++i) {
        const std::optional<std::string> text = fields.text();
        if (!text) return false;
        texts[i] = copy_text(text->c_str());
    }
    return true;
}

constexpr const char *information[] = {"trpc version",     "serial number", "server version",
                                       "operating system", "build type",    "JMI version"};

} // namespace

ServerRecord read_probe_reply(std::span<const uint8_t> bytes, const std::string &address) {
    ReplyFields fields(bytes);
    const uint32_t length = fields.number().value_or(0);
    if (length != bytes.size()) {
        tanvoro_print_error("ERROR: packet sizes do not match: %d != %d\n", static_cast<int32_t>(length),
                            static_cast<int32_t>(bytes.size()));
        return nullptr;
    }
    fields.number(); // reserved
    const std::optional<std::string> name = fields.text();
    const std::optional<uint32_t> devices = fields.number();
    // Each text takes a block of its own, so that thousands of empty ones would take forty times what they bring.
    if (!name || !devices || *devices > most_devices) return nullptr;

    ServerRecord server = new_server(address, *name);
    server->num_devices = static_cast<int32_t>(*devices);
    if (!read_texts(fields, *devices, server->device_names) || !read_texts(fields, *devices, server->device_strs))
        return nullptr;
    server->attributes = new_array<TanvoroAttributes>(1);
    server->attributes->num_attributes = std::size(information);
    if (!read_texts(fields, std::size(information), server->attributes->values)) return nullptr;
    server->attributes->keys = new_array<char *>(std::size(information));
    std::ranges::transform(information, server->attributes->keys, copy_text);
    return server;
}

// ---- The settings file

namespace {

/// What stands behind the key at the start of the line, without blanks in front; nothing when it has another key.
std::optional<std::string> value_of(std::string_view line, std::string_view key) {
    if (!line.starts_with(key)) return std::nullopt;
    line.remove_prefix(key.size());
    line.remove_prefix(std::min(line.find_first_not_of(" \t\v\f"), line.size()));
    return std::string(line);
}

} // namespace

std::vector<ServerRecord> read_settings(std::string_view text, const char *low, const char *high) {
    std::vector<ServerRecord> servers;
    ServerRecord server; // whose section is being read
    const auto next_line = [&] {
        const std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        return line.substr(0, line.find('\r'));
    };
    next_line(); // says nothing
    while (!text.empty()) {
        const std::string_view line = next_line();
        if (line.starts_with('[')) {
            const size_t end = line.find(']');
            server = end == std::string_view::npos ? nullptr : new_server("", std::string(line.substr(1, end - 1)));
        } else if (!server) {
            continue;
        } else if (const auto address = value_of(line, "ServerName=")) {
            tanvoro_core_free(std::exchange(server->address, nullptr));
            server->address = copy_text(address->c_str());
        } else if (const auto device = value_of(line, "Device1=")) {
            add_device(*server, *device);
        } else if (line.starts_with("IPXAddr=")) { // ends the section
            const bool known = std::ranges::any_of(
                servers, [&](const ServerRecord &other) { return equal(other->address, server->address); });
            if (*server->address && !known && is_between(server->address, low, high))
                servers.push_back(std::move(server));
            server = nullptr;
        }
    }
    return servers;
}

std::vector<ServerRecord> servers_in_settings(const char *low, const char *high) {
    constexpr int64_t most = 1 << 20; // bytes; there is no reason for a longer one
    const std::string name = local_root() + "\\qvzomel.ini";
    LocalEntry entry;
    if (!local_entry(name.c_str(), entry) || entry.size <= 0) return {};
    const LocalFile file = open_for_reading(name.c_str());
    std::string text(static_cast<size_t>(std::min(entry.size, most)), '\0');
    text.resize(static_cast<size_t>(std::max<int64_t>(file.read_at(text.data(), text.size(), 0), 0)));
    return read_settings(text, low, high);
}

} // namespace tanvoro
