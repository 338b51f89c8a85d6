/*
 * Keeps the items that access is decided by in one map, entries_, keyed by type and name, and
 * answers the AUTH_ calls about them. The constructor registers handlers, which read a Call's
 * parameters, look items up with entry and report failures by throwing a Refusal. Changes to items
 * and their contents go through create, put, remove, add and take_out, so that the matching event
 * is broadcast with the change. Classes live apart in classes_, and an Entry refers to them by
 * name. Methods such as password and remove take the server's lock themselves, while entry and
 * create leave that to their callers.
 */
#include "print_server/auth_items.h"

#include "platform/attribute_list.h"
#include "print_server/server.h"

#include <algorithm>
#include <fnmatch.h>
#include <strings.h>

namespace tanvoro {

namespace {

constexpr char own_domain[] = "printers.example";
constexpr size_t password_min = 8;

using Names = std::vector<std::string>;

AuthItem user_item(const std::string &name) {
    return {TANVORO_AUTH_TYPE_USER, name};
}

/// The item that a call names with two of its parameters.
AuthItem item_of(const Call &call, const char *name, const char *type) {
    return {static_cast<TanvoroAuthType>(call.number(type)), call.text(name)};
}

std::vector<AuthItem> items_of(const Call &call, const char *names, const char *types) {
    std::vector<AuthItem> items;
    const auto numbers = call.numbers<TanvoroAuthType>(types);
    // The size is read before the item is added, so it is the place of the current name: the first
    // name gets numbers[0], the second numbers[1].
    for (const std::string &name : call.texts(names)) items.push_back({numbers[items.size()], name});
    return items;
}

/// Clients have buffers of this size for the texts of users and classes.
void check_text(const std::string &text) {
    // The closing zero byte needs room too, so the longest text that passes has
    // TANVORO_USER_TEXT_MAX - 1 bytes.
    if (text.size() >= TANVORO_USER_TEXT_MAX) throw Refusal{TANVORO_RESULT_BAD_PARAM};
}

void check_new(const AuthItem &item) {
    if (item.type <= TANVORO_AUTH_TYPE_NONE || item.type >= TANVORO_AUTH_TYPE_MAX)
        throw Refusal{TANVORO_RESULT_AUTH_INVALID_TYPE};
    // An empty name means no mask in fits and no container in container_of, so an item must not
    // have one.
    if (item.name.empty()) throw Refusal{TANVORO_RESULT_BAD_PARAM};
    check_text(item.name);
}

/// Whether an item is one of those that a mask and a type name. No mask and no type are as good as any.
bool fits(const AuthItem &item, const AuthItem &like) {
    // FNM_NOESCAPE makes a backslash an ordinary character. With the mask "op*" and no type, a
    // user "operator" and a group "ops" both fit.
    return (like.type == TANVORO_AUTH_TYPE_NONE || like.type == item.type) &&
           (like.name.empty() || fnmatch(like.name.c_str(), item.name.c_str(), FNM_NOESCAPE) == 0);
}

/// Whether the attributes have the keys of a selection, with the values that it gives.
bool has_all(const TanvoroAttributes *attributes, const TanvoroAttributes *selection) {
    return std::ranges::all_of(entries(selection), [&](const Attribute &wanted) {
        const char *value = find_value(attributes, wanted.key);
        // A wanted key without a value asks just for the key to be there, whatever its value.
        return wanted.value ? value && std::string_view(value) == wanted.value : has_key(attributes, wanted.key);
    });
}

/// As many as the client has room for.
Names fitting(Names names, int64_t room) {
    // Cuts from the end: of 5 names with room for 3 the last 2 go. A negative room counts as 0,
    // because as size_t it would become a huge size.
    if (std::ssize(names) > room) names.resize(static_cast<size_t>(std::max<int64_t>(room, 0)));
    return names;
}

/// Tells which item came into another or left it.
Message content_message(TanvoroAuthEventType event, const AuthItem &container, const AuthItem &item) {
    // The container's type goes as a number in arg3, and the data are pairs of key and value, each
    // text closed by a zero byte. For a user "ann" in a group "staff" they read name, staff, item
    // name, ann, item type and the number of the user type.
    Message message = {.code = message_access, .arg2 = event, .arg3 = container.type};
    for (const std::string &text : {std::string("name"), container.name, std::string("item name"), item.name,
                                    std::string("item type"), std::to_string(item.type)})
        message.data.append(text).push_back('\0');
    return message;
}

} // namespace

AuthItems::AuthItems(Server &server) : server_(server) {
    // This goes through create, which broadcasts, so the server must already be able to lock and
    // to send here.
    set_password("guest", "");
    serve_users();
    serve_items();
    serve_contents();
    serve_lists();
    serve_classes();
    serve_access();
}

// ---- Items

AuthItems::Entry &AuthItems::entry(const AuthItem &item) {
    // Callers also use this as a check and drop the result. The reference stays valid while other
    // items come and go, since a map does not move its entries.
    const auto found = entries_.find(item);
    if (found == entries_.end()) throw Refusal{TANVORO_RESULT_AUTH_ITEM_NOT_FOUND};
    return found->second;
}

const AuthItems::Entry &AuthItems::entry(const AuthItem &item) const {
    return const_cast<AuthItems *>(this)->entry(item);
}

AuthItems::Entry &AuthItems::create(const AuthItem &item, const TanvoroAttributes *attributes) {
    check_new(item);
    // try_emplace leaves an existing entry as it is, so a refused call does not touch its password
    // or content. The entry must be in the map before set_attributes, which looks it up again.
    const auto [place, added] = entries_.try_emplace(item);
    if (!added) throw Refusal{TANVORO_RESULT_AUTH_ITEM_EXISTS};
    set_attributes(item, attributes);
    server_.broadcast(
        {.code = message_access, .arg2 = TANVORO_AUTH_EVENT_TYPE_NEW, .arg3 = item.type, .data = item.name});
    return place->second;
}

void AuthItems::set_attributes(const AuthItem &item, const TanvoroAttributes *attributes) {
    const TanvoroAttributes nothing{};
    // Without attributes an empty record is copied, so that handlers can dereference the pointer.
    // The entry has its own copy and does not depend on how long the caller's record lives.
    entry(item).attributes = Attributes(copy_record(attributes ? attributes : &nothing), RecordRelease());
}

/// Makes the item, or gives it other attributes.
void AuthItems::put(const AuthItem &item, const TanvoroAttributes *attributes) {
    // create sends its own event, so one event goes out either way, NEW or CHANGED. An item that
    // exists keeps its password, classes and content.
    if (!entries_.contains(item)) {
        create(item, attributes);
        return;
    }
    set_attributes(item, attributes);
    server_.broadcast(
        {.code = message_access, .arg2 = TANVORO_AUTH_EVENT_TYPE_CHANGED, .arg3 = item.type, .data = item.name});
}

bool AuthItems::has(const AuthItem &item) const {
    const auto lock = server_.lock();
    return entries_.contains(item);
}

void AuthItems::remove(const AuthItem &item) {
    const auto lock = server_.lock();
    // Looked up for the refusal alone: erase would pass over an unknown item in silence, and a
    // false event would follow.
    entry(item);
    entries_.erase(item);
    // Containers refer to items by type and name, so a reference left behind would make a later
    // item of the same name a member at once. These removals send no ITEM_REMOVED events.
    for (auto &[container, entry] : entries_) entry.content.erase(item);
    server_.broadcast(
        {.code = message_access, .arg2 = TANVORO_AUTH_EVENT_TYPE_DELETED, .arg3 = item.type, .data = item.name});
}

void AuthItems::serve_items() {
    server_.serve("AUTH_create", [this](Call &call) { create(item_of(call, "name", "type")); });
    server_.serve("AUTH_delete", [this](Call &call) { remove(item_of(call, "name", "type")); });
    server_.serve("AUTH_getAttributes",
                  [this](Call &call) { call.set("attrs", *entry(item_of(call, "name", "type")).attributes); });
    server_.serve("AUTH_setAttributes", [this](Call &call) {
        const AuthItem item = item_of(call, "name", "type");
        // put would make a missing item, so this lookup refuses one first.
        entry(item);
        put(item, call.record<TanvoroAttributes>("attrs"));
    });
}

// ---- What items hold

void AuthItems::add(const AuthItem &container, const AuthItem &item) {
    // Checked first, so that contents name just items that exist. Adding an item that is already
    // held changes nothing and sends no event.
    entry(item);
    if (entry(container).content.insert(item).second)
        server_.broadcast(content_message(TANVORO_AUTH_EVENT_TYPE_ITEM_ADDED, container, item));
}

void AuthItems::take_out(const AuthItem &container, const AuthItem &item) {
    if (entry(container).content.erase(item) == 0) throw Refusal{TANVORO_RESULT_AUTH_ITEM_NOT_FOUND};
    server_.broadcast(content_message(TANVORO_AUTH_EVENT_TYPE_ITEM_REMOVED, container, item));
}

void AuthItems::replace(const AuthItem &container, const std::set<AuthItem> &content) {
    // A copy, because take_out changes the set that the loop below would otherwise walk.
    const std::set<AuthItem> old = entry(container).content;
    // Unknown items are refused before the first change, so the container stays as it was.
    for (const AuthItem &item : content) entry(item);
    // Just the differences are carried out and told. Going from {a, b} to {b, c} takes out a and
    // adds c, while b stays without an event.
    for (const AuthItem &item : old)
        if (!content.contains(item)) take_out(container, item);
    for (const AuthItem &item : content) add(container, item);
}

void AuthItems::serve_contents() {
    server_.serve("AUTH_add", [this](Call &call) {
        add(item_of(call, "dst_name", "dst_type"), item_of(call, "src_name", "src_type"));
    });
    server_.serve("AUTH_remove", [this](Call &call) {
        take_out(item_of(call, "dst_name", "dst_type"), item_of(call, "src_name", "src_type"));
    });
    server_.serve("AUTH_clear", [this](Call &call) {
        const AuthItem container = item_of(call, "dst_name", "dst_type");
        std::set<AuthItem> rest = entry(container).content;
        // Clears one type alone: emptying a group of its users leaves its rights. This changes a
        // copy, and replace then takes out what the copy lacks.
        std::erase_if(rest, [&](const AuthItem &item) { return item.type == call.number("src_type"); });
        replace(container, rest);
    });
    server_.serve("AUTH_replace", [this](Call &call) {
        const auto content = items_of(call, "replace_names", "replace_types");
        replace(item_of(call, "name", "type"), {content.begin(), content.end()});
    });
    server_.serve("AUTH_addAndCreateWithAttributes", [this](Call &call) {
        const AuthItem container = item_of(call, "dst_auth_id", "dst_auth_type");
        const AuthItem item = item_of(call, "src_auth_id", "src_auth_type");
        // An unknown container is refused before put, which would otherwise leave a new item
        // behind.
        entry(container);
        put(item, call.record<TanvoroAttributes>("attr"));
        add(container, item);
    });
    server_.serve("AUTH_replaceAndCreateWithAttributes", [this](Call &call) {
        const AuthItem container = item_of(call, "name", "type");
        const auto content = items_of(call, "replace_names", "replace_types");
        const auto attributes = call.records<TanvoroAttributes>("attr");
        // The container and the listed items are checked before the first put, so a bad name in
        // the middle of the list does not leave the items before it created or changed.
        entry(container);
        std::ranges::for_each(content, check_new);
        for (size_t i = 0; i < content.size(); i++) put(content[i], attributes[i]);
        replace(container, {content.begin(), content.end()});
    });
}

// ---- Lists

/// The items that a call asks for, of everything or of what a container holds.
AuthItems::Matches AuthItems::matches(const Call &call) const {
    const AuthItem like = item_of(call, "name_mask", "name_type");
    const Entry *container = container_of(call);
    Matches matches;
    // The map is ordered by type and then by name, and so are the matches. They point into the
    // map, so they must be used before their items are removed.
    for (const auto &match : entries_)
        if (fits(match.first, like) && (!container || container->content.contains(match.first)))
            matches.push_back(&match);
    return matches;
}

/// NULL when the call names none.
const AuthItems::Entry *AuthItems::container_of(const Call &call) const {
    const AuthItem container = item_of(call, "container_name", "container_type");
    // Without a name the container's type is ignored. An unknown container is refused and does not
    // give an empty list.
    return container.name.empty() ? nullptr : &entry(container);
}

void AuthItems::serve_lists() {
    const auto set_names = [](Call &call, const Matches &matches) {
        Names names;
        for (const auto *match : matches) names.push_back(match->first.name);
        call.set("matched_names", names);
    };
    const auto set_items = [=](Call &call, const Matches &matches) {
        std::vector<TanvoroAuthType> types;
        std::vector<const TanvoroAttributes *> attributes;
        for (const auto *match : matches) {
            types.push_back(match->first.type);
            attributes.push_back(match->second.attributes.get());
        }
        set_names(call, matches);
        call.set("matched_types", types);
        call.set("attributes", attributes);
    };
    server_.serve("AUTH_list", [=, this](Call &call) { set_names(call, matches(call)); });
    server_.serve("AUTH_listWithAttributes", [=, this](Call &call) { set_items(call, matches(call)); });
    server_.serve("AUTH_listWithSelectedAttributes", [=, this](Call &call) {
        Matches matches = this->matches(call);
        const auto *wanted = call.record<TanvoroAttributes>("name_mask_attr");
        std::erase_if(matches, [&](const auto *match) { return !has_all(match->second.attributes.get(), wanted); });
        const Entry *container = container_of(call);
        // A container whose own attributes do not fit empties the answer and is not refused. The
        // list is final after this, so the flags line up with the items.
        if (container &&
            !has_all(container->attributes.get(), call.record<TanvoroAttributes>("container_mask_attr")))
            matches.clear();
        std::vector<TanvoroAuthFlag> flags;
        for (const auto *match : matches) {
            // A user made by AUTH_create or put has no password until one is set, and is locked so
            // long. An empty password is still a password and leaves the user open.
            const bool locked = match->first.type == TANVORO_AUTH_TYPE_USER && !match->second.password;
            flags.push_back(locked ? TANVORO_AUTH_FLAG_LOCKED : TANVORO_AUTH_FLAG_OPEN);
        }
        set_items(call, matches);
        call.set("matched_flags", flags);
    });
    // The query is "key=value", and the answer whether an item has that attribute.
    server_.serve("AUTH_query", [this](Call &call) {
        const std::string query = call.text("query_string"), key = query.substr(0, query.find('='));
        // Splits at the first equals sign: "site=north=2" asks for the key "site" with the value
        // "north=2". Without a sign find gives npos, so the whole query is the key, and the null
        // value asks just for its presence.
        const char *value = key.size() < query.size() ? query.c_str() + key.size() + 1 : nullptr;
        AttributeList wanted;
        if (!query.empty()) wanted.add(key.c_str(), value);
        const AuthItem like = item_of(call, "name_mask", "name_type");
        if (std::ranges::none_of(entries_, [&](const auto &match) {
                return fits(match.first, like) && has_all(match.second.attributes.get(), wanted.get());
            }))
            throw Refusal{TANVORO_RESULT_AUTH_ITEM_NOT_FOUND};
    });
    server_.serve("AUTH_getAuthenticationTypes", [](Call &call) { call.set("type_names", {"local", "ldap"}); });
    server_.serve("AUTH_getServerLdapDomain", [](Call &call) { call.set("server_domain", own_domain); });
    // Any other domain is left as the client writes it.
    server_.serve("AUTH_resolveLdapDomain", [](Call &call) {
        if (strcasecmp(call.text("ldap_domain").c_str(), own_domain) == 0) call.set("server_domain", own_domain);
    });
}

// ---- Users

void AuthItems::set_password(const std::string &name, const std::string &password) {
    const auto lock = server_.lock();
    // A new user is announced by create; a new password for a known one sends no event.
    const AuthItem item = user_item(name);
    (entries_.contains(item) ? entry(item) : create(item)).password = password;
}

std::optional<std::string> AuthItems::password(const std::string &name) const {
    const auto lock = server_.lock();
    const auto found = entries_.find(user_item(name));
    return found == entries_.end() ? std::nullopt : found->second.password;
}

void AuthItems::serve_users() {
    server_.serve("AUTH_createUser", [this](Call &call) {
        // create refuses a name that exists, where set_password would change its password. The
        // right side is evaluated first, so an unsuitable password parameter throws before the
        // user is made.
        create(user_item(call.text("username"))).password = call.text("password");
    });
    server_.serve("AUTH_deleteUser", [this](Call &call) { remove(user_item(call.text("username"))); });
    server_.serve("AUTH_setPassword",
                  [this](Call &call) { entry(user_item(call.text("username"))).password = call.text("password"); });
    server_.serve("AUTH_needPassword", [this](Call &call) {
        std::vector<uint8_t> needed;
        // An optional without a value differs from any text, so unknown names and users without a
        // password are reported as needing one too.
        for (const std::string &name : call.texts("usernames")) needed.push_back(password(name) != "");
        call.set("needs_password", needed);
    });
    server_.serve("AUTH_analyzePasswordEx", [](Call &call) {
        if (call.text("password").size() < password_min) throw Refusal{TANVORO_RESULT_AUTH_PWD_LIMIT_FAIL};
    });

    // The names come out sorted, as the map keeps them. The handlers below hold this lambda by
    // value, because they run after serve_users has returned.
    const auto names = [this](auto chosen) {
        Names names;
        for (const auto &[item, entry] : entries_)
            if (item.type == TANVORO_AUTH_TYPE_USER && chosen(entry)) names.push_back(item.name);
        return names;
    };
    const auto everybody = [](const Entry &) { return true; };
    server_.serve("AUTH_getNumUsers",
                  Handler([=](Call &) { return static_cast<int32_t>(names(everybody).size()); }));
    // num_users is read as the room that the client has, so the list can be shorter than the
    // number from AUTH_getNumUsers.
    server_.serve("AUTH_getUserList",
                  [=](Call &call) { call.set("usernames", fitting(names(everybody), call.number("num_users"))); });
    server_.serve("AUTH_getUserListByClass", [=, this](Call &call) {
        const auto may_use = [wanted = class_on_device(call)](const Entry &user) {
            return user.classes.contains(wanted);
        };
        call.set("usernames", fitting(names(may_use), call.number("num_users")));
    });
}

// ---- Rights

std::set<std::string> AuthItems::rights_of(const std::string &name) const {
    const auto lock = server_.lock();
    const AuthItem user = user_item(name);
    // Refuses an unknown user, so has_right throws for one and does not answer false.
    entry(user);
    std::set<std::string> rights;
    // Looks at the user's own content and at groups that hold the user directly; a group within a
    // group passes nothing on. If "ann" holds "view" and a group with "ann" in it holds "view" and
    // "print", the set has both rights once.
    for (const auto &[item, entry] : entries_)
        if (item == user || (item.type == TANVORO_AUTH_TYPE_GROUP && entry.content.contains(user)))
            for (const AuthItem &held : entry.content)
                if (held.type == TANVORO_AUTH_TYPE_RIGHT) rights.insert(held.name);
    return rights;
}

bool AuthItems::has_right(const std::string &user, const std::string &right) const {
    return rights_of(user).contains(right);
}

void AuthItems::add_application(const std::string &name, const std::string &key) {
    const auto lock = server_.lock();
    application_keys_[name] = key;
}

void AuthItems::serve_access() {
    server_.serve("AUTH_getUserRights", [this](Call &call) {
        const std::set<std::string> rights = rights_of(call.text("username"));
        call.set("user_rights", Names(rights.begin(), rights.end()));
    });
    server_.serve("AUTH_checkApplicationRights", [this](Call &call) {
        const auto application = application_keys_.find(call.text("application_name"));
        // Rights are looked up just after name and key fit. An unknown user then gets the refusal
        // of rights_of, AUTH_ITEM_NOT_FOUND, and not ACCESS_DENIED.
        if (application == application_keys_.end() || application->second != call.text("application_key") ||
            !has_right(call.text("username"), call.text("right_name")))
            throw Refusal{TANVORO_RESULT_ACCESS_DENIED};
    });

    // One handler serves both names, because class_of sees from the procedure's name how the class
    // is given.
    for (const char *name : {"AUTH_setAccessByIndex", "AUTH_setAccessByName"})
        server_.serve(name, [this](Call &call) {
            auto &classes = entry(user_item(call.text("username"))).classes;
            if (call.number("allowed"))
                classes.insert(class_on_device(call));
            else
                classes.erase(class_on_device(call));
        });
    for (const char *name : {"AUTH_checkAccessByIndex", "AUTH_checkAccessByName"})
        server_.serve(name, [this](Call &call) {
            call.set("allowed", entry(user_item(call.text("username"))).classes.contains(class_on_device(call)));
        });
    server_.serve("AUTH_checkAccessAll", [this](Call &call) {
        const Entry &user = entry(user_item(call.text("username")));
        std::vector<uint8_t> allowed;
        // Answers stand in the order of classes_ and end when the client's room is full: with 5
        // classes and num_classes 3 the first 3 are answered.
        for (const UserClass &known : classes_)
            if (std::ssize(allowed) < call.number("num_classes"))
                allowed.push_back(user.classes.contains({call.number("device_index"), known.name}));
        call.set("allowed", allowed);
    });
}

// ---- Classes

/// A call names a class by its place in the list or by its name.
const AuthItems::UserClass &AuthItems::class_of(const Call &call) const {
    const std::string_view procedure = call.procedure()->name;
    auto found = classes_.end();
    // AUTH_getClassInfo takes an index although its name does not end in "ByIndex", so it is
    // tested by itself.
    if (!procedure.ends_with("ByIndex") && procedure != "AUTH_getClassInfo")
        found = std::ranges::find(classes_, call.text("classname"), &UserClass::name);
    else if (const int64_t index = call.number("class_index"); index >= 0 && index < std::ssize(classes_))
        found = classes_.begin() + index;
    // found is still the end when no name fits or the index lies outside the list: with 3 classes,
    // 0 to 2 pass, while -1 and 3 are refused.
    if (found == classes_.end()) throw Refusal{TANVORO_RESULT_AUTH_ITEM_NOT_FOUND};
    return *found;
}

AuthItems::ClassOnDevice AuthItems::class_on_device(const Call &call) const {
    // The name is stored and not the index, because deleting a class moves those behind it to
    // lower indexes.
    return {call.number("device_index"), class_of(call).name};
}

void AuthItems::serve_classes() {
    server_.serve("AUTH_getNumClasses", Handler([this](Call &) { return static_cast<int32_t>(classes_.size()); }));
    server_.serve("AUTH_createClass", [this](Call &call) {
        const UserClass created = {call.text("classname"), call.text("short_description"),
                                   call.text("long_description")};
        if (created.name.empty()) throw Refusal{TANVORO_RESULT_BAD_PARAM};
        for (const std::string &text : {created.name, created.short_description, created.long_description})
            check_text(text);
        // Names must be unique, since permissions are kept by name and a lookup stops at the first
        // match.
        if (std::ranges::count(classes_, created.name, &UserClass::name))
            throw Refusal{TANVORO_RESULT_AUTH_ITEM_EXISTS};
        classes_.push_back(created);
    });
    server_.serve("AUTH_deleteClass", [this](Call &call) {
        // A copy, because class_of returns a reference into classes_, whose elements move in the
        // erasure below.
        const std::string name = class_of(call).name;
        std::erase_if(classes_, [&](const UserClass &known) { return known.name == name; });
        // Without this, a class made later with the same name would be open to the users of the
        // old one.
        for (auto &[item, entry] : entries_)
            std::erase_if(entry.classes, [&](const ClassOnDevice &used) { return used.name == name; });
    });
    server_.serve("AUTH_getClassInfo", [this](Call &call) {
        const UserClass &known = class_of(call);
        call.set("classname", known.name);
        call.set("short_description", known.short_description);
        call.set("long_description", known.long_description);
    });
    server_.serve("AUTH_getClassInfoAll", [this](Call &call) {
        // The three columns are cut to the same limit and so have the same length, which
        // Call::set_count demands of arrays that share a count. call.number reads the input, so
        // setting one array does not change the limit for the next.
        const auto column = [&](std::string UserClass::*text) {
            Names texts;
            for (const UserClass &known : classes_) texts.push_back(known.*text);
            return fitting(texts, call.number("num_classes"));
        };
        call.set("classes", column(&UserClass::name));
        call.set("short_descriptions", column(&UserClass::short_description));
        call.set("long_descriptions", column(&UserClass::long_description));
    });
}

} // namespace tanvoro
