// A call as the server's code sees it: arguments by the names of the interface, whatever their form in memory.
#pragma once

#include "platform/owner.h"
#include "tables/common.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace tanvoro {

/// A parameter, by its name or by its position in the procedure's declaration (a server handle counts too).
class Parameter {
public:
    Parameter(const char *name) noexcept : name_(name) {}
    Parameter(int position) noexcept : position_(position) {}

    /// Throws std::invalid_argument when there is no such parameter.
    size_t find(const Procedure *procedure) const;

private:
    const char *name_ = nullptr;
    int position_ = -1;
};

/// The inputs of a call.
class Arguments {
public:
    /// NULL for a procedure that the interface does not declare: it has no arguments, only bytes.
    const Procedure *procedure() const noexcept { return procedure_; }

    /// Whether the client gave the input (not NULL), or wants the output.
    bool has(Parameter parameter) const;
    /// A number, flag, enumeration value or count, or the id of a session.
    int64_t number(Parameter parameter) const;
    float real(Parameter parameter) const;
    /// A text; empty for NULL. Of an array of bytes, the bytes.
    std::string text(Parameter parameter) const;
    std::vector<std::string> texts(Parameter parameter) const;
    /// The numbers of an array, with elements of the type that the interface gives. An array of texts is one of
    /// `const char *`, where texts can be NULL.
    template <class T>
    std::span<const T> numbers(Parameter parameter) const {
        const Elements elements = array(parameter, sizeof(T));
        return {static_cast<const T *>(elements.first), elements.count};
    }
    /// A record, or NULL.
    template <class T>
    const T *record(Parameter parameter) const {
        return static_cast<const T *>(pointer(parameter, record_of<T>()));
    }
    /// The records of an array; entries can be NULL.
    template <class T>
    std::span<const T *const> records(Parameter parameter) const {
        const Elements elements = array(parameter, sizeof(T *));
        return {static_cast<const T *const *>(elements.first), elements.count};
    }

protected:
    Arguments(const Procedure *procedure, const Slot *inputs) noexcept : procedure_(procedure), inputs_(inputs) {}

    const Procedure *procedure_ = nullptr;
    const Slot *inputs_ = nullptr;

private:
    struct Elements {
        const void *first;
        size_t count;
    };
    const void *value(Parameter parameter, const Field *&field) const;
    Elements array(Parameter parameter, size_t element_size) const;
    const void *pointer(Parameter parameter, const Record &record) const;
};

/// A call that is being served: its inputs, and its outputs, which are empty until they are set. Outputs that the
/// client does not want are dropped. The count of an array follows from the array.
class Call : public Arguments {
public:
    /// `con_handle` is the connection that the call came on, -1 for an in-process call.
    Call(const Procedure *procedure, const Slot *inputs, std::span<const uint8_t> body, int32_t con_handle);
    Call(const Call &) = delete;
    Call &operator=(const Call &) = delete;

    int32_t con_handle() const noexcept { return con_handle_; }
    /// The id of the session that the call opens.
    int32_t new_session() const noexcept { return session_.session_id; }

    /// A number, flag, enumeration value, or the id of a new session.
    template <class T>
    requires std::is_integral_v<T> || std::is_enum_v<T>
    void set(Parameter parameter, T value) { set_number(parameter, static_cast<int64_t>(value)); }
    void set(Parameter parameter, float value);
    /// A text, or the bytes of an array of bytes.
    void set(Parameter parameter, std::string text);
    void set(Parameter parameter, const char *text); // NULL stays absent
    void set(Parameter parameter, std::vector<std::string> texts);
    void set(Parameter parameter, std::vector<std::optional<std::string>> texts); // some can be absent
    void set(Parameter parameter, std::initializer_list<const char *> texts) {
        set(parameter, std::vector<std::string>(texts.begin(), texts.end()));
    }
    /// The numbers of an array, with elements of the type that the interface gives.
    template <class T>
    requires std::is_arithmetic_v<T>
    void set(Parameter parameter, std::vector<T> numbers) {
        const auto kept = keep(std::move(numbers));
        set_array(parameter, kept->data(), kept->size(), sizeof(T));
    }
    /// A copy of a record.
    template <class T>
    requires std::is_class_v<T>
    void set(Parameter parameter, const T &record) {
        set_pointer(parameter, keep(RecordOwner<T>(copy_record(&record)))->get(), record_of<T>());
    }
    /// Copies of records, for an array of either form.
    template <class T>
    requires std::is_class_v<T>
    void set(Parameter parameter, const std::vector<const T *> &records) {
        std::vector<const void *> copies;
        for (const T *record : records) copies.push_back(keep(RecordOwner<T>(copy_record(record)))->get());
        set_records(parameter, std::move(copies), record_of<T>());
    }

    /// For procedures that the interface does not declare: what came, and what goes back.
    std::span<const uint8_t> body() const noexcept { return body_; }
    std::string reply;

    /// The arguments as the reply is packed from them.
    const Slot *outputs() const noexcept { return outputs_.data(); }

private:
    template <class T>
    std::shared_ptr<T> keep(T value) {
        auto kept = std::make_shared<T>(std::move(value));
        kept_.push_back(kept);
        return kept;
    }
    Slot *output(Parameter parameter, const Field *&field);
    void set_number(Parameter parameter, int64_t value);
    void set_pointer(Parameter parameter, const void *value, const Record &record);
    void set_array(Parameter parameter, const void *elements, size_t count, size_t element_size);
    void set_records(Parameter parameter, std::vector<const void *> records, const Record &record);
    void set_count(const Field &array, size_t count);

    std::span<const uint8_t> body_;
    int32_t con_handle_;
    std::vector<Slot> outputs_;
    std::vector<Slot> values_; // what the indirect ones of outputs_ point to
    std::vector<bool> counted_;
    TanvoroSessionHandle session_{};
    std::vector<std::shared_ptr<void>> kept_; // what outputs_ and values_ point to
};

/// Thrown by a handler, ends the call with this result.
struct Refusal {
    TanvoroResult result;
};

/// Serves a call: sets its outputs and returns its result.
using Handler = std::function<int32_t(Call &)>;

inline void set_outputs(Call &) noexcept {}
template <class Value, class... Rest>
void set_outputs(Call &call, const char *name, const Value &value, const Rest &...rest) {
    call.set(name, value);
    set_outputs(call, rest...);
}

/// A handler that answers with these outputs, names and values by turns, and with success.
template <class... Values>
Handler outputs(Values... values) {
    return [values...](Call &call) {
        set_outputs(call, values...);
        return 0;
    };
}

} // namespace tanvoro
