// What a CertStore shows of its selection.
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "pki/stores/CertStore.h"
#include "pki/x509/Issuing.h"

namespace {

using Certificate = const X509Certificate&;
using Key = const KeyMaterial&;

constexpr int kNotEncoded = 282;
constexpr std::string_view kTimeFormat = "dd-MMM-yyyy HH:mm:ss";

constexpr struct {
    const char* type;
    const char* algorithm;
} kKeyNames[] = {
    // by KeyMaterial::Kind
    {"", ""},           {"RSA", "RSA_RSA"}, {"DSA", "X957_DSA"}, {"IdEcPublicKey", "IdEcPublicKey"},
    {"EdDSA", "EdDSA"},
};
static_assert(std::size(kKeyNames) == KeyMaterial::kKindCount);

}  // namespace

template <class Pointer, class Write>
const char* CertStore::Show(Text which, const Pointer& subject, Write write) {
    SecretString& text = texts_[which];
    text.Wipe();
    if (subject != nullptr && write(*subject, text) != 0) {
        text.Wipe();
    }
    return text.Data();
}

int CertStore::GetEncoded(std::string_view& pem) {
    pem = {};
    // Kept for the selection: the certificate of a bare key is another one each time it is made.
    SecretString& text = texts_[Text::Encoded];
    CertificatePtr certificate = GetSelected();
    if (text.IsEmpty() && (certificate != nullptr || selection_.IsKey())) {
        if ((certificate == nullptr && MakeKeyCertificate(*GetSelectedKey(), certificate) != 0) ||
            WritePem(certificate->encoded.View(), "CERTIFICATE", text) != 0) {
            return ReportResult(*this, kNotEncoded);
        }
    }
    pem = text.View();
    return 0;
}

const char* CertStore::GetCertificatePem() {
    std::string_view pem;
    return GetSelected() != nullptr && GetEncoded(pem) == 0 ? pem.data() : "";
}

int CertStore::GetEncodedDer(ByteString& out) const {
    const CertificatePtr certificate = GetSelected();
    return out.Assign(certificate == nullptr ? std::string_view() : certificate->encoded.View());
}

const char* CertStore::GetValidFrom() {
    return Show(Text::ValidFrom, GetSelected(), [](Certificate certificate, ByteString& text) {
        return certificate.ValidityText(X509Certificate::Validity::NotBefore, kTimeFormat, text);
    });
}

const char* CertStore::GetValidTo() {
    return Show(Text::ValidTo, GetSelected(), [](Certificate certificate, ByteString& text) {
        return certificate.ValidityText(X509Certificate::Validity::NotAfter, kTimeFormat, text);
    });
}

const char* CertStore::GetIssuer() const {
    return GetSelected() == nullptr ? "" : GetSelected()->tbs.issuer.Data();
}

const char* CertStore::GetSerialNumber() {
    if (GetSelected() == nullptr || GetSelected()->tbs.serialHex.IsEmpty()) {
        return "00";
    }
    return Show(Text::SerialNumber, GetSelected(), std::mem_fn(&X509Certificate::SerialNumberText));
}

const char* CertStore::GetSignatureAlgorithm() {
    return Show(Text::SignatureAlgorithm, GetSelected(),
                [](Certificate certificate, ByteString& text) {
                    return text.Assign(OidToName(certificate.tbs.signatureAlgorithm.oid.View()));
                });
}

const char* CertStore::GetVersion() const {
    constexpr const char* kVersions[] = {"V1", "V2", "V3"};
    const int version = GetSelected() == nullptr ? -1 : GetSelected()->tbs.version;
    return version >= 0 && version < std::ssize(kVersions) ? kVersions[version] : "";
}

const char* CertStore::GetSubjectAltNames(bool withPrefixes) {
    return Show(Text::AltNames, GetSelected(), [=](Certificate certificate, ByteString& text) {
        return certificate.SubjectAltNamesText(withPrefixes, text);
    });
}

const char* CertStore::GetSubjectKeyIdentifier() {
    return Show(Text::KeyIdentifier, GetSelected(),
                std::mem_fn(&X509Certificate::SubjectKeyIdentifierText));
}

