#include "call/call_trace.h"

#include "tables/common.h"

#include <chrono>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <string>

namespace tanvoro {

namespace {

constexpr int32_t elements_max = 512; // of one array

enum class Phase { Enter, Exit };

/// The text of one block.
class Block {
public:
    void print(const char *format, ...) __attribute__((format(printf, 2, 3))) {
        va_list values;
        va_start(values, format);
        char line[256];
        const int length = std::vsnprintf(line, sizeof line, format, values);
        va_end(values);
        if (length < 0) return;
        if (static_cast<size_t>(length) < sizeof line) {
            text_.append(line, length);
            return;
        }
        const size_t before = text_.size();
        text_.resize(before + length + 1); // with room for the NUL that is written behind
        va_start(values, format);
        std::vsnprintf(text_.data() + before, length + 1, format, values);
        va_end(values);
        text_.resize(before + length);
    }

    /// Appends the block to the trace file.
    void write(const char *file) const {
        const OneAtATime lock;
        const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(
            std::chrono::system_clock::now().time_since_epoch());
        Block block;
        block.print("T=%ld.%06ld\n", static_cast<long>(static_cast<int32_t>(now.count() / 1000)),
                    static_cast<long>(now.count() % 1000 * 1000));
        block.text_ += text_;
        if (!tanvoro_core_append_to_dumpfile(file, block.text_))
            tanvoro_print_error("TRPCDUMP[%s] : ERROR opening dumpfile\n", file);
    }

private:
    /// Keeps the blocks of all threads apart.
    struct OneAtATime {
        OneAtATime() noexcept { tanvoro_core_take_dumpfile_mutex(); }
        ~OneAtATime() { tanvoro_core_give_dumpfile_mutex(); }
    };

    std::string text_;
};

template <class T>
T at(const void *place) noexcept {
    return *static_cast<const T *>(place);
}

const char *shown(const char *text) noexcept {
    return text ? text : "(null)";
}

const char *value_name(const Enumeration &enumeration, int32_t value) noexcept {
    const EnumValue *entry = enumeration.find(value);
    return shown(entry ? entry->name : nullptr);
}

/// The name of the record or handle that a parameter points to.
const char *record_name(const Field &parameter) noexcept {
    switch (parameter.type) {
    case Type::Record: return parameter.record->name;
    case Type::Session: return "TanvoroSessionHandle";
    case Type::Ticket: return "TanvoroNBTicket";
    default: return "TanvoroServerHandle";
    }
}

/// The value lines of a call's parameters.
class Values {
public:
    Values(Block &block, const Function &function, const Slot *arguments, bool outputs_written) noexcept
        : block_(block), parameters_(function.parameters), arguments_(arguments), outputs_written_(outputs_written),
          answer_(function.answer) {}

    void print(size_t position) const {
        const Field &parameter = parameters_[position];
        const Slot &argument = arguments_[position];
        const bool unwritten =
            parameter.direction == Direction::Out && !outputs_written_ && static_cast<int>(position) != answer_;
        if (parameter.form != Form::Value)
            print_array(parameter, argument, unwritten);
        else if (is_record(parameter))
            print_record(parameter, argument.pointer && !unwritten);
        else
            print_single(parameter, argument, unwritten);
    }

private:
    /// A handle's place that is an input is being filled by a connect; the trace keeps away from it.
    static bool is_record(const Field &parameter) noexcept {
        switch (parameter.type) {
        case Type::Record:
        case Type::Session:
        case Type::Server:
        case Type::Ticket: return true;
        case Type::Opaque: return parameter.levels > 0 && parameter.direction != Direction::In;
        default: return false;
        }
    }

    void print_record(const Field &parameter, bool present) const {
        if (!present) return absent(parameter);
        block_.print("    (%.*s%s) = <struct %s>\n", parameter.levels ? parameter.levels : 1, "***", parameter.name,
                     record_name(parameter));
    }

    void absent(const Field &parameter) const { block_.print("    %s = NULL\n", parameter.name); }

    void print_single(const Field &parameter, const Slot &argument, bool unwritten) const {
        const void *value = place(parameter, argument);
        if (!value || (unwritten && parameter.type != Type::Text)) return absent(parameter);
        if (parameter.type == Type::Char && !readable(value, 1)) { // a state that is no address
            block_.print("    %s = %p\n", parameter.name, value);
            return;
        }
        block_.print(parameter.indirect ? "    (*%s) = " : "    %s = ", parameter.name);
        if (parameter.type == Type::Text)
            print_text(parameter, unwritten ? nullptr : at<const char *>(value));
        else
            print_value(parameter, value);
        block_.print("\n");
    }

