// Long lists, against code that receives the same bytes and makes the same blocks of them.
#include "bench/client.h"
#include "bench/measure.h"
#include "bench/measurements.h"
#include "bench/servers.h"
#include "platform/attribute_list.h"
#include "platform/frame.h"

#include <array>
#include <memory>

namespace tanvoro::bench {

namespace {

/// Reads a reply and trusts it. An array or text has its length in front, or `absent`; a record a byte that tells
/// whether it is there. The last field comes first.
class BareDecoder {
public:
    explicit BareDecoder(const uint8_t *bytes) noexcept : next_(bytes) {}

    // Copies the value out, because it can stand at any address: after the one byte of a record
    // the next number may begin at an odd one.
    template <class T>
    T number() {
        T value;
        std::memcpy(&value, next_, sizeof value);
        next_ += sizeof value;
        return value;
    }

    // Takes a block from malloc for each text, since the library's own functions free the result
    // later, whichever read() made it. Null stands for `absent` alone: a length of 0 gives a block
    // of one byte with the terminator, a length of 3 one of four bytes, and next_ moves on by 4 +
    // 3.
    char *text() {
        const uint32_t length = number<uint32_t>();
        if (length == absent) return nullptr;
        char *text = static_cast<char *>(std::malloc(length + 1));
        std::memcpy(text, next_, length);
        text[length] = '\0';
        next_ += length;
        return text;
    }

    void text(char *buffer) {
        const uint32_t length = number<uint32_t>();
        std::memcpy(buffer, next_, length);
        buffer[length] = '\0';
        next_ += length;
    }

    template <class T>
    T *numbers() {
        // The length counts elements, not bytes. An empty array becomes null just like an absent
        // one, unlike an empty text.
        const uint32_t length = number<uint32_t>();
        if (length == absent || length == 0) return nullptr;
        T *values = static_cast<T *>(std::malloc(length * sizeof(T)));
        std::memcpy(values, next_, length * sizeof(T));
        next_ += length * sizeof(T);
        return values;
    }

    /// An array of texts or records, which `element` reads.
    template <class T>
    T **array(T *(BareDecoder::*element)()) {
        const uint32_t length = number<uint32_t>();
        if (length == absent || length == 0) return nullptr;
        T **elements = static_cast<T **>(std::malloc(length * sizeof(T *)));
        // Each call moves next_ past one element, so they have to be read in turn. A record may
        // hold arrays itself; the recursion ends at an empty or absent array or at a record whose
        // byte is 0.
        for (uint32_t i = 0; i < length; ++i) elements[i] = (this->*element)();
        return elements;
    }
    char **texts() { return array<char>(&BareDecoder::text); }

    TanvoroAttributes *attributes() {
        if (number<uint8_t>() == 0) return nullptr;
        auto *list = static_cast<TanvoroAttributes *>(std::malloc(sizeof(TanvoroAttributes)));
        // These reads must keep their order, since each one starts where the one before it
        // stopped.
        list->num_attributes = number<int32_t>();
        list->subattributes = array(&BareDecoder::attributes);
        list->locked = numbers<uint8_t>();
        list->values = texts();
        list->keys = texts();
        return list;
    }

    TanvoroValue *value() {
        if (number<uint8_t>() == 0) return nullptr;
        auto *value = static_cast<TanvoroValue *>(std::malloc(sizeof(TanvoroValue)));
        value->num_keys = number<int32_t>();
        value->keys = array(&BareDecoder::key);
        value->attrs = attributes();
        value->value = text();
        return value;
    }

    TanvoroKey *key() {
        if (number<uint8_t>() == 0) return nullptr;
        auto *key = static_cast<TanvoroKey *>(std::malloc(sizeof(TanvoroKey)));
        key->num_values = number<int32_t>();
        key->values = array(&BareDecoder::value);
        key->flags = numbers<TanvoroAttributeFlag>();
        key->type = number<TanvoroAttributeType>();
        key->attrs = attributes();
        key->name = text();
        return key;
    }

private:
    static constexpr uint32_t absent = 0xffffffff;
    // Borrowed: the reply must outlive the decoder. What the decoder returns is copied and does
    // not point into the reply.
    const uint8_t *next_;
};

/// Sends a recorded request to the print server, which has the reply at hand.
class BareClient {
public:
    BareClient(int port, const Exchange &greeting, std::string request)
        : socket_(connect_to(port)), request_(std::move(request)) {
        socket_.exchange(greeting);
    }

    /// The body of the reply.
    std::unique_ptr<uint8_t[]> ask() {
        socket_.send(request_);
        FrameHeader header;
        socket_.receive(&header, sizeof header);
        // The size is known only from the header. The block is left unzeroed, since receive()
        // fills it at once.
        auto body = std::make_unique_for_overwrite<uint8_t[]>(header.body);
        socket_.receive(body.get(), header.body);
        return body;
    }

private:
    BareSocket socket_;
    std::string request_;
};

// ---- Attribute keys

struct Keys {
    TanvoroKey **keys = nullptr;
    char **scopes = nullptr;
    int32_t number = 0;

