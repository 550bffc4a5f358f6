// Whatever fails: what a partner gets confirmed is stored, whole and once.
#include "as2/receiver/ReceiverHost.h"
#include "components/internet/MllpHosts.h"
#include "faults/FailingCalls.h"

namespace {

class MessageJobsTest : public testing::TestWithParam<FailingCalls::Kind> {};

TEST_P(MessageJobsTest, AnAs2MessageIsStoredOnce) {
    // The added header asks for a receipt, without which there would be no confirmation to hold
    // against the stored file.
    const std::string request =
        PlainRequest("the order", "Disposition-Notification-To: partner\r\n");
    for (FailingCalls calls(GetParam()); calls.Next();) {
        ReceiverHost receiver("");
        receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
        // With the detection of duplicates on, the retry below meets the hardest case: the first
        // attempt may have stored the order although it gave an error.
        receiver.Configure({"DetectDuplicates=1", "LogOptions=errors"});
        ASSERT_EQ(receiver.SetBytes(RECEIVER(REQUEST), request), 0);
        const int code = calls.Run([&] { return receiver.Call(RECEIVER(DO_PROCESS_REQUEST)); });
        SCOPED_TRACE(calls.Name());
        const Files whole{{"order.edi", "the order"}};
        // Else it may be stored, but the partner has no receipt.
        const bool isConfirmed = Contains(receiver.Text(RECEIVER(RECEIPT_MDN)), "; processed\r\n");
        // Either sign binds the receiver. A receipt that says "processed" requires the stored
        // order even when the call itself gave an error.
        if (code == 0 || isConfirmed) {
            EXPECT_EQ(receiver.Stored(), whole);
        }
        EXPECT_EQ(receiver.Process(request), 0) << receiver.LastError();  // the partner's retry
        // The retry must bring the order if it was missing and must not add a second file if it
        // was there, so the same single file is expected both times.
        EXPECT_EQ(receiver.Stored(), whole);
    }
}

// A failure in the first selection once left no certificate, and nothing to ask for one.
TEST_P(MessageJobsTest, AStoreWithoutSubjectSignsAfterAnyFailure) {
    const std::string request = PlainRequest(
        "the order",
        "Disposition-Notification-Options: signed-receipt-protocol=required, pkcs7-signature\r\n");
    for (FailingCalls calls(GetParam()); calls.Next();) {
        ReceiverHost receiver("");
        // Only the store is set and no subject, so the receiver has to select a certificate by
        // itself.
        receiver.SetBytes(RECEIVER(CERT_STORE), partner::KeyFile("partner.pem"));
        ASSERT_EQ(receiver.SetBytes(RECEIVER(REQUEST), request), 0);
        // The code is dropped, since parsing may succeed or fail. What counts is that the same
        // instance then processes the request and signs its receipt, as the request demands.
        calls.Run([&] { return receiver.Call(RECEIVER(DO_PARSE_REQUEST)); });
        EXPECT_EQ(receiver.Process(request), 0) << calls.Name() << receiver.LastError();
        EXPECT_TRUE(Contains(receiver.Receipt().headers, "multipart/signed")) << calls.Name();
    }
}

// The next message would go to the last partner.
TEST_P(MessageJobsTest, AUrlThatIsNotTakenLeavesNone) {
    const std::string next = "http://the-next-partner.invalid/as2";
    for (FailingCalls calls(GetParam()); calls.Next();) {
        ComponentHost sender(EXPORTS_OF(AS2Sender));
        ASSERT_EQ(sender.Set(QUORVELEDI_AS2SENDER_URL, "http://the-last-partner.invalid/as2"), 0);
        const int code = calls.Run([&] { return sender.Set(QUORVELEDI_AS2SENDER_URL, next); });
        // After a failure the URL must be empty: the old one would be as wrong as half of the new
        // one.
        EXPECT_EQ(sender.Text(QUORVELEDI_AS2SENDER_URL), code == 0 ? next : "") << calls.Name();
    }
}

TEST_P(MessageJobsTest, AnMllpMessageIsAcknowledgedWhenItIsStored) {
    for (FailingCalls calls(GetParam()); calls.Next();) {
        const TempFolder folder;
        MllpServerHost server;
        server.Listen();
        // `run` decides how the waiting is done: the first delivery hands it to calls.Run, the
        // second calls it directly. Connecting and writing thus stay outside of the planned
        // failure in both.
        const auto deliver = [&](const std::string& name, auto run) {
            RawSocket client = server.Join();
            // The file is set for this one connection, by its id, and before the message is
            // written, so that the server knows the target when the message comes.
            server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, folder.At(name), server.lastId);
            client.Write(Frame("the message"));
            run([&] {
                // The wait also ends when the connection does, so a client that is turned away
                // costs no time. It gives 1 only if neither an answer nor an end has come.
                return server.Until([&] { return !client.Received().empty() || client.HasEnded(); })
                           ? 0
                           : 1;
            });
            return client.Received() == kAck;
        };
        int code = 0;
        const bool isConfirmed =
            deliver("first", [&](const auto& wait) { code = calls.Run(wait); });
        SCOPED_TRACE(calls.Name());
        // A failing call may cost the client its answer, but must not leave it hanging without an
        // answer or an end.
        EXPECT_EQ(code, 0);
        // Only the confirmed message has to be there. Without a confirmation the partner would
        // send again, so nothing is asked of the file.
        if (isConfirmed) {
            EXPECT_EQ(folder.Content("first"), "the message");
        }
        EXPECT_TRUE(deliver("second", [](const auto& wait) { EXPECT_EQ(wait(), 0); }));
        EXPECT_EQ(folder.Content("second"), "the message");
    }
}

