/*
 * Cuts input that comes in blocks of any size into lines for DecodeLine, and calls Finish after
 * the last block. started_ carries an unfinished line from call to call; it is kept shorter than
 * kLongestLine, so `room` stays above zero and the loop advances.
 */
#include "runtime/codec/LineCodec.h"

int LineCodec::EndLine(std::string_view line, ByteString& output) {
    if (!started_.IsEmpty()) {
        RETURN_IF_ERROR(started_.Append(line));
        line = started_.View();
    }
    if (line.ends_with('\r')) {
        line.remove_suffix(1);
    }
    const int result = DecodeLine(line, output);
    // Cleared only after DecodeLine, because `line` may point into this buffer.
    RETURN_IF_ERROR(started_.SetLength(0));
    return result;
}

int LineCodec::Update(std::string_view input, bool last, ByteString& output) {
    while (!input.empty()) {
        const std::size_t room = static_cast<std::size_t>(kLongestLine - started_.Length());
        const std::size_t lineEnd = input.substr(0, room).find('\n');
        if (lineEnd != std::string_view::npos) {
            RETURN_IF_ERROR(EndLine(input.substr(0, lineEnd), output));
            input.remove_prefix(lineEnd + 1);
        } else if (input.size() >= room) {
            RETURN_IF_ERROR(EndLine(input.substr(0, room), output));
            input.remove_prefix(room);
        } else {
            RETURN_IF_ERROR(started_.Append(input));
            break;
        }
    }
    if (!last) {
        return 0;
    }
    if (!started_.IsEmpty()) {
        // The last line may lack its line end.
        RETURN_IF_ERROR(EndLine({}, output));
    }
    return Finish();
}
