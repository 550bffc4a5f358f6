// The byte encodings of ByteString and its parsers for received text. Encoders know the length of
// their result: they grow the string once and write into it.
#include <algorithm>
#include <cstring>
#include <utility>

#include "runtime/ByteString.h"
#include "runtime/codec/Base64.h"
#include "runtime/codec/Escapes.h"
#include "runtime/codec/QuotedPrintable.h"

namespace {

// The position behind the line that holds the position. The line break itself is left to a decoder
// that skips it.
int EndOfLine(const ByteString& text, int position) {
    const std::size_t end = text.View().find_first_of("\r\n", static_cast<std::size_t>(position));
    return end == std::string_view::npos ? text.Length() : static_cast<int>(end);
}

}  // namespace

int ByteString::AppendBase64(const void* bytes, std::int64_t count, bool wrap, int lineLength,
                             bool urlSafe) {
    if (bytes == nullptr || count < 1) {
        return 0;
    }
    if (count > kMaxLength) {
        return kOutOfMemory.code;
    }
    const int length = lineLength > 0 && lineLength % 4 == 0 ? lineLength : 64;
    Base64Encoder encoder(urlSafe, wrap ? length : 0);
    const int oldLength = Length();
    const auto* in = static_cast<const char*>(bytes);
    RETURN_IF_ERROR(Extend(encoder.MostOutput(count), in));
    BlockCodec::Block block{in, in + count, true, Data() + oldLength};
    RETURN_IF_ERROR(encoder.Convert(block));
    return SetLength(block.out - Data());
}

int ByteString::Base64DecodeInPlace(bool urlSafe) {
    const std::string_view text = View().substr(0, View().find('\0'));
    BaseDecoder decoder(urlSafe ? kBase64UrlAlphabet : kBase64Alphabet, false);
    BlockCodec::Block block{Data(), Data() + std::min(text.find('='), text.size()), true, Data()};
    RETURN_IF_ERROR(decoder.Convert(block));
    return SetLength(block.out - Data());
}

int ByteString::QuotedPrintableDecodeInPlace() {
    QuotedPrintableDecoder decoder(kQuotedPrintableText);
    ByteString decoded;
    RETURN_IF_ERROR(decoder.Update(View(), true, decoded));
    *this = std::move(decoded);
    return 0;
}

int ByteString::AppendHexLower(const void* bytes, std::int64_t count) {
    if (bytes == nullptr || count < 1) {
        return 0;
    }
    if (count > kMaxLength) {
        return kOutOfMemory.code;
    }
    const int oldLength = Length();
    const auto* in = static_cast<const char*>(bytes);
    RETURN_IF_ERROR(Extend(count * 2, in));
    EncodeHex({in, static_cast<std::size_t>(count)}, true, Data() + oldLength);
    return 0;
}

int ByteString::HexEncodeInPlace(bool lowerCase) {
    ByteString encoded;
    RETURN_IF_ERROR(encoded.SetLength(std::int64_t{Length()} * 2));
    EncodeHex(View(), lowerCase, encoded.Data());
    *this = std::move(encoded);
    return 0;
}

int ByteString::AppendHexDecoded(const char* text) {
    const std::size_t length = ViewOf(text).size();
    const int oldLength = Length();
    // Without a copy in between, for the digits may spell a key.
    RETURN_IF_ERROR(Extend(static_cast<std::int64_t>(length + 1) / 2, text));
    char* out = Data() + oldLength;
    for (std::size_t i = 0; i < length; i += 2) {
        // A lone last character is no pair.
        const char low = i + 1 < length ? text[i + 1] : '\0';
        *out++ = static_cast<char>(HexPairToByte(text[i], low));
    }
    return 0;
}

int ByteString::AppendHexDump(const void* bytes, std::int64_t count, std::string_view prefix) {
    constexpr std::size_t kBytesPerLine = 16;
    constexpr std::size_t kTextColumn = 51;
    const auto* start = static_cast<const char*>(bytes);
    std::string_view data = count < 0 ? ViewOf(start)
                            : start == nullptr
                                ? std::string_view()
                                : std::string_view(start, static_cast<std::size_t>(count));
    ByteString dump;  // the data may lie in this string
    for (unsigned offset = 0; !data.empty(); offset += kBytesPerLine) {
        char line[kTextColumn + kBytesPerLine];
        std::memset(line, ' ', sizeof line);
        const std::string_view row = data.substr(0, kBytesPerLine);
        for (std::size_t i = 0; i < row.size(); ++i) {
            EncodeHex(row.substr(i, 1), false, line + 3 * i);
            line[kTextColumn + i] = row[i] >= 32 && row[i] <= 126 ? row[i] : '.';
        }
        RETURN_IF_ERROR(dump.Append(offset == 0 ? "" : "\r\n"));
        RETURN_IF_ERROR(dump.Append(prefix));
        RETURN_IF_ERROR(dump.AppendFormat("%08X  ", offset));
        RETURN_IF_ERROR(dump.Append(line, sizeof line));
        data.remove_prefix(row.size());
    }
    return AppendString(dump);
}

