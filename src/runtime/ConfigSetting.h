// One configuration request, in the form Name, Name=Value or Name[index]=Value.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/text/TextHelpers.h"

class ConfigSetting {
public:
    ByteString name;
    ByteString value;
    ByteString indexText;
    int index = -1;
    bool isQuery = false;  // a name alone: the request asks for the value

    [[nodiscard]] int Parse(const char* text);

    bool NameIs(std::string_view other) const { return name.EqualsNoCase(other); }
    // Decimal, or hexadecimal after "0x".
    std::int32_t GetInt() const { return static_cast<std::int32_t>(GetInt64()); }
    std::uint32_t GetUInt() const { return static_cast<std::uint32_t>(GetInt64()); }
    std::int64_t GetInt64() const;
    bool GetBool() const { return ParseBool(value.Data(), false); }

private:
    int ParseName(std::string_view text, std::size_t& position);
};