TEST_P(MessageJobsTest, AnMllpClientIsServedOrTurnedAway) {
    for (FailingCalls calls(GetParam()); calls.Next();) {
        MllpServerHost server;
        server.Listen();
        const auto deliver = [&](const auto& run) {
            RawSocket client = RawSocket::To(server.Port());
            client.Write(Frame("a message"));
            run([&] {
                return server.Until([&] { return !client.Received().empty() || client.HasEnded(); })
                           ? 0
                           : 1;
            });
            return client.Received() == kAck;
        };
        // The answer of `deliver` is ignored, as the first client may be served or turned away.
        // The check inside only demands that one of the two happens.
        deliver([&](const auto& wait) { EXPECT_EQ(calls.Run(wait), 0) << calls.Name(); });
        SCOPED_TRACE(calls.Name());
        EXPECT_TRUE(deliver([](const auto& wait) { EXPECT_EQ(wait(), 0); }));
        // Both sockets are closed when `deliver` returns, so the server must come down to 0
        // connections. One that the failure left behind would keep the count up.
        EXPECT_TRUE(server.Until([&] { return server.Count() == 0; }));
    }
}

TEST_P(MessageJobsTest, AnMllpClientIsNeverHalfClosed) {
    for (FailingCalls calls(GetParam()); calls.Next();) {
        const RawSocket listener = RawSocket::Listener();
        MllpClientHost client(1);
        ASSERT_EQ(client.Connect(listener.Port()), 0);
        // The timeout is 0 only for the disconnect, and is raised again before the client has to
        // connect or send.
        client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, 0);
        calls.Run([&] { return client.Disconnect(); });
        SCOPED_TRACE(calls.Name());
        client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, 60);
        // Both outcomes are allowed, still connected or not, but the answer must be true: the
        // message sent next has to get through without an error in either case.
        EXPECT_EQ(client.IsConnected() ? 0 : client.Connect(listener.Port()), 0);
        EXPECT_EQ(client.Send("a message"), 0) << client.LastError();
    }
}

// Behind the end of TLS it could only seem to stand.
TEST_P(MessageJobsTest, AnMllpClientUnderTlsIsNeverHalfClosed) {
    for (const char* engine : {"UseInternalSecurityAPI=False", "UseInternalSecurityAPI=True"}) {
        MllpServerHost server;
        server.Config(engine);
        server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
        const std::string key = ReadFile(TEST_DATA "/tls/p256.pem");
        ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, key), 0);
        const int port = server.Listen();
        // The server stays the same for all rounds of an engine, while each round has a new client
        // and a handshake that is done before the failure is planned.
        for (FailingCalls calls(GetParam()); calls.Next();) {
            MllpClientHost client;
            client.Config(engine);
            client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
            client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_ACCEPT_SERVER_CERT_ENCODED,
                            server.Bytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED));
            ASSERT_EQ(client.Connect(port), 0) << client.LastError();
            calls.Run([&] { return client.Disconnect(); });
            // The inner parentheses are needed: they make a string first, while two plain
            // character pointers can't be added.
            SCOPED_TRACE(engine + (" " + calls.Name()));
            EXPECT_EQ(client.IsConnected() ? 0 : client.Connect(port), 0);
            EXPECT_EQ(client.Send("a message"), 0) << client.LastError();
        }
    }
}

TEST_P(MessageJobsTest, AnMllpClientShowsItsCertificateAfterAnyFailure) {
    MllpServerHost server;
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_AUTHENTICATE_CLIENTS, 1);
    const std::string path = TEST_DATA "/tls/p256.pem";
    ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, ReadFile(path)), 0);
    std::string shown;
    // The handler notes the text that the server gives for the client's certificate and answers
    // through the parameters. It stays in place for all connections, so `shown` holds the latest
    // one.
    server.on[QUORVELEDI_MLLPSERVER_ON_SSL_CLIENT_AUTHENTICATION] = [&](void** parameters) {
        shown = static_cast<const char*>(parameters[2]);
        parameters[5] = QUORVELEDI_INT(1);
    };
    const int port = server.Listen();
    for (FailingCalls calls(GetParam()); calls.Next();) {
        MllpClientHost client;
        client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
        client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_ACCEPT_SERVER_CERT_ENCODED,
                        server.Bytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED));
        constexpr int kPemKeyFile = 6;
        client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_CERT_STORE_TYPE, kPemKeyFile);
        client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_CERT_STORE, path);
        client.Config("SSLCipherStrength=1000");  // a whole handshake has thousands of allocations
        // The code is ignored, as this attempt is only there to meet the failure while the client
        // prepares to connect. The setting is taken back before the attempt that has to succeed.
        calls.Run([&] { return client.Connect(port); });
        client.Config("SSLCipherStrength=0");
        // Cleared here, so that the text checked below can only come from the second connection.
        shown.clear();
        SCOPED_TRACE(calls.Name());
        EXPECT_EQ(client.Connect(port), 0) << client.LastError();
        EXPECT_EQ(shown, "O=p256, CN=localhost");
    }
}

INSTANTIATE_TEST_SUITE_P(Each, MessageJobsTest, testing::ValuesIn(FailingCalls::Kinds()),
                         FailingCalls::NameOf);

}  // namespace
