// Building the receipt, and sending it later by HTTP or mail.
#include "as2/As2Text.h"
#include "as2/receiver/AS2Receiver.h"
#include "as2/receiver/EntityText.h"
#include "as2/receiver/ReceiptTexts.h"
#include "as2/receiver/RequestChecks.h"
#include "mail/smtp/SMTP.h"
#include "mime/headers/HeaderFields.h"
#include "mime/smime/SmimeProcessor.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

// Reported by BuildMdnEntity after the unsigned receipt has been stored, so code 741 does not mean
// that there is no receipt.
constexpr Failure kNoReceiptSigner{
    741,
    "The control has been configured to create a signed receipt, but a cert was not specified, or "
    "was not found."};
// The three failures with code 772 differ in their text alone; SendAsyncMdn reports the first
// argument that it finds empty.
constexpr Failure kNoUrl{772, "Could not send Async MDN: you must specify the URL."};
constexpr Failure kNoContent{772,
                             "Could not send Async MDN: you must specify the receipt to be sent."};
constexpr Failure kNoHeaders{
    772, "Could not send Async MDN: you must specify the receipt headers to be sent."};
// The text ends in a colon and a space because MailReceipt puts the mail client's own error text
// behind it. kNotPosted works the same way.
constexpr Failure kNotMailed{761, "Could not mail asynchronous receipt: "};
constexpr Failure kNoMailServer{
    761, "Could not mail asynchronous receipt: you must specify a mail server."};
constexpr Failure kNoMailSender{761,
                                "Could not mail asynchronous receipt: you must specify smtpFrom."};
constexpr Failure kNotPosted{762, "Unable to post asynchronous receipt: "};

// The same word stands as a literal in kReportType. Whoever changes one must change the other, or
// the parts no longer match the header that announces them.
constexpr char kBoundary[] = "MDNBoundary";
constexpr char kReportType[] =
    "Content-Type: multipart/report; report-type=disposition-notification; "
    "boundary=\"MDNBoundary\"\r\n";

// Appends one part behind those that are already there, so the order of the calls decides the
// index. The count is raised before the data is set, since the new index must exist first.
int AddText(std::string_view text, std::string_view contentType, MimeMessage& report) {
    const int index = report.PartCount();
    // Mail would change any other line ends, and break the signature.
    ByteString lines;
    RETURN_IF_ERROR(AppendWithCrLf(lines, text));
    RETURN_IF_ERROR(report.SetPartCount(index + 1));
    RETURN_IF_ERROR(report.SetPartData(index, lines.View()));
    return report.SetPartContentType(index, contentType);
}

// The report must come in without parts: the human text then becomes part 0 and the notification
// part 1, which is the index used below. The encoded body is left in report.message.
int EncodeReport(std::string_view humanText, std::string_view notification, MimeMessage& report) {
    RETURN_IF_ERROR(AddText(humanText, "text/plain", report));
    RETURN_IF_ERROR(AddText(notification, "message/disposition-notification", report));
    // Messages may have no other encoding: partners read the fields, with the MIC, as they came.
    if (const int fields = 1; report.GetPartEncoding(fields) != TransferEncoding::SevenBit) {
        // Quoted-printable, for instance, would write the = that pads a Base64 MIC as =3D.
        RETURN_IF_ERROR(report.SetPartEncoding(fields, TransferEncoding::EightBit));
    }
    RETURN_IF_ERROR(report.boundary.Assign(kBoundary));
    return report.Encode(MimeMode::BuildMemory);
}

// Fits the client's own headers to those of the receipt. MIME-Version is appended without a line
// break in front, so the headers must be empty or already end with CR LF.
int SetMailHeaders(SMTP& client, std::string headers) {
    HeaderField field;
    if (FindHeaderField(headers, "Message-ID", field)) {  // servers refuse a mail with two
        RETURN_IF_ERROR(client.SetText<&MailMessage::messageId>(""));
    }
    if (!FindHeaderField(headers, "MIME-Version", field)) {
        headers += "MIME-Version: 1.0\r\n";
    }
    return client.SetOtherHeaders(headers.c_str());
}

// "host", or "host:port" with a name or an IPv4 address.
int SetMailServer(SMTP& client, std::string server) {
    const std::size_t colon = server.find(':');
    // "mail:2525" gives the port 2525 and the host "mail". With "mail:70000" the number is too
    // large, so the port stays as it is and the whole text goes to SetRemoteHost.
    if (std::uint64_t port = 0; colon != std::string::npos &&
                                ParseDecimalU64(server.substr(colon + 1), port) && port <= 65535) {
        RETURN_IF_ERROR(client.SetRemotePort(static_cast<int>(port)));
        server.resize(colon);
    }
    return client.SetRemoteHost(server.c_str());
}

}  // namespace

