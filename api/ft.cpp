// Remote files: what the library does itself. It moves files to and from the server in pieces, and follows the
// server's drives.
#include "bodies/ft.h"
#include "api/shared/answers.h"
#include "api/shared/memory.h"
#include "api/shared/server_files.h"
#include "api/shared/subscription.h"
#include "api/shared/transfer.h"
#include "platform/connection.h"
#include "platform/handle.h"
#include "platform/trace.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>

namespace tanvoro {

namespace {

/// The most that one request or reply carries.
constexpr int32_t piece_size = 131072;

using PieceBuffer = BlockOwner<char>;

PieceBuffer new_piece() noexcept {
    return PieceBuffer(static_cast<char *>(tanvoro_core_malloc(piece_size)));
}

int32_t next_piece(int64_t moved, int64_t length) noexcept {
    return static_cast<int32_t>(std::min<int64_t>(piece_size, length - moved));
}

/// Whether an older procedure, whose offsets have 32 bits, can name the place in the file.
bool reached_by_old_calls(int64_t offset) noexcept {
    return offset <= INT32_MAX;
}

// ---- Uploads

/// The road that the pieces of an upload take: one that the server has.
class UploadRoad {
public:
    UploadRoad(TanvoroSessionHandle *handle, const char *name, bool push) noexcept
        : handle_(handle), name_(name), push_(push), connection_(handle->server_handle) {}

    /// Only a push has to know the server's version beforehand: nobody answers it.
    void choose() {
        if (!push_) return;
        int32_t major = 0, minor = 0;
        FT_query_api_version(handle_->server_handle, &major, &minor, nullptr);
        long_offsets_ = major != 1 || minor >= 10;
        connection_ = FirstConnection(handle_->server_handle);
        const bool promised = major > 1 || (major == 1 && minor >= 8);
        // Calls that a server in this process serves would overtake what is pushed.
        push_ = promised && !refuses_pushes() && !read_shared(handle_->server_handle->use_lpc);
    }

    /// An empty file has to be sent like any other, or the server would not have it. A push does that at its end.
    bool sends(int64_t offset, int64_t size) const noexcept { return size > 0 || (offset == 0 && !push_); }

    TanvoroResult send(const char *piece, int64_t offset, int32_t size) {
        if (long_offsets_) {
            if (push_) return trpc_physical_FT_pushBuffer64(handle_, name_, piece, offset, size, nullptr);
            const TanvoroResult result = trpc_physical_FT_write64(handle_, name_, piece, offset, size, nullptr);
            if (result != TANVORO_RESULT_FUNCTION_NOT_AVAILABLE) return result;
            tanvoro_trace("FT_write64 not supported!!\n");
            long_offsets_ = false;
        }
        if (!reached_by_old_calls(offset)) return TANVORO_RESULT_OFFSET_OUT_OF_RANGE;
        const auto old_call = push_ ? trpc_physical_FT_pushBuffer : trpc_physical_FT_write;
        return old_call(handle_, name_, piece, static_cast<int32_t>(offset), size, nullptr);
    }

    /// Tells the server that the file has ended, and gives the upload's result: the server may have found a failure
    /// only after it had answered the pieces. What was pushed has arrived when the server answers a later call on
    /// the connection that carried it.
    TanvoroResult finish(TanvoroResult result, int64_t sent = 0) {
        if (push_ && (result == TANVORO_RESULT_OK || result == TANVORO_RESULT_CANCELED))
            trpc_physical_FT_pushBuffer(handle_, name_, nullptr, 0, 0, nullptr);
        const TanvoroResult verdict = ask_for_failure(sent);
        if (result != TANVORO_RESULT_OK) return result;
        if (push_ && !connection_.stands()) return TANVORO_RESULT_CONNECTION_FAILED;
        return push_ && refuses_pushes() ? TANVORO_RESULT_FUNCTION_NOT_AVAILABLE : verdict;
    }

    /// Whether the success follows from nothing but the length of the server's file.
    bool guessed() const noexcept { return guessed_; }

private:
    /// A server that cannot say what became of pushes has at least a file of some length.
    TanvoroResult ask_for_failure(int64_t sent) {
        const TanvoroResult failure = trpc_blocking_FT_checkError(handle_, nullptr);
        if (!is_missing(failure)) return failure;
        if (!push_) return TANVORO_RESULT_OK;
        guessed_ = true;
        int64_t length = 0;
        const TanvoroResult result = remote_length(handle_, name_, length);
        return result == TANVORO_RESULT_OK && length < sent ? TANVORO_RESULT_SYSTEM_ERROR : result;
    }

    /// Whether the server has shown on this connection that it takes no pushes, whatever its version promises.
    bool refuses_pushes() const noexcept {
        return trpc_refused_one_way(connection_.uid(), "FT_pushBuffer") ||
               trpc_refused_one_way(connection_.uid(), "FT_pushBuffer64");
    }

