/*
 * Keeps one small file per id, whose existence says that the id is known and whose text is what
 * was noted for it. Find reads it. One way to write it is Prepare followed by Publish, under Lock;
 * the other is Claim, which needs no lock because publishing never replaces a file, and the loser
 * of a race reads the winner's text.
 */
#include "as2/receiver/payload/DuplicateMarker.h"

#include <algorithm>

#include "as2/receiver/payload/PayloadNames.h"
#include "platform/system.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

// 64 bytes make 22 groups of three, the last one padded, and 22 * 4 = 88.
constexpr std::int64_t kLongestMic = 88;  // SHA-512 in base64

bool IsBase64(char c) {
    return IsAsciiLetter(c) || IsAsciiDigit(c) || c == '+' || c == '/' || c == '=';
}

}  // namespace

DuplicateMarker::DuplicateMarker(std::string_view folder, std::string_view name)
    : folder_(folder), path_(payload_names::InFolder(folder_, name)) {}

int DuplicateMarker::Find(std::optional<std::string>& mic) const {
    mic.reset();
    PathKind kind;
    if (QueryPath(path_, kind) != 0) {
        return kFileCannotOpen;
    }
    if (kind != PathKind::File) {
        return 0;
    }
    // An id may be the name of a log in this folder. That is no marker, and its content must not
    // reach a receipt.
    std::int64_t size = 0;
    ByteString text;
    RETURN_IF_ERROR(GetFileSizeByName(path_, size));
    RETURN_IF_ERROR(size <= kLongestMic ? ReadWholeFile(path_, text) : 0);
    // An empty file passes too, and gives an empty MIC rather than none.
    if (size <= kLongestMic && std::ranges::all_of(text.View(), IsBase64)) {
        mic = text.View();
    }
    return 0;
}

int DuplicateMarker::Lock() {
    return lock_.Acquire(payload_names::InFolder(folder_, ".lock"));
}

int DuplicateMarker::Prepare(std::string_view mic) {
    RETURN_IF_ERROR(file_.Create(folder_));
    return file_.Write(mic);
}

int DuplicateMarker::Claim(std::string_view text, std::optional<std::string>& first) {
    RETURN_IF_ERROR(Find(first));
    if (first) {
        return 0;
    }
    RETURN_IF_ERROR(Prepare(text));
    const int code = Publish();
    // The system's error is that of the publishing only until the next system call, so it is
    // looked at first.
    if (code == 0 || platform::LastError() != platform::kAlreadyExists) {
        return code;
    }
    RETURN_IF_ERROR(Find(first));  // another process was quicker
    // The name may be taken by something that is no marker. The caller must still see that it was
    // not first.
    first = first.value_or("");
    return 0;
}

std::string DuplicateMarker::DescribeFailure() const {
    return "Unable to write log file " + path_ + ": " + DescribeSystemError(platform::LastError());
}

bool DuplicateMarker::IsNameUseless() {
    const std::uint32_t cause = platform::LastError();
    return cause == platform::kInvalidName || cause == platform::kAlreadyExists;
}
