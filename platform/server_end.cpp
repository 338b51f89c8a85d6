#include "platform/server_end.h"

#include "platform/connection.h"
#include "platform/greeting.h"
#include "platform/link.h"
#include "platform/thread.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <map>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/random.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <system_error>
#include <unistd.h>

namespace tanvoro {

namespace {

/// The connection as its threads share it.
class ServerLink : public Link {
public:
    ServerLink(std::shared_ptr<Stream> stream, TlsStream *tls, const Welcome &welcome)
        : Link(std::move(stream), FrameReader()), tls_(tls), welcome_(welcome) {}

    bool receive(Request &request);

    Sent send(FrameStart &start, std::span<const uint8_t> body = {}, bool sealed = false) {
        // While more requests are here already, small answers wait for each other.
        bool later = more_ && body.size() < 4096;
        return Link::send(start, body, {.end = never, .sealed = sealed, .later = later});
    }
    void send_raw(std::span<const uint8_t> bytes) { Link::send(bytes, {}, {.end = never}); }
    using Link::seal_everything;

    const Admission &admission() const noexcept { return admission_; }

private:
    bool greet();
    bool answer(const Hello &hello);
    bool answer_challenge(const Hello &hello);
    bool handle(Frame &frame) override;
    bool shake_hands(const Frame &frame);
    /// While the server is busy, what its client sends stays in the socket, and the client has to wait at some
    /// point.
    bool reads_always() const noexcept override { return false; }
    void ended() noexcept override {}

    TlsStream *const tls_; // the stream, when it begins with a handshake
    const Welcome welcome_;
    Admission admission_;
    bool greeted_ = false;

    // These belong to the reader.
    std::shared_ptr<TlsSession> seal_;
    struct Interest {
        uint32_t number = 0;
        bool wanted = false;
    };
    std::map<int32_t, Interest> interests_; // by the code of the messages

    // What waits for receive(), and used requests whose memory the next ones take over. Under the link's lock.
    struct Arrived {
        Request request;
        enum {
            ForServer,
            Known, // an interest that is no news
            Moved, // the connection goes on over another socket
        } kind;
    };
    bool read(Frame &frame, Arrived &arrived);
    std::deque<std::unique_ptr<Arrived>> inbox_;
    std::vector<std::unique_ptr<Arrived>> spare_;

    std::atomic<bool> more_{false}; // requests that have arrived

    // These belong to the thread that receives.
    Seat receiver_;
    uint32_t known_interest_ = 0; // to be confirmed once the server has dealt with it
};

/// Connections that can go on over a local pipe.
struct Movable {
    std::mutex mutex;
    std::map<Token, std::weak_ptr<ServerLink>> links;

