// The client against scripted bytes.
#include "TempFolder.h"
#include "components/internet/MllpHosts.h"

namespace {

class MllpClientTest : public testing::Test {
protected:
    MllpClientTest() { Connect(); }
    void Connect() {
        EXPECT_EQ(client.Connect(listener.Port()), 0);
        peer = listener.Accept();
    }
    void SetTimeoutMillis(int millis) {
        client.Config("TimeoutInMilliseconds=True");
        client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, millis);
    }

    RawSocket listener = RawSocket::Listener();
    RawSocket peer;
    MllpClientHost client;
};

TEST_F(MllpClientTest, EachSendGetsItsAnswer) {
    peer.Write(kAck);
    EXPECT_EQ(client.Send(std::string("a\0b", 3)), 0);
    peer.Write(kNak);
    EXPECT_EQ(client.Send(""), 670);
    EXPECT_EQ(client.LastError(), "Negative commit acknowledgement (NAK) received from server.");
    const std::string sent = Frame(std::string("a\0b", 3)) + Frame("");
    EXPECT_TRUE(client.Until([&] { return peer.Received() == sent; }));
    peer.Close();
    client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, 0);
    EXPECT_EQ(client.Send("c"), 10057);
    EXPECT_EQ(client.Send("d"), 1117);
}

TEST_F(MllpClientTest, ALateAnswerIsThatOfItsOwnMessage) {
    SetTimeoutMillis(30);
    EXPECT_EQ(client.Send("late"), -1);
    EXPECT_TRUE(client.LastError().starts_with("Timeout.")) << client.LastError();
    peer.Write(kAck);
    SetTimeoutMillis(0);
    client.on[QUORVELEDI_MLLPCLIENT_ON_LOG] = [&](void** parameters) {
        if (std::string_view(static_cast<char*>(parameters[1])).ends_with("acknowledgement.")) {
            peer.Write(kNak);
        }
    };
    EXPECT_EQ(client.Send("refused"), 670);
    client.on.clear();

    // While one is still owed, nobody could tell for which message the next one is.
    SetTimeoutMillis(30);
    EXPECT_EQ(client.Send("silence"), -1);
    EXPECT_EQ(client.LastError(), "Timeout.");
    EXPECT_EQ(client.Send("never leaves"), 1117);
    EXPECT_FALSE(client.IsConnected());
    EXPECT_EQ(peer.ReadToEnd(), Frame("late") + Frame("refused") + Frame("silence"));
}

TEST_F(MllpClientTest, WhatWasSetLastIsSent) {
    const TempFolder folder;
    const std::string file = folder.Put("order", "file");
    const auto set = [&](int property, const std::string& value) {
        EXPECT_EQ(client.Set(property, value), 0);
    };
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 1);
    set(QUORVELEDI_MLLPCLIENT_INPUT_FILE, file);
    EXPECT_EQ(client.Send("data"), 0);
    set(QUORVELEDI_MLLPCLIENT_INPUT_FILE, file);
    EXPECT_EQ(client.Send(""), 0);  // which only removes itself
    EXPECT_TRUE(client.Until([&] { return peer.Received() == Frame("data") + Frame("file"); }));
}

// The server restarts while the client is idle, under both versions.
TEST_F(MllpClientTest, ACloseThatHasArrivedIsSeenBeforeTheFirstByte) {
    for (const int version : {1, 2}) {
        client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, version);
        peer.Write(kAck);
        peer.Close();
        EXPECT_EQ(client.Send("lost"), 10057);
        EXPECT_FALSE(client.IsConnected());
        EXPECT_EQ(client.disconnections.back(), "0 OK");
        Connect();
    }
}

TEST_F(MllpClientTest, AReplyFromAHandlerTakesTheFirstAnswer) {
    client.on[QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER] = [&](void**) {
        EXPECT_EQ(client.Send("reply"), 0);
    };
    peer.Write(Frame("question"));
    ASSERT_TRUE(client.Until([&] { return peer.Received() == Frame("reply") + kAck; }));
    peer.Write(kAck + kNak);
    EXPECT_EQ(client.Send("next"), 670);
}

TEST_F(MllpClientTest, AHandlerCanInterruptTheWait) {
    client.on[QUORVELEDI_MLLPCLIENT_ON_START_TRANSFER] = [&](void**) {
        client.CallWith(QUORVELEDI_MLLPCLIENT_DO_INTERRUPT);
    };
    client.Config("LogLevel=0");
    peer.Write(Frame(std::string(5000, 'x')));
    EXPECT_EQ(client.Send("a"), -1);
    EXPECT_EQ(client.LastError(), "Interrupted.");
    EXPECT_TRUE(client.Until([&] { return client.messages.size() == 1; }));
}

TEST_F(MllpClientTest, NothingLeavesBeforeTheFileIsKnownToBeThere) {
    const TempFolder folder;
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 1);
    client.Set(QUORVELEDI_MLLPCLIENT_INPUT_FILE, folder.At("missing"));
    EXPECT_EQ(client.Send(""), 3);
    EXPECT_EQ(client.LastError(), "Cannot open file for reading. (" + folder.At("missing") +
                                      ": No such file or directory)");
    client.Set(QUORVELEDI_MLLPCLIENT_INPUT_FILE, folder.Put("message", "from a file"));
    EXPECT_EQ(client.Send(""), 0);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, 0);
    EXPECT_EQ(client.Send(""), 702);
    ASSERT_EQ(client.Disconnect(), 0);
    EXPECT_EQ(peer.ReadToEnd(), Frame("from a file"));
}

