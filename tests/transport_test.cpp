// Both ends of the wire, with a server that knows no procedures: whatever a test makes of the requests.
#include "platform/greeting.h"
#include "platform/server_end.h"
#include "platform/ticket.h"
#include "wire.h"

#include <arpa/inet.h>
#include <atomic>
#include <cmath>
#include <csignal>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <future>
#include <latch>
#include <linux/filter.h>
#include <list>
#include <map>
#include <net/if.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sched.h>
#include <semaphore>
#include <set>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

/// While this is true, the system has no room for another watch.
static std::atomic<bool> watches_are_refused{false};

extern "C" [[gnu::visibility("default")]] int epoll_ctl(int loop, int operation, int descriptor,
                                                        epoll_event *event) noexcept {
    static const auto system = reinterpret_cast<decltype(&epoll_ctl)>(::dlsym(RTLD_NEXT, "epoll_ctl"));
    if (operation != EPOLL_CTL_ADD || !watches_are_refused) return system(loop, operation, descriptor, event);
    errno = ENOSPC;
    return -1;
}

namespace tanvoro {
namespace {

std::string text_of(std::span<const uint8_t> bytes) {
    return {bytes.begin(), bytes.end()};
}
std::span<const uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const uint8_t *>(text.data()), text.size()};
}

using Handler = std::function<void(ServerEnd &, Request &)>;

void echo(ServerEnd &end, Request &request) {
    if (request.kind == Request::Kind::Call && !request.one_way)
        end.reply(request.id, 0, request.body.bytes(), request.sealed);
}

/// Serves each client on a thread of its own.
class TestServer {
public:
    explicit TestServer(Handler handler = echo, const ListenOptions &options = {}, Welcome welcome = {})
        : handler_(std::move(handler)), listener_(listen(options)),
          accepting_([this, welcome] { accept(welcome); }) {}
    ~TestServer() {
        listener_->stop();
        accepting_.join();
        for (Client &client : clients_) client.end->cut();
        for (Client &client : clients_) client.thread.join();
    }

    int port() const { return listener_->port(); }
    ServerEnd &first() {
        while ((void)std::lock_guard(mutex_), clients_.empty()) std::this_thread::sleep_for(1ms);
        return *clients_.front().end;
    }

private:
    struct Client {
        explicit Client(std::unique_ptr<ServerEnd> end) : end(std::move(end)) {}

        std::unique_ptr<ServerEnd> end;
        std::thread thread;
    };

    void accept(const Welcome &welcome) {
        while (std::unique_ptr<ServerEnd> end = listener_->accept([&] { return welcome; })) {
            std::lock_guard lock(mutex_);
            Client &client = clients_.emplace_back(std::move(end));
            client.thread = std::thread([this, &end = *client.end] {
                Request request;
                while (end.receive(request)) handler_(end, request);
                end.cut();
            });
        }
    }

    Handler handler_;
    std::unique_ptr<Listener> listener_;
    std::mutex mutex_;
    std::list<Client> clients_;
    std::thread accepting_;
};

struct Client : BareConnection {
    explicit Client(int port, int32_t ssl_mode = 0, const char *host = "127.0.0.1")
        : BareConnection(port, 0, ssl_mode, host) {}

    int32_t call(const RemoteCall &call) const { return trpc_call(handle.uid, call, reply); }
    std::string ask(std::string_view request, const char *name = "echo", bool sealed = false) const {
        Buffer answer;
        int32_t status =
            trpc_call(handle.uid, {.name = name, .request = bytes_of(request), .sealed = sealed}, answer);
        return status < 0 ? "failure " + std::to_string(status) : text_of(answer.bytes());
    }

    mutable Buffer reply;
};

/// Waits for the end of a ticket.
int32_t result_of(TanvoroNBTicket &ticket, const Bound::Line &line) {
    const Bound bound(line, [&] { nb_cancel(&ticket); });
    int32_t value = 0;
    nb_wait_check_progress_and_destroy(&ticket, nullptr, nullptr, &value);
    return value;
}

/// Waits for what another thread is to tell.
template <class T>
T news(std::future<T> future, const Bound::Line &line = Bound::Line::current()) {
    if (future.wait_for(60s) == std::future_status::ready) return future.get();
    ADD_FAILURE_AT(line.file, line.number) << "nobody has told this in a minute";
    return T();
}

/// A call on a ticket.
struct TicketedCall {
    TicketedCall(const Client &client, RemoteCall call) : client(client), call(call) {
        this->call.ticket = &ticket;
        trpc_nb_spawn2(&ticket, {[](void *self) { return static_cast<TicketedCall *>(self)->run(); }, this},
                       "call");
    }
    int32_t run() {
        sigset_t all; // the library's threads block them, but the request may be in LockedMemory
        ::sigfillset(&all);
        ::pthread_sigmask(SIG_UNBLOCK, &all, nullptr);
        return trpc_call(client.handle.uid, call, reply);
    }
    int32_t result(const Bound::Line &line = Bound::Line::current()) { return result_of(ticket, line); }

    const Client &client;
    RemoteCall call;
    Buffer reply;
    TanvoroNBTicket ticket{};
};

/// With the clock in the test's hands from the start, nobody waits for longer than it says.
const bool clock_is_ours = (clock_set_speed(1), true);

// ---- Calls

TEST(Transport, CarriesCallsOfAnySize) {
    TestServer server([](ServerEnd &end, Request &request) {
        if (request.procedure == "unknown") return end.refuse_procedure(request.id);
        if (request.procedure == "status") return end.reply(request.id, -7246, bytes_of("not sent"));
        EXPECT_EQ(request.major, 3);
        EXPECT_EQ(request.minor, 57);
        EXPECT_EQ(request.fingerprint, "match");
        echo(end, request);
    });
    Client client(server.port());
    ASSERT_GT(client.handle.uid, 0);
    EXPECT_EQ(client.version, 17);
    for (size_t size : {0, 1, 16000, 16384, 20000, 300000, 5000000}) {
        std::string request(size, 'a');
        for (size_t i = 0; i < size; i += 997) request[i] = static_cast<char>('a' + i % 26);
        int32_t length = client.call(
            {.name = "echo", .request = bytes_of(request), .major = 3, .minor = 57, .fingerprint = "match"});
        ASSERT_EQ(length, static_cast<int32_t>(size));
        EXPECT_TRUE(text_of(client.reply.bytes()) == request) << size;
        EXPECT_EQ(client.reply.data()[size], 0);
    }
    EXPECT_EQ(client.call({.name = "unknown"}), call_unknown_procedure);
    EXPECT_EQ(client.call({.name = "status"}), -7246);
    EXPECT_EQ(trpc_call(client.handle.uid + 1000, {.name = "echo"}, client.reply), call_link_lost);
}

