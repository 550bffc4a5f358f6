// Three lines: a URL, a redirect from there, and a cookie. What passes the checks cannot break a
// request line, and no mask shows a password.

#include "fuzz/Require.h"
#include "http/CookieTable.h"
#include "http/HttpText.h"
#include "http/HttpUrl.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Holds the URL parser, the password masks, the path encoder and the cookie table to rules that
// must be true for any text. Check parses one line, tests what comes out and returns the URL,
// which the entry point passes on as the base of the redirect in the second line. The remaining
// text becomes a cookie.
HttpUrl Check(std::string_view text, const HttpUrl& current, bool isRedirect) {
    const ParsedUrl parsed = ParseUrl(text, current, isRedirect);
    Require(parsed.url.path.starts_with('/'));
    const std::string target = parsed.url.AbsoluteTarget();
    // A space would end the target early within the request line, so a URL that counts as safe
    // must not contain one.
    Require(!parsed.url.IsSafe() || (IsSafeHeaderValue(target) && target.find(' ') == target.npos));
    const std::string masked = MaskUrlPassword(text);
    Require(masked.size() == text.size());
    if (!parsed.password.empty()) {
        // The password is a view into text, so the pointers give its offset, and the equal sizes
        // make that offset valid in the masked copy. With "pw" at offset 9, characters 9 and 10
        // must both be x.
        const auto at = static_cast<std::size_t>(parsed.password.data() - text.data());
        Require(masked.substr(at, parsed.password.size()).find_first_not_of('x') == masked.npos);
    }
    // A copy, because EncodeUrlPath changes its argument in place.
    std::string path = parsed.url.path;
    Require(EncodeUrlPath(path, true) == 0 && IsSafeHeaderValue(path));
    return parsed.url;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);
    Require(MaskHeaderLines(text).size() == size);
    const HttpUrl first = Check(TakeUntil(text, '\n'), {}, false);
    Check(TakeUntil(text, '\n'), first, true);
    CookieTable cookies;
    cookies.Add(Cookie::Parse(text));
    cookies.Add(Cookie::Parse(text));
    // Adding the same cookie again must replace the first. With a single cookie no separator is
    // due, so a semicolon could only come from its content.
    Require(cookies.Count() == 1 && cookies.HeaderValue().find(';') == std::string::npos);
    return 0;
}
