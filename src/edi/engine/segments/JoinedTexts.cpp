/*
 * Builds the joined texts of composites and escapes the delimiters inside their values. Add hands
 * out a text and sets the delimiters for every append that follows; AppendValue copies plain
 * values itself and turns to AppendEscaped at the first delimiter. Texts are taken in the order of
 * the calls, so after Clear the first ones are used again.
 */
#include "edi/engine/segments/JoinedTexts.h"

#include <algorithm>

#include "edi/engine/segments/SegmentRendering.h"

// The bytes must not come from this text itself, since making room can move its buffer.
void JoinedTexts::Text::Append(std::string_view bytes) {
    *std::copy(bytes.begin(), bytes.end(), MakeRoom(bytes.size())) = '\0';
    length_ += bytes.size();
}

JoinedTexts::Text& JoinedTexts::Add(std::uint32_t part, const EdiDelimiters& delimiters,
                                    bool keepsRelease) {
    keepsRelease_ = keepsRelease;
    if (delimiters != delimiters_) {
        delimiters_ = delimiters;
        // The table is rebuilt only when the delimiters change, which keeps the test in
        // AppendValue to one lookup for each byte.
        for (std::size_t value = 0; value < isDelimiter_.size(); ++value) {
            const char byte = static_cast<char>(value);
            isDelimiter_[value] = delimiters.IsAnyDelimiter(byte) || byte == '\r';
        }
    }
    if (slots_.size() <= part) {
        slots_.resize(std::size_t{part} + 1);
    }
    if (parts_.size() == texts_.size()) {
        texts_.push_back(std::make_unique<Text>());
    }
    Text& text = *texts_[parts_.size()];
    parts_.push_back(part);
    // Counted from 1, as 0 means that the part has no text.
    slots_[part] = static_cast<std::uint32_t>(parts_.size());
    text.length_ = 0;
    return text;
}

// Only the delimiters go through EscapeValue, but for a release character that is escaped: it may
// begin a sequence that stays as it is.
void JoinedTexts::AppendEscaped(Text& text, std::string_view value) const {
    const auto isDelimiter = [this](char byte) {
        return isDelimiter_[static_cast<unsigned char>(byte)] &&
               !(keepsRelease_ && byte == delimiters_.releaseCharacter);
    };
    while (!value.empty()) {
        // With '*' as a delimiter, "AB*CD" gives "AB", the piece "*", then "CD" and an empty piece
        // that ends the loop.
        const auto plain =
            static_cast<std::size_t>(std::ranges::find_if(value, isDelimiter) - value.begin());
        text.Append(value.substr(0, plain));
        value.remove_prefix(plain);
        const std::string_view piece =
            value.starts_with(delimiters_.releaseCharacter) ? value : value.substr(0, 1);
        ByteString escaped;
        // Without release character the text stays as it is: it was read, not built.
        text.Append(EscapeValue(piece, delimiters_, nullptr, escaped) == 0 ? escaped.View()
                                                                           : piece);
        value.remove_prefix(piece.size());
    }
}
