#include "platform/codec.h"

#include "platform/wire.h"
#include <tanvoro/common.h>

#include <algorithm>
#include <array>
#include <memory_resource>
#include <new>
#include <vector>

namespace tanvoro {

namespace {

/// Whether the other end has to make room for an output: also for a count whose arrays are wanted.
bool wanted(Fields parameters, size_t index, const Slot *arguments) noexcept {
    if (arguments[index].pointer) return true;
    for (size_t i = 0; i < index; ++i)
        if (parameters[i].count == static_cast<int>(index) && is_output(parameters[i]) && arguments[i].pointer)
            return true;
    return false;
}

void encode_input(Encoder &request, Fields parameters, size_t index, const Slot *arguments) {
    const Field &parameter = parameters[index];
    const void *value = place(parameter, arguments[index]);
    if (!value) return request.fail(codec_null_input);
    if (parameter.type == Type::Session) {
        const auto *session = load<const TanvoroSessionHandle *>(value);
        return session ? request.number(session->session_id) : request.fail(codec_null_input);
    }
    if (parameter.direction == Direction::InOut && load<int32_t>(value) < 0) request.fail(codec_bad_count);
    const int32_t count = count_of(parameter, parameters, arguments);
    if (parameter.form != Form::Value && count > 0 && !load<void *>(value)) request.fail(codec_null_input);
    request.value(parameter, value, count);
}

} // namespace

int32_t trpc_client_trpc_sprintf(Buffer &request, Fields parameters, const Slot *arguments, LeftOut *left_out) {
    Encoder encoder(request, left_out);
    for (size_t i = parameters.size(); i-- > 0 && encoder.failure() == 0;) {
        if (!travels(parameters[i])) continue;
        if (parameters[i].direction == Direction::Out)
            encoder.number<uint8_t>(wanted(parameters, i, arguments));
        else
            encode_input(encoder, parameters, i, arguments);
    }
    return encoder.failure();
}

namespace {

/// A count as the reply gives it: 0 when the arrays that it counts were never made, as after a failure.
int32_t answered_count(Fields parameters, size_t index, const Slot *arguments, int32_t count) noexcept {
    bool missing = false;
    for (size_t i = 0; i < index; ++i) {
        const Field &array = parameters[i];
        if (array.count != static_cast<int>(index) || !is_output(array)) continue;
        const void *elements = place(array, arguments[i]);
        if (!elements) continue; // not wanted
        if (load<void *>(elements)) return count;
        missing |= array.indirect;
    }
    return missing ? 0 : count;
}

void encode_output(Encoder &reply, Fields parameters, size_t index, const Slot *arguments) {
    static constexpr Slot nothing{};
    const Field &parameter = parameters[index];
    const void *value = place(parameter, arguments[index]);
    if (!value) value = &nothing;
    if (parameter.type == Type::Session) {
        const auto *session = load<const TanvoroSessionHandle *>(value);
        reply.number(session ? session->session_id : 0);
    } else if (parameter.type == Type::Int32 && parameter.form == Form::Value) {
        reply.number(answered_count(parameters, index, arguments, load<int32_t>(value)));
    } else {
        reply.value(parameter, value, count_of(parameter, parameters, arguments));
    }
}

/// For what the server's end and the tests pack from memory of their own.
void require_packed(const Encoder &encoder) {
    if (encoder.failure() == codec_bad_count) throw std::invalid_argument("a count is negative");
    if (encoder.failure() != 0) throw std::length_error("records nest too deep");
}

} // namespace

void encode_reply(Buffer &reply, const Procedure &procedure, int32_t result, const Slot *arguments) {
    Encoder encoder(reply);
    if (procedure.answer != Answer::None) encoder.number(result);
    for (size_t i = procedure.parameters.size(); i-- > 0;)
        if (is_output(procedure.parameters[i])) encode_output(encoder, procedure.parameters, i, arguments);
    require_packed(encoder);
}

void encode_record(Buffer &bytes, const Record &record, const void *value) {
    Encoder encoder(bytes);
    encoder.record(record, value);
    require_packed(encoder);
}

// ---- Unpacking

namespace {

/// Whether an output is an array of numbers or bytes in memory of the caller's.
bool waits(const Field &parameter) noexcept {
    return parameter.form == Form::Array && flat(parameter) && !parameter.indirect;
}

/// The outputs of a reply on their way to the caller, who sees none of them before all have arrived. They are made
/// as if the library allocated them all, except for arrays of numbers and bytes that go into memory of the
/// caller's: those wait in the reply, and are copied once.
class Outputs {
public:
    Outputs(Fields parameters, const Slot *arguments)
        : parameters_(parameters), arguments_(arguments), arrived_(parameters.size(), &memory_) {}
    Outputs(const Outputs &) = delete;
    Outputs &operator=(const Outputs &) = delete;
    ~Outputs() {
        for (size_t i = 0; i < parameters_.size(); ++i)
            if (!waits(parameters_[i])) release_value(parameters_[i], &arrived_[i], count(i));
    }

