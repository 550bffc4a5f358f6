// What a stranger can do with a captured message, and with what the partner's key has signed
// elsewhere.
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <random>
#include <set>
#include <thread>
#include <utility>

#include "as2/receiver/ReceiverHost.h"

namespace {

const std::string kOrder = "ISA*00*\r\nST*850*0001~" + std::string(500, '7');

// --- DER with definite lengths ---

std::size_t HeaderLength(std::string_view element) {
    const auto length = static_cast<unsigned char>(element[1]);
    return length > 0x80 ? 2u + length - 0x80 : 2u;
}

std::string_view ContentOf(std::string_view element) {
    return element.substr(HeaderLength(element));
}

std::string_view TakeElement(std::string_view& der) {
    const std::size_t header = HeaderLength(der);
    std::size_t length = header == 2 ? static_cast<unsigned char>(der[1]) : 0;
    for (std::size_t at = 2; at < header; ++at) {
        length = length << 8 | static_cast<unsigned char>(der[at]);
    }
    const std::string_view element = der.substr(0, header + length);
    der.remove_prefix(element.size());
    return element;
}

// An encrypted message that was seen on its way, to be changed and posted again.
struct Captured {
    explicit Captured(const partner::Options& options) : message(partner::Make(kOrder, options)) {
        std::string_view info = ContentOf(message.body);
        type = TakeElement(info);
        std::string_view envelope = ContentOf(ContentOf(info));
        version = TakeElement(envelope);
        recipients = ContentOf(TakeElement(envelope));
        key = recipients.substr(recipients.size() - 256);
        std::string_view content = ContentOf(envelope);
        contentType = TakeElement(content);
        algorithm = TakeElement(content);
        std::string_view parameters = ContentOf(algorithm);
        TakeElement(parameters);  // the name of the cipher
        iv = ContentOf(parameters);
        bytes = ContentOf(content);
    }

    std::string Request(const std::string& newKey, const std::string& newIv,
                        const std::string& newBytes) const {
        const std::string open("\x30\x80", 2), explicitly("\xA0\x80", 2), ends(8, '\0');
        const auto replaced = [](std::string text, const std::string& from, const std::string& to) {
            return text.replace(text.rfind(from), from.size(), to);
        };
        const auto size = static_cast<std::uint32_t>(newBytes.size());
        const char header[] = {'\x80', '\x83', static_cast<char>(size >> 16),
                               static_cast<char>(size >> 8), static_cast<char>(size)};
        return message.headers + "\r\n" + open + type + explicitly + open + version + "\x31\x80" +
               replaced(recipients, key, newKey) + ends.substr(0, 2) + open + contentType +
               replaced(algorithm, iv, newIv) + std::string(header, sizeof header) + newBytes +
               ends;
    }

    std::string Request() const { return Request(key, iv, bytes); }

    // With a bit of the IV flipped, the first header begins with a small letter.
    std::string Respelt() const {
        std::string flipped = iv;
        flipped[0] = static_cast<char>(flipped[0] ^ 0x20);
        return Request(key, flipped, bytes);
    }

    partner::Message message;
    std::string type, version, recipients, key, contentType, algorithm, iv, bytes;
};

// All that a partner can see, without the id of the receipt.
std::string Answer(ReceiverHost& receiver, const std::string& request) {
    const int code = receiver.Process(request);
    const partner::Message receipt = receiver.Receipt();
    std::string headers = receipt.headers;
    const std::size_t id = headers.find("Message-ID:");
    headers.erase(id, headers.find('\n', id) - id);
    return std::to_string(code) + receiver.LastError() + std::to_string(receiver.Status()) +
           headers + receipt.body;
}

class StrangersTest : public testing::Test {
protected:
    std::string Noise(std::size_t length) {
        std::string bytes(length, '\0');
        for (char& byte : bytes) {
            byte = static_cast<char>(random_());
        }
        return bytes;
    }
    std::size_t Below(std::size_t limit) { return random_() % limit; }

