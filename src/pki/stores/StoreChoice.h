// What a host has chosen whose properties name a store, its password and a subject one by one. He
// may leave it at the store: an operation then takes the first certificate in it.
#pragma once

#include <new>
#include <string>

#include "pki/keyfiles/StoreContents.h"
#include "runtime/ObjectBase.h"
#include "runtime/SecretString.h"

class StoreChoice {
public:
    // Of the user. Hosts find its name in their properties, so it alone asks for nothing.
    static constexpr std::string_view kDefaultStore = "MY";
    static bool IsDefaultStore(StoreType type, const SecretString& store,
                               const SecretString& password) {
        return type == StoreType::User && store.EqualsNoCase(kDefaultStore) && password.IsEmpty();
    }

    // Hosts give back the name that they were shown, which is that of the selection. That alone
    // ends no choice by subject.
    void NameStore(std::string_view store, bool isShown) {
        if (!isShown || isFirst_) {
            *this = {};
            isNamed_ = !store.empty();
        }
    }

    // The result of a choice by subject or bytes, which is returned. The owner has its text.
    int Note(int code, const ObjectBase& owner, bool takesAny = false) {
        *this = {};
        takesAny_ = takesAny;
        failure_ = code;
        failureText_ = code == 0 ? "" : owner.LastErrorText();
        return code;
    }

    // Whether there is a store and no selection from it, as far as the next operation goes.
    bool IsOpen() const { return isNamed_ || failure_ != 0; }
    // Whether the selection is the first one of a store that was named.
    bool IsFirst() const { return isFirst_; }
    // The same, or the host has asked for the empty subject.
    bool TakesAny() const { return isFirst_ || takesAny_; }

    void ForgetFailure() { failure_ = 0; }

    // For an operation that is about to use the selection. What could not be loaded never counts as
    // absent: that failure is the result until the host has chosen again.
    template <class SelectFirst>
    [[nodiscard]] int Complete(ObjectBase& owner, bool isDefaultStore, SelectFirst selectFirst) {
        if (!isNamed_ || isDefaultStore) {
            return failure_ == 0 ? 0 : owner.ReportFailure(failure_, failureText_);
        }
        int code = 0;
        try {
            code = selectFirst();
        } catch (const std::bad_alloc&) {
            code = owner.ReportFailure(kOutOfMemory);
        }
        *this = {};
        isNamed_ = code != 0;  // the next operation tries again, as the host has asked
        isFirst_ = code == 0;
        return code;
    }

private:
    bool isNamed_ = false;  // a store, and nothing in it
    bool isFirst_ = false;
    bool takesAny_ = false;
    int failure_ = 0;
    std::string failureText_;
};
