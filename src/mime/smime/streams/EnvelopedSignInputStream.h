// Wraps its source in a SignedData.
#pragma once

#include "mime/cms/CmsSigner.h"
#include "mime/smime/streams/CmsFramingStream.h"
#include "mime/smime/streams/MicHashStream.h"

class EnvelopedSignInputStream : public CmsFramingStream {
public:
    EnvelopedSignInputStream() : CmsFramingStream("Signing complete") {}

    // Once; the failures are those of CmsSigner. The source hashes with the digest of the options.
    [[nodiscard]] int Init(std::unique_ptr<MicHashStream> source, CertificateList& signerCerts,
                           const SigningOptions& options);

private:
    int Convert(std::string_view input, bool last, std::string_view& output) override;
    int WriteTrailer(DerWriter& writer) override;

    const MicHashStream* hashed_ = nullptr;
    CmsSigner signer_;
};
