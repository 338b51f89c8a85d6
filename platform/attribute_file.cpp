#include "platform/attribute_file.h"

#include <charconv>
#include <cstdio>
#include <map>

namespace tanvoro {

namespace {

constexpr int depth_max = 256; // as for records on the wire
constexpr std::string_view absent_mark = "(null)";
constexpr std::string_view blanks = " \t";

int digit(char character) noexcept {
    const int letter = character | 0x20;
    if (character >= '0' && character <= '9') return character - '0';
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

void append_line(std::string &file, std::string_view line) {
    file.append(line).push_back('\n');
}

void append_encoded(std::string &file, std::string_view text) {
    constexpr char digits[] = "0123456789ABCDEF";
    for (const char byte : text) {
        const auto number = static_cast<unsigned char>(byte);
        file += digits[number >> 4];
        file += digits[number & 15];
    }
    file += '\n';
}

void append_level(std::string &file, const TanvoroAttributes *list) {
    const AttributeEntries all = entries(list);
    std::vector<Attribute> level(all.begin(), all.end());
    std::ranges::reverse(level);
    append_line(file, std::to_string(level.size()));
    for (const Attribute &entry : level) {
        append_line(file, entry.locked ? "1" : "0");
        append_encoded(file, entry.key);
        if (entry.value)
            append_encoded(file, entry.value);
        else
            append_line(file, absent_mark);
        append_level(file, entry.nested);
    }
}

} // namespace

struct AttributeFile::Record {
    const char *key;
    const char *value;
    uint8_t locked;
    TanvoroAttributes *nested;
};

AttributeFile::AttributeFile(std::string_view content, AttributeFileForm form, const char *absent)
    : left_(content), form_(form), absent_(absent), list_(read_level(next_number(), 1)) {}

/// Reads the records of one level, as many as there are. Of those with the same key, the first in the file counts.
TanvoroAttributes *AttributeFile::read_level(int32_t count, int depth) {
    if (count > 0 && depth > depth_max) left_ = {}; // nobody knows what follows
    std::vector<Record> records;
    while (count-- > 0) {
        if (left_.empty()) {
            whole_ = false;
            break;
        }
        records.push_back(read_record(depth));
    }
    if (records.empty()) return nullptr;

    std::vector<Record> different;
    std::map<std::string_view, size_t> places;
    for (auto next = records.rbegin(); next != records.rend(); ++next) {
        const Record &record = *next;
        const auto [place, added] = places.try_emplace(record.key, different.size());
        if (added)
            different.push_back(record);
        else
            different[place->second] = record;
    }
    AttributeList &list = lists_.emplace_back();
    for (const auto &[key, value, locked, nested] : different) list.add(key, value, locked, nested);
    return list.get();
}

AttributeFile::Record AttributeFile::read_record(int depth) {
    Record record{};
    record.locked = static_cast<uint8_t>(next_number());
    record.key = text_of(next_line());
    const std::string_view value = next_line();
    const bool absent = form_ == AttributeFileForm::Hexadecimal && value == absent_mark;
    record.value = absent ? absent_ : text_of(value);
    record.nested = read_level(next_number(), depth + 1);
    return record;
}

/// A line without its end, which is an LF with or without a CR.
std::string_view AttributeFile::next_line() noexcept {
    if (left_.empty()) whole_ = false;
    const size_t end = std::min(left_.find('\n'), left_.size());
    const std::string_view line = left_.substr(0, end);
    left_.remove_prefix(std::min(end + 1, left_.size()));
    return line.substr(0, line.find('\r'));
}

/// 0 when there is none.
int32_t AttributeFile::next_number() noexcept {
    std::string_view line = next_line();
    line.remove_prefix(std::min(line.find_first_not_of(blanks), line.size()));
    int32_t number = 0;
    if (std::from_chars(line.data(), line.data() + line.size(), number).ec != std::errc()) whole_ = false;
    return number;
}

const char *AttributeFile::text_of(std::string_view line) {
    return texts_.emplace_back(form_ == AttributeFileForm::Plain ? std::string(line) : decoded(line)).c_str();
}

/// The bytes up to the first pair that is none.
std::string AttributeFile::decoded(std::string_view line) {
    std::string text;
    for (; !line.empty(); line.remove_prefix(std::min<size_t>(2, line.size()))) {
        const std::string pair(line.substr(0, 2));
        const int high = digit(pair[0]), low = pair.size() > 1 ? digit(pair[1]) : -1;
        if (low < 0) whole_ = false;
        if (high < 0) {
            std::printf("unhexify_string: invalid hex substring [%s]\n", pair.c_str());
            break;
        }
        text += static_cast<char>(low < 0 ? high : high << 4 | low);
    }
    return text;
}

std::string attribute_file_of(const TanvoroAttributes *list) {
    std::string file;
    append_level(file, list);
    return file;
}

} // namespace tanvoro
