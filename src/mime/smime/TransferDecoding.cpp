/*
 * Undoes base64, quoted-printable and the PEM frame as streams that decode on reading, and judges
 * whether a stream looks like text. The codec streams choose a decoder and turn its failure codes
 * into failures with a message. The PEM stage peeks at its source, and consumes only the header
 * and the body that it has recognised.
 */
#include "mime/smime/TransferDecoding.h"

#include <algorithm>

#include "mime/cms/CmsErrors.h"
#include "runtime/codec/Codecs.h"
#include "runtime/codec/QuotedPrintable.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kPemCmsTrailer = "-----END CMS-----";
constexpr Failure kNoPemHeader{kCmsBadPem, "PEM header not found."};
constexpr Failure kBadPem{kCmsBadPem, "Invalid PEM data."};
constexpr Failure kBadEscape{781, "Invalid QP encoded bytes."};
constexpr Failure kCutEscape{781, "No more data for QP decoding"};

// Tells its own two failures apart, and from those of the source, which are never negative.
class BodyDecoder : public QuotedPrintableDecoder {
public:
    static constexpr int kMalformed = -1, kCutOff = -2;

    BodyDecoder() : QuotedPrintableDecoder(kQuotedPrintableBody) {}

    int Update(std::string_view input, bool last, ByteString& output) override {
        const int code = QuotedPrintableDecoder::Update(input, last, output);
        // The same code that comes with the last input is taken for an escape cut off by the end
        // of the data.
        return code == kMalformed && last ? kCutOff : code;
    }
};

}  // namespace

SmimeInputStream::SmimeInputStream()
    : CodecInputStream([] { return MakeBase64Decoder(false, false); }) {}

StrictBase64InputStream::StrictBase64InputStream()
    : CodecInputStream([] { return MakeBase64Decoder(false, true); }) {}

int StrictBase64InputStream::Read(void* buffer, std::int64_t& count) {
    const int code = CodecInputStream::Read(buffer, count);
    return code == kNotBase64.code ? ReportFailure(kNotBase64) : code;
}

QpDecodeInputStream::QpDecodeInputStream()
    : CodecInputStream([]() -> std::unique_ptr<Codec> { return std::make_unique<BodyDecoder>(); }) {
}

int QpDecodeInputStream::Read(void* buffer, std::int64_t& count) {
    const int code = CodecInputStream::Read(buffer, count);
    if (code == BodyDecoder::kMalformed || code == BodyDecoder::kCutOff) {
        return ReportFailure(code == BodyDecoder::kCutOff ? kCutEscape : kBadEscape);
    }
    return code;
}

int PemCmsDecodeInputStream::Fill() {
    std::string_view bytes;
    // The header has 19 characters and the trailer 17, so one peek is long enough to recognise
    // either.
    RETURN_IF_ERROR(Relay(text_, text_.Peek(kPemCmsHeader.size(), bytes)));
    if (!sawHeader_) {
        if (!bytes.starts_with(kPemCmsHeader)) {
            return ReportFailure(kNoPemHeader);
        }
        sawHeader_ = true;
        text_.Consume(kPemCmsHeader.size());
        return 0;
    }
    if (bytes.starts_with(kPemCmsTrailer)) {
        MarkEnd();
        return 0;
    }
    // Base64 has no "-", so the body runs up to the first one and the next call meets the trailer
    // at the front. Nothing before it means a stray "-" or a source that ended without a trailer,
    // and both fail.
    const std::string_view body = bytes.substr(0, bytes.find('-'));
    text_.Consume(body.size());
    return body.empty() ? ReportFailure(kBadPem) : Buffer().Append(body);
}

bool IsBase64Text(std::string_view text) {
    // "-" lies in this range, so the PEM markers pass as well.
    return std::ranges::all_of(text,
                               [](char c) { return (c >= '+' && c <= 'z') || IsBlankChar(c); });
}

int LooksBase64(FilterInputStream& stream, std::string_view& start) {
    constexpr std::size_t kSampleSize = 5000;
    RETURN_IF_ERROR(stream.Peek(kSampleSize, start));
    start = start.substr(0, kSampleSize);
    // An empty result stands for an empty stream as well as for a binary one.
    start = IsBase64Text(start) ? start : "";
    return 0;
}
