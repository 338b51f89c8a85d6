// Messages of the Simple Network Management Protocol, version 1, that ask for one text or answer with it.
#pragma once

#include "platform/datagrams.h"

#include <optional>

namespace tanvoro {

using ObjectId = std::vector<uint32_t>; // 1.3.6.1 ...

struct SnmpMessage {
    enum Kind : uint8_t { Get = 0xA0, Response = 0xA2 };
    enum Status : int32_t { Success, NoSuchName = 2 };

    std::string community = {};
    Kind kind = Get;
    int32_t request = 0;
    int32_t status = Success;
    ObjectId object = {};
    std::optional<std::string> text = {}; // none in a request, and where the object has no text
};

TANVORO_CORE_API Datagram pack(const SnmpMessage &message);
/// Nothing when the bytes are no such message.
TANVORO_CORE_API std::optional<SnmpMessage> read_snmp(std::span<const uint8_t> bytes);

} // namespace tanvoro
