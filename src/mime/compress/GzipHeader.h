// The header of a gzip member (RFC 1952).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "mime/compress/DataCheck.h"
#include "runtime/ByteString.h"

inline constexpr Failure kInvalidStreamHeader{204, "Invalid file header."};

struct GzipHeader {
    static constexpr std::size_t kLongestText = 500;

    std::uint32_t modifiedSeconds = 0;  // since 1970 UTC; 0 for unknown
    std::string name;                   // a stranger's text, when it was read
    std::string comment;

    // Texts end at a NUL and at kLongestText.
    [[nodiscard]] int AppendTo(ByteString& out) const;
};

// Walks a header whose bytes arrive in pieces of any size.
class GzipHeaderReader {
public:
    // Takes the bytes of the header from the front of the input. 204 when they are none.
    [[nodiscard]] int Feed(std::string_view& input);
    bool IsComplete() const { return field_ == Field::Done; }

    const GzipHeader& Header() const { return header_; }
    // Whether name or comment are not whole: longer than kLongestText, or still being read.
    bool HasCutText() const {
        return cutText_ || field_ == Field::Name || field_ == Field::Comment;
    }

private:
    enum class Field { Fixed, ExtraLength, Extra, Name, Comment, Crc, Done };

    int ReadField(std::string_view& input);
    int ReadFixed(std::string_view& input);
    bool Collect(std::string_view& input, std::size_t length);
    void ReadText(std::string_view& input, std::string& text);
    void NextField();

    GzipHeader header_;
    Field field_ = Field::Fixed;
    std::uint8_t flags_ = 0;
    std::string collected_;  // of a field of known length
    std::size_t extraLeft_ = 0;
    bool cutText_ = false;
    DataCheck check_{DeflateFormat::Gzip};
};
