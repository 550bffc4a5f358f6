/*
 * Builds SSH messages field by field in a buffer that is wiped before it is given up, and splits
 * and searches lists of names.
 */
#include "ssh/SshWire.h"

#include <algorithm>

#include "crypto/publickey/KeyParts.h"
#include "runtime/text/TextHelpers.h"

SshWriter& SshWriter::Raw(std::string_view bytes) {
    if (bytes.size() > bytes_.capacity() - bytes_.size()) {
        // Left to itself, the string would grow away from a copy that nobody wipes.
        std::string larger;
        // With 100 bytes held and 50 to add, 314 are reserved, so small fields that follow do not
        // move the buffer again.
        larger.reserve(2 * bytes_.size() + bytes.size() + 64);
        larger = bytes_;
        Clear();
        bytes_.swap(larger);
    }
    bytes_ += bytes;
    return *this;
}

SshWriter& SshWriter::Mpint(std::string_view magnitude) {
    const std::string_view digits = SignificantBytes(magnitude);
    // A leading bit of 1 would read as negative, so 0x80 is written as length 2 and bytes 00 80;
    // zero becomes length 0.
    if (digits.empty() || static_cast<std::uint8_t>(digits[0]) < 0x80) {
        return Text(digits);
    }
    return U32(static_cast<std::uint32_t>(digits.size() + 1)).U8(0).Raw(digits);
}

// Items are views into the list's text, which must outlive them; "a,,b" gives three.
std::vector<std::string_view> SplitList(std::string_view list, std::string_view separator) {
    std::vector<std::string_view> items;
    if (list.empty()) {
        return items;
    }
    for (std::size_t end; !separator.empty() && (end = list.find(separator)) != list.npos;) {
        items.push_back(list.substr(0, end));
        list.remove_prefix(end + separator.size());
    }
    items.push_back(list);
    return items;
}

bool ListHolds(std::string_view list, std::string_view name) {
    return std::ranges::count(SplitList(list), name) > 0;
}

bool ListHoldsNoCase(std::string_view list, std::string_view name) {
    return std::ranges::any_of(SplitList(list),
                               [&](std::string_view item) { return EqualsNoCase(item, name); });
}
