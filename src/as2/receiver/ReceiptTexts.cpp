/*
 * Turns the outcome of a request into the words of its receipt: the text for people, the
 * notification fields and the AS2 headers. ReceiptTexts holds the host's options and the request
 * by reference, so both must outlive it, and it changes neither. The status bits, less those that
 * the host masks, lead through two tables to one disposition and to the lines for people. The free
 * functions settle whether the receipt is signed and which digests it names, from the partner's
 * wishes and the host's choice.
 */
#include "as2/receiver/ReceiptTexts.h"

#include <algorithm>
#include <iterator>
#include <new>

#include "as2/As2Text.h"
#include "as2/receiver/EntityText.h"
#include "mime/cms/MicAlgorithm.h"

using namespace processing_status;

namespace {

constexpr std::string_view kPkcs7Signature = "pkcs7-signature";
constexpr std::string_view kUsualDigest = "sha-256";
constexpr char kUnexpectedDisposition[] = "processed/Error: unexpected-processing-error";

struct BitText {
    std::uint32_t bit;
    const char* text;
};

// The first one that applies is the disposition.
constexpr BitText kDispositions[] = {
    {kUnsupportedProtocol, "failed/Failure: unsupported format"},
    {kUnsupportedMic, "failed/Failure: unsupported MIC-algorithms"},
    {kNotDecrypted, "processed/Error: decryption-failed"},
    {kNotAuthenticated, "processed/Error: authentication-failed"},
    {kIntegrityFailed, "processed/Error: integrity-check-failed"},
    {kNotDecompressed, "processed/Error: decompression-failed"},
    {kInsufficientSecurity, "processed/Error: insufficient-message-security"},
    {kUnexpectedError, kUnexpectedDisposition},
    {kDuplicateFileName, "failed/Failure: Duplicate-filename-encountered, payload rejected"},
    {kIllegalFileName, "failed/Failure: Illegal filename, payload rejected"},
    {kNoFileName, "failed/Failure: Filename for payload not provided, payload rejected"},
    {kNotWritten, "failed/Failure: Unable to write incoming file"},
};

// Unlike the dispositions, each line whose bit is set is printed, in this order. A status of
// 0x0005 gives the decryption line and then the integrity line.
constexpr BitText kHumanLines[] = {
    {kUnsupportedProtocol, "An unsupported signature protocol was requested."},
    {kUnsupportedMic, "Unsupported MIC algorithms were requested."},
    {kNotDecrypted, "The message could not be decrypted."},
    {kNotAuthenticated, "The sender could not be authenticated."},
    {kIntegrityFailed, "The message integrity check failed."},
    {kNotDecompressed, "The message could not be decompressed."},
    {kNotWritten, "Unable to write incoming file."},
    {kUnexpectedError, "Unexpected processing error."},
};

// By "MDNSendingMode".
constexpr const char* kActionModes[] = {"automatic-action/MDN-sent-automatically; ",
                                        "manual-action/MDN-sent-automatically; ",
                                        "manual-action/MDN-sent-manually; "};

// By "MDNMICAlgorithm".
constexpr struct {
    // For the MIC, true means that the partner's list comes first and the name is only the
    // fallback; false means that the name stands whatever he asks for. False with an empty name
    // gives a receipt without a MIC.
    bool prefersRequested;
    std::string_view name;
} kMicChoices[] = {{true, ""},         {true, "sha1"},     {false, "sha1"},    {false, "md5"},
                   {false, ""},        {false, "sha-256"}, {false, "sha-384"}, {false, "sha-512"},
                   {false, "sha-224"}, {true, "sha256"}};

const auto& MicChoice(const ReceiverOptions& options) {
    // The number comes from the host, so it is checked before it becomes an index. 5 leads to
    // sha-256, while 10 and -1 lead to row 0, which follows the partner's request.
    const bool isKnown =
        options.micAlgorithm >= 0 && options.micAlgorithm < std::ssize(kMicChoices);
    return kMicChoices[isKnown ? options.micAlgorithm : 0];
}

std::string Field(std::string_view name, std::string_view value) {
    return std::string(name) + ": " + OneLine(value) + "\r\n";
}

std::string Quoted(std::string_view as2Name) {
    ByteString quoted;
    if (AppendHeaderValueQuoted(OneLine(as2Name), quoted) != 0) {
        throw std::bad_alloc();  // as the strings around it would
    }
    return std::string(quoted.View());
}

}  // namespace

std::string_view MdnMicAlgorithmName(const ReceiverOptions& options,
                                     const IncomingRequest& request) {
    const auto& choice = MicChoice(options);
    if (!choice.prefersRequested) {
        return choice.name;
    }
    // A signed receipt proves nothing without one. Of a signed message it is the signature's digest
    // in any case (RFC 4130, section 7.4.3).
    const bool needsMic = choice.name.empty() && !MdnSigningProtocol(options, request).empty();
    // With micAlgorithm 0 and a partner who names no digest, a signed receipt gets sha-256 and an
    // unsigned one an empty name, at which Notification leaves the MIC out.
    return PickMicAlgorithm(request.requestedMicAlgorithms, needsMic ? kUsualDigest : choice.name);
}

std::string_view ReceiptSignatureDigest(const ReceiverOptions& options,
                                        const IncomingRequest& request) {
    const auto& choice = MicChoice(options);
    // A signature cannot do without a digest, so number 4, which drops the MIC, goes by the
    // partner's list here. The two digests may differ: under number 1 the MIC falls back to sha1,
    // but the signature to sha-256.
    return choice.prefersRequested || choice.name.empty()
               ? PickStrongestMicAlgorithm(request.requestedMicAlgorithms,
                                           options.requiredSignatureAlgorithms, kUsualDigest)
               : choice.name;
}

