/*
 * Builds gzip headers and parses them from input that may be split anywhere. The reader is a state
 * machine: Feed calls ReadField until the header is complete or the input is used up, and
 * NextField picks the next field by the flag byte. A field that isn't whole yet waits in
 * collected_ or in its text until the next Feed. What lies behind the header stays in the caller's
 * view.
 */
#include "mime/compress/GzipHeader.h"

#include <algorithm>

#include "runtime/ByteOrder.h"

namespace {

// The two magic bytes and method 8, which is deflate.
constexpr std::string_view kMagic = "\x1F\x8B\x08";
constexpr std::size_t kFixedLength = 10;
constexpr std::uint8_t kHasCrc = 2;
constexpr std::uint8_t kHasExtra = 4;
constexpr std::uint8_t kHasName = 8;
constexpr std::uint8_t kHasComment = 16;
constexpr std::uint8_t kReservedFlags = 0xE0;

// A NUL inside would end the field early for a reader. Without one, find gives npos and the length
// limit decides, so 600 characters become 500.
std::string_view Writable(std::string_view text) {
    return text.substr(0, std::min(text.find('\0'), GzipHeader::kLongestText));
}

}  // namespace

int GzipHeader::AppendTo(ByteString& out) const {
    const std::string_view texts[] = {Writable(name), Writable(comment)};
    char fixed[kFixedLength] = {};
    kMagic.copy(fixed, kMagic.size());
    // The flags follow the texts as cut: a name that begins with a NUL counts as empty and gets
    // neither flag nor field.
    fixed[3] =
        static_cast<char>((texts[0].empty() ? 0 : kHasName) | (texts[1].empty() ? 0 : kHasComment));
    StoreLittle(fixed + 4, modifiedSeconds);
    fixed[9] = '\xFF';  // no particular system
    RETURN_IF_ERROR(out.Append(fixed, sizeof fixed));
    // The format fixes this order, name before comment, each ended by a NUL.
    for (const std::string_view text : texts) {
        if (!text.empty()) {
            RETURN_IF_ERROR(out.Append(text));
            RETURN_IF_ERROR(out.AppendChar('\0'));
        }
    }
    return 0;
}

int GzipHeaderReader::Feed(std::string_view& input) {
    while (!IsComplete() && !input.empty()) {
        const std::string_view before = input;
        // Noted before the read, which may move on to the next field. The header's CRC covers the
        // bytes before it but not itself.
        const bool isChecked = field_ != Field::Crc;
        RETURN_IF_ERROR(ReadField(input));
        if (isChecked) {
            check_.Update(before.substr(0, before.size() - input.size()));
        }
    }
    return 0;
}

int GzipHeaderReader::ReadField(std::string_view& input) {
    switch (field_) {
        case Field::Fixed:
            return ReadFixed(input);
        case Field::ExtraLength:
            if (Collect(input, 2)) {
                extraLeft_ = LoadLittle<std::uint16_t>(collected_.data());
                NextField();
            }
            break;
        case Field::Extra: {
            // Extra data is skipped, not kept, and may span many pieces.
            const std::size_t count = std::min(extraLeft_, input.size());
            input.remove_prefix(count);
            extraLeft_ -= count;
            if (extraLeft_ == 0) {
                NextField();
            }
            break;
        }
        case Field::Name:
            ReadText(input, header_.name);
            break;
        case Field::Comment:
            ReadText(input, header_.comment);
            break;
        case Field::Crc:
            if (Collect(input, 2)) {
                // The header check is the low half of the CRC-32, which is what the little-endian
                // trailer begins with.
                if (!check_.Trailer().starts_with(collected_)) {
                    return kInvalidStreamHeader.code;
                }
                NextField();
            }
            break;
        case Field::Done:
            break;
    }
    return 0;
}

int GzipHeaderReader::ReadFixed(std::string_view& input) {
    const bool isWhole = Collect(input, kFixedLength);
    // The flags are the fourth byte and count as 0 until it arrives. Together with the prefix test
    // below, this rejects a wrong byte as soon as it comes, without waiting for all ten.
    flags_ = collected_.size() > 3 ? static_cast<std::uint8_t>(collected_[3]) : 0;
    if (!kMagic.starts_with(collected_.substr(0, kMagic.size())) ||
        (flags_ & kReservedFlags) != 0) {
        return kInvalidStreamHeader.code;
    }
    if (isWhole) {
        header_.modifiedSeconds = LoadLittle<std::uint32_t>(collected_.data() + 4);
        NextField();
    }
    return 0;
}

bool GzipHeaderReader::Collect(std::string_view& input, std::size_t length) {
    // Takes no more than the field lacks: for ten bytes arriving as pieces of 4 and 20, it takes
    // 4, then 6. NextField empties collected_, so the subtraction can't go below zero.
    const std::string_view piece = input.substr(0, length - collected_.size());
    collected_ += piece;
    input.remove_prefix(piece.size());
    return collected_.size() == length;
}

void GzipHeaderReader::ReadText(std::string_view& input, std::string& text) {
    const std::string_view piece = input.substr(0, input.find('\0'));
    // Text beyond the limit is dropped but still consumed, so that the next field is found behind
    // the NUL.
    const std::size_t room = GzipHeader::kLongestText - text.size();
    cutText_ = cutText_ || piece.size() > room;
    text += piece.substr(0, room);
    input.remove_prefix(piece.size());
    // Something left over means that the NUL was found; otherwise the text goes on in the next
    // piece.
    if (!input.empty()) {
        input.remove_prefix(1);
        NextField();
    }
}

void GzipHeaderReader::NextField() {
    // In the order of Field. An extra length of 0 skips Extra, and the last entry ends the loop.
    // With flags 0x18, Fixed is followed by Name, then Comment, then Done.
    const bool isPresent[] = {true,
                              (flags_ & kHasExtra) != 0,
                              extraLeft_ > 0,
                              (flags_ & kHasName) != 0,
                              (flags_ & kHasComment) != 0,
                              (flags_ & kHasCrc) != 0,
                              true};
    int next = static_cast<int>(field_) + 1;
    while (!isPresent[next]) {
        ++next;
    }
    field_ = static_cast<Field>(next);
    collected_.clear();
}
