/*
 * Keeps constant tables of the algorithms that can be negotiated and finds rows in them by name.
 * The finders return pointers into these static tables, so a result stays valid for the whole run
 * and nobody has to release it. The last functions rewrite comma-separated host key lists: they
 * split a list, look each name up among the key algorithms and join the names in a new order.
 */
#include "ssh/transport/SshAlgorithms.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"
#include "ssh/SshWire.h"

namespace {

using Kex = SshKexAlgorithm::Kind;
// The number is the size of a fixed group in bits and selects its prime. Group exchange rows leave
// it at 0, because there the server supplies the group.
constexpr SshKexAlgorithm kKeyExchanges[] = {
    {"curve25519-sha256", Kex::Curve, "SHA256", 0, CurveId::X25519},
    {"curve25519-sha256@libssh.org", Kex::Curve, "SHA256", 0, CurveId::X25519},
    {"diffie-hellman-group14-sha1", Kex::FixedGroup, "SHA1", 2048},
    {"diffie-hellman-group14-sha256", Kex::FixedGroup, "SHA256", 2048},
    {"diffie-hellman-group1-sha1", Kex::FixedGroup, "SHA1", 1024},
    {"diffie-hellman-group-exchange-sha1", Kex::GroupExchange, "SHA1"},
    {"diffie-hellman-group-exchange-sha256", Kex::GroupExchange, "SHA256"},
    {"diffie-hellman-group16-sha512", Kex::FixedGroup, "SHA512", 4096},
    {"diffie-hellman-group18-sha512", Kex::FixedGroup, "SHA512", 8192},
    {"ecdh-sha2-nistp256", Kex::Curve, "SHA256", 0, CurveId::P256},
    {"ecdh-sha2-nistp384", Kex::Curve, "SHA384", 0, CurveId::P384},
    {"ecdh-sha2-nistp521", Kex::Curve, "SHA512", 0, CurveId::P521},
};

using Mode = SshCipherAlgorithm::Kind;
// The numbers are the lengths in bytes of key, IV and block, then the key stream to drop. ChaCha20
// takes 64 bytes of key because it uses two keys of 32, one for the packet and one for its length
// field.
constexpr SshCipherAlgorithm kCiphers[] = {
    {"aes256-ctr", Mode::Ctr, CipherId::Aes, 32, 16, 16},
    {"aes256-cbc", Mode::Cbc, CipherId::Aes, 32, 16, 16},
    {"aes192-ctr", Mode::Ctr, CipherId::Aes, 24, 16, 16},
    {"aes192-cbc", Mode::Cbc, CipherId::Aes, 24, 16, 16},
    {"aes128-ctr", Mode::Ctr, CipherId::Aes, 16, 16, 16},
    {"aes128-cbc", Mode::Cbc, CipherId::Aes, 16, 16, 16},
    {"3des-ctr", Mode::Ctr, CipherId::TripleDes, 24, 8, 8},
    {"3des-cbc", Mode::Cbc, CipherId::TripleDes, 24, 8, 8},
    {"cast128-cbc", Mode::Cbc, CipherId::Cast128, 16, 8, 8},
    {"blowfish-cbc", Mode::Cbc, CipherId::Blowfish, 16, 8, 8},
    {"arcfour", Mode::Stream, CipherId::Rc4, 16, 0, 8},
    {"arcfour128", Mode::Stream, CipherId::Rc4, 16, 0, 8, 1536},
    {"arcfour256", Mode::Stream, CipherId::Rc4, 32, 0, 8, 1536},
    {"aes128-gcm@openssh.com", Mode::Gcm, CipherId::AesGcm, 16, 12, 16},
    {"aes256-gcm@openssh.com", Mode::Gcm, CipherId::AesGcm, 32, 12, 16},
    {"chacha20-poly1305@openssh.com", Mode::ChaCha, CipherId::ChaCha20Poly1305, 64, 0, 16},
};

// The lengths are those of the key and of the MAC as sent, so the names with 96 keep 12 bytes of
// the digest. The trailing 16 replaces the key length of 20 in bug-compatible mode; rows without
// it fall back to their own key length.
constexpr SshMacAlgorithm kMacs[] = {
    {"hmac-sha1", "SHA1", 20, 20, nullptr, false, 16},
    {"hmac-md5", "MD5", 16, 16, "DO_HMAC_MD5"},
    {"hmac-sha1-96", "SHA1", 20, 12, nullptr, false, 16},
    {"hmac-md5-96", "MD5", 16, 12, "DO_HMAC_MD5"},
    {"hmac-sha2-256", "SHA256", 32, 32, "DO_HMAC_SHA256"},
    {"hmac-sha2-256-96", "SHA256", 32, 12, "DO_HMAC_SHA256"},
    {"hmac-sha2-512", "SHA512", 64, 64, "DO_HMAC_SHA512"},
    {"hmac-sha2-512-96", "SHA512", 64, 12, "DO_HMAC_SHA512"},
    {"hmac-ripemd160", "RIPEMD160", 20, 20, "DO_HMAC_RIPEMD160"},
    {"hmac-ripemd160-96", "RIPEMD160", 20, 12, "DO_HMAC_RIPEMD160"},
    {"hmac-sha2-256-etm@openssh.com", "SHA256", 32, 32, "DO_HMAC_SHA256", true},
    {"hmac-sha2-512-etm@openssh.com", "SHA512", 64, 64, "DO_HMAC_SHA512", true},
};

using Start = SshCompressionAlgorithm::Start;
constexpr SshCompressionAlgorithm kCompressions[] = {
    {"zlib", Start::WithKeys},
    {"zlib@openssh.com", Start::AfterLogon},
    {"none", Start::Never},
};

using Key = KeyMaterial::Kind;
using Form = SshKeyAlgorithm::Form;
constexpr CurveId kNoCurve = CurveId::Unknown;
// A certificate row names the plain algorithm whose signatures it makes, which is how the two are
// paired; rows that give no signature name use their own. The order of the certificate rows
// matters, since WithCertificateNames offers them in it.
constexpr SshKeyAlgorithm kKeyAlgorithms[] = {
    {"rsa-sha2-512", Key::Rsa, "SHA512", kNoCurve, Form::Plain, "rsa-sha2-512", 4, 0x42},
    {"rsa-sha2-256", Key::Rsa, "SHA256", kNoCurve, Form::Plain, "rsa-sha2-256", 2, 0x40},
    {"ssh-rsa", Key::Rsa, "SHA1", kNoCurve, Form::Plain, "ssh-rsa", 0, 0x06},
    {"ssh-dss", Key::Dsa, "SHA1"},
    {"rsa-sha2-512-cert-v01@openssh.com", Key::Rsa, "SHA512", kNoCurve, Form::Certificate,
     "rsa-sha2-512"},
    {"rsa-sha2-256-cert-v01@openssh.com", Key::Rsa, "SHA256", kNoCurve, Form::Certificate,
     "rsa-sha2-256"},
    {"ssh-rsa-cert-v01@openssh.com", Key::Rsa, "SHA1", kNoCurve, Form::Certificate, "ssh-rsa"},
    {"x509v3-sign-rsa", Key::Rsa, "SHA1", kNoCurve, Form::X509},
    {"x509v3-sign-dss", Key::Dsa, "SHA1", kNoCurve, Form::X509},
    {"ecdsa-sha2-nistp256", Key::PrimeCurve, "SHA256", CurveId::P256},
    {"ecdsa-sha2-nistp384", Key::PrimeCurve, "SHA384", CurveId::P384},
    {"ecdsa-sha2-nistp521", Key::PrimeCurve, "SHA512", CurveId::P521},
    {"ssh-ed25519", Key::OctetCurve, "", CurveId::Ed25519},
    {"ssh-ed448", Key::OctetCurve, "", CurveId::Ed448},
};

template <class Row, std::size_t kCount>
const Row* FindRow(const Row (&rows)[kCount], std::string_view name) {
    const Row* row =
        std::ranges::find_if(rows, [&](const Row& each) { return EqualsNoCase(each.name, name); });
    return row == rows + kCount ? nullptr : row;
}

}  // namespace

