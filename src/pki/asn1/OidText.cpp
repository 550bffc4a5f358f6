/*
 * Converts object identifiers between dotted text and the base-128 content of a DER element. Both
 * directions go arc by arc through a 128-bit integer and share the limit on the number of arcs.
 * The first two arcs travel as one number, 40 times the first plus the second, which the encoder
 * folds together and the decoder splits again.
 */
#include "pki/asn1/OidText.h"

#include <iterator>

#include "pki/asn1/DerElement.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Arc = unsigned __int128;
constexpr int kMaxArcs = 256;

// Fills the buffer from its end, as the lowest group comes out first; 19 groups of 7 bits hold
// 128. For 840 it writes 48, then 86 before it, the high bit saying that more follows.
int AppendBase128(Arc arc, ByteString& out) {
    char groups[19];
    char* at = std::end(groups);
    for (int more = 0; more == 0 || arc != 0; more = 0x80, arc >>= 7) {
        *--at = static_cast<char>(more | (arc & 0x7F));
    }
    return out.Append(at, std::end(groups) - at);
}

// Room for a dot and the 39 digits of the largest 128-bit number.
int AppendDottedArc(Arc arc, ByteString& out) {
    char digits[40];
    char* at = std::end(digits);
    for (; arc > UINT64_MAX; arc /= 10) {
        *--at = static_cast<char>('0' + arc % 10);
    }
    auto rest = static_cast<std::uint64_t>(arc);  // divides much faster
    do {
        *--at = static_cast<char>('0' + rest % 10);
        rest /= 10;
    } while (rest != 0);
    *--at = '.';
    return out.Append(at, std::end(digits) - at);
}

// Takes the digits at the front of the text.
bool TakeDecimal(std::string_view& text, Arc& arc) {
    // Without a digit in front the arc is 0, so "1..2" reads as 1, 0, 2.
    for (arc = 0; !text.empty() && IsAsciiDigit(text.front()); text.remove_prefix(1)) {
        const unsigned digit = text.front() - '0';
        // The product is checked by division first, since it would wrap before the addition could
        // notice.
        if (arc > ~Arc{0} / 10 || __builtin_add_overflow(arc * 10, digit, &arc)) {
            return false;
        }
    }
    return true;
}

bool TakeBase128(std::string_view& content, Arc& arc) {
    if (content.starts_with('\x80')) {
        return false;  // padding would give one identifier many encodings
    }
    // The top seven bits must be free before each shift, or they would be lost.
    for (arc = 0; !content.empty() && arc >> 121 == 0;) {
        const char group = content.front();
        content.remove_prefix(1);
        arc = arc << 7 | (group & 0x7F);
        if ((group & 0x80) == 0) {
            return true;
        }
    }
    return false;
}

}  // namespace

int EncodeOid(std::string_view text, ByteString& content) {
    content.Recycle();
    Arc first = 0;
    for (int count = 1;; count++, text.remove_prefix(1)) {
        Arc arc;
        if (count > kMaxArcs || !TakeDecimal(text, arc)) {
            return kDerCannotEncode;
        }
        // For "1.2" this makes 42, the single byte 2A.
        if (count == 2 && (first > ~Arc{0} / 40 || __builtin_add_overflow(first * 40, arc, &arc))) {
            return kDerCannotEncode;
        }
        if (count == 1) {
            first = arc;
        } else {
            RETURN_IF_ERROR(AppendBase128(arc, content));
        }
        if (text.empty()) {
            return count == 1 ? content.AppendChar(0) : 0;
        }
    }
}

int DecodeOid(std::string_view content, ByteString& text) {
    // The "0" holds the place of the first arc until the first number has been read. The text is
    // replaced at the very end, so a failure leaves it as it was.
    ByteString dotted("0");
    for (int count = 2; !content.empty(); count++) {
        Arc arc;
        if (count > kMaxArcs || !TakeBase128(content, arc)) {
            return kDerMalformed;
        }
        if (count == 2) {
            // 42 splits into 1 and 2, and 1079 into 2 and 999: under 2 the second arc may exceed
            // 39.
            const int first = arc < 40 ? 0 : arc < 80 ? 1 : 2;
            dotted.Data()[0] = static_cast<char>('0' + first);
            arc -= 40 * first;
        }
        RETURN_IF_ERROR(AppendDottedArc(arc, dotted));
    }
    text = std::move(dotted);
    return 0;
}

// The round trip exposes what the encoder lets pass: "1.40" becomes 80 and reads back as "2.0",
// and "01.2" loses its zero.
bool IsDottedOid(std::string_view text) {
    ByteString content, readBack;
    return EncodeOid(text, content) == 0 && DecodeOid(content.View(), readBack) == 0 &&
           readBack.Equals(text);
}
