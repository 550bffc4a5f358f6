/*
 * Serves a request body from borrowed bytes or a file, after splitting off a header block if the
 * caller asks for one. For a file, the block is sought in a buffered start; what follows it there
 * stays in ready_, which Read empties before it turns to the file.
 */
#include "as2/receiver/IncomingBody.h"

#include <iterator>

namespace {

constexpr Failure kNoHeaders{702, "Invalid headers: no message headers."};
constexpr Failure kCannotReadRequest{703, "Cannot read request stream."};
constexpr std::string_view kEmptyLine = "\r\n\r\n";

}  // namespace

bool IncomingBody::OpenFile(std::string_view utf8Path) {
    isFile_ = file_.OpenRead(utf8Path) == 0;
    return isFile_;
}

// A failure closes the file, so the next Read tells of it.
void IncomingBody::ReadAhead() {
    ahead_.resize(kLongestHeaderBlock);
    std::int64_t size = 0;
    std::int64_t count = 0;
    // One read may bring less than was asked for, as from a pipe, so this goes on until the buffer
    // is full, the data ends or a read fails.
    while (size < std::ssize(ahead_) &&
           file_.Read(ahead_.data() + size, std::ssize(ahead_) - size, count) == 0 && count > 0) {
        size += count;
    }
    ahead_.resize(static_cast<std::size_t>(size));
    ready_ = ahead_;
}

int IncomingBody::ReadHeaderBlock(std::string& block) {
    if (isFile_ && ahead_.empty()) {
        ReadAhead();
    }
    const std::string_view start = ready_.substr(0, kLongestHeaderBlock);
    std::size_t end = start.find(kEmptyLine);
    // An empty line right behind another CR does not count: in "A: 1\r\r\n\r\n" the match at 5 is
    // passed over.
    while (end != std::string_view::npos && end > 0 && start[end - 1] == '\r') {
        end = start.find(kEmptyLine, end + 1);
    }
    if (end == std::string_view::npos) {
        // At full length the cut itself may fall behind a CR, so only a shorter start shows that
        // the data ended there.
        const bool endsBehindCr = start.size() < kLongestHeaderBlock && start.ends_with('\r');
        return ReportFailure(endsBehindCr ? kCannotReadRequest : kNoHeaders);
    }
    block = start.substr(0, end + kEmptyLine.size());
    ready_.remove_prefix(block.size());
    hadHeaderBlock_ = true;
    return 0;
}

int IncomingBody::Read(void* buffer, std::int64_t& count) {
    const std::int64_t wanted = count;
    count = static_cast<std::int64_t>(
        ready_.copy(static_cast<char*>(buffer), static_cast<std::size_t>(wanted)));
    ready_.remove_prefix(static_cast<std::size_t>(count));
    if (count == 0 && isFile_ && file_.Read(buffer, wanted, count) != 0) {
        count = -1;
        return ReportFailure(kFileReadFailed, kCannotReadRequest.text);
    }
    bytesRead_ += static_cast<std::uint64_t>(count);
    // The end gives a count of -1 with result 0; a failure also gives -1 but leaves hasEnded_
    // unset.
    hasEnded_ = count == 0;
    count = hasEnded_ ? -1 : count;
    return 0;
}
