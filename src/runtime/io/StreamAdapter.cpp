/*
 * Sends each call to the file, or to the host stream when there is no file. A host may move fewer
 * bytes than asked, so WriteAll and ReadFully call it again until nothing is left, while Read asks
 * once. With neither of the two, sizes and positions are 0, and moving even one byte fails.
 */
#include "runtime/io/StreamAdapter.h"

int StreamAdapter::Close() {
    const int result = file != nullptr ? file->Finish() : 0;
    if (file == nullptr && hostStream != nullptr && owned) {
        hostStream->Close();
    }
    file = nullptr;
    hostStream = nullptr;
    return result;
}

std::int64_t StreamAdapter::GetSize() const {
    if (file != nullptr) {
        return file->GetSize();
    }
    return hostStream != nullptr ? hostStream->GetLength() : 0;
}

std::int64_t StreamAdapter::Seek(std::int64_t offset, int origin) const {
    if (file != nullptr) {
        return file->Seek(offset, origin);
    }
    return hostStream != nullptr ? hostStream->Seek(offset, origin) : 0;
}

int StreamAdapter::WriteAll(const void* bytes, std::int64_t count) {
    if (file != nullptr) {
        return file->Write(bytes, count);
    }
    const auto* next = static_cast<const char*>(bytes);
    while (hostStream != nullptr && count > 0) {
        const std::int64_t written = hostStream->Write(next, count);
        // Zero would repeat for ever, and a number above `count` would push `next` out of the
        // buffer. A host that takes 60 of 100 bytes is offered the other 40 in the next round.
        if (written <= 0 || written > count) {
            break;
        }
        next += written;
        count -= written;
    }
    return count > 0 ? kFileWriteFailed : 0;
}

int StreamAdapter::ReadFully(void* buffer, std::int64_t count) {
    if (file != nullptr) {
        return file->ReadExact(buffer, count);
    }
    auto* next = static_cast<char*>(buffer);
    while (hostStream != nullptr && count > 0) {
        const std::int64_t got = hostStream->Read(next, count);
        if (got <= 0 || got > count) {
            break;
        }
        next += got;
        count -= got;
    }
    if (count > 0) {
        Close();
        return kFileTooShort;
    }
    return 0;
}

int StreamAdapter::Read(void* buffer, std::int64_t count, std::int64_t& bytesRead) {
    if (file != nullptr) {
        return file->Read(buffer, count, bytesRead);
    }
    const std::int64_t got = hostStream != nullptr ? hostStream->Read(buffer, count) : -1;
    // Zero bytes count as success. A host that claims more than was asked is treated like an
    // error, and `bytesRead` is then 0.
    const bool failed = got < 0 || got > count;
    bytesRead = failed ? 0 : got;
    return failed ? kFileReadFailed : 0;
}
