// "ftp://user:password@host:port/path/file;type=i", or the same with "ftps".
#pragma once

#include <optional>
#include <string_view>

#include "runtime/SecretString.h"

struct FtpUrl {
    static bool IsUrl(std::string_view text) {
        return text.starts_with("ftp://") || text.starts_with("ftps://");
    }
    // Of a text that is one. The parts are percent-decoded, so they may hold anything.
    [[nodiscard]] int Parse(std::string_view text);

    bool isSecure = false;
    ByteString user;
    SecretString password;
    ByteString host;
    bool isIpv6 = false;
    int port = 0;
    bool hasPath = false;
    ByteString path;
    ByteString file;
    bool isBinary = false;

private:
    int ParseAuthority(std::string_view text);
    int ParsePath(std::string_view text);
};
