#include "platform/server_end.h"

#include "platform/connection.h"
#include "platform/greeting.h"
#include "platform/link.h"

#include <arpa/inet.h>
#include <cerrno>
#include <deque>
#include <map>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <system_error>
#include <unistd.h>

namespace tanvoro {

namespace {

/// The connection as its threads share it.
class ServerLink : public Link {
public:
    ServerLink(std::unique_ptr<Stream> stream, const Welcome &welcome)
        : Link(std::move(stream), FrameReader()), welcome_(welcome) {}

    bool receive(Request &request);

    /// false when the frame was to be sealed and there is no session for that.
    bool send_now(FrameStart &start, std::span<const uint8_t> body = {}, bool sealed = false) {
        return send(start, body, {.end = never, .sealed = sealed}) != Sent::No;
    }
    void send_raw(std::span<const uint8_t> bytes) { send(bytes, {}, {.end = never}); }
    using Link::seal_everything;

    const Welcome welcome_;
    Admission admission_;

private:
    bool greet();
    bool handle(Frame &frame) override;
    void ended() noexcept override {}

    bool shake_hands(const Frame &frame);

    bool greeted_ = false;
    std::shared_ptr<TlsSession> seal_; // belongs to the reader
    Seat receiver_;
    // Requests that wait for receive(), and used ones whose memory the next take over. Under the link's lock.
    std::deque<std::unique_ptr<Request>> inbox_;
    std::vector<std::unique_ptr<Request>> spare_;
    std::map<int32_t, int32_t> interests_;
    uint32_t unanswered_interest_ = 0; // answered once the server has dealt with it
};

std::atomic<int32_t> last_con_handle{1000}; // larger than what messages carry as small numbers

bool ServerLink::greet() {
    Frame frame;
    Hello hello;
    if (!read_frame(stream(), frames(), frame, never, nullptr) || !read_hello(frame, hello)) return false;
    if (welcome_.silent) {
        while (wait_for_socket(stream().descriptor(), POLLIN, never, nullptr) == SocketWait::Ready) {
            ssize_t count = stream().read(frames().room());
            if (count < 0) break;
        }
        return false;
    }
    admission_.refusal = welcome_.refusal;
    if (hello.version > welcome_.version) admission_.refusal = open_version_refused;
    admission_.version = hello.version > 0 ? hello.version : std::min(welcome_.version, protocol_version_max);
    admission_.con_handle = ++last_con_handle;
    FrameStart answer = welcome_frame(admission_);
    return write_frame(stream(), answer, never, nullptr) && admission_.refusal == 0;
}

bool ServerLink::receive(Request &request) {
    if (!greeted_) {
        greeted_ = true;
        if (!greet()) {
            cut();
            return false;
        }
        start();
    }
    if (uint32_t id = std::exchange(unanswered_interest_, 0)) {
        FrameStart known(FrameType::Reply, id);
        send_now(known);
    }
    std::unique_lock lock(mutex_);
    while (inbox_.empty()) {
        receiver_.done = false;
        wait(lock, receiver_, never);
        if (inbox_.empty() && lost()) return false;
    }
    std::swap(request, *inbox_.front());
    spare_.push_back(std::move(inbox_.front()));
    inbox_.pop_front();
    if (request.kind == Request::Kind::Interest) unanswered_interest_ = std::exchange(request.id, 0);
    return true;
}

bool ServerLink::handle(Frame &frame) {
    const FrameHeader &header = frame.header;
    if (header.type == FrameType::Probe) {
        FrameStart answer(FrameType::Reply, header.id);
        send(answer, {}, {});
        return true;
    }
    if (header.type == FrameType::Secure) return shake_hands(frame);
    std::unique_ptr<Request> request;
    {
        std::lock_guard lock(mutex_);
        if (!spare_.empty()) {
            request = std::move(spare_.back());
            spare_.pop_back();
        }
    }
    if (!request) request = std::make_unique<Request>();
    request->id = header.id;
    HeadReader head(frame.head);
    switch (header.type) {
    case FrameType::Call:
        request->kind = Request::Kind::Call;
        request->major = head.get<int32_t>();
        request->minor = head.get<int32_t>();
        request->procedure = head.get_text();
        request->fingerprint = head.get_text();
        request->one_way = (header.flags & frame_one_way) != 0;
        request->sealed = frame.sealed || stream().encrypted();
        frame.take_body(request->body);
        break;
    case FrameType::Cancel: request->kind = Request::Kind::Cancel; break;
    case FrameType::Interest: {
        request->kind = Request::Kind::Interest;
        request->code = header.value;
        int32_t &count = interests_[header.value];
        count += head.get<int32_t>();
        request->wanted = count > 0;
        break;
    }
    default: return false;
    }
    if (!head.good()) return false;
    std::unique_lock lock(mutex_);
    inbox_.push_back(std::move(request));
    finish(lock, receiver_);
    return true;
}

/// Answers a step of the client's in the handshake of the session for sealed frames.
bool ServerLink::shake_hands(const Frame &frame) {
    if (frame.header.value == 0) seal_ = std::make_shared<TlsSession>(unchecked_server(), TlsSession::Side::Server);
    if (!seal_) return false;
    seal_->arrived(frame.body);
    if (seal_->handshake() == TlsSession::Handshake::Failed) return false;
    Buffer flight;
    seal_->take_records(flight);
    FrameStart answer(FrameType::Reply, frame.header.id);
    send(answer, flight.bytes(), {});
    set_seal(seal_);
    return true;
}

class AcceptedEnd : public ServerEnd {
public:
    explicit AcceptedEnd(std::shared_ptr<ServerLink> link) : link_(std::move(link)) {}
    ~AcceptedEnd() override { link_->cut(); }

