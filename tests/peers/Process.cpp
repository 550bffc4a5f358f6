/*
 * Runs each program below a keeper process and collects what it writes in memory files. The
 * constructor finds the program, builds one command line for the whole chain and spawns it. From
 * then on keeper_ holds the state: it is nonzero until Reap has fetched the exit code, and
 * IsRunning, Wait, WaitForOutput and Stop all depend on that. If nothing could be started it stays
 * 0, so that waiting returns kCannotRun at once.
 */
#include "peers/Process.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <thread>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <spawn.h>
#include <sys/mman.h>
#include <unistd.h>

#include "peers/keeper.h"
#include "platform/files/file.h"

namespace peers {

namespace {

using platform::Descriptor;

// The packages come first, so an unpacked program wins over the system's. The empty root then
// gives the plain folders, such as "/usr/sbin".
std::vector<std::string> ProgramFolders(const std::string& packages) {
    std::vector<std::string> folders;
    for (const std::string& root : {packages, std::string()}) {
        for (const char* folder : {"/usr/sbin", "/usr/bin", "/sbin", "/bin"}) {
            folders.push_back(root + folder);
        }
    }
    return folders;
}

// Those one level down as well: the architecture's, and the ones that servers keep to themselves.
std::vector<std::string> LibraryFolders(const std::string& packages) {
    std::vector<std::string> folders;
    for (const char* folder : {"/usr/lib", "/lib"}) {
        folders.push_back(packages + folder);
        std::error_code missing;
        // With the error code, a folder that does not exist gives an empty range instead of an
        // exception.
        for (const auto& entry : std::filesystem::directory_iterator(packages + folder, missing)) {
            if (entry.is_directory(missing)) {
                folders.push_back(entry.path());
            }
        }
    }
    return folders;
}

// "/a" and "/b" give "/a:/b". No colon may stand at either end, because an empty entry would mean
// the working folder.
std::string SearchPath(const std::vector<std::string>& folders) {
    std::string path;
    for (const std::string& folder : folders) {
        path += (path.empty() ? "" : ":") + folder;
    }
    return path;
}

// Empty when there is none.
std::string FindProgram(const std::string& name, const std::string& packages) {
    if (name.starts_with('/')) {
        return access(name.c_str(), X_OK) == 0 ? name : "";
    }
    for (const std::string& folder : ProgramFolders(packages)) {
        if (const std::string path = folder + "/" + name; access(path.c_str(), X_OK) == 0) {
            return path;
        }
    }
    return "";
}

// The keeper starts setpriv, which becomes env, which becomes the program.
std::vector<std::string> KeeperWords(const std::string& program, const Command& command,
                                     const Launch& launch) {
    const std::string folder = command.folder.empty() ? "/" : command.folder;
    // The keeper learns of the folder only when it owns it; otherwise the word is empty but still
    // holds its place.
    std::vector<std::string> words = {PEER_KEEPER, launch.ownsFolder ? command.folder : ""};
    if (!launch.user.empty()) {
        const passwd* user = getpwnam(launch.user.c_str());
        // Changing the user clears a parent-death signal set earlier, so setpriv has to set it
        // after the change. Without --clear-groups the program would keep root's further groups.
        words.insert(words.end(), {"/usr/bin/setpriv", "--reuid", launch.user, "--regid",
                                   user == nullptr ? "" : std::to_string(user->pw_gid),
                                   "--clear-groups", "--pdeathsig", "KILL"});
    }
    // An ignored signal stays ignored across exec, so --default-signal undoes what the test may
    // have passed on.
    words.insert(
        words.end(),
        {"/usr/bin/env", "--default-signal", "--chdir", folder, "HOME=" + folder, "LANG=C.UTF-8",
         "PATH=" + SearchPath(ProgramFolders(launch.packages)),
         "LD_LIBRARY_PATH=" + SearchPath(LibraryFolders(launch.packages)),
         "PYTHONPATH=" + launch.packages + "/usr/lib/python3/dist-packages", "PYTHONUNBUFFERED=1"});
    // For env the last assignment of a name counts, so a command can replace the values above,
    // PATH included.
    words.insert(words.end(), command.environment.begin(), command.environment.end());
    words.push_back(program);
    // The first argument is left out, as the full path found for it has just taken its place.
    words.insert(words.end(), command.arguments.begin() + 1, command.arguments.end());
    return words;
}

// Unlike a pipe, it never makes its writer wait.
int MemoryFile() {
    const int fd = memfd_create("peer", MFD_CLOEXEC);
    EXPECT_EQ(fcntl(fd, F_SETFL, O_APPEND), 0) << std::strerror(errno);
    return fd;
}

// The program shares the file's offset, so this reads with pread, which does not move it. The
// result is a snapshot: a program that still runs may add more.
std::string ContentOf(const Descriptor& file) {
    std::string content;
    char block[65536];
    for (ssize_t count = 0; (count = pread(file.Get(), block, sizeof(block),
                                           static_cast<off_t>(content.size()))) > 0;) {
        content.append(block, static_cast<std::size_t>(count));
    }
    return content;
}

// Both ends close on exec. If a writing end leaked into another program, the reader would not see
// the end of its input after this side has closed.
void OpenPipe(std::optional<Descriptor>& reader, std::optional<Descriptor>& writer) {
    int ends[2] = {-1, -1};
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0) << std::strerror(errno);
    reader.emplace(ends[0]);
    writer.emplace(ends[1]);
}

}  // namespace

std::string PackagesFolder() {
    return std::filesystem::weakly_canonical(PEER_PACKAGES);
}

