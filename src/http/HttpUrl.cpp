#include "http/HttpUrl.h"

#include <algorithm>

#include "auth/AuthText.h"
#include "http/HttpText.h"
#include "runtime/text/TextHelpers.h"

namespace {

struct SafeCharacters {
    consteval explicit SafeCharacters(std::string_view signs) {
        for (std::size_t i = 0; i < std::size(table); ++i) {
            const auto c = static_cast<char>(0x20 + i);
            table[i] = IsAsciiLetter(c) || IsAsciiDigit(c) || signs.find(c) != signs.npos;
        }
    }
    std::uint8_t table[96]{};
};

constexpr SafeCharacters kSafeInPath("&*-./@_");
constexpr SafeCharacters kSafeInQuery("&*-.=@_");

// As all readers of URLs have it: whoever checks the host must see the one that we connect to.
constexpr char kAuthorityEnds[] = "/?#\\";

// The position of the colon behind the scheme, if there is one.
std::size_t FindSchemeEnd(std::string_view text) {
    const std::size_t at = text.find_first_of(":/?#\\");
    return at != text.npos && text[at] == ':' ? at : text.npos;
}

// Without the slashes, what looks like a scheme may be the user.
std::size_t FindAuthority(std::string_view text) {
    const std::size_t afterScheme = FindSchemeEnd(text) + 1;  // 0 without one
    return text.substr(afterScheme).starts_with("//") ? afterScheme + 2 : 0;
}

// With its colon; 0 for anything else.
int ReadPort(std::string_view text) {
    const std::string_view digits = text.substr(1);
    const bool isPort = text.starts_with(':') && std::ranges::all_of(digits, IsAsciiDigit);
    const int port = isPort ? LeadingNumber(digits) : 0;
    return port <= 65535 ? port : 0;
}

void ReadAuthority(std::string_view authority, ParsedUrl& parsed) {
    if (const std::size_t at = authority.rfind('@'); at != authority.npos) {
        parsed.password = authority.substr(0, at);
        parsed.user = TakeUntil(parsed.password, ':');
        authority.remove_prefix(at + 1);
    }
    std::size_t hostEnd = 0;
    HttpUrl& url = parsed.url;
    if (authority.starts_with('[') && authority.find(']') != authority.npos) {
        url.host = authority.substr(1, authority.find(']') - 1);
        hostEnd = url.host.size() + 2;
    } else {
        hostEnd = std::min(authority.find(':'), authority.size());
        url.host = authority.substr(0, hostEnd);
    }
    const std::string_view port = authority.substr(hostEnd);
    url.port = port.empty() || port == ":" ? url.DefaultPort() : ReadPort(port);
}

// Both end with a slash; there is nothing above the root.
std::string_view FolderAbove(std::string_view folder) {
    folder.remove_suffix(folder.empty() ? 0 : 1);
    return folder.substr(0, folder.rfind('/') + 1);
}

std::string ResolveReference(std::string_view reference, std::string_view base) {
    if (reference.starts_with('/')) {
        return std::string(reference);
    }
    base = TakeUntil(base, '?');
    if (!reference.starts_with('?')) {
        base = base.substr(0, base.rfind('/') + 1);
    }
    while (reference.starts_with("./") || reference.starts_with("../")) {
        base = reference[1] == '.' ? FolderAbove(base) : base;
        TakeUntil(reference, '/');
    }
    return std::string(base.empty() ? "/" : base).append(reference);
}

}  // namespace

bool HttpUrl::IsHttp() const {
    return EqualsNoCase(scheme, "http");
}

bool HttpUrl::IsHttps() const {
    return EqualsNoCase(scheme, "https");
}

bool HttpUrl::IsSafe() const {
    return !HasBlankOrControl(host) && !HasBlankOrControl(scheme) && port > 0;
}

bool HttpUrl::HasServerOf(const HttpUrl& other) const {
    return EqualsNoCase(host, other.host) && port == other.port;
}

bool HttpUrl::HasOriginOf(const HttpUrl& other) const {
    return EqualsNoCase(scheme, other.scheme) && HasServerOf(other);
}

