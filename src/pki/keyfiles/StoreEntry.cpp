/*
 * Offers the certificates and keys of every kind of entry under one index. The constructors fill
 * the pointers that fit the kind, and the accessors go by which pointer is set, not by the kind.
 * CertificateCount sets the range that ItemAt and CertificateAt check against.
 */
#include "pki/keyfiles/StoreEntry.h"

#include <utility>

StoreEntry::StoreEntry(CertificatePtr certificate)
    : kind_(Kind::Certificate), certificate_(std::move(certificate)) {}

StoreEntry::StoreEntry(KeyPtr key) : kind_(Kind::Key), key_(std::move(key)) {}

StoreEntry::StoreEntry(std::shared_ptr<const Pkcs12Container> container)
    : kind_(Kind::Container), container_(std::move(container)) {
    // A container with keys but no certificates behaves like a bare key: its first key becomes the
    // entry's own.
    if (container_->Items().empty() && !container_->Keys().empty()) {
        key_ = container_->Keys().front();
    }
}

StoreEntry::StoreEntry(std::shared_ptr<const Pkcs7Collection> collection)
    : kind_(Kind::Collection), collection_(std::move(collection)) {}

StoreEntry::StoreEntry(CertificatePtr certificate, KeyPtr tokenKey)
    : kind_(Kind::Pkcs11Key), certificate_(std::move(certificate)), key_(std::move(tokenKey)) {}

int StoreEntry::CertificateCount() const {
    if (container_ != nullptr) {
        return static_cast<int>(container_->Items().size());
    }
    if (collection_ != nullptr) {
        return static_cast<int>(collection_->Certificates().size());
    }
    return certificate_ == nullptr ? 0 : 1;
}

const Pkcs12Container::Item* StoreEntry::ItemAt(int index) const {
    return container_ != nullptr && index >= 0 && index < CertificateCount()
               ? &container_->Items()[static_cast<std::size_t>(index)]
               : nullptr;
}

CertificatePtr StoreEntry::CertificateAt(int index) const {
    if (index < 0 || index >= CertificateCount()) {
        return nullptr;
    }
    if (collection_ != nullptr) {
        return collection_->Certificates()[static_cast<std::size_t>(index)];
    }
    // ItemAt can't be null here, as the index was checked above and there is a container.
    return container_ != nullptr ? ItemAt(index)->certificate : certificate_;
}

KeyPtr StoreEntry::KeyAt(int index) const {
    // The entry's own key answers for any index, so KeyAt(0) works although the count of a bare
    // key is 0.
    if (key_ != nullptr) {
        return key_;
    }
    if (const auto* item = ItemAt(index); item != nullptr && item->key != nullptr) {
        return item->key;
    }
    const CertificatePtr certificate = CertificateAt(index);
    // Points at the key inside the certificate but shares ownership of the certificate, which
    // therefore lives as long as the key is held, without a copy.
    return certificate == nullptr ? nullptr : KeyPtr(certificate, &certificate->tbs.publicKey.key);
}

std::string_view StoreEntry::FriendlyNameAt(int index) const {
    const auto* item = ItemAt(index);
    return item == nullptr ? std::string_view() : item->friendlyName;
}
