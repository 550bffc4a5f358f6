// Other programs in tests: Run for a tool that comes to its end, Process for one that works while
// the test goes on, and Server (Server.h) for one that listens.
//
// Programs are looked for among the packages that scripts/peers has unpacked, then in the system's
// own folders, never along the user's PATH: "python3" is Debian's. A missing one fails the test.
// Whatever a program starts ends with it, and with the test, even when that crashes or is killed.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <sys/types.h>

#include "platform/files/NativePath.h"

namespace peers {

// Only a broken test waits so long.
inline constexpr int kPatienceSeconds = 120;

struct Command {
    std::vector<std::string> arguments{};  // the first is the program: a name or a full path
    // "NAME=value". Nothing is inherited; PATH, LD_LIBRARY_PATH and PYTHONPATH lead to the unpacked
    // packages, and HOME is the working folder.
    std::vector<std::string> environment{};
    std::string folder{};  // the working folder; "/" when empty
};

struct Result {
    int exitCode = 0;  // 128 + its number after a signal
    std::string output;
    std::string errors;
};

// Where the packages are unpacked: their "/usr/lib/x" is PackagesFolder() + "/usr/lib/x".
std::string PackagesFolder();

// Asks again and again; false when the time is over.
[[nodiscard]] bool WaitUntil(const std::function<bool()>& condition,
                             int timeoutSeconds = kPatienceSeconds);

// Runs a tool to its end. One that outlasts the time fails the test.
Result Run(const Command& command, std::string_view input = {},
           int timeoutSeconds = kPatienceSeconds);

// What Run and Server choose for a process.
struct Launch {
    std::optional<std::string_view> input{};  // all of it; without, the input stays open for Type
    bool separateErrors = false;
    std::string user{};  // only root can name one
    std::string packages = PackagesFolder();
    bool ownsFolder = false;  // when the test dies, the folder is removed and the output shown
};

class Process {
public:
    explicit Process(const Command& command, const Launch& launch = {});
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;
    ~Process();

    // Writes to the program's input; waits while more than a pipe holds is unread.
    void Type(std::string_view text);
    void CloseInput();

    // So far. The output includes the errors, unless they were to be separate.
    std::string Output() const;
    std::string Errors() const;
    // False when the program ends, or the time is over, without having written the text.
    [[nodiscard]] bool WaitForOutput(std::string_view text);

    bool IsRunning();
    // The exit code. A program that outlasts the time is stopped, and fails the test.
    int Wait(int timeoutSeconds = kPatienceSeconds);
    // Kills all its processes, and returns when they are gone.
    void Stop();

private:
    void Spawn(std::vector<std::string> words, bool separateErrors);
    void Reap(int waitOptions);

    std::string name_;
    platform::Descriptor output_;
    platform::Descriptor errors_;
    // The reading end stays open here too, so that typing to a program that has ended raises no
    // SIGPIPE.
    std::optional<platform::Descriptor> inputReader_;
    std::optional<platform::Descriptor> inputWriter_;
    std::optional<platform::Descriptor> lifeline_;
    pid_t keeper_ = 0;
    int exitCode_;
};

}  // namespace peers
