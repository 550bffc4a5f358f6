#include "ssh/sftp/SftpRequests.h"

#include <iterator>

#include "ssh/sftp/SftpAttributes.h"

using namespace sftp_message;

namespace {

constexpr struct OpenFlags {
    std::uint32_t upToVersion4;
    std::uint32_t access;
    std::uint32_t disposition;
} kOpenFlags[] = {
    // in the order of SftpOpenMode
    {0x01, 0x081, 0x2},  // read; read data and attributes, open existing
    {0x1A, 0x102, 0x1},  // write, create, truncate; write data and attributes, create or truncate
    {0x2A, 0x102, 0x0},  // write, create, exclusive; create new
    {0x02, 0x102, 0x2},  // write; open existing
    {0x0E, 0x106, 0xB},  // write, append, create; also append data, open or create
};
static_assert(std::size(kOpenFlags) == static_cast<std::size_t>(SftpOpenMode::Count));

}  // namespace

SshWriter OpenRequest(std::uint32_t version, std::string_view path, SftpOpenMode mode,
                      bool asText) {
    const OpenFlags& flags = kOpenFlags[static_cast<int>(mode)];
    SshWriter request(kOpen);
    request.Text(path);
    if (version >= 5) {
        request.U32(flags.access).U32(flags.disposition | (asText ? 0x20 : 0));
    } else {
        request.U32(flags.upToVersion4 | (asText && version == 4 ? 0x40 : 0));
    }
    SftpAttributes().Encode(0, version, request);
    return request;
}

SshWriter StatRequest(std::uint32_t version, std::string_view path, bool followsLinks,
                      std::uint32_t wanted) {
    SshWriter request(followsLinks ? kStat : kLstat);
    request.Text(path);
    if (version >= 4) {
        request.U32(wanted);
    }
    return request;
}

SshWriter MakeDirectoryRequest(std::uint32_t version, std::string_view path) {
    SshWriter request(kMkDir);
    SftpAttributes folder;
    folder.type = SftpAttributes::Type::Directory;
    folder.Encode(0, version, request.Text(path));
    return request;
}

SshWriter RenameRequest(std::uint32_t version, std::string_view from, std::string_view to) {
    SshWriter request(kRename);
    request.Text(from).Text(to);
    if (version >= 5) {
        request.U32(0);
    }
    return request;
}

SshWriter RealPathRequest(std::uint32_t version, std::string_view path, int control) {
    SshWriter request(kRealPath);
    request.Text(path);
    if (version >= 6 || control == 2 || control == 3) {
        request.U8(static_cast<std::uint8_t>(control));
    }
    return request;
}

SshWriter SetAttributesRequest(std::uint32_t version, std::string_view path,
                               std::string_view handle) {
    SshWriter request(version >= 4 ? kFsetStat : kSetStat);
    request.Text(version >= 4 ? handle : path);
    return request;
}