int ByteString::AppendEscaped(const char* text) {
    const std::string_view plain = ViewOf(text);
    if (plain.find_first_of("\"\\") == std::string_view::npos) {
        return Append(plain);
    }
    ByteString escaped;
    RETURN_IF_ERROR(escaped.Reserve(static_cast<std::int64_t>(plain.size())));
    for (const char c : plain) {
        if (c == '\t' || c == '\v' || c == '"' || c == '\\') {
            RETURN_IF_ERROR(escaped.AppendChar('\\'));
        }
        RETURN_IF_ERROR(escaped.AppendChar(c));
    }
    return AppendString(escaped);
}

int ByteString::AppendQuoted(const char* text) {
    if (text == nullptr) {
        return 0;
    }
    const std::string_view plain = text;
    const int oldLength = Length();
    const char* source = text;
    RETURN_IF_ERROR(Extend(static_cast<std::int64_t>(plain.size()) + 2, source));
    char* out = Data() + oldLength;
    std::memmove(out + 1, source, plain.size());
    out[0] = out[plain.size() + 1] = '"';
    return 0;
}

int ByteString::AppendPercentEncoded(const char* text, const std::uint8_t (&safe)[96]) {
    ByteSet unreserved{};
    for (std::size_t i = 0; i < 96; ++i) {
        unreserved[0x20 + i] = (safe[i] & 1) != 0;
    }
    const std::string_view plain = ViewOf(text);
    ByteString encoded;
    RETURN_IF_ERROR(encoded.SetLength(static_cast<std::int64_t>(plain.size()) * 3));
    const char* end = EncodePercent(plain, unreserved, encoded.Data());
    return Append(encoded.Data(), end - encoded.Data());
}

int ByteString::PercentDecode() {
    const char* in = Data();
    const char* end = in + std::strlen(in);
    char* out = Data();
    while (in < end) {
        const char c = *in++;
        if (c != '%') {
            *out++ = c == '+' ? ' ' : c;
            continue;
        }
        if (end - in < 2) {
            break;
        }
        int value = HexPairToByte(in[0], in[1]);
        if (value < 0) {
            // Known to peers and kept: the character behind a bad "%" is dropped, and the next two
            // are tried as its digits.
            ++in;
            value = HexPairToByte(in[0], in[1]);
        }
        if (value < 0) {
            ++in;
            continue;
        }
        *out++ = static_cast<char>(value);
        in += 2;
    }
    *out = 0;
    return SetLength(static_cast<std::int64_t>(std::strlen(Data())));
}

int ByteString::AppendDotStuffed(std::string_view text) {
    while (!text.empty()) {
        const std::size_t feed = text.find("\n.");
        const std::string_view lines = feed == text.npos ? text : text.substr(0, feed + 1);
        RETURN_IF_ERROR(AppendAll({text.starts_with('.') ? "." : "", lines}));
        text.remove_prefix(lines.size());
    }
    return 0;
}

char* ByteString::SplitHeaderLine() {
    if (IsEmpty()) {
        return nullptr;
    }
    char* at = Data();
    if (static_cast<unsigned char>(*at) <= ' ') {
        *at = 0;
        return at + 1;
    }
    bool quoted = false;
    for (; *at != 0; ++at) {
        if (*at == '"') {
            quoted = !quoted;
        } else if (*at == ':' && !quoted) {
            *at++ = 0;
            return at + std::strspn(at, " \t");
        }
    }
    return at;
}

int ByteString::ExtractPemBody(std::string_view marker, const void* bytes, std::int64_t count) {
    RETURN_IF_ERROR(Assign(bytes, count));
    const auto isBinary = [](char c) { return static_cast<unsigned char>(c) >= 0x80; };
    if (std::any_of(Data(), Data() + Length(), isBinary)) {
        return 0;
    }
    const int found = marker.empty() ? -1 : Find(marker);
    if (found >= 0) {
        DeleteLeft(EndOfLine(*this, found + static_cast<int>(marker.size())));
        const int end = Find("---");
        if (end >= 0) {
            RETURN_IF_ERROR(SetLength(end));
        }
    }
    return Base64DecodeInPlace(false);
}
