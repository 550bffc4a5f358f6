// Password-based encryption that names its algorithm in DER: PBES2 (RFC 8018) and the schemes of
// PKCS#12 (RFC 7292). Decryption leaves the padding in place and notices no wrong password.
#pragma once

#include <string_view>

#include "crypto/symmetric/kdf/PasswordKdf.h"
#include "pki/asn1/DerReader.h"
#include "pki/keyfiles/KeyFilePassword.h"

inline constexpr std::string_view kPbes2Oid = "1.2.840.113549.1.5.13";
inline constexpr std::string_view kPkcs12TripleDesOid = "1.2.840.113549.1.12.1.3";

// How a password becomes the 16-bit units that PKCS#12 derives from.
enum class Pkcs12PasswordForm {
    Utf16,        // from UTF-8 if it is that; the empty password has its terminator
    UnitPerByte,  // the empty password has nothing
};
// Whether the two forms of this password give other keys.
bool Pkcs12PasswordFormsDiffer(std::string_view password);
[[nodiscard]] int PreparePkcs12Kdf(std::string_view password, Pkcs12PasswordForm form,
                                   std::string_view hashName, std::string_view salt,
                                   Pkcs12Kdf& kdf);

struct PbeAlgorithm {
    ByteString oid;
    std::string_view parameters;  // the whole element for PBES2, else the salt
    int iterations = 0;           // not for PBES2, which has them in its parameters
};
// From the next element. 446, with a text that names what is malformed.
[[nodiscard]] int ReadPbeAlgorithm(DerReader& reader, PbeAlgorithm& algorithm,
                                   ByteString& errorText);
// A count beyond the range of `int` reads as the largest one.
[[nodiscard]] int ReadIterationCount(DerReader& reader, int& iterations);

// PBES2 is PBKDF2 over HMAC-SHA1 or HMAC-SHA256, with 3DES, AES-128 or AES-256. 271 for other
// algorithms, and for more iterations than the password has left.
[[nodiscard]] int DecryptPbe(std::string_view bytes, const PbeAlgorithm& algorithm,
                             KeyFilePassword& password, Pkcs12PasswordForm form, SecretString& out);
[[nodiscard]] int EncryptPkcs12Pbe(std::string_view bytes, std::string_view password,
                                   const PbeAlgorithm& algorithm, SecretString& out);

// An EncryptedPrivateKeyInfo under PBES2, which may lie in `out`. 1424 for every failure.
[[nodiscard]] int ReadEncryptedPkcs8(SecretString& out, std::string_view der,
                                     KeyFilePassword& password);
// The "ENCRYPTED PRIVATE KEY" text, under 3DES.
[[nodiscard]] int WriteEncryptedPkcs8(std::string_view der, std::string_view password,
                                      ByteString& out);
