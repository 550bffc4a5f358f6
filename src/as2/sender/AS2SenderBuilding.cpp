// From the settings to a request in its spool.
#include "as2/As2Text.h"
#include "as2/BlockReading.h"
#include "as2/sender/AS2Sender.h"
#include "as2/sender/RequestHeaders.h"
#include "as2/sender/VerificationData.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderFolding.h"
#include "mime/smime/EntityHeaders.h"
#include "runtime/codec/CodecInputStream.h"
#include "runtime/codec/Codecs.h"

namespace {

// Both failures carry code 651, so only the text tells a caller which of the two names is missing.
constexpr Failure kNoAs2From{651, "You must set AS2From before posting."};
constexpr Failure kNoAs2To{651, "You must set AS2To before posting."};
constexpr int kCertificateNotLoaded = 618;

std::unique_ptr<Codec> MakeBodyEncoder() {
    constexpr int kLineLength = 72;  // as in the parts of a multipart
    return MakeBase64Encoder(false, kLineLength);
}

// Each field on one line, and without the empty line. The host's own replace ours, except the one
// that says how the body is encoded.
int AppendAsHttpHeaders(std::string_view entityHeaders, std::string& headers) {
    // The block grows while it is searched, so a field that occurs twice in the entity headers is
    // taken from its first occurrence only. Content-Transfer-Encoding is the exception: each
    // occurrence pushes out the one before, and the last one stays.
    for (HeaderField field; NextHeaderField(entityHeaders, field);) {
        if (EqualsNoCase(field.name, "Content-Transfer-Encoding")) {
            headers = WithoutHeader(headers, field.name);
        } else if (HasHeader(headers, field.name)) {
            continue;
        }
        ByteString line;
        RETURN_IF_ERROR(AppendUnfolded(line, field.text));
        headers.append(line.View()).append("\r\n");
    }
    return 0;
}

const char* TrueOrFalse(bool value) {
    return value ? "True" : "False";
}

// With "sha-256" this gives "on (sha-256)" or "off"; an algorithm that is set but not used does
// not show.
std::string OnWith(bool isOn, std::string_view algorithm) {
    return isOn ? "on (" + std::string(algorithm) + ")" : "off";
}

}  // namespace

// Nothing of the last message may pass for this one's.
int AS2Sender::BeginMessage() {
    outgoing_ = std::make_unique<Outgoing>(*this);
    // Values that a receipt has put into the host's fields give way to the earlier ones before
    // BuildRequest reads any of them.
    PutBackShown();
    debugInfo_.Clear();
    mic_ = {};
    // Carried around the reset, so that it keeps its value whatever the reset does to the rest of
    // the receipt.
    const int headerIndex = receipt.headerIndex;
    receipt.Reset();
    receipt.headerIndex = headerIndex;
    receiptSignerCert.ForgetSigner();
    Order().request.contentType.clear();
    // LoadProfile leaves this flag set after a failed load. The message then ends here, before
    // anything is built, with the same failure as for an empty AS2To.
    return isPartnerRefused_ ? ReportFailure(kNoAs2To) : 0;
}

// Fills outgoing_ with the headers, the protected body and what the receipt must satisfy. The body
// stays a stream, which SpoolRequest reads to its end; the MIC is known only after that.
int AS2Sender::BuildRequest(CemKind exchange, bool logsRequest) {
    RETURN_IF_ERROR(StartRequest());
    Outgoing& message = *outgoing_;
    OutgoingContent content(*this, options_);
    RETURN_IF_ERROR(exchange == CemKind::None ? content.OpenPayload(attachments_)
                                              : content.OpenExchange(exchange));
    message.body = content.TakeStream();
    RETURN_IF_ERROR(BuildHeaderBlock(*this, options_, message.headers));
    // CurrentExpectation takes its message id from this member, so it has to be set before that
    // call.
    expectedId_ = messageId.View();
    // The headers now carry the id. Even if a later step fails, the next StartRequest replaces it.
    isIdSpent_ = true;
    isExpectedIdOfPost_ = true;
    // Has to come before ChooseLayers, which decides on signing by whether a slot holds a
    // certificate.
    RETURN_IF_ERROR(LoadNamed(signingCert));
    message.expected = CurrentExpectation();
    // CurrentExpectation only records that the signer certificates could not be collected. That
    // stops the message here if a receipt is requested, and does not matter otherwise.
    if (message.expected.isRequested && message.expected.signersFailure != 0) {
        return ReportFailure(message.expected.signersFailure, message.expected.signersText);
    }
    message.as2To = as2To.View();
    message.mdnTo = mdnTo.View();
    message.customData = customData_.View();
    message.spoolFolder = options_.encodeToTempDir.View();
    // Empty for a synchronous receipt, which makes SpoolRequest skip the verification file.
    message.infoFolder = message.expected.comesLater ? options_.asyncMdnInfoDir.View() : "";
    ChooseLayers();
    const std::vector<std::string> description = DescribeTransmission();

    const int code = ProtectContent(content);
    // Kept before the status lines go out, because handlers called while logging can replace the
    // last error. The description is logged even when protection has failed, so the log names the
    // transmission ahead of the failure.
    const std::string failure = LastErrorText();
    for (const std::string& line : description) {  // the first event
        LogStatus({line});
    }
    if (code != 0) {
        return ReportFailure(code, failure);
    }
    // Attached behind the protection layers, so this log gets the body as it is sent, while the
    // ".dat" log of ProtectContent gets the payload before it is signed, compressed or encrypted.
    if (logsRequest && IsLogOptionOn(LogCategory::Request)) {
        LogRequestHeaders(message.headers);
        RETURN_IF_ERROR(AttachLog(".req"));
    }
    return 0;
}

