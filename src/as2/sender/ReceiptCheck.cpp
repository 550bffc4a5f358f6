#include "as2/sender/ReceiptCheck.h"

#include <algorithm>

#include "as2/ReportSink.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kUnsupportedSignature = 502;
constexpr Failure kNoMic{521,
                         "A Message Integrity Check was requested, but not provided in the MDN."};
constexpr int kAnotherMessage = 522;
constexpr Failure kBadMic{523, "Unable to parse Message Integrity Check."};
constexpr Failure kUnsigned{531, "The receipt was unsigned, and a signed receipt was expected."};
constexpr int kNotVerified = 532;
constexpr Failure kUnknownSigner{kNotVerified,
                                 "Signature could be verified using the certificate included in "
                                 "the response, but authenticity could not be established."};
constexpr Failure kNoReceipt{533, "An MDN was expected in the HTTP reply, but was not returned."};
constexpr int kOtherFailure = 602, kBadDisposition = 611, kOtherError = 615, kOtherWarning = 622;

struct Verdict {
    std::string_view modifier;
    Failure failure;
};
constexpr Verdict kFailures[] = {
    {"failure: unsupported format", Failure{600, "MDN Error: Unsupported signing protocol"}},
    {"failure: unsupported mic-algorithms", Failure{601, "MDN Error: Unsupported MIC algorithms"}},
};
constexpr Verdict kErrors[] = {
    {"error: decryption-failed", Failure{611, "MDN Error: Decryption failed."}},
    {"error: authentication-failed", Failure{612, "MDN Error: Authentication failed."}},
    {"error: integrity-check-failed",
     Failure{613, "MDN Error: Could not verify content integrity."}},
    {"error: unexpected-processing-error", Failure{614, "MDN Error: Unexpected processing error."}},
};
constexpr Verdict kWarnings[] = {
    {"warning: duplicate-document", {0, ""}},
    {"warning: authentication-failed, processing continued",
     Failure{621, "MDN Warning: Authentication failed, processing continued by receiver."}},
};

// What follows the "/" of the mark, if the disposition has it.
std::optional<std::string_view> ModifierAt(std::string_view disposition, std::string_view mark) {
    const std::size_t at = disposition.find(mark);
    return at == mark.npos ? std::nullopt
                           : std::optional(disposition.substr(at + mark.find('/') + 1));
}

int ReportVerdict(ObjectBase& owner, std::string_view modifier, std::span<const Verdict> known,
                  const Failure& other) {
    const auto found = std::ranges::find(known, modifier, &Verdict::modifier);
    return found != known.end() ? owner.ReportFailure(found->failure)
                                : owner.ReportFailure(other.code, {other.text, modifier});
}

// One line in lower case, without white space at its ends and around its slashes.
int NormalizeDisposition(std::string_view value, std::string& disposition) {
    ByteString line;
    RETURN_IF_ERROR(AppendUnfolded(line, value));
    line.ToLower();
    for (std::string_view rest = line.View();; disposition += '/') {
        const std::size_t slash = rest.find('/');
        disposition += Trimmed(rest.substr(0, slash));
        if (slash == rest.npos) {
            return 0;
        }
        rest.remove_prefix(slash + 1);
    }
}

}  // namespace

bool ReceiptExpectation::AsksForSignature() const {
    return StrIStr(mdnOptions.c_str(), "signed-receipt-protocol") != nullptr;
}

bool ReceiptExpectation::AsksForMic() const {
    return StrIStr(mdnOptions.c_str(), "signed-receipt-micalg") != nullptr;
}

int ReceiptCheck::CheckProtocol() {
    const ByteString& protocol = receipt_.signingProtocol;
    if (protocol.EqualsNoCase("application/pkcs7-signature") ||
        protocol.EqualsNoCase("application/x-pkcs7-signature")) {
        return 0;
    }
    return owner_.ReportFailure(
        kUnsupportedSignature,
        {"The receipt is signed with an unsupported signature format: ", protocol.View()});
}

int ReceiptCheck::VerifySignature(ByteString& signer) {
    if (expected_.signersFailure != 0) {
        return owner_.ReportFailure(expected_.signersFailure, expected_.signersText);
    }
    const ReceiptRules& rules = expected_.rules;
    ReportSink report;
    SmimeDecodeChain chain;
    chain.SetProtectionChecks(true, false, true);
    chain.normalizeMic = rules.normalizeMic;
    chain.acceptAnyHashAlgorithm = rules.acceptAnyHashAlgorithm;
    chain.requireSignedAttributes = !rules.acceptBareSignatures;
    chain.contentSink = &report;
    RETURN_IF_ERROR(chain.requiredSignatureAlgorithms.Assign(rules.requiredSignatureAlgorithms));
    RETURN_IF_ERROR(
        ReportResultOf(owner_, chain.signerCerts, chain.signerCerts.CopyFrom(*expected_.signers)));
    MemoryInputStream body;
    if (!body.SetSource(&receipt_.content) ||
        chain.Process(receipt_.headersText.View(), body) != 0) {
        return report.isTooLarge ? owner_.ReportFailure(kBadReceiptFormat)
                                 : owner_.ReportFailure(kNotVerified, chain.LastErrorText());
    }
    const SmimeDecodeResult& result = chain.Result();
    if (!result.verified || !(result.signerCertWasSupplied || expected_.acceptsAnySigner)) {
        return owner_.ReportFailure(kUnknownSigner);
    }
    RETURN_IF_ERROR(signer.AssignString(result.signerCert));
    return ReportResultOf(owner_, receipt_,
                          receipt_.TakeReport(report.headers.View(), std::move(report.body)));
}

