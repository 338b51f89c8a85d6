// Values for every field of the interface, made from a running number so that two that change places are noticed.
#pragma once

#include "platform/records.h"
#include <tanvoro/common.h>

#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace tanvoro {

class SampleValues {
public:
    using Allocate = std::function<void *(size_t)>;

    /// `allocate` gives the blocks of texts, arrays and records. Every array has `length` elements.
    SampleValues(uint32_t seed, int32_t length, Allocate allocate)
        : number_(seed), length_(length), allocate_(std::move(allocate)) {}

    /// Writes a value into a place that holds zeros.
    void fill(const Field &field, void *place, int depth = 0) {
        if (field.form != Form::Value) return fill_array(field, place, depth);
        ++number_;
        switch (field.type) {
        case Type::Text: return store(place, text());
        case Type::Record: return store(place, depth < 2 ? record(*field.record, depth + 1) : nullptr);
        case Type::Server:
        case Type::Ticket:
        case Type::Opaque:
        case Type::Callback: return;
        default: std::memcpy(place, &number_, size_of(field.type));
        }
    }

    void fill_fields(const Record &record, void *value, int depth) {
        for (const Field &field : record.fields) fill(field, field_place(field, value), depth);
        for (const Field &field : record.fields)
            if (field.count >= 0) store(field_place(record.fields[field.count], value), length_);
    }

    void *record(const Record &record, int depth = 0) {
        void *value = block(record.size);
        fill_fields(record, value, depth);
        return value;
    }

    char *text() {
        const std::string text = "text " + std::to_string(++number_);
        return static_cast<char *>(std::memcpy(block(text.size() + 1), text.c_str(), text.size()));
    }

private:
    void *block(size_t size) { return std::memset(allocate_(size), 0, size); }

    void fill_array(const Field &field, void *place, int depth) {
        if (length_ == 0 && depth > 0) return; // a record owns no array without elements
        const size_t size = element_size(field);
        char *elements = static_cast<char *>(block(size * length_ + 1));
        Field element = field;
        element.form = Form::Value;
        for (int32_t i = 0; i < length_; ++i)
            if (field.form == Form::Row)
                fill_fields(*field.record, elements + i * size, depth + 1);
            else
                fill(element, elements + i * size, depth);
        store(place, elements);
    }

    uint32_t number_;
    int32_t length_;
    Allocate allocate_;
};

/// A call of a procedure with all of its inputs, and the room for its outputs.
class SampleCall {
public:
    SampleCall(const Procedure &procedure, uint32_t seed, int32_t length)
        : procedure_(procedure), slots_(procedure.parameters.size()), places_(slots_.size()),
          values_(seed, length,
                  [this](size_t size) { return blocks_.emplace_back(std::make_unique<char[]>(size)).get(); }) {
        const Fields parameters = procedure.parameters;
        session_.session_id = static_cast<int32_t>(seed);
        for (size_t i = 0; i < slots_.size(); ++i) {
            const Field &parameter = parameters[i];
            if (parameter.type == Type::Session)
                slots_[i] = slot(&session_);
            else if (parameter.direction != Direction::In)
                slots_[i] = slot(&places_[i]); // what it points to is only read when it is an input too
            else
                values_.fill(parameter, &slots_[i]);
        }
        for (const Field &array : parameters)
            if (array.count >= 0)
                *static_cast<int32_t *>(place(parameters[array.count], slots_[array.count])) = length;
    }

    const Slot *slots() const noexcept { return slots_.data(); }

    Buffer request() const {
        Buffer request;
        if (trpc_client_trpc_sprintf(request, procedure_.parameters, slots()) != 0) std::abort();
        return request;
    }

    /// The call as the server gets it, which is also what the memory of a caller looks like.
    ArgumentBlock received() const {
        ArgumentBlock block;
        if (trpc_client_trpc_sscanf_with_alloc_tail(request().bytes(), procedure_.parameters, block) != 0)
            std::abort();
        return block;
    }

private:
    const Procedure &procedure_;
    std::vector<std::unique_ptr<char[]>> blocks_;
    std::vector<Slot> slots_;
    std::vector<Slot> places_;
    TanvoroSessionHandle session_{};
    SampleValues values_;
};

/// Gives every output of a call a value, as a procedure would.
inline void fill_outputs(const Procedure &procedure, Slot *slots, uint32_t seed, int32_t length) {
    SampleValues values(seed, length, tanvoro_core_malloc);
    const Fields parameters = procedure.parameters;
    for (size_t i = 0; i < parameters.size(); ++i) {
        const Field &parameter = parameters[i];
        void *to = slots[i].pointer;
        if (parameter.direction == Direction::In || !to || parameter.type >= Type::Server) continue;
        if (parameter.type == Type::Session)
            static_cast<TanvoroSessionHandle *>(to)->session_id = static_cast<int32_t>(seed);
        else if (parameter.indirect)
            values.fill(parameter, to);
        else if (parameter.form == Form::Value && parameter.type == Type::Record)
            values.fill_fields(*parameter.record, to, 1);
        else if (parameter.type != Type::Text)
            std::memset(to, 'x', length * element_size(parameter));
        else if (parameter.form == Form::Value)
            std::strcpy(static_cast<char *>(to), "a text");
        else
            for (int32_t k = 0; k < length; ++k) std::strcpy(static_cast<char **>(to)[k], "an entry");
    }
    for (const Field &array : parameters)
        if (array.count >= 0 && parameters[array.count].direction != Direction::In)
            *static_cast<int32_t *>(slots[array.count].pointer) = length;
}

} // namespace tanvoro