int AS2Sender::ProtectContent(OutgoingContent& content) {
    if (IsLogOptionOn(LogCategory::Payload)) {
        RETURN_IF_ERROR(AttachLog(".dat"));
        outgoing_->protection.logger = &log;
    }
    RETURN_IF_ERROR(SetUpProtection());
    return Protect(content);
}

// Settles the message id, opens the log, checks the two names and fills in algorithms that are
// still open, in that order. BuildRequest relies on all of it before it opens the content.
int AS2Sender::StartRequest() {
    AddDebugInfo({"[ --- CAS2Sender --- ]\r\n AS2From = ", as2From.View(), "\r\n AS2To = ",
                  as2To.View(), "\r\n URL: ", MaskedUrl(Order().urlText.View()), "\r\n"});
    // Before the log, which may be named after it. A receipt can leave any text, or none.
    if (isIdSpent_ && (messageId.IsEmpty() || !IsSafeHeaderValue(messageId.View()))) {
        NewMessageId();
    } else if (isIdSpent_) {
        RETURN_IF_ERROR(RenewMessageId());
    }
    // BuildRequest sets the flag again once the headers hold the id. If a step in between fails,
    // say for a missing AS2From, the next attempt keeps this id.
    isIdSpent_ = false;
    RETURN_IF_ERROR(CreateLog());
    if (as2From.IsEmpty() || as2To.IsEmpty()) {
        return ReportFailure(as2From.IsEmpty() ? kNoAs2From : kNoAs2To);
    }
    // Whoever names a recipient behind a reset wants what a new instance does.
    if (isCipherReset_ && recipients.IsFresh() &&
        !beforePartner_.contains(PartnerValue::EncryptionAlgorithm)) {
        // A cipher that came from a profile has an entry in beforePartner_ and is left as it is.
        RETURN_IF_ERROR(options_.encryptionAlgorithm.Assign(SenderOptions::kUsualCipher));
        isCipherReset_ = false;
    }
    ByteString& algorithm = options_.signatureAlgorithm;
    // The choice is stored in the setting itself, so later messages find it filled and do not
    // choose again, even if the MDN options have changed by then.
    return algorithm.IsEmpty()
               ? algorithm.Assign(PickMicAlgorithm(options_.mdnOptions.View(), "sha-256"))
               : 0;
}

void AS2Sender::ChooseLayers() {
    const ProtectionLayers layers{
        .encrypt = HasRecipient() && !options_.encryptionAlgorithm.IsEmpty(),
        .compress = compressionFormat == 1,
        .sign = signingCert.HasCertificate() || profileSigner_.HasCertificate(),
        .base64 = options_.applyBase64};
    outgoing_->layers = layers;
    AddDebugInfo({"[AS2Sender] Sign: ", TrueOrFalse(layers.sign),
                  " Encrypt: ", TrueOrFalse(layers.encrypt),
                  " Compress: ", TrueOrFalse(layers.compress), "\r\n"});
}