    Keys() = default;
    Keys(const Keys &) = delete;
    Keys &operator=(const Keys &) = delete;
    // Goes by number for both arrays, so the three have to belong together. The keys are freed
    // before the array that holds them.
    ~Keys() {
        for (int32_t i = 0; i < number; ++i) ATTR_freeKey(nullptr, keys[i], nullptr);
        tanvoro_free(keys);
        freeStringList(scopes, number);
    }

    void read(TanvoroSessionHandle *session) {
        require(ATTR_getAttributeKeysEx(session, key_device, key_scope, &keys, &scopes, &number, nullptr));
    }
    // Takes the outputs of the library's call from last to first: number, scopes, keys. A result
    // other than OK throws before any of them is allocated.
    void read(BareClient &client) {
        const auto reply = client.ask();
        BareDecoder decoder(reply.get());
        require(decoder.number<TanvoroResult>());
        number = decoder.number<int32_t>();
        scopes = decoder.texts();
        keys = decoder.array(&BareDecoder::key);
    }
};

// ---- Jobs

struct JobList {
    TanvoroAttributes **attributes = nullptr;
    int32_t number = job_number;
    std::vector<std::array<char, TANVORO_JOB_ID_MAX>> ids{job_number};
    // Points into ids, which therefore must not grow or be replaced after the constructor.
    std::vector<char *> places;

    JobList() {
        for (auto &id : ids) places.push_back(id.data());
    }
    JobList(const JobList &) = delete;
    JobList &operator=(const JobList &) = delete;
    ~JobList() {
        for (int32_t i = 0; i < number; ++i) freeTanvoroAttributes(attributes[i]);
        tanvoro_free(attributes);
    }

    void read(TanvoroSessionHandle *session) {
        AttributeList selected;
        for (const char *name : job_attributes) selected.add(name, nullptr);
        require(JOBM_getJobListWithSelectedAttributes(session, 0, 0, places.data(), selected.get(), &attributes,
                                                      &number, nullptr));
    }
    void read(BareClient &client) {
        const auto reply = client.ask();
        BareDecoder decoder(reply.get());
        require(decoder.number<TanvoroResult>());
        number = decoder.number<int32_t>();
        attributes = decoder.array(&BareDecoder::attributes);
        const auto length = decoder.number<uint32_t>();
        // The ids come last, because the reply runs backwards through the call's arguments. They
        // go into the buffers made in the constructor and need no blocks of their own.
        for (uint32_t i = 0; i < length; ++i) decoder.text(places[i]);
    }
};

// The source picks the read(): a Session converts to the handle that the library takes, a
// BareClient goes to the bare one. The list is made before the watch starts and freed after the
// time is taken, so neither counts.
template <class List>
double seconds_to_read(auto &source) {
    List list;
    const Stopwatch watch;
    list.read(source);
    return watch.seconds();
}

// The growth is taken while the list holds the result, but after read() has freed what it needed
// on the way, such as the body of the bare reply. The watch ends before the list is freed, as
// locals go in reverse order.
template <class List>
double heap_growth(auto &source) {
    List list;
    const HeapWatch heap;
    list.read(source);
    return static_cast<double>(heap.growth());
}

template <class List>
void compare_reading(const Setting &setting, const std::string &what, const char *procedure, Session::Open open,
                     Session::Close close) {
    // Comes first, so that both readers can reuse the memory of earlier rounds instead of asking
    // the system for it anew.
    keep_freed_memory();
    // Lets the library read one list, to get the request that the bare client then repeats.
    const Recording recording(setting.server_port, open, close,
                              [](TanvoroSessionHandle *session) { List().read(session); });
    Client client(setting.server_port);
    Session session(client, open, close);
    BareClient baseline(setting.server_port, recording.greeting(), recording.call(procedure).request);
    print_at_most("Time to read " + what + ", against bare code",
                  compare(
                      setting.quick ? 20 : 60, [&] { return seconds_to_read<List>(session); },
                      [&] { return seconds_to_read<List>(baseline); })
                      .ratio(),
                  1.5);
    // Bytes are counted here, not time, so one reading of each does: 1,080 bytes against 1,000
    // give 1.08 and pass, 1,120 give 1.12 and miss.
    print_at_most("Memory of the result, against bare code",
                  heap_growth<List>(session) / heap_growth<List>(baseline), 1.1);
}

} // namespace

void measure_attributes(const Setting &setting) {
    compare_reading<Keys>(setting, "2,000 attribute keys with 20 values", "ATTR_getAttributeKeysEx",
                          ATTR_openSession, ATTR_closeSession);
}

// The label is plain text and does not follow job_number or job_attributes.
void measure_jobs(const Setting &setting) {
    compare_reading<JobList>(setting, "10,000 jobs with 20 attributes", "JOBM_getJobListWithSelectedAttributes",
                             JOBM_openSession, JOBM_closeSession);
}

} // namespace tanvoro::bench
