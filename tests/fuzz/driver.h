// What a fuzz target offers to libFuzzer and to the driver that runs it as an ordinary test.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size);

/// Valid inputs of the target, from which others are made by small changes.
std::vector<std::string> valid_inputs();