// Reads the layers and the expectation from outgoing_, so both must be set before the call. Each
// entry becomes one status event in BuildRequest.
std::vector<std::string> AS2Sender::DescribeTransmission() {
    const ProtectionLayers& layers = outgoing_->layers;
    const ReceiptExpectation& expected = outgoing_->expected;
    const std::string_view url = Order().urlText.View();
    std::vector<std::string> lines;
    const auto add = [&](TextPieces text) { lines.push_back(JoinPieces(text)); };
    if (!url.empty()) {
        add({"OUTGOING TRANSMISSION TO ", MaskedUrl(url), "\r\n"});
    }
    add({"Originator: ", as2From.View(), "\r\n"});
    add({"Recipient: ", as2To.View(), "\r\n"});
    add({"Signature: ", OnWith(layers.sign, options_.signatureAlgorithm.View()), "\r\n"});
    add({"Encryption: ", OnWith(layers.encrypt, GetEncryptionAlgorithm()), "\r\n"});
    add({"Compression: ", layers.compress ? "on" : "off", "\r\n"});
    add({"Filename: ", edi.fileName.View(), "\r\n"});
    add({"MDN Requested: "});
    // Without a request the description ends here; delivery and signature of the receipt would
    // have no meaning.
    if (!expected.isRequested) {
        add({"None\r\n"});
        return lines;
    }
    if (expected.comesLater) {
        add({"Asynchronous: ", MaskedUrl(options_.mdnDeliveryOption.View()), "\r\n"});
    } else {
        add({"Synchronous\r\n"});
    }
    add({"MDN Signature: ", expected.AsksForSignature() ? "on" : "off"});
    return lines;
}

// What the body gives from here on also goes to that file.
int AS2Sender::AttachLog(std::string_view extension) {
    auto tee = std::make_unique<TeeInputStream>();
    // The body lets go of its stream only after this has succeeded, and the tee owns it from then
    // on. On failure the body still owns it.
    if (!tee->Attach(outgoing_->body.get(), &log, extension, "", true)) {
        return ReportFailure(kAs2LogFailed, "Can not init logging stream.");
    }
    (void)outgoing_->body.release();
    outgoing_->body = std::move(tee);
    return 0;
}

int AS2Sender::SetUpProtection() {
    MessageProtection& protection = outgoing_->protection;
    const ProtectionLayers& layers = outgoing_->layers;
    // Without a signature, the partner takes the digest that the receipt was asked to have.
    const std::string_view digest = options_.signatureAlgorithm.View();
    RETURN_IF_ERROR(protection.SetSigningAlgorithm(
        layers.sign ? digest : PickMicAlgorithm(outgoing_->expected.mdnOptions, digest)));
    RETURN_IF_ERROR(protection.SetEncryptionAlgorithm(options_.encryptionAlgorithm.View()));
    RETURN_IF_ERROR(protection.oaepHash.AssignString(options_.oaepHash));
    RETURN_IF_ERROR(protection.oaepMaskHash.AssignString(options_.oaepMaskHash));
    RETURN_IF_ERROR(protection.oaepParams.AssignString(options_.oaepParams));
    protection.usePss = options_.usePss != 0;
    protection.useOaep = options_.useOaep != 0;
    protection.binarySignature = options_.binarySignature != 0;
    if (layers.sign) {
        // The host's own signing certificate goes before the one from the profile.
        const CertificateSlot& signer = signingCert.HasCertificate() ? signingCert : profileSigner_;
        RETURN_IF_ERROR(ReportResultOf(*this, protection,
                                       protection.LoadSignerCertificate(signer.Selection())));
    }
    // Runs at least once when encrypting. With no recipients, max(0, 1) gives the single index 0,
    // for which AddRecipient takes the profile's certificate; with three, the indexes are 0 to 2
    // and the profile's is not used.
    for (int index = 0; layers.encrypt && index < std::max(recipients.Count(), 1); ++index) {
        RETURN_IF_ERROR(AddRecipient(protection.recipientCerts, index));
    }
    return 0;
}

// Whatever the slot's own code was, callers get 618 together with the slot's text.
int AS2Sender::LoadNamed(CertificateSlot& slot) {
    return slot.LoadNamed() == 0 ? 0 : ReportFailure(kCertificateNotLoaded, slot.LastErrorText());
}

// The index counts only when the host has named recipients; the profile's certificate is a single
// one. CollectReceiptSigners also uses this, with index 0.
int AS2Sender::AddRecipient(CertificateList& list, int index) {
    list.SetCodePage(GetCodePage());
    return ReportResultOf(*this, list,
                          recipients.Count() > 0 ? recipients.AddTo(list, index)
                                                 : list.Add(profileRecipient_.Selection()));
}

