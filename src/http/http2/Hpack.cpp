#include "http/http2/Hpack.h"

#include <algorithm>

#include "http/http2/Huffman.h"

namespace {

// The bits that mark a representation, and how many below them begin its number.
struct Form {
    std::uint8_t mark;
    unsigned prefixBits;

    constexpr unsigned Mask() const { return (1u << prefixBits) - 1; }
    constexpr bool Begins(std::string_view bytes) const {
        return (static_cast<std::uint8_t>(bytes.front()) & ~Mask()) == mark;
    }
};

constexpr Form kIndexed{0x80, 7};
constexpr Form kLiteralIndexed{0x40, 6};
constexpr Form kSizeUpdate{0x20, 5};
constexpr Form kLiteral{0x00, 4};  // "never indexed" differs in its mark alone
constexpr Form kHuffmanString{0x80, 7};

void HpackWriteInteger(std::size_t value, Form form, std::string& out) {
    out += static_cast<char>(form.mark | std::min<std::size_t>(value, form.Mask()));
    if (value < form.Mask()) {
        return;
    }
    for (value -= form.Mask(); value >= 0x80; value >>= 7) {
        out += static_cast<char>(value | 0x80);
    }
    out += static_cast<char>(value);
}

void WriteString(std::string_view text, std::string& out) {
    std::string coded;
    HuffmanEncode(text, coded);
    HpackWriteInteger(coded.size(), kHuffmanString, out);
    out += coded;
}

bool TakeByte(std::string_view& bytes, std::size_t& byte) {
    if (bytes.empty()) {
        return false;
    }
    byte = static_cast<std::uint8_t>(bytes.front());
    bytes.remove_prefix(1);
    return true;
}

bool HpackReadInteger(std::string_view& bytes, Form form, std::size_t& value) {
    if (!TakeByte(bytes, value)) {
        return false;
    }
    if ((value &= form.Mask()) < form.Mask()) {
        return true;
    }
    std::size_t byte = 0;
    for (unsigned shift = 0; shift < 32 && TakeByte(bytes, byte); shift += 7) {
        value += (byte & 0x7F) << shift;
        if (byte < 0x80) {
            return value <= UINT32_MAX;
        }
    }
    return false;
}

bool HpackReadString(std::string_view& bytes, std::string& text) {
    const bool isCoded = !bytes.empty() && kHuffmanString.Begins(bytes);
    std::size_t length = 0;
    if (!HpackReadInteger(bytes, kHuffmanString, length) || length > bytes.size()) {
        return false;
    }
    const std::string_view stored = bytes.substr(0, length);
    bytes.remove_prefix(length);
    if (isCoded) {
        return HuffmanDecode(stored, text);
    }
    text = stored;
    return true;
}

}  // namespace

void HpackEncoder::LimitTable(std::uint32_t bytes) {
    const std::size_t capacity = std::min<std::size_t>(bytes, HpackTable::kMostBytes);
    if (capacity != table_.Capacity()) {
        smallestCapacity_ = std::min(smallestCapacity_.value_or(capacity), capacity);
        table_.SetCapacity(capacity);
    }
}

void HpackEncoder::Encode(const HpackFields& fields, std::string_view unindexed, std::string& out) {
    if (smallestCapacity_) {
        // The peer must evict what we have evicted, even if there is room again by now.
        if (*smallestCapacity_ < table_.Capacity()) {
            HpackWriteInteger(*smallestCapacity_, kSizeUpdate, out);
        }
        HpackWriteInteger(table_.Capacity(), kSizeUpdate, out);
        smallestCapacity_.reset();
    }
    for (const HpackField& field : fields) {
        const HpackTable::Match match = table_.Find(field);
        if (match.hasValue) {
            HpackWriteInteger(match.index, kIndexed, out);
            continue;
        }
        const bool indexes = !HasToken(unindexed, field.name);
        HpackWriteInteger(match.index, indexes ? kLiteralIndexed : kLiteral, out);
        if (match.index == 0) {
            WriteString(field.name, out);
        }
        WriteString(field.value, out);
        if (indexes) {
            table_.Insert(field);
        }
    }
}

HpackDecoder::Result HpackDecoder::Decode(std::string_view block, std::size_t& room,
                                          HpackFields& fields) {
    while (!block.empty() && kSizeUpdate.Begins(block)) {
        std::size_t capacity = 0;
        if (!HpackReadInteger(block, kSizeUpdate, capacity) || capacity > HpackTable::kMostBytes) {
            return Result::Malformed;
        }
        table_.SetCapacity(capacity);
    }
    while (!block.empty()) {
        HpackField field;
        if (kSizeUpdate.Begins(block) || !ReadField(block, field)) {
            return Result::Malformed;
        }
        if (field.Size() > room) {
            return Result::TooLarge;
        }
        room -= field.Size();
        fields.push_back(std::move(field));
    }
    return Result::Done;
}

bool HpackDecoder::ReadField(std::string_view& block, HpackField& field) {
    const bool isIndexed = kIndexed.Begins(block), entersTable = kLiteralIndexed.Begins(block);
    const Form form = isIndexed ? kIndexed : entersTable ? kLiteralIndexed : kLiteral;
    std::size_t index = 0;
    if (!HpackReadInteger(block, form, index) || index > table_.Count()) {
        return false;
    }
    if (index != 0) {
        field.name = table_.At(index).name;
    } else if (isIndexed || !HpackReadString(block, field.name)) {
        return false;
    }
    if (isIndexed) {
        field.value = table_.At(index).value;
    } else if (!HpackReadString(block, field.value)) {
        return false;
    }
    if (entersTable) {
        table_.Insert(field);
    }
    return true;
}
