// Documents of all standards go to XML or JSON and back, with handlers that call the translator.
// Where no call failed or warned, every value is back in its place, as readers see it; and what
// came back once is stable: a second round trip changes no byte. The form itself is then damaged
// and read again.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>

#include "edi/ParserLog.h"
#include "edi/translate/EdiTranslatorCore.h"
#include "platform/text/text.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr const char* kRequests[] = {
    "IncludeFooters=False",
    "IncludeEmptyElements=False",
    "ExpandQualifierValues=True",
    "UseXMLComments=True",
    "CrossFieldValidationEnabled=True",
    "IncludeUNA=False",
    "StrictSchemaValidation=No",
    "EDIStandard=1",
    "ElementDelimiter=:",
    "RenamingRulesData=BEG:X\n",
    "AllowShortISA=True",
    "Namespace=",
};

class Translator : public EdiTranslatorCore, private EventSink {
public:
    Translator(StandardId standard, int from, int to, unsigned seed)
        : EdiTranslatorCore(standard), random_(seed) {
        SetSink(this);
        SetSuffix(standard == StandardId::Vda ? 2 : 0);  // without one, records would run together
        SetInputFormat(from);
        SetOutputFormat(to);
        const char* reply = nullptr;
        (void)ConfigText("PreserveWhitespace=True", reply);
        (void)ConfigText("AllowShortISA=True", reply);
    }
    bool acts = false;
    int warnings = 0;

    bool Run(std::string_view input) { return SetInputText(input) == 0 && Translate() == 0; }

private:
    int OnEvent(const EventType& type, std::span<EventArgument>) override {
        warnings += std::string_view(type.name) == "Warning" ? 1 : 0;
        if (acts && ++events_ < 100) {
            Act();
        }
        return 1;
    }

    void Act() {
        const char* reply = nullptr;
        switch (random_() % 8) {
            case 0:
                return (void)Translate();
            case 1:
                return (void)Reset();
            case 2:
                return (void)LoadSchema(TEST_DATA "/edi/schemas/850.sef");
            case 3:
                return (void)SetInputData("ISA");
            case 4:
                return (void)AddRenamingRule("PO1:Line");
            case 5:
                return (void)LoadRenamingRules("");
            default:
                return (void)ConfigText(kRequests[random_() % std::size(kRequests)], reply);
        }
    }

    std::minstd_rand random_;
    int events_ = 0;
};

// Every value that a reader sees, with its place. What a header says about delimiters is none, nor
// is what fills an ISA, and trailers are counted anew.
class ValueLog : public ParserLog {
public:
    explicit ValueLog(StandardId id) : ParserLog(id) {
        standard->SetRepetitionFlag(true);
        parser.allowShortIsa = true;
    }

    int StartInterchange(EdiSegment& s) override { return Keep(s); }
    int EndInterchange(EdiSegment& s) override { return KeepTrailer(s); }
    int StartFunctionalGroup(EdiSegment& s) override { return Keep(s); }
    int EndFunctionalGroup(EdiSegment& s) override { return KeepTrailer(s); }
    int StartTransaction(EdiSegment& s) override { return Keep(s); }
    int EndTransaction(EdiSegment& s) override { return KeepTrailer(s); }
    int Segment(EdiSegment& s) override { return Keep(s); }

    std::string values;

private:
    int KeepTrailer(const EdiSegment& segment) {
        if (standard->SegmentHasElements(segment)) {
            return Keep(segment);
        }
        values.append(segment.Tag()) += "\n";
        return 0;
    }
    int Keep(const EdiSegment& segment) {
        EdiSegment shown(segment);
        const bool isIsa = segment.Tag() == "ISA";
        const bool isHl7 = standard->Id() == StandardId::Hl7 &&
                           standard->Classify(segment.Tag()) <= Envelope::TransactionHeader;
        for (const int index : {isIsa ? 10 : 0, isIsa ? 15 : 1}) {
            if ((isIsa || isHl7) && index < segment.ElementCount()) {
                (void)shown.SetElementValue(index, "");
            }
        }
        for (int i = 0; isIsa && i < segment.ElementCount(); ++i) {
            (void)shown.SetElementValue(i, Trimmed(std::string(shown.ValueAt(i))));
        }
        values += ShowSegment(shown) + "\n";
        return 0;
    }
};

