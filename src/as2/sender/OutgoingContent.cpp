/*
 * Prepares the innermost content of a message as one stream, along with the header lines that
 * describe it. OpenPayload or OpenExchange must run first: they set the stream, the type and the
 * flags from which PlainHeaders and InnerHeaders choose their lines. TakeStream then hands the
 * stream over. With attachments, the payload and the other parts are encoded into a spool, which
 * takes the place of the payload's own stream and is read back like a file. Failures inside the
 * MIME builder are passed on to the agent.
 */
#include "as2/sender/OutgoingContent.h"

#include "as2/sender/RequestHeaders.h"
#include "as2/sender/RequestSpool.h"
#include "mime/MimeMessage.h"
#include "pki/stores/StoreErrors.h"
#include "platform/system.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr int kCannotOpenPayload = 302;

// Half a payload must not leave as if it were all.
class PayloadFileStream final : public FileInputStream {
public:
    int Read(void* buffer, std::int64_t& count) override {
        RETURN_IF_ERROR(FileInputStream::Read(buffer, count));
        // A negative count marks the end. If bytes still count as available then, the file was cut
        // while it was being read, and the post must fail instead of ending early.
        if (count >= 0 || Available() == 0) {
            return 0;
        }
        platform::SetError(0);  // that has no cause
        return ReportFileFailure(kFileTooShort, "The EDI data file has become shorter.");
    }
};

class SpoolInputStream final : public InputStream {
public:
    explicit SpoolInputStream(ObjectBase& owner) : spool(owner) {}

    int Read(void* buffer, std::int64_t& count) override {
        // The end is told by the position before reading. A count of zero or less from the spool
        // therefore means that bytes are left which cannot be read, and that is a failure.
        if (Available() == 0) {
            count = -1;
            return 0;
        }
        count = spool.Read(buffer, count);
        return count > 0 ? 0
                         : ReportFailure(kFileReadFailed, "Could not read the attachments back.");
    }
    // Seeking by zero from the current place only returns the position.
    std::int64_t Available() override { return spool.GetLength() - spool.Seek(0, SEEK_CUR); }

    RequestSpool spool;
};

// These three texts end up in header lines of the part, so they are checked before it is built.
// The file counts too, since its name is written as the filename.
int CheckAttachment(const OutgoingAttachment& attachment, ObjectBase& owner) {
    RETURN_IF_ERROR(CheckHeader("Content-Type", attachment.contentType.View(), owner));
    RETURN_IF_ERROR(CheckHeader("Content-Disposition", attachment.name.View(), owner));
    return CheckHeader("Content-Disposition", attachment.file.View(), owner);
}

// MimeMessage would write 8-bit bytes as they are.
int WriteNames(MimeMessage& message, int index) {
    const MimePart& part = *message.PartAt(index);
    // Copies, because the setters below change the very part that is read here. The names move
    // into the two header texts, and the part's own name fields are emptied so that they are not
    // written a second time.
    std::string type(part.contentType.View()), disposition(part.contentDisposition.View());
    if (!part.name.IsEmpty()) {
        const std::string name = "; " + TextParameter("name", part.name.View());
        type += name;
        disposition += name;
    }
    if (!part.filename.IsEmpty()) {
        disposition += "; " + TextParameter("filename", part.filename.View());
    }
    RETURN_IF_ERROR(message.SetPartName(index, ""));
    RETURN_IF_ERROR(message.SetPartFilename(index, ""));
    RETURN_IF_ERROR(message.SetPartContentType(index, type));
    return message.SetPartContentDisposition(index, disposition);
}

int AddAttachmentPart(MimeMessage& message, const OutgoingAttachment& attachment) {
    if (attachment.data.IsEmpty() && attachment.file.IsEmpty() && attachment.name.IsEmpty()) {
        return message.ReportFailure(kPartFileNotFound);  // nobody has filled it
    }
    // The payload is part 0, so the first attachment becomes part 1.
    const int index = message.PartCount();
    RETURN_IF_ERROR(message.SetPartCount(index + 1));
    // Data wins over a file, and the file then only lends its name. An attachment with nothing but
    // a name becomes an empty part under that name.
    if (attachment.data.IsEmpty() && !attachment.file.IsEmpty()) {
        RETURN_IF_ERROR(message.SetPartFile(index, attachment.file.View()));
    } else {
        RETURN_IF_ERROR(message.SetPartData(index, attachment.data.View()));
        RETURN_IF_ERROR(message.SetPartFilename(index, attachment.file.View()));
        RETURN_IF_ERROR(message.SetPartContentDisposition(index, "attachment"));
    }
    if (!attachment.name.IsEmpty()) {
        RETURN_IF_ERROR(message.SetPartName(index, attachment.name.View()));
    }
    if (!attachment.contentType.IsEmpty()) {
        RETURN_IF_ERROR(message.SetPartContentType(index, attachment.contentType.View()));
    }
    // Last, since it reads the name, filename and type that were set above.
    return WriteNames(message, index);
}

int EncodeParts(MimeMessage& message, TransferEncoding encoding, RequestSpool& spool) {
    for (int index = 0; index < message.PartCount(); ++index) {
        RETURN_IF_ERROR(message.SetPartContentTypeAttr(index, ""));
        // The ids follow the index, so the payload is always <mime-part-0>, which BuildAttachments
        // names as the start.
        RETURN_IF_ERROR(
            message.SetPartContentId(index, "<mime-part-" + std::to_string(index) + ">"));
        RETURN_IF_ERROR(message.SetPartEncoding(index, encoding));
    }
    message.targetStream = &spool;
    return message.Encode(MimeMode::BuildStream);
}

}  // namespace

