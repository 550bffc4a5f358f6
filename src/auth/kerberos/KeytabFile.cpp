#include "auth/kerberos/KeytabFile.h"

#include <algorithm>

#include "auth/kerberos/KeyFileReader.h"
#include "runtime/io/FileHelpers.h"

int KerberosListEntry::Parse(std::string_view bytes, int fileVersion) {
    KeyFileReader reader;
    RETURN_IF_ERROR(reader.Assign(bytes));
    std::uint16_t count, keyType;
    std::string_view text;
    RETURN_IF_ERROR(reader.ReadU16(count));
    RETURN_IF_ERROR(reader.ReadCounted16(text));
    realm = text;
    RETURN_IF_ERROR(reader.Require(2 * count));
    for (int i = 0; i < count; i++) {
        RETURN_IF_ERROR(reader.ReadCounted16(text));
        name.append(i == 0 ? "" : "/").append(text);
    }
    RETURN_IF_ERROR(reader.Pass(fileVersion == 1 ? 4 : 8));  // the name type, and a time
    int shortVersion;
    RETURN_IF_ERROR(reader.ReadByte(shortVersion));
    RETURN_IF_ERROR(reader.ReadU16(keyType));
    RETURN_IF_ERROR(reader.ReadCounted16(text));
    // Zeros in place of the long version are what is left of a larger hole.
    if (reader.ReadU32(keyVersion) != 0 || keyVersion == 0) {
        keyVersion = shortVersion;
    }
    key.type = keyType;
    return key.bytes.Replace(text);
}

int KeytabFile::Load(std::string_view fileName, std::uint32_t codePage) {
    fileName_ = fileName;
    SecretString content;
    ByteString path;
    RETURN_IF_ERROR(PathToUtf8(fileName_, codePage, path));
    RETURN_IF_ERROR(ReadWholeFile(path.View(), content));
    return Parse(content.View());
}

int KeytabFile::Parse(std::string_view content) {
    KeyFileReader reader;
    RETURN_IF_ERROR(reader.Assign(content));
    fileLength_ = reader.Length();
    RETURN_IF_ERROR(reader.Pass(1));
    RETURN_IF_ERROR(reader.ReadByte(version_));
    while (reader.Remaining() > 0) {
        std::uint32_t field;
        RETURN_IF_ERROR(reader.ReadU32(field));
        const std::int64_t size = static_cast<std::int32_t>(field);  // negative for a hole
        if (size == 0) {
            break;
        }
        std::string_view bytes;
        RETURN_IF_ERROR(reader.ReadView(std::abs(size), bytes));
        if (size > 0) {
            if (const int code = entries_.emplace_back().Parse(bytes, version_); code != 0) {
                entries_.pop_back();
                return code;
            }
        }
    }
    return 0;
}

const KerberosListEntry* KeytabFile::SelectByEncType(int type,
                                                     const KerberosPrincipal& client) const {
    const bool hasOwn = std::ranges::any_of(
        entries_, [&](const KerberosListEntry& entry) { return entry.BelongsTo(client); });
    const KerberosListEntry* newest = nullptr;
    for (const KerberosListEntry& entry : entries_) {
        if (entry.key.type != type) {
            continue;
        }
        if (!hasOwn) {
            return &entry;
        }
        if (entry.BelongsTo(client) &&
            (newest == nullptr || entry.keyVersion >= newest->keyVersion)) {
            newest = &entry;
        }
    }
    return newest;
}
