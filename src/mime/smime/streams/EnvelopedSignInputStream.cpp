/*
 * Frames a source as a SignedData without holding the content in memory. Init writes the fields
 * that precede the content, Convert hands each block on unchanged, and WriteTrailer signs the
 * digest that the source has gathered meanwhile.
 */
#include "mime/smime/streams/EnvelopedSignInputStream.h"

int EnvelopedSignInputStream::Init(std::unique_ptr<MicHashStream> source,
                                   CertificateList& signerCerts, const SigningOptions& options) {
    // Borrowed: the base owns the stream from the next line on, and WriteTrailer still needs the
    // typed pointer.
    hashed_ = source.get();
    SetSource(source.release(), true);
    SetLogSink(options.log);
    RETURN_IF_ERROR(Relay(signer_, signer_.Prepare(signerCerts, options)));
    RETURN_IF_ERROR(Relay(signer_, signer_.TrySigning()));
    DerWriter header;
    OpenContentInfo(Oid::kSignedData, header);
    signer_.SignedData().EncodeLeadingFields(header);
    OpenEncapsulatedContent(options.contentType, header);
    return StartFraming("", header);
}

int EnvelopedSignInputStream::Convert(std::string_view input, bool /*last*/,
                                      std::string_view& output) {
    output = input;
    return 0;
}

int EnvelopedSignInputStream::WriteTrailer(DerWriter& writer) {
    // The digest is empty until a read has met the end of the source, so signing has to wait for
    // the trailer.
    RETURN_IF_ERROR(Relay(signer_, signer_.BuildSignedData(hashed_->GetDigest())));
    // The trailing fields belong to the SignedData, so the octet string, its explicit tag and the
    // encapsulated content info must be closed ahead of them.
    CloseIndefinite(3, writer);
    signer_.SignedData().EncodeTrailingFields(writer);
    CloseIndefinite(3, writer);
    return 0;
}
