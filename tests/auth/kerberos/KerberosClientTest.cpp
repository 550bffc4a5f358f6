/*
 * Runs Kerberos logins against a KDC on this machine, or against scripted peers that forge replies
 * or relay and alter those of the KDC. The fixture ties the client to an owner that collects the
 * log, StartKdc or UsePort tells it where to send, and LogIn turns the outcome into one string.
 * Settings and log last from one LogIn to the next within a test, so many steps build on the ones
 * before. After each test the log is searched for secrets.
 */
#include <atomic>
#include <utility>

#include "auth/AuthTokenProvider.h"
#include "auth/GssAcceptor.h"
#include "auth/kerberos/KerberosClient.h"
#include "peers/ScriptedPeer.h"
#include "pki/Hex.h"

namespace {

using peers::ScriptedPeer;

constexpr const char* kAlice = "alice@EXAMPLE.TEST";

// The message has just the error code, field 6, and the hints, field 12. The code is a single byte
// of a signed INTEGER, so it must stay below 128.
std::string KrbErrorMessage(char code, const std::string& hints = "") {
    return Element(0x7E, Element(0x30, Element(0xA6, Element(2, {&code, 1})) +
                                           Element(0xAC, Element(4, hints))));
}

// It asks for a proof under a key of this type.
std::string PreauthenticationError(const std::string& encType) {
    // The entry has field 0, the type, and no salt. encType is the raw byte: "\x11" asks for type
    // 17.
    const std::string types = Element(0x30, Element(0x30, Element(0xA0, Element(2, encType))));
    const std::string hint = Element(0xA1, Element(2, "\x13")) + Element(0xA2, Element(4, types));
    return KrbErrorMessage(25, Element(0x30, Element(0x30, hint)));
}

class Owner : public SocketBase {
public:
    void OnLog(int /*level*/, const char* message, const char* type) override {
        EXPECT_STREQ(type, "Kerberos");
        log.append(message) += '\n';
        // The handler runs inside the client's own log call, in the middle of a login, which lets
        // a test call back into the client at that point.
        if (handler) {
            handler(message);
        }
    }

    std::string log;
    std::function<void(std::string_view)> handler;
};

class KerberosClientTest : public testing::Test {
protected:
    void SetUp() override {
        client_.SetOwner(owner_);
        client_.SetTimeout(peers::kPatienceSeconds, false);
        client_.SetUser(kAlice);
        client_.SetSpn("HTTP/localhost");
        // The single | makes both calls whatever the first returns, and both must return 0.
        ASSERT_EQ(client_.SetPassword("pässword") | client_.SetRemoteHost("127.0.0.1"), 0);
        Config("LogLevel=3");
    }
    void TearDown() override {
        // "ssword" is the plain ASCII part of the password, so it is found however the ä is
        // encoded. The keys are searched without regard to case, as hex text can be written either
        // way.
        EXPECT_EQ(owner_.log.find("ssword"), std::string::npos);
        // The beginnings of alice's keys: AES-128, AES-256 and RC4.
        for (const char* key : {"bde9ed90879e", "01906aa447ed", "f1b094f25bbd"}) {
            EXPECT_EQ(StrIStr(owner_.log.c_str(), key), nullptr);
        }
    }

