// Logins and TLS of SMTP, POP and IMAP.
#include "auth/GssAcceptor.h"
#include "components/mail/MailHosts.h"
#include "peers/Dovecot.h"
#include "peers/MailSink.h"

namespace {

using Protocol = peers::Dovecot::Protocol;
// The tests index their tables with int(protocol), so servers, codes, cases and framings all list
// IMAP, POP and SMTP in this same order. A table in another order would pair a client with the
// wrong dialogue.
constexpr Protocol kProtocols[] = {Protocol::Imap, Protocol::Pop, Protocol::Smtp};
// The numbers go to the component as they are, through MakeHost and SetNumber, so the position of
// a name is its meaning. A name put in between would shift all those behind it.
enum Mechanism { kLogin, kCramMd5, kNtlm, kApop, kPlain, kDigestMd5, kGssapi, kXoauth2 };

// Builds a host that can connect as it is: the three branches differ only in the export table and
// the ids, so the tests can go through host->ids without asking for the protocol. SetAccount
// without a password uses the one that the PLAIN test further down finds in its token, "secret".
// Tests change what they need between this call and Connect.
std::unique_ptr<MailHost> MakeHost(Protocol protocol, int port, int mechanism = kLogin) {
    auto host = protocol == Protocol::Imap
                    ? std::make_unique<MailHost>(EXPORTS_OF(IMAP), MAIL_IDS(IMAP_), port)
                : protocol == Protocol::Pop
                    ? std::make_unique<MailHost>(EXPORTS_OF(POP), MAIL_IDS(POP_), port)
                    : std::make_unique<MailHost>(EXPORTS_OF(SMTP), MAIL_IDS(SMTP_), port);
    host->SetAccount("alice");
    host->SetNumber(host->ids.mechanism, mechanism);
    return host;
}

// The command needs a login.
std::string UseSession(MailHost& host, Protocol protocol) {
    const char* command = protocol == Protocol::Imap  ? "SELECT Inbox"
                          : protocol == Protocol::Pop ? "STAT"
                                                      : "MAIL FROM:<a@x.test>";
    // Outcome turns the code into text: "0" for success, otherwise the code and the message behind
    // it, as in "311 x0001 NO genuine".
    return host.Outcome(host.Set(host.ids.command, command));
}

// Of the lines that the client has sent: the longest run of characters that a token could be.
std::size_t LongestSentWord(const std::string& trace) {
    std::size_t longest = 0;
    std::istringstream lines(trace);
    for (std::string line, word; std::getline(lines, line);) {
        // Sent lines begin with "0 " in the trace, and the condition skips the others. That
        // leading "0" is counted too, as a word of length 1, which does no harm to a maximum.
        for (std::istringstream words(line); line.starts_with("0 ") && words >> word;) {
            // A word that starts with '*' is masked and counts as 0. "0 x0001 AUTHENTICATE PLAIN"
            // gives 12, while a token in plain Base64 would give its full length.
            longest = std::max(longest, word.starts_with('*') ? 0 : word.size());
        }
    }
    return longest;
}

// Runs 17 pairs of protocol and mechanism, each with the right and with a wrong password. The
// wrong one shows that success really depends on the secret, and that failed logins keep it out of
// the logs as well.
TEST(MailLoginTest, EveryMechanismLogsInAndShowsNoSecret) {
    // The KDC and the sink are started before Dovecot because Dovecot is given the address of the
    // one and the port of the other. Being declared first, they are also destroyed after it.
    peers::Kdc kdc;
    ASSERT_TRUE(kdc.Start({.users = {{"alice", "secret"}},
                           .services = {"imap/localhost", "pop/localhost", "smtp/localhost"}}));
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    peers::Dovecot dovecot;
    // With %n Dovecot keeps only the part of a user name before the "@", so a Kerberos principal
    // with a realm still maps to the user alice.
    ASSERT_TRUE(dovecot.Start(
        {.relayPort = sink.Port(), .kdc = &kdc, .settings = "auth_username_format = %n\n"}));
    // NTLM is in no list, as it has a test of its own with a scripted peer. APOP exists for POP
    // only.
    const std::map<Protocol, std::vector<int>> mechanisms{
        {Protocol::Imap, {kLogin, kCramMd5, kPlain, kDigestMd5, kGssapi, kXoauth2}},
        {Protocol::Pop, {kLogin, kCramMd5, kApop, kPlain, kDigestMd5, kGssapi}},
        {Protocol::Smtp, {kLogin, kCramMd5, kPlain, kGssapi, kXoauth2}}};
    for (const Protocol protocol : kProtocols) {
        for (const int mechanism : mechanisms.at(protocol)) {
            for (const std::string password : {"secret", "wrong"}) {
                SCOPED_TRACE(testing::Message()
                             << int(protocol) << " " << mechanism << " " << password);
                // Each combination gets a new host, so no connection, setting or trace of the
                // login before can influence the result.
                const auto host = MakeHost(protocol, dovecot.Port(protocol), mechanism);
                host->Config("Hello=me");
                host->Config("RecordToString=on");
                host->SetAccount(mechanism == kGssapi ? "EXAMPLE\\alice" : "alice", password);
                // XOAUTH2 takes its token from AuthorizationIdentity, so here the "password"
                // serves as the token. For the other mechanisms the setting stays empty, which
                // means that alice acts for herself.
                host->Config("AuthorizationIdentity=" + (mechanism == kXoauth2 ? password : ""));
                const std::string outcome = host->Outcome(host->Connect());
                // Comparing the two conditions checks both directions: the right password has to
                // succeed, and the wrong one has to fail.
                EXPECT_EQ(outcome == "0", password == "secret") << outcome << "\n" << host->trace;
                // std::size counts the terminating null, so the limit is 13 - 1 = 12, the longest
                // command word. A longer word would be an unmasked token. Shorter ones, such as
                // the 8 characters of Base64("secret"), are left to the search below.
                EXPECT_LE(LongestSentWord(host->trace), std::size("AUTHENTICATE") - 1)
                    << host->trace;
                // Without a "=", Config reads a setting instead of writing it. Here that gives the
                // text recorded since "RecordToString=on", a second log that must be as clean of
                // secrets as the trace.
                const std::string logs = host->trace + host->Config("RecordToString");
                EXPECT_FALSE(Contains(logs, password) || Contains(logs, Base64(password))) << logs;
                if (password == "secret") {
                    EXPECT_EQ(UseSession(*host, protocol), "0");
                } else if (mechanism != kGssapi) {  // which fails at the KDC
                    // After a refused password the IMAP and POP hosts keep their connection, while
                    // the SMTP host drops it.
                    EXPECT_EQ(host->IsConnected(), protocol != Protocol::Smtp);
                }
            }
        }
    }
}

// Covers 3 protocols, 3 start modes and 2 engines, so 18 connections. Each must show a server
// certificate and then carry a command that needs the login.
TEST(MailLoginTest, TlsStartsInBothWaysOnBothEngines) {
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    peers::Dovecot dovecot;
    ASSERT_TRUE(dovecot.Start({.relayPort = sink.Port()}));
    // OpenSSL reads its root certificates from the file that this variable names. It must be set
    // before the first Connect, or the certificate of the test server has no known issuer.
    const peers::ScopedVariable trusted("SSL_CERT_FILE", TLS_DATA "/root.pem");
    for (const Protocol protocol : kProtocols) {
        for (const int mode : {0, 1, 2}) {
            for (const std::string ownEngine : {"False", "True"}) {
                SCOPED_TRACE(testing::Message()
                             << int(protocol) << " " << mode << " " << ownEngine);
                // Mode 2 gets the plain port, where the client has to ask for the upgrade. Modes 0
                // and 1 get the other one. On such an unusual port mode 0 begins with TLS at once;
                // the next test shows what it does on the usual ones.
                const auto host = MakeHost(protocol, dovecot.Port(protocol, mode != 2));
                host->SetNumber(host->ids.startMode, mode);
                EXPECT_EQ(host->Config("UseInternalSecurityAPI=" + ownEngine), "");
                // Connect and the session would also succeed without TLS, so "0" alone proves
                // nothing. Only the certificate event shows that a handshake took place. The
                // number of that event differs by protocol.
                bool sawCertificate = false;
                const int event =
                    protocol == Protocol::Imap  ? int{IMAP_(ON_SSL_SERVER_AUTHENTICATION)}
                    : protocol == Protocol::Pop ? int{POP_(ON_SSL_SERVER_AUTHENTICATION)}
                                                : int{SMTP_(ON_SSL_SERVER_AUTHENTICATION)};
                host->on[event] = [&](void**) { sawCertificate = true; };
                ASSERT_EQ(host->Outcome(host->Connect()), "0") << host->trace;
                EXPECT_TRUE(sawCertificate);
                EXPECT_EQ(UseSession(*host, protocol), "0");
                EXPECT_EQ(host->Try(host->ids.disconnect), "0");
            }
        }
    }
}

// In mode 0 the port decides how TLS starts. The port that counts is the one of the mail server,
// 143 or 110, and not the one of the proxy to which the client really connects.
TEST(MailLoginTest, TheUsualPortIsUpgradedBehindAProxyToo) {
    ImapHost imap(143);
    PopHost pop(110);
    const struct {
        MailHost& host;
        int firewallType, firewallHost, firewallPort;
        const char *greeting, *heard;
    } cases[] = {
        {imap, IMAP_(FIREWALL_TYPE), IMAP_(FIREWALL_HOST), IMAP_(FIREWALL_PORT), "* OK\r\n",
         "CONNECT localhost:143 x0000 STARTTLS\r\n"},
        {pop, POP_(FIREWALL_TYPE), POP_(FIREWALL_HOST), POP_(FIREWALL_PORT), "+OK\r\n",
         "CONNECT localhost:110 STLS\r\n"},
    };
    for (const auto& c : cases) {
        // Declared outside the block because the proxy's handler writes to it. It is compared only
        // after the block has ended the proxy.
        std::string heard;
        {
            const peers::ScriptedPeer proxy({.onConnection = [&](auto& client) {
                const std::string request = client.ReadThrough("\r\n\r\n");
                // The greeting leaves in the same Send as the proxy's reply, so the client may
                // read both at once. It must not lose the bytes behind the blank line, or it would
                // wait for a greeting that has already come.
                client.Send(std::string("HTTP/1.1 200 OK\r\n\r\n") + c.greeting);
                // Cutting at "HTTP" keeps "CONNECT localhost:143 " with its space, and the first
                // line sent through the tunnel follows: "x0000 STARTTLS\r\n".
                heard = request.substr(0, request.find("HTTP")) + client.ReadThrough("\r\n");
            }});
            c.host.SetNumber(c.firewallType, 1);
            c.host.Set(c.firewallHost, "127.0.0.1");
            c.host.SetNumber(c.firewallPort, proxy.Port());
            c.host.Set(c.host.ids.server, "localhost");
            c.host.SetNumber(c.host.ids.startMode, 0);
            // The proxy leaves as soon as it has read the request for TLS, so Connect cannot
            // succeed. The code is 301 for both protocols, unlike the 311 or 171 of a server that
            // refuses.
            EXPECT_EQ(c.host.Connect(), 301);
        }
        EXPECT_EQ(heard, c.heard);
    }
}

TEST(MailLoginTest, ARefusedUpgradeLeavesNoConnectionForASecret) {
    const Dialogue servers[] = {Dialogue::Imap({{"STARTTLS", "$ NO never\r\n"}}),
                                Dialogue::Pop({{"STLS", "-ERR never\r\n"}}),
                                Dialogue::Smtp({{"STARTTLS", "454 never\r\n"}})};
    const int codes[] = {311, 171, 161};
    for (const Protocol protocol : kProtocols) {
        const Dialogue& server = servers[int(protocol)];
        const auto host = MakeHost(protocol, server.Port());
        host->SetNumber(host->ids.startMode, 2);
        EXPECT_EQ(host->Connect(), codes[int(protocol)]);
        // The second call must fail in the same way. If the first had left its connection open,
        // this one could take it for usable and return 0 without TLS.
        EXPECT_EQ(host->Connect(), codes[int(protocol)]);
        EXPECT_TRUE(Contains(host->Text(host->ids.lastReply), "never"));
        // "AUTH" also matches AUTHENTICATE, and "alice" catches the commands that carry the name
        // directly. Heard covers both attempts.
        EXPECT_FALSE(Contains(server.Heard(), "alice") || Contains(server.Heard(), "AUTH"));
    }
}

// What a handler sets for the next partner would otherwise put the login of this one in the clear.
TEST(MailLoginTest, AHandlerCannotTakeTlsFromTheRunningConnect) {
    const Dialogue servers[] = {Dialogue::Imap({{"STARTTLS", "$ NO never\r\n"}}),
                                Dialogue::Pop({{"STLS", "-ERR never\r\n"}}),
                                Dialogue::Smtp({{"STARTTLS", "454 never\r\n"}})};
    for (const Protocol protocol : kProtocols) {
        const Dialogue& server = servers[int(protocol)];
        for (const int mode : {1, 2}) {
            // Tries the change at each event of a Connect in turn. With 5 events, the rounds 0 to
            // 4 each pick one, and the loop ends when position reaches 5. The initial seen = 1
            // only lets the first round begin; after that, the count comes from the round just
            // run.
            for (int position = 0, seen = 1; seen > position; ++position) {
                SCOPED_TRACE(testing::Message() << int(protocol) << " " << mode << " " << position);
                const auto host = MakeHost(protocol, server.Port());
                host->SetNumber(host->ids.startMode, mode);
                seen = 0;
                host->handler = [&](int, void**) {
                    return seen++ == position ? host->SetNumber(host->ids.startMode, 3) : 0;
                };
                // No round can succeed: in mode 1 the client begins TLS with a server that speaks
                // plain text, and in mode 2 the server refuses the upgrade. A 0 would mean that
                // the handler's mode 3 had taken effect.
                EXPECT_NE(host->Connect(), 0);
            }
        }
        EXPECT_FALSE(Contains(server.Heard(), "alice") || Contains(server.Heard(), "AUTH"));
    }
}

// Anybody on the way can write what comes in the clear: a greeting that spares the login, or
// replies to commands that only follow under TLS. Only the timestamp of APOP has to be taken from
// there.
TEST(MailLoginTest, NothingThatCameBeforeTlsCountsBehindIt) {
    // In each case the reply to the upgrade carries extra lines that would complete the login,
    // such as "x0001 OK injected". The genuine refusal comes under TLS. The expected outcome names
    // that refusal, so a client that still uses its old buffer, or believes PREAUTH, does not
    // match it.
    const struct {
        int mechanism;
        std::vector<std::string> answers;  // the first one greets
        const char* outcome;
    } cases[] = {
        {kLogin,
         {"* PREAUTH hello\r\n", "* 7 EXISTS\r\nx0000 OK go\r\nx0001 OK injected\r\n", "TLS",
          "x0001 NO genuine\r\n"},
         "311 x0001 NO genuine"},
        {kApop,
         {"+OK <1@x>\r\n", "+OK go\r\n+OK injected\r\n", "TLS", "-ERR genuine\r\n"},
         "171 -ERR genuine"},
        {kLogin,
         {"220 hello\r\n", "250 me\r\n", "220 go\r\n250 injected\r\n235 injected\r\n", "TLS",
          "250 me\r\n", "535 genuine\r\n"},
         "161 SMTP protocol error. 535 genuine."},
    };
    const peers::ScopedVariable trusted("SSL_CERT_FILE", TLS_DATA "/root.pem");
    for (const Protocol protocol : kProtocols) {
        const auto& [mechanism, answers, outcome] = cases[int(protocol)];
        // The script reads once before each answer, except before "TLS", where it starts the
        // handshake on the same socket. Clear-text extras thus leave in one write with the
        // go-ahead. The last accept only blocks, so that the process stays and the connection
        // remains open until the test is over.
        std::vector<std::string> arguments{"python3", "-c", R"(
import socket, ssl, sys
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(sys.argv[1])
listener = socket.create_server(('127.0.0.1', @PORT@))
client = listener.accept()[0]
client.sendall(sys.argv[2].encode())
for answer in sys.argv[3:]:
    if answer == 'TLS':
        client = context.wrap_socket(client, server_side=True)
    else:
        client.recv(999)
        client.sendall(answer.encode())
listener.accept())",
                                           TLS_DATA "/rsa.pem"};
        // With "-c", sys.argv[1] is the first argument behind the script. The certificate must
        // therefore come first, then the greeting as argv[2], then the remaining answers.
        arguments.insert(arguments.end(), answers.begin(), answers.end());
        peers::Server server;
        ASSERT_TRUE(server.Start({.arguments = arguments}));
        const auto host = MakeHost(protocol, server.Port(), mechanism);
        host->SetNumber(host->ids.startMode, 2);
        EXPECT_EQ(host->Outcome(host->Connect()), outcome) << host->trace;
        if (protocol == Protocol::Imap) {
            // "* 7 EXISTS" came in the clear before the handshake, so the count must still be 0
            // and not 7.
            EXPECT_EQ(host->Number(IMAP_(MESSAGE_COUNT)), 0);
        }
    }
}

