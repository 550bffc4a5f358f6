#include "mail/html/MultipartMailer.h"

#include <algorithm>
#include <new>
#include <utility>

#include "mime/headers/HeaderFolding.h"
#include "platform/files/file.h"
#include "runtime/SettingTable.h"
#include "runtime/codec/Escapes.h"
#include "runtime/codec/Iso2022Jp.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/HostStream.h"
#include "runtime/io/PendingFile.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoTempFile{170, "Can't create temp file."};
constexpr Failure kLoneLineEnd{
    161, "The attachment has a lone CR or LF, which its transfer encoding does not carry."};
constexpr std::size_t kReadSize = 65536;
constexpr std::string_view kPreamble = "\r\nThis is a message encoded in MIME format.\r\n\r\n";

// Finds a CR or LF alone, in any cutting. Servers make a blank or a CR LF of it.
class LineEndCheck {
public:
    // False once there was one.
    bool Pass(std::string_view bytes) {
        return std::ranges::all_of(
            bytes, [this](char c) { return std::exchange(followsCr_, c == '\r') == (c == '\n'); });
    }
    // The same at the end of the text.
    bool PassEnd() const { return !followsCr_; }

private:
    bool followsCr_ = false;
};

// Takes a message that is built into a file without a name, so that no killed process leaves it.
class SpoolStream final : public HostStream {
public:
    explicit SpoolStream(PendingFile& file) : file_(file) {}

    std::int64_t Read(void*, std::int64_t) override { return -1; }
    std::int64_t Write(const void* bytes, std::int64_t count) override {
        waiting_.append(static_cast<const char*>(bytes), static_cast<std::size_t>(count));
        return waiting_.size() < kBlock || Flush() == 0 ? count : -1;
    }
    void Close() override {}
    std::int64_t GetLength() override { return 0; }
    std::int64_t Seek(std::int64_t, int) override { return -1; }

    [[nodiscard]] int Flush() { return file_.Write(std::exchange(waiting_, {})); }

private:
    static constexpr std::size_t kBlock = 256 * 1024;

    PendingFile& file_;
    std::string waiting_;
};

}  // namespace

void MultipartMailer::Reset() {
    SMTP::Reset();
    overrideFilename_ = false;
    messageTextEncoding_ = static_cast<int>(TransferEncoding::QuotedPrintable);
    choosesTextEncoding_ = false;
}

void MultipartMailer::ResetHeaders() {
    userHeaders_.Clear();
    attachments_.clear();
    SMTP::ResetHeaders();
}

int MultipartMailer::SetAttachmentCount(int count) {
    if (built_) {
        return ReportBusy();
    }
    if (count < 0) {
        return ReportFailure(kNoSuchMailAttachment);
    }
    attachments_.resize(count);
    return 0;
}

int MultipartMailer::AddAttachment(const char* file) {
    ByteString path(file);
    RETURN_IF_ERROR(SetAttachmentCount(GetAttachmentCount() + 1));
    attachments_.back().file = std::move(path);
    return 0;
}

int MultipartMailer::SetOtherHeaders(const char* text) {
    ByteString lines;
    RETURN_IF_ERROR(AppendWithCrLf(lines, text));
    RETURN_IF_ERROR(lines.Append(lines.IsEmpty() || lines.EndsWith("\r\n") ? "" : "\r\n"));
    userHeaders_ = std::move(lines);
    return built_ ? 0 : message_.extraHeaders.AssignString(userHeaders_);
}

// --- Sending ---

int MultipartMailer::SendMail() {
    return RunWithBody(false, [this] { return SendOnSession(); });
}

int MultipartMailer::Queue(const char* folder, const char*& path) {
    return RunWithBody(true, [&] { return WriteQueueFile(folder, path); });
}

int MultipartMailer::RunWithBody(bool queues, const Work& send) {
    return RunAction(send, [&] {
        built_ = true;
        RETURN_IF_ERROR(BuildBody(queues));
        return ComposeMessage();
    });
}

