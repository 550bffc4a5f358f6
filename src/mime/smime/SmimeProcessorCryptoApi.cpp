// "UseCryptoAPI": the headers and the error texts that partners and hosts know from that setting.
#include <algorithm>

#include "mime/MimeMessage.h"
#include "mime/cms/CmsErrors.h"
#include "mime/smime/SmimeProcessor.h"
#include "runtime/text/HeaderEnd.h"

namespace {

// Runs an operation in the "UseCryptoAPI" manner, one protection layer at a time, on the set-up,
// protect and decode methods of the processor. The header lines of the entity, from the input or a
// default, are closed with an empty line and passed down to CapiProtect. Signing and encrypting
// goes through it twice, with the signed entity as the content of the second layer. SetCapiOutput
// then stores the result, while a decoding leaves that to Decode. ReportCryptoApiError comes last,
// since it reads the text of the latest error.
constexpr std::string_view kDefaultSignedHeaders =
    "Content-Transfer-Encoding: 7bit\r\nContent-type: text/plain; charset=\"iso-8859-1\"";
constexpr std::string_view kDefaultEncryptedHeaders = "Content-type: text/plain";
// Ends the last header line and adds the empty one. It fits behind InputHeaderLines, whose text
// has no line ends at its end.
constexpr std::string_view kEmptyLine = "\r\n\r\n";

constexpr Failure kNoStore{kStoreNotOpened, "The certificate store could not be opened."};
constexpr Failure kSignerNotFound{198, "The signer certificate could not be found."};

// A failure with that code, whose text starts so, becomes the other.
constexpr struct {
    // The first matching row wins, so a row with a longer text must stand before the row with the
    // same code and an empty text, which matches any text. "Unrecognized hash..." thus becomes the
    // signing error, while other texts with kCmsUnknownAlgorithm reach the later row.
    Failure from, to;
} kFailures[] = {
    {kNoSigners, {195, "The message doesn't have any signers."}},
    {{kCmsSignerNotFound, ""}, kSignerNotFound},
    {{kCmsNoSignerCertificate, ""}, kSignerNotFound},
    {kUnsupportedDigest, kUnsupportedSigning},
    {{kCmsUnknownAlgorithm, "Unrecognized hash"}, kUnsupportedSigning},
    {kUnsupportedSigning, kUnsupportedSigning},
    {{kCmsUnknownAlgorithm, ""}, kUnknownCryptoAlgorithm},
    {kNotEnvelopedData, kUnexpectedMessageType},
    {kNotPkcs7Signature, kMessageMalformed},
    {{kDerMalformed, ""}, kMessageMalformed},
    {{kDerMissing, ""}, kMessageMalformed},
    {{kCmsBadPem, ""}, kMessageMalformed},
};

// Fills part 1, so the part count must be set before. The signature must already be in the form
// that `base64` names.
int AddSignaturePart(MimeMessage& message, bool base64, std::string_view signature) {
    RETURN_IF_ERROR(message.SetPartContentType(1, "application/pkcs7-signature"));
    RETURN_IF_ERROR(message.SetPartContentTypeAttr(1, "name=\"smime.p7s\""));
    RETURN_IF_ERROR(message.SetPartContentDisposition(1, "attachment; filename=\"smime.p7s\""));
    RETURN_IF_ERROR(
        message.SetPartEncoding(1, base64 ? TransferEncoding::Base64 : TransferEncoding::Binary));
    MimePart& part = *message.PartAt(1);
    part.encoding = TransferEncoding::Binary;  // it is encoded already, in shorter lines
    return part.data.Assign(signature);
}

}  // namespace

