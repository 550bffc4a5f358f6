// Our client and our listener with each other, on both engines, also with somebody on the wire.
#include "net/tls/SecureSockets.h"
#include "net/tls/platform/CertificateReport.h"
#include "pki/keyfiles/StoreContents.h"

// Switch for __wrap_sendmsg, shared by the whole process. A test that sets it must clear it again
// on every way out.
static bool isSystemNarrow = false;

// While the system is narrow, it takes three bytes and is full then, by turns.
extern "C" ssize_t __real_sendmsg(int descriptor, const msghdr* message, int flags);
// The linker's --wrap option sends the program's calls of sendmsg here and leaves the real one
// under the __real_ name. The narrow branch uses send, so it doesn't come back here.
extern "C" ssize_t __wrap_sendmsg(int descriptor, const msghdr* message, int flags) {
    static bool isFull = false;
    if (!isSystemNarrow) {
        return __real_sendmsg(descriptor, message, flags);
    }
    // Yields the old value and turns it over, so narrow calls alternate: the first takes bytes,
    // the second fails with EAGAIN, the third takes bytes again.
    if (std::exchange(isFull, !isFull)) {
        errno = EAGAIN;
        return -1;
    }
    // Only the first buffer is used, so a message with several parts is cut short too. The caller
    // learns from the returned count what is left.
    const iovec& first = message->msg_iov[0];
    return send(descriptor, first.iov_base, std::min<std::size_t>(first.iov_len, 3), flags);
}

namespace {

// The PEM block of the certificate in one of the files, with the line ends of the library.
std::string CertificateOf(std::string_view name) {
    const std::string file = ReadTlsData(name);
    const std::size_t start = file.find("-----BEGIN CERT");
    std::string pem;
    // The closing line has 25 characters and its line end makes 26, so the block includes that
    // line end.
    for (const char c : file.substr(start, file.find("-----END CERT") + 26 - start)) {
        pem += c == '\n' ? "\r\n" : std::string(1, c);
    }
    return pem;
}

// The bytes between a client and a listener pass through the test.
struct Wire {
    // Puts the test in the middle: the client connects to a socket of the test, and a second
    // socket goes on to the listener. The client must not wait in its calls, because the same
    // thread has to carry the bytes.
    Wire(SecureClient& ownClient, SecureListener& listener) : client(ownClient) {
        Configure(client, "SelectWaitMillis=1");
        client.SetTimeout(0, true);
        client.SetPauseAfterReply(false);
        RawSocket entrance = RawSocket::Listener();
        EXPECT_EQ(client.SetRemoteHost("localhost"), 0);
        EXPECT_EQ(client.SetRemotePort(entrance.Port()), 0);
        EXPECT_EQ(client.Connect(true), 0);
        toClient = entrance.Accept();
        // Small writes leave at once instead of waiting for an acknowledgement of the one before.
        toClient.SetOption(IPPROTO_TCP, TCP_NODELAY, 1);
        toListener = RawSocket::To(listener.Start());
    }
    // Moves at most atOnce bytes each way per step. Offer tells how many were taken, and only
    // those are erased, so the rest goes with a later step.
    [[nodiscard]] bool CarryUntil(const std::function<bool()>& condition,
                                  std::size_t atOnce = SIZE_MAX) {
        const auto carry = [&](RawSocket& from, RawSocket& to) {
            std::string& bytes = from.Received();
            bytes.erase(0, to.Offer(std::string_view(bytes).substr(0, atOnce)));
        };
        return StepUntil(
            [&] {
                carry(toClient, toListener);
                carry(toListener, toClient);
                client.DoEvents();
            },
            condition);
    }
    // Waits for one whole record of that side, and keeps it back.
    std::string Intercept(RawSocket& from) {
        const auto isWhole = [&] {
            ByteReader record(from.Received());
            // Skips type and version. The field with its two-byte length stays empty until the
            // whole body has come.
            record.Bytes(3);
            return !record.Field(2).empty();
        };
        EXPECT_TRUE(client.Until(isWhole));
        // Empties the buffer, so that CarryUntil doesn't also deliver what the test holds back.
        return std::exchange(from.Received(), "");
    }

