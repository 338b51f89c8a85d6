// Datagrams over UDP and IPv4.
#pragma once

#include "platform/clock.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace tanvoro {

/// Where a datagram comes from or goes to.
struct Peer {
    uint32_t address = 0; // 127.0.0.1 is 0x7F000001; 0 for any
    uint16_t port = 0;    // 0 for any

    bool operator==(const Peer &) const = default;
};

/// As four numbers with dots between them.
TANVORO_CORE_API std::string address_text(uint32_t address);

using Datagram = std::vector<uint8_t>;

/// Not open when the system refuses it: then nothing arrives, and what is sent is lost like any datagram.
class TANVORO_CORE_API DatagramSocket {
public:
    /// Only with `broadcasts` can it send to all computers of a network at once.
    explicit DatagramSocket(const Peer &own = {}, bool broadcasts = false) noexcept;
    DatagramSocket(DatagramSocket &&other) noexcept : descriptor_(other.descriptor_) { other.descriptor_ = -1; }
    DatagramSocket &operator=(DatagramSocket &&) = delete;
    ~DatagramSocket();

    explicit operator bool() const noexcept { return descriptor_ >= 0; }
    Peer own() const noexcept;

    /// False when the system has no room for it: it holds for seconds what goes to computers that are absent.
    bool send(const Peer &to, std::span<const uint8_t> bytes) const noexcept;
    /// Takes a datagram that has arrived; false when there is none. One that is longer than the room given counts
    /// as lost.
    bool receive(Datagram &datagram, Peer &from, size_t room = 8192) const;
    /// Nobody waits for its datagrams any more.
    void shut() const noexcept;

private:
    friend void wait_for_datagrams(std::span<const DatagramSocket> sockets, Moment end);
    int descriptor_;
};

/// Waits until one of the sockets has a datagram, at most until the moment has come.
TANVORO_CORE_API void wait_for_datagrams(std::span<const DatagramSocket> sockets, Moment end);

} // namespace tanvoro