TEST(Transport, ServesManyThreadsOnOneConnection) {
    // Some answers come late and out of order, from other threads; every tenth request is large.
    std::list<std::future<void>> late;
    TestServer server([&](ServerEnd &end, Request &request) {
        if (request.id % 7 != 0) return echo(end, request);
        auto moved = std::make_shared<Request>(std::move(request));
        late.push_back(std::async(std::launch::async, [&end, moved] {
            std::this_thread::sleep_for(1ms);
            echo(end, *moved);
        }));
    });
    Client client(server.port());
    std::vector<std::thread> threads;
    std::atomic<int> wrong{0};
    for (int thread = 0; thread < 8; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 300; ++i) {
                std::string request(i % 10 == 0 ? 200000 : 50, static_cast<char>('a' + (thread + i) % 26));
                if (client.ask(request) != request) ++wrong;
            }
        });
    for (std::thread &thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

void fill_the_socket(bool sealed) {
    std::atomic<bool> slow{true};
    std::string received;
    TestServer server([&](ServerEnd &end, Request &request) {
        while (slow) std::this_thread::sleep_for(1ms);
        if (!request.one_way) return end.reply(request.id, 0, bytes_of(received));
        received += text_of(request.body.bytes()).substr(0, 3);
    });
    Client client(server.port());
    slow = false;
    EXPECT_EQ(client.ask("", "what came", sealed), "");
    slow = true;
    // The server does not read: at some point the socket is full, and nothing piles up here.
    clock_set_speed(20);
    std::string piece(128 * 1024, '.');
    size_t sent = 0;
    std::string expected;
    for (; sent < 1000; ++sent) {
        std::string number = std::to_string(100 + sent);
        piece.replace(0, 3, number);
        int32_t status = client.call(
            {.name = "push", .request = bytes_of(piece), .timeout_seconds = 1, .one_way = true, .sealed = sealed});
        if (status == 0) expected += number;
        if (status != 0) {
            EXPECT_EQ(status, call_timed_out);
            break;
        }
    }
    EXPECT_LT(sent, 400u) << "50 MB are more than the sockets and the server's queue may hold";
    clock_set_speed(1);
    slow = false;
    std::string all = client.ask("");
    // The piece that ran out of time may have gone out later, as a whole.
    EXPECT_TRUE(all.starts_with(expected));
    EXPECT_LE(all.size(), expected.size() + 3);
}

TEST(Transport, KeepsOneWayCallsInOrderAndWaitsForTheSocket) {
    for (const bool sealed : {false, true}) {
        SCOPED_TRACE(sealed ? "sealed" : "open");
        fill_the_socket(sealed);
    }
}

TEST(Transport, HearsThatAOneWayProcedureIsMissing) {
    TestServer server([](ServerEnd &end, Request &request) {
        if (request.procedure == "missing") return end.refuse_one_way(request.procedure);
        if (!request.one_way) echo(end, request);
    });
    Client client(server.port()), other(server.port());
    for (const char *procedure : {"push", "missing", "missing"})
        EXPECT_EQ(client.call({.name = procedure, .one_way = true}), 0);
    for (const Client *each : {&client, &other}) EXPECT_EQ(each->call({.name = "echo"}), 0);
    EXPECT_TRUE(trpc_refused_one_way(client.handle.uid, "missing"));
    EXPECT_FALSE(trpc_refused_one_way(client.handle.uid, "push"));
    EXPECT_FALSE(trpc_refused_one_way(other.handle.uid, "missing"));
}

TEST(Transport, CancelsCallsAndTellsTheServer) {
    std::promise<void> reached;
    std::promise<uint32_t> canceled;
    TestServer server([&](ServerEnd &end, Request &request) {
        if (request.kind == Request::Kind::Cancel) return canceled.set_value(request.id);
        if (request.procedure == "hang") return reached.set_value();
        echo(end, request);
    });
    Client client(server.port());
    TicketedCall hanging(client, {.name = "hang"});
    news(reached.get_future());
    EXPECT_EQ(client.ask("others go on"), "others go on");
    nb_cancel(&hanging.ticket);
    EXPECT_EQ(hanging.result(), call_canceled);
    EXPECT_GT(news(canceled.get_future()), 0u);
    EXPECT_EQ(client.ask("still here"), "still here");
}

TEST(Transport, PassesProgressOnToTheTicket) {
    std::promise<void> seen;
    auto after = seen.get_future().share();
    TestServer server([&](ServerEnd &end, Request &request) {
        end.progress(request.id, 10, 2);
        end.progress(request.id, 25, 1);
        after.wait();
        end.reply(request.id, 0, {});
    });
    Client client(server.port());
    TicketedCall call(client, {.name = "long"});
    float percent = 0;
    int32_t count = 0;
    while (count < 3) {
        nb_check_progress(&call.ticket, &percent, &count, nullptr);
        std::this_thread::sleep_for(1ms);
    }
    EXPECT_EQ(percent, 25);
    seen.set_value();
    EXPECT_EQ(call.result(), 0);
}

TEST(Transport, BelievesNoAbsurdProgress) {
    const struct {
        float percent;
        int32_t count;
        float seen;
    } reports[] = {{20, 1, 20}, {NAN, 1, 20},      {100, 1, 99}, {250, 1, 99},
                   {-3, 1, 0},  {INFINITY, 1, 99}, {5, -7, 5}};
    std::binary_semaphore next{0};
    TestServer server([&](ServerEnd &end, Request &request) {
        for (const auto &report : reports) {
            next.acquire();
            end.progress(request.id, report.percent, report.count);
        }
        next.acquire();
        end.reply(request.id, 0, {});
    });
    Client client(server.port());
    TicketedCall call(client, {.name = "long"});
    int32_t counted = 0;
    for (const auto &report : reports) {
        next.release();
        counted += std::max(report.count, 0);
        float percent = -1;
        int32_t count = -1;
        EXPECT_TRUE(eventually([&] {
            nb_check_progress(&call.ticket, &percent, &count, nullptr);
            return percent == report.seen && count == counted;
        })) << report.percent
            << " shows as " << percent << ", " << count;
    }
    next.release();
    EXPECT_EQ(call.result(), 0);
}

TEST(Transport, LimitsTheTimeOfACall) {
    std::vector<uint32_t> ids;
    TestServer server([&](ServerEnd &end, Request &request) {
        if (request.kind != Request::Kind::Call) return;
        ids.push_back(request.id);
        if (ids.size() < 2) return clock_advance(5s);
        end.reply(ids[0], 0, bytes_of("too late"));
        end.reply(ids[1], 0, bytes_of("in time"));
    });
    Client client(server.port());
    EXPECT_EQ(client.call({.name = "first", .timeout_seconds = 5}), call_timed_out);
    EXPECT_EQ(client.ask(""), "in time");
}

TEST(Transport, LimitsTheTimeOfACallWhileItsReplyArrives) {
    Authority authority;
    ::setenv("SSL_CERT_FILE", authority.file().c_str(), 1);
    constexpr int pieces = 2000; // take ten seconds
    std::atomic<bool> given_up;
    const auto trickle = [&](ServerEnd &end, Request &request) {
        if (request.kind != Request::Kind::Call) return;
        std::string header = text_of(FrameStart(FrameType::Reply, request.id).bytes(pieces * 16 * 1024));
        for (int i = 0; i < pieces && !given_up; ++i) {
            end.raw(bytes_of(header + std::string(16 * 1024, 'a')));
            header.clear();
            if (i == 5) clock_advance(5s);
            std::this_thread::sleep_for(5ms);
        }
    };
    TestServer plain(trickle), tls(trickle, authority.server("127.0.0.1"));
    std::vector<uint8_t> room(pieces * 16 * 1024);
    for (const auto &[server, mode] : {std::pair(&plain, 0), std::pair(&tls, 1)}) {
        Client client(server->port(), mode);
        given_up = false;
        EXPECT_EQ(client.call({.name = "long", .timeout_seconds = 5, .landing = {.room = room}}), call_timed_out)
            << "TLS: " << mode;
        given_up = true;
    }
}

/// A way to a server on which requests are slow.
class SlowRoad {
public:
    /// With `piece`, so many bytes of a request pass every 50 milliseconds, and few more find room here.
    SlowRoad(const sockaddr *from, const sockaddr *to, socklen_t size, int piece = 0)
        : piece_(piece), thread_([this, entrance = listen_at(from, size), to, size] {
              const int client = ::accept(entrance, nullptr, nullptr),
                        server = ::socket(to->sa_family, SOCK_STREAM, 0);
              EXPECT_EQ(::connect(server, to, size), 0);
              std::thread back([&] { carry(server, client, false); });
              carry(client, server, true);
              back.join();
              for (int socket : {entrance, client, server}) ::close(socket);
          }) {}
    ~SlowRoad() { thread_.join(); }

    std::atomic<size_t> carried{0};
    std::atomic<bool> slow{true};

private:
    int listen_at(const sockaddr *address, socklen_t size) const {
        const int entrance = ::socket(address->sa_family, SOCK_STREAM, 0), room = 8 * piece_;
        if (piece_ != 0) ::setsockopt(entrance, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
        EXPECT_EQ(::bind(entrance, address, size), 0);
        EXPECT_EQ(::listen(entrance, 1), 0);
        return entrance;
    }
    void carry(int from, int to, bool requests) {
        std::vector<char> bytes(requests && piece_ != 0 ? static_cast<size_t>(piece_) : 64 * 1024);
        ssize_t count;
        while ((count = ::recv(from, bytes.data(), bytes.size(), 0)) > 0 &&
               ::send(to, bytes.data(), static_cast<size_t>(count), MSG_NOSIGNAL) == count) {
            if (!requests) continue;
            carried += static_cast<size_t>(count);
            if (slow && count > 1024) std::this_thread::sleep_for(50ms);
        }
        for (int socket : {from, to}) ::shutdown(socket, SHUT_RDWR);
    }

    const int piece_;
    std::thread thread_;
};

TEST(Transport, LimitsTheTimeOfACallWhileItsRequestLeaves) {
    Authority authority;
    ::setenv("SSL_CERT_FILE", authority.file().c_str(), 1);
    const std::string request(40 * 1024 * 1024, 'x');
    const auto give_up = [&](const Client &client, SlowRoad &road) {
        std::thread clock([&, before = road.carried.load()] {
            EXPECT_TRUE(eventually([&] { return road.carried > before + 256 * 1024; }));
            clock_advance(5s);
        });
        EXPECT_EQ(client.call({.name = "long", .request = bytes_of(request), .timeout_seconds = 5}),
                  call_timed_out);
        EXPECT_LT(road.carried, request.size() / 2);
        road.slow = false;
        clock.join();
        tanvoro_trpc_io_disconnect(client.handle.uid);
    };
    TestServer plain, tls(echo, authority.server("127.0.0.1"));
    for (const TestServer *server : {&plain, &tls}) {
        SCOPED_TRACE(server == &tls ? "TLS" : "plain");
        sockaddr_in from{}, to{};
        from.sin_family = to.sin_family = AF_INET;
        from.sin_addr.s_addr = to.sin_addr.s_addr = ::htonl(INADDR_LOOPBACK);
        to.sin_port = ::htons(static_cast<uint16_t>(server->port()));
        from.sin_port = ::htons(static_cast<uint16_t>(TestServer().port())); // free again
        SlowRoad road(reinterpret_cast<sockaddr *>(&from), reinterpret_cast<sockaddr *>(&to), sizeof to);
        give_up(Client(::ntohs(from.sin_port), server == &tls), road);
    }

    const LocalFolder local;
    TestServer pipe(echo, {.pipe = local.path("pipe")});
    std::filesystem::rename(local.path("pipe"), local.path("server"));
    sockaddr_un from{.sun_family = AF_UNIX, .sun_path = {}}, to = from;
    local.path("pipe").copy(from.sun_path, sizeof from.sun_path - 1);
    local.path("server").copy(to.sun_path, sizeof to.sun_path - 1);
    SCOPED_TRACE("pipe");
    SlowRoad road(reinterpret_cast<sockaddr *>(&from), reinterpret_cast<sockaddr *>(&to), sizeof to);
    Client client(plain.port());
    EXPECT_EQ(trpc_dpipe_init(client.handle.uid, local.path("pipe").c_str()), 0);
    give_up(client, road);
}

TEST(Transport, LargeRequestsTakeTurns) {
    constexpr int callers = 20, rounds = 20;
    std::map<std::string, int> last;
    int number = 0, most = 0; // requests from one of a caller's to his next
    TestServer server([&](ServerEnd &end, Request &request) {
        std::this_thread::sleep_for(1ms); // so that they wait for each other
        int &before = last[request.procedure];
        if (++number > callers && before > 0) most = std::max(most, number - before);
        before = number;
        end.reply(request.id, 0, {});
    });
    Client client(server.port());
    const std::string bytes(1024 * 1024, 'x');
    std::vector<std::thread> threads;
    for (int i = 0; i < callers; i++)
        threads.emplace_back([&, name = std::to_string(i)] {
            Buffer reply;
            for (int round = 0; round < rounds; round++)
                EXPECT_EQ(trpc_call(client.handle.uid, {.name = name.c_str(), .request = bytes_of(bytes)}, reply),
                          0);
        });
    for (std::thread &thread : threads) thread.join();
    EXPECT_LE(most, 3 * callers);
}

/// Runs something on a ticket that is canceled meanwhile.
template <class Work>
int32_t run_canceled(Work work, std::chrono::microseconds after = 100ms) {
    TanvoroNBTicket ticket{};
    EXPECT_EQ(nb_begin(&ticket, "canceled"), 0);
    std::thread canceling([&] {
        std::this_thread::sleep_for(after);
        nb_cancel(&ticket);
    });
    const int32_t result = work(&ticket);
    canceling.join();
    nb_end(ticket.ticket_id, result);
    nb_wait_check_progress_and_destroy(&ticket, nullptr, nullptr, nullptr);
    return result;
}

TEST(Transport, WhoeverLeavesPassesHisTurnOn) {
    TestServer server([](ServerEnd &end, Request &request) {
        if (request.kind == Request::Kind::Call) end.reply(request.id, 0, {});
    });
    Client client(server.port());
    const Bound bound(Bound::Line::current(), [&] { tanvoro_trpc_io_disconnect(client.handle.uid); });
    const std::string bytes(1024 * 1024, 'x');
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 8; thread++)
        threads.emplace_back([&, thread] {
            for (int round = 0; round < 50; round++) {
                const bool sealed = thread % 4 == 0; // the first ones make the session first
                Buffer reply;
                const int32_t status = run_canceled(
                    [&](TanvoroNBTicket *ticket) {
                        return trpc_call(client.handle.uid,
                                         {.name = "large",
                                          .request = bytes_of(bytes).first(round % 5 == 0 ? 10 : bytes.size()),
                                          .sealed = sealed,
                                          .ticket = ticket},
                                         reply);
                    },
                    std::chrono::microseconds(thread * round * 20));
                EXPECT_TRUE(status == 0 || status == call_canceled) << status;
            }
        });
    for (std::thread &thread : threads) thread.join();
    EXPECT_EQ(client.call({.name = "last", .request = bytes_of(bytes), .timeout_seconds = 30}), 0);
}

TEST(Transport, ASlowRoadIsNoBrokenLink) {
    TestServer server([](ServerEnd &end, Request &request) { end.reply(request.id, 0, {}); });
    sockaddr_in from{}, to{};
    from.sin_family = to.sin_family = AF_INET;
    from.sin_addr.s_addr = to.sin_addr.s_addr = ::htonl(INADDR_LOOPBACK);
    to.sin_port = ::htons(static_cast<uint16_t>(server.port()));
    from.sin_port = ::htons(static_cast<uint16_t>(TestServer().port())); // free again
    // It takes 40 KB in a second, but its system only tells when there is room for many more again.
    SlowRoad road(reinterpret_cast<sockaddr *>(&from), reinterpret_cast<sockaddr *>(&to), sizeof to, 2048);
    Client client(::ntohs(from.sin_port));
    const std::string request(200 * 1024, 'x');
    clock_set_speed(18); // the server is probed after less than half a second
    EXPECT_EQ(client.call({.name = "long", .request = bytes_of(request)}), 0);
    clock_set_speed(1);
    tanvoro_trpc_io_disconnect(client.handle.uid);
}

TEST(Transport, ASlowServerIsNotCutOffByTheSystem) {
    TestServer server([](ServerEnd &end, Request &request) {
        if (!request.one_way) return end.reply(request.id, 0, {});
        std::this_thread::sleep_for(5s);
    });
    Client client(server.port());
    tanvoro_set_idle_timeout(client.handle.uid, 2); // whoever calls has a little more patience
    EXPECT_EQ(client.call({.name = "pause", .one_way = true}), 0);
    const std::string request(32 * 1024 * 1024, 'x'); // no socket takes so much
    EXPECT_EQ(client.call({.name = "long", .request = bytes_of(request), .idle_timeout_seconds = 3}), 0);
}

/// Sends the thread that makes it a signal every few milliseconds, as profilers and players do, for 10 seconds at
/// most: whoever begins his wait anew with each of them is free then.
class Ticks {
public:
    Ticks()
        : former_(std::signal(SIGUSR1, [](int) {})), thread_([this, waiting = ::pthread_self()] {
              for (; left > 0; --left) {
                  ::pthread_kill(waiting, SIGUSR1);
                  std::this_thread::sleep_for(4ms);
              }
          }) {}
    ~Ticks() {
        EXPECT_GT(left.exchange(0), 0) << "the wait has not ended before the signals";
        thread_.join();
        std::signal(SIGUSR1, former_);
    }

private:
    std::atomic<int> left{2500};
    void (*const former_)(int);
    std::thread thread_;
};

TEST(Transport, SignalsLeaveEveryWaitItsEnd) {
    Authority authority;
    ::setenv("SSL_CERT_FILE", authority.file().c_str(), 1);
    const LocalFolder local;
    std::promise<void> end;
    const auto hang = [ended = end.get_future().share()](ServerEnd &connection, Request &request) {
        if (request.procedure == "first") return echo(connection, request);
        ended.wait();
    };
    TestServer plain(hang), tls(hang, authority.server("127.0.0.1")), pipe(hang, {.pipe = local.path("pipe")});
    const std::string large(32 * 1024 * 1024, 'x'); // no socket takes so much
    clock_set_speed(10);
    const struct {
        const char *name;
        const TestServer &server;
        bool sealed = false;
        bool over_pipe = false;
    } roads[] = {{"plain", plain}, {"TLS", tls}, {"sealed", plain, true}, {"pipe", plain, false, true}};
    for (const auto &road : roads)
        for (const std::string &request : {std::string(), large}) {
            SCOPED_TRACE(road.name + std::string(request.empty() ? ", for the answer" : ", for the socket"));
            Client client(road.server.port(), &road.server == &tls);
            EXPECT_EQ(client.ask("", "first", road.sealed), "");
            if (road.over_pipe) {
                EXPECT_EQ(trpc_dpipe_init(client.handle.uid, local.path("pipe").c_str()), 0);
            }
            EXPECT_EQ(client.call({.name = "hang", .one_way = true}), 0);
            RemoteCall call{.name = "hang", .request = bytes_of(request), .sealed = road.sealed};
            const Ticks ticks;
            EXPECT_EQ(run_canceled([&](TanvoroNBTicket *ticket) {
                          call.ticket = ticket;
                          return client.call(call);
                      }),
                      call_canceled);
            call.ticket = nullptr;
            call.timeout_seconds = 1; // by now the socket is full from the start
            EXPECT_EQ(client.call(call), call_timed_out);
        }
    end.set_value();

    const int silent = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    socklen_t length = sizeof address;
    ::listen(silent, 10);
    ::getsockname(silent, reinterpret_cast<sockaddr *>(&address), &length);
    const auto open = [&](int32_t ssl_mode, int32_t timeout_seconds, TanvoroNBTicket *ticket) {
        int32_t version = 0;
        return tanvoro_trpc_io_initialize("127.0.0.1", ntohs(address.sin_port), &version, timeout_seconds, ssl_mode,
                                          ticket);
    };
    for (const int32_t ssl_mode : {0, 1}) {
        SCOPED_TRACE(ssl_mode == 0 ? "greeting" : "TLS handshake");
        const Ticks ticks;
        EXPECT_LT(open(ssl_mode, 1, nullptr), 0);
        EXPECT_LT(run_canceled([&](TanvoroNBTicket *ticket) { return open(ssl_mode, 0, ticket); }), 0);
    }
    ::close(silent);
    clock_set_speed(1);
}

#ifndef __SANITIZE_ADDRESS__ // which needs descriptors of its own
TEST(Transport, CancelsWithoutDescriptorsLeft) {
    TestServer server([](ServerEnd &, Request &) {});
    Client client(server.port());
    rlimit former, few;
    ::getrlimit(RLIMIT_NOFILE, &former);
    few = former;
    few.rlim_cur = 3;
    ::setrlimit(RLIMIT_NOFILE, &few);
    EXPECT_EQ(
        run_canceled([&](TanvoroNBTicket *ticket) { return client.call({.name = "hang", .ticket = ticket}); }),
        call_canceled);
    ::setrlimit(RLIMIT_NOFILE, &former);
}
#endif

// ---- Calls without a thread

/// A call that ends its ticket itself.
struct Started : StartedCall {
    explicit Started(const Client &client, RemoteCall call = {.name = "slow"}) {
        EXPECT_EQ(nb_begin(&ticket, "started"), 0);
        call.ticket = &ticket;
        answer = trpc_start_call(client.handle.uid, call, *this);
        if (answer != 0) nb_end(ticket.ticket_id, answer);
    }
    void ended(int32_t status, Buffer &bytes) noexcept override {
        reply = std::move(bytes);
        ++ends;
        nb_end(ticket.ticket_id, status);
    }
    int32_t now() {
        int32_t value = 0;
        nb_check_progress(&ticket, nullptr, nullptr, &value);
        return value;
    }
    int32_t result(const Bound::Line &line = Bound::Line::current()) { return result_of(ticket, line); }

    TanvoroNBTicket ticket{};
    int32_t answer;
    std::atomic<int> ends{0};
    Buffer reply;
};

TEST(StartedCalls, EndInEveryWay) {
    const struct {
        const char *name;
        int32_t result;
        std::function<void(ServerEnd &, TanvoroNBTicket &, uint32_t id)> happens;
        int32_t timeout_seconds = 0;
    } ways[] = {
        {"answered", 6, [](ServerEnd &end, auto &, uint32_t id) { end.reply(id, 0, bytes_of("answer")); }},
        {"refused", call_unknown_procedure, [](ServerEnd &end, auto &, uint32_t id) { end.refuse_procedure(id); }},
        {"canceled", call_canceled, [](ServerEnd &, TanvoroNBTicket &ticket, uint32_t) { nb_cancel(&ticket); }},
        {"cut", call_link_lost, [](ServerEnd &end, auto &, uint32_t) { end.cut(); }},
        {"late", call_timed_out, [](ServerEnd &, auto &, uint32_t) { clock_advance(5s); }, 5},
    };
    for (const auto &way : ways)
        for (int waiting = 0; waiting < 3; ++waiting) {
            SCOPED_TRACE(std::string(way.name) + ", " + std::to_string(waiting) + " wait");
            std::promise<uint32_t> asked;
            TestServer server([&](ServerEnd &, Request &request) {
                if (request.kind == Request::Kind::Call) asked.set_value(request.id);
            });
            Client client(server.port());
            Started call(client, {.name = "slow", .timeout_seconds = way.timeout_seconds});
            std::vector<std::thread> threads;
            for (int i = 0; i < waiting; ++i) threads.emplace_back([&] { nb_wait(&call.ticket); });
            const uint32_t id = news(asked.get_future());
            EXPECT_EQ(call.now(), TANVORO_RESULT_PENDING);
            if (waiting != 0) std::this_thread::sleep_for(2ms); // so that they do
            way.happens(server.first(), call.ticket, id);
            EXPECT_TRUE(eventually([&] { return call.now() != TANVORO_RESULT_PENDING; }));
            for (std::thread &thread : threads) thread.join();
            EXPECT_EQ(call.result(), way.result);
            EXPECT_EQ(call.ends, 1);
        }
}

TEST(StartedCalls, NoticeAServerThatHasGoneSilent) {
    std::promise<void> end;
    auto ended = end.get_future().share();
    TestServer deaf([&](ServerEnd &, Request &) { ended.wait(); });
    Client client(deaf.port());
    Started call(client);
    const Moment start = clock_now();
    while (call.now() == TANVORO_RESULT_PENDING && clock_now() - start < 100s) {
        std::this_thread::sleep_for(20ms);
        clock_advance(1s);
    }
    EXPECT_GE(clock_now() - start, 16s) << "8 seconds of silence, and as many for the probe";
    EXPECT_LT(clock_now() - start, 100s);
    tanvoro_trpc_io_disconnect(client.handle.uid);
    EXPECT_EQ(call.result(), call_link_lost);
    end.set_value();
}

TEST(StartedCalls, AreNotSentWhenTheSocketCannotTakeThem) {
    std::promise<void> end;
    auto ended = end.get_future().share();
    std::atomic<int> arrived{0};
    TestServer server([&](ServerEnd &connection, Request &request) {
        ended.wait();
        ++arrived;
        echo(connection, request);
    });
    Client client(server.port());
    const std::string large(1024 * 1024, 'x'), larger = large + 'x';
    std::list<Started> calls;
    Started too_large(client, {.name = "echo", .request = bytes_of(larger)}); // for any socket, perhaps
    EXPECT_EQ(too_large.result(), call_must_wait);
    do calls.emplace_back(client, RemoteCall{.name = "echo", .request = bytes_of(large)});
    while (calls.back().answer == 0 && calls.size() < 100);
    EXPECT_EQ(calls.back().answer, call_must_wait);
    end.set_value();
    for (Started &call : calls) {
        const int32_t result = call.result();
        EXPECT_EQ(result, call.answer == 0 ? static_cast<int32_t>(large.size()) : call_must_wait);
        EXPECT_TRUE(call.answer != 0 || text_of(call.reply.bytes()) == large);
    }
    EXPECT_EQ(arrived, static_cast<int>(calls.size()) - 1);
}

TEST(StartedCalls, TakeNoThreadsAndCallBackOnWorkers) {
    std::vector<uint32_t> ids;
    std::atomic<int> callbacks{0};
    TestServer server([&](ServerEnd &end, Request &request) {
        if (request.procedure == "echo") return echo(end, request);
        ids.push_back(request.id);
    });
    Client client(server.port());
    const auto threads = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
    struct Call : Started {
        using Started::Started;
        const Client *client = nullptr;
        std::atomic<int> *callbacks = nullptr;
    };
    const auto before = threads();
    std::list<Call> calls;
    for (int i = 0; i < 50; ++i) calls.emplace_back(client);
    EXPECT_EQ(client.ask("others go on"), "others go on"); // by now the server knows them all
    EXPECT_LE(threads(), before + 1) << "the event loop may be new";
    for (Call &call : calls) {
        call.client = &client;
        call.callbacks = &callbacks;
        const auto ask = [](char *state) { // who reads the replies could not do that
            auto &call = *reinterpret_cast<Call *>(state);
            EXPECT_EQ(call.client->ask("from a callback"), "from a callback");
            ++*call.callbacks;
        };
        nb_register_callback(&call.ticket, ask, reinterpret_cast<char *>(&call));
    }
    for (uint32_t id : ids) server.first().reply(id, 0, {});
    EXPECT_EQ(calls.front().result(), 0); // one is waited for, the others are not
    EXPECT_TRUE(eventually([&] { return callbacks == 50; }));
    for (auto call = std::next(calls.begin()); call != calls.end(); ++call) EXPECT_EQ(call->result(), 0);
}

TEST(StartedCalls, LeaveAProbeItsTime) {
    std::promise<void> end;
    auto ended = end.get_future().share();
    TestServer deaf([&](ServerEnd &, Request &) { ended.wait(); });
    Client client(deaf.port());
    const auto pass = [](std::chrono::seconds time) {
        clock_advance(time);
        std::this_thread::sleep_for(20ms); // so that the event loop looks
    };
    Started patient(client);
    pass(8s); // the server is probed
    Started brief(client, {.name = "brief", .timeout_seconds = 1});
    pass(1s);
    EXPECT_TRUE(eventually([&] { return brief.now() == call_timed_out; }));
    EXPECT_EQ(patient.now(), TANVORO_RESULT_PENDING) << "the probe has 8 seconds, whoever else ends meanwhile";
    end.set_value();
    nb_cancel(&patient.ticket);
    EXPECT_EQ(patient.result(), call_canceled);
    brief.result();
}

/// Runs the clock on while a call waits, not so fast that a server that is there seems to be silent.
int32_t call_while_time_passes(const Client &client, std::chrono::seconds time,
                               const RemoteCall &request = {.name = "slow"},
                               const Bound::Line &line = Bound::Line::current()) {
    clock_set_speed(20);
    const Moment end = clock_now() + time;
    auto call = std::async(std::launch::async, [&] { return client.call(request); });
    while (call.wait_for(1ms) != std::future_status::ready && clock_now() < end) continue;
    clock_set_speed(1);
    if (call.wait_for(0s) != std::future_status::ready) tanvoro_trpc_io_disconnect(client.handle.uid);
    return news(std::move(call), line);
}

TEST(Transport, LeavesRepliesWhereTheCallerHasRoom) {
    constexpr size_t size = 100000;
    const std::string answer = "head" + std::string(size, 'a');
    std::promise<void> go_on;
    TestServer server([&, after = go_on.get_future().share()](ServerEnd &end, Request &request) {
        if (request.procedure != "halting") return end.reply(request.id, 0, bytes_of(answer));
        std::string frame(
            reinterpret_cast<const char *>(FrameStart(FrameType::Reply, request.id).bytes(answer.size()).data()),
            sizeof(FrameHeader));
        frame += answer;
        end.raw(bytes_of(frame).first(50000));
        after.wait();
        end.raw(bytes_of(frame).subspan(50000));
    });
    Client client(server.port());
    std::vector<uint8_t> room(size);
    size_t landed = 0;
    RemoteCall call{.name = "whole", .landing = {.before = 4, .room = room}, .landed = &landed};
    for (int i = 0; i < 100 && landed != size; ++i) { // unless another thread happens to read it
        EXPECT_EQ(client.call(call), static_cast<int32_t>(answer.size()));
        EXPECT_TRUE(text_of(client.reply.bytes()) + text_of(std::span(room).first(landed)) == answer);
    }
    EXPECT_EQ(landed, size);

    call.landing.room = std::span(room).first(size - 1); // too small: the reply comes as a whole
    EXPECT_EQ(client.call(call), static_cast<int32_t>(answer.size()));
    EXPECT_EQ(landed, 0u);
    EXPECT_TRUE(text_of(client.reply.bytes()) == answer);

    // The caller gives up in the middle. From then on the room is not touched.
    call = {.name = "halting", .timeout_seconds = 5, .landing = {.before = 4, .room = room}, .landed = &landed};
    EXPECT_EQ(call_while_time_passes(client, 30s, call), call_timed_out);
    std::ranges::fill(room, 'b');
    go_on.set_value();
    EXPECT_TRUE(client.ask("", "whole") == answer);
    EXPECT_TRUE(text_of(room) == std::string(size, 'b'));
}

// ---- Links that fail

TEST(Transport, TellsASlowServerFromABrokenLink) {
    std::promise<void> end;
    auto ended = end.get_future().share();
    std::atomic<int> calls{0};
    TestServer slow([&](ServerEnd &, Request &) { ++calls; });      // never answers, but is there
    TestServer deaf([&](ServerEnd &, Request &) { ended.wait(); }); // does not even read
    Client patient(slow.port()), lost(deaf.port());
    const Moment start = clock_now();
    EXPECT_EQ(call_while_time_passes(lost, 100s), call_link_lost);
    EXPECT_GE(clock_now() - start, 16s) << "8 seconds of silence, and as many for the probe";
    EXPECT_LT(clock_now() - start, 100s);
    std::thread answer([&, end = clock_now() + 40s] {
        while (clock_now() < end) std::this_thread::sleep_for(1ms);
        slow.first().reply(1, -5, {});
    });
    EXPECT_EQ(call_while_time_passes(patient, 200s), -5);
    answer.join();
    end.set_value();
}

TEST(Transport, GivesUpAServerThatTakesNothing) {
    std::promise<void> end;
    auto ended = end.get_future().share();
    TestServer deaf([&](ServerEnd &, Request &) { ended.wait(); });
    const std::string large(32 * 1024 * 1024, 'x'); // no socket takes so much
    for (const bool one_way : {false, true}) {
        const RemoteCall first{.name = "first", .one_way = true},
            push{.name = "push", .request = bytes_of(large), .one_way = one_way};
        Client canceled(deaf.port());
        EXPECT_EQ(canceled.call(first), 0);
        TicketedCall call(canceled, push);
        std::this_thread::sleep_for(50ms); // mostly enough for the socket to be full
        nb_cancel(&call.ticket);
        EXPECT_EQ(call.result(), call_canceled);

        Client lost(deaf.port());
        EXPECT_EQ(lost.call(first), 0);
        const Moment start = clock_now();
        EXPECT_EQ(call_while_time_passes(lost, 100s, push), call_link_lost);
        EXPECT_GE(clock_now() - start, 16s);
        EXPECT_LT(clock_now() - start, 100s);
        EXPECT_EQ(lost.call({.name = "next"}), call_link_lost);
    }
    end.set_value();
}

/// A network of the test's own, which can be cut: nobody answers then, and nobody says so.
class OwnNetwork {
public:
    OwnNetwork()
        : former_(::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)), there_(::unshare(CLONE_NEWNET) == 0) {
        set_up(true);
    }
    ~OwnNetwork() {
        if (there_) ::setns(former_, CLONE_NEWNET);
        ::close(former_);
    }

    explicit operator bool() const noexcept { return there_; }
    void cut() { set_up(false); }

private:
    void set_up(bool up) {
        if (!there_) return;
        ifreq loopback{};
        std::strcpy(loopback.ifr_name, "lo");
        loopback.ifr_flags = up ? IFF_UP : 0;
        const int any = ::socket(AF_INET, SOCK_DGRAM, 0);
        EXPECT_EQ(::ioctl(any, SIOCSIFFLAGS, &loopback), 0);
        ::close(any);
    }

    const int former_;
    const bool there_;
};

