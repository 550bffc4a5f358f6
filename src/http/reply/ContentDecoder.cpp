#include "http/reply/ContentDecoder.h"

#include "runtime/ByteOrder.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kCannotStart{151, "Could not initialize decompressor."};
constexpr Failure kCannotDecompress{151, "Could not decompress content."};
constexpr Failure kBadGzipHeader{102, "The GZIP header is invalid."};

constexpr std::size_t kZlibHeaderSize = 2;

// Raw data could begin like this only with a stored block whose padding bits are set.
bool IsZlibHeader(std::string_view start) {
    const unsigned header = LoadBig<std::uint16_t>(start.data());
    return (header & 0x8F20) == 0x0800 && header % 31 == 0;
}

}  // namespace

std::optional<ContentCoding> FindContentCoding(std::string_view value) {
    value = Trimmed(value);
    if (EqualsNoCase(value, "gzip") || EqualsNoCase(value, "x-gzip")) {  // its old name
        return ContentCoding::Gzip;
    }
    if (EqualsNoCase(value, "deflate")) {
        return ContentCoding::Deflate;
    }
    return std::nullopt;
}

ContentDecoder::ContentDecoder(ContentCoding coding, std::int64_t limit)
    : knowsFormat_(coding == ContentCoding::Gzip), room_(limit) {}

int ContentDecoder::Feed(std::string_view bytes, const ByteSink& sink) {
    hasBegun_ |= !bytes.empty();
    if (!knowsFormat_) {
        const std::string_view part = bytes.substr(0, kZlibHeaderSize - start_.size());
        start_ += part;
        bytes.remove_prefix(part.size());
        if (start_.size() < kZlibHeaderSize) {
            return 0;
        }
        knowsFormat_ = true;
        decompressor_.Reset(IsZlibHeader(start_) ? DeflateFormat::Zlib : DeflateFormat::Raw);
        RETURN_IF_ERROR(Inflate(start_, sink));
    }
    return Inflate(bytes, sink);
}

int ContentDecoder::Inflate(std::string_view bytes, const ByteSink& sink) {
    int sinkCode = 0;
    const int code = decompressor_.Feed(bytes, [&](std::string_view block) {
        room_ -= std::ssize(block);
        return room_ < 0 ? kDamagedStream.code : sinkCode = sink(block);
    });
    if (code == 0 || sinkCode != 0) {
        return code;
    }
    if (code == kInvalidStreamHeader.code) {
        return Fail(kBadGzipHeader);
    }
    return Fail(code == kDamagedStream.code ? kCannotDecompress : kCannotStart);
}

int ContentDecoder::Finish() {
    return !hasBegun_ || decompressor_.IsFinished() ? 0 : Fail(kCannotDecompress);
}

int ContentDecoder::Fail(const Failure& failure) {
    errorText_ = failure.text;
    return failure.code;
}
