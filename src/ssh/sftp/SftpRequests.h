// The requests whose form depends on the version. Each is its type and its fields: length and id
// are added when it is sent.
#pragma once

#include "ssh/SshWire.h"
#include "ssh/sftp/SftpProtocol.h"

enum class SftpOpenMode : std::uint8_t {
    Read,
    Replace,
    CreateNew,
    WriteExisting,
    Append,
    Count,
};

// With `asText`, from version 4 on, the server converts line ends and ignores offsets.
SshWriter OpenRequest(std::uint32_t version, std::string_view path, SftpOpenMode mode, bool asText);
SshWriter StatRequest(std::uint32_t version, std::string_view path, bool followsLinks = true,
                      std::uint32_t wanted = 0xFFFF);
SshWriter MakeDirectoryRequest(std::uint32_t version, std::string_view path);
SshWriter RenameRequest(std::uint32_t version, std::string_view from, std::string_view to);
SshWriter RealPathRequest(std::uint32_t version, std::string_view path, int control);
// Without the attributes, which follow: by handle from version 4 on, else by path.
SshWriter SetAttributesRequest(std::uint32_t version, std::string_view path,
                               std::string_view handle);