TEST(Transport, NoticesADeadPathWhileNobodyCalls) {
    for (const bool writes : {false, true}) {
        SCOPED_TRACE(writes ? "after the last bytes" : "while it only listens");
        OwnNetwork network;
        if (!network) GTEST_SKIP() << "needs the right to make a network";
        TestServer server;
        TanvoroServerHandleExtension extension;
        extension.fubar = connection_up;
        extension.idle_timeout_secs = 1;
        Client client(server.port());
        tanvoro_init_packager(&client.handle, &extension);
        EXPECT_EQ(client.ask("first"), "first");
        std::this_thread::sleep_for(300ms); // until both ends have confirmed what they got, and the path is silent
        network.cut();
        const auto start = std::chrono::steady_clock::now();
        if (writes) {
            EXPECT_EQ(client.call({.name = "last", .one_way = true}), 0);
        }
        EXPECT_EQ(extension.fubar, connection_up);
        EXPECT_TRUE(eventually([&] { return extension.fubar == connection_lost; }));
        EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 10s) << "a second of silence, and one for the answer";
    }
}

/// Has the server hear nothing of its one client, as when a cable is out.
class SilentPath {
public:
    explicit SilentPath(int port) {
        for (int descriptor = 3; descriptor < 1024; ++descriptor) {
            sockaddr_in own{}, peer{};
            socklen_t length = sizeof own;
            if (::getsockname(descriptor, reinterpret_cast<sockaddr *>(&own), &length) == 0 &&
                own.sin_port == htons(static_cast<uint16_t>(port)) &&
                ::getpeername(descriptor, reinterpret_cast<sockaddr *>(&peer), &length) == 0)
                server_ = descriptor;
        }
        sock_filter drop = BPF_STMT(BPF_RET | BPF_K, 0);
        const sock_fprog program{1, &drop};
        EXPECT_EQ(::setsockopt(server_, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program), 0);
    }
    ~SilentPath() {
        const int any = 0;
        EXPECT_EQ(::setsockopt(server_, SOL_SOCKET, SO_DETACH_FILTER, &any, sizeof any), 0);
    }

private:
    int server_ = -1;
};

