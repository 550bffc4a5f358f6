// What a server tells of a file, in the form of any version.
#pragma once

#include <cstdint>
#include <string>

#include "ssh/SshProtocol.h"
#include "ssh/SshWire.h"

struct SftpAttributes {
    enum Flag : std::uint32_t {
        kSize = 0x1,
        kUidGid = 0x2,  // below version 4
        kPermissions = 0x4,
        kAccessTime = 0x8,  // below version 4, with the time of the last change
        kCreateTime = 0x10,
        kModifyTime = 0x20,
        kAcl = 0x40,
        kOwnerGroup = 0x80,
        kSubseconds = 0x100,
        kBits = 0x200,
        kAllocationSize = 0x400,
        kTextHint = 0x800,
        kMimeType = 0x1000,
        kLinkCount = 0x2000,
        kUntranslatedName = 0x4000,
        kChangeTime = 0x8000,
        kExtended = 0x80000000,
    };
    enum class Type : std::uint8_t {
        Regular = 1,
        Directory,
        Symlink,
        Special,
        Unknown,
        Socket,
        CharacterDevice,
        BlockDevice,
        Fifo,
    };

    std::uint32_t flags = 0;
    Type type = Type::Regular;
    std::uint64_t size = 0;
    std::uint64_t allocationSize = 0;
    std::string owner, group;  // below version 4, numbers
    std::uint32_t permissions = 0;
    // Milliseconds since 1970, in whole seconds.
    std::int64_t accessTime = 0, creationTime = 0, modifiedTime = 0;
    std::string acl;
    std::uint32_t attributeBits = 0, attributeBitsValid = 0;
    bool present = false;

    bool HasSize() const { return Has(kSize); }
    bool IsDirectory() const { return type == Type::Directory; }
    bool IsSymlink() const { return type == Type::Symlink; }
    // Below version 4 a server need not tell the type.
    bool IsKnownToBeFile(std::uint32_t version) const {
        return type == Type::Regular && (version >= 4 || (permissions & 0xF000) != 0);
    }

    // Replaces all fields; false when some are missing.
    bool Decode(ByteReader& reader, std::uint32_t version);
    // Writes the type and those of owner, permissions, times and ACL that `wanted` names, with the
    // flags of version 4. Null, or why the version cannot express them.
    const Failure* Encode(std::uint32_t wanted, std::uint32_t version, SshWriter& writer) const;

private:
    void DecodeVersion3(ByteReader& reader);
    void DecodeLaterVersion(ByteReader& reader, std::uint32_t version);
    const Failure* EncodeVersion3(std::uint32_t wanted, SshWriter& writer) const;
    bool Has(Flag flag) const { return (flags & flag) != 0; }
};