void MultipartMailer::OnOperationEnding(int code) {
    SMTP::OnOperationEnding(code);
    if (built_) {
        CleanUp();
    }
}

void MultipartMailer::CleanUp() {
    attachedFile_.reset();
    preamble_.Clear();
    message_.body.Clear();
    message_.textEncoding.reset();
    built_ = false;
    if (message_.extraHeaders.AssignString(userHeaders_) != 0) {
        throw std::bad_alloc();  // those of this body would describe the next
    }
}

// --- Building ---

int MultipartMailer::UsePlainText(std::string_view text) {
    if (messageTextEncoding_ < 0 ||
        messageTextEncoding_ > static_cast<int>(TransferEncoding::Binary)) {
        return ReportFailure(kBadArgument, "Unknown MessageTextEncoding.");
    }
    RETURN_IF_ERROR(message_.extraHeaders.AssignString(userHeaders_));
    RETURN_IF_ERROR(StoreText(text));
    // Programs that read it raw rely on a text that needs no encoding.
    const std::string_view body = message_.body.View();
    if (choosesTextEncoding_ || HasHighBitBytes(body) || HasLongLine(body)) {
        message_.textEncoding = static_cast<TransferEncoding>(messageTextEncoding_);
    }
    return 0;
}

int MultipartMailer::TakeResult(const MimeMessage& mime, int code) {
    return code == 0 ? 0 : ReportFailure(code, mime.LastErrorText());
}

int MultipartMailer::Prepare(MimeMessage& mime, std::string_view contentType, int partCount) {
    mime.SetCodePage(GetCodePage());
    const char* reply = nullptr;
    RETURN_IF_ERROR(message_.IsJapanese() ? mime.ConfigText("CharsetMode=1", reply) : 0);
    RETURN_IF_ERROR(mime.charset.AssignString(message_.charset));
    RETURN_IF_ERROR(mime.contentType.Assign(contentType));
    return mime.SetPartCount(partCount);
}

int MultipartMailer::SetTextPart(MimeMessage& mime, int index, std::string_view type,
                                 std::string_view text) {
    const std::string_view charset =
        message_.IsJapanese() ? "iso-2022-jp" : message_.charset.View();
    ByteString fullType(type);
    if (!charset.empty()) {
        RETURN_IF_ERROR(fullType.Append("; charset="));
        RETURN_IF_ERROR(AppendQuotedString(fullType, charset));
    }
    ByteString converted;
    RETURN_IF_ERROR(message_.IsJapanese() ? ShiftJisToIso2022Jp(converted, text) : 0);
    ByteString lines;
    RETURN_IF_ERROR(AppendWithCrLf(lines, message_.IsJapanese() ? converted.View() : text));
    RETURN_IF_ERROR(mime.SetPartContentType(index, fullType.View()));
    RETURN_IF_ERROR(mime.SetPartEncoding(index, messageTextEncoding_));
    if (!CarriesAnyLine(mime.GetPartEncoding(index)) && HasLongLine(lines.View())) {
        return mime.ReportFailure(kLongMailLine);
    }
    return mime.SetPartData(index, lines.View());
}

int MultipartMailer::SetEntityPart(MimeMessage& mime, std::string_view headers,
                                   std::string_view body) {
    RETURN_IF_ERROR(mime.SetPartEncoding(0, TransferEncoding::Binary));
    RETURN_IF_ERROR(mime.SetPartData(0, body));
    return mime.SetPartHeaders(0, std::string(Trimmed(headers)) + "\r\n");
}

