/*
 * Decides whether a request is refused, and with which code, text and status bits. The checks of
 * receipt options and file names go through UnlessAllowed, which notes the bit in the request and
 * lets the fault pass if the host allows it. The checks of signer, partner and security return
 * their refusal directly, without a look at the flags. MapDecodingFailure does not decide at all:
 * it turns a failure that has already happened into the one to be reported.
 */
#include "as2/receiver/RequestChecks.h"

#include <algorithm>

#include "mime/cms/CmsErrors.h"
#include "mime/cms/MicAlgorithm.h"
#include "pki/x509/Signatures.h"
#include "runtime/text/TextHelpers.h"

using namespace processing_status;

namespace {

constexpr int kDataEndedEarly = 447;
constexpr char kNotAuthenticatedText[] = "Unable to authenticate signature: ";

struct NameRule {
    const char* warning;
    const char* logLine;
    std::uint32_t bit;
    Failure failure;
};
constexpr NameRule kTakenName{"Duplicate-filename-encountered, unique filename generated",
                              "Duplicate document detected, unique filename generated.\r\n",
                              kDuplicateFileName, Failure{776, "Duplicate filename."}};
constexpr NameRule kIllegalName{"Illegal filename, unique filename generated",
                                "Illegal filename, unique filename generated.\r\n",
                                kIllegalFileName, Failure{777, "Do not accept illegal filename."}};
constexpr NameRule kMissingName{"Filename for payload not provided, unique filename generated",
                                "Filename for payload not provided, unique filename generated.\r\n",
                                kNoFileName, Failure{778, "Do not accept empty filename."}};

// A failure of the decoder that has a bit, and what it becomes unless that bit is allowed.
constexpr struct {
    int cause;
    std::uint32_t bit;
    // Used for its code and as a prefix; an empty text leaves the cause's own words alone.
    Failure failure;  // whose text comes before that of the cause
} kDecodingFailures[] = {
    {kCmsNotVerified, kNotAuthenticated, Failure{732, kNotAuthenticatedText}},
    {kCmsDecodingFailed, kNotDecrypted, Failure{712, ""}},
    {2, kNotAuthenticated, Failure{731, kNotAuthenticatedText}},
};

// The bit is set before the flags are asked, so the receipt can report even a fault that the host
// lets pass. Allows is true as soon as one bit matches, so pass a single bit, or one allowed fault
// would excuse the others.
Verdict UnlessAllowed(const ReceiverOptions& options, IncomingRequest& request, Refusal refusal) {
    request.status |= refusal.bits;
    return options.Allows(refusal.bits) ? Verdict() : std::move(refusal);
}

Refusal TooLittleSecurity(std::string text) {
    return Refusal{kCmsProtectionMissing, std::move(text), kInsufficientSecurity};
}

// Without a scheme, "none" completes the sentence: "RSASSA-PSS signature scheme was expected, and
// an unsigned message was received."
Refusal WrongScheme(const char* expected, const std::string& used, const char* none) {
    return TooLittleSecurity(
        expected + (" scheme was expected, and an " + (used.empty() ? none : used + " scheme")) +
        " message was received.");
}

// The flags peel off one explanation after the other. If kNotDecrypted is not allowed, it is a
// decryption failure, 712; if only kIntegrityFailed is not, it is missing data, 732, with bits
// 0x0005; if both are allowed, the decoder's own code and text remain, with both bits added.
Refusal MapEarlyEnd(const ReceiverOptions& options, Refusal failure) {
    if (!options.Allows(kNotDecrypted)) {
        return Refusal{712, "Unable to decrypt data: Missing data (check content-length).",
                       kNotDecrypted};
    }
    Refusal mapped = options.Allows(kIntegrityFailed) ? std::move(failure) : MissingData();
    mapped.bits |= kNotDecrypted | kIntegrityFailed;
    return mapped;
}

bool IsSignerTrusted(const ReceiverOptions& options, std::string_view signer) {
    return std::ranges::any_of(options.signerCaCerts, [&](const std::string& authority) {
        return VerifyIssuedBy(signer, authority) == 0;
    });
}

}  // namespace

