/*
 * Converts a document block by block into text for the parser. Convert chooses a route by
 * encoding: bytes without one are copied, while the others are decoded, and their characters
 * outside ASCII are written as references by AppendCharacter. UTF-16 and charsets both pass
 * through AcceptUtf16Unit, which joins surrogates. A character cut by the end of a block waits in
 * the members for the next call, so blocks must come in order, with Restart before a new document.
 */
#include "xml/XmlInputDecoder.h"

#include <algorithm>
#include <charconv>

#include "platform/text/multibyte.h"
#include "platform/text/text.h"
#include "platform/text/utf8.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::uint32_t kByteOrderMark = 0xFEFF;
// In the order of XmlEncoding, whose values serve as indexes. Charset lies past the end, so
// EncodingName gives it the first name, as it does None.
constexpr const char* kEncodingNames[] = {"ASCII",    "UTF-8",    "UTF-16LE",
                                          "UTF-16BE", "UTF-32LE", "UTF-32BE"};
constexpr std::uint32_t kAsciiCodePage = 20127;
constexpr std::uint32_t kLatin1CodePage = 28591;
constexpr std::uint32_t kWesternCodePage = 1252;

constexpr bool IsAscii(char byte) {
    return static_cast<unsigned char>(byte) < 0x80;
}

// The target can hold the bytes as they are. With code page 0 the host passes those of every
// one-byte charset on to partners who expect them so.
bool IsSamePage(std::uint32_t codePage, std::uint32_t target) {
    return codePage == kAsciiCodePage || codePage == platform::ResolveCodePage(target) ||
           (target == 0 && platform::CharacterLength(codePage, "\x81\x81") == 1);
}

// The markup must be ASCII in it, and a character mean the same wherever it stands.
bool CanHoldMarkup(std::uint32_t codePage) {
    constexpr std::string_view kMarkup = "<?xml version='1.0'?>&#;\"/=-[]";
    // These pages are refused outright, because the sample below can't show that an escape
    // sequence changes the meaning of the bytes after it.
    const bool hasEscapes =
        codePage == 65000 || codePage == 52936 || (codePage >= 50220 && codePage <= 50229);
    char16_t units[kMarkup.size()];
    return !hasEscapes &&
           platform::ToUtf16(codePage, kMarkup, units, std::size(units)) == kMarkup.size() &&
           std::equal(kMarkup.begin(), kMarkup.end(), units);
}

// The length of the whole characters outside ASCII at the start. The block may end inside one.
std::size_t ForeignLength(std::uint32_t codePage, std::string_view text) {
    std::size_t length = 0;
    while (length < text.size() && !IsAscii(text[length])) {
        const std::string_view rest = text.substr(length);
        const char alone[] = {rest[0], '\xFE'};  // as if a second byte followed
        const std::size_t next = platform::CharacterLength(
            codePage, rest.size() > 1 ? rest : std::string_view(alone, 2));
        // A lead byte at the very end counts as 2 with only 1 byte there, so it is left out and
        // ConvertCharset keeps it for the next block.
        if (next > rest.size()) {
            break;
        }
        length += next;
    }
    return length;
}

}  // namespace

void XmlInputDecoder::SetEncoding(std::string_view name, std::uint32_t targetCodePage) {
    if (IsWide() && EqualsNoCase(name, IsUtf16() ? "UTF-16" : "UTF-32")) {
        return;
    }
    encoding_ = XmlEncoding::None;
    for (int i = 1; i < static_cast<int>(std::size(kEncodingNames)); ++i) {
        if (EqualsNoCase(name, kEncodingNames[i])) {
            encoding_ = static_cast<XmlEncoding>(i);
            return;
        }
    }
    const int codePage = CharsetToCodePage(ByteString(name).Data());
    // A negative result becomes 0 here, and the test of codePage below then leaves the encoding at
    // None.
    codePage_ = static_cast<std::uint32_t>(std::max(codePage, 0));
    if (codePage_ == kLatin1CodePage && targetCodePage != kLatin1CodePage) {
        codePage_ = kWesternCodePage;  // whoever writes a euro sign as 0x80 means that
    }
    // Catches names of UTF-8 that are not in the table but lead to its code page.
    if (codePage_ == platform::kUtf8CodePage) {
        encoding_ = XmlEncoding::Utf8;
    } else if (codePage > 0 && !IsSamePage(codePage_, targetCodePage) && CanHoldMarkup(codePage_)) {
        encoding_ = XmlEncoding::Charset;
    }
}

