// What the two halves of as2_bench share.
#pragma once

#include <sys/resource.h>

#include <chrono>
#include <cstdio>

#include "as2/sender/SenderHost.h"

// 1 GB, or AS2_BENCH_GB.
inline void WritePayload(const std::string& path) {
    const char* gigabytes = std::getenv("AS2_BENCH_GB");
    const std::string block = Noise(1 << 20);
    std::ofstream file(path, std::ios::binary);
    for (int left = 1024 * (gigabytes == nullptr ? 1 : std::atoi(gigabytes)); left > 0; --left) {
        file << block;
    }
}

inline double Seconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline void Print(const char* name, double seconds) {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    std::printf("%-28s %6.2f s; most memory so far %ld MB\n", name, seconds,
                usage.ru_maxrss / 1024);
}
