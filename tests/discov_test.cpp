// Finding servers: whom a search asks, what it understands of the answers, and when it ends. Everything stays on
// the loopback network or one that a test makes for itself, and the library's clock moves only when a test lets it.
#include "api/discov/addresses.h"
#include "api/discov/search.h"
#include "kit.h"
#include "platform/files.h"
#include "platform/system.h"
#include "print_server/discov.h"

#include <algorithm>
#include <sched.h>

using namespace tanvoro;

namespace {

using Texts = std::vector<std::string>;

Datagram bytes_of(std::string_view digits) {
    Datagram bytes;
    for (size_t i = 0; i + 1 < digits.size(); i += digits[i] == ' ' ? 1 : 2)
        if (digits[i] != ' ')
            bytes.push_back(static_cast<uint8_t>(std::stoi(std::string(digits.substr(i, 2)), 0, 16)));
    return bytes;
}

class DiscoveryTest : public testing::Test {
protected:
    DiscoveryTest() {
        clock_set_speed(0);
        set_local_root(local.path());
    }
    ~DiscoveryTest() override {
        set_discovery_settings({});
        set_local_root("");
        clock_set_speed(1);
    }

    /// Adds servers to the network, all at the same ports.
    Discovery &serve(DiscoveryOptions options) {
        if (options.probe_port) options.probe_port = settings.probe_port;
        if (options.snmp_port) options.snmp_port = settings.snmp_port;
        Discovery &servers = server.add<Discovery>(std::move(options));
        if (servers.probe_port()) settings.probe_port = servers.probe_port();
        if (servers.snmp_port()) settings.snmp_port = servers.snmp_port();
        set_discovery_settings(settings);
        return servers;
    }

    /// Starts a search of a second.
    void search(const char *low, const char *high, int32_t rate = 0) {
        const auto callback = [](TanvoroDiscoveredKyrelEx *found, void *state) {
            auto &self = *static_cast<DiscoveryTest *>(state);
            const std::lock_guard lock(self.mutex_);
            self.reported_.push_back(found->address);
        };
        ticket.emplace();
        EXPECT_EQ(DISCOV_getKyrelList(1, rate, low, high, nullptr, callback, this, &list_, &count_, *ticket),
                  TANVORO_RESULT_OK);
    }
    bool wait_for_reports(size_t count) {
        return eventually([&] { return reported().size() >= count; });
    }
    Texts reported() {
        const std::lock_guard lock(mutex_);
        return reported_;
    }
    /// What a search finds that has nobody to report.
    Texts search_in_vain(const char *low, const char *high) {
        clock_set_speed(50);
        search(low, high);
        const Texts found = finish();
        clock_set_speed(0);
        return found;
    }
    /// Lets a search of a second, which has begun, end as late as it may, and gives the servers found as "ADDRESS
    /// NAME: DEVICE, DEVICE".
    Texts finish() {
        clock_advance(2s);
        EXPECT_EQ(ticket->result(), TANVORO_RESULT_OK);
        Texts found;
        for (int32_t i = 0; i < count_; ++i) {
            const TanvoroDiscoveredKyrelEx &server = *list_[i];
            found.push_back(std::string(server.address) + " " + server.name + ":");
            for (int32_t j = 0; j < server.num_devices; ++j)
                found.back().append(j ? ", " : " ").append(server.device_names[j]);
        }
        EXPECT_EQ(DISCOV_freeDiscoveredKyrelExList(list_, count_, nullptr), TANVORO_RESULT_OK);
        tanvoro_free(std::exchange(list_, nullptr));
        return found;
    }

