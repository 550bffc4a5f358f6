// The failures of CMS and S/MIME. Hosts and partners see these texts, so their spelling stays.
#pragma once

#include "runtime/Errors.h"

// Several failures below share one of these codes, so a code alone does not always tell what
// happened. For example, 192 stands for a malformed message, a failed decryption and a signature
// that is not PKCS7.
inline constexpr int kCmsNoRecipient = 191;
inline constexpr int kCmsDecodingFailed = 192;
inline constexpr int kCmsUnknownAlgorithm = 194;
inline constexpr int kCmsNotVerified = 196;
inline constexpr int kCmsCryptoFailed = 220;
inline constexpr int kCmsProtectionMissing = 773;
// This code and the next two, 787, 788 and 790, have no Failure with a text in this header.
inline constexpr int kCmsSignerNotFound = 787;
inline constexpr int kCmsNoSignerCertificate = 788;
inline constexpr int kCmsBadPem = 790;

inline constexpr Failure kNoRecipients{
    kCmsNoRecipient, "No recipients. Please specifify at least one recipient for encryption."};
inline constexpr Failure kNoSigningCertificate{
    199, "No signing certificate.  Please supply a certificate for signing."};
// CmsPartyId::TakeFrom returns just the code of this failure, so the text has to be added further
// up.
inline constexpr Failure kNoKeyIdentifier{198, "The certificate has no subject key identifier."};
inline constexpr Failure kUnknownCryptoAlgorithm{kCmsUnknownAlgorithm,
                                                 "Unknown cryptographic algorithm."};
// The code is the same 194 as for an unknown algorithm; the text alone separates the two.
inline constexpr Failure kUnsupportedSigning{kCmsUnknownAlgorithm,
                                             "Unsupported hashing/signing algorithm."};

inline constexpr Failure kMessageMalformed{kCmsDecodingFailed, "Message decoding error."};
inline constexpr Failure kUnexpectedMessageType{193, "Unexpected message type."};
inline constexpr Failure kCannotDecrypt{kCmsDecodingFailed, "Unable to decrypt message."};
inline constexpr Failure kNoDecryptionCertificate{
    197, "Could not locate a suitable decryption certificate."};
// The text ends with a colon and a blank, which leaves room for the identifier behind it.
inline constexpr Failure kNotEnvelopedData{kCmsCryptoFailed, "Found PKCS7 ContentInfo type Oid: "};

inline constexpr Failure kNotPkcs7Signature{
    kCmsDecodingFailed, "Unable to verify signature: Signature is not a correct PKCS7 signature."};
// This and the next three failures share 196, so a caller that goes by the code sees one result
// for all of them.
inline constexpr Failure kNoSigners{kCmsNotVerified,
                                    "Message was signed by multiple signers, or none."};
inline constexpr Failure kBadSignature{kCmsNotVerified,
                                       "The message signature could not be verified."};
inline constexpr Failure kDigestMismatch{
    kCmsNotVerified, "Unable to verify signature: Message digest mismatch in signature."};
inline constexpr Failure kUnsupportedDigest{kCmsNotVerified, "Unsupported hash algorithm: "};

// Missing encryption and a missing signature both give 773.
inline constexpr Failure kEncryptionExpected{
    kCmsProtectionMissing, "Encryption was expected, and an unencrypted message was received."};
inline constexpr Failure kSignatureExpected{kCmsProtectionMissing,
                                            "A signature was expected and not provided."};
inline constexpr Failure kContentNotWritten{304, "The decoded content could not be written."};
