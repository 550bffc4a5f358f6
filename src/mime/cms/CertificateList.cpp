/*
 * Keeps a row of slots, each empty or owning one CertificateSpec, and reads certificates and keys
 * through the store that an entry has open. Loading and copying create the entry on demand, let it
 * do the work and pass its result to the list by ReportResultOf. CertificateAt and KeyAt create
 * nothing: an empty slot, an entry without a store and an index outside the list all give null.
 */
#include "mime/cms/CertificateList.h"

namespace {

constexpr Failure kNegativeCount{kBadArgument, "The count can not be a negative number."};
constexpr Failure kBadIndex{kBadArgument,
                            "The index can not be a negative number or bigger than the count."};
constexpr Failure kNoCertificate{281, kNothingSelected.text};

}  // namespace

int CertificateList::SetCount(int count) {
    if (count < 0) {
        return ReportFailure(kNegativeCount);
    }
    // New slots are empty. Shrinking destroys the entries beyond the count, so pointers to them
    // from GetAt are no longer valid.
    entries_.resize(static_cast<std::size_t>(count));
    return 0;
}

CertificateSpec* CertificateList::GetAt(int index) const {
    return index < 0 || index >= Count() ? nullptr
                                         : entries_[static_cast<std::size_t>(index)].get();
}

CertificateSpec* CertificateList::GetOrCreateAt(int index) {
    // GetAt gives null for an empty slot and for a bad index alike, so the range is checked first.
    if (index >= 0 && index < Count() && GetAt(index) == nullptr) {
        entries_[static_cast<std::size_t>(index)] = std::make_unique<CertificateSpec>();
    }
    return GetAt(index);
}

const CertStore* CertificateList::StoreAt(int index) const {
    const CertificateSpec* entry = GetAt(index);
    return entry == nullptr || entry->Manager() == nullptr ? nullptr : &entry->Manager()->Store();
}

CertificatePtr CertificateList::CertificateAt(int index) const {
    const CertStore* store = StoreAt(index);
    return store == nullptr ? nullptr : store->GetSelected();
}

KeyPtr CertificateList::KeyAt(int index) const {
    const CertStore* store = StoreAt(index);
    return store == nullptr ? nullptr : store->GetSelectedKey();
}

int CertificateList::LoadAt(int index, const CertificateDescription& description) {
    CertificateSpec* entry = GetOrCreateAt(index);
    if (entry == nullptr) {
        return ReportFailure(kBadIndex);
    }
    entry->SetCodePage(GetCodePage());
    const int code = entry->Load(description.store, description.type, description.password,
                                 description.subject, description.encoded);
    return ReportResultOf(*this, *entry, code);
}

int CertificateList::LoadAt(int index, const CertStore& selection) {
    CertificateSpec* entry = GetOrCreateAt(index);
    if (entry == nullptr) {
        return ReportFailure(kBadIndex);
    }
    return ReportResultOf(*this, *entry, entry->ShareSelection(selection));
}

int CertificateList::Add(const CertificateDescription& description) {
    // The slot is made before loading, so the index is in range, and the count grows even when
    // loading fails.
    entries_.emplace_back();
    return LoadAt(Count() - 1, description);
}

int CertificateList::Add(const CertStore& selection) {
    entries_.emplace_back();
    return LoadAt(Count() - 1, selection);
}

int CertificateList::CopyFrom(const CertificateList& source) {
    RETURN_IF_ERROR(SetCount(source.Count()));
    for (int index = 0; index < Count(); ++index) {
        if (source.GetAt(index) == nullptr) {
            // An empty slot must empty ours too, or an old certificate would stay at this index.
            // Copying stops at the first failure; later slots then keep what they had.
            entries_[static_cast<std::size_t>(index)].reset();
            continue;
        }
        CertificateSpec& entry = *GetOrCreateAt(index);
        RETURN_IF_ERROR(ReportResultOf(*this, entry, entry.CopyFrom(*source.GetAt(index))));
    }
    return 0;
}

int CertificateList::GetOwnCertificate(int index, CertificatePtr& certificate) {
    certificate = CertificateAt(index);
    if (certificate != nullptr) {
        return 0;
    }
    // A key without a certificate goes on: the entry encodes one, which is parsed below. Having a
    // key also proves that GetAt isn't null.
    if (KeyAt(index) == nullptr) {
        return ReportFailure(kNoCertificate);
    }
    CertificateSpec& entry = *GetAt(index);
    ByteString der;
    RETURN_IF_ERROR(ReportResultOf(*this, entry, entry.GetEncoded(der)));
    return ReportResult(*this, X509Certificate::ParseFromDer(der, certificate));
}
