#include "runtime/codec/CodecErrors.h"

#include <algorithm>
#include <iterator>

#include "runtime/BasicByteString.h"
#include "runtime/Errors.h"
#include "runtime/io/FileHelpers.h"

namespace {

// Hosts may compare these texts, so their spelling stays.
constexpr Failure kCodecFailures[] = {
    {kCodecShortUuFile, "Short uuencoded file"},
    {kCodecNoUuEnd, "The closing `end' was not found"},
    {kCodecCannotCreate, "Can't create the file for write (illegal name ?)"},
    {kCodecCannotOpen, "Can't open the file for read (doesn't exist?)"},
    {kCodecReadFailed, "Can't read from file"},
    {kCodecWriteFailed, "Can't write to file"},
    {kCodecNoUuName, "Please supply a filename for uuencoded data"},
    {kCodecFileExists, "File exists and Overwrite is set to FALSE."},
    {kCodecOutputFull, "There's not enough space in output string"},
    {10, "The given filenames are insuficent to split all the encoded data"},
    {11, "Please supply a filename for the encoded data"},
    {12, "Encoded data is required to be written in more than 100 files."},
    {13, "Couldn't write to file. Permission denied."},
    {14, "Couldn't write to file. Media is full!"},
    {15,
     "Too many open files. No more file handles are available; so no more files can be opened."},
    {kCodecNameTooLong, "The given filename doesn't exist"},
    {kCodecNoMoreParts, "There are no more files where to read from or write to"},
    {kCodecNoUuBegin, "The starting `begin' was not found. Is this uuencoded data?"},
    {kCodecNoDecoding, "The current format does not support decoding."},
    {21, "Format error when YDecoding."},
    {kCodecNoYencEnd, "No '=yend' found when YDecoding."},
    {kCodecYencEscapeAtEnd, "Escape character found at end of line."},
    {kCodecBadCrc, "CRC check failed when YDecoding (Corrupt data)."},
    {kCodecUnknownFormat, "Output buffer length was not calculated."},
    {kCodecBadBase64, "Invalid character in base64 data."},
};

}  // namespace

const char* CodecErrorText(int code) {
    const auto* row = std::ranges::find(kCodecFailures, code, &Failure::code);
    return row == std::end(kCodecFailures) ? kEmptyText : row->text;
}

std::string CodecErrorText(int code, std::string_view fileName) {
    const bool isOfFile = code >= kCodecCannotCreate && code <= kCodecWriteFailed;
    return isOfFile ? DescribeFileFailure(CodecErrorText(code), fileName) : CodecErrorText(code);
}
