// Single calls: how long they take, and what they and the connections cost.
#include "bench/client.h"
#include "bench/measure.h"
#include "bench/measurements.h"
#include "bench/servers.h"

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

} // namespace

void measure_call(const Setting &setting) {
    constexpr int calls = 100;
    const Exchange exchange = recorded_ask(setting.server_port);
    const EchoServer echo(1, exchange.request.size(), exchange.reply);
    BareAsker baseline(echo.port(), exchange);
    Client client(setting.server_port);
    Session session(client, JOBM_openSession, JOBM_closeSession);
    const double ratio = times_as_long(
        setting.quick ? 50 : 500,
        [&] {
            const Stopwatch watch;
            for (int i = 0; i < calls; ++i) ask(session);
            return watch.seconds();
        },
        [&] {
            const Stopwatch watch;
            for (int i = 0; i < calls; ++i) baseline.ask();
            return watch.seconds();
        });
    print_at_most("Time of a call, against the bare round trip", ratio, 1.2);
}

void measure_threads(const Setting &setting) {
    constexpr int threads = 8;
    constexpr int calls = 500;
    const Exchange exchange = recorded_ask(setting.server_port);
    const EchoServer echo(threads, exchange.request.size(), exchange.reply);
    std::list<BareAsker> baseline;
    std::vector<BareAsker *> by_thread;
    for (int i = 0; i < threads; ++i) by_thread.push_back(&baseline.emplace_back(echo.port(), exchange));
    Client client(setting.server_port);
    Session session(client, JOBM_openSession, JOBM_closeSession);
    const double ratio = times_as_long(
        setting.quick ? 10 : 60, [&] { return threaded(threads, calls, [&](int) { ask(session); }); },
        [&] { return threaded(threads, calls, [&](int thread) { by_thread[thread]->ask(); }); });
    print_at_least("Calls a second of 8 threads, against 8 bare clients", 1 / ratio, 0.7);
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
    const auto switches = [] {
        rusage usage;
        ::getrusage(RUSAGE_SELF, &usage);
        return usage.ru_nvcsw + usage.ru_nivcsw;
    };
    const long start = switches();
    std::this_thread::sleep_for(2s);
    print_at_most("Wake-ups of 100 idle connections in 2 seconds", static_cast<double>(switches() - start - 1), 0);
}

void measure_tickets(const Setting &setting) {
    constexpr int number = 1000;
    Client client(setting.server_port);
    Session session(client, JOBM_openSession, JOBM_closeSession);
    struct Call {
        TanvoroNBTicket ticket;
        int32_t pages;
    };
    std::list<Call> calls(number);
    for (Call &call : calls) {
        NB_zero(&call.ticket);
        require(JOBM_getNumPages(session, "100001", &call.pages, &call.ticket));
    }
    int in_flight = 0;
    for (Call &call : calls) {
        TanvoroResult result;
        require(NB_checkTicket(&call.ticket, nullptr, nullptr, &result));
        if (result == TANVORO_RESULT_PENDING) ++in_flight;
    }
    for (Call &call : calls) {
        TanvoroResult result;
        require(NB_blockAndCheck(&call.ticket, &result));
        require(result);
    }
    print_at_least("Tickets in flight at once", in_flight, number);
}

} // namespace tanvoro::bench
