/*
 * Translates between the raw slots of a call and C++ values, guided by the Field table of its
 * Procedure. Arguments reads inputs, while Call collects outputs in slots of its own, so that the
 * inputs stay readable as they came. The constructor has to prepare those slots before a setter
 * can fill them. Array setters also write the count parameter that belongs to the array. Access
 * that does not fit the declared type throws std::invalid_argument.
 */
#include "print_server/call.h"

#include "platform/records.h"

#include <stdexcept>

namespace tanvoro {

namespace {

[[noreturn]] void misused(const Field &parameter, const char *expected) {
    throw std::invalid_argument(std::string("'") + parameter.name + "' is not " + expected);
}

bool is_number(const Field &field) noexcept {
    // This relies on the order of Type: number types must stand before Text. Float32 counts as one
    // here, so callers that want whole numbers exclude it themselves.
    return field.form == Form::Value && field.type < Type::Text;
}

} // namespace

size_t Parameter::find(const Procedure *procedure) const {
    if (!procedure) throw std::invalid_argument("a call without declared parameters");
    const Fields parameters = procedure->parameters;
    // The sign is tested before the cast, which would turn -1 into a huge position. A position out
    // of range skips the loop and ends in the throw.
    if (!name_ && position_ >= 0 && static_cast<size_t>(position_) < parameters.size()) return position_;
    for (size_t i = 0; name_ && i < parameters.size(); ++i)
        if (std::string_view(parameters[i].name) == name_) return i;
    throw std::invalid_argument(std::string(procedure->name) + " has no parameter '" +
                                (name_ ? name_ : std::to_string(position_)) + "'");
}

// ---- Inputs

const void *Arguments::value(Parameter parameter, const Field *&field) const {
    const size_t index = parameter.find(procedure_);
    field = &procedure_->parameters[index];
    return place(*field, inputs_[index]);
}

bool Arguments::has(Parameter parameter) const {
    const size_t index = parameter.find(procedure_);
    const Field &field = procedure_->parameters[index];
    if (field.direction != Direction::In) return inputs_[index].pointer; // room for it, which is still empty
    const void *value = place(field, inputs_[index]);
    // A number is there even when it is 0; other values count as missing when their pointer is
    // null.
    return value && (is_number(field) || load<void *>(value));
}

int64_t Arguments::number(Parameter parameter) const {
    const Field *field;
    const void *place = value(parameter, field);
    if (field->type == Type::Session && place) {
        const auto *session = load<const TanvoroSessionHandle *>(place);
        // A null handle gives 0 as the session.
        return session ? session->session_id : 0;
    }
    if (!is_number(*field) || field->type == Type::Float32) misused(*field, "a whole number");
    if (!place) return 0;
    // The width and sign must match the declared type: a byte with all bits set is -1 as Int8 and
    // 255 as UInt8. The default reads 32 bits, so a number type of another width needs its own
    // case.
    switch (field->type) {
    case Type::Char:
    case Type::Int8: return load<int8_t>(place);
    case Type::UInt8:
    case Type::Boolean: return load<uint8_t>(place);
    case Type::UInt32: return load<uint32_t>(place);
    case Type::Int64:
    case Type::UInt64: return load<int64_t>(place);
    default: return load<int32_t>(place);
    }
}

float Arguments::real(Parameter parameter) const {
    const Field *field;
    const void *place = value(parameter, field);
    if (field->type != Type::Float32 || field->form != Form::Value) misused(*field, "a real number");
    return place ? load<float>(place) : 0;
}

std::string Arguments::text(Parameter parameter) const {
    const Field *field;
    const void *place = value(parameter, field);
    // Arrays of single bytes are taken whole by their count, so zero bytes in them do not end the
    // text.
    if (field->form == Form::Array && size_of(field->type) == 1) {
        const Elements bytes = array(parameter, 1);
        return {static_cast<const char *>(bytes.first), bytes.count};
    }
    if (field->form != Form::Value || field->type != Type::Text) misused(*field, "a text");
    const char *text = place ? load<const char *>(place) : nullptr;
    return text ? text : "";
}

std::vector<std::string> Arguments::texts(Parameter parameter) const {
    const Field *field;
    value(parameter, field);
    // The element size alone would not do, since other arrays can have elements as large as a
    // pointer.
    if (field->type != Type::Text) misused(*field, "an array of texts");
    const Elements texts = array(parameter, sizeof(char *));
    std::vector<std::string> result;
    for (size_t i = 0; i < texts.count; ++i) {
        const char *text = static_cast<const char *const *>(texts.first)[i];
        // A null text becomes an empty one and is not skipped, so positions still match those of
        // parallel arrays.
        result.emplace_back(text ? text : "");
    }
    return result;
}

Arguments::Elements Arguments::array(Parameter parameter, size_t element_size) const {
    const Field *field;
    const void *place = value(parameter, field);
    if (field->form == Form::Value || tanvoro::element_size(*field) != element_size)
        misused(*field, "an array with such elements");
    const void *first = place ? load<const void *>(place) : nullptr;
    // A null array has no elements, whatever its count says.
    return {first, first ? static_cast<size_t>(count_of(*field, procedure_->parameters, inputs_)) : 0};
}

const void *Arguments::pointer(Parameter parameter, const Record &record) const {
    const Field *field;
    const void *place = value(parameter, field);
    // Records are compared by address, so a second description with the same content would not
    // fit.
    if (field->form != Form::Value || field->record != &record) misused(*field, record.name);
    return place ? load<const void *>(place) : nullptr;
}

// ---- Outputs

Call::Call(const Procedure *procedure, const Slot *inputs, std::span<const uint8_t> body, int32_t con_handle)
    : Arguments(procedure, inputs), body_(body), con_handle_(con_handle) {
    if (!procedure) return;
    const Fields parameters = procedure->parameters;
    outputs_.assign(inputs, inputs + parameters.size());
    // Addresses of these elements are handed out below, so values_ must not be resized afterwards.
    values_.resize(parameters.size());
    counted_.resize(parameters.size());
    for (size_t i = 0; i < parameters.size(); ++i) {
        const Field &parameter = parameters[i];
        // Parameters skipped here keep the slot copied from the inputs, which for an unwanted
        // output is null.
        if (parameter.direction == Direction::In || !inputs[i].pointer || parameter.type > Type::Session) continue;
        if (parameter.type == Type::Session)
            outputs_[i].pointer = &session_;
        else
            outputs_[i].pointer = parameter.indirect ? &values_[i] : nullptr;
        // An InOut value that the handler does not set goes back as it came.
        if (parameter.direction == Direction::InOut) values_[i] = *static_cast<const Slot *>(inputs[i].pointer);
    }
    // The counts of arrays that are still empty.
    for (const Field &array : parameters)
        if (array.count >= 0 && array.direction != Direction::In) values_[array.count] = {};
}

Slot *Call::output(Parameter parameter, const Field *&field) {
    const size_t index = parameter.find(procedure_);
    field = &procedure_->parameters[index];
    if (field->direction == Direction::In) misused(*field, "an output");
    // field is already set, so setters still check the type of an output that the client does not
    // want.
    if (!inputs_[index].pointer) return nullptr; // not wanted
    return field->indirect ? &values_[index] : &outputs_[index];
}

void Call::set_number(Parameter parameter, int64_t value) {
    const Field *field;
    Slot *place = output(parameter, field);
    if (field->type == Type::Session) {
        session_.session_id = static_cast<int32_t>(value);
        return;
    }
    if (!is_number(*field) || field->type == Type::Float32) misused(*field, "a whole number");
    // set_count writes these counts, and a number set by hand could contradict the length of the
    // array.
    for (const Field &array : procedure_->parameters)
        if (array.count == field - procedure_->parameters.data() && array.direction != Direction::In)
            misused(*field, "set by itself: it follows from its arrays");
    if (place) place->i64 = value;
}

void Call::set(Parameter parameter, float value) {
    const Field *field;
    Slot *place = output(parameter, field);
    if (field->type != Type::Float32 || field->form != Form::Value) misused(*field, "a real number");
    if (place) place->f32 = value;
}

void Call::set(Parameter parameter, std::string text) {
    const Field *field;
    Slot *place = output(parameter, field);
    // The address is taken after the move, because a short string carries its bytes inside itself
    // and they move with it.
    const auto kept = keep(std::move(text));
    if (field->form == Form::Array) return set_array(parameter, kept->data(), kept->size(), 1);
    if (field->type != Type::Text) misused(*field, "a text");
    if (place) place->pointer = kept->data();
}

void Call::set(Parameter parameter, const char *text) {
    // Null leaves the output as it is; std::string cannot be made from it.
    if (text) set(parameter, std::string(text));
}

void Call::set(Parameter parameter, std::vector<std::string> texts) {
    // Move iterators hand the strings over without copying them.
    const std::move_iterator first(texts.begin()), last(texts.end());
    set(parameter, std::vector<std::optional<std::string>>(first, last));
}

void Call::set(Parameter parameter, std::vector<std::optional<std::string>> texts) {
    const auto kept = keep(std::move(texts));
    std::vector<const char *> pointers;
    // A missing text goes out as a null pointer, an empty one as a pointer to an empty text.
    for (const auto &text : *kept) pointers.push_back(text ? text->c_str() : nullptr);
    const auto array = keep(std::move(pointers));
    set_array(parameter, array->data(), array->size(), sizeof(char *));
}

void Call::set_pointer(Parameter parameter, const void *value, const Record &record) {
    const Field *field;
    Slot *place = output(parameter, field);
    if (field->form != Form::Value || field->record != &record) misused(*field, record.name);
    // Just the pointer is stored, so the record must live until the outputs have been read.
    if (place) *place = slot(value);
}

void Call::set_array(Parameter parameter, const void *elements, size_t count, size_t element_size) {
    const Field *field;
    Slot *place = output(parameter, field);
    if (field->form == Form::Value || tanvoro::element_size(*field) != element_size)
        misused(*field, "an array with such elements");
    // Set even when the array itself is not wanted, so that a client can ask for the count alone.
    set_count(*field, count);
    if (place) *place = slot(elements);
}

void Call::set_records(Parameter parameter, std::vector<const void *> records, const Record &record) {
    const Field *field;
    output(parameter, field);
    if (field->record != &record) misused(*field, record.name);
    if (field->form == Form::Array) {
        const auto array = keep(std::move(records));
        return set_array(parameter, array->data(), array->size(), sizeof(void *));
    }
    // In a row the records lie one behind the other; what they own stays with the copies.
    std::string row;
    for (const void *value : records) row.append(static_cast<const char *>(value), record.size);
    // The count is in records and not in bytes: 3 records of 40 bytes make a row of 120 bytes with
    // the count 3.
    set_array(parameter, keep(std::move(row))->data(), records.size(), record.size);
}

void Call::set_count(const Field &array, size_t count) {
    Slot &value = values_[array.count];
    // counted_ tells a count of 0 set by an empty array from one not set yet. If one array sets 3,
    // another with the same count must also have 3 elements, and 2 would throw.
    if (counted_[array.count] && value.i64 != static_cast<int64_t>(count))
        misused(array, "as long as the other arrays with its count");
    counted_[array.count] = true;
    value.i64 = static_cast<int64_t>(count);
}

} // namespace tanvoro