int SmimeProcessor::RunWithCryptoApi(SmimeOperation operation) {
    const std::string_view lines = InputHeaderLines();
    ByteString headers;
    if (operation == SmimeOperation::Encrypt) {
        RETURN_IF_ERROR(headers.Assign(lines.empty() ? kDefaultEncryptedHeaders : lines));
        RETURN_IF_ERROR(headers.Append(kEmptyLine));
        // The caller finds the headers here afterwards, the default ones too, even if
        // includeInternalHeaders keeps them out of the encrypted content.
        RETURN_IF_ERROR(inputHeaders.AssignString(headers));
        return ReportCryptoApiError(
            CapiEncrypt(includeInternalHeaders ? headers.View() : "", GetInputBuffer()));
    }
    if (operation == SmimeOperation::Sign || operation == SmimeOperation::SignAndEncrypt) {
        RETURN_IF_ERROR(headers.Assign(lines.empty() ? kDefaultSignedHeaders : lines));
        RETURN_IF_ERROR(headers.Append(kEmptyLine));
        return ReportCryptoApiError(operation == SmimeOperation::Sign
                                        ? CapiSign(headers.View())
                                        : CapiSignAndEncrypt(headers.View()));
    }
    // Whatever neither encrypts nor signs is a decoding.
    return ReportCryptoApiError(CapiDecode(operation));
}

int SmimeProcessor::CapiSign(std::string_view entityHeaders) {
    if (detachedSignature) {
        // A part without headers still has their empty line.
        return CapiSignDetached(includeInternalHeaders ? entityHeaders : "\r\n");
    }
    ByteString headers, body;
    RETURN_IF_ERROR(CapiSignEnveloping(entityHeaders, headers, body));
    return SetCapiOutput(headers.View(), body.View());
}

int SmimeProcessor::CapiSignDetached(std::string_view entityHeaders) {
    ByteString signedPart, signature;
    // The signature covers the headers, their empty line and the content as one run of bytes. They
    // go in as content with no separate headers, so KeepMics digests the same bytes.
    RETURN_IF_ERROR(signedPart.AppendAll({entityHeaders, GetInputBuffer().View()}));
    RETURN_IF_ERROR(CapiProtect({.sign = true}, true, "", signedPart, signature));

    MimeMessage message;
    // Taken from signingHash, as the signature itself is, so that the two agree.
    const std::string_view micalg = MicNameFromOid(signingHash.View());
    RETURN_IF_ERROR(message.contentType.AppendAll(
        {"multipart/signed; protocol=\"application/pkcs7-signature\"; micalg=", micalg}));
    RETURN_IF_ERROR(message.SetPartCount(2));
    MimePart& content = *message.PartAt(0);
    // Cuts the CRLF of the empty line: "A: b\r\n\r\n" leaves "A: b\r\n", and a lone "\r\n" leaves
    // nothing. The written part has to read as signedPart again, or the signature won't match.
    RETURN_IF_ERROR(content.headers.Assign(entityHeaders.substr(0, entityHeaders.size() - 2)));
    RETURN_IF_ERROR(content.data.AssignString(GetInputBuffer()));
    RETURN_IF_ERROR(AddSignaturePart(message, applyB64Encoding, signature.View()));
    RETURN_IF_ERROR(ReportResultOf(*this, message, message.Encode(MimeMode::BuildMemory)));
    return SetCapiOutput(message.messageHeaders.View(), message.GetMessage());
}

int SmimeProcessor::CapiSignEnveloping(std::string_view entityHeaders, ByteString& headers,
                                       ByteString& body) {
    RETURN_IF_ERROR(CapiProtect({.sign = true}, false, entityHeaders, GetInputBuffer(), body));
    return AppendPkcs7Headers("signed-data", applyB64Encoding, headers);
}

int SmimeProcessor::CapiSignAndEncrypt(std::string_view entityHeaders) {
    ByteString headers, body;
    RETURN_IF_ERROR(CapiSignEnveloping(entityHeaders, headers, body));
    // Puts the empty line between the headers and the body of the signed layer, which are
    // encrypted together as one entity.
    RETURN_IF_ERROR(headers.Append("\r\n"));
    return CapiEncrypt(headers.View(), body);
}

