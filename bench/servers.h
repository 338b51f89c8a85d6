// The servers that the measurements talk to, each a process of its own.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <sys/types.h>

namespace tanvoro::bench {

// What the print server has, beside a user without a name and a password.
inline constexpr int job_number = 10000;
inline constexpr const char *job_attributes[20] = {
    "title",      "username", "status",    "num pages", "num copies", "pdl",       "media",
    "media size", "duplex",   "size",      "source",    "color",      "notes1",    "instruction",
    "resolution", "server",   "timestamp", "priority",  "stapler",    "print type"};
inline constexpr int key_number = 2000;
inline constexpr int key_values = 20;
inline constexpr int32_t key_device = 1;
inline constexpr char key_scope[] = "bench";
inline constexpr char remote_file[] = "/harddisk0/file";

/// Calls of these procedures get their answer late.
inline constexpr char slow_procedure[] = "JOBM_getNumPages";
inline constexpr std::chrono::seconds slow_time{2};
inline constexpr char sluggish_procedure[] = "JOBM_getNumJobs";
inline constexpr std::chrono::milliseconds sluggish_time{5};

/// A child process that serves as long as this object lives and this process runs.
class ServerProcess {
public:
    ServerProcess(const ServerProcess &) = delete;
    ServerProcess &operator=(const ServerProcess &) = delete;
    ~ServerProcess();
    int port() const noexcept { return port_; }

protected:
    ServerProcess() = default;

    pid_t process_ = 0;
    int port_ = 0;
};

/// The print server. It has to be the first: a process with threads must not become one.
class PrintServer : public ServerProcess {
public:
    explicit PrintServer(int64_t file_size);
    /// Here print data has to be written, because it cannot be pushed.
    int old_port() const noexcept { return old_port_; }
    /// Lets it run on any processor, or on that of the servers again.
    void spread(bool on) const;

private:
    int old_port_ = 0;
};

/// One thread that sends the same reply for each request of its clients. It shares the servers' processor, or runs
/// on any.
class EchoServer : public ServerProcess {
public:
    EchoServer(int clients, size_t request_size, const std::string &reply, bool any_processor = false);
};

} // namespace tanvoro::bench
