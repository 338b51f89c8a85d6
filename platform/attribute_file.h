// The file in which an archive keeps the attributes of its job. Servers write and read it; the library reads those
// in the archives of its workstation.
//
// It is a text of lines: the number of attributes, and for each of them four lines and the attributes nested in it:
//
//     1             locked or not
//     7469746C65    the key, two hexadecimal digits for each byte
//     4D656E75      the value, or (null)
//     0             the number of nested attributes, which follow
//
// Older servers write keys and values as they are. A list comes out of the file in the reverse of its order there.
#pragma once

#include "platform/attribute_list.h"
#include "platform/table.h"

#include <deque>
#include <string>

namespace tanvoro {

enum class AttributeFileForm { Hexadecimal, Plain };

/// The names that the file has in an archive, by its form. An archive with both counts as hexadecimal.
inline constexpr struct {
    AttributeFileForm form;
    const char *name;
} attribute_file_names[] = {{AttributeFileForm::Hexadecimal, "deadf33d.010"},
                            {AttributeFileForm::Plain, "deadf00d.010"}};

/// What stands in such a file, however damaged it is.
class TANVORO_CORE_API AttributeFile {
public:
    /// `absent` takes the place of a value that the file marks as absent.
    AttributeFile(std::string_view content, AttributeFileForm form, const char *absent = nullptr);
    AttributeFile(const AttributeFile &) = delete;
    AttributeFile &operator=(const AttributeFile &) = delete;

    /// The attributes, which live as long as this object; NULL when there are none.
    TanvoroAttributes *list() const noexcept { return list_; }
    /// Whether everything that the file announces is there and can be read.
    bool whole() const noexcept { return whole_; }

private:
    struct Record;

    TanvoroAttributes *read_level(int32_t count, int depth);
    Record read_record(int depth);
    std::string_view next_line() noexcept;
    int32_t next_number() noexcept;
    const char *text_of(std::string_view line);
    std::string decoded(std::string_view line);

    std::string_view left_;
    const AttributeFileForm form_;
    const char *const absent_;
    bool whole_ = true;
    std::deque<std::string> texts_;
    std::deque<AttributeList> lists_;
    TanvoroAttributes *list_ = nullptr;
};

/// The content of such a file, in hexadecimal form.
TANVORO_CORE_API std::string attribute_file_of(const TanvoroAttributes *list);

} // namespace tanvoro
