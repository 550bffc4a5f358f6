// HTMLMailer.
#include "component/Exports.h"
#include "components/internet/SenderRows.h"
#include "mail/html/HTMLMailer.h"

namespace {

namespace rows = sender_rows;
using Mailer = HTMLMailer;

constexpr IndexRange kAttachments = Range<&Mailer::GetAttachmentCount>(kNoSuchMailAttachment.text);
constexpr IndexRange kImages =
    Range<&Mailer::GetImageCount>("Invalid image index.").WhenEmpty("No images available.");

template <auto kField>
constexpr PropertyRow AttachmentField(int id, const char* name, const char* summary) {
    return IndexedProperty<&Mailer::GetAttachmentField<kField>,
                           &Mailer::SetAttachmentField<kField>>(id, name, kAttachments, summary);
}
template <auto kField>
constexpr PropertyRow ImageField(int id, const char* name, const char* summary) {
    return IndexedProperty<&Mailer::GetImageField<kField>, &Mailer::SetImageField<kField>>(
        id, name, kImages, summary);
}

constexpr PropertyRow kProperties[] = {
    Property<&Mailer::GetAttachmentCount, &Mailer::SetAttachmentCount>(1, "AttachmentCount",
                                                                       "Number of attachments"),
    AttachmentField<&MailAttachment::file>(2, "AttachmentFile", "Path of an attachment"),
    AttachmentField<&MailAttachment::name>(3, "AttachmentName", "The name parameter of its part"),
    rows::SmtpMechanism(4),
    rows::RecipientList<kRecipientBcc>(5, "Bcc"),
    rows::RecipientList<kRecipientCc>(6, "Cc"),
    rows::Command(7),
    rows::Session(8),
    rows::ReturnReceiptTo(9),
    rows::FirewallAutoDetect(10),
    rows::FirewallType(11),
    rows::FirewallHost(12),
    rows::FirewallPassword(13),
    rows::FirewallPort(14),
    rows::FirewallUser(15),
    rows::From(16),
    Property<&Mailer::GetHtmlFile, &Mailer::SetHtmlFile>(
        17, "HTMLFile",
        "File with HTML, which is read at once in place of MessageHTML; its folder is that of the "
        "pictures"),
    rows::Idle(18),
    Property<&Mailer::GetImageCount, &Mailer::SetImageCount>(19, "ImageCount",
                                                             "Number of pictures, up to 256"),
    IndexedProperty<&Mailer::GetImageData, &Mailer::SetImageData>(
        20, "ImageData", kImages,
        "Bytes of a picture, in place of its file; hexadecimal digits alone are decoded"),
    ImageField<&HtmlImage::file>(21, "ImageFile", "Its path, as the HTML names it"),
    ImageField<&HtmlImage::contentId>(22, "ImageId", "Its content id"),
    ImageField<&HtmlImage::contentType>(23, "ImageType", "Its content type"),
    rows::Importance(24),
    rows::LastReply(25),
    rows::LocalHost(26),
    rows::MailPort(27),
    rows::MailServer(28),
    rows::MessageDate(29),
    Property<&Mailer::GetHtml, &Mailer::SetHtmlText>(
        30, "MessageHTML", "The HTML; it reads as it is sent, with cid: references"),
    rows::MessageId(31),
    rows::RecipientCount(32),
    rows::RecipientAddress(33),
    rows::RecipientName(34),
    rows::RecipientOptions(35),
    rows::RecipientType(36),
    Property<&Mailer::GetPlainText, &Mailer::SetPlainText>(
        37, "MessageText", "The plain text; setting HTML replaces it"),
    rows::OtherHeaders(38),
    Property<&Mailer::parseHtml, &Mailer::parseHtml>(
        39, "ParseHTML",
        "Setting HTML collects the local files that it names, and derives MessageText"),
    rows::Password(40),
    rows::Priority(41),
    rows::DispositionNotificationTo(42),
    rows::ReplyTo(43),
    rows::RecipientList<kRecipientTo>(44, "To"),
    rows::Sensitivity(45),
    rows::SslAcceptServerCertEncoded(46),
    rows::SslCertEncoded(47),
    rows::SslCertStore(48),
    rows::SslCertStorePassword(49),
    rows::SslCertStoreType(50),
    rows::SslCertSubject(51),
    rows::SslEnabled(52),
    rows::SslServerCertEncoded(53),
    rows::SslStartMode(54),
    rows::Subject(55),
    rows::MailTimeout(56),
    rows::User(57),
};

constexpr MethodRow kMethods[] = {
    Method<&Mailer::AddAttachment>(2, "AddAttachment", {"file"}, "Adds an attachment"),
    rows::Config(3),
    rows::Connect(4),
    rows::Disconnect(5),
    rows::DoEvents(6),
    Method<&Mailer::InterruptAndClose>(7, "Interrupt", {},
                                       "Closes at once, and ends the running action with 301"),
    rows::ProcessQueue(8),
    Method<&Mailer::Queue>(9, "Queue", {"folder", "path"}, rows::kQueueSummary),
    rows::Reset(10),
    rows::ResetHeaders(11),
    Method<&Mailer::SendMail>(12, "Send", {}, rows::kSendSummary),
    MissingMethod<306>(13),
};

constexpr const EventType* kEvents[] = {
    &kConnectionStatusEvent,      &mail_events::kEndTransfer,     &kErrorEvent,
    &mail_events::kPITrail,       &kSslServerAuthenticationEvent, &kSslStatusEvent,
    &mail_events::kStartTransfer, &smtp_events::kTransfer,
};

}  // namespace

extern constexpr ComponentType kHTMLMailer{
    "HTMLMailer", CreateEngine<HTMLMailer>, kProperties,         kMethods,
    kEvents,      SocketLibraryStartup,     SocketLibraryCleanup};
EXPORT_COMPONENT(HTMLMailer, kHTMLMailer)
