/*
 * Encrypts and decrypts with keys derived from a password, by the schemes of PKCS#12 and by PBES2
 * of PKCS#5, and handles encrypted PKCS#8 with the latter. ReadPbeAlgorithm takes an algorithm
 * identifier apart, and DecryptPbe chooses the path by its OID. What PbeAlgorithm::parameters
 * holds depends on that OID: the whole parameter element for PBES2, which is parsed only on
 * decryption, but just the salt for the other schemes. Parsed salts and IVs are views of the
 * input, which must therefore outlive them.
 */
#include "pki/keyfiles/pkcs/Pbe.h"

#include <algorithm>
#include <limits>

#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/hash/HashState.h"
#include "pki/asn1/AlgorithmIdentifier.h"
#include "pki/keyfiles/PasswordCipher.h"
#include "pki/keyfiles/Pem.h"
#include "platform/text/text.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr std::string_view kPbkdf2Oid = "1.2.840.113549.1.5.12";
constexpr std::string_view kTripleDesOid = "1.2.840.113549.3.7";
// The count is stored in each file, so a change affects new files only.
constexpr int kPkcs8Iterations = 2048;

struct NamedOid {
    std::string_view oid, name;
};
// The first row has to stay first: ReadPbkdf2 takes it when no function is named, and
// WriteEncryptedPkcs8 relies on it as the default.
constexpr NamedOid kPbes2Prfs[] = {
    {"1.2.840.113549.2.7", "hmacsha1"},  // the default
    {"1.2.840.113549.2.9", "hmacsha256"},
};
constexpr NamedOid kPbes2Ciphers[] = {
    {kTripleDesOid, "DES-EDE3-CBC"},
    {"2.16.840.1.101.3.4.1.2", "AES-128-CBC"},
    {"2.16.840.1.101.3.4.1.42", "AES-256-CBC"},
};

// Lengths are in bytes. An ivLength of 0 marks a stream cipher, and Pkcs12Key::Derive counts one
// derivation less for it.
struct Pkcs12Scheme {
    std::string_view oid;
    CipherId cipher;
    int keyLength, ivLength;
};
// The lengths come from the scheme, not from the file: 5 bytes make a 40-bit key, and 16 bytes for
// 3DES mean two keys instead of three.
constexpr Pkcs12Scheme kPkcs12Schemes[] = {
    {"1.2.840.113549.1.12.1.1", CipherId::Rc4, 16, 0},
    {"1.2.840.113549.1.12.1.2", CipherId::Rc4, 5, 0},
    {kPkcs12TripleDesOid, CipherId::TripleDes, 24, 8},
    {"1.2.840.113549.1.12.1.4", CipherId::TripleDes, 16, 8},
    {"1.2.840.113549.1.12.1.5", CipherId::Rc2, 16, 8},
    {"1.2.840.113549.1.12.1.6", CipherId::Rc2, 5, 8},
};

// The result points into a static table, so it may be kept; null means that the OID is not listed.
template <class Row, std::size_t kCount>
const Row* FindByOid(const Row (&rows)[kCount], std::string_view oid) {
    const Row* found = std::find_if(rows, rows + kCount, [&](auto& row) { return row.oid == oid; });
    return found == rows + kCount ? nullptr : found;
}

// Leaves `fields` at the parameters of the algorithm.
int OpenAlgorithm(DerReader& reader, ByteString& oid, DerReader& fields) {
    RETURN_IF_ERROR(reader.Enter(DerTag::kSequence, fields));
    return fields.ReadOid(oid);
}

// An OID outside the table gives kKeyFileRefused, not a malformed code, because the structure
// itself was readable. `name` refers to the table and so outlives the local OID.
template <std::size_t kCount>
int OpenNamedAlgorithm(DerReader& reader, const NamedOid (&rows)[kCount], std::string_view& name,
                       DerReader& fields) {
    ByteString oid;
    RETURN_IF_ERROR(OpenAlgorithm(reader, oid, fields));
    const NamedOid* row = FindByOid(rows, oid.View());
    if (row == nullptr) {
        return kKeyFileRefused;
    }
    name = row->name;
    return 0;
}

