// The commands on mailboxes and on sets of messages.
#include "mail/imap/IMAP.h"
#include "mail/smtp/SmtpText.h"
#include "mime/headers/CodePages.h"
#include "platform/text/text.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/Quoting.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kInvalidAction{313, "Invalid Action code"};
constexpr Failure kNotSelected{314, "Please select a mailbox first."};
constexpr Failure kEmptyMessageSet{315, "MessageSet cannot be empty for this Action."};
constexpr std::string_view kDeletedList = "(\\Deleted)";

std::string Argument(std::string_view text) {
    return text.empty() ? "\"\"" : std::string(text);
}

// Whether a set names a message by itself. A range may be empty, and in a list "*" may be one that
// is there already.
bool NamesMessage(std::string_view set) {
    bool names = set == "*";
    while (!set.empty() && !names) {
        names = TakeUntil(set, ',').find_first_not_of("0123456789") == set.npos;
    }
    return names;
}

bool NamesCharset(std::string_view criteria) {
    constexpr std::string_view kCharset = "CHARSET ";
    return EqualsNoCase(Trimmed(criteria).substr(0, kCharset.size()), kCharset);
}

// The source set of "tag OK [COPYUID validity source target]"; empty without one.
std::string CopiedUids(std::string_view completion) {
    ImapCursor words(completion);
    words.Skip(2);
    const bool isThere = words.Next().Is("[COPYUID");
    words.Skip(1);
    const std::string uids = words.Next().Text();
    return isThere && uids.find_first_not_of("0123456789:,") == uids.npos ? uids : "";
}

}  // namespace

int IMAP::Perform(ImapAction action) {
    switch (action) {
        case ImapAction::Noop:
            return SendTaggedCommand("NOOP");
        case ImapAction::Connect:
            return OpenAndLogIn();
        case ImapAction::Disconnect:
            return LogOut();
        case ImapAction::Select:
            return Select("SELECT");
        case ImapAction::Examine:
            return Select("EXAMINE");
        case ImapAction::Create:
            return SendMailboxCommand("CREATE");
        case ImapAction::Delete:
            return SendMailboxCommand("DELETE");
        case ImapAction::Append:
            return Append();
        case ImapAction::Copy:
            RETURN_IF_ERROR(PrepareMessageSet());
            return Copy();
        case ImapAction::Check:
            return SendWhenSelected("CHECK");
        case ImapAction::Expunge:
            RETURN_IF_ERROR(CheckSelected());
            RETURN_IF_ERROR(CheckFlags(kDeletedList));
            return SendTaggedCommand("EXPUNGE");
        case ImapAction::Close:
            RETURN_IF_ERROR(CheckSelected());
            selected_ = false;
            return SendTaggedCommand("CLOSE");
        case ImapAction::List:
            return SendMailboxCommand("LIST \"\"", {}, Takes::List);
        case ImapAction::ListSubscribed:
            return SendMailboxCommand("LSUB \"\"", {}, Takes::List);
        case ImapAction::Subscribe:
            return SendMailboxCommand("SUBSCRIBE");
        case ImapAction::Unsubscribe:
            return SendMailboxCommand("UNSUBSCRIBE");
        case ImapAction::FetchInfo:
            return FetchMessageInfo();
        case ImapAction::FetchHeaders:
            return FetchHeaders(HasLocalFile() && options_.includesHeaders);
        case ImapAction::ReplaceFlags:
            return Store("", asked_.flags);
        case ImapAction::RemoveFlags:
            return Store("-", asked_.flags);
        case ImapAction::Move:
            return Move();
        case ImapAction::MarkDeleted:
            return Store("+", kDeletedList);
        case ImapAction::GetAcl:
            return SendMailboxCommand("GETACL", {}, Takes::Acl);
    }
    return ReportFailure(kInvalidAction);
}

// --- Mailboxes ---

int IMAP::QuoteMailboxName(std::string_view name, std::string& quoted) {
    if (HasLineBreak(name)) {
        return ReportLineBreak();
    }
    quoted = QuoteImapString(EncodeMailboxName(name));
    return 0;
}

