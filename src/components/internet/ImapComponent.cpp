// IMAP.
#include "component/Exports.h"
#include "components/internet/MailRows.h"
#include "mail/imap/IMAP.h"

namespace {

namespace rows = mail_rows;

constexpr IndexRange kMailboxes =
    Range<&IMAP::GetMailboxListCount>("Invalid index (MailboxListIndex).");
constexpr IndexRange kInfos = Range<&IMAP::GetInfoCount>("Invalid index (MessageInfoIndex).");
constexpr IndexRange kParts = Range<&IMAP::GetPartCount>("Invalid index (MessagePartIndex).");

template <auto kField, auto kSetter = &IMAP::SetOption<kField>>
constexpr PropertyRow Option(int id, const char* name, const char* summary) {
    return Property<&IMAP::GetOption<kField>, kSetter>(id, name, summary);
}
template <auto kField, auto kSetter = nullptr>
constexpr PropertyRow OfMessage(int id, const char* name, const char* summary) {
    return Property<&IMAP::GetMessageField<kField>, kSetter>(id, name, summary);
}
template <auto kField>
constexpr PropertyRow OfMailbox(int id, const char* name, const char* summary) {
    return IndexedProperty<&IMAP::GetMailboxListField<kField>>(id, name, kMailboxes, summary);
}
template <auto kField>
constexpr PropertyRow OfInfo(int id, const char* name, const char* summary) {
    return IndexedProperty<&IMAP::GetInfoField<kField>>(id, name, kInfos, summary);
}
template <auto kField>
constexpr PropertyRow OfPart(int id, const char* name, const char* summary) {
    return IndexedProperty<&IMAP::GetPartField<kField>>(id, name, kParts, summary);
}

constexpr PropertyRow kProperties[] = {
    rows::Mechanism(1, "0 LOGIN, 1 CRAM-MD5, 2 NTLM, 4 PLAIN, 5 DIGEST-MD5, 6 GSSAPI, 7 XOAUTH2"),
    Option<&ImapOptions::decodesParts, &IMAP::SetAutoDecodeParts>(
        2, "AutoDecodeParts", "Decodes fetched parts; writing also sets AutoDecodeText"),
    WriteOnlyProperty<&IMAP::SetCommand>(
        3, "Command", "Sends the text behind a tag, and waits for its completion"),
    rows::Session(4),
    Option<&ImapOptions::endByte, &IMAP::SetEndByte>(
        5, "EndByte", "Last byte to fetch, counted from 1; 0 for the end"),
    rows::FirewallAutoDetect(6),
    rows::FirewallType(7),
    rows::FirewallHost(8),
    rows::FirewallPassword(9),
    rows::FirewallPort(10),
    rows::FirewallUser(11),
    rows::Idle(12),
    rows::LastReply(13),
    rows::LocalFile(14, "File that gets a fetched text or part, in place of MessageText"),
    rows::LocalHost(15),
    Property<&IMAP::mailbox, &IMAP::mailbox>(
        16, "Mailbox", "The mailbox to work on, the pattern to list, or the target of a copy"),
    Property<&IMAP::mailboxFlags>(17, "MailboxFlags", "The flags that the selected mailbox knows"),
    Property<&IMAP::GetMailboxListCount>(18, "MailboxListCount",
                                         "Mailboxes that the last action has listed"),
    OfMailbox<&ImapMailboxEntry::flags>(19, "MailboxListFlags", "Attributes of a listed mailbox"),
    OfMailbox<&ImapMailboxEntry::name>(20, "MailboxListName", "Its name"),
    OfMailbox<&ImapMailboxEntry::separator>(21, "MailboxListSeparator",
                                            "What separates the levels of its name"),
    rows::MailPort(22),
    rows::MailServer(23),
    Property<&IMAP::GetMessageBytes, &IMAP::SetMessageBytes>(24, "MessageBytes",
                                                             "MessageText with its length"),
    OfMessage<&ImapMessage::contentEncoding>(25, "MessageContentEncoding",
                                             "Transfer encoding of a message without parts"),
    OfMessage<&ImapMessage::contentType>(26, "MessageContentType",
                                         "Content type of the message whose information came last"),
    Property<&IMAP::messageCount>(27, "MessageCount",
                                  "Messages in the selected mailbox, as the server last said"),
    OfMessage<&ImapMessage::date>(28, "MessageDate", "The Date header"),
    OfMessage<&ImapMessage::internalDate>(29, "MessageInternalDate",
                                          "When the server got the message"),
    OfMessage<&ImapMessage::flags, &IMAP::SetMessageFlags>(
        30, "MessageFlags", "Flags of the message; also those to append with, replace or remove"),
    OfMessage<&ImapMessage::from>(31, "MessageFrom", "The From header"),
    Property<&IMAP::GetHeaderCount, &IMAP::SetHeaderCount>(
        32, "MessageHeaderCount", "Number of headers, fetched or to append"),
    rows::HeaderField<&IMAP::SetHeader<&HeaderList::Entry::name>>(33),
    rows::HeaderValue<&IMAP::SetHeader<&HeaderList::Entry::value>>(34),
    Property<&IMAP::BuildHeadersString, &IMAP::SetHeadersString>(35, "MessageHeadersString",
                                                                 "All headers, one on each line"),
    OfMessage<&ImapMessage::id>(36, "MessageId", "Number or UID of the message"),
    Property<&IMAP::GetInfoCount>(37, "MessageInfoCount",
                                  "Messages that the last action has found or described"),
    OfInfo<&ImapInfoEntry::date>(38, "MessageInfoDate", "Date header of such a message"),
    OfInfo<&ImapInfoEntry::flags>(39, "MessageInfoFlags", "Its flags"),
    OfInfo<&ImapInfoEntry::from>(40, "MessageInfoFrom", "Its From header"),
    OfInfo<&ImapInfoEntry::id>(41, "MessageInfoMessageId", "Its number or UID"),
    OfInfo<&ImapInfoEntry::size>(42, "MessageInfoSize", "Its size, as in MessageSize"),
    OfInfo<&ImapInfoEntry::subject>(43, "MessageInfoSubject", "Its subject"),
    OfMessage<&ImapMessage::inReplyTo>(44, "MessageInReplyTo", "The In-Reply-To header"),
    OfMessage<&ImapMessage::idHeader>(45, "MessageIdHeader", "The Message-ID header"),
    Property<&IMAP::GetPartCount>(46, "MessagePartCount",
                                  "Number of parts; 0 unless the message is a multipart"),
    OfPart<&ImapPart::disposition>(47, "MessagePartContentDisposition",
                                   "Disposition of a part, as the server wrote it"),
    OfPart<&ImapPart::contentEncoding>(48, "MessagePartContentEncoding", "Its transfer encoding"),
    OfPart<&ImapPart::contentId>(49, "MessagePartContentId", "Its content id"),
    OfPart<&ImapPart::contentType>(50, "MessagePartContentType", "Its content type"),
    OfPart<&ImapPart::filename>(51, "MessagePartFilename",
                                "Its file name: the sender's text, and no path to write to"),
    OfPart<&ImapPart::id>(52, "MessagePartId", "Its id, such as 2.1"),
    OfPart<&ImapPart::multipartMode>(53, "MessagePartMultipartMode",
                                     "Subtype of the multipart around it"),
    OfPart<&ImapPart::parameters>(54, "MessagePartParameters",
                                  "Parameters of its type, as the server wrote them"),
    OfPart<&ImapPart::size>(55, "MessagePartSize", "Its size before decoding"),
    rows::ReadOnly(rows::RecipientCount(56)),
    rows::ReadOnly(rows::RecipientAddress(57)),
    rows::ReadOnly(rows::RecipientName(58)),
    rows::ReadOnly(rows::RecipientOptions(59)),
    rows::ReadOnly(rows::RecipientType(60)),
    OfMessage<&ImapMessage::replyTo>(61, "MessageReplyTo", "The Reply-To header"),
    OfMessage<&ImapMessage::sender>(62, "MessageSender", "The Sender header"),
    Property<&IMAP::GetMessageSet, &IMAP::SetMessageSet>(
        63, "MessageSet", "Numbers or UIDs of the messages to work on, as in 1,4:7"),
    OfMessage<&ImapMessage::size>(64, "MessageSize",
                                  "Size of the message; without parts, that of its body"),
    OfMessage<&ImapMessage::subject>(65, "MessageSubject", "The Subject header"),
    Property<&IMAP::messageText, &IMAP::messageText>(
        66, "MessageText", "The fetched text or part, or the body to append"),
    Option<&ImapOptions::overwrite>(67, "Overwrite", "A fetch may replace LocalFile"),
    rows::Password(68),
    Option<&ImapOptions::peekMode>(69, "PeekMode", "A fetch does not mark the message as seen"),
    Property<&IMAP::recentCount>(70, "RecentMessageCount",
                                 "Recent messages in the selected mailbox"),
    Property<&IMAP::sortCriteria, &IMAP::sortCriteria>(
        71, "SortCriteria", "Order of search results and of MessageSet, as in REVERSE DATE"),
    rows::SslAcceptServerCertEncoded(72),
    rows::SslCertEncoded(73),
    rows::SslCertStore(74),
    rows::SslCertStorePassword(75),
    rows::SslCertStoreType(76),
    rows::SslCertSubject(77),
    rows::SslEnabled(78),
    rows::SslServerCertEncoded(79),
    rows::SslStartMode(80),
    Option<&ImapOptions::startByte>(81, "StartByte",
                                    "First byte to fetch, counted from 1; 0 for all"),
    rows::MailTimeout(82),
    Option<&ImapOptions::uidMode, &IMAP::SetUidMode>(83, "UIDMode",
                                                     "Messages are named by their UIDs"),
    Property<&IMAP::uidValidity>(84, "UIDValidity",
                                 "UIDs of the selected mailbox hold as long as this stays"),
    rows::User(85),
};

template <ImapAction kAction>
constexpr MethodRow Action(int id, const char* name, const char* summary) {
    return Method<&IMAP::Run<kAction>>(id, name, {}, summary);
}

constexpr MethodRow kMethods[] = {
    Method<&IMAP::AddMessageFlags>(2, "AddMessageFlags", {"flags"}, "Adds flags to the messages"),
    Action<ImapAction::Append>(3, "AppendToMailbox",
                               "Stores the headers and MessageText in Mailbox"),
    Action<ImapAction::Check>(4, "CheckMailbox", "Asks for a checkpoint"),
    Action<ImapAction::Close>(5, "CloseMailbox",
                              "Leaves the selected mailbox, and removes its deleted messages"),
    rows::Config(6),
    rows::Connect(7),
    Action<ImapAction::Copy>(8, "CopyToMailbox", "Copies the messages to Mailbox"),
    Action<ImapAction::Create>(9, "CreateMailbox", "Creates Mailbox"),
    Action<ImapAction::MarkDeleted>(10, "DeleteFromMailbox", "Marks the messages as deleted"),
    Action<ImapAction::Delete>(11, "DeleteMailbox", "Deletes Mailbox"),
    Method<&IMAP::DeleteMailboxAcl>(12, "DeleteMailboxACL", {"user"},
                                    "Takes a user's rights to Mailbox away"),
    Action<ImapAction::Disconnect>(13, "Disconnect", "Logs out and closes"),
    rows::DoEvents(14),
    Action<ImapAction::Examine>(15, "ExamineMailbox", "Selects Mailbox for reading only"),
    Action<ImapAction::Expunge>(16, "ExpungeMailbox",
                                "Removes the messages that are marked as deleted"),
    Action<ImapAction::FetchHeaders>(17, "FetchMessageHeaders", "Gets the headers"),
    Action<ImapAction::FetchInfo>(18, "FetchMessageInfo",
                                  "Gets flags, envelope and structure of the messages"),
    Method<&IMAP::FetchMessagePart>(19, "FetchMessagePart", {"partId"}, "Gets one part"),
    Method<&IMAP::FetchMessagePartHeaders>(20, "FetchMessagePartHeaders", {"partId"},
                                           "Gets the headers of one part"),
    Method<&IMAP::FetchMessageText>(21, "FetchMessageText", {}, "Gets the body"),
    Action<ImapAction::GetAcl>(22, "GetMailboxACL", "Raises MailboxACL for each user of Mailbox"),
    Method<&IMAP::InterruptCommand>(23, "Interrupt", {},
                                    "Ends IDLE; from a handler, any other action with 301"),
    Action<ImapAction::List>(24, "ListMailboxes", "Lists the mailboxes that match Mailbox"),
    Action<ImapAction::ListSubscribed>(25, "ListSubscribedMailboxes",
                                       "The same among the subscribed ones"),
    rows::LocalDate(26, "ConvertDateToLocal"),
    Action<ImapAction::Move>(27, "MoveToMailbox",
                             "Copies the messages to Mailbox, and marks them as deleted"),
    Action<ImapAction::Noop>(28, "Noop", "Lets the server report news"),
    Method<&IMAP::RenameMailbox>(29, "RenameMailbox", {"newName"}, "Renames Mailbox"),
    Method<&IMAP::Reset>(30, "Reset", {},
                         "Restores the settings of connection and protocol; fails while connected"),
    Action<ImapAction::ReplaceFlags>(31, "ReplaceMessageFlags",
                                     "Gives the messages MessageFlags and no others"),
    Method<&IMAP::SearchMailbox>(32, "SearchMailbox", {"criteria"},
                                 "Lists the messages that match, and empties MessageSet"),
    Action<ImapAction::Select>(33, "SelectMailbox", "Selects Mailbox"),
    Method<&IMAP::SetMailboxAcl>(34, "SetMailboxACL", {"user", "rights"},
                                 "Sets a user's rights to Mailbox"),
    MissingMethod<306>(35),
    Method<&IMAP::StartIdle>(36, "StartIdle", {},
                             "Selects Mailbox; its news then raise IdleInfo inside DoEvents"),
    Method<&IMAP::StopIdle>(37, "StopIdle", {},
                            "Ends that, and closes a connection that StartIdle has opened"),
    Action<ImapAction::Subscribe>(38, "SubscribeMailbox", "Subscribes to Mailbox"),
    Action<ImapAction::RemoveFlags>(39, "RemoveMessageFlags",
                                    "Takes MessageFlags from the messages"),
    Action<ImapAction::Unsubscribe>(40, "UnsubscribeMailbox", "Ends the subscription"),
};

constexpr const EventType* kEvents[] = {
    &kConnectionStatusEvent,      &mail_events::kEndTransfer,     &kErrorEvent,
    &mail_events::kHeader,        &imap_events::kIdleInfo,        &imap_events::kMailboxAcl,
    &imap_events::kMailboxList,   &imap_events::kMessageInfo,     &imap_events::kMessagePart,
    &mail_events::kPITrail,       &kSslServerAuthenticationEvent, &kSslStatusEvent,
    &mail_events::kStartTransfer, &imap_events::kTransfer,
};

}  // namespace

extern constexpr ComponentType kIMAP{"IMAP",  CreateEngine<IMAP>,   kProperties,         kMethods,
                                     kEvents, SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(IMAP, kIMAP)