    // Only borrowed, so the client must outlive the wire.
    SecureClient& client;
    RawSocket toClient, toListener;
};

class TlsSocketTest : public OnBothEngines {
protected:
    // Returns when both ends have reported. Waiting for the client alone isn't enough, since it
    // may be done first.
    std::unique_ptr<Wire> Establish() {
        auto wire = std::make_unique<Wire>(client, listener);
        EXPECT_TRUE(
            wire->CarryUntil([&] { return client.IsConnected() && !listener.events.empty(); }));
        return wire;
    }

    SecureListener listener{GetParam()};
    SecureClient client{GetParam()};
};
RUN_ON_BOTH_ENGINES(TlsSocketTest);

TEST_P(TlsSocketTest, AnUploadArrivesWholeAtEitherEngine) {
    const std::string text = LargeText(6 << 20);
    // The fixture's engine sends, and each engine receives in turn, so mixed pairs are covered as
    // well.
    for (const Engine engine : {Engine::Platform, Engine::Own}) {
        for (const int protocols : {kUpToTls12, kOnlyTls13}) {
            SecureListener receiver(engine, protocols);
            receiver.echoes = false;
            SecureClient sender(GetParam(), protocols);
            ASSERT_EQ(sender.Reach(receiver.Start()), 0) << sender.LastErrorText();
            ASSERT_EQ(sender.Send(text), 0);
            // The platform listener doesn't answer close_notify.
            ASSERT_EQ(engine == Engine::Own ? sender.CloseAndWait() : sender.Disconnect(), 0);
            ASSERT_TRUE(receiver.Until([&] { return receiver.events.size() == 2; }));
            EXPECT_EQ(receiver.events.back(), "Disconnected 0 OK");
            // Compared inside EXPECT_TRUE so that a failure doesn't print both texts of 6 MiB.
            EXPECT_TRUE(receiver.data == text);
            EXPECT_EQ(CountLines(receiver.log, engine == Engine::Own ? "Received ALERT_CLOSE_NOTIFY"
                                                                     : "Client signaled end of"),
                      1);
        }
    }
}

// For each faulty certificate four clients try the same server: one with default settings, one
// with the flag for this fault, one with a pinned certificate and one whose handler accepts. Only
// the first is refused, and the pinning one once its pin names another certificate.
TEST_P(TlsSocketTest, ABadServerPassesOnlyByFlagPinOrEvent) {
    static constexpr struct {
        const char *key, *host, *flag, *platformStatus;
    } kCases[] = {
        {"rsa", "127.0.0.1", "-2147483648",
         "[0x800b010f] The certificate's CN name does not match the passed value."},
        {"expired", "localhost", "1",
         "[0x800b0101] A required certificate is not within its validity period."},
        {"untrusted", "localhost", "16",
         "[0x800b0109] A certification chain processed correctly but terminated in a root "
         "certificate not trusted by the trust provider."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.key);
        SecureListener server(GetParam(), kUpToTls12, c.key);
        const int port = server.Start();
        SecureClient strict(GetParam()), flagged(GetParam()), pinning(GetParam()),
            asked(GetParam());
        EXPECT_EQ(strict.ConnectTo(c.host, port), IsPlatform() ? 276 : 280);
        EXPECT_EQ(CountLines(strict.events, "Connected 0"), 0);
        ASSERT_EQ(strict.certificates.size(), 1U);
        EXPECT_FALSE(strict.certificates[0].accept);
        EXPECT_EQ(strict.Presented(), CertificateOf(c.key));
        if (IsPlatform()) {
            EXPECT_EQ(strict.certificates[0].status, c.platformStatus);
            // In "[0x800b010f] The ..." the code has 10 characters from index 1, and the text
            // starts at index 13.
            EXPECT_EQ(strict.errors, Lines{"280 error verifying server certificate: " +
                                           std::string(c.platformStatus + 1, 10) + " (" +
                                           (c.platformStatus + 13) + ")"});
            EXPECT_EQ(strict.LastErrorText(),
                      "Server certificate verification failed. Connection aborted. (" +
                          std::string(c.platformStatus + 13) + ")");
        }

        Configure(flagged, std::string("SSLSecurityFlags=") + c.flag);
        EXPECT_EQ(flagged.ConnectTo(c.host, port), 0);
        asked.onCertificate = [](bool& accept) { accept = true; };
        EXPECT_EQ(asked.ConnectTo(c.host, port), 0);

        // The pin is what the refused client was shown, so strict has to run first. With a
        // matching pin no certificate event comes.
        ASSERT_EQ(pinning.SetPlatformCertificate(strict.Presented()), 0);
        EXPECT_EQ(pinning.ConnectTo(c.host, port), 0);
        EXPECT_TRUE(pinning.certificates.empty());
        EXPECT_EQ(pinning.Presented(), CertificateOf(c.key));
        ASSERT_EQ(pinning.Disconnect(), 0);
        ASSERT_EQ(pinning.SetPlatformCertificate(CertificateOf("p256")), 0);
        EXPECT_NE(pinning.ConnectTo(c.host, port), 0);
    }
}

TEST_P(TlsSocketTest, ADataConnectionChecksTheNameAndShowsTheCertificateOfItsLender) {
    listener.SetSSLAuthenticateClients(true);
    SelectCertificate(client, "rsa");
    ASSERT_EQ(client.SetRemoteHost("localhost"), 0);
    SecureClient data(Engine::Platform);
    data.CopyTlsSettings(client);
    ASSERT_EQ(data.ConnectTo("127.0.0.1", listener.Start()), 0) << data.LastErrorText();
    EXPECT_EQ(listener.certificates, Lines{"O=rsa, CN=localhost: OK"});
    ASSERT_EQ(data.Disconnect(), 0);

    // With the other host copied, the same listener no longer passes the check.
    ASSERT_EQ(client.SetRemoteHost("127.0.0.1"), 0);
    data.CopyTlsSettings(client);
    EXPECT_NE(data.Reach(listener.GetLocalPort()), 0);
}

TEST_P(TlsSocketTest, AListenerLetsInOnlyTheClientsThatPass) {
    static constexpr struct {
        const char* key;
        // Empty leaves the decision to the listener's own check; a value overrides it either way.
        std::optional<bool> verdict;
        bool isLetIn;
    } kCases[] = {{"chained", {}, true},     {"chained", false, false}, {"untrusted", {}, false},
                  {"untrusted", true, true}, {"expired", {}, false},    {nullptr, {}, false}};
    for (const int protocols : {kUpToTls12, kOnlyTls13}) {
        for (const auto& c : kCases) {
            SCOPED_TRACE(testing::Message() << protocols << " " << (c.key ? c.key : "none"));
            SecureListener server(GetParam(), protocols);
            server.SetSSLAuthenticateClients(true);
            server.verdict = c.verdict;
            SecureClient visitor(GetParam(), protocols);
            if (c.key != nullptr) {
                SelectCertificate(visitor, c.key);
            }
            // A client may count the handshake as complete before the listener has judged it.
            EXPECT_EQ(visitor.Reach(server.Start()) == 0 && visitor.Ask("hi") == "hi", c.isLetIn);
            ASSERT_TRUE(server.Until([&] { return !server.events.empty(); }));
            EXPECT_EQ(server.events == Lines{"Connected 0 OK"}, c.isLetIn);
            EXPECT_EQ(server.data, c.isLetIn ? "hi\n" : "");
            if (IsPlatform() && c.key == nullptr) {
                EXPECT_EQ(server.errors.at(0),
                          "282 Can't find client certificate (connection 1 error 0x8009030e).");
                // Even a missing certificate is reported once, with empty fields.
                EXPECT_EQ(server.certificates, Lines{": "});
            }
        }
    }
}

// As configurations have them that name a store for nobody.
TEST_P(TlsSocketTest, AClientsCertificateIsMissedOnlyByAServerThatAsks) {
    const struct {
        StoreType type;
        std::string store;
    } kCases[] = {{StoreType::PfxFile, ""},  // names nothing
                  {StoreType::PfxFile, "/none/client.pfx"},
                  {StoreType::PemFile, TlsDataPath("root")}};  // without its key
    for (const bool asks : {false, true}) {
        // This listener and the client below hide the fixture's pair, which stays idle in this
        // test.
        SecureListener listener(GetParam());
        listener.SetSSLAuthenticateClients(asks);
        const int port = listener.Start();
        // What a client without any store gets is the measure for a store name that is empty.
        const int reachedWithoutAny = SecureClient(GetParam()).Reach(port);
        for (const auto& [type, store] : kCases) {
            SCOPED_TRACE(store);
            SecureClient client(GetParam());
            ASSERT_EQ(client.SetStoreTypeChecked(static_cast<int>(type)), 0);
            ASSERT_EQ(client.SetSSLCertStore(store), 0);
            // May fail for an unusable store. The failure isn't final: it counts only if the
            // server asks, and then Reach returns this same code.
            const int code = client.SetSSLCertSubject("");
            const int reached = client.Reach(port);
            if (store.empty()) {
                EXPECT_EQ(reached, reachedWithoutAny);
                continue;
            }
            EXPECT_EQ(reached == 0, !asks) << client.LastErrorText();
            EXPECT_TRUE(!asks || code == 0 || reached == code) << reached;
            if (!asks) {  // emptying the store's name leaves what was selected
                ASSERT_EQ(client.Disconnect(), 0);
                ASSERT_EQ(client.SetSSLCertStore(""), 0);
                EXPECT_EQ(client.Reach(port), 0) << client.LastErrorText();
            }
        }
    }
}

TEST_P(TlsSocketTest, AHandshakeMayComeByteByByte) {
    Wire wire(client, listener);
    // One byte each way per step, so headers and bodies arrive in pieces, and neither end may
    // judge a record before it is whole.
    ASSERT_TRUE(wire.CarryUntil([&] { return !client.events.empty(); }, 1));
    ASSERT_EQ(client.Send("slowly\n"), 0);
    ASSERT_TRUE(wire.CarryUntil([&] { return !client.data.empty(); }, 1));
    EXPECT_EQ(client.data, Lines{"slowly"});
}

TEST_P(TlsSocketTest, AHandshakeMayLeaveInCrumbs) {
    Wire wire(client, listener);
    const auto hasCome = [&](const Lines& lines) {
        client.PostWritable();  // the real system was never full, and so tells of no room
        // The connection is missing until the listener has accepted it.
        if (DaemonConnection* connection = listener.FindConnection(1)) {
            connection->PostWritable();
        }
        return !lines.empty();
    };
    isSystemNarrow = true;
    // EXPECT and not ASSERT, because leaving here would keep the system narrow for the tests that
    // follow.
    EXPECT_TRUE(wire.CarryUntil([&] { return hasCome(client.events); }) &&
                client.Send("slowly\n") == 0 &&
                wire.CarryUntil([&] { return hasCome(client.data); }));
    isSystemNarrow = false;
    EXPECT_EQ(client.data, Lines{"slowly"});
}

TEST_P(TlsSocketTest, ADamagedRecordEndsTheConnectionBehindTheGoodOnes) {
    const auto wire = Establish();
    ASSERT_EQ(listener.SendInternal(1, "good\n"), 0);
    const std::string good = wire->Intercept(wire->toListener);
    ASSERT_EQ(listener.SendInternal(1, "bad\n"), 0);
    std::string bad = wire->Intercept(wire->toListener);
    // Turns one bit at the end of the protected part, so the header and its length stay right and
    // only the check of the content fails.
    bad.back() ^= 1;
    // In one write, so the good record must be delivered before the damaged one ends the
    // connection.
    wire->toClient.Write(good + bad);
    // The listener gets a record that it sealed itself for the other direction, which its reading
    // keys can't open.
    wire->toListener.Write(bad);
    // Each end reports its connection and then its end, which makes four events.
    ASSERT_TRUE(client.Until([&] { return client.events.size() + listener.events.size() == 4; }));
    EXPECT_EQ(client.data, Lines{"good"});
    EXPECT_EQ(listener.data, "");
    const std::string own = "Disconnected 286 Invalid MAC found in encrypted packet";
    EXPECT_EQ(client.events.back(),
              IsPlatform() ? "Disconnected 284 error decrypting data (error 0x80090330)" : own);
    EXPECT_EQ(listener.events.back(),
              IsPlatform()
                  ? "Disconnected 284 Error decrypting data from connection #1 (code 0x80090330)."
                  : own);
    EXPECT_EQ(wire->toClient.ReadToEnd().substr(0, 1), "\x15");  // its alert
}

TEST_P(TlsSocketTest, ACloseKeepsItsTextWhenAHandlerFailsBeforeIt) {
    const auto wire = Establish();
    ASSERT_EQ(client.Send("good\n"), 0);
    const std::string good = wire->Intercept(wire->toClient);
    // From here on the echo in the listener's handler fails.
    listener.echoResult = 10057;
    // The same sealed record twice: the second is met under a later sequence number and can't be
    // opened. The event must carry the full text of the first error, although the handler has
    // failed before the close.
    wire->toListener.Write(good + good);
    ASSERT_TRUE(listener.Until([&] { return listener.events.size() == 2; }));
    EXPECT_EQ(listener.events.back(), "Disconnected " + listener.errors.at(0));
}

TEST_P(TlsSocketTest, ACloseInsideARecordIsNoNormalEnd) {
    const auto wire = Establish();
    ASSERT_EQ(client.Send("cut\n"), 0);
    // The header has five bytes, so this adds four bytes of the body, and the record stays
    // incomplete. Either end can be given the piece, as its content never comes to be read.
    const std::string start = wire->Intercept(wire->toClient).substr(0, 9);
    for (RawSocket* side : {&wire->toClient, &wire->toListener}) {
        side->Write(start);
        side->Close();
    }
    ASSERT_TRUE(client.Until([&] { return client.events.size() + listener.events.size() == 4; }));
    EXPECT_TRUE(client.events.back().starts_with("Disconnected 10054 "));
    EXPECT_TRUE(listener.events.back().starts_with("Disconnected 10054 "));
}

TEST_P(TlsSocketTest, NothingPassesAfterCloseNotify) {
    const auto wire = Establish();
    ASSERT_EQ(listener.Disconnect(1), 0);
    // The plain bytes ride in the same write as close_notify, so they may already be there when
    // the client handles the alert.
    wire->toClient.Write(wire->Intercept(wire->toListener) + "forged\n");
    const std::string answer = wire->Intercept(wire->toClient);
    EXPECT_EQ(answer[0], '\x15');
    // The refusal comes at once, and the empty rest on the wire at the end shows that nothing of
    // it was sent.
    EXPECT_EQ(client.Send("password\n"), 10057);
    wire->toClient.Write("forged too\n");
    // Ends only this direction, so the test can still read what the client may send.
    shutdown(wire->toClient.Descriptor(), SHUT_WR);
    ASSERT_TRUE(client.Until([&] { return !client.IsSocketOpen(); }));
    EXPECT_EQ(client.data, Lines{});
    EXPECT_EQ(wire->toClient.ReadToEnd(), "");
}

TEST_P(TlsSocketTest, APeerThatIsNoneNeverCountsAsConnected) {
    using namespace std::string_view_literals;
    // Peers that say nothing, close with an alert, greet in plain text or send data before a
    // handshake. The bytes are string_views made with sv where they hold zeros, which would end a
    // plain C string.
    static constexpr struct {
        std::string_view bytes;
        const char* platformText;
    } kCases[] = {
        {"", "Server disconnected before handshake completion [0xffffffff]."},
        {"\x15\3\3\0\2\1\0"sv, "Server disconnected before handshake completion [0xffffffff]."},
        {"220 ready\r\n",
         "error during handshake[2]: 0x80090326 (a refusal, or an answer that is not TLS"},
        {"\x17\3\3\0\3hi\n"sv, "error during handshake[2]: 0x80090326"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.bytes);
        SecureListener server(GetParam());
        SecureClient visitor(GetParam());
        Wire wire(visitor, server);
        // The client's hello is taken first, so the false answer comes in the middle of a
        // handshake.
        wire.Intercept(wire.toClient);
        for (RawSocket* side : {&wire.toClient, &wire.toListener}) {
            side->Write(c.bytes);
            shutdown(side->Descriptor(), SHUT_WR);
        }
        ASSERT_TRUE(
            visitor.Until([&] { return !visitor.events.empty() && !server.events.empty(); }));
        EXPECT_TRUE(visitor.events[0].starts_with(std::string("Connected 276 ") +
                                                  (IsPlatform() ? c.platformText : "")))
            << visitor.events[0];
        // The own listener may end with a code from 270 to 279, so only the first two digits are
        // compared.
        EXPECT_TRUE(server.events[0].starts_with(
            IsPlatform() ? "Connected -1 [cid 1] error during handshake[1]: 0x" : "Connected 27"))
            << server.events[0];
        // No second event: a connection that never stood doesn't report an end.
        EXPECT_EQ(visitor.events.size() + server.events.size(), 2U);
        EXPECT_TRUE(visitor.data.empty() && server.data.empty());
    }
}

// Runs the same talk again and again, each time with Init called one log line later, until the log
// ends before that line. The last round runs undisturbed, so talking must succeed exactly when
// nothing was reset.
TEST_P(TlsSocketTest, AHandlerMayResetEitherEndInsideAnyLine) {
    for (const bool isClient : {true, false}) {
        bool hasActed = true;
        for (std::size_t line = 2; hasActed; ++line) {
            SecureListener server(GetParam());
            SecureClient visitor(GetParam());
            hasActed = false;
            const auto act = [&](SocketBase& end, const Lines& log) {
                if (log.size() == line && (&end == &visitor) == isClient) {
                    hasActed = true;
                    end.Init();
                }
            };
            visitor.onLog = [&] { act(visitor, visitor.log); };
            server.onLog = [&](int) { act(server, server.log); };
            const bool talks = visitor.Reach(server.Start()) == 0 && visitor.Ask("hi") == "hi";
            EXPECT_NE(talks, hasActed) << line;
            // The handlers refer to act, which is destroyed before the two sockets, so they must
            // not be called from their destructors.
            visitor.onLog = nullptr;
            server.onLog = nullptr;
        }
    }
}

TEST_P(TlsSocketTest, NothingIsReadWhileDeliveryIsHeld) {
    // More than 200 sends can get rid of while nobody reads, so each Send must stop with 10035
    // before the end of the text.
    const std::string text = LargeText(48 << 20);
    ASSERT_EQ(client.Reach(listener.Start()), 0);
    ASSERT_TRUE(listener.Until([&] { return !listener.events.empty(); }));
    listener.FindConnection(1)->SetAcceptData(false);
    client.SetTimeout(0, true);
    std::size_t sent = 0;
    for (int round = 0; round < 200; ++round) {
        ASSERT_EQ(client.Send(std::string_view(text).substr(sent)), 10035);
        // Where the last Send stopped; the next one starts there, so the stream has neither gap
        // nor repeat.
        sent += client.LastSendCount();
        client.DrainEvents();
    }
    EXPECT_EQ(listener.data, "");
    // Set before delivery starts again, or the listener would send all of it back.
    listener.echoes = false;
    listener.FindConnection(1)->SetAcceptData(true);
    ASSERT_TRUE(listener.Until([&] { return listener.data.size() >= sent; }));
    EXPECT_TRUE(listener.data == text.substr(0, sent));
}

TEST_P(TlsSocketTest, AWaitingStartTellsAFailure) {
    client.SetSSLEnabled(false);
    ASSERT_EQ(client.Reach(listener.Start()), 0);
    ASSERT_EQ(client.StartTlsAndWait(), 0);
    EXPECT_EQ(client.Ask("hi"), "hi");
    ASSERT_EQ(client.Disconnect(), 0);
    client.onCertificate = [](bool& accept) { accept = false; };
    // The connection was closed above, so this call has to open it anew before the refused
    // certificate ends it.
    EXPECT_EQ(client.StartTlsAndWait(), 276);
    EXPECT_FALSE(client.IsSocketOpen());
}

TEST_P(TlsSocketTest, EachEngineKnowsOnlyItsOwnSuiteNames) {
    // Each engine is given a name from the other one's set.
    const std::string name = IsPlatform() ? "TLS_RSA_WITH_AES_128_CBC_SHA" : "CALG_AES";
    Configure(client, "SSLEnabledCipherSuites=" + name);
    EXPECT_EQ(client.Reach(listener.Start()), 202);
    EXPECT_EQ(client.events,
              Lines{"Connected 202 Invalid SSLEnabledCipherSuites Value: " + name + "."});
    ASSERT_EQ(listener.SetListening(false), 0);
    Configure(listener, "SSLEnabledCipherSuites=" + name);
    EXPECT_EQ(listener.SetListening(true), 202);
}

// As behind main, where a host may still be closing its connections.
TEST_P(TlsSocketTest, SaysThatLibcryptoHasShutDown) {
    // Runs in the child process of EXPECT_EXIT, since a libcrypto that has shut down can't be
    // started again.
    const auto useAfterwards = [&] {
        const int port = listener.Start();
        SecureClient closing(GetParam());
        for (SecureClient* each : {&client, &closing}) {
            // Such a suite needs random bytes for each record.
            Configure(*each, std::string("SSLEnabledCipherSuites=") +
                                 (IsPlatform() ? "CALG_SHA1" : "TLS_RSA_WITH_AES_128_CBC_SHA"));
            EXPECT_EQ(each->Reach(port), 0) << each->LastErrorText();
        }
        void* const end =
            platform::FindSymbol(platform::OpenLibrary("libcrypto.so.3"), "OPENSSL_cleanup");
        reinterpret_cast<void (*)()>(end)();
        EXPECT_EQ(closing.Disconnect(), 0);
        EXPECT_EQ(client.Send("order"), IsPlatform() ? 270 : 0);
        SecureClient late(GetParam());
        EXPECT_EQ(late.Reach(port), IsPlatform() ? 270 : 280);
        EXPECT_TRUE(ViewOf(late.LastErrorText()).ends_with("since the process is ending."))
            << late.LastErrorText();
        // Leaves without destructors and exit handlers, which would meet the library after its
        // shutdown. The code carries failed expectations to the parent, which doesn't see them
        // otherwise.
        _exit(HasFailure() ? 1 : 0);
    };
    EXPECT_EXIT(useAfterwards(), testing::ExitedWithCode(0), "");
}

TEST(TlsSettingTableTest, AListThatFailsItsCheckLeavesTheOldOne) {
    // ffdhe_2048 is bad for TLS 1.2 and good for TLS 1.3, so each setting has its own list of
    // allowed values.
    static constexpr struct {
        const char *name, *good, *bad, *answer;
    } kCases[] = {
        {"TLS12SupportedGroups", "ecdhe_secp384r1", "ffdhe_2048", "error -1"},
        {"TLS13SupportedGroups", "ecdhe_x25519, ffdhe_2048", "ecdhe_secp256k1", "error -1"},
        {"TLS13KeyShareGroups", "ffdhe_2048", "none", "error -1"},
        {"TLS13SignatureAlgorithms", "ed25519", "sha256-rsa", "error -1"},
        {"TLS12SignatureAlgorithms", "sha256-rsa", "sha256", "error 202"},
    };
    SecureClient client(Engine::Own);
    for (const auto& c : kCases) {
        EXPECT_EQ(Configure(client, std::string(c.name) + "=" + c.good), "");
        EXPECT_EQ(Configure(client, std::string(c.name) + "=" + c.bad), c.answer);
        // A name without a value reads the setting, which must still hold the good list.
        EXPECT_EQ(Configure(client, c.name), c.good);
    }
}

// --- The platform path alone ---

TEST(PlatformSocketTest, ShowsTheCertificateEarlyAndWithItsChainWhenAsked) {
    SecureListener listener(Engine::Platform, kUpToTls12, "chained");
    SecureClient client(Engine::Platform);
    Configure(client, "ParseSSLServerCert=True");
    Configure(client, "SSLIncludeCertChain=True");
    // Nobody accepts, so the early report is the only one and the handshake ends without a second.
    EXPECT_EQ(client.Reach(listener.Start()), 276);
    ASSERT_EQ(client.certificates.size(), 1U);
    const std::string pem = CertificateOf("chained");
    // The early report carries the bare base64 text, without the frame and with no line end at its
    // close.
    EXPECT_EQ("-----BEGIN CERTIFICATE-----\r\n" + client.certificates[0].encoded +
                  "\r\n-----END CERTIFICATE-----\r\n",
              pem);
    EXPECT_EQ(client.certificates[0].status, "Parsed");
    EXPECT_EQ(client.certificates[0].issuer, "CN=Test Intermediate");

    client.onCertificate = [](bool& accept) { accept = true; };
    ASSERT_EQ(client.Reach(listener.GetLocalPort()), 0);
    // One from the refused try, and two from this one: the early report and the one after the
    // check.
    ASSERT_EQ(client.certificates.size(), 3U);
    const SecureClient::Shown& checked = client.certificates[2];
    EXPECT_TRUE(checked.accept);
    EXPECT_EQ(checked.subject, "O=chained, CN=localhost");
    // The server's own certificate comes first and the root last, with an empty line between the
    // blocks.
    EXPECT_TRUE(checked.encoded.starts_with(pem + "\r\n-----BEGIN"));
    EXPECT_TRUE(checked.encoded.ends_with("-----\r\n\r\n" + CertificateOf("root")));
    EXPECT_EQ(client.Presented(), checked.encoded);
}

TEST(PlatformSocketTest, ThePolicyNamesTheGravestFault) {
    const std::vector<std::string> chain = LoadIdentity("chained")->chain;
    std::string forged = LoadIdentity("expired")->chain[0];
    // The last byte belongs to the signature, which stands at the end of a certificate.
    forged.back() ^= 1;
    // The host elsewhere adds a wrong name to each case that uses it, yet another fault is named.
    // In the two rows for small, flag 16 excuses the unknown root, and the next fault comes to
    // light.
    const struct {
        std::vector<std::string> sent;
        std::string host;
        std::uint32_t result;
        std::uint32_t flags = 0;
    } cases[] = {
        {chain, "localhost", 0},
        {{forged}, "elsewhere", 0x80096004},
        {LoadIdentity("expired")->chain, "elsewhere", 0x800B0101},
        {{LoadIdentity("sha1")->chain[0], LoadIdentity("rsa")->chain[0]}, "elsewhere", 0x80096019},
        {LoadIdentity("small")->chain, "elsewhere", 0x800B0109},
        {LoadIdentity("small")->chain, "elsewhere", 0x800B0110, 16},
        {{chain[0]}, "elsewhere", 0x800B010A},
        {chain, std::string(1000, 'a'), 285},
        {{"no certificate"}, "localhost", 274},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(
            VerifyCertificateChain(c.sent, {.serverName = c.host, .securityFlags = c.flags}).result,
            c.result);
    }
}

TEST(PlatformSocketTest, ACertificateWithoutItsKeyIsRefused) {
    SecureListener listener(Engine::Platform);
    SecureClient client(Engine::Platform);
    // The type is spelled out, since the two pointers have different types and none could be
    // deduced.
    for (SocketBase* end : std::initializer_list<SocketBase*>{&listener, &client}) {
        ASSERT_EQ(end->SetSSLCertEncoded(CertificateOf("p256")), 0);
        // Setting the certificate succeeds; the missing key shows only when the certificate is
        // used.
        EXPECT_EQ(end == &client ? client.Reach(1) : listener.SetListening(true), 273);
        EXPECT_STREQ(end->LastErrorText(),
                     "Could not acquire security credentials: error 0x8009030d. (our key or "
                     "certificate is unusable)");
    }
}

TEST(PlatformSocketTest, TheListenerAnswersCloseNotifyAndCloses) {
    SecureListener listener(Engine::Platform);
    SecureClient client(Engine::Platform);
    ASSERT_EQ(client.Reach(listener.Start()), 0);
    // The client only ends its sending here. Its socket closes because the listener answers, as
    // the log line shows.
    ASSERT_EQ(client.FinishSending(), 0);
    ASSERT_TRUE(listener.Until([&] { return listener.GetConnectionCount() == 0; }));
    ASSERT_TRUE(listener.Until([&] { return !client.IsSocketOpen(); }));
    EXPECT_EQ(CountLines(client.log, "Server signaled end of session."), 1);
}

TEST(PlatformSocketTest, TheTranscriptGetsPlainBytesAndMasks) {
    SecureListener listener(Engine::Platform);
    // An echo would bring the secret back as received text and spoil the last check.
    listener.echoes = false;
    SecureClient client(Engine::Platform);
    Configure(client, "RecordToString=on");
    ASSERT_EQ(client.Reach(listener.Start()), 0);
    // The second text stands in for the first in the transcript.
    ASSERT_EQ(client.Send("PASS secret\n", "PASS ***\n"), 0);
    ASSERT_EQ(listener.SendInternal(1, "welcome\n"), 0);
    ASSERT_EQ(client.WaitForReply(), 0);
    const Lines transcript{Configure(client, "RecordToString")};
    // The whole transcript is a single entry, so each text counts once at most, and 2 means that
    // both are there.
    EXPECT_EQ(CountLines(transcript, "PASS ***") + CountLines(transcript, "welcome"), 2)
        << transcript[0];
    EXPECT_EQ(CountLines(transcript, "secret"), 0);
}

}  // namespace
