// A small print server, for tests, the demo and the benchmarks. It runs inside the program that creates it, or as a
// program of its own (main.cpp), and answers every procedure of the interface: from a store that serves it, else
// with success and empty outputs. The program lacks those others.
//
//     Server server;                                                       // listens on a free port of 127.0.0.1
//     server.accounts.add("operator", "secret");
//     server.answer("DL_writeBuffer", {.result = TANVORO_RESULT_BUSY, .times = 2});
//     server.answer("JOBM_getJobAttribute", {.serve = outputs("value", "done printing")});
//     ... connect to server.port(), make calls ...
//     EXPECT_EQ(server.received("JOBM_getJobAttribute").at(0).text("key"), "status");
//
// A store is a class whose constructor takes the server and says which procedures it serves; it stands in a file of
// its own (feat.cpp is a short one). The server owns it: `Jobs &jobs = server.add<Jobs>();`. Handlers of stores
// run one at a time, so a store needs no lock for them; what a test calls takes server.lock() first.
#pragma once

#include "platform/clock.h"
#include "platform/server_end.h"
#include "print_server/auth.h"
#include "print_server/call.h"
#include "print_server/feat.h"

#include <optional>

namespace tanvoro {

struct ServerState;

/// What the server does with a call in place of what it would do by itself. What is not given stays as it is:
/// `{.delay = 5s}` is the usual answer, late.
struct ScriptedAnswer {
    // The answer: one of these.
    std::optional<int32_t> result = {};    // the result, with empty outputs
    Handler serve = {};                    // sets the outputs and returns the result; nothing is read meanwhile
    std::optional<std::string> reply = {}; // the bytes of a reply, whatever they mean to the client
    bool unknown = false;                  // there is no such procedure
    bool silent = false;                   // none, ever

    struct Progress {
        float percent;
        int32_t count_increment;
    };
    std::vector<Progress> progress = {}; // reported before the answer

    // When it goes out. This does not hold up the connection's other calls.
    bool held = false;     // once release() is called
    Milliseconds delay{0}; // so much later

    // What becomes of the link.
    bool cut_before = false; // cut in place of the answer
    bool cut_after = false;  // cut behind it
    bool deaf = false;       // the server reads nothing more from it, not even probes

    bool prepared = false; // the first reply is kept and goes out for every further call, without any other work

    int times = 0; // for so many calls; 0: from now on
};

/// A message of the event channel.
struct Message {
    int32_t code;
    int32_t arg1 = 0;
    int32_t arg2 = 0;
    int32_t arg3 = 0;
    std::string data = {};
};

/// A call that the server received, with its inputs as the client sent them.
class ReceivedCall : public Arguments {
public:
    ReceivedCall(const Request &request, int32_t con_handle);

    std::string name;
    std::string fingerprint;
    std::shared_ptr<const Buffer> body; // the inputs as they were packed
    int32_t con_handle;                 // the connection, -1 for an in-process call
    uint32_t id;                        // its number on the connection
    bool one_way;
    bool sealed;
    bool canceled = false; // the client gave it up

private:
    friend class Server;
    void unpack();
    std::shared_ptr<const ArgumentBlock> block_;
};

class Server {
    std::unique_ptr<ServerState> state_;

public:
    /// Listens at once. Throws as listen() does.
    explicit Server(const ListenOptions &options = {});
    /// Cuts all links and waits for the threads.
    ~Server();

    int port() const noexcept;
    /// Listens in one more way, such as TLS, and gives the port.
    int listen(const ListenOptions &options);
    /// Serves the library's in-process calls too. One server of a process can do that.
    void serve_in_process();

    // The stores that every server has.
    Accounts &accounts;
    Features &features;

    // The script. It can be changed from any thread, at any time.

    /// Answers given for a number of times are used up first, in their order; then holds the last one given
    /// without. `answer(name, {})` brings the server's own answer back.
    void answer(const std::string &procedure, ScriptedAnswer answer);
    /// Sends the answers that are held; "" for those of every procedure. Gives their number.
    int release(const std::string &procedure = "");

    /// What clients that knock are told, with the same rule for the number of times: an older protocol version, a
    /// refusal, or nothing at all.
    void welcome(const Welcome &welcome, int times = 0);
    /// Has the server tell other fingerprints for a procedure than the interface's; "" for none.
    void fingerprint(const std::string &procedure, const std::string &fingerprint);
    /// Has the server lack the procedures that nothing serves, in place of an empty success.
    void refuse_unserved();

    /// Cuts the links of all clients.
    void cut();

    // Messages. They go out on a thread of the server's, in the order of the calls here.

    /// Sends a message to every connection that has asked for its code, and gives their number.
    int broadcast(const Message &message);
    /// Sends a message to one connection, asked for or not.
    void send(int32_t con_handle, const Message &message);
    /// Tells clients that the server sleeps, or is awake again.
    void sleep(bool asleep);

    // What happened so far. The waits are for tests: they end after a minute of real time, whatever the library's
    // clock says, and tell whether the condition holds.

    /// The calls of a procedure, or all, in the order in which they came.
    std::vector<ReceivedCall> received(const std::string &procedure = "") const;
    /// Forgets the calls received so far.
    void forget();
    /// Whether calls are kept for received(), as they are at first.
    void keep_calls(bool keep);
    /// The clients that knocked so far, those that were refused included.
    int knocks() const;

    bool wait_for_calls(const std::string &procedure, int count = 1) const;
    bool wait_for_connections(int count) const;
    /// Waits until so many connections have asked for messages of a code.
    bool wait_for_interest(int32_t code, int connections = 1) const;

    // For stores.

    /// Makes a store that the server owns.
    template <class Store, class... Options>
    Store &add(Options &&...options) {
        auto store = std::make_shared<Store>(*this, std::forward<Options>(options)...);
        own(store);
        return *store;
    }
    /// Names the handler of a procedure; the last one named serves it.
    void serve(const std::string &procedure, Handler handler);
    /// The same for a handler without a result: the call succeeds unless it throws a Refusal.
    template <class Procedure>
    requires std::is_void_v<std::invoke_result_t<Procedure &, Call &>>
    void serve(const std::string &name, Procedure procedure) {
        serve(name, Handler([procedure](Call &call) {
                  procedure(call);
                  return TANVORO_RESULT_OK;
              }));
    }

    /// Whether the connection stands. That of in-process calls always does.
    bool is_connected(int32_t con_handle) const;
    /// The user who has logged in on a connection last; an empty text when nobody has.
    std::string user_of(int32_t con_handle) const;
    void set_user(int32_t con_handle, const std::string &user);
    /// Held while a store's handler runs. A thread can take it more than once.
    std::unique_lock<std::recursive_mutex> lock() const;
    /// Runs the work after some time on the library's clock, as a handler runs.
    void after(Milliseconds time, std::function<void()> work);

private:
    void own(std::shared_ptr<void> store);
};

} // namespace tanvoro
