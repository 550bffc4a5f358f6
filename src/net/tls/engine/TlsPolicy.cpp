/*
 * Turns the text settings into lists of ids once, when the policy is made, and answers a
 * handshake's questions from them. Unknown names drop out at that point, so the later checks meet
 * only ids that the tables know. Signature schemes are matched in two ways, as whole ids and as
 * pairs of hash and signature codes, and ChooseSignatureScheme accepts a match from either list.
 */
#include "net/tls/engine/TlsPolicy.h"

#include "net/tls/TlsGroups.h"
#include "net/tls/TlsSettingLists.h"

namespace {

// Keeps the order of the list, which can express a preference. Unknown names and repeated ids are
// skipped, so "a,b,a" gives at most two ids.
template <class Row>
std::vector<std::uint16_t> IdsOf(std::string_view list, const Row* (*find)(std::string_view)) {
    std::vector<std::uint16_t> ids;
    for (const std::string_view name : ListItems(list, ',')) {
        if (const Row* row = find(name); row != nullptr && !Holds(ids, row->id)) {
            ids.push_back(row->id);
        }
    }
    return ids;
}

}  // namespace

bool CoversScheme(std::span<const std::uint16_t> ids, const SignatureScheme& scheme) {
    // The ids of RSA-PSS and EdDSA are not made of a hash and a signature code, so only the whole
    // id can match them.
    const bool isPair = scheme.kind != SignatureKind::RsaPss && scheme.kind != SignatureKind::EdDsa;
    return std::any_of(ids.begin(), ids.end(), [&](std::uint16_t id) {
        const auto coversByte = [&](int shift) {
            // For 0x0403, shift 8 gives the hash code 4 and shift 0 the signature code 3. Each
            // half has to match or be left open.
            const int code = id >> shift & 0xFF;
            return code == kAnyPairCode || code == (scheme.id >> shift & 0xFF);
        };
        return id == scheme.id || (isPair && coversByte(8) && coversByte(0));
    });
}

TlsPolicy::TlsPolicy(const TlsSettings& settings, std::string_view host,
                     TlsEngineOptions engineOptions)
    : options(engineOptions),
      protocolMask(settings.enabledProtocols),
      authenticatesClients(settings.authenticateClients),
      allowsRenegotiation(settings.enableRenegotiation),
      serverName(host),
      cipherSuites(settings.enabledCipherSuites.empty() ? "*" : settings.enabledCipherSuites),
      protocols(settings.alpnProtocols),
      tls13SchemeNames(settings.tls13Signatures),
      tls12Groups(IdsOf(settings.tls12Groups, FindGroupByName)),
      tls13Groups(IdsOf(settings.tls13Groups, FindGroupByName)),
      keyShareGroups(IdsOf(settings.tls13KeyShares, FindGroupByName)),
      tls12Pairs(EncodeTls12SignatureAlgorithms(settings.tls12Signatures)),
      tls13Schemes(IdsOf(settings.tls13Signatures, SignatureSchemeFromName)) {
    // FindGroup cannot return null here, because the ids come from groups that were found by name.
    std::erase_if(tls12Groups, [](std::uint16_t id) { return !FindGroup(id)->IsEcGroup(); });
}

bool TlsPolicy::IsVersionEnabled(TlsVersion version) const {
    return HasVersionBits(protocolMask, version) ||
           (version == kTls12 && HasVersionBits(protocolMask, kTls13));
}

TlsVersion TlsPolicy::MaxEnabledVersion() const {
    // A hello names TLS 1.3 in an extension, so the search starts at TLS 1.2. With only the bits
    // of TLS 1.3 set, the answer is therefore kTls12.
    for (TlsVersion version = kTls12; version >= kSsl30; version--) {
        if (IsVersionEnabled(version)) {
            return version;
        }
    }
    return 0;
}

bool TlsPolicy::AllowsSuite(const TlsCipherSuite& suite) const {
    // Neither "*" nor its own name admits an export suite unless the option does.
    return (options.allowsWeakParameters || !suite.IsExport()) &&
           (cipherSuites.find('*') != std::string::npos || suite.IsNamedIn(cipherSuites));
}

bool TlsPolicy::Names(const SignatureScheme& scheme) const {
    return CoversScheme(tls13Schemes, scheme) || CoversScheme(tls12Pairs, scheme);
}

const SignatureScheme* TlsPolicy::ChooseSignatureScheme(
    const CertificateKey& key, TlsVersion version,
    std::span<const std::uint16_t> peerSchemes) const {
    // Before TLS 1.2 the hash is fixed by the protocol, so there is no scheme to choose.
    if (version < kTls12) {
        return nullptr;
    }
    const SignatureScheme* weak = nullptr;
    for (const std::uint16_t id : peerSchemes) {
        const SignatureScheme* const scheme = FindSignatureScheme(id);
        if (scheme == nullptr || !key.FitsScheme(*scheme, version) || !Names(*scheme)) {
            continue;
        }
        if (scheme->hash != TlsHash::Sha1 && scheme->hash != TlsHash::Md5) {
            return scheme;
        }
        // SHA-1 displaces MD5, but never the reverse. If the peer lists MD5, SHA-1 and SHA-256,
        // and all of them fit, SHA-256 is returned; without it, SHA-1.
        if (weak == nullptr || scheme->hash == TlsHash::Sha1) {
            weak = scheme;
        }
    }
    return weak;
}
