// Builds a MIME message from its parts, and takes one apart, in memory, a file or a host stream.
//
// To build, set the part count, fill the parts through the setters and call Encode. A parse only
// notes where each part lies, and the parts are decoded when asked for: the source must stay as it
// is until then. It goes one level deep; a nested multipart is a part for another MimeMessage.
// Content of any size passes in blocks.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "mime/MimePart.h"
#include "runtime/ObjectBase.h"
#include "runtime/encoder/CodecStream.h"
#include "runtime/lists/PtrArray.h"

inline constexpr Failure kInvalidPartIndex{280, "Invalid PartIdx"};
inline constexpr Failure kUnknownMimeType{281, "Unknown MIME type."};
inline constexpr Failure kNoFinalBoundary{282, "Could not find final boundary."};
inline constexpr Failure kPartFileNotFound{283, "File not found: "};
inline constexpr Failure kMimeBusy{284, "Busy performing current action."};
inline constexpr Failure kNoDecodingFile{285,
                                         "Could not create a temporary file to decode the data"};
inline constexpr Failure kCannotReadMessage{286, "Can't read from Message file"};

// For every header of a parsed message and of its parts.
inline constexpr EventType kMimeHeaderEvent{"Header",
                                            {{"Reserved", EventParameterKind::Integer},
                                             {"Field", EventParameterKind::Text},
                                             {"Value", EventParameterKind::Bytes}}};
inline constexpr EventType kMimeProgressEvent{"Progress",
                                              {{"PercentDone", EventParameterKind::Integer}}};

enum class MimeMode {
    Parse,        // as ParseMemory
    ParseFile,    // whose path is `message`
    ParseMemory,  // `message`
    BuildFile,    // whose path is `message`; it is created or replaced
    BuildMemory,  // into `message`
    Reset,        // drops the parts, the boundary, the content type, `message` and its headers
    ParseStream,  // `sourceStream`, from where it stands; decoding needs its Seek
    BuildStream,  // into `targetStream`
};

// What ResetState sets back.
struct MimeOptions {
    bool multipart = true;  // also a single part is built as a multipart body
    bool includeHeaders = false;
    bool spaceAroundBoundary = false;
    bool requireVersionHeader = false;
    bool ignoreInvalidQpEncoding = false;
    bool sanitizeFilename = false;
    bool decodeMessageHeaders = false;
    HostStream* sourceStream = nullptr;  // both are borrowed
    HostStream* targetStream = nullptr;
};

class MimeMessage : public ObjectBase, public MimeOptions {
public:
    // A parse answers 200 beyond these.
    static constexpr int kMostParts = 100'000;
    static constexpr int kMostHeaderBytes = 16 << 20;

    // Texts and parts stay.
    void ResetState();
    void SetMultipart(bool on) { multipart = on; }
    const SettingTable& GetSettingTable() const override;

    // 284 while a call is under way, as from SetPartCount and SetPartData, which would free what it
    // reads. A build that fails still ends with the closing delimiter, so only the result tells
    // whether its output is whole.
    [[nodiscard]] int Encode(MimeMode mode);
    std::string_view GetMessage() const { return message.View(); }

    // --- Parts. With a bad index: 280, and null or 0 from the getters. ---
    int PartCount() const { return parts_.Count(); }
    [[nodiscard]] int SetPartCount(int count);
    // Null outside the list, which is no error here.
    MimePart* PartAt(int index) const { return parts_.At(index); }

    // These rebuild the part's headers.
    [[nodiscard]] int SetPartContentType(int index, std::string_view text);
    [[nodiscard]] int SetPartContentTypeAttr(int index, std::string_view text);
    [[nodiscard]] int SetPartContentDisposition(int index, std::string_view text);
    [[nodiscard]] int SetPartContentId(int index, std::string_view text);
    [[nodiscard]] int SetPartFilename(int index, std::string_view text);
    [[nodiscard]] int SetPartName(int index, std::string_view text);
    // 432 outside 0 to 6. Parts with 5 or 6 cannot be built: 432 then.
    [[nodiscard]] int SetPartEncoding(int index, int code);
    [[nodiscard]] int SetPartEncoding(int index, TransferEncoding encoding) {
        return SetPartEncoding(index, static_cast<int>(encoding));
    }
    // The names and the disposition of an attachment; type and encoding go by the extension.
    [[nodiscard]] int AttachFile(int index, std::string_view fileName);
    // Lines that are written unchecked; the last one may lack its end.
    [[nodiscard]] int SetPartHeaders(int index, std::string_view text);