    std::shared_ptr<ServerLink> find(const Token &token) {
        std::lock_guard lock(mutex);
        auto place = links.find(token);
        return place == links.end() ? nullptr : place->second.lock();
    }
    std::shared_ptr<ServerLink> find(int32_t con_handle) {
        std::lock_guard lock(mutex);
        for (const auto &[token, link] : links)
            if (std::shared_ptr<ServerLink> alive = link.lock();
                alive && alive->admission().con_handle == con_handle)
                return alive;
        return nullptr;
    }
    void add(const Token &token, std::weak_ptr<ServerLink> link) {
        std::lock_guard lock(mutex);
        std::erase_if(links, [](const auto &entry) { return entry.second.expired(); });
        links[token] = std::move(link);
    }
};

std::atomic<int32_t> last_con_handle{1000}; // larger than the small numbers that messages carry

bool ServerLink::greet() {
    if (tls_ && tls_->open(never, nullptr) != TlsStream::Opened::Yes) return false;
    Frame frame;
    Hello hello;
    if (!read_frame(*stream(), frames(), frame, never, nullptr) || !read_hello(frame, hello)) return false;
    if (welcome_.silent) {
        while (read_frame(*stream(), frames(), frame, never, nullptr)) continue;
        return false;
    }
    if (hello.asked == 0) return answer(hello);
    return answer_challenge(hello) && read_frame(*stream(), frames(), frame, never, nullptr) &&
           read_hello(frame, hello) && answer(hello);
}

/// Proves to somebody who has come over a local pipe that this is the server of his earlier connection.
bool ServerLink::answer_challenge(const Hello &hello) {
    const std::string name = stream()->pipe_name();
    const std::shared_ptr<ServerLink> earlier = process_wide<Movable>().find(hello.asked);
    const bool known = earlier && !name.empty();
    Admission answer{.refusal = known ? 0 : open_denied};
    if (known) answer.token = prove(earlier->admission().token, hello.challenge, name);
    FrameStart welcome = welcome_frame(answer);
    return write_frame(*stream(), welcome, never, nullptr) && known;
}

bool ServerLink::answer(const Hello &hello) {
    if (hello.moves != Token()) {
        std::shared_ptr<ServerLink> earlier = process_wide<Movable>().find(hello.moves);
        bool moves = earlier && earlier->expect_move(stream());
        FrameStart answer = welcome_frame({.refusal = moves ? 0 : open_denied});
        write_frame(*stream(), answer, never, nullptr);
        if (moves) leave_stream();
        return false; // this connection has ended, or goes on as the earlier one
    }
    admission_.refusal = hello.version > welcome_.version ? open_version_refused : welcome_.refusal;
    admission_.version = hello.version > 0 ? hello.version : std::min(welcome_.version, protocol_version_max);
    admission_.con_handle = ++last_con_handle;
    if (admission_.version < encryption_asked_since) seal_everything(true); // as soon as there is a session for it
    if (::getrandom(admission_.token.data(), admission_.token.size(), 0) != sizeof admission_.token) return false;
    process_wide<Movable>().add(admission_.token, std::static_pointer_cast<ServerLink>(shared_from_this()));
    FrameStart answer = welcome_frame(admission_);
    return write_frame(*stream(), answer, never, nullptr) && admission_.refusal == 0;
}

bool ServerLink::receive(Request &request) {
    if (!std::exchange(greeted_, true)) {
        if (!greet()) {
            cut();
            return false;
        }
        start();
    }
    for (;;) {
        if (uint32_t id = std::exchange(known_interest_, 0)) {
            FrameStart known(FrameType::Reply, id);
            send(known);
        }
        if (!more_) flush();
        std::unique_lock lock(mutex_);
        while (inbox_.empty() && !lost()) {
            receiver_.take();
            lock.unlock();
            wait(receiver_, never);
            lock.lock();
        }
        if (inbox_.empty()) return false;
        Arrived &arrived = *inbox_.front();
        std::swap(request, arrived.request);
        auto kind = arrived.kind;
        spare_.push_back(std::move(inbox_.front()));
        inbox_.pop_front();
        more_ = !inbox_.empty();
        lock.unlock();
        if (request.kind == Request::Kind::Interest) known_interest_ = request.id;
        if (kind == Arrived::ForServer) return true;
        if (kind == Arrived::Moved && !move_writing(Milliseconds(0))) return false;
    }
}

bool ServerLink::handle(Frame &frame) {
    switch (frame.header.type) {
    case FrameType::Probe: {
        FrameStart answer(FrameType::Reply, frame.header.id);
        Link::send(answer, {}, {});
        return true;
    }
    case FrameType::Secure: return shake_hands(frame);
    case FrameType::Call:
    case FrameType::Cancel:
    case FrameType::Interest:
    case FrameType::Moved: break;
    default: return false;
    }
    std::unique_ptr<Arrived> arrived;
    {
        std::lock_guard lock(mutex_);
        if (!spare_.empty()) {
            arrived = std::move(spare_.back());
            spare_.pop_back();
        }
    }
    if (!arrived) arrived = std::make_unique<Arrived>();
    if (!read(frame, *arrived)) return false;
    std::unique_lock lock(mutex_);
    inbox_.push_back(std::move(arrived));
    finish(lock, receiver_);
    return true;
}

/// false when the frame is no good.
bool ServerLink::read(Frame &frame, Arrived &arrived) {
    const FrameHeader &header = frame.header;
    Request &request = arrived.request;
    HeadReader head(frame.head);
    request.id = header.id;
    arrived.kind = Arrived::ForServer;
    switch (header.type) {
    case FrameType::Call:
        request.kind = Request::Kind::Call;
        request.major = head.get<int32_t>();
        request.minor = head.get<int32_t>();
        request.procedure = head.get_text();
        request.fingerprint = head.get_text();
        request.one_way = (header.flags & frame_one_way) != 0;
        request.sealed = frame.sealed;
        frame.take_body(request.body);
        break;
    case FrameType::Interest: {
        auto number = head.get<uint32_t>();
        request.kind = Request::Kind::Interest;
        request.code = header.value;
        request.wanted = head.get<uint8_t>() != 0;
        Interest &known = interests_[header.value];
        // Threads of the client may send what they know in another order than that in which it became so.
        bool news = static_cast<int32_t>(number - known.number) > 0 && request.wanted != known.wanted;
        if (static_cast<int32_t>(number - known.number) > 0) known = {number, request.wanted};
        if (!news) arrived.kind = Arrived::Known;
        break;
    }
    case FrameType::Moved: arrived.kind = Arrived::Moved; [[fallthrough]];
    default: request.kind = Request::Kind::Cancel;
    }
    return head.good();
}

/// Answers a step of the client's in the handshake of the session for sealed frames.
bool ServerLink::shake_hands(const Frame &frame) {
    if (frame.header.value == 0) seal_ = std::make_shared<TlsSession>(unchecked_server(), TlsSession::Side::Server);
    if (!seal_) return false;
    seal_->arrived(frame.body);
    if (seal_->handshake() == TlsSession::Handshake::Failed) return false;
    Buffer flight;
    seal_->take_records(flight);
    set_seal(seal_);
    FrameStart answer(FrameType::Reply, frame.header.id);
    Link::send(answer, flight.bytes(), {});
    return true;
}

class AcceptedEnd : public ServerEnd {
public:
    explicit AcceptedEnd(std::shared_ptr<ServerLink> link) : link_(std::move(link)) {}
    ~AcceptedEnd() override { link_->cut(); }

