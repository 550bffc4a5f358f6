// Receipts in the reply, and those that the host brings later.
#include "as2/sender/AS2Sender.h"
#include "as2/sender/VerificationData.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kNoReceiptGiven{533, "No MDN was specified."};
constexpr Failure kBadMdnFile{302, "Can not find headers separator(CRLFCRLF) of MDN file."};

}  // namespace

// Gathers what a receipt is measured against, from the current settings and the last message. It
// does not fail itself: trouble with the certificates goes into signersFailure and signersText for
// the caller to judge.
ReceiptExpectation AS2Sender::CurrentExpectation() {
    auto signers = std::make_shared<CertificateList>();
    const int code = CollectReceiptSigners(*signers);
    return {.isRequested = !mdnTo.IsEmpty(),
            .comesLater = !options_.mdnDeliveryOption.IsEmpty(),
            .mdnOptions = std::string(options_.mdnOptions.View()),
            .mic = mic_,
            .messageId = expectedId_,
            .rules = options_.receiptRules,
            .acceptsAnySigner = acceptAnySignerCert_,
            .signers = std::move(signers),
            .signersFailure = code,
            .signersText = LastErrorText()};
}

int AS2Sender::ProcessReceipt(const ReceiptExpectation& expected) {
    LogReceipt();
    // Otherwise an unsigned receipt, or one whose signature fails, would still show the signer of
    // an earlier one.
    receiptSignerCert.ForgetSigner();
    ReceiptCheck check(receipt, expected, *this);
    if (receipt.isSigned) {
        ByteString signer;
        // For a signed receipt, the protocol and the signature come before Judge, so its content
        // is not judged until the signature has been verified. An unsigned receipt goes straight
        // to Judge.
        RETURN_IF_ERROR(check.CheckProtocol());
        RETURN_IF_ERROR(check.VerifySignature(signer));
        RETURN_IF_ERROR(
            ReportResultOf(*this, receiptSignerCert, receiptSignerCert.ShowSigner(signer.View())));
    }
    RETURN_IF_ERROR(check.Judge());
    AddDebugInfo({"[AS2Sender] Doing InSitu? false\r\n"});
    return 0;
}

// The host's certificate and the second one are both candidates.
int AS2Sender::CollectReceiptSigners(CertificateList& candidates) {
    RETURN_IF_ERROR(LoadNamed(receiptSignerCert));
    for (const CertificateSlot* slot : {&receiptSignerCert, &secondReceiptSigner_}) {
        if (slot->HasCertificate()) {
            RETURN_IF_ERROR(ReportResultOf(*this, candidates, candidates.Add(slot->Selection())));
        }
    }
    // With no signer named, the partner is expected to sign with the certificate that messages to
    // it are encrypted for, and only the first recipient counts. Without a recipient the list
    // stays empty, which is no failure here.
    return candidates.IsEmpty() && HasRecipient() ? AddRecipient(candidates, 0) : 0;
}

int AS2Sender::LoadMdnFile(const std::string& path) {
    return RunExclusively([&] {
        constexpr std::string_view kSeparator = "\r\n\r\n";
        // Done before reading, so that a failed load does not leave the earlier receipt to be
        // verified in its place.
        receipt.Reset();
        ByteString whole;
        const int at = ReadWholeFile(path, whole) == 0 ? whole.Find(kSeparator) : -1;
        // Covers an unreadable file, a missing separator, and a separator at position 0, which
        // leaves no headers. With the separator at 120, the headers are the first 120 bytes and
        // the content starts at 124.
        if (at < 1) {
            return ReportFailure(kBadMdnFile);
        }
        const auto end = static_cast<std::size_t>(at);
        const int code =
            receipt.Load(whole.View().substr(0, end), whole.View().substr(end + kSeparator.size()));
        RETURN_IF_ERROR(ReportResultOf(*this, receipt, code));
        return ExtractLogIdsFromMdn();
    });
}

int AS2Sender::VerifyReceipt() {
    return RunExclusively([&] { return CheckStoredReceipt(); });
}

