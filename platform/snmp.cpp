#include "platform/snmp.h"

#include <algorithm>

namespace tanvoro {

namespace {

/// The types of values in the Basic Encoding Rules: each value has its type and its length in front.
enum Type : uint8_t { integer = 0x02, octets = 0x04, null = 0x05, object_id = 0x06, sequence = 0x30 };

// ---- Writing

Datagram value(uint8_t type, std::span<const uint8_t> content) {
    Datagram bytes = {type};
    if (content.size() < 0x80) {
        bytes.push_back(static_cast<uint8_t>(content.size()));
    } else {
        int size = 1;
        while (size < 4 && content.size() >> (8 * size)) ++size;
        bytes.push_back(static_cast<uint8_t>(0x80 | size));
        while (size-- > 0) bytes.push_back(static_cast<uint8_t>(content.size() >> (8 * size)));
    }
    bytes.insert(bytes.end(), content.begin(), content.end());
    return bytes;
}

/// A value that is made of others.
template <class... Parts>
Datagram value_of(uint8_t type, const Parts &...parts) {
    Datagram content;
    (content.insert(content.end(), parts.begin(), parts.end()), ...);
    return value(type, content);
}

Datagram value(int32_t number) {
    Datagram bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(static_cast<uint8_t>(number >> shift));
    // As few as tell the number with its sign.
    while (bytes.size() > 1 && ((bytes[0] == 0 && bytes[1] < 0x80) || (bytes[0] == 0xFF && bytes[1] >= 0x80)))
        bytes.erase(bytes.begin());
    return value(integer, bytes);
}

Datagram value(const std::string &text) {
    return value(octets, {reinterpret_cast<const uint8_t *>(text.data()), text.size()});
}

/// The first two numbers travel as one.
Datagram value(const ObjectId &object) {
    Datagram bytes;
    for (size_t i = 1; i < object.size(); ++i) {
        const uint32_t number = i == 1 ? object[0] * 40 + object[1] : object[i];
        for (int shift = 28; shift >= 0; shift -= 7)
            if (shift == 0 || number >> shift)
                bytes.push_back(static_cast<uint8_t>((number >> shift & 0x7F) | (shift ? 0x80 : 0)));
    }
    return value(object_id, bytes);
}

// ---- Reading

/// Takes values from the front of some bytes. Whatever does not fit makes the rest unreadable.
class Values {
public:
    explicit Values(std::span<const uint8_t> bytes) noexcept : rest_(bytes) {}

    bool good() const noexcept { return good_; }
    /// Whether everything has been read.
    bool ended() const noexcept { return good_ && rest_.empty(); }
    int type() const noexcept { return rest_.empty() ? -1 : rest_[0]; }

    /// The content of the next value, which has to be of this type.
    std::span<const uint8_t> take(uint8_t type) noexcept {
        if (this->type() != type || rest_.size() < 2) return fail();
        size_t length = rest_[1], head = 2;
        if (length & 0x80) { // so many bytes hold it
            const size_t size = length & 0x7F;
            if (size == 0 || size > 4 || rest_.size() < head + size) return fail();
            length = 0;
            for (; head < 2 + size; ++head) length = length << 8 | rest_[head];
        }
        if (length > rest_.size() - head) return fail();
        const std::span<const uint8_t> content = rest_.subspan(head, length);
        rest_ = rest_.subspan(head + length);
        return content;
    }

    int32_t take_number() noexcept {
        const std::span<const uint8_t> bytes = take(integer);
        if (bytes.empty() || bytes.size() > 4) {
            fail();
            return 0;
        }
        uint32_t number = bytes[0] & 0x80 ? UINT32_MAX : 0;
        for (const uint8_t byte : bytes) number = number << 8 | byte;
        return static_cast<int32_t>(number);
    }

    std::string take_text() {
        const std::span<const uint8_t> bytes = take(octets);
        return {bytes.begin(), bytes.end()};
    }

    ObjectId take_object() {
        ObjectId object;
        uint64_t number = 0;
        bool whole = false;
        for (const uint8_t byte : take(object_id)) {
            number = number << 7 | (byte & 0x7F);
            if (number > UINT32_MAX) break;
            whole = !(byte & 0x80);
            if (!whole) continue;
            const auto next = static_cast<uint32_t>(number);
            if (object.empty()) {
                object = {std::min(next / 40, 2u), next - std::min(next / 40, 2u) * 40};
            } else {
                object.push_back(next);
            }
            number = 0;
        }
        if (!whole || number) fail();
        return object;
    }

private:
    std::span<const uint8_t> fail() noexcept {
        good_ = false;
        return rest_ = {};
    }

    std::span<const uint8_t> rest_;
    bool good_ = true;
};

} // namespace

Datagram pack(const SnmpMessage &message) {
    const Datagram text = message.text ? value(*message.text) : value(null, {});
    const Datagram binding = value_of(sequence, value(message.object), text);
    const int32_t wrong = message.status != SnmpMessage::Success; // the binding's number
    const Datagram body = value_of(message.kind, value(message.request), value(message.status), value(wrong),
                                   value_of(sequence, binding));
    return value_of(sequence, value(0), value(message.community), body);
}

std::optional<SnmpMessage> read_snmp(std::span<const uint8_t> bytes) {
    Values datagram(bytes);
    Values message(datagram.take(sequence));
    SnmpMessage result;
    const int32_t version = message.take_number();
    result.community = message.take_text();
    result.kind = message.type() == SnmpMessage::Response ? SnmpMessage::Response : SnmpMessage::Get;
    Values body(message.take(result.kind));
    result.request = body.take_number();
    result.status = body.take_number();
    body.take_number(); // of the binding that is wrong
    Values bindings(body.take(sequence));
    Values binding(bindings.take(sequence));
    result.object = binding.take_object();
    if (binding.type() == octets)
        result.text = binding.take_text();
    else if (binding.type() >= 0)
        binding.take(static_cast<uint8_t>(binding.type()));
    for (const Values *part : {&datagram, &message, &body, &bindings, &binding})
        if (!part->ended()) return std::nullopt;
    return version == 0 ? std::optional(std::move(result)) : std::nullopt;
}

} // namespace tanvoro
