/*
 * Checks the signer infos of a SignedData against digests of the content that were computed
 * beforehand, and stops at the first good one. For each signer it checks the algorithms, looks for
 * candidate certificates, picks the content digest and then tries the attributes and the signature
 * with each candidate's key. Certificates that the owner has supplied take the place of those in
 * the message. The result record is handed from step to step, so their order matters, and all
 * signers draw on one budget of work. ReportSignerCertificates only announces the signers and
 * checks no signature.
 */
#include "mime/cms/CmsVerifier.h"

#include <algorithm>

#include "crypto/publickey/rsa/RsaKey.h"
#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"
#include "mime/cms/CmsOids.h"
#include "pki/x509/Signatures.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr const char* kCategory = "VERIFY";
constexpr std::string_view kWildcardStore = "*";

// A stranger chooses how many of the message's certificates fit each of its signers, and their
// keys; without these bounds the work would grow with the product.
constexpr std::size_t kMostCandidates = 16;
// For a whole message, as WorkOf measures it: 256 checks with RSA-2048, or 4 with RSA-16384.
constexpr std::int64_t kMostWork = 256 * 256 * 256;

constexpr Failure kEmptyCertificate{kCmsNotVerified,
                                    "Signed content contained an empty certificate."};
constexpr Failure kNotOneDigest{kCmsNotVerified,
                                "Signed message contained multiple message digests, or else none."};
constexpr Failure kNotPss{kCmsDecodingFailed, "S/MIME message was not signed with RSASSA-PSS."};
constexpr Failure kOtherDigest{kCmsCryptoFailed,
                               "Mismatch in message digest algorithm information."};
constexpr Failure kUnknownSignature{kCmsCryptoFailed,
                                    "Message digest was encrypted with unknown algorithm."};
constexpr Failure kNotOneDigestValue{kCmsNotVerified,
                                     "Could not find Message Digest in authenticatedAttributes."};
constexpr Failure kNoDigestAttribute{kCmsNotVerified,
                                     "Unable to find message digest in signature."};
constexpr Failure kNoAttributes{kCmsNotVerified, "The message signature has no signed attributes."};
constexpr Failure kNotAMessage{kCmsNotVerified,
                               "The message signature was made for another type of content."};
constexpr std::string_view kExpectedSerial = " The expected certificate's serial number is: ";

bool IsKnownSignatureAlgorithm(std::string_view oid) {
    return oid == Oid::kRsa || oid == Oid::kRsassaPss || oid == Oid::kEcPublicKey ||
           std::ranges::any_of(AllDigests(), [oid](const DigestRow& row) {
               // A digest that has no ECDSA identifier holds an empty one in its row. Without the
               // test for empty, an empty algorithm would match such a row and count as known.
               return oid == row.rsaOid || (oid == row.ecdsaOid && !oid.empty());
           });
}

// Those that fit exactly come first.
std::vector<CertificatePtr> FindSignerCertificate(const CmsSignerInfo& signer,
                                                  const std::vector<CertificatePtr>& list,
                                                  std::size_t most) {
    // Both lists count towards the limit. The order of the result matters: Notify reports its
    // first entry, and CheckSignature stops at the first key that fits.
    std::vector<CertificatePtr> exact, bySerial;
    for (auto it = list.begin(); it != list.end() && exact.size() + bySerial.size() < most; ++it) {
        const CmsPartyId::Match match = signer.Compare(**it);
        if (match != CmsPartyId::Match::None) {
            (match == CmsPartyId::Match::Exact ? exact : bySerial).push_back(*it);
        }
    }
    exact.insert(exact.end(), bySerial.begin(), bySerial.end());
    return exact;
}

// Whether a certificate of the message may have such a key. One check would take seconds with an
// exponent as long as the longest modulus, and an even modulus is slow as well.
bool IsOrdinaryKey(const KeyMaterial& key) {
    constexpr std::size_t kLongModulus = 4096 / 8;
    const std::string_view modulus = SignificantBytes(key.rsa.N.View());
    // For example, a modulus of 2048 bits has 256 bytes and may have an exponent of up to 8 bytes.
    // One of 8192 bits has 1024, which is above 512, and may have only 4; the usual 65537 needs 3.
    const std::size_t longestExponent = modulus.size() > kLongModulus ? 4 : 8;
    // Only RSA keys are measured here, other kinds pass. The test for an empty modulus has to come
    // before back(), which is undefined on an empty view.
    return key.kind != KeyMaterial::Kind::Rsa ||
           (!modulus.empty() && (modulus.back() & 1) != 0 &&
            SignificantBytes(key.rsa.E.View()).size() <= longestExponent);
}

