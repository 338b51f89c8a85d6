// Attribute lists, for both ends of the wire: one in the making, and the entries of one that somebody else has
// made.
#pragma once

#include <tanvoro/common.h>

#include <algorithm>
#include <cstddef>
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

/// The entries of a list, none for NULL, as a range.
class AttributeEntries {
public:
    class Iterator {
    public:
        using value_type = Attribute;
        using difference_type = std::ptrdiff_t;

        Iterator() = default;
        Iterator(const TanvoroAttributes *list, int32_t place) noexcept : list_(list), place_(place) {}
        Attribute operator*() const noexcept {
            return {list_->keys[place_] ? list_->keys[place_] : std::string_view(),
                    list_->values ? list_->values[place_] : nullptr,
                    list_->locked ? list_->locked[place_] : uint8_t(0),
                    list_->subattributes ? list_->subattributes[place_] : nullptr};
        }
        Iterator &operator++() noexcept {
            ++place_;
            return *this;
        }
        Iterator operator++(int) noexcept { return {list_, place_++}; }
        bool operator==(const Iterator &) const = default;

    private:
        const TanvoroAttributes *list_ = nullptr;
        int32_t place_ = 0;
    };

    explicit AttributeEntries(const TanvoroAttributes *list) noexcept
        : list_(list), count_(list && list->keys ? std::max(list->num_attributes, 0) : 0) {}
    Iterator begin() const noexcept { return {list_, 0}; }
    Iterator end() const noexcept { return {list_, count_}; }
    bool empty() const noexcept { return count_ == 0; }

private:
    const TanvoroAttributes *list_;
    int32_t count_;
};

inline AttributeEntries entries(const TanvoroAttributes *list) noexcept {
    return AttributeEntries(list);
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
