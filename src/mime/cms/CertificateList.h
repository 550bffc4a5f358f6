// The certificates of one role in a message: its signers, its recipients, those that may verify or
// decrypt it. An entry exists from its first GetOrCreateAt on.
//
// A failure leaves its text here. An entry that failed to load stays in the list, so that a list
// of expected signers never turns into the empty one, which accepts the message's own.
#pragma once

#include <memory>
#include <vector>

#include "pki/stores/CertificateSpec.h"

// How a host names a certificate: by store and subject, or by its encoded bytes.
struct CertificateDescription {
    std::string_view store = {};
    StoreType type = StoreType::User;
    std::string_view password = {};
    std::string_view subject = {};
    std::string_view encoded = {};
};

class CertificateList : public ObjectBase {
public:
    int Count() const { return static_cast<int>(entries_.size()); }
    bool IsEmpty() const { return entries_.empty(); }
    void Clear() { entries_.clear(); }
    // 432 for a negative count.
    [[nodiscard]] int SetCount(int count);

    // Both are null outside the list; the first also for an entry that does not exist yet.
    CertificateSpec* GetAt(int index) const;
    CertificateSpec* GetOrCreateAt(int index);
    // Null when the entry has not loaded a certificate.
    CertificatePtr CertificateAt(int index) const;
    KeyPtr KeyAt(int index) const;

    // These read the store. 432 outside the list.
    [[nodiscard]] int LoadAt(int index, const CertificateDescription& description);
    [[nodiscard]] int Add(const CertificateDescription& description);
    // These share what is selected there, with its key: no file is read and no key derived.
    [[nodiscard]] int LoadAt(int index, const CertStore& selection);
    [[nodiscard]] int Add(const CertStore& selection);
    [[nodiscard]] int CopyFrom(const CertificateList& source);

    // The certificate that the entry writes into messages, which for a bare key is made up. 281
    // when it has none.
    [[nodiscard]] int GetOwnCertificate(int index, CertificatePtr& certificate);

private:
    const CertStore* StoreAt(int index) const;

    std::vector<std::unique_ptr<CertificateSpec>> entries_;
};
