// The server's end of the wire: accepts connections, reads requests, sends replies and messages. It knows frames,
// not procedures.
#pragma once

#include "platform/heap.h"
#include "platform/message.h"

#include <functional>
#include <memory>
#include <string>

namespace tanvoro {

struct ListenOptions {
    std::string address = "127.0.0.1";
    int port = 0;                 // 0 picks a free one
    std::string pipe;             // not empty: listens on this local pipe instead
    std::string certificate_file; // not empty: TLS with this certificate chain and key (PEM)
    std::string key_file;
};

/// What a client may ask of a server, in the order in which the client sent it.
struct Request {
    enum class Kind {
        Call,     // needs a reply, unless it is one-way
        Cancel,   // the client no longer waits for the call with this id
        Interest, // wants, or no longer wants, messages of a code
    };
    Kind kind = Kind::Call;
    uint32_t id = 0;
    std::string procedure;
    int32_t major = 0;
    int32_t minor = 0;
    std::string fingerprint;
    bool one_way = false;
    bool sealed = false; // arrived sealed
    Buffer body;
    int32_t code = 0;
    bool wanted = false;
};

// The connection's own calls have no tables; their names stand for these bytes:
//   "trpc_get_fingerprints"    reply: a line "PROCEDURE FIRST SECOND\n" for each procedure that the server has
//   "CON_report_event"         request: con handle, code, arg1, arg2, arg3 (int32 each), then the payload
//   "get_server_status_event"  no data; message 76000 follows on this connection (arg2 1: asleep, 2: awake)

/// One client's connection. receive() belongs to one thread; everything else may be called from any.
class TANVORO_CORE_API ServerEnd {
public:
    virtual ~ServerEnd() = default;

    /// Waits for the next request; false when the link has ended. The link is read only here: a server that stays
    /// away for longer than its client bears silence counts as lost.
    virtual bool receive(Request &request) = 0;

    /// Ends a call. A negative status travels without a body and reaches the client as the answer of its call. With
    /// `sealed` the body is a secret: a client that did not send its call sealed does not get it.
    virtual void reply(uint32_t id, int32_t status, std::span<const uint8_t> body, bool sealed = false) = 0;
    /// The server does not have the procedure.
    virtual void refuse_procedure(uint32_t id) = 0;
    /// The same for a one-way call, whose client does not wait for an answer.
    virtual void refuse_one_way(const std::string &procedure) = 0;
    virtual void progress(uint32_t id, float percent, int32_t count_increment) = 0;
    virtual void message(const TanvoroConMessage &message) = 0;
    /// Sends bytes as they are, for tests of what a client does with a broken server.
    virtual void raw(std::span<const uint8_t> bytes) = 0;
    /// Cuts the link at once.
    virtual void cut() noexcept = 0;

    virtual int32_t version() const noexcept = 0;    // the protocol version agreed on
    virtual int32_t con_handle() const noexcept = 0; // the connection's number on the event channel
    virtual void set_encrypted(bool encrypted) noexcept = 0;
};

/// What a server says to a client that knocks.
struct Welcome {
    int32_t version = 17; // the highest that the server speaks
    int32_t refusal = 0;  // an OpenFailure to refuse the client with, 0 to let it in
    bool silent = false;  // never answers
};

class TANVORO_CORE_API Listener {
public:
    virtual ~Listener() = default;
    virtual int port() const noexcept = 0;
    /// Waits for a client and gives its connection. The greeting happens in the first receive(); until that has
    /// returned, the connection can only be cut. `welcome` is asked once the client has come. nullptr once stopped.
    virtual std::unique_ptr<ServerEnd> accept(const std::function<Welcome()> &welcome) = 0;
    virtual void stop() noexcept = 0;
};

/// Throws std::system_error when the address cannot be listened on, std::runtime_error for a bad certificate.
TANVORO_CORE_API std::unique_ptr<Listener> listen(const ListenOptions &options);

} // namespace tanvoro
