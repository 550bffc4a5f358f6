#include "mail/imap/ImapValue.h"

#include <algorithm>
#include <charconv>

#include "runtime/ByteString.h"
#include "runtime/text/Quoting.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Of the closing quote.
std::size_t QuotedEnd(std::string_view text) {
    std::size_t at = 1;
    while (at < text.size() && text[at] != '"') {
        at += text[at] == '\\' ? 2 : 1;
    }
    return std::min(at, text.size());
}

// Where the bytes start behind "{length}" and the line end; 0 for any other text.
std::size_t LiteralStart(std::string_view text, std::uint64_t& length) {
    if (!text.starts_with('{')) {
        return 0;
    }
    const auto [end, error] = std::from_chars(text.data() + 1, text.data() + text.size(), length);
    const auto digitsEnd = static_cast<std::size_t>(end - text.data());
    return error == std::errc() && text.substr(digitsEnd).starts_with("}\r\n") ? digitsEnd + 3 : 0;
}

// The section of "BODY[HEADER.FIELDS (To)]" belongs to its atom.
std::size_t AtomLength(std::string_view text) {
    const std::size_t start = EqualsNoCase(text.substr(0, 5), "BODY[") ? text.find(']') : 1;
    return std::min(text.find_first_of(" (){\"", start), text.size());
}

}  // namespace

bool ImapValue::Is(std::string_view word) const {
    return kind == Kind::Atom && EqualsNoCase(raw, word);
}

std::string ImapValue::Text() const {
    if (kind != Kind::Quoted) {
        return std::string(AsWritten());
    }
    std::string text;
    for (std::size_t at = 0; at < inside.size(); ++at) {
        at += inside[at] == '\\' && at + 1 < inside.size() ? 1 : 0;
        text += inside[at];
    }
    return text;
}

std::int64_t ImapValue::Number() const {
    std::int64_t number = 0;
    std::from_chars(raw.data(), raw.data() + raw.size(), number);
    return std::max<std::int64_t>(number, 0);
}

ImapValue ImapCursor::Next() {
    rest_.remove_prefix(std::min(rest_.find_first_not_of(" )"), rest_.size()));
    if (rest_.empty()) {
        return {};
    }
    return rest_.front() == '(' ? TakeList() : TakeScalar();
}

void ImapCursor::Skip(int count) {
    while (count-- > 0) {
        Next();
    }
}

ImapValue ImapCursor::Take(ImapValue::Kind kind, std::size_t length, std::string_view inside) {
    const ImapValue value{kind, rest_.substr(0, length), inside};
    rest_.remove_prefix(value.raw.size());
    return value;
}

ImapValue ImapCursor::TakeScalar() {
    if (rest_.front() == '"') {
        const std::size_t end = QuotedEnd(rest_);
        return Take(ImapValue::Kind::Quoted, end + 1, rest_.substr(1, end - 1));
    }
    std::uint64_t length = 0;
    if (const std::size_t start = LiteralStart(rest_, length); start != 0) {
        const std::string_view bytes = rest_.substr(start, length);
        return Take(ImapValue::Kind::Literal, start + bytes.size(), bytes);
    }
    return Take(ImapValue::Kind::Atom, AtomLength(rest_), {});
}

ImapValue ImapCursor::TakeList() {
    const std::string_view start = rest_;
    int depth = 0;
    do {
        const char first = rest_.front();
        if (first == '(' || first == ')' || first == ' ') {
            depth += first == '(' ? 1 : first == ')' ? -1 : 0;
            deepest_ = std::max(deepest_, depth);
            rest_.remove_prefix(1);
        } else {
            TakeScalar();
        }
    } while (depth > 0 && !rest_.empty());
    const std::string_view raw = start.substr(0, start.size() - rest_.size());
    return {ImapValue::Kind::List, raw, raw.substr(1, raw.size() - (depth == 0 ? 2 : 1))};
}

ImapValue ImapFindListValue(const ImapValue& list, std::string_view key) {
    for (ImapCursor pairs(list); const ImapValue name = pairs.Next();) {
        const ImapValue value = pairs.Next();
        if (EqualsNoCase(name.Text(), key)) {
            return value;
        }
    }
    return {};
}

std::string QuoteImapString(std::string_view text) {
    if (text.size() > 1 && text.starts_with('"') && text.ends_with('"')) {
        text = text.substr(1, text.size() - 2);
    }
    return '"' + EscapeQuotes(text) + '"';
}

std::string FormatFlagList(std::string_view flags) {
    const ImapValue list = ImapCursor(flags).Next();
    std::string kept;
    for (ImapCursor members = list.IsList() ? ImapCursor(list) : ImapCursor(flags);
         const ImapValue flag = members.Next();) {
        if (!flag.Is("\\Recent")) {
            kept.append(kept.empty() ? "" : " ").append(flag.raw);
        }
    }
    return "(" + kept + ")";
}
