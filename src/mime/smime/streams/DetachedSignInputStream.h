// Makes its source the first part of a multipart/signed body (RFC 8551, section 3.5.3).
#pragma once

#include "mime/cms/CmsSigner.h"
#include "mime/smime/streams/FilterInputStream.h"
#include "mime/smime/streams/MicHashStream.h"

class DetachedSignInputStream : public FilterInputStream {
public:
    struct Form {
        std::string boundary;
        bool binary = false;         // else the signature is base64
        bool signatureOnly = false;  // neither content nor multipart
    };

    // Once; the failures are those of CmsSigner. The source hashes with the digest of the options.
    [[nodiscard]] int Init(std::unique_ptr<MicHashStream> source, CertificateList& signerCerts,
                           const SigningOptions& options, Form form);

private:
    bool PassesThrough() const override { return !form_.signatureOnly; }
    int Fill() override;
    int AppendSignaturePart();
    int AppendSignature();

    const MicHashStream* hashed_ = nullptr;
    CmsSigner signer_;
    Form form_;
};
