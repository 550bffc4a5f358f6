// The page of results holds for whoever wants to know what a number means, so every number that the
// hosts of these tests get must be on it.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <string>

inline std::set<int> ReadResultsPage() {
    std::set<int> codes;
    std::ifstream page(TEST_DATA "/../../docs/results.md");
    std::string line;
    while (std::getline(page, line) && line != "## Every component") {
        // Advice and warnings come first, which are no lists of results.
    }
    while (std::getline(page, line)) {
        if (line.starts_with("| ") && line.find_first_of("-0123456789") == 2) {
            codes.insert(std::stoi(line.substr(2)));
        }
    }
    return codes;
}

inline void ExpectOnResultsPage(int code) {
    // The system's own numbers are passed on too, as the page says. This one stands for all
    // failures that have no other.
    constexpr int kGeneralFailure = 31;
    static const std::set<int> codes = ReadResultsPage();
    EXPECT_TRUE(codes.contains(code) || code == kGeneralFailure)
        << "docs/results.md lacks " << code;
}
