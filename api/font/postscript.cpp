#include "api/font/postscript.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <utility>

namespace tanvoro {

namespace {

constexpr int segment_mark = 0x80;
enum SegmentType { text_segment = 1, binary_segment = 2, end_of_font = 3 };

bool is_space(char c) noexcept {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

int digit_of(int c) noexcept {
    if (c >= '0' && c <= '9') return c - '0';
    const int letter = c | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

/// The bytes of a file, one after another.
class FileBytes {
public:
    explicit FileBytes(const LocalFile &file, int64_t offset = 0) noexcept : file_(file), offset_(offset) {}

    /// -1 at the end of the file, and where it cannot be read.
    int next() noexcept {
        if (place_ == count_ && !fill()) return -1;
        return static_cast<unsigned char>(block_[place_++]);
    }
    int64_t offset() const noexcept { return offset_ - static_cast<int64_t>(count_ - place_); }
    bool failed() const noexcept { return failed_; }

private:
    bool fill() noexcept {
        const int64_t size = failed_ ? -1 : file_.read_at(block_.data(), block_.size(), offset_);
        failed_ = size < 0;
        if (size <= 0) return false;
        offset_ += size;
        count_ = static_cast<size_t>(size);
        place_ = 0;
        return true;
    }

    const LocalFile &file_;
    int64_t offset_;
    std::array<char, 16384> block_;
    size_t place_ = 0, count_ = 0;
    bool failed_ = false;
};

/// Finds a word whose first letter does not come again in it.
class WordSearch {
public:
    explicit constexpr WordSearch(std::string_view word) noexcept : word_(word) {}
    /// Whether the word ends with this letter.
    bool ends_with(char c) noexcept {
        if (found_ == word_.size()) found_ = 0;
        found_ = c == word_[found_] ? found_ + 1 : c == word_[0];
        return found_ == word_.size();
    }

private:
    std::string_view word_;
    size_t found_ = 0;
};

/// The encrypted part of a Type 1 font. It ends itself, with "closefile" and a blank. Every byte goes into the key
/// of those behind it, so the end is found only when no byte is missing or wrong.
class Encryption {
public:
    /// Whether this byte is the last one.
    bool ends_with(int byte) noexcept {
        const char letter = static_cast<char>(byte ^ (key_ >> 8));
        key_ = static_cast<uint16_t>((static_cast<uint32_t>(byte) + key_) * 52845 + 22719);
        if (ending_ && is_space(letter)) return true;
        ending_ = end_.ends_with(letter);
        return false;
    }

private:
    uint16_t key_ = 55665;
    WordSearch end_{"closefile"};
    bool ending_ = false;
};

// ---- Fonts in segments

/// Follows the segments of a font through its clear text, its encrypted part and what stands behind that, and finds
/// out where a part ends whatever the segments say: many fonts keep the text behind the encrypted part in its
/// segment.
class SegmentedFont {
public:
    explicit SegmentedFont(std::vector<FontPart> &parts) noexcept : parts_(parts) {}

    /// False when the font is damaged.
    bool read(FileBytes &bytes, int64_t size) {
        for (;;) {
            const int mark = bytes.next();
            if (mark < 0) break; // the file lacks only the mark at the end
            const int type = bytes.next();
            if (mark != segment_mark) return false;
            if (type == end_of_font) break;
            if (type != text_segment && type != binary_segment) return false;
            int64_t length = 0;
            for (int shift = 0; shift < 32; shift += 8) {
                const int byte = bytes.next();
                if (byte < 0) return false;
                length |= static_cast<int64_t>(byte) << shift;
            }
            if (length > size - bytes.offset()) return false;
            if (!read_segment(bytes, length, type == binary_segment)) return false;
        }
        return !parts_.empty() && state_ != Encrypted && !announces_encryption();
    }

private:
    enum State { Clear, Encrypted, Behind };

    bool read_segment(FileBytes &bytes, int64_t length, bool binary) {
        const int64_t end = bytes.offset() + length;
        if (binary && state_ == Clear && announces_encryption()) state_ = Encrypted;
        while (bytes.offset() < end) {
            const int64_t begin = bytes.offset();
            const bool text = !binary || state_ == Behind;
            if (text && state_ == Encrypted) return false;
            if (!(text ? read_text(bytes, end) : read_binary(bytes, end))) return false;
            parts_.push_back({begin, bytes.offset(), !text});
        }
        return true;
    }

    /// Text has no control characters, with which it could end the job that it travels in. What stands behind the
    /// encrypted part is ASCII.
    bool read_text(FileBytes &bytes, int64_t end) {
        while (bytes.offset() < end) {
            const int byte = bytes.next();
            const char letter = static_cast<char>(byte);
            if (byte < 0 || byte == 0x7F || (byte < ' ' && !is_space(letter))) return false;
            if (state_ == Behind && byte > 0x7F) return false;
            if (is_space(letter)) {
                in_word_ = false;
                continue;
            }
            if (!in_word_) word_.clear();
            in_word_ = true;
            if (word_.size() <= encryption_follows.size()) word_ += letter;
        }
        return true;
    }

    bool read_binary(FileBytes &bytes, int64_t end) {
        while (bytes.offset() < end) {
            const int byte = bytes.next();
            if (byte < 0) return false;
            if (state_ != Encrypted || !encryption_.ends_with(byte)) continue;
            state_ = Behind;
            break;
        }
        return true;
    }

    bool announces_encryption() const noexcept { return state_ == Clear && word_ == encryption_follows; }

    static constexpr std::string_view encryption_follows = "eexec";

    std::vector<FontPart> &parts_;
    State state_ = Clear;
    std::string word_; // the last one of the text, or its start
    bool in_word_ = false;
    Encryption encryption_;
};

// ---- Fonts in text form

/// The line that begins with the word, or is the rest of one; empty when there is none.
std::string_view line_from(std::string_view text, std::string_view word) noexcept {
    const size_t place = text.find(word);
    if (place == std::string_view::npos) return {};
    text.remove_prefix(place);
    return text.substr(0, text.find_first_of("\r\n"));
}

std::string_view first_word(std::string_view text) noexcept {
    text.remove_prefix(std::ranges::find_if_not(text, is_space) - text.begin());
    return {text.begin(), std::ranges::find_if(text, is_space)};
}

/// The name under which the font defines itself; else the one that its first line gives.
std::string_view name_in(std::string_view text) noexcept {
    const std::string_view entry = line_from(text, "/FontName");
    if (const size_t slash = entry.find('/', 1); slash != std::string_view::npos)
        if (const std::string_view name = first_word(entry.substr(slash + 1)); !name.empty()) return name;
    const std::string_view comment = line_from(text, "PS-AdobeFont");
    const size_t colon = comment.find(':');
    return colon == std::string_view::npos ? std::string_view() : first_word(comment.substr(colon + 1));
}

/// The place behind "currentfile eexec", where the encrypted part begins; npos when there is none.
size_t encryption_in(std::string_view text) noexcept {
    constexpr std::string_view word = "eexec", before = "currentfile";
    for (size_t place = text.find(word); place != std::string_view::npos; place = text.find(word, place + 1)) {
        std::string_view front = text.substr(0, place);
        while (!front.empty() && is_space(front.back())) front.remove_suffix(1);
        const size_t end = place + word.size();
        if (front.ends_with(before) && front.size() < place && end < text.size() && is_space(text[end])) return end;
    }
    return std::string_view::npos;
}

/// Whether the encrypted part, in bytes or hexadecimal digits, has its end.
bool encryption_ends(const LocalFile &file, int64_t begin, bool &failed) {
    FileBytes start(file, begin);
    int byte = start.next();
    while (byte >= 0 && is_space(static_cast<char>(byte))) byte = start.next();
    begin = start.offset() - 1;
    bool digits = true; // as the first four are
    for (int i = 0; i < 4; ++i, byte = start.next()) digits = digits && digit_of(byte) >= 0;

    FileBytes bytes(file, begin);
    Encryption encryption;
    int high = -1;
    while ((byte = bytes.next()) >= 0) {
        if (digits) {
            const int digit = digit_of(byte);
            if (digit < 0 && !is_space(static_cast<char>(byte))) return false;
            if (digit < 0) continue;
            if (high < 0) {
                high = digit;
                continue;
            }
            byte = std::exchange(high, -1) << 4 | digit;
        }
        if (encryption.ends_with(byte)) return true;
    }
    failed = bytes.failed();
    return false;
}

/// A font that is not encrypted names the operator that defines it behind all that belongs to it.
bool defines_something(const LocalFile &file, bool &failed) {
    FileBytes bytes(file);
    WordSearch font("definefont"), resource("defineresource");
    for (int byte; (byte = bytes.next()) >= 0;) {
        const bool found = font.ends_with(static_cast<char>(byte));
        if (resource.ends_with(static_cast<char>(byte)) || found) return true;
    }
    failed = bytes.failed();
    return false;
}

/// The least size of a font file with binary data behind its text: "(Binary) 3000 StartData " and so many bytes, or
/// "(Hex)" and twice as many digits. 0 for any other font.
int64_t size_with_data(std::string_view text) noexcept {
    const size_t end = text.find("StartData"), begin = text.rfind('(', end);
    if (end == std::string_view::npos || begin == std::string_view::npos) return 0;
    const std::string_view form = first_word(text.substr(begin));
    const std::string_view number = first_word(text.substr(begin + form.size()));
    uint32_t bytes = 0;
    std::from_chars(number.begin(), number.end(), bytes);
    const int64_t letters = form == "(Hex)" ? 2 : 1;
    return static_cast<int64_t>(end + sizeof "StartData") + letters * bytes;
}

} // namespace

TanvoroResult read_font(const LocalFile &file, PostScriptFont &font) {
    constexpr size_t most = 1048575; // names and types stand at the start of a font
    std::string head(most, '\0');
    const int64_t size = file.read_at(head.data(), head.size(), 0);
    if (size < 0) return TANVORO_RESULT_SYSTEM_ERROR;
    head.resize(static_cast<size_t>(size));

    bool failed = false, whole = true;
    std::string name;
    if (!head.empty() && static_cast<unsigned char>(head[0]) == segment_mark) {
        font.kind = PostScriptFont::Kind::Segmented;
        FileBytes bytes(file);
        whole = SegmentedFont(font.parts).read(bytes, file.size());
        failed = bytes.failed();
        if (head.size() > 6) name = name_in(std::string_view(head).substr(6, std::strlen(head.c_str() + 6)));
    } else {
        const std::string_view text(head.c_str());
        const std::string_view type = line_from(text, "/FontType");
        const size_t encrypted = encryption_in(text);
        if (encrypted != std::string_view::npos)
            whole = encryption_ends(file, static_cast<int64_t>(encrypted), failed);
        else if (const int64_t least = size_with_data(text))
            whole = file.size() >= least;
        else if (!type.empty())
            whole = defines_something(file, failed);
        if (!type.empty() && first_word(type.substr(9)).starts_with('3')) {
            font.kind = PostScriptFont::Kind::Type3;
            name = name_in(text);
        }
    }
    if (can_name_font(name)) font.name = name;
    if (failed) return TANVORO_RESULT_SYSTEM_ERROR;
    return whole ? TANVORO_RESULT_OK : TANVORO_RESULT_BAD_PARAM;
}

bool can_name_font(std::string_view name) noexcept {
    return !name.empty() && name != "." && name != ".." && name.find_first_of("/\\") == std::string_view::npos;
}

std::string postscript_string(std::string_view text) {
    std::string result = "(";
    for (const char c : text) {
        if (c == '(' || c == ')' || c == '\\') {
            result.append({'\\', c});
        } else if (static_cast<unsigned char>(c) < ' ' || c == 0x7F) { // some would end the job
            const auto octal = [c](int shift) { return static_cast<char>('0' + (c >> shift & 7)); };
            result.append({'\\', octal(6), octal(3), octal(0)});
        } else {
            result += c;
        }
    }
    return result += ')';
}

std::string hexadecimal(std::string_view bytes) {
    constexpr char digits[] = "0123456789ABCDEF";
    constexpr size_t line = 32; // bytes
    std::string text;
    text.reserve(bytes.size() * 2 + bytes.size() / line + 1);
    for (size_t i = 0; i < bytes.size(); ++i) {
        const auto byte = static_cast<unsigned char>(bytes[i]);
        text.append({digits[byte >> 4], digits[byte & 15]});
        if (i % line == line - 1 || i + 1 == bytes.size()) text += '\n';
    }
    return text;
}

} // namespace tanvoro