    // Adds alice and her service to what the test asks for. A failed ASSERT in here ends just this
    // function, not the test that called it.
    void StartKdc(peers::KdcSetup setup = {}) {
        setup.users["alice"] = "pässword";
        setup.services.push_back("HTTP/localhost");
        ASSERT_TRUE(kdc_.Start(setup));
        UsePort(kdc_.Port());
    }
    void UsePort(int port) { ASSERT_EQ(client_.SetRemotePort(port), 0); }
    // "Name=value" sets and "Name" reads a setting; expected is the return code, and the reply
    // text is handed back.
    std::string Config(const std::string& request, int expected = 0) {
        const char* reply;
        EXPECT_EQ(client_.ConfigText(request.c_str(), reply), expected) << request;
        return reply;
    }
    // Whom the system's acceptor sees, or code and text of our failure.
    std::string LogIn() {
        // A failed login must leave no token behind, not even that of an earlier success of the
        // same client.
        if (const int code = client_.Authenticate(); code != 0) {
            EXPECT_EQ(client_.GetToken(), "");
            return std::to_string(code) + " " + client_.LastErrorText();
        }
        GssAcceptor server;
        const std::string answer = server.Accept(client_.GetToken());
        // A token of the client's own making draws an answer from the acceptor, one made by the
        // platform draws none.
        EXPECT_EQ(answer.empty(), Config("UsePlatformKerberosAPI") == "1");
        return server.Client() + server.Refusal();
    }
    bool Logged(const char* text) const { return owner_.log.find(text) != std::string::npos; }