int IMAP::SendMailboxCommand(std::string_view command, std::string_view argument, Takes takes) {
    std::string name;
    RETURN_IF_ERROR(QuoteMailboxName(asked_.mailbox, name));
    return SendTagged(CommandLine(NextTag().append(command) + " " + name, argument), takes);
}

int IMAP::Select(std::string_view command) {
    ForgetEncoding();
    keptFlags_.clear();
    mailboxFlags.Clear();
    uidValidity.Clear();
    messageCount = recentCount = 0;
    RETURN_IF_ERROR(SendMailboxCommand(command, {}, Takes::MailboxState));
    selected_ = true;
    return 0;
}

int IMAP::CheckSelected() {
    return selected_ ? 0 : ReportFailure(kNotSelected);
}

int IMAP::SendWhenSelected(std::string_view command) {
    RETURN_IF_ERROR(CheckSelected());
    return SendTaggedCommand(command);
}

int IMAP::RenameMailbox(const char* newName) {
    return RunConnected([this, name = std::string(newName)] {
        std::string quoted;
        RETURN_IF_ERROR(QuoteMailboxName(name, quoted));
        return SendMailboxCommand("RENAME", quoted);
    });
}

int IMAP::SetMailboxAcl(const char* user, const char* rights) {
    const std::string argument = Argument(user) + " " + Argument(rights);
    return RunConnected([&] { return SendMailboxCommand("SETACL", argument); });
}

int IMAP::DeleteMailboxAcl(const char* user) {
    const std::string argument = Argument(user);
    return RunConnected([&] { return SendMailboxCommand("DELETEACL", argument); });
}

int IMAP::ComposeAppend() {
    ByteString& message = asked_.message;
    RETURN_IF_ERROR(message.AppendAll({BuildHeadersString().View(), "\r\n"}));
    RETURN_IF_ERROR(AppendWithCrLf(message, messageText.View()));
    return message.Append("\r\n");
}

int IMAP::Append() {
    RETURN_IF_ERROR(CheckSelected());
    std::string command;
    RETURN_IF_ERROR(QuoteMailboxName(asked_.mailbox, command));
    command = NextTag() + "APPEND " + command;
    command += asked_.flags.empty() ? "" : " " + FormatFlagList(asked_.flags);
    if (const std::string& date = asked_.appendDateTime; !date.empty()) {
        command += (date.starts_with('"') ? " " : " \"") + date;
        command += date.ends_with('"') ? "" : "\"";
    }
    RETURN_IF_ERROR(CheckLine(CommandLine(command)));
    const ByteString& message = asked_.message;
    Trace(mail_events::kSent, command);
    RETURN_IF_ERROR(SendData(command + " {" + std::to_string(message.Length() - 2) + "}\r\n"));
    RETURN_IF_ERROR(ReadUntilAnswer(Takes::Nothing, true));
    if (!IsContinuation()) {
        return ReportFailure(kImapRefused, reader_.Response());
    }
    RETURN_IF_ERROR(SendData(message.View()));
    return AwaitCompletion(Takes::Nothing);
}

// --- Sets of messages ---

int IMAP::PrepareMessageSet() {
    RETURN_IF_ERROR(CheckSelected());
    RETURN_IF_ERROR(SortMessageSet(options_.uidMode));
    return CheckMessageSet();
}

int IMAP::CheckMessageSet() {
    return asked_.messageSet.empty() ? ReportFailure(kEmptyMessageSet) : 0;
}

// For a fetch of several commands: mail may arrive between them, and "*" then means another message
// for each.
int IMAP::PinLastMessage() {
    if (asked_.messageSet.find('*') == std::string::npos) {
        return 0;
    }
    RETURN_IF_ERROR(CheckSelected());
    std::string set = asked_.messageSet;
    const std::string uid = options_.uidMode ? "UID " : "";
    RETURN_IF_ERROR(SendSearch(uid + "SEARCH " + uid + "*"));
    for (std::size_t at = 0; (at = set.find('*', at)) != set.npos;) {
        set.replace(at, 1, found_);
    }
    asked_.messageSet = set;
    ForgetEncoding();
    return found_.empty() ? ReportFailure(kMessageGone) : 0;
}

