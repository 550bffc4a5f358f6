// The rows of crypto_bench and pki_bench: each runs the same work in this library and in libcrypto.
#pragma once

#include <functional>
#include <string>
#include <vector>

struct CryptoBenchRow {
    std::string name;
    // Bytes that one call works on, or 0 to count calls.
    std::size_t length;
    std::function<void()> ours;
    std::function<void()> theirs;
};

// Prints the rows that the arguments choose.
void RunBenchRows(std::initializer_list<std::vector<CryptoBenchRow>> groups, int argc, char** argv);

inline constexpr std::size_t kCryptoBenchLength = 16384;

std::vector<CryptoBenchRow> HashBenchRows();
std::vector<CryptoBenchRow> RsaBenchRows();
std::vector<CryptoBenchRow> CurveBenchRows();
std::vector<CryptoBenchRow> CipherBenchRows();
