// The print server, seen from the client's end of the wire: what the other tests rely on.
#include "platform/ticket.h"
#include "print_server/archive.h"
#include "sample_values.h"
#include "tables/auth.h"
#include "tables/dl.h"
#include "tables/feat.h"
#include "tables/ft.h"
#include "tables/jobm.h"
#include "tables/server.h"
#include "wire.h"

#include <future>
#include <list>

namespace tanvoro {
namespace {

/// A client without the library's call frame.
struct Client : BareConnection {
    explicit Client(const Server &server, int32_t version = 0) : BareConnection(server.port(), version) {}

    /// The result of a procedure, or the failure of the call. The server handle and the ticket are left out.
    template <class... Arguments>
    int32_t operator()(const Procedure &procedure, Arguments... arguments) {
        std::vector<Slot> slots{slot(arguments)..., Slot{}};
        if (procedure.parameters[0].type == Type::Server) slots.insert(slots.begin(), Slot{});
        Buffer request, reply;
        if (int32_t failure = trpc_client_trpc_sprintf(request, procedure.parameters, slots.data())) return failure;
        const int32_t status = call(procedure.name, request.bytes(), reply);
        if (status < 0) return status;
        int32_t result = 0;
        const int32_t failure = trpc_client_trpc_sscanf(reply.bytes(), procedure, &result, slots.data());
        return failure != 0 ? failure : result;
    }

    int32_t call(const char *name, std::span<const uint8_t> request, Buffer &reply, bool sealed = false) {
        return trpc_call(handle.uid, {.name = name, .request = request, .timeout_seconds = 10, .sealed = sealed},
                         reply);
    }
    int32_t call(const char *name) {
        Buffer reply;
        return call(name, {}, reply);
    }

