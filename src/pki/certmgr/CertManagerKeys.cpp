// The named keys of a CertManager.
#include "pki/certmgr/CertManager.h"
#include "pki/certmgr/CertManagerEvents.h"
#include "pki/keyfiles/KeyGeneration.h"
#include "pki/stores/StoreTypes.h"

namespace {

using platform::StorePlace;

constexpr Failure kKeyNameTaken{
    221, "Could not create new key: A key with the same name already exists"};
constexpr Failure kKeyNotDeleted{221, "Could not delete key"};
constexpr Failure kNoKeyCreated{221, "Without a name this needs a key that CreateKey has made"};
constexpr Failure kNoNamedKey{221, "Could not find key"};

// Store types for which PlaceOf has no place keep their named keys with the user's.
StorePlace KeyPlaceOf(StoreType type) {
    return PlaceOf(type).value_or(StorePlace::User);
}

}  // namespace

int CertManager::CreateKey(const char* name) {
    if (KeyPtr old; !replacesKey_ && ReadNamedKey(StorePlace::User, name, old) == 0) {
        return ReportFailure(kKeyNameTaken);
    }
    const auto key = std::make_shared<KeyMaterial>();
    // The old key goes before the new one is made, so after a failed generation FindKey with an
    // empty name reports that there is none instead of returning a stale key.
    createdKey_ = nullptr;
    RETURN_IF_ERROR(ReportResult(*this, issuing_.GenerateNamedKey(*key)));
    // Set before the name is looked at: a key without a name is kept only here, and one whose save
    // fails below can still be found by the empty name.
    createdKey_ = key;
    if (IsEmptyStr(name)) {
        return 0;
    }
    const std::uint32_t number =
        SaveNamedKey(KeyPlaceOf(storeType_), name, *key, keyType_,
                     replacesKey_ ? platform::TakenName::Replace : platform::TakenName::Fail);
    return number == platform::kKeyExists
               ? ReportFailure(kKeyNameTaken)
               : ReportResult(*this, static_cast<int>(number), "Could not create new key");
}

int CertManager::DeleteKey(const char* name) {
    const std::uint32_t number = platform::RemoveKey(KeyPlaceOf(storeType_), name);
    return number == 0 ? 0 : ReportSystemFailure(*this, kKeyNotDeleted, number);
}

// The empty name stands for the key of the last CreateKey, which the host can read.
int CertManager::FindKey(std::string_view name, KeyPtr& key) {
    if (name.empty()) {
        key = createdKey_;
        return key != nullptr ? 0 : ReportFailure(kNoKeyCreated);
    }
    // Starting at kNoSuchKey makes the first round read. The user's place is tried only if the
    // first one lacks the name; any other error ends the search and is reported.
    std::uint32_t number = platform::kNoSuchKey;
    for (const StorePlace place : {KeyPlaceOf(storeType_), StorePlace::User}) {
        number = number == platform::kNoSuchKey ? ReadNamedKey(place, name, key) : number;
    }
    return number == 0 ? 0 : ReportSystemFailure(*this, kNoNamedKey, number);
}

int CertManager::ListKeys(const char*& lines) {
    lines = "";
    std::vector<std::string> names;
    if (const std::uint32_t number = platform::ListKeys(StorePlace::User, &names); number != 0) {
        return ReportSystemFailure(*this, {221, "Could not acquire CSP"}, number);
    }
    ByteString text;
    for (std::string& name : names) {
        KeyPtr key = std::make_shared<KeyMaterial>();
        int usage = 0;
        // A key that can't be read doesn't stop the listing. It gets a line and an event with an
        // empty name and usage 0.
        if (ReadNamedKey(StorePlace::User, name, key, &usage) != 0) {
            name.clear();
            usage = 0;
        }
        const ByteString algorithm(KeyAlgorithmNameOf(*key));
        const int bits = KeySizeInBits(*key);
        RETURN_IF_ERROR(text.Append(name));
        RETURN_IF_ERROR(text.AppendFormat("\t%d\t%s\t0x%x\r\n", usage, algorithm.Data(), bits));
        RaiseEvent(kKeyListEvent, name.c_str(), usage, algorithm, bits);
    }
    // The member keeps the text alive after the return, so the caller's pointer holds until the
    // next listing of keys, stores or certificates replaces it. Sizes are in hex: 2048 bits read
    // 0x800.
    listText_ = std::move(text);
    lines = listText_.Data();
    return 0;
}
