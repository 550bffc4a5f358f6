/*
 * Turns a list of signer certificates and the digest of a content into a SignedData with one
 * signer info for each certificate. Prepare has to succeed first: it checks the keys and fills the
 * signers and the record that the later calls share. TrySigning signs a dummy digest and drops the
 * result, while BuildSignedData signs the real one and leaves the signer infos in the shared
 * record. CmsSignDetached runs BuildSignedData itself and wraps the record in a ContentInfo.
 */
#include "mime/cms/CmsSigner.h"

#include "crypto/publickey/rsa/RsaKey.h"
#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"

namespace {

constexpr const char* kCategory = "SIGN";
constexpr Failure kUnrecognizedHash{kCmsUnknownAlgorithm, "Unrecognized hash algorithm"};
constexpr Failure kNoPrivateKey{RsaKey::kNoPrivateKey, "Certificate must have a private key."};

}  // namespace

int CmsSigner::Prepare(CertificateList& signerCerts, const SigningOptions& options) {
    options_ = options;
    signers_.clear();
    signedData_ = {};
    const std::string_view digestOid = HashIdToDigestOid(options.digest);
    if (digestOid.empty()) {
        return ReportFailure(kUnrecognizedHash);
    }
    if (signerCerts.IsEmpty()) {
        return ReportFailure(kNoSigningCertificate);
    }
    signedData_.version = 1;  // also with key identifiers, as partners have always got it
    RETURN_IF_ERROR(signedData_.contentType.Assign(options.contentType));
    RETURN_IF_ERROR(signedData_.digestAlgorithms.emplace_back().oid.Assign(digestOid));
    LogText(options.log, 1, {"Using signature hash algorithm: ", DescribeAlgorithm(digestOid)},
            kCategory);
    for (int index = 0; index < signerCerts.Count(); ++index) {
        RETURN_IF_ERROR(AddSigner(signerCerts, index));
    }
    return 0;
}

int CmsSigner::AddSigner(CertificateList& signerCerts, int index) {
    Signer signer{nullptr, signerCerts.KeyAt(index)};
    const int code = signerCerts.GetOwnCertificate(index, signer.certificate);
    RETURN_IF_ERROR(ReportResultOf(*this, signerCerts, code));
    if (CheckSigningKey(signer.certificate->tbs.publicKey.key, options_.digest) != 0) {
        return ReportFailure(kUnsupportedSigning);
    }
    if (signer.key == nullptr || !signer.key->HasPrivateKey()) {
        return ReportFailure(kNoPrivateKey);
    }
    // A trial on a temporary: Create takes the identifier again for each signature, but a
    // certificate that lacks a key identifier is refused already here.
    if (CmsPartyId().TakeFrom(*signer.certificate, options_.byKeyIdentifier) != 0) {
        return ReportFailure(kNoKeyIdentifier);
    }
    if (options_.includeCertificates) {
        RETURN_IF_ERROR(AddSignerCertificates(*signerCerts.GetAt(index), signer.certificate));
    }
    signers_.push_back(std::move(signer));
    return 0;
}

int CmsSigner::AddSignerCertificates(CertificateSpec& entry, const CertificatePtr& certificate) {
    signedData_.certificates.push_back({certificate, nullptr});
    if (!options_.includeChain) {
        return 0;
    }
    CertificateChain chain;
    RETURN_IF_ERROR(ReportResultOf(*this, entry, entry.BuildChain(chain)));
    // Starts at 1 because the signer's own certificate was added above.
    for (std::size_t index = 1; index < chain.certificates.size(); ++index) {
        RETURN_IF_ERROR(signedData_.certificates.emplace_back().Parse(chain.certificates[index]));
    }
    return 0;
}

int CmsSigner::Sign(const Signer& signer, std::string_view digest, CmsSignerInfo& info) {
    const int code =
        info.Create(digest, options_.contentType, *signer.certificate, *signer.key, options_);
    return code == 0 ? 0 : ReportFailure(code, {"Unknown crypto error: ", std::to_string(code)});
}

int CmsSigner::TrySigning() {
    // FindDigest cannot give null after a successful Prepare, as CheckSigningKey has refused
    // unknown digests. The dummy has the real length, 32 bytes for SHA-256, since that length
    // decides whether it fits the key.
    const std::string zeros(static_cast<std::size_t>(FindDigest(options_.digest)->length), '\0');
    for (const Signer& signer : signers_) {
        CmsSignerInfo info;
        RETURN_IF_ERROR(Sign(signer, zeros, info));
    }
    return 0;
}

int CmsSigner::BuildSignedData(std::string_view digest) {
    // The signatures of an earlier call go, so the same record can be signed again with another
    // digest.
    signedData_.signerInfos.clear();
    for (const Signer& signer : signers_) {
        const std::string subject = NormalizedName(signer.certificate->tbs.subject.View());
        LogText(options_.log, 1, {"Signing with certificate \"", subject, "\""}, kCategory);
        // The info is filled in place, so after an error the last entry may be incomplete and the
        // record must not be written.
        RETURN_IF_ERROR(Sign(signer, digest, signedData_.signerInfos.emplace_back()));
    }
    DumpSignedDataCertificates(options_.log, kCategory, signedData_);
    DumpSignerInfos(options_.log, kCategory, signedData_);
    return 0;
}

int CmsSigner::CmsSignDetached(std::string_view digest, ByteString& der) {
    RETURN_IF_ERROR(BuildSignedData(digest));
    DerWriter writer;
    writer.DerOpenConstructed();
    writer.DerAppendOid(Oid::kSignedData);
    writer.DerOpenConstructed(DerTag::ContextConstructed(0));
    // The nesting is SEQUENCE, identifier, [0], SignedData. The results of the single writer calls
    // are dropped here; the caller gets that of Finish.
    signedData_.Encode(writer);
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
    return writer.Finish(der);
}
