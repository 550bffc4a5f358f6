// Wraps its source in a CompressedData (RFC 3274).
#pragma once

#include "mime/compress/DeflateArchive.h"
#include "mime/smime/streams/CmsFramingStream.h"

class CompressInputStream : public CmsFramingStream {
public:
    CompressInputStream() : CmsFramingStream("Compression complete") {}

    // Once. The prefix is compressed ahead of the source.
    [[nodiscard]] int Init(std::unique_ptr<InputStream> source, std::string_view prefix);

private:
    int Convert(std::string_view input, bool last, std::string_view& output) override;
    int WriteTrailer(DerWriter& writer) override;

    DeflateArchive compressor_;
};
