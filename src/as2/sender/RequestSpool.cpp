#include "as2/sender/RequestSpool.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "platform/files/file.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr int kCannotOpen = 302;
constexpr int kSpoolFailed = 904;

}  // namespace

int ReportCannotOpen(ObjectBase& owner, std::string_view path) {
    return owner.ReportFailure(kCannotOpen, {"Can not open file: ", path, FileCauseInBrackets()});
}

int RequestSpool::Create(std::string_view folder) {
    folder_ = folder;
    return folder.empty() ? 0 : CreateFile();
}

int RequestSpool::CreateFile() {
    return pending_.CreatePrivate(folder_) == 0
               ? 0
               : owner_.ReportFailure(kSpoolFailed, {"Can not create temp file in: ", folder_,
                                                     FileCauseInBrackets()});
}

int RequestSpool::Append(std::string_view bytes) {
    size_ += std::ssize(bytes);
    if (!pending_.IsOpen()) {
        if (size_ <= kMostInMemory) {
            return memory_.Append(bytes) == 0 ? 0 : owner_.ReportFailure(kOutOfMemory);
        }
        (void)platform::TempFolder(&folder_);  // without one, CreateFile reports it
        RETURN_IF_ERROR(CreateFile());
        RETURN_IF_ERROR(WriteToFile(memory_.View()));
        memory_.Clear();
    }
    return WriteToFile(bytes);
}

int RequestSpool::WriteToFile(std::string_view bytes) {
    const int code = pending_.Write(bytes);
    return code == 0 ? 0
                     : owner_.ReportFailure(
                           kSpoolFailed, {"Can not write to temp file: ", folder_,
                                          ", code: ", std::to_string(code), FileCauseInBrackets()});
}

int RequestSpool::Publish(std::string_view path) {
    return pending_.PublishReplacing(path) == 0 ? 0 : ReportCannotOpen(owner_, path);
}

int RequestSpool::Open(std::string_view path) {
    if (published_.OpenRead(path) != 0 || !published_.IsRegular() ||
        (size_ = published_.GetSize()) < 0) {
        return ReportCannotOpen(owner_, path);
    }
    return 0;
}

int RequestSpool::ReportReadFailure() {
    return owner_.ReportFailure(kFileReadFailed, "Could not read all of the request body.");
}

std::int64_t RequestSpool::Read(void* buffer, std::int64_t count) {
    if (const auto notify = std::exchange(onRead, nullptr)) {
        notify();
    }
    count = std::min(count, size_ - position_);
    std::int64_t got = count;
    if (pending_.IsOpen()) {
        if (pending_.ReadAt(position_, buffer, count, got) != 0) {
            return -1;
        }
    } else if (published_.IsOpen()) {
        if (published_.Seek(position_, SEEK_SET) < 0 || published_.Read(buffer, count, got) != 0) {
            return -1;
        }
    } else if (memory_.Length() == size_) {
        std::memcpy(buffer, memory_.Data() + position_, static_cast<std::size_t>(count));
    } else {
        return -1;  // a failure has closed the file
    }
    position_ += got;
    return got;
}

std::int64_t RequestSpool::Write(const void* buffer, std::int64_t count) {
    if (appendResult_ == 0) {
        appendResult_ = Append({static_cast<const char*>(buffer), static_cast<std::size_t>(count)});
    }
    return appendResult_ == 0 ? count : -1;
}

std::int64_t RequestSpool::Seek(std::int64_t offset, int origin) {
    const std::int64_t base = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? position_ : size_;
    if (offset < -base || offset > size_ - base) {
        return -1;
    }
    return position_ = base + offset;
}
