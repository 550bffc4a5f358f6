// What a host may do in its handlers, and its streams.
#include "components/sftp/SftpHost.h"
#include "net/RawSocket.h"

namespace {

class SftpHandlersTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(StartOpenSsh(server_)); }

    peers::Server server_;
};

TEST_F(SftpHandlersTest, CancelEndsInOrderAndInterruptWith301) {
    for (const std::string pipelined : {"True", "False"}) {
        SftpHost host(server_, {"AsyncTransfer=" + pipelined});
        host.ExpectRoundTrip(2000000);
        for (const bool cancels : {true, false}) {
            host.onEvent = [&](int event, void** parameters) {
                // The handler acts on the first progress event. A method is refused with 143 while
                // another runs, but a property that has to ask the server still works.
                if (event == SFTP_EVENT(TRANSFER)) {
                    EXPECT_EQ(host.Call(SFTP_DO(LIST_DIRECTORY)), 143);
                    EXPECT_TRUE(host.Number(SFTP_PROP(FILE_EXISTS)));
                    // Writing 1 into parameter 6 asks for an orderly end with code 0, while
                    // INTERRUPT breaks off with 301. The casts to void give both branches one
                    // type.
                    cancels ? void(parameters[6] = QUORVELEDI_INT(1))
                            : void(host.Call(SFTP_DO(INTERRUPT)));
                }
                return 0;
            };
            // 32768 of 2000000 bytes are 1 percent, rounded down. An interrupted transfer reports
            // its end in the pipelined mode alone.
            const std::string events = cancels || pipelined == "True" ? "<32768/1 >" : "<32768/1 ";
            EXPECT_EQ(host.Download("file"), cancels ? 0 : 301);
            EXPECT_EQ(host.transfers, events);
            EXPECT_EQ(host.folder.Content("file").size(), 32768U);
            EXPECT_EQ(host.Upload("part", Noise(2000000)), cancels ? 0 : 301);
            EXPECT_EQ(host.transfers, events);
            EXPECT_TRUE(host.IsConnected());
        }
    }
}

TEST_F(SftpHandlersTest, WhatAHandlerSetsIsForTheNextOperation) {
    peers::Server other;
    ASSERT_TRUE(StartOpenSsh(other));
    SftpHost host(server_);
    const std::string next = host.folder.Put("next", "the second");
    host.onEvent = [&](int event, void**) {
        // Every event but LOG changes the settings, so the new values are in place while the first
        // upload still runs. It must finish with those it started with.
        if (event != SFTP_EVENT(LOG)) {
            host.SetNumber(SFTP_PROP(SSH_PORT), other.Port());
            host.Set(SFTP_PROP(SSH_PASSWORD), "secret");
            host.Set(SFTP_PROP(SSH_ENCRYPTION_ALGORITHMS), "3des-cbc");  // which sshd refuses
            host.Set(SFTP_PROP(LOCAL_FILE), next);
            host.Set(SFTP_PROP(REMOTE_FILE), "second");
            host.Config("TransferMode=0");
            EXPECT_EQ(host.Call(SFTP_DO(UPLOAD)), 143);
        }
        return 0;
    };
    ASSERT_OK(host, Upload("first", "content"));
    host.onEvent = nullptr;
    // Now the handler's values count, and the cipher that sshd refuses makes the logon fail. With
    // another cipher the same call sends the file "next" to the other server under the name
    // "second".
    EXPECT_NE(host.Call(SFTP_DO(UPLOAD)), 0);
    ASSERT_OK(host, Set(SFTP_PROP(SSH_ENCRYPTION_ALGORITHMS), "aes128-ctr"));
    ASSERT_OK(host, Call(SFTP_DO(UPLOAD)));
    EXPECT_EQ(server_.Folder().Content("first") + other.Folder().Content("second"),
              "contentthe second");
    EXPECT_FALSE(std::filesystem::exists(server_.Folder().At("second")) ||
                 std::filesystem::exists(other.Folder().At("first")));
}