// --- Building ---

int AS2Receiver::CreateMdnReceipt(const char* headers, const char* notification,
                                  const char* humanText) {
    // ProcessRequest calls BuildMdnEntity directly instead, because it already runs inside
    // RunExclusively.
    return RunExclusively(
        [&] { return BuildMdnEntity(ViewOf(headers), ViewOf(notification), ViewOf(humanText)); });
}

// Keeps the id without angle brackets; ConfigMdnMessageId puts them back for reading. An empty
// text changes nothing, and "@domain" has an id made for that domain.
int AS2Receiver::SetMdnMessageId(std::string_view text) {
    if (text.empty()) {
        return 0;
    }
    ByteString id(WithoutAngleBrackets(text));
    if (id.StartsWith("@")) {
        // The domain is cut from text again and not from id, because id is also the output of this
        // call.
        RETURN_IF_ERROR(NewMessageIdAt(WithoutAngleBrackets(text).substr(1), id));
    }
    request_.mdnMessageId = id.View();
    return 0;
}

// Builds the report in local objects, signs it if wanted, and then replaces the receipt. A failure
// up to and including the signing therefore leaves the previous receipt as it was.
int AS2Receiver::BuildMdnEntity(std::string_view headers, std::string_view notification,
                                std::string_view humanText) {
    // RefuseReceipt has set this flag. A receipt must not be answered with a receipt, or two
    // partners could go on answering each other.
    if (request_.isReceipt) {
        return ReportFailure(kReceiptPosted);
    }
    if (request_.mdnMessageId.empty()) {
        // An id that the host has set, or an earlier build has made, is used again. Parse empties
        // it, so the next request does not inherit it.
        RETURN_IF_ERROR(SetMdnMessageId("@" + std::string(as2From.View())));
    }
    const ReceiptTexts texts{options_, request_, as2From.View(), as2To.View(), messageId.View()};
    ReceiptRecord built;
    RETURN_IF_ERROR(built.mdnText.Assign(texts.Notification(notification)));
    RETURN_IF_ERROR(built.humanText.Assign(humanText.empty() ? texts.Human() : humanText));
    RETURN_IF_ERROR(built.micText.Assign(request_.mic));
    MimeMessage report;
    RETURN_IF_ERROR(ReportResultOf(
        *this, report, EncodeReport(built.humanText.View(), built.mdnText.View(), report)));

    std::string entityHeaders = kReportType;
    const bool wantsSignature = !MdnSigningProtocol(options_, request_).empty();
    // LoadOwn gives an empty Verdict on success, hence the negation. The signing certificate or
    // the decrypting one is enough, as SignReceipt falls back from the first to the second.
    const bool canSign = !certificates_.LoadOwn() &&
                         (certificates_.own[ReceiverCertificates::kDecrypting].HasCertificate() ||
                          certificates_.own[ReceiverCertificates::kSigning].HasCertificate());
    RETURN_IF_ERROR(wantsSignature && canSign ? SignReceipt(entityHeaders, report.message) : 0);

    // The arguments may be texts of the last receipt, so it is replaced only now.
    const std::string allHeaders =
        texts.Headers() + WithoutEmptyLines(entityHeaders) + WithoutEmptyLines(headers);
    // Reset would lose the index too, so it is carried over by hand.
    const int headerIndex = receipt.headerIndex;
    receipt.Reset();
    receipt.headerIndex = headerIndex;
    RETURN_IF_ERROR(receipt.SetHeadersText(allHeaders));
    receipt.content = std::move(report.message);
    receipt.mdnText = std::move(built.mdnText);
    receipt.humanText = std::move(built.humanText);
    receipt.micText = std::move(built.micText);
    // Checked last, so that the host finds a complete unsigned receipt in spite of the failure.
    // LogReceipt is not reached in this case.
    if (wantsSignature && !canSign) {
        return ReportFailure(kNoReceiptSigner);
    }
    LogReceipt();
    return 0;
}

