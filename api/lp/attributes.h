// The attributes of a logical printer, and paths into them. A path names an attribute by the keys that lead to it:
// "setting_hotfolder/is_active" is in the nested list of "setting_hotfolder". Every text between two "/" is a key,
// the empty one too.
#pragma once

#include "api/shared/traced_attributes.h"
#include "platform/attribute_list.h"

#include <memory>
#include <optional>
#include <string>

namespace tanvoro {

/// Which attribute counts when a list has a key more than once.
enum class Twin { First, Last };

/// Whether both keys are there and the same.
bool is_called(const Attribute &attribute, std::string_view key) noexcept;

std::optional<Attribute> find_attribute(const TanvoroAttributes *list, std::string_view path, Twin twin);

/// An attribute list of somebody else's with one attribute changed, or added at the end of its level. All others
/// are as they were. It points to the texts and lists that it was made from.
class ChangedList {
public:
    /// Takes the value, the lock and the nested list of the news. Throws std::length_error for a path that leads
    /// deeper than lists can be nested.
    ChangedList(const TanvoroAttributes *list, std::string_view path, const Attribute &news);
    ChangedList(const ChangedList &) = delete;
    ChangedList &operator=(const ChangedList &) = delete;

    TanvoroAttributes *get() noexcept { return list_.get(); }

private:
    void add(const Attribute &attribute);

    std::string key_;
    std::unique_ptr<ChangedList> nested_;
    AttributeList list_;
};

/// Where attributes are put together, an empty list is none.
const TanvoroAttributes *unless_empty(const TanvoroAttributes *list) noexcept;

/// Reads all attributes of a printer. An answer without them is a failure: whoever wrote it back would wipe the
/// printer's settings.
TanvoroResult read_printer(TanvoroSessionHandle *session, const char *name, TracedAttributes &printer);

} // namespace tanvoro
