// Makes the SignedData of one message. Prepare checks the signers and keeps their certificates and
// keys, so that a message fails before its first byte, and the list may change afterwards.
#pragma once

#include "mime/cms/CertificateList.h"
#include "mime/cms/CmsOids.h"
#include "mime/cms/CmsSignedData.h"
#include "runtime/LogSink.h"

struct SigningOptions : SignerOptions {
    bool includeCertificates = true;
    bool includeChain = false;
    std::string contentType{Oid::kData};
    LogSink* log = nullptr;
};

class CmsSigner : public ObjectBase {
public:
    // 199 without a signer, 194 for a digest or key that cannot sign, 198 for a missing key
    // identifier, 281 for an entry without certificate, 1111 for one without private key.
    [[nodiscard]] int Prepare(CertificateList& signerCerts, const SigningOptions& options);
    // Signs something and forgets it: that finds a key which is too short for its digest.
    [[nodiscard]] int TrySigning();

    // Without signer infos until BuildSignedData has run.
    const CmsSignedData& SignedData() const { return signedData_; }
    [[nodiscard]] int BuildSignedData(std::string_view digest);
    // The whole ContentInfo, in DER.
    [[nodiscard]] int CmsSignDetached(std::string_view digest, ByteString& der);

private:
    struct Signer {
        CertificatePtr certificate;
        KeyPtr key;
    };

    int AddSigner(CertificateList& signerCerts, int index);
    int AddSignerCertificates(CertificateSpec& entry, const CertificatePtr& certificate);
    int Sign(const Signer& signer, std::string_view digest, CmsSignerInfo& info);

    SigningOptions options_;
    std::vector<Signer> signers_;
    CmsSignedData signedData_;
};
