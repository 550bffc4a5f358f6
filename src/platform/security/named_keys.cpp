// The named keys of credentials.h.
#include <cstdlib>
#include <cstring>

#include "platform/files/file.h"
#include "platform/security/CredentialFolders.h"
#include "platform/system.h"

namespace platform {

namespace {

// The destructor runs on every way out of ReadKey, also when the callback throws. A plain memset
// just before the memory is freed could be optimized away, which explicit_bzero rules out.
struct WipedText {
    std::string text;
    ~WipedText() { explicit_bzero(text.data(), text.size()); }
};

// An empty name stops here, because the path would otherwise be that of the folder "keys/" itself,
// which RemoveKey would hand on to RemoveFile.
std::uint32_t KeyPath(StorePlace place, std::string_view name, std::string* path) {
    return name.empty() ? kNoSuchKey : CredentialFolder(place, "keys/" + EscapeName(name), path);
}

}  // namespace

std::uint32_t ListKeys(StorePlace place, std::vector<std::string>* names) {
    std::string folder;
    std::uint32_t code = CredentialFolder(place, "keys", &folder);
    code = code != 0 ? code : ListVisibleNames(folder, names);
    for (std::string& name : *names) {
        // SaveKey names the files with EscapeName, so the names are turned back into what ReadKey
        // and RemoveKey take.
        name = UnescapeName(name);
    }
    return code;
}

std::uint32_t ReadKey(StorePlace place, std::string_view name,
                      const std::function<void(const KeyRecord&)>& use) {
    std::string path;
    WipedText content;
    std::uint32_t code = KeyPath(place, name, &path);
    code = code != 0 ? code : ReadSmallFile(path, &content.text);
    if (code != 0) {
        return IsMissing(code) ? kNoSuchKey : code;
    }
    std::string_view rest = content.text;
    const std::string usage = TakeLastField(rest, "usage");
    // When a usage was found, one more byte is cut off the end of the key. Without one nothing is
    // cut, and strtol makes the empty text a usage of 0.
    rest.remove_suffix(usage.empty() ? 0 : 1);
    use({rest, static_cast<int>(std::strtol(usage.c_str(), nullptr, 10))});
    return 0;
}

std::uint32_t SaveKey(StorePlace place, std::string_view name, const KeyRecord& key,
                      TakenName taken) {
    std::string folder;
    // An empty name is invalid here, while a lookup through KeyPath reports it as a missing key.
    std::uint32_t code = name.empty() ? kInvalidName : CredentialFolder(place, "keys", &folder);
    code = code != 0 ? code : MakeCredentialFolder(place, folder, FileAccess::Private);
    if (code != 0) {
        return code;
    }
    code = WriteWithFields(folder, EscapeName(name), key.pkcs8,
                           "usage=" + std::to_string(key.usage) + "\n", FileAccess::Private, taken);
    return code == kAlreadyExists ? kKeyExists : code;
}

std::uint32_t RemoveKey(StorePlace place, std::string_view name) {
    std::string path;
    std::uint32_t code = KeyPath(place, name, &path);
    code = code != 0 ? code : RemoveFile(path);
    return IsMissing(code) ? kNoSuchKey : code;
}

}  // namespace platform
