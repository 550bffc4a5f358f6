#include "mime/TransferEncoding.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr const char* kNames[] = {"7bit",   "quoted-printable", "base64", "8bit",
                                  "binary", "uuencode",         "unknown"};

}  // namespace

const char* TransferEncodingName(TransferEncoding encoding) {
    return kNames[static_cast<int>(encoding)];
}

TransferEncoding TransferEncodingCode(std::string_view text) {
    ByteString stripped;
    if (StripComments(text, stripped) != 0) {
        throw std::bad_alloc();  // any answer would be a wrong one
    }
    std::string word(stripped.View());
    std::erase_if(word, IsFoldChar);
    const auto starts = [&word](std::string_view name) {
        return EqualsNoCase(name.substr(0, word.size()), word);
    };
    const auto* found = std::find_if(std::begin(kNames), std::end(kNames), starts);
    if (found != std::end(kNames)) {
        return static_cast<TransferEncoding>(found - kNames);
    }
    return starts("x-uuencode") ? TransferEncoding::UuEncode : TransferEncoding::Unknown;
}

std::int64_t EstimateDecodedSize(TransferEncoding encoding, std::int64_t encodedSize) {
    switch (encoding) {
        case TransferEncoding::QuotedPrintable:
            return std::max<std::int64_t>(encodedSize + encodedSize / 15, 1023);
        case TransferEncoding::Base64:
            return 3 * encodedSize / 4 + 10;
        case TransferEncoding::UuEncode:
            return 3 * (45 * encodedSize / 46) / 4 + 1;
        case TransferEncoding::Unknown:
            return 0;
        default:
            return encodedSize;
    }
}
