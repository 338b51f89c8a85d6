// Timezones. The server has names of its own for those that it offers; programs know them by the names of the Java
// platform too, and the library translates. It asks the server for its list each time.
#include "api/server/java_zones.h"
#include "api/shared/memory.h"
#include "api/shared/text.h"
#include "bodies/server.h"
#include "platform/ticket.h"

#include <array>
#include <map>
#include <optional>
#include <ranges>
#include <string>
#include <vector>

namespace tanvoro {

namespace {

// ---- Translation

/// Names of zones by their kind. The order in which they are added counts: the first of equally good ones is taken.
class ZoneNames {
public:
    struct Group {
        ZoneKind kind;
        std::vector<std::string_view> names;
    };

    void add(ZoneKind kind, std::string_view name) {
        const auto [place, added] = places_.try_emplace(kind, groups_.size());
        if (added) groups_.push_back({kind, {}});
        groups_[place->second].names.push_back(name);
    }
    const Group *find(ZoneKind kind) const {
        const auto place = places_.find(kind);
        return place == places_.end() ? nullptr : &groups_[place->second];
    }
    const Group *find(std::string_view name) const {
        const auto group = std::ranges::find_if(
            groups_, [&](const Group &group) { return std::ranges::count(group.names, name) > 0; });
        return group == groups_.end() ? nullptr : &*group;
    }

private:
    std::vector<Group> groups_;
    std::map<ZoneKind, size_t> places_;
};

ZoneNames java_names() {
    ZoneNames all;
    for (const JavaZones &zones : java_zones)
        for_each_name(zones, [&](std::string_view name) { all.add(zones.kind, name); });
    return all;
}

/// The zones of a kind or, unless it has to be exact, of one near to it: first with the other use of daylight
/// saving time, then at the whole hours around. NULL when there are none.
const ZoneNames::Group *find_near(const ZoneNames &zones, const ZoneKind &kind, bool exact) {
    const auto [offset, saving] = kind;
    const int64_t hour = offset - offset % 60;
    const std::array<ZoneKind, 8> near = {{{offset, saving},
                                           {offset, !saving},
                                           {hour, saving},
                                           {hour + 60, saving},
                                           {hour - 60, saving},
                                           {hour, !saving},
                                           {hour + 60, !saving},
                                           {hour - 60, !saving}}};
    for (const ZoneKind &candidate : std::span(near).first(exact ? 1 : near.size()))
        if (const ZoneNames::Group *group = zones.find(candidate)) return group;
    // Both sides of the date line have the same time.
    constexpr int64_t date_line = 720;
    return std::abs(offset) == date_line ? zones.find({-offset, saving}) : nullptr;
}

std::string without_underscores(std::string_view name) {
    std::string text(name);
    std::erase(text, '_');
    return text;
}

/// At how many places the texts agree when one is shifted against the other as well as can be.
int64_t likeness(std::string_view one, std::string_view other) {
    int64_t most = 0;
    const auto compare = [&](std::string_view a, std::string_view b) {
        int64_t same = 0;
        for (size_t i = 0, end = std::min(a.size(), b.size()); i < end; i++) same += a[i] == b[i];
        most = std::max(most, same);
    };
    for (size_t shift = 0; shift < one.size(); shift++) compare(one.substr(shift), other);
    for (size_t shift = 1; shift < other.size(); shift++) compare(one, other.substr(shift));
    return most;
}

std::string_view most_like(std::string_view name, const std::vector<std::string_view> &names) {
    const std::string wanted = without_underscores(name);
    return *std::ranges::max_element(
        names, {}, [&](std::string_view candidate) { return likeness(wanted, without_underscores(candidate)); });
}

struct Translation {
    std::string name;
    ZoneKind from, to;
};

TanvoroResult translate(std::string_view name, const ZoneNames &source, const ZoneNames &target, bool exact,
                        Translation &translation) {
    const ZoneNames::Group *from = source.find(name);
    if (!from) return TANVORO_RESULT_KEY_NOT_FOUND;
    const ZoneNames::Group *to = find_near(target, from->kind, exact);
    if (!to) return TANVORO_RESULT_VALUE_NOT_FOUND;
    translation = {std::string(most_like(name, to->names)), from->kind, to->kind};
    return TANVORO_RESULT_OK;
}

// ---- The server's zones

class ServerZones {
public:
    explicit ServerZones(TanvoroServerHandle *server)
        : result_(trpc_blocking_SERVER_getSystemTimezoneList(server, &tags_.texts, &daylight_saving_.value,
                                                             &offsets_.value, &count_, nullptr)) {
        if (result_ == TANVORO_RESULT_OK && count_ < 1) result_ = TANVORO_RESULT_ITEM_NOT_FOUND;
    }
    /// TANVORO_RESULT_OK: there is at least one.
    TanvoroResult result() const noexcept { return result_; }

