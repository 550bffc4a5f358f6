// What the reader and the writer of PKCS#12 files share.
#pragma once

#include <string_view>

#include "pki/keyfiles/pkcs/Pbe.h"

namespace pkcs12 {

inline constexpr std::string_view kDataOid = "1.2.840.113549.1.7.1";
inline constexpr std::string_view kEncryptedDataOid = "1.2.840.113549.1.7.6";
inline constexpr std::string_view kKeyBagOid = "1.2.840.113549.1.12.10.1.1";
inline constexpr std::string_view kShroudedKeyBagOid = "1.2.840.113549.1.12.10.1.2";
inline constexpr std::string_view kCertBagOid = "1.2.840.113549.1.12.10.1.3";
inline constexpr std::string_view kX509CertificateOid = "1.2.840.113549.1.9.22.1";
inline constexpr std::string_view kFriendlyNameOid = "1.2.840.113549.1.9.20";
inline constexpr std::string_view kLocalKeyIdOid = "1.2.840.113549.1.9.21";

// The tag byte 0xA0: context-specific, constructed, number 0.
inline constexpr std::uint8_t kExplicitContent = DerTag::ContextConstructed(0);

// The defaults have a meaning in the format: a file that leaves out the count means 1. The writer
// relies on both defaults and names SHA-1 in its output. The salt is a view that the caller keeps
// alive.
struct MacParameters {
    std::string_view hashName = "SHA1";
    std::string_view salt{};
    int iterations = 1;
};

}  // namespace pkcs12

// The reader recomputes a MAC with this, and the writer creates one.
[[nodiscard]] int Pkcs12Mac(std::string_view bytes, const pkcs12::MacParameters& parameters,
                            std::string_view password, Pkcs12PasswordForm form, ByteString& out);