TEST_F(SftpHandlersTest, AJobLeavesNothingToTheNext) {
    SftpHost host(server_);
    const auto stored = [&](const std::string& name) { return server_.Folder().Content(name); };
    std::filesystem::create_directories(server_.Folder().At("d/e"));
    server_.HandOverFolder();
    ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), server_.Folder().At("d")));
    ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), "e"));  // no logon between them: it goes on
    ASSERT_OK(host, Upload("file", "0"));
    EXPECT_EQ(stored("d/e/file"), "0");
    host.Call(SFTP_DO(SSH_LOGOFF));
    // Both rounds start after a logoff with the path at d/e, and "d" must still lead to d/file and
    // not to a folder below d/e.
    for (const std::string content : {"1", "2"}) {
        ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), "d"));  // after a session: from the home folder
        ASSERT_OK(host, Upload("file", content));
        EXPECT_EQ(stored("d/file"), content);
        ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), "e"));  // in the session: it goes on
        ASSERT_OK(host, Upload("file", content));
        EXPECT_EQ(stored("d/e/file"), content);
        host.Call(SFTP_DO(SSH_LOGOFF));
        EXPECT_EQ(host.Text(SFTP_PROP(REMOTE_PATH)), "d/e");
    }
    ASSERT_OK(host, Upload("file", "as long"));
    EXPECT_EQ(host.Int64(SFTP_PROP(FILE_ATTR_SIZE)), 7);
    server_.Folder().Put("d/e/file", "it has grown");
    // Seven bytes went up and the file has twelve now, so the size must be asked of the server and
    // not remembered from the upload.
    EXPECT_EQ(host.Int64(SFTP_PROP(FILE_ATTR_SIZE)), 12);
    ASSERT_OK(host, Set(SFTP_PROP(FILE_ATTR_PERMISSIONS_OCTAL), "600"));
    ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), ".."));
    // d/file holds "2" from the last round, hence one byte. The size known for d/e/file must not
    // pass to it.
    EXPECT_EQ(host.Int64(SFTP_PROP(FILE_ATTR_SIZE)), 1);  // of the file of that name in this folder

    // The server alone knows where ".." leads behind a link, and after a logoff that still holds.
    std::filesystem::create_directory_symlink("d/e", server_.Folder().At("link"));
    host.Call(SFTP_DO(SSH_LOGOFF));
    ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), "."));
    ASSERT_OK(host, CallWith(SFTP_DO(SSH_LOGON), "127.0.0.1", server_.Port()));
    ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), "link"));
    // The link leads to d/e, so its parent is d. Shortening "link/.." as text would give the home
    // folder instead.
    ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), ".."));
    host.Call(SFTP_DO(SSH_LOGOFF));
    ASSERT_OK(host, Upload("behind", "a link"));
    EXPECT_EQ(stored("d/behind"), "a link");

    host.SetInt64(SFTP_PROP(START_BYTE), 3);
    host.Config("TransferredDataLimit=3");
    host.Call(SFTP_DO(RESET));
    EXPECT_EQ(host.Int64(SFTP_PROP(START_BYTE)), 0);
    EXPECT_EQ(host.Config("TransferredDataLimit"), "0");
}