TEST(Transport, DeliversNoCallThatHasFailed) {
    const struct {
        int failure;
        int limit;         // in seconds
        Milliseconds rest; // of the silence: the system's last attempt may just be due when the call ends
    } cases[] = {{call_link_lost, 0, 0ms}, {call_timed_out, 2, 500ms}};
    for (const auto &[failure, limit, rest] : cases) {
        SCOPED_TRACE(failure);
        std::atomic<int> received = 0;
        TestServer server([&](ServerEnd &end, Request &request) {
            received += request.kind == Request::Kind::Call;
            echo(end, request);
        });
        Client client(server.port());
        tanvoro_set_idle_timeout(client.handle.uid, 1);
        EXPECT_EQ(client.ask("first"), "first");
        {
            const SilentPath silence(server.port());
            Started call(client, {.name = "late", .timeout_seconds = limit, .idle_timeout_seconds = 1});
            EXPECT_TRUE(eventually([&] { return call.now() != TANVORO_RESULT_PENDING; }));
            EXPECT_EQ(call.result(), failure);
            std::this_thread::sleep_for(rest);
        }
        std::this_thread::sleep_for(3s); // so long the system would still try
        EXPECT_EQ(received, 1);
    }
}

/// A writer that has had to wait for the server leaves nothing behind that a disconnect would undo.
TEST(Transport, ASlowServerGetsWhatWasSentBeforeADisconnect) {
    std::counting_semaphore<> turns{0};
    std::atomic<int> sent = 0, received = 0;
    TestServer server([&](ServerEnd &, Request &) {
        turns.acquire();
        ++received;
    });
    clock_set_speed(0);
    {
        Client client(server.port());
        const std::string piece(128 * 1024, '.');
        std::atomic<bool> enough = false, over = false;
        std::thread program([&] {
            for (; !enough; ++sent)
                EXPECT_EQ(client.call({.name = "push", .request = bytes_of(piece), .one_way = true}), 0);
            over = true;
        });
        for (int before = -1; before != sent; std::this_thread::sleep_for(100ms)) before = sent;
        clock_advance(9s);
        std::this_thread::sleep_for(100ms);
        for (enough = true; !over; std::this_thread::sleep_for(1ms)) turns.release();
        program.join();
    }
    clock_set_speed(1);
    turns.release(sent);
    EXPECT_TRUE(eventually([&] { return received == sent; })) << received << " of " << sent;
}