    std::string feature(const char *key) {
        char *value = nullptr;
        const int32_t result = (*this)(FEAT_getFeatureValue_procedure, key, &value);
        const BlockOwner<char> owner(value);
        return result != 0 ? "result " + std::to_string(result) : value ? value : "(none)";
    }
};

TEST(PrintServer, AnswersEveryProcedure) {
    Server server;
    Client client(server);
    for (const Procedure *procedure : procedures()) {
        if (procedure->one_way) continue;
        server.answer(procedure->name, {.result = TANVORO_RESULT_OK});
        const SampleCall call(*procedure, 1000, 2);
        Buffer reply;
        ASSERT_GT(client.call(procedure->name, call.request().bytes(), reply, true), 0) << procedure->name;
        ArgumentBlock caller = call.received();
        int32_t result = 1;
        EXPECT_EQ(trpc_client_trpc_sscanf(reply.bytes(), *procedure, &result, caller.slots()), 0)
            << procedure->name;
    }
    EXPECT_EQ(client.call("JOBM_washTheDishes"), call_unknown_procedure);

    server.answer("JOBM_query_api_version", {});
    int32_t major = 0, minor = 0;
    client(JOBM_query_api_version_procedure, &major, &minor);
    EXPECT_EQ(major, JOBM_family.major);
    EXPECT_EQ(minor, JOBM_family.minor);
}

TEST(PrintServer, LacksWhatNothingServes) {
    Server server;
    server.refuse_unserved();
    Client client(server);
    int32_t major = 0, minor = 0, jobs = 0;
    EXPECT_EQ(client(JOBM_query_api_version_procedure, &major, &minor), 0);
    EXPECT_EQ(major, JOBM_family.major);
    TanvoroSessionHandle session{};
    EXPECT_EQ(client(JOBM_openSession_procedure, "guest", "", &session), 0);
    EXPECT_EQ(client(JOBM_getNumJobs_procedure, &session, &jobs), call_unknown_procedure);
    Buffer table;
    client.call("trpc_get_fingerprints", {}, table);
    const std::string names(reinterpret_cast<const char *>(table.bytes().data()), table.bytes().size());
    EXPECT_NE(names.find("JOBM_openSession "), std::string::npos);
    EXPECT_EQ(names.find("JOBM_getNumJobs "), std::string::npos);
    EXPECT_EQ(client(JOBM_closeSession_procedure, &session), 0);
}

TEST(PrintServer, FollowsTheScript) {
    Server server;
    Client client(server);
    server.features.set("color", "blue");
    server.answer("FEAT_getFeatureValue", {.serve = outputs("value", "green"), .times = 2});
    server.answer("FEAT_getFeatureValue", {.result = TANVORO_RESULT_BUSY, .times = 1});
    server.answer("FEAT_getFeatureValue", {.unknown = true, .times = 1});
    server.answer("FEAT_getFeatureValue", {.reply = "?", .times = 1});
    const std::string unknown = "result " + std::to_string(call_unknown_procedure);
    for (const std::string expected :
         {"green", "green", "result -6", unknown.c_str(), "result -89", "blue", "blue"})
        EXPECT_EQ(client.feature("color"), expected);

    server.answer("FEAT_getFeatureValue", {.serve = [](Call &call) {
                      call.set("value", "you said " + call.text("key"));
                      return 0;
                  }});
    EXPECT_EQ(client.feature("hello"), "you said hello");
    server.answer("FEAT_getFeatureValue", {.prepared = true});
    EXPECT_EQ(client.feature("color"), "blue");
    server.features.remove("color");
    EXPECT_EQ(client.feature("color"), "blue") << "the prepared reply";
    server.answer("FEAT_getFeatureValue", {});
    EXPECT_EQ(client.feature("color"), "result -18");
}

TEST(PrintServer, TellsWhatItReceived) {
    Server server;
    Client client(server);
    const char *jobs[] = {"first", "second"};
    TanvoroSessionHandle session{.session_id = 5};
    client(JOBM_performAction_procedure, &session, jobs, 2, 7);
    client.feature("color");

    const ReceivedCall action = server.received("JOBM_performAction").at(0);
    EXPECT_EQ(action.number("session"), 5);
    EXPECT_EQ(action.texts("joblist"), (std::vector<std::string>{"first", "second"}));
    EXPECT_EQ(action.number("action"), 7);
    EXPECT_EQ(action.number(3), 7);
    EXPECT_THROW(action.text("colour"), std::invalid_argument);
    EXPECT_EQ(server.received().size(), 2u);
    server.forget();
    EXPECT_TRUE(server.received().empty());
}

TEST(PrintServer, KeepsUsersAndSessions) {
    Server server;
    server.accounts.add("operator", "secret");
    Client client(server);
    EXPECT_EQ(client(AUTH_verifyPassword_procedure, "operator", "secret"), TANVORO_RESULT_OK);
    EXPECT_EQ(client(AUTH_verifyPasswordUTF8_procedure, "operator", "Secret"), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(client(AUTH_verifyPassword_procedure, "nobody", ""), TANVORO_RESULT_ACCESS_DENIED);

    TanvoroSessionHandle session{};
    EXPECT_EQ(client(JOBM_openSession_procedure, "operator", "", &session), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(server.accounts.sessions(), 0);
    EXPECT_EQ(client(JOBM_openSession_procedure, "operator", "secret", &session), TANVORO_RESULT_OK);
    EXPECT_EQ(server.accounts.sessions("JOBM"), 1);

    int32_t jobs = -1;
    EXPECT_EQ(client(JOBM_getNumJobs_procedure, &session, &jobs), TANVORO_RESULT_OK);
    EXPECT_EQ(jobs, 0);
    EXPECT_EQ(client(FT_closeSession_procedure, &session), TANVORO_RESULT_INVALID_HANDLE) << "another family's";
    EXPECT_EQ(client(JOBM_closeSession_procedure, &session), TANVORO_RESULT_OK);
    EXPECT_EQ(client(JOBM_getNumJobs_procedure, &session, &jobs), TANVORO_RESULT_INVALID_HANDLE);
    EXPECT_EQ(server.accounts.sessions(), 0);
}

TEST(PrintServer, KnowsWhichOutputsAreWanted) {
    Server server;
    std::string wanted;
    server.answer("FEAT_getFeatureList", {.serve = [&](Call &call) {
                      for (const char *name : {"features", "values", "num_features"})
                          wanted += call.has(name) ? "yes " : "no ";
                      return 0;
                  }});
    server.serve_in_process();
    Connection connection(server);
    for (const bool in_process : {false, true}) {
        if (in_process) {
            EXPECT_EQ(INIT_useLPC(connection, nullptr), TANVORO_RESULT_OK);
        }
        char **names = nullptr;
        int32_t count = 0;
        wanted.clear();
        EXPECT_EQ(FEAT_getFeatureList(connection, &names, nullptr, &count, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(FEAT_getFeatureList(connection, nullptr, nullptr, nullptr, nullptr), TANVORO_RESULT_OK);
        EXPECT_EQ(wanted, "yes no yes no no no ");
    }
}

// Every form of output, with more and fewer entries than the client has room for.
TEST(PrintServer, SetsOutputsOfEveryForm) {
    Server server;
    Client client(server);
    TanvoroSessionHandle session{};

    char buffers[2][TANVORO_JOB_ID_MAX] = {};
    char *job_list[] = {buffers[0], buffers[1]};
    for (const std::vector<std::string> &jobs : {std::vector<std::string>{"one", "two", "three"}, {"four"}}) {
        server.answer("JOBM_getJobList", {.serve = outputs("job_list", jobs)});
        int32_t count = 2;
        EXPECT_EQ(client(JOBM_getJobList_procedure, &session, 0, 0, job_list, &count), 0);
        EXPECT_EQ(count, std::min<int32_t>(2, jobs.size()));
        EXPECT_EQ(buffers[0], jobs[0]);
    }

    server.answer("DL_readResult", {.serve = outputs("buf", std::string("a\0b", 3))});
    char bytes[8];
    int32_t length = sizeof bytes;
    EXPECT_EQ(client(DL_readResult_procedure, &session, bytes, &length, 0), 0);
    EXPECT_EQ(std::string(bytes, length), std::string("a\0b", 3));

    TanvoroServerInfo info{};
    char name[] = "printer";
    info.str_1 = name;
    info.int64_2 = 1LL << 40;
    server.answer("SERVER_getInfo", {.serve = outputs("info", info)});
    TanvoroServerInfo *received = nullptr;
    EXPECT_EQ(client(SERVER_getInfo_procedure, &received), 0);
    const RecordOwner<TanvoroServerInfo> owner(received);
    EXPECT_STREQ(received->str_1, "printer");
    EXPECT_EQ(received->int64_2, 1LL << 40);
}

TEST(PrintServer, LateAnswersHoldUpNobody) {
    Server server;
    server.features.set("color", "blue");
    Client client(server);
    server.answer("FEAT_getFeatureValue", {.held = true, .times = 1});
    auto first = std::async(std::launch::async, [&] { return client.feature("color"); });
    ASSERT_TRUE(server.wait_for_calls("FEAT_getFeatureValue"));
    EXPECT_EQ(client.feature("color"), "blue");
    EXPECT_EQ(server.release("FEAT_getFeatureList"), 0);
    EXPECT_EQ(server.release(), 1);
    EXPECT_EQ(first.get(), "blue");

    clock_set_speed(0);
    server.answer("FEAT_getFeatureValue", {.delay = 5s, .times = 1});
    first = std::async(std::launch::async, [&] { return client.feature("color"); });
    ASSERT_TRUE(server.wait_for_calls("FEAT_getFeatureValue", 3));
    EXPECT_EQ(client.feature("color"), "blue");
    EXPECT_EQ(first.wait_for(20ms), std::future_status::timeout);
    clock_advance(5s);
    EXPECT_EQ(first.get(), "blue");
    clock_set_speed(1);
}

TEST(PrintServer, ReportsProgressAndHearsOfCancels) {
    Server server;
    Client client(server);
    server.answer("trpc_ping", {.progress = {{40, 2}}, .held = true, .times = 1});
    const auto ping = [](void *state) {
        auto [uid, ticket] = *static_cast<std::pair<int32_t, TanvoroNBTicket *> *>(state);
        Buffer reply;
        return trpc_call(uid, {.name = "trpc_ping", .ticket = ticket}, reply);
    };
    TanvoroNBTicket ticket{.ticket_id = -1};
    std::pair state{client.handle.uid, &ticket};
    ASSERT_EQ(trpc_nb_spawn2(&ticket, {ping, &state}, "ping"), 0);
    EXPECT_EQ(nb_wait_for_progress(&ticket, 0, 1), 0);
    float percent = 0;
    int32_t count = 0, result = 0;
    nb_check_progress(&ticket, &percent, &count, &result);
    EXPECT_EQ(percent, 40);
    EXPECT_EQ(count, 2);
    nb_cancel(&ticket);
    nb_wait_check_progress_and_destroy(&ticket, nullptr, nullptr, &result);
    EXPECT_EQ(client.call("trpc_ping"), 0); // the server has read the cancel before
    EXPECT_TRUE(server.received("trpc_ping").at(0).canceled);
}

TEST(PrintServer, CutsLinks) {
    Server server;
    server.answer("trpc_ping", {.cut_before = true, .times = 1});
    server.answer("trpc_ping", {.cut_after = true, .times = 1});
    EXPECT_EQ(Client(server).call("trpc_ping"), call_link_lost);
    {
        Client client(server);
        EXPECT_EQ(client.call("trpc_ping"), 0);
        EXPECT_EQ(client.call("trpc_ping"), call_link_lost);
    }
    Client client(server);
    EXPECT_EQ(client.call("trpc_ping"), 0);
    EXPECT_TRUE(server.wait_for_connections(1));
    server.cut();
    EXPECT_TRUE(server.wait_for_connections(0));
    EXPECT_EQ(client.call("trpc_ping"), call_link_lost);
}

/// At once: when the program has no descriptor left, no other client can come and make it tidy up.
TEST(PrintServer, KeepsNoDescriptorOfAClientThatHasGone) {
    EXPECT_EQ(Client(Server()).call("trpc_ping"), 0); // now the client's end has what it keeps
    Server server;
    const auto descriptors = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); };
    const auto before = descriptors();
    {
        std::list<Client> clients;
        for (int i = 0; i < 5; ++i) EXPECT_EQ(clients.emplace_back(server).call("trpc_ping"), 0);
        EXPECT_GT(descriptors(), before);
    }
    EXPECT_TRUE(eventually([&] { return descriptors() <= before; })) << descriptors() - before << " are left";
}

TEST(PrintServer, StopsListeningToAClient) {
    Server server;
    Client client(server);
    server.answer("trpc_ping", {.deaf = true, .times = 1});
    EXPECT_EQ(client.call("trpc_ping"), 0);
    clock_set_speed(1000);
    Buffer reply;
    EXPECT_EQ(trpc_call(client.handle.uid, {.name = "trpc_ping", .idle_timeout_seconds = 8}, reply),
              call_link_lost);
    clock_set_speed(1);
}

TEST(PrintServer, SealsAndMovesToAPipe) {
    Server server;
    Client client(server);
    Buffer name;
    ASSERT_GT(client.call("trpc_use_pipe2", {}, name), 0);
    EXPECT_EQ(trpc_dpipe_init(client.handle.uid, reinterpret_cast<const char *>(name.data())), 0);
    EXPECT_EQ(client.call("trpc_ping"), 0);
    EXPECT_NE(tanvoro_is_pipe(&client.handle), 0);
    EXPECT_FALSE(server.received("trpc_ping").at(0).sealed);
    EXPECT_EQ(client.call("trpc_ping", {}, name, true), 0);
    EXPECT_TRUE(server.received("trpc_ping").at(1).sealed);
    EXPECT_TRUE(server.wait_for_connections(1));
}

TEST(PrintServer, WelcomesAsTold) {
    Server server;
    server.welcome({.refusal = open_denied}, 1);
    server.welcome({.version = 13}, 2);
    EXPECT_EQ(Client(server).handle.uid, open_denied);
    EXPECT_EQ(Client(server).version, 13);
    EXPECT_EQ(Client(server, 15).handle.uid, open_version_refused);
    EXPECT_EQ(Client(server).version, protocol_version_max);
    EXPECT_EQ(server.knocks(), 4);
}

TEST(PrintServer, TellsFingerprints) {
    Server server;
    server.fingerprint("FEAT_getFeatureList", "");
    server.fingerprint("FEAT_getFeatureValue", "other");
    Client client(server);
    TanvoroServerHandleExtension extension;
    Buffer table;
    ASSERT_GT(client.call("trpc_get_fingerprints", {}, table), 0);
    trpc_client_add_fingerprints(&client.handle, table.bytes());
    EXPECT_EQ(trpc_client_fingerprint_lookup(&client.handle, FEAT_getFeatureList_procedure), -2);
    EXPECT_EQ(trpc_client_fingerprint_lookup(&client.handle, FEAT_getFeatureValue_procedure), 0);
    EXPECT_EQ(trpc_client_fingerprint_lookup(&client.handle, FEAT_getFeatureOptions_procedure), 1);
}

class Messages {
public:
    explicit Messages(Client &client) { con_add_callback(client.handle.uid, &Messages::receive, this); }
    ~Messages() { con_delete_callback(&Messages::receive, this); }

    /// Waits for the next message.
    std::string next() {
        std::unique_lock lock(mutex_);
        if (!changed_.wait_for(lock, 60s, [this] { return !messages_.empty(); })) return "(none)";
        std::string first = messages_.front();
        messages_.erase(messages_.begin());
        return first;
    }

private:
    static void receive(TanvoroConMessage *message, void *state) {
        auto *self = static_cast<Messages *>(state);
        const std::lock_guard lock(self->mutex_);
        self->messages_.push_back(std::to_string(message->code) + " " + std::to_string(message->arg1) + " " +
                                  std::to_string(message->arg3) + " " +
                                  std::string(message->data ? message->data : "", message->data_length));
        self->changed_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> messages_;
};

TEST(PrintServer, SendsMessages) {
    Server server;
    Client client(server), other(server);
    Messages messages(client);
    other.call("trpc_ping");
    const int32_t code = 68505;
    con_set_interests(client.handle.uid, {&code, 1}, never);
    ASSERT_TRUE(server.wait_for_interest(68505));
    EXPECT_EQ(server.broadcast({.code = 1}), 0);
    EXPECT_EQ(server.broadcast({.code = 68505, .arg1 = 1, .arg3 = 3, .data = "job"}), 1);
    EXPECT_EQ(messages.next(), "68505 1 3 job");

    // A reported event comes back.
    TanvoroConMessage event;
    event.code = 68505;
    event.arg1 = 4;
    const int32_t con_handle = tanvoro_lookup_con_handle(&client.handle);
    trpc_blocking_CON_report_event(&client.handle, con_handle, &event, 0, nullptr);
    EXPECT_EQ(messages.next(), "68505 4 0 ");
    server.send(con_handle, {.code = 7});
    EXPECT_EQ(messages.next(), "7 0 0 ");

    tanvoro_get_server_status_event(&client.handle);
    EXPECT_EQ(messages.next(), "76000 0 0 ");
    EXPECT_EQ(check_monitor_host_status(client.handle.uid), 0);
    server.sleep(true);
    EXPECT_EQ(messages.next(), "76000 0 0 ");
    EXPECT_NE(check_monitor_host_status(client.handle.uid), 0);
}

TEST(PrintServer, ServesItsOwnProcess) {
    Server server;
    server.serve_in_process();
    server.features.set("color", "blue");
    const InProcessFunction function = trpc_lpc_lookup("trpc_actual_FEAT_getFeatureValue");
    ASSERT_TRUE(function);
    char *value = nullptr;
    const Slot arguments[] = {Slot{}, slot("color"), slot(&value), Slot{}};
    EXPECT_EQ(function(FEAT_getFeatureValue_procedure, arguments), TANVORO_RESULT_OK);
    const BlockOwner<char> owner(value);
    EXPECT_STREQ(value, "blue");
    EXPECT_EQ(server.received("FEAT_getFeatureValue").at(0).con_handle, -1);
    server.answer("FEAT_getFeatureValue", {.unknown = true});
    EXPECT_EQ(function(FEAT_getFeatureValue_procedure, arguments), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
}

TEST(PrintServer, TakesOnlyWholeArchives) {
    const ArchiveContent content = {{"Color", "profile=standard\n"}, {"Network", ""}, {"Server", "3 name"}};
    const std::string archive = pack("settings\n", content);
    EXPECT_EQ(unpack("settings\n", archive), content);
    EXPECT_TRUE(unpack("settings\n", pack("settings\n", {})).empty());

    std::vector<std::string> damaged = {"fonts\n" + archive, archive + "1 a\n1 b\n", archive + "\n"};
    for (size_t size = 0; size < archive.size(); ++size) damaged.push_back(archive.substr(0, size));
    for (const char *length : {"-1", "18446744073709551615", "99999999999999999999", "none"})
        damaged.push_back("settings\n" + std::string(length) + " text\n");
    for (const std::string &bytes : damaged) EXPECT_THROW(unpack("settings\n", bytes), Refusal) << bytes;
}

/// A store as later families have them.
class Counter {
public:
    explicit Counter(Server &server, int step) {
        server.serve("JOBM_getNumJobs", [this, step](Call &call) {
            call.set("num_jobs", count += step);
            return 0;
        });
        server.after(1h, [this] { count = 100; });
    }
    int count = 0;
};

TEST(PrintServer, TakesStores) {
    clock_set_speed(0);
    Server server;
    Counter &counter = server.add<Counter>(2);
    Client client(server);
    TanvoroSessionHandle session{};
    int32_t jobs = 0;
    ASSERT_EQ(client(JOBM_openSession_procedure, "guest", "", &session), 0);
    EXPECT_EQ(client(JOBM_getNumJobs_procedure, &session, &jobs), 0);
    EXPECT_EQ(jobs, 2);
    clock_advance(1h);
    std::promise<void> passed;
    server.after(0ms, [&] { passed.set_value(); });
    passed.get_future().wait();
    const auto lock = server.lock();
    EXPECT_EQ(counter.count, 100);
    clock_set_speed(1);
}

} // namespace
} // namespace tanvoro
