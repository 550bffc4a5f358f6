// One mail transaction, from MAIL to the final full stop.
#include <algorithm>

#include "mail/smtp/BodyEncoder.h"
#include "mail/smtp/SMTP.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/PendingFile.h"

namespace {

constexpr Failure kNoSender{164, "Please specify a sender (From)."};
constexpr Failure kNoRecipient{165, "Please specify a recipient (To)."};
constexpr Failure kEndOfDataLine{161, "The message contains the end-of-data line."};
constexpr Failure kCannotReadFile{302, "Can't read the message file."};
constexpr std::size_t kBodyPiece = 8192;
constexpr std::size_t kFilePiece = 16384;

}  // namespace

// Whatever can fail here is checked before the server hears of the message.
int SMTP::ComposeMessage(std::string_view verb) {
    message_.recipients.RemoveAnswers();
    RETURN_IF_ERROR(BuildEnvelope(verb));
    if (HasEndOfDataLine(message_.body.View())) {
        return ReportFailure(kEndOfDataLine);
    }
    RETURN_IF_ERROR(ComposeHeaders());
    composed_.file = attachedFile_;
    bodyInUse_ = true;
    return 0;
}

void SMTP::TakeOrder() {
    options_ = choices_;
    MailClient::TakeOrder();
}

void SMTP::OnOperationEnding(int code) {
    MailClient::OnOperationEnding(code);
    bodyInUse_ = transferring_ = false;
    replacedBody_.reset();
    composed_ = {};
}

int SMTP::SendMessage(PendingFile* queueFile) {
    MessageWriter writer([=, this](std::string_view bytes) {
        if (queueFile == nullptr) {
            return SendMessageData(bytes);
        }
        RETURN_IF_ERROR(CheckOperation());
        const int code = queueFile->Write(bytes);
        return code == 0 ? 0
                         : ReportFailure(
                               code, DescribeFileFailure("Can't write queue file.", queuePath_));
    });
    RETURN_IF_ERROR(queueFile == nullptr ? SendEnvelope() : QueueEnvelope(writer));
    RETURN_IF_ERROR(SendContent(writer, queueFile == nullptr));
    Trace(mail_events::kSent, ".");
    RETURN_IF_ERROR(writer.Write("\r\n.\r\n"));
    RETURN_IF_ERROR(writer.Flush());
    return queueFile == nullptr ? CheckReply(ReplyKind::Done) : 0;
}

int SMTP::BuildEnvelope(std::string_view verb) {
    std::vector<EnvelopeLine>& envelope = composed_.envelope;
    const auto isTo = [](const MailAddress& recipient) { return recipient.kind == kRecipientTo; };
    if (message_.from.IsEmpty()) {
        return ReportFailure(kNoSender);
    }
    if (!options_.allowEmptyTo && std::ranges::none_of(message_.recipients, isTo)) {
        return ReportFailure(kNoRecipient);
    }
    ByteString from;
    RETURN_IF_ERROR(AppendUnfolded(from, message_.from.View()));
    envelope.push_back(
        {std::string(verb) + " FROM:" + ReversePath(from.View(), returnPath.View()), true});
    for (const MailAddress& recipient : message_.recipients) {
        if (!recipient.address.IsEmpty()) {
            std::string line = "RCPT TO:<" + std::string(recipient.address.View()) + ">";
            line.append(recipient.extra.IsEmpty() ? "" : " ").append(recipient.extra.View());
            envelope.push_back({line, recipient.kind == kRecipientCc    ? options_.stopOnCcErrors
                                      : recipient.kind == kRecipientBcc ? options_.stopOnBccErrors
                                                                        : options_.stopOnToErrors});
        }
    }
    if (envelope.size() == 1) {
        return ReportFailure(kNoRecipient);  // names alone: no server would take it from the queue
    }
    const auto breaks = [](const EnvelopeLine& line) { return HasLineBreak(line.text); };
    return std::ranges::any_of(envelope, breaks) ? ReportLineBreak() : 0;
}

int SMTP::SendEnvelope() {
    RETURN_IF_ERROR(options_.sendRset ? Exchange(CommandLine("RSET")) : 0);
    for (const EnvelopeLine& line : composed_.envelope) {
        ReplyKind kind{};
        RETURN_IF_ERROR(SendLine(CommandLine(line.text)));
        RETURN_IF_ERROR(ReadReply(kind));
        if (kind == ReplyKind::Refused) {
            const int code = ReportRefusal();
            RETURN_IF_ERROR(line.refusalStops ? code : 0);
            FireError(code, std::string(LastErrorText()).c_str());
        }
    }
    RETURN_IF_ERROR(Exchange(CommandLine("DATA"), ReplyKind::WantsMore));
    BeginExchange();
    return 0;
}

