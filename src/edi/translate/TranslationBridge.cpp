// What the parser reports is raised as an event, and then replayed on the writer.
#include "edi/schema/SchemaModel.h"
#include "edi/translate/EdiTranslatorCore.h"

namespace {

constexpr Failure kOtherStandard{1099,
                                 "The document belongs to another EDI standard than the output."};
constexpr Failure kOutsideInterchange{
    1010, "Invalid input: Document contains an envelope segment outside an interchange."};
constexpr Failure kNoOpenTransaction{1010, "There is no open transaction set"};

// The standard itself, or the one that the XML or JSON form carries.
EdiStandard& EnvelopeOf(EdiStandard& standard) {
    EdiStandard* inner = standard.GetInnerStandard();
    return inner == nullptr ? standard : *inner;
}

// The separators that an ISA names, where their bytes are free in the output.
EdiDelimiters TakeNamedByIsa(const EdiDelimiters& delimiters, const EdiDelimiters& named) {
    EdiDelimiters taken = delimiters;
    for (const auto separator :
         {&EdiDelimiters::componentSeparator, &EdiDelimiters::repetitionSeparator}) {
        const char byte = named.*separator;
        if (byte != '\0' && byte != taken.elementSeparator && !taken.IsSegmentTerminator(byte)) {
            taken.*separator = byte;
        }
    }
    if (taken.componentSeparator != taken.repetitionSeparator) {
        return taken;
    }
    taken.repetitionSeparator = '\0';
    return named.repetitionSeparator == '\0' ? taken : delimiters;
}

}  // namespace

// The writer has the text of its own failures, and the translator that of all others.
int EdiTranslatorCore::Replay(int code) {
    if (code == 0 || *writer_.LastErrorText() == '\0') {
        return code;
    }
    const ByteString text(writer_.LastErrorText());
    return ReportFailure(code, text.View());
}

// --- What the output takes over from the input ---

void EdiTranslatorCore::HandOverDelimiters() {
    if (parser_.DelimitersKnown() && writer_.IncludesServiceString() && !delimitersChanged_) {
        writer_.Standard().SetDelimiters(Standard().Delimiters());
        return;
    }
    if (fromEdi_) {
        return;
    }
    // Anew for each interchange: the header of the last one may have taken some away.
    EdiDelimiters delimiters =
        delimitersChanged_ ? OutputDelimiters() : writer_.Standard().Table().delimiters;
    const bool namesRepetition =
        delimitersChanged_ &&
        (repetitionNamed_ ||
         (parser_.DelimitersKnown() && Standard().Delimiters().repetitionSeparator != '\0'));
    if (!namesRepetition) {
        writer_.Standard().DropRepetitions(writer_.Standard().SyntaxVersion(), delimiters);
    }
    writer_.Standard().SetDelimiters(delimiters);
}

// What a header names holds, whatever else the document says, unless the host wants the usual ones.
void EdiTranslatorCore::HandOverNamedDelimiters(const EdiSegment& header) {
    EdiStandard& output = writer_.Standard();
    if (fromEdi_ || delimitersChanged_ || header.ElementCount() < 2) {
        return;
    }
    EdiDelimiters delimiters = output.Delimiters();
    const bool takesAll = writer_.IncludesServiceString();
    if (takesAll && output.Id() == StandardId::X12 &&
        output.IsTag(Envelope::InterchangeHeader, header.Tag())) {
        delimiters = TakeNamedByIsa(delimiters, output.NamedBy(header, delimiters));
    } else if (output.Id() == StandardId::Hl7) {
        const EdiDelimiters named = output.NamedBy(header, delimiters);
        EdiDelimiters others = named;
        others.subComponentSeparator = delimiters.subComponentSeparator;
        // A later message may have its bytes in other roles than those that the document tells.
        const char separator = named.subComponentSeparator;
        if (takesAll && (!parser_.DelimitersKnown() || others == delimiters)) {
            delimiters = named;
        } else if (separator == '\0' || (!delimiters.EndsComponent(separator) &&
                                         separator != delimiters.releaseCharacter)) {
            delimiters.subComponentSeparator = separator;
        }
    }
    output.SetDelimiters(delimiters);
}

// --- Envelopes ---

// The writer would end what is still open inside that level, and so give a transaction that was cut
// off a correct trailer. Where the data has no trailers, the parser has ended the level before.
int EdiTranslatorCore::CheckOpenLevel(EdiWriter::Level innermost) {
    using Level = EdiWriter::Level;
    const Level open = writer_.OpenLevel();
    if (open > innermost) {
        return ReportFailure(open == Level::Transaction ? kOpenTransaction
                             : open == Level::Group     ? kOpenGroup
                                                        : kOpenInterchange);
    }
    return open == Level::None && innermost != Level::None ? ReportFailure(kOutsideInterchange) : 0;
}

int EdiTranslatorCore::CopyHeader(const EdiSegment& header) {
    HandOverNamedDelimiters(header);
    RETURN_IF_ERROR(Replay(writer_.CopyElements(header, Rules())));
    return Replay(writer_.NameDelimiters(Isa11IsSeparator()));
}

