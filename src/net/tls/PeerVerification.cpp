/*
 * Turns the result of a certificate check into a final yes or no, and tests signature algorithms
 * against a list of allowed pairs. A table maps the many names of an algorithm to one hash and one
 * signature, which is the form the list is compared in. From the same list comes the set of
 * signers that may still use SHA-1 in a chain. The owner of the connection sees each verdict and
 * has the last word on it.
 */
#include "net/tls/PeerVerification.h"

#include <cstdio>

#include "net/tls/TlsSettingLists.h"
#include "pki/asn1/Oids.h"
#include "runtime/text/TextHelpers.h"

namespace {

struct AlgorithmRow {
    // Unused places are empty strings.
    std::string_view names[3];  // as OidToName gives them, in any letter case
    std::string_view signature, hash;
};

constexpr AlgorithmRow kAlgorithms[] = {
    {{"SHA1RSA", "RSA_SHA1", "RSA_SHA1RSA"}, "rsa", "sha1"},
    {{"RSA_MD5", "RSA_MD5RSA"}, "rsa", "md5"},
    {{"RSA-SHA224", "RSA_SHA224RSA"}, "rsa", "sha224"},
    {{"RSA-SHA256", "RSA_SHA256RSA"}, "rsa", "sha256"},
    {{"RSA-SHA384", "RSA_SHA384RSA"}, "rsa", "sha384"},
    {{"RSA-SHA512", "RSA_SHA512RSA"}, "rsa", "sha512"},
    {{"DATA_STRUCTURE", "DSA-SHA1"}, "dsa", "sha1"},
    {{"DSA-WITH-SHA256"}, "dsa", "sha256"},
    {{"ECDSA_SHA1"}, "ecdsa", "sha1"},
    {{"ECDSA_SHA224", "ECDSA-WITH-SHA224"}, "ecdsa", "sha224"},
    {{"ECDSA_SHA256", "ECDSA-WITH-SHA256"}, "ecdsa", "sha256"},
    {{"ECDSA_SHA384", "ECDSA-WITH-SHA384"}, "ecdsa", "sha384"},
    {{"ECDSA_SHA512", "ECDSA-WITH-SHA512"}, "ecdsa", "sha512"},
};

// `name` must not be empty, or it would match an unused place in a row; the caller returns before
// that.
const AlgorithmRow* FindAlgorithm(std::string_view name) {
    for (const AlgorithmRow& row : kAlgorithms) {
        for (const std::string_view known : row.names) {
            if (EqualsNoCase(known, name)) {
                return &row;
            }
        }
    }
    return nullptr;
}

// The format must take one unsigned number. "%4x" pads with blanks, so 0x1a2 gives " 1a2", while
// "%x" gives "1a2".
std::string Hex(const char* format, int code) {
    char digits[16];
    std::snprintf(digits, sizeof digits, format, static_cast<unsigned>(code));
    return digits;
}

}  // namespace

// An empty result means no objection; otherwise it is the text of the error.
std::string CheckSignatureAlgorithm(const X509Certificate& certificate, std::string_view allowed) {
    const std::string name(Trimmed(OidToName(certificate.signatureAlgorithm.oid.View())));
    if (allowed.empty() || name.empty()) {
        return {};
    }
    const AlgorithmRow* const row = FindAlgorithm(name);
    if (row == nullptr) {
        return "Unrecognized server certificate signature algorithm (" + name + ").";
    }
    // "ECDSA-WITH-SHA256", for example, is looked up as hash sha256 with signature ecdsa.
    if (!IsSignaturePairAllowed(allowed, row->hash, row->signature)) {
        return "Unsupported certificate signature algorithm (" + name +
               "). Supported signature algorithms: " + std::string(allowed);
    }
    return {};
}

platform::ChainStrength RequiredStrength(std::string_view allowed) {
    using platform::ChainStrength;
    static constexpr std::pair<std::string_view, std::uint32_t> kSigners[] = {
        {"rsa", ChainStrength::kRsa},
        {"dsa", ChainStrength::kDsa},
        {"ecdsa", ChainStrength::kEcdsa}};
    ChainStrength strength{.securityLevel = 1};
    for (const auto& [name, bit] : kSigners) {
        // An empty list permits SHA-1 for all three signers. A list whose only SHA-1 pair is the
        // one with RSA sets just the kRsa bit.
        if (allowed.empty() || IsSignaturePairAllowed(allowed, "sha1", name)) {
            strength.sha1Signers |= bit;
        }
    }
    return strength;
}

bool VerifyPeerCertificate(TlsCallbackAdapter& owner, const PeerVerdict& verdict, bool isServer) {
    const int code = verdict.status.code;
    std::string status = verdict.status.text;
    // A failure is logged and reported before the owner is asked, even if the owner then accepts
    // the certificate. For code 0x1a2 the status it sees begins with "[0x1a2] ".
    if (code != 0) {
        const std::string line = std::string("Error verifying ") + PeerLabel(isServer) +
                                 " certificate: " + Hex("%4x", code) + " " + status;
        owner.Log(line.c_str());
        owner.ReportError(kCertificateRefused, line.c_str());
        status = "[0x" + Hex("%x", code) + "] " + status;
    }
    const bool isReadable = verdict.leaf != nullptr;
    // Only a starting value: the owner may accept what failed or refuse what passed.
    bool isAccepted = code == 0;
    owner.VerifyPeerCertificate({.encoded = verdict.chainText.View(),
                                 .subject = isReadable ? verdict.leaf->tbs.subject.Data() : "",
                                 .issuer = isReadable ? verdict.leaf->tbs.issuer.Data() : "",
                                 .status = status.c_str(),
                                 .der = isReadable ? verdict.leaf->encoded.View() : ""},
                                isAccepted);
    // The handler may have closed the connection, and then its acceptance no longer counts.
    return isAccepted && !owner.IsClosed();
}
