/*
 * Turns a received entity into stored content, its MIC and a description of its protection.
 * DecodeProtected sets up the S/MIME chain and runs it with this object as its event receiver and
 * content sink; during the run the host may choose the partner, after which the certificates and
 * signature rules are loaded again. DecodePlain only undoes the transfer encoding and hashes, but
 * stores through the same OnHeaders and OnContent. A failure to store is not in the verdict of
 * either: it stays in the content, where the caller has to look for it.
 */
#include "as2/receiver/payload/PayloadDecoder.h"

#include <bit>

#include "as2/BlockReading.h"
#include "as2/receiver/EntityText.h"
#include "as2/receiver/payload/OpenedTexts.h"
#include "mime/cms/AlgorithmNames.h"
#include "mime/smime/EntityHeaders.h"
#include "mime/smime/SmimeProcessor.h"
#include "mime/smime/TransferDecoding.h"
#include "mime/smime/streams/MicHashStream.h"
#include "runtime/ScopedValue.h"
#include "runtime/codec/Escapes.h"

namespace {

int Offer(CertificateList& list, std::initializer_list<const CertificateSlot*> slots) {
    // The lists are filled again after each partner event, so certificates of the previous choice
    // must go. Empty slots are skipped.
    list.Clear();
    for (const CertificateSlot* slot : slots) {
        RETURN_IF_ERROR(slot->HasCertificate() ? list.Add(slot->Selection()) : 0);
    }
    return 0;
}

}  // namespace

bool PayloadDecoder::IsProtected(std::string_view headers) {
    // Headers that can't be parsed count as protected, which sends them to the chain instead of
    // DecodePlain.
    EntityType type;
    // The chain will meet the same failure, and tell it.
    return type.Parse(headers) != 0 || type.kind != EntityKind::Content || IsUnknownSmime(headers);
}

bool PayloadDecoder::IsEncrypted(std::string_view headers) {
    EntityType type;
    return IsUnknownSmime(headers) ||
           (type.Parse(headers) == 0 && type.kind == EntityKind::Enveloped);
}

Verdict PayloadDecoder::DecodeProtected(std::string_view headers, InputStream& body) {
    chain_.autoDetect = true;
    chain_.requireEncryption = options_.requireEncrypt;
    chain_.decrypt = IsUnknownSmime(headers);  // else it would be stored as it is, and confirmed
    // Text that is wrongly called base64 would be stored as noise, under the right MIC.
    chain_.strictBase64 = true;
    chain_.acceptAnyHashAlgorithm = options_.acceptAnyHashAlgorithm;
    // The option permits what the chain's flag forbids, hence the negation.
    chain_.requireSignedAttributes = !options_.acceptBareSignatures;
    chain_.normalizeMic = options_.normalizeMic;
    chain_.unsignedMicAlgorithm = unsignedMicAlgorithm;
    // The chain calls back while Process runs, so the settings taken below are only the first
    // ones.
    chain_.events = this;
    chain_.contentSink = this;
    chain_.log = log;
    if (TakePartnerSettings(); certificateFailure_) {
        return certificateFailure_;
    }
    SmimeInputStream base64;
    base64.SetSource(&body, false);
    const bool isBase64 = TransferEncodingOf(headers) == TransferEncoding::Base64;
    // The chain gets the decoded bytes if the entity as a whole is in base64, else the body as it
    // came.
    const int code = chain_.Process(headers, isBase64 ? base64 : body);
    certificates_.EndChoice();
    // A certificate that did not load during an event is reported before the chain's own error,
    // which may just follow from it. TakeResult runs only when neither has failed.
    return certificateFailure_ ? certificateFailure_
                               : FailureOf(chain_, code != 0 ? code : TakeResult());
}

// Again behind each event, in which the host may have chosen the partner.
void PayloadDecoder::TakePartnerSettings() {
    const Verdict ownFailure = certificates_.LoadOwn(), signerFailure = certificates_.LoadSigners();
    chain_.requireSignature = NeedsSignature(options_, certificates_);
    chain_.requiredSignatureAlgorithms = ByteString(options_.requiredSignatureAlgorithms);
    const auto& own = certificates_.own;
    CertificateList &keys = chain_.decryptionCerts, &verifiers = chain_.signerCerts;
    // Both lists are filled before the loop looks at the outcomes, in the order own, signers,
    // keys, verifiers.
    for (const Verdict& failure :
         {ownFailure, signerFailure,
          FailureOf(keys, Offer(keys, {&own[ReceiverCertificates::kDecrypting],
                                       &certificates_.secondDecrypting})),
          FailureOf(verifiers, Offer(verifiers, {&certificates_.VerifierAt(0),
                                                 &certificates_.VerifierAt(1)}))}) {
        // The first failure is kept, also across later calls: a good second choice does not wipe
        // it out.
        certificateFailure_ = certificateFailure_ ? certificateFailure_ : failure;
    }
}

