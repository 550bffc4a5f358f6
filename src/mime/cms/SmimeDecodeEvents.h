// What the reader of a message tells its owner on the way. Nothing in a notice is verified yet.
// Serial numbers and key identifiers are hexadecimal; a party has either an issuer with a serial
// number, or a key identifier.
#pragma once

#include "runtime/ByteString.h"

class SmimeDecodeEvents {
public:
    // Something that does not end the work.
    virtual void OnDecodeError(int code, const char* text) = 0;
    // The handler may add decryption certificates; `encryptionAlgorithm` is an identifier.
    virtual void OnRecipientInfo(const char* issuer, const char* serialNumber,
                                 const char* subjectKeyId, const char* encryptionAlgorithm) = 0;
    // `certificate` is the DER of the one found so far, or empty. The handler may add signer
    // certificates: only those of the owner count then.
    virtual void OnSignerCertInfo(const char* issuer, const char* serialNumber,
                                  const char* subjectKeyId, const ByteString& certificate) = 0;

protected:
    ~SmimeDecodeEvents() = default;
};