TEST(Transport, SurvivesLinksThatAreCutAtAnyMoment) {
    for (int round = 0; round < 40; ++round) {
        std::atomic<int> left{1 + round * 7};
        TestServer server([&](ServerEnd &end, Request &request) {
            if (--left <= 0) return end.cut();
            echo(end, request);
        });
        Client client(server.port());
        std::vector<std::thread> threads;
        for (int thread = 0; thread < 8; ++thread)
            threads.emplace_back([&] {
                Buffer reply;
                int32_t status;
                std::string request(round % 2 == 0 ? 10 : 30000, 'x');
                do status = trpc_call(client.handle.uid, {.name = "echo", .request = bytes_of(request)}, reply);
                while (status > 0);
                EXPECT_EQ(status, call_link_lost);
            });
        if (round % 5 == 4) tanvoro_trpc_io_disconnect(client.handle.uid);
        for (std::thread &thread : threads) thread.join();
    }
}

TEST(Transport, EndsTheLinkWhenTheServerBreaksTheRules) {
    const std::string header("\x08\x00\x00\x00\x00\x00\x04\x00\x01\x00\x00\x00\x00\x00\x00\x00", 16);
    auto frame = [&](size_t place, char value) {
        std::string changed = header;
        changed[place] = value;
        return changed + std::string(8, 'x');
    };
    const std::string streams[] = {
        std::string(100, '\xff'),      // a length of four gigabytes
        std::string(100, '\0'),        // no type
        frame(6, 99),                  // an unknown one
        frame(6, 3),                   // a request
        frame(6, 11),                  // sealed in a session that does not exist
        frame(6, 12),                  // moved to nowhere
        frame(6, 6).substr(0, 16 + 8), // progress without its percentage
        frame(6, 8),                   // a message without its arguments
        frame(3, 0x70).substr(0, 20),  // a reply that ends before its 1.8 gigabytes
    };
    for (const std::string &stream : streams) {
        TestServer server([&](ServerEnd &end, Request &) {
            end.raw(bytes_of(stream));
            end.cut();
        });
        Client client(server.port());
        EXPECT_EQ(client.ask(""), "failure " + std::to_string(call_link_lost)) << stream;
    }
}

