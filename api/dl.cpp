// Print data: what the library does itself. It opens the sessions in which programs hand new jobs to a server,
// sends their data from memory and from local files, and follows the server's back channel.
#include "bodies/dl.h"
#include "api/shared/answers.h"
#include "api/shared/broken_links.h"
#include "api/shared/memory.h"
#include "api/shared/subscription.h"
#include "api/shared/transfer.h"
#include "platform/connection.h"
#include "platform/ticket.h"
#include "platform/trace.h"
#include <tanvoro/dl.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace tanvoro {

namespace {

// ---- Data that nobody answers

/// Remembers on which connection a session has pushed data, until the server confirms it. When that connection
/// breaks, some of it may be lost, and the server need not know that there was any.
class PushedData {
public:
    explicit PushedData(const TanvoroSessionHandle *session) noexcept
        : server_(session->server_handle), extension_(tanvoro_get_tshx(server_)), session_id_(session->session_id) {
    }

    /// The connection on which the job's data must go on, if there is such data. What is done with it now is not
    /// repeated on another one.
    std::optional<FirstConnection> connection() const {
        if (!extension_) return std::nullopt;
        const TextsHeld held(extension_);
        const auto found = std::ranges::find(list(), session_id_, &UnconfirmedData::session_id);
        if (found == list().end()) return std::nullopt;
        do_not_repeat();
        return FirstConnection(server_, found->uid);
    }
    /// False when there is no room for that: programs need not ask for a confirmation.
    bool remember(int32_t uid) {
        if (connection()) return true;
        const TextsHeld held(extension_);
        if (list().size() >= most) return false;
        list().push_back({session_id_, uid});
        return true;
    }
    void forget() {
        if (!extension_) return;
        const TextsHeld held(extension_);
        std::erase_if(list(), [&](const UnconfirmedData &data) { return data.session_id == session_id_; });
    }

private:
    static constexpr size_t most = 4096;
    std::vector<UnconfirmedData> &list() const noexcept { return extension_->dl_unconfirmed; }

    const TanvoroServerHandle *server_;
    TanvoroServerHandleExtension *extension_;
    int32_t session_id_;
};

/// Whether the server has shown on this connection that it takes no pushes, whatever its version promises.
bool refuses_pushes(int32_t uid) noexcept {
    return trpc_refused_one_way(uid, "DL_pushBuffer");
}

/// The error state of the session's job. Data that was pushed on an earlier connection may be missing in it, and
/// what a server without pushes got is missing. From a server that cannot tell, nobody learns what has come.
TanvoroResult check_error(TanvoroSessionHandle *handle) {
    PushedData pushed(handle);
    const std::optional<FirstConnection> connection = pushed.connection();
    TanvoroResult result = trpc_physical_DL_checkError(handle, nullptr);
    if (connection && !connection->stands()) return TANVORO_RESULT_CONNECTION_FAILED;
    if (result == TANVORO_RESULT_OK) pushed.forget();
    if (connection && refuses_pushes(connection->uid())) result = TANVORO_RESULT_FUNCTION_NOT_AVAILABLE;
    if (connection && is_missing(result)) tanvoro_get_tshx(handle->server_handle)->dl_push_capable = false;
    return result;
}

// ---- Sessions

/// Whether the server can say what became of a job's data. The call trace does not show the question.
bool confirms_data(TanvoroSessionHandle *session) noexcept {
    try {
        const TanvoroResult answer = trpc_blocking_physical_DL_checkError(session, nullptr);
        return !is_unanswered(answer) && !is_missing(answer);
    } catch (const std::bad_alloc &) { // the session is open all the same
        return false;
    }
}

/// Learns whether the server takes data that it does not answer, and can say later what became of it. Until it has
/// said so again, what is known already holds: other sessions of the connection may be sending.
void ask_for_push(TanvoroServerHandle *server, TanvoroSessionHandle *session) {
    TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server);
    if (!extension) return;
    int32_t major = 0, minor = 0;
    DL_query_api_version(server, &major, &minor, nullptr);
    bool capable = (major > 1 || (major == 1 && minor >= 5)) && !refuses_pushes(read_shared(server->uid));
    if (capable && !extension->dl_push_capable) capable = session && confirms_data(session); // once is enough
    extension->dl_push_capable = capable;
}

