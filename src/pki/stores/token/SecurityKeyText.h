// The store text of a key pair on a token: the path of the module on its first line, and a block
// with what tells slot, token and key from all others. The PIN is no part of it.
//
// The fields travel as the attributes of the public key. Reading a text never loads its module.
#pragma once

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/x509/X509Certificate.h"

inline constexpr std::string_view kSecurityKeyTag = "SECURITY KEY";

namespace SecurityKeyField {
inline constexpr std::string_view kModulePath = "PKCS11_DLL_PATH";
inline constexpr std::string_view kSlotId = "PKCS11_SLOT_ID";
inline constexpr std::string_view kSlotDescription = "PKCS11_SLOT_DESC";
inline constexpr std::string_view kSlotManufacturer = "PKCS11_MANUFACTURER_ID";
inline constexpr std::string_view kHardwareVersion = "PKCS11_HARDWARE_VERSION";
inline constexpr std::string_view kFirmwareVersion = "PKCS11_FIRMWARE_VERSION";
inline constexpr std::string_view kTokenLabel = "PKCS11_TOKEN_LABEL";
inline constexpr std::string_view kTokenManufacturer = "PKCS11_TOKEN_MANUFACTURER_ID";
inline constexpr std::string_view kTokenModel = "PKCS11_TOKEN_MODEL";
inline constexpr std::string_view kSerialNumber = "PKCS11_SERIAL_NUMBER";
inline constexpr std::string_view kPublicKeyPem = "PKCS11_PUBLIC_KEY_PEM";  // or the certificate
inline constexpr std::string_view kKeyId = "PKCS11_KEY_ID";
inline constexpr std::string_view kKeyLabel = "PKCS11_CERT_NAME";
inline constexpr std::string_view kPrivateKeyHandle = "PKCS11_PRIVATE_KEY_HANDLE";
inline constexpr std::string_view kPublicKeyHandle = "PKCS11_PUBLIC_KEY_HANDLE";
}  // namespace SecurityKeyField

// 202 when a field is missing.
[[nodiscard]] int WriteSecurityKeyText(const KeyMaterial& fields, ByteString& text);
// The certificate stays null where the token has none. 202 without a first line or with another
// number of fields, else the codes of PEM, DER and the public key.
[[nodiscard]] int ReadSecurityKeyText(std::string_view text, CertificatePtr& certificate,
                                      KeyPtr& key);

// 0 unless the field is a decimal number.
std::uint64_t NumberInField(const KeyMaterial& fields, std::string_view name);
