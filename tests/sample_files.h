// Bytes and local files for the tests that move them.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <unistd.h>

namespace tanvoro {

/// Bytes of which no two parts are alike.
inline std::string pattern(size_t size) {
    std::string bytes(size, '\0');
    uint32_t state = 12345;
    for (char &byte : bytes) {
        state = state * 1664525 + 1013904223;
        byte = static_cast<char>(state >> 24);
    }
    return bytes;
}

inline std::string contents(const std::string &name) {
    std::ifstream file(name, std::ios::binary);
    EXPECT_TRUE(file) << name;
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void store(const std::string &name, const std::string &bytes) {
    std::ofstream(name, std::ios::binary) << bytes;
}

/// A folder of the test's own, which goes with everything in it.
class SampleFolder {
protected:
    SampleFolder() : folder(testing::TempDir() + "sample files " + std::to_string(getpid())) {
        std::filesystem::create_directory(folder);
    }
    ~SampleFolder() { std::filesystem::remove_all(folder); }

    std::string local(const std::string &name) const { return folder + "/" + name; }

    /// A local file with these bytes.
    std::string given(const std::string &bytes) const {
        store(local("given"), bytes);
        return local("given");
    }

    const std::string folder;
};

} // namespace tanvoro
