/*
 * Translates the attributes of a file between the wire and one common set of fields. Decode reads
 * the flags, lets the version choose the layout, and then skips the extended pairs; Encode goes
 * the other way for the fields that the caller wants. Callers use the flags of version 4 for every
 * version, and EncodeVersion3 maps them to the older ones. The wire has no field names, so the
 * order of reads and writes is the format itself and must not change.
 */
#include "ssh/sftp/SftpAttributes.h"

#include <utility>

#include "runtime/text/TextHelpers.h"
#include "ssh/sftp/SftpProtocol.h"

namespace {

using Type = SftpAttributes::Type;

constexpr Failure kOwnerIsNoNumber{kSftpBadAttributes,
                                   "Owner and group must be numbers below SFTP version 4."};
constexpr Failure kTimeOutOfRange{kSftpBadAttributes,
                                  "Times must lie between 1970 and 2106 below SFTP version 4."};

Type TypeOfMode(std::uint32_t mode) {
    constexpr std::pair<std::uint32_t, Type> kTypes[] = {
        {0x1000, Type::Fifo},        {0x2000, Type::CharacterDevice}, {0x4000, Type::Directory},
        {0x6000, Type::BlockDevice}, {0xA000, Type::Symlink},         {0xC000, Type::Socket},
    };
    for (const auto& [bits, type] : kTypes) {
        // Compares all four type bits, since the values overlap: 0x6000 contains the bits of
        // 0x4000. Mode 0x41ED gives 0x4000, a directory. Bits not in the table, and none at all,
        // count as a regular file.
        if ((mode & 0xF000) == bits) {
            return type;
        }
    }
    return Type::Regular;
}

bool ParseId(std::string_view text, std::uint32_t& id) {
    std::uint64_t value = 0;
    // The limit of ten characters fits the longest id, 4294967295; 4294967296 passes it but fails
    // the last comparison. The id is written even on failure, so callers must look at the result
    // first.
    const bool isId =
        !text.empty() && text.size() <= 10 && ParseDecimalU64(text, value) && value <= UINT32_MAX;
    id = static_cast<std::uint32_t>(value);
    return isId;
}

}  // namespace

bool SftpAttributes::Decode(ByteReader& reader, std::uint32_t version) {
    *this = {};
    flags = reader.U32();
    version < 4 ? DecodeVersion3(reader) : DecodeLaterVersion(reader, version);
    // The pairs are read only to move past them, as more data may follow in the same reader. The
    // loop ends at the first failure, so a huge count in a short packet does not keep it running.
    for (std::uint32_t count = Has(kExtended) ? reader.U32() : 0; count > 0 && !reader.HasFailed();
         --count) {
        reader.Text();
        reader.Text();
    }
    present = !reader.HasFailed();
    return present;
}

void SftpAttributes::DecodeVersion3(ByteReader& reader) {
    size = Has(kSize) ? reader.U64() : 0;
    if (Has(kUidGid)) {
        owner = std::to_string(reader.U32());
        group = std::to_string(reader.U32());
    }
    permissions = Has(kPermissions) ? reader.U32() : 0;
    // The type has no field of its own here. Without permissions it comes out as Regular, which is
    // why IsKnownToBeFile asks for the type bits too.
    type = TypeOfMode(permissions);
    if (Has(kAccessTime)) {
        // One flag covers both times. The seconds are widened before the multiplication, because
        // 1700000000 * 1000 does not fit into 32 bits.
        accessTime = std::int64_t{reader.U32()} * 1000;
        modifiedTime = std::int64_t{reader.U32()} * 1000;
    }
}

