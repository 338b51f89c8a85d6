#include "api/discov/addresses.h"

#include "api/shared/text.h"
#include "platform/system.h"
#include "platform/trace.h"

namespace tanvoro {

namespace {

/// The numbers at the start of a text, with these separators between them. What follows is not looked at.
std::vector<long long> numbers_in(const char *text, std::string_view separators) {
    std::vector<long long> numbers;
    for (;;) {
        char *end = nullptr;
        const long long number = std::strtoll(text, &end, 10);
        if (end == text) return numbers;
        numbers.push_back(number);
        const size_t place = numbers.size() - 1;
        if (place == separators.size() || *end != separators[place]) return numbers;
        text = end + 1;
    }
}

std::optional<uint32_t> address_of(const long long *numbers) noexcept {
    uint32_t address = 0;
    for (int i = 0; i < 4; ++i) {
        if (numbers[i] < 0 || numbers[i] > 255) return std::nullopt;
        address = address << 8 | static_cast<uint32_t>(numbers[i]);
    }
    return address ? std::optional(address) : std::nullopt;
}

/// The address at which all computers of a network hear: that of one of them, with the length or the mask of what
/// they have in common.
std::optional<uint32_t> broadcast_address(const std::vector<long long> &numbers) {
    if (numbers.size() != 5 && numbers.size() != 8) return std::nullopt;
    const std::optional<uint32_t> address = address_of(numbers.data());
    if (!address) return std::nullopt;
    if (numbers.size() == 5) {
        const long long length = numbers[4];
        if (length < 0 || length > 32) return std::nullopt;
        return static_cast<uint32_t>(*address | uint64_t{UINT32_MAX} >> length);
    }
    const std::optional<uint32_t> mask = address_of(&numbers[4]);
    return mask ? std::optional(*address | ~*mask) : std::nullopt;
}

std::nullopt_t invalid(const char *what, const char *text) {
    tanvoro_print_error("ERROR: %s: %s is invalid\n", what, text);
    return std::nullopt;
}

} // namespace

std::optional<uint32_t> read_address(const char *text) {
    const std::vector<long long> numbers = numbers_in(text, "...");
    return numbers.size() == 4 ? address_of(numbers.data()) : std::nullopt;
}

std::optional<Targets> read_targets(const char *low, const char *high) {
    const std::vector<long long> numbers = numbers_in(low, ".../...");
    if (numbers.size() != 4) {
        const std::optional<uint32_t> address = broadcast_address(numbers);
        if (!address) return invalid("Directed Broadcast IP", low);
        return Targets{*address, *address, true};
    }
    const std::optional<uint32_t> last = read_address(high);
    if (!last) return invalid("ip_hi", high);
    const std::optional<uint32_t> first = read_address(low);
    if (!first) return invalid("ip_lo", low);
    return Targets{*first, *last};
}

bool is_between(const char *address, const char *low, const char *high) {
    if (equal(low, everywhere) || equal(high, everywhere)) return true;
    const std::vector<long long> place = numbers_in(address, "..."), from = numbers_in(low, "..."),
                                 to = numbers_in(high, "...");
    return place.size() == 4 && from.size() == 4 && to.size() == 4 && from <= place && place <= to;
}

bool is_local_host(const std::string &host) {
    if (host == "127.0.0.1" || host == host_name()) return true;
    const std::vector<std::string> addresses = host_addresses();
    return std::ranges::find(addresses, host) != addresses.end();
}

} // namespace tanvoro