// The time of one check grows with the square of the key's length. Curves take as long as RSA with
// twenty times as many bits, and other exponents than the usual 65537 up to four times as long.
std::int64_t WorkOf(const KeyMaterial& key) {
    if (key.kind != KeyMaterial::Kind::Rsa) {
        // A curve of 256 bits has 32 bytes and counts as 640, so one check costs 409600 and about
        // 41 of them use up kMostWork.
        const std::int64_t length = 20 * CurveKeyLength(key.ec.curveId);
        return length * length;
    }
    const std::int64_t length = std::ssize(SignificantBytes(key.rsa.N.View()));
    // RSA-2048 with the exponent 65537 costs 256 * 256 = 65536. An exponent of four bytes or more
    // makes that 262144, which leaves 64 checks for a message in place of 256.
    return length * length * (SignificantBytes(key.rsa.E.View()).size() > 3 ? 4 : 1);
}

bool IsGoodRsaSignature(const CmsSignerInfo& signer, std::string_view hash,
                        std::string_view hashName, int saltLength, const RsaKeyParts& parts) {
    RsaKey key;
    const bool isPss = signer.signatureAlgorithm.oid.Equals(Oid::kRsassaPss);
    bool verified = false;
    // Some partners name another digest inside the block than the one that they used.
    constexpr bool kChecksDigestInfo = false;
    // That Verify returns 0 is not enough: the answer about the signature is in verified, which
    // starts as false.
    return key.SetKey(parts) == 0 &&
           key.Verify(hash, hashName, signer.signature.View(), verified, isPss, saltLength,
                      kChecksDigestInfo) == 0 &&
           verified;
}

bool IsGoodSignature(const CmsSignerInfo& signer, std::string_view hash, std::string_view hashName,
                     int saltLength, const KeyMaterial& key) {
    if (key.kind == KeyMaterial::Kind::Rsa) {
        return IsGoodRsaSignature(signer, hash, hashName, saltLength, key.rsa);
    }
    const ByteString& algorithm = signer.signatureAlgorithm.oid;
    // RSASSA-PSS exists only for RSA keys, so a curve key under that name cannot be the signer's.
    if (key.kind != KeyMaterial::Kind::PrimeCurve || algorithm.Equals(Oid::kRsassaPss)) {
        return false;
    }
    // Under the name of the key in place of a signature's, some partners hash the hash again.
    return VerifySignature(hash, signer.signature.View(), "", key) == 0 ||
           (algorithm.Equals(Oid::kEcPublicKey) &&
            VerifySignature(hash, signer.signature.View(), hashName, key) == 0);
}

// Returns what follows the signer's certificate in the message, in the order found there: a list
// of signer, issuer and root gives issuer and root. The same encoding is looked for first, then
// the same serial number, because a supplied certificate need not be in the message byte for byte.
std::vector<CertificatePtr> CertificatesBehind(const X509Certificate& signer,
                                               const std::vector<CertificatePtr>& list) {
    auto own = std::ranges::find_if(
        list, [&](const CertificatePtr& entry) { return entry->encoded.Equals(signer.encoded); });
    if (own == list.end()) {
        own = std::ranges::find_if(list, [&](const CertificatePtr& entry) {
            return entry->tbs.serialHex.Equals(signer.tbs.serialHex);
        });
    }
    // Without a match the result is empty; the case is kept apart because end() + 1 would be
    // invalid.
    return {own == list.end() ? own : own + 1, list.end()};
}

}  // namespace

void CmsVerifier::Log(int level, std::initializer_list<std::string_view> text) const {
    LogText(options_.log, level, text, kCategory);
}

// Nothing here clears the list first, so a second call would add the same certificates again.
void CmsVerifier::CollectSignatureCertificates() {
    Log(1, {"SignerInfo size : ", std::to_string(signedData_.signerInfos.size())});
    for (const CertificateChainEntry& entry : signedData_.certificates) {
        // An entry holds the certificate either directly or inside the extended form. One with
        // neither is reported to the handler and left out, and the work goes on.
        if (entry.certificate != nullptr || entry.extended != nullptr) {
            signatureCertificates_.push_back(
                entry.certificate != nullptr ? entry.certificate : entry.extended->certificate);
        } else if (options_.events != nullptr) {
            options_.events->OnDecodeError(kEmptyCertificate.code, kEmptyCertificate.text);
        }
    }
}

