/*
 * Turns the bytes of a numbered code page into UTF-16 and back. The public conversions first
 * settle what page 0 means, then wrap the caller's buffer in a counting output and choose by page:
 * six are converted by the loops and the table here or by the UTF-8 routines, the rest through a
 * system page that is looked up first. The output's final check gives the length, or 0 after an
 * overrun.
 */
#include "platform/text/text.h"

#include <algorithm>
#include <array>
#include <clocale>
#include <cwctype>

#include "platform/text/SingleByteMap.h"
#include "platform/text/codepages.h"
#include "platform/text/utf8.h"

namespace platform {

namespace {

enum : std::uint32_t {
    kUtf16 = 1200,
    kUtf16BigEndian = 1201,
    kWestern = 1252,
    kAscii = 20127,
    kLatin1 = 28591,
};

// The five bytes without a listed character keep their own value: 0x81 gives U+0081, while 0x80
// gives U+20AC. So reading 1252 never yields U+FFFD.
constexpr SingleByteMap MakeWesternMap() {
    // Where 0 stands, and outside this block, the unit is the byte itself.
    constexpr char16_t kBlock80To9F[] = {
        0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
        0x2039, 0x0152, 0,      0x017D, 0,      0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
        0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};
    std::array<char16_t, 256> units{};
    for (std::size_t byte = 0; byte < units.size(); ++byte) {
        const char16_t listed = byte >= 0x80 && byte <= 0x9F ? kBlock80To9F[byte - 0x80] : 0;
        units[byte] = listed != 0 ? listed : static_cast<char16_t>(byte);
    }
    return SingleByteMap(units);
}

// Kept here since it must not fail: it stands in for UTF-8 when a text isn't any.
constexpr SingleByteMap kWesternMap = MakeWesternMap();

void ReadUtf16Bytes(std::string_view in, bool bigEndian, Utf16Output& out) {
    // Testing `at + 1` keeps an odd last byte out of the loop and, unlike `size() - 1`, does not
    // wrap on empty text.
    for (std::size_t at = 0; at + 1 < in.size(); at += 2) {
        const unsigned low = static_cast<unsigned char>(in[at + (bigEndian ? 1 : 0)]);
        const unsigned high = static_cast<unsigned char>(in[at + (bigEndian ? 0 : 1)]);
        out.Put(static_cast<char16_t>(high << 8 | low));
    }
    if (in.size() % 2 != 0) {
        out.Put(kReplacement);
    }
}

void WriteUtf16Bytes(std::u16string_view in, bool bigEndian, ByteOutput& out) {
    for (const char16_t unit : in) {
        const char low = static_cast<char>(unit & 0xFF);
        const char high = static_cast<char>(unit >> 8);
        out.Put(bigEndian ? high : low);
        out.Put(bigEndian ? low : high);
    }
}

void ReadAscii(std::string_view in, Utf16Output& out) {
    for (const char byte : in) {
        out.Put(static_cast<unsigned char>(byte) < 0x80 ? static_cast<char16_t>(byte)
                                                        : kReplacement);
    }
}

// Units are judged one by one, so a surrogate pair becomes two question marks. U+00E9 is written
// as 0xE9 with limit 0x100, but as "?" with 0x80.
void WriteUnitsBelow(char16_t limit, std::u16string_view in, ByteOutput& out) {
    for (const char16_t unit : in) {
        out.Put(unit < limit ? static_cast<char>(unit) : '?');
    }
}

bool Read(std::uint32_t codePage, std::string_view in, Utf16Output& out) {
    switch (codePage) {
        case kUtf8CodePage:
            Utf8ToUtf16(in, out);
            return true;
        case kUtf16:
        case kUtf16BigEndian:
            ReadUtf16Bytes(in, codePage == kUtf16BigEndian, out);
            return true;
        case kWestern:
            kWesternMap.ToUtf16(in, out);
            return true;
        case kAscii:
            ReadAscii(in, out);
            return true;
        case kLatin1:
            // The bytes are read as unsigned, since a signed 0xE9 would widen to 0xFFE9 instead of
            // 0x00E9.
            out.PutRun(reinterpret_cast<const unsigned char*>(in.data()), in.size());
            return true;
        default: {
            const SystemPage* page = FindSystemPage(codePage);
            return page != nullptr && ReadSystemPage(*page, in, out);
        }
    }
}

bool Write(std::uint32_t codePage, std::u16string_view in, ByteOutput& out) {
    switch (codePage) {
        case kUtf8CodePage:
            Utf16ToUtf8(in, out);
            return true;
        case kUtf16:
        case kUtf16BigEndian:
            WriteUtf16Bytes(in, codePage == kUtf16BigEndian, out);
            return true;
        case kWestern:
            kWesternMap.FromUtf16(in, out);
            return true;
        case kAscii:
            WriteUnitsBelow(0x80, in, out);
            return true;
        case kLatin1:
            WriteUnitsBelow(0x100, in, out);
            return true;
        default: {
            const SystemPage* page = FindSystemPage(codePage);
            return page != nullptr && WriteSystemPage(*page, in, out);
        }
    }
}

}  // namespace

bool IsKnownCodePage(std::uint32_t codePage) {
    // Keep this list equal to the cases of Read and Write: a page missing here would be looked up
    // in the system, which may lack it.
    static constexpr std::uint32_t kOwnPages[] = {kUtf8CodePage, kUtf16, kUtf16BigEndian,
                                                  kWestern,      kAscii, kLatin1};
    const std::uint32_t resolved = ResolveCodePage(codePage);
    return std::find(std::begin(kOwnPages), std::end(kOwnPages), resolved) != std::end(kOwnPages) ||
           FindSystemPage(resolved) != nullptr;
}

std::size_t ToUtf16(std::uint32_t codePage, std::string_view in, char16_t* out,
                    std::size_t capacity) {
    // The whole input decides, so a text passed in pieces may change pages between calls. "caf"
    // and a final 0xE9 is valid UTF-8 for 3 of its 4 bytes, so it is read as 1252 and ends in
    // U+00E9.
    if (codePage == 0) {
        codePage = ValidUtf8Length(in) == in.size() ? kUtf8CodePage : kWestern;
    }
    Utf16Output output(out, capacity);
    return Read(codePage, in, output) ? output.Finish() : 0;
}

// Page 0 is plain UTF-8 in this direction, as there are no bytes to judge by.
std::size_t FromUtf16(std::uint32_t codePage, std::u16string_view in, char* out,
                      std::size_t capacity) {
    ByteOutput output(out, capacity);
    return Write(ResolveCodePage(codePage), in, output) ? output.Finish() : 0;
}

char32_t ToLowerCase(char32_t character) {
    // Created on the first call, which is thread-safe for a static local, and never freed. Where
    // the locale is not available, characters come back unchanged.
    static const locale_t kUnicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return kUnicode == nullptr
               ? character
               : static_cast<char32_t>(towlower_l(static_cast<wint_t>(character), kUnicode));
}

}  // namespace platform
