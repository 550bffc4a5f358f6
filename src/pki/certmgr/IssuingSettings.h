// What the host has said about new keys, certificates and requests.
#pragma once

#include <string>
#include <vector>

#include "pki/x509/Issuing.h"

inline constexpr char kDefaultCryptoProvider[] = "Microsoft Enhanced Cryptographic Provider v1.0";

struct IssuingSettings {
    struct Extension {
        std::string oid;
        std::string content;
        bool critical = false;
    };

    // These return to their defaults when another store is named.
    int validityDays = 365;
    int validityOffsetDays = 0;
    int keyBits = 2048;
    std::string hashName = "SHA256";
    std::string requestSubjectPairs;
    std::vector<Extension> customExtensions;
    // These stay.
    int keyUsageBits = 0;
    std::string extendedKeyUsage;
    std::string keyAlgorithm = "RSA";
    std::string provider = kDefaultCryptoProvider;
    std::string subjectAltNames;
    std::string requestAltNames;
    std::vector<std::string> ignoredExtensions;

    void RestoreDefaults();
    // For the end of a certificate that was made with these bits: the next one is no CA unasked.
    void EndAuthority(int madeBits);

    // For named keys and requests, where the name of the provider may ask for DSA.
    [[nodiscard]] int GenerateNamedKey(KeyMaterial& key) const;
    // Adds to the list; on failure the text says which extension it was.
    [[nodiscard]] int BuildExtensions(std::uint32_t codePage, ExtensionList& list,
                                      ByteString& errorText) const;
    // With serial number, validity from now, and the name of the hash, which it borrows.
    CertificateOrder StartOrder(int serial) const;
};
