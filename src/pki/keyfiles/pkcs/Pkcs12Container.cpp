/*
 * Unpacks a PKCS#12 file into certificates and private keys, which the container then pairs by
 * public key. Load runs a Pkcs12Reader, whose Parse opens the outer structure, takes in the MAC
 * fields and then walks the content infos, their bags and the values inside. Encrypted content
 * infos and shrouded keys both pass through Decrypt, which first settles a MAC that is still
 * pending. That check also moves the password form that matched to the front of forms_, where
 * decryption starts. ReadMacData therefore has to run before the first content info is read.
 */
#include "pki/keyfiles/pkcs/Pkcs12Container.h"

#include <optional>

#include "crypto/symmetric/ConstantTime.h"
#include "pki/asn1/AlgorithmIdentifier.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/pkcs/Pkcs12Format.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/keyfiles/pkcs/PkcsAttribute.h"

namespace {

using namespace pkcs12;

constexpr Failure kBadAuthenticatedSafe{kDerMalformed, "Failed to parse AuthenticatedSafe."};
constexpr Failure kBadEncryptedData{kDerMalformed, "Failed to parse EncryptedData."};
constexpr Failure kBadVersion{kDerMalformed, "Failed to parse CMSVersion."};
constexpr Failure kBadContentInfo{kDerMalformed, "Failed to decode EncryptedContentInfo."};
constexpr Failure kInvalidContentInfo{kDerMalformed, "Invalid EncryptedContentInfo."};
constexpr Failure kBadContentAlgorithm{kDerMalformed,
                                       "Failed to decode ContentEncryptionAlgorithmIdentifier."};
constexpr Failure kBadShroudedKeyBag{kDerMalformed, "Failed to parse PKCS8ShroudedKeyBag."};
constexpr Failure kBadCertBag{kDerMalformed, "Failed to parse CertBag."};
constexpr Failure kBadSafeBag{kDerMalformed, "Failed to parse SafeBag."};
constexpr Failure kBadKey{kKeyBagUnreadable, "Private key is not parsed."};

// AES pads by up to its block of 16 bytes, 3DES by no more than 8.
constexpr std::size_t kMaxPadding = 16;

constexpr struct {
    std::string_view oid, name;
} kMacHashes[] = {
    {Oid::kSha1, "SHA1"},
    {"2.16.840.1.101.3.4.2.1", "SHA256"},
    {"2.16.840.1.101.3.4.2.2", "SHA384"},
    {"2.16.840.1.101.3.4.2.3", "SHA512"},
    {"2.16.840.1.101.3.4.2.4", "SHA224"},
    {"2.16.840.1.101.3.4.2.5", "SHA512/224"},
    {"2.16.840.1.101.3.4.2.6", "SHA512/256"},
};

// Appends the content of a primitive element, or that of each piece of a constructed one, in
// order; pieces may be constructed themselves. The content 04 02 AA BB 04 01 CC gives AA BB CC.
// The depth limit keeps nesting in the file from driving the recursion without bound.
int JoinPieces(const DerElement& element, int depth, SecretString& joined) {
    if (!element.IsConstructed()) {
        return joined.Append(element.content);
    }
    if (depth == kMaxDerDepth) {
        return kDerMalformed;
    }
    for (DerReader pieces(element.content); !pieces.AtEnd();) {
        DerElement piece;
        RETURN_IF_ERROR(pieces.Read(piece));
        RETURN_IF_ERROR(JoinPieces(piece, depth + 1, joined));
    }
    return 0;
}

// An OCTET STRING, or what stands for one under that tag, whole or in pieces.
int ReadOctets(DerReader& reader, std::uint8_t tag, SecretString& octets) {
    DerElement element;
    RETURN_IF_ERROR(reader.Read(element));
    // Masking the constructed bit lets both encodings pass: 0x24 counts as 0x04, and 0xA0 as 0x80.
    if ((element.tag & ~DerTag::kConstructedBit) != tag) {
        return kDerMalformed;
    }
    // Joining drops the headers of the pieces, so the length of the whole content is enough for
    // the result.
    RETURN_IF_ERROR(octets.Reserve(std::ssize(element.content)));
    return JoinPieces(element, 0, octets);
}

// Content infos, bags and certificates all start with an identifier and a value under [0].
int OpenTypedValue(DerReader& reader, ByteString& type, DerReader& value, DerReader& rest) {
    // `rest` stays positioned after the value, so that a caller can go on to the attributes of a
    // bag or insist that nothing follows.
    RETURN_IF_ERROR(reader.Enter(DerTag::kSequence, rest));
    RETURN_IF_ERROR(rest.ReadOid(type));
    return rest.Enter(kExplicitContent, value);
}

// Turns every failure, a trailing field included, into kDerMissing. Callers that have a text of
// their own replace that code through Fail.
int OpenContentInfo(DerReader& reader, ByteString& type, DerReader& content) {
    DerReader rest;
    return OpenTypedValue(reader, type, content, rest) == 0 && rest.AtEnd() ? 0 : kDerMissing;
}

int ReadFriendlyName(DerReader& rest, std::string& name) {
    DerReader attributes;
    // The attributes are optional. Without them there is nothing to loop over, and the name stays
    // as the caller passed it.
    RETURN_IF_ERROR(rest.AtEnd() ? 0 : rest.Enter(DerTag::kSet, attributes));
    while (!attributes.AtEnd()) {
        PkcsAttribute attribute;
        RETURN_IF_ERROR(attribute.Read(attributes));
        if (attribute.oid.Equals(kFriendlyNameOid)) {
            // A name that is no UTF-16 is not worth the certificate. Some end with a NUL.
            ByteString text(attribute.value);
            name = text.Utf16BeToUtf8() == 0 ? text.Data() : "";
        }
    }
    return 0;
}

// The only sign of a right password when there is no MAC: the plain text must start with a
// SEQUENCE whose length fits, followed by no more than the padding. In 24 bytes that begin 30 12,
// the SEQUENCE takes 2 + 18 = 20 and leaves 4, which passes; a length that leaves 17 or more does
// not.
bool IsSequenceWithPadding(std::string_view bytes) {
    DerElement element;
    DerReader reader(bytes);
    return reader.Read(DerTag::kSequence, element) == 0 && reader.Rest().size() <= kMaxPadding;
}

// Carries the state of one Parse. It holds references to the container, the password and the error
// text, so all three must outlive it. Certificates and keys go into the container as they are
// found, which is why a failure can leave it partly filled.
class Pkcs12Reader {
public:
    Pkcs12Reader(Pkcs12Container& container, KeyFilePassword& password, ByteString& errorText)
        : container_(container), password_(password), errorText_(errorText) {
        // The second form is tried only where it would give other keys; otherwise a wrong password
        // would cost its iterations twice for nothing.
        if (Pkcs12PasswordFormsDiffer(password.Text())) {
            forms_.push_back(Pkcs12PasswordForm::UnitPerByte);
        }
    }

