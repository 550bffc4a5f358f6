// Our sender and our receiver with each other, for what no other peer speaks.
#include <mutex>

#include "as2/receiver/ReceiverHost.h"
#include "as2/sender/SenderHost.h"
#include "peers/ScriptedPeer.h"

namespace {

// The server only passes messages on: it reads a request, hands it to the receiver and returns the
// receipt as the reply. The receiver is used by the server's handler and by the test body, so
// turn_ decides whose it is.
class RoundTripTest : public testing::Test {
protected:
    RoundTripTest() {
        receiver_.Select(RECEIVER(CERT_STORE), "partner.pem");
        receiver_.Select(RECEIVER(SIGNER_CERT_STORE), "us.crt");
        sender_.Set(SENDER(URL), "http://127.0.0.1:" + std::to_string(server_.Port()));
    }

    // HEAD is answered with the size of the restart file.
    void Serve(peers::ScriptedPeer::Connection& connection) {
        // Held for the whole connection, so that no second connection can reach the receiver in
        // between.
        const std::lock_guard lock(turn_);
        std::string head, body;
        const auto read = [&] {
            head = connection.ReadThrough("\r\n\r\n");
            const std::size_t length = head.find("Content-Length:");
            // The 15 is the length of "Content-Length:". stoul skips the space after it and stops
            // at the line end. A request without the header has an empty body.
            body = length == head.npos ? "" : connection.Read(std::stoul(head.substr(length + 15)));
        };
        // Any request that is not yet a final login answer gets the same challenge, which offers
        // both schemes. The opening NTLM message is not such an answer, so it is challenged too.
        // When no login is asked for, the first request goes straight through.
        for (read(); asksForLogin_ && !Has(head, ": Digest ") && !Has(head, kNtlmAnswer); read()) {
            // The client has closed the connection after the challenge, as with Digest. Returning
            // gives up the turn, which the new connection is waiting for.
            if (head.empty()) {
                return;
            }
            connection.Send(kChallenge);  // NTLM goes on here, Digest on a new connection
        }
        if (head.starts_with("HEAD")) {
            const Files held = FilesIn(receiver_.folder.At("restart"));
            const std::size_t size = held.empty() ? 0 : held.begin()->second.size();
            return connection.Send(kOk + std::to_string(size) + "\r\n\r\n");
        }
        // Dropping the end of the body plays a broken connection. The head still states the full
        // length, so the receiver can tell that bytes are missing.
        received_ = std::min(body.size(), most_);
        receiver_.Process(head + body.substr(0, received_));
        const partner::Message receipt = receiver_.Receipt();
        // One line end is enough here, because the receipt begins with its own headers and these
        // continue the HTTP head.
        connection.Send(kOk + std::to_string(receipt.body.size()) + "\r\n" + receipt.Whole());
    }
    // The receiver is the test's again afterwards.
    std::string Do(int method, const std::string& argument = "") {
        // Serve needs the lock to answer, so holding it during the call would leave the sender
        // without a reply. Taking it back waits until a running Serve has finished, so the checks
        // that follow do not race with it.
        mine_.unlock();
        const std::string result = sender_.Do(method, argument);
        mine_.lock();
        return result;
    }

    static constexpr char kOk[] = "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: ";
    static constexpr char kNtlmAnswer[] = ": NTLM TlRMTVNTUAAD";  // the third message
    static constexpr char kChallenge[] =
        "HTTP/1.1 401 No\r\nWWW-Authenticate: Digest realm=\"r\", nonce=\"n\", "
        "NTLM TlRMTVNTUAACAAAAAAAAACgAAAABggAAU3J2Tm9uY2UAAAAAAAAAAA==\r\n"
        "Content-Length: 0\r\n\r\n";

