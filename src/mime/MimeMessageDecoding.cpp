#include <algorithm>

#include "mime/MimeMessage.h"
#include "mime/MimeParser.h"
#include "mime/MimePartStream.h"
#include "runtime/codec/Codecs.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/StreamAdapter.h"

namespace {

// A range of a file or a host stream. Less than all of it is a failure.
class RangeStream : public CodecStream {
public:
    explicit RangeStream(std::int64_t length) : left_(length) {}

    bool StartInFile(std::string_view path, std::int64_t offset) {
        source_.file = &file_;
        return file_.OpenRead(path, offset) == 0;
    }
    bool StartInStream(HostStream* stream, std::int64_t offset) {
        source_.hostStream = stream;
        return stream != nullptr && stream->Seek(offset, 0) >= 0;
    }
    int WriteString(std::string_view) override { return SetError(kCodecWriteFailed); }

protected:
    void Refill() override {
        constexpr std::int64_t kBlockSize = 65536;
        if (buffer_.SetLength(std::min(left_, kBlockSize)) != 0) {
            SetError(kOutOfMemory.code);
        } else if (left_ > 0 && source_.ReadFully(buffer_.Data(), buffer_.Length()) != 0) {
            SetError(kCannotReadMessage.code);
        } else {
            left_ -= buffer_.Length();
            ready_ = buffer_.View();
        }
    }

private:
    File file_;
    StreamAdapter source_;
    ByteString buffer_;
    std::int64_t left_;
};

// Counts what passes to another stream.
class CountingStream : public CodecStream {
public:
    explicit CountingStream(CodecStream& target) : target_(target) {}

    int WriteString(std::string_view bytes) override {
        bytesDone_ += bytes.size();
        return target_.WriteString(bytes);
    }

private:
    CodecStream& target_;
};

// Null where the bytes are the content.
std::unique_ptr<Codec> MakeDecoder(TransferEncoding encoding, bool lenientEscapes) {
    switch (encoding) {
        case TransferEncoding::QuotedPrintable:
            return MakeQuotedPrintableDecoder(lenientEscapes);
        case TransferEncoding::Base64:
            return MakeBase64Decoder(false, true);
        case TransferEncoding::UuEncode:
            return MakeUuDecoder(true, nullptr, nullptr);
        default:
            return nullptr;
    }
}

}  // namespace

int MimeMessage::Parse(MimeMode mode) {
    sourceKind_ = mode;
    parts_.Clear();
    const auto progress = [this](int percentage) { FireProgress(percentage); };
    std::unique_ptr<CodecStream> source;
    std::int64_t start = 0;
    if (mode == MimeMode::ParseFile) {
        RETURN_IF_ERROR(OpenFile(message.View(), CodecAccess::Read, source, progress, 1));
    } else if (mode == MimeMode::ParseStream) {
        start = sourceStream == nullptr ? 0 : std::max<std::int64_t>(sourceStream->Seek(0, 1), 0);
        source = std::make_unique<MimePartStream>(sourceStream, false);
    } else {
        source = std::make_unique<CodecMemoryStream>(message.View(), progress, 1);
    }
    return MimeParser(*this, *source, start).Run();
}

int MimeMessage::OpenPartSource(const MimePart& part, std::unique_ptr<CodecStream>& source) {
    if (sourceKind_ != MimeMode::ParseFile && sourceKind_ != MimeMode::ParseStream) {
        if (part.rawLength > message.Length() - part.dataOffset) {
            return kCannotReadMessage.code;
        }
        source = std::make_unique<CodecMemoryStream>(message.View().substr(
            static_cast<std::size_t>(part.dataOffset), static_cast<std::size_t>(part.rawLength)));
        return 0;
    }
    auto range = std::make_unique<RangeStream>(part.rawLength);
    ByteString path;
    const bool isOpen = sourceKind_ == MimeMode::ParseStream
                            ? range->StartInStream(sourceStream, part.dataOffset)
                            : PathToUtf8(message.View(), GetCodePage(), path) == 0 &&
                                  range->StartInFile(path.View(), part.dataOffset);
    source = std::move(range);
    return isOpen ? 0 : kCannotReadMessage.code;
}

int MimeMessage::ReadPart(int index, bool decodes, CodecStream& output, std::int64_t& size) {
    const MimePart* part = PartAt(index);
    if (part == nullptr) {
        return kInvalidPartIndex.code;
    }
    std::unique_ptr<CodecStream> source;
    RETURN_IF_ERROR(OpenPartSource(*part, source));
    const auto decoder = decodes ? MakeDecoder(part->encoding, ignoreInvalidQpEncoding) : nullptr;
    CountingStream counted(output);
    RETURN_IF_ERROR(decoder == nullptr ? CopyStream(*source, counted)
                                       : ConvertStream(*decoder, *source, counted));
    size = static_cast<std::int64_t>(counted.BytesDone());
    return 0;
}

int MimeMessage::DecodePartTo(int index, CodecStream& output) {
    std::int64_t size = 0;
    RETURN_IF_ERROR(decodeError_ = Report(ReadPart(index, true, output, size)));
    PartAt(index)->size = size;
    return 0;
}

int MimeMessage::DecodePart(int index, std::string_view& content) {
    content = {};
    MimePart* part = FindPart(index);
    RETURN_IF_ERROR(decodeError_ = LastErrorCode());
    if (part->data.IsEmpty()) {
        ByteString decoded;
        (void)decoded.Reserve(part->size);  // only a guess: appending tells whether there is room
        StringStream output(decoded);
        RETURN_IF_ERROR(DecodePartTo(index, output));
        part->data = std::move(decoded);
    }
    content = part->data.View();
    return 0;
}

const char* MimeMessage::DecodePartToFile(int index) {
    const MimePart* part = FindPart(index);
    decodeError_ = LastErrorCode();
    if (part == nullptr) {
        return nullptr;
    }
    if (part->decodingFile.IsEmpty()) {
        decodeError_ = Report(DecodeIntoNewFile(index));
    }
    return part->decodingFile.Data();
}

int MimeMessage::DecodeIntoNewFile(int index) {
    ByteString path;
    if (CreateTempFileName(path, "mim2", tempFilePath.View(), GetCodePage()) != 0) {
        return kNoDecodingFile.code;
    }
    std::unique_ptr<CodecStream> output;
    std::int64_t size = 0;
    int result = OpenFile(path.View(), CodecAccess::Write, output);
    result = result != 0 ? result : ReadPart(index, true, *output, size);
    result = result != 0 ? result : output->CloseSource();
    if (result != 0) {
        (void)DeleteFileByName(path.View(), GetCodePage());  // the first failure is the result
        return result;
    }
    PartAt(index)->decodingFile = std::move(path);
    PartAt(index)->size = size;
    return 0;
}

int MimeMessage::GetPartRawData(int index, ByteString& bytes) {
    ByteString raw;
    StringStream output(raw);
    std::int64_t size = 0;
    RETURN_IF_ERROR(decodeError_ = Report(ReadPart(index, false, output, size)));
    bytes = std::move(raw);
    return 0;
}
