#include "mime/MimePartStream.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr int kBlockSize = 65536;

}  // namespace

MimePartStream::MimePartStream(HostStream* stream, bool owned, ProgressCallback progress,
                               int progressStep)
    : CodecStream(std::move(progress), progressStep), host_{stream, nullptr, owned} {
    totalSize_ = static_cast<std::uint64_t>(std::max<std::int64_t>(host_.GetSize(), 0));
    ReportProgress(0);
}

void MimePartStream::Refill() {
    if (ended_) {
        return;
    }
    std::int64_t count = 0;
    if (buffer_.SetLength(kBlockSize) != 0) {
        SetError(kOutOfMemory.code);
    } else if (host_.Read(buffer_.Data(), kBlockSize, count) != 0) {
        SetError(kCodecReadFailed);
    }
    ready_ = buffer_.View().substr(0, static_cast<std::size_t>(count));
    ended_ = count == 0;
}

int MimePartStream::WriteString(std::string_view bytes) {
    if (Error() == 0 && host_.WriteAll(bytes.data(), std::ssize(bytes)) != 0) {
        SetError(kCodecWriteFailed);
    }
    return Error();
}

int MimePartStream::CloseSource() {
    host_.Close();
    return Error();
}
