// One thing that a store holds. Entries never change, and copies share their certificates and
// keys. Which certificate of an entry is selected is the business of whoever holds the selection.
#pragma once

#include <memory>
#include <string_view>

#include "pki/keyfiles/pkcs/Pkcs12Container.h"
#include "pki/keyfiles/pkcs/Pkcs7Collection.h"

class StoreEntry {
public:
    enum class Kind { Certificate, Container, Key, Collection, Pkcs11Key };

    explicit StoreEntry(CertificatePtr certificate);
    explicit StoreEntry(KeyPtr key);  // complete, as CompletePublicParts leaves it
    explicit StoreEntry(std::shared_ptr<const Pkcs12Container> container);
    explicit StoreEntry(std::shared_ptr<const Pkcs7Collection> collection);
    // The public key of a pair on a token, whose attributes say where that is. The certificate may
    // be null.
    StoreEntry(CertificatePtr certificate, KeyPtr tokenKey);

    Kind GetKind() const { return kind_; }

    // 0 for a key without certificate.
    int CertificateCount() const;
    // Null outside the count.
    CertificatePtr CertificateAt(int index) const;
    // The key that goes with a certificate: the private one if it is here, else its public key.
    // Without certificates, the entry's own key; null when there is none at all.
    KeyPtr KeyAt(int index) const;
    std::string_view FriendlyNameAt(int index) const;

    // Null for the other kinds.
    const Pkcs7Collection* GetCollection() const { return collection_.get(); }

private:
    const Pkcs12Container::Item* ItemAt(int index) const;

    Kind kind_;
    CertificatePtr certificate_;
    KeyPtr key_;
    std::shared_ptr<const Pkcs12Container> container_;
    std::shared_ptr<const Pkcs7Collection> collection_;
};