    bool receive(Request &request) override { return link_->receive(request); }

    void reply(uint32_t id, int32_t status, std::span<const uint8_t> body, bool sealed) override {
        FrameStart start(FrameType::Reply, id, status);
        if (!link_->send_now(start, status < 0 ? std::span<const uint8_t>() : body, sealed))
            reply(id, call_no_reply, {}, false);
    }
    void refuse_procedure(uint32_t id) override { reply(id, call_unknown_procedure, {}, false); }
    void progress(uint32_t id, float percent, int32_t count_increment) override {
        FrameStart start(FrameType::Progress, id, count_increment);
        link_->send_now(start.put(percent));
    }
    void message(const TanvoroConMessage &message) override {
        FrameStart start(FrameType::Message, 0, message.code);
        start.put(message.arg1).put(message.arg2).put(message.arg3);
        link_->send_now(start, {reinterpret_cast<const uint8_t *>(message.data),
                                static_cast<size_t>(message.data ? message.data_length : 0)});
    }
    void raw(std::span<const uint8_t> bytes) override { link_->send_raw(bytes); }
    void cut() noexcept override { link_->cut(); }

    int32_t version() const noexcept override { return link_->admission_.version; }
    int32_t con_handle() const noexcept override { return link_->admission_.con_handle; }
    void set_encrypted(bool encrypted) noexcept override { link_->seal_everything(encrypted); }

private:
    std::shared_ptr<ServerLink> link_;
};

class SocketListener : public Listener {
public:
    explicit SocketListener(const ListenOptions &options);
    ~SocketListener() override { stop(); }

    int port() const noexcept override { return port_; }
    std::unique_ptr<ServerEnd> accept(const std::function<Welcome()> &welcome) override;
    void stop() noexcept override {
        stopped_ = true;
        interrupt_.raise();
    }

private:
    Descriptor socket_;
    Interrupt interrupt_;
    std::atomic<bool> stopped_{false};
    int port_ = 0;
};

[[noreturn]] void fail(const char *what) {
    throw std::system_error(errno, std::generic_category(), what);
}

SocketListener::SocketListener(const ListenOptions &options) {
    interrupt_.prepare();
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(options.port));
    if (::inet_pton(AF_INET, options.address.c_str(), &address.sin_addr) != 1) {
        errno = EINVAL;
        fail(options.address.c_str());
    }
    socket_ = Descriptor(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    int on = 1;
    socklen_t length = sizeof address;
    if (!socket_ || ::setsockopt(socket_.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
        ::setsockopt(socket_.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) != 0 || // for those it accepts too
        ::bind(socket_.get(), reinterpret_cast<sockaddr *>(&address), length) != 0 ||
        ::listen(socket_.get(), SOMAXCONN) != 0 ||
        ::getsockname(socket_.get(), reinterpret_cast<sockaddr *>(&address), &length) != 0)
        fail("listen");
    port_ = ntohs(address.sin_port);
}

std::unique_ptr<ServerEnd> SocketListener::accept(const std::function<Welcome()> &welcome) {
    while (!stopped_) {
        Descriptor client(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (client)
            return std::make_unique<AcceptedEnd>(std::make_shared<ServerLink>(
                std::make_unique<Stream>(std::move(client)), welcome ? welcome() : Welcome()));
        if (wait_for_socket(socket_.get(), POLLIN, never, &interrupt_) == SocketWait::Interrupted)
            interrupt_.clear();
    }
    return nullptr;
}

} // namespace

std::unique_ptr<Listener> listen(const ListenOptions &options) {
    return std::make_unique<SocketListener>(options);
}

} // namespace tanvoro
