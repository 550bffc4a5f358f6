// Any cutting gives the same reply lines.
#include "fuzz/Cutting.h"
#include "mail/LineCutter.h"
#include "mail/smtp/SmtpText.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    return CheckAnyCutting(data, size, [](auto next) {
        LineCutter cutter(32, LineCutter::LineEnd::AlsoLoneLf);
        std::string log;
        for (std::string_view block; next(block);) {
            // Empties the block before the next one is fetched, since one block can hold several
            // lines.
            for (LineCutter::Piece piece; cutter.Next(block, piece);) {
                const SmtpReplyLine line(piece.text);
                log += std::to_string(static_cast<int>(line.kind)) + ReversePath(line.text, "");
            }
        }
        // An unfinished last line is still in the cutter, and it too must not depend on the
        // cutting.
        return log.append(cutter.TakeRest().bytes);
    });
}