/// Opens a session with the connection's user name and password.
template <class Open>
TanvoroResult open_session(TanvoroServerHandle *server, TanvoroSessionHandle *session, Open open) {
    if (!server || !session) return TANVORO_RESULT_INVALID_HANDLE; // nobody could close the session
    const Credentials credentials = handle_credentials(server);
    const TanvoroResult result = open(credentials.username.c_str(), credentials.password.c_str());
    if (result == TANVORO_RESULT_CONNECTION_FAILED) do_not_send_again(); // there may be a job already
    if (result == TANVORO_RESULT_OK) PushedData(session).forget();       // of an earlier session with this id
    ask_for_push(server, result == TANVORO_RESULT_OK ? session : nullptr);
    return result;
}

// ---- Data

/// The most that one request carries.
constexpr int32_t piece_size = 262144;

constexpr uint32_t busy_pause = 256; // milliseconds

/// The data of one call, on its way to the session's job.
class Submission {
public:
    Submission(TanvoroSessionHandle *handle, int64_t total, TanvoroNBTicket *ticket)
        : handle_(handle), server_(handle->server_handle), pushed_data_(handle),
          connection_(pushed_data_.connection().value_or(FirstConnection(server_))), ticket_(ticket),
          transfer_(ticket, total) {}

    /// Sends all pieces: `next` sends the one behind so many bytes. A job that was canceled meanwhile does not stay
    /// on the server.
    template <class Next>
    TanvoroResult run(Next next, bool confirm) {
        TanvoroResult result = transfer_.run(next);
        if (result == TANVORO_RESULT_OK && pushed_) {
            if (confirm) result = check_error(handle_);
            if (is_missing(result)) given_up_ = result; // whoever sends the data again would print it twice
            if (!connection_.stands()) result = TANVORO_RESULT_CONNECTION_FAILED;
        }
        if (nb_is_canceled(ticket_)) result = given_up_ = TANVORO_RESULT_CANCELED;
        if (given_up_ != TANVORO_RESULT_OK) undo_surely(server_, [&] { return DL_cancel(handle_, nullptr); });
        return result;
    }

    bool pushed() const noexcept { return pushed_; }

    /// Ends the data, and the job with it: the rest cannot be had.
    Piece give_up() noexcept { return {given_up_ = TANVORO_RESULT_CANCELED}; }

    /// Sends a piece, as often as the server is too busy to take it.
    Piece send(const char *bytes, int64_t size) {
        if (size < 1) return {};
        for (;;) {
            const TanvoroResult result = try_to_send(bytes, static_cast<int32_t>(size));
            if (result == TANVORO_RESULT_OK) return {result, static_cast<int32_t>(size)};
            if (!is_busy(result)) return {result};
            Sleep(busy_pause);
            if (!transfer_.report()) return give_up();
        }
    }

private:
    TanvoroResult try_to_send(const char *bytes, int32_t size) {
        if (!connection_.stands()) return TANVORO_RESULT_CONNECTION_FAILED;
        const TanvoroServerHandleExtension *extension = tanvoro_get_tshx(server_);
        // Calls that a server in this process serves would overtake what is pushed.
        const bool pushes = extension && extension->dl_push_capable && !read_shared(server_->use_lpc);
        // Nobody would notice the loss of what is pushed and not remembered.
        if (!pushes || !pushed_data_.remember(connection_.uid()))
            return trpc_physical_DL_writeBuffer(handle_, bytes, size, nullptr);
        pushed_ = true;
        return trpc_physical_DL_pushBuffer(handle_, bytes, size, nullptr);
    }

    bool is_busy(TanvoroResult result) const noexcept {
        const bool old_server = read_shared(server_->protocol_version) == 1; // which says it in other words
        return result == TANVORO_RESULT_BUSY || (old_server && result == TANVORO_RESULT_SYSTEM_ERROR);
    }