    TanvoroSessionHandle *handle_;
    const char *name_;
    bool push_;
    FirstConnection connection_;
    bool long_offsets_ = true;
    bool guessed_ = false;
};

TanvoroResult send_file(UploadRoad &road, const LocalFile &file, char *buffer, Transfer &transfer) {
    const int64_t known_end = file.size(); // the file may grow meanwhile, but not lose its end
    return transfer.run([&](int64_t offset) -> Piece {
        const int64_t size = file.read_at(buffer, piece_size, offset);
        if (size < 0 || (size == 0 && offset < known_end)) return {TANVORO_RESULT_SYSTEM_ERROR};
        if (!road.sends(offset, size)) return {};
        const TanvoroResult result = road.send(buffer, offset, static_cast<int32_t>(size));
        return {result, result == TANVORO_RESULT_OK ? static_cast<int32_t>(size) : 0};
    });
}

/// Whether the server's file goes on behind what was sent.
bool has_old_end(TanvoroSessionHandle *handle, const char *name, int64_t sent) {
    int64_t length = 0;
    return remote_length(handle, name, length) == TANVORO_RESULT_OK && length > sent;
}

TanvoroResult upload(bool push, TanvoroSessionHandle *handle, const char *local_name, bool utf8,
                     const char *remote_name, TanvoroNBTicket *ticket) {
    if (!handle || !handle->server_handle) return TANVORO_RESULT_INVALID_HANDLE;
    if (!local_name || !remote_name) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;

    UploadRoad road(handle, remote_name, push);
    const PieceBuffer buffer = new_piece();
    if (!buffer) return road.finish(TANVORO_RESULT_SYSTEM_ERROR);
    const LocalFile file = open_to_send(handle->server_handle, local_name, utf8);
    if (!file) return road.finish(TANVORO_RESULT_FILE_NOT_FOUND);
    if (file.size() < 0) do_not_repeat(); // what was read from a pipe is not there any more
    const TanvoroResult deleted = FT_delete(handle, remote_name, nullptr);
    road.choose();
    Transfer transfer(ticket, file.size());
    const TanvoroResult sent = send_file(road, file, buffer.get(), transfer);
    const TanvoroResult result = road.finish(sent, transfer.moved());
    const bool kept = deleted != TANVORO_RESULT_OK && deleted != TANVORO_RESULT_FILE_NOT_FOUND;
    if (!kept || result != TANVORO_RESULT_OK) return result;
    // The pieces may have gone into an old file that the server could not delete, or the file is all old.
    return road.guessed() || has_old_end(handle, remote_name, transfer.moved()) ? deleted : result;
}

// ---- Downloads

/// Reads a remote file from its start to its end, with the newest procedure that the server has.
class RemoteReader {
public:
    RemoteReader(TanvoroSessionHandle *handle, const char *name) noexcept : handle_(handle), name_(name) {}

