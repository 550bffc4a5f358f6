/*
 * Collects the content of a message in memory, moves it to a spool file once it is large, and
 * appends it to the target at the end. Open comes first, then Add for each piece, then an append
 * that also empties the stores for the next message.
 */
#include "mllp/MllpOutputFile.h"

#include <iterator>

namespace {

constexpr int kMostInMemory = 1 << 20;
constexpr int kCopySize = 256 * 1024;

}  // namespace

int MllpOutputFile::Open(std::string_view path) {
    Close();
    path_ = path;
    return file_.OpenAppend(path_);
}

int MllpOutputFile::Add(std::string_view content) {
    // The limit is 1,048,576 bytes: with 1,000,000 waiting, a piece of 48,576 still fits, and one
    // byte more brings in the spool.
    const bool isLarge = waiting_.Length() + std::ssize(content) > kMostInMemory;
    if (isLarge && !spool_.IsOpen() && CreateSpool()) {
        RETURN_IF_ERROR(spool_.Write(waiting_.View()));
        RETURN_IF_ERROR(waiting_.SetLength(0));
    }
    return spool_.IsOpen() ? spool_.Write(content) : waiting_.Append(content);
}

// Without one, all of it waits in memory. The text then is the buffer for copying.
bool MllpOutputFile::CreateSpool() {
    // "in/a.hl7" gives "in/". Without a separator, npos + 1 is 0 and the folder is empty.
    const std::string folder = path_.substr(0, path_.find_last_of("/\\") + 1);
    // AppendSpool reads blocks of this size into waiting_ without growing it, so the room must
    // exist before a spool does.
    return waiting_.Reserve(kCopySize) == 0 &&
           ((file_.IsRegular() && spool_.CreatePrivate(folder.empty() ? "." : folder) == 0) ||
            spool_.CreatePrivate("") == 0);
}

int MllpOutputFile::AppendWhole() {
    if (file_.IsRegular()) {
        RETURN_IF_ERROR(file_.OpenAppend(path_));
        // The next message would run on from the half of one that has filled the disk.
        RETURN_IF_ERROR(file_.ReserveMore(spool_.IsOpen() ? spool_.GetSize() : waiting_.Length()));
    }
    return Append();
}

int MllpOutputFile::Append() {
    // The code is held back until both stores are empty, so content that failed to be written does
    // not slip into the next message.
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
