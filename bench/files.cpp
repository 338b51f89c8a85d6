// Large files, against loops that move the same file in the same pieces with the same frames.
#include "bench/client.h"
#include "bench/measure.h"
#include "bench/measurements.h"
#include "bench/servers.h"

#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <system_error>
#include <unistd.h>

namespace tanvoro::bench {

namespace {

/// A folder that is removed with everything in it.
class TemporaryFolder {
public:
    explicit TemporaryFolder(int64_t room) {
        std::string name = std::filesystem::temp_directory_path() / "tanvoro-bench-XXXXXX";
        if (!::mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
        path_ = name;
        if (std::filesystem::space(path_).available < static_cast<uintmax_t>(room))
            throw std::runtime_error(name + " has too little room");
    }
    ~TemporaryFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TemporaryFolder(const TemporaryFolder &) = delete;
    TemporaryFolder &operator=(const TemporaryFolder &) = delete;

    std::string name(const char *file) const { return path_ / file; }

private:
    std::filesystem::path path_;
};

class LocalFile {
public:
    LocalFile(const std::string &name, int flags) : descriptor_(::open(name.c_str(), flags | O_CLOEXEC, 0600)) {
        if (descriptor_ < 0) throw std::system_error(errno, std::generic_category(), name);
    }
    ~LocalFile() { ::close(descriptor_); }
    LocalFile(const LocalFile &) = delete;
    LocalFile &operator=(const LocalFile &) = delete;

    int descriptor() const noexcept { return descriptor_; }

private:
    int descriptor_;
};

/// What the file is uploaded as. The server answers the pieces without keeping them.
constexpr char uploaded_file[] = "/harddisk0/upload";

/// How the library sends a file: a frame for each piece.
struct Pieces {
    int32_t size;
    size_t behind; // bytes of the frame that follow the piece
    bool offsets;  // an offset (int64) stands in front of the piece's length (uint32)
};
constexpr size_t session_size = sizeof(int32_t);
constexpr Pieces file_pieces = {131072, sizeof(uint32_t) + std::size(uploaded_file) - 1 + session_size, true};
constexpr Pieces print_data_pieces = {262144, session_size, false};

/// Sends a file in frames like the recorded one.
void send_file(const BareSocket &socket, const std::string &name, const Pieces &pieces, const Exchange &recorded) {
    const LocalFile file(name, O_RDONLY);
    std::string frame = recorded.request, reply = recorded.reply;
    char *const piece = frame.data() + frame.size() - pieces.behind - pieces.size;
    for (int64_t offset = 0; ::pread(file.descriptor(), piece, pieces.size, offset) == pieces.size;
         offset += pieces.size) {
        if (pieces.offsets) std::memcpy(piece - sizeof(uint32_t) - sizeof offset, &offset, sizeof offset);
        socket.send(frame);
        socket.receive(reply.data(), reply.size()); // nothing when the pieces are pushed
    }
}

/// Asks for a file in requests like the recorded one. The offset (int64) is followed by a byte, the name of the
/// file and the session; in the reply the piece is the last thing.
void receive_file(const BareSocket &socket, const std::string &name, int64_t size, const Exchange &recorded) {
    constexpr size_t behind = 1 + sizeof(uint32_t) + std::size(remote_file) - 1 + session_size;
    const LocalFile file(name, O_CREAT | O_TRUNC | O_WRONLY);
    std::string request = recorded.request, reply = recorded.reply;
    for (int64_t offset = 0; offset < size; offset += file_pieces.size) {
        std::memcpy(request.data() + request.size() - behind - sizeof offset, &offset, sizeof offset);
        socket.send(request);
        socket.receive(reply.data(), reply.size());
        if (::write(file.descriptor(), reply.data() + reply.size() - file_pieces.size, file_pieces.size) !=
            file_pieces.size)
            throw std::system_error(errno, std::generic_category(), name);
    }
}

TanvoroResult open_print_data(TanvoroServerHandle *server, TanvoroSessionHandle *session, TanvoroNBTicket *ticket) {
    return DL_openSession(server, "print", "data", "bench", session, ticket);
}

/// A session of the library and a bare connection that stands in for it.
class Rivals {
public:
    Rivals(int server_port, Session::Open open, Session::Close close, const Recording &recording)
        : client_(server_port), session_(client_, open, close), recording_(recording),
          socket_(connect_to(server_port)) {
        socket_.exchange(recording.greeting());
    }

    TanvoroSessionHandle *session() noexcept { return session_; }
    const BareSocket &socket() const noexcept { return socket_; }

    /// A recorded call as one of this session. The session stands at the end of a request.
    Exchange call(const char *procedure) const {
        Exchange call = recording_.call(procedure);
        const int32_t id = session_.id();
        std::memcpy(call.request.data() + call.request.size() - sizeof id, &id, sizeof id);
        return call;
    }

