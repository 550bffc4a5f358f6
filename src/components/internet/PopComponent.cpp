// POP.
#include "component/Exports.h"
#include "components/internet/MailRows.h"
#include "mail/pop/POP.h"

namespace {

namespace rows = mail_rows;

constexpr PropertyRow kProperties[] = {
    rows::Mechanism(1,
                    "0 USER and PASS, 1 CRAM-MD5, 2 NTLM, 3 APOP, 4 PLAIN, 5 DIGEST-MD5, 6 GSSAPI"),
    WriteOnlyProperty<&POP::SetCommand>(2, "Command",
                                        "Sends a command, and reads one line of reply"),
    rows::Session(3),
    rows::FirewallAutoDetect(4),
    rows::FirewallType(5),
    rows::FirewallHost(6),
    rows::FirewallPassword(7),
    rows::FirewallPort(8),
    rows::FirewallUser(9),
    rows::Idle(10),
    Property<&POP::includeHeaders, &POP::includeHeaders>(
        11, "IncludeHeaders", "The headers go to MessageText and LocalFile too"),
    rows::LastReply(12),
    rows::LocalFile(13, "File that Retrieve also writes, unless MaxLines is set; it is replaced"),
    rows::LocalHost(14),
    rows::MailPort(15),
    rows::MailServer(16),
    Property<&POP::maxLines, &POP::maxLines>(
        17, "MaxLines", "Above 0: Retrieve gets only so many lines of the body"),
    Property<&POP::GetMessage>(18, "Message", "MessageText with its length"),
    Property<&POP::messageCc>(19, "MessageCc", "The Cc header"),
    Property<&POP::GetMessageCount>(20, "MessageCount",
                                    "Messages that are not deleted; asks the server"),
    Property<&POP::messageDate>(21, "MessageDate", "The Date header"),
    Property<&POP::messageFrom>(22, "MessageFrom", "The From header"),
    rows::HeaderCount(23, "Number of headers of the retrieved message"),
    rows::HeaderField(24),
    rows::HeaderValue(25),
    Property<&POP::BuildHeadersString>(26, "MessageHeadersString", "All headers, one on each line"),
    Property<&POP::GetMessageNumber, &POP::SetMessageNumber>(
        27, "MessageNumber", "The message to work on, from 1; writing forgets the retrieved one"),
    rows::ReadOnly(rows::RecipientCount(28)),
    rows::ReadOnly(rows::RecipientAddress(29)),
    rows::ReadOnly(rows::RecipientName(30)),
    rows::ReadOnly(rows::RecipientOptions(31)),
    rows::ReadOnly(rows::RecipientType(32)),
    Property<&POP::messageReplyTo>(33, "MessageReplyTo", "The Reply-To header"),
    Property<&POP::GetMessageSize>(34, "MessageSize", "Size of that message; asks the server"),
    Property<&POP::messageSubject>(35, "MessageSubject", "The Subject header"),
    Property<&POP::GetMessageText>(
        36, "MessageText",
        "The retrieved message, converted from the charset that its headers name"),
    Property<&POP::messageTo>(37, "MessageTo", "The To header"),
    Property<&POP::GetMessageUid>(38, "MessageUID", "Unique id of that message; asks the server"),
    rows::Password(39),
    rows::SslAcceptServerCertEncoded(40),
    rows::SslCertEncoded(41),
    rows::SslCertStore(42),
    rows::SslCertStorePassword(43),
    rows::SslCertStoreType(44),
    rows::SslCertSubject(45),
    rows::SslEnabled(46),
    rows::SslServerCertEncoded(47),
    rows::SslStartMode(48),
    rows::MailTimeout(49),
    Property<&POP::GetTotalSize>(50, "TotalSize", "Size of all messages; asks the server"),
    rows::User(51),
};

template <PopAction kAction>
constexpr MethodRow Action(int id, const char* name, const char* summary) {
    return Method<&POP::Run<kAction>>(id, name, {}, summary);
}

constexpr MethodRow kMethods[] = {
    rows::Config(2),
    rows::Connect(3),
    Action<PopAction::Delete>(4, "Delete", "Marks the message; Disconnect deletes it"),
    Action<PopAction::Disconnect>(5, "Disconnect", "Sends QUIT and closes"),
    rows::DoEvents(6),
    rows::InterruptAction(7),
    Action<PopAction::ListSizes>(8, "ListMessageSizes",
                                 "Raises MessageList with the size of each message"),
    Action<PopAction::ListUids>(9, "ListMessageUIDs",
                                "Raises MessageList with the unique id of each message"),
    rows::LocalDate(10, "LocalizeDate"),
    Action<PopAction::ResetMailbox>(11, "ResetMailbox", "Takes the marks of Delete back"),
    Action<PopAction::Retrieve>(12, "Retrieve", "Gets the message"),
    Action<PopAction::RetrieveHeaders>(13, "RetrieveHeaders",
                                       "Gets its headers and the first line of its body"),
    MissingMethod<306>(14),
};

constexpr const EventType* kEvents[] = {
    &kConnectionStatusEvent,        &mail_events::kEndTransfer, &kErrorEvent,
    &mail_events::kHeader,          &pop_events::kMessageList,  &mail_events::kPITrail,
    &kSslServerAuthenticationEvent, &kSslStatusEvent,           &mail_events::kStartTransfer,
    &pop_events::kTransfer,
};

}  // namespace

extern constexpr ComponentType kPOP{"POP",   CreateEngine<POP>,    kProperties,         kMethods,
                                    kEvents, SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(POP, kPOP)
