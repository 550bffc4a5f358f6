/*
 * Translates between the names of Content-Transfer-Encoding and the enumeration, and helps to
 * choose an encoding by the lines and bytes of a text. LineLengthCheck carries the length of an
 * unfinished line from one Pass to the next, so a text can come in pieces, and PassEnd judges what
 * is left. HasLongLine runs it over a whole text.
 */
#include "mime/TransferEncoding.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

// In the order of the enumeration, which also settles short words: "b" gives base64, not binary,
// and an empty word gives 7bit.
constexpr const char* kNames[] = {"7bit",   "quoted-printable", "base64", "8bit",
                                  "binary", "uuencode",         "unknown"};
static_assert(std::size(kNames) == static_cast<std::size_t>(TransferEncoding::Last) + 1);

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
        // A word longer than the name doesn't match it: "7bits" is Unknown.
        return EqualsNoCase(name.substr(0, word.size()), word);
    };
    const auto* found = std::find_if(std::begin(kNames), std::end(kNames), starts);
    if (found != std::end(kNames)) {
        return static_cast<TransferEncoding>(found - kNames);
    }
    return starts("x-uuencode") ? TransferEncoding::UuEncode : TransferEncoding::Unknown;
}

bool LineLengthCheck::Pass(std::string_view bytes) {
    while (!bytes.empty()) {
        // Most lines are short: all that end within reach are passed in one step.
        const std::size_t within = length_ == 0 ? bytes.rfind('\n', kLongestLine) : bytes.npos;
        if (within != bytes.npos) {
            bytes.remove_prefix(within + 1);
            endsWithCr_ = false;
            continue;
        }
        const std::string_view line = bytes.substr(0, bytes.find('\n'));
        length_ += line.size();
        // A CR is allowed on top of the limit. If one piece ends in 998 bytes and CR and the next
        // starts with LF, the line is empty here and must keep the flag, or the length of 999
        // would fail.
        endsWithCr_ = line.empty() ? endsWithCr_ : line.ends_with('\r');
        if (length_ > kLongestLine + (endsWithCr_ ? 1 : 0)) {
            return false;
        }
        if (line.size() == bytes.size()) {
            break;
        }
        bytes.remove_prefix(line.size() + 1);
        length_ = 0;
    }
    return true;
}

bool HasLongLine(std::string_view text) {
    LineLengthCheck check;
    return !check.Pass(text) || !check.PassEnd();
}

TransferEncoding EncodingForLongLines(std::string_view text) {
    // Quoted-printable adds two bytes for each high byte, base64 a third of the text, so they meet
    // at a sixth: 600 bytes with 100 high ones take about 800 either way.
    const auto highBytes = std::ranges::count_if(text, [](char c) { return (c & 0x80) != 0; });
    return highBytes > std::ssize(text) / 6 ? TransferEncoding::Base64
                                            : TransferEncoding::QuotedPrintable;
}

std::int64_t EstimateDecodedSize(TransferEncoding encoding, std::int64_t encodedSize) {
    switch (encoding) {
        case TransferEncoding::QuotedPrintable:
            return std::max<std::int64_t>(encodedSize + encodedSize / 15, 1023);
        case TransferEncoding::Base64:
            // 1000 encoded bytes give 760.
            return 3 * encodedSize / 4 + 10;
        case TransferEncoding::UuEncode:
            return 3 * (45 * encodedSize / 46) / 4 + 1;
        case TransferEncoding::Unknown:
            return 0;
        default:
            return encodedSize;
    }
}
