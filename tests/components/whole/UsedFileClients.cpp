// The jobs of FTP and SFTP.
#include "Texts.h"
#include "components/whole/UsedInstance.h"
#include "peers/Server.h"
#include "ssh/SshServers.h"

namespace {

// "stream 1" counts those of all jobs of an instance.
const std::vector<std::string> kOwnEachTime = {"LocalPort", "setting LocalPort",
                                               "setting SocketHandle", "stream 1", "stream 2"};
// Names stand here without an index, because Compare cuts a fact's name at '[' before the lookup:
// DirListFileName[3] is covered by DirListFileName. They excuse a difference only while the
// instance hasn't been reset.
const std::vector<std::string> kLastAnswers = {
    "DirListCount",    "DirListEntry", "DirListDirEntry",  "DirListFileName", "DirListFileSize",
    "DirListFileTime", "DirListIsDir", "DirListIsSymlink", "LastReply",       "FileTime"};

// One of the servers in Python, which print their jobs.
class FileServer final : public OtherSide {
public:
    explicit FileServer(const std::vector<std::string>& arguments) {
        // Put there before the server starts; the SFTP job "fetch" asks for a file of this name.
        server_.Folder().Put("kept", "as it was");
        EXPECT_TRUE(server_.Start({.arguments = arguments}));
    }

    int Port() const override { return server_.Port(); }
    void Begin(Ending ending) override {
        peers::AwaitEndOfClosedClients(Port());
        // Indexed by the value of Ending, so the order must follow that type. An interrupted job
        // gets "well", since there the client is the one that breaks off.
        static constexpr const char* kEndings[] = {"well", "refused", "cut", "silent", "well"};
        const std::string line =
            std::string(kEndings[static_cast<int>(ending)]) + " " + std::to_string(++jobs_) + "\n";
        server_.Program().Type(line);
        // The program's echo shows that it has taken the order before any step of the job runs.
        // The growing number makes each line unique, such as "# cut 3", so the echo of an earlier
        // job can't end the wait.
        EXPECT_TRUE(server_.Program().WaitForOutput("# " + line));
        // Taken behind the echo, whose number differs from run to run and would otherwise make
        // equal jobs look different.
        start_ = server_.Program().Output().size();
    }
    std::string Received() override { return server_.Program().Output().substr(start_); }

private:
    peers::Server server_;
    int jobs_ = 0;
    std::size_t start_ = 0;
};

}  // namespace

// Connected=0 at the head of the basics ends the connection of the job before, so each job logs in
// anew. The basics also empty StartByte and RemotePath, which the first job sets. Neighbouring
// jobs partly share a user and partly change it. "send nothing" must fail, as {folder}/none is not
// among the files that RunJob writes.
UsedComponent UsedFtp() {
    return {
        .name = "FTP",
        .basics = {"Connected=0", "Config(TimeoutInMilliseconds=False)", "Timeout=60",
                   "RemoteHost=127.0.0.1", "RemotePort={port}", "RemotePath=", "StartByte=",
                   "Overwrite=1", "Password=secret", "LocalFile=", "RemoteFile="},
        .jobs = {{"store an order",
                  {"User=a", "RemotePath=in", "LocalFile={folder}/order", "RemoteFile=order",
                   "StartByte=2", "Upload()"}},
                 {"store a stream",
                  {"User=b", "SetUploadStream(text)", "RemoteFile=text", "Upload()"}},
                 {"fetch", {"User=b", "LocalFile={folder}/got", "RemoteFile=whole", "Download()"}},
                 {"list", {"User=c", "RemoteFile=", "ListDirectoryLong()"}},
                 {"delete", {"User=c", "DeleteFile(old)"}},
                 {"send nothing",
                  {"User=c", "LocalFile={folder}/none", "RemoteFile=x", "Upload()"},
                  true}},
        .files = {{"order", "order 7"}},
        .start =
            [] {
                // The vector's type is written out because make_unique can't deduce an argument
                // from a bare braced list.
                return std::make_unique<FileServer>(
                    std::vector<std::string>{"python3", TEST_DATA "/ftp/scripted_server.py",
                                             "@PORT@", TEST_DATA "/tls", "jobs"});
            },
        .interruptedAt = "PITrail",
        .beforeReset = {"Connected=0"},
        .ownEachTime = kOwnEachTime,
        .lastAnswers = kLastAnswers,
    };
}

// Unlike those of FTP, these basics don't end a connection, so a job can meet the one its
// predecessor left, under the same user or another. SSHLogoff() runs just before a Reset. The
// survivors are looked up without "Config(", which is why SSHAcceptAnyServerHostKey stands there
// by its bare name.
UsedComponent UsedSftp() {
    return {
        .name = "SFTP",
        .basics = {"Config(TimeoutInMilliseconds=False)", "Timeout=60", "SSHHost=127.0.0.1",
                   "SSHPort={port}", "SSHPassword=secret", "Config(SSHAcceptAnyServerHostKey=1)",
                   "Overwrite=1", "LocalFile=", "RemoteFile="},
        .jobs = {{"store an order",
                  {"SSHUser=a", "LocalFile={folder}/order", "RemoteFile=order", "Upload()"}},
                 {"store a stream",
                  {"SSHUser=b", "SetUploadStream(text)", "RemoteFile=text", "Upload()"}},
                 {"fetch",
                  {"SSHUser=b", "LocalFile={folder}/got", "RemoteFile=kept", "Download()"}},
                 {"list", {"SSHUser=c", "RemoteFile=*", "ListDirectory()"}},
                 {"send nothing",
                  {"SSHUser=c", "LocalFile={folder}/none", "RemoteFile=x", "Upload()"},
                  true}},
        .files = {{"order", "order 7"}},
        .start =
            [] {
                return std::make_unique<FileServer>(std::vector<std::string>{
                    "python3", TEST_DATA "/../ssh/peers/handmade_server.py", "@PORT@",
                    SshKeys().Path(), "jobs"});
            },
        .interruptedAt = "StartTransfer",
        .beforeReset = {"SSHLogoff()"},
        .survivors = {"SSHHost", "SSHPort", "SSHAcceptAnyServerHostKey"},
        .otherAfterReset = {"Overwrite", "RemotePath", "setting ResetRemotePath",
                            "setting TimeoutInMilliseconds"},
        .ownEachTime = kOwnEachTime,
        .lastAnswers = kLastAnswers,
    };
}