    TanvoroSessionHandle *handle_;
    const TanvoroServerHandle *server_;
    PushedData pushed_data_;
    const FirstConnection connection_;
    TanvoroNBTicket *ticket_;
    Transfer transfer_;
    bool pushed_ = false;
    TanvoroResult given_up_ = TANVORO_RESULT_OK; // by the program, or for want of data
};

TanvoroResult send_buffer(TanvoroSessionHandle *handle, const char *buf, int32_t length, TanvoroNBTicket *ticket,
                          bool confirm) {
    if (length > 0 && !buf) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    Submission data(handle, length, ticket);
    const auto next = [&](int64_t sent) {
        return data.send(buf + sent, std::min<int64_t>(piece_size, length - sent));
    };
    return data.run(next, confirm);
}

/// The part of a local file that is sent. Its pieces end where the file's blocks do.
class FileWindow {
public:
    /// A negative length stands for the rest of the file.
    FileWindow(const LocalFile &file, int64_t offset, int64_t length) noexcept
        : file_(file), begin_(std::max<int64_t>(offset, 0)),
          end_(length < 0 || length > INT64_MAX - begin_ ? INT64_MAX : begin_ + length),
          known_end_(std::min(end_, file.size())) {
        // A file without a known size, such as a pipe, is read from its start, and what lies before is dropped.
        place_ = std::min(begin_, std::max<int64_t>(file.size(), 0));
        place_ -= place_ % piece_size;
    }

    /// The next piece, which is in the buffer; an empty one at the end, and none when the file cannot be read, or
    /// has lost its end since it was opened.
    std::optional<std::span<const char>> read(char *buffer) {
        while (place_ < end_) {
            const int64_t block = place_;
            const int64_t size = file_.read_at(buffer, piece_size, block);
            if (size < 0 || (size == 0 && block < known_end_)) return std::nullopt;
            if (size == 0) break;
            place_ += size;
            const int64_t from = std::max(block, begin_), to = std::min(place_, end_);
            if (from < to) return std::span<const char>(buffer + (from - block), buffer + (to - block));
        }
        return std::span<const char>();
    }

private:
    const LocalFile &file_;
    const int64_t begin_;
    const int64_t end_;
    const int64_t known_end_; // the file may have grown since, and a pipe has none
    int64_t place_ = 0;
};

// ---- The back channel

/// The event's text is the first one, its data are the bytes behind it.
bool read_backchannel(TanvoroBackchannelEvent &event, const TanvoroConMessage &message) {
    MessageTexts texts(message);
    if (!texts.more()) return false;
    const std::string text(texts.next());
    event.text = copy_text(text.substr(0, TANVORO_JOB_ID_MAX - 1).c_str());
    if (!texts.more()) return true;
    const auto length = static_cast<int32_t>(texts.left());
    event.data = static_cast<char *>(tanvoro_calloc(length + 1, 1)); // with a NUL behind them
    if (!event.data) throw std::bad_alloc();
    event.data_length = length;
    std::copy_n(texts.rest(), length, event.data);
    return true;
}

/// The data are a block as programs have them, which the call trace shows.
void release_data(TanvoroBackchannelEvent &event) {
    tanvoro_free(std::exchange(event.data, nullptr));
}

} // namespace

// ---- Sessions

TanvoroResult trpc_blocking_DL_openSession(TanvoroServerHandle *server_handle, const char *logical_printer,
                                           const char *jobtitle, const char *jobuser, TanvoroSessionHandle *handle,
                                           TanvoroNBTicket *) {
    return open_session(server_handle, handle, [&](const char *username, const char *password) {
        return trpc_physical_DL_openSession(server_handle, logical_printer, jobtitle, jobuser, username, password,
                                            handle, nullptr);
    });
}