// Both arguments go in as the unsigned entity and come out as the signed one. The body is moved
// away before signing, so after a failure the caller must not use it; BuildMdnEntity returns at
// once.
int AS2Receiver::SignReceipt(std::string& headers, ByteString& body) {
    using Slots = ReceiverCertificates;
    const CertificateSlot* own = certificates_.own;
    // SignWithSecondary wins without a look at whether its slot is filled. Otherwise the signing
    // certificate is taken, and the decrypting one where that is missing.
    const CertificateSlot& signer = options_.signWithSecondary ? own[Slots::kSecondarySigning]
                                    : own[Slots::kSigning].HasCertificate()
                                        ? own[Slots::kSigning]
                                        : own[Slots::kDecrypting];
    SmimeProcessor processor;
    processor.usePss = options_.usePss;
    // PSS forces the internal implementation even when useCryptoApi is on; without PSS,
    // useCryptoApi decides.
    processor.useInternalSecurityApi = options_.usePss || !options_.useCryptoApi;
    processor.inputHeaders = ByteString(headers);
    processor.inputMessage = std::move(body);
    const auto sign = [&] {
        // Only the secondary slot can be empty here, since BuildMdnEntity has found a certificate
        // in one of the other two.
        if (signer.HasCertificate()) {
            RETURN_IF_ERROR(processor.SetStoreType(signer.Selection().GetStoreType()));
            RETURN_IF_ERROR(processor.certificate.CopyFrom(signer.Selection()));
        }
        RETURN_IF_ERROR(processor.SetSigningHash(ReceiptSignatureDigest(options_, request_)));
        return processor.Run(SmimeOperation::Sign);
    };
    RETURN_IF_ERROR(ReportResultOf(*this, processor, sign()));
    headers = processor.outputHeaders.View();
    body = std::move(processor.outputMessage);
    return 0;
}

// --- Sending ---

int AS2Receiver::SendAsyncMdn(const char* url, std::string_view content, const char* headers) {
    return RunExclusively([&] {
        constexpr std::string_view kMailScheme = "mailto:";
        if (IsEmptyStr(url) || content.empty() || IsEmptyStr(headers)) {
            return ReportFailure(IsEmptyStr(url)   ? kNoUrl
                                 : content.empty() ? kNoContent
                                                   : kNoHeaders);
        }
        // Only for the choice: paths and tokens have case.
        const std::string lowerCase = LowerCased(url);
        // This prefix covers https as well. The original url is passed on, not the lower-case
        // copy.
        if (lowerCase.starts_with("http")) {
            return PostReceipt(url, content, WithoutEmptyLines(headers));
        }
        if (lowerCase.starts_with(kMailScheme)) {
            return MailReceipt(url + kMailScheme.size(), content, WithoutEmptyLines(headers));
        }
        return ReportFailure(
            702, {"Unrecognized value for ReceiptDeliveryOption: ", MaskedUrl(lowerCase)});
    });
}

int AS2Receiver::PostReceipt(const std::string& url, std::string_view content,
                             std::string headers) {
    ByteString date, body;
    RETURN_IF_ERROR(FormatUtcNowHttpDate(date));
    RETURN_IF_ERROR(body.Assign(content));
    // The Date line is put directly behind the headers, which must therefore end with CR LF.
    Order().request.otherHeaders = headers.append("Date: ").append(date.View()).append("\r\n");
    Order().postData = std::make_shared<const ByteString>(std::move(body));

    // A receiver has no DoEvents, so it cannot leave a request running.
    const int timeout = GetTimeout();
    // A timeout of -5 becomes 5 for this post. INT_MIN is raised to -INT_MAX first, because its
    // negation does not fit into an int.
    SetTimeout(timeout < 0 ? -std::max(timeout, -INT_MAX) : timeout, true);
    int code = OrderUrl(url);
    code = code != 0 ? code : RunAction(HttpAction::Post);
    // Copied before the timeout is put back and before ReportFailure sets a text of its own, so
    // the cause of the failed post is kept.
    const std::string text = LastErrorText();
    if (timeout < 0) {
        SetTimeout(timeout, true);
    }
    return code == 0 ? 0 : ReportFailure(kNotPosted.code, {kNotPosted.text, text});
}

int AS2Receiver::MailReceipt(const std::string& addresses, std::string_view content,
                             const std::string& headers) {
    if (options_.smtpServer.empty() || options_.smtpFrom.empty()) {
        return ReportFailure(options_.smtpServer.empty() ? kNoMailServer : kNoMailSender);
    }
    SMTP client;
    client.SetOwner(*this);
    client.SetCodePage(GetCodePage());
    const auto send = [&] {
        ByteString wireForm;
        // SMTP ends a message at a line with a single dot. A line that begins with a dot gets a
        // second one, which the receiving server removes, so the signed bytes arrive unchanged.
        RETURN_IF_ERROR(wireForm.AppendDotStuffed(content));
        RETURN_IF_ERROR(client.SetFrom(options_.smtpFrom.c_str()));
        RETURN_IF_ERROR(SetMailHeaders(client, headers));
        RETURN_IF_ERROR(client.SetMessageBytes(wireForm.View()));
        RETURN_IF_ERROR(client.SetRecipients<kRecipientTo>(addresses.c_str()));
        RETURN_IF_ERROR(SetMailServer(client, options_.smtpServer));
        return client.RunSession(SmtpAction::SendMail);
    };
    // The client's code is dropped in favour of 761; its text still tells the cause.
    return send() == 0 ? 0
                       : ReportFailure(kNotMailed.code, {kNotMailed.text, client.LastErrorText()});
}
