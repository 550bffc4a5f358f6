// Small tools on texts and files that tests everywhere need.
#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

// Empty for a file that cannot be read.
inline std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline bool Contains(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
}

inline std::string Repeat(std::string_view text, int count) {
    std::string repeated;
    while (count-- > 0) {
        repeated += text;
    }
    return repeated;
}

// Other text in place of the first match, which must be there.
inline std::string Replaced(std::string text, std::string_view old, std::string_view replacement) {
    const std::size_t at = text.find(old);
    EXPECT_NE(at, text.npos) << old << " is not in " << text;
    return at == text.npos ? text : text.replace(at, old.size(), replacement);
}

inline std::string WithoutCr(std::string_view text) {
    std::string lines(text);
    std::erase(lines, '\r');
    return lines;
}

// The same bytes every time; the fewer different ones, the better they compress.
inline std::string Noise(std::size_t size, unsigned different = 256) {
    std::mt19937 random(static_cast<unsigned>(size));
    std::string bytes(size, '\0');
    std::ranges::generate(bytes, [&] { return static_cast<char>(random() % different); });
    return bytes;
}
