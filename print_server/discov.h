// Lets clients find the server on a network: it answers the probe with its name, its devices and what it is, and
// SNMP requests with its name and one device after another.
#pragma once

#include "platform/discovery.h"
#include "print_server/server.h"

#include <atomic>
#include <map>
#include <thread>

namespace tanvoro {

struct DiscoveryOptions {
    std::vector<std::string> addresses = {"127.0.0.1"}; // it can stand for many servers
    std::string name = "practice";
    std::vector<std::string> devices = {"Press A", "Press B"};
    // 0 picks a free port, and none leaves that kind of question unanswered (not both).
    std::optional<uint16_t> probe_port = 0;
    std::optional<uint16_t> snmp_port = 0;
    bool only_here = false; // answers no other computer
};

class Discovery {
public:
    /// Throws std::runtime_error when a port is not free or an address none of IPv4.
    Discovery(Server &server, DiscoveryOptions options = {});
    ~Discovery();

    uint16_t probe_port() const noexcept { return probe_port_; }
    uint16_t snmp_port() const noexcept { return snmp_port_; }

    /// How often each address was probed.
    std::map<std::string, int> probes() const;
    /// How many SNMP requests have come.
    int requests() const;

private:
    uint16_t listen(std::vector<DatagramSocket> &sockets, uint16_t port) const;
    void serve();
    bool is_for(const Peer &client) const;
    Datagram answer_probe() const;
    std::optional<SnmpMessage> answer(const SnmpMessage &question) const;

    Server &server_;
    const DiscoveryOptions options_;
    const DiscoverySettings settings_ = discovery_settings();
    std::vector<DatagramSocket> sockets_; // first those for probes
    size_t probe_sockets_ = 0;
    uint16_t probe_port_ = 0, snmp_port_ = 0;
    std::map<std::string, int> probes_;
    int requests_ = 0;
    std::atomic<bool> ended_{false};
    std::thread thread_;
};

} // namespace tanvoro