void CheckValues(StandardId standard, std::string_view before, std::string_view after) {
    ValueLog expected(standard);
    ValueLog found(standard);
    const int code = expected.Parse(before);
    // HL7 writers take a text that looks like the escape of a line end for one.
    if (standard == StandardId::Hl7 && expected.values.find("X0") != std::string::npos) {
        return;
    }
    if (code != 0 || found.Parse(after) != 0 || expected.values != found.values) {
        std::fprintf(stderr, "\n%s\n%s\n", expected.values.c_str(), found.values.c_str());
        std::abort();
    }
}

// The forms cannot show every byte, and letters or digits as delimiters cut tags and counts.
bool IsReasonable(std::string_view text, const EdiDelimiters& delimiters) {
    for (const char byte : {delimiters.elementSeparator, delimiters.componentSeparator,
                            delimiters.subComponentSeparator, delimiters.repetitionSeparator,
                            delimiters.releaseCharacter, delimiters.segmentTerminator}) {
        if (IsAsciiLetter(byte) || IsAsciiDigit(byte)) {
            return false;
        }
    }
    return std::all_of(text.begin(), text.end(), [](char byte) {
        return (byte >= ' ' && byte <= '~') || byte == '\r' || byte == '\n';
    });
}

// Whatever came in, result 0 means characters that the form can hold.
void CheckCharacters(std::string_view text) {
    const auto isControl = [](char byte) {
        return byte >= 0 && byte < ' ' && byte != '\t' && byte != '\n';
    };
    if (platform::ValidUtf8Length(text) != text.size() || std::ranges::any_of(text, isControl)) {
        std::abort();
    }
}

std::string Damage(std::string text, std::minstd_rand& random) {
    for (int i = 0; i < 3 && !text.empty(); ++i) {
        const std::size_t at = random() % text.size();
        const std::size_t length = random() % 16;
        const std::string piece = text.substr(random() % text.size(), length);
        random() % 2 == 0 ? text.insert(at, piece) : text.replace(at, length, piece);
    }
    return text;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr StandardId kStandards[] = {StandardId::X12, StandardId::Edifact,
                                         StandardId::Tradacoms, StandardId::Vda, StandardId::Hl7};
    constexpr int kFormats[] = {3, 2, 4, 5, 6};
    if (size < 3) {
        return 0;
    }
    const StandardId standard = kStandards[data[0] % std::size(kStandards)];
    const int format = kFormats[data[0] % std::size(kFormats)];
    const int form = data[1] % 2;
    const unsigned seed = data[0] * 256U + data[1] + 1;
    std::string_view text(reinterpret_cast<const char*>(data) + 2, size - 2);

    Translator acting(standard, text[0] == '<' ? 0 : text[0] == '{' ? 1 : format, form, seed);
    acting.acts = true;
    (void)acting.Run(text);

    Translator there(standard, format, form, seed);
    Translator back(standard, form, format, seed);
    if (!there.Run(text)) {
        return 0;
    }
    CheckCharacters(there.GetOutputData().View());
    std::minstd_rand random(seed);
    const std::string damaged = Damage(std::string(there.GetOutputData().View()), random);
    if (back.Run(there.GetOutputData().View()) &&
        IsReasonable(text, there.Standard().Delimiters())) {
        const std::string once(back.GetOutputData().View());
        const bool isSound = there.warnings + back.warnings == 0;
        if (isSound) {
            CheckValues(standard, text, once);
        }
        // A line end before an object of a wrong length may be taken for a part of it, or not.
        if ((isSound || text.find("UNO") == std::string_view::npos) && there.Run(once) &&
            back.Run(there.GetOutputData().View()) && back.GetOutputData().View() != once) {
            std::fprintf(stderr, "\n%s\n%s\n", once.c_str(), back.GetOutputData().Data());
            std::abort();
        }
    }
    if (back.Run(damaged) && back.GetOutputData().View().find('\0') != std::string_view::npos) {
        std::abort();
    }
    return 0;
}