    bool read(Decoder &reply) noexcept {
        for (size_t i = parameters_.size(); i-- > 0;)
            if (is_output(parameters_[i]) && !read(reply, i)) return false;
        return reply.at_end();
    }

    void hand_over() noexcept {
        // From the first to the last, so that the caller's counts tell the room in the arrays until these are
        // filled.
        for (size_t i = 0; i < parameters_.size(); ++i)
            if (is_output(parameters_[i]) && arguments_[i].pointer) hand_over(i);
    }

private:
    /// The elements that the reply has of an array.
    int32_t count(size_t index) const noexcept {
        const int position = parameters_[index].count;
        return position < 0 ? 0 : arrived_[position].i32;
    }

    /// The elements that the caller gets of the arrays of a count: as many as its own arrays have room for, which
    /// is what the count said before the call.
    int32_t stored(int position) const noexcept {
        const int32_t count = arrived_[position].i32;
        for (int i = 0; i < position; ++i)
            if (parameters_[i].count == position && fills_buffer(parameters_[i]) && arguments_[i].pointer)
                return std::clamp(count_of(parameters_[i], parameters_, arguments_), 0, count);
        return count;
    }

    bool read(Decoder &reply, size_t index) noexcept {
        const Field &parameter = parameters_[index];
        Slot &value = arrived_[index];
        if (parameter.type == Type::Session) return reply.number(value.i32);
        if (!(waits(parameter) ? reply.skip(parameter, count(index), value.pointer)
                               : reply.value(parameter, &value, count(index))))
            return false;
        if (!arguments_[index].pointer) return true;
        if (parameter.form != Form::Value && count(index) > 0 && !value.pointer) return false;
        return !fills_buffer(parameter) || flat(parameter) || fits(index);
    }

    /// Whether the texts have room in the caller's buffers. The buffer of one that has not gets an empty text.
    bool fits(size_t index) const noexcept {
        const Field &parameter = parameters_[index];
        return parameter.cut || each_text(index, [&](char *buffer, const char *text) {
                   const bool fitting = std::strlen(text) < parameter.capacity;
                   if (!fitting) *buffer = '\0';
                   return fitting;
               });
    }

    void fill(size_t index) const noexcept {
        const size_t room = parameters_[index].capacity - 1;
        each_text(index, [&](char *buffer, const char *text) {
            const size_t length = std::min(std::strlen(text), room);
            std::memcpy(buffer, text, length);
            buffer[length] = '\0';
            return true;
        });
    }

    /// Calls the function with each of the caller's text buffers and the text for it, as long as it returns true.
    template <class Use>
    bool each_text(size_t index, Use use) const noexcept {
        const Field &parameter = parameters_[index];
        const auto text = [](const char *text) { return text ? text : ""; };
        if (parameter.form == Form::Value)
            return use(argument<char *>(arguments_[index]), text(argument<const char *>(arrived_[index])));
        const auto buffers = argument<char **>(arguments_[index]);
        const auto texts = argument<char **>(arrived_[index]);
        for (int32_t i = 0, end = stored(parameter.count); i < end; ++i)
            if (buffers[i] && !use(buffers[i], text(texts[i]))) return false;
        return true;
    }

    void hand_over(size_t index) noexcept {
        const Field &parameter = parameters_[index];
        void *to = arguments_[index].pointer;
        Slot &value = arrived_[index];
        if (parameter.type == Type::Session) {
            static_cast<TanvoroSessionHandle *>(to)->session_id = value.i32;
        } else if (waits(parameter)) {
            if (value.pointer && value.pointer != to) // otherwise it has arrived there
                std::memcpy(to, value.pointer, stored(parameter.count) * element_size(parameter));
        } else if (fills_buffer(parameter)) {
            fill(index);
        } else if (!parameter.indirect) {
            hand_over_record(*parameter.record, to, value);
        } else if (parameter.type == Type::Int32 && parameter.form == Form::Value) {
            store(to, stored(static_cast<int>(index)));
        } else if (parameter.form == Form::Value && flat(parameter)) {
            std::memcpy(to, &value, size_of(parameter.type));
        } else {
            if (parameter.form != Form::Value && value.pointer)
                release_elements(parameter, value.pointer, stored(parameter.count), count(index));
            store(to, std::exchange(value.pointer, nullptr));
        }
    }