int ReadPbkdf2(DerReader& reader, PasswordCipherParameters& parameters) {
    ByteString oid;
    DerReader fields, unused;
    RETURN_IF_ERROR(OpenAlgorithm(reader, oid, fields));
    RETURN_IF_ERROR(oid.Equals(kPbkdf2Oid) ? 0 : kKeyFileRefused);
    // The reader is its own target and moves inside the parameters: salt, iteration count, then an
    // optional key length and an optional function.
    RETURN_IF_ERROR(fields.Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadContent(DerTag::kOctetString, parameters.salt));
    RETURN_IF_ERROR(ReadIterationCount(fields, parameters.iterations));
    if (fields.NextIs(DerTag::kInteger)) {
        RETURN_IF_ERROR(fields.ReadInteger(parameters.keyLength));
    }
    // Set beforehand, since DER leaves a default value out: at the end of the fields, HMAC with
    // SHA-1 stands.
    parameters.hashName = kPbes2Prfs[0].name;
    return fields.AtEnd() ? 0 : OpenNamedAlgorithm(fields, kPbes2Prfs, parameters.hashName, unused);
}

int DecryptPbes2(std::string_view bytes, std::string_view parameterElement,
                 KeyFilePassword& password, SecretString& out) {
    PasswordCipherParameters parameters;
    DerReader fields, scheme;
    // Needs the element with its header, which is why ReadPbeAlgorithm keeps the full encoding for
    // PBES2. Inside, the key derivation comes before the cipher.
    RETURN_IF_ERROR(DerReader(parameterElement).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(ReadPbkdf2(fields, parameters));
    RETURN_IF_ERROR(OpenNamedAlgorithm(fields, kPbes2Ciphers, parameters.cipherName, scheme));
    RETURN_IF_ERROR(scheme.ReadContent(DerTag::kOctetString, parameters.iv));
    return DecryptWithParameters(bytes, password, parameters, out);
}

// The key and IV of a scheme of PKCS#12.
class Pkcs12Key {
public:
    int Derive(const PbeAlgorithm& algorithm, KeyFilePassword& password, Pkcs12PasswordForm form) {
        scheme_ = FindByOid(kPkcs12Schemes, algorithm.oid.View());
        if (scheme_ == nullptr) {
            return kKeyFileRefused;
        }
        // Key and IV are derived separately, each with the full count, so a block cipher costs
        // twice the iterations: 2048 become 4096. The product is 64 bits wide because a count near
        // the limit of int would overflow when doubled.
        const std::int64_t derivations = scheme_->ivLength == 0 ? 1 : 2;
        // The cost is charged before any derivation runs, so a count that is turned down costs no
        // time.
        RETURN_IF_ERROR(password.Spend(derivations * algorithm.iterations));
        Pkcs12Kdf kdf;
        RETURN_IF_ERROR(PreparePkcs12Kdf(password.Text(), form, "SHA1", algorithm.parameters, kdf));
        RETURN_IF_ERROR(kdf.DeriveKey(algorithm.iterations, scheme_->keyLength, key_));
        return kdf.DeriveIv(algorithm.iterations, scheme_->ivLength, iv_);
    }
    // Only after a successful Derive, as scheme_ is null before. The cipher holds views of key_
    // and iv_, so this object must outlive it. The mode has no meaning for RC4.
    KeyedCipher ToCipher() const {
        return {scheme_->cipher, CipherMode::Cbc, key_.View(), iv_.View()};
    }

private:
    const Pkcs12Scheme* scheme_ = nullptr;
    SecretString key_, iv_;
};

// Gives kDerMalformed, unless the text itself can't be stored; then that code wins.
int Malformed(std::string_view text, ByteString& errorText) {
    RETURN_IF_ERROR(errorText.Assign(text));
    return kDerMalformed;
}

bool IsUtf8(std::string_view text) {
    return platform::ValidUtf8Length(text) == text.size();
}

int DecryptPkcs8(SecretString& out, std::string_view der, KeyFilePassword& password) {
    DerReader fields;
    PbeAlgorithm algorithm;
    ByteString errorText;
    std::string_view encrypted;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(ReadPbeAlgorithm(fields, algorithm, errorText));
    RETURN_IF_ERROR(fields.ReadContent(DerTag::kOctetString, encrypted));
    // Only PBES2 is taken here; the PKCS#12 schemes are refused even though DecryptPbe knows them.
    return algorithm.oid.Equals(kPbes2Oid)
               ? DecryptPbes2(encrypted, algorithm.parameters, password, out)
               : kKeyFileRefused;
}

// Nests the key derivation and the cipher in one parameter sequence. Key length and function are
// left out, which tells a reader that HMAC with SHA-1 was used, so another hashName would need its
// own field here. The cipher is always named as 3DES, whatever `parameters` says.
void WritePbes2Algorithm(const PasswordCipherParameters& parameters, DerWriter& writer) {
    writer.DerOpenConstructed();
    writer.DerAppendOid(kPbes2Oid);
    writer.DerOpenConstructed();

    writer.DerOpenConstructed();
    writer.DerAppendOid(kPbkdf2Oid);
    writer.DerOpenConstructed();
    writer.DerAppendString(parameters.salt);
    writer.DerAppendInteger(parameters.iterations);
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();

    writer.DerOpenConstructed();
    writer.DerAppendOid(kTripleDesOid);
    writer.DerAppendString(parameters.iv);
    writer.DerCloseConstructed();

    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
}

}  // namespace