TEST(Transport, BelongsToTheProcessThatOpenedIt) {
    TestServer server;
    Client client(server.port());
    ASSERT_EQ(client.ask("before"), "before");
    const pid_t child = ::fork();
    if (child == 0) {
        Buffer reply;
        bool lost = trpc_call(client.handle.uid, {.name = "echo"}, reply) == call_link_lost;
#ifndef __SANITIZE_THREAD__        // which bears no new threads in a child
        Client own(server.port()); // to the server in the parent
        lost = lost && own.handle.uid > client.handle.uid && own.ask("child") == "child";
#endif
        ::_exit(lost ? 0 : 1);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(client.ask("after"), "after");
}

// ---- Opening

TEST(Transport, SaysWhyItCannotOpen) {
    auto open = [](int port, int32_t version = 0, int32_t timeout = 5, const char *host = "127.0.0.1") {
        return tanvoro_trpc_io_initialize(host, port, &version, timeout, 0);
    };
    EXPECT_EQ(open(1), open_refused);
    EXPECT_EQ(open(1, 0, 5, "no such host"), open_host_not_found);
    TestServer old(echo, {}, {.version = 11});
    EXPECT_EQ(open(old.port(), 12), open_version_refused);
    int32_t version = 0;
    tanvoro_trpc_io_disconnect(tanvoro_trpc_io_initialize("localhost", old.port(), &version, 5, 0));
    EXPECT_EQ(version, 11);
    TestServer closed(echo, {}, {.refusal = open_denied});
    EXPECT_EQ(open(closed.port()), open_denied);

    clock_set_speed(50);
    TestServer silent(echo, {}, {.silent = true});
    EXPECT_EQ(open(silent.port(), 0, 2), open_refused);
    clock_set_speed(1);
    TanvoroNBTicket ticket{};
    int port = silent.port();
    trpc_nb_spawn2(&ticket,
                   {[](void *port) {
                        int32_t version = 0;
                        return tanvoro_trpc_io_initialize("127.0.0.1", *static_cast<int *>(port), &version, 0, 0);
                    },
                    &port},
                   "open");
    std::this_thread::sleep_for(10ms);
    nb_cancel(&ticket);
    int32_t result = 0;
    nb_wait_check_progress_and_destroy(&ticket, nullptr, nullptr, &result);
    EXPECT_EQ(result, open_refused);
}

TEST(Transport, ChecksTheCertificateOfATlsServer) {
    Authority trusted, other;
    ::setenv("SSL_CERT_FILE", trusted.file().c_str(), 1);
    TestServer good(echo, trusted.server("127.0.0.1"));
    TestServer wrong_host(echo, trusted.server("127.0.0.9"));
    TestServer unknown(echo, other.server("127.0.0.1"));
    TestServer plain;

    for (int32_t mode : {1, 2}) {
        Client client(good.port(), mode);
        ASSERT_GT(client.handle.uid, 0);
        std::string request(700000, 'q');
        EXPECT_TRUE(client.ask(request) == request);
        EXPECT_EQ(Client(wrong_host.port(), mode).handle.uid, open_certificate_refused);
        EXPECT_EQ(Client(unknown.port(), mode).handle.uid, open_certificate_refused);
        EXPECT_EQ(Client(plain.port(), mode).handle.uid, open_no_tls);
    }
    EXPECT_EQ(Client(good.port()).handle.uid, open_no_server) << "plain to a TLS server";
    ::unsetenv("SSL_CERT_FILE");
}

// ---- Messages

/// Collects the messages of a connection.
struct Audience {
    explicit Audience(const Client &client, std::function<void(const TanvoroConMessage &)> action = {})
        : action(std::move(action)) {
        con_add_callback(client.handle.uid, receive, this);
    }
    ~Audience() { leave(); }
    void leave() { con_delete_callback(receive, this); }

    static void receive(TanvoroConMessage *message, void *self) {
        auto &audience = *static_cast<Audience *>(self);
        EXPECT_STREQ(message->data, message->data_length == 0 ? "" : "text");
        if (audience.action) audience.action(*message);
        std::lock_guard lock(audience.mutex);
        audience.codes.push_back(message->code);
        audience.changed.notify_all();
    }
    std::vector<int32_t> wait_for(size_t count) {
        std::unique_lock lock(mutex);
        changed.wait_for(lock, 60s, [&] { return codes.size() >= count; });
        return codes;
    }

    std::function<void(const TanvoroConMessage &)> action;
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<int32_t> codes;
};

/// At each call sends a message of every code that somebody wants.
void tell_all(ServerEnd &end, Request &request) {
    static std::mutex mutex;
    static std::map<int32_t, std::set<int32_t>> all; // by the number of the connection
    std::lock_guard lock(mutex);
    std::set<int32_t> &wanted = all[end.con_handle()];
    if (request.kind == Request::Kind::Interest && request.wanted) wanted.insert(request.code);
    if (request.kind == Request::Kind::Interest && !request.wanted) wanted.erase(request.code);
    if (request.kind != Request::Kind::Call) return;
    for (int32_t code : wanted)
        end.message({.code = code, .arg2 = code == 76000, .data_length = 4, .data = "text"});
    echo(end, request);
}

void want(Client &client, int32_t code) {
    con_set_interests(client.handle.uid, {&code, 1}, never);
}

void want_no_more(Client &client, int32_t code) {
    con_unset_interest(client.handle.uid, code);
}

TEST(Transport, DeliversMessagesInOrderWhileCallbacksCall) {
    TestServer server(tell_all);
    Client client(server.port());
    want(client, 10);
    want(client, 20);
    want(client, 20); // by somebody else, who loses interest later
    want_no_more(client, 20);
    want(client, 30);
    want_no_more(client, 30);
    want_no_more(client, 30); // once too often
    std::atomic<int> asked{0};
    Audience audience(client, [&](const TanvoroConMessage &message) {
        EXPECT_EQ(message.uid, client.handle.uid);
        if (message.code != 10 || asked++ >= 3) return;
        EXPECT_EQ(client.ask("back"), "back"); // which brings two more
    });
    Audience other(client);
    client.ask("");
    const std::vector<int32_t> expected{10, 20, 10, 20, 10, 20, 10, 20};
    EXPECT_EQ(audience.wait_for(8), expected);
    EXPECT_EQ(other.wait_for(8), expected);
    EXPECT_EQ(check_monitor_host_status(client.handle.uid), 0);
    want(client, 76000);
    client.ask("");
    EXPECT_EQ(check_monitor_host_status(client.handle.uid), 1);
}

TEST(Transport, DeliversMessagesWithoutRoomForAnotherWatch) {
    struct Place {
        TestServer server{tell_all};
        Client client{server.port()};
        Audience audience{client};
    } places[3];
    for (Place &place : places) want(place.client, 10);
    watches_are_refused = true;
    for (Place &place : places) EXPECT_EQ(place.client.ask("one"), "one");
    for (size_t i = 1; i < 5; ++i) {
        for (Place &place : places) EXPECT_EQ(place.audience.wait_for(i).size(), i);
        std::this_thread::sleep_for(20ms); // so that the event loop has looked after the last ones
        for (Place &place : places) place.server.first().message({.code = 10, .data_length = 4, .data = "text"});
    }
    watches_are_refused = false;
}

TEST(Transport, WaitsForACallbackThatItTakesOut) {
    TestServer server(tell_all);
    Client client(server.port());
    Client second(server.port());
    want(client, 10);
    want(second, 10);
    std::promise<void> inside, leave;
    std::atomic<bool> returned{false};
    Audience busy(client, [&](const TanvoroConMessage &) {
        inside.set_value();
        news(leave.get_future());
        returned = true;
    });
    Audience elsewhere(second);
    client.ask("");
    client.ask("");
    news(inside.get_future());
    second.ask("");
    EXPECT_EQ(elsewhere.wait_for(1).size(), 1u) << "a callback that waits holds up only its own connection";

    std::thread removing([&] {
        busy.leave();
        EXPECT_TRUE(returned);
    });
    tanvoro_trpc_io_disconnect(client.handle.uid); // does not wait for it
    std::this_thread::sleep_for(5ms);
    leave.set_value();
    removing.join();
    EXPECT_EQ(busy.codes.size(), 1u);

    Audience *self = nullptr;
    Audience leaving(second, [&](const TanvoroConMessage &) { self->leave(); });
    self = &leaving;
    second.ask("");
    second.ask("");
    EXPECT_EQ(elsewhere.wait_for(3).size(), 3u);
    EXPECT_EQ(leaving.codes.size(), 1u);
}

TEST(Transport, GivesACallbackNothingThatCameBeforeIt) {
    TestServer server(tell_all);
    Client client(server.port());
    want(client, 10);
    std::latch busy(1);
    Audience first(client, [&](const TanvoroConMessage &) { busy.wait(); });
    client.ask("");
    client.ask("");
    Audience second(client);
    want_no_more(client, 10);
    want(client, 20);
    client.ask("");
    busy.count_down();
    EXPECT_EQ(second.wait_for(1), std::vector{20});
    EXPECT_EQ(first.wait_for(3), (std::vector{10, 10, 20}));
}

TEST(Transport, CarriesSubscriptionsOverToTheNextConnection) {
    TestServer server(tell_all);
    Client client(server.port());
    const int32_t first = client.handle.uid;
    want(client, 10);
    Audience audience(client);
    client.close(0);
    want(client, 20); // while there is no connection

    client.handle.uid = tanvoro_trpc_io_initialize("127.0.0.1", server.port(), &client.version, 10, 0);
    EXPECT_GT(client.handle.uid, first);
    tanvoro_init_packager(&client.handle, nullptr);
    client.ask("");
    EXPECT_EQ(audience.wait_for(2), (std::vector<int32_t>{10, 20}));
    con_unset_interest(first, 10); // by one who knows only the old number
    client.ask("");
    EXPECT_EQ(audience.wait_for(3), (std::vector<int32_t>{10, 20, 20}));

    client.close(1);
    EXPECT_EQ(con_delete_callback(Audience::receive, &audience), -1) << "dropped with the handle";
}

// ---- Sealed frames

TEST(Transport, SealsEverythingWhileEncrypted) {
    TestServer server([&](ServerEnd &end, Request &request) {
        if (request.procedure == "encrypt") end.set_encrypted(true);
        echo(end, request);
    });
    Relay relay(server.port());
    {
        Client client(relay.own_port);
        client.ask("", "encrypt");
        set_encrypted(client.handle.uid, true, 0);
        Audience audience(client);
        server.first().message({.code = 5, .data_length = 4, .data = "text"});
        EXPECT_EQ(audience.wait_for(1).size(), 1u);
        EXPECT_EQ(client.ask("words", "procedure"), "words");
    }
    const std::string seen = relay.end();
    for (const char *hidden : {"text", "words", "procedure"})
        EXPECT_EQ(seen.find(hidden), std::string::npos) << hidden;
}

TEST(Transport, SealsSecrets) {
    std::atomic<int> sealed{0};
    TestServer server([&](ServerEnd &end, Request &request) {
        if (request.sealed) ++sealed;
        if (request.procedure == "leak") return end.reply(request.id, 0, bytes_of("leaked secret"), true);
        echo(end, request);
    });
    Relay relay(server.port());
    {
        Client client(relay.own_port);
        EXPECT_EQ(client.ask("open words"), "open words");
        EXPECT_EQ(client.ask("", "leak"), "failure " + std::to_string(call_no_reply));
        EXPECT_EQ(sealed, 0);
        EXPECT_EQ(client.call({.name = "secret push", .one_way = true, .sealed = true}), 0);

        std::vector<std::thread> threads; // the first ones make the session together
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&, thread] {
                std::string secret(thread == 0 ? 500000 : 20, static_cast<char>('K' + thread));
                EXPECT_TRUE(client.ask(secret, "secret procedure", true) == secret);
            });
        for (std::thread &thread : threads) thread.join();
        EXPECT_EQ(sealed, 5);
    }
    const std::string seen = relay.end();
    EXPECT_NE(seen.find("open words"), std::string::npos);
    for (const char *secret : {"KKKKKKKK", "LLLLLLLL", "secret"})
        EXPECT_EQ(seen.find(secret), std::string::npos) << secret;
}

