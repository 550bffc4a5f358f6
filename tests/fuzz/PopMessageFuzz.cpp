// Any cutting gives the same lines, and leaves the same bytes behind the message.
#include "fuzz/Cutting.h"
#include "mail/pop/PopMessageReader.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    return CheckAnyCutting(data, size, [](auto next) {
        PopMessageReader reader(8);
        std::string log;
        std::string_view block;
        for (PopMessageReader::Item item;;) {
            // False means that the block is used up. If no other follows, the message never ended,
            // and the lines so far are the result.
            if (!reader.Next(block, item)) {
                if (!next(block)) {
                    return log;
                }
            } else if (item.kind == PopMessageReader::Kind::End) {
                break;
            } else {
                log.append(item.line.bytes) += std::to_string(static_cast<int>(item.kind));
            }
        }
        // The reader leaves the bytes behind the end in block, so these are logged before any
        // further block is fetched.
        do {
            log += block;
        } while (next(block));
        return log;
    });
}
