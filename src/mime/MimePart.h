// One part of a MimeMessage: what its headers say, and where its content is.
#pragma once

#include <cstdint>
#include <string_view>

#include "mime/TransferEncoding.h"
#include "runtime/ByteString.h"
#include "runtime/io/HostStream.h"

struct MimePart {
    // Replaces `headers` by lines made of the fields. No field can add a line of its own.
    [[nodiscard]] int BuildHeaders(bool japanese, std::string_view charset);

    TransferEncoding encoding = TransferEncoding::SevenBit;
    std::int64_t size = 0;  // of the content; for a parsed part an estimate until it is decoded
    // Where the encoded content of a parsed part lies in its source.
    std::int64_t dataOffset = 0;
    std::int64_t rawLength = 0;

    ByteString contentType;
    ByteString contentTypeAttr;  // its parameters
    ByteString contentId;
    ByteString contentDisposition;
    ByteString contentDispositionAttr;
    ByteString filename;  // a stranger's text after a parse, unless "SanitizeFilename" is on
    ByteString name;
    ByteString headers;  // every line ends with CR LF; the empty line is not included

    // Building takes the first of these three that is set. Decoding fills one of the outer two.
    ByteString decodingFile;
    HostStream* stream = nullptr;  // borrowed; read from where it stands, and 5 at its end
    ByteString data;
};
