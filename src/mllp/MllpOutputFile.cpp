#include "mllp/MllpOutputFile.h"

#include <iterator>

namespace {

constexpr int kMostInMemory = 1 << 20;
constexpr int kCopySize = 256 * 1024;

}  // namespace

int MllpOutputFile::Open(std::string_view path) {
    Close();
    folder_ = path.substr(0, path.find_last_of("/\\") + 1);
    return file_.OpenAppend(path);
}

int MllpOutputFile::Add(std::string_view content) {
    const bool isLarge = waiting_.Length() + std::ssize(content) > kMostInMemory;
    if (isLarge && !file_.IsRegular()) {  // a pipe or a device takes it as it comes
        RETURN_IF_ERROR(Append());
        return file_.Write(content);
    }
    if (isLarge && !spool_.IsOpen() && CreateSpool()) {
        RETURN_IF_ERROR(spool_.Write(waiting_.View()));
        RETURN_IF_ERROR(waiting_.SetLength(0));
    }
    return spool_.IsOpen() ? spool_.Write(content) : waiting_.Append(content);
}

// Without one, all of it waits in memory. The text then is the buffer for copying.
bool MllpOutputFile::CreateSpool() {
    return waiting_.Reserve(kCopySize) == 0 &&
           (spool_.CreatePrivate(folder_.empty() ? "." : folder_) == 0 ||
            spool_.CreatePrivate("") == 0);
}

int MllpOutputFile::Append() {
    const int code = spool_.IsOpen() ? AppendSpool() : file_.Write(waiting_.View());
    spool_.Close();
    waiting_.Recycle();
    return code;
}

int MllpOutputFile::AppendSpool() {
    std::int64_t count = 0;
    for (std::int64_t offset = 0;; offset += count) {
        RETURN_IF_ERROR(spool_.ReadAt(offset, waiting_.Data(), kCopySize, count));
        if (count == 0) {
            return 0;
        }
        RETURN_IF_ERROR(file_.Write(waiting_.Data(), count));
    }
}

void MllpOutputFile::Close() {
    file_.Close();
    spool_.Close();
    waiting_.Recycle();
}