// Looks only at the certificates in the message, not at the owner's, and passes key identifiers in
// lower case, unlike the verification.
void CmsVerifier::ReportSignerCertificates() {
    CollectSignatureCertificates();
    for (const CmsSignerInfo& signer : signedData_.signerInfos) {
        Notify(signer, FindSignerCertificate(signer, signatureCertificates_, kMostCandidates),
               true);
    }
}

// One good signer info is enough, and the ones behind it are not looked at. The output is set only
// on success; otherwise the caller's value stays as it was.
int CmsVerifier::CmsVerifySignedData(const ContentDigests& digests,
                                     std::optional<VerifiedSignature>& verified) {
    CollectSignatureCertificates();
    DumpSignedDataCertificates(options_.log, kCategory, signedData_);
    DumpSignerInfos(options_.log, kCategory, signedData_);
    if (signedData_.signerInfos.empty()) {
        return ReportFailure(kNoSigners);
    }
    // CheckAlgorithms and TakeContentDigest read the front of this list without a test and rely on
    // there being exactly one entry.
    if (signedData_.digestAlgorithms.size() != 1) {
        return ReportFailure(kNotOneDigest);
    }
    int firstFailure = 0;
    for (std::size_t index = 0; index < signedData_.signerInfos.size(); ++index) {
        // A new result for each signer, so that nothing from a failed attempt, such as its signing
        // time, gets into the next.
        VerifiedSignature result;
        const int code = CmsVerifySignerInfo(signedData_.signerInfos[index], digests, result);
        if (code == 0) {
            Log(2, {"Matched SignerInfo index: ", std::to_string(index)});
            verified = std::move(result);
            return 0;
        }
        firstFailure = firstFailure != 0 ? firstFailure : code;
    }
    // Cannot be 0: there is at least one signer info, and every pass that gets here has failed. If
    // the first signer fails with one code and the second with another, the caller gets the first.
    return firstFailure;
}

int CmsVerifier::CmsVerifySignerInfo(const CmsSignerInfo& signer, const ContentDigests& digests,
                                     VerifiedSignature& result) {
    RsassaPssParams pss;
    RETURN_IF_ERROR(CheckAlgorithms(signer, pss));
    result.isPss = signer.signatureAlgorithm.oid.Equals(Oid::kRsassaPss);

    Certificates candidates;
    RETURN_IF_ERROR(FindCandidates(signer, candidates, result.certificateWasSupplied));
    Log(1, {"Matched Issuer      : ", NormalizedName(signer.issuerText)});
    Log(1, {"Matched SerialNumber: ", HexText(signer.serialDer)});

    // Has to come before CheckSignature, which reads both the digest's row and its value from the
    // result.
    RETURN_IF_ERROR(TakeContentDigest(digests, result));
    RETURN_IF_ERROR(options_.requireSignedAttributes ? CheckContentType(signer) : 0);
    const int code = CheckSignature(signer, pss.saltLength, candidates, result);
    // A second attempt is made only if the first one failed and a digest for text was computed as
    // well. Otherwise the code of the first attempt is returned.
    if (const std::string_view text = digests.GetOfText(result.digest->id);
        code != 0 && !text.empty()) {
        Log(2, {"Computed hash with CR LF for bare LFs: ", HexText(text)});
        // CheckSignature takes the digest from the result, so replacing it here is what makes the
        // second attempt differ. On success the result keeps the digest that did fit. Both
        // attempts draw on the same budget.
        RETURN_IF_ERROR(result.contentDigest.Assign(text));
        RETURN_IF_ERROR(CheckSignature(signer, pss.saltLength, candidates, result));
    } else if (code != 0) {
        return code;
    }
    result.signerCertChain = CertificatesBehind(*result.certificate, signatureCertificates_);
    return 0;
}

int CmsVerifier::CheckAlgorithms(const CmsSignerInfo& signer, RsassaPssParams& pss) {
    const AlgorithmIdentifier& algorithm = signer.signatureAlgorithm;
    if (algorithm.oid.Equals(Oid::kRsassaPss)) {
        // Only PSS has parameters to read. For other algorithms the caller's pss keeps its initial
        // values.
        const int code = ParseRsassaPssParams(algorithm.parameters.View(), pss);
        RETURN_IF_ERROR(ReportResult(*this, code, kMessageMalformed.text));
    } else if (options_.requirePss) {
        return ReportFailure(kNotPss);
    }
    // The signer has to name the one digest that the SignedData announces. That lets
    // TakeContentDigest go by the announced one for every signer.
    if (!signer.digestAlgorithm.oid.Equals(signedData_.digestAlgorithms.front().oid)) {
        return ReportFailure(kOtherDigest);
    }
    return IsKnownSignatureAlgorithm(algorithm.oid.View()) ? 0 : ReportFailure(kUnknownSignature);
}