int IMAP::SortMessageSet(bool holdsUids) {
    if (asked_.sortCriteria.empty() || asked_.messageSet.empty()) {
        return 0;
    }
    // A bare set means sequence numbers, in UID SORT too.
    const std::string uid = holdsUids ? "UID " : "";
    return SendSearch(uid + "SORT (" + EscapeQuotes(asked_.sortCriteria) + ") UTF-8 " + uid +
                      EscapeQuotes(asked_.messageSet));
}

// The result replaces the message set.
int IMAP::SendSearch(const std::string& command) {
    found_.clear();
    RETURN_IF_ERROR(SendWithLiterals(NextTag() + command, Takes::Search));
    asked_.messageSet = found_;
    return 0;
}

// Quoted strings hold ASCII alone, so other texts travel as literals, for which the server asks.
int IMAP::SendWithLiterals(std::string_view command, Takes takes) {
    RETURN_IF_ERROR(CheckLine(CommandLine(command)));
    for (std::size_t at = command.find('"'); at != command.npos; at = command.find('"', at)) {
        const ImapValue quoted = ImapCursor(command.substr(at)).Next();
        if (!HasHighBitBytes(quoted.raw)) {
            at += quoted.raw.size();
            continue;
        }
        const std::string text = quoted.Text();
        RETURN_IF_ERROR(SendUpToLiteral(command.substr(0, at), text.size(), takes));
        Trace(mail_events::kSent, text);
        RETURN_IF_ERROR(SendData(text));
        command.remove_prefix(at + quoted.raw.size());
        at = 0;
    }
    return SendTagged(CommandLine(command), takes);
}

int IMAP::SendUpToLiteral(std::string_view start, std::size_t length, Takes takes) {
    const std::string announced = "{" + std::to_string(length) + "}";
    RETURN_IF_ERROR(SendLine(CommandLine(std::string(start) + announced)));
    RETURN_IF_ERROR(ReadUntilAnswer(takes, true));
    return IsContinuation() ? 0 : ReportFailure(kImapRefused, reader_.Response());
}

std::string IMAP::OnMessages(std::string_view command, std::string_view set) const {
    return (options_.uidMode ? "UID " : "") + std::string(command) + " " + Argument(set) + " ";
}

int IMAP::AddMessageFlags(const char* flags) {
    return RunConnected([this] { return Store("+", asked_.flags); },
                        [=, this] {
                            asked_.flags = flags;
                            return message_.flags.AssignStr(flags);
                        });
}

// In a mailbox that is read only, or without the right to delete, servers answer OK to STORE and
// EXPUNGE and change nothing.
int IMAP::CheckFlags(std::string_view list) {
    for (ImapCursor flags(ImapCursor(list).Next()); const ImapValue flag = flags.Next();) {
        if (!KeepsFlag(flag.raw)) {
            return ReportProtocolError("The mailbox does not keep the flag ", flag.raw, ".");
        }
    }
    return 0;
}

int IMAP::Store(std::string_view sign, std::string_view flags) {
    const std::string list = FormatFlagList(flags);
    const std::string item = std::string(sign) + "FLAGS " + list;
    RETURN_IF_ERROR(PrepareMessageSet());
    RETURN_IF_ERROR(CheckFlags(list));
    return SendTaggedCommand(OnMessages("STORE", asked_.messageSet) + item);
}

int IMAP::Copy() {
    std::string target;
    RETURN_IF_ERROR(QuoteMailboxName(asked_.mailbox, target));
    const std::string set = asked_.messageSet;
    RETURN_IF_ERROR(SendTaggedCommand(OnMessages("COPY", set) + target));
    // By UID, servers answer OK for messages that are gone, and copy nothing.
    if (!options_.uidMode || !NamesMessage(set) || !CopiedUids(reader_.Response()).empty()) {
        return 0;
    }
    RETURN_IF_ERROR(SendSearch("UID SEARCH UID " + set));
    return found_.empty() ? ReportFailure(kMessageGone) : 0;
}

