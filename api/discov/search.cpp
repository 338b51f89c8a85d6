#include "api/discov/search.h"

#include "api/discov/addresses.h"
#include "api/shared/text.h"
#include "platform/system.h"
#include "platform/ticket.h"
#include "platform/trace.h"

#include <algorithm>
#include <utility>

namespace tanvoro {

namespace {

using std::chrono::seconds;

/// What a search sends and receives on one of this computer's interfaces.
enum Purpose { probes, names, devices, purposes };

// The numbers of SNMP requests, which the answers repeat.
constexpr int32_t name_request = 1574622875, device_request = 442514015;

/// Asks one address after another, on a thread of its own, because callbacks may keep the search's thread busy.
class Sender {
public:
    Sender(const Search &search, const Targets &targets, const DiscoverySettings &settings,
           std::span<const DatagramSocket> sockets)
        : search_(search), targets_(targets), settings_(settings), sockets_(sockets),
          name_request_(
              pack({.community = settings.community, .request = name_request, .object = settings.name_object()})) {
        const auto run = [](void *self) { static_cast<Sender *>(self)->send_all(); };
        if (nb_spawn_thread2(&thread_, run, this) != 0) thread_ = nullptr;
    }
    ~Sender() { stop(); }
    Sender(const Sender &) = delete;
    Sender &operator=(const Sender &) = delete;

    bool works() const noexcept { return thread_; }

    /// Gives the first address that it has not asked, if there is one.
    std::optional<uint32_t> stop() {
        if (thread_) {
            {
                const std::lock_guard lock(mutex_);
                stopped_ = true;
            }
            signal_.notify_all();
            nb_wait_thread(std::exchange(thread_, nullptr));
        }
        return next_ <= targets_.last ? std::optional(static_cast<uint32_t>(next_)) : std::nullopt;
    }

private:
    void send_all() noexcept {
        while (next_ <= targets_.last && pause_if_due() && ask(static_cast<uint32_t>(next_))) ++next_;
    }

    /// False when the search is over before everything is sent.
    bool ask(uint32_t address) noexcept {
        const std::span probe(reinterpret_cast<const uint8_t *>(probe_text), sizeof probe_text);
        for (size_t i = 0; i < sockets_.size(); i += purposes) {
            if (!send(sockets_[i + probes], {address, settings_.probe_port}, probe) ||
                !send(sockets_[i + names], {address, settings_.snmp_port}, name_request_))
                return false;
            sent_ += 2;
        }
        return true;
    }

    /// Waits for room: an address that is passed over may be a server's.
    bool send(const DatagramSocket &socket, const Peer &to, std::span<const uint8_t> bytes) noexcept {
        while (!socket.send(to, bytes)) {
            const std::lock_guard lock(mutex_);
            if (stopped_) return false;
        }
        return true;
    }

    /// Sends no more than its part of the allowed number in each tenth of a second. False when the search is over.
    bool pause_if_due() noexcept {
        constexpr Milliseconds burst(100);
        std::unique_lock lock(mutex_);
        if (search_.packets_per_second != 0 && sent_ > search_.packets_per_second / 10) {
            wait_until(signal_, lock, burst_began_ + burst, [&] { return stopped_; });
            burst_began_ = clock_now();
            sent_ = 0;
        }
        return !stopped_;
    }

    const Search &search_;
    const Targets targets_;
    const DiscoverySettings &settings_;
    const std::span<const DatagramSocket> sockets_;
    const Datagram name_request_;
    nb_thread *thread_ = nullptr;

    uint64_t next_ = targets_.first; // the address to ask
    Moment burst_began_ = clock_now();
    int32_t sent_ = 0; // datagrams since then

    std::mutex mutex_;
    std::condition_variable signal_;
    bool stopped_ = false;
};

class RunningSearch {
public:
    explicit RunningSearch(const Search &search)
        : search_(search), low_(search.low ? search.low : everywhere),
          high_(search.low && search.high ? search.high : low_), own_addresses_(host_addresses()) {
        for (ServerRecord &record : servers_in_settings(low_, high_))
            found_.push_back({.record = std::move(record)});
    }

    TanvoroResult run() {
        std::optional<Targets> targets = read_targets(low_, high_);
        if (targets) open_sockets(*targets);
        TanvoroResult result = targets ? TANVORO_RESULT_OK : TANVORO_RESULT_BAD_PARAM;
        std::optional<Sender> sender;
        if (!sockets_.empty()) {
            sender.emplace(search_, *targets, settings_, sockets_);
            if (!sender->works() || std::ranges::none_of(sockets_, is_open)) result = TANVORO_RESULT_SYSTEM_ERROR;
        }
        collect();
        const std::optional<uint32_t> rest = sender ? sender->stop() : std::nullopt;
        if (rest && result == TANVORO_RESULT_OK && !is_canceled())
            tanvoro_trace("The time was too short to ask %s and those behind it.\n", address_text(*rest).c_str());
        collect_rest();
        for (size_t i = found_.size(); i-- > 0;) report(found_[i]);
        return result;
    }

    std::vector<ServerRecord> take_servers() {
        std::vector<ServerRecord> servers;
        for (size_t i = found_.size(); i-- > 0;) servers.push_back(std::move(found_[i].record));
        return servers;
    }

private:
    enum class Source { Settings, Snmp, Probe };

    struct Found {
        ServerRecord record;
        Source source = Source::Settings;
        bool reported = false;
    };

