#include "mime/AddressList.h"

#include <algorithm>

#include "mime/headers/AddressTokens.h"
#include "mime/headers/HeaderEncoding.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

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

int AddressList::AddAnswer(std::string_view address) {
    RemoveAnswers();
    RETURN_IF_ERROR(Add(address, {}, {}, kRecipientTo));
    addresses_.back().isAnswer = true;
    return 0;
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
    for (AddressListCutter cutter(copy.View(), CodePage()); !cutter.AtEnd();) {
        if (const std::string_view item = Trimmed(cutter.TakeItem()); !item.empty()) {
            RETURN_IF_ERROR(ParseOne(item, kind));
        }
    }
    return 0;
}

int AddressList::Join(int kind, ByteString& out, int nameCodePage, bool withAnswers) const {
    out.Recycle();
    std::string_view separator;
    for (const MailAddress& entry : addresses_) {
        if (entry.kind != kind || (entry.isAnswer && !withAnswers)) {
            continue;
        }
        RETURN_IF_ERROR(out.Append(separator));
        separator = ", ";
        RETURN_IF_ERROR(AppendMailbox(out, entry.name.View(), entry.address.View(),
                                      japanese ? CodePage() : nameCodePage));
    }
    return 0;
}

int AddressList::FormatHeader(int kind, ByteString& out, int nameCodePage) const {
    ByteString list;
    RETURN_IF_ERROR(Join(kind, list, nameCodePage, false));
    out.Recycle();
    return EncodeHeaderTextJp(out, list.View(), width, japanese);
}