TEST(MailLoginTest, NtlmIsAcceptedByTheSystemsMechanism) {
    // The account must exist before an acceptor is created in the peers below, and it has to
    // outlast them.
    const NtlmUsers users("DOMAIN:alice:secret\n");
    const struct {
        const char *greeting, *service, *challenge, *accepted;
    } framings[] = {{"* OK\r\n", "imap@localhost", "+ ", "x0000 OK\r\n"},
                    {"+OK\r\n", "pop@localhost", "+ ", "+OK\r\n"},
                    {"220 \r\n", "smtp@localhost", "334 ", "235 \r\n"}};
    for (const Protocol protocol : kProtocols) {
        const auto& framing = framings[int(protocol)];
        const peers::ScriptedPeer server({.onConnection = [&](auto& client) {
            const auto readToken = [&] {
                const std::string line = client.ReadThrough("\r\n");
                // The first token follows the command, so it begins after the last space. Later
                // ones stand alone on their line: rfind then gives npos, npos + 1 wraps to 0, and
                // the whole line is decoded.
                return FromBase64(line.substr(line.rfind(' ') + 1));
            };
            client.Send(framing.greeting);
            client.ReadThrough("\r\n");
            // SMTP needs one step more: the line just read was its greeting command, and the token
            // follows with AUTH. For the other two that line was the request for NTLM, and "+"
            // asks for the token.
            client.Send(protocol == Protocol::Smtp ? "250 \r\n" : "+ \r\n");
            GssAcceptor acceptor(framing.service);
            client.Send(framing.challenge + Base64(acceptor.Accept(readToken())) + "\r\n");
            acceptor.Accept(readToken());
            // Client is empty if the mechanism has not accepted the second token. Nothing is sent
            // then, and Connect cannot return "0".
            client.Send(acceptor.Client().empty() ? "" : framing.accepted);
        }});
        const auto host = MakeHost(protocol, server.Port(), kNtlm);
        host->SetAccount("DOMAIN\\alice");
        EXPECT_EQ(host->Outcome(host->Connect()), "0") << host->trace;
        // NTLM messages begin with "NTLMSSP", and Base64 turns "NTL" into "TlRM". Behind the "0 "
        // of a sent line, this would be a token shown without its mask.
        EXPECT_FALSE(Contains(host->trace, "0 TlRM"));
    }
}

