#include "api/lp/attributes.h"

#include "bodies/lp.h"

#include <stdexcept>

namespace tanvoro {

bool is_called(const Attribute &attribute, std::string_view key) noexcept {
    return attribute.key.data() && key.data() && attribute.key == key;
}

std::optional<Attribute> find_attribute(const TanvoroAttributes *list, std::string_view path, Twin twin) {
    for (;;) {
        const size_t end = path.find('/');
        std::optional<Attribute> found;
        for (const Attribute &attribute : entries(list))
            if (is_called(attribute, path.substr(0, end)) && (!found || twin == Twin::Last)) found = attribute;
        if (!found || end == path.npos) return found;
        list = found->nested;
        path.remove_prefix(end + 1);
    }
}

ChangedList::ChangedList(const TanvoroAttributes *list, std::string_view path, const Attribute &news) {
    if (std::ranges::count(path, '/') >= record_depth_max) throw std::length_error("a path leads too deep");
    const size_t end = path.find('/');
    key_ = path.substr(0, end);
    const auto add_changed = [&](const Attribute &attribute) {
        if (end == path.npos) return add({attribute.key, news.value, news.locked, news.nested});
        nested_ = std::make_unique<ChangedList>(attribute.nested, path.substr(end + 1), news);
        add({attribute.key, attribute.value, attribute.locked, nested_->get()});
    };
    bool changed = false;
    for (const Attribute &attribute : entries(list)) {
        const bool meant = !changed && is_called(attribute, key_);
        meant ? add_changed(attribute) : add(attribute);
        changed = changed || meant;
    }
    if (!changed) add_changed({key_, nullptr, false, nullptr});
}

void ChangedList::add(const Attribute &attribute) {
    list_.add(attribute.key.data(), attribute.value, attribute.locked, attribute.nested);
}

const TanvoroAttributes *unless_empty(const TanvoroAttributes *list) noexcept {
    return std::ranges::empty(entries(list)) ? nullptr : list;
}

TanvoroResult read_printer(TanvoroSessionHandle *session, const char *name, TracedAttributes &printer) {
    TanvoroAttributes *attributes = nullptr;
    const TanvoroResult result = trpc_blocking_LP_getAttributes(session, name, &attributes, nullptr);
    printer.reset(attributes);
    if (result != TANVORO_RESULT_OK) return result;
    const bool told = attributes && (attributes->keys || attributes->num_attributes <= 0);
    return told ? TANVORO_RESULT_OK : TANVORO_RESULT_PROTOCOL_ERROR;
}

} // namespace tanvoro
