// What the reader of a message tells its owner on the way. Nothing in a notice is verified yet.
// Serial numbers and key identifiers are hexadecimal; a party has either an issuer with a serial
// number, or a key identifier.
#pragma once

#include "runtime/ByteString.h"
#include "runtime/io/HostStream.h"

class SmimeDecodeEvents {
public:
    // Something that does not end the work.
    virtual void OnDecodeError(int code, const char* text) = 0;
    // The handler may add decryption certificates; `encryptionAlgorithm` is an identifier.
    virtual void OnRecipientInfo(const char* issuer, const char* serialNumber,
                                 const char* subjectKeyId, const char* encryptionAlgorithm) = 0;
    // A content key was decrypted; see OpenedText for the codes. Nothing for a new one. For one
    // that has opened a text before, a stream in which all ciphertext waits for the second call:
    // whether it may be decrypted.
    virtual HostStream* OnContentKey(const ByteString& /*code*/) { return nullptr; }
    virtual bool OnCiphertext(const ByteString& /*code*/) { return true; }
    // `certificate` is the DER of the one found so far, or empty. The handler may add signer
    // certificates: only those of the owner count then.
    virtual void OnSignerCertInfo(const char* issuer, const char* serialNumber,
                                  const char* subjectKeyId, const ByteString& certificate) = 0;

protected:
    ~SmimeDecodeEvents() = default;
};
