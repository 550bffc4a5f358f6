// peer_keeper FOLDER PROGRAM [ARGUMENT ...]
//
// Stands between a test and a program that it starts, and leaves none of that program's processes
// behind: not when the program ends, not when the test sends SIGTERM, and not when the test dies.
// In the last case it also does what the test no longer can: it shows the program's log and removes
// FOLDER, unless that is empty. Its exit code is the program's.
#include "peers/keeper.h"

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using namespace peers;

pid_t ParentOf(const std::filesystem::path& process) {
    std::ifstream status(process / "status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("PPid:")) {
            return std::stoi(line.substr(5));
        }
    }
    return 0;
}

// The children of each killed process become ours, also those that left the session.
void EndDescendants() {
    while (waitpid(-1, nullptr, WNOHANG) >= 0) {
        std::error_code error;
        for (std::filesystem::directory_iterator entry("/proc", error), end; entry != end;
             entry.increment(error)) {
            const pid_t process = std::atoi(entry->path().filename().c_str());
            if (process > 0 && ParentOf(entry->path()) == getpid() && kill(process, SIGKILL) == 0) {
                waitpid(process, nullptr, 0);
            }
        }
    }
}

pid_t StartProgram(char** arguments) {
    const pid_t program = fork();
    if (program == 0) {
        sigset_t none;
        sigemptyset(&none);
        sigprocmask(SIG_SETMASK, &none, nullptr);
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        setpgid(0, 0);  // some servers signal their whole group
        closefrom(kLifelineFd);
        execv(arguments[0], arguments);
        std::perror(arguments[0]);
        _exit(kCannotRun);
    }
    return program;
}

// Returns when the program has ended, or is to be ended.
int Watch(pid_t program, const sigset_t& signals) {
    pollfd watched[] = {{kLifelineFd, POLLIN, 0}, {signalfd(-1, &signals, 0), POLLIN, 0}};
    signalfd_siginfo received{};
    while (poll(watched, 2, -1) > 0 && watched[0].revents == 0 &&
           read(watched[1].fd, &received, sizeof(received)) > 0 && received.ssi_signo == SIGCHLD) {
        int status = 0;
        for (pid_t ended = 0; (ended = waitpid(-1, &status, WNOHANG)) > 0;) {
            if (ended == program) {
                return ExitCodeOf(status);
            }
        }
    }
    return kEndedByTest;
}

bool TestHasDied() {
    pollfd lifeline{kLifelineFd, POLLIN, 0};
    return poll(&lifeline, 1, 0) > 0;
}

void ShowLog() {
    dprintf(kReportFd, "The test died. The log of its peer:\n");
    char block[4096];
    ssize_t count = 0;
    for (off_t at = 0; (count = pread(STDERR_FILENO, block, sizeof(block), at)) > 0; at += count) {
        dprintf(kReportFd, "%.*s", static_cast<int>(count), block);
    }
}

}  // namespace

int main(int count, char** arguments) {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int number : {SIGCHLD, SIGTERM, SIGINT, SIGHUP, SIGPIPE}) {
        sigaddset(&signals, number);
    }
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    if (count < 3 || prctl(PR_SET_CHILD_SUBREAPER, 1) != 0) {
        return kCannotRun;
    }
    const pid_t program = StartProgram(arguments + 2);
    const int exitCode = program < 0 ? kCannotRun : Watch(program, signals);
    EndDescendants();
    if (TestHasDied() && arguments[1][0] != '\0') {
        std::error_code ignored;
        std::filesystem::remove_all(arguments[1], ignored);
        ShowLog();
    }
    return exitCode;
}
