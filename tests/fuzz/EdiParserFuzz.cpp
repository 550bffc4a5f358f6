// Any input in any standard: however it is cut into blocks, the events, findings and counts are the
// same, and every value can be read. And where nothing fails, is reported or is left over, every
// byte that says something is in the segment that was delivered for it.
#include <cstdlib>
#include <map>

#include "edi/ParserLog.h"
#include "runtime/text/TextHelpers.h"

namespace {

std::string Read(StandardId standard, std::string_view input, std::size_t blockLength, bool lax) {
    ParserLog log(standard);
    log.detailed = true;
    log.parser.allowShortIsa = lax;
    log.parser.allowTrailingSeparator = lax;
    (void)log.Parse(input, [blockLength] { return blockLength; });
    return log.log + log.findings + log.owner.LastErrorText();
}

struct Delivered {
    std::string text;  // tags and values
    EdiDelimiters delimiters;
    bool endsInterchange = false;
};

// Keeps what was delivered by the place in the input where it ended.
class DeliveryLog : public ParserLog {
public:
    using ParserLog::ParserLog;

    int StartInterchange(EdiSegment& s) override { return Keep(s); }
    int EndInterchange(EdiSegment& s) override { return Keep(s, true); }
    int StartFunctionalGroup(EdiSegment& s) override { return Keep(s); }
    int EndFunctionalGroup(EdiSegment& s) override { return Keep(s); }
    int StartTransaction(EdiSegment& s) override { return Keep(s); }
    int EndTransaction(EdiSegment& s) override { return Keep(s); }
    int Segment(EdiSegment& s) override { return Keep(s); }

    std::map<std::size_t, Delivered> delivered;

private:
    int Keep(const EdiSegment& segment, bool endsInterchange = false) {
        // The headers and trailers that the parser builds have no element, nor has a line of text.
        if (segment.ElementCount() > 0 || standard->Classify(segment.Tag()) == Envelope::None) {
            Delivered& kept = delivered[parser.BytesParsed(true)];
            kept = {kept.text + ShowSegment(segment), segment.Delimiters(), endsInterchange};
        }
        return 0;
    }
};

// Of HL7: a first line that is no header, and lines of up to three bytes. The last line is that of
// a delivered segment, if there is one.
std::string_view SkipDroppedLines(std::string_view text, bool isFirst, bool hasSegment = true) {
    for (;; isFirst = false) {
        text = SkipFiller(text);
        const std::size_t end = text.find_first_of("\r\n");
        if (end == std::string_view::npos || (hasSegment && SkipFiller(text.substr(end)).empty()) ||
            (!isFirst && Trimmed(text.substr(0, end)).size() > 3)) {
            return text;
        }
        text.remove_prefix(end);
    }
}

// The length of what the text begins with and need not be delivered; 0 for a byte that must.
std::size_t SyntaxLength(std::string_view text, const EdiDelimiters& delimiters) {
    if (delimiters.escapeStyle == EscapeStyle::Hl7 && text[0] == delimiters.releaseCharacter) {
        for (const std::string_view name : {"F", "S", "T", "R", "E", "X0D", "X0A"}) {
            if (text.substr(1).starts_with(std::string(name) + text[0])) {
                return name.size() + 1;
            }
        }
    }
    const bool isMark = kByteOrderMark.find(text[0]) != std::string_view::npos;
    return isMark || IsFillerByte(text[0]) || delimiters.IsAnyDelimiter(text[0]) ? 1 : 0;
}

bool HoldsAllOf(const Delivered& delivered, std::string_view text) {
    std::size_t at = 0;
    while (!text.empty()) {
        const std::size_t syntax = SyntaxLength(text, delivered.delimiters);
        if (syntax == 0 && (at = delivered.text.find(text[0], at)) == std::string::npos) {
            return false;
        }
        at += syntax == 0 ? 1 : 0;
        text.remove_prefix(std::max<std::size_t>(syntax, 1));
    }
    return true;
}

bool LosesSomethingInSilence(StandardId standard, std::string_view input, bool lax) {
    DeliveryLog log(standard);
    log.parser.allowShortIsa = lax;
    if (log.Parse(input) != 0 || !log.findings.empty() || log.parser.HasPendingText()) {
        return false;
    }
    std::size_t start = 0;
    bool awaitsHeader = true;
    for (const auto& [end, delivered] : log.delivered) {
        std::string_view text = input.substr(start, end - start);
        if (standard == StandardId::Hl7) {
            text = SkipDroppedLines(text, awaitsHeader);
        } else if (standard == StandardId::Edifact && SkipFiller(text).starts_with("UNA") &&
                   awaitsHeader) {
            text = SkipFiller(text).substr(9);
        }
        if (!HoldsAllOf(delivered, text)) {
            return true;
        }
        start = end;
        awaitsHeader = delivered.endsInterchange;
    }
    const std::string_view rest = input.substr(start);
    return !SkipFiller(standard == StandardId::Hl7 ? SkipDroppedLines(rest, false, false) : rest)
                .empty();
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
        Read(standard, input, 1 + data[1], lax) != whole ||
        LosesSomethingInSilence(standard, input, lax)) {
        std::abort();
    }
    return 0;
}
