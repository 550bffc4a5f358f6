#include "auth/AuthText.h"

#include <cstdarg>
#include <cstdio>
#include <utility>

#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/hash/BlockHash.h"
#include "runtime/text/TextHelpers.h"

int JoinParts(TextPieces parts, ByteString& out) {
    out.Wipe();
    return out.AppendAll(parts);
}

int EncodeBase64Line(TextPieces parts, ByteString& out) {
    SecretString bytes;
    RETURN_IF_ERROR(JoinParts(parts, bytes));
    out.Wipe();
    return out.AppendBase64(bytes.Data(), bytes.Length());
}

int DecodeBase64Line(std::string_view text, ByteString& out) {
    RETURN_IF_ERROR(out.Assign(text));
    return out.Base64DecodeInPlace(false);
}

int Md5OfFields(TextPieces fields, ByteString& digest) {
    Wiped<Md5Context> md5;
    bool first = true;
    for (const std::string_view field : fields) {
        if (!std::exchange(first, false)) {
            md5.Update(":", 1);
        }
        md5.Update(field.data(), std::ssize(field));
    }
    return digest.Assign(md5.Final(), Md5Context::kDigestLength);
}

int Md5Hex(TextPieces fields, ByteString& digits) {
    SecretString digest;
    RETURN_IF_ERROR(Md5OfFields(fields, digest));
    digits.Wipe();
    return digits.AppendHexLower(digest.Data(), digest.Length());
}

std::string FormatText(const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return length < 0 ? "" : text;
}

AccountName::AccountName(std::string_view text) {
    if (const std::size_t backslash = text.find('\\'); backslash != text.npos) {
        domain = text.substr(0, backslash);
        text.remove_prefix(backslash + 1);
    }
    user = text;
}