int MultipartMailer::BuildMessage(const MimeMessage& entity) {
    RETURN_IF_ERROR(preamble_.Assign(kPreamble));
    if (attachments_.empty()) {
        message_.body.Clear();
        RETURN_IF_ERROR(message_.body.AppendDotStuffed(entity.GetMessage()));
        return UseHeadersOf(entity);
    }
    MimeMessage mixed;
    RETURN_IF_ERROR(TakeResult(mixed, BuildMixed(mixed, entity)));
    ByteString folder;
    const auto file = std::make_shared<PendingFile>();
    if (PathToUtf8(tempFilePath_.View(), GetCodePage(), folder) != 0 ||
        file->CreatePrivate(folder.View()) != 0) {
        std::string path(folder.View());
        if (path.empty()) {
            (void)platform::TempFolder(&path);
        }
        return ReportFailure(kNoTempFile.code, DescribeFileFailure(kNoTempFile.text, path));
    }
    SpoolStream spool(*file);
    mixed.targetStream = &spool;
    RETURN_IF_ERROR(TakeResult(mixed, mixed.Encode(MimeMode::BuildStream)));
    if (const int code = spool.Flush(); code != 0) {
        return ReportFailure(code, {"Can't write temp file.", FileCauseInBrackets()});
    }
    attachedFile_ = file;
    return UseHeadersOf(mixed);
}

int MultipartMailer::UseHeadersOf(const MimeMessage& mime) {
    message_.extraHeaders.Clear();
    // An empty line at the end of the host's would cut ours off from the header block.
    const std::string_view own = userHeaders_.View();
    const std::string_view lines = own.substr(0, own.find_last_not_of("\r\n") + 1);
    return message_.extraHeaders.AppendAll(
        {lines, own.empty() ? "" : "\r\n", mime.messageHeaders.View()});
}

int MultipartMailer::BuildMixed(MimeMessage& mixed, const MimeMessage& entity) {
    RETURN_IF_ERROR(Prepare(mixed, "multipart/mixed", 1 + GetAttachmentCount()));
    RETURN_IF_ERROR(SetEntityPart(mixed, entity.messageHeaders.View(), entity.GetMessage()));
    int index = 0;
    for (const MailAttachment& attachment : attachments_) {
        RETURN_IF_ERROR(SetAttachmentPart(mixed, ++index, attachment));
    }
    return 0;
}

int MultipartMailer::SetAttachmentPart(MimeMessage& mixed, int index,
                                       const MailAttachment& attachment) const {
    const std::string_view name = attachment.name.View();
    if (attachment.file.IsEmpty() && attachment.data.IsEmpty() && name.empty()) {
        return mixed.ReportFailure(kPartFileNotFound);  // nobody has filled it
    }
    if (attachment.data.IsEmpty()) {
        RETURN_IF_ERROR(mixed.SetPartFile(index, attachment.file.View()));
    } else {
        RETURN_IF_ERROR(mixed.AttachFile(index, name));
        RETURN_IF_ERROR(mixed.SetPartData(index, attachment.data.View()));
    }
    RETURN_IF_ERROR(mixed.SetPartName(index, name));
    RETURN_IF_ERROR(overrideFilename_ && !name.empty() ? mixed.SetPartFilename(index, name) : 0);
    if (!attachment.contentType.IsEmpty()) {
        RETURN_IF_ERROR(mixed.SetPartContentType(index, attachment.contentType.View()));
    }
    if (attachment.encoding.IsEmpty()) {
        // Mail inside mail may not be encoded (RFC 2046, 5.2.1): many readers would find it empty.
        MimeMessage trial;
        return attachment.contentType.EqualsNoCase("message/rfc822") &&
                       CheckUnencoded(trial, attachment) == 0
                   ? mixed.SetPartEncoding(index, TransferEncoding::EightBit)
                   : 0;
    }
    RETURN_IF_ERROR(mixed.SetPartEncoding(index, StrToInt(attachment.encoding.Data())));
    return CarriesAnyLine(mixed.GetPartEncoding(index)) ? 0 : CheckUnencoded(mixed, attachment);
}

