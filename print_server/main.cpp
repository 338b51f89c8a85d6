// The print server as a program: it says where it listens, and serves until it is told to end (SIGTERM, SIGINT).
#include "print_server/acct.h"
#include "print_server/attr.h"
#include "print_server/dev.h"
#include "print_server/discov.h"
#include "print_server/dl.h"
#include "print_server/font.h"
#include "print_server/ft.h"
#include "print_server/jobm.h"
#include "print_server/jobm_files.h"
#include "print_server/jobm_groups.h"
#include "print_server/jobm_locks.h"
#include "print_server/jobm_order.h"
#include "print_server/jobm_pages.h"
#include "print_server/locl.h"
#include "print_server/server_status.h"
#include "print_server/sysconf.h"

#include <charconv>
#include <csignal>
#include <cstdio>
#include <malloc.h>
#include <stdexcept>

namespace tanvoro {
namespace {

constexpr char what_it_serves[] =
    "It keeps jobs, files, fonts, settings, users, devices and logical printers in memory, and tells of their\n"
    "changes. The result of a function that it does not have is TANVORO_RESULT_FUNCTION_NOT_AVAILABLE.\n";

constexpr char usage[] =
    "usage: print_server [OPTION VALUE]...\n"
    "  --address ADDRESS      where to listen; 127.0.0.1 by default\n"
    "  --port PORT            0 picks a free one, as it does by default; clients use 8021, and 18021 for TLS\n"
    "  --user NAME:PASSWORD   adds a user\n"
    "  --certificate FILE     listens for TLS alone, with this certificate chain and\n"
    "  --key FILE             its key\n"
    "  --jobs NUMBER          begins with so many jobs\n"
    "  --probe-port PORT      answers programs that look for servers; they use 9906, the default with --port 8021\n"
    "  --snmp-port PORT       the same for those that ask by SNMP; they use 161\n"
    "  --prepared PROCEDURE   keeps the procedure's first reply and sends it for every call\n";

constexpr char about_tls[] =
    "Clients ask for TLS with the protocol \"trpc/ssl\". They trust the authorities that the system trusts, or "
    "those\n"
    "in the file that their environment variable SSL_CERT_FILE names. A certificate to try it with is its own\n"
    "authority:\n"
    "  openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out certificate.pem -subj /CN=print-server \\\n"
    "    -addext subjectAltName=IP:127.0.0.1\n"
    "  print_server --port 18021 --certificate certificate.pem --key key.pem &\n"
    "  SSL_CERT_FILE=certificate.pem your_program\n";

struct Options {
    ListenOptions listen;
    std::vector<std::pair<std::string, std::string>> users;
    std::vector<std::string> prepared;
    int jobs = 0;
    DiscoveryOptions discovery = {.probe_port = {}, .snmp_port = {}};

