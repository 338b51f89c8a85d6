// TLS sessions whose records travel in memory: for whole sockets, and for single frames inside a plain connection.
#pragma once

#include "platform/stream.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

struct ssl_st;
struct ssl_ctx_st;

namespace tanvoro {

/// What sessions have in common: certificates, and whom they trust.
using TlsContext = std::shared_ptr<ssl_ctx_st>;

/// For a client that checks the server against the system's trust store. SSL_CERT_FILE and SSL_CERT_DIR apply.
TlsContext checking_client();
/// For a server with the certificate chain and key of these files. Throws std::runtime_error when they are no good.
TlsContext certified_server(const std::string &certificate_file, const std::string &key_file);
/// For sessions that only keep listeners out: the server's certificate is its own work, and nobody checks it.
TlsContext unchecked_client();
TlsContext unchecked_server();

/// One end of a session. Any thread may use it; the lock inside is held for no more than the cryptography.
class TlsSession {
public:
    enum class Side { Client, Server };
    /// The host, when given, is the name or address that the server's certificate must hold.
    TlsSession(const TlsContext &context, Side side, const char *host = nullptr);
    ~TlsSession();

    /// Hands over records that have arrived. They must stay where they are until read() or handshake() asks for
    /// more.
    void arrived(std::span<const uint8_t> records) noexcept;

    enum class Handshake { Done, NeedsRecords, Failed };
    Handshake handshake();
    /// Whether it can carry something. Waits for nobody.
    bool ready() const noexcept { return ready_; }
    /// The peer's certificate was refused, which ended the handshake.
    bool certificate_refused() noexcept;

    /// What the records hold: the number of bytes, 0 when more records are needed, -1 when the session has ended.
    ssize_t read(std::span<uint8_t> room);
    /// Makes records of the pieces, at least of so many bytes if there are, and takes them off. false when the
    /// session is broken.
    bool write(Stream::Pieces pieces, size_t least = SIZE_MAX);
    /// Appends the records that are to be sent.
    void take_records(Buffer &records);

private:
    friend struct MemoryTransport;
    bool write(std::span<const uint8_t> bytes);

    std::mutex mutex_;
    std::atomic<bool> ready_{false};
    std::unique_ptr<ssl_st, void (*)(ssl_st *)> ssl_;
    std::span<const uint8_t> incoming_;
    Buffer outgoing_;
};

/// A socket on which everything is TLS.
class TlsStream : public Stream {
public:
    TlsStream(Descriptor socket, const TlsContext &context, TlsSession::Side side, const char *host = nullptr);

    enum class Opened { Yes, No, NotTls, CertificateRefused };
    /// Makes the handshake; it ends with the moment and with the interrupt.
    Opened open(Moment end, const Interrupt *interrupt);

    ssize_t read(std::span<uint8_t> room, Linger linger) override;
    bool write(Pieces pieces, Linger linger = Linger::No) override;
    bool unsent() const noexcept override { return sent_ < records_.size(); }
    bool encrypted() const noexcept override { return true; }

private:
    bool send_records(Linger linger) noexcept;

    TlsSession session_;
    std::unique_ptr<uint8_t[]> received_; // records as they arrive
    Buffer records_;                      // to be sent
    size_t sent_ = 0;
};

} // namespace tanvoro