    std::string Altered(const Captured& captured, int kind) {
        const std::size_t block = captured.iv.size(), blocks = captured.bytes.size() / block;
        std::string key = captured.key, bytes = captured.bytes;
        switch (kind) {
            case 0:  // two blocks: good padding in one of 256
                return captured.Request(key, captured.iv,
                                        Noise(block) + bytes.substr(Below(blocks) * block, block));
            case 1:
                key.replace(Below(200), 8, Noise(8));
                return captured.Request(key, captured.iv, bytes);
            case 2:  // in the headers around the signature, which it does not cover
                bytes.replace(Below(6) * block, block, Noise(block));
                return captured.Request(key, captured.iv, bytes);
            default:
                return captured.Request(key, captured.iv,
                                        bytes.substr(0, 1 + Below(bytes.size() - 100)));
        }
    }

    std::mt19937 random_{42};
};

TEST_F(StrangersTest, AllAlteredMessagesGetOneAnswer) {
    constexpr int kRounds = 100;
    for (const char* cipher : {"cipher=aes256", "cipher=des3"}) {
        const Captured captured({"layers=sign,encrypt", "options=", cipher});
        ReceiverHost receiver("partner", false);
        std::set<std::string> answers;
        EXPECT_EQ(receiver.Process(captured.Request()), 0);
        for (int round = 0; round < 4 * kRounds; ++round) {
            answers.insert(Answer(receiver, Altered(captured, round % 4)));
        }
        EXPECT_EQ(answers.size(), 1u) << testing::PrintToString(answers);
        EXPECT_PRED2(Has, *answers.begin(), "processed/Error: decryption-failed");
    }
}

// Else each copy that passes tells a stranger some of the text that he has put into it.
TEST_F(StrangersTest, OneContentKeyOpensOneText) {
    for (const char* cipher : {"cipher=aes256", "cipher=des3"}) {
        const partner::Options options{"layers=sign,encrypt", "options=", "id=<1@partner>", cipher};
        const Captured arrived(options), heldBack(options);
        const std::pair<std::string, bool> posts[] = {
            {arrived.message.Whole(), true}, {arrived.message.Whole(), true},
            {arrived.Respelt(), false},      {arrived.message.Whole(), true},
            {heldBack.Respelt(), true},      {heldBack.message.Whole(), false},
            {Altered(heldBack, 2), false},   {heldBack.Respelt(), true},
        };
        ReceiverHost receiver("partner", false);
        const std::string refusal = Answer(receiver, Altered(arrived, 1));
        for (const auto& [request, passes] : posts) {
            SCOPED_TRACE(&request - &posts->first);
            const std::string answer = Answer(receiver, request);
            EXPECT_TRUE(passes ? answer.starts_with("0") : answer == refusal) << answer;
        }
    }
}

// Not even by how long its refusal takes.
TEST_F(StrangersTest, NothingOfAChangedCopyIsDecrypted) {
    for (const char* folder : {"", "/in"}) {
        const Captured captured({"layers=sign,encrypt"});
        ReceiverHost receiver("partner", false);
        receiver.Set(RECEIVER(INCOMING_DIRECTORY), *folder == 0 ? "" : receiver.folder.At("in"));
        std::string told;
        receiver.handler = [&](int event, void** parameters) {
            told += event == RECEIVER(ON_SIGNER_CERT_INFO) ? "a signer, " : "";
            told += event == RECEIVER(ON_ERROR) ? static_cast<const char*>(parameters[1]) : "";
            return 0;
        };
        EXPECT_EQ(receiver.Process(captured.Request()), 0);
        EXPECT_EQ(receiver.Process(captured.Request()), 0);
        EXPECT_EQ(std::exchange(told, ""), "a signer, a signer, ");
        Captured longer = captured;  // the same number, with a zero in front
        longer.recipients.replace(0, HeaderLength(longer.recipients), "\x30\x80");
        longer.recipients.replace(longer.recipients.size() - 258, 2, std::string("\1\1\0", 3));
        longer.recipients.append(2, '\0');
        for (const Captured* changed : {&captured, &std::as_const(longer)}) {
            EXPECT_EQ(receiver.Process(changed->Respelt()), 712);
            EXPECT_EQ(std::exchange(told, ""),
                      "The key of this message has decrypted another text before.");
        }
    }
}

// He encrypts it anew for each message, which a stranger can't do.
TEST_F(StrangersTest, APartnerMayUseOneContentKey) {
    for (const auto& [recipients, count] : {std::pair{"recipient=us", 1}, {"recipient=us,us", 2}}) {
        const partner::Options options{"layers=sign,encrypt", recipients,
                                       "content-key=" + std::string(64, '5')};
        const Captured first(options), second(options);
        ReceiverHost receiver("partner", false);
        EXPECT_EQ(receiver.Process(first.Request()), 0);
        Captured copy = first;
        copy.recipients += second.recipients;
        EXPECT_EQ(receiver.Process(copy.Request()), 0);
        EXPECT_EQ(receiver.Process(second.Request()), 0) << recipients;
        EXPECT_EQ(receiver.Process(second.Respelt()), 712);
        copy = second;
        copy.recipients.erase(0, copy.recipients.size() / count * (count - 1));
        EXPECT_EQ(receiver.Process(copy.Respelt()), 712) << recipients;
    }
}

TEST_F(StrangersTest, ManyRecipientsAskSeldomAndMakeOneNote) {
    Captured captured({"layers=sign,encrypt"});
    const Captured foreign({"layers=sign,encrypt", "recipient=stranger"});
    for (int count = 0; count < 300; ++count) {
        captured.recipients.insert(0, foreign.recipients);
    }
    ReceiverHost receiver("partner", false);
    const std::string logs = receiver.folder.At("logs");
    receiver.Set(RECEIVER(LOG_DIRECTORY), logs);
    receiver.Config("DetectDuplicates=1");
    int asked = 0;
    receiver.handler = [&](int event, void**) {
        asked += event == RECEIVER(ON_RECIPIENT_INFO);
        return 0;
    };
    EXPECT_EQ(receiver.Process(captured.Request()), 0);
    EXPECT_EQ(asked, 256);
    const auto isNote = [](const auto& file) {
        return file.first.starts_with('.') && file.first != ".lock";
    };
    EXPECT_EQ(std::ranges::count_if(FilesIn(logs), isNote), 1);
}

TEST_F(StrangersTest, ARefusalBehindTheSignatureTellsAsMuchAsSuccess) {
    for (const auto& [setting, code] : {std::pair{"RequiredSignatureAlgorithms=sha512", 194},
                                        {"RequirePSS=1", 773},
                                        {"RequireAS2To=another", 773},
                                        {"InvalidFilenameMDNAction=2", 778}}) {
        const Captured captured({"layers=sign,encrypt", "name="});
        ReceiverHost receiver("partner", false);
        receiver.Config(setting);
        EXPECT_EQ(receiver.Process(captured.message), code);
        EXPECT_EQ(receiver.Process(captured.Respelt()), 712) << setting;
        EXPECT_EQ(receiver.Process(captured.message), code);
    }
}

TEST_F(StrangersTest, OnlyASignerWhomTheHostKnowsMakesANote) {
    // Anybody could push out all notes with signatures of his own.
    for (const auto& [setting, code] :
         {std::pair{"SignerCACert=" + ReadFile(partner::KeyFile("authority.crt")), 712},
          {std::string("AcceptAnySignerCert=1"), 0}}) {
        const Captured captured({"layers=sign,encrypt"});
        ReceiverHost receiver("");
        EXPECT_EQ(receiver.Process(captured.message), 712);
        receiver.Config(setting);
        EXPECT_EQ(receiver.Process(captured.message), 0) << receiver.LastError();
        EXPECT_EQ(receiver.Process(captured.Respelt()), code) << setting;
    }
}

// A host may start one for each request, and a handler may name the folder, as a profile does.
TEST_F(StrangersTest, ProcessesThatDetectDuplicatesShareTheirNotes) {
    const std::pair<std::string, bool> cases[] = {
        {"%Timestamp%", false}, {std::string(300, 'x'), false}, {"%Timestamp%", true}};
    for (const auto& [logName, isNamedLate] : cases) {
        const Captured captured({"layers=sign,encrypt", "id="});
        ReceiverHost receiver("partner", false);
        const auto nameFolder = [&] {
            return receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.Path());
        };
        if (isNamedLate) {
            receiver.handler = [&](int event, void**) {
                return event == RECEIVER(ON_SIGNER_CERT_INFO) ? nameFolder() : 0;
            };
        } else {
            nameFolder();
        }
        receiver.Configure({"DetectDuplicates=1", "LogOptions=", "LogFilename=" + logName});
        const std::pair<std::string, int> posts[] = {{captured.message.Whole(), 0},
                                                     {captured.Respelt(), 712},
                                                     {captured.message.Whole(), 0}};
        for (const auto& [request, code] : posts) {
            const pid_t child = fork();
            if (child == 0) {
                _exit(receiver.Process(request) == code ? 0 : 1);
            }
            int status = -1;
            ASSERT_EQ(waitpid(child, &status, 0), child);
            EXPECT_EQ(status, 0) << code << " " << logName << isNamedLate;
        }
    }
}