/// A server that a test makes of the bare frames of its one client. What it does not answer has no answer.
class FrameServer {
public:
    using Answer = std::function<void(int socket, const Frame &frame)>;
    explicit FrameServer(Answer answer) : answer_(std::move(answer)), socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        socklen_t length = sizeof address;
        ::listen(socket_, 1);
        ::getsockname(socket_, reinterpret_cast<sockaddr *>(&address), &length);
        port = ntohs(address.sin_port);
        thread_ = std::thread([this] { serve(::accept(socket_, nullptr, nullptr)); });
    }
    ~FrameServer() {
        thread_.join();
        ::close(socket_);
    }

    static bool send(int socket, FrameStart start, std::string_view body = {}) {
        const std::string frame = text_of(start.bytes(body.size())) + std::string(body);
        return ::send(socket, frame.data(), frame.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(frame.size());
    }

    int port;

private:
    void serve(int client) {
        FrameReader reader;
        Frame frame;
        for (ssize_t count = 0; count >= 0;) {
            while (reader.next(frame) == FrameReader::Next::Frame) answer_(client, frame);
            const std::span<uint8_t> room = reader.room();
            count = ::recv(client, room.data(), room.size(), 0);
            if (count == 0) break;
            reader.received(static_cast<size_t>(std::max<ssize_t>(count, 0)));
        }
        ::close(client);
    }

    const Answer answer_;
    const int socket_;
    std::thread thread_;
};

TEST(Transport, TakesNoGreetingOfTwoGigabytes) {
    size_t taken = 0;
    {
        FrameServer server([&](int socket, const Frame &) {
            const std::string piece(1024 * 1024, '.');
            FrameStart welcome = welcome_frame({.version = 17});
            const std::span<const uint8_t> start = welcome.bytes(frame_body_max);
            for (ssize_t sent = ::send(socket, start.data(), start.size(), MSG_NOSIGNAL);
                 sent > 0 && taken < frame_body_max; taken += static_cast<size_t>(std::max<ssize_t>(sent, 0)))
                sent = ::send(socket, piece.data(), piece.size(), MSG_NOSIGNAL);
        });
        EXPECT_EQ(Client(server.port).handle.uid, open_no_server);
    }
    EXPECT_LT(taken, 64u * 1024 * 1024) << "the sockets may hold some";
}

