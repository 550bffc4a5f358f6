/*
 * Times pairs of functions, ours and that of libcrypto, and prints a line with both rates and
 * their ratio for each pair. RunBenchRows picks the rows by name; Run then finds how many calls
 * fill a round for each side and keeps the fastest round. Both functions of a row must be set,
 * since calling an empty one throws.
 */
#include "bench/CryptoBench.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace {

using Clock = std::chrono::steady_clock;

double SecondsFor(const std::function<void()>& work, int calls) {
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < calls; i++) {
        work();
    }
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// As many calls as take about five milliseconds.
int CallsPerRound(const std::function<void()>& work) {
    // Doubles until a round is long enough for the clock: a call of 1 ms is tried 1, 2, 4 and then
    // 8 times, and 8 is the answer.
    int calls = 1;
    while (SecondsFor(work, calls) < 0.005) {
        calls *= 2;
    }
    return calls;
}

void Run(const CryptoBenchRow& row) {
    const int ourCalls = CallsPerRound(row.ours), theirCalls = CallsPerRound(row.theirs);
    double ours = 1e9, theirs = 1e9;
    // The two take turns, so that a busy machine slows both; the best rounds count.
    for (int round = 0; round < 40; round++) {
        ours = std::min(ours, SecondsFor(row.ours, ourCalls) / ourCalls);
        theirs = std::min(theirs, SecondsFor(row.theirs, theirCalls) / theirCalls);
    }
    // For 16384 bytes the scale is 0.016384 MB, so a call of 2 microseconds gives 8192 MB/s. The
    // ratio divides their time by ours, so above 1 we are faster.
    const double scale = row.length == 0 ? 1 : static_cast<double>(row.length) / 1e6;
    std::printf("%-24s %10.0f %10.0f %s %6.2f\n", row.name.c_str(), scale / ours, scale / theirs,
                row.length == 0 ? "1/s " : "MB/s", theirs / ours);
}

bool IsChosen(const std::string& name, int argc, char** argv) {
    // Without arguments each row runs; argv[0], the program's name, is skipped.
    return argc < 2 || std::any_of(argv + 1, argv + argc, [&](const char* part) {
               return name.find(part) != std::string::npos;
           });
}

}  // namespace

void RunBenchRows(std::initializer_list<std::vector<CryptoBenchRow>> groups, int argc,
                  char** argv) {
    std::printf("%-24s %10s %10s %11s\n", "", "ours", "libcrypto", "ratio");
    for (const auto& rows : groups) {
        for (const CryptoBenchRow& row : rows) {
            if (IsChosen(row.name, argc, argv)) {
                Run(row);
            }
        }
    }
}
