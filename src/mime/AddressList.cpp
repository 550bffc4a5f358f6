#include "mime/AddressList.h"

#include <algorithm>

#include "mime/headers/AddressTokens.h"
#include "mime/headers/CodePages.h"
#include "mime/headers/HeaderEncoding.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Takes the text through the next "," or ";" outside quotes and comments.
std::string_view TakeListItem(std::string_view& text, const char* lastClosing, int codePage) {
    const std::string_view whole = text;
    bool quoted = false;
    bool inComment = false;
    while (!text.empty()) {
        const char c = TakeCharacter(text, codePage)[0];
        if (inComment) {
            inComment = c != ')';
        } else if (quoted) {
            quoted = c != '"';
            if (c == '\\' && !text.empty()) {
                TakeCharacter(text, codePage);
            }
        } else if (c == ',' || c == ';') {
            return whole.substr(0, whole.size() - text.size() - 1);
        } else {
            // A backslash too starts a quoted stretch. A "(" that nothing closes starts nothing:
            // it would swallow the other recipients.
            quoted = c == '"' || c == '\\';
            inComment = c == '(' && text.data() <= lastClosing;
        }
    }
    return whole;
}

// The first text of each form in one address.
struct AddressPieces {
    int Read(std::string_view text, int codePage) {
        using Kind = AddressToken::Kind;
        bool plainGoesOn = false;
        while (!text.empty()) {
            const AddressToken token = TakeAddressToken(text, codePage);
            const bool isLocalPart = token.kind == Kind::Quoted && text.starts_with('@');
            if (token.kind == Kind::Plain || token.kind == Kind::Separator || isLocalPart) {
                plainGoesOn = plainGoesOn || Trimmed(plain.View()).empty();
                RETURN_IF_ERROR(AppendUnfolded(plain, plainGoesOn ? token.text : ""));
                plainIsAddress = plainIsAddress || (plainGoesOn && token.hasAtSign);
                continue;
            }
            plainGoesOn = false;
            ByteString& piece = token.kind == Kind::Quoted      ? quoted
                                : token.kind == Kind::Bracketed ? bracketed
                                                                : comment;
            if (piece.IsEmpty()) {
                RETURN_IF_ERROR(token.AppendContent(piece, codePage));
            }
        }
        return 0;
    }

    ByteString plain;
    ByteString quoted;
    ByteString bracketed;
    ByteString comment;
    bool plainIsAddress = false;
};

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
    const char* lastClosing = copy.Data() + std::max(copy.ReverseFindChar(')', copy.Length()), 0);
    for (std::string_view rest = copy.View(); !rest.empty();) {
        if (const auto item = Trimmed(TakeListItem(rest, lastClosing, CodePage())); !item.empty()) {
            RETURN_IF_ERROR(ParseOne(item, kind));
        }
    }
    return 0;
}

int AddressList::Format(int kind, ByteString& out) const {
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
            RETURN_IF_ERROR(AppendQuotedString(out, entry.name.View(), CodePage()));
            RETURN_IF_ERROR(out.AppendAll({" <", entry.address.View(), ">"}));
        }
    }
    return 0;
}

int AddressList::FormatHeader(int kind, ByteString& out) const {
    ByteString list;
    RETURN_IF_ERROR(Format(kind, list));
    out.Recycle();
    return EncodeHeaderTextJp(out, list.View(), width, japanese);
}