// In DIGEST-MD5 the server proves with rspauth that it knows the password too. Both a false proof
// and an OK without any proof must end the login, although the server itself reports no error.
TEST(MailLoginTest, AServerMustProveItselfInDigestMd5) {
    const std::string challenge =
        "+ " + Base64("nonce=\"n\",qop=\"auth\",algorithm=md5-sess") + "\r\n";
    const std::string wrongProof = "+ " + Base64("rspauth=" + std::string(32, '0')) + "\r\n";
    for (const Protocol protocol : {Protocol::Imap, Protocol::Pop}) {
        const bool isImap = protocol == Protocol::Imap;
        for (const std::string& answer :
             {wrongProof, std::string(isImap ? "x0000 OK\r\n" : "+OK\r\n")}) {
            const Dialogue server("+OK\r\n", {{"DIGEST-MD5", challenge}, {"", answer}});
            const auto host = MakeHost(protocol, server.Port(), kDigestMd5);
            EXPECT_EQ(host->Connect(), isImap ? 311 : 171);
            EXPECT_TRUE(Contains(host->LastError(), "SASL DIGEST-MD5 authentication failed."));
            // Unlike after a wrong password, the connection is dropped here, because the other
            // side has not shown who it is.
            EXPECT_FALSE(host->IsConnected());
        }
    }
}