TEST_F(SftpHandlersTest, TheRestOfAQueueServesNoOtherDirection) {
    SftpHost host(server_, {"SimultaneousTransferLimit=1"});
    for (const char* name : {"a", "b", "c"}) {
        host.CallWith(SFTP_DO(QUEUE_FILE), host.folder.Put(name, name).c_str(), name);
    }
    host.onEvent = [&](int event, void**) {
        // With one transfer at a time, the interrupt after the first end leaves b and c in the
        // queue.
        return event == SFTP_EVENT(END_TRANSFER) ? host.Call(SFTP_DO(INTERRUPT)) : 0;
    };
    EXPECT_EQ(host.Call(SFTP_DO(UPLOAD)), 301);
    host.onEvent = nullptr;
    // The files left in the queue are bound to the upload, so a download is refused, with an error
    // that names the way out.
    EXPECT_EQ(host.Download("a"), 1107);
    EXPECT_NE(host.LastError().find("ResetQueue"), std::string::npos);
    ASSERT_OK(host, Call(SFTP_DO(UPLOAD)));
    EXPECT_EQ(server_.Folder().Content("c"), "c");
    ASSERT_OK(host, Download("a"));

    // Without the rest, the queue may serve any direction.
    for (const int method : {SFTP_DO(RESET_QUEUE), SFTP_DO(RESET)}) {
        SftpHost other(server_);
        // The upload fails before it moves a file, so the entry stays in the queue until the
        // method under test drops it.
        other.SetNumber(SFTP_PROP(SSH_PORT), 1);  // where nobody listens
        other.CallWith(SFTP_DO(QUEUE_FILE), "x", "x");
        EXPECT_NE(other.Call(SFTP_DO(UPLOAD)), 0);
        other.Call(method);
        other.SetNumber(SFTP_PROP(SSH_PORT), server_.Port());
        other.Set(SFTP_PROP(SSH_USER), "tester");
        other.Set(SFTP_PROP(SSH_PASSWORD), "secret");
        other.CallWith(SFTP_DO(QUEUE_FILE), other.folder.At("a").c_str(), "a");
        ASSERT_OK(other, Call(SFTP_DO(DOWNLOAD)));
        EXPECT_EQ(other.folder.Content("a"), "a");
    }
}

// In every event of a logon, an upload, a download and a listing, one after the other.
TEST(SftpHandlersEverywhereTest, MayInterruptLogOffResetAndDestroy) {
    peers::Server server;
    ASSERT_TRUE(StartPythonSsh(server, "asyncssh_server"));
    // Stops at the first failure, and also as soon as the component is destroyed, when no method
    // may be called. isGone is a reference because a handler changes it during the call.
    const auto work = [](SftpHost& host, const bool& isGone) {
        int code = host.Upload("file", "content");
        code = code != 0 || isGone ? code : host.Download("file");
        return code != 0 || isGone ? code : host.Call(SFTP_DO(LIST_DIRECTORY));
    };
    for (const int action :
         std::initializer_list<int>{SFTP_DO(INTERRUPT), SFTP_DO(SSH_LOGOFF), SFTP_DO(RESET), 0}) {
        bool hasActed = true;
        // Each action is tried in every third event, from an offset that depends on its number,
        // until a run has too few events to reach the place. Action 0 stands for Destroy.
        for (int place = action % 3; hasActed; place += 3) {
            SCOPED_TRACE(testing::Message() << "method " << action << " in event " << place);
            SftpHost host(server, {"LogLevel=2"});
            int count = 0;
            bool isGone = hasActed = false;
            host.onEvent = [&](int, void**) {
                if (count++ == place) {
                    hasActed = true;
                    isGone = action == 0;
                    isGone ? host.Destroy() : void(host.Call(action));
                }
                return 0;
            };
            const int code = work(host, isGone);
            EXPECT_TRUE(code == 0 || code == 301 || code == 1001 || action == SFTP_DO(RESET))
                << code;
            // After an interrupt or a logoff the same host must do the whole work again. Reset is
            // left out because it clears the user that a new logon needs, and a destroyed
            // component can do nothing.
            if (!isGone && action != SFTP_DO(RESET)) {
                host.onEvent = nullptr;
                EXPECT_EQ(work(host, isGone), 0) << host.LastError();
            }
        }
    }
}

