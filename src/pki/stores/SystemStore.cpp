/*
 * Reads a named system store into a sorted list, finds certificates and their keys, and adds or
 * removes records. Open fills items_, which FindBySubject and FindByEncoded search. Holds, Add and
 * Remove go to the platform and leave the list as it is, so a change shows only after another
 * Open. Keys are kept apart from the certificates, under the name in keyName, and pass through
 * ReadNamedKey and SaveNamedKey as PKCS#8.
 */
#include "pki/stores/SystemStore.h"

#include <algorithm>
#include <map>

#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "pki/x509/DistinguishedName.h"
#include "platform/system.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Item = SystemStore::Item;
using ItemsByThumbprint = std::map<std::string, Item>;
using platform::StorePlace;
using platform::TakenName;

constexpr std::uint32_t kBadImportAction = 0x80070057;

std::string ThumbprintOf(const X509Certificate& certificate) {
    ByteString text;
    // Thrown rather than returned, so that an empty thumbprint never becomes the name of a record.
    // Methods that otherwise report by code can therefore throw here.
    if (certificate.Thumbprint("SHA256", text) != 0) {
        throw std::bad_alloc();
    }
    return std::string(text.View());
}

// Of two with the same encoding the first stays.
void Collect(std::string_view der, Item item, ItemsByThumbprint& items) {
    // An encoding that can't be parsed is left out, and the rest of the store still opens.
    if (X509Certificate::ParseBytes(der, item.certificate) == 0) {
        items.try_emplace(ThumbprintOf(*item.certificate), item);
    }
}

// A machine need not have one.
void CollectBundle(ItemsByThumbprint& items) {
    ByteString text, errorText;
    std::deque<PemBlock> blocks;
    if (ReadWholeFile(platform::BundlePath(), text) == 0 &&
        ParsePemBlocks(text.View(), blocks, errorText) == 0) {
        for (const PemBlock& block : blocks) {
            Collect(block.body.View(), {}, items);
        }
    }
}

ByteString Normalised(std::string_view name) {
    ByteString normalised;
    return NormalizeDistinguishedName(name, normalised) == 0 ? std::move(normalised) : ByteString();
}

template <class Test>
const Item* FindItem(const std::vector<Item>& items, Test test) {
    const auto found = std::find_if(items.begin(), items.end(), test);
    return found == items.end() ? nullptr : &*found;
}

const Item* FindSubject(const std::vector<Item>& items, std::string_view subject) {
    // Three passes over the whole list, each looser than the one before: the exact subject, the
    // normalised one, then a part of it in any case. A loose match near the front thus never hides
    // an exact one further back.
    const ByteString wanted(subject);
    const ByteString normalised = Normalised(subject);
    const Item* found =
        FindItem(items, [&](auto& item) { return item.certificate->tbs.subject.Equals(wanted); });
    if (found == nullptr && !normalised.IsEmpty()) {
        found = FindItem(items, [&](auto& item) {
            return Normalised(item.certificate->tbs.subject.View()).Equals(normalised);
        });
    }
    return found != nullptr ? found : FindItem(items, [&](auto& item) {
        return StrIStr(item.certificate->tbs.subject.Data(), wanted.Data()) != nullptr;
    });
}

bool FailsWhenThere(ImportAction action) {
    // The same encoding is never the newer one.
    return action == ImportAction::AddNew || action == ImportAction::AddNewer ||
           action == ImportAction::AddNewerAndInherit;
}

}  // namespace

std::uint32_t SystemStore::Open() {
    // Cleared first, so after a failed read the list is empty instead of out of date.
    items_.clear();
    std::vector<platform::StoreRecord> records;
    if (const std::uint32_t code = platform::ReadStore(name_, &records); code != 0) {
        return code;
    }
    ItemsByThumbprint items;
    for (const platform::StoreRecord& record : records) {
        Collect(record.certificate, {nullptr, record.keyName, record.friendlyName}, items);
    }
    // The bundle comes after the records: a certificate in both keeps the key name and friendly
    // name of its record, which the bundle doesn't have.
    if (EqualsNoCase(name_.name, "ROOT")) {
        CollectBundle(items);
    }
    for (auto& [thumbprint, item] : items) {
        items_.push_back(std::move(item));
    }
    // Latest start first, then those within their validity ahead of the rest. Starts on day 1
    // (valid), 3 (not valid) and 2 (valid) are sorted to 3, 2, 1 and end as 2, 1, 3. The second
    // step must be stable, too, or the order by start would be lost. Searches take the first
    // match, so this order decides between equal subjects.
    std::ranges::stable_sort(items_, std::greater(), [](const Item& item) {
        return item.certificate->tbs.notBefore.View();
    });
    // The form for ranges does not compile with clang 14 and the library of GCC 12.
    std::stable_partition(items_.begin(), items_.end(),
                          [](const Item& item) { return !item.certificate->IsOutsideValidity(); });
    return 0;
}

const Item* SystemStore::FindBySubject(std::string_view subject) const {
    constexpr std::string_view kPrefix = "CN=";
    const auto mayHaveKey = [this](const Item& item) {
        KeyPtr key;
        return FindKey(item, key) != 0 ||
               key != nullptr;  // whoever selects it hears of the failure
    };
    // Each round without a match drops one leading "CN=", so "CN=*" ends up as "*" unless a
    // subject matches it as it stands. An empty remainder finds nothing.
    while (!subject.empty()) {
        const Item* found =
            subject == "*" ? FindItem(items_, mayHaveKey) : FindSubject(items_, subject);
        if (found != nullptr || !subject.starts_with(kPrefix)) {
            return found;
        }
        subject.remove_prefix(kPrefix.size());
    }
    return nullptr;
}

