#include "mime/MimeMessage.h"

#include <algorithm>

#include "mime/FileTypes.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr std::string_view kBinaryType = "application/octet-stream";

bool HasNoTypeYet(const MimePart& part) {
    return part.encoding == TransferEncoding::SevenBit && part.contentType.IsEmpty();
}

TransferEncoding ChooseEncoding(std::string_view bytes) {
    bool isAscii = true;
    for (const char c : bytes) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < ' ' && !IsFoldChar(c)) {
            return TransferEncoding::Base64;
        }
        isAscii = isAscii && byte < 0x7F;
    }
    return isAscii ? TransferEncoding::SevenBit : TransferEncoding::QuotedPrintable;
}

HeaderField FieldAt(std::string_view headers, int index) {
    for (HeaderField field; index >= 0 && NextHeaderField(headers, field); --index) {
        if (index == 0) {
            return field;
        }
    }
    return {};
}

}  // namespace

void MimeMessage::ResetState() {
    ObjectBase::ResetState();
    static_cast<MimeOptions&>(*this) = {};
    sourceKind_ = MimeMode::Parse;
    decodeError_ = 0;
    boundaryCounter_ = 0;
}

const SettingTable& MimeMessage::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&MimeMessage::tempFilePath>("TempFilePath", "",
                                                 "Folder of decoded parts; empty for the system's"),
        FieldSetting<&MimeMessage::includeHeaders>("IncludeHeaders", "False",
                                                   "A built message starts with its headers"),
        FieldSetting<&MimeMessage::spaceAroundBoundary>(
            "SpaceAroundBoundary", "False", "Accepts blanks at the \"=\" of the boundary"),
        FieldSetting<&MimeMessage::requireVersionHeader>(
            "RequireVersionHeader", "False", "Refuses a message without MIME-Version 1.0"),
        FieldSetting<&MimeMessage::ignoreInvalidQpEncoding>(
            "IgnoreInvalidQPEncoding", "False",
            "Passes malformed quoted-printable escapes through"),
        FieldSetting<&MimeMessage::sanitizeFilename>(
            "SanitizeFilename", "False", "Replaces what is unsafe in received file names"),
        FieldSetting<&MimeMessage::charset>("Charset", "",
                                            "Charset of the encoded words in the names of parts"),
        FieldSetting<&MimeMessage::decodeMessageHeaders>(
            "DecodeMessageHeaders", "False", "Decodes the encoded words of a message's headers"),
    };
    static const SettingTable kTable{"MIME messages", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

int MimeMessage::Encode(MimeMode mode) {
    ClearError();
    RETURN_IF_ERROR(CheckIdle());
    struct BusyScope {
        bool& busy;
        ~BusyScope() { busy = false; }
    } scope{busy_ = true};
    return Report(Run(mode));
}

int MimeMessage::Run(MimeMode mode) {
    switch (mode) {
        case MimeMode::Parse:
        case MimeMode::ParseFile:
        case MimeMode::ParseMemory:
        case MimeMode::ParseStream:
            return Parse(mode);
        case MimeMode::BuildFile:
        case MimeMode::BuildMemory:
        case MimeMode::BuildStream:
            return Build(mode);
        case MimeMode::Reset:
            for (ByteString* text :
                 {&boundary, &contentType, &contentTypeAttr, &message, &messageHeaders}) {
                text->Clear();
            }
            parts_.Clear();
            break;
    }
    return 0;
}

int MimeMessage::Report(int code) {
    if (code == 0) {
        ClearError();  // a handler may have left one
        return 0;
    }
    for (const Failure& failure : {kInvalidPartIndex, kUnknownMimeType, kNoFinalBoundary,
                                   kNoDecodingFile, kCannotReadMessage}) {
        if (failure.code == code) {
            return ReportFailure(failure);
        }
    }
    return ReportFailure(code, CodecErrorText(code, unopenedFile_));
}

int MimeMessage::OpenFile(std::string_view path, CodecAccess access,
                          std::unique_ptr<CodecStream>& stream, ProgressCallback progress,
                          int progressStep) {
    // Large enough to gather headers and small parts; the blocks of large ones pass it by.
    constexpr std::int64_t kWriteBufferSize = 16384;
    stream = std::make_unique<CodecFileStream>(
        CodecFileOptions{.overwrite = true, .codePage = GetCodePage()}, std::move(progress),
        progressStep);
    const int code = stream->Open(path, access, true, kWriteBufferSize);
    unopenedFile_ = code == 0 ? "" : path;
    return code;
}

void MimeMessage::FireHeader(std::string_view name, const ByteString& value) {
    if (Sink() != nullptr) {
        RaiseEvent(kMimeHeaderEvent, 0, ByteString(name), value);
    }
}

// --- Parts ---

int MimeMessage::SetPartCount(int count) {
    RETURN_IF_ERROR(CheckIdle());
    const int oldCount = PartCount();
    RETURN_IF_ERROR(parts_.SetCount(count));
    for (int index = oldCount; index < count; ++index) {
        if (parts_.GetOrCreate(index) == nullptr) {
            RETURN_IF_ERROR(parts_.SetCount(oldCount));
            return kOutOfMemory.code;
        }
    }
    return 0;
}

MimePart* MimeMessage::FindPart(int index) {
    MimePart* part = PartAt(index);
    Report(part == nullptr ? kInvalidPartIndex.code : 0);
    return part;
}

int MimeMessage::RebuildHeaders(MimePart& part) {
    return part.BuildHeaders(CharsetMode() == 1, charset.View());
}

int MimeMessage::SetPartText(int index, ByteString MimePart::*field, std::string_view text) {
    MimePart* part = FindPart(index);
    if (part == nullptr) {
        return kInvalidPartIndex.code;
    }
    RETURN_IF_ERROR((part->*field).Assign(text));
    return field == &MimePart::headers ? 0 : RebuildHeaders(*part);
}

const char* MimeMessage::GetPartText(int index, ByteString MimePart::*field) {
    const MimePart* part = FindPart(index);
    return part == nullptr ? nullptr : (part->*field).Data();
}

int MimeMessage::SetPartContentType(int index, std::string_view text) {
    return SetPartText(index, &MimePart::contentType, text);
}

int MimeMessage::SetPartContentTypeAttr(int index, std::string_view text) {
    return SetPartText(index, &MimePart::contentTypeAttr, text);
}

int MimeMessage::SetPartContentDisposition(int index, std::string_view text) {
    return SetPartText(index, &MimePart::contentDisposition, text);
}

int MimeMessage::SetPartContentId(int index, std::string_view text) {
    return SetPartText(index, &MimePart::contentId, text);
}

int MimeMessage::SetPartFilename(int index, std::string_view text) {
    return SetPartText(index, &MimePart::filename, text);
}

int MimeMessage::SetPartName(int index, std::string_view text) {
    return SetPartText(index, &MimePart::name, text);
}

int MimeMessage::SetPartHeaders(int index, std::string_view text) {
    return SetPartText(index, &MimePart::headers, text);
}

const char* MimeMessage::GetPartContentType(int index) {
    return GetPartText(index, &MimePart::contentType);
}

const char* MimeMessage::GetPartContentTypeParams(int index) {
    return GetPartText(index, &MimePart::contentTypeAttr);
}

const char* MimeMessage::GetPartContentId(int index) {
    return GetPartText(index, &MimePart::contentId);
}

const char* MimeMessage::GetPartFilename(int index) {
    return GetPartText(index, &MimePart::filename);
}

const char* MimeMessage::GetPartName(int index) {
    return GetPartText(index, &MimePart::name);
}

const char* MimeMessage::GetPartHeaders(int index) {
    return GetPartText(index, &MimePart::headers);
}

TransferEncoding MimeMessage::GetPartEncoding(int index) {
    const MimePart* part = FindPart(index);
    return part == nullptr ? TransferEncoding::SevenBit : part->encoding;
}

int MimeMessage::SetPartEncoding(int index, int code) {
    MimePart* part = FindPart(index);
    if (part == nullptr) {
        return kInvalidPartIndex.code;
    }
    if (code < 0 || code > static_cast<int>(TransferEncoding::Unknown)) {
        return Report(kBadArgument);
    }
    part->encoding = static_cast<TransferEncoding>(code);
    return RebuildHeaders(*part);
}

int MimeMessage::AttachFile(int index, std::string_view fileName) {
    MimePart* part = FindPart(index);
    if (part == nullptr) {
        return kInvalidPartIndex.code;
    }
    RETURN_IF_ERROR(part->name.Assign(fileName));
    RETURN_IF_ERROR(part->filename.AssignString(part->name));
    const FileType* type = FindFileType(part->name.View());
    part->encoding = type == nullptr ? TransferEncoding::Base64 : type->encoding;
    RETURN_IF_ERROR(part->contentType.Assign(type == nullptr ? kBinaryType : type->contentType));
    return SetPartContentDisposition(index, "attachment");
}

// What a file gave the part goes with the file.
int MimeMessage::ForgetContent(MimePart& part) {
    part.stream = nullptr;
    if (part.decodingFile.IsEmpty()) {
        return 0;
    }
    part.encoding = TransferEncoding::SevenBit;
    for (ByteString* text : {&part.contentType, &part.name, &part.contentDisposition,
                             &part.filename, &part.decodingFile}) {
        text->Clear();
    }
    return RebuildHeaders(part);
}

int MimeMessage::SetPartData(int index, std::string_view bytes) {
    RETURN_IF_ERROR(CheckIdle());
    MimePart* part = FindPart(index);
    if (part == nullptr) {
        return kInvalidPartIndex.code;
    }
    RETURN_IF_ERROR(part->data.Assign(bytes));
    part->size = part->data.Length();
    RETURN_IF_ERROR(ForgetContent(*part));
    if (!HasNoTypeYet(*part)) {
        return 0;
    }
    part->encoding = ChooseEncoding(part->data.View());
    return SetPartContentType(
        index, part->encoding == TransferEncoding::Base64 ? kBinaryType : "text/plain");
}

int MimeMessage::SetPartStream(int index, HostStream* stream) {
    MimePart* part = FindPart(index);
    if (part == nullptr) {
        return kInvalidPartIndex.code;
    }
    RETURN_IF_ERROR(ForgetContent(*part));
    part->stream = stream;
    part->size = stream == nullptr ? 0 : std::max<std::int64_t>(stream->GetLength(), 0);
    return 0;
}

int MimeMessage::SetPartFile(int index, std::string_view path) {
    MimePart* part = FindPart(index);
    if (part == nullptr) {
        return kInvalidPartIndex.code;
    }
    std::int64_t size = 0;
    if (!path.empty() && GetFileSizeByName(path, size, GetCodePage()) != 0) {
        return ReportFailure(kPartFileNotFound.code, {kPartFileNotFound.text, path});
    }
    part->size = size;
    RETURN_IF_ERROR(part->decodingFile.Assign(path));
    path = part->decodingFile.View();
    if (path.empty() || !HasNoTypeYet(*part)) {
        return 0;
    }
    return AttachFile(index, CharsetMode() == 1 ? PathFileNameDbcs(path) : FileNameOf(path));
}

// --- Message headers ---

int MimeMessage::CountMessageHeaders() const {
    int count = 0;
    std::string_view headers = messageHeaders.View();
    for (HeaderField field; NextHeaderField(headers, field);) {
        ++count;
    }
    return count;
}

const char* MimeMessage::GetMessageHeaderName(int index) {
    headerNameScratch_ = ByteString(FieldAt(messageHeaders.View(), index).name);
    return headerNameScratch_.Data();
}

const char* MimeMessage::GetMessageHeaderValue(int index) {
    headerValueScratch_.Recycle();
    if (FieldAt(messageHeaders.View(), index).AppendFullValue(headerValueScratch_) != 0) {
        throw std::bad_alloc();  // half a value would pass for the whole
    }
    return headerValueScratch_.Data();
}