// Until the server answers, only a neighbour on the same thread has events.
TEST(SftpHandlersEverywhereTest, InterruptEndsAConnectThatNobodyAnswers) {
    // This socket listens and never accepts. Once its queue is full, a further connect gets no
    // answer at all.
    RawSocket full = RawSocket::Open();
    ASSERT_EQ(listen(full.Descriptor(), 0), 0);
    const RawSocket waiting = RawSocket::To(full.Port());  // the only one that has room
    ComponentHost client(EXPORTS_OF(SFTP)), neighbour(EXPORTS_OF(MLLPServer));
    neighbour.handler = [&](int event, void**) {
        return event == QUORVELEDI_MLLPSERVER_ON_CONNECTED ? client.Call(SFTP_DO(INTERRUPT)) : 0;
    };
    neighbour.Set(QUORVELEDI_MLLPSERVER_LOCAL_HOST, "127.0.0.1");
    ASSERT_EQ(neighbour.SetNumber(QUORVELEDI_MLLPSERVER_LISTENING, 1), 0);
    // The guest connects before the logon, but its event comes when events are handled, which is
    // inside the client's waiting call.
    const RawSocket guest = RawSocket::To(neighbour.Number(QUORVELEDI_MLLPSERVER_LOCAL_PORT));
    client.SetNumber(SFTP_PROP(TIMEOUT), 5);
    EXPECT_EQ(client.CallWith(SFTP_DO(SSH_LOGON), "127.0.0.1", full.Port()), 301);
    // A timeout gives 301 as well, so the text has to tell the two apart.
    EXPECT_EQ(client.LastError(), "Interrupted.");
}

TEST_F(SftpHandlersTest, ResetKeepsTheConnectionAndRelativeNames) {
    SftpHost host(server_, {"SSHCompressionAlgorithms=zlib@openssh.com"});
    host.SetNumber(SFTP_PROP(OVERWRITE), 0);
    ASSERT_OK(host, Logon());
    ASSERT_OK(host, Call(SFTP_DO(RESET)));
    EXPECT_EQ(host.Text(SFTP_PROP(REMOTE_PATH)) + host.Text(SFTP_PROP(SSH_USER)), "");
    // The user name is gone, so this has to go over the connection that Reset left open,
    // compression included.
    host.ExpectRoundTrip(1000);
    EXPECT_EQ(host.Call(SFTP_DO(LIST_DIRECTORY)), 1106);
}

TEST_F(SftpHandlersTest, AnUploadInRealTimeWaitsForItsFile) {
    SftpHost host(server_, {"RealTimeUpload=True"});
    host.onEvent = [&](int event, void**) {
        // True just once, after the first block: the blocks then read "first second", and the file
        // does not grow again.
        if (event == SFTP_EVENT(TRANSFER) && host.blocks == "first") {
            std::ofstream(host.folder.At("file"), std::ios::app) << " second";
        }
        return 0;
    };
    ASSERT_OK(host, Upload("file", "first"));
    EXPECT_EQ(server_.Folder().Content("file"), "first second");
    // The final length is unknown, so the percentage is -1; the bytes go from 5 to 12 with the
    // seven of " second".
    EXPECT_EQ(host.transfers, "<5/-1 12/-1 >");
}

// As a handler of SSHCustomAuth does it: each result goes straight into the next method.
TEST(SftpPacketMethodsTest, BuildAndReadAPacket) {
    ComponentHost host(EXPORTS_OF(SFTP));
    const auto slot = [](const char* text) { return const_cast<char*>(text); };
    // Arguments come first in the array and the result takes the place after them, with its length
    // at the same index of the sizes.
    void* decode[2] = {slot("320000000161")};
    int decodeSizes[2] = {};
    ASSERT_EQ(host.CallRaw(SFTP_DO(DECODE_PACKET), 1, decode, decodeSizes), 0);
    void* add[4] = {decode[1], slot("sb"), slot("620063")};
    int addSizes[4] = {decodeSizes[1]};
    ASSERT_EQ(host.CallRaw(SFTP_DO(SET_SSH_PARAM), 3, add, addSizes), 0);
    void* encode[2] = {add[3]};
    int encodeSizes[2] = {addSizes[3]};
    ASSERT_EQ(host.CallRaw(SFTP_DO(ENCODE_PACKET), 1, encode, encodeSizes), 0);
    EXPECT_EQ(TextOf(encode[1]), "32000000016100000003620063");
    void* read[3] = {add[3], slot("%s,s")};
    int readSizes[3] = {addSizes[3]};
    ASSERT_EQ(host.CallRaw(SFTP_DO(GET_SSH_PARAM_BYTES), 2, read, readSizes), 0);
    EXPECT_EQ(std::string_view(static_cast<char*>(read[2]), static_cast<std::size_t>(readSizes[2])),
              std::string_view("b\0c", 3));
}

