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

constexpr int32_t piece_size = 131072;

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

/// Sends a file in frames like one that was recorded with such a piece: its offset (int64), its length (uint32),
/// the piece itself, and behind it the name of the file and the session.
void upload(const BareSocket &socket, const std::string &name, const Exchange &recorded) {
    constexpr size_t behind = sizeof(uint32_t) + std::size(uploaded_file) - 1 + sizeof(int32_t);
    const LocalFile file(name, O_RDONLY);
    std::string frame = recorded.request, reply = recorded.reply;
    char *const piece = frame.data() + frame.size() - behind - piece_size;
    for (int64_t offset = 0; ::pread(file.descriptor(), piece, piece_size, offset) == piece_size;
         offset += piece_size) {
        std::memcpy(piece - sizeof(uint32_t) - sizeof offset, &offset, sizeof offset);
        socket.send(frame);
        socket.receive(reply.data(), reply.size()); // nothing when the pieces are pushed
    }
}

/// Asks for a file in requests like one that was recorded. The offset (int64) is followed by a byte, the name of
/// the file and the session; in the reply the piece is the last thing.
void download(const BareSocket &socket, const std::string &name, int64_t size, const Exchange &recorded) {
    constexpr size_t behind = 1 + sizeof(uint32_t) + std::size(remote_file) - 1 + sizeof(int32_t);
    const LocalFile file(name, O_CREAT | O_TRUNC | O_WRONLY);
    std::string request = recorded.request, reply = recorded.reply;
    for (int64_t offset = 0; offset < size; offset += piece_size) {
        std::memcpy(request.data() + request.size() - behind - sizeof offset, &offset, sizeof offset);
        socket.send(request);
        socket.receive(reply.data(), reply.size());
        if (::write(file.descriptor(), reply.data() + reply.size() - piece_size, piece_size) != piece_size)
            throw std::system_error(errno, std::generic_category(), name);
    }
}

/// The exchanges of a transfer, as the library makes them.
struct Recorded {
    Exchange greeting, written, pushed, read, last;

    Recorded(int server_port, const std::string &piece, int32_t session_id) {
        Recorder recorder(server_port);
        {
            Client client(recorder.port());
            Session session(client, FT_openSession, FT_closeSession);
            require(FT_pushFile(session, piece.c_str(), uploaded_file, nullptr));
            require(FT_putFile(session, piece.c_str(), uploaded_file, nullptr));
            std::vector<char> room(piece_size);
            int32_t length = piece_size;
            require(FT_read64(session, remote_file, room.data(), 0, &length, nullptr));
        }
        recorder.stop();
        greeting = recorder.greeting();
        pushed = recorder.call("FT_pushBuffer64");
        written = recorder.call("FT_write64");
        read = recorder.call("FT_read64");
        last = recorder.call("FT_checkError");
        // The session of the recording is closed. A session stands at the end of a request.
        for (std::string *request : {&written.request, &pushed.request, &read.request, &last.request})
            std::memcpy(request->data() + request->size() - sizeof session_id, &session_id, sizeof session_id);
    }
};

} // namespace

void measure_files(const Setting &setting) {
    const int rounds = setting.quick ? 3 : 6;
    const TemporaryFolder folder(setting.file_size);
    const std::string piece = folder.name("piece"), large = folder.name("large"), copy = folder.name("copy");
    std::filesystem::resize_file((LocalFile(piece, O_CREAT | O_WRONLY), piece), piece_size);
    std::filesystem::resize_file((LocalFile(large, O_CREAT | O_WRONLY), large), setting.file_size);

    Client client(setting.server_port);
    Session session(client, FT_openSession, FT_closeSession);
    const Recorded recorded(setting.server_port, piece, session.id());
    BareSocket baseline = connect_to(setting.server_port);
    baseline.exchange(recorded.greeting);

    const auto compare = [&](const std::string &what, auto library, auto bare) {
        double extra = 0;
        const double ratio = times_as_long(
            rounds,
            [&] {
                forget_peak();
                const double before = resident_memory();
                const Stopwatch watch;
                require(library());
                require(FT_checkError(session, nullptr)); // answered once the server has read everything
                const double seconds = watch.seconds();
                extra = std::max(extra, peak_memory() - before);
                return seconds;
            },
            [&] {
                const Stopwatch watch;
                bare();
                baseline.exchange(recorded.last);
                return watch.seconds();
            });
        print_at_least("Throughput of " + what + ", against a bare loop", 1 / ratio, 0.7);
        print_at_most("Extra memory of it, in MiB", extra / 1024, 8);
    };
    compare(
        "an upload, written", [&] { return FT_putFile(session, large.c_str(), uploaded_file, nullptr); },
        [&] { upload(baseline, large, recorded.written); });
    compare(
        "an upload, pushed", [&] { return FT_pushFile(session, large.c_str(), uploaded_file, nullptr); },
        [&] { upload(baseline, large, recorded.pushed); });
    compare(
        "a download", [&] { return FT_getFile(session, remote_file, copy.c_str(), nullptr); },
        [&] { download(baseline, copy, setting.file_size, recorded.read); });
}

} // namespace tanvoro::bench
