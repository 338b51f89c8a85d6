// The bytes of the wire and of packed records: numbers as they lie in memory, low byte first. A text is its length
// and its bytes; an array its length and its elements; `absent` in place of a length stands for NULL. A record is a
// byte 1 and its fields, and NULL a byte 0; the next record of a chain stands behind the fields of the one before.
// For each output a request has a byte that says whether the caller wants it.
#pragma once

#include "platform/records.h"

#include <bit>
#include <new>
#include <stdexcept>

namespace tanvoro {

static_assert(std::endian::native == std::endian::little, "numbers are copied to the wire as they lie in memory");

inline constexpr uint32_t absent = 0xFFFFFFFF;

/// Handles and pointers mean something only to the process that they belong to; a session travels as its number.
constexpr bool travels(const Field &field) noexcept {
    return field.type < Type::Server;
}

constexpr bool is_output(const Field &parameter) noexcept {
    return parameter.direction != Direction::In && travels(parameter);
}

/// Whether an output goes into memory that the caller provides: a text buffer or an array.
constexpr bool fills_buffer(const Field &parameter) noexcept {
    return parameter.direction == Direction::Out && !parameter.indirect &&
           (parameter.form != Form::Value || parameter.type == Type::Text);
}

class Encoder {
public:
    explicit Encoder(Buffer &bytes, LeftOut *left_out = nullptr) noexcept : bytes_(bytes), left_out_(left_out) {}

    /// 0 while everything could be packed.
    int32_t failure() const noexcept { return failure_; }
    void fail(int32_t code) noexcept {
        if (failure_ == 0) failure_ = code;
    }

    template <class T>
    void number(T value) {
        bytes_.put(value);
    }

    void value(const Field &field, const void *place, int32_t count) {
        if (field.form != Form::Value)
            array(field, load<const uint8_t *>(place), count);
        else if (field.type == Type::Text)
            text(load<const char *>(place));
        else if (field.type == Type::Record)
            record(*field.record, load<const void *>(place));
        else if (travels(field))
            bytes_.append(place, size_of(field.type));
    }

    void record(const Record &record, const void *value) {
        ++depth_;
        for (const void *place = &value; place && failure_ == 0;) { // one round for each record of a chain
            const void *link = load<const void *>(place);
            number<uint8_t>(link != nullptr);
            if (link && depth_ > record_depth_max) fail(codec_undecodable);
            place = link ? fields(record, link) : nullptr;
        }
        --depth_;
    }

private:
    void text(const char *text) {
        if (!text) return number(absent);
        const size_t length = std::strlen(text);
        if (length >= absent) throw std::length_error("a text is too long to be sent");
        uint8_t *place = bytes_.extend(sizeof absent + length);
        store(place, static_cast<uint32_t>(length));
        std::memcpy(place + sizeof absent, text, length);
    }

    void array(const Field &field, const uint8_t *elements, int32_t count) {
        if (count < 0) return fail(codec_bad_count);
        if (!elements) return number(absent);
        number(static_cast<uint32_t>(count));
        const size_t size = element_size(field);
        if (flat(field)) {
            if (!left_out_ || count * size < large) return bytes_.append(elements, count * size);
            *std::exchange(left_out_, nullptr) = {bytes_.size(), {elements, count * size}};
            return;
        }
        for (int32_t i = 0; i < count; ++i) {
            const uint8_t *place = elements + i * size;
            if (field.form == Form::Row)
                fields(*field.record, place);
            else if (field.type == Type::Text)
                text(load<const char *>(place));
            else
                record(*field.record, load<const void *>(place));
        }
    }

    /// Gives the place of the next record of a chain, NULL for a record that is in none.
    const void *fields(const Record &record, const void *value) {
        const void *next = nullptr;
        for (size_t i = record.fields.size(); i-- > 0;) {
            const Field &field = record.fields[i];
            const void *place = field_place(field, value);
            if (links(record, field))
                next = place;
            else
                this->value(field, place, count_in(record, field, value));
        }
        return next;
    }

    static constexpr size_t large = 32 * 1024; // a smaller array is copied sooner than sent by itself

    Buffer &bytes_;
    LeftOut *left_out_;
    int depth_ = 0;
    int32_t failure_ = 0;
};

constexpr size_t least_bytes(const Field &field) noexcept;

/// The fewest bytes in which an element of an array can arrive.
constexpr size_t least_element_bytes(const Field &array) noexcept {
    if (array.type == Type::Text) return sizeof absent;
    if (array.form != Form::Row) return array.type == Type::Record ? 1 : size_of(array.type);
    size_t sum = 0;
    for (const Field &field : array.record->fields) sum += least_bytes(field);
    return sum;
}

constexpr size_t least_bytes(const Field &field) noexcept {
    if (!travels(field)) return 0;
    return field.form == Form::Value ? least_element_bytes(field) : sizeof absent;
}

/// Reads values into places that hold zeros. Every function is false when the bytes do not fit or there is no
/// memory; what stands in the places then can be released like whole values.
class Decoder {
public:
    /// `landed` are the last bytes when they lie elsewhere.
    explicit Decoder(std::span<const uint8_t> bytes, std::span<const uint8_t> landed = {}) noexcept
        : next_(bytes.data()), end_(next_ + bytes.size()), landed_(landed) {}