    // Destruction runs in reverse order: the client goes first, while the owner it logs to still
    // exists.
    peers::Kdc kdc_;
    Owner owner_;
    As2KerberosClient client_;
};

TEST_F(KerberosClientTest, LogsInWithBothSidesAtTheirDefaults) {
    StartKdc({.commands = {"addprinc -pw pässword bob/admin"}});
    EXPECT_EQ(LogIn(), kAlice);
    for (const char* line :
         {"[Kerberos] Transport Protocol: UDP\n[Kerberos] Starting authentication\n",
          "\tSPN: HTTP/localhost\r\n\tUser: alice\n[Kerberos] KDC Options: 0\n",
          "etype: rc4-hmac,aes128-cts-hmac-sha1-96\n", "Direction: 0, Description: KRB_AS_REQ\r\n",
          "Received KRB_ERROR\r\n",
          "Error: KDC_ERR_PREAUTH_REQUIRED : Additional preauthentication required\n",
          "Current encryption type is AES128-CTS-HMAC-SHA1-96 (17).\n",
          "Current salt is \"EXAMPLE.TESTalice\".\n",
          "Kerberos Key Hex String: xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx\n",
          "Parsing Decrypted TGS Reply Part\n", "Authentication complete\n"}) {
        EXPECT_TRUE(Logged(line)) << line;
    }

    owner_.log.clear();
    // Without an @, the first slash or backslash ends the realm and later slashes belong to the
    // name. With an @, the realm behind it wins over the one in front, as OTHER shows.
    for (const char* user : {"EXAMPLE.TEST/bob/admin", "EXAMPLE.TEST\\bob/admin",
                             "example\\bob/admin", "OTHER\\bob/admin@EXAMPLE.TEST"}) {
        client_.SetUser(user);
        EXPECT_EQ(LogIn(), "bob/admin@EXAMPLE.TEST") << user;
    }
    // bob/admin was added without +requires_preauth, so the KDC answers the first request at once
    // instead of asking for a proof.
    EXPECT_FALSE(Logged("KRB_ERROR"));

    // The raw form is kept for comparison, because the setting changes how the token already made
    // is handed out, with no new login.
    const std::string token(client_.GetToken());
    Config("EncodeAuthToken=True");
    EXPECT_EQ(client_.GetToken(), Base64(token));
    EXPECT_TRUE(IsKerberosNegotiateToken(client_.GetToken()));
}

TEST_F(KerberosClientTest, LogsInWithAes256AndRc4) {
    StartKdc({.commands = {"addprinc +requires_preauth -e arcfour-hmac:normal -pw pässword old",
                           "setstr krbtgt/EXAMPLE.TEST session_enctypes arcfour-hmac,aes256-cts",
                           "setstr HTTP/localhost session_enctypes arcfour-hmac,aes256-cts"},
              .libraryDefaults = "allow_rc4 = true"});
    client_.SetUser("old@EXAMPLE.TEST");
    EXPECT_EQ(LogIn(), "old@EXAMPLE.TEST");
    EXPECT_TRUE(Logged("Encryption type: RC4-HMAC (23)"));
    // The list of requested types is logged in small letters and a type in use in capitals, so a
    // match would mean that some key was AES. The session_enctypes lines above let the KDC use RC4
    // for the session keys too.
    EXPECT_FALSE(Logged("AES"));

    client_.SetUser(kAlice);
    Config("EncryptionTypes=AES256-cts-hmac-sha1-96");
    Config("KDCOptions=0x40000000");
    EXPECT_EQ(LogIn(), kAlice);
    EXPECT_TRUE(Logged("Encryption type: AES256-CTS-HMAC-SHA1-96 (18)"));
}

TEST_F(KerberosClientTest, LogsInOverTcpByChoiceOrWhenTheReplyIsTooBig) {
    // With a limit of 400 bytes the KDC will not send its tickets by UDP. The client goes over to
    // TCP for this login, yet the UseTCP setting keeps its value.
    StartKdc({.kdcDefaults = "kdc_max_dgram_reply_size = 400"});
    EXPECT_EQ(LogIn(), kAlice);
    EXPECT_TRUE(Logged("KRB_ERR_REP_TOO_BIG"));
    EXPECT_EQ(Config("UseTCP"), "0");

    owner_.log.clear();
    Config("UseTCP=1");
    EXPECT_EQ(LogIn(), kAlice);
    EXPECT_FALSE(Logged("KRB_ERR_REP_TOO_BIG"));
}

TEST_F(KerberosClientTest, LogsInFromATicketCacheOrThroughThePlatform) {
    StartKdc();
    Config("UsePlatformKerberosAPI=1");
    EXPECT_EQ(LogIn(), kAlice);
    // In code page 1252 the ä is the single byte E4, while the KDC was given UTF-8, so the login
    // works only if the password is converted.
    owner_.SetCodePage(1252);
    ASSERT_EQ(client_.SetPassword("p\xE4ssword"), 0);
    EXPECT_EQ(LogIn(), kAlice);
    ASSERT_EQ(client_.SetPassword("wrong"), 0);
    EXPECT_TRUE(LogIn().starts_with("880 Could not acquire"));

    Config("UsePlatformKerberosAPI=0");
    // The file does not exist until LogOn below writes it, hence the error first.
    Config("CredentialsCacheFile=" + kdc_.TicketCache());
    EXPECT_EQ(LogIn(), "202 Invalid credentials cache file name (" + kdc_.TicketCache() +
                           ": No such file or directory)");
    ASSERT_TRUE(kdc_.LogOn("alice", "pässword"));
    // The password is still "wrong" and the user is now empty, so both name and ticket must come
    // from the cache.
    client_.SetUser("");
    EXPECT_EQ(LogIn(), kAlice);
    EXPECT_FALSE(Logged("KRB_AS_REQ"));
}

TEST_F(KerberosClientTest, LogsInFromAKeytabWithTwoPrincipalsTwoVersionsAndAHole) {
    // ktadd gives a principal new random keys, so neither alice's password nor her first version
    // in the keytab is valid any more, and the login needs the newest. One version of bob and two
    // of alice remain, with two keys each: the 6 entries below.
    StartKdc({.users = {{"bob", "x"}, {"gone", "x"}},
              .commands = {"ktadd -k keys gone", "ktadd -k keys bob", "ktadd -k keys alice",
                           "ktadd -k keys alice", "ktremove -k keys gone all"}});
    // After the two version bytes comes the length of the first entry. FF at its start makes it
    // negative, which marks the hole that "gone" left.
    ASSERT_EQ(kdc_.Folder().Content("keys")[2], '\xFF');
    Config("KerberosKeytabFile=" + kdc_.Folder().At("keys"));
    EXPECT_EQ(LogIn(), kAlice);
    EXPECT_TRUE(Logged("Using Keytab file (version: 2, entries count: 6)"));
    EXPECT_TRUE(Logged("Kerberos KeytabFile Hex String: xxxx"));
}

TEST_F(KerberosClientTest, TheKeytabOfAnotherPrincipalNamesTheService) {
    // RC4 has no salt, so these two have the same key.
    StartKdc({.commands = {"addprinc -e arcfour-hmac:normal -pw same account",
                           "addprinc -e arcfour-hmac:normal -pw same HTTP/other",
                           "setstr HTTP/other session_enctypes aes128-cts",
                           "ktadd -norandkey -k keys HTTP/other",
                           "ktadd -norandkey -k keytab HTTP/other"}});
    // This keytab has a single RC4 key, that of HTTP/other, while the KDC wants AES from alice.
    // Her proof is therefore made with a foreign key and refused.
    Config("KeytabFile=" + kdc_.Folder().At("keys"));
    EXPECT_EQ(LogIn(),
              "952 Received KRB-ERROR response. Error Code: 0x18 (KDC_ERR_PREAUTH_FAILED). "
              "Pre-authentication information was invalid.");
    EXPECT_TRUE(Logged("Encryption type could not be matched"));
    client_.SetUser("account@EXAMPLE.TEST");
    // The KDC knows no HTTP/unknown, so a success shows that the ticket was asked for the keytab's
    // HTTP/other instead.
    client_.SetSpn("HTTP/unknown");
    EXPECT_EQ(LogIn(), "account@EXAMPLE.TEST");

    // Once it is taken away, the password counts again.
    Config("KeytabFile=");
    client_.SetUser(kAlice);
    client_.SetSpn("HTTP/localhost");
    EXPECT_EQ(LogIn(), kAlice);
}

TEST_F(KerberosClientTest, MakesTheUsualSaltWhenTheKdcNamesNone) {
    StartKdc({.commands = {"addprinc +requires_preauth -pw pässword bob/admin"}});
    bool first = true;
    // The first request gets a forged demand for type 17 without a salt, and later ones go to the
    // KDC. It accepts the proof if the client builds the same salt as the KDC, realm and name
    // parts without separators: EXAMPLE.TESTbobadmin.
    const ScriptedPeer relay({.onDatagram = [&](const ScriptedPeer::Datagram& request) {
        request.Answer(std::exchange(first, false) ? PreauthenticationError("\x11")
                                                   : request.Forward(kdc_.Port()));
    }});
    UsePort(relay.Port());
    client_.SetUser("bob/admin@EXAMPLE.TEST");
    EXPECT_EQ(LogIn(), "bob/admin@EXAMPLE.TEST");
}

// What is encrypted then could be tried out under every key.
TEST_F(KerberosClientTest, AnErrorOfAStrangerChoosesOnlyWhatIsAllowed) {
    std::string last;
    // The first answer demands DES, type 3, and the second is an error that ends the login, so
    // last is left holding the request with the proof.
    const ScriptedPeer relay({.onDatagram = [&](const ScriptedPeer::Datagram& request) {
        const bool isFirst = last.empty();
        last = request.bytes;
        request.Answer(isFirst ? PreauthenticationError("\3") : KrbErrorMessage(6));
    }});
    UsePort(relay.Port());
    client_.SetUser(kAlice);
    // The second value is hexadecimal: 17 is type 23, RC4, the first of the types that "*" allows.
    // DES is not among them and is used once it is named. The bytes searched for are the type
    // field of the encrypted data and the tag a2 of the cipher text after it.
    for (const auto& [allowed, used] : {std::pair{"*", "17"}, {"des-cbc-md5", "03"}}) {
        last.clear();
        Config(std::string("EncryptionTypes=") + allowed);
        EXPECT_TRUE(LogIn().starts_with("952 "));
        EXPECT_NE(last.find(Unhex("a003 0201" + std::string(used) + "a2")), std::string::npos);
    }
}

TEST_F(KerberosClientTest, ReportsWhatTheKdcRefuses) {
    StartKdc({.commands = {"addprinc -pw other bob"}});
    client_.SetSpn("HTTP/unknown");
    EXPECT_NE(LogIn().find("0x7 (KDC_ERR_S_PRINCIPAL_UNKNOWN)"), std::string::npos);
    // bob needs no proof beforehand, so the KDC replies and the client itself finds the wrong
    // password on decrypting, 953. From alice the KDC wants a proof and refuses it, 952.
    // HTTP/unknown can stay set, as both logins fail before a service is asked for.
    client_.SetUser("bob@EXAMPLE.TEST");
    EXPECT_EQ(LogIn(), "953 Integrity check error.");
    client_.SetUser(kAlice);
    ASSERT_EQ(client_.SetPassword("wrong"), 0);
    EXPECT_NE(LogIn().find("952 Received KRB-ERROR response. Error Code: 0x18 ("),
              std::string::npos);
    client_.SetUser("alice");
    EXPECT_EQ(LogIn(), "951 Invalid username.");
    EXPECT_NE(client_.SetRemoteHost("::1"), 0);
    ASSERT_EQ(client_.SetRemoteHost(""), 0);
    EXPECT_EQ(LogIn(), "202 Invalid KDC host");
}

TEST_F(KerberosClientTest, RefusesAReplayedReply) {
    StartKdc();
    for (const char kind : {'\x6B', '\x6D'}) {
        // A TGS-REP is under a session key, so only the tickets of a cache let it be replayed.
        if (kind == '\x6D') {
            ASSERT_TRUE(kdc_.LogOn("alice", "pässword"));
            Config("CredentialsCacheFile=" + kdc_.TicketCache());
        }
        // The relay repeats the first reply of this kind in the second login. It still decrypts,
        // but it carries the nonce of the earlier request and so must be refused.
        std::string first;
        const ScriptedPeer relay({.onDatagram = [&](const ScriptedPeer::Datagram& request) {
            const std::string reply = request.Forward(kdc_.Port());
            first = first.empty() && reply.starts_with(kind) ? reply : first;
            request.Answer(reply.starts_with(kind) ? first : reply);
        }});
        UsePort(relay.Port());
        EXPECT_EQ(LogIn(), kAlice);
        EXPECT_EQ(LogIn(), "1 Error response");
    }
}

TEST_F(KerberosClientTest, HearsOnlyTheKdcsOwnAddressAndPort) {
    StartKdc();
    // Atomic, because the test changes it while the relay is running.
    std::atomic<bool> answersItself = true;
    const ScriptedPeer relay({.onDatagram = [&](const ScriptedPeer::Datagram& request) {
        // The forged errors are sent ahead of the real reply, and taking either would end the
        // login with 952. Once nothing else comes, the client must wait until its 100 ms are over.
        request.AnswerFromAnotherPort(KrbErrorMessage(6));
        request.AnswerFromAnotherAddress(KrbErrorMessage(6));
        if (answersItself) {
            request.Answer(request.Forward(kdc_.Port()));
        }
    }});
    UsePort(relay.Port());
    EXPECT_EQ(LogIn(), kAlice);
    answersItself = false;
    client_.Settings().timeoutInMilliseconds = true;
    client_.SetTimeout(100, false);
    EXPECT_EQ(LogIn(), "301 Timeout.");
}

TEST_F(KerberosClientTest, EndsWithAClearErrorOnOddDatagrams) {
    const std::string encrypted = Element(0xA5, Element(0x61, "")) +
                                  Element(0xA6, Element(0x30, Element(0xA2, Element(4, "x"))));
    // The order matters, as all cases share one client: the same reply gives 954 while no type is
    // current and 953 after the second case.
    const std::pair<std::string, const char*> kCases[] = {
        {Element(0x6B, Element(0x30, encrypted)), "954 Unsupported encryption type."},
        {KrbErrorMessage(25),
         "952 Received KRB-ERROR response. Error Code: 0x19 (KDC_ERR_PREAUTH_"
         "REQUIRED). Additional preauthentication required."},
        // The hint without a type has left RC4 as the current one.
        {Element(0x6B, Element(0x30, encrypted)), "953 Integrity check error."},
        {KrbErrorMessage(77),
         "952 Received KRB-ERROR response. Error Code: 0x4d (UNKNOWN). UNKNOWN."},
        {Element(0x6D, Element(0x30, encrypted)), "1 Error response"},
        {Element(0x6B, Element(0x30, "")), "447 The KDC's reply cannot be read."},
        {KrbErrorMessage(52), "10061 [10061] Connection refused"},
    };
    for (const auto& c : kCases) {
        // The peer is given a handler for datagrams alone. Error 52 says that the reply is too big
        // for UDP, so in the last case the client turns to TCP and is refused.
        const ScriptedPeer kdc({.onDatagram = [&](const ScriptedPeer::Datagram& request) {
            request.Answer(c.first);
        }});
        UsePort(kdc.Port());
        EXPECT_EQ(LogIn(), c.second);
    }
}

TEST_F(KerberosClientTest, CutsTcpIntoMessagesOfABoundedLength) {
    // Over TCP a message follows its length in four big-endian bytes. These must be what is left
    // of the Element header once its first two bytes are cut, so this leans on the length form
    // that Element writes.
    const auto framed = [](const std::string& message) { return Element(0, message).substr(2); };
    // The bare lengths are edge cases: the top bit set, one byte more than 1 MiB (0x100001), zero,
    // and 9 bytes promised where one is sent before the close.
    const std::pair<std::string, const char*> kCases[] = {
        {framed(KrbErrorMessage(52)), "952 Received KRB-ERROR response. Error Code: 0x34"},
        {Unhex("80000000"), "1 Error response"},
        {Unhex("00100001 7e"), "1 Error response"},
        {Unhex("00000000"), "1 Error response"},
        {Unhex("00000009 7e"), "10054 "},
        // This KDC closes after each reply, so the second request finds a dead connection.
        {framed(KrbErrorMessage(25)), "952 Received KRB-ERROR response. Error Code: 0x19"},
    };
    Config("UseTCP=1");
    for (const auto& c : kCases) {
        const ScriptedPeer kdc({.onConnection = [&](ScriptedPeer::Connection& client) {
            // The request is read to its end because closing a socket with unread data can reset
            // the connection and lose the reply. Two length bytes are enough for requests below 64
            // KiB.
            const std::string length = client.Read(4);
            client.Read(static_cast<std::uint8_t>(length[2]) << 8 |
                        static_cast<std::uint8_t>(length[3]));
            // Sent byte by byte, so that the client has to cope with a length and a message that
            // arrive in pieces.
            for (const char byte : c.first) {
                client.Send({&byte, 1});
            }
        }});
        UsePort(kdc.Port());
        const std::string result = LogIn();
        EXPECT_TRUE(result.starts_with(c.second)) << result;
    }
}

TEST_F(KerberosClientTest, SurvivesWhatALogHandlerDoes) {
    StartKdc();
    // Runs the action when the TGS request has been sent, with the login half done.
    const auto atTheSecondRequest = [&](std::function<void()> action) {
        owner_.handler = [action](std::string_view line) {
            if (line.starts_with("[Kerberos] Sent KRB_TGS_REQ")) {
                action();
            }
        };
    };
    // A nested login is turned away with 950 and a change of settings with 202, while the outer
    // login goes on to succeed.
    atTheSecondRequest([&] {
        EXPECT_EQ(client_.Authenticate(), 950);
        Config("UseTCP=1", 202);
    });
    EXPECT_EQ(LogIn(), kAlice);
    atTheSecondRequest([&] { owner_.Interrupt(); });
    EXPECT_EQ(LogIn(), "301 Interrupted.");
    // Otherwise the request to interrupt would still stand at the next login. Init comes last
    // because it also puts the settings back to their defaults.
    owner_.ClearInterruptRequest();
    atTheSecondRequest([&] { client_.Init(); });
    EXPECT_EQ(LogIn(), "301 Interrupted.");
}

TEST_F(KerberosClientTest, SendsItsOptionsAndTypesInTheLongFormOfSequences) {
    // Declared outside the block, which ends the peer before the test reads what its handler has
    // written.
    std::string request;
    {
        const ScriptedPeer kdc({.onDatagram = [&](const ScriptedPeer::Datagram& datagram) {
            request = datagram.bytes;
            datagram.Answer(KrbErrorMessage(6));
        }});
        UsePort(kdc.Port());
        Config("KDCOptions=0xFFFFFFFF");
        EXPECT_TRUE(LogIn().starts_with("952 "));
    }
    // The length is written as 82 00 nn, in two bytes although 81 nn would be enough.
    EXPECT_EQ(request.substr(3, 3), Unhex("30 8200"));
    // FFFFFFFF goes out as D7FFFFF4: the bits 2800000B are taken out, whatever the setting says.
    EXPECT_NE(request.find(Unhex("a007 0305 00 d7fffff4")), std::string::npos);
    // The end time is the start of 1970, and the nonce behind it fills four bytes.
    EXPECT_NE(request.find("19700101000000Z" + Unhex("a706 0204")), std::string::npos);
    // Types 23 and 17 in hexadecimal, in the order of the default list, with no further field
    // after them.
    EXPECT_TRUE(request.ends_with(Unhex("a808 3006 020117 020111")));
}

TEST_F(KerberosClientTest, AnySocketWrapsAndUnwrapsAfterASystemLogin) {
    StartKdc();
    AuthTokenProvider& provider = owner_.GetAuthProvider();
    ByteString text;
    ASSERT_EQ(provider.SetCredentials("Kerberos", kAlice, "pässword"), 0);
    ASSERT_EQ(provider.GetToken(text, "Kerberos", "HTTP/localhost"), 0);
    GssAcceptor server;
    // The acceptor has to take the token first, as wrapping needs a context set up on both sides.
    server.Accept(FromBase64(text.View()));
    bool flag = false;
    ASSERT_EQ(owner_.GssWrapBase64(text, "up", false), 0);
    EXPECT_EQ(server.Unwrap(FromBase64(text.View()), flag), "up");
    EXPECT_TRUE(flag);
    ASSERT_EQ(owner_.GssUnwrapBase64(text, Base64(server.Wrap("down", true)), flag), 0);
    EXPECT_EQ(FromBase64(text.View()), "down");
    owner_.Settings().useSystemSspi = false;
    EXPECT_EQ(owner_.GssSecurityLayerReply(text, "AAAA", ""), 306);
    EXPECT_STREQ(owner_.GetAuthErrorText(), "This functionality is not currently available.");
}

TEST_F(KerberosClientTest, KeepsItsSettings) {
    // The blank after the comma counts as part of the second name, which is therefore unknown;
    // hence the two blanks in the message. The first type has been taken by then and stays.
    Config("EncryptionTypes=rc4-hmac, aes128-cts-hmac-sha1-96", 954);
    EXPECT_STREQ(client_.LastErrorText(), "Invalid encryption type:  aes128-cts-hmac-sha1-96");
    EXPECT_EQ(Config("EncryptionTypes"), "rc4-hmac");
    Config("EncryptionTypes=*");
    EXPECT_EQ(Config("EncryptionTypes"), "rc4-hmac,aes128-cts-hmac-sha1-96");
    Config("KDCOptions=0x80000000");
    // The value is read back as a signed 32-bit number in decimal, so 2^31 turns into -2^31.
    EXPECT_EQ(Config("KDCOptions"), "-2147483648");
    Config("MaxPacketSize", -1);

    client_.Init();
    // Two replies joined together: 0 for KDCOptions and 1 for LogLevel.
    EXPECT_EQ(Config("KDCOptions") + Config("LogLevel"), "01");
    EXPECT_EQ(client_.GetRemotePort(), 88);
    EXPECT_EQ(client_.GetTimeout(), 60);
}

}  // namespace
