// The users that can log in, and the sessions that they have opened.
#pragma once

#include "print_server/auth_items.h"

#include <map>

namespace tanvoro {

class Server;

class Accounts {
public:
    explicit Accounts(Server &server);

    /// Adds a user or gives a new password. At first there is only "guest", with an empty one.
    void add(const std::string &user, const std::string &password);
    void remove(const std::string &user);
    bool verify(const std::string &user, const std::string &password) const;

    /// The users with everything else that access is about.
    AuthItems items;

    /// How many sessions are open now, of one family or of all. A session lives until it is closed, whatever
    /// becomes of the connection that opened it, so that a client can go on with it after a reconnect.
    int sessions(const std::string &family = "") const;
    /// Whether a client that could go on with a session is there: the one that used it last.
    bool has_client(int32_t session) const;

    /// Whether a procedure does no more than open or close a session, unless a store adds something.
    static bool serves(const Procedure &procedure) noexcept;
    /// Serves a call whose session, if it names one, is open. A call that opens a session takes a user's password.
    int32_t serve(Call &call, const Handler &handler);

private:
    bool log_in(const Call &call);
    int32_t open_session(Call &call, const Field &session, const Handler &handler);

    struct Session {
        std::string family; // whose procedures take it, such as "JOBM"
        int32_t con_handle; // of the connection on which it was used last
    };

    Server &server_;
    std::map<int32_t, Session> sessions_;
    int32_t last_session_ = 1000;
};

} // namespace tanvoro
