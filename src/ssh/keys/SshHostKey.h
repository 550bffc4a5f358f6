// The key that a server presents, plain or in a certificate, and what the host has said about the
// keys that it trusts.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ssh/transport/SshAlgorithms.h"

struct SshHostKey {
    std::string algorithm;
    std::string blob;  // as it came
    // The plain key that signs. Of an OpenSSH certificate that is not valid it is `blob`, with
    // which no signature passes.
    std::string keyBlob;
    std::string subject, issuer;  // of an X.509 certificate
    // Of a valid OpenSSH certificate that is for a host and has no critical options.
    std::string authorityBlob;
    std::vector<std::string> principals;

    // False for an X.509 certificate that cannot be read. `remark` gets what is wrong with an
    // OpenSSH certificate, whose CA must sign as one of the algorithms does.
    bool Load(const SshKeyAlgorithm& negotiated, std::string_view algorithms,
              std::string_view received, std::string& remark);

private:
    std::string ParseHostCertificate(std::string_view algorithms);
    bool ParseX509();
};

struct SshHostKeyPolicy {
    bool acceptsAny = false;
    std::string fingerprints;  // separated by commas
    std::string fingerprintHash = "SHA256";
    std::string authorityLine;

    // `trustedBlob` is empty, or the blob of a key that the host has given.
    bool Accepts(const SshHostKey& key, std::string_view trustedBlob,
                 std::string_view hostName) const;
};

// As "0a:1b:...". Every hash name but "SHA1" and "SHA256" means MD5.
std::string HostKeyFingerprint(std::string_view blob, std::string_view hashName);

// Reads "type base64 comment"; false without the second blank.
bool ParsePublicKeyText(std::string_view line, std::string& type, std::string& blob);
