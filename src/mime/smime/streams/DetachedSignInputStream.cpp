/*
 * Gives the content as the first part of a multipart body while its source hashes it, then signs
 * the digest and adds the signature as the second part. With signatureOnly the signature is all
 * that comes out. Init must run first, since it prepares the signer and puts the opening boundary
 * into the buffer.
 */
#include "mime/smime/streams/DetachedSignInputStream.h"

#include "mime/cms/CmsLog.h"

int DetachedSignInputStream::Init(std::unique_ptr<MicHashStream> source,
                                  CertificateList& signerCerts, const SigningOptions& options,
                                  Form form) {
    // The base owns the stream from the next line on; this pointer is kept to ask for the digest.
    hashed_ = source.get();
    SetSource(source.release(), true);
    SetLogSink(options.log);
    form_ = std::move(form);
    RETURN_IF_ERROR(Relay(signer_, signer_.Prepare(signerCerts, options)));
    return form_.signatureOnly ? 0 : Buffer().AppendAll({"--", form_.boundary, "\r\n"});
}

int DetachedSignInputStream::Fill() {
    const int before = Buffer().Length();
    bool gotAny = false;
    RETURN_IF_ERROR(AppendFromSource(Buffer(), gotAny));
    if (gotAny) {
        // The content still has to be read for its digest, but is cut off the buffer again.
        return form_.signatureOnly ? Buffer().SetLength(before) : 0;
    }
    RETURN_IF_ERROR(form_.signatureOnly ? AppendSignature() : AppendSignaturePart());
    LogText(GetLogSink(), 1, {"Signing complete"});
    MarkEnd();
    return 0;
}

int DetachedSignInputStream::AppendSignaturePart() {
    // In MIME the line break before a boundary belongs to the boundary, so it is not part of what
    // was hashed.
    RETURN_IF_ERROR(Buffer().AppendAll(
        {"\r\n--", form_.boundary, "\r\n",
         "Content-Type: application/pkcs7-signature;  \tname=\"smime.p7s\"\r\n",
         "Content-Disposition: attachment; filename=\"smime.p7s\"\r\n",
         "Content-Transfer-Encoding: ", form_.binary ? "binary" : "base64", "\r\n\r\n"}));
    RETURN_IF_ERROR(AppendSignature());
    return Buffer().AppendAll({"\r\n\r\n--", form_.boundary, "--\r\n"});
}

int DetachedSignInputStream::AppendSignature() {
    ByteString der;
    // Reached only when the source has no more, so the digest covers the whole content.
    RETURN_IF_ERROR(Relay(signer_, signer_.CmsSignDetached(hashed_->GetDigest(), der)));
    return form_.binary ? Buffer().AppendString(der)
                        : Buffer().AppendBase64(der.Data(), der.Length(), true);
}
