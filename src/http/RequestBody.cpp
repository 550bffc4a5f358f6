#include "http/RequestBody.h"

#include <algorithm>
#include <cstdio>

#include "http/HttpErrors.h"

int RequestBody::Open(std::shared_ptr<const ByteString> postData, HostStream* stream,
                      const DualString& fileName) {
    Close();
    postData_ = std::move(postData);
    if (stream != nullptr) {
        source_.hostStream = stream;
    } else if (fileName.Length() == 0) {
        return 0;
    } else if (file_.OpenReadPath(fileName) != 0) {
        return kFileCannotOpen;
    } else {
        source_.file = &file_;
    }
    // A stream that cannot seek is taken to stand at its start.
    sourceStart_ = std::max<std::int64_t>(source_.Seek(0, SEEK_CUR), 0);
    const std::int64_t size = stream != nullptr || file_.IsRegular() ? source_.GetSize() : -1;
    if (size < 0 || size > INT64_MAX - ByteString::kMaxLength) {
        return kHttpBadRequest.code;
    }
    sourceLength_ = std::max<std::int64_t>(size - sourceStart_, 0);
    return 0;
}

void RequestBody::Close() {
    postData_.reset();
    file_.Close();
    source_ = {};
    sourceStart_ = sourceLength_ = position_ = 0;
    sourceHasMoved_ = false;
    buffer_.Clear();
}

std::string_view RequestBody::PostData() const {
    return postData_ == nullptr ? std::string_view() : postData_->View();
}

const char* RequestBody::SourceName() const {
    if (IsInPostData()) {
        return "PostData";
    }
    return source_.file != nullptr ? "AttachedFile" : "UploadStream";
}

int RequestBody::Next(std::string_view& block, std::size_t most) {
    if (IsInPostData()) {
        block = PostData().substr(static_cast<std::size_t>(position_), most);
        position_ += std::ssize(block);
        return 0;
    }
    const std::int64_t count = std::min(Length() - position_, static_cast<std::int64_t>(most));
    RETURN_IF_ERROR(buffer_.SetLength(count));
    for (std::int64_t filled = 0, got = 0; filled < count; filled += got) {
        sourceHasMoved_ = true;
        RETURN_IF_ERROR(source_.Read(buffer_.Data() + filled, count - filled, got));
        if (got == 0) {
            return kFileTooShort;
        }
    }
    block = buffer_.View();
    position_ += count;
    return 0;
}

int RequestBody::Rewind() {
    if (sourceHasMoved_ && source_.Seek(sourceStart_, SEEK_SET) != sourceStart_) {
        return kFileSeekFailed;
    }
    sourceHasMoved_ = false;
    position_ = 0;
    return 0;
}

const char* RequestBody::Describe(int code) {
    if (code == kOutOfMemory.code) {
        return kOutOfMemory.text;
    }
    return code == kFileSeekFailed ? "Could not go back to the start of the request body."
                                   : "Could not read all of the request body.";
}
