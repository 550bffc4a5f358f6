#include "mime/ReceivedAddresses.h"

#include <algorithm>
#include <iterator>

#include "mime/headers/AddressTokens.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kAtomMarks = "!#$%&'*+-/=?^_`{|}~";

// Of names: the atoms of RFC 5322. An address has more.
bool IsMadeOfAtoms(std::string_view text, std::string_view more) {
    return std::ranges::all_of(text, [more](char c) {
        return IsAsciiLetter(c) || IsAsciiDigit(c) || IsBlankOrTab(c) ||
               kAtomMarks.find(c) != std::string_view::npos || more.find(c) != more.npos;
    });
}

// Whether every parser reads the item alike, and nothing in it waits to be decoded.
bool IsPlainItem(std::string_view item, int codePage) {
    if (!IsPlainHeaderText(item) || item.find("=?") != item.npos) {
        return false;
    }
    bool hasBareAddress = false;
    int bracketedCount = 0;
    while (!item.empty()) {
        const AddressToken token = TakeAddressToken(item, codePage);
        const bool isPlain = token.kind == AddressToken::Kind::Plain;
        const bool isSeparator = token.kind == AddressToken::Kind::Separator;
        if (isPlain ? !IsMadeOfAtoms(token.text, token.hasAtSign ? "@." : "")
                    : !isSeparator && !token.IsClosed()) {
            return false;
        }
        hasBareAddress |= token.hasAtSign;
        bracketedCount += token.kind == AddressToken::Kind::Bracketed ? 1 : 0;
    }
    return bracketedCount <= (hasBareAddress ? 0 : 1);
}

// Only a quoted local part may hold these characters. Elsewhere the address is damaged, and with
// them it could break out of its brackets.
int MendAddress(ByteString& address, int codePage) {
    constexpr std::string_view kMarks = "\"\\<>(),;";
    const std::string_view whole = address.View();
    std::string_view domain = whole;
    if (whole.starts_with('"') &&
        (!TakeAddressToken(domain, codePage).IsClosed() || !domain.starts_with('@'))) {
        domain = whole;
    }
    std::string mended(whole.substr(0, whole.size() - domain.size()));
    std::ranges::copy_if(domain, std::back_inserter(mended),
                         [&](char c) { return kMarks.find(c) == kMarks.npos; });
    // Nor has it encoded words, which readers would step over.
    for (std::size_t at = 0; (at = mended.find("=?", at)) != mended.npos;) {
        mended.erase(at + 1, 1);
    }
    RETURN_IF_ERROR(address.Assign(mended));
    address.Trim();
    return 0;
}

// Whether a reader could find an address or a comment in the name, or decode it once more.
bool NeedsQuotes(std::string_view name) {
    return name.find_first_of("\"\\<>()[]@,;:") != name.npos || name.find("=?") != name.npos;
}

int AppendAddress(ByteString& out, const MailAddress& entry, int codePage) {
    const std::string_view address = entry.address.View(), name = entry.name.View();
    if (!name.empty() && !NeedsQuotes(name)) {
        return out.AppendAll({name, " <", address, ">"});
    }
    const bool canStandAlone = address.find('@') != address.npos &&
                               address.find_first_of(" \t") == address.npos &&
                               IsMadeOfAtoms(address, "@.");
    return name.empty() && !canStandAlone ? out.AppendAll({"<", address, ">"})
                                          : AppendMailbox(out, name, address, codePage);
}

}  // namespace

int DecodeDisplayName(ByteString& out, std::string_view name, const WordDecoder& decode) {
    const int start = out.Length();
    RETURN_IF_ERROR(decode(out, name));
    std::replace_if(
        out.Data() + start, out.Data() + out.Length(),
        [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
    return 0;
}

int ReadAddressField(std::string_view field, int kind, const WordDecoder& decode, AddressList& list,
                     ByteString& text) {
    const int codePage = list.japanese ? kShiftJisCodePage : kNoCodePage;
    const auto parse = [&](AddressList& into, std::string_view item) {
        RETURN_IF_ERROR(into.ParseOne(item, kind));
        MailAddress& added = *into.At(into.Count() - 1);
        ByteString name;
        RETURN_IF_ERROR(DecodeDisplayName(name, added.name.View(), decode));
        name.TrimWhitespace();
        added.name = std::move(name);
        return MendAddress(added.address, codePage);
    };
    bool isPlain = true;
    ByteString rewritten;
    for (AddressListCutter cutter(field, codePage); !cutter.AtEnd();) {
        const std::string_view item = Trimmed(cutter.TakeItem());
        const bool isPlainItem = IsPlainItem(item, codePage);
        isPlain = isPlain && isPlainItem;
        RETURN_IF_ERROR(isPlainItem ? rewritten.Append(item) : 0);
        std::string_view member = item;
        const std::string_view group = TakeGroupName(member, codePage);
        if (!group.empty() && !isPlainItem) {
            AddressList named;
            RETURN_IF_ERROR(parse(named, group.substr(0, group.size() - 1)));
            RETURN_IF_ERROR(AppendQuotedString(rewritten, named.At(0)->name.View(), codePage));
            RETURN_IF_ERROR(rewritten.Append(": "));
        }
        if (member = Trimmed(member); !member.empty()) {
            RETURN_IF_ERROR(parse(list, member));
            const MailAddress& added = *list.At(list.Count() - 1);
            RETURN_IF_ERROR(isPlainItem ? 0 : AppendAddress(rewritten, added, codePage));
            if (added.name.IsEmpty() && added.address.IsEmpty()) {
                list.Remove(list.Count() - 1);
            }
        }
        RETURN_IF_ERROR(rewritten.AppendAll({cutter.Separator(), cutter.AtEnd() ? "" : " "}));
    }
    return isPlain ? text.Assign(field) : text.AssignString(rewritten);
}