int CmsVerifier::FindCandidates(const CmsSignerInfo& signer, Certificates& found,
                                bool& wereSupplied) {
    const CertificateList& supplied = *options_.signerCerts;
    Log(1, {"Attempting to find a matching certificate in SignerCerts. SignerCerts count: ",
            std::to_string(supplied.Count())});
    // An empty result is no error yet, because the handler called below may still supply a
    // certificate.
    RETURN_IF_ERROR(FindSupplied(signer, found));
    wereSupplied = !supplied.IsEmpty();
    if (!wereSupplied) {
        Log(1, {"Attempting to find a matching certificate in signature (",
                NormalizedName(signer.issuerText), ")"});
        found = FindSignerCertificate(signer, signatureCertificates_, kMostCandidates);
    }
    // The owner's list is read again after this call, so a certificate that the handler adds to it
    // counts at once. If the list was empty before and has one entry now, the candidates from the
    // message are replaced by what FindSupplied finds.
    Notify(signer, found, false);
    if (found.empty()) {
        Log(1, {"Could not find certificate in signature, check SingerCerts again"});
    }
    // Once the owner has named a signer, the certificate that the message brings proves nothing.
    wereSupplied = wereSupplied || !supplied.IsEmpty();
    RETURN_IF_ERROR(wereSupplied ? FindSupplied(signer, found) : 0);
    return found.empty() ? ReportNoCertificate(signer) : 0;
}

int CmsVerifier::FindSupplied(const CmsSignerInfo& signer, Certificates& found) {
    const CertificateList& supplied = *options_.signerCerts;
    Certificates loaded;
    bool hasWildcard = false;
    for (int index = 0; index < supplied.Count(); ++index) {
        // An entry whose certificate cannot be had is passed over, and its store does not count as
        // a wildcard either.
        if (CertificatePtr certificate = supplied.CertificateAt(index)) {
            loaded.push_back(std::move(certificate));
            hasWildcard = hasWildcard || supplied.GetAt(index)->GetStore() == kWildcardStore;
        }
    }
    // The limit is the length of the list itself, so every supplied certificate that fits is
    // returned.
    found = FindSignerCertificate(signer, loaded, loaded.size());
    // With a wildcard store a missing match is final and ends FindCandidates at once. In all other
    // cases the empty result is returned as success and the caller decides.
    if (found.empty() && hasWildcard) {
        return ReportFailure(kCmsSignerNotFound,
                             {"The certificate was not found in the specified store.",
                              kExpectedSerial, HexText(signer.serialDer)});
    }
    return 0;
}

// Tells three cases apart: supplied certificates of which none fits, which is reported like a bad
// signature; a message without any certificates; and a message whose certificates belong to
// others.
int CmsVerifier::ReportNoCertificate(const CmsSignerInfo& signer) {
    if (!options_.signerCerts->IsEmpty()) {
        return ReportFailure(kBadSignature);
    }
    const std::string serial = HexText(signer.serialDer);
    if (signatureCertificates_.empty()) {
        return ReportFailure(
            kCmsNoSignerCertificate,
            {"A certificate was not provided, and was not included in the signed message.",
             kExpectedSerial, serial, "."});
    }
    return ReportFailure(
        kCmsSignerNotFound,
        {"Could not find a certificate matching the signature.", kExpectedSerial, serial});
}

void CmsVerifier::Notify(const CmsSignerInfo& signer, const Certificates& found,
                         bool lowerCaseKeyId) const {
    if (options_.events == nullptr) {
        return;
    }
    const ByteString none;
    // The handler is called even if nothing was found, and then gets an empty encoding. The
    // hexadecimal texts are temporaries that end with this statement, so a handler must copy what
    // it wants to keep.
    options_.events->OnSignerCertInfo(signer.issuerText.c_str(), HexText(signer.serialDer).c_str(),
                                      HexText(signer.subjectKeyId, lowerCaseKeyId).c_str(),
                                      found.empty() ? none : found.front()->encoded);
}