    void set(std::string_view name, const std::string &value);
};

template <class Number>
void read_number(const std::string &text, const char *what, Number &number) {
    const char *end = text.data() + text.size();
    if (std::from_chars(text.data(), end, number).ptr != end || text.empty())
        throw std::invalid_argument(std::string("expected ") + what + ", found '" + text + "'");
}

void Options::set(std::string_view name, const std::string &value) {
    if (name == "--address") {
        listen.address = value;
    } else if (name == "--port") {
        read_number(value, "a port", listen.port);
    } else if (name == "--user") {
        const size_t colon = value.find(':');
        if (colon == std::string::npos)
            throw std::invalid_argument("expected NAME:PASSWORD, found a text without a colon");
        users.emplace_back(value.substr(0, colon), value.substr(colon + 1));
    } else if (name == "--certificate") {
        listen.certificate_file = value;
    } else if (name == "--key") {
        listen.key_file = value;
    } else if (name == "--jobs") {
        read_number(value, "a number", jobs);
    } else if (name == "--probe-port") {
        read_number(value, "a port", discovery.probe_port.emplace());
    } else if (name == "--snmp-port") {
        read_number(value, "a port", discovery.snmp_port.emplace());
    } else if (name == "--prepared") {
        prepared.push_back(value);
    } else {
        throw std::invalid_argument("there is no option '" + std::string(name) + "'");
    }
}

/// A document in PostScript whose pages bear its title.
std::string document(const std::string &title, int pages) {
    std::string text = "%!PS\n/Helvetica findfont 24 scalefont setfont\n";
    for (int page = 1; page <= pages; ++page)
        text += "72 720 moveto (" + title + ", page " + std::to_string(page) + ") show showpage\n";
    return text;
}

/// Puts jobs with the usual attributes into the queue.
void add_jobs(Jobs &jobs, int number) {
    const char *titles[] = {"Annual report", "Menu", "Invitation", "Price list", "Manual", "Poster", "Newsletter"};
    const char *users[] = {"anna", "boris", "chen", "dora"};
    for (int i = 0; i < number; ++i) {
        const char *title = titles[i % std::size(titles)];
        const int pages = 1 + i % 24;
        const std::string data = document(title, pages);
        jobs.add({{"title", title},
                  {"username", users[i % std::size(users)]},
                  {"num pages", std::to_string(pages)},
                  {"num copies", std::to_string(1 + i % 5)},
                  {"pdl", "postscript"},
                  {"media", "plain"},
                  {"duplex", i % 3 ? "Yes" : "No"},
                  {"size", std::to_string(data.size())},
                  {"source", "network"},
                  {"color", i % 4 ? "yes" : "no"},
                  {"notes1", ""},
                  {"notes2", ""},
                  {"notes3", ""},
                  {"print type", "normal"}},
                 data);
    }
}

/// Answers programs that look for servers, if told to or at the usual port.
void serve_searches(Server &server, const Devices &devices, const Options &options) {
    constexpr int usual_port = 8021;
    DiscoveryOptions discovery = options.discovery;
    const bool told = discovery.probe_port || discovery.snmp_port;
    if (!told && options.listen.port != usual_port) return;
    if (!told) discovery.probe_port = discovery_settings().probe_port;
    discovery.addresses = {options.listen.address};
    discovery.devices = {devices[0].name};
    if (options.listen.address == "127.0.0.1") {
        discovery.addresses.push_back("255.255.255.255"); // where those ask who look everywhere
        discovery.only_here = true;                       // for nobody else can connect
    }
    try {
        server.add<Discovery>(std::move(discovery));
    } catch (const std::runtime_error &error) {
        if (told) throw;
        std::fprintf(stderr, "Programs that look for servers do not find this one: %s\n", error.what());
    }
}

void run(const Options &options) {
    // Blocked before the server's threads start, so that they leave the signals to sigwait().
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGTERM);
    sigaddset(&signals, SIGINT);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    // By default the allocator gives its memory back after every large reply, which takes longer than the reply.
    ::mallopt(M_MMAP_THRESHOLD, 16 << 20);
    ::mallopt(M_TRIM_THRESHOLD, 256 << 20);

    Server server(options.listen);
    server.keep_calls(false);
    server.refuse_unserved();
    Jobs &jobs = server.add<Jobs>();
    Files &files = server.add<Files>();
    Attributes &attributes = server.add<Attributes>();
    attributes.check_jobs(jobs);
    server.add<ServerStatus>(attributes, jobs);
    server.add<StringTables>();
    Devices &devices = server.add<Devices>(jobs);
    devices.report(0, TANVORO_EVENT_DEVICE_STATUS_MESSAGE, "Ready");
    server.add<Configuration>(files);
    server.add<PrintData>(jobs, files);
    server.add<Fonts>(files, jobs);
    serve_searches(server, devices, options);
    server.add<JobOrder>(jobs);
    server.add<JobLocks>(jobs);
    server.add<JobGroups>(jobs);
    server.add<JobPages>(jobs, files);
    server.add<JobFiles>(jobs, files);
    server.add<JobLog>(jobs);
    add_jobs(jobs, options.jobs);
    for (const auto &[name, password] : options.users) server.accounts.add(name, password);
    for (const std::string &procedure : options.prepared) server.answer(procedure, {.prepared = true});
    const std::string &certificate = options.listen.certificate_file;
    std::printf("listening on %s:%d%s\n%s", options.listen.address.c_str(), server.port(),
                certificate.empty() ? "" : " for TLS", what_it_serves);
    if (!certificate.empty())
        std::printf("Clients trust its certificate when SSL_CERT_FILE names %s or its authority.\n",
                    certificate.c_str());
    std::fflush(stdout);

    int signal;
    sigwait(&signals, &signal);
}

} // namespace
} // namespace tanvoro

int main(int argc, char **argv) {
    if (argc == 2 && std::string_view(argv[1]) == "--help") {
        std::printf("A print server to try programs with.\n%s\n%s\n%s", tanvoro::what_it_serves, tanvoro::usage,
                    tanvoro::about_tls);
        return 0;
    }
    tanvoro::Options options;
    try {
        for (int i = 1; i < argc; i += 2) {
            if (i + 1 == argc) throw std::invalid_argument(std::string("expected a value behind ") + argv[i]);
            options.set(argv[i], argv[i + 1]);
        }
    } catch (const std::exception &error) {
        std::fprintf(stderr, "print_server: %s\n%s", error.what(), tanvoro::usage);
        return 2;
    }
    try {
        tanvoro::run(options);
    } catch (const std::exception &error) {
        std::fprintf(stderr, "print_server: %s\n", error.what());
        return 1;
    }
    return 0;
}