    // The order matters, as members are destroyed from the last to the first. mine_ releases the
    // turn before server_ goes, so a waiting handler can finish, and receiver_ outlives the server
    // that uses it. sender_ comes last because its URL needs the server's port.
    std::mutex turn_;
    bool asksForLogin_ = false;
    ReceiverHost receiver_;
    // SIZE_MAX cuts nothing. received_ keeps the size of the last body passed on.
    std::size_t most_ = SIZE_MAX, received_ = 0;
    const peers::ScriptedPeer server_{{.onConnection = [this](auto& c) { Serve(c); }}};
    std::unique_lock<std::mutex> mine_{turn_};
    SenderHost sender_{""};
};

TEST_F(RoundTripTest, BothSidesAgreeOnTheMicOfEveryMix) {
    // A differing MIC would make the post return 522, so "0" is the proof that both sides agree.
    // The layers only grow, since Protect does not take signing or encryption away again.
    for (const char* layers : {"", "compress", "encrypt", "sign,compress,encrypt"}) {
        for (const int attachments : {0, 1}) {
            for (const char* base64 : {"ApplyB64Encoding=0", "ApplyB64Encoding=1"}) {
                sender_.Protect(layers);
                sender_.Config(base64);
                sender_.SetNumber(SENDER(ATTACHMENT_COUNT), attachments);
                // An attachment that is a single line end shows whether both sides separate
                // content from the line end before the boundary in the same way.
                sender_.SetBytes(SENDER(ATTACHMENT_DATA), "\n");
                EXPECT_EQ(Do(SENDER(DO_POST)), "0") << layers << attachments << base64;
                EXPECT_EQ(receiver_.Bytes(RECEIVER(EDI_DATA)), "ISA*00~");
                EXPECT_EQ(receiver_.Number(RECEIVER(ATTACHMENT_COUNT)), attachments);
            }
        }
    }
}

// An empty request under the id of the message made it a duplicate of itself, which was confirmed.
TEST_F(RoundTripTest, ALoginLeavesOneWholeMessage) {
    receiver_.Config("DetectDuplicates=True");
    receiver_.Set(RECEIVER(LOG_DIRECTORY), receiver_.folder.At("log"));
    for (const char* layers : {"", "sign"}) {
        sender_.Protect(layers);
        for (const int scheme : {1, 4}) {
            for (const bool asks : {false, true}) {
                for (const char* holds :
                     {"PostDataAfterNegotiate=True", "PostDataAfterNegotiate=False"}) {
                    SCOPED_TRACE(testing::Message() << layers << scheme << asks << holds);
                    asksForLogin_ = asks;
                    sender_.Configure({"UseSystemSSPI=False",
                                       "AuthScheme=" + std::to_string(scheme), "User=me",
                                       "Password=pw", holds});
                    // Emptied each time so that the comparison below sees this message alone,
                    // neither missing nor stored twice.
                    std::filesystem::remove_all(receiver_.folder.At("in"));
                    EXPECT_EQ(Do(SENDER(DO_POST)), "0");
                    EXPECT_TRUE(receiver_.Stored() == (Files{{"rfc1767.edi", "ISA*00~"}}));
                    EXPECT_EQ(receiver_.ReceiptField("Original-Message-ID"),
                              "<" + sender_.Text(SENDER(MESSAGE_ID)) + ">");
                    EXPECT_EQ(receiver_.Disposition(), "processed");
                }
            }
        }
    }
}

TEST_F(RoundTripTest, ACutPostIsRefusedAndThenCompleted) {
    const TempFolder sets;
    const std::string payload = Noise(50000);
    receiver_.Set(RECEIVER(RESTART_DIRECTORY), receiver_.folder.At("restart"));
    sender_.Set(SENDER(RESTART_DIRECTORY), sets.Path());
    sender_.SetBytes(SENDER(EDI_DATA), payload);
    // The first post gets 30000 of its 50000 bytes through and is refused with 613. HEAD then
    // reports the 30000 held, so the restart sends the other 20000. These are below the limit,
    // which can stay as it is.
    most_ = 30000;
    EXPECT_EQ(Do(SENDER(DO_POST)), "613 MDN Error: Could not verify content integrity.");
    EXPECT_EQ(Do(SENDER(DO_POST_RESTARTABLE)), "0");
    EXPECT_EQ(received_, 20000u);
    EXPECT_TRUE(receiver_.Stored() == (Files{{"rfc1767.edi", payload}}));
}

TEST_F(RoundTripTest, ACertificateExchangeGoesRound) {
    const TempFolder certificates;
    receiver_.Config("CEMCertDir=" + certificates.Path());
    sender_.Protect("sign,encrypt");
    sender_.SetNumber(SENDER(CEM_DETAIL_COUNT), 1);
    sender_.SetBytes(SENDER(CEM_DETAIL_CERT_STORE), partner::KeyFile("second.crt"));
    sender_.SetNumber(SENDER(CEM_DETAIL_CERT_STORE_TYPE), SenderHost::kPemFile);
    sender_.Set(SENDER(CEM_DETAIL_CERT_SUBJECT), "*");
    // The ampersand has to be escaped inside the XML of the request and come back as it was.
    sender_.Set(SENDER(CEM_DETAIL_RESPONSE_URL), "http://us/?a&b");
    ASSERT_EQ(Do(SENDER(DO_SEND_CEM_REQUEST), "7"), "0");
    // The two values are joined: type "1" for the request, then the id "7" that was passed as the
    // argument.
    EXPECT_EQ(receiver_.Config("RequestType") + receiver_.Config("CEMRequestId"), "17");
    EXPECT_EQ(receiver_.Text(RECEIVER(CEM_DETAIL_RESPONSE_URL)), "http://us/?a&b");
    EXPECT_EQ(
        peers::Run({{"openssl", "x509", "-in", receiver_.Bytes(RECEIVER(CEM_DETAIL_CERT_STORE))}})
            .output,
        ReadFile(partner::KeyFile("second.crt")));

    // Going through 0 drops the details of the request, so the response carries none of them. It
    // names the certificate by issuer and serial number, as the receiver reported them.
    sender_.SetNumber(SENDER(CEM_DETAIL_COUNT), 0);
    sender_.SetNumber(SENDER(CEM_DETAIL_COUNT), 1);
    sender_.Set(SENDER(CEM_DETAIL_CERT_ISSUER), receiver_.Text(RECEIVER(CEM_DETAIL_CERT_ISSUER)));
    sender_.Set(SENDER(CEM_DETAIL_CERT_SERIAL_NUMBER),
                receiver_.Text(RECEIVER(CEM_DETAIL_CERT_SERIAL_NUMBER)));
    sender_.SetNumber(SENDER(CEM_DETAIL_ACCEPTED), 1);
    ASSERT_EQ(Do(SENDER(DO_SEND_CEM_RESPONSE), "7"), "0");
    EXPECT_EQ(receiver_.Config("RequestType"), "2");
    EXPECT_EQ(receiver_.Number(RECEIVER(CEM_DETAIL_COUNT)), 1);
    EXPECT_EQ(receiver_.Number(RECEIVER(CEM_DETAIL_ACCEPTED)), 1);
    EXPECT_EQ(receiver_.Text(RECEIVER(CEM_DETAIL_CERT_SERIAL_NUMBER)), "4098");
    // Neither the request nor the response may be stored as if it were a business document.
    EXPECT_TRUE(receiver_.Stored().empty());
}

}  // namespace
