// What the untagged responses mean.
#include <algorithm>
#include <charconv>
#include <climits>

#include "mail/imap/IMAP.h"
#include "mime/headers/EncodedWords.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

bool IsNumber(const ImapValue& value) {
    return value.kind == ImapValue::Kind::Atom && std::ranges::all_of(value.raw, IsAsciiDigit);
}

// A server may send these whenever somebody changes flags.
bool IsFlagUpdateItem(const ImapValue& name) {
    return name.Is("FLAGS") || name.Is("UID") || name.Is("MODSEQ") || name.Is("X-GM-LABELS");
}

bool IsBodyItem(const ImapValue& name) {
    return EqualsNoCase(name.raw.substr(0, 4), "BODY");
}

// Exact for one number or range. A list would take too long to search for each response, and "*"
// is known to the server alone.
bool MayName(std::string_view set, std::int64_t id) {
    const char* const setEnd = set.data() + set.size();
    std::int64_t first = 0;
    const char* end = std::from_chars(set.data(), setEnd, first).ptr;
    std::int64_t last = first;
    if (end != setEnd && *end == ':') {
        end = std::from_chars(end + 1, setEnd, last).ptr;
    }
    return end != setEnd || (std::min(first, last) <= id && id <= std::max(first, last));
}

// `stride` is 2 where a value follows each name.
template <class Test>
bool AnyItem(ImapCursor names, int stride, Test test) {
    for (ImapValue name; (name = names.Next()); names.Skip(stride - 1)) {
        if (test(name)) {
            return true;
        }
    }
    return false;
}

bool AnswersRequest(const ImapValue& items, std::string_view fetchOption) {
    const ImapValue list = ImapCursor(fetchOption).Next();
    const ImapCursor asked = list.IsList() ? ImapCursor(list) : ImapCursor(fetchOption);
    const auto isMissing = [&](auto test) {
        return AnyItem(asked, 1, test) && !AnyItem(ImapCursor(items), 2, test);
    };
    return !isMissing(IsBodyItem) && !isMissing(std::not_fn(IsFlagUpdateItem));
}

// So some servers describe a message that somebody else has removed, while its number still counts.
bool IsEmptyShell(const ImapValue& items) {
    const ImapValue size = ImapFindListValue(items, "RFC822.SIZE");
    const std::string_view envelope = ImapFindListValue(items, "ENVELOPE").inside;
    return size && size.Number() == 0 && envelope.find_first_not_of("NIL ") == envelope.npos;
}

// Careless servers also list names as they are, such as "R&D".
bool IsModifiedUtf7(std::string_view name) {
    if (HasHighBitBytes(name)) {
        return false;
    }
    const auto isBase64 = [](char c) {
        return IsAsciiLetter(c) || IsAsciiDigit(c) || c == '+' || c == ',';
    };
    for (std::size_t at = name.find('&'); at != name.npos; at = name.find('&', at)) {
        const std::size_t end = name.find('-', ++at);
        // 16 bits in each character, and 6 in each of base64.
        if (end == name.npos || !std::ranges::all_of(name.substr(at, end - at), isBase64) ||
            (end - at) * 6 % 16 >= 6) {
            return false;
        }
        at = end + 1;
    }
    return true;
}

std::string Convert(std::unique_ptr<Codec> codec, std::string_view text) {
    ByteString converted;
    return std::string(ConvertBytes(*codec, text, converted) == 0 ? converted.View() : "");
}

ByteString CopyOf(const ByteString& text) {
    return ByteString(text.View());
}

}  // namespace

IMAP::Untagged::Untagged(std::string_view response) : text(response), rest(response) {
    if (rest.Next().Is("*")) {
        keyword = rest.Next();
        if (IsNumber(keyword)) {
            number = std::exchange(keyword, rest.Next());
        }
    }
}

int IMAP::HandleUntagged(Takes takes) {
    if (takes == Takes::NotEvenCounts) {
        return 0;
    }
    Untagged response(reader_.Response());
    const ImapValue& keyword = response.keyword;
    HandleMailboxUpdate(response);
    switch (takes) {
        case Takes::Capability:
            capabilities_ = keyword.Is("CAPABILITY") ? response.text : capabilities_;
            return 0;
        case Takes::MailboxState:
            return ParseSelectResponse(response);
        case Takes::List:
            return keyword.Is("LIST") || keyword.Is("LSUB") ? ParseListResponse(response) : 0;
        case Takes::Acl:
            return keyword.Is("ACL") ? ParseAclResponse(response) : 0;
        case Takes::Search:
            ParseSearchResponse(response);
            return 0;
        case Takes::Info:
        case Takes::InfoOfFound:
            return AnswersInfoRequest(response) ? ParseFetchInfo(response, true) : 0;
        case Takes::Content:
            return keyword.Is("FETCH") ? TakeQuotedContent(response) : 0;
        default:
            return 0;
    }
}

// --- Mailboxes ---

void IMAP::HandleMailboxUpdate(const Untagged& response) {
    const auto count = static_cast<int>(std::min<std::int64_t>(response.number.Number(), INT_MAX));
    lastMayDiffer_ |= response.keyword.Is("EXISTS") || response.keyword.Is("EXPUNGE");
    if (response.keyword.Is("EXISTS")) {
        messageCount = count;
        sawNewMessages_ = true;
    } else if (response.keyword.Is("RECENT")) {
        recentCount = count;
    } else if (response.keyword.Is("EXPUNGE")) {
        sawExpunge_ = true;
        if (!options_.uidMode) {
            ForgetEncoding();
        }
    }
}

