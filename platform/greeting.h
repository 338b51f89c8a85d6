// The first frames of a connection, before anybody else uses its stream.
#pragma once

#include "platform/frame.h"
#include "platform/stream.h"

namespace tanvoro {

/// On connections of an earlier version every frame is sealed, and nobody asks for it.
inline constexpr int32_t encryption_asked_since = 12;

/// What the two ends of a connection know, and nobody else: by it they find each other again over a local pipe.
using Token = std::array<uint8_t, 16>;

// Anybody can leave a pipe under a name that a server used. So before a client shows the token there, the server
// has to prove that it knows it.

struct Hello {
    int32_t version = 0; // the one asked for, 0 for any
    Token moves{};       // the connection that goes on here, zeros for a new one
    int32_t asked = 0;   // the con handle of the connection whose token the server is to prove, 0 for none
    Token challenge{};   // for that
};

struct Admission {
    int32_t refusal = 0; // an OpenFailure, 0 when the client is let in
    int32_t version = 0; // the one agreed on
    int32_t con_handle = 0;
    Token token{}; // or the proof that was asked for
};

TANVORO_CORE_API FrameStart hello_frame(const Hello &hello) noexcept;
TANVORO_CORE_API FrameStart welcome_frame(const Admission &admission) noexcept;
/// false when the frame is none, or says impossible things.
TANVORO_CORE_API bool read_hello(const Frame &frame, Hello &hello) noexcept;
TANVORO_CORE_API bool read_welcome(const Frame &frame, Admission &admission) noexcept;

/// The proof of a token. It holds for one pipe, so that nobody can pass off another server's as his own.
Token prove(const Token &token, const Token &challenge, std::string_view pipe_name);

/// Whether the exchange went well; it ends with the moment and with the interrupt.
bool write_frame(Stream &stream, FrameStart &start, Moment end, const Interrupt *interrupt);
bool read_frame(Stream &stream, FrameReader &frames, Frame &frame, Moment end, const Interrupt *interrupt);

} // namespace tanvoro
