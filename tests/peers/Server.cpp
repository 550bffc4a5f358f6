/*
 * Runs a server program for a test and reports whether it came up. Start first settles the user,
 * since the files may name it, then gets ports, writes the files, lets the tools run, hands the
 * folder over and launches. Each of these steps uses what the earlier ones stored, and Expand
 * turns that state into text for files and commands alike. process_ stays set after Stop, so the
 * log and exit code can still be read, and so a later launch can be told from the first.
 */
#include "peers/Server.h"

#include <filesystem>
#include <iostream>

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include "peers/keeper.h"

namespace peers {

namespace {

namespace fs = std::filesystem;

constexpr int kStartAttempts = 3;
constexpr char kOrdinaryUser[] = "nobody";

// Checks the folder and each one above it, as one closed parent is enough to keep others out. The
// walk ends before "/", which has no relative path. A missing folder has no permissions and so
// counts as closed.
bool EveryoneCanEnter(fs::path folder) {
    for (; folder.has_relative_path(); folder = folder.parent_path()) {
        if ((fs::status(folder).permissions() & fs::perms::others_exec) == fs::perms::none) {
            return false;
        }
    }
    return true;
}

// The search goes on behind the inserted value, so a value that contains the word is not replaced
// again. The word must not be empty, or the loop would not end.
void ReplaceAll(std::string& text, const std::string& word, const std::string& value) {
    for (std::size_t at = 0; (at = text.find(word, at)) != std::string::npos; at += value.size()) {
        text.replace(at, word.size(), value);
    }
}

}  // namespace

// Stops first, so that the log is complete. The folder still exists here, because members are
// destroyed after this body.
Server::~Server() {
    Stop();
    if (process_ && testing::Test::HasFailure()) {
        std::cout << "The log of " << setup_.arguments[0] << ":\n" << Log() << std::endl;
    }
}

testing::AssertionResult Server::Start(const ServerSetup& setup) {
    Stop();
    setup_ = setup;
    ChooseUser();
    for (int attempt = 1;; ++attempt) {
        // Ports that are already there are kept, which gives a restarted server its old ones; only
        // the missing ones are added.
        ports_.resize(setup_.ports.size());
        WriteFiles();
        // True until the first launch, so neither a retry nor a restart repeats the preparation.
        if (!process_) {
            if (testing::AssertionResult prepared = Prepare(); !prepared) {
                return prepared;
            }
        }
        // Has to follow the files and the tools, as what they create would otherwise not belong to
        // the server's user.
        HandOverFolder();
        process_.emplace(MakeCommand(setup_.arguments), launch_);
        // An early end also stops the wait, so a server that fails at once doesn't use up the
        // whole time.
        const bool inTime = WaitUntil([this] { return !process_->IsRunning() || IsReady(); });
        if (inTime && process_->IsRunning()) {
            return testing::AssertionSuccess();
        }
        Stop();
        // Only a server that ended by itself is tried again, at most twice. Other ports would not
        // help one that was too slow or could not be run.
        if (!inTime || attempt == kStartAttempts || process_->Wait() == kCannotRun) {
            return testing::AssertionFailure()
                   << setup_.arguments[0] << " did not get ready; exit code " << process_->Wait();
        }
        // Makes the resize above create new ports for the next attempt.
        ports_.clear();
    }
}

void Server::Stop() {
    if (process_) {
        process_->Stop();
    }
}

void Server::ChooseUser() {
    launch_.user = setup_.ordinaryUser && geteuid() == 0 ? kOrdinaryUser : "";
    const passwd* user = launch_.user.empty() ? getpwuid(geteuid()) : getpwnam(kOrdinaryUser);
    // Where the system has no entry for a user or group, its number also serves as its name.
    const std::string userId = std::to_string(user != nullptr ? user->pw_uid : geteuid());
    const gid_t groupId = launch_.user.empty() || user == nullptr ? getegid() : user->pw_gid;
    const group* group = getgrgid(groupId);
    userWords_ = {{"@USER@", user != nullptr ? user->pw_name : userId},
                  {"@GROUP@", group != nullptr ? group->gr_name : std::to_string(groupId)},
                  {"@UID@", userId},
                  {"@GID@", std::to_string(groupId)}};

    // A clone in root's home is closed to that user. Links are as good as a copy, and quicker.
    if (!launch_.user.empty() && fs::exists(launch_.packages) &&
        !EveryoneCanEnter(launch_.packages)) {
        // Kept in a member, because the server needs the copy for as long as it runs.
        const std::string& copy = packagesCopy_.emplace().Path();
        // Hard links can't cross file systems, hence the full copy as second choice. The shell
        // takes the two words after the script as $0 and $1.
        const Result copied = peers::Run(
            {{"sh", "-c", R"(cp -alT "$0" "$1" || cp -aT "$0" "$1")", launch_.packages, copy}});
        EXPECT_EQ(copied.exitCode, 0) << copied.errors;
        // From here on @PACKAGES@ stands for the copy too.
        launch_.packages = copy;
    }
}

void Server::WriteFiles() const {
    for (const auto& [name, content] : setup_.files) {
        fs::create_directories(fs::path(folder_.At(name)).parent_path());
        fs::permissions(folder_.Put(name, Expand(content)),
                        content.starts_with("#!") ? fs::perms::owner_all
                                                  : fs::perms::owner_read | fs::perms::owner_write);
    }
}

testing::AssertionResult Server::Prepare() const {
    for (const std::vector<std::string>& arguments : setup_.preparation) {
        if (const Result result = Run(arguments); result.exitCode != 0) {
            return testing::AssertionFailure() << testing::PrintToString(arguments)
                                               << " ended with " << result.exitCode << ":\n"
                                               << result.output << result.errors;
        }
    }
    return testing::AssertionSuccess();
}

void Server::HandOverFolder() const {
    if (!launch_.user.empty()) {
        const Result result = peers::Run({{"chown", "-R", Expand("@UID@:@GID@"), folder_.Path()}});
        EXPECT_EQ(result.exitCode, 0) << result.errors;
    }
}

// Pairs each port with the transport at the same index. The log is read only once all ports are
// served.
bool Server::IsReady() const {
    for (std::size_t index = 0; index < ports_.size(); ++index) {
        if (!ports_[index].IsServed(setup_.ports[index])) {
            return false;
        }
    }
    return Log().find(setup_.readyText) != std::string::npos;
}

std::string Server::Expand(std::string text) const {
    for (std::size_t index = 0; index < ports_.size(); ++index) {
        // The first port has no number: index 0 gives @PORT@, index 1 gives @PORT2@.
        const std::string suffix = index == 0 ? "" : std::to_string(index + 1);
        ReplaceAll(text, "@PORT" + suffix + "@", std::to_string(Port(index)));
    }
    for (const auto& [word, value] : userWords_) {
        ReplaceAll(text, word, value);
    }
    ReplaceAll(text, "@FOLDER@", folder_.Path());
    ReplaceAll(text, "@PACKAGES@", launch_.packages);
    return text;
}

Command Server::MakeCommand(const std::vector<std::string>& arguments) const {
    Command command{arguments, setup_.environment, folder_.Path()};
    // Goes through pointers, so that the words are changed in the command itself.
    for (std::vector<std::string>* words : {&command.arguments, &command.environment}) {
        for (std::string& word : *words) {
            word = Expand(word);
        }
    }
    return command;
}

Result Server::Run(const std::vector<std::string>& arguments, std::string_view input) const {
    return peers::Run(MakeCommand(arguments), input);
}

std::string Server::Log() const {
    std::string log = process_ ? process_->Output() : "";
    // Looks only at the top of the folder, not into folders below it, and in no fixed order.
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_.Path())) {
        if (entry.path().extension() == ".log") {
            log += folder_.Content(entry.path().filename().string());
        }
    }
    return log;
}

}  // namespace peers
