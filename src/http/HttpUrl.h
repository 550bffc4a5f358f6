// Where a request goes, and how a URL or the target of a redirect is taken apart.
#pragma once

#include <string>
#include <string_view>

#include "runtime/ByteString.h"

struct HttpUrl {
    std::string scheme = "http";
    std::string host;  // an IPv6 address has no brackets here
    int port = 80;     // 0: the URL has something else there
    std::string path;  // with the query

    bool IsHttp() const;
    bool IsHttps() const;
    int DefaultPort() const { return IsHttps() ? 443 : 80; }
    bool HasIPv6Host() const { return host.find(':') != host.npos; }
    // A number for a port, and no blank or control byte in what goes into a request as it is.
    bool IsSafe() const;
    bool HasServerOf(const HttpUrl& other) const;  // host and port
    bool HasOriginOf(const HttpUrl& other) const;  // and the scheme

    // The host, an IPv6 address in brackets and without its zone; then the port, unless it is the
    // one that is given.
    std::string Authority(int impliedPort) const;
    // The path with its blanks and control bytes percent-encoded, and without a fragment: Apache
    // refuses that.
    std::string Target() const;
    // Scheme, authority and target.
    std::string AbsoluteTarget() const;
};

// User and password point into the text, and may be percent-encoded there.
struct ParsedUrl {
    HttpUrl url;
    std::string_view user;
    std::string_view password;
};

// What the text leaves out comes from `current`. Only the target of a redirect may be relative, or
// have an empty server behind its slashes.
ParsedUrl ParseUrl(std::string_view text, const HttpUrl& current, bool isRedirect);

// The URL with the backslashes of its login as their code: http://DOMAIN\user:pass\word@host/.
// Behind what can be a host and its port, a backslash ends them, as for other programs.
[[nodiscard]] int EncodeLogin(std::string_view text, ByteString& out);

// Percent-encodes all but letters, digits and a few signs; "%" too.
[[nodiscard]] int EncodeUrlPath(std::string& path, bool queryToo);

// The URL with one mask for each character of its password.
std::string MaskUrlPassword(std::string_view text, char mask = 'x');
