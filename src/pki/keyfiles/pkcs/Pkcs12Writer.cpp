/*
 * Builds PKCS#12 files from a certificate and, optionally, its private key. WritePkcs12 first
 * completes the safe, a sequence with one content info for the key and one for the certificate,
 * then wraps it and computes the MAC over its finished bytes. The key is encrypted inside its bag,
 * while the certificate's whole bag is encrypted from outside. CreatePkcs12WithNewKey generates a
 * key and has a certificate issued for it before taking the same path. The Open and Close helpers
 * must balance, and some functions close what their caller opened.
 */
#include "pki/keyfiles/pkcs/Pkcs12Writer.h"

#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "pki/asn1/DerWriter.h"
#include "pki/asn1/Oids.h"
#include "pki/keyfiles/KeyGeneration.h"
#include "pki/keyfiles/pkcs/Pkcs12Format.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"

namespace {

using namespace pkcs12;
using namespace std::string_view_literals;

// For the encrypted bags only; the MAC keeps the single iteration that MacParameters defaults to.
constexpr int kIterations = 2000;
constexpr int kSaltLength = 8;
constexpr int kMacSaltLength = 20;
constexpr int kFriendlyNameDigits = 18;
// The sv suffix keeps all four bytes; as a plain C string it would end at the first zero, after
// one byte.
constexpr std::string_view kKeyId = "\1\0\0\0"sv;

// Opens two elements: a SEQUENCE that starts with the identifier, and the one for the value.
void OpenTypedValue(DerWriter& writer, std::string_view oid, std::uint8_t tag = kExplicitContent) {
    writer.DerOpenConstructed();
    writer.DerAppendOid(oid);
    // The tag depends on the use: [0] for content infos and bags, SET for attributes, SEQUENCE for
    // the parameters of an algorithm.
    writer.DerOpenConstructed(tag);
}

int CloseTypedValue(DerWriter& writer) {
    writer.DerCloseConstructed();
    return writer.DerCloseConstructed();
}

int WriteTypedOctets(DerWriter& writer, std::string_view oid, std::string_view octets) {
    OpenTypedValue(writer, oid);
    writer.DerAppendString(octets);
    return CloseTypedValue(writer);
}

void WriteAttribute(DerWriter& writer, std::string_view oid, std::string_view value,
                    std::uint8_t tag) {
    OpenTypedValue(writer, oid, DerTag::kSet);
    writer.DerAppendString(value, tag);
    CloseTypedValue(writer);
}

// The algorithm, and then the encrypted bytes under the tag.
int WriteEncrypted(DerWriter& writer, std::string_view bytes, std::string_view password,
                   std::uint8_t tag) {
    ByteString salt;
    SecretString encrypted;
    // Each call draws its own salt, so the key and the certificate are encrypted differently under
    // the same password.
    RETURN_IF_ERROR(RandomBytes(kSaltLength, salt));
    // Holds only a view of the salt, which must outlive the encryption.
    const PbeAlgorithm algorithm{ByteString(kPkcs12TripleDesOid), salt.View(), kIterations};
    RETURN_IF_ERROR(EncryptPkcs12Pbe(bytes, password, algorithm, encrypted));
    OpenTypedValue(writer, kPkcs12TripleDesOid, DerTag::kSequence);
    writer.DerAppendString(salt.View());
    writer.DerAppendInteger(kIterations);
    CloseTypedValue(writer);
    return writer.DerAppendString(encrypted.View(), tag);
}

// Importers name the key after it, so two files should not share one.
int MakeFriendlyName(ByteString& name) {
    ByteString random;
    RETURN_IF_ERROR(RandomBytes(kFriendlyNameDigits, random));
    // Each byte becomes one digit in big-endian UTF-16, so the 18 digits take 36 bytes: 137 % 10
    // is 7, written as 00 37. The byte must be unsigned, as a negative remainder would give
    // characters below '0'.
    for (const unsigned char byte : random.View()) {
        RETURN_IF_ERROR(name.AppendChar(0));
        RETURN_IF_ERROR(name.AppendChar(static_cast<char>('0' + byte % 10)));
    }
    return 0;
}

// Ends the value of a bag, adds its attributes, and makes it the only bag of a SafeContents.
int FinishBag(DerWriter& bag, std::string_view keyId, std::string_view friendlyName) {
    // Closes only the value. The SEQUENCE of the bag stays open, because the attributes belong in
    // it.
    bag.DerCloseConstructed();
    bag.DerOpenConstructed(DerTag::kSet);
    WriteAttribute(bag, kLocalKeyIdOid, keyId, DerTag::kOctetString);
    if (!friendlyName.empty()) {
        WriteAttribute(bag, kFriendlyNameOid, friendlyName, DerTag::kBmpString);
    }
    // Closes the SET of attributes and then the bag that the caller opened.
    CloseTypedValue(bag);
    return bag.DerWrapContents(DerTag::kSequence);
}

// The content info is of the plain data type, since the bag inside already carries the key
// encrypted.
int WriteKeyContent(DerWriter& safe, const KeyMaterial& key, std::string_view password) {
    SecretString der;
    ByteString friendlyName;
    RETURN_IF_ERROR(EncodePkcs8PrivateKey(key, der, false));
    RETURN_IF_ERROR(MakeFriendlyName(friendlyName));
    DerWriter bag;
    OpenTypedValue(bag, kShroudedKeyBagOid);
    bag.DerOpenConstructed();
    RETURN_IF_ERROR(WriteEncrypted(bag, der.View(), password, DerTag::kOctetString));
    bag.DerCloseConstructed();
    RETURN_IF_ERROR(FinishBag(bag, kKeyId, friendlyName.View()));
    return WriteTypedOctets(safe, kDataOid, bag.View());
}

// Writes the bag on its own first, because it is encrypted as a whole. What follows is the layout
// that ReadEncryptedData expects: a version, then the content type, the algorithm and the
// encrypted bytes under [0].
int WriteCertificateContent(DerWriter& safe, const X509Certificate& certificate,
                            std::string_view keyId, std::string_view password) {
    DerWriter bag;
    OpenTypedValue(bag, kCertBagOid);
    WriteTypedOctets(bag, kX509CertificateOid, certificate.encoded.View());
    RETURN_IF_ERROR(FinishBag(bag, keyId, {}));

    OpenTypedValue(safe, kEncryptedDataOid);
    safe.DerOpenConstructed();
    safe.DerAppendInteger(0);
    safe.DerOpenConstructed();
    safe.DerAppendOid(kDataOid);
    RETURN_IF_ERROR(WriteEncrypted(safe, bag.View(), password, DerTag::Context(0)));
    safe.DerCloseConstructed();
    safe.DerCloseConstructed();
    return CloseTypedValue(safe);
}

// `safe` is the content of the OCTET STRING without its header, the same bytes over which
// VerifyMac computes. No count is written, which readers take as 1, the value used here.
int WriteMacData(DerWriter& pfx, std::string_view safe, std::string_view password) {
    ByteString salt, mac;
    RETURN_IF_ERROR(RandomBytes(kMacSaltLength, salt));
    RETURN_IF_ERROR(
        Pkcs12Mac(safe, {.salt = salt.View()}, password, Pkcs12PasswordForm::Utf16, mac));
    pfx.DerOpenConstructed();
    pfx.DerOpenConstructed();
    pfx.DerOpenConstructed();
    // Must name the default hash of MacParameters, with which the MAC above was computed.
    pfx.DerAppendOid(Oid::kSha1);
    pfx.DerCloseConstructed();
    pfx.DerAppendString(mac.View());
    pfx.DerCloseConstructed();
    pfx.DerAppendString(salt.View());
    return pfx.DerCloseConstructed();
}

// Picks the issuer's kind of key for the new one, or the first entry without an issuer, which
// takes both a key and a name. The table is indexed by the numeric value of the kind, so its order
// must follow that enum and the value must stay within 0 to 4: 3 gives ECDSA_P256.
std::string_view DefaultAlgorithm(const CertificateOrder& order) {
    constexpr std::string_view kByIssuerKind[] = {"RSA", "RSA", "DSA", "ECDSA_P256", "Ed25519"};
    const bool hasIssuer =
        order.issuerKey != nullptr && !(order.issuer.empty() && order.issuerDer.empty());
    return kByIssuerKind[hasIssuer ? static_cast<int>(order.issuerKey->kind) : 0];
}

}  // namespace

