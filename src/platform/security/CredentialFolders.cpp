#include "platform/security/CredentialFolders.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdlib>

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/NativePath.h"
#include "platform/files/file.h"

namespace platform {

namespace {

constexpr std::int64_t kMaxFileSize = 1 << 20;

std::string& MachineStateFolder() {
    static std::string folder = STATE_FOLDER;
    return folder;
}

std::string AbsolutePathIn(const char* variable) {
    const char* path = secure_getenv(variable);
    return path != nullptr && path[0] == '/' ? path : "";
}

std::string HomeFolder() {
    if (std::string home = AbsolutePathIn("HOME"); !home.empty()) {
        return home;
    }
    passwd entry{};
    passwd* found = nullptr;
    std::string texts(16384, '\0');
    getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &found);
    return found != nullptr && found->pw_dir[0] == '/' ? found->pw_dir : "";
}

std::string UserDataFolder() {
    if (std::string folder = AbsolutePathIn("XDG_DATA_HOME"); !folder.empty()) {
        return folder;
    }
    const std::string home = HomeFolder();
    return home.empty() ? home : home + "/.local/share";
}

std::uint32_t MakeFolders(const std::string& path, mode_t rights, mode_t rightsAbove) {
    if (mkdir(path.c_str(), rights) == 0 || errno == EEXIST) {
        return 0;
    }
    const std::size_t slash = path.find_last_of('/');
    if (errno != ENOENT || slash == 0 || slash == path.npos) {
        return FailWith(errno);
    }
    if (const auto code = MakeFolders(path.substr(0, slash), rightsAbove, rightsAbove); code != 0) {
        return code;
    }
    return mkdir(path.c_str(), rights) == 0 || errno == EEXIST ? 0 : FailWith(errno);
}

}  // namespace

void MoveMachineStateFolder(std::string_view path) {
    MachineStateFolder() = path;
}

std::uint32_t CredentialFolder(StorePlace place, std::string_view part, std::string* path) {
    *path = place == StorePlace::User ? UserDataFolder() : MachineStateFolder();
    if (path->empty()) {
        return kFileNotFound;
    }
    path->append("/quorveledi/").append(part);
    return 0;
}

std::uint32_t MakeCredentialFolder(StorePlace place, const std::string& path, FileAccess access) {
    const mode_t usual = place == StorePlace::User ? 0700 : 0755;
    return MakeFolders(NativePath(path).Text(), access == FileAccess::Private ? 0700 : usual,
                       usual);
}

std::uint32_t ListVisibleNames(const std::string& folder, std::vector<std::string>* names) {
    names->clear();
    const std::uint32_t code = ListNames(folder, [&](std::string_view name) {
        if (!name.starts_with('.')) {
            names->emplace_back(name);
        }
        return true;
    });
    std::sort(names->begin(), names->end());
    return IsMissing(code) ? 0 : code;
}

std::string EscapeName(std::string_view name) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string escaped;
    for (const char c : name) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < ' ' || c == '/' || c == '\\' || c == '%' || (c == '.' && escaped.empty())) {
            escaped += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        } else {
            escaped += c;
        }
    }
    return escaped;
}

std::string UnescapeName(std::string_view escaped) {
    std::string name;
    for (std::size_t i = 0; i < escaped.size(); i++) {
        auto byte = static_cast<unsigned char>(escaped[i]);
        const char* digits = escaped.data() + i + 1;
        unsigned char decoded = 0;
        if (byte == '%' && escaped.size() - i > 2 &&
            std::from_chars(digits, digits + 2, decoded, 16).ptr == digits + 2) {
            byte = decoded;
            i += 2;
        }
        name += static_cast<char>(byte);
    }
    return name;
}

std::uint32_t ReadSmallFile(const std::string& path, std::string* content) {
    int fd = -1;
    if (const std::uint32_t code = OpenPath(path, FileMode::Read, false, &fd); code != 0) {
        return code;
    }
    const Descriptor file(fd);
    const std::int64_t size = FileSize(fd);
    if (size < 0 || size > kMaxFileSize) {
        return size < 0 ? LastError() : kBufferTooSmall;
    }
    content->resize(static_cast<std::size_t>(size));
    return ReadFully(fd, content->data(), content->size()) == size ? 0 : kGeneralFailure;
}

std::uint32_t WriteWithFields(const std::string& folder, const std::string& name,
                              std::string_view der, std::string_view fields, FileAccess access,
                              TakenName taken) {
    NamelessFile file;
    std::uint32_t code = file.Create(folder, access);
    for (const std::string_view piece : {der, std::string_view("\n"), fields}) {
        code = code != 0 ? code : file.Write(piece.data(), piece.size());
    }
    return code != 0 ? code : file.Publish(folder + "/" + name, taken);
}

std::string TakeLastField(std::string_view& content, std::string_view name) {
    if (content.size() < 2 || content.back() != '\n') {
        return {};
    }
    const std::size_t start = content.rfind('\n', content.size() - 2) + 1;
    const std::string_view line = content.substr(start, content.size() - 1 - start);
    if (start == 0 || !line.starts_with(name) || !line.substr(name.size()).starts_with('=')) {
        return {};
    }
    content = content.substr(0, start);
    return UnescapeName(line.substr(name.size() + 1));
}

}  // namespace platform
