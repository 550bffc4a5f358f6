// What Process and the program peer_keeper agree on.
#pragma once

#include <csignal>

#include <sys/wait.h>

namespace peers {

inline constexpr int kLifelineFd = 3;  // a pipe whose other end closes when the test dies
inline constexpr int kReportFd = 4;    // the test's own error output

// Exit codes are those of a shell.
inline constexpr int kCannotRun = 127;
inline constexpr int kEndedByTest = 128 + SIGKILL;

inline int ExitCodeOf(int waitStatus) {
    return WIFEXITED(waitStatus) ? WEXITSTATUS(waitStatus) : 128 + WTERMSIG(waitStatus);
}

}  // namespace peers