const char* XmlInputDecoder::EncodingName() const {
    const auto index = static_cast<std::size_t>(encoding_);
    return kEncodingNames[index < std::size(kEncodingNames) ? index : 0];
}

// The encoding stays, including a byte order that a byte-order mark has swapped.
void XmlInputDecoder::Restart() {
    atStart_ = true;
    bytesExpected_ = 0;
    bytesCollected_ = 0;
    partial_ = 0;
    highSurrogate_ = 0;
    cutLength_ = 0;
}

int XmlInputDecoder::Convert(std::string_view bytes, ByteString& out,
                             std::vector<std::uint32_t>* references) {
    references_ = references;
    if (bytes.empty()) {
        return 0;
    }
    if (IsWide()) {
        return ConvertWide(bytes, out);
    }
    if (encoding_ == XmlEncoding::Utf8) {
        return ConvertUtf8(bytes, out);
    }
    if (encoding_ == XmlEncoding::Charset) {
        return ConvertCharset(bytes, out);
    }
    // Once bytes have been copied, a byte-order mark no longer counts as one, even if SetEncoding
    // changes the route afterwards.
    atStart_ = false;
    return out.Append(bytes);
}

int XmlInputDecoder::ConvertUtf8(std::string_view bytes, ByteString& out) {
    const char* at = bytes.data();
    const char* const end = at + bytes.size();
    while (at != end) {
        const auto byte = static_cast<std::uint8_t>(*at);
        if (bytesExpected_ > 0) {
            if ((byte & 0xC0) != 0x80) {
                bytesExpected_ = 0;
                RETURN_IF_ERROR(AppendCharacter(platform::kReplacement, out));
                continue;
            }
            ++at;
            partial_ = partial_ << 6 | (byte & 0x3F);
            if (--bytesExpected_ == 0) {
                // A longer form of an ASCII character must not become markup.
                RETURN_IF_ERROR(
                    AppendCharacter(partial_ < 0x80 ? platform::kReplacement : partial_, out));
            }
        } else if (byte < 0xC0) {
            // A continuation byte that continues nothing stays as it is.
            const char* const run = at++;
            // The first byte is taken whatever it is, so the loop always moves on; only ASCII may
            // follow it in the run.
            at = std::find_if_not(at, end, IsAscii);
            atStart_ = false;
            RETURN_IF_ERROR(out.Append(run, at - run));
        } else {
            ++at;
            bytesExpected_ = byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
            // Keeps the payload bits of the lead byte. For E2 82 AC two more bytes are expected
            // and partial_ is 2; it grows to 130 and then 8364, which is written as «&#8364;».
            partial_ = byte & (0x3FU >> bytesExpected_);
        }
    }
    return 0;
}