int IMAP::Move() {
    RETURN_IF_ERROR(PrepareMessageSet());
    RETURN_IF_ERROR(CheckFlags(kDeletedList));
    const std::string set = asked_.messageSet;
    sawNewMessages_ = sawExpunge_ = false;
    RETURN_IF_ERROR(Copy());
    // What the server reports during COPY can make the set name messages that were not copied.
    const bool hasGrown =
        sawNewMessages_ && set.find_first_of(options_.uidMode ? "*:" : "*") != set.npos;
    const bool hasShifted = sawExpunge_ && (!options_.uidMode || set.find('*') != set.npos);
    std::string command = OnMessages("STORE", set);
    if (hasGrown || hasShifted) {
        const std::string uids = CopiedUids(reader_.Response());
        if (uids.empty()) {
            return ReportProtocolError(
                "The mailbox has changed: the messages were copied, but not marked as deleted.");
        }
        command = "UID STORE " + uids + " ";
    }
    return SendTaggedCommand(command + "+FLAGS " + std::string(kDeletedList));
}

// --- Searching ---

int IMAP::SearchMailbox(const char* criteria) {
    return RunConnected([this, given = Argument(criteria)] { return Search(given); },
                        [this] {
                            // Left over, the set would serve the next action, which may delete.
                            messageSet_.clear();
                            return 0;
                        });
}

int IMAP::Search(std::string_view criteria) {
    RETURN_IF_ERROR(CheckSelected());
    const std::string uid = ReturnsUids() ? "UID " : "";
    ByteString utf8;
    if (HasHighBitBytes(criteria) && !NamesCharset(criteria)) {
        RETURN_IF_ERROR(ConvertCodePage(criteria, static_cast<int>(GetCodePage()),
                                        platform::kUtf8CodePage, utf8));
        criteria = utf8.View();
    }
    if (options_.sortsInOneStep && !asked_.sortCriteria.empty()) {
        RETURN_IF_ERROR(SendSearch(uid + "SORT (" + EscapeQuotes(asked_.sortCriteria) + ") UTF-8 " +
                                   std::string(criteria)));
    } else {
        RETURN_IF_ERROR(SendSearch(uid + (utf8.IsEmpty() ? "SEARCH " : "SEARCH CHARSET UTF-8 ") +
                                   std::string(criteria)));
        RETURN_IF_ERROR(SortMessageSet(ReturnsUids()));
    }
    return ListFound(std::string(asked_.messageSet));
}

int IMAP::ListFound(std::string_view set) {
    const bool fetches = options_.fetchesAfterSearch;
    if (!fetches) {
        std::vector<ImapPart> parts = std::move(message_.parts);
        ClearMessageInfo();
        message_.parts = std::move(parts);
    }
    const std::string fetch = ReturnsUids() ? "UID FETCH " : "FETCH ";
    const std::string items = " " + Argument(EscapeQuotes(options_.fetchOption));
    while (!set.empty()) {
        const std::string number(TakeUntil(set, ','));
        if (fetches) {
            infoRequest_ = {number, ReturnsUids()};
            RETURN_IF_ERROR(SendTaggedCommand(fetch + number + items, Takes::InfoOfFound));
        } else {
            RETURN_IF_ERROR(message_.id.Assign(number));
            RETURN_IF_ERROR(AddInfoEntry(true));
            message_.id.Clear();
        }
    }
    return 0;
}

int IMAP::FetchMessageInfo() {
    RETURN_IF_ERROR(RequestMessageInfo());
    // Servers answer OK for messages that somebody else has removed.
    return infoList_.empty() && NamesMessage(asked_.messageSet) ? ReportFailure(kMessageGone) : 0;
}

int IMAP::RequestMessageInfo() {
    ClearMessageInfo();
    RETURN_IF_ERROR(PrepareMessageSet());
    infoRequest_ = {asked_.messageSet, options_.uidMode};
    const std::string command =
        OnMessages("FETCH", asked_.messageSet) + Argument(EscapeQuotes(BuildFetchItems()));
    sawNewMessages_ = false;
    RETURN_IF_ERROR(SendTaggedCommand(command, Takes::Info));
    // Mail that has just come is there from the next command on. Its text would stay encoded.
    return infoList_.empty() && sawNewMessages_ ? SendTaggedCommand(command, Takes::Info) : 0;
}

std::string IMAP::BuildFetchItems() const {
    const std::string& items = options_.fetchOption;
    if (!options_.alwaysReturnsUids || items.find("UID") != items.npos) {
        return items;
    }
    return (items.ends_with(')') ? items.substr(0, items.size() - 1) : "(" + items) + " UID)";
}