TEST_F(MllpClientTest, ATimeOutInMidFrameCloses) {
    SetTimeoutMillis(30);
    EXPECT_EQ(client.Send(LargeText()), 301);
    EXPECT_EQ(client.LastError(), "Timeout.");
    EXPECT_EQ(client.disconnections, Lines{"301 Timeout."});
    EXPECT_FALSE(peer.ReadToEnd().ends_with("\x1C\r"));
}

TEST_F(MllpClientTest, WithoutATimeoutTheRestIsKeptAndNothingGetsInsideIt) {
    client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, 0);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 1);
    const std::string text = LargeText();
    ASSERT_EQ(client.Send(text), 0);
    EXPECT_EQ(client.Send("too early"), 10035);
    EXPECT_EQ(client.Disconnect(), 10035);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 2);
    peer.Write(Frame("meanwhile"));
    ASSERT_TRUE(client.Until([&] { return client.messages.size() == 1; }));
    ASSERT_TRUE(client.Until([&] { return peer.Received().ends_with(kAck); }));
    EXPECT_TRUE(peer.Received() == Frame(text) + kAck);
    EXPECT_EQ(client.Disconnect(), 0);
}

TEST_F(MllpClientTest, AnUnfinishedFrameEndsWithItsConnectionOrItsTime) {
    client.Config("ReceiveTimeout=1");
    peer.Write("\x0Bstale");
    peer.Close();
    ASSERT_TRUE(client.Until([&] { return !client.IsConnected(); }));
    EXPECT_EQ(client.Bytes(QUORVELEDI_MLLPCLIENT_OUTPUT_DATA), "stale");
    Connect();
    peer.Write("\x1C\r\x0Bslow");
    ASSERT_TRUE(client.Until([&] { return client.errors.size() == 2; }));
    EXPECT_EQ(client.errors[0],
              "671 Data received prior to receiving a start block character; ignoring... "
              "(HexEncoded Data: 1c0d).");
    EXPECT_TRUE(client.errors[1].starts_with("671 Receive Timeout. Server failed"));
    EXPECT_EQ(client.messages, Lines{});
    EXPECT_EQ(peer.Received(), "");
}

TEST_F(MllpClientTest, LogsEachStep) {
    Lines log;
    client.on[QUORVELEDI_MLLPCLIENT_ON_LOG] = [&](void** parameters) {
        log.push_back(static_cast<char*>(parameters[2]) +
                      (" " + std::string(static_cast<char*>(parameters[1]))));
    };
    client.Config("LogLevel=2");
    peer.Write(kAck + Frame("hi"));
    ASSERT_EQ(client.Send("abc"), 0);
    EXPECT_EQ(
        log,
        (Lines{
            "INFO Beginning outgoing data transfer.",
            "VERBOSE Sending data from InputData (3 bytes).",
            "INFO MLLP version 2 protocol in use; must wait for a commit acknowledgement.",
            "VERBOSE Receiving 9 bytes of data.",
            "VERBOSE Received a start block character.",
            "VERBOSE Received a start block character.",
            "VERBOSE Received 2 bytes of data.",
            "INFO Writing received data to OutputData.",
            "VERBOSE Received an end block character.",
            "VERBOSE Received an EOL character.",
            "INFO MLLP version 2 protocol in use; sending positive commit acknowledgement (ACK).",
            "INFO Received data successfully.",
            "INFO Received a positive commit acknowledgement (ACK).",
            "INFO Sent data successfully.",
        }));
}

TEST_F(MllpClientTest, ResetClosesAndRestoresTheDefaults) {
    EXPECT_EQ(client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 3), 202);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 1);
    client.Config("StartBlockChar=0x3c");
    for (const char* value : {"", "abc", "-1", "0x", "1 2"}) {
        EXPECT_EQ(client.Config(std::string("StartBlockChar=") + value), "error 432") << value;
    }
    EXPECT_EQ(client.Config("StartBlockChar"), "0x3c");
    client.Config("StartBlockChar=316");  // its low eight bits are the same
    EXPECT_EQ(client.Config("StartBlockChar"), "316");
    ASSERT_EQ(client.Send("a"), 0);
    ASSERT_EQ(client.CallWith(QUORVELEDI_MLLPCLIENT_DO_RESET), 0);
    EXPECT_EQ(peer.ReadToEnd(), "<a\x1C\r");
    EXPECT_EQ(client.Config("StartBlockChar"), "0x0B");
    EXPECT_EQ(client.Number(QUORVELEDI_MLLPCLIENT_VERSION), 2);
    EXPECT_EQ(client.Number(QUORVELEDI_MLLPCLIENT_TIMEOUT), 60);
    EXPECT_EQ(client.Bytes(QUORVELEDI_MLLPCLIENT_INPUT_DATA), "");
}

TEST_F(MllpClientTest, DisconnectTellsWhenTheOutputThatItWaitsForIsLost) {
    client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, 0);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 1);
    ASSERT_EQ(client.Send(LargeText()), 0);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, 100);
    peer.Reset();
    EXPECT_EQ(client.Disconnect(), 10054);
    EXPECT_FALSE(client.IsConnected());
}

TEST_F(MllpClientTest, ATimeoutSetInAHandlerBoundsTheRunningWait) {
    client.on[QUORVELEDI_MLLPCLIENT_ON_LOG] = [&](void**) { SetTimeoutMillis(30); };
    EXPECT_EQ(client.Send("unanswered"), -1);
}

}  // namespace
