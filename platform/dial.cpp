#include "platform/dial.h"

#include "platform/connection.h"
#include "platform/thread.h"
#include "platform/ticket.h"
#include "platform/tls.h"

#include <cerrno>
#include <netdb.h>
#include <openssl/crypto.h>
#include <optional>
#include <string>
#include <sys/random.h>
#include <sys/un.h>
#include <system_error>
#include <vector>

namespace tanvoro {

namespace {

struct Address {
    sockaddr_storage bytes{};
    socklen_t length = 0;
};

/// A name that is looked up. The system's resolver can neither be interrupted nor given a time, so it has a thread
/// of its own, which whoever asked may leave behind.
struct Lookup {
    std::string host;
    std::string port;
    std::mutex mutex;
    std::condition_variable signal;
    bool canceled = false;
    std::optional<int> error;
    int cause = 0; // of the error: one of the system's, or 0
    std::vector<Address> addresses;

    /// Gives an error of getaddrinfo, or 0.
    int ask(int flags) noexcept {
        addrinfo hints{};
        hints.ai_socktype = SOCK_STREAM;
        hints.ai_flags = AI_NUMERICSERV | flags;
        addrinfo *found = nullptr;
        errno = 0;
        int result = ::getaddrinfo(host.c_str(), port.c_str(), &hints, &found);
        cause = errno;
        std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(result == 0 ? found : nullptr, &::freeaddrinfo);
        try {
            for (addrinfo *info = owner.get(); info; info = info->ai_next) {
                Address &address = addresses.emplace_back();
                std::memcpy(&address.bytes, info->ai_addr, info->ai_addrlen);
                address.length = info->ai_addrlen;
            }
        } catch (const std::bad_alloc &) {
            return EAI_MEMORY;
        }
        return result;
    }
};

[[noreturn]] void refuse(int error) {
    throw std::system_error(error, std::generic_category(), "connection");
}

/// Lets a cancel of the ticket end whatever the dialing thread waits for.
struct Caller {
    Interrupt interrupt;
    std::shared_ptr<Lookup> lookup = std::make_shared<Lookup>();
    std::optional<CancelHook> hook;

    explicit Caller(int32_t ticket_id) {
        interrupt.prepare();
        if (interrupt.descriptor() < 0) refuse(errno);
        hook.emplace(
            ticket_id, [](void *self) { static_cast<Caller *>(self)->cancel(); }, this);
    }
    bool canceled() const {
        std::lock_guard lock(lookup->mutex);
        return lookup->canceled;
    }
    void cancel() {
        {
            std::lock_guard lock(lookup->mutex);
            lookup->canceled = true;
            lookup->signal.notify_all();
        }
        interrupt.raise(); // whoever wakes from that asks why
    }
};

int32_t look_up(const Dial &call, const std::shared_ptr<Lookup> &lookup) {
    lookup->host = call.host;
    lookup->port = std::to_string(call.port);
    int error = lookup->ask(AI_NUMERICHOST);
    if (error == EAI_NONAME) {
        run_on_pool([lookup] {
            int result = lookup->ask(0);
            std::lock_guard lock(lookup->mutex);
            lookup->error = result;
            lookup->signal.notify_all();
        });
        std::unique_lock lock(lookup->mutex);
        if (!wait_until(lookup->signal, lock, call.end, [&] { return lookup->error || lookup->canceled; }) ||
            !lookup->error)
            return open_refused;
        error = *lookup->error;
    }
    if (error == 0) return 0;
    if (lacks_descriptors(lookup->cause)) refuse(lookup->cause); // then every name is unknown
    return error == EAI_SYSTEM || error == EAI_MEMORY ? open_system_error : open_host_not_found;
}

/// The part of the time that one of several addresses gets.
Moment share(Moment end, size_t addresses) noexcept {
    if (end == never) return never;
    Moment now = clock_now();
    return now + (end - now) / addresses;
}

int32_t open_stream(const Dial &call, Descriptor socket, const Interrupt &interrupt,
                    std::unique_ptr<Stream> &stream) {
    if (!call.tls) {
        stream = std::make_unique<Stream>(std::move(socket));
        return 0;
    }
    auto tls =
        std::make_unique<TlsStream>(std::move(socket), checking_client(), TlsSession::Side::Client, call.host);
    TlsStream::Opened opened = tls->open(call.end, &interrupt);
    stream = std::move(tls);
    switch (opened) {
    case TlsStream::Opened::Yes: return 0;
    case TlsStream::Opened::NotTls: return open_no_tls;
    case TlsStream::Opened::CertificateRefused: return open_certificate_refused;
    default: return open_tls_failed;
    }
}

} // namespace

Dialed dial(const Dial &call) {
    Dialed dialed;
    Caller caller(call.ticket_id);
    dialed.failure = look_up(call, caller.lookup);
    if (dialed.failure != 0) return dialed;

    Descriptor socket;
    const std::vector<Address> &addresses = caller.lookup->addresses;
    for (size_t i = 0; i < addresses.size() && !socket; ++i) {
        const auto *address = reinterpret_cast<const sockaddr *>(&addresses[i].bytes);
        socket =
            connect_socket(address, addresses[i].length, share(call.end, addresses.size() - i), &caller.interrupt);
        dialed.address = addresses[i].bytes;
        dialed.address_length = addresses[i].length;
    }
    if (!socket) {
        if (lacks_descriptors(errno) || errno == ENOMEM || errno == ENOBUFS) refuse(errno);
        dialed.failure = open_refused;
        return dialed;
    }
    dialed.failure = open_stream(call, std::move(socket), caller.interrupt, dialed.stream);
    if (dialed.failure != 0) return dialed;

    FrameStart hello = hello_frame({.version = call.version});
    Frame answer;
    if (!write_frame(*dialed.stream, hello, call.end, &caller.interrupt) ||
        !read_frame(*dialed.stream, dialed.frames, answer, call.end, &caller.interrupt) ||
        !read_welcome(answer, dialed.admission))
        dialed.failure = clock_now() < call.end && !caller.canceled() ? open_no_server : open_refused;
    else
        dialed.failure = dialed.admission.refusal;
    return dialed;
}

std::shared_ptr<Stream> dial_pipe(const char *name, const Admission &connection, Moment end) {
    sockaddr_un address;
    if (!pipe_address(name, address)) return nullptr;
    const Caller caller(-1);
    const Interrupt *interrupt = &caller.interrupt;
    Descriptor socket = connect_socket(reinterpret_cast<sockaddr *>(&address), sizeof address, end, interrupt);
    if (!socket) return nullptr;
    auto stream = std::make_shared<Stream>(std::move(socket));
    FrameReader frames;
    Admission answer;
    const auto ask = [&](const Hello &hello) {
        FrameStart question = hello_frame(hello);
        Frame frame;
        return write_frame(*stream, question, end, interrupt) &&
               read_frame(*stream, frames, frame, end, interrupt) && read_welcome(frame, answer) &&
               answer.refusal == 0;
    };
    Hello hello{.asked = connection.con_handle};
    if (::getrandom(hello.challenge.data(), hello.challenge.size(), 0) != sizeof hello.challenge || !ask(hello))
        return nullptr;
    const Token proof = prove(connection.token, hello.challenge, name);
    if (CRYPTO_memcmp(proof.data(), answer.token.data(), proof.size()) != 0) return nullptr;
    interrupt = nullptr; // once the server has prepared for this stream it takes no other one
    return ask({.moves = connection.token}) ? stream : nullptr;
}

} // namespace tanvoro
