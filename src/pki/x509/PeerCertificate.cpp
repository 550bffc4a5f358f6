/*
 * Turns the certificates a peer sent into one verdict. The whole list is kept as PEM text first,
 * then the leaf is parsed, the platform builds a chain from it, waived trust errors are struck out
 * and the host name is compared. Each step fills fields of the verdict, and the status is picked
 * from them at the end, so it has to be computed last.
 */
#include "pki/x509/PeerCertificate.h"

#include "pki/keyfiles/Pem.h"
#include "pki/x509/HostName.h"
#include "platform/clock.h"

namespace {

constexpr std::string_view kPemTag = "CERTIFICATE";

struct Waiver {
    std::uint32_t flag, trustError;
};
constexpr Waiver kWaivers[] = {
    {SecurityFlag::kIgnoreTime, platform::kTrustBadTime},
    {SecurityFlag::kIgnoreBasicConstraints, platform::kTrustBasicConstraints},
    {SecurityFlag::kIgnoreUntrustedRoot, platform::kTrustUntrustedRoot},
    {SecurityFlag::kIgnoreUse, platform::kTrustWrongUse},
};

// Each flag clears just the error bit of its own row, so a chain with a bad time and a wrong use
// still fails when only kIgnoreTime is set.
std::uint32_t WithoutWaived(std::uint32_t trustErrors, std::uint32_t securityFlags) {
    for (const Waiver& waiver : kWaivers) {
        if ((securityFlags & waiver.flag) != 0) {
            trustErrors &= ~waiver.trustError;
        }
    }
    return trustErrors;
}

// Needs at least one certificate in the claim, since the candidates are what follows the first.
platform::Chain BuildPeerChain(const X509Certificate& leaf, const PeerClaim& claim) {
    using platform::CertificateUse;
    platform::ChainRequest request{
        .leaf = leaf.encoded.View(),
        .candidates = claim.certificates.subspan(1),
        .use = claim.isServer ? CertificateUse::Server : CertificateUse::Client,
        .strength = claim.strength,
        .needsAnchor = (claim.securityFlags & SecurityFlag::kIgnoreUntrustedRoot) == 0,
        .timeMillis = platform::NowMillis()};
    // The request only refers to these blocks and views, so both must live until BuildChain
    // returns.
    std::deque<PemBlock> blocks;
    std::vector<std::string_view> trusted;
    if (!claim.trustedPem.empty()) {
        // A list that can't be read trusts nobody; the system's anchors never take its place.
        if (ByteString error; ParsePemBlocks(claim.trustedPem, blocks, error) != 0) {
            blocks.clear();
        }
        for (const PemBlock& block : blocks) {
            if (HoldsCertificate(block)) {
                trusted.push_back(block.body.View());
            }
        }
        // Set even when no block held a certificate: a list that was given but is empty must not
        // count as no list.
        request.trusted = trusted;
    }
    return platform::BuildChain(request);
}

// The order decides which failure is reported: time, weak keys, other chain errors, then the name.
// An unreadable leaf counts as out of date; with kIgnoreTime it ends as untrusted, because the
// default trust error is still in place.
Failure FirstFailure(const PeerVerdict& verdict, std::uint32_t securityFlags) {
    if ((securityFlags & SecurityFlag::kIgnoreTime) == 0 &&
        (verdict.leaf == nullptr || verdict.leaf->IsOutsideValidity())) {
        return kPeerOutsideValidity;
    }
    if ((verdict.trustErrors & platform::kTrustTooWeak) != 0) {
        return kPeerTooWeak;
    }
    if (verdict.trustErrors != 0) {
        return platform::HasCryptoEnded() ? kPeerUnchecked : kPeerUntrusted;
    }
    return verdict.nameMatches ? kPeerAccepted : kPeerNameMismatch;
}

}  // namespace

int WriteChainText(std::span<const std::string_view> certificates, ByteString& text) {
    ByteString pem;
    for (const std::string_view der : certificates) {
        RETURN_IF_ERROR(WritePem(der, kPemTag, pem));
        // The separator goes before a block, so text that the caller already had is parted from
        // the first one too.
        RETURN_IF_ERROR(text.Append(text.IsEmpty() ? "" : "\r\n"));
        RETURN_IF_ERROR(text.AppendString(pem));
    }
    return 0;
}

PeerVerdict CheckPeerCertificate(const PeerClaim& claim) {
    PeerVerdict verdict;
    verdict.nameMatches = !claim.isServer || (claim.securityFlags & SecurityFlag::kIgnoreName) != 0;
    // Leaves with the default status, kPeerUntrusted.
    if (claim.certificates.empty() || WriteChainText(claim.certificates, verdict.chainText) != 0) {
        return verdict;
    }
    if (X509Certificate::ParseBytes(claim.certificates.front(), verdict.leaf) == 0) {
        platform::Chain chain = BuildPeerChain(*verdict.leaf, claim);
        verdict.chain = std::move(chain.certificates);
        verdict.trustErrors = WithoutWaived(chain.trustErrors, claim.securityFlags);
        verdict.nameMatches =
            verdict.nameMatches || MatchHostName(*verdict.leaf, claim.host, chain.nameConstraints);
    }
    verdict.status = FirstFailure(verdict, claim.securityFlags);
    return verdict;
}
