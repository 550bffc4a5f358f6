#include "as2/receiver/payload/DuplicateMarker.h"

#include <algorithm>

#include "as2/receiver/payload/PayloadNames.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/PendingFile.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::int64_t kLongestMic = 88;  // SHA-512 in base64

bool IsBase64(char c) {
    return IsAsciiLetter(c) || IsAsciiDigit(c) || c == '+' || c == '/' || c == '=';
}

}  // namespace

DuplicateMarker::DuplicateMarker(std::string_view folder, std::string_view name)
    : folder_(Trimmed(folder)), path_(payload_names::InFolder(folder_, name)) {}

std::optional<std::string> DuplicateMarker::Find() const {
    // An id may be the name of a log in this folder. That is no marker, and its content must not
    // reach a receipt.
    ByteString mic;
    if (GetFileSizeByName(path_) > kLongestMic || ReadWholeFile(path_, mic) != 0 ||
        !std::ranges::all_of(mic.View(), IsBase64)) {
        return {};
    }
    return std::string(mic.View());
}

int DuplicateMarker::Lock() {
    return lock_.Acquire(payload_names::InFolder(folder_, ".lock"));
}

int DuplicateMarker::Write(std::string_view mic) const {
    PendingFile file;
    RETURN_IF_ERROR(file.Create(folder_));
    RETURN_IF_ERROR(file.Write(mic));
    return file.PublishNew(path_);
}
