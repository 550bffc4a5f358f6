// A real server for one test, in a temporary folder and on free ports:
//
//     peers::Server proxy;
//     ASSERT_TRUE(proxy.Start({.arguments = {"tinyproxy", "-d", "-c", "@FOLDER@/conf"},
//                              .files = {{"conf", "Listen 127.0.0.1\nPort @PORT@\n"}}}));
//     Connect("127.0.0.1", proxy.Port());
//
// Tell the server to stay in the foreground, and to listen on 127.0.0.1 or ::1. It ends with this
// object, or with the test (Process.h); if the test has failed, its log is shown.
//
// In arguments, variables and files these words are replaced:
//     @PORT@, @PORT2@, ...  its ports
//     @FOLDER@              its folder, which is also where it runs
//     @PACKAGES@            the unpacked packages, as in "@PACKAGES@/usr/lib/apache2/modules"
//     @USER@, @GROUP@       who runs it, and as numbers @UID@, @GID@
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "peers/Port.h"
#include "peers/Process.h"

namespace peers {

struct ServerSetup {
    std::vector<std::string> arguments{};    // as in Command
    std::vector<std::string> environment{};  // as in Command
    // Name in the folder, and content. Only the owner may read them, or run those that start
    // with "#!".
    std::map<std::string, std::string> files{};
    // Tools that run once, with the same variables, when the files are there. Each must succeed.
    std::vector<std::vector<std::string>> preparation{};
    // The server is ready when it listens on all of these, and its log holds the text.
    std::vector<Transport> ports{Transport::Tcp};
    std::string readyText{};
    // For servers that refuse root or treat it differently: a test of root runs them as "nobody".
    bool ordinaryUser = false;
};

class Server {
public:
    Server() = default;
    ~Server();

    // Returns when the server is ready. One that ends before is tried again on other ports, since
    // a stranger may have taken them. After Stop it starts again on the ports that it had.
    [[nodiscard]] testing::AssertionResult Start(const ServerSetup& setup);
    void Stop();

    int Port(std::size_t index = 0) const { return ports_.at(index).Number(); }
    // Can be filled before Start.
    const TempFolder& Folder() const { return folder_; }
    // Gives all in the folder to the server's user, as Start does: for files that came later.
    void HandOverFolder() const;

    // Replaces the words above.
    std::string Expand(std::string text) const;
    // Runs a tool in the server's folder, with its variables, and with the words replaced.
    Result Run(const std::vector<std::string>& arguments, std::string_view input = {}) const;

    // After Start: to type to the server, or to wait for its output.
    Process& Program() { return process_.value(); }
    // Its output and errors, then the files "*.log" of its folder.
    std::string Log() const;

private:
    void ChooseUser();
    void WriteFiles() const;
    Command MakeCommand(const std::vector<std::string>& arguments) const;
    testing::AssertionResult Prepare() const;
    bool IsReady() const;

    ServerSetup setup_;
    TempFolder folder_;
    std::optional<TempFolder> packagesCopy_;
    std::deque<peers::Port> ports_;
    Launch launch_{.ownsFolder = true};
    std::map<std::string, std::string> userWords_;
    std::optional<Process> process_;
};

}  // namespace peers
