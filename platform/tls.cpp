#include "platform/tls.h"

#include "platform/thread.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cstdlib>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sstream>
#include <stdexcept>
#include <string.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

namespace tanvoro {

namespace {

constexpr size_t received_max = 32 * 1024;
constexpr size_t record_max = 16 * 1024;
constexpr size_t batch = 64 * 1024; // so much is encrypted before it is sent

template <class T, void (*release)(T *)>
struct Release {
    void operator()(T *object) const noexcept { release(object); }
};

[[noreturn]] void refuse(const std::string &what) {
    const char *reason = ERR_reason_error_string(ERR_peek_last_error());
    ERR_clear_error();
    throw std::runtime_error(reason ? what + ": " + reason : what);
}

TlsContext make_context(const SSL_METHOD *method) {
    // OpenSSL would clean up at the end of the program, under the hands of threads that still use it.
    static const int ready = OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);
    TlsContext context(ready ? SSL_CTX_new(method) : nullptr, SSL_CTX_free);
    if (!context) refuse("TLS");
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_set_mode(context.get(), SSL_MODE_RELEASE_BUFFERS | SSL_MODE_AUTO_RETRY);
    SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_TICKET | SSL_OP_CLEANSE_PLAINTEXT);
    SSL_CTX_set_num_tickets(context.get(), 0);
    SSL_CTX_set_session_cache_mode(context.get(), SSL_SESS_CACHE_OFF);
    return context;
}

std::string environment(const char *name, const char *usual) {
    const char *value = std::getenv(name);
    return value ? value : usual;
}

/// Another text when the environment names another trust store, or something has changed in it.
std::string state_of_trust_store() {
    std::string state = environment("SSL_CERT_FILE", X509_get_default_cert_file()) + ':' +
                        environment("SSL_CERT_DIR", X509_get_default_cert_dir()); // may be several
    std::istringstream places(state);
    for (std::string place; std::getline(places, place, ':');) {
        struct stat now {};
        ::stat(place.c_str(), &now);
        for (const auto number : {int64_t(now.st_ino), now.st_mtim.tv_sec, now.st_mtim.tv_nsec})
            state += ' ' + std::to_string(number);
    }
    return state;
}

/// A certificate for nobody in particular, with a new key.
void certify_itself(SSL_CTX *context) {
    std::unique_ptr<EVP_PKEY, Release<EVP_PKEY, EVP_PKEY_free>> key(EVP_EC_gen("P-256"));
    std::unique_ptr<X509, Release<X509, X509_free>> certificate(X509_new());
    constexpr long ten_years = 10 * 365 * 24 * 3600L;
    const auto *name = reinterpret_cast<const unsigned char *>("print server");
    X509_NAME *subject = certificate ? X509_get_subject_name(certificate.get()) : nullptr;
    if (!key || !certificate || !X509_set_version(certificate.get(), X509_VERSION_3) ||
        !ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1) ||
        !X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0) ||
        !X509_gmtime_adj(X509_getm_notAfter(certificate.get()), ten_years) ||
        !X509_set_pubkey(certificate.get(), key.get()) ||
        !X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, name, -1, -1, 0) ||
        !X509_set_issuer_name(certificate.get(), subject) ||
        !X509_sign(certificate.get(), key.get(), EVP_sha256()) ||
        !SSL_CTX_use_certificate(context, certificate.get()) || !SSL_CTX_use_PrivateKey(context, key.get()))
        refuse("certificate");
}

} // namespace

// ---- Contexts

TlsContext checking_client() {
    // A trust store takes long to read and much memory, so connections share it for as long as it stays the same.
    struct Former {
        std::mutex mutex;
        std::string state;
        TlsContext context;
    };
    Former &former = process_wide<Former>();
    std::lock_guard lock(former.mutex);
    std::string state = state_of_trust_store(); // before it is read: what changes meanwhile shows the next time
    if (former.context && former.state == state) return former.context;
    TlsContext context = make_context(TLS_client_method());
    errno = 0;
    if (!SSL_CTX_set_default_verify_file(context.get())) refuse("trust store");
    // OpenSSL takes a file that it cannot open for an empty one. The folder may be missing, which is another error.
    if (lacks_descriptors(errno)) throw std::system_error(errno, std::generic_category(), "trust store");
    if (!SSL_CTX_set_default_verify_dir(context.get()) || !SSL_CTX_set_default_verify_store(context.get()))
        refuse("trust store");
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    // It says nothing when memory lacks for the file, so an empty store is read again for the next connection.
    const bool has_file = ::access(environment("SSL_CERT_FILE", X509_get_default_cert_file()).c_str(), F_OK) == 0;
    if (has_file && sk_X509_OBJECT_num(X509_STORE_get0_objects(SSL_CTX_get_cert_store(context.get()))) == 0)
        return context;
    former.state = std::move(state);
    return former.context = std::move(context);
}