Verdict CheckReceiptOptions(const ReceiverOptions& options, IncomingRequest& request) {
    const std::string& protocol = request.requestedProtocol;
    if (!protocol.empty() && protocol.find("pkcs7-signature") == std::string::npos) {
        if (Verdict verdict = UnlessAllowed(
                options, request,
                Refusal{733, "Unsupported signature protocol " + protocol + " requested.",
                        kUnsupportedProtocol})) {
            return verdict;
        }
    }
    const std::string& algorithms = request.requestedMicAlgorithms;
    // With an empty fallback, an empty result means that no algorithm in the list is known. One
    // known name among several is enough to pass.
    if (algorithms.empty() || !PickMicAlgorithm(algorithms, "").empty()) {
        return {};
    }
    return UnlessAllowed(
        options, request,
        Refusal{734, "Unsupported MIC algorithm(s) requested: " + algorithms, kUnsupportedMic});
}

Verdict CheckFileName(const ReceiverOptions& options, const payload_names::PayloadName& name,
                      bool isTaken, IncomingRequest& request, std::string_view& logLine) {
    // One rule at most applies, and a taken name goes before an illegal or missing one. Under
    // None, and under numbers outside the enum, the fault leaves no trace in the request.
    const NameRule* rule = isTaken          ? &kTakenName
                           : name.isIllegal ? &kIllegalName
                           : name.isMissing ? &kMissingName
                                            : nullptr;
    if (rule != nullptr && options.invalidFileNameAction == FileNameAction::Warn) {
        // A warning sets no status bit, so by itself it makes the disposition "processed/Warning:
        // " with this text.
        request.warning = rule->warning;
        logLine = rule->logLine;
    }
    if (rule != nullptr && options.invalidFileNameAction == FileNameAction::Refuse) {
        return UnlessAllowed(options, request, {rule->failure.code, rule->failure.text, rule->bit});
    }
    return {};
}

Verdict CheckUnknownSigner(const ReceiverOptions& options, std::string_view signer) {
    // Without any signerCaCerts nothing can vouch for the certificate, and it is refused.
    if (IsSignerTrusted(options, signer)) {
        return {};
    }
    return Refusal{731,
                   "Unable to authenticate signature: a signature was found in the request and "
                   "SignerCert was not specified."};
}

Verdict CheckPartnerAndSecurity(const ReceiverOptions& options, const Protection& protection,
                                std::string_view as2From, std::string_view as2To) {
    if (!options.requireAs2To.empty() && options.requireAs2To != as2To) {
        // The spelling stays: hosts may compare the text.
        return Refusal{kCmsProtectionMissing,
                       "Post to unkown trading partner " + std::string(as2To) + ". Post was from " +
                           std::string(as2From) + ".",
                       kNotAuthenticated};
    }
    // Not set counts as not required here.
    if (options.requireSign.value_or(false) && protection.signatureType.empty()) {
        return TooLittleSecurity(kSignatureExpected.text);
    }
    if (options.requireEncrypt && protection.encryptionType.empty()) {
        return TooLittleSecurity(kEncryptionExpected.text);
    }
    // An unsigned message has no scheme and fails here too, so requirePss also demands a
    // signature, even if requireSign is off. requireOaep demands encryption in the same way.
    if (options.requirePss && !EqualsNoCase(protection.signatureScheme, "RSASSA-PSS")) {
        return WrongScheme("RSASSA-PSS signature", protection.signatureScheme, "unsigned");
    }
    if (options.requireOaep && !EqualsNoCase(protection.paddingScheme, "RSAES-OAEP")) {
        return WrongScheme("RSAES-OAEP encryption padding", protection.paddingScheme,
                           "unencrypted");
    }
    return {};
}

// The result is a refusal in each case; an allowed bit only changes its form. Cause 2 becomes 731
// with bit 0x0008 alone if kNotAuthenticated is not allowed; otherwise it keeps its code and text,
// and its bits grow to at least 0x0088.
Refusal MapDecodingFailure(const ReceiverOptions& options, Refusal failure) {
    failure.bits |= kUnexpectedError;
    if (failure.code == kDataEndedEarly) {
        return MapEarlyEnd(options, std::move(failure));
    }
    failure.bits |= failure.code == kNoDecryptionCertificate.code ? kNotDecrypted : 0;
    for (const auto& row : kDecodingFailures) {
        if (row.cause == failure.code) {
            if (!options.Allows(row.bit)) {
                return Refusal{row.failure.code, row.failure.text + failure.text, row.bit};
            }
            failure.bits |= row.bit;
        }
    }
    return failure;
}

Refusal MissingData() {
    return Refusal{732, "Unable to verify content integrity: Missing data (check content-length).",
                   kIntegrityFailed};
}
