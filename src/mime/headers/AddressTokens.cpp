#include "mime/headers/AddressTokens.h"

#include "mime/headers/CodePages.h"

namespace {

using Kind = AddressToken::Kind;

bool IsOneOf(char c, std::string_view set) {
    return set.find(c) != std::string_view::npos;
}

// Takes the text through the character that closes the token; false when there is none.
bool TakeThroughClosing(std::string_view& text, Kind kind, int codePage) {
    bool quoted = kind == Kind::Quoted;
    std::size_t depth = 1;
    while (!text.empty()) {
        const char c = TakeCharacter(text, codePage)[0];
        if (c == '\\' && (quoted || kind == Kind::Comment) && !text.empty()) {
            TakeCharacter(text, codePage);
        } else if (kind == Kind::Comment) {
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

}  // namespace

int AddressToken::AppendContent(ByteString& out, int codePage) const {
    const bool hasEscapes = kind == Kind::Quoted || kind == Kind::Comment;
    for (std::string_view rest = inner; !rest.empty();) {
        std::string_view character = TakeCharacter(rest, codePage);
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
        while (!text.empty() && !IsOneOf(text[0], ",;:\"<(")) {
            token.hasAtSign = TakeCharacter(text, codePage) == "@" || token.hasAtSign;
        }
    }
    token.text = whole.substr(0, whole.size() - text.size());
    token.inner = token.text.substr(opening, token.text.size() - opening - closing);
    return token;
}
