#include "platform/wire.h"
#include <tanvoro/common.h>

#include <algorithm>
#include <limits>

namespace tanvoro {

namespace {

/// The most that the server's end makes ready for one output, whatever room the client claims to have.
constexpr size_t buffer_max = 16 << 20;

/// What an argument points to, when that is not a block of its own.
struct Room {
    Slot value;
    TanvoroSessionHandle session;
    int32_t length; // of an input array, because the server's code may change the count
};

Room &room(Fields parameters, Slot *slots, size_t index) noexcept {
    return reinterpret_cast<Room *>(slots + parameters.size())[index];
}

/// What an element of an array takes in a buffer of the caller's, where each text has room of its own.
size_t room_size(const Field &array) noexcept {
    return element_size(array) + (flat(array) ? 0 : array.capacity);
}

/// Whether a snapshot has a copy of the parameter's value in place of the caller's.
bool copied(const Field &parameter) noexcept {
    const bool owns = parameter.form != Form::Value || !flat(parameter);
    return owns && parameter.direction == Direction::In && !parameter.indirect && !parameter.kept;
}

} // namespace

ArgumentBlock::ArgumentBlock(Fields parameters) : parameters_(parameters) {
    slots_ = static_cast<Slot *>(empty_block(parameters.size() * (sizeof(Slot) + sizeof(Room)) + 1));
    if (!slots_) throw std::bad_alloc();
}

ArgumentBlock::ArgumentBlock(ArgumentBlock &&other) noexcept {
    *this = std::move(other);
}

ArgumentBlock &ArgumentBlock::operator=(ArgumentBlock &&other) noexcept {
    std::swap(parameters_, other.parameters_);
    std::swap(slots_, other.slots_);
    std::swap(snapshot_, other.snapshot_);
    return *this;
}

ArgumentBlock::~ArgumentBlock() {
    for (size_t i = 0; i < parameters_.size(); ++i) release(i);
    tanvoro_core_free(slots_);
}

void ArgumentBlock::release(size_t index) noexcept {
    const Field &parameter = parameters_[index];
    Slot &slot = slots_[index];
    if (snapshot_ && !copied(parameter)) return;
    if (parameter.direction == Direction::In)
        release_value(parameter, place(parameter, slot), room(parameters_, slots_, index).length);
    else if (fills_buffer(parameter))
        tanvoro_core_free(slot.pointer);
    else if (void *value = place(parameter, slot))
        release_value(parameter, value, count_of(parameter, parameters_, slots_));
}

ArgumentBlock ArgumentBlock::snapshot(Fields parameters, const Slot *arguments) {
    ArgumentBlock block(parameters);
    block.snapshot_ = true;
    for (size_t i = 0; i < parameters.size(); ++i) {
        if (!copied(parameters[i])) {
            block.slots_[i] = arguments[i];
            continue;
        }
        const int32_t count = count_of(parameters[i], parameters, arguments);
        room(parameters, block.slots_, i).length = count;
        if (!copy_value(parameters[i], &block.slots_[i], &arguments[i], count)) throw std::bad_alloc();
    }
    return block;
}

/// Fills a block from a request.
class BlockReader {
public:
    BlockReader(std::span<const uint8_t> request, Fields parameters)
        : request_(request), parameters_(parameters), block_(parameters), slots_(block_.slots_) {}

    bool read() {
        for (size_t i = parameters_.size(); i-- > 0;) {
            if (!travels(parameters_[i])) continue;
            if (!(parameters_[i].direction == Direction::Out ? read_output(i) : read_input(i))) return false;
        }
        return request_.at_end();
    }

    ArgumentBlock take() noexcept { return std::move(block_); }

private:
    bool read_input(size_t index) {
        const Field &parameter = parameters_[index];
        Room &room = tanvoro::room(parameters_, slots_, index);
        if (parameter.type == Type::Session) {
            slots_[index].pointer = &room.session;
            return request_.number(room.session.session_id);
        }
        if (parameter.indirect) slots_[index].pointer = &room.value;
        room.length = count_of(parameter, parameters_, slots_);
        void *value = place(parameter, slots_[index]);
        if (!request_.value(parameter, value, room.length)) {
            request_.require_memory();
            return false;
        }
        if (parameter.direction == Direction::InOut) return limit_count(index);
        return parameter.form == Form::Value || room.length == 0 || load<void *>(value);
    }

    /// Brings a count down to the number of elements for which the caller's arrays get room.
    bool limit_count(size_t index) noexcept {
        int32_t &count = room(parameters_, slots_, index).value.i32;
        for (const Field &array : parameters_.first(index))
            if (array.count == static_cast<int>(index) && fills_buffer(array))
                count = std::min<int64_t>(count, buffer_max / room_size(array));
        return count >= 0;
    }

    bool read_output(size_t index) {
        const Field &parameter = parameters_[index];
        Room &room = tanvoro::room(parameters_, slots_, index);
        uint8_t wanted;
        if (!request_.number(wanted) || wanted > 1) return false;
        if (wanted == 0) return true;
        if (parameter.type == Type::Session)
            slots_[index].pointer = &room.session;
        else if (parameter.indirect)
            slots_[index].pointer = &room.value;
        else
            slots_[index].pointer = make_buffer(parameter);
        return true;
    }

    /// The memory that a caller provides for an output: a record, a text buffer, or an array.
    void *make_buffer(const Field &parameter) {
        const bool array = parameter.form != Form::Value;
        const size_t count = array ? count_of(parameter, parameters_, slots_) : 0;
        const size_t size = array                            ? count * room_size(parameter)
                            : parameter.type == Type::Record ? parameter.record->size
                                                             : parameter.capacity;
        void *buffer = tanvoro_core_calloc(1, size + 1); // an array without elements has an address too
        if (!buffer) throw std::bad_alloc();
        if (array && !flat(parameter)) {
            char **entries = static_cast<char **>(buffer);
            char *text = reinterpret_cast<char *>(entries + count);
            for (size_t i = 0; i < count; ++i, text += parameter.capacity) entries[i] = text;
        }
        return buffer;
    }

    Decoder request_;
    Fields parameters_;
    ArgumentBlock block_;
    Slot *slots_;
};

int32_t trpc_client_trpc_sscanf_with_alloc_tail(std::span<const uint8_t> request, Fields parameters,
                                                ArgumentBlock &block) {
    BlockReader reader(request, parameters);
    if (!reader.read()) return codec_undecodable;
    block = reader.take();
    return 0;
}

} // namespace tanvoro
