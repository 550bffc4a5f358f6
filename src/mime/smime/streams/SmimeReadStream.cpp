/*
 * Unwraps a CompressedData and inflates its content as the reader asks for it. The first Fill
 * reads the fields ahead of the content; each later one gives an inflated block, hands the codec
 * more input, or ends the stream.
 */
#include "mime/smime/streams/SmimeReadStream.h"

namespace {

constexpr std::int64_t kFreeBytes = 64 << 20;
constexpr std::int64_t kMostRatio = 1100;
constexpr Failure kTooMuchContent{kZlibStreamError,
                                  "The message is compressed twice, and grows too large."};

}  // namespace

int SmimeReadStream::Fill() {
    const int code = started_ ? InflateStep() : ReadHeader();
    return reader_.HasFailed() ? Relay(reader_, code) : code;
}

// Types and version are not checked: the zlib stream is.
int SmimeReadStream::ReadHeader() {
    started_ = true;
    ByteString type;
    std::int32_t version = 0;
    AlgorithmIdentifier algorithm;
    RETURN_IF_ERROR(reader_.OpenContentInfo(type));
    RETURN_IF_ERROR(reader_.OpenTypedContent(version));
    RETURN_IF_ERROR(reader_.ReadAlgorithm(algorithm));
    RETURN_IF_ERROR(reader_.OpenConstructed());
    RETURN_IF_ERROR(reader_.ReadOid(type));
    RETURN_IF_ERROR(reader_.OpenConstructed(DerTag::ContextConstructed(0)));
    return reader_.OpenContent();
}

int SmimeReadStream::InflateStep() {
    std::string_view block;
    RETURN_IF_ERROR(codec_.DecompressStep(block));
    if (!block.empty()) {
        inflatedBytes_ += std::ssize(block);
        // With 1,000,000 bytes read by the bottom stage, the limit is 67,108,864 + 1,100,000,000 =
        // 1,167,108,864 bytes. The fixed part lets small messages grow freely.
        if (message_ != nullptr &&
            inflatedBytes_ > kFreeBytes + kMostRatio * message_->SourceBytesRead()) {
            return ReportFailure(kTooMuchContent);
        }
        return Buffer().Append(block);
    }
    // More input is fetched only when the codec has nothing left to give.
    RETURN_IF_ERROR(reader_.ReadContent(block));
    if (!block.empty()) {
        codec_.SetCompressedInput(block);
        return 0;
    }
    MarkEnd();
    // Content that stops before the zlib stream is complete was cut off; after a complete one, the
    // reader checks that the structure ends too.
    return codec_.IsFinished() ? reader_.ExpectEnd() : kZlibStreamError;
}
