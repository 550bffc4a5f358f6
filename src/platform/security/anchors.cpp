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

// What could be read, and whether that is all. Damage looks like a moment without memory, so what
// isn't whole serves once, and is read again for the next chain.
struct Certificates {
    std::vector<NativeCertificate> list;
    bool isWhole = true;
};

struct KeptAnchors {
    std::mutex lock;
    std::optional<Certificates> bundle;
    std::shared_ptr<const SystemTrust> system;  // null unless all of it could be read
    std::string storesStamp;                    // of the stores that `system` was made from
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

// False when there is no such certificate, or no memory.
bool Add(const LibCrypto& crypto, const NativeCertificate& certificate, const Anchors& anchors) {
    return certificate != nullptr && anchors != nullptr &&
           crypto.X509_STORE_add_cert(anchors.get(), certificate.get()) == 1;
}

// By hand, since libcrypto's own loaders empty the error queue.
Certificates ReadBundle(const LibCrypto& crypto) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> file(
        crypto.BIO_new_file(BundlePath().c_str(), "re"), crypto.BIO_free);
    const auto noPassword = [](char*, int, int, void*) { return -1; };  // rather than a prompt
    Certificates bundle;
    bundle.isWhole = file != nullptr;
    int reason = 0;
    while (file != nullptr && reason != PEM_R_NO_START_LINE && reason != ERR_R_MALLOC_FAILURE) {
        const ErrorQueueMark mark(crypto);
        NativeCertificate certificate(
            crypto.PEM_read_bio_X509_AUX(file.get(), nullptr, noPassword, nullptr),
            crypto.X509_free);
        if (certificate != nullptr) {
            bundle.list.push_back(std::move(certificate));
            continue;
        }
        const unsigned long error = crypto.ERR_peek_last_error();
        reason = error == 0 ? ERR_R_MALLOC_FAILURE : ERR_GET_REASON(error);
        bundle.isWhole &= reason == PEM_R_NO_START_LINE;  // which is the end of the file
    }
    return bundle;
}

// A store that can't be read vouches for nobody.
Certificates ReadBothStores(const LibCrypto& crypto, const char* name) {
    Certificates certificates;
    for (const StorePlace place : kStorePlaces) {
        std::vector<StoreRecord> records;
        if (ReadStore({place, name}, &records) != 0) {
            certificates.isWhole = false;
            continue;
        }
        for (const StoreRecord& record : records) {
            certificates.list.push_back(DecodeCertificate(crypto, record.certificate));
            certificates.isWhole &= certificates.list.back() != nullptr;
        }
    }
    return certificates;
}

std::shared_ptr<const SystemTrust> ReadSystemTrust(const LibCrypto& crypto,
                                                   const Certificates& bundle, bool& isWhole) {
    auto trust = std::make_shared<SystemTrust>();
    trust->anchors = NewAnchors(crypto);
    const Certificates roots = ReadBothStores(crypto, "ROOT");
    Certificates others = ReadBothStores(crypto, "CA");
    isWhole = bundle.isWhole && roots.isWhole && others.isWhole;
    for (const Certificates* source : {&bundle, &roots}) {
        for (const NativeCertificate& root : source->list) {
            isWhole &= Add(crypto, root, trust->anchors);
        }
    }
    trust->candidates = std::move(others.list);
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
    if (kept.system != nullptr && kept.storesStamp == stamp) {
        return kept.system;
    }
    if (!kept.bundle || !kept.bundle->isWhole) {
        kept.bundle = ReadBundle(crypto);
    }
    bool isWhole = false;
    const std::shared_ptr<const SystemTrust> trust = ReadSystemTrust(crypto, *kept.bundle, isWhole);
    kept.system = isWhole ? trust : nullptr;
    kept.storesStamp = std::move(stamp);
    return trust;
}

Anchors ListedAnchors(const LibCrypto& crypto, std::span<const std::string_view> certificates) {
    KeptAnchors& kept = Kept();
    if (const std::lock_guard guard(kept.lock);
        kept.listed != nullptr &&
        std::equal(certificates.begin(), certificates.end(), kept.list.begin(), kept.list.end())) {
        return kept.listed;
    }
    const Anchors anchors = NewAnchors(crypto);
    bool isWhole = true;
    for (const std::string_view der : certificates) {
        isWhole &= Add(crypto, DecodeCertificate(crypto, der), anchors);
    }
    std::vector<std::string> list(certificates.begin(), certificates.end());
    const std::lock_guard guard(kept.lock);
    kept.list = std::move(list);
    kept.listed = isWhole ? anchors : nullptr;
    return anchors;
}

}  // namespace platform