    bool receive(Request &request) override { return link_->receive(request); }

    void reply(uint32_t id, int32_t status, std::span<const uint8_t> body, bool sealed) override {
        FrameStart start(FrameType::Reply, id, status);
        if (link_->send(start, status < 0 ? std::span<const uint8_t>() : body, sealed) == Link::Sent::Unsealed)
            reply(id, call_no_reply, {}, false);
    }
    void refuse_procedure(uint32_t id) override { reply(id, call_unknown_procedure, {}, false); }
    void refuse_one_way(const std::string &procedure) override {
        FrameStart start(FrameType::Reply, 0, call_unknown_procedure);
        link_->send(start.put_text(procedure));
    }
    void progress(uint32_t id, float percent, int32_t count_increment) override {
        FrameStart start(FrameType::Progress, id, count_increment);
        link_->send(start.put(percent));
    }
    void message(const TanvoroConMessage &message) override {
        FrameStart start(FrameType::Message, 0, message.code);
        start.put(message.arg1).put(message.arg2).put(message.arg3);
        link_->send(start, {reinterpret_cast<const uint8_t *>(message.data),
                            static_cast<size_t>(message.data ? message.data_length : 0)});
    }
    void raw(std::span<const uint8_t> bytes) override { link_->send_raw(bytes); }
    void cut() noexcept override { link_->cut(); }

