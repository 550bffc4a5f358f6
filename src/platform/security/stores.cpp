// The certificate stores of credentials.h.
#include <algorithm>

#include "platform/files/file.h"
#include "platform/security/CredentialFolders.h"
#include "platform/system.h"

namespace platform {

namespace {

// These exist even without a folder: ListStores names them first and FindFolder gives them a path.
constexpr std::string_view kStandardStores[] = {"MY", "ROOT", "CA"};

// Folds ASCII letters alone, whatever the locale, so "my" equals "MY" while other bytes must match
// exactly.
bool IsSameName(std::string_view left, std::string_view right) {
    const auto fold = [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; };
    return std::ranges::equal(left, right, {}, fold, fold);
}

// What is missing is no folder.
std::uint32_t CheckFolder(const std::string& path, bool* isFolder) {
    FileInfo info;
    const std::uint32_t code = QueryFile(path, &info);
    *isFolder = code == 0 && info.directory;
    return IsMissing(code) ? 0 : code;
}

// The folder of a standard store need not be there yet.
std::uint32_t FindFolder(const StoreName& store, std::string* folder) {
    std::string stores;
    std::vector<std::string> names;
    std::uint32_t code = CredentialFolder(store.place, "stores/", &stores);
    code = code != 0 ? code : ListVisibleNames(stores, &names);
    if (code != 0) {
        return code;
    }
    // Existing folders come before the standard names, so a request for "my" finds a folder "My"
    // rather than a second one called "MY". The comparison uses the unescaped name, but the path
    // keeps the name as it is on disk. A plain file with a matching name is passed over.
    for (const std::string& name : names) {
        bool isFolder = false;
        if (!IsSameName(UnescapeName(name), store.name)) {
            continue;
        }
        if (code = CheckFolder(stores + name, &isFolder); code != 0 || isFolder) {
            *folder = stores + name;
            return code;
        }
    }
    for (const std::string_view name : kStandardStores) {
        if (IsSameName(name, store.name)) {
            *folder = stores.append(name);
            return 0;
        }
    }
    return kFileNotFound;
}

// Keeps other files in the folder from being taken for records; a single upper-case digit or a
// suffix is enough to rule a name out.
bool IsThumbprint(std::string_view name) {
    return name.size() == 64 && name.find_first_not_of("0123456789abcdef") == name.npos;
}

std::uint32_t ListThumbprints(const StoreName& store, std::string* folder,
                              std::vector<std::string>* thumbprints) {
    std::uint32_t code = FindFolder(store, folder);
    code = code != 0 ? code : ListVisibleNames(*folder, thumbprints);
    std::erase_if(*thumbprints, std::not_fn(IsThumbprint));
    return code;
}

std::uint32_t ReadRecord(const std::string& folder, std::string_view thumbprint,
                         StoreRecord* record) {
    std::string content;
    if (const auto code = ReadSmallFile(folder + "/" + EscapeName(thumbprint), &content);
        code != 0) {
        return IsMissing(code) ? kNoSuchCertificate : code;
    }
    std::string_view rest = content;
    record->thumbprint = thumbprint;
    // Fields come off the end, so name goes before key, the reverse of the order in which
    // AddToStore writes them.
    record->friendlyName = TakeLastField(rest, "name");
    record->keyName = TakeLastField(rest, "key");
    // When a field was taken, one byte still parts the certificate from the fields and is dropped:
    // a rest of 1001 bytes gives a certificate of 1000. Content without fields is the certificate
    // as a whole.
    record->certificate = rest.substr(0, rest.size() - (rest.size() < content.size() ? 1 : 0));
    return 0;
}

}  // namespace

// Folders "my" and "Backup" give MY, ROOT, CA, Backup, since "my" is already known. The first
// error is kept and stops further additions, but the names found so far stay in the list.
std::uint32_t ListStores(StorePlace place, std::vector<std::string>* names) {
    names->assign(std::begin(kStandardStores), std::end(kStandardStores));
    std::string stores;
    std::vector<std::string> folders;
    std::uint32_t code = CredentialFolder(place, "stores/", &stores);
    code = code != 0 ? code : ListVisibleNames(stores, &folders);
    for (const std::string& folder : folders) {
        const std::string name = UnescapeName(folder);
        const auto isSame = [&](const std::string& known) { return IsSameName(known, name); };
        bool isFolder = false;
        if (std::ranges::none_of(*names, isSame)) {
            code = code != 0 ? code : CheckFolder(stores + folder, &isFolder);
        }
        if (isFolder) {
            names->push_back(name);
        }
    }
    return code;
}

// Also succeeds for a standard store whose folder has yet to be made.
std::uint32_t CheckStore(const StoreName& store) {
    std::string folder;
    return FindFolder(store, &folder);
}

std::uint32_t ReadStore(const StoreName& store, std::vector<StoreRecord>* records) {
    records->clear();
    std::string folder;
    std::vector<std::string> thumbprints;
    if (const std::uint32_t code = ListThumbprints(store, &folder, &thumbprints); code != 0) {
        return code;
    }
    for (const std::string& thumbprint : thumbprints) {
        StoreRecord record;
        const std::uint32_t code = ReadRecord(folder, thumbprint, &record);
        if (code == 0) {
            records->push_back(std::move(record));
        } else if (code != kNoSuchCertificate) {  // another process may have removed it meanwhile
            // Records read before the error stay in the vector, so callers must go by the code and
            // not by whether it is empty.
            return code;
        }
    }
    return 0;
}

std::uint32_t FindInStore(const StoreName& store, std::string_view thumbprint,
                          StoreRecord* record) {
    std::string folder;
    const std::uint32_t code = FindFolder(store, &folder);
    // The thumbprint is the caller's and has not passed IsThumbprint; EscapeName turns it into the
    // file name, as in AddToStore and RemoveFromStore. A missing store gives the code of
    // FindFolder, a missing record kNoSuchCertificate.
    return code != 0 ? code : ReadRecord(folder, thumbprint, record);
}

std::uint32_t AddToStore(const StoreName& store, const StoreRecord& record, TakenName taken) {
    std::string folder;
    std::uint32_t code = FindFolder(store, &folder);
    // FindFolder may have returned a path that is not there yet, so the folder is made before the
    // write.
    code = code != 0 ? code : MakeCredentialFolder(store.place, folder, FileAccess::Usual);
    if (code != 0) {
        return code;
    }
    const std::string fields =
        "key=" + EscapeName(record.keyName) + "\nname=" + EscapeName(record.friendlyName) + "\n";
    // Whether a record that is already there counts as an error depends on taken, which is passed
    // through.
    code = WriteWithFields(folder, EscapeName(record.thumbprint), record.certificate, fields,
                           FileAccess::Usual, taken);
    return code == kAlreadyExists ? kCertificateExists : code;
}

std::uint32_t RemoveFromStore(const StoreName& store, std::string_view thumbprint) {
    std::string folder;
    if (const std::uint32_t code = FindFolder(store, &folder); code != 0) {
        return code;
    }
    const std::uint32_t code = RemoveFile(folder + "/" + EscapeName(thumbprint));
    return IsMissing(code) ? kNoSuchCertificate : code;
}

// Two stamps are compared to see whether a store has changed, without reading a certificate. The
// code and the folder come first, so a store that fails has a stamp too. A record of 1200 bytes
// modified at 5 adds its thumbprint and "1200@5"; one that vanishes after the listing adds
// nothing.
std::string StoreStamp(const StoreName& store) {
    std::string folder;
    std::vector<std::string> thumbprints;
    std::string stamp = std::to_string(ListThumbprints(store, &folder, &thumbprints)) + folder;
    for (const std::string& thumbprint : thumbprints) {
        FileInfo info;
        if (QueryFile(folder + "/" + thumbprint, &info) == 0) {
            stamp += thumbprint + std::to_string(info.size) + "@" + std::to_string(info.modified);
        }
    }
    return stamp + "\n";
}

}  // namespace platform