    int Parse(std::string_view bytes);

private:
    // Returns the code of the failure, or the error from storing its text if that fails.
    int Fail(const Failure& failure) {
        RETURN_IF_ERROR(errorText_.AssignStr(failure.text));
        return failure.code;
    }

    int ReadMacData(DerReader& pfx);
    int VerifyMac();
    int Decrypt(const PbeAlgorithm& algorithm, std::string_view bytes, SecretString& plain);
    int ReadContentInfo(DerReader& safe);
    int ReadEncryptedData(DerReader& content, SecretString& bags);
    int ReadBag(DerReader& bags);
    int ReadCertificate(DerReader& value, DerReader& rest);
    int ReadShroudedKey(DerReader& value);
    int ReadKey(std::string_view der);

    Pkcs12Container& container_;
    KeyFilePassword& password_;
    ByteString& errorText_;
    std::vector<Pkcs12PasswordForm> forms_{Pkcs12PasswordForm::Utf16};  // the likeliest first
    // Kept as a member because the MAC is computed over these bytes later, while the content infos
    // are being read from them.
    SecretString authenticatedSafe_;
    std::optional<MacParameters> pendingMac_;  // until the first encrypted bag needs it
    // Only a view, like the salt in pendingMac_, so the bytes behind it must stay in place until
    // VerifyMac has run.
    std::string_view macDigest_;
};

int Pkcs12Reader::Parse(std::string_view bytes) {
    DerReader pfx, content, safe;
    std::int32_t version = 0;
    ByteString type;
    RETURN_IF_ERROR(DerReader(bytes).Enter(DerTag::kSequence, pfx));
    RETURN_IF_ERROR(pfx.ReadInteger(version));
    RETURN_IF_ERROR(OpenContentInfo(pfx, type, content));
    RETURN_IF_ERROR(type.Equals(kDataOid) ? 0 : kDerMissing);
    RETURN_IF_ERROR(ReadOctets(content, DerTag::kOctetString, authenticatedSafe_));
    RETURN_IF_ERROR(pfx.AtEnd() ? 0 : ReadMacData(pfx));
    RETURN_IF_ERROR(DerReader(authenticatedSafe_.View()).Enter(DerTag::kSequence, safe));
    while (!safe.AtEnd()) {
        RETURN_IF_ERROR(ReadContentInfo(safe));
    }
    return 0;
}

int Pkcs12Reader::ReadMacData(DerReader& pfx) {
    DerReader fields, digestInfo;
    AlgorithmIdentifier algorithm;
    MacParameters mac;
    RETURN_IF_ERROR(pfx.Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.Enter(DerTag::kSequence, digestInfo));
    RETURN_IF_ERROR(algorithm.Read(digestInfo));
    RETURN_IF_ERROR(digestInfo.ReadContent(DerTag::kOctetString, macDigest_));
    RETURN_IF_ERROR(fields.ReadContent(DerTag::kOctetString, mac.salt));
    // Without a count in the file, the default of 1 from MacParameters stands.
    RETURN_IF_ERROR(fields.AtEnd() ? 0 : ReadIterationCount(fields, mac.iterations));
    for (const auto& hash : kMacHashes) {
        if (algorithm.oid.Equals(hash.oid)) {
            mac.hashName = hash.name;
            pendingMac_ = mac;
        }
    }
    return 0;
}

int Pkcs12Reader::VerifyMac() {
    // Taken out before the check, so that it runs once per file and later bags go straight to
    // decryption.
    const MacParameters parameters = *pendingMac_;
    pendingMac_.reset();
    for (Pkcs12PasswordForm& form : forms_) {
        ByteString mac;
        // Paid before the derivation and once per form, as the file chooses the count: with 2000
        // iterations, trying both forms costs 4000.
        RETURN_IF_ERROR(password_.Spend(parameters.iterations));
        RETURN_IF_ERROR(
            Pkcs12Mac(authenticatedSafe_.View(), parameters, password_.Text(), form, mac));
        // The sizes must agree first, since the comparison reads as many bytes from both sides as
        // the stored digest has.
        if (mac.View().size() == macDigest_.size() &&
            EqualConstantTime(mac.Data(), macDigest_.data(), macDigest_.size())) {
            // Decrypt tries the forms from the front, so the one proven here spares it a failed
            // attempt. The return has to follow at once, as the loop is still running over the
            // reordered vector.
            std::swap(form, forms_.front());
            return 0;
        }
    }
    return kKeyBagUnreadable;
}

// Tries the password forms in turn until the result looks like DER. An error from DecryptPbe, such
// as an unknown algorithm or too many iterations, ends the search at once; kKeyBagUnreadable means
// that no form gave a plausible result. The padding is still at the end of `plain`.
int Pkcs12Reader::Decrypt(const PbeAlgorithm& algorithm, std::string_view bytes,
                          SecretString& plain) {
    RETURN_IF_ERROR(pendingMac_ ? VerifyMac() : 0);
    for (const Pkcs12PasswordForm form : forms_) {
        RETURN_IF_ERROR(DecryptPbe(bytes, algorithm, password_, form, plain));
        if (IsSequenceWithPadding(plain.View())) {
            return 0;
        }
        if (algorithm.oid.Equals(kPbes2Oid)) {
            break;  // it takes the bytes of the password, whatever the form
        }
    }
    return kKeyBagUnreadable;
}

int Pkcs12Reader::ReadContentInfo(DerReader& safe) {
    ByteString type;
    DerReader content, bags;
    SecretString bytes;
    RETURN_IF_ERROR(OpenContentInfo(safe, type, content));
    if (type.Equals(kDataOid)) {
        RETURN_IF_ERROR(ReadOctets(content, DerTag::kOctetString, bytes));
    } else if (type.Equals(kEncryptedDataOid)) {
        RETURN_IF_ERROR(ReadEncryptedData(content, bytes));
    } else {
        return Fail(kBadAuthenticatedSafe);
    }
    // Entering the first element leaves the padding of a decrypted content behind unread. `bags`
    // points into `bytes`, which must live as long as the loop.
    RETURN_IF_ERROR(DerReader(bytes.View()).Enter(DerTag::kSequence, bags));
    while (!bags.AtEnd()) {
        RETURN_IF_ERROR(ReadBag(bags));
    }
    return 0;
}

int Pkcs12Reader::ReadEncryptedData(DerReader& content, SecretString& bags) {
    DerReader fields, info;
    std::int32_t version = 0;
    if (content.Enter(DerTag::kSequence, fields) != 0) {
        return Fail(kBadEncryptedData);
    }
    if (fields.ReadInteger(version) != 0) {
        return Fail(kBadVersion);
    }
    // The skipped element is the content type, which precedes the algorithm.
    if (fields.Enter(DerTag::kSequence, info) != 0 || info.Skip() != 0) {
        return Fail(kBadContentInfo);
    }
    if (!fields.AtEnd()) {
        return Fail(kBadEncryptedData);
    }
    PbeAlgorithm algorithm;
    SecretString encrypted;
    // ReadPbeAlgorithm has set a more specific text, which this one replaces; ReadShroudedKey
    // keeps it.
    if (ReadPbeAlgorithm(info, algorithm, errorText_) != 0) {
        return Fail(kBadContentAlgorithm);
    }
    if (ReadOctets(info, DerTag::Context(0), encrypted) != 0 || !info.AtEnd()) {
        return Fail(kInvalidContentInfo);
    }
    return Decrypt(algorithm, encrypted.View(), bags);
}

int Pkcs12Reader::ReadBag(DerReader& bags) {
    ByteString type;
    DerReader value, rest;
    if (OpenTypedValue(bags, type, value, rest) != 0) {
        return Fail(kBadSafeBag);
    }
    if (type.Equals(kCertBagOid)) {
        return ReadCertificate(value, rest);
    }
    if (type.Equals(kShroudedKeyBagOid)) {
        return ReadShroudedKey(value);
    }
    // A key bag holds its key without encryption, so the value goes to ReadKey as it is. A bag of
    // any other type fails the whole load.
    return type.Equals(kKeyBagOid) ? ReadKey(value.Rest()) : Fail(kBadSafeBag);
}

int Pkcs12Reader::ReadCertificate(DerReader& value, DerReader& rest) {
    ByteString type;
    DerReader content;
    SecretString der;
    // A CertBag has the shape of a content info, an identifier and a value under [0], so the same
    // function opens it.
    if (OpenContentInfo(value, type, content) != 0 || !type.Equals(kX509CertificateOid) ||
        ReadOctets(content, DerTag::kOctetString, der) != 0) {
        return Fail(kBadCertBag);
    }
    CertificatePtr certificate;
    std::string friendlyName;
    // The certificate and its name are both read before anything is added, so a bag that fails
    // here adds no item.
    RETURN_IF_ERROR(X509Certificate::ParseBytes(der.View(), certificate));
    RETURN_IF_ERROR(ReadFriendlyName(rest, friendlyName));
    container_.AddCertificate(std::move(certificate), std::move(friendlyName));
    return 0;
}

int Pkcs12Reader::ReadShroudedKey(DerReader& value) {
    DerReader fields;
    PbeAlgorithm algorithm;
    SecretString encrypted, der;
    if (value.Enter(DerTag::kSequence, fields) != 0) {
        return Fail(kBadShroudedKeyBag);
    }
    RETURN_IF_ERROR(ReadPbeAlgorithm(fields, algorithm, errorText_));
    if (ReadOctets(fields, DerTag::kOctetString, encrypted) != 0 || !fields.AtEnd()) {
        return Fail(kBadShroudedKeyBag);
    }
    RETURN_IF_ERROR(Decrypt(algorithm, encrypted.View(), der));
    // ReadKey gets the padding as well, as Decrypt doesn't remove it.
    return ReadKey(der.View());
}

int Pkcs12Reader::ReadKey(std::string_view der) {
    const auto named = std::make_shared<NamedKey>();
    if (ReadPrivateKeyInfo(der, *named) != 0) {
        return Fail(kBadKey);
    }
    // This pointer shares ownership of the whole NamedKey while pointing at the key inside it, so
    // the key lives as long as any copy.
    container_.AddKey(KeyPtr(named, &named->key));
    return 0;
}

// The first matching key stays: a second copy of the same key in the file doesn't replace it.
void Pair(Pkcs12Container::Item& item, const KeyPtr& key) {
    if (item.key == nullptr && HaveSamePublicKey(item.certificate->tbs.publicKey.key, *key)) {
        item.key = key;
    }
}

}  // namespace

int Pkcs12Container::Load(std::string_view bytes, KeyFilePassword& password) {
    RETURN_IF_ERROR(Pkcs12Reader(*this, password, errorText_).Parse(bytes));
    // The bytes are stored last, so they are there only after a file was read in full and gave a
    // certificate or a key.
    return items_.empty() && keys_.empty() ? kDerMissing : bytes_.Replace(bytes);
}

void Pkcs12Container::AddCertificate(CertificatePtr certificate, std::string friendlyName) {
    items_.push_back({std::move(certificate), nullptr, std::move(friendlyName)});
    // Looks back at the keys that came earlier, while AddKey looks back at the certificates.
    // Between them each pair is found whichever half comes first.
    for (const KeyPtr& key : keys_) {
        Pair(items_.back(), key);
    }
}

void Pkcs12Container::AddKey(KeyPtr key) {
    for (Item& item : items_) {
        // No stop at the first match, since several certificates may share a key. The loop passes
        // `key` on, so it can be moved from only afterwards.
        Pair(item, key);
    }
    keys_.push_back(std::move(key));
}