    /// An array that the library allocates, or one of record pointers, says so when the caller gave none.
    void print_array(const Field &parameter, const Slot &argument, bool unwritten) const {
        const bool pointers = parameter.type == Type::Record && parameter.form == Form::Array;
        if (!argument.pointer || unwritten) {
            if (parameter.indirect || pointers) absent(parameter);
            return;
        }
        const void *elements = parameter.indirect ? at<void *>(argument.pointer) : argument.pointer;
        if (!elements) return;
        const int stars = (parameter.indirect ? 1 : 0) + (pointers ? 1 : 0);
        const int64_t count = number_of_elements(parameter);
        for (int32_t i = 0; i < count; i++) {
            if (i == elements_max) break;
            if (parameter.wide && ends_before(static_cast<const char *>(elements), i)) return;
            if (stars)
                block_.print("    (%.*s%s)[%d] = ", stars, "**", parameter.name, i);
            else
                block_.print("    %s[%d] = ", parameter.name, i);
            print_element(parameter, elements, i);
            block_.print("\n");
        }
        if (count >= elements_max)
            block_.print("    <stopped dumping large array after %d elements>\n", elements_max);
    }

    /// Whether a text of 16-bit units has its last one, which is zero, right before this byte.
    static bool ends_before(const char *bytes, int32_t i) noexcept {
        return i >= 2 && i % 2 == 0 && bytes[i - 2] == 0 && bytes[i - 1] == 0;
    }

    int64_t number_of_elements(const Field &array) const noexcept {
        if (array.count < 0) return 0;
        const Field &count = parameters_[array.count];
        const void *value = place(count, arguments_[array.count]);
        if (!value) return 0;
        return count.type == Type::Int64 ? at<int64_t>(value) : at<int32_t>(value);
    }

    void print_element(const Field &array, const void *elements, int32_t i) const {
        switch (array.type) {
        case Type::Record: return block_.print("<struct %s>", array.record->name);
        case Type::Text: return print_text(array, static_cast<const char *const *>(elements)[i]);
        case Type::Char:
        case Type::Int8:
        case Type::UInt8:
        case Type::Boolean: return print_value(array, static_cast<const uint8_t *>(elements) + i);
        case Type::Int64:
        case Type::UInt64: return print_value(array, static_cast<const uint64_t *>(elements) + i);
        default: return print_value(array, static_cast<const uint32_t *>(elements) + i);
        }
    }

    void print_text(const Field &parameter, const char *text) const {
        if (parameter.masked) return block_.print("\"********\"");
        if (!text || parameter.form != Form::Value || parameter.count < 0)
            return block_.print("\"%s\"", shown(text));
        // A buffer with a size need not end with a NUL.
        const int64_t size = number_of_elements(parameter);
        block_.print("\"%s\"", std::string(text, strnlen(text, size > 0 ? size : 0)).c_str());
    }

    void print_value(const Field &parameter, const void *value) const {
        switch (parameter.type) {
        case Type::Char: {
            const uint8_t byte = at<uint8_t>(value);
            return block_.print("%c (%02x) (0x%d)", tanvoro_printable_char(byte), byte, byte);
        }
        case Type::Int8: return block_.print("%d (0x%x)", at<int8_t>(value), at<int8_t>(value));
        case Type::UInt8:
        case Type::Boolean: return block_.print("%u (0x%x)", at<uint8_t>(value), at<uint8_t>(value));
        case Type::Int32: return block_.print("%d (0x%x)", at<int32_t>(value), at<int32_t>(value));
        case Type::UInt32: return block_.print("%u (0x%x)", at<uint32_t>(value), at<uint32_t>(value));
        case Type::Int64:
            return block_.print("%" PRId64 " (0x%" PRIx64 ")", at<int64_t>(value), at<int64_t>(value));
        case Type::UInt64:
            return block_.print("%" PRIu64 " (0x%" PRIx64 ")", at<uint64_t>(value), at<uint64_t>(value));
        case Type::Float32: return block_.print("%g", at<float>(value));
        case Type::Enum:
            return block_.print("%d (%s)", at<int32_t>(value),
                                value_name(*parameter.enumeration, at<int32_t>(value)));
        case Type::Opaque:
            if (parameter.levels == 0) return block_.print("%p", at<void *>(value));
            [[fallthrough]];
        default: return block_.print("<cannot print this data type (16)>");
        }
    }