void SftpAttributes::DecodeLaterVersion(ByteReader& reader, std::uint32_t version) {
    // A flag counts only from the version that has its field; bytes read for it in an older
    // version would shift all that follows.
    const auto has = [&](Flag flag, std::uint32_t since = 4) {
        return version >= since && Has(flag);
    };
    const auto readTime = [&](bool isThere) {
        const std::uint64_t seconds = isThere ? reader.U64() : 0;
        // The fraction of a second is skipped, so times stay in whole seconds.
        reader.Bytes(isThere && Has(kSubseconds) ? 4 : 0);
        // Multiplied unsigned, so that times before 1970 wrap correctly: -1 arrives as the largest
        // 64-bit number and comes out as -1000.
        return static_cast<std::int64_t>(seconds * 1000);
    };
    const auto readText = [&](bool isThere) { return isThere ? reader.Text() : ""; };
    type = static_cast<Type>(reader.U8());
    size = has(kSize) ? reader.U64() : 0;
    allocationSize = has(kAllocationSize, 6) ? reader.U64() : 0;
    owner = readText(has(kOwnerGroup));
    group = readText(has(kOwnerGroup));
    permissions = has(kPermissions) ? reader.U32() : 0;
    accessTime = readTime(has(kAccessTime));
    creationTime = readTime(has(kCreateTime));
    modifiedTime = readTime(has(kModifyTime));
    // The result is dropped, but the bytes must be read to reach the ACL.
    readTime(has(kChangeTime, 6));
    acl = readText(has(kAcl));
    attributeBits = has(kBits, 5) ? reader.U32() : 0;
    attributeBitsValid = has(kBits, 6) ? reader.U32() : 0;
    // No property shows the rest.
    reader.Bytes(has(kTextHint, 6) ? 1 : 0);
    readText(has(kMimeType, 6));
    reader.Bytes(has(kLinkCount, 6) ? 4 : 0);
    readText(has(kUntranslatedName, 6));
}

const Failure* SftpAttributes::EncodeVersion3(std::uint32_t wanted, SshWriter& writer) const {
    const bool hasOwner = (wanted & kOwnerGroup) != 0;
    const bool hasTimes = (wanted & (kAccessTime | kModifyTime)) != 0;
    // If either time is wanted, both are sent, since the old format has one flag for the pair.
    // Owner and modified time, 0x80 | 0x20, become 0x2 | 0x8.
    writer.U32((hasOwner ? kUidGid : 0U) | (wanted & kPermissions) | (hasTimes ? kAccessTime : 0U));
    if (hasOwner) {
        std::uint32_t uid = 0, gid = 0;
        if (!ParseId(owner, uid) || !ParseId(group, gid)) {
            // The flags are in the writer already, so after a failure its content is incomplete
            // and must not be sent.
            return &kOwnerIsNoNumber;
        }
        writer.U32(uid).U32(gid);
    }
    if ((wanted & kPermissions) != 0) {
        writer.U32(permissions);
    }
    if (hasTimes) {
        if (!std::in_range<std::uint32_t>(accessTime / 1000) ||
            !std::in_range<std::uint32_t>(modifiedTime / 1000)) {
            return &kTimeOutOfRange;
        }
        writer.U32(static_cast<std::uint32_t>(accessTime / 1000));
        writer.U32(static_cast<std::uint32_t>(modifiedTime / 1000));
    }
    return nullptr;
}

const Failure* SftpAttributes::Encode(std::uint32_t wanted, std::uint32_t version,
                                      SshWriter& writer) const {
    if (version < 4) {
        return EncodeVersion3(wanted, writer);
    }
    // The flags go out just as given. A flag without a field below, such as kSize, must not be in
    // wanted, or the reader would look for bytes that are not there.
    writer.U32(wanted).U8(static_cast<std::uint8_t>(type));
    if ((wanted & kOwnerGroup) != 0) {
        writer.Text(owner).Text(group);
    }
    if ((wanted & kPermissions) != 0) {
        writer.U32(permissions);
    }
    // The same order as in DecodeLaterVersion: access, creation, modification.
    const std::pair<Flag, std::int64_t> times[] = {
        {kAccessTime, accessTime}, {kCreateTime, creationTime}, {kModifyTime, modifiedTime}};
    for (const auto& [flag, millis] : times) {
        if ((wanted & flag) != 0) {
            writer.U64(static_cast<std::uint64_t>(millis / 1000));
        }
    }
    if ((wanted & kAcl) != 0) {
        writer.Text(acl);
    }
    return nullptr;
}