int SmimeProcessor::CapiEncrypt(std::string_view entityHeaders, const ByteString& content) {
    ByteString headers, body;
    RETURN_IF_ERROR(CapiProtect({.encrypt = true}, false, entityHeaders, content, body));
    RETURN_IF_ERROR(AppendPkcs7Headers("enveloped-data", applyB64Encoding, headers));
    RETURN_IF_ERROR(headers.Append("\r\n"));
    return SetCapiOutput(headers.View(), body.View());
}

// One layer, in lines of 64 characters where armour is on.
int SmimeProcessor::CapiProtect(const ProtectionLayers& layers, bool signatureOnly,
                                std::string_view headers, const ByteString& content,
                                ByteString& body) {
    MessageProtection protection;
    RETURN_IF_ERROR(layers.sign ? SetUpSigning(protection) : SetUpEncryption(protection));
    // Must follow SetUpSigning, which sets detachedSignature from the setting of the processor and
    // binarySignature from applyB64Encoding. Here the caller decides on the first, and the second
    // is fixed, because the armour is put on below.
    protection.detachedSignature = protection.signatureOnly = signatureOnly;
    protection.binarySignature = true;
    ByteString binary;
    RETURN_IF_ERROR(ProtectBytes(protection, layers, headers, content, binary));
    // Runs for each layer. When signing and encrypting, the last digests are therefore taken over
    // the signed entity, not over the plain input.
    RETURN_IF_ERROR(KeepMics(headers, content.View()));
    // The armour is appended, so `body` has to come in empty.
    return applyB64Encoding ? body.AppendBase64(binary.Data(), binary.Length(), true)
                            : body.AssignString(binary);
}

// The headers are stored in outputHeaders in either case and repeated in the output only with
// includeHeaders. MissingHeaderEnd evens out callers that pass the empty line and callers that
// don't. Neither view may point into the output buffer, which is cleared before they are copied.
int SmimeProcessor::SetCapiOutput(std::string_view headers, std::string_view body) {
    RETURN_IF_ERROR(outputHeaders.Assign(headers));
    ByteString& output = GetOutputBuffer();
    output.Clear();
    RETURN_IF_ERROR(includeHeaders ? output.AppendAll({headers, MissingHeaderEnd(headers)}) : 0);
    return output.Append(body);
}

int SmimeProcessor::CapiDecode(SmimeOperation operation) {
    // Only a plain verification does without a selected certificate; even GetSignerInfo needs one
    // here.
    if (operation != SmimeOperation::VerifySignature && !certificate.HasSelection()) {
        return ReportFailure(kNoStore);
    }
    RETURN_IF_ERROR(Decode(operation));
    ByteString headers;
    // The digests need the empty line between headers and content. It takes the line end that the
    // headers use: "A: b\r\n" gets "\r\n", "A: b\n" gets "\n".
    if (!outputHeaders.IsEmpty()) {
        RETURN_IF_ERROR(headers.AppendAll(
            {outputHeaders.View(), outputHeaders.EndsWith("\r\n") ? "\r\n" : "\n"}));
    }
    return KeepMics(headers.View(), GetOutputBuffer().View());
}

int SmimeProcessor::KeepMics(std::string_view headers, std::string_view content) {
    // Spares the copy of the whole entity. A digest that isn't wanted keeps its old value.
    if (!wantsMd5Mic && !wantsSha1Mic) {
        return 0;
    }
    ByteString entity;
    RETURN_IF_ERROR(entity.AppendAll({headers, content}));
    RETURN_IF_ERROR(wantsMd5Mic ? Md5Digest(md5Mic, entity.Data(), entity.Length()) : 0);
    return wantsSha1Mic ? Sha1Digest(sha1Mic, entity.Data(), entity.Length()) : 0;
}

int SmimeProcessor::ReportCryptoApiError(int code) {
    const std::string_view text = LastErrorText();
    const auto* row = std::ranges::find_if(kFailures, [&](const auto& candidate) {
        return candidate.from.code == code && text.starts_with(candidate.from.text);
    });
    // Without a matching row, the code and its text stay as they were.
    return row == std::end(kFailures) ? code : ReportFailure(row->to);
}
