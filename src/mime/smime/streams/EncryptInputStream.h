// Wraps its source in an EnvelopedData.
#pragma once

#include "mime/cms/CmsEncryptor.h"
#include "mime/smime/streams/CmsFramingStream.h"

class EncryptInputStream : public CmsFramingStream {
public:
    EncryptInputStream() : CmsFramingStream("Encryption complete") {}

    // Once; the failures are those of CmsEncryptor. The prefix is encrypted ahead of the source.
    [[nodiscard]] int Init(std::unique_ptr<InputStream> source, std::string_view prefix,
                           CertificateList& recipientCerts, const EncryptionOptions& options);

private:
    int Convert(std::string_view input, bool last, std::string_view& output) override;
    int WriteTrailer(DerWriter& writer) override;

    ContentCipher cipher_;
    ByteString encrypted_;
};