// Tells whether trying the second form can make a difference. An empty password has no bytes in
// one form and a two-byte terminator in the other. "é" as C3 A9 differs as well, but a lone E9 is
// not UTF-8, and PreparePkcs12Kdf then uses the raw bytes for both forms.
bool Pkcs12PasswordFormsDiffer(std::string_view password) {
    const auto isWide = [](unsigned char c) { return c >= 0x80; };
    return password.empty() ||
           (IsUtf8(password) && std::any_of(password.begin(), password.end(), isWide));
}

int PreparePkcs12Kdf(std::string_view password, Pkcs12PasswordForm form, std::string_view hashName,
                     std::string_view salt, Pkcs12Kdf& kdf) {
    const HashAlgorithm* hash = FindHashAlgorithm(FindHashAlgorithmId(hashName));
    if (hash == nullptr) {
        return kUnknownAlgorithm;
    }
    kdf.blockSize = hash->macBlockLength;
    RETURN_IF_ERROR(kdf.hashName.Assign(hashName));
    RETURN_IF_ERROR(kdf.salt.Assign(salt));
    // A password that is not valid UTF-8 can't be converted and goes in as raw bytes, even if
    // Utf16 was asked for.
    kdf.passwordInUnits = form == Pkcs12PasswordForm::Utf16 && IsUtf8(password);
    if (!kdf.passwordInUnits) {
        return kdf.password.Replace(password);
    }
    // Converted in its final place, so that no copy is left behind.
    kdf.password.Wipe();
    // UTF-8 never has fewer bytes than UTF-16 has units, so this is enough room, with two bytes
    // for the terminator. For "é", 2 bytes reserve 6, one unit comes out, and the final length is
    // 4.
    RETURN_IF_ERROR(kdf.password.Resize(2 * std::ssize(password) + 2));
    auto* units = reinterpret_cast<char16_t*>(kdf.password.Data());
    const std::size_t count =
        platform::ToUtf16(platform::kUtf8CodePage, password, units, password.size());
    // PKCS#12 wants big-endian units, so each is rewritten in place: U+00E9 becomes the bytes 00
    // E9.
    for (std::size_t i = 0; i < count; i++) {
        StoreBig(units + i, static_cast<std::uint16_t>(units[i]));
    }
    return kdf.password.SetLength(2 * static_cast<std::int64_t>(count) + 2);
}

int ReadIterationCount(DerReader& reader, int& iterations) {
    std::string_view number;
    RETURN_IF_ERROR(reader.ReadUnsignedInteger(number));
    std::int64_t value = 0;
    for (const unsigned char byte : number) {
        // Capped at each step, so any number of bytes fits: the value stays below 2^31 and the
        // shift below 2^39. The bytes 08 00 give 2048; 01 00 00 00 00 would be 4294967296 and
        // gives 2147483647. A huge count thus stays huge instead of wrapping to a small one.
        value = std::min<std::int64_t>(value << 8 | byte, std::numeric_limits<int>::max());
    }
    iterations = static_cast<int>(value);
    return 0;
}