int OutgoingContent::OpenPayload(std::span<const OutgoingAttachment> attachments) {
    type_ = agent_.edi.type.View();
    fileName_ = agent_.edi.fileName.View();
    if (agent_.edi.inputFile.IsEmpty()) {
        auto memory = std::make_unique<MemoryInputStream>();
        (void)memory->SetSource(&agent_.edi.data);  // only null is refused
        stream_ = std::move(memory);
    } else {
        RETURN_IF_ERROR(OpenFile());
    }
    RETURN_IF_ERROR(CheckHeader("Content-Type", type_, agent_));
    RETURN_IF_ERROR(CheckHeader("Content-Disposition", fileName_, agent_));
    // With attachments the stream opened above is replaced. Opening it first still makes a payload
    // file that cannot be opened fail with its own message.
    return attachments.empty() ? 0 : BuildAttachments(attachments);
}

int OutgoingContent::OpenFile() {
    const std::string_view path = agent_.edi.inputFile.View();
    auto file = std::make_unique<PayloadFileStream>();
    // Something that is not a regular file, such as a directory or a pipe, is refused as well:
    // Read relies on a known length to notice a cut.
    if (!file->Open(path) || !file->IsRegular()) {
        return agent_.ReportFailure(
            kCannotOpenPayload, {"Could not open EDI data file: ", path, FileCauseInBrackets()});
    }
    stream_ = std::move(file);
    return 0;
}

int OutgoingContent::OpenExchange(CemKind kind) {
    ByteString type, body;
    RETURN_IF_ERROR(agent_.cem.name.AssignString(agent_.as2From));
    RETURN_IF_ERROR(agent_.cem.BuildCemMessage(kind, type, body));
    auto buffer = std::make_unique<BufferInputStream>();
    // The body ends with this method while the stream is read later, so the stream has to keep its
    // own bytes.
    if (!buffer->SetData(body.Data(), body.Length())) {
        return agent_.ReportFailure(kOutOfMemory);
    }
    stream_ = std::move(buffer);
    type_ = type.View();
    isMultipart_ = isExchange_ = true;
    return 0;
}

int OutgoingContent::BuildAttachments(std::span<const OutgoingAttachment> attachments) {
    MimeMessage message;
    RETURN_IF_ERROR(ReportResultOf(agent_, message, AddPayloadPart(message)));
    for (const OutgoingAttachment& attachment : attachments) {
        RETURN_IF_ERROR(CheckAttachment(attachment, agent_));
        RETURN_IF_ERROR(ReportResultOf(agent_, message, AddAttachmentPart(message, attachment)));
    }
    auto built = std::make_unique<SpoolInputStream>(agent_);
    RETURN_IF_ERROR(built->spool.Create(options_.encodeToTempDir.View()));
    // The code is held back until the spool has been asked for its own result. If writing failed,
    // that cause is reported and not the encoder's.
    const int code = EncodeParts(
        message, options_.applyBase64 ? TransferEncoding::Base64 : TransferEncoding::Binary,
        built->spool);
    RETURN_IF_ERROR(built->spool.AppendResult());
    RETURN_IF_ERROR(ReportResultOf(agent_, message, code));

    const MimePart& root = *message.PartAt(0);
    // Replaces the payload's type by that of the whole. An application/edi-x12 payload stays
    // visible in the type parameter, and the start parameter carries the id of its part.
    type_ = "multipart/related;  boundary=" + QuotedParameter(message.boundary.View()) +
            ";  start=" + QuotedParameter(root.contentId.View()) +
            ";  type=" + QuotedParameter(root.contentType.View());
    isMultipart_ = true;
    stream_ = std::move(built);
    return 0;
}

int OutgoingContent::AddPayloadPart(MimeMessage& message) {
    RETURN_IF_ERROR(message.SetPartCount(1));
    // First, so that the content gives the part no type of its own.
    RETURN_IF_ERROR(
        message.SetPartContentType(0, type_.empty() ? "application/octet-stream" : type_));
    RETURN_IF_ERROR(
        message.SetPartContentDisposition(0, "attachment; " + TextParameter("name", fileName_) +
                                                 "; " + TextParameter("filename", fileName_)));
    const EdiDataRecord& edi = agent_.edi;
    return edi.inputFile.IsEmpty() ? message.SetPartData(0, edi.data.View())
                                   : message.SetPartFile(0, edi.inputFile.View());
}

std::string OutgoingContent::DispositionLine() const {
    return "Content-Disposition: Attachment; " + TextParameter("filename", fileName_) + "\r\n";
}

std::string OutgoingContent::PlainHeaders(bool base64) const {
    const std::string typeLine = "Content-Type: " + type_ + "\r\n";
    if (base64) {
        // This form carries no file name.
        return "MIME-Version: 1.0\r\n" + typeLine + "Content-Transfer-Encoding: base64\r\n";
    }
    return isExchange_ || fileName_.empty() ? typeLine : DispositionLine() + typeLine;
}

std::string OutgoingContent::InnerHeaders() const {
    const std::string typeLine = "Content-Type: " + type_ + "\r\n";
    // In a multipart each part states its own encoding and disposition, so the type is enough
    // here.
    if (isMultipart_) {
        return typeLine;
    }
    return typeLine +
           (options_.sendContentTransferEncoding ? "Content-Transfer-Encoding: binary\r\n" : "") +
           DispositionLine();
}
