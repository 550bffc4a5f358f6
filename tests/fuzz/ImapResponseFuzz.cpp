// Any cutting gives the same responses, and each of them can be read as a FETCH.
#include "fuzz/Cutting.h"
#include "mail/imap/ImapMessage.h"
#include "mail/imap/ImapResponseReader.h"

namespace {

using Step = ImapResponseReader::Step;

// Gives the subject and the number of parts, or "failed", so that the log also compares what was
// parsed from a response.
std::string DescribeFetch(std::string_view response) {
    ImapCursor words(response);
    // Passes the three words before the list, as in "* 12 FETCH (...)".
    words.Skip(3);
    ImapMessage message;
    // The depth is tested first, so a response nested too deeply never gets to ParseImapMessage.
    if (ImapResponseReader::IsNestedTooDeeply(response) ||
        ParseImapMessage(words.Next(), {.japanese = response.size() % 2 == 0}, message) != 0) {
        return "failed";
    }
    return std::string(message.subject.View()) + std::to_string(message.parts.size());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    return CheckAnyCutting(data, size, [](auto next) {
        ImapResponseReader reader;
        std::string log;
        for (std::string_view block;;) {
            const Step step = reader.Next(block);
            // The log ends when a response is too large or the input runs out, and what was read
            // until then still counts.
            if (step == Step::TooLarge || (step == Step::NeedsInput && !next(block))) {
                return log;
            }
            // The choice rests on the announced length alone, so it is the same for every cutting.
            if (step == Step::LiteralStart && reader.LiteralLength() % 2 == 1) {
                reader.PassLiteralThrough();
            } else if (step == Step::LiteralPiece) {
                // The bar marks the end of each piece, so the places where a literal is divided
                // must agree too.
                log.append(reader.Piece().bytes) += '|';
            } else if (step == Step::Response) {
                log.append(reader.Response()) += DescribeFetch(reader.Response());
            }
        }
    });
}
