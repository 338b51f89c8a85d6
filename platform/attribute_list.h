// Attribute lists, for both ends of the wire: one in the making, and the entries of one that somebody else has
// made.
#pragma once

#include <tanvoro/common.h>

#include <algorithm>
#include <ranges>
#include <string_view>
#include <vector>

namespace tanvoro {

/// An entry of an attribute list. A list may lack any of its arrays.
struct Attribute {
    std::string_view key;            // empty when the entry has none
    const char *value;               // may be NULL
    uint8_t locked;                  // 0 when it is not
    const TanvoroAttributes *nested; // may be NULL
};

/// The entries of a list; none for NULL.
inline auto entries(const TanvoroAttributes *list) noexcept {
    const int32_t count = list && list->keys ? std::max(list->num_attributes, 0) : 0;
    return std::views::iota(0, count) | std::views::transform([list](int32_t i) {
               return Attribute{list->keys[i] ? list->keys[i] : std::string_view(),
                                list->values ? list->values[i] : nullptr,
                                list->locked ? list->locked[i] : uint8_t(0),
                                list->subattributes ? list->subattributes[i] : nullptr};
           });
}

inline bool has_key(const TanvoroAttributes *list, std::string_view key) noexcept {
    return std::ranges::any_of(entries(list), [&](const Attribute &entry) { return entry.key == key; });
}

/// The first value that the list has for a key; NULL when there is none.
inline const char *find_value(const TanvoroAttributes *list, std::string_view key) noexcept {
    for (const Attribute &entry : entries(list))
        if (entry.key == key && entry.value) return entry.value;
    return nullptr;
}

/// A list that points to texts and nested lists of others.
class AttributeList {
public:
    AttributeList &add(const char *key, const char *value, uint8_t locked = false,
                       const TanvoroAttributes *nested = nullptr) {
        keys_.push_back(const_cast<char *>(key));
        values_.push_back(const_cast<char *>(value));
        locked_.push_back(locked);
        nested_.push_back(const_cast<TanvoroAttributes *>(nested));
        return *this;
    }

    /// The list as it stands, until the next entry is added.
    TanvoroAttributes *get() noexcept {
        record_ = {keys_.data(), values_.data(), locked_.data(), nested_.data(),
                   static_cast<int32_t>(keys_.size())};
        return &record_;
    }

private:
    std::vector<char *> keys_;
    std::vector<char *> values_;
    std::vector<uint8_t> locked_;
    std::vector<TanvoroAttributes *> nested_;
    TanvoroAttributes record_{};
};

} // namespace tanvoro