// With a wait that the work comes near to, microseconds would become whole steps.
TEST_F(StrangersTest, TheAnswerTakesFarLongerThanTheKey) {
    const TempFolder folder;
    const std::string key = folder.At("us.pem");
    ASSERT_EQ(peers::Run({{"openssl", "req", "-x509", "-newkey", "rsa:3072", "-nodes", "-subj",
                           "/CN=us", "-keyout", key, "-out", key + ".crt"}})
                  .exitCode,
              0);
    folder.Put("us.pem", folder.Content("us.pem") + folder.Content("us.pem.crt"));
    ReceiverHost receiver("partner", false);
    receiver.SetBytes(RECEIVER(CERT_STORE), key);
    ASSERT_EQ(receiver.Set(RECEIVER(CERT_SUBJECT), "*"), 0);
    const std::string request =
        partner::Make(kOrder, {"layers=encrypt", "recipient=" + key}).Whole();
    // Also when the envelope has a flaw, which leaves no note of what a copy was.
    for (const std::string& sent : {request, request.substr(0, request.size() - 1)}) {
        receiver.SetBytes(RECEIVER(REQUEST), sent);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(receiver.Call(RECEIVER(DO_PARSE_REQUEST)), 712);
        EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::microseconds(6750));
    }
}

// Both take longer for a message with sound headers.
TEST_F(StrangersTest, TheAnswerTakesLongerThanHandlersAndBodies) {
    using std::chrono::milliseconds;
    const std::string order = partner::Make(kOrder, {"layers=sign,encrypt"}).Whole();
    const std::pair<std::string, milliseconds> refused[] = {
        {partner::Make(kOrder, {"layers=encrypt"}).Whole(), milliseconds(32)},
        {partner::Make(std::string(1 << 20, 'x'), {"layers=encrypt"}).Whole(), milliseconds(140)}};
    ReceiverHost receiver("partner", false);
    // What a handler takes for the recipient, who is the same for all messages, tells nothing.
    auto start = std::chrono::steady_clock::now();
    receiver.handler = [&](int event, void**) {
        std::this_thread::sleep_for(milliseconds(event == RECEIVER(ON_SIGNER_CERT_INFO) ? 20 : 0));
        if (event == RECEIVER(ON_RECIPIENT_INFO)) {
            std::this_thread::sleep_for(milliseconds(50));
            start = std::chrono::steady_clock::now();
        }
        return 0;
    };
    const pid_t child = fork();  // a process never forgets its slowest handler
    if (child == 0) {
        bool isLonger = receiver.Process(order) == 0;
        for (const auto& [request, least] : refused) {
            isLonger = isLonger && receiver.Process(request) == 712 &&
                       std::chrono::steady_clock::now() - start >= least;
        }
        _exit(isLonger ? 0 : 1);
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}

// The partner has signed the stranger's text, and was asked for it in public.
TEST_F(StrangersTest, AReceiptIsNeitherAPayloadNorConfirmed) {
    ReceiverHost partner("us");
    ASSERT_EQ(partner.Select(RECEIVER(CERT_STORE), "partner.pem"), 0);
    const std::string asks =
        "Disposition-Notification-Options: signed-receipt-protocol=optional, pkcs7-signature\r\n";
    ASSERT_EQ(partner.Process(PlainRequest("", asks, "<ISA*00*forged~>")), 0);
    const std::string receipt = partner.Receipt().Whole();
    ASSERT_PRED2(Has, receipt, "ISA*00*forged~");
    const std::string fields = "Original-Message-ID: <1@us>\r\nDisposition: processed\r\n";
    for (const std::string& request :
         {receipt, PlainRequest(fields, "Content-Type: message/disposition-notification\r\n"),
          PlainRequest(fields,
                       "Content-Type: multipart/report; boundary=b;\r\n"
                       " report-type=Disposition-Notification\r\n")}) {
        ReceiverHost us("partner", request != receipt);
        us.Config("InvalidFilenameMDNAction=2");
        EXPECT_EQ(us.Process(request), 735);
        EXPECT_PRED2(Has, us.LastError(), "This looks like an AsyncMDN");
        EXPECT_EQ(us.Text(RECEIVER(RECEIPT_HEADERS)) + us.Bytes(RECEIVER(RECEIPT_CONTENT)), "");
        EXPECT_EQ(us.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "", ""), 735);
        EXPECT_EQ(us.Stored(), Files());
    }
}

