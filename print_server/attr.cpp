#include "print_server/attr.h"

#include "platform/attribute_list.h"

#include <algorithm>
#include <iterator>
#include <sstream>

namespace tanvoro {

RecordOwner<TanvoroAttributes> make_attributes(const Settings &settings) {
    AttributeList list;
    for (const auto &[key, value] : settings) list.add(key.c_str(), value.c_str());
    return RecordOwner<TanvoroAttributes>(copy_record(list.get()));
}

AttributeValue::AttributeValue(const TanvoroValue *value, TanvoroAttributeFlag flags)
    : record(copy_record(value), RecordRelease()), flags(flags & ~TANVORO_ATTR_FLAG_CURRENT) {}

AttributeValue::AttributeValue(const char *text, TanvoroAttributeFlag flags, const Settings &attributes) {
    const auto list = attributes.empty() ? nullptr : make_attributes(attributes);
    const TanvoroValue value{const_cast<char *>(text), list.get(), nullptr, 0};
    *this = AttributeValue(&value, flags);
}

namespace {

constexpr char any_text[] = "*";

std::vector<std::string> words(const std::string &text) {
    std::istringstream stream(text);
    return {std::istream_iterator<std::string>(stream), {}};
}

void add_once(std::vector<std::string> &list, const std::string &text) {
    if (!std::ranges::count(list, text)) list.push_back(text);
}

// ---- What a call names

AttributeKey &find_key(AttributeDevice &device, std::string_view name) {
    const auto key = std::ranges::find(device.keys, name, &AttributeKey::name);
    if (key == device.keys.end()) throw Refusal{TANVORO_RESULT_KEY_NOT_FOUND};
    return *key;
}

AttributeKey &key_of(AttributeDevice &device, const Call &call) {
    return find_key(device, call.text("key"));
}

AttributeValue *look_up(AttributeKey &key, std::string_view text) {
    const auto value = std::ranges::find(key.values, text, &AttributeValue::text);
    return value == key.values.end() ? nullptr : &*value;
}

AttributeValue &find_value(AttributeKey &key, std::string_view text) {
    if (AttributeValue *value = look_up(key, text)) return *value;
    throw Refusal{TANVORO_RESULT_VALUE_NOT_FOUND};
}

std::vector<const AttributeKey *> keys_in_scope(const AttributeDevice &device, const Call &call) {
    std::vector<const AttributeKey *> keys;
    for (const AttributeKey &key : device.keys)
        if (std::ranges::count(words(key.scopes), call.text("scope"))) keys.push_back(&key);
    if (keys.empty()) throw Refusal{TANVORO_RESULT_NO_SUCH_SCOPE};
    return keys;
}

TanvoroAttributeFlag flags_of(const AttributeKey &key, const AttributeValue &value) {
    return value.flags | (value.text() == key.default_value ? TANVORO_ATTR_FLAG_CURRENT : 0);
}

std::vector<TanvoroAttributeFlag> flags_of(const AttributeKey &key) {
    std::vector<TanvoroAttributeFlag> flags;
    for (const AttributeValue &value : key.values) flags.push_back(flags_of(key, value));
    return flags;
}

// ---- Reading keys and values

/// A key as clients see it; its parts belong to the store.
class KeyRecord {
public:
    explicit KeyRecord(const AttributeKey &key) : flags_(flags_of(key)) {
        for (const AttributeValue &value : key.values)
            values_.push_back(const_cast<TanvoroValue *>(value.record.get()));
        record_ = {const_cast<char *>(key.name.c_str()), nullptr, key.type, flags_.data(), values_.data(),
                   static_cast<int32_t>(values_.size())};
    }
    KeyRecord(KeyRecord &&) = default; // a copy would point into the original
    const TanvoroKey &operator*() const noexcept { return record_; }

private:
    std::vector<TanvoroAttributeFlag> flags_;
    std::vector<TanvoroValue *> values_;
    TanvoroKey record_;
};

int32_t get_scopes(AttributeDevice &device, Call &call) {
    std::vector<std::string> scopes;
    for (const AttributeKey &key : device.keys)
        for (const std::string &scope : words(key.scopes)) add_once(scopes, scope);
    call.set("scopes", scopes);
    return TANVORO_RESULT_OK;
}

int32_t get_groups(AttributeDevice &device, Call &call) {
    std::vector<std::string> groups;
    for (const AttributeKey *key : keys_in_scope(device, call)) add_once(groups, key->group);
    call.set("groups", groups);
    return TANVORO_RESULT_OK;
}

int32_t get_keys(AttributeDevice &device, Call &call) {
    std::vector<std::string> names, scopes;
    std::vector<TanvoroAttributeType> types;
    for (const AttributeKey *key : keys_in_scope(device, call)) {
        names.push_back(key->name);
        scopes.push_back(key->scopes);
        types.push_back(key->type);
    }
    call.set("keys", names);
    call.set("scopes", scopes);
    call.set("types", types);
    return TANVORO_RESULT_OK;
}

int32_t get_key_records(AttributeDevice &device, Call &call) {
    std::vector<std::string> scopes;
    std::vector<KeyRecord> keys;
    for (const AttributeKey *key : keys_in_scope(device, call)) {
        scopes.push_back(key->scopes);
        keys.emplace_back(*key);
    }
    std::vector<const TanvoroKey *> records;
    for (const KeyRecord &key : keys) records.push_back(&*key);
    call.set("keys", records);
    call.set("scopes", scopes);
    return TANVORO_RESULT_OK;
}

int32_t get_key(AttributeDevice &device, Call &call) {
    const AttributeKey &key = find_key(device, call.text("keyname"));
    call.set("key", *KeyRecord(key));
    call.set("scopes", key.scopes);
    return TANVORO_RESULT_OK;
}

int32_t get_key_command(AttributeDevice &device, Call &call) {
    call.set("command", "set " + key_of(device, call).name);
    return TANVORO_RESULT_OK;
}

int32_t get_values(AttributeDevice &device, Call &call) {
    const AttributeKey &key = key_of(device, call);
    std::vector<std::string> texts;
    for (const AttributeValue &value : key.values) texts.push_back(value.text());
    call.set("values", texts);
    call.set("flags", flags_of(key));
    return TANVORO_RESULT_OK;
}

int32_t get_value_records(AttributeDevice &device, Call &call) {
    const AttributeKey &key = key_of(device, call);
    std::vector<const TanvoroValue *> records;
    for (const AttributeValue &value : key.values) records.push_back(value.record.get());
    call.set("values", records);
    call.set("flags", flags_of(key));
    return TANVORO_RESULT_OK;
}

int32_t get_value(AttributeDevice &device, Call &call) {
    AttributeKey &key = key_of(device, call);
    const AttributeValue &value = find_value(key, call.text("value"));
    call.set("hval", *value.record);
    call.set("flag", flags_of(key, value));
    return TANVORO_RESULT_OK;
}

int32_t get_value_command(AttributeDevice &device, Call &call) {
    AttributeKey &key = key_of(device, call);
    call.set("command", "set " + key.name + " " + find_value(key, call.text("value")).text());
    return TANVORO_RESULT_OK;
}

// ---- Changes

/// Tells everybody who follows attribute or scope events.
void announce(const AttributeDevice &device, TanvoroScopeEventType type, const AttributeKey &key,
              const std::string &value) {
    const auto payload = [](std::initializer_list<std::string> texts) {
        std::string data;
        for (const std::string &text : texts) data.append(text).push_back('\0');
        return data;
    };
    device.server.broadcast(
        {.code = message_attribute, .arg2 = type, .data = payload({key.name, key.scopes, value})});
    device.server.broadcast({.code = message_scope,
                             .arg2 = type,
                             .arg3 = device.index,
                             .data = payload({key.scopes, key.name, value, ""})});
}

using Values = std::vector<AttributeValue>;

Values given(std::span<const TanvoroValue *const> records, std::span<const TanvoroAttributeFlag> flags = {}) {
    Values values;
    for (size_t i = 0; i < records.size(); ++i) {
        if (!records[i]) throw Refusal{TANVORO_RESULT_BAD_PARAM};
        values.emplace_back(records[i], i < flags.size() ? flags[i] : 0);
    }
    return values;
}

Values given_one(const Call &call) {
    const TanvoroValue *record = call.record<TanvoroValue>("value");
    const auto flag = static_cast<TanvoroAttributeFlag>(call.number("flag"));
    return given({&record, 1}, {&flag, 1});
}

Values given_list(const Call &call) {
    return given(call.records<TanvoroValue>("values"), call.numbers<TanvoroAttributeFlag>("flags"));
}

void change_default(const AttributeDevice &device, AttributeKey &key, const std::string &value) {
    if (key.default_value == value) return;
    key.default_value = value;
    announce(device, TANVORO_SCOPE_EVENT_TYPE_DEFAULT_CHANGED, key, value);
}

/// A key whose default is gone falls back to the factory's, else to its first value.
void settle_default(const AttributeDevice &device, AttributeKey &key) {
    if (key.values.empty() || look_up(key, key.default_value) || look_up(key, any_text)) return;
    const auto factory = std::ranges::find_if(
        key.values, [](const AttributeValue &value) { return value.flags & TANVORO_ATTR_FLAG_FACTORY; });
    change_default(device, key, (factory == key.values.end() ? key.values.begin() : factory)->text());
}

int32_t set_values(AttributeDevice &device, AttributeKey &key, Values values) {
    key.values = std::move(values);
    announce(device, TANVORO_SCOPE_EVENT_TYPE_KEY_CHANGED, key, "");
    settle_default(device, key);
    return TANVORO_RESULT_OK;
}

int32_t set_texts(AttributeDevice &device, Call &call) {
    AttributeKey &key = key_of(device, call);
    Values values;
    for (const std::string &text : call.texts("values")) {
        const AttributeValue *known = look_up(key, text);
        values.push_back(known ? *known : AttributeValue(text.c_str()));
    }
    return set_values(device, key, std::move(values));
}

int32_t add_values(AttributeDevice &device, AttributeKey &key, Values values) {
    for (const AttributeValue &value : values)
        if (look_up(key, value.text())) return TANVORO_RESULT_ITEM_EXISTS;
    for (AttributeValue &value : values) {
        announce(device, TANVORO_SCOPE_EVENT_TYPE_VALUE_ADDED, key, value.text());
        key.values.push_back(std::move(value));
    }
    return TANVORO_RESULT_OK;
}

int32_t edit_values(AttributeDevice &device, AttributeKey &key, Values values) {
    for (const AttributeValue &value : values) find_value(key, value.text());
    for (AttributeValue &value : values) {
        announce(device, TANVORO_SCOPE_EVENT_TYPE_VALUE_CHANGED, key, value.text());
        find_value(key, value.text()) = std::move(value);
    }
    return TANVORO_RESULT_OK;
}

int32_t delete_values(AttributeDevice &device, AttributeKey &key, const std::vector<std::string> &texts) {
    for (const std::string &text : texts) find_value(key, text);
    for (const std::string &text : texts) {
        std::erase_if(key.values, [&](const AttributeValue &value) { return value.text() == text; });
        announce(device, TANVORO_SCOPE_EVENT_TYPE_VALUE_DELETED, key, text);
    }
    settle_default(device, key);
    return TANVORO_RESULT_OK;
}

int32_t set_flags(AttributeDevice &device, AttributeKey &key, const std::vector<std::string> &texts,
                  std::span<const TanvoroAttributeFlag> flags) {
    for (const std::string &text : texts) find_value(key, text);
    for (size_t i = 0; i < texts.size(); ++i) {
        find_value(key, texts[i]).flags = flags[i] & ~TANVORO_ATTR_FLAG_CURRENT;
        announce(device, TANVORO_SCOPE_EVENT_TYPE_VALUE_FLAG_CHANGED, key, texts[i]);
        if (flags[i] & TANVORO_ATTR_FLAG_CURRENT) change_default(device, key, texts[i]);
    }
    return TANVORO_RESULT_OK;
}

// ---- Constraints

Settings settings_of(const AttributeDevice &device) {
    Settings settings;
    for (const AttributeKey &key : device.keys) settings[key.name] = key.default_value;
    return settings;
}

Settings settings_of(const TanvoroAttributes *attributes) {
    Settings settings;
    for (const Attribute &entry : entries(attributes)) {
        if (!entry.value) throw Refusal{TANVORO_RESULT_MALFORMED_ATTRIBUTES};
        settings[std::string(entry.key)] = entry.value;
    }
    return settings;
}

/// The settings with some of them changed.
Settings changed(Settings settings, const Settings &changes) {
    for (const auto &[key, value] : changes) settings[key] = value;
    return settings;
}

const AttributeConstraint *find_conflict(const AttributeDevice &device, const Settings &settings) {
    const auto has = [&](const std::string &key, const std::string &value) {
        const auto setting = settings.find(key);
        return setting != settings.end() && setting->second == value;
    };
    for (const AttributeConstraint &rule : device.constraints)
        if (has(rule.key, rule.value) && has(rule.other_key, rule.other_value)) return &rule;
    return nullptr;
}

/// The other values of a key with which the settings are free of conflicts.
std::vector<std::string> solutions(AttributeDevice &device, const Settings &settings, const std::string &name) {
    std::vector<std::string> texts;
    for (const AttributeValue &value : find_key(device, name).values)
        if (!find_conflict(device, changed(settings, {{name, value.text()}}))) texts.push_back(value.text());
    return texts;
}

int32_t check_list(AttributeDevice &device, Call &call, const Settings &present) {
    const Settings settings = changed(present, settings_of(call.record<TanvoroAttributes>("attr")));
    const AttributeConstraint *conflict = find_conflict(device, settings);
    if (!conflict) return TANVORO_RESULT_OK;

    std::vector<RecordOwner<TanvoroAttributes>> lists;
    for (const std::string &key : {conflict->key, conflict->other_key})
        for (const std::string &value : solutions(device, settings, key))
            lists.push_back(make_attributes({{key, value}}));
    std::vector<const TanvoroAttributes *> records;
    for (const auto &list : lists) records.push_back(list.get());
    call.set("conflict",
             *make_attributes({{conflict->key, conflict->value}, {conflict->other_key, conflict->other_value}}));
    call.set("solutions", records);
    return TANVORO_RESULT_OK;
}

int32_t check_setting(AttributeDevice &device, Call &call, const Settings &present) {
    const std::string key = call.text("key");
    const Settings settings = changed(present, {{key, call.text("value")}});
    const AttributeConstraint *conflict = find_conflict(device, settings);
    if (!conflict) return TANVORO_RESULT_OK;

    const bool first = conflict->key == key;
    call.set("conflict_key", first ? conflict->other_key : conflict->key);
    call.set("conflict_value", first ? conflict->other_value : conflict->value);
    call.set("solution_values", solutions(device, settings, key));
    return TANVORO_RESULT_OK;
}

int32_t get_constraints(AttributeDevice &device, Call &call) {
    const std::string key = find_key(device, call.text("keyname")).name;
    std::vector<TanvoroAttrKeyConstraint> constraints;
    for (const AttributeConstraint &rule : device.constraints) {
        if (rule.key != key && rule.other_key != key) continue;
        const auto text = [](const std::string &text) { return const_cast<char *>(text.c_str()); };
        constraints.push_back({text(rule.key), text(rule.value), text(rule.other_key), text(rule.other_value)});
    }
    std::vector<const TanvoroAttrKeyConstraint *> records;
    for (const TanvoroAttrKeyConstraint &constraint : constraints) records.push_back(&constraint);
    call.set("constraints", records);
    return TANVORO_RESULT_OK;
}

/// The setting's own default and the selected attributes, those without a value with their defaults.
int32_t generate_settings(AttributeDevice &device, Call &call) {
    Settings settings = {{call.text("setting"), find_key(device, call.text("setting")).default_value}};
    for (const Attribute &entry : entries(call.record<TanvoroAttributes>("attrs"))) {
        const std::string key(entry.key);
        settings[key] = entry.value ? entry.value : find_key(device, key).default_value;
    }
    call.set("return_settings", *make_attributes(settings));
    return TANVORO_RESULT_OK;
}

// ---- Defaults

int32_t get_default(AttributeDevice &device, Call &call) {
    call.set("value", key_of(device, call).default_value);
    return TANVORO_RESULT_OK;
}

int32_t get_defaults(AttributeDevice &device, Call &call) {
    std::vector<std::string> values;
    for (const std::string &name : call.texts("keys")) values.push_back(find_key(device, name).default_value);
    call.set("values", values);
    return TANVORO_RESULT_OK;
}

/// The status says whether the device has what the default asks for.
int32_t get_available_defaults(AttributeDevice &device, Call &call) {
    std::vector<uint8_t> status;
    for (const std::string &name : call.texts("keys")) {
        AttributeKey &key = find_key(device, name);
        const AttributeValue *value = look_up(key, key.default_value);
        status.push_back(!value || !(value->flags & TANVORO_ATTR_FLAG_NOT_INSTALLED));
    }
    call.set("status", status);
    return get_defaults(device, call);
}

int32_t set_defaults(AttributeDevice &device, const Settings &defaults) {
    for (const auto &[name, value] : defaults) {
        AttributeKey &key = find_key(device, name);
        if (!key.values.empty() && !look_up(key, any_text)) find_value(key, value);
    }
    if (find_conflict(device, changed(settings_of(device), defaults))) return TANVORO_RESULT_CONSTRAINTS_VIOLATED;
    for (const auto &[name, value] : defaults) change_default(device, find_key(device, name), value);
    return TANVORO_RESULT_OK;
}

} // namespace

Attributes::Attributes(Server &server) : server_(server) {
    serve("ATTR_getScopes", get_scopes);
    serve("ATTR_getGroups", get_groups);
    serve("ATTR_getAttributeKeys", get_keys);
    serve("ATTR_getAttributeKeysEx", get_key_records);
    serve("ATTR_getAttributeKey", get_key);
    serve("ATTR_getKeyCommand", get_key_command);
    serve("ATTR_getAttributeValues", get_values);
    serve("ATTR_getAttributeValuesEx", get_value_records);
    serve("ATTR_getTanvoroValue", get_value);
    serve("ATTR_getValueCommand", get_value_command);

    using Device = AttributeDevice;
    serve("ATTR_setValues", set_texts);
    serve("ATTR_setTanvoroValues", [](Device &device, Call &call) {
        return set_values(device, key_of(device, call), given(call.records<TanvoroValue>("values")));
    });
    serve("ATTR_setTanvoroValuesEx",
          [](Device &device, Call &call) { return set_values(device, key_of(device, call), given_list(call)); });
    serve("ATTR_addTanvoroValue",
          [](Device &device, Call &call) { return add_values(device, key_of(device, call), given_one(call)); });
    serve("ATTR_addTanvoroValues",
          [](Device &device, Call &call) { return add_values(device, key_of(device, call), given_list(call)); });
    serve("ATTR_editTanvoroValue",
          [](Device &device, Call &call) { return edit_values(device, key_of(device, call), given_one(call)); });
    serve("ATTR_editTanvoroValues",
          [](Device &device, Call &call) { return edit_values(device, key_of(device, call), given_list(call)); });
    serve("ATTR_deleteTanvoroValue", [](Device &device, Call &call) {
        return delete_values(device, key_of(device, call), {call.text("value")});
    });
    serve("ATTR_deleteTanvoroValues", [](Device &device, Call &call) {
        return delete_values(device, key_of(device, call), call.texts("values"));
    });
    serve("ATTR_setTanvoroValueFlag", [](Device &device, Call &call) {
        const auto flag = static_cast<TanvoroAttributeFlag>(call.number("flag"));
        return set_flags(device, key_of(device, call), {call.text("value")}, {&flag, 1});
    });
    serve("ATTR_setTanvoroValuesFlag", [](Device &device, Call &call) {
        return set_flags(device, key_of(device, call), call.texts("values"),
                         call.numbers<TanvoroAttributeFlag>("flags"));
    });

    serve("ATTR_getDefault", get_default);
    serve("ATTR_getMultipleDefaults", get_defaults);
    serve("ATTR_getAvailableDefaults", get_available_defaults);
    serve("ATTR_setDefault", [](Device &device, Call &call) {
        return set_defaults(device, {{call.text("key"), call.text("value")}});
    });
    serve("ATTR_setMultipleDefaults", [](Device &device, Call &call) {
        return set_defaults(device, settings_of(call.record<TanvoroAttributes>("newdefaults")));
    });

    serve("ATTR_checkConstraints",
          [](Device &device, Call &call) { return check_list(device, call, settings_of(device)); });
    serve("ATTR_checkConstraints2", [](Device &device, Call &call) { return check_list(device, call, {}); });
    serve("ATTR_checkConstraint",
          [](Device &device, Call &call) { return check_setting(device, call, settings_of(device)); });
    serve("ATTR_checkConstraintsEx", [](Device &device, Call &call) {
        return check_setting(device, call, settings_of(call.record<TanvoroAttributes>("attrs")));
    });
    serve("ATTR_getKeyConstraints", get_constraints);
    serve("ATTR_generatedSettingsWithSelectedAttrs", generate_settings);
    serve("ATTR_generatedSettingsWithSelectedAttrs2", generate_settings);

    add(0, {"eth0_enabled", "network", "ethernet", TANVORO_ATTR_TYPE_STRING, "yes", {"yes", "no"}});
    add(0, {"eth0_ip_address", "network", "ethernet", TANVORO_ATTR_TYPE_STRING, "127.0.0.1"});
    add(0, {"copies", "job qvzrange", "output", TANVORO_ATTR_TYPE_INTEGER, "*", {{"*", 0, {{"default", "1"}}}}});
    add(0, {"duplex",
            "job printer",
            "output",
            TANVORO_ATTR_TYPE_STRING,
            "No",
            {{"No", TANVORO_ATTR_FLAG_FACTORY}, "Yes"}});
    add(0, {"media",
            "job printer",
            "paper",
            TANVORO_ATTR_TYPE_STRING,
            "plain",
            {{"plain", TANVORO_ATTR_FLAG_FACTORY},
             "coated",
             "transparency",
             {"labels", TANVORO_ATTR_FLAG_NOT_INSTALLED}}});
    add(0, {"media", "transparency", "duplex", "Yes"});
}

void Attributes::serve(const char *name, Procedure procedure) {
    const Fields parameters = find_procedure(name)->parameters;
    const bool named = std::ranges::count(parameters, std::string_view("device_index"), &Field::name);
    server_.serve(name, [this, procedure, named](Call &call) -> int32_t {
        const auto device = devices_.find(named ? static_cast<int32_t>(call.number("device_index")) : 0);
        if (device == devices_.end()) return TANVORO_RESULT_BAD_DEVICE_INDEX;
        const int32_t result = procedure(device->second, call);
        for (const auto &listener : listeners_) listener();
        return result;
    });
}

void Attributes::add(int32_t index, AttributeKey key) {
    const auto lock = server_.lock();
    AttributeDevice &device = devices_.try_emplace(index, AttributeDevice{server_, index}).first->second;
    const auto old = std::ranges::find(device.keys, key.name, &AttributeKey::name);
    const bool known = old != device.keys.end();
    announce(device, known ? TANVORO_SCOPE_EVENT_TYPE_KEY_CHANGED : TANVORO_SCOPE_EVENT_TYPE_KEY_ADDED, key, "");
    if (known)
        *old = std::move(key);
    else
        device.keys.push_back(std::move(key));
}

void Attributes::add(int32_t device, AttributeConstraint constraint) {
    const auto lock = server_.lock();
    devices_.at(device).constraints.push_back(std::move(constraint));
}

void Attributes::check_jobs(const Jobs &jobs) {
    server_.serve("JOBM_checkConstraint", [&](Call &call) -> int32_t {
        const JobPointer job = jobs.find(call.text("job_id"));
        const auto device = devices_.find(std::atoi((*job)["device index"].c_str()));
        if (device == devices_.end()) return TANVORO_RESULT_BAD_DEVICE_INDEX;
        Settings settings;
        for (const auto &[key, attribute] : job->attributes) settings[key] = attribute.value.value_or("");
        return check_setting(device->second, call, settings);
    });
}

std::string Attributes::default_of(int32_t device, const std::string &key) {
    return find_key(devices_.at(device), key).default_value;
}

void Attributes::listen(std::function<void()> listener) {
    const auto lock = server_.lock();
    listeners_.push_back(std::move(listener));
}

} // namespace tanvoro
