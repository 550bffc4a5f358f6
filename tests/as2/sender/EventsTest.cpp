// Logs, TLS, and what handlers may do.
#include <map>
#include <set>

#include "as2/sender/SenderHost.h"

namespace {

using EventsTest = SenderTest;

const std::string kTlsKey = TEST_DATA "/tls/untrusted.pem";

// The server starts with this PEM, key included; x509 prints the certificate alone.
std::string TlsCertificate() {
    return peers::Run({{"openssl", "x509", "-in", kTlsKey}}).output;
}

// The password goes in by three ways: the URL, a cookie and a proxy header. After a good post and
// a failed one, the debug info, the logged events and the log files are gathered in one string and
// searched for it.
TEST_F(EventsTest, LogsAllButSecrets) {
    const std::string server = partner_.Url().substr(7);
    SenderHost sender("http://me:hunter2@" + server);
    sender.Protect("sign,compress,encrypt");
    // A partner's name must not lead out of the log directory. Escaping turns ../p into %2E.%2Fp,
    // which stays a single directory name, and the id 1@us into 1%40us.
    sender.Set(SENDER(AS2_TO), "../p");
    sender.Set(SENDER(LOG_DIRECTORY), folder_.At("%AS2To%"));
    sender.Config("LogFilename=%MessageId%");
    sender.Config("LogDebug=1");
    sender.SetHeader("Cookie", "hunter2");
    sender.SetHeader("Proxy-Authorization", "hunter2");
    std::map<std::string, std::string> events;
    sender.handler = [&](int event, void** parameters) {
        if (event == SENDER(ON_LOG)) {
            // The length comes from the host because a logged body may be binary, and a zero byte
            // would end the text early.
            events[static_cast<char*>(parameters[0])].append(
                static_cast<char*>(parameters[1]), static_cast<std::size_t>(sender.lengths[1]));
        }
        return 0;
    };
    sender.Set(SENDER(MESSAGE_ID), "1@us");
    ASSERT_EQ(sender.Post(), "0");
    const std::string base = "%2E.%2Fp/{1%40us}", status = folder_.Content(base + ".log");
    EXPECT_EQ(sender.Text(SENDER(LOG_FILE)), folder_.At(base));
    EXPECT_EQ(
        status.substr(0, status.find("---TIMESTAMP ")),
        "OUTGOING TRANSMISSION TO http://me:*******@" + server +
            "\r\nOriginator: us\r\nRecipient: ../p\r\nSignature: on (sha-256)\r\n"
            "Encryption: on (3DES)\r\nCompression: on\r\nFilename: rfc1767.edi\r\n"
            "MDN Requested: Synchronous\r\nMDN Signature: on\r\nTransmission was successful.\r\n");
    EXPECT_TRUE(status.ends_with("]---\r\nThe MDN was signed and was successfully verified."));
    EXPECT_EQ(folder_.Content(base + ".dat"), "ISA*00~");
    EXPECT_EQ(folder_.Content(base + ".mdn"), partner_.Receipt().Whole());
    EXPECT_TRUE(partner::Message::Split(folder_.Content(base + ".req")).body ==
                partner_.Request().body);

    // The log bears the name of its own message, not of the last one.
    sender.Config("LogOptions=Errors,Request");
    sender.Config("LogHeadersToSeparateFile=1");
    sender.Trust("stranger");
    EXPECT_EQ(sender.Call(SENDER(DO_POST)), 532);
    const std::string next = sender.Text(SENDER(LOG_FILE));
    EXPECT_TRUE(Has(next, sender.Text(SENDER(MESSAGE_ID)).substr(0, 36)));
    EXPECT_EQ(ReadFile(next + ".err"), "FAILURE: " + sender.LastError());
    EXPECT_EQ(ReadFile(next + ".log") + ReadFile(next + ".dat"), "");

    std::string types, all = sender.Config("DebugInfo");
    EXPECT_EQ(all.rfind("[ --- CAS2Sender --- ]"), 0u);
    for (const auto& [type, text] : events) {
        types += type + " ";
        all += text;
    }
    // The map sorts the types, so the order of the events does not matter. It holds those of both
    // posts, as it is not cleared in between.
    EXPECT_EQ(types, "COMPRESS DAT ENCRYPT ERR HEADERS INPUT LOG MDN REQ SIGN ");
    for (const auto& file : std::filesystem::directory_iterator(folder_.At("%2E.%2Fp"))) {
        all += ReadFile(file.path());
    }
    EXPECT_FALSE(Has(all, "hunter2") || Has(all, "bWU6aHVudGVyMg"));
}

TEST_F(EventsTest, OnlyAnAcceptedServerGetsTheMessage) {
    partner::Server secure;
    ASSERT_TRUE(secure.Start(kTlsKey));
    for (const char* slot : {"0", "1"}) {
        SenderHost sender(secure.Url());
        sender.Set(SENDER(LOG_DIRECTORY), folder_.Path());
        sender.Config(std::string("SSLAcceptServerCertType=") + slot);
        sender.SetBytes(SENDER(SSL_ACCEPT_SERVER_CERT_ENCODED),
                        ReadFile(partner::KeyFile("us.crt")));
        EXPECT_NE(sender.Config("GetSSLUrl=" + secure.Url()), "");
        EXPECT_NE(sender.Post(), "0");
        // The certificate accepted so far, us.crt, is not the server's, so the post was refused.
        // The sender still knows which one the server showed, and accepting exactly that one lets
        // the next post through.
        ASSERT_EQ(sender.SetBytes(SENDER(SSL_ACCEPT_SERVER_CERT_ENCODED),
                                  sender.Bytes(SENDER(SSL_SERVER_CERT_ENCODED))),
                  0);
        EXPECT_EQ(sender.Post(), "0");
        EXPECT_TRUE(
            Has(ReadFile(sender.Text(SENDER(LOG_FILE)) + ".log"), "\r\nNegotiated SSL parameters"));
    }
    // One post for each slot: neither GetSSLUrl nor a refused attempt may count as a post.
    EXPECT_EQ(secure.PostCount(), 2);
}

TEST_F(EventsTest, AHandlerCannotReplaceTheMessage) {
    SenderHost sender(partner_.Url());
    sender.Protect("sign");
    std::set<int> results;
    // Each event tries all of these calls, and the set keeps the distinct results, so a single
    // call that is not refused with 143 shows up as another member.
    sender.handler = [&](int, void**) {
        for (const int method : {SENDER(DO_POST), SENDER(DO_POST_RESTARTABLE), SENDER(DO_RESET),
                                 SENDER(DO_VERIFY_RECEIPT), SENDER(DO_SEND_CEM_REQUEST)}) {
            results.insert(sender.Call(method));
        }
        results.insert({sender.SetBytes(SENDER(EDI_DATA), "other"),
                        sender.SetBytes(SENDER(MDN_RECEIPT_CONTENT), ""),
                        sender.Set(SENDER(MDN_RECEIPT_HEADERS), ""),
                        sender.Set(SENDER(ORIGINAL_CONTENT_MIC), ""),
                        sender.Call(SENDER(DO_CONFIG), "PostToFile=/dev/null")});
        EXPECT_EQ(sender.Sign(), 0);
        return 0;
    };
    EXPECT_EQ(sender.Post(), "0");
    EXPECT_EQ(results, std::set{143});
    EXPECT_EQ(partner_.Part(), "ISA*00~");
    sender.Trust("stranger");
    EXPECT_FALSE(Has(sender.Post(), "Busy"));  // the failure keeps its own text

    sender.handler = [&](int, void**) { return sender.Call(SENDER(DO_INTERRUPT)); };
    EXPECT_EQ(sender.Post(), "301 Interrupted.");
    // Only the first two posts arrived; the interrupted one ended before the partner had it.
    EXPECT_EQ(partner_.PostCount(), 2);
}

TEST_F(EventsTest, DestroyIsSafeInEveryEvent) {
    partner::Server secure;
    ASSERT_TRUE(secure.Start(kTlsKey));
    const std::string certificate = TlsCertificate();
    std::set<int> kinds;
    // The run numbered last destroys the sender in its event of that number. If that event comes,
    // heard equals last and the loop goes on. With three events in all, the fourth run hears 3,
    // last becomes 5, and 3 >= 4 ends the loop, so each event has had its turn.
    for (int last = 1, heard = 1; heard >= last - 1; ++last) {
        SenderHost sender(secure.Url({"signer="}));
        sender.Config("SSLAcceptServerCertType=1");  // so that the handler is asked
        sender.SetBytes(SENDER(SSL_ACCEPT_SERVER_CERT_ENCODED), certificate);
        sender.Set(SENDER(RESTART_DIRECTORY), folder_.Path());
        sender.Set(SENDER(LOG_DIRECTORY), folder_.Path());
        heard = 0;
        sender.handler = [&](int event, void**) {
            if (++heard == last) {
                kinds.insert(event);
                sender.Destroy();
            }
            return 0;
        };
        sender.Call(SENDER(DO_POST));
        // No event may come once the sender is destroyed.
        EXPECT_LE(heard, last);
    }
    EXPECT_EQ(kinds.size(), 11u);
}

TEST_F(EventsTest, WithANegativeTimeoutThePostEndsInDoEvents) {
    for (const bool isRestartable : {false, true}) {
        for (const bool isTrue : {true, false}) {
            SenderHost sender(partner_.Url({isTrue ? "signer=partner" : "signer=twin"}));
            sender.Protect("sign");
            sender.SetNumber(SENDER(TIMEOUT), -1);
            sender.Set(SENDER(RESTART_DIRECTORY), isRestartable ? folder_.Path() : "");
            int error = 0;
            sender.handler = [&](int event, void** parameters) {
                // Post has already returned "0" by then, so this event is what tells of a bad
                // receipt. If none comes, error stays 0.
                error = event == SENDER(ON_ERROR) ? QUORVELEDI_TO_INT(parameters[0]) : error;
                return 0;
            };
            ASSERT_EQ(sender.Post(), "0");
            EXPECT_EQ(sender.Call(SENDER(DO_POST)), 143);
            // Setting the data is refused while a post is running, so success shows that it has
            // ended. It also leaves "next" as the data for the post at the end.
            ASSERT_TRUE(peers::WaitUntil([&] {
                sender.Call(SENDER(DO_DO_EVENTS));
                return sender.SetBytes(SENDER(EDI_DATA), "next") == 0;
            }));
            EXPECT_EQ(error, isTrue ? 0 : 532);
            EXPECT_EQ(partner_.Part(), "ISA*00~");
            // The value is there even when the receipt's signature did not hold.
            EXPECT_EQ(sender.Text(SENDER(MDN_RECEIPT_MIC_VALUE)), partner_.Request()["mic"]);
            EXPECT_EQ(sender.Post(), "0");  // and it is destroyed in the middle of this one
        }
    }
}

}  // namespace