int ReceiptCheck::Judge() {
    const bool isDue = expected_.isRequested && !expected_.comesLater;
    const bool needsSignature = isDue && expected_.AsksForSignature();
    if (needsSignature && !receipt_.isSigned) {
        return owner_.ReportFailure(kUnsigned);
    }
    if (receipt_.mdnText.IsEmpty()) {
        return isDue ? owner_.ReportFailure(kNoReceipt) : 0;
    }
    return expected_.isRequested ? ParseMdn(needsSignature && expected_.AsksForMic()) : 0;
}

int ReceiptCheck::ParseMdn(bool checksMic) {
    HeaderField field;
    RETURN_IF_ERROR(receipt_.disposition.Assign(
        FindHeaderField(receipt_.mdnText.View(), "Disposition", field) ? field.value : ""));
    std::string disposition;
    RETURN_IF_ERROR(NormalizeDisposition(receipt_.disposition.View(), disposition));
    RETURN_IF_ERROR(CheckDisposition(disposition));
    RETURN_IF_ERROR(checksMic ? CheckMic(expected_.mic) : 0);
    if (expected_.messageId && !receipt_.originalMessageId.Equals(*expected_.messageId)) {
        return owner_.ReportFailure(
            kAnotherMessage,
            {"The Message ID returned by the server does not match. Expected: ",
             *expected_.messageId, "; Received: ", receipt_.originalMessageId.View()});
    }
    return expected_.rules.allowMdnWarnings ? 0 : CheckWarning(disposition);
}

int ReceiptCheck::CheckDisposition(const std::string& disposition) {
    constexpr char kPrefix[] = "MDN Error: ";
    if (const auto modifier = ModifierAt(disposition, "failed/")) {
        return ReportVerdict(owner_, *modifier, kFailures, {kOtherFailure, kPrefix});
    }
    if (const auto modifier = ModifierAt(disposition, "processed/error")) {
        return ReportVerdict(owner_, *modifier, kErrors, {kOtherError, kPrefix});
    }
    if (const auto modifier = ModifierAt(disposition, "processed/failure")) {
        return ReportVerdict(owner_, *modifier, {}, {kOtherFailure, kPrefix});
    }
    // "action-mode/sending-mode; type/modifiers". Some leave out the modes.
    const std::size_t semicolon =
        disposition.starts_with("processed/") ? 0 : disposition.find(';') + 1;
    const std::string_view rest = std::string_view(disposition).substr(semicolon);
    ByteString type;
    RETURN_IF_ERROR(StripComments(rest.substr(0, rest.find('/')), type));
    // A comment must not hide the modifier from the searches above.
    const bool isProcessed = rest.find('/') == rest.npos ? type.Equals("processed")
                                                         : Trimmed(rest).starts_with("processed/");
    return isProcessed ? 0
                       : owner_.ReportFailure(kBadDisposition,
                                              {"Unable to parse MDN. Disposition: ", disposition});
}

int ReceiptCheck::CheckMic(const ContentMic& sent) {
    const std::string_view text = Trimmed(receipt_.micText.View());
    const std::size_t comma = text.find(',');
    if (comma == text.npos) {
        return owner_.ReportFailure(text.empty() ? kNoMic : kBadMic);
    }
    const std::string_view digest = Trimmed(text.substr(0, comma));
    ByteString name(Trimmed(text.substr(comma + 1)));
    name.ToLower();
    const DigestRow* row = FindDigest(MicAlgorithmFromName(name.View()));
    if (row == nullptr) {
        return owner_.ReportFailure(kWrongMicAlgorithm,
                                    {"Unsupported ", name.View(), " hashing algorithm used."});
    }
    if (row->id != sent.algorithm || sent.digest.empty()) {
        ByteString shown(row->micName);
        shown.ToUpper();
        return owner_.ReportFailure(
            kWrongMicAlgorithm,
            {"Unexpected ", shown.View(), " hashing algorithm used. (Check MDNOptions.)"});
    }
    return sent.IsDigest(digest)
               ? 0
               : owner_.ReportFailure(kAnotherMessage,
                                      {"The Message Integrity Check returned by the server is "
                                       "incorrect. Expected: ",
                                       sent.digest, "; Received : ", digest});
}

int ReceiptCheck::CheckWarning(const std::string& disposition) {
    const auto modifier = ModifierAt(disposition, "processed/warning");
    return modifier ? ReportVerdict(owner_, *modifier, kWarnings, {kOtherWarning, "MDN Warning: "})
                    : 0;
}