int AS2Sender::CheckStoredReceipt() {
    RETURN_IF_ERROR(DecodeStoredReceipt());
    ReceiptExpectation expected = CurrentExpectation();
    // The settings behind these two describe the next message. This receipt is already here, so it
    // is judged as requested and not as pending.
    expected.isRequested = true;
    expected.comesLater = false;
    // Without a folder, the MIC and the message id of this instance's last message apply. With
    // one, the file replaces them, and a file that cannot be read ends the check.
    RETURN_IF_ERROR(options_.asyncMdnInfoDir.IsEmpty() ? 0 : ReadVerificationFile(expected));
    RETURN_IF_ERROR(log.IsOpen() ? 0 : CreateLog());
    LogVerification(expected);

    if (const int code = ProcessReceipt(expected); code != 0) {
        const std::string text = LastErrorText();  // the calls of a handler replace it
        WriteLog(LogCategory::Errors, ".err", {"FAILURE: ", text});
        LogStatus({"FAILURE: ", text});
        return ReportFailure(code, text);
    }
    LogStatus({"The receipt was successfully verified."});
    return 0;
}

int AS2Sender::DecodeStoredReceipt() {
    if (receipt.content.IsEmpty() && receipt.headersText.IsEmpty()) {
        return ReportFailure(kNoReceiptGiven);
    }
    // A receipt that is already decoded is not decoded again.
    RETURN_IF_ERROR(receipt.isDecoded ? 0 : ReportResultOf(*this, receipt, receipt.Reload()));
    return ExtractLogIdsFromMdn();
}

// The id that finds the file is only claimed so far: the signed one will be compared with it.
int AS2Sender::ReadVerificationFile(ReceiptExpectation& expected) {
    expected.messageId = receipt.originalMessageId.View();
    // Leaves the file name in encodedMessageId_, where the read below takes it from.
    RETURN_IF_ERROR(NameVerificationFile(*expected.messageId));
    VerificationData data;
    RETURN_IF_ERROR(
        data.ReadFile(options_.asyncMdnInfoDir.View(), encodedMessageId_.View(), *this));
    RETURN_IF_ERROR(data.customData.IsEmpty() ? 0 : customData_.AssignString(data.customData));
    RETURN_IF_ERROR(expected.mic.Parse(data.mic.View(), *this));
    expected.mic.textDigest = data.textMic.View();
    expected.mdnOptions = data.mdnOptions.View();
    // Empty values hold for this check alone: the next message still asks for a signature.
    if (!data.mic.IsEmpty()) {
        // Shown to the host only if the file has a MIC; the expectation above has taken over even
        // an empty one.
        mic_ = expected.mic;
    }
    if (!data.mdnOptions.IsEmpty()) {
        // Shown rather than set: the host's own options are remembered, and BeginMessage puts them
        // back for the next message.
        RETURN_IF_ERROR(ShowValue(PartnerValue::MdnOptions, data.mdnOptions.View()));
        // Read back because storing may change the text: the bare name of a digest turns into the
        // full options for a signed receipt.
        expected.mdnOptions = options_.mdnOptions.View();
    }
    return 0;
}

void AS2Sender::LogVerification(const ReceiptExpectation& expected) {
    constexpr std::string_view kCalled = "[AS2Sender] VerifyReceipt called.\r\n";
    // An instance that only verifies would gather these lines for ever.
    debugInfo_ = ByteString(debugInfo_.View().substr(0, debugInfo_.View().find(kCalled)));
    AddDebugInfo({kCalled, "[AS2Sender] AS2From: ", as2From.View(), "\r\n[AS2Sender] AS2To: ",
                  as2To.View(), "\r\n[AS2Sender] There is not a current InSitu test.\r\n"});
    LogStatus({"MDN verification requested.\r\n"});
    LogStatus({"Original message Id: ", receipt.originalMessageId.View(), "\r\n"});
    // Without a digest, as when the file holds no MIC, the line is left out.
    if (!expected.mic.digest.empty()) {
        LogStatus({"Original message MIC: ", expected.mic.Format(), "\r\n"});
    }
    LogStatus({"MDN Options: ", expected.mdnOptions, "\r\n"});
}