// A host stream kept in memory: reads go through bytes from position, writes are added at the end.
// Of may cast down to Stream because this table belongs to Stream objects alone.
struct Stream : QuorvelEDI_HostStream {
    explicit Stream(std::string text) : QuorvelEDI_HostStream{&kTable}, bytes(std::move(text)) {}

    static Stream& Of(QuorvelEDI_HostStream* self) { return *static_cast<Stream*>(self); }
    // Hands out at most 1000 bytes at a time, so a reader must cope with short reads; 0 is the end
    // of the data. The position moves even when the read then reports failure, and it must not
    // exceed the size, for copy would throw.
    static int Read(QuorvelEDI_HostStream* self, void* buffer, int count) {
        const std::size_t got =
            Of(self).bytes.copy(static_cast<char*>(buffer),
                                static_cast<std::size_t>(std::min(count, 1000)), Of(self).position);
        Of(self).position += got;
        return Of(self).fails ? -1 : static_cast<int>(got);
    }
    static int Write(QuorvelEDI_HostStream* self, const void* buffer, int count) {
        Of(self).bytes.append(static_cast<const char*>(buffer), static_cast<std::size_t>(count));
        return Of(self).fails ? -1 : count;
    }
    static void Close(QuorvelEDI_HostStream* self) { ++Of(self).closes; }
    static std::int64_t Length(QuorvelEDI_HostStream* self) { return std::ssize(Of(self).bytes); }
    // Refuses to move, so the component has to do without going back or jumping ahead.
    static std::int64_t Seek(QuorvelEDI_HostStream*, std::int64_t, int) { return -1; }
    static constexpr QuorvelEDI_HostStreamTable kTable{nullptr, Read,    Write,   Close,   Length,
                                                       Seek,    nullptr, nullptr, nullptr, nullptr};

    std::string bytes;
    std::size_t position = 0;
    int closes = 0;
    bool fails = false;
};

TEST_F(SftpHandlersTest, StreamsStandInForTheLocalFile) {
    Stream source(Noise(50000)), target("");
    SftpHost host(server_);
    host.usesStreams = true;
    host.CallWith(SFTP_DO(SET_UPLOAD_STREAM), static_cast<QuorvelEDI_HostStream*>(&source));
    host.CallWith(SFTP_DO(SET_DOWNLOAD_STREAM), static_cast<QuorvelEDI_HostStream*>(&target));
    ASSERT_OK(host, Move(SFTP_DO(UPLOAD), "file"));
    ASSERT_OK(host, Download("file"));
    EXPECT_TRUE(target.bytes == source.bytes);
    // The product is 1 only if each stream was closed exactly once.
    EXPECT_EQ(source.closes * target.closes, 1);
    EXPECT_FALSE(std::filesystem::exists(host.folder.At("file")));

    source.fails = target.fails = true;
    EXPECT_EQ(host.Download("file"), 7);
    EXPECT_EQ(host.Move(SFTP_DO(UPLOAD), "file"), 6);
    host.SetInt64(SFTP_PROP(START_BYTE), 9);
    EXPECT_EQ(host.Move(SFTP_DO(UPLOAD), "file"), 305);
    EXPECT_EQ(host.errors, "305 Failed to skip '9' bytes for upload stream. file\n");

    source.fails = false;  // it is not at its start any more, and cannot go back
    EXPECT_EQ(host.Move(SFTP_DO(UPLOAD), "file"), 10);
    EXPECT_FALSE(host.transfers.ends_with('>'));

    const int closes = source.closes + target.closes;
    host.usesStreams = false;  // a name that is written later takes their place
    host.ExpectRoundTrip(100);
    EXPECT_EQ(source.closes + target.closes, closes);
}