    int32_t version() const noexcept override { return link_->admission().version; }
    int32_t con_handle() const noexcept override { return link_->admission().con_handle; }
    void set_encrypted(bool encrypted) noexcept override { link_->seal_everything(encrypted); }

private:
    std::shared_ptr<ServerLink> link_;
};

// ---- Listening

[[noreturn]] void refuse(const std::string &what, int error) {
    throw std::system_error(error, std::generic_category(), what);
}

class SocketListener : public Listener {
public:
    explicit SocketListener(const ListenOptions &options);
    ~SocketListener() override;

    int port() const noexcept override { return port_; }
    std::unique_ptr<ServerEnd> accept(const std::function<Welcome()> &welcome) override;
    void stop() noexcept override {
        stopped_ = true;
        interrupt_.raise();
    }

private:
    void bind_port(const ListenOptions &options);
    void bind_pipe(const std::string &name);

    Descriptor socket_;
    Interrupt interrupt_;
    std::atomic<bool> stopped_{false};
    int port_ = 0;
    std::string pipe_;
    TlsContext tls_;
};

SocketListener::SocketListener(const ListenOptions &options) {
    interrupt_.prepare();
    EventLoop::instance().add({}); // it starts with that: the first clients may take all descriptors
    if (!options.certificate_file.empty()) tls_ = certified_server(options.certificate_file, options.key_file);
    if (options.pipe.empty())
        bind_port(options);
    else
        bind_pipe(options.pipe);
    if (::listen(socket_.get(), SOMAXCONN) != 0) refuse("listen", errno);
}

SocketListener::~SocketListener() {
    if (!pipe_.empty()) ::unlink(pipe_.c_str());
}

void SocketListener::bind_port(const ListenOptions &options) {
    addrinfo hints{};
    hints.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV | AI_PASSIVE;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo *found = nullptr;
    if (::getaddrinfo(options.address.c_str(), std::to_string(options.port).c_str(), &hints, &found) != 0)
        refuse(options.address, EINVAL);
    std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(found, &::freeaddrinfo);
    socket_ = Descriptor(::socket(found->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    int on = 1;
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    if (!socket_ || ::setsockopt(socket_.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
        ::setsockopt(socket_.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) != 0 || // for those it accepts too
        ::bind(socket_.get(), found->ai_addr, found->ai_addrlen) != 0 ||
        ::getsockname(socket_.get(), reinterpret_cast<sockaddr *>(&address), &length) != 0)
        refuse(options.address, errno);
    // The port stands at the same place in both kinds of address.
    port_ = ntohs(reinterpret_cast<sockaddr_in &>(address).sin_port);
}

void SocketListener::bind_pipe(const std::string &name) {
    sockaddr_un address;
    if (!pipe_address(name.c_str(), address)) refuse(name, ENAMETOOLONG);
    socket_ = Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket_ || ::bind(socket_.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) != 0)
        refuse(name, errno);
    pipe_ = name;
    // For everybody, as a port is: the clients may be other users.
    if (::chmod(name.c_str(), 0666) != 0) refuse(name, errno);
}

std::unique_ptr<ServerEnd> SocketListener::accept(const std::function<Welcome()> &welcome) {
    while (!stopped_) {
        Descriptor client(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (client) {
            limit_writing(client.get());
            std::shared_ptr<Stream> stream;
            TlsStream *tls = nullptr;
            if (tls_)
                stream.reset(tls = new TlsStream(std::move(client), tls_, TlsSession::Side::Server));
            else
                stream = std::make_shared<Stream>(std::move(client));
            return std::make_unique<AcceptedEnd>(
                std::make_shared<ServerLink>(std::move(stream), tls, welcome ? welcome() : Welcome()));
        }
        // Without descriptors for it, a client waits until some are free.
        bool full = errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM;
        wait_for_socket(full ? -1 : socket_.get(), POLLIN, full ? clock_now() + Milliseconds(50) : never,
                        &interrupt_);
    }
    return nullptr;
}

} // namespace

std::unique_ptr<Listener> listen(const ListenOptions &options) {
    return std::make_unique<SocketListener>(options);
}

} // namespace tanvoro
