/*
 * Collects bytes in memory or in a pending file, and gives them back through Reader or ReadAll.
 * MoveToFolder switches from memory to file once, and WriteString then appends to whichever is in
 * use. The first error sticks: later writes, moves and publishing stop at it.
 */
#include "as2/receiver/payload/PayloadContent.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/system.h"
#include "runtime/io/FileHelpers.h"

std::int64_t PayloadContent::Reader::Read(void* buffer, std::int64_t count) {
    // With 10 bytes stored and the position at 8, a request for 5 gives 2, and the next one gives
    // 0.
    count = std::min(count, content_.size_ - position_);
    std::int64_t got = count;
    if (content_.IsInMemory()) {
        std::memcpy(buffer, content_.bytes_.Data() + position_, static_cast<std::size_t>(count));
    } else if (content_.file_.ReadAt(position_, buffer, count, got) != 0 || got != count) {
        return -1;
    }
    position_ += count;
    return count;
}

std::int64_t PayloadContent::Reader::Seek(std::int64_t offset, int origin) {
    const std::int64_t target = offset + (origin == 0 ? 0 : origin == 1 ? position_ : GetLength());
    return target < 0 || target > GetLength() ? -1 : position_ = target;
}

int PayloadContent::Fail(int code) {
    // The system's error is turned into text at once, since a later call may overwrite it.
    cause_ =
        code == kOutOfMemory.code ? kOutOfMemory.text : DescribeSystemError(platform::LastError());
    return SetError(code);
}

void PayloadContent::MoveToFolder(std::string_view folder, std::uint32_t codePage) {
    if (folder.empty() || !IsInMemory() || Error() != 0) {
        return;
    }
    ByteString path;
    if (CreateDirectoryTree(folder, codePage) != 0 || PathToUtf8(folder, codePage, path) != 0 ||
        file_.Create(path.View()) != 0) {
        Fail(kFileCannotCreate);
    } else if (const int code = file_.Write(bytes_.View()); code != 0) {
        Fail(code);
    }
    // From here on bytes_ is only the cache of ReadAll. After a failure nothing is written any
    // more, so the bytes aren't needed either.
    bytes_.Clear();
}

int PayloadContent::WriteString(std::string_view bytes) {
    RETURN_IF_ERROR(Error());
    // Subtracting can't overflow, as adding to size_ could.
    if (std::ssize(bytes) > limit_ - size_) {
        return Fail(kOutOfMemory.code);
    }
    if (const int code = IsInMemory() ? bytes_.Append(bytes) : file_.Write(bytes); code != 0) {
        return Fail(code);
    }
    constexpr std::int64_t kWritebackStep = 16 << 20;
    const std::int64_t before = std::exchange(size_, size_ + std::ssize(bytes));
    // True when a write crosses a multiple of 16 MiB: from 15 to 17 MiB the quotient goes from 0
    // to 1.
    if (!IsInMemory() && before / kWritebackStep != size_ / kWritebackStep) {
        file_.StartWriteback();
    }
    return 0;
}

int PayloadContent::Publish(const std::function<std::string(int)>& pathFor) {
    RETURN_IF_ERROR(Error());
    ByteString path;
    const int code = file_.PublishUnderFreeName(pathFor, path);
    return code == 0 ? 0 : Fail(code);
}

int PayloadContent::ReadAll(std::string_view& bytes) {
    RETURN_IF_ERROR(Error());
    // In memory the lengths agree. With a file they differ until the first call has fetched
    // everything.
    if (bytes_.Length() != size_) {
        ByteString fetched;
        RETURN_IF_ERROR(fetched.SetLength(size_));
        if (Reader(*this).Read(fetched.Data(), size_) != size_) {
            return kFileReadFailed;
        }
        bytes_ = std::move(fetched);
    }
    bytes = bytes_.View();
    return 0;
}