const char* CertStore::GetExtendedKeyUsage() {
    return Show(Text::ExtendedKeyUsage, GetSelected(),
                std::mem_fn(&X509Certificate::ExtendedKeyUsageText));
}

const char* CertStore::GetKeyUsage() {
    return Show(Text::KeyUsage, GetSelected(), [](Certificate certificate, ByteString& text) {
        const int bits = certificate.ReadKeyUsageBits();
        return bits == 0 ? 0 : KeyUsageText(bits, text);
    });
}

int CertStore::GetKeyUsageBits() const {
    return GetSelected() == nullptr ? 0 : GetSelected()->ReadKeyUsageBits();
}

int CertStore::GetExtensionCount() const {
    return GetSelected() == nullptr ? 0 : static_cast<int>(GetSelected()->tbs.extensions.size());
}

const X509Extension* CertStore::ExtensionAt(int index) const {
    return index < 0 || index >= GetExtensionCount() ? nullptr
                                                     : &GetSelected()->tbs.extensions[index];
}

const char* CertStore::GetExtensionOid(int index) const {
    const X509Extension* extension = ExtensionAt(index);
    return extension == nullptr ? "" : extension->oid.Data();
}

std::string_view CertStore::GetExtensionValue(int index) const {
    const X509Extension* extension = ExtensionAt(index);
    return extension == nullptr ? "" : extension->Content();
}

bool CertStore::GetExtensionCritical(int index) const {
    const X509Extension* extension = ExtensionAt(index);
    return extension != nullptr && extension->critical;
}

const char* CertStore::Thumbprint(Text which, std::string_view hashName) {
    const CertificatePtr certificate = GetSelected();
    return Show(which, GetSelectedKey(), [&](Key key, ByteString& text) {
        return certificate != nullptr ? certificate->Thumbprint(hashName, text)
                                      : SshFingerprint(key, text, hashName);
    });
}

KeyMaterial::Kind CertStore::GetKeyKind() const {
    return GetSelectedKey() == nullptr ? KeyMaterial::Kind::None : GetSelectedKey()->kind;
}

const char* CertStore::GetKeyTypeName() const {
    return kKeyNames[static_cast<int>(GetKeyKind())].type;
}

const char* CertStore::GetKeyAlgorithmName() const {
    return kKeyNames[static_cast<int>(GetKeyKind())].algorithm;
}

int CertStore::GetKeyBits() const {
    return GetSelectedKey() == nullptr ? 0 : GetSelectedKey()->GetKeyLength() * 8;
}

bool CertStore::HasKeyPrivatePart() const {
    return GetSelectedKey() != nullptr && GetSelectedKey()->HasPrivateKey();
}

const char* CertStore::GetKeyFingerprint() {
    return Show(Text::Fingerprint, GetSelectedKey(),
                [](Key key, ByteString& text) { return SshFingerprint(key, text, "MD5"); });
}

const char* CertStore::GetPublicKeyText() {
    return Show(Text::PublicKey, GetSelectedKey(),
                [](Key key, SecretString& text) { return WriteKeyInfo(key, true, text, true); });
}

const char* CertStore::GetPrivateKeyPkcs8() {
    return Show(Text::PrivateKey, GetSelectedKey(),
                [](Key key, SecretString& text) { return EncodePkcs8PrivateKey(key, text, true); });
}

int CertStore::CopyKey(KeyMaterial& copy) const {
    return GetSelectedKey() == nullptr ? KeyMaterial::kOtherKind : copy.CopyFrom(*GetSelectedKey());
}

int CertStore::GetRsaParts(RsaKeyParts& parts, bool publicOnly) const {
    KeyMaterial key;
    RETURN_IF_ERROR(CopyKey(key));
    return key.GetRsaParts(parts, publicOnly);
}

int CertStore::GetDsaParts(DsaKeyParts& parts, bool publicOnly) const {
    KeyMaterial key;
    RETURN_IF_ERROR(CopyKey(key));
    return key.GetDsaParts(parts, publicOnly);
}

int CertStore::GetEcParts(EcKeyParts& parts, bool publicOnly) const {
    KeyMaterial key;
    RETURN_IF_ERROR(CopyKey(key));
    return key.GetEcParts(parts, publicOnly);
}
