#include "platform/anchors.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <string>
#include <vector>

namespace platform {

namespace {

struct KeptAnchors {
    std::mutex lock;
    Anchors system;
    Anchors listed;
    std::vector<std::string> list;  // what `listed` was made from
};

// Never destroyed: at the end of the process libcrypto may have shut down already.
KeptAnchors& Kept() {
    static auto* const kept = new KeptAnchors;
    return *kept;
}

Anchors NewAnchors(const LibCrypto& crypto) {
    return {crypto.X509_STORE_new(), crypto.X509_STORE_free};
}

void Add(const LibCrypto& crypto, const NativeCertificate& certificate, const Anchors& anchors) {
    if (certificate != nullptr && anchors != nullptr) {
        crypto.X509_STORE_add_cert(anchors.get(), certificate.get());
    }
}

// False at the end of the file; a damaged certificate is passed over.
bool AddNext(const LibCrypto& crypto, BIO* file, const Anchors& anchors) {
    const ErrorQueueMark mark(crypto);
    const auto noPassword = [](char*, int, int, void*) { return -1; };  // rather than a prompt
    const NativeCertificate certificate(
        crypto.PEM_read_bio_X509_AUX(file, nullptr, noPassword, nullptr), crypto.X509_free);
    Add(crypto, certificate, anchors);
    const int reason = ERR_GET_REASON(crypto.ERR_peek_last_error());
    return certificate != nullptr || (reason != PEM_R_NO_START_LINE && reason != 0);
}

// By hand, since libcrypto's own loaders empty the error queue.
Anchors ReadBundle(const LibCrypto& crypto) {
    const char* path = secure_getenv("SSL_CERT_FILE");
    const std::unique_ptr<BIO, decltype(&BIO_free)> file(
        crypto.BIO_new_file(path != nullptr ? path : crypto.X509_get_default_cert_file(), "re"),
        crypto.BIO_free);
    Anchors anchors = NewAnchors(crypto);
    while (file != nullptr && AddNext(crypto, file.get(), anchors)) {
    }
    return anchors;
}

}  // namespace

NativeCertificate DecodeCertificate(const LibCrypto& crypto, std::string_view der) {
    const ErrorQueueMark mark(crypto);  // for each one: the queue is short, and drops its oldest
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    return {der.empty() ? nullptr : crypto.d2i_X509(nullptr, &bytes, std::ssize(der)),
            crypto.X509_free};
}

Anchors SystemAnchors(const LibCrypto& crypto) {
    KeptAnchors& kept = Kept();
    const std::lock_guard guard(kept.lock);
    if (kept.system == nullptr) {
        kept.system = ReadBundle(crypto);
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
