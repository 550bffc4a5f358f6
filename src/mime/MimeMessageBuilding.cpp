#include <initializer_list>

#include "mime/MimeMessage.h"
#include "mime/MimePartStream.h"
#include "mime/headers/HeaderFolding.h"
#include "platform/system.h"
#include "runtime/codec/Codecs.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/HeaderEnd.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr int kBase64LineLength = 72;

int WriteAll(CodecStream& output, std::initializer_list<std::string_view> pieces) {
    ByteString joined;
    RETURN_IF_ERROR(joined.AppendAll(pieces));
    return output.WriteString(joined.View());
}

int WriteEncoded(TransferEncoding encoding, CodecStream& content, CodecStream& output) {
    switch (encoding) {
        case TransferEncoding::QuotedPrintable:
            return ConvertStream(*MakeQuotedPrintableEncoder(), content, output);
        case TransferEncoding::Base64:
            return ConvertStream(*MakeBase64Encoder(false, kBase64LineLength), content, output);
        default:
            return CopyStream(content, output);
    }
}

}  // namespace

int MimeMessage::Build(MimeMode mode) {
    if (PartCount() == 0) {
        return 0;
    }
    if (boundary.IsEmpty()) {
        RETURN_IF_ERROR(GenerateBoundary());
    }
    BlankLineEnds(boundary);
    RETURN_IF_ERROR(BuildMessageHeaders());
    std::unique_ptr<CodecStream> output;
    RETURN_IF_ERROR(OpenOutput(mode, output));
    const int written = WriteMessage(*output, mode);
    const int closed = output->CloseSource();
    return written != 0 ? written : closed;
}

int MimeMessage::GenerateBoundary() {
    DateTimeParts now;
    GetUtcTimeParts(now);
    std::uint32_t random = 0;
    platform::FillRandom(&random, sizeof random);
    return boundary.Format("%s.qrv.%04d%02d%d%d%d%d%d.%u.%d", "--boundary", now.year, now.month,
                           now.dayOfWeek, now.day, now.hour, now.minute, now.second, random,
                           boundaryCounter_++);
}

int MimeMessage::BuildMessageHeaders() {
    RETURN_IF_ERROR(messageHeaders.Assign("MIME-Version: 1.0\r\n"));
    if (IsSinglePart()) {
        const MimePart& part = *PartAt(0);
        RETURN_IF_ERROR(contentType.AssignString(part.contentType));
        RETURN_IF_ERROR(contentTypeAttr.AssignString(part.contentTypeAttr));
        return messageHeaders.AppendString(part.headers);
    }
    if (contentType.IsEmpty()) {
        RETURN_IF_ERROR(contentType.Assign("multipart/mixed"));
    }
    RETURN_IF_ERROR(contentTypeAttr.Assign("boundary="));
    RETURN_IF_ERROR(AppendQuotedString(contentTypeAttr, boundary.View()));
    RETURN_IF_ERROR(messageHeaders.Append("Content-Type: "));
    RETURN_IF_ERROR(AppendHeaderText(messageHeaders, contentType.View()));
    return messageHeaders.AppendAll({"; ", contentTypeAttr.View()});
}

int MimeMessage::OpenOutput(MimeMode mode, std::unique_ptr<CodecStream>& output) {
    if (mode == MimeMode::BuildStream) {
        output = std::make_unique<MimePartStream>(targetStream, false);
        return 0;
    }
    if (mode == MimeMode::BuildMemory) {
        message.Recycle();
        output = std::make_unique<StringStream>(message);
        return 0;
    }
    for (const auto& part : parts_) {
        // The file would be emptied before it is read.
        if (!part->decodingFile.IsEmpty() &&
            MayBeSameFile(part->decodingFile.View(), message.View(), GetCodePage())) {
            return kCodecCannotCreate;
        }
    }
    return OpenFile(message.View(), CodecAccess::Write, output);
}

int MimeMessage::WriteMessage(CodecStream& output, MimeMode mode) {
    if (includeHeaders) {
        RETURN_IF_ERROR(
            WriteAll(output, {messageHeaders.View(), MissingHeaderEnd(messageHeaders.View())}));
    }
    int result = 0;
    for (int index = 0; index < PartCount() && result == 0; ++index) {
        result = WritePart(index, output, mode);
    }
    const int closed = IsSinglePart() ? 0 : WriteAll(output, {"\r\n--", boundary.View(), "--\r\n"});
    return result != 0 ? result : closed;
}

int MimeMessage::WritePart(int index, CodecStream& output, MimeMode mode) {
    const MimePart& part = *PartAt(index);
    if (part.encoding == TransferEncoding::UuEncode || part.encoding == TransferEncoding::Unknown) {
        return kBadArgument;
    }
    std::unique_ptr<CodecStream> content;
    RETURN_IF_ERROR(OpenContent(index, mode, content));
    if (!IsSinglePart()) {
        // Behind a last header line without its end, the content would be read as headers.
        const bool isEnded = part.headers.IsEmpty() || part.headers.EndsWith("\n");
        RETURN_IF_ERROR(WriteAll(output, {index > 0 ? "\r\n--" : "--", boundary.View(), "\r\n",
                                          part.headers.View(), isEnded ? "\r\n" : "\r\n\r\n"}));
    }
    RETURN_IF_ERROR(WriteEncoded(part.encoding, *content, output));
    // A file that has become shorter meanwhile, or a host stream that an earlier build has used up.
    const bool isCut =
        !part.decodingFile.IsEmpty()
            ? content->BytesDone() < content->GetTotalSize64()
            : part.stream != nullptr && content->BytesDone() == 0 && content->GetTotalSize64() > 0;
    return isCut ? kCodecReadFailed : 0;
}

int MimeMessage::OpenContent(int index, MimeMode mode, std::unique_ptr<CodecStream>& content) {
    const int count = PartCount();
    const int step = 100 / count;
    const auto progress = [=, this](int ofPart) {
        FireProgress(mode == MimeMode::BuildStream ? ofPart : index * 100 / count + ofPart / count);
    };
    const MimePart& part = *PartAt(index);
    if (!part.decodingFile.IsEmpty()) {
        return OpenFile(part.decodingFile.View(), CodecAccess::Read, content, progress, step);
    }
    if (part.stream != nullptr) {
        content = std::make_unique<MimePartStream>(part.stream, false, progress, step);
    } else {
        content = std::make_unique<CodecMemoryStream>(part.data.View(), progress, step);
    }
    return 0;
}