int EdiTranslatorCore::StartInterchange(EdiSegment& header) {
    RETURN_IF_ERROR(CheckOpenLevel(EdiWriter::Level::None));
    ByteString controlNumber;
    RETURN_IF_ERROR(Standard().GetInterchangeControlNumber(header, controlNumber));
    if (EnvelopeOf(Standard()).Id() != EnvelopeOf(writer_.Standard()).Id()) {
        return ReportFailure(kOtherStandard);
    }
    EnvelopeOf(writer_.Standard()).SetSyntaxVersion(EnvelopeOf(Standard()).SyntaxVersion());
    RETURN_IF_ERROR(EdiInputEngine::StartInterchange(header));
    HandOverDelimiters();
    RETURN_IF_ERROR(Replay(writer_.StartInterchangeHeader("")));
    return writer_.Standard().HasHeaderInData() ? CopyHeader(header) : 0;
}

int EdiTranslatorCore::StartFunctionalGroup(EdiSegment& header) {
    RETURN_IF_ERROR(CheckOpenLevel(EdiWriter::Level::Interchange));
    ByteString controlNumber;
    RETURN_IF_ERROR(Standard().GetGroupControlNumber(header, controlNumber));
    RETURN_IF_ERROR(EdiInputEngine::StartFunctionalGroup(header));
    RETURN_IF_ERROR(Replay(writer_.StartFunctionalGroupHeader()));
    return CopyHeader(header);
}

int EdiTranslatorCore::StartTransaction(EdiSegment& header) {
    RETURN_IF_ERROR(CheckOpenLevel(EdiWriter::Level::Group));
    RETURN_IF_ERROR(EdiInputEngine::StartTransaction(header));
    ByteString type;
    RETURN_IF_ERROR(Standard().GetTransactionType(header, type));
    writer_.Standard().SetVersion(Standard().GetVersion().View());
    RETURN_IF_ERROR(Replay(writer_.StartTransactionHeader(type.View())));
    return writer_.Standard().HasTransactionHeader() ? CopyHeader(header) : 0;
}

// The writer builds the trailers of EDI from its counts. In the XML and JSON forms those of the
// input stand as segments; and whoever sends a trailer with data of its own wants it kept.
int EdiTranslatorCore::CopyTrailer(EdiSegment& trailer, bool standardHasOne) {
    return (fromEdi_ && includeFooters_ && standardHasOne) ||
                   EnvelopeOf(Standard()).SegmentHasElements(trailer)
               ? WriteSegment(trailer, true)
               : 0;
}

int EdiTranslatorCore::EndTransaction(EdiSegment& trailer) {
    if (writer_.OpenLevel() != EdiWriter::Level::Transaction) {
        return ReportFailure(kNoOpenTransaction);
    }
    RETURN_IF_ERROR(EdiInputEngine::EndTransaction(trailer));
    RETURN_IF_ERROR(CopyTrailer(trailer, Standard().HasTransactionTrailer()));
    return Replay(writer_.EndTransaction());
}

int EdiTranslatorCore::EndFunctionalGroup(EdiSegment& trailer) {
    RETURN_IF_ERROR(CheckOpenLevel(EdiWriter::Level::Group));
    RETURN_IF_ERROR(EdiInputEngine::EndFunctionalGroup(trailer));
    RETURN_IF_ERROR(CopyTrailer(trailer, true));
    return Replay(writer_.EndFunctionalGroup());
}

int EdiTranslatorCore::EndInterchange(EdiSegment& trailer) {
    RETURN_IF_ERROR(CheckOpenLevel(EdiWriter::Level::Interchange));
    RETURN_IF_ERROR(EdiInputEngine::EndInterchange(trailer));
    RETURN_IF_ERROR(CopyTrailer(trailer, Standard().HasInterchangeTrailer()));
    RETURN_IF_ERROR(Replay(writer_.EndInterchange()));
    writer_.RepeatServiceString();
    return 0;
}

// --- Loops and segments ---

int EdiTranslatorCore::StartLoop(std::string_view name) {
    RETURN_IF_ERROR(EdiInputEngine::StartLoop(name));
    return Replay(writer_.StartLoop(name));
}

int EdiTranslatorCore::EndLoop() {
    RETURN_IF_ERROR(EdiInputEngine::EndLoop());
    return Replay(writer_.EndLoop());
}

int EdiTranslatorCore::Segment(EdiSegment& segment) {
    RETURN_IF_ERROR(EdiInputEngine::Segment(segment));
    return WriteSegment(segment, false);
}

int EdiTranslatorCore::WriteSegment(EdiSegment& segment, bool isTrailer) {
    const RenamingRules* rules = Rules();
    const std::string* found =
        rules == nullptr ? nullptr : rules->FindSegment(segment.GetTag(), segment.Tag());
    if (found != nullptr && found->empty()) {
        return 0;
    }
    // The rules may change while the writer raises events.
    const std::string newTag = found == nullptr ? std::string() : *found;
    return Replay(writer_.CopySegment(segment, newTag, isTrailer, rules));
}