// A file that cannot be read fails when the message is built.
int MultipartMailer::CheckUnencoded(MimeMessage& mixed, const MailAttachment& attachment) const {
    LineLengthCheck lengths;
    LineEndCheck lineEnds;
    const auto check = [&](std::string_view bytes) {
        RETURN_IF_ERROR(lengths.Pass(bytes) ? 0 : mixed.ReportFailure(kLongMailLine));
        return lineEnds.Pass(bytes) ? 0 : mixed.ReportFailure(kLoneLineEnd);
    };
    ByteString path;
    File file;
    if (!attachment.data.IsEmpty()) {
        RETURN_IF_ERROR(check(attachment.data.View()));
    } else if (PathToUtf8(attachment.file.View(), GetCodePage(), path) == 0 &&
               file.OpenRead(path.View()) == 0) {
        std::string block(kReadSize, '\0');
        for (std::int64_t count = 0;
             file.Read(block.data(), std::ssize(block), count) == 0 && count > 0;) {
            RETURN_IF_ERROR(check({block.data(), static_cast<std::size_t>(count)}));
        }
    }
    RETURN_IF_ERROR(lengths.PassEnd() ? 0 : mixed.ReportFailure(kLongMailLine));
    return lineEnds.PassEnd() ? 0 : mixed.ReportFailure(kLoneLineEnd);
}

// --- Settings ---

int MultipartMailer::CheckAttachmentSetting(const ConfigSetting& request) {
    if (request.index < 0 || request.index >= GetAttachmentCount()) {
        return ReportFailure(kNoSuchMailAttachment);
    }
    return built_ && !request.isQuery ? ReportBusy() : 0;
}

template <auto kField>
int MultipartMailer::ConfigAttachmentField(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(CheckAttachmentSetting(request));
    return ConfigValue(attachments_[request.index].*kField, request, reply);
}

int MultipartMailer::ConfigAttachmentText(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery && !IsHexText(request.value.View())) {
        return ReportFailure(kBadArgument, "The attachment's text is not hexadecimal.");
    }
    if (!request.isQuery && request.index == GetAttachmentCount()) {
        RETURN_IF_ERROR(SetAttachmentCount(request.index + 1));
    }
    RETURN_IF_ERROR(CheckAttachmentSetting(request));
    ByteString& data = attachments_[request.index].data;
    if (request.isQuery) {
        return reply.AssignString(data);
    }
    data.Clear();
    return data.AppendHexDecoded(request.value.Data());
}

int MultipartMailer::ConfigOverrideFilename(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign(overrideFilename_ ? "TRUE" : "FALSE")
                           : ConfigValue(overrideFilename_, request, reply);
}

int MultipartMailer::ConfigTextEncoding(const ConfigSetting& request, ByteString& reply) {
    choosesTextEncoding_ |= !request.isQuery;
    return ConfigValue(messageTextEncoding_, request, reply);
}

const SettingTable& MultipartMailer::GetSettingTable() const {
    using Self = MultipartMailer;
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&Self::ConfigAttachmentField<&MailAttachment::encoding>>(
            "AttachmentEncoding[i]", Varies("by the extension"),
            "Transfer encoding of an attachment, as in MessageTextEncoding"),
        FunctionSetting<&Self::ConfigAttachmentText>(
            "AttachmentText[i]", Varies("empty"),
            "Bytes of an attachment, written in hexadecimal; the index AttachmentCount adds one"),
        FunctionSetting<&Self::ConfigAttachmentField<&MailAttachment::contentType>>(
            "AttachmentType[i]", Varies("by the extension"), "Content type of an attachment"),
        FunctionSetting<&Self::ConfigTextEncoding>(
            "MessageTextEncoding", "1",
            "Of the text and the HTML: 0 7bit, 1 quoted-printable, 2 base64, 3 8bit, 4 binary. "
            "Until it is written, a plain text that needs no encoding goes as it is"),
        FunctionSetting<&Self::ConfigOverrideFilename>(
            "OverrideFilename", "FALSE", "AttachmentName is also the file name of its part"),
        FieldSetting<&Self::tempFilePath_>(
            "TempFilePath", "",
            "Folder in which a message with attachments is built; empty: the one that the variable "
            "TMPDIR names, or /tmp"),
    };
    static const SettingTable kTable{"Multipart mail", kRows, &SMTP::GetSettingTable()};
    return kTable;
}
