/*
 * Turns the blob that a server presents into the plain key that has to sign, and decides whether
 * the host trusts that key. Load takes a plain key as it is, extracts the key of an X.509
 * certificate, and checks the dates and CA signature of an OpenSSH certificate. Accepts then works
 * on the fields that Load has filled, so Load must come first.
 */
#include "ssh/keys/SshHostKey.h"

#include <algorithm>

#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "pki/x509/X509Certificate.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"
#include "ssh/SshWire.h"
#include "ssh/keys/SshSignatures.h"

namespace {

constexpr std::uint32_t kHostCertificate = 2;

std::string TimeText(std::uint64_t seconds) {
    // Certificates may use the largest 64-bit number for "no end". The cap of 2^40 seconds keeps
    // the product with 1000 inside the signed range.
    DateTimeParts time;
    UnixMillisToParts(static_cast<std::int64_t>(std::min(seconds, std::uint64_t{1} << 40)) * 1000,
                      time);
    ByteString text;
    (void)text.Format("%04d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day, time.hour,
                      time.minute, time.second);
    return text.Data();
}

bool IsSignedBy(std::string_view authority, std::string_view algorithms, std::string_view body,
                std::string_view signature) {
    // The signature blob starts with the name of its own algorithm. That one must be plain RSA and
    // covered by the list before the CA's key is tried on the body.
    const SshKeyAlgorithm* algorithm = FindSshKeyAlgorithm(ByteReader(signature).Text());
    return algorithm != nullptr && algorithm->kind == KeyMaterial::Kind::Rsa &&
           algorithm->form == SshKeyAlgorithm::Form::Plain && ListSignsAs(algorithms, *algorithm) &&
           VerifySignature(*algorithm, authority, body, signature) == nullptr;
}

}  // namespace

bool SshHostKey::Load(const SshKeyAlgorithm& negotiated, std::string_view algorithms,
                      std::string_view received, std::string& remark) {
    *this = {};
    algorithm = negotiated.name;
    // ParseX509 and ParseHostCertificate replace keyBlob after their checks, so an early return
    // leaves the received bytes in it.
    keyBlob = blob = received;
    if (negotiated.form == SshKeyAlgorithm::Form::Certificate) {
        remark = ParseHostCertificate(algorithms);
    }
    return negotiated.form != SshKeyAlgorithm::Form::X509 || ParseX509();
}

bool SshHostKey::ParseX509() {
    CertificatePtr certificate;
    ByteString key;
    if (X509Certificate::ParseBytes(blob, certificate) != 0 ||
        WriteSshKeyBlob(certificate->tbs.publicKey.key, key) != 0) {
        return false;
    }
    // Written in the SSH form, so that Accepts can compare and hash it like a plain key.
    keyBlob = key.View();
    subject = certificate->tbs.subject.View();
    issuer = certificate->tbs.issuer.View();
    return true;
}

std::string SshHostKey::ParseHostCertificate(std::string_view algorithms) {
    // The fields have no tags and must be read in exactly this order, the unused ones too.
    // Failures are gathered by the readers and looked at once, further down.
    ByteReader reader(blob);
    const std::string_view format = reader.Text();
    reader.Text();  // the nonce
    const std::string_view exponent = reader.Text();
    const std::string_view modulus = reader.Text();
    reader.U64();  // the serial number
    const std::uint32_t type = reader.U32();
    reader.Text();  // the id
    ByteReader names(reader.Text());
    const std::uint64_t validAfter = reader.U64();
    const std::uint64_t validBefore = reader.U64();
    const std::string_view criticalOptions = reader.Text();
    reader.Text();  // the extensions
    reader.Text();  // reserved
    const std::string_view authority = reader.Text();
    // The CA signs everything before the signature field, so this must stand between reading the
    // authority and the signature. With 1500 bytes in the blob and 280 still unread, the body is
    // the first 1220.
    const std::string_view body(blob.data(), blob.size() - reader.Rest().size());
    const std::string_view signature = reader.Text();
    while (!names.Rest().empty()) {
        principals.emplace_back(names.Text());
    }
    if (reader.HasFailed() || names.HasFailed() || format != "ssh-rsa-cert-v01@openssh.com") {
        return "Failed to parse signed host key.";
    }
    const auto now = static_cast<std::uint64_t>(GetUnixTimeMillis() / 1000);
    if (now < validAfter || now > validBefore) {
        return JoinPieces({"The server host key is expired.(valid after: ", TimeText(validAfter),
                           "  valid before: ", TimeText(validBefore), ")."});
    }
    if (!IsSignedBy(authority, algorithms, body, signature)) {
        return "Failed to verify signed host key.";
    }
    // Rebuilt as an ordinary "ssh-rsa" blob, so its fingerprint equals that of the same key
    // without a certificate.
    keyBlob = SshWriter().Text("ssh-rsa").Text(exponent).Text(modulus).View();
    // Without authorityBlob, Accepts cannot trust the key through its CA; the key itself can still
    // match by blob or fingerprint.
    if (type == kHostCertificate && criticalOptions.empty()) {
        authorityBlob = authority;
    }
    return {};
}

bool SshHostKeyPolicy::Accepts(const SshHostKey& key, std::string_view trustedBlob,
                               std::string_view hostName) const {
    // An empty `trustedBlob` means that there is none, and must not match an empty key.
    if (acceptsAny || (!trustedBlob.empty() && trustedBlob == key.keyBlob)) {
        return true;
    }
    // The list may mix fingerprints of all three kinds, so each is tried; `fingerprintHash` plays
    // no part here.
    for (const char* hashName : {"SHA256", "SHA1", "MD5"}) {
        if (ListHoldsNoCase(fingerprints, HostKeyFingerprint(key.keyBlob, hashName))) {
            return true;
        }
    }
    // The last way is through the CA: the host must have named the same one, and the certificate
    // must list this host name or no names at all.
    const auto isThisHost = [&](const std::string& name) { return EqualsNoCase(name, hostName); };
    std::string type, authority;
    return !key.authorityBlob.empty() && ParsePublicKeyText(authorityLine, type, authority) &&
           authority == key.authorityBlob &&
           (key.principals.empty() || std::ranges::any_of(key.principals, isThisHost));
}

std::string HostKeyFingerprint(std::string_view blob, std::string_view hashName) {
    const bool isSha = EqualsNoCase(hashName, "SHA1") || EqualsNoCase(hashName, "SHA256");
    ByteString text;
    if (SshBlobFingerprint(blob, text, isSha ? hashName : "MD5") != 0) {
        throw std::bad_alloc();
    }
    return text.Data();
}

bool ParsePublicKeyText(std::string_view line, std::string& type, std::string& blob) {
    const std::vector<std::string_view> words = SplitList(line, " ");
    if (words.size() < 3) {
        return false;
    }
    ByteString bytes(Trimmed(words[1]));
    if (bytes.Base64DecodeInPlace(false) != 0) {
        return false;
    }
    // Both results are written after the decoding has succeeded, so a false return leaves them as
    // they were.
    type = Trimmed(words[0]);
    blob = bytes.View();
    return true;
}
