// The cookies that servers have set. Every request gets all of them: domain, path and expiry are
// kept for the host to read, and not consulted.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/Errors.h"

struct Cookie {
    std::string name;
    std::string value;
    std::string expires;
    std::string domain;
    std::string path;
    bool secure = false;
    bool keep = false;  // outlives a change of the server

    // From the value of a Set-Cookie header.
    static Cookie Parse(std::string_view text);
};

class CookieTable {
public:
    static constexpr Failure kBadIndex{156, "Invalid cookie index (out of range)."};

    int Count() const { return static_cast<int>(cookies_.size()); }
    // New cookies are empty. 156 for a negative count, 200 for one above 65,536.
    [[nodiscard]] int SetCount(int count);
    void Clear() { cookies_.clear(); }
    // Replaces the cookie of that name, domain and path, if there is one.
    void Add(Cookie cookie);
    // Drops all that are not to be kept.
    void Purge();
    // "name=value; name=value"
    std::string HeaderValue() const;

    // Outside the table: 156, or an empty result.
    [[nodiscard]] int CheckIndex(int index) const;
    const char* GetDomain(int index) const { return At(index).domain.c_str(); }
    const char* GetExpires(int index) const { return At(index).expires.c_str(); }
    const char* GetName(int index) const { return At(index).name.c_str(); }
    const char* GetPath(int index) const { return At(index).path.c_str(); }
    const char* GetValue(int index) const { return At(index).value.c_str(); }
    bool GetSecure(int index) const { return At(index).secure; }
    bool GetKeep(int index) const { return At(index).keep; }
    [[nodiscard]] int SetName(int index, const char* text);
    [[nodiscard]] int SetValue(int index, const char* text);
    [[nodiscard]] int SetExpires(int index, const char* text);
    [[nodiscard]] int SetSecure(int index, bool on);

private:
    const Cookie& At(int index) const;
    template <class Field, class Value>
    int Set(int index, Field Cookie::*field, Value value);

    std::vector<Cookie> cookies_;
};
