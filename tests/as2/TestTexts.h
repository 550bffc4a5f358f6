// What the tests of sender and receiver both ask of texts.
#pragma once

#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

inline std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline bool Has(std::string_view text, std::string_view part) {
    return text.find(part) != std::string_view::npos;
}