int Pkcs12Mac(std::string_view bytes, const MacParameters& parameters, std::string_view password,
              Pkcs12PasswordForm form, ByteString& out) {
    const int hash = FindHashAlgorithmId(parameters.hashName);
    Pkcs12Kdf kdf;
    SecretString key;
    RETURN_IF_ERROR(PreparePkcs12Kdf(password, form, parameters.hashName, parameters.salt, kdf));
    // The key is as long as the digest, 20 bytes for SHA-1, and the same hash serves the
    // derivation and the HMAC.
    RETURN_IF_ERROR(kdf.DeriveMacKey(parameters.iterations, HashDigestLength(hash), key));
    HmacObject hmac;
    hmac.Init(hash, key.Data(), key.Length());
    return hmac.Compute(bytes.data(), std::ssize(bytes), out);
}

int WritePkcs12(const X509Certificate& certificate, std::string_view password,
                const KeyMaterial& key, ByteString& out) {
    const bool hasKey = key.kind != KeyMaterial::Kind::None;
    DerWriter safe, pfx;
    RETURN_IF_ERROR(hasKey ? WriteKeyContent(safe, key, password) : 0);
    // The certificate carries the same key identifier as the key's bag, which lets importers match
    // the two.
    RETURN_IF_ERROR(WriteCertificateContent(safe, certificate, hasKey ? kKeyId : ""sv, password));
    RETURN_IF_ERROR(safe.DerWrapContents(DerTag::kSequence));
    pfx.DerOpenConstructed();
    pfx.DerAppendInteger(3);
    WriteTypedOctets(pfx, kDataOid, safe.View());
    // Needs the finished safe: any change to it after this would invalidate the MAC.
    RETURN_IF_ERROR(WriteMacData(pfx, safe.View(), password));
    pfx.DerCloseConstructed();
    return pfx.Finish(out);
}

int WritePkcs12CertificateOnly(const X509Certificate& certificate, std::string_view password,
                               ByteString& out) {
    // Relies on a default KeyMaterial having the kind None, which leaves out the key's content
    // info.
    return WritePkcs12(certificate, password, KeyMaterial(), out);
}

int CreatePkcs12WithNewKey(CertificateOrder order, std::string_view algorithm, int bits,
                           std::string_view password, ByteString& out) {
    KeyMaterial key;
    CertificatePtr certificate;
    RETURN_IF_ERROR(
        GenerateKeyByName(algorithm.empty() ? DefaultAlgorithm(order) : algorithm, bits, key));
    // `order` is a copy, so pointing it at the local key doesn't touch the caller's, and the
    // pointer is gone when this returns.
    order.subjectKey = &key;
    order.publicKeyDer = {};
    RETURN_IF_ERROR(IssueCertificate(order, certificate));
    return WritePkcs12(*certificate, password, key, out);
}
