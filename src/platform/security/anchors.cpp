#include "platform/security/anchors.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/security/CredentialFolders.h"

namespace platform {

namespace {

struct KeptAnchors {
    std::mutex lock;
    std::optional<std::vector<NativeCertificate>> bundle;
    std::shared_ptr<const SystemTrust> system;
    std::string storesStamp;  // of the stores that `system` was made from
    Anchors listed;
    std::vector<std::string> list;  // what `listed` was made from
};

// Never destroyed: at the end of the process libcrypto may have shut down already.
KeptAnchors& Kept() {
    static auto* const kept = new KeptAnchors;
    return *kept;
}

Anchors NewAnchors(const LibCrypto& crypto) {
    Anchors anchors(crypto.X509_STORE_new(), crypto.X509_STORE_free);
    if (anchors != nullptr) {
        crypto.X509_STORE_set_check_issued(anchors.get(), IsIssuer);
    }
    return anchors;
}

void Add(const LibCrypto& crypto, const NativeCertificate& certificate, const Anchors& anchors) {
    if (certificate != nullptr && anchors != nullptr) {
        crypto.X509_STORE_add_cert(anchors.get(), certificate.get());
    }
}

// False at the end of the file; a damaged certificate is passed over.
bool ReadNext(const LibCrypto& crypto, BIO* file, std::vector<NativeCertificate>& certificates) {
    const ErrorQueueMark mark(crypto);
    const auto noPassword = [](char*, int, int, void*) { return -1; };  // rather than a prompt
    const NativeCertificate& certificate = certificates.emplace_back(
        crypto.PEM_read_bio_X509_AUX(file, nullptr, noPassword, nullptr), crypto.X509_free);
    const int reason = ERR_GET_REASON(crypto.ERR_peek_last_error());
    return certificate != nullptr || (reason != PEM_R_NO_START_LINE && reason != 0);
}

// By hand, since libcrypto's own loaders empty the error queue.
std::vector<NativeCertificate> ReadBundle(const LibCrypto& crypto) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> file(
        crypto.BIO_new_file(BundlePath().c_str(), "re"), crypto.BIO_free);
    std::vector<NativeCertificate> certificates;
    while (file != nullptr && ReadNext(crypto, file.get(), certificates)) {
    }
    return certificates;
}

// A store that can't be read vouches for nobody.
std::vector<NativeCertificate> ReadBothStores(const LibCrypto& crypto, const char* name) {
    std::vector<NativeCertificate> certificates;
    for (const StorePlace place : kStorePlaces) {
        std::vector<StoreRecord> records;
        if (ReadStore({place, name}, &records) == 0) {
            for (const StoreRecord& record : records) {
                certificates.push_back(DecodeCertificate(crypto, record.certificate));
            }
        }
    }
    return certificates;
}

std::shared_ptr<const SystemTrust> ReadSystemTrust(const LibCrypto& crypto,
                                                   const std::vector<NativeCertificate>& bundle) {
    auto trust = std::make_shared<SystemTrust>();
    trust->anchors = NewAnchors(crypto);
    for (const NativeCertificate& root : bundle) {
        Add(crypto, root, trust->anchors);
    }
    for (const NativeCertificate& root : ReadBothStores(crypto, "ROOT")) {
        Add(crypto, root, trust->anchors);
    }
    trust->candidates = ReadBothStores(crypto, "CA");
    return trust;
}

}  // namespace

NativeCertificate DecodeCertificate(const LibCrypto& crypto, std::string_view der) {
    const ErrorQueueMark mark(crypto);  // for each one: the queue is short, and drops its oldest
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    return {der.empty() ? nullptr : crypto.d2i_X509(nullptr, &bytes, std::ssize(der)),
            crypto.X509_free};
}

std::string BundlePath() {
    if (const char* path = secure_getenv("SSL_CERT_FILE"); path != nullptr) {
        return path;
    }
    const LibCrypto* crypto = LibCrypto::Load();
    return crypto == nullptr ? "" : crypto->X509_get_default_cert_file();
}

std::shared_ptr<const SystemTrust> CurrentSystemTrust(const LibCrypto& crypto) {
    // Taken first: a change during the reading then shows at the next call.
    std::string stamp;
    for (const StorePlace place : kStorePlaces) {
        stamp += StoreStamp({place, "ROOT"}) + StoreStamp({place, "CA"});
    }
    KeptAnchors& kept = Kept();
    const std::lock_guard guard(kept.lock);
    if (!kept.bundle) {
        kept.bundle = ReadBundle(crypto);
    }
    if (kept.system == nullptr || kept.system->anchors == nullptr || kept.storesStamp != stamp) {
        kept.system = ReadSystemTrust(crypto, *kept.bundle);
        kept.storesStamp = std::move(stamp);
    }
    return kept.system;
}

Anchors ListedAnchors(const LibCrypto& crypto, std::span<const std::string_view> certificates) {
    KeptAnchors& kept = Kept();
    if (const std::lock_guard guard(kept.lock);
        kept.listed != nullptr &&
        std::equal(certificates.begin(), certificates.end(), kept.list.begin(), kept.list.end())) {
        return kept.listed;
    }
    const Anchors anchors = NewAnchors(crypto);
    for (const std::string_view der : certificates) {
        Add(crypto, DecodeCertificate(crypto, der), anchors);
    }
    std::vector<std::string> list(certificates.begin(), certificates.end());
    const std::lock_guard guard(kept.lock);
    kept.list = std::move(list);
    kept.listed = anchors;
    return anchors;
}

}  // namespace platform
