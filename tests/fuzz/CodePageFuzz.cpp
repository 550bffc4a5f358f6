// Text in any code page: the length that was told is the length that is written, nothing is written
// behind it, and well-formed text comes back unchanged.
#include <vector>

#include "fuzz/Require.h"
#include "platform/text/text.h"

namespace {

constexpr std::uint32_t kCodePages[] = {0,    437,   932,   936,   949,   1200,
                                        1252, 20127, 20932, 28591, 54936, 65001};

// A vector of the exact size lets the address sanitizer see a single unit too many.
template <class Unit, class Convert>
std::vector<Unit> ConvertExactly(Convert convert) {
    std::vector<Unit> out(convert(nullptr, 0));
    if (!out.empty()) {
        Require(convert(out.data(), out.size()) == out.size());
    }
    return out;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) {
        return 0;
    }
    const std::uint32_t codePage = kCodePages[data[0] % std::size(kCodePages)];
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);

    const auto units = ConvertExactly<char16_t>([&](char16_t* out, std::size_t capacity) {
        return platform::ToUtf16(codePage, text, out, capacity);
    });
    const std::u16string_view wide(units.data(), units.size());
    const auto bytes = ConvertExactly<char>([&](char* out, std::size_t capacity) {
        return platform::FromUtf16(codePage, wide, out, capacity);
    });
    const std::string_view back(bytes.data(), bytes.size());
    Require(text.empty() || !wide.empty());
    if (codePage == platform::kUtf8CodePage) {
        Require(platform::ValidUtf16Length(wide) == wide.size());
        Require((platform::ValidUtf8Length(text) == text.size()) == (back == text));
    }
    return 0;
}