int SMTP::QueueEnvelope(MessageWriter& writer) {
    for (const EnvelopeLine& line : composed_.envelope) {
        Trace(mail_events::kSent, line.text);
        RETURN_IF_ERROR(writer.Write(line.text + "\r\n"));
    }
    Trace(mail_events::kSent, "DATA");
    return writer.Write("DATA\r\n");
}

int SMTP::ComposeHeaders() {
    RETURN_IF_ERROR(message_.BuildHeaders(true));
    if (message_.date.StartsWith("*")) {
        message_.date = ByteString("*");
    }
    composed_.headers = message_.headerText.View();
    const std::optional<TransferEncoding> encoding = composed_.bodyEncoding = message_.bodyEncoding;
    const bool carriesBody =
        !encoding || CarriesAnyLine(*encoding) || !HasLongLine(message_.body.View());
    return carriesBody ? 0 : ReportFailure(kLongMailLine);
}

int SMTP::SendContent(MessageWriter& writer, bool reports) {
    RETURN_IF_ERROR(writer.WriteStuffed(composed_.headers));

    const std::int64_t bodyLength = BodyInTransit().Length();
    const std::int64_t fileSize = composed_.file != nullptr ? composed_.file->GetSize() : 0;
    if (fileSize < 0) {
        return ReportFailure(kCannotReadFile);
    }
    totalBytes_ = std::max<std::int64_t>(
        fileSize + bodyLength + (bodyLength > 0 ? preamble_.Length() : 0), 1);
    transferring_ = reports;
    RETURN_IF_ERROR(bodyLength > 0 ? SendBody(writer) : 0);
    RETURN_IF_ERROR(composed_.file != nullptr ? SendFileBody(writer, fileSize) : 0);
    transferring_ = false;
    return 0;
}

int SMTP::SendBody(MessageWriter& writer) {
    RETURN_IF_ERROR(NotifyTransfer(mail_events::kStartTransfer));
    RETURN_IF_ERROR(writer.WriteStuffed(preamble_.View()));
    BodyEncoder encoder(composed_.bodyEncoding);
    for (std::size_t sent = 0; sent < BodyInTransit().View().size();) {
        const std::string_view piece = BodyInTransit().View().substr(sent, kBodyPiece);
        sent += piece.size();
        std::string_view encoded = piece;
        if (encoder.IsNeeded()) {
            const bool isLast = sent == BodyInTransit().View().size();
            RETURN_IF_ERROR(encoder.Encode(piece, isLast, encoded));
        }
        RETURN_IF_ERROR(encoder.IsNeeded() ? writer.WriteStuffed(encoded) : writer.Write(piece));
        RETURN_IF_ERROR(FireTransfer(preamble_.Length() + static_cast<std::int64_t>(sent)));
    }
    return NotifyTransfer(mail_events::kEndTransfer);
}

int SMTP::SendFileBody(MessageWriter& writer, std::int64_t size) {
    const PendingFile& file = *composed_.file;
    RETURN_IF_ERROR(NotifyTransfer(mail_events::kStartTransfer));
    std::string piece(kFilePiece, '\0');
    for (std::int64_t sent = 0; sent < size;) {
        std::int64_t count = 0;
        if (file.ReadAt(sent, piece.data(), std::min(size - sent, std::ssize(piece)), count) != 0 ||
            count == 0) {
            return ReportFailure(kCannotReadFile);
        }
        sent += count;
        RETURN_IF_ERROR(writer.WriteStuffed({piece.data(), static_cast<std::size_t>(count)}));
        RETURN_IF_ERROR(OnTransferProgress(sent, 0));
    }
    return NotifyTransfer(mail_events::kEndTransfer);
}

int SMTP::NotifyTransfer(const EventType& event) {
    return transferring_ ? Notify(event, mail_events::kSent) : 0;
}

int SMTP::OnTransferProgress(std::int64_t fileBytesSent, int /*code*/) {
    return fileBytesSent == 0
               ? 0
               : FireTransfer(fileBytesSent + preamble_.Length() + BodyInTransit().Length());
}

int SMTP::FireTransfer(std::int64_t bytesSent) {
    // The count includes the preamble even where the total does not.
    const auto percent =
        static_cast<int>(std::min<std::int64_t>(bytesSent * 100 / totalBytes_, 100));
    return transferring_ ? Notify(smtp_events::kTransfer, mail_events::kSent, bytesSent, percent)
                         : 0;
}

void SMTP::ReplaceBody(ByteString body) {
    if (bodyInUse_ && !replacedBody_) {
        replacedBody_ = std::move(message_.body);
    }
    message_.body = std::move(body);
}
