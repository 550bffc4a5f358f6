// One certificate or key out of the contents of a store. The contents never change and are shared,
// so a copy costs nothing, and stays as it is whatever happens to the original.
#pragma once

#include <memory>
#include <span>

#include "pki/keyfiles/StoreContents.h"

// The index of the first subject that equals the wanted one, in any case, order and spelling; else
// of the first that contains it; else -1. Empty subjects never match, "*" and "" match any other.
int MatchSubject(std::span<const std::string_view> subjects, std::string_view wanted);

class StoreSelection {
public:
    StoreSelection() = default;
    // The first entry shows until another is selected.
    explicit StoreSelection(std::shared_ptr<const StoreContents> contents)
        : contents_(std::move(contents)) {}
    StoreSelection(StoreEntry entry, StoreType type);

    // Both leave the selection as it is when nothing matches. A single certificate or key matches
    // every subject.
    [[nodiscard]] bool SelectBySubject(std::string_view subject);
    // The index of the entry with that DER, or -1.
    int SelectByEncoded(std::string_view der);
    // The first one that has its private key, unless the selection has its own, or none has.
    void PreferKey();

    // Null when there is none.
    const StoreContents* Contents() const { return contents_.get(); }
    const StoreEntry* GetSelectedEntry() const;
    CertificatePtr GetSelected() const;
    // With its private part, if the store has that.
    KeyPtr GetSelectedKey() const;
    std::string_view GetFriendlyName() const;

    bool IsEmpty() const { return GetSelectedEntry() == nullptr; }
    bool IsContainer() const { return Is(StoreEntry::Kind::Container) && !IsKey(); }
    bool IsCollection() const { return Is(StoreEntry::Kind::Collection); }
    bool IsPkcs11Key() const { return Is(StoreEntry::Kind::Pkcs11Key); }
    // A key without certificate that is not on a token.
    bool IsKey() const { return !IsEmpty() && !IsPkcs11Key() && GetSelected() == nullptr; }
    // Here or on a token.
    bool HasPrivateKey() const;

    // Why the private key isn't there although the store has one, as a sentence with a blank in
    // front, for the texts of failures that want it; else empty.
    std::string MissingKeyNote() const;

    // Those of all entries, in their order.
    std::vector<CertificatePtr> ListCertificates() const;

private:
    bool Is(StoreEntry::Kind kind) const {
        return !IsEmpty() && GetSelectedEntry()->GetKind() == kind;
    }
    bool SelectInside(const StoreEntry& entry, std::string_view subject);

    std::shared_ptr<const StoreContents> contents_;
    int entryIndex_ = 0;
    int certificateIndex_ = 0;  // inside the entry
};
