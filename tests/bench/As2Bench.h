// What the two halves of as2_bench share.
#pragma once

#include "as2/sender/SenderHost.h"
#include "bench/Measuring.h"

// 1 GB, or AS2_BENCH_GB.
inline void WritePayload(const std::string& path) {
    const char* gigabytes = std::getenv("AS2_BENCH_GB");
    const std::string block = Noise(1 << 20);
    std::ofstream file(path, std::ios::binary);
    // Counts in blocks of 1 MiB: AS2_BENCH_GB=2 gives 2048 of them, all the same block. Text that
    // is no number becomes 0 in atoi and leaves the file empty.
    for (int left = 1024 * (gigabytes == nullptr ? 1 : std::atoi(gigabytes)); left > 0; --left) {
        file << block;
    }
}

inline void Print(const char* name, double seconds) {
    std::printf("%-28s %6.2f s; most memory so far %ld MB\n", name, seconds,
                PeakKilobytes() / 1024);
}
