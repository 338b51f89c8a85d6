// Single calls: how long they take, and what they and the connections cost.
#include "bench/client.h"
#include "bench/measure.h"
#include "bench/measurements.h"
#include "bench/servers.h"

#include <algorithm>
#include <barrier>
#include <list>
#include <sys/resource.h>

namespace tanvoro::bench {

namespace {

/// A small call that asks for a text.
void ask(TanvoroSessionHandle *session) {
    char *title;
    require(JOBM_getJobAttribute(session, "100001", "title", &title, nullptr));
    tanvoro_free(title);
}

Exchange recorded_ask(int server_port) {
    return Recording(server_port, JOBM_openSession, JOBM_closeSession, ask).call("JOBM_getJobAttribute");
}

/// The same bytes over a bare socket.
class BareAsker {
public:
    BareAsker(int port, const Exchange &exchange)
        : socket_(connect_to(port)), request_(exchange.request), reply_(exchange.reply) {}
    void ask() {
        socket_.send(request_);
        socket_.receive(reply_.data(), reply_.size());
    }

private:
    BareSocket socket_;
    std::string request_, reply_;
};

/// The seconds that threads need which all do the same so many times. `work` gets the thread's number.
template <class Work>
double threaded(int threads, int times, Work work) {
    std::barrier start(threads + 1);
    std::list<std::thread> running;
    for (int thread = 0; thread < threads; ++thread)
        running.emplace_back([&, thread] {
            start.arrive_and_wait();
            for (int i = 0; i < times; ++i) work(thread);
        });
    start.arrive_and_wait();
    const Stopwatch watch;
    for (std::thread &thread : running) thread.join();
    return watch.seconds();
}

/// The seconds that the work takes so many times.
template <class Work>
double seconds_for(int times, Work work) {
    const Stopwatch watch;
    for (int i = 0; i < times; ++i) work();
    return watch.seconds();
}

/// How often this process had to wait or was interrupted.
long switches() {
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_nvcsw + usage.ru_nivcsw;
}

} // namespace

void measure_call(const Setting &setting) {
    constexpr int calls = 100;
    const Exchange exchange = recorded_ask(setting.server_port);
    const EchoServer echo(1, exchange.request.size(), exchange.reply);
    BareAsker baseline(echo.port(), exchange);
    Client client(setting.server_port);
    Session session(client, JOBM_openSession, JOBM_closeSession);
    const Comparison times = compare(
        setting.quick ? 50 : 500, [&] { return seconds_for(calls, [&] { ask(session); }); },
        [&] { return seconds_for(calls, [&] { baseline.ask(); }); });
    print_at_most("Time of a call, against the bare round trip", times.ratio(), 1.15);
    print_figure("What a call takes beyond it, in microseconds", (times.library - times.baseline) / calls * 1e6);
}

void measure_threads(const Setting &setting) {
    constexpr int threads = 8;
    constexpr int calls = 500;
    const Exchange exchange = recorded_ask(setting.server_port);
    const EchoServer shared(threads, exchange.request.size(), exchange.reply);
    std::list<EchoServer> own;
    std::list<BareAsker> baseline;
    std::vector<BareAsker *> of_shared, of_own;
    for (int i = 0; i < threads; ++i) {
        of_shared.push_back(&baseline.emplace_back(shared.port(), exchange));
        own.emplace_back(1, exchange.request.size(), exchange.reply, true);
        of_own.push_back(&baseline.emplace_back(own.back().port(), exchange));
    }
    std::list<Client> clients;
    std::list<Session> sessions;
    std::vector<TanvoroSessionHandle *> one, each;
    for (int i = 0; i < threads; ++i) {
        each.push_back(
            sessions.emplace_back(clients.emplace_back(setting.server_port), JOBM_openSession, JOBM_closeSession));
        one.push_back(each.front());
    }
    const auto measure = [&](const std::vector<TanvoroSessionHandle *> &library,
                             const std::vector<BareAsker *> &askers) {
        const Comparison times = compare(
            setting.quick ? 10 : 60,
            [&] { return threaded(threads, calls, [&](int thread) { ask(library[thread]); }); },
            [&] { return threaded(threads, calls, [&](int thread) { askers[thread]->ask(); }); });
        return 1 / times.ratio();
    };
    print_at_least("Calls a second of 8 threads, against 8 bare clients of one server thread",
                   measure(one, of_shared), 0.7);
    print_figure("The same against 8 bare clients that have a server thread each", measure(one, of_own));
    setting.server->spread(true);
    print_figure("And when the 8 threads have a connection each", measure(each, of_own));
    setting.server->spread(false);
}

void measure_allocations(const Setting &setting) {
    constexpr int calls = 10000;
    Client client(setting.server_port);
    Session session(client, JOBM_openSession, JOBM_closeSession);
    for (int i = 0; i < calls / 10; ++i) ask(session);
    const HeapWatch heap;
    for (int i = 0; i < calls; ++i) ask(session);
    print_at_most("Allocations of a call: request, reply, output", static_cast<double>(heap.allocations()) / calls,
                  3);
}

void measure_idle(const Setting &setting) {
    constexpr int number = 100;
    using namespace std::chrono_literals;
    std::list<Client> clients;
    for (int i = 0; i < number / 10; ++i) clients.emplace_back(setting.server_port); // what is shared by all
    const double before = resident_memory();
    for (int i = 0; i < number; ++i) clients.emplace_back(setting.server_port);
    print_at_most("Memory of an idle connection, in KiB", (resident_memory() - before) / number, 100);

    std::this_thread::sleep_for(100ms);
    const long start = switches();
    std::this_thread::sleep_for(2s);
    print_at_most("Wake-ups of 100 idle connections in 2 seconds", static_cast<double>(switches() - start - 1), 0);
}

void measure_wake_ups(const Setting &setting) {
    constexpr int calls = 100;
    Client client(setting.server_port);
    Session session(client, JOBM_openSession, JOBM_closeSession);
    int32_t jobs;
    const auto wait = [&] { require(JOBM_getNumJobs(session, &jobs, nullptr)); };
    for (int i = 0; i < 3; ++i) wait();
    const long before = switches();
    for (int i = 0; i < calls; ++i) wait();
    print_at_most("Wake-ups of a call that is answered after 5 milliseconds",
                  static_cast<double>(switches() - before) / calls, 1.1);
}

void measure_tickets(const Setting &setting) {
    constexpr int calls = 100;
    constexpr int number = 10000;
    Client client(setting.server_port);
    Session session(client, JOBM_openSession, JOBM_closeSession);
    const auto ask_on_ticket = [&] {
        TanvoroNBTicket ticket;
        NB_zero(&ticket);
        char *title;
        require(JOBM_getJobAttribute(session, "100001", "title", &title, &ticket));
        TanvoroResult result;
        require(NB_blockAndCheck(&ticket, &result));
        require(result);
        require(NB_destroy(&ticket));
        tanvoro_free(title);
    };
    const Comparison alone = compare(
        setting.quick ? 50 : 500, [&] { return seconds_for(calls, ask_on_ticket); },
        [&] { return seconds_for(calls, [&] { ask(session); }); });
    print_at_most("Start on a ticket, wait and destroy, against the call without one", alone.ratio(), 1.4);

    struct Call {
        TanvoroNBTicket ticket;
        int32_t pages;
    };
    std::list<Call> in_flight(number);
    for (Call &call : in_flight) {
        NB_zero(&call.ticket);
        require(JOBM_getNumPages(session, "100001", &call.pages, &call.ticket));
    }
    print_at_most("Threads while 10,000 calls run on one connection", threads(), 20);
    std::vector<double> further, further_on_ticket;
    for (int i = 0; i < 20; ++i) {
        further.push_back(seconds_for(calls, [&] { ask(session); }));
        further_on_ticket.push_back(seconds_for(calls, ask_on_ticket));
    }
    const bool all = std::ranges::all_of(in_flight, [](Call &call) {
        TanvoroResult result;
        require(NB_checkTicket(&call.ticket, nullptr, nullptr, &result));
        return result == TANVORO_RESULT_PENDING;
    });
    if (!all) throw std::runtime_error("calls have ended before the others were measured");
    print_at_most("A further call, against one that is alone", lower_quartile(further) / alone.baseline, 1.5);
    print_at_most("The same on a ticket", lower_quartile(further_on_ticket) / alone.library, 1.5);
    for (Call &call : in_flight) {
        TanvoroResult result;
        require(NB_blockAndCheck(&call.ticket, &result));
        require(result);
        require(NB_destroy(&call.ticket));
    }
}

} // namespace tanvoro::bench
