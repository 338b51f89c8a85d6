// Runs a fuzz target over a fixed set of inputs: its valid ones, each of them with small changes, and random bytes.
// Given the name of a folder, it writes the valid inputs there instead, for libFuzzer to start from.
#include "driver.h"

#include <cstdio>
#include <cstring>
#include <fstream>
#include <random>

namespace {

constexpr int changes_per_input = 60;
constexpr int random_inputs = 20000;

using Random = std::minstd_rand;

size_t below(Random &random, size_t end) {
    return end == 0 ? 0 : random() % end;
}

/// A number that lengths and counts go wrong with.
uint32_t awkward_number(Random &random) {
    static constexpr uint32_t numbers[] = {0,     1,          2,          255,        256,
                                           65536, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF};
    return numbers[below(random, std::size(numbers))];
}

void change(std::string &input, Random &random) {
    const size_t at = below(random, input.size());
    const uint32_t number = awkward_number(random);
    switch (below(random, 6)) {
    case 0: input.resize(at); break;
    case 1: input.insert(at, 1 + below(random, 8), static_cast<char>(random())); break;
    case 2: input.erase(at, 1 + below(random, 8)); break;
    case 3: input.insert(at, input.substr(below(random, input.size()), below(random, 64))); break;
    case 4:
        if (at + sizeof number <= input.size()) std::memcpy(&input[at], &number, sizeof number);
        break;
    default:
        if (at < input.size()) input[at] = static_cast<char>(random());
    }
}

void run(const std::string &input) {
    // A block of its own, so that a sanitizer sees a read past the end.
    const std::vector<uint8_t> bytes(input.begin(), input.end());
    LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
}

void write_inputs(const std::string &folder) {
    int number = 0;
    for (const std::string &input : valid_inputs())
        std::ofstream(folder + "/" + std::to_string(number++), std::ios::binary) << input;
}

} // namespace

int main(int count, char **arguments) {
    if (count > 1) {
        write_inputs(arguments[1]);
        return 0;
    }
    Random random(1);
    for (const std::string &valid : valid_inputs()) {
        run(valid);
        for (int i = 0; i < changes_per_input; ++i) {
            std::string input = valid;
            for (size_t changes = 1 + below(random, 3); changes > 0; --changes) change(input, random);
            run(input);
        }
    }
    for (int i = 0; i < random_inputs; ++i) {
        std::string input(below(random, 200), '\0');
        for (char &byte : input) byte = static_cast<char>(random());
        run(input);
    }
    std::puts("no fault found");
}
