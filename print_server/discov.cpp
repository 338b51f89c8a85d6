/*
 * Answers two kinds of datagrams from one thread: probes with a reply packed by hand, and SNMP
 * questions with the name or one device. The constructor opens the probe sockets before the SNMP
 * ones, so a socket's index tells the thread which kind of question it carries. The thread waits
 * without the server's lock and takes it for the answers and counters, which probes() and
 * requests() read under the same lock.
 */
#include "print_server/discov.h"

#include "platform/system.h"

#include <algorithm>
#include <arpa/inet.h>
#include <stdexcept>

namespace tanvoro {

namespace {

// Highest byte first, which is network order: 258 becomes 0, 0, 1, 2.
void append(Datagram &datagram, uint32_t number) {
    for (int shift = 24; shift >= 0; shift -= 8) datagram.push_back(static_cast<uint8_t>(number >> shift));
}

// One more than size(), so that the terminating zero goes along and marks the end of the text.
void append(Datagram &datagram, const std::string &text) {
    datagram.insert(datagram.end(), text.c_str(), text.c_str() + text.size() + 1);
}

} // namespace

Discovery::Discovery(Server &server, DiscoveryOptions options) : server_(server), options_(std::move(options)) {
    if (options_.probe_port) probe_port_ = listen(sockets_, *options_.probe_port);
    probe_sockets_ = sockets_.size();
    if (options_.snmp_port) snmp_port_ = listen(sockets_, *options_.snmp_port);
    if (sockets_.empty()) throw std::runtime_error("no port for datagrams");
    // Last, since the thread reads the sockets and the count that divides them.
    thread_ = std::thread([this] { serve(); });
}

Discovery::~Discovery() {
    // Set before the socket is shut: otherwise the woken thread could find it still false and wait
    // again.
    ended_ = true;
    sockets_.at(0).shut(); // wakes the thread
    thread_.join();
}

/// Listens at the same port of each address, and gives that port.
uint16_t Discovery::listen(std::vector<DatagramSocket> &sockets, uint16_t port) const {
    for (const std::string &address : options_.addresses) {
        in_addr number{};
        if (inet_pton(AF_INET, address.c_str(), &number) != 1)
            throw std::runtime_error(address + " is no IPv4 address");
        const DatagramSocket &socket = sockets.emplace_back(Peer{ntohl(number.s_addr), port});
        if (!socket) throw std::runtime_error("cannot listen for datagrams at port " + std::to_string(port));
        // With port 0 the first socket gets a free port, and the addresses after it are opened at
        // that same number.
        port = socket.own().port;
    }
    return port;
}

std::map<std::string, int> Discovery::probes() const {
    const auto lock = server_.lock();
    return probes_;
}

int Discovery::requests() const {
    const auto lock = server_.lock();
    return requests_;
}

void Discovery::serve() {
    Datagram datagram;
    Peer from;
    while (!ended_) {
        wait_for_datagrams(sockets_, never);
        const auto lock = server_.lock();
        for (size_t i = 0; i < sockets_.size(); ++i) {
            if (!sockets_[i].receive(datagram, from) || !is_for(from)) continue;
            if (i >= probe_sockets_) {
                // Counted before it is parsed, so a request that cannot be read counts too.
                ++requests_;
                const std::optional<SnmpMessage> question = read_snmp(datagram);
                const std::optional<SnmpMessage> reply = question ? answer(*question) : std::nullopt;
                if (reply) sockets_[i].send(from, pack(*reply));
            } else if (std::ranges::equal(datagram, probe_text)) {
                ++probes_[address_text(sockets_[i].own().address)];
                sockets_[i].send(from, answer_probe());
            }
        }
    }
}

bool Discovery::is_for(const Peer &client) const {
    constexpr uint32_t loopback = 127;
    return !options_.only_here || client.address >> 24 == loopback ||
           std::ranges::count(host_addresses(), address_text(client.address));
}

Datagram Discovery::answer_probe() const {
    Datagram rest;
    append(rest, 0u); // reserved
    append(rest, options_.name);
    append(rest, static_cast<uint32_t>(options_.devices.size()));
    for (const std::string &device : options_.devices) append(rest, device);
    for (const std::string &device : options_.devices) append(rest, "at " + device);
    for (const char *text : {"17", "0001", "1.0", "Linux", "release", "3.57"}) append(rest, std::string(text));
    Datagram reply;
    // The length counts its own four bytes. With the default options the rest has 86 bytes and the
    // field says 90.
    append(reply, static_cast<uint32_t>(rest.size() + 4));
    reply.insert(reply.end(), rest.begin(), rest.end());
    return reply;
}

/// Nothing for those who do not know the community.
std::optional<SnmpMessage> Discovery::answer(const SnmpMessage &question) const {
    if (question.kind != SnmpMessage::Get || question.community != settings_.community) return std::nullopt;
    SnmpMessage reply = question;
    reply.kind = SnmpMessage::Response;
    if (question.object == settings_.name_object()) reply.text = options_.name;
    for (uint32_t i = 0; i < options_.devices.size(); ++i)
        if (question.object == settings_.device_object(i + 1)) reply.text = options_.devices[i];
    if (!reply.text) reply.status = SnmpMessage::NoSuchName;
    return reply;
}

} // namespace tanvoro
