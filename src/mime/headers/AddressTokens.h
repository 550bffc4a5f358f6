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

// Cuts a list of addresses at every "," and ";" outside quotes and comments.
class AddressListCutter {
public:
    AddressListCutter(std::string_view text, int codePage) : rest_(text), codePage_(codePage) {}

    bool AtEnd() const { return rest_.empty(); }
    std::string_view TakeItem();
    // What stood behind the last item; empty at the end of the list.
    std::string_view Separator() const { return separator_; }

private:
    bool SkipIfClosed();
    void SkipEscapedStretch();

    std::string_view rest_;
    std::string_view separator_;
    int codePage_;
    bool quotesClose_ = true;
    bool commentsClose_ = true;
};

// Takes "Team:" from the front of an item, as in `Team: a@x, b@x;`. The name of a group stands
// before its first address, or alone. Empty when there is none.
std::string_view TakeGroupName(std::string_view& item, int codePage);

// Appends `"name" <address>`, or without a name the address alone.
[[nodiscard]] int AppendMailbox(ByteString& out, std::string_view name, std::string_view address,
                                int codePage);
