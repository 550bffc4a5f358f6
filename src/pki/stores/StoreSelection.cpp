/*
 * Keeps a choice within shared store contents as two indexes, one for the entry and one for the
 * certificate inside it. The selecting methods search the entries and move both indexes together,
 * or leave them alone when they find nothing. The getters all go through GetSelectedEntry, whose
 * null for absent or empty contents is what IsEmpty tests. Comparison by subject ends in
 * MatchSubject, which folds the case and spelling of names first.
 */
#include "pki/stores/StoreSelection.h"

#include "pki/stores/token/SecurityKeyText.h"
#include "pki/x509/DistinguishedName.h"

namespace {

bool MeansAny(std::string_view subject) {
    return subject.empty() || subject == "*";
}

std::string_view SubjectOf(const CertificatePtr& certificate) {
    return certificate == nullptr ? std::string_view() : certificate->tbs.subject.View();
}

// A name in lower case, as it was written and normalised.
struct FoldedName {
    // A name that can't be normalised keeps an empty second form. Both comparisons skip an empty
    // one, else two unreadable names would count as equal and an unreadable part would be found in
    // every name.
    explicit FoldedName(std::string_view name) : text(name) {
        if (NormalizeDistinguishedName(name, normalised) != 0) {
            normalised.Clear();
        }
        text.ToLower();
        normalised.ToLower();
    }

    bool Equals(const FoldedName& other) const {
        return text.Equals(other.text) ||
               (!normalised.IsEmpty() && normalised.Equals(other.normalised));
    }
    bool Contains(const FoldedName& part) const {
        return text.Contains(part.text.View()) ||
               (!part.normalised.IsEmpty() && normalised.Contains(part.normalised.View()));
    }

    ByteString text, normalised;
};

}  // namespace

// An equal subject further down beats a partial one before it: for "cn=a" among "CN=ab" and "CN=a"
// the first is only noted as partial, and the result is 1.
int MatchSubject(std::span<const std::string_view> subjects, std::string_view wanted) {
    const FoldedName wantedName(wanted);
    int partialMatch = -1;
    for (int i = 0; i < std::ssize(subjects); i++) {
        // Skipped but still counted, so that the result fits the caller's list.
        if (subjects[i].empty()) {
            continue;
        }
        const FoldedName name(subjects[i]);
        if (MeansAny(wanted) || name.Equals(wantedName)) {
            return i;
        }
        if (partialMatch < 0 && name.Contains(wantedName)) {
            partialMatch = i;
        }
    }
    return partialMatch;
}

StoreSelection::StoreSelection(StoreEntry entry, StoreType type) {
    auto contents = std::make_shared<StoreContents>();
    contents->Assign({std::move(entry)}, type);
    contents_ = std::move(contents);
}

bool StoreSelection::SelectBySubject(std::string_view subject) {
    // With nothing to choose from this is no mismatch; callers learn from IsEmpty that there is
    // nothing.
    if (IsEmpty()) {
        return true;
    }
    const std::vector<StoreEntry>& entries = contents_->Entries();
    if (entries.size() == 1) {
        return !(IsContainer() || IsCollection()) || SelectInside(entries.front(), subject);
    }
    std::vector<std::string_view> subjects;
    // Among several entries each is judged by its first certificate alone; the others inside it
    // are not compared.
    for (const StoreEntry& entry : entries) {
        subjects.push_back(SubjectOf(entry.CertificateAt(0)));
    }
    const int index = MatchSubject(subjects, subject);
    if (index < 0 && !MeansAny(subject)) {
        return false;
    }
    // A negative index gets this far only for "" or "*", when no entry has a subject, as in a
    // store of bare keys. The first entry is taken then.
    entryIndex_ = index < 0 ? 0 : index;
    certificateIndex_ = 0;
    return true;
}

