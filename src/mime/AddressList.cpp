#include "mime/AddressList.h"

#include <algorithm>

#include "mime/headers/AddressTokens.h"
#include "mime/headers/HeaderEncoding.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Cuts a list at every "," and ";" outside quotes and comments.
class ListCutter {
public:
    ListCutter(std::string_view text, int codePage) : rest_(text), codePage_(codePage) {}

    bool AtEnd() const { return rest_.empty(); }

    std::string_view TakeItem() {
        const std::string_view whole = rest_;
        while (!AtEnd()) {
            if (rest_[0] == ',' || rest_[0] == ';') {
                rest_.remove_prefix(1);
                return whole.substr(0, whole.size() - rest_.size() - 1);
            }
            if (rest_[0] == '"' && quotesClose_) {
                quotesClose_ = SkipIfClosed();
            } else if (rest_[0] == '(' && commentsClose_) {
                commentsClose_ = SkipIfClosed();
            } else if (TakeCharacter(rest_, codePage_) == "\\") {
                SkipEscapedStretch();
            }
        }
        return whole;
    }

private:
    // A quote or "(" that nothing closes would swallow the other recipients, so it starts nothing.
    // Neither do those of its kind behind it, which keeps the walk linear.
    bool SkipIfClosed() {
        std::string_view after = rest_;
        const bool isClosed = TakeAddressToken(after, codePage_).IsClosed();
        rest_ = isClosed ? after : rest_;
        return isClosed;
    }

    // As in `Doe\, Jane <j@x>`: it runs to the next quote, or to the end of the address.
    void SkipEscapedStretch() {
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

    std::string_view rest_;
    int codePage_;
    bool quotesClose_ = true;
    bool commentsClose_ = true;
};

// The first text of each form in one address.
struct AddressPieces {
    int Read(std::string_view text, int codePage) {
        using Kind = AddressToken::Kind;
        bool plainGoesOn = false;
        bool hasPlainWords = false;
        while (!text.empty()) {
            AddressToken token = TakeAddressToken(text, codePage);
            const bool isLocalPart = token.kind == Kind::Quoted && text.starts_with('@');
            if (token.kind == Kind::Plain || token.kind == Kind::Separator || isLocalPart) {
                plainGoesOn = plainGoesOn || !hasPlainWords;
                hasPlainWords = hasPlainWords || !Trimmed(token.text).empty();
                RETURN_IF_ERROR(AppendUnfolded(plain, plainGoesOn ? token.text : ""));
                plainIsAddress = plainIsAddress || (plainGoesOn && token.hasAtSign);
                continue;
            }
            plainGoesOn = false;
            RETURN_IF_ERROR(token.IsClosed() ? 0 : TakeSwallowedAddress(token, codePage));
            ByteString& piece = token.kind == Kind::Quoted      ? quoted
                                : token.kind == Kind::Bracketed ? bracketed
                                                                : comment;
            if (piece.IsEmpty()) {
                RETURN_IF_ERROR(token.AppendContent(piece, codePage));
            }
        }
        return 0;
    }

    // From a quote or a comment that nothing closes, as in `Sad :( <a@x>`.
    int TakeSwallowedAddress(AddressToken& token, int codePage) {
        const std::size_t open = token.inner.rfind('<');
        if (open == std::string_view::npos || plainIsAddress || !bracketed.IsEmpty()) {
            return 0;
        }
        std::string_view rest = token.inner.substr(open);
        token.inner = token.inner.substr(0, open);
        return TakeAddressToken(rest, codePage).AppendContent(bracketed, codePage);
    }

    ByteString plain;
    ByteString quoted;
    ByteString bracketed;
    ByteString comment;
    bool plainIsAddress = false;
};

// The name of a group stands before its first address, or alone.
std::string_view WithoutGroupName(std::string_view item, int codePage) {
    using Kind = AddressToken::Kind;
    for (std::string_view rest = item; !rest.empty();) {
        const AddressToken token = TakeAddressToken(rest, codePage);
        if (token.kind == Kind::Separator) {
            return rest;
        }
        if (token.kind == Kind::Bracketed || token.hasAtSign) {
            break;
        }
    }
    return item;
}

}  // namespace

int AddressList::CodePage() const {
    return japanese ? kShiftJisCodePage : kNoCodePage;
}

int AddressList::SetCount(int count) {
    if (count < 0) {
        return kBadArgument;
    }
    addresses_.resize(static_cast<std::size_t>(count));
    return 0;
}

int AddressList::CheckIndex(int index) const {
    return index >= 0 && index < Count() ? 0 : kBadArgument;
}

int AddressList::Add(std::string_view address, std::string_view name, std::string_view extra,
                     int kind) {
    MailAddress added;
    RETURN_IF_ERROR(added.address.Assign(address));
    RETURN_IF_ERROR(added.name.Assign(name));
    RETURN_IF_ERROR(added.extra.Assign(extra));
    added.address.Trim();
    added.name.TrimWhitespace();  // raw ISO-2022-JP starts with a control character
    added.kind = kind;
    addresses_.push_back(std::move(added));
    return 0;
}

void AddressList::Remove(int index) {
    if (CheckIndex(index) == 0) {
        addresses_.erase(addresses_.begin() + index);
    }
}

int AddressList::ParseOne(std::string_view text, int kind) {
    AddressPieces pieces;
    RETURN_IF_ERROR(pieces.Read(text, CodePage()));
    std::string_view plain = Trimmed(pieces.plain.View());
    std::string_view comment = pieces.comment.View();
    std::string_view address = pieces.bracketed.View();
    if (address.empty()) {
        std::swap(address, pieces.plainIsAddress ? plain : comment);
    }
    const std::string_view quoted = pieces.quoted.View();
    return Add(address, !quoted.empty() ? quoted : !plain.empty() ? plain : comment, {}, kind);
}

int AddressList::Set(std::string_view text, int kind) {
    ByteString copy;  // the text may lie in the list
    RETURN_IF_ERROR(copy.Assign(text));
    std::erase_if(addresses_, [kind](const MailAddress& old) { return old.kind == kind; });
    for (ListCutter cutter(copy.View(), CodePage()); !cutter.AtEnd();) {
        std::string_view item = cutter.TakeItem();
        item = Trimmed(readsGroups ? WithoutGroupName(item, CodePage()) : item);
        if (!item.empty()) {
            RETURN_IF_ERROR(ParseOne(item, kind));
        }
    }
    return 0;
}

int AddressList::Format(int kind, ByteString& out, int nameCodePage) const {
    out.Recycle();
    std::string_view separator;
    for (const MailAddress& entry : addresses_) {
        if (entry.kind != kind) {
            continue;
        }
        RETURN_IF_ERROR(out.Append(separator));
        separator = ", ";
        if (entry.name.IsEmpty()) {
            RETURN_IF_ERROR(out.AppendString(entry.address));
        } else {
            RETURN_IF_ERROR(
                AppendQuotedString(out, entry.name.View(), japanese ? CodePage() : nameCodePage));
            RETURN_IF_ERROR(out.AppendAll({" <", entry.address.View(), ">"}));
        }
    }
    return 0;
}

int AddressList::FormatHeader(int kind, ByteString& out, int nameCodePage) const {
    ByteString list;
    RETURN_IF_ERROR(Format(kind, list, nameCodePage));
    out.Recycle();
    return EncodeHeaderTextJp(out, list.View(), width, japanese);
}