// For RSA and DSA the kind alone decides, so an RSA key fits plain, certificate and X.509 rows
// alike. An elliptic key must also lie on the row's curve: a P-384 key fits ecdsa-sha2-nistp384
// but not ecdsa-sha2-nistp256.
bool SshKeyAlgorithm::Fits(const KeyMaterial& key) const {
    return key.kind == kind && (!key.IsEllipticCurve() ||
                                (kind == Key::PrimeCurve ? key.ec : key.okp).curveId == curve);
}

const SshKexAlgorithm* FindSshKex(std::string_view name) {
    return FindRow(kKeyExchanges, name);
}

const SshCipherAlgorithm* FindSshCipher(std::string_view name) {
    return FindRow(kCiphers, name);
}

const SshMacAlgorithm* FindSshMac(std::string_view name) {
    return FindRow(kMacs, name);
}

const SshCompressionAlgorithm* FindSshCompression(std::string_view name) {
    return FindRow(kCompressions, name);
}

const SshKeyAlgorithm* FindSshKeyAlgorithm(std::string_view name) {
    return FindRow(kKeyAlgorithms, name);
}

// Only RSA has certificate rows here, so rows of other kinds give null.
const SshKeyAlgorithm* FindSshCertificateForm(const SshKeyAlgorithm& plain) {
    for (const SshKeyAlgorithm& row : kKeyAlgorithms) {
        if (row.form == Form::Certificate && row.signatureName == plain.signatureName) {
            return &row;
        }
    }
    return nullptr;
}

