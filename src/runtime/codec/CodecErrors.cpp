#include "runtime/codec/CodecErrors.h"

#include <iterator>

#include "runtime/BasicByteString.h"

namespace {

// Hosts may compare these texts, so their spelling stays.
constexpr const char* kTexts[] = {
    "",
    "Short uuencoded file",
    "The closing `end' was not found",
    "Can't create the file for write (illegal name ?)",
    "Can't open the file for read (doesn't exist?)",
    "Can't read from file",
    "Can't write to file",
    "Please supply a filename for uuencoded data",
    "File exists and Overwrite is set to FALSE.",
    "There's not enough space in output string",
    "The given filenames are insuficent to split all the encoded data",
    "Please supply a filename for the encoded data",
    "Encoded data is required to be written in more than 100 files.",
    "Couldn't write to file. Permission denied.",
    "Couldn't write to file. Media is full!",
    "Too many open files. No more file handles are available; so no more files can be opened.",
    "The given filename doesn't exist",
    "There are no more files where to read from or write to",
    "The starting `begin' was not found. Is this uuencoded data?",
    "The current format does not support decoding.",
    "",
    "Format error when YDecoding.",
    "No '=yend' found when YDecoding.",
    "Escape character found at end of line.",
    "CRC check failed when YDecoding (Corrupt data).",
    "Output buffer length was not calculated.",
    "Invalid character in base64 data.",
};

}  // namespace

const char* CodecErrorText(int code) {
    return code >= 0 && code < static_cast<int>(std::size(kTexts)) ? kTexts[code] : kEmptyText;
}
