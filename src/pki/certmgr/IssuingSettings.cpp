/*
 * Turns the host's stored choices into what the issuing code takes: a generated key, a list of
 * extensions, and an order with serial number, validity and hash. The const methods only read the
 * settings, so the same ones serve one certificate after another until they are changed.
 * RestoreDefaults and EndAuthority are the two that change state.
 */
#include "pki/certmgr/IssuingSettings.h"

#include "pki/keyfiles/KeyGeneration.h"
#include "pki/x509/X509Extension.h"
#include "runtime/text/HostText.h"

void IssuingSettings::RestoreDefaults() {
    const IssuingSettings defaults;
    validityDays = defaults.validityDays;
    validityOffsetDays = defaults.validityOffsetDays;
    keyBits = defaults.keyBits;
    hashName = defaults.hashName;
    requestSubjectPairs.clear();
    customExtensions.clear();
}

void IssuingSettings::EndAuthority(int madeBits) {
    // A handler may have set the usage of the next one meanwhile.
    if (MakesAuthority(madeBits) && keyUsageBits == madeBits) {
        keyUsageBits = 0;
    }
}

int IssuingSettings::GenerateNamedKey(KeyMaterial& key) const {
    // "DSS" anywhere in the provider's name overrides keyAlgorithm; the default name has none, so
    // keyAlgorithm then decides.
    const bool wantsDsa = provider.find("DSS") != provider.npos;
    return GenerateKeyByName(wantsDsa ? "DSA" : keyAlgorithm, keyBits, key);
}

int IssuingSettings::BuildExtensions(std::uint32_t codePage, ExtensionList& list,
                                     ByteString& errorText) const {
    // The view passed on below borrows from altNames, which has to live until BuildExtensionList
    // returns.
    SecretString altNames;
    RETURN_IF_ERROR(HostTextToUtf8(subjectAltNames, codePage, altNames));
    std::vector<CustomExtension> custom;
    for (const Extension& extension : customExtensions) {
        custom.push_back({extension.oid, extension.content, extension.critical});
    }
    return BuildExtensionList({altNames.View(), extendedKeyUsage, keyUsageBits, custom}, list,
                              errorText);
}

CertificateOrder IssuingSettings::StartOrder(int serial) const {
    return {.serial = static_cast<std::uint32_t>(serial),
            .notBeforeDays = validityOffsetDays,
            .notAfterDays = validityDays,
            .hashName = hashName};
}
