// One raw, zlib or gzip stream in each direction, fed chunk by chunk. Reset starts new ones.
#pragma once

#include <string_view>

#include "mime/compress/ArchiveBase.h"
#include "mime/compress/Decompressor.h"
#include "mime/compress/DeflateState.h"

inline constexpr EventType kCompressedDataEvent{"CompressedData",
                                                {{"Data", EventParameterKind::Bytes}}};
inline constexpr EventType kDecompressedDataEvent{"DecompressedData",
                                                  {{"Data", EventParameterKind::Bytes}}};

class DeflateArchive : public ArchiveBase {
public:
    // What the chunk gives, which may be nothing before the final one; valid until the next call in
    // the same direction.
    [[nodiscard]] int CompressChunk(std::string_view bytes, bool isFinal, std::string_view& output);
    // The same, with the output in events only.
    [[nodiscard]] int Deflate(std::string_view bytes, bool isFinal);

    // 204 for a bad header, 101 for damaged data or a wrong check value. The stream was whole only
    // if IsFinished holds after its last chunk. The first form keeps all that the chunk gives, a
    // thousand times its size at worst; the second gives it in events of at most 64 KiB.
    [[nodiscard]] int DecompressChunk(std::string_view bytes, std::string_view& output);
    [[nodiscard]] int Decompress(std::string_view bytes);
    bool IsFinished() const { return inflater_.IsFinished(); }

    DeflateFormat format = DeflateFormat::Raw;  // counts when a stream starts

protected:
    void ResetFields() override;

private:
    int RunDeflate(std::string_view bytes, bool isFinal, bool keeps);
    int WriteHeader(const ByteSink& sink) const;
    int RunInflate(std::string_view bytes, bool keeps);
    ByteSink MakeSink(const EventType& event, ByteString& output, bool keeps);

    DeflateState deflater_;
    Decompressor inflater_;
    bool inflaterStarted_ = false;
    ByteString deflated_;
    ByteString inflated_;
};
