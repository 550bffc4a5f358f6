// Who we are and whom the system trusts: the certificates and keys of the user and the machine,
// which are kept in folders, and the chain engine over the verifier of libcrypto.
// Certificates are DER. Revocation is not checked, and nothing is fetched.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/NamelessFile.h"

namespace platform {

// --- Stores and named keys. Results are 0 or a published number; reading creates nothing. ---

inline constexpr std::uint32_t kNoSuchCertificate = 0x80092004;
inline constexpr std::uint32_t kCertificateExists = 0x80092005;
inline constexpr std::uint32_t kNoSuchKey = 0x80090016;
inline constexpr std::uint32_t kKeyExists = 0x8009000F;

enum class StorePlace { User, Machine };

// MY, ROOT and CA always exist, and others when their folder does: else kFileNotFound.
struct StoreName {
    StorePlace place = StorePlace::User;
    std::string name;  // in any case
};

struct StoreRecord {
    std::string thumbprint;  // SHA-256 in lower-case hex, which names the file
    std::string certificate;
    std::string keyName;
    std::string friendlyName;
};

[[nodiscard]] std::uint32_t ListStores(StorePlace place, std::vector<std::string>* names);
[[nodiscard]] std::uint32_t CheckStore(const StoreName& store);
// In the order of the thumbprints.
[[nodiscard]] std::uint32_t ReadStore(const StoreName& store, std::vector<StoreRecord>* records);
[[nodiscard]] std::uint32_t FindInStore(const StoreName& store, std::string_view thumbprint,
                                        StoreRecord* record);
[[nodiscard]] std::uint32_t AddToStore(const StoreName& store, const StoreRecord& record,
                                       TakenName taken);
[[nodiscard]] std::uint32_t RemoveFromStore(const StoreName& store, std::string_view thumbprint);

// The distribution's PEM file of roots, or the one that SSL_CERT_FILE names; empty when unknown.
std::string BundlePath();

struct KeyRecord {
    std::string_view pkcs8;
    int usage = 0;
};

// In the order of the names.
[[nodiscard]] std::uint32_t ListKeys(StorePlace place, std::vector<std::string>* names);
// The record is wiped when `use` returns.
[[nodiscard]] std::uint32_t ReadKey(StorePlace place, std::string_view name,
                                    const std::function<void(const KeyRecord&)>& use);
[[nodiscard]] std::uint32_t SaveKey(StorePlace place, std::string_view name, const KeyRecord& key,
                                    TakenName taken);
[[nodiscard]] std::uint32_t RemoveKey(StorePlace place, std::string_view name);

// For tests, which must not touch the machine's own: call it while no other thread runs.
void MoveMachineStateFolder(std::string_view path);

// --- The chain engine. ---

// What is wrong with a chain, as the bits that hosts read.
inline constexpr std::uint32_t kTrustBadTime = 0x1;
inline constexpr std::uint32_t kTrustBadSignature = 0x8;
inline constexpr std::uint32_t kTrustWrongUse = 0x10;
inline constexpr std::uint32_t kTrustUntrustedRoot = 0x20;
inline constexpr std::uint32_t kTrustOtherError = 0x100;
inline constexpr std::uint32_t kTrustBasicConstraints = 0x400;
inline constexpr std::uint32_t kTrustNoRoot = 0x10000;
inline constexpr std::uint32_t kTrustTooWeak = 0x100000;  // a key or a signature

enum class CertificateUse { Any, Server, Client };

// What the keys of a chain, and the signatures below its anchor, must be worth.
struct ChainStrength {
    static constexpr std::uint32_t kRsa = 1, kDsa = 2, kEcdsa = 4;

    int securityLevel = 0;          // libssl's: 1 wants 80 bits, 2 wants 112, 0 asks for nothing
    std::uint32_t sha1Signers = 0;  // the kinds of keys whose SHA-1 passes whatever the level
};

struct ChainRequest {
    std::string_view leaf;
    // Untrusted, in any order. Those that are not needed or not readable do no harm.
    std::span<const std::string_view> candidates = {};
    // The only anchors, self-signed or not. Without a list they are the bundle, as it was when the
    // process first needed it, and both ROOT stores; both CA stores are then candidates too.
    std::optional<std::span<const std::string_view>> trusted = {};
    CertificateUse use = CertificateUse::Any;
    ChainStrength strength = {};
    // Without an anchor a chain proves nothing, and its signatures are only checked if this is off.
    bool needsAnchor = true;
    std::int64_t timeMillis = 0;
};

struct Chain {
    // The leaf first, and then ten issuers at most. Empty when the leaf is not readable, or there
    // is no libcrypto.
    std::vector<std::string> certificates;
    // All that is wrong, not only the first. The chain is good when no bit is set.
    std::uint32_t trustErrors = kTrustOtherError;
    std::vector<std::string> nameConstraints;  // those extensions of the issuers
};

// Whether libcrypto has shut down, as it does when `main` has returned. What it has made may then
// only be destroyed.
bool HasCryptoEnded();

// Any thread may call these, and finds its libcrypto error queue as it was.
Chain BuildChain(const ChainRequest& request);
// Whether a certificate request, in DER, is signed with the key that it is for.
bool IsRequestSigned(std::string_view der);

}  // namespace platform
