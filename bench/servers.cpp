#include "bench/servers.h"

#include "bench/bare_socket.h"
#include "print_server/attr.h"
#include "print_server/dl.h"
#include "print_server/ft.h"
#include "print_server/jobm.h"
#include "print_server/locl.h"

#include <csignal>
#include <filesystem>
#include <malloc.h>
#include <sched.h>
#include <sys/epoll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tanvoro::bench {

namespace {

enum class Processors { Servers, Clients, Any };

/// Keeps the servers on one processor and this process on the others. Where the system happens to put two threads
/// that wake each other makes a greater difference than everything that is measured here.
void take_processors(Processors which, pid_t thread = 0) {
    static const cpu_set_t all = [] {
        cpu_set_t allowed;
        CPU_ZERO(&allowed);
        ::sched_getaffinity(0, sizeof allowed, &allowed);
        return allowed;
    }();
    int last = CPU_SETSIZE - 1;
    while (last > 0 && !CPU_ISSET(last, &all)) --last;
    if (CPU_COUNT(&all) < 2) return;
    cpu_set_t own = all;
    CPU_CLR(last, &own);
    if (which == Processors::Servers) CPU_XOR(&own, &own, &all);
    if (which == Processors::Any) own = all;
    ::sched_setaffinity(thread, sizeof own, &own);
}

/// The child's process number in the parent, 0 in the child.
pid_t begin_process(Processors which = Processors::Servers) {
    take_processors(Processors::Clients);
    const pid_t parent = ::getpid();
    const pid_t child = ::fork();
    if (child < 0) throw std::system_error(errno, std::generic_category(), "fork");
    if (child == 0) {
        take_processors(which);
        // Each connection's thread has an arena of its own, and by default some arenas give their memory back after
        // every large reply. The client that such a thread serves would seem half as fast as the other.
        ::mallopt(M_MMAP_THRESHOLD, 16 << 20);
        ::mallopt(M_TRIM_THRESHOLD, 256 << 20);
    }
    if (child == 0 && (::prctl(PR_SET_PDEATHSIG, SIGKILL) != 0 || ::getppid() != parent)) ::_exit(1);
    return child;
}

void fill(Jobs &jobs) {
    for (int i = 0; i < job_number; ++i) {
        JobAttributes attributes;
        for (const char *name : job_attributes)
            attributes[name] = JobAttribute(std::string(name) + ' ' + std::to_string(i));
        jobs.add(std::move(attributes));
    }
}

void fill(Attributes &store) {
    for (int i = 0; i < key_number; ++i) {
        AttributeKey key{.name = "setting " + std::to_string(i), .scopes = key_scope, .group = "paper"};
        for (int j = 0; j < key_values; ++j) key.values.push_back(("choice " + std::to_string(j)).c_str());
        key.default_value = key.values[0].text();
        store.add(key_device, std::move(key));
    }
}

/// A file of zeros takes no memory.
FileContent zeros(int64_t size) {
    FileContent content;
    content.write(size - 1, std::string_view("", 1));
    return content;
}

/// Has the server send what it has said the first time, so that its work hides nobody's.
void prepare(Server &server, std::initializer_list<const char *> procedures) {
    for (const char *procedure : procedures) server.answer(procedure, {.prepared = true});
}

struct Ports {
    int server = 0;
    int old_server = 0;
};

[[noreturn]] void serve(int64_t file_size, int port_pipe) {
    Server server, old_server;
    for (Server *each : {&server, &old_server}) {
        each->keep_calls(false);
        each->accounts.add("guest", "");
        Jobs &jobs = each->add<Jobs>();
        Files &files = each->add<Files>();
        each->add<PrintData>(jobs, files);
        prepare(*each, {"DL_writeBuffer", "DL_pushBuffer"});
        if (each == &old_server) break;
        fill(jobs);
        fill(each->add<Attributes>());
        each->add<StringTables>();
        files.put(remote_file, zeros(file_size));
    }
    prepare(server, {"JOBM_getJobAttribute", "JOBM_getJobListWithSelectedAttributes", "ATTR_getAttributeKeysEx",
                     "FT_write64", "FT_pushBuffer64", "LOCL_getString"});
    server.answer(sluggish_procedure, {.delay = sluggish_time});
    server.answer(slow_procedure, {.delay = slow_time});
    old_server.answer("DL_query_api_version", {.serve = outputs("major_version", 1, "minor_version", 4)});

    const Ports ports = {server.port(), old_server.port()};
    if (::write(port_pipe, &ports, sizeof ports) != sizeof ports) ::_exit(1);
    for (;;) ::pause();
}

/// Answers one request. false when the client has gone.
bool echo(const BareSocket &client, std::span<char> request, const std::string &reply) {
    return ::recv(client.descriptor(), request.data(), request.size(), MSG_WAITALL) == std::ssize(request) &&
           ::send(client.descriptor(), reply.data(), reply.size(), MSG_NOSIGNAL) == std::ssize(reply);
}

void echo(const std::vector<BareSocket> &clients, std::span<char> request, const std::string &reply) {
    if (clients.size() == 1) {
        while (echo(clients[0], request, reply)) continue;
        return;
    }
    const int ready = ::epoll_create1(0);
    for (size_t i = 0; i < clients.size(); ++i) {
        epoll_event event{.events = EPOLLIN, .data = {.u64 = i}};
        ::epoll_ctl(ready, EPOLL_CTL_ADD, clients[i].descriptor(), &event);
    }
    epoll_event events[16];
    for (;;) {
        const int count = ::epoll_wait(ready, events, std::size(events), -1);
        for (int i = 0; i < count; ++i)
            if (!echo(clients[events[i].data.u64], request, reply)) return;
    }
}

} // namespace

ServerProcess::~ServerProcess() {
    if (process_ <= 0) return;
    ::kill(process_, SIGKILL);
    ::waitpid(process_, nullptr, 0);
}

PrintServer::PrintServer(int64_t file_size) {
    int port_pipe[2];
    if (::pipe(port_pipe) != 0) throw std::system_error(errno, std::generic_category(), "pipe");
    process_ = begin_process();
    if (process_ == 0) serve(file_size, port_pipe[1]);
    ::close(port_pipe[1]);
    Ports ports;
    const bool works = ::read(port_pipe[0], &ports, sizeof ports) == sizeof ports;
    ::close(port_pipe[0]);
    port_ = ports.server;
    old_port_ = ports.old_server;
    if (!works) throw std::runtime_error("the print server did not start");
}

void PrintServer::spread(bool on) const {
    for (const auto &thread : std::filesystem::directory_iterator("/proc/" + std::to_string(process_) + "/task"))
        take_processors(on ? Processors::Any : Processors::Servers, std::stoi(thread.path().filename()));
}

EchoServer::EchoServer(int clients, size_t request_size, const std::string &reply, bool any_processor) {
    const BareListener listener;
    port_ = listener.port();
    process_ = begin_process(any_processor ? Processors::Any : Processors::Servers);
    if (process_ != 0) return;
    // The other threads are not here. Nothing below waits for them.
    std::vector<BareSocket> accepted;
    for (int i = 0; i < clients; ++i) accepted.push_back(listener.accept());
    std::string request(request_size, '\0');
    echo(accepted, request, reply);
    ::_exit(0);
}

} // namespace tanvoro::bench
