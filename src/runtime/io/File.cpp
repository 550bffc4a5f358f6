/*
 * Wraps one platform descriptor and turns platform results into the codes of File. Opening by name
 * ends in the private Open, and the forms for UTF-16 names convert first and then call the 8-bit
 * ones. After a failed read or write the descriptor is gone, so further reads and writes answer
 * kFileNotOpen until the next open.
 */
#include "runtime/io/File.h"

#include <utility>

#include "platform/system.h"
#include "platform/text/text.h"
#include "runtime/io/FileHelpers.h"

namespace {

// A name that cannot be converted is empty, and no file opens by it.
ByteString Utf8Name(const char16_t* name) {
    ByteString utf8;
    if (name != nullptr && utf8.AssignFromWide(name, platform::kUtf8CodePage) == 0) {
        utf8.Chop();  // its terminator
    }
    return utf8;
}

}  // namespace

int File::Open(std::string_view name, platform::FileMode mode, bool readOnlyAttribute) {
    Close();
    platform::SetError(0);  // whoever refuses what has been opened has no cause to name
    return platform::OpenPath(name, mode, readOnlyAttribute, &fd_, &isRegular_) == 0
               ? 0
               : kFileCannotCreate;
}

int File::SeekToStart(std::int64_t offset) {
    // Offset 0 makes no seek, so a pipe, which cannot seek, still opens.
    return offset == 0 || Seek(offset, 0) >= 0 ? 0 : kFileSeekFailed;
}

int File::OpenRead(std::string_view name, std::int64_t startOffset) {
    // The private Open knows only kFileCannotCreate, so its code is replaced here by one that
    // suits a reader.
    if (Open(name, platform::FileMode::Read) != 0) {
        return startOffset == 0 ? kFileCannotOpen : kFileSeekFailed;
    }
    return SeekToStart(startOffset);
}

int File::OpenWrite(std::string_view name, std::int64_t startOffset) {
    // Replace would drop the old content. A start offset of 100 therefore takes Update, which
    // keeps the 100 bytes before it.
    if (startOffset == 0) {
        return Open(name, platform::FileMode::Replace);
    }
    RETURN_IF_ERROR(Open(name, platform::FileMode::Update));
    return SeekToStart(startOffset);
}

int File::CreateWithAttributes(std::string_view name, int attributes) {
    return Open(name, platform::FileMode::Replace, (attributes & kAttributeReadOnly) != 0);
}

int File::CreatePrivate(std::string_view name) {
    RETURN_IF_ERROR(Open(name, platform::FileMode::Private));
    // Only a regular file has a length to cut; on a pipe or device the step is left out.
    return IsRegular() ? Resize(0) : 0;
}

int File::CreateNew(std::string_view name) {
    return Open(name, platform::FileMode::CreateNew);
}

int File::OpenAppend(std::string_view name) {
    return Open(name, platform::FileMode::Append);
}

int File::OpenReadW(const char16_t* name, std::int64_t startOffset) {
    // The converted name is a temporary that lives until OpenRead returns, so its view stays valid
    // for the call.
    return OpenRead(Utf8Name(name).View(), startOffset);
}

int File::OpenWriteW(const char16_t* name, std::int64_t startOffset) {
    return OpenWrite(Utf8Name(name).View(), startOffset);
}

int File::CreateWithAttributesW(const char16_t* name, int attributes) {
    return CreateWithAttributes(Utf8Name(name).View(), attributes);
}

int File::CreateNewW(const char16_t* name) {
    return CreateNew(Utf8Name(name).View());
}

int File::OpenAppendW(const char16_t* name) {
    return OpenAppend(Utf8Name(name).View());
}

int File::Write(const void* bytes, std::int64_t count) {
    if (!IsOpen()) {
        return kFileNotOpen;
    }
    if (count > 0 && platform::WriteBytes(fd_, bytes, static_cast<std::size_t>(count)) < 0) {
        Close();
        return kFileWriteFailed;
    }
    return 0;
}

int File::Read(void* buffer, std::int64_t count, std::int64_t& bytesRead) {
    // Set before any check, so that the caller finds 0 after a failure, too.
    bytesRead = 0;
    if (!IsOpen()) {
        return kFileNotOpen;
    }
    if (count <= 0) {
        return 0;
    }
    const std::int64_t result = platform::ReadBytes(fd_, buffer, static_cast<std::size_t>(count));
    if (result < 0) {
        Close();
        return kFileReadFailed;
    }
    bytesRead = result;
    return 0;
}

int File::ReadExact(void* buffer, std::int64_t count) {
    if (!IsOpen()) {
        return kFileNotOpen;
    }
    if (count <= 0) {
        return 0;
    }
    const std::int64_t result = platform::ReadFully(fd_, buffer, static_cast<std::size_t>(count));
    // With 10 bytes wanted, a result of 7 is kFileTooShort and a negative one kFileReadFailed.
    // Both close the file.
    if (result == count) {
        return 0;
    }
    Close();
    if (result >= 0) {
        // A short file is no system error. Clearing the number keeps an older cause out of the
        // message.
        platform::SetError(0);
        return kFileTooShort;
    }
    return kFileReadFailed;
}

std::int64_t File::Seek(std::int64_t offset, int origin) {
    // Unlike a failed read, a failed seek leaves the file open.
    return IsOpen() ? platform::SeekTo(fd_, offset, origin) : -1;
}

std::int64_t File::GetSize() const {
    return IsOpen() ? platform::FileSize(fd_) : -1;
}

int File::Close() {
    (void)Finish();
    return 0;
}

int File::Finish() {
    // fd_ is given up before the close, so a failed close is not repeated, and a second Finish
    // returns 0.
    const int fd = std::exchange(fd_, -1);
    return fd < 0 || platform::CloseFile(fd) == 0 ? 0 : kFileWriteFailed;
}

int File::DeletePath(const DualString& name) {
    return platform::RemoveFile(name.GetUtf8()) == 0 ? 0 : 1;
}
