// For tests that look behind the library's functions: connections that the platform layer alone has made, a
// listener between a client and its server, and certificates for TLS.
#pragma once

#include "kit.h"
#include "platform/connection.h"

#include <cstdio>
#include <memory>
#include <netinet/in.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace tanvoro {

// ---- Connections

/// One that only carries calls.
struct BareConnection {
    explicit BareConnection(int port, int32_t version = 0, int32_t ssl_mode = 0, const char *host = "127.0.0.1")
        : version(version) {
        handle.uid = tanvoro_trpc_io_initialize(host, port, &this->version, 10, ssl_mode);
        handle.self = &handle;
        add_handle(&handle);
        open_handle(&handle);
        if (handle.uid > 0) tanvoro_init_packager(&handle, nullptr);
    }
    ~BareConnection() {
        close(1);
        remove_handle(&handle);
    }
    BareConnection(const BareConnection &) = delete;
    BareConnection &operator=(const BareConnection &) = delete;

    void close(int32_t killpack) {
        if (handle.uid <= 0) return;
        tanvoro_uninit_packager(&handle, killpack);
        tanvoro_trpc_io_disconnect(handle.uid);
    }

    int32_t version; // at first the one that the client asks for, then that of the connection
    TanvoroServerHandle handle{};
};

/// One whose handle a test can bring into any state, with a session of the job functions.
class PlainConnection {
public:
    explicit PlainConnection(const Server &server, const char *user = "guest", const char *password = "")
        : port_(server.port()) {
        extension.texts = osa_mutex_create();
        handle.self = &handle;
        add_handle(&handle);
        open_handle(&handle);
        attach_extension(&handle, "127.0.0.1", &extension);
        handle.username = tanvoro_core_strdup(user);
        handle.password = tanvoro_core_strdup(password);
        connect();
        EXPECT_EQ(JOBM_openSession(&handle, &session, nullptr), TANVORO_RESULT_OK);
    }
    ~PlainConnection() {
        disconnect(1);
        detach_extension(&handle);
        remove_handle(&handle);
        osa_mutex_destroy(extension.texts);
        for (char *text : {handle.username, handle.password, extension.dumpfile}) tanvoro_core_free(text);
    }
    PlainConnection(const PlainConnection &) = delete;
    PlainConnection &operator=(const PlainConnection &) = delete;

    /// Comes back with a new link, as an automatic reconnect does.
    void reconnect() {
        disconnect(0);
        connect();
    }

    /// Takes the server's fingerprints, as a connect does.
    void fetch_fingerprints() {
        Buffer reply;
        ASSERT_GT(trpc_call(handle.uid, {.name = "trpc_get_fingerprints"}, reply), 0);
        trpc_client_add_fingerprints(&handle, reply.bytes());
    }

    TanvoroServerHandleExtension extension;
    TanvoroServerHandle handle = {};
    TanvoroSessionHandle session = {};

private:
    void connect() {
        int32_t version = -1;
        const int32_t uid = tanvoro_trpc_io_initialize("127.0.0.1", port_, &version, 10, 0);
        ASSERT_GT(uid, 0);
        handle.protocol_version = version;
        write_shared(handle.uid, uid);
        tanvoro_init_packager(&handle, &extension);
        extension.fubar = 0;
    }
    void disconnect(int32_t killpack) {
        extension.fubar = 3333;
        tanvoro_uninit_packager(&handle, killpack);
        tanvoro_trpc_io_disconnect(handle.uid);
    }

    int port_;
};

// ---- What crosses the wire

/// Passes everything on between a client and a server, and keeps a copy.
class Relay {
public:
    explicit Relay(int port) : port_(port) {
        socket_ = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address = local(0);
        socklen_t length = sizeof address;
        ::bind(socket_, reinterpret_cast<sockaddr *>(&address), length);
        ::listen(socket_, 1);
        ::getsockname(socket_, reinterpret_cast<sockaddr *>(&address), &length);
        own_port = ntohs(address.sin_port);
        thread_ = std::thread([this] { run(); });
    }
    /// What has passed, once both ends have gone.
    std::string end() {
        thread_.join();
        return seen_;
    }

