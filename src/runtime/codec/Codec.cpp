#include "runtime/codec/Codec.h"

#include "runtime/encoder/CodecStream.h"

namespace {

// What one step takes from the input: its output still lies in the cache when it is written.
constexpr std::size_t kBlockSize = 65536;

int MoveToNextPart(Codec& codec, CodecStream& output) {
    ByteString trailer;
    ByteString header;
    RETURN_IF_ERROR(codec.BreakPart(trailer, header));
    RETURN_IF_ERROR(output.WriteString(trailer.View()));
    RETURN_IF_ERROR(output.NextPart());
    return output.WriteString(header.View());
}

int ConvertBlock(Codec& codec, std::string_view block, CodecStream& output, ByteString& converted) {
    RETURN_IF_ERROR(converted.SetLength(0));
    const int result = codec.Update(block, block.empty(), converted);
    // What came out before a failure is good.
    RETURN_IF_ERROR(output.WriteString(converted.View()));
    return result;
}

// An input that failed must not get the end of a complete one, so both loops look at its error
// before they tell the codec that nothing follows.

int ConvertToOnePart(Codec& codec, CodecStream& input, CodecStream& output) {
    ByteString converted;
    bool last = false;
    while (!last) {
        const std::string_view block = input.Peek().substr(0, kBlockSize);
        RETURN_IF_ERROR(input.Error());
        last = block.empty();
        RETURN_IF_ERROR(ConvertBlock(codec, block, output, converted));
        input.Consume(block.size());
    }
    return 0;
}

int ConvertToParts(Codec& codec, CodecStream& input, CodecStream& output, const PartSplit& split) {
    ByteString block;
    ByteString converted;
    bool last = false;
    while (!last) {
        RETURN_IF_ERROR(block.SetLength(split.blockSize));
        RETURN_IF_ERROR(block.SetLength(input.Read(block.Data(), split.blockSize)));
        RETURN_IF_ERROR(input.Error());
        last = block.IsEmpty();
        if (!last && output.BytesDone() > static_cast<std::uint64_t>(split.limit)) {
            RETURN_IF_ERROR(MoveToNextPart(codec, output));
        }
        RETURN_IF_ERROR(ConvertBlock(codec, block.View(), output, converted));
    }
    return 0;
}

}  // namespace

int ConvertStream(Codec& codec, CodecStream& input, CodecStream& output, const PartSplit& split) {
    const int result = split.blockSize > 0 ? ConvertToParts(codec, input, output, split)
                                           : ConvertToOnePart(codec, input, output);
    input.SetRunning(result == 0);
    return result;
}

int CopyStream(CodecStream& input, CodecStream& output) {
    while (!input.Peek().empty()) {
        const std::string_view block = input.Peek().substr(0, kBlockSize);
        RETURN_IF_ERROR(output.WriteString(block));
        input.Consume(block.size());
    }
    return input.Error();
}
