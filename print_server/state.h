// The inside of the server, shared by the files that make it up.
#pragma once

#include "print_server/agenda.h"
#include "print_server/server.h"

#include <deque>
#include <list>
#include <set>

namespace tanvoro {

/// Things that hold for a number of times, one after another, and behind them one that stays.
template <class Step>
class Script {
public:
    void add(Step step, int times) {
        if (times > 0)
            next_.emplace_back(std::move(step), times);
        else
            standing_ = std::move(step);
    }
    Step take() {
        if (next_.empty()) return standing_;
        auto &[step, times] = next_.front();
        if (--times > 0) return step;
        Step last = std::move(step);
        next_.pop_front();
        return last;
    }

private:
    std::deque<std::pair<Step, int>> next_;
    Step standing_{};
};

/// Bytes of a request or a reply that several threads can hold on to.
using Body = std::shared_ptr<const Buffer>;

struct ScriptEntry {
    ScriptedAnswer answer;
    Body reply; // the one that is prepared; guarded by the server's mutex
};
using ScriptEntryPointer = std::shared_ptr<ScriptEntry>;

struct Connection {
    explicit Connection(std::unique_ptr<ServerEnd> end) : end(std::move(end)) {}

    const std::unique_ptr<ServerEnd> end;
    // The rest is guarded by the server's mutex.
    std::set<int32_t> interests; // the codes of the messages that the client asked for
    std::string user;            // who has logged in on it last
    bool greeted = false;        // the client was let in
    bool ended = false;          // no request will come any more
    bool cut = false;            // by the server
    std::thread thread;

    bool wants(int32_t code) const { return !ended && !cut && interests.contains(code); }
};
using ConnectionPointer = std::shared_ptr<Connection>;

/// What goes back for a call.
struct Outcome {
    enum class Kind { Reply, NoSuchProcedure, Nothing };
    Kind kind = Kind::Reply;
    int32_t status = 0;
    Body body = {};
    bool sealed = false; // it carries a secret
};

/// A folder that nobody else can put anything into; it goes with everything in it.
struct PrivateFolder {
    PrivateFolder();
    ~PrivateFolder();
    PrivateFolder(const PrivateFolder &) = delete;
    PrivateFolder &operator=(const PrivateFolder &) = delete;

    std::string path;
};

struct HeldAnswer {
    std::string procedure;
    std::function<void()> send;
};

struct ServerState {
    explicit ServerState(Server &server) noexcept : server(server) {}

    // connections.cpp
    int listen(const ListenOptions &options);
    void accept(Listener &listener);
    /// Joins the threads of connections that have ended, and closes their descriptors.
    void release_ended();
    void serve(const ConnectionPointer &connection);
    void serve(const ConnectionPointer &connection, const Request &request);
    void answer(const ConnectionPointer &connection, const Request &request);
    void stop();

    // calls.cpp
    /// Notes the call and finds what the script says about it (NULL: nothing).
    ScriptEntryPointer receive(const Request &request, int32_t con_handle);
    Outcome serve(const Request &request, int32_t con_handle, ScriptEntry *entry);
    /// The result of the call; none when there is no such procedure.
    std::optional<int32_t> run(Call &call, const std::string &name, const ScriptedAnswer *scripted);

    // own_calls.cpp
    void add_own_calls();

    // in_process.cpp
    void join_process();
    void leave_process();
    int32_t serve_in_process(const Procedure &procedure, const Slot *arguments);

    /// Waits until something that the mutex guards is so; false when it takes too long.
    template <class Condition>
    bool wait(Condition condition) const {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, std::chrono::seconds(60), condition);
    }

    // With the mutex taken.
    bool has(const Procedure &procedure) const;
    void cut(Connection &connection) noexcept;
    /// NULL when there is no such connection.
    ConnectionPointer find(int32_t con_handle) const;
    void post(const ConnectionPointer &connection, const Message &message);

    Server &server;
    mutable std::recursive_mutex stores_mutex; // taken before the other one
    std::optional<PrivateFolder> pipe_folder;  // for the local pipe, once a client has asked for it
    mutable std::mutex mutex;                  // guards everything below
    mutable std::condition_variable changed;

    std::list<std::unique_ptr<Listener>> listeners;
    std::list<std::thread> accepting;
    std::list<ConnectionPointer> connections;
    int knocks = 0;
    bool stopping = false;

    std::map<std::string, std::shared_ptr<const Handler>> handlers;
    bool refuses_unserved = false;
    std::map<std::string, Script<ScriptEntryPointer>> answers;
    Script<Welcome> welcomes;
    std::map<std::string, std::string> fingerprints; // those that differ from the interface's
    std::vector<HeldAnswer> held;
    int soon_held = 0; // calls that have been noted and whose answers belong there
    bool asleep = false;

    bool keep_calls = true;
    std::vector<ReceivedCall> calls;

    std::vector<std::shared_ptr<void>> stores;
    Agenda agenda; // ends first, because its work uses the rest
};

} // namespace tanvoro
