// Those for whom a message is encrypted, as the host names them. Each message loads them anew.
// Encoded bytes hold until a store or a subject is written; without a subject, a store that is
// named gives its first certificate.
#pragma once

#include <algorithm>
#include <deque>

#include "mime/cms/CertificateList.h"

class RecipientList : public ObjectBase {
public:
    static constexpr int kMostRecipients = 128;

    struct Recipient {
        SecretString encoded, store, password, subject;
        StoreType type = StoreType::User;
    };

    int Count() const { return static_cast<int>(recipients_.size()); }
    // Cut to 0 to 128.
    void SetCount(int count) {
        isFresh_ = true;
        recipients_.resize(static_cast<std::size_t>(std::clamp(count, 0, kMostRecipients)));
    }
    // The list has the text of a failure.
    [[nodiscard]] int AddTo(CertificateList& list, int index) const {
        const Recipient& one = At(index);
        const bool takesFirst = one.subject.IsEmpty() && NamesStore(one);
        return list.Add(CertificateDescription{one.store.View(), one.type, one.password.View(),
                                               takesFirst ? "*" : one.subject.View(),
                                               one.encoded.View()});
    }

    // --- The properties; their rows check the index. ---
    template <auto kField>
    int GetBytes(int index, std::string_view& bytes) const {
        bytes = (At(index).*kField).View();
        return 0;
    }
    template <auto kField>
    [[nodiscard]] int SetBytes(int index, std::string_view bytes) {
        Recipient& one = At(index);
        isFresh_ = true;
        RETURN_IF_ERROR((one.*kField).Replace(bytes));
        if ((kField == &Recipient::store && NamesStore(one)) ||
            (kField == &Recipient::subject && !bytes.empty())) {
            one.encoded.Wipe();
        }
        return 0;
    }
    template <auto kField>
    const char* GetText(int index) const {
        return (At(index).*kField).Data();
    }
    template <auto kField>
    [[nodiscard]] int SetText(int index, const char* text) {
        return SetBytes<kField>(index, ViewOf(text));
    }
    StoreType GetStoreType(int index) const { return At(index).type; }
    void SetStoreType(int index, StoreType type) { At(index).type = type; }

    // Whether any of it was written since the last reset of its owner, which keeps it.
    bool IsFresh() const { return isFresh_; }
    void Age() { isFresh_ = false; }

private:
    static bool NamesStore(const Recipient& one) {
        return !one.store.IsEmpty() && !one.store.EqualsNoCase(CertManager::kDefaultStore);
    }
    const Recipient& At(int index) const { return recipients_[static_cast<std::size_t>(index)]; }
    Recipient& At(int index) { return recipients_[static_cast<std::size_t>(index)]; }

    std::deque<Recipient> recipients_;
    bool isFresh_ = false;
};