int XmlInputDecoder::ConvertCharset(std::string_view bytes, ByteString& out) {
    std::string joined(cut_, cutLength_);
    joined += bytes;
    cutLength_ = 0;
    for (std::string_view rest = joined; !rest.empty();) {
        const std::string_view ascii(rest.begin(),
                                     std::find_if_not(rest.begin(), rest.end(), IsAscii));
        RETURN_IF_ERROR(out.Append(ascii));
        atStart_ = atStart_ && ascii.empty();
        rest.remove_prefix(ascii.size());
        const std::string_view foreign = rest.substr(0, ForeignLength(codePage_, rest));
        ByteString units;
        RETURN_IF_ERROR(units.AssignAsWideN(foreign, codePage_));
        for (const char16_t unit : units.WideView()) {
            RETURN_IF_ERROR(AcceptUtf16Unit(unit, out));
        }
        rest.remove_prefix(foreign.size());
        // What is left starts with a byte outside ASCII but holds no whole character, so it waits
        // in cut_ and is put before the next block.
        if (foreign.empty() && !rest.empty()) {
            cutLength_ = static_cast<std::uint8_t>(rest.size());
            std::copy(rest.begin(), rest.end(), cut_);
            break;
        }
    }
    return 0;
}

int XmlInputDecoder::ConvertWide(std::string_view bytes, ByteString& out) {
    for (const char byte : bytes) {
        // Looked up anew for each byte, since the byte-order mark may swap the order.
        const bool utf16 = IsUtf16();
        const bool bigEndian =
            encoding_ == XmlEncoding::Utf16Be || encoding_ == XmlEncoding::Utf32Be;
        const std::uint32_t value = static_cast<std::uint8_t>(byte);
        // Big-endian bytes push the earlier ones up, little-endian ones go above them: AC 20 gives
        // 0x20AC in little-endian order.
        partial_ = bigEndian ? partial_ << 8 | value : partial_ | value << (8 * bytesCollected_);
        if (++bytesCollected_ < (utf16 ? 2 : 4)) {
            continue;
        }
        const std::uint32_t unit = partial_;
        bytesCollected_ = 0;
        partial_ = 0;
        RETURN_IF_ERROR(utf16 ? AcceptUtf16Unit(unit, out) : AppendCharacter(unit, out));
    }
    return 0;
}

int XmlInputDecoder::AcceptUtf16Unit(std::uint32_t unit, ByteString& out) {
    // This is the byte-order mark read in the wrong order. It is dropped, and the next byte is
    // already read in the other order.
    if (atStart_ && unit == 0xFFFE) {
        encoding_ = encoding_ == XmlEncoding::Utf16Le ? XmlEncoding::Utf16Be : XmlEncoding::Utf16Le;
        atStart_ = false;
        return 0;
    }
    const std::uint32_t high = highSurrogate_;
    highSurrogate_ = 0;
    if (high != 0) {
        if (platform::IsLowSurrogate(unit)) {
            return AppendCharacter(platform::JoinSurrogates(high, unit), out);
        }
        // The high surrogate had no partner. Only it is replaced; the unit that followed is still
        // handled below, so D83D and then «A» give «&#65533;A».
        RETURN_IF_ERROR(AppendCharacter(platform::kReplacement, out));
    }
    if (platform::IsHighSurrogate(unit)) {
        highSurrogate_ = unit;
        return 0;
    }
    return AppendCharacter(unit, out);
}

int XmlInputDecoder::AppendCharacter(std::uint32_t character, ByteString& out) {
    const bool atStart = atStart_;
    // Cleared before any return, so that only the first character can be dropped as a byte-order
    // mark.
    atStart_ = false;
    if (character < 0x80) {
        return out.AppendChar(static_cast<char>(character));
    }
    if (atStart && character == kByteOrderMark) {
        return 0;
    }
    if (character > 0x10FFFF || platform::IsHighSurrogate(character) ||
        platform::IsLowSurrogate(character)) {
        character = platform::kReplacement;
    }
    if (references_ != nullptr) {
        // Taken before the reference is appended, so it is the position of its «&».
        references_->push_back(static_cast<std::uint32_t>(out.Length()));
    }
    // Large enough: the highest character, 1114111, has 7 digits and makes 10 bytes with «&#» and
    // «;».
    char reference[16] = {'&', '#'};
    char* end = std::to_chars(reference + 2, reference + 14, character).ptr;
    *end++ = ';';
    return out.Append(reference, end - reference);
}
