// Data that moves in pieces: the one loop behind reads, writes, uploads and downloads, and the local files that are
// sent. A family says how a piece moves:
//
//     Transfer transfer(nbticket, length);
//     return transfer.run([&](int64_t offset) -> Piece {
//         const int32_t size = std::min<int64_t>(piece_size, length - offset);
//         return {send(buf + offset, size), size};
//     });
#pragma once

#include "api/shared/broken_links.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/ticket.h"
#include <tanvoro/common.h>

namespace tanvoro {

/// What became of a piece: how much of it moved. A piece in which nothing moved ends the transfer.
struct Piece {
    TanvoroResult result = TANVORO_RESULT_OK;
    int32_t size = 0;
};

class Transfer {
public:
    /// The progress is measured against `total`, and stays at 0 when that is not known (0 or less). Without a
    /// ticket nobody sees the progress or cancels.
    Transfer(TanvoroNBTicket *ticket, int64_t total) noexcept : ticket_(ticket), total_(total) {}

    /// Moves one piece after another: `move` gets the number of bytes before it. Returns the result of the piece
    /// that failed, TANVORO_RESULT_CANCELED after a cancel, and success when nothing is left to move.
    template <class Move>
    TanvoroResult run(Move move) {
        for (;;) {
            const Piece piece = [&] {
                // One that begins just after a cancel would otherwise wait for a silent server for ever.
                const TicketScope scope(nb_current_ticket(), TicketScope::LateCalls::Refused);
                return move(moved_);
            }();
            if (piece.size > 0) {
                moved_ += piece.size;
                report();
            }
            if (piece.result != TANVORO_RESULT_OK) return piece.result;
            if (canceled_) return TANVORO_RESULT_CANCELED;
            if (piece.size <= 0) return TANVORO_RESULT_OK;
        }
    }

    int64_t moved() const noexcept { return moved_; }

    /// Tells the ticket how far the transfer is, at most 99 percent: the rest is the end of the call. False when
    /// the ticket is canceled.
    bool report() noexcept;

private:
    TanvoroNBTicket *ticket_;
    int64_t total_;
    int64_t moved_ = 0;
    bool canceled_ = false;
};

/// Whether the program declared at the connection that the names of the files that it sends are UTF-8.
bool names_files_in_utf8(const TanvoroServerHandle *server);

/// Opens a local file that goes to the server. Its name is UTF-8 when `utf8` or the program's declaration says so.
LocalFile open_to_send(const TanvoroServerHandle *server, const char *name, bool utf8);

} // namespace tanvoro