int AS2Sender::Protect(const OutgoingContent& content) {
    Outgoing& message = *outgoing_;
    const ProtectionLayers& layers = message.layers;
    // The MIC of a plain message covers its content alone, before any base64.
    const bool isPlain = !layers.sign && !layers.compress && !layers.encrypt;
    // Must be set before ProtectMessage is called. It depends on the headers that describe the
    // hashed content, and these differ between a plain and a protected message.
    message.protection.hashesTextForm =
        MayChangeLineEnds(isPlain ? content.PlainHeaders(layers.base64) : content.InnerHeaders());
    // The body is handed in as the source, and the same member receives the protected stream.
    const int code = message.protection.ProtectMessage(
        std::move(message.body), layers, isPlain ? "" : content.InnerHeaders(), message.body);
    RETURN_IF_ERROR(ReportResultOf(*this, message.protection, code));
    // A protected message shows only the headers of its outer layer to HTTP; those of the content
    // went in with it. A plain message has no outer layer, so its content headers become HTTP
    // headers.
    if (!isPlain) {
        return AppendAsHttpHeaders(message.protection.EntityHeaders().View(), message.headers);
    }
    RETURN_IF_ERROR(AppendAsHttpHeaders(content.PlainHeaders(layers.base64), message.headers));
    if (layers.base64) {
        // Wrapped around the stream that ProtectMessage has returned, so the encoding comes after
        // the hashing and leaves the MIC unchanged.
        auto encoder = std::make_unique<CodecInputStream>(MakeBodyEncoder);
        encoder->SetSource(message.body.release());
        message.body = std::move(encoder);
    }
    return 0;
}

int AS2Sender::SpoolRequest() {
    Outgoing& message = *outgoing_;
    RETURN_IF_ERROR(message.spool.Create(message.spoolFolder));
    // Tells a stop or a failed write to the spool, which is returned as it is, from a failure of
    // the body stream, whose text still has to be fetched from that stream.
    int own = 0;
    const int code = ForEachBlock(*message.body, [&](std::string_view block) {
        own = CheckOperation();
        return own = own != 0 ? own : message.spool.Append(block);
    });
    RETURN_IF_ERROR(own != 0 ? own : ReportResultOf(*this, *message.body, code));

    // The digest covers the whole content only now that the loop has read the body to its end.
    const MicHashStream& hashed = *message.protection.MicStream();
    ByteString digest;
    RETURN_IF_ERROR(hashed.GetDigestBase64(digest));
    ReceiptExpectation& expected = message.expected;
    expected.mic = {std::string(digest.View()), hashed.Algorithm()};
    if (const std::string_view text = hashed.GetDigestOfText(); !text.empty()) {
        ByteString textDigest;
        RETURN_IF_ERROR(textDigest.AppendBase64(text.data(), std::ssize(text)));
        expected.mic.textDigest = textDigest.View();
    }
    message.body.reset();
    mic_ = expected.mic;
    // Only the value shown to the host loses its algorithm; the expectation keeps it for checking
    // the receipt. An unsigned message without a receipt shows none, while one that requests a
    // receipt with MDN options does.
    if (!message.layers.sign && (!expected.isRequested || expected.mdnOptions.empty())) {
        mic_.algorithm = MicAlgorithm::None;  // nobody has agreed on one
    }
    return message.infoFolder.empty() ? 0 : WriteVerificationFile();
}

// Before the post: the receipt may come before the reply does.
int AS2Sender::WriteVerificationFile() {
    const ReceiptExpectation& expected = outgoing_->expected;
    VerificationData data;
    RETURN_IF_ERROR(data.mic.Assign(expected.mic.Format()));
    RETURN_IF_ERROR(data.textMic.Assign(expected.mic.textDigest));
    RETURN_IF_ERROR(data.mdnOptions.Assign(expected.mdnOptions));
    RETURN_IF_ERROR(data.customData.Assign(outgoing_->customData));
    // Sets encodedMessageId_, which the next line uses as the file name.
    RETURN_IF_ERROR(NameVerificationFile(*expected.messageId));
    return data.WriteFile(outgoing_->infoFolder, encodedMessageId_.View(), *this);
}

// Writing and reading both take the name from here. With a different hashLogNames_ at
// verification, the name would differ and the file would not be found.
int AS2Sender::NameVerificationFile(std::string_view id) {
    return hashLogNames_ ? HashLogName(id, encodedMessageId_) : encodedMessageId_.Assign(id);
}