    LocalFolder local;
    Server server;
    DiscoverySettings settings = {.probe_port = 0, .snmp_port = 0}; // until servers have some
    std::optional<Ticket> ticket;

private:
    std::mutex mutex_;
    Texts reported_;
    TanvoroDiscoveredKyrelEx **list_ = nullptr;
    int32_t count_ = 0;
};

TEST_F(DiscoveryTest, EachServerOfARangeIsAskedAndNamedOnce) {
    // 1,000 addresses, with servers at both ends, between them, and outside.
    const Texts inside = {"127.9.0.10", "127.9.0.255", "127.9.1.0", "127.9.2.77", "127.9.3.241"};
    const Texts outside = {"127.9.0.9", "127.9.3.242", "127.9.4.0"};
    Texts all = inside;
    all.insert(all.end(), outside.begin(), outside.end());
    Discovery &servers = serve({.addresses = all, .devices = {"A", "B"}});
    search("127.9.0.10", "127.9.3.241");
    ASSERT_TRUE(wait_for_reports(inside.size()));
    Texts found = finish();
    std::ranges::sort(found);
    ASSERT_EQ(found.size(), inside.size());
    for (size_t i = 0; i < inside.size(); ++i) EXPECT_EQ(found[i], inside[i] + " practice: A, B");
    EXPECT_EQ(reported().size(), inside.size());
    const std::map<std::string, int> probes = servers.probes();
    EXPECT_EQ(probes.size(), inside.size());
    for (const auto &[address, times] : probes) EXPECT_EQ(times, 1) << address;

    // A range that ends before it begins has nobody in it.
    EXPECT_EQ(search_in_vain("127.9.0.10", "127.9.0.9"), Texts());
    EXPECT_EQ(servers.probes(), probes);
}

TEST_F(DiscoveryTest, ServersAreFoundInEveryWay) {
    const std::string long_name(200, 'x');
    serve({.addresses = {"127.9.0.1"}, .name = "probed", .devices = {"A"}, .snmp_port = {}});
    Discovery &managed =
        serve({.addresses = {"127.9.0.2"}, .name = "managed", .devices = {"A", long_name, "C"}, .probe_port = {}});
    store(local.path("qvzomel.ini"), "servers\r\n[listed]\r\nServerName= 127.9.0.3\r\nDevice1=A\r\nIPXAddr=\r\n"
                                     "[old name]\nServerName=127.9.0.1\nIPXAddr=\n"
                                     "[far away]\nServerName=127.9.0.200\nIPXAddr=\n");
    search("127.9.0.1", "127.9.0.100");
    ASSERT_TRUE(wait_for_reports(1));
    ASSERT_TRUE(eventually([&] { return managed.requests() == 5; })); // the last one for a device that is not there
    EXPECT_EQ(reported(), Texts{"127.9.0.1"});
    EXPECT_EQ(finish(),
              (Texts{"127.9.0.2 managed: A, " + long_name + ", C", "127.9.0.1 probed: A", "127.9.0.3 listed: A"}));
    EXPECT_EQ(reported(), (Texts{"127.9.0.1", "127.9.0.2", "127.9.0.3"}));
}

TEST_F(DiscoveryTest, ABroadcastReachesThoseWhoHearIt) {
    settings.broadcast = 0x7FFFFFFF; // where all of the loopback network hear
    settings.interfaces = {"127.0.0.1", "127.0.0.2"};
    Discovery &servers = serve({.addresses = {"127.255.255.255"}, .name = "here", .devices = {}});
    search(nullptr, nullptr);
    ASSERT_TRUE(wait_for_reports(1));
    ASSERT_TRUE(eventually([&] { return servers.probes()["127.255.255.255"] == 2; })); // from each interface
    EXPECT_EQ(finish(), Texts{"127.0.0.1 here:"});
    search("127.1.2.3/8", nullptr);
    ASSERT_TRUE(wait_for_reports(2));
    EXPECT_EQ(finish(), Texts{"127.0.0.1 here:"});
    // The last address of a range is asked as one of many.
    EXPECT_EQ(search_in_vain("127.255.255.250", "127.255.255.255"), Texts());
}

/// Whether the program has a network of its own, which goes with it: 10.9.0.0/16, where four addresses are this
/// computer's, four are nobody's, and so on. The system may not allow that. All of the program is there, for the
/// library keeps its threads, and each stays on the network on which it has begun.
const bool on_own_network = [] {
    std::string commands = "exec 2>/dev/null; ip -batch - <<END\n"
                           "link set lo up\n"
                           "link add cable type veth peer name end\n"
                           "link set cable up\n"
                           "link set end up\n"
                           "address add 10.9.0.1/16 dev cable\n"
                           "ntable change name arp_cache dev cable retrans 500\n"; // the third time is the last
    for (int i = 0; i < 200; ++i)
        commands += "route add local 10.9." + std::to_string(1 + i / 32) + "." + std::to_string(i % 32 * 8) +
                    "/30 dev lo\n";
    const int before = ::open("/proc/self/ns/net", O_RDONLY | O_CLOEXEC);
    if (::unshare(CLONE_NEWNET) != 0) return false;
    if (std::system(commands.c_str()) == 0) return true;
    ::setns(before, CLONE_NEWNET);
    return false;
}();
constexpr char needs[] = "needs root and the program ip";

TEST_F(DiscoveryTest, AbsentComputersHideNoServer) {
    if (!on_own_network) GTEST_SKIP() << needs;
    // The system holds what is sent to the absent for more than a second, and has no room for all of it.
    serve({.addresses = {"0.0.0.0"}});
    search("10.9.1.0", "10.9.7.67");
    EXPECT_TRUE(wait_for_reports(800));
    EXPECT_EQ(finish().size(), 800);
}

TEST_F(DiscoveryTest, ASearchEverywhereFindsTheServerOfThisComputer) {
    if (!on_own_network) GTEST_SKIP() << needs;
    serve({.addresses = {"255.255.255.255"}, .name = "here", .devices = {}, .only_here = true});
    search(nullptr, nullptr);
    EXPECT_TRUE(wait_for_reports(1));
    EXPECT_EQ(finish(), Texts{"127.0.0.1 here:"});
}

TEST_F(DiscoveryTest, ASearchTellsWhomItHadNoTimeToAsk) {
    std::string heard;
    tanvoro_setTraceHook([](char *text, void *heard) { *static_cast<std::string *>(heard) += text; }, &heard);
    serve({.addresses = {"127.9.0.6"}});
    search("127.9.0.1", "127.9.0.40", 100); // it sends 12 datagrams, and waits
    ASSERT_TRUE(wait_for_reports(1));
    finish();
    tanvoro_setTraceHook(nullptr, nullptr);
    EXPECT_TRUE(heard.starts_with("The time was too short to ask 127.9.0.")) << heard;
}

TEST_F(DiscoveryTest, ASearchKeepsToItsRateAndEndsWhenCanceled) {
    Texts addresses;
    for (int i = 1; i <= 40; ++i) addresses.push_back("127.9.0." + std::to_string(i));
    Discovery &servers = serve({.addresses = addresses});
    search("127.9.0.1", "127.9.0.40", 100);
    for (const size_t asked : {6, 12, 18}) { // two packets each, and the one that crosses the limit
        EXPECT_TRUE(eventually([&] { return servers.probes().size() == asked; })) << asked;
        ASSERT_TRUE(wait_for_reports(asked));
        clock_advance(100ms);
    }
    ASSERT_TRUE(wait_for_reports(24));
    EXPECT_EQ(NB_cancel(*ticket), TANVORO_RESULT_OK);
    clock_advance(800ms); // the search is not over yet
    EXPECT_GE(finish().size(), 24);
    EXPECT_LT(servers.probes().size(), 40);
}

TEST_F(DiscoveryTest, ServersThatAnswerDuringALongCallbackAreFound) {
    Texts addresses;
    for (int i = 1; i <= 40; ++i) addresses.push_back("127.9.0." + std::to_string(i));
    Discovery &servers = serve({.addresses = addresses, .snmp_port = {}});
    std::vector<ServerRecord> found;
    const auto report = [&](TanvoroDiscoveredKyrelEx &) {
        EXPECT_TRUE(eventually([&] { return servers.probes().size() == addresses.size(); }));
        clock_advance(2s);
    };
    EXPECT_EQ(run({.seconds = 1, .low = "127.9.0.1", .high = "127.9.0.40", .report = report}, found),
              TANVORO_RESULT_OK);
    EXPECT_EQ(found.size(), addresses.size());
}

TEST_F(DiscoveryTest, ShortRecordsCarryTheFirstDevice) {
    serve({.addresses = {"127.9.0.1"}, .name = "one", .devices = {"A", "B"}});
    serve({.addresses = {"127.9.0.2"}, .name = "two", .devices = {}});
    const auto text = [](const TanvoroDiscoveredKyrel &server) {
        return std::string(server.address) + " " + server.name + " " +
               (server.device_name ? server.device_name : "-");
    };
    const Texts expected = {"127.9.0.1 one A", "127.9.0.2 two -"};
    Texts reported, listed;
    struct State {
        decltype(text) &write;
        Texts &texts;
    } state{text, reported};
    const auto callback = [](TanvoroDiscoveredKyrel *server, void *pointer) {
        auto &state = *static_cast<State *>(pointer);
        state.texts.push_back(state.write(*server));
    };
    clock_set_speed(1); // both searches take their second
    Ticket canceled;
    EXPECT_EQ(DISCOV_getKyrelListExCallback(1, "127.9.0.1", "127.9.0.2", callback, &state, canceled),
              TANVORO_RESULT_OK);
    EXPECT_EQ(NB_cancel(canceled), TANVORO_RESULT_OK); // which it does not heed
    TanvoroDiscoveredKyrel **list = nullptr;
    int32_t count = 0;
    EXPECT_EQ(DISCOV_getKyrelListEx(1, &list, &count, "127.9.0.1", "127.9.0.2", nullptr), TANVORO_RESULT_OK);
    for (int32_t i = 0; i < count; ++i) listed.push_back(text(*list[i]));
    EXPECT_EQ(DISCOV_freeKyrelList(&list, count, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(canceled.result(), TANVORO_RESULT_OK);
    for (Texts *texts : {&listed, &reported}) {
        std::ranges::sort(*texts);
        EXPECT_EQ(*texts, expected);
    }
    EXPECT_EQ(DISCOV_getKyrelListEx(-1, &list, &count, "127.9.0.1", "127.9.0", nullptr), TANVORO_RESULT_BAD_PARAM);
    EXPECT_EQ(count, 0);
}

TEST(DiscoveryAddresses, AreReadAsRangesAndBroadcasts) {
    const struct {
        const char *low, *high;
        std::optional<Targets> targets;
    } cases[] = {
        {"10.1.2.3", "10.1.2.9", Targets{0x0A010203, 0x0A010209}},
        {" 10.1.2.3 x", "010.1.2.003", Targets{0x0A010203, 0x0A010203}},
        {"192.168.7.0/24", "", Targets{0xC0A807FF, 0xC0A807FF, true}},
        {"10.1.2.3/32", "", Targets{0x0A010203, 0x0A010203, true}},
        {"10.1.2.3/0", "", Targets{0xFFFFFFFF, 0xFFFFFFFF, true}},
        {"10.1.2.0/255.255.255.0", "", Targets{0x0A0102FF, 0x0A0102FF, true}},
        {"10.1.2.3", "10.1.2", {}},
        {"10.1.2.3", "10.1.2.256", {}},
        {"4294967306.1.2.3", "10.1.2.3", {}},
        {"0.0.0.0", "10.1.2.3", {}},
        {"-1.2.3.4", "10.1.2.3", {}},
        {"10.1.2.3/33", "", {}},
        {"10.1.2.3/-1", "", {}},
        {"0.0.0.0/8", "", {}},
        {"10.1.2.0/0.0.0.0", "", {}},
        {"10.1.2.0/255.0", "", {}},
        {"10.1", "", {}},
    };
    for (const auto &[low, high, expected] : cases) {
        const std::optional<Targets> targets = read_targets(low, high);
        ASSERT_EQ(targets.has_value(), expected.has_value()) << low;
        if (!targets) continue;
        EXPECT_EQ(targets->first, expected->first) << low;
        EXPECT_EQ(targets->last, expected->last) << low;
        EXPECT_EQ(targets->broadcast, expected->broadcast) << low;
    }
    EXPECT_TRUE(is_between("10.0.0.1", "10.0.0.1", "10.0.0.9"));
    EXPECT_FALSE(is_between("10.0.1.0", "10.0.0.1", "10.0.0.255"));
    EXPECT_FALSE(is_between("9.255.255.255", "10.0.0.0", "11.0.0.0"));
    EXPECT_FALSE(is_between("press", "10.0.0.1", "10.0.0.9"));
    EXPECT_TRUE(is_between("press", "255.255.255.255", "255.255.255.255"));
    EXPECT_TRUE(is_between("10.1.2.0", "10.1.2.0/24", "10.1.2.0/24"));
    EXPECT_FALSE(is_between("10.1.2.7", "10.1.2.0/24", "10.1.2.0/24"));
}

TEST(DiscoveryAddresses, TellWhetherAHostIsThisComputer) {
    const std::pair<std::string, int32_t> hosts[] = {
        {"127.0.0.1", 1}, {host_name(), 1}, {host_addresses().at(0), 1}, {"127.0.0.9", 0}, {"", 0}};
    for (const auto &[host, local] : hosts) {
        int32_t flag = -1;
        EXPECT_EQ(DISCOV_isHostLocal(host.c_str(), &flag, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(flag, local) << host;
    }
    EXPECT_EQ(DISCOV_isHostLocal(nullptr, nullptr, nullptr), TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL);
}

TEST(DiscoveryAddresses, NobodyHasToReadWhatIsSaidAboutThem) {
    const auto say = [] {
        int ends[2];
        if (::pipe(ends) != 0) std::exit(1);
        for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) ::dup2(ends[1], stream);
        for (const int end : ends) ::close(end);
        DISCOV_isHostLocal("127.0.0.1", nullptr, nullptr);
        read_targets("10.1", "");
        read_probe_reply({}, "");
        std::fflush(stdout);
        ::_exit(0); // without what a sanitizer says at the end
    };
    EXPECT_EXIT(say(), testing::ExitedWithCode(0), "");
}

TEST(DiscoverySettingsFile, MayHoldAnything) {
    const auto names = [](std::string_view text) {
        Texts names;
        for (const ServerRecord &server : read_settings(text, everywhere, everywhere))
            names.push_back(std::string(server->address) + " " + server->name);
        return names;
    };
    EXPECT_EQ(names("x\n[Press 1] x\nServerName=first\nServerName= \tpress \nIPXAddr=1"), Texts{"press  Press 1"});
    EXPECT_EQ(names("x\n[a]\nServerName=1\nIPXAddr=\n[b]\nServerName=1\nIPXAddr=\n"), Texts{"1 a"});
    for (const char *text : {"", "x", "[a]\nServerName=1\nIPXAddr=\n", "x\nDevice1=1\nIPXAddr=\n",
                             "x\n[a]\nIPXAddr=\n", "x\n[a\nServerName=1\nIPXAddr=\n", "x\n[a]\nServerName=1"})
        EXPECT_EQ(names(text), Texts()) << text;
}

TEST(DiscoveryMessages, AreThoseOfAnyAgent) {
    const DiscoverySettings settings;
    EXPECT_EQ(
        pack({.community = "public", .request = 1574622875, .object = settings.name_object()}),
        bytes_of("30 2F 02 01 00 04 06 70 75 62 6C 69 63 A0 22 02 04 5D DA D6 9B 02 01 00 02 01 00 30 14 30 12 "
                 "06 0E 2B 06 01 04 01 81 FD 59 01 01 01 03 01 00 05 00"));
    const std::string value =
        "30 36 02 01 00 04 06 70 75 62 6C 69 63 A2 29 02 04 5D DA D6 9B 02 01 00 02 01 00 30 1B "
        "30 19 06 0E 2B 06 01 04 01 81 FD 59 01 01 01 03 01 00 04 07 50 72 65 73 73 20 31";
    // Another agent writes all lengths in three bytes.
    const std::string wide =
        "30 82 00 40 02 01 00 04 06 70 75 62 6C 69 63 A2 82 00 31 02 04 5D DA D6 9B 02 01 00 02 01 00 30 82 00 21 "
        "30 "
        "82 00 1D 06 82 00 0E 2B 06 01 04 01 81 FD 59 01 01 01 03 01 00 04 82 00 07 50 72 65 04 01 62 31";
    const std::pair<const std::string &, const char *> answers[] = {{value, "Press 1"}, {wide, "Pre\4\1b1"}};
    for (const auto &[digits, text] : answers) {
        const Datagram bytes = bytes_of(digits);
        const std::optional<SnmpMessage> message = read_snmp(bytes);
        ASSERT_TRUE(message) << text;
        EXPECT_EQ(message->kind, SnmpMessage::Response);
        EXPECT_EQ(message->object, settings.name_object());
        EXPECT_EQ(message->text, text);
        for (size_t size = 0; size < bytes.size(); ++size)
            EXPECT_FALSE(read_snmp(std::span(bytes).first(size))) << size;
    }
    const std::optional<SnmpMessage> missing = read_snmp(
        bytes_of("30 30 02 01 00 04 06 70 75 62 6C 69 63 A2 23 02 04 5D DA D6 9B 02 01 02 02 01 01 30 15 30 "
                 "13 06 0F 2B 06 01 04 01 81 FD 59 01 03 02 01 01 04 03 05 00"));
    ASSERT_TRUE(missing);
    EXPECT_EQ(missing->status, SnmpMessage::NoSuchName);
    EXPECT_FALSE(missing->text);
}

TEST(DiscoveryMessages, AProbeReplyIsWholeOrNone) {
    const std::string fields("\0\0\0\0Press\0\0\0\0\1A\0at A\0v\0w\0x\0y\0\0z\0", 32);
    const auto read = [](std::string text) {
        const size_t size = text.size() + 4;
        text.insert(0, {0, 0, static_cast<char>(size >> 8), static_cast<char>(size)});
        return read_probe_reply({reinterpret_cast<const uint8_t *>(text.data()), text.size()}, "10.0.0.1");
    };
    const ServerRecord server = read(fields);
    ASSERT_TRUE(server);
    EXPECT_STREQ(server->name, "Press");
    EXPECT_STREQ(server->device_names[0], "A");
    EXPECT_STREQ(server->device_strs[0], "at A");
    ASSERT_EQ(server->attributes->num_attributes, 6);
    EXPECT_STREQ(server->attributes->keys[5], "JMI version");
    EXPECT_STREQ(server->attributes->values[5], "z");
    EXPECT_TRUE(read(fields + "more"));
    for (size_t size = 0; size < fields.size(); ++size) EXPECT_FALSE(read(fields.substr(0, size))) << size;
    for (const char *count : {"\x7f\xff\xff\xff", "\xff\xff\xff\xff", "\x80\0\0\0"})
        EXPECT_FALSE(read(std::string(fields).replace(10, 4, count, 4)));
    for (const char count : {127, -128}) { // more devices than a server can have
        const std::string many = std::string(fields).replace(13, 1, 1, count).append(2 * 128, '\0');
        EXPECT_EQ(static_cast<bool>(read(many)), count == 127);
    }
    EXPECT_FALSE(read_probe_reply(Datagram{0, 0, 0, 100, 0, 0}, "10.0.0.1")); // it says another length
}

} // namespace
