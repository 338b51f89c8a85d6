// The form of the tables that the interface compiler writes: what a function takes and returns, and what a
// record or an enumeration consists of. The marshalling engine, the call trace, input snapshots, copies and
// frees of records, and the print server all walk these same descriptions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>

#if defined(_WIN32)
#define TANVORO_CORE_API
#else
#define TANVORO_CORE_API __attribute__((visibility("default")))
#endif

namespace tanvoro {

/// What one value is.
enum class Type : uint8_t {
    Char,
    Int8,
    UInt8,
    Boolean, // one byte
    Int32,
    UInt32,
    Int64,
    UInt64,
    Float32,
    Enum,     // int32 with a table of names
    Text,     // char *
    Record,   // pointer to a record
    Session,  // TanvoroSessionHandle *; travels as its session_id
    Server,   // TanvoroServerHandle *; never travels
    Ticket,   // TanvoroNBTicket *; never travels
    Opaque,   // a pointer that nobody follows: state of a callback, a block of memory
    Callback, // a function of the program
};

/// How the values of a field lie in memory, seen from the field's place.
enum class Form : uint8_t {
    Value, // the place holds the value itself; for a text or a record its address
    Array, // the place holds the address of `count` elements; texts and records are addresses in it
    Row,   // the place holds the address of `count` records that lie one behind the other
};

enum class Direction : uint8_t { In, InOut, Out };

struct EnumValue {
    int32_t value;
    const char *name;
    const char *description;
};

struct Enumeration {
    const char *name;
    std::span<const EnumValue> values;

    /// The entry of a value, or nullptr when the value is outside the table.
    constexpr const EnumValue *find(int32_t value) const noexcept {
        for (const EnumValue &entry : values)
            if (entry.value == value) return &entry;
        return nullptr;
    }
};

struct Record;

/// A parameter of a function or a field of a record.
struct Field {
    const char *name = nullptr;
    const char *declaration = nullptr; // the text that the call trace prints; parameters only
    Type type = Type::Int32;
    Form form = Form::Value;
    Direction direction = Direction::In; // parameters only

    bool indirect = false;   // parameter: the argument is the address of the place, not the place itself
    bool allocated = false;  // output: the call trace says that the library allocates it
    bool credential = false; // a frame that carries it is sealed
    bool masked = false;     // the call trace shows asterisks in place of its value
    bool cut = false;        // output text: one that is too long for the caller's buffer is cut, not refused
    bool kept = false;       // parameter: an input snapshot passes the caller's own record on, not a copy
    bool lasting = false;    // output: a canceled call hands it out too
    bool wide = false;       // parameter: bytes of 16-bit units, which can end before their count, at a zero unit
    uint8_t levels = 0;      // parameters that point to a record or to a handle's place: the number of "*"

    int16_t count = -1;    // position of the field that holds the number of elements, -1 when there is none
    uint32_t offset = 0;   // record fields: offset in the record
    uint32_t capacity = 0; // output into the caller's memory: bytes of the buffer, or of each buffer of an array

    const Record *record = nullptr;
    const Enumeration *enumeration = nullptr;
};

using Fields = std::span<const Field>;

struct Record {
    const char *name;
    uint32_t size;
    Fields fields;
    bool owns_server_handle = false; // copies of the record own a copy of its server handle
    bool takes_arrays = false; // an array of records with a count of 0 or less has been taken out by a program
};

/// The description of a record by its C++ type; "tables/<family>.h" has those of a family's records.
template <class T>
const Record &record_of() noexcept = delete;

/// One argument of a call. A call's arguments are an array of these in declaration order.
union Slot {
    uint64_t bits = 0;
    int8_t i8;
    uint8_t u8;
    int32_t i32;
    uint32_t u32;
    int64_t i64;
    uint64_t u64;
    float f32;
    void *pointer;
};
static_assert(sizeof(Slot) == 8);

template <class T>
constexpr Slot slot(T value) noexcept {
    Slot s;
    if constexpr (std::is_pointer_v<T> && std::is_function_v<std::remove_pointer_t<T>>)
        s.pointer = reinterpret_cast<void *>(value);
    else if constexpr (std::is_pointer_v<T>)
        s.pointer = const_cast<void *>(static_cast<const void *>(value));
    else if constexpr (std::is_same_v<T, float>)
        s.f32 = value;
    else if constexpr (sizeof(T) == 1 && std::is_unsigned_v<T>)
        s.u64 = value;
    else
        s.i64 = static_cast<int64_t>(value);
    return s;
}

template <class T>
T argument(const Slot &s) noexcept {
    if constexpr (std::is_pointer_v<T>)
        return reinterpret_cast<T>(s.pointer);
    else if constexpr (std::is_same_v<T, float>)
        return s.f32;
    else
        return static_cast<T>(s.i64);
}

/// The place where a parameter's value lies: the argument itself, or what it points to (nullptr when the
/// caller does not want the value).
inline void *place(const Field &parameter, const Slot &argument) noexcept {
    return parameter.indirect ? argument.pointer : const_cast<Slot *>(&argument);
}

struct Family {
    const char *name; // "JOBM"
    int32_t major;
    int32_t minor;
};

/// What the first word of a reply is.
enum class Answer : uint8_t {
    Result, // a TanvoroResult
    Count,  // the count itself when it is not negative, else a TanvoroResult
    None,   // nothing: the version queries
};

/// A remote procedure, as both ends of the wire know it.
struct Procedure {
    const char *name;
    const Family *family;
    Fields parameters;
    const char *first_fingerprint;
    const char *second_fingerprint;
    Answer answer = Answer::Result;
    bool one_way = false;
    bool names = false; // the answer names what the server has made: a session, a job, a file ...
};

/// All remote procedures, in the order of their names. The interface compiler writes them; the client
/// library and the print server each link a copy.
std::span<const Procedure *const> procedures() noexcept;
const Procedure *find_procedure(std::string_view name) noexcept;

} // namespace tanvoro