    Block &block_;
    Fields parameters_;
    const Slot *arguments_;
    bool outputs_written_;
    int answer_; // the output that holds a failure too
};

const char *direction(const Field &parameter) noexcept {
    switch (parameter.direction) {
    case Direction::In: return "IN";
    case Direction::InOut: return "IN,OUT";
    default: return parameter.allocated ? "OUT,MALLOC" : "OUT";
    }
}

void print_parameters(Block &block, const Function &function, const Slot *arguments, Phase phase,
                      bool outputs_written) {
    const Values values(block, function, arguments, outputs_written);
    for (size_t i = 0; i < function.parameters.size(); i++) {
        const Field &parameter = function.parameters[i];
        block.print("  %s  (%s)\n", parameter.declaration, direction(parameter));
        if (phase == Phase::Enter && parameter.direction == Direction::Out)
            block.print("    %s = (value is ignored during INPUT)\n", parameter.name);
        else if (phase == Phase::Exit && parameter.direction == Direction::In)
            block.print("    %s = (value is unmodified during OUTPUT)\n", parameter.name);
        else
            values.print(i);
    }
    block.print(") ;  /* %s */\n", function.name);
}

void print_returned(Block &block, Returns returns, const Slot &value) {
    switch (returns) {
    case Returns::Result:
        return block.print("  TanvoroResult return_value  (OUT)\n    return_value = %d (%s)\n", value.i32,
                           value_name(TanvoroResult_enum, value.i32));
    case Returns::Text:
        return block.print("  char *return_value  (OUT)\n    return_value = \"%s\"\n",
                           shown(static_cast<const char *>(value.pointer)));
    case Returns::Int32:
        return block.print("  int32 return_value  (OUT)\n    return_value = %d (0x%x)\n", value.i32, value.u32);
    case Returns::Pointer:
        return block.print("  void * return_value  (OUT)\n    return_value = %p\n", value.pointer);
    case Returns::Nothing: return;
    }
}

/// Whether this block is the first of the call that would list the outputs.
bool lists_outputs(Listing listing, int32_t call_id) noexcept {
    if (listing == Listing::Once) return tanvoro_core_set_dumpfile_exit_flag(call_id, call_id) != call_id;
    return listing == Listing::Always;
}

void write_exit(const char *file, const char *writer, const Function &function, const Slot *arguments,
                int32_t call_id, Listing listing, const Outcome &outcome) {
    const bool listed = lists_outputs(listing, call_id);
    Block block;
    block.print("%s(  // <-- EXIT %s (call id %d)\n", function.name, writer, call_id);
    if (listed) {
        print_parameters(block, function, arguments, Phase::Exit, outcome.written);
        print_returned(block, function.returns, outcome.value);
    } else if (listing == Listing::Never) {
        block.print(
            "  /* EXIT parameters may not be initialized yet for this call which is asynchronous */\n) ;\n");
    } else {
        block.print("  /* EXIT parameters already dumped for call id %d */\n) ;\n", call_id);
    }
    block.print("\n");
    block.write(file);
}

/// The trace never changes what a call does: a block for which there is no memory is lost.
template <class Work>
void without_failure(Work work) noexcept {
    try {
        work();
    } catch (const std::exception &) {
    }
}

} // namespace

void CallTrace::choose_file(const TanvoroServerHandleExtension *extension) noexcept {
    if (!extension) {
        file_.reset(trpc_tanvoro_global_get_dumpfile());
        return;
    }
    const TextsHeld held(extension);
    file_.reset(tanvoro_core_strdup(extension->dumpfile));
}

int32_t CallTrace::enter_wrapper(const Function &function, const Slot *arguments) const noexcept {
    if (!file_) return 0;
    const int32_t call_id = tanvoro_core_get_dumpfile_counter();
    without_failure([&] {
        Block block;
        block.print("%s(  // <-- ENTER outer wrapper (call id %d)\n", function.name, call_id);
        print_parameters(block, function, arguments, Phase::Enter, false);
        block.print("\n");
        block.write(file_.get());
    });
    return call_id;
}

void CallTrace::exit_wrapper(const Function &function, const Slot *arguments, int32_t call_id, Listing listing,
                             const Outcome &outcome) const noexcept {
    if (!file_) return;
    without_failure(
        [&] { write_exit(file_.get(), "outer wrapper", function, arguments, call_id, listing, outcome); });
}

void CallTrace::enter_work(const Function &function, int32_t call_id) const noexcept {
    if (!file_) return;
    without_failure([&] {
        Block block;
        block.print("%s()  // <-- ENTER nonblocking function (call id %d)\n\n", function.name, call_id);
        block.write(file_.get());
    });
}

void CallTrace::exit_work(const Function &function, const Slot *arguments, int32_t call_id,
                          const Outcome &outcome) const noexcept {
    if (!file_) return;
    without_failure([&] {
        write_exit(file_.get(), "nonblocking function", function, arguments, call_id, Listing::Once, outcome);
    });
}

} // namespace tanvoro
