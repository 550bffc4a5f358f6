#include <algorithm>
#include <cstring>

#include "platform/system.h"
#include "runtime/encoder/CodecStream.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr std::size_t kMaxNameLength = 1023;
constexpr std::int64_t kMinBuffer = 1024;
constexpr std::int64_t kMaxBuffer = 524288;

const char* PartExtension(int format) {
    switch (format) {
        case 0:
            return ".UUE";
        case 1:
        case 14:
            return ".B64";
        default:
            return ".Q_P";
    }
}

}  // namespace

CodecFileStream::CodecFileStream(const CodecFileOptions& options, ProgressCallback progress,
                                 int progressStep)
    : CodecStream(std::move(progress), progressStep), options_(options) {}

CodecFileStream::~CodecFileStream() {
    WriteBuffered();
}

int CodecFileStream::Open(std::string_view name, CodecAccess access, bool binary,
                          std::int64_t bufferHint) {
    if (name.size() > kMaxNameLength) {
        return kCodecNameTooLong;
    }
    WriteBuffered();
    binary_ = binary;
    writing_ = access == CodecAccess::Write;
    ready_ = {};
    totalSize_ = 0;
    bytesDone_ = 0;
    part_ = 0;
    platform::SetError(0);  // whoever reports a failure names its cause
    ByteString utf8;
    if (PathToUtf8(name, options_.codePage, utf8) != 0) {
        return writing_ ? kCodecCannotCreate : kCodecCannotOpen;
    }
    SetNamePattern(utf8.View());
    if (writing_) {
        RETURN_IF_ERROR(CreatePart());
        return AllocateBuffer(bufferHint);
    }
    RETURN_IF_ERROR(OpenForReading());
    return AllocateBuffer(file_.GetSize());
}

void CodecFileStream::SetNamePattern(std::string_view name) {
    const std::size_t mark = options_.numberedParts ? name.find('?') : std::string_view::npos;
    partDigits_ = 0;
    if (mark != std::string_view::npos) {
        const std::size_t end = std::min(name.find_first_not_of('?', mark), name.size());
        partDigits_ = static_cast<int>(end - mark);
    }
    name_ = ByteString(name.substr(0, mark));
}

ByteString CodecFileStream::PartName(int part) const {
    ByteString name(name_.View());
    if (partDigits_ > 0) {
        ByteString number;
        (void)number.AssignInt64(part);
        (void)name.AppendRepeat(partDigits_ - number.Length(), '0');
        (void)name.AppendString(number);
        (void)name.AppendStr(PartExtension(options_.format));
    }
    return name;
}

int CodecFileStream::CreatePart() {
    const ByteString name = PartName(part_);
    if (options_.overwrite) {
        return file_.OpenWrite(name.View()) == 0 ? 0 : kCodecCannotCreate;
    }
    if (file_.CreateNew(name.View()) == 0) {
        return 0;
    }
    return platform::LastError() == platform::kFileExists ? kCodecFileExists : kCodecCannotCreate;
}

int CodecFileStream::OpenForReading() {
    for (int part = partDigits_ > 0 ? 1 : 0; part > 0; ++part) {
        File next;
        if (next.OpenRead(PartName(part).View()) != 0) {
            break;
        }
        totalSize_ += static_cast<std::uint64_t>(std::max<std::int64_t>(next.GetSize(), 0));
    }
    if (file_.OpenRead(PartName(0).View()) != 0) {
        return kCodecCannotOpen;
    }
    totalSize_ += static_cast<std::uint64_t>(std::max<std::int64_t>(file_.GetSize(), 0));
    return 0;
}

int CodecFileStream::AllocateBuffer(std::int64_t size) {
    buffer_.Clear();
    size = std::clamp(size, kMinBuffer, kMaxBuffer);
    while (buffer_.SetLength(size) != 0) {
        if (size < 2 * kMinBuffer) {
            file_.Close();
            return kOutOfMemory.code;
        }
        size /= 2;
    }
    return 0;
}

int CodecFileStream::NextPart() {
    (void)CloseSource();  // a failure stays in the error field
    if (writing_) {
        bytesDone_ = 0;
    }
    if (partDigits_ == 0) {
        return kCodecNoMoreParts;
    }
    ++part_;
    if (writing_) {
        RETURN_IF_ERROR(CreatePart());
    } else if (file_.OpenRead(PartName(part_).View()) != 0) {
        --part_;
        return kCodecNoMoreParts;
    }
    return Error();
}

void CodecFileStream::Refill() {
    while (!writing_ && file_.IsOpen()) {
        std::int64_t count = 0;
        if (file_.Read(buffer_.Data(), buffer_.Length(), count) != 0) {
            SetError(kCodecReadFailed);
            return;
        }
        if (count > 0) {
            ready_ = buffer_.View().substr(0, static_cast<std::size_t>(count));
            return;
        }
        if (NextPart() != 0) {
            return;
        }
    }
}

int CodecFileStream::WriteString(std::string_view bytes) {
    while (!binary_ && !bytes.empty()) {
        const std::size_t feed = bytes.find('\n');
        if (feed == std::string_view::npos) {
            break;
        }
        WriteBytes(bytes.substr(0, feed));
        WriteBytes("\r\n");
        bytes.remove_prefix(feed + 1);
    }
    WriteBytes(bytes);
    return Error();
}

void CodecFileStream::WriteBytes(std::string_view bytes) {
    bytesDone_ += bytes.size();
    totalSize_ += bytes.size();
    if (bytes.size() > static_cast<std::size_t>(buffer_.Length() - buffered_)) {
        WriteBuffered();
    }
    if (bytes.size() < static_cast<std::size_t>(buffer_.Length())) {
        std::memcpy(buffer_.Data() + buffered_, bytes.data(), bytes.size());
        buffered_ += static_cast<int>(bytes.size());
    } else {
        WriteToFile(bytes);
    }
}

void CodecFileStream::WriteToFile(std::string_view bytes) {
    if (!bytes.empty() && file_.Write(bytes) != 0 && Error() == 0) {
        SetError(kCodecWriteFailed);
    }
}

void CodecFileStream::WriteBuffered() {
    WriteToFile(buffer_.View().substr(0, static_cast<std::size_t>(buffered_)));
    buffered_ = 0;
}

int CodecFileStream::Flush() {
    WriteBuffered();
    return Error();
}

int CodecFileStream::CloseSource() {
    WriteBuffered();
    if (file_.Finish() != 0 && Error() == 0) {
        SetError(kCodecWriteFailed);
    }
    return Error();
}