int PayloadDecoder::TakeResult() {
    const SmimeDecodeResult& result = chain_.Result();
    wasCompressed = result.decompressed;
    // Encrypted content without a verified signature.
    isExposed = result.decrypted && !result.verified;
    if (result.decrypted) {
        protection.encryptionType = "application/pkcs7-mime";
        protection.encryptionAlgorithm =
            ContentAlgorithmName(result.encryptionAlgorithm.View(), result.encryptionKeyBits);
        protection.paddingScheme = result.encryptionPaddingScheme.View();
    }
    if (result.verified) {
        EntityType type;
        RETURN_IF_ERROR(type.Parse(result.signedHeaders.View()));
        // Only a detached signature names its type in the protocol parameter. For other kinds
        // signatureType is left as it was.
        if (type.kind == EntityKind::MultipartSigned) {
            protection.signatureType =
                ParameterOf(result.signedHeaders.View(), "Content-Type", "protocol");
            if (protection.signatureType.empty()) {  // some leave it out, and it is the only kind
                protection.signatureType = "application/pkcs7-signature";
            }
        }
        protection.signatureAlgorithm = result.signatureAlgorithms.View();
        protection.signatureScheme = result.signatureScheme.View();
        // Filled only when the signature was checked with a certificate that the caller's list did
        // not supply.
        unknownSigner = result.signerCertWasSupplied ? "" : result.signerCert.View();
    }
    ByteString text;
    RETURN_IF_ERROR(chain_.MicBase64(text));
    mic = text.View();
    return 0;
}

Verdict PayloadDecoder::DecodePlain(std::string_view headers, InputStream& body) {
    const TransferEncoding encoding = TransferEncodingOf(headers);
    StrictBase64InputStream base64;
    base64.SetSource(&body, false);
    QpDecodeInputStream quoted;
    quoted.SetSource(&body, false);
    // Reading runs backwards through the streams: hashed pulls from decoded, which pulls from
    // body. The MIC is thus that of the decoded bytes.
    InputStream& decoded = encoding == TransferEncoding::Base64            ? base64
                           : encoding == TransferEncoding::QuotedPrintable ? quoted
                                                                           : body;
    MicHashStream hashed;
    if (const int code = hashed.Init(&decoded, "", unsignedMicAlgorithm, false); code != 0) {
        return FailureOf(hashed, code);
    }

    // Has to come before the first block, as it sets the size limit or moves the content to its
    // folder.
    OnHeaders(headers);
    ByteString text;
    int code = ForEachBlock(hashed, [&](std::string_view block) { return OnContent(block); });
    // The digest is complete only when the stream has been read to its end.
    code = code != 0 ? code : hashed.GetDigestBase64(text);
    mic = text.View();
    return FailureOf(hashed, code);
}

int PayloadDecoder::OnHeaders(std::string_view headers) {
    entityHeaders = headers;
    if (IsCertificateExchange(headers)) {
        // An exchange is not moved to the work folder here. Beyond the limit, WriteString fails
        // and the content keeps that error.
        content->LimitSize(kLargestExchange);
    } else if (!dropsContent) {
        content->MoveToFolder(options_.WorkFolder(), owner_.GetCodePage());
    }
    return 0;
}

int PayloadDecoder::OnContent(std::string_view block) {
    if (!dropsContent) {
        // The result is dropped on purpose: after a failed write the decoding goes on, so the MIC
        // still covers the whole text, and the error waits in the content.
        content->WriteString(block);
    }
    return 0;
}

void PayloadDecoder::OnDecodeError(int code, const char* text) {
    hiddenCause = ViewOf(text);
    owner_.RaiseEvent(kErrorEvent, code, text);
}

template <class... Arguments>
void PayloadDecoder::AskForPartner(const EventType& event, const Arguments&... arguments) {
    {
        // The flag is set only while the host handles the event, and is back to its old value
        // before the settings are loaded.
        const ScopedValue asking(certificates_.asksForSigner, true);
        owner_.RaiseEvent(event, arguments...);
    }
    TakePartnerSettings();
}

void PayloadDecoder::OnRecipientInfo(const char* issuer, const char* serialNumber,
                                     const char* subjectKeyId, const char* algorithm) {
    AskForPartner(kRecipientInfoEvent, issuer, serialNumber, subjectKeyId, algorithm);
    // Taken after the host has answered and the settings are loaded, so the time spent on that is
    // not counted from here.
    recipientKnownAt = std::chrono::steady_clock::now();
}

HostStream* PayloadDecoder::OnContentKey(const ByteString& code) {
    knownCiphertext_ = OpenedTexts::OfProcess().Find(code, notesFolder);
    // For a key seen before, the chain gets a stream to write to, and OnCiphertext later compares
    // the text's code with the noted one. A new key gives null.
    return knownCiphertext_ ? &waiting_.emplace(options_.WorkFolder(), owner_.GetCodePage())
                            : nullptr;
}

bool PayloadDecoder::OnCiphertext(const ByteString& code) {
    // If no ciphertext was noted, the optional is empty and equals no text, which also ends in the
    // refusal.
    if (knownCiphertext_ == HexText(code.View())) {
        return true;
    }
    OnDecodeError(OpenedTexts::kOtherText.code, OpenedTexts::kOtherText.text);
    return false;
}

void PayloadDecoder::OnSignerCertInfo(const char* issuer, const char* serialNumber,
                                      const char* subjectKeyId, const ByteString& certificate) {
    const auto start = std::chrono::steady_clock::now();
    AskForPartner(kSignerCertInfoEvent, issuer, serialNumber, subjectKeyId, certificate);
    const auto spent = std::chrono::duration_cast<std::chrono::microseconds>(
        std::chrono::steady_clock::now() - start);
    // Rounds up to a power of two: 700 microseconds become 1024, 1024 stay, and 0 becomes 1.
    const auto rounded =
        static_cast<std::int64_t>(std::bit_ceil(static_cast<std::uint64_t>(spent.count())));
    std::int64_t longest = longestLookUp_;
    // Raises the maximum without a lock. A failed exchange loads the current value into longest,
    // so the loop ends as soon as another thread has stored one at least as large.
    while (longest < rounded && !longestLookUp_.compare_exchange_weak(longest, rounded)) {
    }
}
