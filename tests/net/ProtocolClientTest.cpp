/*
 * Drives a ProtocolClient against a peer that the test plays itself, on one loopback connection.
 * The steps given to WhileWaiting act for the peer during the client's blocking calls, so they
 * must be set before the call. The first group of tests covers replies, time-outs, connecting and
 * host names; the second, with OperationClient, covers how RunOperation joins several steps into
 * one result.
 */
#include "net/ProtocolClient.h"

#include "net/SocketFixture.h"

namespace {

class ProtocolClientTest : public SocketFixture<Recorded<ProtocolClient>> {
protected:
    ProtocolClientTest() { client.SetEol("\r\n"); }
};

TEST_F(ProtocolClientTest, GivesOneReplyForEachWaitEvenAfterTheClose) {
    // Far below the 11 bytes of the first reply, which still has to come back in one piece.
    ASSERT_EQ(client.SetMaxLineLength(4), 0);
    ASSERT_EQ(client.ConnectTo("127.0.0.1", listener.Port()), 0);
    peer = listener.Accept();
    WhileWaiting([&] {
        if (peer.Received() == "QUIT now\r\n") {
            // Clearing makes the step act only once, however often it is run.
            peer.Received().clear();
            peer.Write("221-so long\r\n221 bye\r\n");
            peer.Close();
        }
    });
    ASSERT_EQ(client.SendCommand("QUIT", "now"), 0);
    EXPECT_EQ(client.Reply().View(), "221-so long");
    // Lets the client notice the close while the second reply is still unread; that reply must
    // survive it, and only the wait after it fails.
    client.DrainEvents();
    ASSERT_EQ(client.WaitForReply(), 0);
    EXPECT_EQ(client.Reply().View(), "221 bye");
    EXPECT_EQ(client.WaitForReply(), 301);
    EXPECT_FALSE(client.IsConnected());
}

TEST_F(ProtocolClientTest, ATimeOutLeavesTheConnection) {
    Connect();
    client.SetTimeout(30, true);
    Configure(client, "TimeoutInMilliseconds=True");
    EXPECT_EQ(client.SendCommand("NOOP"), 301);
    EXPECT_STREQ(client.LastErrorText(), "Timeout.");
    EXPECT_TRUE(client.IsConnected());
}

TEST_F(ProtocolClientTest, AnAbsoluteTimeOutEndsAReplyThatKeepsComing) {
    Connect();
    Configure(client, "TimeoutInMilliseconds=True");
    Configure(client, "AbsoluteTimeout=True");
    client.SetTimeout(30, true);
    // Outside RunOperation the test has to start the clock itself.
    client.StartTimeoutClock();
    // No line end ever comes, so the reply never completes, yet bytes keep arriving. Only a limit
    // on the whole wait can end this. Offer, unlike Write, accepts that the system takes nothing.
    WhileWaiting([&] { peer.Offer("x"); });
    EXPECT_EQ(client.WaitForReply(), 301);
}

TEST_F(ProtocolClientTest, AResetInsideTheWaitIsNoReply) {
    Connect();
    WhileWaiting([&] { client.Init(); });
    EXPECT_EQ(client.WaitForReply(), 301);
}

TEST_F(ProtocolClientTest, AFailedConnectHasItsCodeAndText) {
    // Bound but not listening: it keeps the port from others, and the system refuses the
    // connection. 10061 is the Winsock number for that.
    const RawSocket deaf = RawSocket::Open();
    EXPECT_EQ(client.ConnectTo("127.0.0.1", deaf.Port()), 10061);
    EXPECT_STREQ(client.LastErrorText(), "[10061] Connection refused");
    EXPECT_FALSE(client.IsSocketOpen());
}

TEST_F(ProtocolClientTest, ConnectionTimeoutBoundsOnlyTheConnect) {
    // The listener plays a proxy that never answers.
    client.SetFirewallType(3);
    // The system completes the connection without an Accept, so what runs out is the wait for the
    // proxy's answer. Port 1 is only the target named to the proxy.
    client.SetFirewallPort(listener.Port());
    ASSERT_EQ(client.SetFirewallHost("127.0.0.1"), 0);
    client.SetTimeout(3600, true);
    Configure(client, "ConnectionTimeout=1");
    EXPECT_EQ(client.ConnectTo("127.0.0.1", 1), 301);
    EXPECT_STREQ(client.LastErrorText(), "Timeout.");
    EXPECT_FALSE(client.IsSocketOpen());
    // The shorter limit must not replace the general one.
    EXPECT_EQ(client.GetTimeout(), 3600);
}

TEST_F(ProtocolClientTest, AnInternationalNameIsSoughtInItsAsciiForm) {
    ASSERT_EQ(client.SetFirewallHost("127.0.0.1"), 0);  // which would look it up
    client.SetFirewallType(2);
    ASSERT_EQ(client.SetRemoteHost("*müller.example"), 0);
    EXPECT_EQ(client.RemoteHostName(), "xn--mller-kva.example");
    // In this code page 0xFC is "ü", so the same name must come out as from the UTF-8 spelling
    // above.
    client.SetCodePage(1252);
    ASSERT_EQ(client.SetRemoteHost("m\xFCller.example"), 0);
    EXPECT_EQ(client.RemoteHostAsSet(), "xn--mller-kva.example");
    // What is no name leads nowhere, and not to the last server.
    client.SetCodePage(99999);
    EXPECT_EQ(client.SetRemoteHost("m\xFCller.example"), 434);
    EXPECT_EQ(client.RemoteHostAsSet(), "");
}

class OperationClient : public Recorded<ProtocolClient> {
public:
    static constexpr Failure kBusy{143, "Busy."};

