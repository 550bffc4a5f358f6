/*
 * Encrypts its source into an enveloped message by way of the framing base. Init makes the
 * recipients' entries and the cipher, and writes everything that stands before the content;
 * Convert then encrypts block by block.
 */
#include "mime/smime/streams/EncryptInputStream.h"

#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsOids.h"

int EncryptInputStream::Init(std::unique_ptr<InputStream> source, std::string_view prefix,
                             CertificateList& recipientCerts, const EncryptionOptions& options) {
    SetSource(source.release(), true);
    SetLogSink(options.log);
    CmsEncryptor encryptor(options);
    CmsEnvelopedData envelope;
    // The encryptor is needed only here: cipher_ is kept for Convert, and the envelope goes into
    // the header.
    RETURN_IF_ERROR(Relay(encryptor, encryptor.Start(recipientCerts, envelope, cipher_)));

    DerWriter header;
    OpenContentInfo(Oid::kEnvelopedData, header);
    header.DerAppendInteger(envelope.version);
    header.DerOpenConstructed(DerTag::kSet);
    for (const KeyTransRecipientInfo& recipient : envelope.recipientInfos) {
        recipient.Encode(header);
    }
    header.DerCloseConstructed();
    OpenIndefinite(DerTag::kSequence, header);
    header.DerAppendOid(envelope.contentType.View());
    const AlgorithmIdentifier& algorithm = envelope.contentEncryptionAlgorithm;
    algorithm.Encode(header, !algorithm.parameters.IsEmpty());
    OpenIndefinite(DerTag::ContextConstructed(0), header);
    return StartFraming(prefix, header);
}

int EncryptInputStream::Convert(std::string_view input, bool last, std::string_view& output) {
    // The last output can go, as the base has already copied it into its pieces.
    RETURN_IF_ERROR(encrypted_.SetLength(0));
    if (last) {
        // The last input is empty, so only Finish is left to call.
        RETURN_IF_ERROR(
            ReportResult(*this, cipher_.Finish(encrypted_), "Could not decode message."));
    } else if (const int code = cipher_.Update(input, encrypted_); code != 0) {
        return ReportFailure(kCmsCryptoFailed, {"Unknown crypto error: ", std::to_string(code)});
    }
    output = encrypted_.View();
    return 0;
}

int EncryptInputStream::WriteTrailer(DerWriter& writer) {
    // Three from OpenContentInfo, then the SEQUENCE and the [0] that Init opens. The SET of
    // recipients is closed there and does not count.
    CloseIndefinite(5, writer);
    return 0;
}
