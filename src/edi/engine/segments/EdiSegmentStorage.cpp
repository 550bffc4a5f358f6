// Segments in memory that somebody else owns: how a document tree keeps them.
//
// A head, one byte for each part (level and length; a long length follows in four more), and the
// tag and the values, each with its NUL. Parts with children have no text. That is about what the
// text of a read segment looks like, so storing one copies a single piece.
#include <algorithm>
#include <cstring>

#include "edi/engine/segments/EdiSegment.h"
#include "edi/schema/SchemaModel.h"

namespace {

// Copied as plain bytes to the start of the memory and read there through a cast, so the memory
// has to be aligned for a pointer. The definition is not owned: it must outlive the stored
// segment.
struct StoredSegment {
    const SchemaSegment* definition;
    EdiDelimiters delimiters;
    bool keepsRelease;
    int number;
    std::uint32_t tagLength;
    std::uint32_t partCount;
    std::uint32_t codeLength;  // of the bytes that describe the parts
};

// Lengths up to 62 fit into the low six bits; 63 only says that the real length follows. A part of
// level 1 with 5 bytes becomes 64 + 5 = 69, one with 70 bytes becomes 64 + 63 = 127 and then 70 in
// four bytes.
constexpr std::uint32_t kLongLength = 63;
constexpr int kLevelShift = 6;

}  // namespace

// Has to count long lengths by the same rule as the loop in Store. With a smaller count the text
// would begin inside the bytes for the parts.
void EdiSegment::MeasureStored(std::size_t& codeLength, std::size_t& textLength) const {
    codeLength = parts_.size();
    textLength = tagLength_ + 1;
    for (std::uint32_t i = 0; i < PartCount(); ++i) {
        if (!HasChildren(i)) {
            codeLength += parts_[i].length < kLongLength ? 0 : sizeof(std::uint32_t);
            textLength += parts_[i].length + 1;
        }
    }
}

std::size_t EdiSegment::StoredSize() const {
    std::size_t codeLength = 0;
    std::size_t textLength = 0;
    MeasureStored(codeLength, textLength);
    // Rounded up to a multiple of eight, so 61 bytes become 64. Store leaves the padding
    // untouched.
    return (sizeof(StoredSegment) + codeLength + textLength + 7) / 8 * 8;
}

void EdiSegment::Store(void* memory) const {
    std::size_t codeLength = 0;
    std::size_t textLength = 0;
    MeasureStored(codeLength, textLength);
    const StoredSegment head{definition_,
                             delimiters_,
                             keepsRelease_,
                             number_,
                             static_cast<std::uint32_t>(tagLength_),
                             PartCount(),
                             static_cast<std::uint32_t>(codeLength)};
    std::memcpy(memory, &head, sizeof head);
    char* code = static_cast<char*>(memory) + sizeof head;
    char* const text = code + codeLength;
    // Where the next value must begin for the text to be in one piece: behind a tag "NM1" at
    // offset 0 that is 4, and after a value of two bytes 7. Parents take no room and are not
    // checked.
    std::size_t next = tagOffset_ + tagLength_ + 1;
    bool contiguous = true;
    for (std::uint32_t i = 0; i < PartCount(); ++i) {
        const bool isParent = HasChildren(i);
        const auto length = static_cast<std::uint32_t>(isParent ? 0 : parts_[i].length);
        const std::uint32_t shortLength = std::min(length, kLongLength);
        *code++ = static_cast<char>(parts_[i].level << kLevelShift | shortLength);
        if (shortLength == kLongLength) {
            std::memcpy(code, &length, sizeof length);
            code += sizeof length;
        }
        if (!isParent) {
            contiguous = contiguous && parts_[i].offset == next;
            next += length + 1;
        }
    }
    if (contiguous) {
        std::memcpy(text, text_.data() + tagOffset_, textLength);
    } else {
        // Scattered or reordered values are collected one by one, in the order of the parts, which
        // is the order Load expects.
        StoreValues(text);
    }
}

void EdiSegment::StoreValues(char* out) const {
    std::memcpy(out, text_.data() + tagOffset_, tagLength_ + 1);
    out += tagLength_ + 1;
    for (std::uint32_t i = 0; i < PartCount(); ++i) {
        if (!HasChildren(i)) {
            std::memcpy(out, text_.data() + parts_[i].offset, parts_[i].length + 1);
            out += parts_[i].length + 1;
        }
    }
}

void EdiSegment::Load(const void* memory) {
    const auto& head = *static_cast<const StoredSegment*>(memory);
    const char* code = static_cast<const char*>(memory) + sizeof head;
    const char* const text = code + head.codeLength;
    Clear();
    definition_ = head.definition;
    delimiters_ = head.delimiters;
    keepsRelease_ = head.keepsRelease;
    number_ = head.number;
    tagOffset_ = 0;
    tagLength_ = head.tagLength;
    parts_.reserve(head.partCount);
    for (std::uint32_t i = 0; i < head.partCount; ++i) {
        // Unsigned, because levels 2 and 3 set the top bit and a negative char would shift to a
        // wrong level.
        const auto byte = static_cast<unsigned char>(*code++);
        std::uint32_t length = byte & kLongLength;
        if (length == kLongLength) {
            std::memcpy(&length, code, sizeof length);
            code += sizeof length;
        }
        const std::uint32_t level = byte >> kLevelShift;
        if (level == kElement) {
            starts_.push_back(i);
        }
        parts_.push_back({0, length, level});
    }
    // Offsets are not stored, they follow from the lengths. A parent points at the NUL before its
    // first child, where its length of 0 gives an empty text.
    std::size_t next = tagLength_ + 1;
    for (std::uint32_t i = 0; i < PartCount(); ++i) {
        const bool isParent = HasChildren(i);
        parts_[i].offset = isParent ? next - 1 : next;
        next += isParent ? 0 : parts_[i].length + 1;
    }
    text_.assign(text, next);
}

std::string_view EdiSegment::StoredTag(const void* memory) {
    const auto& head = *static_cast<const StoredSegment*>(memory);
    // The view points into the memory and is valid no longer than that.
    return {static_cast<const char*>(memory) + sizeof head + head.codeLength, head.tagLength};
}

std::string_view EdiSegment::StoredName(const void* memory) {
    const SchemaSegment* definition = static_cast<const StoredSegment*>(memory)->definition;
    return definition == nullptr ? StoredTag(memory) : std::string_view(definition->name);
}
