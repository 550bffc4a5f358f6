// The forms hold characters, and EDI holds bytes of the host's code page. What lies between.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/text/text.h"
#include "runtime/ByteString.h"
#include "runtime/Errors.h"

inline constexpr Failure kNotInCodePage{
    1099, "A value contains bytes that are no characters of the code page."};
inline constexpr Failure kCharacterLost{
    1099, "A value contains a character that the code page does not have."};
inline constexpr Failure kUnknownCodePage{kConversionFailed, "The CodePage cannot be converted."};

inline constexpr std::uint32_t kWesternCodePage = 1252;

// The bytes that a form writes as they are. In every code page that comes into question, printable
// ASCII stands for itself.
class PlainBytes {
public:
    constexpr explicit PlainBytes(std::string_view special) {
        for (int byte = ' '; byte < 0x7F; ++byte) {
            isPlain_[byte] = special.find(static_cast<char>(byte)) == std::string_view::npos;
        }
    }
    constexpr bool Has(std::uint32_t byte) const { return isPlain_[byte]; }
    bool HasAllOf(std::string_view text) const {
        return std::all_of(text.begin(), text.end(),
                           [this](char c) { return Has(static_cast<unsigned char>(c)); });
    }

private:
    std::array<bool, 256> isPlain_{};
};

// Whether every byte belongs to a character. Not for code page 0.
bool IsTextOfCodePage(std::string_view text, std::uint32_t codePage);

// Calls write(run, codePage) for each run of the text that is in one code page: with page 0, bytes
// that are not UTF-8 are 1252. The code of kNotInCodePage or kUnknownCodePage, without a text,
// where there is no such page.
template <class Write>
int ForEachRun(std::string_view text, std::uint32_t codePage, Write write) {
    if (codePage != 0) {
        return IsTextOfCodePage(text, codePage)      ? write(text, codePage)
               : platform::IsKnownCodePage(codePage) ? kNotInCodePage.code
                                                     : kUnknownCodePage.code;
    }
    while (true) {
        const std::size_t valid = platform::ValidUtf8Length(text);
        RETURN_IF_ERROR(write(text.substr(0, valid), platform::kUtf8CodePage));
        if (valid == text.size()) {
            return 0;
        }
        RETURN_IF_ERROR(write(text.substr(valid, 1), kWesternCodePage));
        text.remove_prefix(valid + 1);
    }
}

// Each delimiter is a byte of its own, also where UTF-8 would join it with the next one. Documents
// then show it as the character with its number. These convert to and from a text of the code page.
std::string DelimitersAsText(std::string_view bytes, std::uint32_t codePage);
// False when a character stands for no byte.
[[nodiscard]] bool TextAsDelimiters(std::string_view text, std::uint32_t codePage,
                                    std::string& bytes);
