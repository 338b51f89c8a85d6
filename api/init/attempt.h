// One attempt to connect: opens a connection, checks the server, logs in and introduces the program. All this
// happens on a server handle of the attempt's own. The program's handle gets the connection only when everything is
// done, so that no other thread meets a half-made one, and a failed attempt leaves no trace.
#pragma once

#include "api/init/connect.h"
#include "api/init/server_check.h"
#include "api/init/server_handle.h"

#include <string>

namespace tanvoro {

class Attempt {
public:
    /// A handle that was connected before keeps its user, its time limit and its encryption.
    Attempt(const ConnectRequest &request, TanvoroServerHandle &handle, TanvoroNBTicket *ticket);
    /// Closes the connection unless the handle has got it.
    ~Attempt();
    Attempt(const Attempt &) = delete;
    Attempt &operator=(const Attempt &) = delete;

    TanvoroResult run() noexcept;
    /// Whether the result is the server's answer to the Windows user.
    bool refuses_domain_user() const noexcept { return domain_user_refused_; }

private:
    struct Protocol;
    static const Protocol protocols[];

    TanvoroResult connect();
    const Protocol *choose_protocol();
    TanvoroResult open();
    int32_t open_transport(int32_t version);
    bool keep_encryption();
    TanvoroResult check(const Protocol &protocol);
    void choose_user();
    void use(const std::string &username, const char *password);
    TanvoroResult log_in();
    void find_auth_id();
    int32_t tell(const char *name, const char *text = nullptr, bool secret = false);
    TanvoroResult introduce();
    void introduce_application();
    TanvoroResult name_domain_user();
    TanvoroResult hand_over();
    void describe(TanvoroServerHandleExtension &extension) const;

    const ConnectRequest &request_;
    TanvoroServerHandle &handle_;
    TanvoroNBTicket *ticket_;
    const bool renews_;        // the handle was connected before
    const int32_t time_limit_; // seconds for opening the connection, and for each call

    TanvoroServerHandle server_{}; // the connection while only the attempt knows it
    Credentials user_;
    bool login_due_;
    bool knows_auth_id_ = false; // the user name is one that the server has accepted

    std::string protocol_; // without its TLS suffix
    int32_t tls_ = 0;      // 0 none, 1 needed, 2 if the server has it
    int32_t port_ = 0;

    ServerTraits traits_;
    bool meridor_codebase_ = false;
    bool utf8_accepted_ = false;
    bool domain_user_named_ = false;
    bool domain_user_refused_ = false;
    const char *accepted_name_ = nullptr; // of the application
    const char *accepted_key_ = nullptr;
};

} // namespace tanvoro