// The condition is asked before the clock, so it gets at least one chance even with a time-out of
// 0. The steady clock is not upset when the system's time is set.
bool WaitUntil(const std::function<bool()>& condition, int timeoutSeconds) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(timeoutSeconds);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) {
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return true;
}

Result Run(const Command& command, std::string_view input, int timeoutSeconds) {
    Process process(command, {.input = input, .separateErrors = true});
    const int exitCode = process.Wait(timeoutSeconds);
    return {exitCode, process.Output(), process.Errors()};
}

Process::Process(const Command& command, const Launch& launch)
    : name_(command.arguments.at(0)),
      output_(MemoryFile()),
      errors_(MemoryFile()),
      exitCode_(kCannotRun) {
    // An empty input also counts as given: the program then meets its end at once. Only a missing
    // one opens the pipe that Type needs.
    if (launch.input) {
        const int fd = inputReader_.emplace(MemoryFile()).Get();
        EXPECT_GE(platform::WriteBytes(fd, launch.input->data(), launch.input->size()), 0);
        // The program inherits the offset, which writing has moved to the end; without this it
        // would read nothing.
        EXPECT_EQ(platform::SeekTo(fd, 0, SEEK_SET), 0);
    } else {
        OpenPipe(inputReader_, inputWriter_);
    }
    const std::string program = FindProgram(name_, launch.packages);
    if (program.empty()) {
        ADD_FAILURE() << name_ << " is missing: name its package in scripts/packages, and run "
                      << "scripts/peers.";
        return;
    }
    Spawn(KeeperWords(program, command, launch), launch.separateErrors);
}

Process::~Process() {
    Stop();
}

void Process::Spawn(std::vector<std::string> words, bool separateErrors) {
    std::vector<char*> arguments;
    for (std::string& word : words) {
        arguments.push_back(word.data());
    }
    arguments.push_back(nullptr);
    // Nothing of the test's environment reaches the keeper; env adds the variables for the program
    // later.
    char* noEnvironment[] = {nullptr};

    // The copy lies above the numbers that are given out here, so none overwrites it too early.
    const Descriptor report(fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, kReportFd + 1));
    std::optional<Descriptor> lifelineReader;
    OpenPipe(lifelineReader, lifeline_);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // The descriptors opened here close on exec, but their copies do not. So of these the keeper
    // gets only the three standard ones, the lifeline and the report.
    posix_spawn_file_actions_adddup2(&files, inputReader_->Get(), STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, output_.Get(), STDOUT_FILENO);
    // With one file for both, errors and output stay in the order in which they were written.
    posix_spawn_file_actions_adddup2(&files, (separateErrors ? errors_ : output_).Get(),
                                     STDERR_FILENO);
    posix_spawn_file_actions_adddup2(&files, lifelineReader->Get(), kLifelineFd);
    posix_spawn_file_actions_adddup2(&files, report.Get(), kReportFd);

    // In a session of its own the keeper outlives a signal to the test's whole group.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    const int error =
        posix_spawn(&keeper_, arguments[0], &files, &attributes, arguments.data(), noEnvironment);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    // posix_spawn returns the error instead of setting errno, and may leave any value in keeper_.
    // Zero keeps Stop from signalling a process that is not ours.
    if (error != 0) {
        keeper_ = 0;
        ADD_FAILURE() << arguments[0] << ": " << std::strerror(error);
    }
}

void Process::Type(std::string_view text) {
    ASSERT_TRUE(inputWriter_) << "The input of " << name_ << " is closed.";
    EXPECT_GE(platform::WriteBytes(inputWriter_->Get(), text.data(), text.size()), 0);
}

void Process::CloseInput() {
    inputWriter_.reset();
}

std::string Process::Output() const {
    return ContentOf(output_);
}

std::string Process::Errors() const {
    return ContentOf(errors_);
}

bool Process::WaitForOutput(std::string_view text) {
    const auto written = [&] { return Output().find(text) != std::string::npos; };
    // The second look is needed: the program may write the text and end between the first look and
    // IsRunning.
    return WaitUntil([&] { return written() || !IsRunning(); }) && written();
}

// With WNOHANG a keeper that still runs gives 0, and nothing changes. Otherwise the exit code is
// stored and keeper_ cleared, because the system may soon give that number to another process. If
// waiting itself fails, the code is kCannotRun.
void Process::Reap(int waitOptions) {
    int status = 0;
    pid_t ended = 0;
    do {
        ended = waitpid(keeper_, &status, waitOptions);
    } while (ended < 0 && errno == EINTR);
    if (ended != 0) {
        exitCode_ = ended > 0 ? ExitCodeOf(status) : kCannotRun;
        keeper_ = 0;
    }
}

bool Process::IsRunning() {
    if (keeper_ != 0) {
        Reap(WNOHANG);
    }
    return keeper_ != 0;
}

int Process::Wait(int timeoutSeconds) {
    if (!WaitUntil([this] { return !IsRunning(); }, timeoutSeconds)) {
        // Stopping comes before the report, so that the message holds all that was written.
        Stop();
        ADD_FAILURE() << name_ << " did not end in time:\n" << Output() << Errors();
    }
    return exitCode_;
}

void Process::Stop() {
    if (keeper_ != 0) {
        // Until it is reaped, even a keeper that has ended keeps its number, so the signal cannot
        // reach a stranger. The wait after it has no time limit.
        kill(keeper_, SIGTERM);
        Reap(0);
    }
}

}  // namespace peers
