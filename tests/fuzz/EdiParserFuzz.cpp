// Any input in any standard: however it is cut into blocks, the events, findings and counts are the
// same, and every value can be read.
#include <cstdlib>

#include "edi/ParserLog.h"

namespace {

std::string Read(StandardId standard, std::string_view input, std::size_t blockLength, bool lax) {
    ParserLog log(standard);
    log.detailed = true;
    log.parser.allowShortIsa = lax;
    log.parser.allowTrailingSeparator = lax;
    (void)log.Parse(input, [blockLength] { return blockLength; });
    return log.log + log.findings + log.owner.LastErrorText();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr StandardId kStandards[] = {StandardId::X12, StandardId::Edifact,
                                         StandardId::Tradacoms, StandardId::Vda, StandardId::Hl7};
    if (size < 2) {
        return 0;
    }
    const StandardId standard = kStandards[data[0] % std::size(kStandards)];
    const bool lax = data[0] >= 128;
    const std::string_view input(reinterpret_cast<const char*>(data) + 2, size - 2);
    const std::string whole = Read(standard, input, std::string_view::npos, lax);
    if (Read(standard, input, 1, lax) != whole ||
        Read(standard, input, 1 + data[1], lax) != whole) {
        std::abort();
    }
    return 0;
}
