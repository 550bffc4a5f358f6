/*
 * Splits the text of address fields into tokens, cuts lists into single items and writes
 * mailboxes. TakeAddressToken is the base: the list cutter asks it whether a quote or comment
 * closes, and TakeGroupName walks its tokens. Text is walked by whole characters of the code page,
 * so a second byte that looks like a quote or a backslash is not taken for one. The views handed
 * out point into the caller's text, which must outlive them.
 */
#include "mime/headers/AddressTokens.h"

#include "mime/headers/CodePages.h"
#include "mime/headers/HeaderFolding.h"

namespace {

using Kind = AddressToken::Kind;

bool IsOneOf(char c, std::string_view set) {
    return set.find(c) != std::string_view::npos;
}

// Takes the text through the character that closes the token; false when there is none.
bool TakeThroughClosing(std::string_view& text, Kind kind, int codePage) {
    // A quoted token starts inside its quotes, since the caller has taken the opening one. In
    // brackets the flag flips at each quote, so the first ">" in `"a>b" x>` does not close.
    bool quoted = kind == Kind::Quoted;
    std::size_t depth = 1;
    while (!text.empty()) {
        const char c = TakeCharacter(text, codePage)[0];
        if (c == '\\' && (quoted || kind == Kind::Comment) && !text.empty()) {
            TakeCharacter(text, codePage);
        } else if (kind == Kind::Comment) {
            // Comments nest: in `(a (b) c)` the depth goes 1, 2, 1, 0, and only the last ")"
            // closes.
            depth += c == '(' ? 1 : 0;
            if (c == ')' && --depth == 0) {
                return true;
            }
        } else {
            quoted = quoted != (c == '"');
            if (!quoted && (kind == Kind::Quoted || c == '>')) {
                return true;
            }
        }
    }
    return false;
}

// Careless writers leave commas and colons in "=?utf-8?Q?M=C3=BCller,_Hans?=".
bool SkipEncodedWord(std::string_view& text) {
    constexpr std::size_t kLongestWord = 998;  // a line; the bound keeps the walk linear
    if (!text.starts_with("=?")) {
        return false;
    }
    const std::string_view line = text.substr(0, kLongestWord);
    const std::size_t charsetEnd = line.find('?', 2);
    // Needs exactly one character between the second and third question mark. A failed find gives
    // npos, which this comparison rejects as well.
    if (charsetEnd >= line.size() - 2 || line[charsetEnd + 2] != '?') {
        return false;
    }
    // Starts behind the third question mark, so that mark and a "=" at the front of the text, as
    // in `?Q?=C3`, are not read as the end.
    const std::size_t end = line.find("?=", charsetEnd + 3);
    if (end == line.npos || line.substr(0, end).find_first_of(" \t\r\n\"<>") != line.npos) {
        return false;
    }
    text.remove_prefix(end + 2);
    return true;
}

}  // namespace

int AddressToken::AppendContent(ByteString& out, int codePage) const {
    const bool hasEscapes = kind == Kind::Quoted || kind == Kind::Comment;
    for (std::string_view rest = inner; !rest.empty();) {
        std::string_view character = TakeCharacter(rest, codePage);
        // A backslash with nothing behind it stays as an ordinary character.
        if (hasEscapes && character == "\\" && !rest.empty()) {
            character = TakeCharacter(rest, codePage);
        }
        if (character != "\r" && character != "\n") {
            RETURN_IF_ERROR(out.Append(character));
        }
    }
    return 0;
}

AddressToken TakeAddressToken(std::string_view& text, int codePage) {
    const std::string_view whole = text;
    const char first = text[0];
    AddressToken token;
    std::size_t opening = 0;
    std::size_t closing = 0;
    if (IsOneOf(first, ",;:")) {
        token.kind = Kind::Separator;
        text.remove_prefix(1);
    } else if (IsOneOf(first, "\"<(")) {
        token.kind = first == '"' ? Kind::Quoted : first == '<' ? Kind::Bracketed : Kind::Comment;
        opening = 1;
        text.remove_prefix(1);
        closing = TakeThroughClosing(text, token.kind, codePage) ? 1 : 0;
    } else {
        // The first character is none of these, so at least one is taken and callers that loop
        // make progress.
        while (!text.empty() && !IsOneOf(text[0], ",;:\"<(")) {
            // An at sign inside an encoded word does not count as that of an address.
            if (!SkipEncodedWord(text)) {
                token.hasAtSign = TakeCharacter(text, codePage) == "@" || token.hasAtSign;
            }
        }
    }
    token.text = whole.substr(0, whole.size() - text.size());
    // IsClosed relies on these sizes: `(abc)` has 5 characters around an inner 3, while the
    // unclosed `(abc` has 4 and does not match.
    token.inner = token.text.substr(opening, token.text.size() - opening - closing);
    return token;
}

// Empty items are handed out too: `a@x,,b@x` gives three, the middle one empty.
std::string_view AddressListCutter::TakeItem() {
    const std::string_view whole = rest_;
    while (!AtEnd()) {
        if (SkipEncodedWord(rest_)) {
            continue;
        }
        if (rest_[0] == ',' || rest_[0] == ';') {
            separator_ = rest_.substr(0, 1);
            rest_.remove_prefix(1);
            return whole.substr(0, whole.size() - rest_.size() - 1);
        }
        // When the quote turns out not to close, nothing has been taken; the next round sees the
        // cleared flag and passes it as a plain character.
        if (rest_[0] == '"' && quotesClose_) {
            quotesClose_ = SkipIfClosed();
        } else if (rest_[0] == '(' && commentsClose_) {
            commentsClose_ = SkipIfClosed();
        } else if (TakeCharacter(rest_, codePage_) == "\\") {
            SkipEscapedStretch();
        }
    }
    separator_ = {};
    return whole;
}

// A quote or "(" that nothing closes would swallow the other recipients, so it starts nothing.
// Neither do those of its kind behind it, which keeps the walk linear.
bool AddressListCutter::SkipIfClosed() {
    std::string_view after = rest_;
    const bool isClosed = TakeAddressToken(after, codePage_).IsClosed();
    rest_ = isClosed ? after : rest_;
    return isClosed;
}

// As in `Doe\, Jane <j@x>`: it runs to the next quote, or to the end of the address.
void AddressListCutter::SkipEscapedStretch() {
    while (!AtEnd()) {
        const char c = TakeCharacter(rest_, codePage_)[0];
        if (c == '"' || c == '>') {
            return;
        }
        if (c == '\\' && !AtEnd()) {
            TakeCharacter(rest_, codePage_);
        }
    }
}

std::string_view TakeGroupName(std::string_view& item, int codePage) {
    const std::string_view whole = item;
    for (std::string_view rest = item; !rest.empty();) {
        const AddressToken token = TakeAddressToken(rest, codePage);
        if (token.kind == Kind::Separator) {
            item = rest;
            return whole.substr(0, whole.size() - rest.size());
        }
        // An address came first, so the item has no group name and stays untouched. In `Team: a@x`
        // the ":" is met before any address, and ` a@x` is left as the item.
        if (token.kind == Kind::Bracketed || token.hasAtSign) {
            break;
        }
    }
    return {};
}

int AppendMailbox(ByteString& out, std::string_view name, std::string_view address, int codePage) {
    if (name.empty()) {
        return out.Append(address);
    }
    RETURN_IF_ERROR(AppendQuotedString(out, name, codePage));
    return out.AppendAll({" <", address, ">"});
}
