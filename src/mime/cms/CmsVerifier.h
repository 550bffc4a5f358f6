// Checks the signatures of one SignedData against the digests of its content. One good signer is
// enough. Dates, usage and chain of its certificate are not looked at.
#pragma once

#include <optional>

#include "mime/cms/CertificateList.h"
#include "mime/cms/CmsSignedData.h"
#include "mime/cms/ContentDigests.h"
#include "mime/cms/SmimeDecodeEvents.h"
#include "runtime/LogSink.h"

struct VerifyOptions {
    // Borrowed; a handler of the notice may add to it. While it is empty, the message's own
    // certificates verify.
    const CertificateList* signerCerts = nullptr;
    bool requirePss = false;
    // Without them a signature that the key has made elsewhere, as in a TLS handshake, would also
    // sign the bytes that were signed there.
    bool requireSignedAttributes = false;
    SmimeDecodeEvents* events = nullptr;
    LogSink* log = nullptr;
};

struct VerifiedSignature {
    CertificatePtr certificate;
    bool certificateWasSupplied = false;
    std::vector<CertificatePtr> signerCertChain;
    bool isPss = false;
    const DigestRow* digest = nullptr;
    ByteString contentDigest;
    ByteString signingTime;
    ByteString smimeCapabilities;
};

class CmsVerifier : public ObjectBase {
public:
    // The record is borrowed.
    CmsVerifier(const CmsSignedData& signedData, const VerifyOptions& options)
        : signedData_(signedData), options_(options) {}

    // `verified` is set only with the result 0, and only from the signer that verified.
    [[nodiscard]] int CmsVerifySignedData(const ContentDigests& digests,
                                          std::optional<VerifiedSignature>& verified);
    // Gives the notice for every signer, and checks nothing.
    void ReportSignerCertificates();

private:
    using Certificates = std::vector<CertificatePtr>;

    void CollectSignatureCertificates();
    int CmsVerifySignerInfo(const CmsSignerInfo& signer, const ContentDigests& digests,
                            VerifiedSignature& result);
    int CheckAlgorithms(const CmsSignerInfo& signer, RsassaPssParams& pss);
    int FindCandidates(const CmsSignerInfo& signer, Certificates& found, bool& wereSupplied);
    int FindSupplied(const CmsSignerInfo& signer, Certificates& found);
    int ReportNoCertificate(const CmsSignerInfo& signer);
    void Notify(const CmsSignerInfo& signer, const Certificates& found, bool lowerCaseKeyId) const;
    int TakeContentDigest(const ContentDigests& digests, VerifiedSignature& result);
    int CheckAttributes(const CmsSignerInfo& signer, VerifiedSignature& result);
    int CheckContentType(const CmsSignerInfo& signer);
    int CheckSignature(const CmsSignerInfo& signer, int saltLength, const Certificates& candidates,
                       VerifiedSignature& result);
    void Log(int level, std::initializer_list<std::string_view> text) const;

    const CmsSignedData& signedData_;
    VerifyOptions options_;
    Certificates signatureCertificates_;  // those of the message
    std::int64_t work_ = 0;               // of all checks so far
};
