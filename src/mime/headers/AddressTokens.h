// The pieces of which address fields are made, for those who parse them and those who encode them.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

struct AddressToken {
    enum class Kind {
        Plain,      // words with their white space
        Quoted,     // "..."
        Bracketed,  // <...>
        Comment,    // (...)
        Separator,  // one of , ; :
    };

    Kind kind = Kind::Plain;
    std::string_view text;   // as written
    std::string_view inner;  // without what encloses it
    bool hasAtSign = false;  // of plain text

    bool IsClosed() const { return text.size() == inner.size() + 2; }
    // Appends the inner text without line ends, and quoted strings and comments without escapes.
    [[nodiscard]] int AppendContent(ByteString& out, int codePage) const;
};

// Takes the first token from a text that is not empty. What is never closed runs to the end. The
// code page tells which bytes are the second half of a character.
AddressToken TakeAddressToken(std::string_view& text, int codePage);