std::string HttpUrl::Authority(int impliedPort) const {
    const std::string name = HasIPv6Host() ? '[' + host.substr(0, host.find('%')) + ']' : host;
    return port == impliedPort ? name : name + ':' + std::to_string(port);
}

std::string HttpUrl::Target() const {
    std::string target;
    for (const char c : std::string_view(path).substr(0, path.find('#'))) {
        if (IsBlankOrControl(c)) {
            target += FormatText("%%%02X", static_cast<unsigned>(c));
        } else {
            target += c;
        }
    }
    return target;
}

std::string HttpUrl::AbsoluteTarget() const {
    return scheme + "://" + Authority(DefaultPort()) + Target();
}

ParsedUrl ParseUrl(std::string_view text, const HttpUrl& current, bool isRedirect) {
    ParsedUrl parsed{isRedirect ? current : HttpUrl(), {}, {}};
    HttpUrl& url = parsed.url;
    if (const std::size_t colon = FindSchemeEnd(text); colon != text.npos) {
        url.scheme = colon == 0 ? std::string_view(current.scheme) : text.substr(0, colon);
        url.port = url.DefaultPort();
        url.path.clear();
        text.remove_prefix(colon + 1);
    }
    const bool namesServer = text.starts_with("//");
    if (namesServer) {
        text.remove_prefix(2);
    } else if (isRedirect) {
        url.path = ResolveReference(text, url.path);
        return parsed;
    }
    const std::string_view authority = text.substr(0, text.find_first_of(kAuthorityEnds));
    ReadAuthority(authority, parsed);
    // A host may have put the URL together from an empty name: that is not the last server's.
    if (url.host.empty() && (isRedirect || !namesServer)) {
        url.host = current.host;
    }
    text.remove_prefix(authority.size());
    url.path = std::string(text.starts_with('/') ? "" : "/").append(text);
    return parsed;
}

int EncodeLogin(std::string_view text, ByteString& out) {
    const std::size_t start = FindAuthority(text);
    const std::string_view authority = text.substr(start, text.find_first_of("/?#", start) - start);
    const std::string_view login = authority.substr(0, authority.rfind('@') + 1);
    const std::size_t backslash = login.find_first_of("\\:");
    const bool hasDomain = backslash != login.npos && backslash > 0 && login[backslash] == '\\' &&
                           login.find_first_of(":@", backslash) > backslash + 1;
    // A password is no port.
    ParsedUrl others;
    ReadAuthority(login.substr(0, login.find('\\')), others);
    const bool encodes = hasDomain || others.url.port == 0;
    RETURN_IF_ERROR(out.Reserve(3 * std::ssize(text)));  // it holds a password
    RETURN_IF_ERROR(out.Append(text.substr(0, start)));
    for (const char& c : login) {
        RETURN_IF_ERROR(out.Append(encodes && c == '\\' ? "%5C" : std::string_view(&c, 1)));
    }
    return out.Append(text.substr(start + login.size()));
}

int EncodeUrlPath(std::string& path, bool queryToo) {
    const std::size_t mark = path.find('?');
    ByteString encoded;
    RETURN_IF_ERROR(encoded.AppendPercentEncoded(path.substr(0, mark).c_str(), kSafeInPath.table));
    if (mark != path.npos) {
        const char* query = path.c_str() + mark + 1;
        RETURN_IF_ERROR(encoded.AppendChar('?'));
        RETURN_IF_ERROR(queryToo ? encoded.AppendPercentEncoded(query, kSafeInQuery.table)
                                 : encoded.AppendStr(query));
    }
    path = encoded.View();
    return 0;
}

std::string MaskUrlPassword(std::string_view text, char mask) {
    std::string masked(text);
    const std::size_t start = FindAuthority(text);
    // A password may have signs that end the authority, and is not to be seen for that.
    const std::string_view authority = text.substr(start, text.find('/', start) - start);
    const std::size_t at = authority.rfind('@'), colon = authority.find(':');
    if (at != text.npos && colon < at) {
        masked.replace(start + colon + 1, at - colon - 1, at - colon - 1, mask);
    }
    return masked;
}