    // Passing kBusy makes a refused nested call recognizable by its 143.
    int Run(const std::function<int()>& work) { return RunOperation(kBusy, work); }
    int FailWith(int code, const char* text) { return Fail(code, text); }
};

class OperationTest : public SocketFixture<OperationClient> {};

TEST_F(OperationTest, OneRunsAtATimeAndItsFirstFailureIsTheResult) {
    EXPECT_EQ(client.Run([&] {
        // The refused inner call does not count as a failure of the outer one, whose result is 7:
        // the first Fail wins over the 8 that is returned.
        EXPECT_EQ(client.Run([] { return 0; }), 143);
        client.FailWith(7, "first");
        return client.FailWith(8, "second");
    }),
              7);
    EXPECT_STREQ(client.LastErrorText(), "first");
    EXPECT_EQ(client.Run([&] {
        // A failure that is only reported is forgiven when the work returns 0, and its text is
        // gone too.
        client.ReportFailure(9, "excused");
        return 0;
    }),
              0);
    EXPECT_STREQ(client.LastErrorText(), "");
}

TEST_F(OperationTest, AnInterruptionOutlastsTheStepsThatFollow) {
    EXPECT_EQ(client.Run([&] {
        // The listener would take the connection, so only the earlier interruption can make this
        // fail.
        client.InterruptOperation();
        return client.ConnectTo("127.0.0.1", listener.Port());
    }),
              301);
    EXPECT_STREQ(client.LastErrorText(), "Interrupted.");
    EXPECT_FALSE(client.IsSocketOpen());
}

TEST_F(OperationTest, OutOfMemoryLeavesNoHalfExchange) {
    Connect();
    // The return type is spelled out because a lambda that only throws would return void and not
    // fit the function type. The exception must end inside RunOperation, as code 200 and with the
    // connection closed.
    EXPECT_EQ(client.Run([]() -> int { throw std::bad_alloc(); }), 200);
    EXPECT_FALSE(client.IsSocketOpen());
    EXPECT_FALSE(client.IsBusy());
}

TEST_F(OperationTest, AnAbsoluteTimeOutCountsForAllSteps) {
    Connect();
    Configure(client, "TimeoutInMilliseconds=True");
    Configure(client, "AbsoluteTimeout=True");
    client.SetTimeout(60, true);
    // Each reply is in time, and all of them together are not.
    WhileWaiting([&] { peer.Offer("x\n"); });
    EXPECT_EQ(client.Run([&] {
        for (;;) {
            // The loop has no end of its own: it returns with the first wait that fails, once the
            // 60 milliseconds for the whole operation are used up.
            RETURN_IF_ERROR(client.WaitForReply());
        }
    }),
              301);
    EXPECT_STREQ(client.LastErrorText(), "Timeout.");
}

}  // namespace