    int own_port = 0;

private:
    static sockaddr_in local(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    void run() {
        pollfd ends[2] = {{::accept(socket_, nullptr, nullptr), POLLIN, 0},
                          {::socket(AF_INET, SOCK_STREAM, 0), POLLIN, 0}};
        sockaddr_in address = local(port_);
        ::connect(ends[1].fd, reinterpret_cast<sockaddr *>(&address), sizeof address);
        for (bool open = true; open && ::poll(ends, 2, -1) > 0;)
            for (int i = 0; i < 2; ++i) {
                if (!ends[i].revents) continue;
                char bytes[65536];
                ssize_t count = ::read(ends[i].fd, bytes, sizeof bytes);
                if (count > 0) seen_.append(bytes, static_cast<size_t>(count));
                open =
                    count > 0 && ::send(ends[1 - i].fd, bytes, static_cast<size_t>(count), MSG_NOSIGNAL) == count;
                if (!open) break;
            }
        for (int descriptor : {ends[0].fd, ends[1].fd, socket_}) ::close(descriptor);
    }

    int port_;
    int socket_;
    std::string seen_;
    std::thread thread_;
};

// ---- Certificates

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Certificate = std::unique_ptr<X509, decltype(&X509_free)>;

/// Certificates that a test makes, in files of their own.
struct Authority {
    Authority() { write("ca", certificate.get(), nullptr); }

    /// A certificate for the address, signed by the authority, and its key.
    ListenOptions server(const char *address) {
        Key own(EVP_EC_gen("P-256"), EVP_PKEY_free);
        Certificate issued = make(own.get(), address, ("IP:" + std::string(address)).c_str(), certificate.get());
        const std::string file = write(address, issued.get(), own.get());
        return {.certificate_file = file, .key_file = file};
    }
    std::string file() const { return files.front(); }

private:
    Certificate make(EVP_PKEY *own, const char *name, const char *alternative, X509 *issuer) {
        Certificate made(X509_new(), X509_free);
        X509_set_version(made.get(), X509_VERSION_3);
        ASN1_INTEGER_set(X509_get_serialNumber(made.get()), static_cast<long>(files.size() + 1));
        X509_gmtime_adj(X509_getm_notBefore(made.get()), -60);
        X509_gmtime_adj(X509_getm_notAfter(made.get()), 3600);
        X509_set_pubkey(made.get(), own);
        X509_NAME *subject = X509_get_subject_name(made.get());
        X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const uint8_t *>(name), -1, -1, 0);
        X509_set_issuer_name(made.get(), issuer ? X509_get_subject_name(issuer) : subject);
        X509_EXTENSION *extension =
            issuer ? X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, alternative)
                   : X509V3_EXT_conf_nid(nullptr, nullptr, NID_basic_constraints, "critical,CA:TRUE");
        X509_add_ext(made.get(), extension, -1);
        X509_EXTENSION_free(extension);
        X509_sign(made.get(), key.get(), EVP_sha256());
        return made;
    }
    std::string write(const std::string &name, X509 *written, EVP_PKEY *own) {
        files.push_back(folder.path(name + ".pem"));
        FILE *file = std::fopen(files.back().c_str(), "w");
        PEM_write_X509(file, written);
        if (own) PEM_write_PrivateKey(file, own, nullptr, nullptr, 0, nullptr, nullptr);
        std::fclose(file);
        return files.back();
    }

    LocalFolder folder;
    std::vector<std::string> files;
    Key key{EVP_EC_gen("P-256"), EVP_PKEY_free};
    Certificate certificate = make(key.get(), "authority", nullptr, nullptr);
};

} // namespace tanvoro