bool ListSignsAs(std::string_view hostKeyList, const SshKeyAlgorithm& plain) {
    return std::ranges::any_of(SplitList(hostKeyList), [&](std::string_view name) {
        const SshKeyAlgorithm* row = FindSshKeyAlgorithm(name);
        return row != nullptr && row->signatureName == plain.signatureName;
    });
}

std::string WithCertificateNames(std::string_view hostKeyList, bool wanted) {
    std::string plain, list;
    const auto add = [](std::string& names, std::string_view name) {
        names.append(names.empty() || name.empty() ? "" : ",") += name;
    };
    // Walks the table rather than the list, so a name repeated in the list does not add its
    // certificate twice.
    const auto addCertificates = [&](std::string_view like) {
        for (const SshKeyAlgorithm& row : kKeyAlgorithms) {
            if (wanted && row.form == Form::Certificate && ListSignsAs(like, row)) {
                add(list, row.name);
            }
        }
    };
    for (const std::string_view name : SplitList(hostKeyList)) {
        const SshKeyAlgorithm* row = FindSshKeyAlgorithm(name);
        if (row != nullptr && row->form != Form::Certificate) {
            add(plain, name);
        }
    }
    addCertificates(plain);
    // Has an effect only if the first call added nothing: "ssh-ed25519" alone gets the two SHA-2
    // certificate names in front.
    addCertificates(list.empty() ? "rsa-sha2-512,rsa-sha2-256" : "");
    add(list, plain);
    return list;
}

// Both parts keep the order of the list, and names without a row go to the rest instead of being
// dropped. With an RSA key, "ssh-ed25519,ssh-rsa" becomes "ssh-rsa,ssh-ed25519".
std::string WithNamesOfKeyFirst(std::string_view hostKeyList, const KeyMaterial& key) {
    std::string first, rest;
    for (const std::string_view name : SplitList(hostKeyList)) {
        const SshKeyAlgorithm* row = FindSshKeyAlgorithm(name);
        std::string& part = row != nullptr && row->Fits(key) ? first : rest;
        part.append(part.empty() ? "" : ",") += name;
    }
    return first + (first.empty() || rest.empty() ? "" : ",") + rest;
}
