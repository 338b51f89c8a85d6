// What others may learn of a connection: certificates are checked, and no secret can be read on the wire, in a file
// or in a diagnostic text.
#include "init_fixture.h"
#include "platform/trace.h"
#include "wire.h"

using namespace tanvoro;

namespace {

TEST_F(ConnectionTest, ATlsServerMustProveWhoItIs) {
    Authority trusted, other;
    setenv("SSL_CERT_FILE", trusted.file().c_str(), 1);
    const auto listen = [&](ListenOptions options) { return server.listen(options); };
    const int good = listen(trusted.server("127.0.0.1"));
    const int wrong_host = listen(trusted.server("127.0.0.9"));
    const int unknown = listen(other.server("127.0.0.1"));
    const auto connect = [&](const char *protocol, int32_t port) {
        TanvoroServerHandle *made = nullptr;
        const TanvoroResult result = INIT_connect("127.0.0.1", "operator", "secret", nullptr, nullptr, protocol,
                                                  port, -1, 10, 3, 0, &made, nullptr);
        if (made) {
            EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
        }
        return result;
    };
    for (const char *protocol : {"trpc/ssl", "fulltrpc/sslopt"}) {
        SCOPED_TRACE(protocol);
        EXPECT_EQ(connect(protocol, good), TANVORO_RESULT_OK) << trace;
        for (const int port : {wrong_host, unknown}) {
            trace.clear();
            EXPECT_EQ(connect(protocol, port), TANVORO_RESULT_CERT_INVALID_CERTIFICATE);
            const size_t first = trace.find("its certificate is not trusted");
            EXPECT_NE(first, std::string::npos);
            EXPECT_EQ(trace.find("its certificate is not trusted", first + 1), std::string::npos) << "tried again";
        }
    }
    EXPECT_EQ(connect("trpc/ssl", server.port()), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_TRUE(traced("it does not speak TLS at this port"));

    const ShortSleeps short_sleeps;
    ASSERT_EQ(
        INIT_connectToNonStandardServer("127.0.0.1", nullptr, nullptr, "trpc/ssl", good, -1, 10, &handle, nullptr),
        TANVORO_RESULT_OK);
    Ticket monitor; // over TLS too
    EXPECT_EQ(INIT_monitorServer(&handle, 1, 1, monitor), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("trpc_ping"));
    EXPECT_EQ(monitor.cancel(), TANVORO_RESULT_CANCELED);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    unsetenv("SSL_CERT_FILE");
}

TEST_F(ConnectionTest, CertificatesAreRenewedWhileAProgramRuns) {
    Authority former, renewed;
    const LocalFolder folder;
    const std::string trusted = folder.file(contents(former.file()));
    setenv("SSL_CERT_FILE", trusted.c_str(), 1);
    ListenOptions old_certificate = former.server("127.0.0.1"), new_certificate = renewed.server("127.0.0.1");
    auto tls = std::make_unique<Server>(old_certificate);
    old_certificate.port = new_certificate.port = tls->port();
    TanvoroServerHandle *made = nullptr;
    Ticket connect;
    ASSERT_EQ(INIT_connect("127.0.0.1", nullptr, nullptr, nullptr, nullptr, "trpc/ssl", tls->port(), -1, 10, -1, 1,
                           &made, connect),
              TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    tls.reset();
    tls = std::make_unique<Server>(new_certificate);
    EXPECT_TRUE(eventually([&] { return traced("its certificate is not trusted"); }));
    store(trusted, contents(renewed.file()));
    EXPECT_TRUE(connect.counted(2));
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
    unsetenv("SSL_CERT_FILE");
}

TEST_F(ConnectionTest, TlsThatIsOptionalGivesWayToAServerWithoutIt) {
    const std::string address = own_address();
    server.listen({.address = address, .port = 8021});
    const auto connect = [&](const char *protocol) {
        return INIT_connectToNonStandardServer(address.c_str(), nullptr, nullptr, protocol, -1, -1, 10, &handle,
                                               nullptr);
    };
    EXPECT_EQ(connect("trpc/ssl"), TANVORO_RESULT_CONNECTION_FAILED);
    EXPECT_EQ(connect("trpc/sslopt"), TANVORO_RESULT_OK);
    const ShortSleeps short_sleeps;
    Ticket monitor; // over a connection of the same kind
    EXPECT_EQ(INIT_monitorServer(&handle, 1, 1, monitor), TANVORO_RESULT_OK);
    EXPECT_TRUE(server.wait_for_calls("trpc_ping"));
    monitor.cancel();
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
}

TEST_F(ConnectionTest, SecretsAreReadableNowhere) {
    const LocalFolder local;
    const std::string file = local.path("trace");
    const char *const secrets[] = {"first secret", "second secret", "key to all"};
    server.accounts.add("anna", secrets[0]);
    server.accounts.add("hugo", secrets[1]);
    trpc_tanvoro_global_set_dumpfile(file.c_str());
    Relay relay(server.port());
    ASSERT_EQ(INIT_connectNonStdWithKey("127.0.0.1", "anna", secrets[0], "the tester", secrets[2], nullptr,
                                        relay.own_port, -1, 10, &handle, nullptr),
              TANVORO_RESULT_OK);
    EXPECT_EQ(server.received("trpc_set_application_key").size(), 1u);
    TanvoroSessionHandle session;
    EXPECT_EQ(JOBM_openSession(&handle, &session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(JOBM_closeSession(&session, nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(INIT_reviseConnection(&handle, "hugo", secrets[0], nullptr), TANVORO_RESULT_ACCESS_DENIED);
    EXPECT_EQ(INIT_reviseConnection(&handle, "hugo", secrets[1], nullptr), TANVORO_RESULT_OK);
    EXPECT_EQ(disconnect(), TANVORO_RESULT_OK);
    EXPECT_EQ(connect("anna", secrets[1]), TANVORO_RESULT_ACCESS_DENIED);
    trpc_tanvoro_global_set_dumpfile(nullptr);

    const std::pair<const char *, std::string> places[] = {
        {"the wire", relay.end()}, {"the call trace", contents(file)}, {"the diagnostics", trace}};
    EXPECT_NE(places[0].second.find("the tester"), std::string::npos);
    EXPECT_NE(places[1].second.find("hugo"), std::string::npos);
    EXPECT_NE(places[2].second.find("anna"), std::string::npos);
    for (const auto &[where, text] : places)
        for (const char *secret : secrets)
            EXPECT_EQ(text.find(secret), std::string::npos) << secret << " on " << where;
}

TEST_F(ConnectionTest, EncryptionLastsUntilItIsSwitchedOff) {
    TanvoroServerHandle *made = nullptr;
    Ticket connect;
    ASSERT_EQ(stay_connected(&made, connect), TANVORO_RESULT_OK);
    ASSERT_TRUE(connect.counted(1));
    const auto sealed = [&] {
        char *value = nullptr;
        EXPECT_EQ(FEAT_getFeatureValue(made, "operating system", &value, nullptr), TANVORO_RESULT_OK);
        taken(value);
        return server.received("FEAT_getFeatureValue").back().sealed;
    };
    EXPECT_FALSE(sealed());
    server.answer("trpc_encrypt", {.unknown = true, .times = 1});
    EXPECT_EQ(INIT_encrypt(made, nullptr), TANVORO_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_FALSE(sealed());
    EXPECT_EQ(INIT_encrypt(made, nullptr), TANVORO_RESULT_OK);
    EXPECT_TRUE(sealed());
    server.cut();
    ASSERT_TRUE(connect.counted(2));
    EXPECT_EQ(made->is_encrypted, 1);
    EXPECT_TRUE(sealed());
    EXPECT_EQ(INIT_unencrypt(made, nullptr), TANVORO_RESULT_OK);
    EXPECT_FALSE(sealed());
    server.welcome({.version = 11});
    server.cut();
    ASSERT_TRUE(connect.counted(3));
    EXPECT_TRUE(sealed()) << "as old servers expect it";
    EXPECT_EQ(INIT_disconnect(made, nullptr), TANVORO_RESULT_OK);
}

} // namespace