std::string_view MdnSigningProtocol(const ReceiverOptions& options,
                                    const IncomingRequest& request) {
    // The same case-sensitive search as in CheckReceiptOptions, so that both agree on what counts
    // as a request for this protocol.
    const bool isRequested = request.requestedProtocol.find(kPkcs7Signature) != std::string::npos;
    // Only Always and Never are tested by name, so a number outside the enum behaves like
    // AsRequested.
    const bool signs = options.signing == ReceiptSigning::Always ||
                       (options.signing != ReceiptSigning::Never && isRequested);
    return signs ? kPkcs7Signature : "";
}

std::string FormatReceivedContentMic(const ReceiverOptions& options,
                                     const IncomingRequest& request) {
    if (request.mic.empty()) {
        return {};
    }
    // That of a duplicate was made for an earlier request.
    const auto length = static_cast<int>((request.mic.find_last_not_of('=') + 1) * 3 / 4);
    const auto digests = AllDigests();
    const auto digest = std::ranges::find(digests, length, &DigestRow::length);
    const std::string_view asked = MdnMicAlgorithmName(options, request);
    const bool isAskedKnown = std::ranges::count(digests, asked, &DigestRow::micName) > 0;
    // The name asked for counts only when no digest has that length, and then only if the table
    // knows it.
    const std::string_view name = digest != digests.end() ? digest->micName
                                  : isAskedKnown          ? asked
                                                          : "sha1";
    return request.mic + ", " + std::string(name) + "\r\n";
}

std::uint32_t ReceiptTexts::ReportedStatus() const {
    // The flags hide a bit from the partner, while request.status keeps it. Status 0x0004 with the
    // same flag gives 0, and the receipt then reads as one for a processed message.
    return request.status & ~static_cast<std::uint32_t>(options.errorReportingFlags);
}

const std::string& ReceiptTexts::Warning() const {
    // What this request caused, such as a warning from CheckFileName, goes before the host's
    // standing text.
    return request.warning.empty() ? options.warning : request.warning;
}

std::string ReceiptTexts::Disposition() const {
    // The host's own text replaces the whole value, action mode included, whatever the status is.
    if (!options.disposition.empty()) {
        return options.disposition;
    }
    const int mode = options.sendingMode;
    const std::string action =
        mode >= 0 && mode < std::ssize(kActionModes) ? kActionModes[mode] : "";
    const std::uint32_t status = ReportedStatus();
    if (status == 0) {
        return action + (Warning().empty() ? "processed" : "processed/Warning: " + Warning());
    }
    // The order of the table decides, not the value of the bit. MapDecodingFailure sets
    // kUnexpectedError beside more precise bits, so 0x0081 has to find decryption-failed first.
    const auto* row = std::ranges::find_if(
        kDispositions, [&](const BitText& candidate) { return (status & candidate.bit) != 0; });
    // A bit without a row, such as kNothingProcessed, must still not read as success.
    return action + (row == std::end(kDispositions) ? kUnexpectedDisposition : row->text);
}

std::string ReceiptTexts::Human() const {
    const std::uint32_t status = ReportedStatus();
    // Compared as a whole: with another bit beside it, the list of errors below is written
    // instead.
    if (status == kNothingProcessed) {
        return "No EDI data has been processed.";
    }
    std::string text = "The incoming message from " + OneLine(as2From) + " to " + OneLine(as2To) +
                       " with Id " + OneLine(messageId);
    if (status == 0) {
        text +=
            " was received successfully. This is not a "
            "guarantee that the message has been processed by the receiving translator.\r\n";
        return Warning().empty() ? text
                                 : text + "\r\nA warning has occurred: " + OneLine(Warning());
    }
    text += " was NOT processed successfully. The following error(s) have occurred:\r\n";
    for (const auto& [bit, line] : kHumanLines) {
        if ((status & bit) != 0) {
            text.append("\r\n").append(line);
        }
    }
    return text + "\r\n";
}

std::string ReceiptTexts::Notification(std::string_view hostText) const {
    if (hostText.starts_with('@')) {
        return std::string(hostText.substr(1));
    }
    const std::string recipient = "rfc822;" + Quoted(as2To);
    std::string text =
        options.reportingUa.empty() ? "" : Field("Reporting-UA", options.reportingUa);
    text += Field("Original-Recipient", recipient) + Field("Final-Recipient", recipient) +
            Field("Original-Message-ID", messageId) + Field("Disposition", Disposition());
    if (!request.mic.empty() && !MdnMicAlgorithmName(options, request).empty()) {
        // This text brings its own CR LF, so it does not go through Field, which adds one.
        text += "Received-Content-MIC: " + FormatReceivedContentMic(options, request);
    }
    return text.append(hostText);
}

std::string ReceiptTexts::Headers() const {
    // The receipt travels the other way, so the two names of the request change places.
    return Field(kAs2FromHeader, Quoted(as2To)) + Field(kAs2ToHeader, Quoted(as2From)) +
           Field(kAs2VersionHeader, options.as2Version) +
           Field(kFeaturesHeader, "CEM, multiple-attachments") + Field("Subject", options.subject) +
           Field("Content-Description", "MIME Message") +
           Field("Message-ID", "<" + request.mdnMessageId + ">");
}
