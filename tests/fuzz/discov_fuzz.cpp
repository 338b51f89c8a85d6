// Reads arbitrary bytes as what a search may receive and find: answers to the probe, SNMP messages, and the
// settings file. An SNMP message that can be read is the same when it is packed again.
#include "api/discov/addresses.h"
#include "api/discov/servers.h"
#include "driver.h"

#include <cstdio>
#include <cstdlib>

using namespace tanvoro;

namespace {

enum Kind : uint8_t { probe_reply, snmp, settings_file, kinds };

void try_probe_reply(Datagram bytes) {
    if (bytes.size() < 4) return;
    for (size_t i = 0; i < 4; ++i)
        bytes[i] = static_cast<uint8_t>(bytes.size() >> (24 - 8 * i)); // else it ends there
    read_probe_reply(bytes, "127.0.0.1");
}

void try_snmp(std::span<const uint8_t> bytes) {
    const std::optional<SnmpMessage> message = read_snmp(bytes);
    if (!message) return;
    const std::optional<SnmpMessage> again = read_snmp(pack(*message));
    if (again && again->object == message->object && again->text == message->text && again->kind == message->kind &&
        again->request == message->request && again->status == message->status)
        return;
    std::fputs("a message changes on the way\n", stderr);
    std::abort();
}

std::string input(Kind kind, const std::string &bytes) {
    return static_cast<char>(kind) + bytes;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    if (size == 0) return 0;
    const std::span<const uint8_t> bytes(data + 1, size - 1);
    switch (data[0] % kinds) {
    case probe_reply: try_probe_reply({bytes.begin(), bytes.end()}); break;
    case snmp: try_snmp(bytes); break;
    default: read_settings({reinterpret_cast<const char *>(bytes.data()), bytes.size()}, "10.0.0.1", everywhere);
    }
    return 0;
}

std::vector<std::string> valid_inputs() {
    const DiscoverySettings settings;
    std::vector<std::string> inputs = {
        input(probe_reply, std::string("\0\0\0\0\0\0\0\0Press\0\0\0\0\2A\0B\0at A\0at B\0v\0w\0x\0y\0\0z\0", 43)),
        input(settings_file, "servers\n[Press 1]\r\nServerName= 10.0.0.7\r\nDevice1=A\r\nDevice1=B\r\nIPXAddr=1\r\n"
                             "[Press 2]\nServerName=10.0.0.7\nIPXAddr=\n")};
    for (const size_t size : {7, 200, 70000}) {
        const Datagram message = pack({.community = "public",
                                       .kind = SnmpMessage::Response,
                                       .request = 442514015,
                                       .object = settings.device_object(300),
                                       .text = std::string(size, 'x')});
        inputs.push_back(input(snmp, {message.begin(), message.end()}));
    }
    return inputs;
}