    ZoneNames names() const {
        ZoneNames names;
        for (int32_t i = 0; i < count_; i++)
            if (tags_[i]) names.add({offsets_.value[i], daylight_saving_.value[i] != 0}, tags_[i]);
        return names;
    }
    /// Whether the zone observes daylight saving time; nothing when the server does not list it.
    std::optional<bool> find(const char *tag) const {
        for (int32_t i = 0; i < count_; i++)
            if (equal(tags_[i], tag)) return daylight_saving_.value[i] != 0;
        return std::nullopt;
    }

private:
    int32_t count_ = 0;
    TextList tags_{count_};
    Returned<uint8_t> daylight_saving_;
    Returned<int32_t> offsets_;
    TanvoroResult result_;
};

TanvoroResult translate_to_server(TanvoroServerHandle *server, const char *java_name, bool exact,
                                  Translation &translation) {
    if (!java_name) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const ServerZones zones(server);
    if (zones.result() != TANVORO_RESULT_OK) return zones.result();
    return translate(java_name, java_names(), zones.names(), exact, translation);
}

TanvoroResult translate_to_java(TanvoroServerHandle *server, const char *tag, bool exact,
                                Translation &translation) {
    if (!tag) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const ServerZones zones(server);
    if (zones.result() != TANVORO_RESULT_OK) return zones.result();
    return translate(tag, zones.names(), java_names(), exact, translation);
}

/// Sets the zone without daylight saving time or, when the server refuses that, with it. A request without an
/// answer is no refusal: the server may have set the zone.
TanvoroResult set_zone(TanvoroServerHandle *server, const char *tag) {
    if (nb_is_canceled(nullptr)) return TANVORO_RESULT_CANCELED;
    const TanvoroResult result = trpc_blocking_SERVER_setSystemTimezone(server, tag, 0, nullptr);
    switch (result) {
    case TANVORO_RESULT_OK:
    case TANVORO_RESULT_CONNECTION_FAILED:
    case TANVORO_RESULT_TIMEOUT:
    case TANVORO_RESULT_CANCELED:
    case TANVORO_RESULT_PROTOCOL_ERROR: return result;
    default: return trpc_blocking_SERVER_setSystemTimezone(server, tag, 1, nullptr);
    }
}

template <class T>
void store(T *place, std::type_identity_t<T> value) noexcept {
    if (place) *place = value;
}

void hand_out(const Translation &translation, char **to_zone, int32_t *from_offset, int32_t *from_flag,
              int32_t *to_offset, int32_t *to_flag) {
    if (to_zone) *to_zone = copy_text(translation.name.c_str());
    store(from_offset, static_cast<int32_t>(translation.from.offset));
    store(from_flag, translation.from.daylight_saving);
    store(to_offset, static_cast<int32_t>(translation.to.offset));
    store(to_flag, translation.to.daylight_saving);
}

} // namespace

TanvoroResult trpc_blocking_SERVER_translateJavaToSystemTimezone(TanvoroServerHandle *server_handle,
                                                                 const char *from_zone, char **to_zone,
                                                                 uint8_t exact_match, int32_t *from_offset,
                                                                 int32_t *from_flag, int32_t *to_offset,
                                                                 int32_t *to_flag, TanvoroNBTicket *) {
    Translation translation;
    const TanvoroResult result = translate_to_server(server_handle, from_zone, exact_match, translation);
    if (result == TANVORO_RESULT_OK) hand_out(translation, to_zone, from_offset, from_flag, to_offset, to_flag);
    return result;
}

TanvoroResult trpc_blocking_SERVER_translateSystemToJavaTimezone(TanvoroServerHandle *server_handle,
                                                                 const char *from_zone, char **to_zone,
                                                                 uint8_t exact_match, int32_t *from_offset,
                                                                 int32_t *from_flag, int32_t *to_offset,
                                                                 int32_t *to_flag, TanvoroNBTicket *) {
    Translation translation;
    const TanvoroResult result = translate_to_java(server_handle, from_zone, exact_match, translation);
    if (result == TANVORO_RESULT_OK) hand_out(translation, to_zone, from_offset, from_flag, to_offset, to_flag);
    return result;
}

TanvoroResult trpc_blocking_SERVER_getSystemTimezoneEx(TanvoroServerHandle *server_handle, char **zone_name,
                                                       int32_t *uses_dst, TanvoroNBTicket *) {
    const ServerZones zones(server_handle);
    if (zones.result() != TANVORO_RESULT_OK) return zones.result();
    Returned<char> tag;
    int32_t setting = 0; // the server's, which does not tell what the zone observes
    const TanvoroResult result =
        trpc_blocking_SERVER_getSystemTimezone(server_handle, &tag.value, &setting, nullptr);
    if (result != TANVORO_RESULT_OK) return result;
    const std::optional<bool> daylight_saving = zones.find(tag.value);
    if (!daylight_saving) return TANVORO_RESULT_KEY_NOT_FOUND;
    store(uses_dst, *daylight_saving);
    if (zone_name) *zone_name = tag.release();
    return TANVORO_RESULT_OK;
}

TanvoroResult trpc_blocking_SERVER_setTimezoneBySystemName(TanvoroServerHandle *server_handle,
                                                           const char *system_name, uint8_t *uses_dst,
                                                           TanvoroNBTicket *) {
    if (!system_name) return TANVORO_RESULT_PARAMETER_MAY_NOT_BE_NULL;
    const ServerZones zones(server_handle);
    if (zones.result() != TANVORO_RESULT_OK) return zones.result();
    const std::optional<bool> daylight_saving = zones.find(system_name);
    if (!daylight_saving) return TANVORO_RESULT_KEY_NOT_FOUND;
    const TanvoroResult result = set_zone(server_handle, system_name);
    if (result == TANVORO_RESULT_OK) store(uses_dst, *daylight_saving);
    return result;
}

TanvoroResult trpc_blocking_SERVER_setTimezoneByJavaName(TanvoroServerHandle *server_handle, const char *java_name,
                                                         uint8_t *uses_dst, TanvoroNBTicket *) {
    Translation zone;
    TanvoroResult result = translate_to_server(server_handle, java_name, false, zone);
    if (result == TANVORO_RESULT_OK) result = set_zone(server_handle, zone.name.c_str());
    if (result == TANVORO_RESULT_OK) store(uses_dst, zone.to.daylight_saving);
    return result;
}

} // namespace tanvoro
