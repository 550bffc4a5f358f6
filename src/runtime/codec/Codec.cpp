#include "runtime/codec/Codec.h"

#include "runtime/CodecStream.h"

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

int Convert(Codec& codec, CodecStream& input, CodecStream& output, const PartSplit& split) {
    const bool splits = split.limit > 0;
    const std::size_t blockSize = splits ? static_cast<std::size_t>(split.blockSize) : kBlockSize;
    ByteString converted;
    bool last = false;
    while (!last) {
        const std::string_view block = input.Peek().substr(0, blockSize);
        // An input that failed must not get the end of a complete one.
        RETURN_IF_ERROR(input.Error());
        last = block.empty();
        RETURN_IF_ERROR(converted.SetLength(0));
        const int result = codec.Update(block, last, converted);
        input.Consume(block.size());
        if (splits && !converted.IsEmpty() &&
            output.BytesDone() > static_cast<std::uint64_t>(split.limit)) {
            RETURN_IF_ERROR(MoveToNextPart(codec, output));
        }
        // What came out before a failure is good.
        RETURN_IF_ERROR(output.WriteString(converted.View()));
        RETURN_IF_ERROR(result);
    }
    return 0;
}

}  // namespace

int ConvertStream(Codec& codec, CodecStream& input, CodecStream& output, const PartSplit& split) {
    const int result = Convert(codec, input, output, split);
    input.SetRunning(result == 0);
    return result;
}
