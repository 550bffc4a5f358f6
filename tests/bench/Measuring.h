// What most benchmarks need.
#pragma once

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include <sys/resource.h>

// A figure of work that has failed would say nothing.
inline void Require(bool succeeded) {
    if (!succeeded) {
        std::fputs("the work that is measured has failed\n", stderr);
        std::exit(1);
    }
}

template <class Work>
double Seconds(Work&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The most memory that this process has had so far.
inline long PeakKilobytes() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}