int IMAP::ParseSelectResponse(Untagged& response) {
    if (response.keyword.Is("FLAGS")) {
        return mailboxFlags.Assign(response.rest.Next().raw);
    }
    if (!response.keyword.Is("OK")) {
        return 0;
    }
    const ImapValue code = response.rest.Next();
    const std::string_view value = response.rest.Next().raw;
    if (code.Is("[PERMANENTFLAGS")) {
        keptFlags_ = value;
    }
    return code.Is("[UIDVALIDITY") ? uidValidity.Assign(value.substr(0, value.find(']'))) : 0;
}

bool IMAP::KeepsFlag(std::string_view flag) const {
    const auto isListed = [this](std::string_view wanted) {
        return AnyItem(ImapCursor(ImapCursor(keptFlags_).Next()), 1,
                       [wanted](const ImapValue& kept) { return kept.Is(wanted); });
    };
    return keptFlags_.empty() || isListed(flag) || (!flag.starts_with('\\') && isListed("\\*"));
}

std::string IMAP::EncodeMailboxName(std::string_view name) const {
    return options_.utf7Names ? Convert(MakeUtf7Encoder(true, GetCodePage()), name)
                              : std::string(name);
}

std::string IMAP::DecodeMailboxName(std::string_view name) const {
    return options_.utf7Names && IsModifiedUtf7(name)
               ? Convert(MakeUtf7Decoder(true, GetCodePage()), name)
               : std::string(name);
}

int IMAP::ParseListResponse(Untagged& response) {
    const ByteString flags(response.rest.Next().raw);
    const ByteString separator(response.rest.Next().TextOrEmpty());
    const ByteString name(DecodeMailboxName(response.rest.Next().Text()));
    mailboxList_.push_back({CopyOf(flags), CopyOf(name), CopyOf(separator)});
    return Notify(imap_events::kMailboxList, name, separator, flags);
}

int IMAP::ParseAclResponse(Untagged& response) {
    const ByteString name(DecodeMailboxName(response.rest.Next().AsWritten()));
    while (const ImapValue user = response.rest.Next()) {
        const ByteString rights(response.rest.Next().AsWritten());
        RETURN_IF_ERROR(
            Notify(imap_events::kMailboxAcl, name, ByteString(user.AsWritten()), rights));
    }
    return 0;
}

// --- Messages ---

void IMAP::ParseSearchResponse(Untagged& response) {
    if (!response.keyword.Is("SEARCH") && !response.keyword.Is("SORT")) {
        return;
    }
    while (const ImapValue number = response.rest.Next()) {
        if (IsNumber(number)) {
            found_.append(found_.empty() ? "" : ",").append(number.raw);
        }
    }
}

void IMAP::ClearMessageInfo() {
    message_ = {};
    messageText.Clear();
}

// Where only flags are asked for, somebody else's change of another message looks like the answer.
bool IMAP::AnswersInfoRequest(Untagged response) const {
    const auto& [set, holdsUids] = infoRequest_;
    const ImapValue items = response.rest.Next();
    const ImapValue id = holdsUids ? ImapFindListValue(items, "UID") : response.number;
    return id && MayName(set, id.Number()) && !IsEmptyShell(items);
}

int IMAP::ParseFetchInfo(Untagged& response, bool raisesEvents) {
    const ImapValue items = response.rest.Next();
    if (!response.keyword.Is("FETCH") || !AnswersRequest(items, options_.fetchOption)) {
        return 0;
    }
    lastFetchResponse_ = response.text;
    lastMayDiffer_ = false;
    ClearMessageInfo();
    const ImapParseOptions options{.codePage = static_cast<int>(GetCodePage()),
                                   .japanese = CharsetMode() == 1,
                                   .decodesWords = options_.decodesWords,
                                   .usesNameParameter = options_.usesNameParameter,
                                   .idIsUid = ReturnsUids()};
    RETURN_IF_ERROR(message_.id.Assign(response.number.raw));
    RETURN_IF_ERROR(ParseImapMessage(items, options, message_));
    TraceUnknownCharset(raisesEvents && options.decodesWords ? FindUnknownCharset(items.raw) : "");
    expectsJis_ |= options.japanese && message_.hasStructure;
    longMessageSize_ = message_.isSinglePart ? message_.bodySize : longMessageSize_;
    RETURN_IF_ERROR(raisesEvents ? NotifyParts() : 0);
    return AddInfoEntry(raisesEvents);
}

// While an action runs, no handler can change the lists.
int IMAP::NotifyParts() {
    for (const ImapPart& part : message_.parts) {
        RETURN_IF_ERROR(Notify(imap_events::kMessagePart, part.id, part.size, part.contentType,
                               part.filename, part.contentEncoding, part.parameters,
                               part.multipartMode, part.contentId, part.disposition));
    }
    return 0;
}

int IMAP::AddInfoEntry(bool raisesEvents) {
    infoList_.push_back({CopyOf(message_.id), CopyOf(message_.subject), CopyOf(message_.date),
                         CopyOf(message_.from), CopyOf(message_.flags), message_.size,
                         CopyOf(message_.gmMessageId), CopyOf(message_.gmThreadId),
                         ByteString(DecodeMailboxName(message_.gmLabels.View()))});
    const ImapInfoEntry& entry = infoList_.back();
    return raisesEvents ? Notify(imap_events::kMessageInfo, entry.id, entry.subject, entry.date,
                                 entry.from, entry.flags, entry.size)
                        : 0;
}
