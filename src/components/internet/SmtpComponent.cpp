// SMTP.
#include "component/Exports.h"
#include "components/internet/SenderRows.h"

namespace {

namespace rows = sender_rows;

constexpr PropertyRow kProperties[] = {
    Property<&SMTP::GetUseEhlo, &SMTP::SetUseEhlo>(1, "UseEhlo", "Tries EHLO before HELO"),
    rows::SmtpMechanism(2),
    rows::RecipientList<kRecipientBcc>(3, "Bcc"),
    rows::RecipientList<kRecipientCc>(4, "Cc"),
    rows::Command(5),
    rows::Session(6),
    rows::ReturnReceiptTo(7),
    rows::FirewallAutoDetect(8),
    rows::FirewallType(9),
    rows::FirewallHost(10),
    rows::FirewallPassword(11),
    rows::FirewallPort(12),
    rows::FirewallUser(13),
    rows::From(14),
    rows::Idle(15),
    rows::Importance(16),
    rows::LastReply(17),
    rows::LocalHost(18),
    rows::MailPort(19),
    rows::MailServer(20),
    Property<&SMTP::GetMessageBytes, &SMTP::SetMessageBytes>(
        21, "MessageBytes", "The body as it travels: the host doubles full stops and writes CR LF"),
    rows::MessageDate(22),
    rows::HeaderCount(23, "Number of headers that were composed last"),
    rows::HeaderField(24),
    rows::HeaderValue(25),
    Property<&SMTP::GetHeadersString>(26, "MessageHeadersString", "Composes the header block"),
    rows::MessageId(27),
    rows::RecipientCount(28),
    rows::RecipientAddress(29),
    rows::RecipientName(30),
    rows::RecipientOptions(31),
    rows::RecipientType(32),
    rows::MessageField<&MailMessage::body, &SMTP::SetMessageText>(
        33, "MessageText", "The body; it is stored, and reads, as it travels"),
    rows::OtherHeaders(34),
    rows::Password(35),
    rows::Priority(36),
    rows::DispositionNotificationTo(37),
    rows::ReplyTo(38),
    Property<&SMTP::returnPath, &SMTP::returnPath>(
        39, "ReturnPath", "Sender of the envelope, in place of the From address"),
    rows::RecipientList<kRecipientTo>(40, "To"),
    rows::Sensitivity(41),
    rows::SslAcceptServerCertEncoded(42),
    rows::SslCertEncoded(43),
    rows::SslCertStore(44),
    rows::SslCertStorePassword(45),
    rows::SslCertStoreType(46),
    rows::SslCertSubject(47),
    rows::SslEnabled(48),
    rows::SslServerCertEncoded(49),
    rows::SslStartMode(50),
    rows::Subject(51),
    rows::MailTimeout(52),
    rows::User(53),
};

constexpr MethodRow kMethods[] = {
    rows::Config(2),
    rows::Connect(3),
    rows::Disconnect(4),
    rows::DoEvents(5),
    Method<&SMTP::AskAbout<SmtpAction::Expand>>(
        6, "Expand", {"address"},
        "Asks about an address; EXPN raises Expand for each member of that list"),
    rows::InterruptAction(7),
    rows::ProcessQueue(8),
    Method<&SMTP::QueueMessage>(9, "Queue", {"folder", "path"}, rows::kQueueSummary),
    rows::Reset(10),
    rows::ResetHeaders(11),
    Method<&SMTP::Run<SmtpAction::SendMail>>(12, "Send", {}, rows::kSendSummary),
    Method<&SMTP::Run<SmtpAction::SendToTerminalAndMailbox>>(13, "SendToTerminalAndMailbox", {},
                                                             "The same with SAML"),
    Method<&SMTP::Run<SmtpAction::SendToTerminal>>(14, "SendToTerminal", {}, "The same with SEND"),
    Method<&SMTP::Run<SmtpAction::SendToTerminalOrMailbox>>(15, "SendToTerminalOrMailbox", {},
                                                            "The same with SOML"),
    MissingMethod<306>(16),
    Method<&SMTP::AskAbout<SmtpAction::Verify>>(17, "Verify", {"address"},
                                                "Asks about an address; the answer to VRFY shows "
                                                "among the recipients until the next message"),
};

constexpr const EventType* kEvents[] = {
    &kConnectionStatusEvent, &mail_events::kEndTransfer,   &kErrorEvent,
    &smtp_events::kExpand,   &mail_events::kPITrail,       &kSslServerAuthenticationEvent,
    &kSslStatusEvent,        &mail_events::kStartTransfer, &smtp_events::kTransfer,
};

}  // namespace

extern constexpr ComponentType kSMTP{"SMTP",  CreateEngine<SMTP>,   kProperties,         kMethods,
                                     kEvents, SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(SMTP, kSMTP)