    // A part without type and encoding gets them from these bytes, or as an attachment of this
    // file.
    [[nodiscard]] int SetPartData(int index, std::string_view bytes);
    [[nodiscard]] int SetPartFile(int index, std::string_view path);
    [[nodiscard]] int SetPartStream(int index, HostStream* stream);

    const char* GetPartContentType(int index);
    const char* GetPartContentTypeParams(int index);
    const char* GetPartContentId(int index);
    const char* GetPartFilename(int index);
    const char* GetPartName(int index);
    const char* GetPartHeaders(int index);
    TransferEncoding GetPartEncoding(int index);

    // --- The content of parsed parts. A failure leaves nothing behind. ---
    // The bytes stay in the part.
    [[nodiscard]] int DecodePart(int index, std::string_view& content);
    // The path of a new temporary file, which is then the caller's to delete. It is empty after a
    // failure, whose code is DecodeError.
    const char* DecodePartToFile(int index);
    // Into any stream, which is not flushed; the part keeps nothing but the size.
    [[nodiscard]] int DecodePartTo(int index, CodecStream& output);
    [[nodiscard]] int GetPartRawData(int index, ByteString& bytes);
    int DecodeError() const { return decodeError_; }

    // --- The fields of `messageHeaders`. A text is valid until the same function is called again,
    // and empty past the end. ---
    int CountMessageHeaders() const;
    const char* GetMessageHeaderName(int index);
    const char* GetMessageHeaderValue(int index);

    void FireProgress(int percentage) { RaiseEvent(kMimeProgressEvent, percentage); }
    void FireHeader(std::string_view name, const ByteString& value);
    void FireError(int code, const char* text) { RaiseEvent(kErrorEvent, code, text); }

    ByteString message;  // the bytes, or the path of their file
    // A build replaces them. When they are not empty at a parse, its source is the body alone.
    ByteString messageHeaders;
    ByteString boundary;  // a build makes one when it is empty
    ByteString contentType;
    ByteString contentTypeAttr;
    ByteString charset;
    ByteString tempFilePath;

private:
    void ClearError() { ReportFailure(0, ""); }
    int CheckIdle() { return busy_ ? ReportFailure(kMimeBusy) : 0; }
    // Gives a failure of a codec or a stream its text.
    int Report(int code);
    MimePart* FindPart(int index);
    const char* GetPartText(int index, ByteString MimePart::*field);
    int SetPartText(int index, ByteString MimePart::*field, std::string_view text);
    int RebuildHeaders(MimePart& part);
    int ForgetContent(MimePart& part);
    int Run(MimeMode mode);
    int OpenFile(std::string_view path, CodecAccess access, std::unique_ptr<CodecStream>& stream,
                 ProgressCallback progress = {}, int progressStep = 0);

    // MimeMessageBuilding.cpp
    int Build(MimeMode mode);
    bool IsSinglePart() const { return PartCount() == 1 && !multipart; }
    int GenerateBoundary();
    int BuildMessageHeaders();
    int OpenOutput(MimeMode mode, std::unique_ptr<CodecStream>& output);
    int WriteMessage(CodecStream& output, MimeMode mode);
    int WritePart(int index, CodecStream& output, MimeMode mode);
    int OpenContent(int index, MimeMode mode, std::unique_ptr<CodecStream>& content);

    // MimeMessageDecoding.cpp
    int Parse(MimeMode mode);
    int OpenPartSource(const MimePart& part, std::unique_ptr<CodecStream>& source);
    int ReadPart(int index, bool decodes, CodecStream& output, std::int64_t& size);
    int DecodeIntoNewFile(int index);

    friend class MimeParser;

    PtrArray<MimePart> parts_;
    MimeMode sourceKind_ = MimeMode::Parse;
    bool busy_ = false;
    int decodeError_ = 0;
    std::string unopenedFile_;  // for the text of the failure
    int boundaryCounter_ = 0;
    ByteString headerNameScratch_;
    ByteString headerValueScratch_;
};