// As in a TLS handshake, whose bytes a stranger chooses.
TEST_F(StrangersTest, ASignatureOfSomethingElseSignsNoMessage) {
    for (const char* made : {"cms=-noattr", "cms=-econtent_type 1.2.3"}) {
        const partner::Message request = partner::Make(kOrder, {"layers=sign", made});
        ReceiverHost receiver("partner", false);
        EXPECT_EQ(receiver.Process(request), 732) << made;
        receiver.Config("AcceptBareSignatures=1");
        EXPECT_EQ(receiver.Process(request), 0) << made << receiver.LastError();
    }
}

TEST_F(StrangersTest, ThePartnersCertificateAsksForHisSignature) {
    const partner::Message bare = partner::Make(kOrder, {"layers="});
    ReceiverHost receiver("partner", false);
    EXPECT_EQ(receiver.Config("RequireSign"), "1");
    EXPECT_EQ(receiver.Process(bare), 773);
    EXPECT_EQ(receiver.Process(partner::Make(kOrder, {"layers=sign-inside"})), 0);
    receiver.Config("RequireSign=False");
    EXPECT_EQ(receiver.Process(bare), 0);
    EXPECT_EQ(ReceiverHost("", false).Process(bare), 0);

    ReceiverHost late("", false);
    late.handler = [&](int event, void**) {
        return event == RECEIVER(ON_RECIPIENT_INFO)
                   ? late.Select(RECEIVER(SIGNER_CERT_STORE), "partner.crt")
                   : 0;
    };
    EXPECT_EQ(late.Process(partner::Make(kOrder, {"layers=encrypt"})), 712);
}

}  // namespace