int CmsVerifier::TakeContentDigest(const ContentDigests& digests, VerifiedSignature& result) {
    const std::string_view oid = signedData_.digestAlgorithms.front().oid.View();
    result.digest = FindSignedDataDigest(oid);
    if (result.digest == nullptr) {
        return ReportFailure(kUnsupportedDigest.code, {kUnsupportedDigest.text, oid});
    }
    // The digests exist before the signer infos are looked at, so one that was not computed then
    // cannot be made up for here.
    const std::string_view digest = digests.Get(result.digest->id);
    if (digest.empty()) {
        return ReportFailure(kDigestMismatch);  // the micalg announced another one
    }
    Log(2, {"Computed hash: ", HexText(digest)});
    return result.contentDigest.Assign(digest);
}

int CmsVerifier::CheckContentType(const CmsSignerInfo& signer) {
    if (signer.signedAttributesDer.IsEmpty()) {
        return ReportFailure(kNoAttributes);
    }
    const auto type = std::ranges::find_if(
        signer.signedAttributes,
        [](const CmsAttribute& attribute) { return attribute.type.Equals(Oid::kContentType); });
    // The attribute must have exactly one value, and both it and the SignedData itself must name
    // plain data. A missing attribute fails too, and the test against end() has to come first.
    const bool isMessage = type != signer.signedAttributes.end() && type->values.Count() == 1 &&
                           type->values.ViewAt(0) == Oid::kData &&
                           signedData_.contentType.Equals(Oid::kData);
    return isMessage ? 0 : ReportFailure(kNotAMessage);
}

// The signature covers the attributes and not the content, so the message digest among them is the
// only tie between the two. That is why it must be there and must match. If it occurs more than
// once, each one has to match.
int CmsVerifier::CheckAttributes(const CmsSignerInfo& signer, VerifiedSignature& result) {
    bool hasDigest = false;
    for (const CmsAttribute& attribute : signer.signedAttributes) {
        const std::string_view first = attribute.values.ViewAt(0);
        if (attribute.type.Equals(Oid::kMessageDigest)) {
            if (attribute.values.Count() != 1) {
                return ReportFailure(kNotOneDigestValue);
            }
            if (!result.contentDigest.Equals(first)) {
                return ReportFailure(kDigestMismatch);
            }
            hasDigest = true;
        } else if (attribute.type.Equals(Oid::kSigningTime)) {
            // Stored before the signature has been checked, so it means something only once
            // CheckSignature has returned 0. With several such attributes the last one counts.
            RETURN_IF_ERROR(result.signingTime.Assign(first));
        } else if (attribute.type.Equals(Oid::kSmimeCapabilities) &&
                   DigestAlgorithmNames(first, result.smimeCapabilities) != 0) {
            result.smimeCapabilities.Clear();  // a hint, and no reason to refuse the message
        }
    }
    return hasDigest ? 0 : ReportFailure(kNoDigestAttribute);
}

int CmsVerifier::CheckSignature(const CmsSignerInfo& signer, int saltLength,
                                const Certificates& candidates, VerifiedSignature& result) {
    // Without attributes there is nothing to compare here: the content digest is then itself the
    // signed hash, and another content fails with the signature.
    RETURN_IF_ERROR(signer.signedAttributesDer.IsEmpty() ? 0 : CheckAttributes(signer, result));
    ByteString hash;
    RETURN_IF_ERROR(signer.GetSignedHash(result.contentDigest.View(), hash));
    // Old and renewed certificates may share their number, so those of the owner are all tried.
    const bool triesSupplied = work_ < kMostWork;
    for (const CertificatePtr& candidate : candidates) {
        const KeyMaterial& key = candidate->tbs.publicKey.key;
        // For supplied certificates the budget is looked at once, before the loop, so either all
        // of them are tried or none. Those from the message are tested one by one and must have an
        // ordinary key as well.
        const bool isTried =
            result.certificateWasSupplied ? triesSupplied : work_ < kMostWork && IsOrdinaryKey(key);
        // Charged before the check and whatever its outcome; keys that are passed over cost
        // nothing. Nothing here sets the sum back, so later signers get what is left. After 256
        // checks with RSA-2048 and 65537 it has reached kMostWork, and the next key from the
        // message is not tried.
        work_ += isTried ? WorkOf(key) : 0;
        if (isTried && IsGoodSignature(signer, hash.View(), result.digest->name, saltLength, key)) {
            result.certificate = candidate;
            return 0;
        }
    }
    // Also the answer when the budget is used up or there was no key to try, so this code does not
    // prove that a signature was computed and found wrong.
    return ReportFailure(kBadSignature);
}
