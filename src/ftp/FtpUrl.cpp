#include "ftp/FtpUrl.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"

namespace {

int Decode(std::string_view text, ByteString& out) {
    RETURN_IF_ERROR(out.Assign(text));
    return out.PercentDecode();
}

// What follows the position; nothing for npos.
std::string_view Behind(std::string_view text, std::size_t position) {
    return position == text.npos ? "" : text.substr(position + 1);
}

}  // namespace

int FtpUrl::Parse(std::string_view text) {
    isSecure = text.starts_with("ftps");
    text.remove_prefix(text.find("://") + 3);
    const std::size_t slash = text.find('/');
    hasPath = slash != text.npos;
    RETURN_IF_ERROR(ParseAuthority(text.substr(0, slash)));
    return hasPath ? ParsePath(text.substr(slash)) : 0;
}

int FtpUrl::ParseAuthority(std::string_view text) {
    if (const std::size_t at = text.rfind('@'); at != text.npos) {
        const std::string_view login = text.substr(0, at);
        RETURN_IF_ERROR(Decode(login.substr(0, login.find(':')), user));
        RETURN_IF_ERROR(Decode(Behind(login, login.find(':')), password));
        text.remove_prefix(at + 1);
    }
    const std::size_t bracket = text.find(']');
    isIpv6 = text.starts_with('[') && bracket != text.npos;
    const std::size_t colon = text.find(':', isIpv6 ? bracket : 0);
    const std::string_view digits = Behind(text, colon);
    std::uint64_t number = isSecure ? 990 : 21;
    // What is no port must not lead to some other one.
    const bool isPort = digits.empty() || (digits.size() <= 5 && ParseDecimalU64(digits, number));
    port = isPort ? static_cast<int>(number) : 0;
    return Decode(isIpv6 ? text.substr(1, bracket - 1) : text.substr(0, colon), host);
}

int FtpUrl::ParsePath(std::string_view text) {
    const std::size_t semicolon = text.rfind(';');
    if (const std::string_view parameter = Behind(text, semicolon);
        parameter.starts_with("type=")) {
        const std::string_view type = Trimmed(parameter.substr(5));
        isBinary = EqualsNoCase(type.substr(0, type.find('+')), "i");
        text = text.substr(0, semicolon);
    }
    const std::size_t slash = text.rfind('/');
    RETURN_IF_ERROR(Decode(text.substr(0, std::max<std::size_t>(slash, 1)), path));
    return Decode(Behind(text, slash), file);
}