const Item* SystemStore::FindByEncoded(std::string_view der) const {
    return FindItem(items_, [&](auto& item) { return item.certificate->encoded.Equals(der); });
}

// Tries the place of the store, then that of the user, and takes a key only if its public part is
// that of the certificate. A result of 0 with a null key means that there is none.
std::uint32_t SystemStore::FindKey(const Item& item, KeyPtr& key) const {
    std::uint32_t failure = 0;
    for (const StorePlace place : {name_.place, StorePlace::User}) {
        const std::uint32_t code = ReadNamedKey(place, item.keyName, key);
        if (code == 0 && HaveSamePublicKey(*key, item.certificate->tbs.publicKey.key)) {
            return 0;
        }
        // An absent, unreadable or foreign key just means to look further. Other codes are kept
        // and returned if the second place has no fitting key either.
        const bool isKnown = code == 0 || code == platform::kNoSuchKey || code == kBadKeyData;
        failure = isKnown ? failure : code;
    }
    key = nullptr;
    return failure;
}

bool SystemStore::Holds(const X509Certificate& certificate) const {
    platform::StoreRecord record;
    // Asks the platform, not items_, so a certificate known only from the bundle is not held.
    // Every failure counts as no.
    return platform::FindInStore(name_, ThumbprintOf(certificate), &record) == 0;
}

std::uint32_t SystemStore::Add(const Item& item, const KeyMaterial* key, int keyUsage,
                               ImportAction action) const {
    if (action < ImportAction::AddNew || action > ImportAction::AddNewerAndInherit) {
        return kBadImportAction;
    }
    platform::StoreRecord record{ThumbprintOf(*item.certificate),
                                 std::string(item.certificate->encoded.View()), item.keyName,
                                 item.friendlyName};
    platform::StoreRecord old;
    const bool isThere = platform::FindInStore(name_, record.thumbprint, &old) == 0;
    const bool keepsOld = FailsWhenThere(action) || action == ImportAction::UseExisting;
    // This code makes the steps below skip both key and certificate. At the end UseExisting turns
    // it into 0, while the actions in FailsWhenThere return it.
    std::uint32_t code = isThere && keepsOld ? platform::kCertificateExists : 0;
    // The key goes first, so that no reader finds the certificate without it.
    bool isNewKey = false;
    if (code == 0 && key != nullptr && key->HasPrivateKey()) {
        record.keyName = record.thumbprint;
        // Tried without replacing first, to learn whether the key is new: only a key that this
        // call created may be removed again if the certificate can't be added.
        code = SaveNamedKey(name_.place, record.keyName, *key, keyUsage, TakenName::Fail);
        isNewKey = code == 0;
        if (code == platform::kKeyExists) {
            code = SaveNamedKey(name_.place, record.keyName, *key, keyUsage, TakenName::Replace);
        }
    }
    // Comes after the key was saved, so that a new key's name goes before the inherited one. If no
    // certificate was there, old is empty and nothing is inherited.
    if (action == ImportAction::ReplaceAndInherit) {
        record.keyName = record.keyName.empty() ? old.keyName : record.keyName;
        record.friendlyName = record.friendlyName.empty() ? old.friendlyName : record.friendlyName;
    }
    if (code == 0) {
        code = platform::AddToStore(name_, record, keepsOld ? TakenName::Fail : TakenName::Replace);
    }
    // When the certificate turned up only after the check above, the key stays, as that record may
    // use the same name, the thumbprint.
    if (code != 0 && code != platform::kCertificateExists && isNewKey) {
        (void)platform::RemoveKey(name_.place, record.keyName);  // the first failure is the result
        // Removing the key may have changed the system's last error, so the first one is put back.
        platform::SetError(code);
    }
    return code == platform::kCertificateExists && !FailsWhenThere(action) ? 0 : code;
}

std::uint32_t SystemStore::Remove(const X509Certificate& certificate) const {
    const std::uint32_t code = platform::RemoveFromStore(name_, ThumbprintOf(certificate));
    if (code != platform::kNoSuchCertificate || !EqualsNoCase(name_.name, "ROOT")) {
        return code;
    }
    // A certificate that only the bundle supplies is listed by Open but has no record to remove.
    // The caller hears that access is denied, not that a certificate it can see doesn't exist.
    ItemsByThumbprint bundle;
    CollectBundle(bundle);
    return bundle.contains(ThumbprintOf(certificate)) ? platform::kAccessDenied : code;
}

std::uint32_t ReadNamedKey(StorePlace place, std::string_view name, KeyPtr& key, int* usage) {
    auto read = std::make_shared<KeyMaterial>();
    bool isKey = false;
    // The record is decoded inside the callback, into a key of its own. The caller's key is
    // replaced only after success, but usage is set as soon as a record was read, even if its key
    // proves unreadable.
    const std::uint32_t code = platform::ReadKey(place, name, [&](auto& record) {
        isKey = ReadPkcs8(*read, record.pkcs8, false, nullptr) == 0 && read->HasPrivateKey();
        if (usage != nullptr) {
            *usage = record.usage;
        }
    });
    if (code != 0 || !isKey) {
        return code != 0 ? code : kBadKeyData;
    }
    key = std::move(read);
    return 0;
}

std::uint32_t SaveNamedKey(StorePlace place, std::string_view name, const KeyMaterial& key,
                           int usage, TakenName taken) {
    SecretString pkcs8;
    // Encoding comes before the platform is asked, so a key that can't be encoded leaves one saved
    // under that name untouched.
    if (EncodePkcs8PrivateKey(key, pkcs8, false) != 0) {
        return kBadKeyData;
    }
    return platform::SaveKey(place, name, {pkcs8.View(), usage}, taken);
}
