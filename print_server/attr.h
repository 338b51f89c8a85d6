// The attribute store: the settings of the server's devices. The attribute functions read and change it, and
// clients that follow its events hear of every change.
#pragma once

#include "print_server/jobm.h"
#include "tables/attr.h"

namespace tanvoro {

/// Keys with their values.
using Settings = std::map<std::string, std::string>;
RecordOwner<TanvoroAttributes> make_attributes(const Settings &settings);

struct AttributeValue {
    std::shared_ptr<const TanvoroValue> record;
    TanvoroAttributeFlag flags = 0; // without the one for the current default, which follows from the key

    AttributeValue(const char *text, TanvoroAttributeFlag flags = 0, const Settings &attributes = {});
    AttributeValue(const TanvoroValue *value, TanvoroAttributeFlag flags);
    std::string text() const { return record->value ? record->value : ""; }
};

struct AttributeKey {
    std::string name;
    std::string scopes; // names with blanks between them
    std::string group;
    TanvoroAttributeType type = TANVORO_ATTR_TYPE_STRING;
    std::string default_value;
    std::vector<AttributeValue> values = {}; // "*" admits every text, and so does an empty list
};

/// Two settings that a device cannot have together.
struct AttributeConstraint {
    std::string key, value;
    std::string other_key, other_value;
};

struct AttributeDevice {
    Server &server;
    int32_t index;
    std::vector<AttributeKey> keys = {};
    std::vector<AttributeConstraint> constraints = {};
};

class Attributes {
public:
    /// Device 0 starts with a few keys, for the network and for printing.
    explicit Attributes(Server &server);

    /// Adds a key, or puts it in the place of the one with its name. A device comes to be with its first key.
    void add(int32_t device, AttributeKey key);
    void add(int32_t device, AttributeConstraint constraint);
    /// Throws Refusal when there is no such key.
    std::string default_of(int32_t device, const std::string &key);
    /// Answers clients that ask whether a new setting suits the others of a job, by the same constraints.
    void check_jobs(const Jobs &jobs);
    /// Calls a store after every call that may have changed something, as handlers run.
    void listen(std::function<void()> listener);

private:
    using Procedure = int32_t (*)(AttributeDevice &device, Call &call);
    /// Procedures that name no device mean the first one.
    void serve(const char *name, Procedure procedure);

    Server &server_;
    std::map<int32_t, AttributeDevice> devices_;
    std::vector<std::function<void()>> listeners_;
};

} // namespace tanvoro
