// The server's feature list, which tells what a server can do beyond the calls that it has.
#pragma once

#include "api/shared/memory.h"
#include <tanvoro/feat.h>

#include <string_view>

namespace tanvoro {

class FeatureList {
public:
    /// Asks the server.
    TanvoroResult read(TanvoroServerHandle *server) {
        return FEAT_getFeatureList(server, &names_.texts, &values_.texts, &count_, nullptr);
    }

    bool has(std::string_view name) const noexcept { return find(name) >= 0; }
    /// The value of the first feature of this name; an empty text when there is none.
    std::string_view operator[](std::string_view name) const noexcept {
        const int32_t place = find(name);
        const char *value = place >= 0 ? values_[place] : nullptr;
        return value ? value : std::string_view();
    }

    /// Calls `use` with each value of the features of this name.
    void each(std::string_view name, auto use) const {
        for (int32_t i = 0; i < count_; i++)
            if (names_[i] && name == names_[i] && values_[i]) use(values_[i]);
    }

private:
    int32_t find(std::string_view name) const noexcept {
        for (int32_t i = 0; i < count_; i++)
            if (names_[i] && name == names_[i]) return i;
        return -1;
    }

    int32_t count_ = 0;
    TextList names_{count_};
    TextList values_{count_};
};

} // namespace tanvoro