// Each step that fails leaves its own text in errorText, while the code is kDerMalformed for all
// of them.
int ReadPbeAlgorithm(DerReader& reader, PbeAlgorithm& algorithm, ByteString& errorText) {
    DerReader fields;
    DerElement parameters;
    if (reader.Enter(DerTag::kSequence, fields) != 0) {
        return Malformed("Failed to decode algorithm.", errorText);
    }
    if (fields.ReadOid(algorithm.oid) != 0) {
        return Malformed("Failed to decode algorithm.algOID", errorText);
    }
    if (fields.Read(DerTag::kSequence, parameters) != 0) {
        return Malformed("Failed to decode algorithm.parameters", errorText);
    }
    // The iteration count of PBES2 lies deeper in its parameters, so algorithm.iterations is not
    // set on this path.
    if (algorithm.oid.Equals(kPbes2Oid)) {
        algorithm.parameters = parameters.encoding;
        return 0;
    }
    fields = DerReader(parameters.content);
    if (fields.ReadContent(DerTag::kOctetString, algorithm.parameters) != 0) {
        return Malformed("Failed to decode algorithm.salt.", errorText);
    }
    if (ReadIterationCount(fields, algorithm.iterations) != 0) {
        return Malformed("Failed to decode algorithm.iteration.", errorText);
    }
    return 0;
}

int DecryptPbe(std::string_view bytes, const PbeAlgorithm& algorithm, KeyFilePassword& password,
               Pkcs12PasswordForm form, SecretString& out) {
    // PBES2 ignores `form`, which concerns only the password encoding of PKCS#12.
    if (algorithm.oid.Equals(kPbes2Oid)) {
        return DecryptPbes2(bytes, algorithm.parameters, password, out);
    }
    Pkcs12Key key;
    RETURN_IF_ERROR(key.Derive(algorithm, password, form));
    return key.ToCipher().Decrypt(bytes, out);
}

// Takes only the OIDs of kPkcs12Schemes, so PBES2 is refused. algorithm.parameters must be the
// bare salt.
int EncryptPkcs12Pbe(std::string_view bytes, std::string_view password,
                     const PbeAlgorithm& algorithm, SecretString& out) {
    KeyFilePassword keyPassword(password);
    Pkcs12Key key;
    RETURN_IF_ERROR(key.Derive(algorithm, keyPassword, Pkcs12PasswordForm::Utf16));
    return key.ToCipher().Encrypt(bytes, CipherPadding::Pkcs5, out);
}

int ReadEncryptedPkcs8(SecretString& out, std::string_view der, KeyFilePassword& password) {
    // Every failure, a wrong password included, becomes kKeyFileOtherForm, so the caller can't
    // tell the causes apart.
    return DecryptPkcs8(out, der, password) == 0 ? 0 : kKeyFileOtherForm;
}

int WriteEncryptedPkcs8(std::string_view der, std::string_view password, ByteString& out) {
    ByteString salt, iv;
    RETURN_IF_ERROR(RandomBytes(8, salt));
    // 8 bytes are one block of 3DES, the size its IV must have.
    RETURN_IF_ERROR(RandomBytes(8, iv));
    // No cipherName is given, so the default of PasswordCipherParameters applies, and it has to
    // agree with the 3DES identifier that WritePbes2Algorithm writes. The salt and IV are views of
    // the local buffers above.
    const PasswordCipherParameters parameters{.hashName = kPbes2Prfs[0].name,
                                              .salt = salt.View(),
                                              .iv = iv.View(),
                                              .iterations = kPkcs8Iterations};
    SecretString encrypted;
    RETURN_IF_ERROR(EncryptWithParameters(der, password, parameters, encrypted));
    DerWriter writer;
    writer.DerOpenConstructed();
    WritePbes2Algorithm(parameters, writer);
    writer.DerAppendString(encrypted.View());
    RETURN_IF_ERROR(writer.DerCloseConstructed());
    return WritePem(writer.View(), "ENCRYPTED PRIVATE KEY", out);
}