    /// The caller's record gets what the one that arrived owns.
    static void hand_over_record(const Record &record, void *to, Slot &value) noexcept {
        if (value.pointer)
            std::memcpy(to, value.pointer, record.size);
        else
            std::memset(to, 0, record.size);
        tanvoro_core_free(std::exchange(value.pointer, nullptr));
    }

    Fields parameters_;
    const Slot *arguments_;
    std::array<Slot, 20> room_; // enough for all but a few functions, which take more from the heap
    std::pmr::monotonic_buffer_resource memory_{room_.data(), sizeof room_};
    std::pmr::vector<Slot> arrived_;
};

} // namespace

int32_t trpc_client_trpc_sscanf(std::span<const uint8_t> reply, const Procedure &procedure, int32_t *result,
                                const Slot *arguments, std::span<const uint8_t> landed) {
    Decoder decoder(reply, landed);
    Outputs outputs(procedure.parameters, arguments);
    int32_t first = 0;
    if (procedure.answer != Answer::None && !decoder.number(first)) return codec_undecodable;
    if (!outputs.read(decoder)) {
        decoder.require_memory();
        return codec_undecodable;
    }
    if (result && procedure.answer != Answer::None) *result = first;
    outputs.hand_over();
    return 0;
}

void clear_outputs(Fields parameters, const Slot *arguments, bool all) noexcept {
    const auto lasts = [&](size_t index) {
        return parameters[index].lasting || std::ranges::any_of(parameters, [&](const Field &array) {
                   return array.lasting && array.count == static_cast<int>(index);
               });
    };
    // Counts go last, because the arrays are released with them.
    for (const bool numbers : {false, true})
        for (size_t i = 0; i < parameters.size(); ++i) {
            const Field &parameter = parameters[i];
            void *const to = arguments[i].pointer;
            const bool is_number = parameter.form == Form::Value && flat(parameter);
            if (!is_output(parameter) || !to || is_number != numbers || (!all && lasts(i))) continue;
            const int32_t count = count_of(parameter, parameters, arguments);
            if (parameter.type == Type::Session)
                *static_cast<TanvoroSessionHandle *>(to) = {};
            else if (is_number)
                std::memset(to, 0, size_of(parameter.type));
            else if (waits(parameter))
                std::memset(to, 0, std::max(count, 0) * element_size(parameter));
            else if (fills_buffer(parameter) && parameter.form == Form::Value)
                *static_cast<char *>(to) = '\0';
            else if (fills_buffer(parameter))
                for (char *text : std::span(static_cast<char **>(to), std::max(count, 0))) {
                    if (text) *text = '\0';
                }
            else if (parameter.indirect)
                release_value(parameter, to, count);
            else
                clear_record(*parameter.record, to);
        }
}

Landing landing_of(const Procedure &procedure, const Slot *arguments) noexcept {
    const Fields parameters = procedure.parameters;
    Landing landing{.before = procedure.answer != Answer::None ? sizeof(int32_t) : 0};
    // The outputs arrive from the last to the first.
    for (size_t i = parameters.size(); i-- > 0;) {
        const Field &parameter = parameters[i];
        if (!is_output(parameter)) continue;
        if (!landing.room.empty()) return {}; // something follows the array
        if (parameter.form == Form::Value && flat(parameter)) {
            landing.before += parameter.type == Type::Session ? sizeof(int32_t) : size_of(parameter.type);
            continue;
        }
        const int32_t count = count_of(parameter, parameters, arguments);
        if (!waits(parameter) || !arguments[i].pointer || count <= 0) return {};
        landing.before += sizeof(uint32_t);
        landing.room = {argument<uint8_t *>(arguments[i]), count * element_size(parameter)};
    }
    return landing;
}

void *decode_record(std::span<const uint8_t> bytes, const Record &record) {
    Decoder decoder(bytes);
    void *value = nullptr;
    if (decoder.record(record, &value) && decoder.at_end()) return value;
    free_record(record, value);
    decoder.require_memory();
    return nullptr;
}

} // namespace tanvoro