    Piece read(char *buffer, int64_t offset) {
        Piece piece = {TANVORO_RESULT_OK, piece_size};
        if (long_offsets_) {
            piece.result = FT_read64(handle_, name_, buffer, offset, &piece.size, nullptr);
            if (piece.result != TANVORO_RESULT_FUNCTION_NOT_AVAILABLE) return piece;
            long_offsets_ = false;
        }
        if (!reached_by_old_calls(offset)) return {TANVORO_RESULT_OFFSET_OUT_OF_RANGE};
        piece.size = piece_size;
        piece.result = FT_read(handle_, name_, buffer, static_cast<int32_t>(offset), &piece.size, nullptr);
        return piece;
    }

private:
    TanvoroSessionHandle *handle_;
    const char *name_;
    bool long_offsets_ = true;
};

/// The result of a local write that failed, as errno tells.
TanvoroResult write_failure() noexcept {
    return errno == ENOSPC ? TANVORO_RESULT_DISK_FULL : TANVORO_RESULT_SYSTEM_ERROR;
}

} // namespace

// ---- Pieces of files

TanvoroResult trpc_blocking_FT_open(TanvoroSessionHandle *, const char *, TanvoroNBTicket *) {
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_FT_close(TanvoroSessionHandle *, const char *, TanvoroNBTicket *) {
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_FT_read(TanvoroSessionHandle *handle, const char *remoteFileName, char *buf,
                                    int32_t offset, int32_t *length, TanvoroNBTicket *nbticket) {
    if (!length || !remoteFileName) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const int32_t wanted = std::exchange(*length, 0);
    if (wanted < 1) return TANVORO_RESULT_BAD_PARAM;
    if (!buf) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;

    Transfer transfer(nbticket, wanted);
    const TanvoroResult result = transfer.run([&](int64_t moved) -> Piece {
        int32_t size = next_piece(moved, wanted);
        if (size == 0) return {};
        if (!reached_by_old_calls(offset + moved)) return {TANVORO_RESULT_OFFSET_OUT_OF_RANGE};
        const TanvoroResult result = trpc_physical_FT_read(handle, remoteFileName, buf + moved,
                                                           static_cast<int32_t>(offset + moved), &size, nullptr);
        return {result, result == TANVORO_RESULT_OK ? size : 0};
    });
    *length = static_cast<int32_t>(transfer.moved());
    return result;
}

TanvoroResult trpc_blocking_FT_write(TanvoroSessionHandle *handle, const char *remoteFileName, const char *buf,
                                     int32_t offset, int32_t length, TanvoroNBTicket *nbticket) {
    if (length < 1) return TANVORO_RESULT_BAD_PARAM;
    if (!remoteFileName || !buf) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;

    Transfer transfer(nbticket, length);
    return transfer.run([&](int64_t moved) -> Piece {
        const int32_t size = next_piece(moved, length);
        if (size == 0) return {};
        if (!reached_by_old_calls(offset + moved)) return {TANVORO_RESULT_OFFSET_OUT_OF_RANGE};
        return {trpc_physical_FT_write(handle, remoteFileName, buf + moved, static_cast<int32_t>(offset + moved),
                                       size, nullptr),
                size};
    });
}

TanvoroResult trpc_blocking_FT_write64(TanvoroSessionHandle *handle, const char *remoteFileName, const char *buf,
                                       int64_t offset, int32_t length, TanvoroNBTicket *) {
    if (!remoteFileName) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    return trpc_physical_FT_write64(handle, remoteFileName, buf, offset, length, nullptr);
}

// ---- Whole files

TanvoroResult trpc_blocking_FT_putFile(TanvoroSessionHandle *handle, const char *localFileName,
                                       const char *remoteFileName, TanvoroNBTicket *nbticket) {
    return upload(false, handle, localFileName, false, remoteFileName, nbticket);
}

TanvoroResult trpc_blocking_FT_putFileEx(TanvoroSessionHandle *handle, const char *localFileName, uint8_t utf8_path,
                                         const char *remoteFileName, TanvoroNBTicket *nbticket) {
    return upload(false, handle, localFileName, utf8_path, remoteFileName, nbticket);
}

TanvoroResult trpc_blocking_FT_pushFile(TanvoroSessionHandle *handle, const char *localFileName,
                                        const char *remoteFileName, TanvoroNBTicket *nbticket) {
    return upload(true, handle, localFileName, false, remoteFileName, nbticket);
}

TanvoroResult trpc_blocking_FT_getFile(TanvoroSessionHandle *handle, const char *remoteFileName,
                                       const char *localFileName, TanvoroNBTicket *nbticket) {
    return trpc_blocking_FT_getFileEx(handle, remoteFileName, localFileName, false, nbticket);
}

TanvoroResult trpc_blocking_FT_getFileEx(TanvoroSessionHandle *handle, const char *remoteFileName,
                                         const char *localFileName, uint8_t utf8_path, TanvoroNBTicket *nbticket) {
    if (!remoteFileName || !localFileName) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const PieceBuffer buffer = new_piece();
    if (!buffer) return TANVORO_RESULT_SYSTEM_ERROR;
    int64_t length = 0;
    TanvoroResult result = remote_length(handle, remoteFileName, length);
    if (result != TANVORO_RESULT_OK) return result;
    LocalFile file = create_file(localFileName, utf8_path);
    if (!file) {
        tanvoro_trace_unopened(localFileName);
        tanvoro_perror("open");
        return TANVORO_RESULT_CANNOT_ACCESS_LOCAL_PATH;
    }
    if (file.size() < 0) do_not_repeat(); // what was written to a pipe has been read

    RemoteReader reader(handle, remoteFileName);
    Transfer transfer(nbticket, length);
    result = transfer.run([&](int64_t offset) -> Piece {
        const Piece piece = reader.read(buffer.get(), offset);
        if (piece.result != TANVORO_RESULT_OK || piece.size < 1) return {piece.result};
        if (file.write(buffer.get(), static_cast<size_t>(piece.size)) != 0) return {write_failure()};
        return piece;
    });
    if (file.close() != 0 && result == TANVORO_RESULT_OK) return write_failure();
    // The server's file has lost its end meanwhile, or the server could not read on.
    if (result == TANVORO_RESULT_OK && transfer.moved() < length) return TANVORO_RESULT_SYSTEM_ERROR;
    return result;
}

// ---- Drives

TanvoroResult trpc_blocking_FT_getDriveEvents(TanvoroSessionHandle *handle,
                                              void(MSWSTDCALL *callback)(TanvoroFTDriveEvent *, void *),
                                              void *local_state, TanvoroNBTicket *nbticket) {
    if (!callback) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const auto read = [](TanvoroFTDriveEvent &event, const TanvoroConMessage &message) {
        if (!message.data) return false;
        event.int_1 = message.arg2;
        if (message.data_length > 0) event.str_1 = copy_text(message.data);
        return true;
    };
    return follow_events<TanvoroFTDriveEvent>(handle->server_handle, nbticket, {callback, local_state},
                                              {.codes = {message_drive}, .read = read, .counts_events = false});
}

} // namespace tanvoro
