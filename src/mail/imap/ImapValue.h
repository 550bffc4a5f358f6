// The values of an IMAP response, read in place from its bytes as they travelled. Nothing here
// fails: a list or string that is not closed ends with the text.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct ImapValue {
    enum class Kind { Missing, Atom, Quoted, Literal, List };

    explicit operator bool() const { return kind != Kind::Missing; }
    bool IsList() const { return kind == Kind::List; }
    // For an atom, in any case.
    bool Is(std::string_view word) const;
    bool IsNil() const { return Is("NIL"); }

    // A string without quotes and escapes; anything else as it is written.
    std::string Text() const;
    std::string TextOrEmpty() const { return IsNil() ? std::string() : Text(); }
    // With its quotes, but a literal without its length.
    std::string_view AsWritten() const { return kind == Kind::Literal ? inside : raw; }
    // 0 for what is no number.
    std::int64_t Number() const;

    Kind kind = Kind::Missing;
    std::string_view raw;
    std::string_view inside;  // of the parentheses or quotes; the bytes of a literal
};

class ImapCursor {
public:
    explicit ImapCursor(std::string_view text) : rest_(text) {}
    // Over the members of a list; any other value has none.
    explicit ImapCursor(const ImapValue& list) : rest_(list.IsList() ? list.inside : "") {}

    // Missing at the end.
    ImapValue Next();
    void Skip(int count);
    // How deep the lists are nested that it has passed.
    int DeepestNesting() const { return deepest_; }

private:
    ImapValue TakeList();
    ImapValue TakeScalar();
    ImapValue Take(ImapValue::Kind kind, std::size_t length, std::string_view inside);

    std::string_view rest_;
    int deepest_ = 0;
};

// The value behind the first key of that name in a list of keys and values.
ImapValue ImapFindListValue(const ImapValue& list, std::string_view key);

// The text between quotes, with escapes. Quotes that it already stands in are not doubled.
std::string QuoteImapString(std::string_view text);
// In parentheses, and without \Recent: fetched messages have it, but only the server sets it.
std::string FormatFlagList(std::string_view flags);