TlsContext certified_server(const std::string &certificate_file, const std::string &key_file) {
    TlsContext context = make_context(TLS_server_method());
    if (SSL_CTX_use_certificate_chain_file(context.get(), certificate_file.c_str()) != 1) refuse(certificate_file);
    if (SSL_CTX_use_PrivateKey_file(context.get(), key_file.c_str(), SSL_FILETYPE_PEM) != 1) refuse(key_file);
    return context;
}

TlsContext unchecked_client() {
    static auto *context = [] {
        auto *made = new TlsContext(make_context(TLS_client_method()));
        SSL_CTX_set_min_proto_version(made->get(), TLS1_3_VERSION);
        return made;
    }();
    return *context;
}

TlsContext unchecked_server() {
    static auto *context = [] {
        auto *made = new TlsContext(make_context(TLS_server_method()));
        SSL_CTX_set_min_proto_version(made->get(), TLS1_3_VERSION);
        certify_itself(made->get());
        return made;
    }();
    return *context;
}

// ---- Sessions

/// What OpenSSL takes for its socket: the records that have arrived and those that are to be sent.
struct MemoryTransport {
    static int read(BIO *bio, char *target, int size) noexcept {
        auto &session = *static_cast<TlsSession *>(BIO_get_data(bio));
        BIO_clear_retry_flags(bio);
        size_t count = std::min(session.incoming_.size(), static_cast<size_t>(std::max(size, 0)));
        if (count == 0) {
            BIO_set_retry_read(bio);
            return -1;
        }
        std::memcpy(target, session.incoming_.data(), count);
        session.incoming_ = session.incoming_.subspan(count);
        return static_cast<int>(count);
    }
    static int write(BIO *bio, const char *bytes, int size) noexcept {
        auto &session = *static_cast<TlsSession *>(BIO_get_data(bio));
        BIO_clear_retry_flags(bio);
        try {
            session.outgoing_.append(bytes, static_cast<size_t>(size));
            return size;
        } catch (const std::bad_alloc &) {
            return -1;
        }
    }
    static long control(BIO *, int command, long, void *) noexcept { return command == BIO_CTRL_FLUSH; }

    static BIO *make(TlsSession *session) {
        static BIO_METHOD *method = [] {
            BIO_METHOD *made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "memory");
            if (!made) throw std::bad_alloc(); // the next session tries again
            BIO_meth_set_read(made, read);
            BIO_meth_set_write(made, write);
            BIO_meth_set_ctrl(made, control);
            return made;
        }();
        BIO *bio = BIO_new(method);
        if (!bio) throw std::bad_alloc();
        BIO_set_data(bio, session);
        BIO_set_init(bio, 1);
        return bio;
    }
};

TlsSession::TlsSession(const TlsContext &context, Side side, const char *host)
    : ssl_(SSL_new(context.get()), SSL_free) {
    if (!ssl_) throw std::bad_alloc();
    BIO *transport = MemoryTransport::make(this);
    SSL_set_bio(ssl_.get(), transport, transport);
    if (side == Side::Server) {
        SSL_set_accept_state(ssl_.get());
        return;
    }
    SSL_set_connect_state(ssl_.get());
    if (!host) return;
    in6_addr address;
    bool numeric = ::inet_pton(AF_INET, host, &address) == 1 || ::inet_pton(AF_INET6, host, &address) == 1;
    X509_VERIFY_PARAM *expected = SSL_get0_param(ssl_.get());
    if (numeric ? !X509_VERIFY_PARAM_set1_ip_asc(expected, host)
                : !X509_VERIFY_PARAM_set1_host(expected, host, 0) || !SSL_set_tlsext_host_name(ssl_.get(), host))
        refuse(host);
}

TlsSession::~TlsSession() = default;

void TlsSession::arrived(std::span<const uint8_t> records) noexcept {
    std::lock_guard lock(mutex_);
    incoming_ = records;
}

TlsSession::Handshake TlsSession::handshake() {
    std::lock_guard lock(mutex_);
    ERR_clear_error();
    int result = SSL_do_handshake(ssl_.get());
    ready_ = result == 1;
    if (result == 1) return Handshake::Done;
    return SSL_get_error(ssl_.get(), result) == SSL_ERROR_WANT_READ ? Handshake::NeedsRecords : Handshake::Failed;
}

bool TlsSession::certificate_refused() noexcept {
    std::lock_guard lock(mutex_);
    return SSL_get_verify_result(ssl_.get()) != X509_V_OK;
}

ssize_t TlsSession::read(std::span<uint8_t> room) {
    std::lock_guard lock(mutex_);
    ERR_clear_error();
    int count = SSL_read(ssl_.get(), room.data(), static_cast<int>(std::min<size_t>(room.size(), INT32_MAX)));
    // A server's handshake ends with the first records that it reads. What begins later leaves the session ready.
    if (!ready_) ready_ = SSL_is_init_finished(ssl_.get());
    if (count > 0) return count;
    return SSL_get_error(ssl_.get(), count) == SSL_ERROR_WANT_READ ? 0 : -1;
}

