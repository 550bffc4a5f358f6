// Small tools on texts and files that tests everywhere need.
#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <string_view>

// Empty for a file that cannot be read.
inline std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline bool Contains(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
}

// The same bytes every time; the fewer different ones, the better they compress.
inline std::string Noise(std::size_t size, unsigned different = 256) {
    std::mt19937 random(static_cast<unsigned>(size));
    std::string bytes(size, '\0');
    std::ranges::generate(bytes, [&] { return static_cast<char>(random() % different); });
    return bytes;
}
