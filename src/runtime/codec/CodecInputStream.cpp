#include "runtime/codec/CodecInputStream.h"

#include <algorithm>
#include <cstring>

#include "runtime/codec/Base64.h"
#include "runtime/codec/QuotedPrintable.h"

namespace {

constexpr std::int64_t kEndMark = -1;

}  // namespace

bool CodecInputStream::SetSource(InputStream* source, bool owned) {
    Close();
    source_ = source;
    owned_ = owned;
    codec_ = source == nullptr ? nullptr : makeCodec_();
    return true;
}

// Reads one block. Its output may be empty.
int CodecInputStream::Fill() {
    constexpr std::int64_t kBlockSize = 65536;
    position_ = 0;
    RETURN_IF_ERROR(output_.SetLength(0));
    RETURN_IF_ERROR(input_.SetLength(kBlockSize));
    std::int64_t count = kBlockSize;
    if (const int code = source_->Read(input_.Data(), count); code != 0) {
        return ReportFailure(code, source_->LastErrorText());
    }
    const bool last = count <= 0;
    const auto length = static_cast<std::size_t>(std::max<std::int64_t>(count, 0));
    RETURN_IF_ERROR(codec_->Update(input_.View().substr(0, length), last, output_));
    if (last) {
        codec_.reset();
    }
    return 0;
}

int CodecInputStream::Read(void* buffer, std::int64_t& count) {
    auto* out = static_cast<char*>(buffer);
    std::int64_t got = 0;
    while (got < count) {
        const auto length = std::min<std::int64_t>(output_.Length() - position_, count - got);
        if (length == 0) {
            if (codec_ == nullptr) {
                break;
            }
            RETURN_IF_ERROR(Fill());
            continue;
        }
        if (out != nullptr) {
            std::memcpy(out + got, output_.Data() + position_, static_cast<std::size_t>(length));
        }
        position_ += static_cast<int>(length);
        got += length;
    }
    count = got > 0 ? got : kEndMark;
    return 0;
}

std::int64_t CodecInputStream::Available() {
    return (source_ == nullptr ? 0 : source_->Available()) + output_.Length() - position_;
}

int CodecInputStream::Close() {
    if (owned_) {
        delete source_;
    }
    source_ = nullptr;
    owned_ = false;
    codec_.reset();
    input_.Clear();
    output_.Clear();
    position_ = 0;
    return 0;
}

Base64EncodeInputStream::Base64EncodeInputStream()
    : CodecInputStream([]() -> std::unique_ptr<Codec> {
          return std::make_unique<Base64Encoder>(false, 76, Base64LineEnd::AfterFullLines);
      }) {}

QpEncodeInputStream::QpEncodeInputStream()
    : CodecInputStream([]() -> std::unique_ptr<Codec> {
          return std::make_unique<QuotedPrintableEncoder>(true);
      }) {}
