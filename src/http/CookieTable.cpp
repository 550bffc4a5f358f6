#include "http/CookieTable.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"

Cookie Cookie::Parse(std::string_view text) {
    Cookie cookie;
    std::string_view pair = TakeUntil(text, ';');
    cookie.name = TakeUntil(pair, '=');
    cookie.value = pair;
    while (!text.empty()) {
        std::string_view value = TakeUntil(text, ';');
        const std::string_view name = Trimmed(TakeUntil(value, '='));
        if (EqualsNoCase(name, "EXPIRES")) {
            cookie.expires = value;
        } else if (EqualsNoCase(name, "DOMAIN")) {
            cookie.domain = value;
        } else if (EqualsNoCase(name, "PATH")) {
            cookie.path = value;
        } else if (EqualsNoCase(name, "SECURE")) {
            cookie.secure = true;
        }
    }
    return cookie;
}

int CookieTable::SetCount(int count) {
    constexpr int kMostSetByHost = 65536;
    if (count < 0 || count > kMostSetByHost) {
        return count < 0 ? kBadIndex.code : kOutOfMemory.code;
    }
    cookies_.resize(static_cast<std::size_t>(count));
    return 0;
}

void CookieTable::Add(Cookie cookie) {
    const auto old = std::ranges::find_if(cookies_, [&](const Cookie& other) {
        return EqualsNoCase(other.name, cookie.name) && EqualsNoCase(other.domain, cookie.domain) &&
               EqualsNoCase(other.path, cookie.path);
    });
    if (old == cookies_.end()) {
        cookies_.push_back(std::move(cookie));
        return;
    }
    old->expires = std::move(cookie.expires);
    old->value = std::move(cookie.value);
    old->secure = cookie.secure;
}

void CookieTable::Purge() {
    std::erase_if(cookies_, [](const Cookie& cookie) { return !cookie.keep; });
}

std::string CookieTable::HeaderValue() const {
    std::string text;
    for (const Cookie& cookie : cookies_) {
        text.append(text.empty() ? "" : "; ").append(cookie.name).append("=").append(cookie.value);
    }
    return text;
}

int CookieTable::CheckIndex(int index) const {
    return index >= 0 && index < Count() ? 0 : kBadIndex.code;
}

const Cookie& CookieTable::At(int index) const {
    static const Cookie kNone;
    return CheckIndex(index) == 0 ? cookies_[static_cast<std::size_t>(index)] : kNone;
}

template <class Field, class Value>
int CookieTable::Set(int index, Field Cookie::*field, Value value) {
    RETURN_IF_ERROR(CheckIndex(index));
    cookies_[static_cast<std::size_t>(index)].*field = value;
    return 0;
}

int CookieTable::SetName(int index, const char* text) {
    return Set(index, &Cookie::name, ViewOf(text));
}

int CookieTable::SetValue(int index, const char* text) {
    return Set(index, &Cookie::value, ViewOf(text));
}

int CookieTable::SetExpires(int index, const char* text) {
    return Set(index, &Cookie::expires, ViewOf(text));
}

int CookieTable::SetSecure(int index, bool on) {
    return Set(index, &Cookie::secure, on);
}