/// The server's end of an inner session, which can say half a sentence.
class HalfSpokenSession {
public:
    HalfSpokenSession() : context_(SSL_CTX_new(TLS_server_method()), SSL_CTX_free) {
        Authority authority;
        const std::string file = authority.server("127.0.0.1").key_file;
        SSL_CTX_use_certificate_file(context_.get(), file.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context_.get(), file.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_set_num_tickets(context_.get(), 0);
        SSL_CTX_set_max_send_fragment(context_.get(), 512);
        SSL_CTX_set_session_ticket_cb(
            context_.get(),
            [](SSL *session, void *) { // makes the ticket longer than a record
                const std::string text(2000, '.');
                return SSL_SESSION_set1_ticket_appdata(SSL_get_session(session), text.data(), text.size());
            },
            nullptr, nullptr);
        session_.reset(SSL_new(context_.get()));
        SSL_set_bio(session_.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
        SSL_set_accept_state(session_.get());
    }

    /// What it answers in the handshake.
    std::string hear(std::span<const uint8_t> records) {
        BIO_write(SSL_get_rbio(session_.get()), records.data(), static_cast<int>(records.size()));
        SSL_do_handshake(session_.get());
        return said();
    }
    /// The first record of a longer handshake message.
    std::string half_a_message() {
        SSL_new_session_ticket(session_.get());
        SSL_do_handshake(session_.get());
        const std::string records = said();
        EXPECT_GT(records.size(), 1000u);
        return records.substr(0, 5 + 256 * static_cast<uint8_t>(records[3]) + static_cast<uint8_t>(records[4]));
    }

private:
    std::string said() {
        char *bytes;
        const long size = BIO_get_mem_data(SSL_get_wbio(session_.get()), &bytes);
        std::string records(bytes, static_cast<size_t>(size));
        BIO_reset(SSL_get_wbio(session_.get()));
        return records;
    }

    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context_;
    std::unique_ptr<SSL, decltype(&SSL_free)> session_{nullptr, SSL_free};
};

TEST(Transport, HalfAHandshakeMessageHoldsUpNoSealedCall) {
    HalfSpokenSession session;
    bool spoken = false;
    FrameServer server([&](int socket, const Frame &frame) {
        const uint32_t id = frame.header.id;
        if (frame.header.type == FrameType::Hello)
            FrameServer::send(socket, welcome_frame({.version = 17, .con_handle = 1001}));
        if (frame.header.type == FrameType::Secure)
            FrameServer::send(socket, FrameStart(FrameType::Reply, id), session.hear(frame.body));
        if (frame.header.type != FrameType::Sealed || std::exchange(spoken, true)) return;
        session.hear(frame.body);
        FrameServer::send(socket, FrameStart(FrameType::Sealed), session.half_a_message());
    });
    Client client(server.port);
    const RemoteCall call{.name = "secret", .timeout_seconds = 5, .sealed = true};
    EXPECT_EQ(call_while_time_passes(client, 60s, call), call_timed_out); // and the half has come
    const Moment start = clock_now();
    EXPECT_EQ(call_while_time_passes(client, 60s, call), call_link_lost) << "the session can say nothing more";
    EXPECT_LT(clock_now() - start, 30s);
}

/// Memory that nobody can read at first: who tries to stands still until it is unlocked.
class LockedMemory {
public:
    LockedMemory() {
        bytes_ = static_cast<uint8_t *>(::mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        awaited = locked = true;
        struct sigaction action {};
        action.sa_handler = [](int) {
            awaited = false;
            while (locked) ::poll(nullptr, 0, 1);
        };
        ::sigaction(SIGSEGV, &action, &former_);
    }
    ~LockedMemory() {
        unlock();
        ::sigaction(SIGSEGV, &former_, nullptr);
        ::munmap(bytes_, size);
    }

    std::span<const uint8_t> bytes() const { return {bytes_, size}; }
    bool wait_for_reader() const {
        return eventually([] { return !awaited; });
    }
    void unlock() {
        ::mprotect(bytes_, size, PROT_READ);
        locked = false;
    }

private:
    static constexpr size_t size = 4 * 1024 * 1024;
    static inline std::atomic<bool> awaited, locked;
    uint8_t *bytes_;
    struct sigaction former_;
};

TEST(Transport, ToSealALargeRequestHoldsUpNobodyElse) {
    TestServer server(tell_all);
    Client other(server.port()), client(server.port());
    want(other, 10);
    Audience audience(other);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(client.ask("secret", "echo", true), "secret");
    LockedMemory large;
    TicketedCall call(client, {.name = "echo", .request = large.bytes(), .sealed = true});
    ASSERT_TRUE(large.wait_for_reader());
    for (size_t i = 1; i < 50 && !HasFailure(); ++i) { // the event loop comes to look after the first one meanwhile
        server.first().message({.code = 10, .data_length = 4, .data = "text"});
        EXPECT_EQ(audience.wait_for(i).size(), i);
    }
    const auto canceling = std::async(std::launch::async, [&] { nb_cancel(&call.ticket); });
    EXPECT_EQ(canceling.wait_for(60s), std::future_status::ready);
    large.unlock();
    EXPECT_EQ(call.result(), call_canceled);
    EXPECT_EQ(client.ask("the next secret", "echo", true), "the next secret");
}

// ---- Local pipes

TEST(Transport, GoesOnOverALocalPipe) {
    const LocalFolder local;
    const std::string name = local.path("pipe");
    TestServer server(tell_all);
    const bool other_user = ::geteuid() == 0; // as whom the server runs
    if (other_user) {
        std::filesystem::permissions(local.path(), std::filesystem::perms::all);
        ASSERT_EQ(::seteuid(65534), 0);
    }
    TestServer pipe(tell_all, {.pipe = name});
    if (other_user) {
        ASSERT_EQ(::seteuid(0), 0);
    }
    Client client(server.port());
    want(client, 10);
    Audience audience(client);
    const sockaddr *address;
    int32_t length;
    EXPECT_EQ(tanvoro_get_connection_address(client.handle.uid, &address, &length), 0);
    EXPECT_NE(init_he_is_me(&client.handle), 0);
    EXPECT_EQ(client.ask("secret", "echo", true), "secret");

    std::atomic<bool> moved{false};
    std::vector<std::thread> threads; // their calls are under way while the connection moves
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 200 || !moved; ++i) {
                std::string request(thread == 0 ? 100000 : 10, static_cast<char>('a' + i % 26));
                ASSERT_TRUE(client.ask(request, "echo", thread == 1) == request);
            }
        });
    std::this_thread::sleep_for(5ms);
    EXPECT_NE(trpc_dpipe_init(client.handle.uid, "/no/such/pipe"), 0);
    EXPECT_EQ(tanvoro_is_pipe(&client.handle), 0);
    EXPECT_EQ(trpc_dpipe_init(client.handle.uid, name.c_str()), 0);
    EXPECT_EQ(client.ask("over the pipe"), "over the pipe");
    EXPECT_NE(tanvoro_is_pipe(&client.handle), 0);
    moved = true;
    for (std::thread &thread : threads) thread.join();
    EXPECT_LT(tanvoro_get_connection_address(client.handle.uid, &address, &length), 0);
    EXPECT_GE(audience.wait_for(800).size(), 800u);
}

/// A socket that is bound or connected to a local pipe.
int pipe_socket(const std::string &name, int (*join)(int, const sockaddr *, socklen_t)) {
    sockaddr_un address{AF_UNIX, {}};
    name.copy(address.sun_path, sizeof address.sun_path - 1);
    const int made = ::socket(AF_UNIX, SOCK_STREAM, 0);
    EXPECT_EQ(join(made, reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    return made;
}

TEST(Transport, TrustsOnlyThePipeOfItsServer) {
    const LocalFolder local;
    const std::string name = local.path("pipe"), strange = local.path("strange");
    TestServer server, pipe(echo, {.pipe = name});
    Client client(server.port());
    const int listening = pipe_socket(strange, ::bind);
    ::listen(listening, 1);
    std::thread stranger([&] { // has the server itself answer
        pollfd ends[2] = {{::accept(listening, nullptr, nullptr), POLLIN, 0},
                          {pipe_socket(name, ::connect), POLLIN, 0}};
        for (bool more = true; more && ::poll(ends, 2, -1) > 0;)
            for (int i = 0; more && i < 2; ++i) {
                char bytes[4096];
                if (!ends[i].revents) continue;
                const ssize_t count = ::read(ends[i].fd, bytes, sizeof bytes);
                more =
                    count > 0 && ::send(ends[1 - i].fd, bytes, static_cast<size_t>(count), MSG_NOSIGNAL) == count;
            }
        for (const pollfd &end : ends) ::close(end.fd);
    });
    EXPECT_NE(trpc_dpipe_init(client.handle.uid, strange.c_str()), 0);
    stranger.join();

    struct Move { // to a pipe at which nobody answers any more
        int32_t uid;
        const char *name;
    } move{client.handle.uid, strange.c_str()};
    TanvoroNBTicket ticket{};
    const Moment start = clock_now();
    trpc_nb_spawn2(&ticket,
                   {[](void *state) {
                        const Move &move = *static_cast<Move *>(state);
                        return trpc_dpipe_init(move.uid, move.name);
                    },
                    &move},
                   "move");
    std::this_thread::sleep_for(10ms);
    nb_cancel(&ticket);
    EXPECT_NE(result_of(ticket, Bound::Line::current()), 0);
    EXPECT_LT(clock_now() - start, 4s) << "a cancel ends the attempt";
    ::close(listening);
    EXPECT_EQ(client.ask("still here"), "still here");
    EXPECT_EQ(trpc_dpipe_init(client.handle.uid, name.c_str()), 0);
}

} // namespace
} // namespace tanvoro