TanvoroResult trpc_blocking_DL_openSessionWithInitialAction(TanvoroServerHandle *server_handle,
                                                            TanvoroInitialAction action, const char *settings,
                                                            const char *jobtitle, const char *jobuser,
                                                            TanvoroSessionHandle *handle, TanvoroNBTicket *) {
    return open_session(server_handle, handle, [&](const char *username, const char *password) {
        return trpc_physical_DL_openSessionWithInitialAction(server_handle, action, settings, jobtitle, jobuser,
                                                             username, password, handle, nullptr);
    });
}

TanvoroResult trpc_blocking_DL_checkError(TanvoroSessionHandle *handle, TanvoroNBTicket *) {
    return check_error(handle);
}

// ---- Data from memory

TanvoroResult trpc_blocking_DL_writeBuffer(TanvoroSessionHandle *handle, const char *buf, int32_t length,
                                           TanvoroNBTicket *nbticket) {
    return send_buffer(handle, buf, length, nbticket, true);
}

TanvoroResult trpc_blocking_DL_pushBuffer(TanvoroSessionHandle *handle, const char *buf, int32_t length,
                                          TanvoroNBTicket *nbticket) {
    return send_buffer(handle, buf, length, nbticket, false);
}

// ---- Local files

TanvoroResult trpc_blocking_DL_writeFile(TanvoroSessionHandle *handle, const char *fileName,
                                         TanvoroNBTicket *nbticket) {
    return trpc_blocking_DL_writeFilePortionEx(handle, fileName, false, 0, -1, nbticket);
}

TanvoroResult trpc_blocking_DL_writeFileEx(TanvoroSessionHandle *handle, const char *fileName, uint8_t utf8filepath,
                                           TanvoroNBTicket *nbticket) {
    return trpc_blocking_DL_writeFilePortionEx(handle, fileName, utf8filepath, 0, -1, nbticket);
}

TanvoroResult trpc_blocking_DL_writeFilePortion(TanvoroSessionHandle *handle, const char *fileName, int64_t offset,
                                                int64_t length, TanvoroNBTicket *nbticket) {
    return trpc_blocking_DL_writeFilePortionEx(handle, fileName, false, offset, length, nbticket);
}

TanvoroResult trpc_blocking_DL_writeFilePortionEx(TanvoroSessionHandle *handle, const char *fileName,
                                                  uint8_t utf8filepath, int64_t offset, int64_t length,
                                                  TanvoroNBTicket *nbticket) {
    if (!handle || !handle->server_handle) return TANVORO_RESULT_INVALID_HANDLE;
    if (!fileName) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const LocalFile file = open_to_send(handle->server_handle, fileName, utf8filepath);
    if (!file) {
        tanvoro_perror("open");
        return TANVORO_RESULT_FILE_NOT_FOUND;
    }
    const BlockOwner<char> buffer(static_cast<char *>(tanvoro_core_malloc(piece_size)));
    if (!buffer) return TANVORO_RESULT_SYSTEM_ERROR;

    if (file.size() < 0) do_not_repeat(); // what was read from a pipe is not there any more
    FileWindow window(file, offset, length);
    Submission data(handle, file.size(), nbticket);
    const auto next = [&](int64_t) -> Piece {
        const std::optional<std::span<const char>> bytes = window.read(buffer.get());
        return bytes ? data.send(bytes->data(), std::ssize(*bytes)) : data.give_up();
    };
    const TanvoroResult result = data.run(next, true);
    if (result == TANVORO_RESULT_DISK_FULL && data.pushed()) DL_cancel(handle, nullptr);
    return result;
}

// ---- The back channel

TanvoroResult trpc_blocking_DL_readBackchannelEvents(TanvoroServerHandle *server_handle, const char *,
                                                     void(MSWSTDCALL *callback)(TanvoroBackchannelEvent *, void *),
                                                     void *local_state, TanvoroNBTicket *nbticket) {
    if (!callback) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    return follow_events<TanvoroBackchannelEvent>(server_handle, nbticket, {callback, local_state},
                                                  {.codes = {message_backchannel},
                                                   .read = read_backchannel,
                                                   .reports_ready = true,
                                                   .counts_events = false,
                                                   .release = release_data});
}

} // namespace tanvoro