    bool at_end() const noexcept { return next_ == end_ && landed_.empty(); }

    template <class T>
    bool number(T &value) noexcept {
        return bytes(&value, sizeof value);
    }

    /// Goes past an array of numbers or bytes and gives the place where they are, NULL when the array is absent.
    bool skip(const Field &array, int32_t count, void *&elements) noexcept {
        uint32_t length;
        if (!this->length(array, count, length)) return false;
        if (length == absent) return true;
        elements = const_cast<uint8_t *>(take(length * element_size(array)));
        return true;
    }

    /// After a failure: throws std::bad_alloc when it was not the fault of the bytes.
    void require_memory() const {
        if (out_of_memory_) throw std::bad_alloc();
    }

    bool value(const Field &field, void *place, int32_t count) noexcept {
        if (field.form != Form::Value) return array(field, place, count);
        if (field.type == Type::Text) return text(place);
        if (field.type == Type::Record) return record(*field.record, place);
        return !travels(field) || bytes(place, size_of(field.type));
    }

    bool record(const Record &record, void *place) noexcept {
        ++depth_;
        bool good = true;
        while (good && place) good = link(record, place);
        --depth_;
        return good;
    }

private:
    size_t left() const noexcept { return static_cast<size_t>(end_ - next_) + landed_.size(); }

    /// The next bytes where they are, or NULL when there are not as many.
    const uint8_t *take(size_t size) noexcept {
        if (static_cast<size_t>(end_ - next_) < size) {
            const bool whole = next_ == end_ && size == landed_.size(); // nothing else was let land there
            return whole ? std::exchange(landed_, {}).data() : nullptr;
        }
        const uint8_t *start = next_;
        next_ += size;
        return start;
    }

    /// The length of an array, which must be that of its count, or `absent`. Nothing is allocated for an array
    /// before this has compared it with the bytes that are left.
    bool length(const Field &array, int32_t count, uint32_t &length) noexcept {
        if (!number(length) || count < 0) return false;
        return length == absent ||
               (length == static_cast<uint32_t>(count) && length <= left() / least_element_bytes(array));
    }

    bool bytes(void *to, size_t size) noexcept {
        const uint8_t *from = take(size);
        if (from) std::memcpy(to, from, size);
        return from;
    }

    void *made(void *block) noexcept {
        if (!block) out_of_memory_ = true;
        return block;
    }

    bool text(void *place) noexcept {
        uint32_t length;
        if (!number(length)) return false;
        if (length == absent) return true;
        const uint8_t *from = take(length);
        if (!from) return false;
        char *text = static_cast<char *>(made(tanvoro_core_malloc(size_t{length} + 1)));
        if (!text) return false;
        std::memcpy(text, from, length);
        text[length] = '\0';
        store(place, text);
        return true;
    }

    bool array(const Field &field, void *place, int32_t count) noexcept {
        uint32_t length;
        if (!this->length(field, count, length)) return false;
        if (length == absent || length == 0) return true;
        const size_t size = element_size(field);
        void *elements = made(flat(field) ? tanvoro_core_malloc(length * size) : empty_block(length * size));
        if (!elements) return false;
        store(place, elements);
        if (flat(field)) return bytes(elements, length * size);
        uint8_t *element = static_cast<uint8_t *>(elements);
        for (uint32_t i = 0; i < length; ++i, element += size) {
            const bool good = field.form == Form::Row    ? row_element(*field.record, element)
                              : field.type == Type::Text ? text(element)
                                                         : record(*field.record, element);
            if (!good) return false;
        }
        return true;
    }

    bool row_element(const Record &record, void *value) noexcept {
        void *next = nullptr;
        return fields(record, value, next) && !next;
    }

    /// Reads one record of a chain, if there is one, and goes on to the place of the next.
    bool link(const Record &record, void *&place) noexcept {
        void *here = std::exchange(place, nullptr);
        uint8_t present;
        if (!number(present) || present > 1 || (present == 1 && depth_ > record_depth_max)) return false;
        if (present == 0) return true;
        void *value = made(empty_block(record.size));
        if (!value) return false;
        store(here, value);
        return fields(record, value, place);
    }

    bool fields(const Record &record, void *value, void *&next) noexcept {
        for (size_t i = record.fields.size(); i-- > 0;) {
            const Field &field = record.fields[i];
            void *place = field_place(field, value);
            if (links(record, field))
                next = place;
            else if (!this->value(field, place, count_in(record, field, value)))
                return false;
        }
        return true;
    }

    const uint8_t *next_;
    const uint8_t *end_;
    std::span<const uint8_t> landed_;
    int depth_ = 0;
    bool out_of_memory_ = false;
};

} // namespace tanvoro
