// Who may do what: users, groups, rights and other authentication items, and the classes that users may use on a
// device. An item can hold others: a group its users, and a user or group its rights.
#pragma once

#include "print_server/call.h"
#include "tables/auth.h"

#include <map>
#include <optional>
#include <set>

namespace tanvoro {

class Server;

/// Items are told apart by both.
struct AuthItem {
    TanvoroAuthType type;
    std::string name;

    auto operator<=>(const AuthItem &) const = default;
};

class AuthItems {
public:
    explicit AuthItems(Server &server);

    /// Adds a user or gives a new password.
    void set_password(const std::string &user, const std::string &password);
    /// None for somebody who cannot log in.
    std::optional<std::string> password(const std::string &user) const;
    bool has(const AuthItem &item) const;
    void remove(const AuthItem &item);

    /// Whether the user, or a group that the user is in, holds the right.
    bool has_right(const std::string &user, const std::string &right) const;
    /// Lets a program ask for the rights of users.
    void add_application(const std::string &name, const std::string &key);

private:
    using Attributes = std::shared_ptr<const TanvoroAttributes>;
    struct ClassOnDevice {
        int64_t device;
        std::string name;
        auto operator<=>(const ClassOnDevice &) const = default;
    };
    struct Entry {
        std::optional<std::string> password = {}; // of a user
        std::set<ClassOnDevice> classes = {};     // that a user may use
        Attributes attributes = {};
        std::set<AuthItem> content = {};
    };
    using Matches = std::vector<const std::pair<const AuthItem, Entry> *>;
    struct UserClass {
        std::string name, short_description, long_description;
    };

    Entry &entry(const AuthItem &item);
    const Entry &entry(const AuthItem &item) const;
    Entry &create(const AuthItem &item, const TanvoroAttributes *attributes = nullptr);
    void set_attributes(const AuthItem &item, const TanvoroAttributes *attributes);
    void put(const AuthItem &item, const TanvoroAttributes *attributes);
    void add(const AuthItem &container, const AuthItem &item);
    void take_out(const AuthItem &container, const AuthItem &item);
    void replace(const AuthItem &container, const std::set<AuthItem> &content);
    std::set<std::string> rights_of(const std::string &user) const;
    Matches matches(const Call &call) const;
    const Entry *container_of(const Call &call) const;

    const UserClass &class_of(const Call &call) const;
    ClassOnDevice class_on_device(const Call &call) const;

    void serve_users();
    void serve_items();
    void serve_contents();
    void serve_lists();
    void serve_classes();
    void serve_access();

    Server &server_;
    std::map<AuthItem, Entry> entries_;
    std::vector<UserClass> classes_;
    std::map<std::string, std::string> application_keys_;
};

} // namespace tanvoro
