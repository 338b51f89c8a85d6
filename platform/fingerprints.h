// Which version of each procedure a server has.
#pragma once

#include "platform/table.h"

#include <string_view>
#include <vector>

namespace tanvoro {

/// A server's table, kept as hashes: a connection has one, and there may be many connections.
class FingerprintTable {
public:
    FingerprintTable() = default;
    /// Reads lines of "PROCEDURE FIRST SECOND"; others are skipped.
    explicit FingerprintTable(std::string_view text);

    /// 1: the same version; 0: another one; -2: the table does not know the procedure.
    int32_t compare(const Procedure &procedure) const noexcept;

private:
    struct Entry {
        size_t name;
        size_t fingerprints;
        auto operator<=>(const Entry &) const = default;
    };
    std::vector<Entry> entries_; // by name
};

} // namespace tanvoro