    static bool is_open(const DatagramSocket &socket) noexcept { return static_cast<bool>(socket); }

    /// A search everywhere has sockets on each interface. Only there and for a broadcast the system lets datagrams
    /// go to many: the last address of a range may be one at which a whole network hears.
    void open_sockets(Targets &targets) {
        std::vector<uint32_t> interfaces = {0};
        if (equal(low_, everywhere)) {
            targets = {settings_.broadcast, settings_.broadcast, true};
            interfaces.clear();
            for (const std::string &text : settings_.interfaces.empty() ? own_addresses_ : settings_.interfaces)
                interfaces.push_back(read_address(text.c_str()).value_or(0));
        }
        sockets_.reserve(interfaces.size() * purposes);
        for (const uint32_t address : interfaces)
            for (int i = 0; i < purposes; ++i) sockets_.emplace_back(Peer{address, 0}, targets.broadcast);
    }

    bool is_canceled() const noexcept { return search_.ticket && nb_is_canceled(search_.ticket); }

    /// Receives answers until the whole seconds since the start are more than those of the search.
    void collect() {
        const Moment start = clock_now(), end = start + seconds(int64_t{search_.seconds} + 1);
        for (bool over = false; !over;) {
            wait_for_datagrams(sockets_, std::min(end, clock_now() + seconds(1)));
            const auto elapsed = std::chrono::floor<seconds>(clock_now() - start).count();
            if (search_.ticket) {
                const double part = search_.seconds > 0 ? static_cast<double>(elapsed) / search_.seconds : 1;
                nb_update_progress(search_.ticket, static_cast<float>(part * 99), static_cast<int32_t>(elapsed));
            }
            over = elapsed > search_.seconds || is_canceled();
            receive();
        }
    }

    /// Receives the answers that have come while a callback took long.
    void collect_rest() {
        int most = 4096; // more than the system keeps, for somebody may send without end
        while (most-- > 0 && !is_canceled() && receive()) continue;
    }

    /// Takes a datagram from each socket. False when there is none.
    bool receive() {
        bool received = false;
        for (size_t i = 0; i < sockets_.size(); ++i) received = receive(i) || received;
        return received;
    }

    bool receive(size_t socket) {
        Peer from;
        if (!sockets_[socket] || !sockets_[socket].receive(datagram_, from)) return false;
        std::string address = address_text(from.address);
        if (std::ranges::find(own_addresses_, address) != own_addresses_.end()) address = "127.0.0.1";
        switch (socket % purposes) {
        case probes: take_probe_reply(address); break;
        case names: take_name(address, from, sockets_[socket - names + devices]); break;
        default: take_device(address, from, sockets_[socket]);
        }
        return true;
    }

    /// It tells more than all other sources, and takes the place of what they gave.
    void take_probe_reply(const std::string &address) {
        ServerRecord record = read_probe_reply(datagram_, address);
        if (!record) return;
        Found *server = find(address);
        if (!server) server = &found_.emplace_back();
        server->record = std::move(record);
        server->source = Source::Probe;
        report(*server);
    }

    void take_name(const std::string &address, const Peer &from, const DatagramSocket &socket) {
        const std::string name = read_text(settings_.name_object());
        if (name.empty() || find(address)) return;
        found_.push_back({.record = new_server(address, name), .source = Source::Snmp});
        ask_for_device(1, from, socket);
    }

    /// The devices come one by one, until the server has no more.
    void take_device(const std::string &address, const Peer &from, const DatagramSocket &socket) {
        Found *server = find(address);
        if (!server || server->source != Source::Snmp) return;
        const auto row = static_cast<uint32_t>(server->record->num_devices) + 1;
        const std::string name = read_text(settings_.device_object(row));
        if (name.empty()) return;
        add_device(*server->record, name);
        if (row < most_devices) ask_for_device(row + 1, from, socket);
    }

    void ask_for_device(uint32_t row, const Peer &server, const DatagramSocket &socket) const {
        socket.send({server.address, settings_.snmp_port}, pack({.community = settings_.community,
                                                                 .request = device_request,
                                                                 .object = settings_.device_object(row)}));
    }

    /// What the datagram says about an object; empty when that is no text, or when it says nothing about it.
    std::string read_text(const ObjectId &object) const {
        const std::optional<SnmpMessage> message = read_snmp(datagram_);
        const bool answers = message && message->kind == SnmpMessage::Response &&
                             message->status == SnmpMessage::Success && message->object == object;
        return answers && message->text ? message->text->c_str() : "";
    }

    Found *find(const std::string &address) {
        const auto found =
            std::ranges::find_if(found_, [&](const Found &server) { return address == server.record->address; });
        return found == found_.end() ? nullptr : &*found;
    }

    void report(Found &server) {
        if (is_canceled() || server.reported || !search_.report) return;
        server.reported = true;
        search_.report(*server.record);
    }

    const Search &search_;
    const DiscoverySettings settings_ = discovery_settings();
    const char *low_, *high_;
    const std::vector<std::string> own_addresses_;
    std::vector<DatagramSocket> sockets_; // by interface and purpose
    Datagram datagram_;
    std::vector<Found> found_; // the newest last
};

} // namespace

TanvoroResult run(const Search &search, std::vector<ServerRecord> &servers) {
    RunningSearch running(search);
    const TanvoroResult result = running.run();
    servers = running.take_servers();
    return result;
}

} // namespace tanvoro