// A line of SMTP has 512 bytes at most, and servers refuse a longer one.
TEST(MailLoginTest, ALongTokenWaitsUntilItIsAskedFor) {
    const Dialogue server = Dialogue::Smtp(
        {{"EHLO", "250 AUTH XOAUTH2\r\n"}, {"AUTH XOAUTH2", "334 \r\n"}, {"dXNlcj", "235 in\r\n"}});
    const auto host = MakeHost(Protocol::Smtp, server.Port(), kXoauth2);
    // XOAUTH2 uses this as its token. Base64 turns 1500 bytes into 2000 characters, far more than
    // fits into the line of the AUTH command.
    host->Config("AuthorizationIdentity=" + std::string(1500, 't'));
    EXPECT_EQ(host->Outcome(host->Connect()), "0");
    // The command line ends right behind the mechanism, and the token follows on its own after the
    // 334. "dXNlcj" is the Base64 form of "user=" as far as the next character does not matter.
    EXPECT_TRUE(Contains(server.Heard(), "AUTH XOAUTH2\r\ndXNlcj"));
    EXPECT_FALSE(Contains(host->trace, "dXNlcj"));
}

// The next action would work in the mailbox of the one before.
TEST(MailLoginTest, WhoActsForSomebodyElseLogsInAnew) {
    const Dialogue servers[] = {Dialogue::Imap({{"AUTH", "+ \r\n"}, {"", "x0000 OK\r\n"}}),
                                Dialogue::Pop({{"AUTH", "+ \r\n"}}), Dialogue::Smtp()};
    for (const Protocol protocol : kProtocols) {
        const Dialogue& server = servers[int(protocol)];
        const auto host = MakeHost(protocol, server.Port(), kPlain);
        // The host is not disconnected between the rounds. The second Connect must notice the new
        // identity and log in again instead of keeping the session for "sales".
        for (const std::string identity : {"sales", "orders"}) {
            host->Config("AuthorizationIdentity=" + identity);
            EXPECT_EQ(host->Outcome(host->Connect()), "0");
            const std::string heard = server.Heard();
            // Only the text from the last '|' on is searched, so the token of an earlier
            // connection cannot pass for the new one. The length 13 counts 1 + 5 + 1 + 6 bytes;
            // without it the string would end at its leading null.
            EXPECT_TRUE(Contains(heard.substr(heard.rfind('|')),
                                 Base64(identity + std::string("\0alice\0secret", 13))))
                << heard;
        }
    }
}

TEST(MailLoginTest, AnUnfinishedLoginIsNoLogin) {
    // Each line after EHLO gets another 334, so the server never says yes or no. The client has to
    // give up by itself instead of answering for ever.
    const Dialogue endless =
        Dialogue::Smtp({{"EHLO", "250 ok\r\n"}, {"", "334 " + Base64("why") + "\r\n"}});
    const auto host = MakeHost(Protocol::Smtp, endless.Port());
    EXPECT_EQ(host->Connect(), 161);
    EXPECT_FALSE(host->IsConnected());

    // A server refuses an XOAUTH2 token in two steps: first a challenge with the reason, then,
    // after the client's reply, the NO. The reason must be decoded and kept until then, as the
    // final line does not repeat it.
    const Dialogue refusing =
        Dialogue::Imap({{"XOAUTH2", "+ " + Base64("why") + "\r\n"}, {"", "x0000 NO\r\n"}});
    const auto imap = MakeHost(Protocol::Imap, refusing.Port(), kXoauth2);
    EXPECT_EQ(imap->Outcome(imap->Connect()),
              "311 IMAP protocol error. Invalid SASL XOAUTH2 credentials. why.");
}

}  // namespace
