// The content types and encodings that attachments get by their extension.
#pragma once

#include <string_view>

#include "mime/TransferEncoding.h"
#include "runtime/ByteString.h"

struct FileType {
    std::string_view extension;
    TransferEncoding encoding;
    std::string_view contentType;
};

// By the text behind the last "." of the name, in any case; null when the table lacks it.
const FileType* FindFileType(std::string_view fileName);
// The same as the texts of two headers, which stay as they are without a match.
[[nodiscard]] int ContentTypeForFileName(std::string_view fileName, ByteString& contentType,
                                         ByteString& encoding);

// FileNameOf for a Shift-JIS path, where the second byte of a character may look like a backslash.
std::string_view PathFileNameDbcs(std::string_view path);
