#include "pki/stores/CertificateChain.h"

#include "pki/keyfiles/Pem.h"
#include "pki/x509/PeerCertificate.h"
#include "platform/clock.h"

int CollectChain(const PlatformCertificate& leaf, const ChainOptions& options,
                 CertificateChain& chain) {
    std::vector<std::string_view> candidates;
    for (const CertificatePtr& other : leaf.others) {
        candidates.push_back(other->encoded.View());
    }
    std::deque<PemBlock> blocks;
    if (ByteString errorText; ParsePemBlocks(options.furtherPem, blocks, errorText) == 0) {
        for (const PemBlock& block : blocks) {
            candidates.push_back(block.body.View());
        }
    }
    platform::Chain built = platform::BuildChain({.leaf = leaf.certificate->encoded.View(),
                                                  .candidates = candidates,
                                                  .needsAnchor = false,
                                                  .timeMillis = platform::NowMillis()});
    chain = {std::move(built.certificates), built.trustErrors};
    if ((options.securityFlags & SecurityFlag::kIgnoreTime) != 0) {
        chain.status &= ~platform::kTrustBadTime;
    }
    if ((options.securityFlags & SecurityFlag::kIgnoreUntrustedRoot) != 0) {
        chain.status &= ~platform::kTrustUntrustedRoot;
    }
    return chain.certificates.empty() ? kChainNotBuilt.code : 0;
}