bool StoreSelection::SelectInside(const StoreEntry& entry, std::string_view subject) {
    std::vector<std::string_view> subjects;
    for (int i = 0; i < entry.CertificateCount(); i++) {
        // Some programs write the CA first.
        if (MeansAny(subject) && entry.KeyAt(i)->HasPrivateKey()) {
            certificateIndex_ = i;
            return true;
        }
        subjects.push_back(SubjectOf(entry.CertificateAt(i)));
    }
    // For "" and "*" this is reached only when no certificate in the entry has its private key,
    // and the first one is selected. With a CA at 0 and the owner of the key at 1, the loop has
    // already chosen 1.
    const int index = MeansAny(subject) ? 0 : MatchSubject(subjects, subject);
    if (index >= 0) {
        certificateIndex_ = index;
    }
    return index >= 0;
}

// The result names the entry only; the place inside it goes into certificateIndex_.
int StoreSelection::SelectByEncoded(std::string_view der) {
    for (int i = 0; !IsEmpty() && i < std::ssize(contents_->Entries()); i++) {
        const StoreEntry& entry = contents_->Entries()[i];
        for (int inside = 0; inside < entry.CertificateCount(); inside++) {
            if (entry.CertificateAt(inside)->encoded.Equals(der)) {
                entryIndex_ = i;
                certificateIndex_ = inside;
                return i;
            }
        }
    }
    return -1;
}

// HasPrivateKey in the loop condition ends the search before it starts if the selection already
// has its key, here or on a token. The indexes change only just before the return, so a search
// without success leaves them alone.
void StoreSelection::PreferKey() {
    for (int i = 0; !HasPrivateKey() && !IsEmpty() && i < std::ssize(contents_->Entries()); i++) {
        const StoreEntry& entry = contents_->Entries()[i];
        for (int inside = 0; inside < entry.CertificateCount(); inside++) {
            if (const KeyPtr key = entry.KeyAt(inside); key != nullptr && key->HasPrivateKey()) {
                entryIndex_ = i;
                certificateIndex_ = inside;
                return;
            }
        }
    }
}

const StoreEntry* StoreSelection::GetSelectedEntry() const {
    return contents_ == nullptr || contents_->Entries().empty()
               ? nullptr
               : &contents_->Entries()[entryIndex_];
}

CertificatePtr StoreSelection::GetSelected() const {
    return IsEmpty() ? nullptr : GetSelectedEntry()->CertificateAt(certificateIndex_);
}

KeyPtr StoreSelection::GetSelectedKey() const {
    return IsEmpty() ? nullptr : GetSelectedEntry()->KeyAt(certificateIndex_);
}

std::string_view StoreSelection::GetFriendlyName() const {
    return IsEmpty() ? std::string_view() : GetSelectedEntry()->FriendlyNameAt(certificateIndex_);
}

bool StoreSelection::HasPrivateKey() const {
    const KeyPtr key = GetSelectedKey();
    // For a token entry the handle noted in the key's fields decides, and 0 means none.
    if (IsPkcs11Key()) {
        return NumberInField(*key, SecurityKeyField::kPrivateKeyHandle) != 0;
    }
    return key != nullptr && key->HasPrivateKey();
}

std::string StoreSelection::MissingKeyNote() const {
    // The note is for a failed reading only. A store that never had a private key gives an empty
    // text, as does a selection that has its own.
    if (contents_ == nullptr || contents_->UnreadKey().empty() || HasPrivateKey()) {
        return {};
    }
    return " The store has a private key that could not be read (" + contents_->UnreadKey() + ").";
}

std::vector<CertificatePtr> StoreSelection::ListCertificates() const {
    std::vector<CertificatePtr> certificates;
    if (IsEmpty()) {
        return certificates;
    }
    for (const StoreEntry& entry : contents_->Entries()) {
        for (int i = 0; i < entry.CertificateCount(); i++) {
            certificates.push_back(entry.CertificateAt(i));
        }
    }
    return certificates;
}
