// The names of the fields of a profile that mean something to AS2. A profile may hold others too.
#pragma once

#include <cstddef>
#include <iterator>

namespace profile {

inline constexpr char kOrganization[] = "Organization";
inline constexpr char kUrl[] = "Url";
inline constexpr char kEmail[] = "Email";
inline constexpr char kAsyncMdnUrl[] = "AsyncMDNUrl";

// Flags. These two are true when they are missing.
inline constexpr char kRequestMdnSigned[] = "RequestMDNSigned";
inline constexpr char kRequestMdnSynchronous[] = "RequestMDNSynchronous";
inline constexpr char kRequestMdn[] = "RequestMDN";
inline constexpr char kRequireSign[] = "RequireSign";
inline constexpr char kRequireEncrypt[] = "RequireEncrypt";
inline constexpr char kOptionSign[] = "OptionSign";
inline constexpr char kOptionEncrypt[] = "OptionEncrypt";
inline constexpr char kOptionCompress[] = "OptionCompress";

// Each certificate is named by four fields.
enum class Role { Signing, Encryption, Ssl, Count };
struct CertificateFields {
    const char *store, *type, *password, *subject;
};
inline constexpr CertificateFields kCertificateFields[] = {
    {"SigningCert", "SigningCertStoreType", "SigningCertPassword", "SigningCertSubject"},
    {"EncryptionCert", "EncryptionCertStoreType", "EncryptionCertPassword",
     "EncryptionCertSubject"},
    {"SSLCert", "SSLCertStoreType", "SSLCertPassword", "SSLCertSubject"},
};
static_assert(std::size(kCertificateFields) == static_cast<std::size_t>(Role::Count));
constexpr const CertificateFields& FieldsOf(Role role) {
    return kCertificateFields[static_cast<int>(role)];
}

// The folders of a partner. All but the last are made with a new one.
enum class Folder { Incoming, Logs, Outgoing, Pending, PendingInfo, Sent, Deleted, Count };
inline constexpr const char* kFolderNames[] = {"Incoming",    "Logs", "Outgoing", "Pending",
                                               "PendingInfo", "Sent", "Deleted"};
static_assert(std::size(kFolderNames) == static_cast<std::size_t>(Folder::Count));

}  // namespace profile