    /// Compares the throughput of a transfer and watches the library's memory. `confirm` is a call that the server
    /// answers once it has read everything before.
    template <class Library, class Baseline>
    void compare(const Setting &setting, const std::string &what, double least, const char *confirm,
                 Library library, Baseline baseline) {
        const Exchange confirmation = call(confirm);
        std::vector<double> library_work, baseline_work;
        const Comparison times = bench::compare(
            setting.quick ? 4 : 12,
            [&] {
                const double before = processor_seconds();
                const Stopwatch watch;
                library();
                const double seconds = watch.seconds();
                library_work.push_back(processor_seconds() - before);
                return seconds;
            },
            [&] {
                const double before = processor_seconds();
                const Stopwatch watch;
                baseline();
                socket_.exchange(confirmation);
                const double seconds = watch.seconds();
                baseline_work.push_back(processor_seconds() - before);
                return seconds;
            });
        print_at_least("Throughput of " + what + ", against a bare loop", 1 / times.ratio(), least);
        print_at_most("Processor time of it, against the bare loop",
                      lower_quartile(library_work) / lower_quartile(baseline_work), 1.4);
        const ExtraMemory memory; // whose preparations would slow the next transfer down
        library();
        print_at_most("Extra memory of it, in MiB", memory.peak() / 1024, 8);
    }

private:
    Client client_;
    Session session_;
    const Recording &recording_;
    BareSocket socket_;
};

/// A file of zeros, which needs no room on the disk.
std::string make_file(const std::string &name, int64_t size) {
    const LocalFile file(name, O_CREAT | O_WRONLY);
    std::filesystem::resize_file(name, static_cast<uintmax_t>(size));
    return name;
}

} // namespace

void measure_files(const Setting &setting) {
    const TemporaryFolder folder(0);
    const std::string piece = make_file(folder.name("piece"), file_pieces.size);
    const std::string large = make_file(folder.name("large"), setting.file_size);
    const std::string copy = "/dev/null"; // the disk is not what is measured

    const Recording recording(setting.server_port, FT_openSession, FT_closeSession,
                              [&](TanvoroSessionHandle *session) {
                                  require(FT_putFile(session, piece.c_str(), uploaded_file, nullptr));
                                  require(FT_pushFile(session, piece.c_str(), uploaded_file, nullptr));
                                  std::vector<char> room(file_pieces.size);
                                  int32_t length = file_pieces.size;
                                  require(FT_read64(session, remote_file, room.data(), 0, &length, nullptr));
                              });
    Rivals rivals(setting.server_port, FT_openSession, FT_closeSession, recording);
    const Exchange written = rivals.call("FT_write64"), pushed = rivals.call("FT_pushBuffer64"),
                   read = rivals.call("FT_read64");

    rivals.compare(
        setting, "an upload, written", 0.85, "FT_checkError",
        [&] { require(FT_putFile(rivals.session(), large.c_str(), uploaded_file, nullptr)); },
        [&] { send_file(rivals.socket(), large, file_pieces, written); });
    rivals.compare(
        setting, "an upload, pushed", 0.75, "FT_checkError",
        [&] {
            require(FT_pushFile(rivals.session(), large.c_str(), uploaded_file, nullptr));
            require(FT_checkError(rivals.session(), nullptr));
        },
        [&] { send_file(rivals.socket(), large, file_pieces, pushed); });
    rivals.compare(
        setting, "a download", 0.85, "FT_checkError",
        [&] { require(FT_getFile(rivals.session(), remote_file, copy.c_str(), nullptr)); },
        [&] { receive_file(rivals.socket(), copy, setting.file_size, read); });
}

void measure_print_data(const Setting &setting) {
    const TemporaryFolder folder(0);
    const std::string piece = make_file(folder.name("piece"), print_data_pieces.size);
    const std::string large = make_file(folder.name("large"), setting.file_size);

    const auto compare = [&](int server_port, const std::string &what, const char *procedure, double least) {
        const auto send = [](TanvoroSessionHandle *session, const std::string &file) {
            require(DL_writeFile(session, file.c_str(), nullptr));
            require(DL_checkError(session, nullptr));
        };
        const Recording recording(server_port, open_print_data, DL_closeSession,
                                  [&](TanvoroSessionHandle *session) { send(session, piece); });
        Rivals rivals(server_port, open_print_data, DL_closeSession, recording);
        const Exchange sent = rivals.call(procedure);
        rivals.compare(
            setting, what, least, "DL_checkError", [&] { send(rivals.session(), large); },
            [&] { send_file(rivals.socket(), large, print_data_pieces, sent); });
    };
    compare(setting.old_server_port, "print data, written", "DL_writeBuffer", 0.85);
    compare(setting.server_port, "print data, pushed", "DL_pushBuffer", 0.75);
}

} // namespace tanvoro::bench