bool TlsSession::write(std::span<const uint8_t> bytes) {
    return SSL_write(ssl_.get(), bytes.data(), static_cast<int>(bytes.size())) > 0;
}

bool TlsSession::write(Stream::Pieces pieces, size_t least) {
    std::lock_guard lock(mutex_);
    ERR_clear_error();
    struct Joined : std::array<uint8_t, 4096> {
        size_t used = 0;                            // at most
        ~Joined() { explicit_bzero(data(), used); } // there may have been a secret
    } together;                                     // small pieces go into one record
    size_t joined = 0;
    size_t written = 0;
    for (auto &piece : pieces) {
        if (piece.size() <= together.size() - joined) {
            std::ranges::copy(piece, together.begin() + joined);
            joined += piece.size();
            together.used = std::max(together.used, joined);
            piece = {};
            continue;
        }
        if (joined != 0 && !write({together.data(), std::exchange(joined, 0)})) return false;
        while (!piece.empty()) {
            if (written >= least) return true;
            size_t size = std::min(piece.size(), record_max);
            if (!write(piece.first(size))) return false;
            piece = piece.subspan(size);
            written += size;
        }
    }
    return joined == 0 || write({together.data(), joined});
}

void TlsSession::take_records(Buffer &records) {
    std::lock_guard lock(mutex_);
    records.append(outgoing_.data(), outgoing_.size());
    if (outgoing_.size() > 2 * batch)
        outgoing_ = Buffer(); // kept only when it is small
    else
        outgoing_.clear();
}

// ---- Streams

TlsStream::TlsStream(Descriptor socket, const TlsContext &context, TlsSession::Side side, const char *host)
    : Stream(std::move(socket)), session_(context, side, host) {}

/// false when the socket is broken; what it does not take stays.
bool TlsStream::send_records(Linger linger) noexcept {
    std::array<std::span<const uint8_t>, 1> pieces{records_.bytes().subspan(sent_)};
    bool alive = send(pieces, linger);
    sent_ = records_.size() - pieces[0].size();
    if (!pieces[0].empty()) return alive;
    if (records_.size() > 2 * batch)
        records_ = Buffer();
    else
        records_.clear();
    sent_ = 0;
    return alive;
}

TlsStream::Opened TlsStream::open(Moment end, const Interrupt *interrupt) {
    received_ = std::make_unique_for_overwrite<uint8_t[]>(received_max);
    bool spoken = false; // the peer has sent something that looks like TLS
    for (;;) {
        TlsSession::Handshake step = session_.handshake();
        session_.take_records(records_);
        bool alive = send_records(Linger::No);
        if (step == TlsSession::Handshake::Failed)
            return session_.certificate_refused() ? Opened::CertificateRefused : Opened::No;
        if (step == TlsSession::Handshake::Done && !unsent()) return Opened::Yes;
        if (!alive) return spoken ? Opened::No : Opened::NotTls;
        if (unsent()) {
            if (wait_for_socket(descriptor(), POLLOUT, end, interrupt) != SocketWait::Ready) return Opened::No;
            continue;
        }
        ssize_t count;
        while ((count = receive({received_.get(), received_max}, Linger::No)) == 0)
            if (wait_for_socket(descriptor(), POLLIN, end, interrupt) != SocketWait::Ready) return Opened::No;
        // A TLS record begins with its type, from 20 to 23, and a version whose first byte is 3.
        if (!spoken && (count < 0 || received_[0] < 20 || received_[0] > 23 || (count > 1 && received_[1] != 3)))
            return Opened::NotTls;
        if (count < 0) return Opened::No;
        spoken = true;
        session_.arrived({received_.get(), static_cast<size_t>(count)});
    }
}

ssize_t TlsStream::read(std::span<uint8_t> room, Linger linger) {
    size_t filled = 0;
    while (filled < room.size()) {
        ssize_t count = session_.read(room.subspan(filled));
        if (count == 0) {
            const bool waits = linger != Linger::No && filled == 0;
            count = receive({received_.get(), received_max}, waits ? Linger::ForSome : Linger::No);
            if (count > 0) {
                session_.arrived({received_.get(), static_cast<size_t>(count)});
                continue;
            }
        }
        if (count == 0 || (count < 0 && filled != 0)) break; // the end shows again with the next read
        if (count < 0) return -1;
        filled += static_cast<size_t>(count);
    }
    return static_cast<ssize_t>(filled);
}

bool TlsStream::write(Pieces pieces, Linger linger) {
    // To encrypt takes time, and the socket may have room for ever more. The caller has to look at the clock, too.
    for (int batches = 0; batches < 16; ++batches) {
        if (unsent() && !send_records(std::exchange(linger, Linger::No))) return false;
        if (unsent() || all_sent(pieces)) return true;
        if (!session_.write(pieces, batch)) return false;
        try {
            session_.take_records(records_);
        } catch (const std::bad_alloc &) {
            return false;
        }
    }
    return true;
}

} // namespace tanvoro
