/*
 * Covers a receipt from its raw bytes to the verdict on it. Load inflates the body if needed,
 * splits the report and fills the fields of the record. ReceiptCheck then compares these fields
 * with what the sender expects and leaves its code and its text, the latter in the owner object.
 * The reports are put together here, with the boundary that kReportType names.
 */
#include "as2/ReceiptRecord.h"

#include "as2/partner/Partner.h"
#include "as2/sender/ReceiptCheck.h"

namespace {

constexpr char kReportType[] = "content-type: multipart/report; boundary=b\r\n";

// The fields must end with CR LF each. The line end added after them belongs to the closing
// boundary.
std::string Report(const std::string& fields) {
    return "--b\r\nContent-Type: text/plain\r\n\r\nHello\r\n--b\r\n"
           "Content-Type: Message/Disposition-Notification\r\n\r\n" +
           fields + "\r\n--b--\r\n";
}

// Uses the gzip program, so that the inflating code is tested against data it did not make itself.
std::string Gzipped(const std::string& bytes) {
    return peers::Run({{"gzip", "-1"}}, bytes).output;
}

TEST(ReceiptRecordTest, InflatesAndForgetsTheLastReceipt) {
    const std::string body =
        Report("original-message-id: <a@b>\r\nReceived-Content-MIC: x, md5\r\n");
    // A near miss on purpose: the name only ends in Content-Encoding and the value names a signed
    // type, yet this line must neither start the inflating nor make the receipt count as signed.
    const std::string headers =
        kReportType + std::string("X-Content-Encoding: multipart/signed\r\n");
    ReceiptRecord receipt;
    ASSERT_EQ(
        receipt.Load(headers + "content-encoding: GZIP\r\ncontent-length: 1\r\n", Gzipped(body)),
        0);
    EXPECT_EQ(receipt.content.View(), body);
    // After inflating, the headers describe the plain body: the content encoding is gone, and the
    // length of 1 that was sent is replaced by the real size.
    EXPECT_EQ(receipt.headersText.View(),
              headers + "content-length: " + std::to_string(body.size()) + "\r\n");
    EXPECT_FALSE(receipt.isSigned);
    EXPECT_EQ(receipt.originalMessageId.View(), "a@b");
    EXPECT_EQ(receipt.micText.View(), "x, md5");
    EXPECT_EQ(receipt.humanText.View(), "Hello");

    // The body is not compressed although its header says so. The load fails, and the fields of
    // the receipt before it must not remain.
    EXPECT_EQ(receipt.Load(headers + "Content-Encoding: gzip\r\n", body), 102);
    EXPECT_STREQ(receipt.LastErrorText(), "BAD format.");
    EXPECT_TRUE(receipt.mdnText.IsEmpty() && receipt.originalMessageId.IsEmpty());
    // An encoding that is not known is no failure, and the same plain body loads.
    EXPECT_EQ(receipt.Load(headers + "Content-Encoding: br\r\n", body), 0);
    // Some kilobytes that inflate to 67108865 bytes, one more than 64 MiB, are refused, which
    // bounds the memory that a small receipt can claim.
    EXPECT_EQ(receipt.Load("Content-Encoding: gzip\r\n", Gzipped(std::string((64 << 20) + 1, 'a'))),
              102);
}

TEST(ReceiptCheckTest, JudgesDispositionsAndMics) {
    static constexpr char kGood[] = "abc=, sha-256";
    // Without a text only the code is compared. An error in the disposition is judged before the
    // MIC: decryption-failed with no MIC gives 611 and not 521. For a processed message a missing
    // MIC gives 521, a different value 522, a missing algorithm 523 and another algorithm 524.
    // Blanks around the value and the spelling SHA256 do no harm, but the value itself is
    // case-sensitive, so "ABC=" is a mismatch.
    static constexpr struct {
        const char *disposition, *mic;
        int code;
        const char* text = nullptr;
    } kCases[] = {
        {"a/b; processed", kGood, 0},
        {"Processed", " abc= , SHA256", 0},
        {"a/b;\r\n processed (all well)", kGood, 0},
        {"a/b; processed/Warning: duplicate-document", kGood, 0},
        {"a/b; not processed", kGood, 611, "Unable to parse MDN. Disposition: a/b; not processed"},
        {"a/processed; deleted", kGood, 611},
        {"a/b; processed (x)/error: y", kGood, 611},
        {"", kGood, 611},
        {"a/b; processed / Error: X", kGood, 615, "MDN Error: error: x"},
        {"a/b; processed/Error: decryption-failed", "", 611, "MDN Error: Decryption failed."},
        {"a/b; processed/error: authentication-failed", "", 612},
        {"a/b; processed/error: integrity-check-failed", "", 613},
        {"a/b; processed/error: unexpected-processing-error", "", 614},
        {"a/b; processed/failure: full", kGood, 602},
        {"a/b; failed/Failure: unsupported format", "", 600},
        {"a/b; failed/Failure: unsupported MIC-algorithms", "", 601},
        {"a/b; failed/other", kGood, 602, "MDN Error: other"},
        {"a/b; processed/warning: authentication-failed, processing continued", kGood, 621},
        {"a/b; processed/warning: late", kGood, 622, "MDN Warning: warning: late"},
        {"a/b; processed", "", 521},
        {"a/b; processed", "abc=", 523},
        {"a/b; processed", "ABC=, sha-256", 522},
        {"a/b; processed", "abc=, sha-1", 524,
         "Unexpected SHA1 hashing algorithm used. (Check MDNOptions.)"},
        {"a/b; processed", "abc=, SHA-3", 524, "Unsupported sha-3 hashing algorithm used."},
    };
    ReceiptExpectation expected;
    expected.isRequested = true;
    expected.mdnOptions = "Signed-Receipt-Protocol; SIGNED-RECEIPT-MICALG";
    expected.mic = {"abc=", MicAlgorithm::Sha256};
    expected.messageId = "id";
    for (const auto& c : kCases) {
        // Names the case in the output of any check that fails below.
        SCOPED_TRACE(std::string(c.disposition) + " " + c.mic);
        ReceiptRecord receipt;
        ASSERT_EQ(receipt.Load(kReportType, Report(std::string("Original-Message-ID: id\r\n") +
                                                   "Disposition: " + c.disposition +
                                                   "\r\nReceived-Content-MIC: " + c.mic + "\r\n")),
                  0);
        ObjectBase owner;
        // As the options ask for a signed receipt, an unsigned one gets 531 in each case, whatever
        // its disposition says.
        EXPECT_EQ(ReceiptCheck(receipt, expected, owner).Judge(), 531);
        EXPECT_STREQ(owner.LastErrorText(),
                     "The receipt was unsigned, and a signed receipt was expected.");
        // Set by hand, since the report carries no signature. The judgement then goes on to the
        // disposition and the MIC.
        receipt.isSigned = true;
        EXPECT_EQ(ReceiptCheck(receipt, expected, owner).Judge(), c.code);
        // Where the case has no text, the owner's text is compared with itself and the check
        // passes.
        EXPECT_STREQ(owner.LastErrorText(), c.text != nullptr ? c.text : owner.LastErrorText());
    }
}

}  // namespace