TEST_F(SftpHandlersTest, AFileThatIsCutDuringItsUploadFailsIt) {
    SftpHost host(server_);
    host.onEvent = [&](int event, void**) {
        if (event == SFTP_EVENT(START_TRANSFER)) {
            // The upload began with a file of 500000 bytes, and now 100 are left; a remote file
            // cut short must not pass for success.
            std::filesystem::resize_file(host.folder.At("file"), 100);
        }
        return 0;
    };
    EXPECT_EQ(host.Upload("file", Noise(500000)), 10);
    EXPECT_FALSE(host.transfers.ends_with('>'));
}

TEST_F(SftpHandlersTest, TheCallbackServesAStreamAndMayFail) {
    enum { kRead = 500, kWrite, kSeek };
    Stream source(Noise(50000)), target("");
    std::size_t failsAt = 20000;
    SftpHost host(server_);
    host.onEvent = [&](int event, void** parameters) {
        // Reads and writes use the second length for their count, in both directions. Other events
        // get the first, which they leave alone, because a reference must refer to something.
        int& count = const_cast<int*>(host.lengths)[event == kRead || event == kWrite ? 1 : 0];
        if (event == kRead) {
            count = Stream::Read(&source, parameters[1], count);
        } else if (event == kWrite) {
            count = Stream::Write(&target, parameters[1], count);
        } else if (event == kSeek) {
            source.position = *static_cast<std::size_t*>(parameters[1]);
        }
        // Reads bring at most 1000 bytes, so with a limit of 20000 the first failure comes when
        // the position passes it, at 21000 if the blocks asked for are no smaller.
        return event <= kWrite && event >= kRead && source.position > failsAt ? 1 : 0;
    };
    host.usesStreams = true;
    host.CallWith(SFTP_DO(SET_UPLOAD_STREAM), 1);
    host.CallWith(SFTP_DO(SET_DOWNLOAD_STREAM), 1);
    EXPECT_EQ(host.Move(SFTP_DO(UPLOAD), "file"), 6);  // a failed read is not the end of the data
    EXPECT_FALSE(host.transfers.ends_with('>'));

    failsAt = SIZE_MAX;
    ASSERT_OK(host, Move(SFTP_DO(UPLOAD), "file"));  // from the start again
    ASSERT_OK(host, Download("file"));
    EXPECT_TRUE(target.bytes == source.bytes);
    // The source stands at 50000 after its upload, so with a limit of 0 the very next write fails.
    failsAt = 0;
    EXPECT_EQ(host.Download("file"), 7);
    host.Destroy();  // which closes the streams
}

TEST_F(SftpHandlersTest, LocalNamesAreInTheCodePage) {
    SftpHost host(server_, {"CodePage=1252", "PreserveFileTime=True"});
    host.folder.Put("für", "content");
    // The byte FC is ü in code page 1252, while the file on disk has its UTF-8 name, so the
    // component must convert.
    host.Set(SFTP_PROP(LOCAL_FILE), host.folder.At("f\xFCr"));
    host.Set(SFTP_PROP(REMOTE_FILE), " two  blanks ");
    ASSERT_OK(host, Call(SFTP_DO(UPLOAD)));
    EXPECT_EQ(server_.Folder().Content(" two  blanks "), "content");
    // The literal is split because the hex escape would run on into the c that follows.
    host.Set(SFTP_PROP(LOCAL_FILE), host.folder.At("zur\xFC"
                                                   "ck"));
    ASSERT_OK(host, Call(SFTP_DO(DOWNLOAD)));
    // The errors are added to the content, so a failure to set the file time under the converted
    // name would show too.
    EXPECT_EQ(host.folder.Content("zurück") + host.errors, "content");
}

}  // namespace
