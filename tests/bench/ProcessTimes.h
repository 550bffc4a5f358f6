// Measures work in a process of its own: processor time and peak memory.
#pragma once

#include <algorithm>
#include <filesystem>
#include <functional>
#include <string>

#include <sys/wait.h>
#include <unistd.h>

#include "bench/Measuring.h"

inline std::string folder;  // its file "output" is removed before every run

// The best processor time of the runs, with that of the processes which the work has waited for.
inline double Measure(const char* name, const std::function<void()>& work, int runs = 3) {
    double best = 1e9;
    rusage usage{};
    for (int run = 0; run < runs; ++run) {
        std::filesystem::remove(folder + "/output");
        std::fflush(stdout);
        const pid_t child = fork();
        if (child == 0) {
            work();
            _exit(0);
        }
        int status = 0;
        Require(wait4(child, &status, 0, &usage) == child && status == 0);
        best = std::min(best, usage.ru_utime.tv_sec + usage.ru_stime.tv_sec +
                                  (usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6);
    }
    std::printf("%-24s %6.3f s %6.1f MB\n", name, best, usage.ru_maxrss / 1024.0);
    return best;
}
