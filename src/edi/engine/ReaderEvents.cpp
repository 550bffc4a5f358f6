// What the parser reports goes into the document tree first, so that a handler finds it there.
#include "edi/engine/EdiEvents.h"
#include "edi/engine/EdiReader.h"
#include "edi/schema/SchemaModel.h"

namespace {

// The code of a control number lookup that StartFunctionalGroup reports as a missing number; it
// returns other codes unchanged.
constexpr int kNoElement = 1011;

// A trailer without elements counts as 0, and "SE*4*0001" gives 4. The number goes to the handler
// as it was sent; it is not compared here with what was read.
int CountIn(const EdiSegment& trailer) {
    const EdiElement count = trailer.GetElement(0);
    return count ? StrToInt(count.Value().data()) : 0;
}

// Looks at the direct parent only and gives an empty name for a segment without definition or
// outside a loop. The view points into the schema node, so it must not be kept longer than the
// schema.
std::string_view LoopOf(const EdiSegment& segment) {
    const SchemaSegment* definition = segment.Definition();
    const SchemaNode* parent = definition == nullptr ? nullptr : definition->Parent();
    return parent != nullptr && parent->Kind() == SchemaNodeKind::Loop
               ? std::string_view(parent->name)
               : std::string_view();
}

}  // namespace

// The position is the one behind the last element present: "IEA*1" has one element, so the missing
// number is reported at 2. When Report returns an error, the callers pass it on and don't raise
// their event.
int EdiReader::ReportMissingControlNumber(const EdiSegment& segment, std::string_view text,
                                          std::string_view interchangeCode) {
    return Report({.code = 10,
                   .text = text,
                   .segmentNumber = segment.Number(),
                   .segmentTag = segment.Tag(),
                   .interchangeCode = interchangeCode,
                   .elementCode = "1",
                   .elementPosition = segment.ElementCount() + 1});
}

// Runs before the control numbers are read and the event is raised. The level therefore counts as
// open, and its container is in the tree, even if the caller then fails.
void EdiReader::OpenLevel(DomNodeKind kind, bool& isOpen, EdiSegment& header) {
    isOpen = true;
    lastSegment_ = &header;
    if (BuildsTree()) {
        tree_.StartContainer(kind, header, buildDom_);
    }
}

// Closes the level before it looks for the control number, so a failure leaves neither the flag
// nor the container open. Whatever code the lookup fails with, the result is the report of a
// missing number.
int EdiReader::CloseLevel(DomNodeKind kind, bool& isOpen, EdiSegment& trailer, const char* missing,
                          ByteString& controlNumber) {
    isOpen = false;
    lastSegment_ = &trailer;
    if (BuildsTree()) {
        tree_.EndContainer(kind);
    }
    return Standard().GetTrailerControlNumber(trailer, controlNumber) == 0
               ? 0
               : ReportMissingControlNumber(trailer, missing);
}

int EdiReader::StartInterchange(EdiSegment& header) {
    OpenLevel(DomNodeKind::Interchange, interchangeOpen_, header);
    ByteString controlNumber;
    if (Standard().GetInterchangeControlNumber(header, controlNumber) != 0) {
        RETURN_IF_ERROR(ReportMissingControlNumber(header, "IX Control Number is missing."));
    }
    RaiseEvent(edi_events::kStartInterchange, header.Tag(), controlNumber, parser_.FullSegment());
    return 0;
}

int EdiReader::StartFunctionalGroup(EdiSegment& header) {
    OpenLevel(DomNodeKind::Group, groupOpen_, header);
    ByteString controlNumber;
    const int code = Standard().GetGroupControlNumber(header, controlNumber);
    if (code == kNoElement) {
        // Report gets its own copy of the text, which then doesn't depend on the last error
        // staying unchanged.
        const ByteString text(LastErrorText());
        RETURN_IF_ERROR(ReportMissingControlNumber(header, text.View(), "024"));
    } else if (code != 0) {
        return code;
    }
    RaiseEvent(edi_events::kStartFunctionalGroup, header.Tag(), controlNumber,
               parser_.FullSegment());
    return 0;
}

// Stricter than the other two headers: if the control number or the type can't be read, the code
// is returned at once and no event is raised. The level stays open in that case.
int EdiReader::StartTransaction(EdiSegment& header) {
    OpenLevel(DomNodeKind::Transaction, transactionOpen_, header);
    ByteString controlNumber;
    ByteString type;
    RETURN_IF_ERROR(Standard().GetTransactionControlNumber(header, controlNumber));
    RETURN_IF_ERROR(Standard().GetTransactionType(header, type));
    RaiseEvent(edi_events::kStartTransaction, header.Tag(), controlNumber, type,
               parser_.FullSegment());
    return 0;
}

// A loop has no segment of its own here, so lastSegment_ keeps the one before. Without a tree, a
// handler that asks for the current segment gets that one.
int EdiReader::StartLoop(std::string_view name) {
    if (BuildsTree()) {
        tree_.StartLoop(name);
    }
    RaiseEvent(edi_events::kStartLoop, name);
    return 0;
}

int EdiReader::Segment(EdiSegment& segment) {
    // Set even when a tree is built, because the mode can change between events and CurrentSegment
    // needs it without a tree.
    lastSegment_ = &segment;
    if (BuildsTree()) {
        tree_.AddSegment(segment);
    }
    RaiseEvent(edi_events::kSegment, segment.Tag(), segment.GetTag(), LoopOf(segment),
               parser_.FullSegment());
    return 0;
}

// The event carries no name, so a host that needs it has to remember the names from StartLoop and
// pair them as a stack.
int EdiReader::EndLoop() {
    if (BuildsTree()) {
        tree_.EndLoop();
    }
    RaiseEvent(edi_events::kEndLoop);
    return 0;
}

// The container is closed by the time the handler runs, and a missing control number that Report
// lets pass doesn't hold back the event.
int EdiReader::EndTransaction(EdiSegment& trailer) {
    ByteString controlNumber;
    RETURN_IF_ERROR(CloseLevel(DomNodeKind::Transaction, transactionOpen_, trailer,
                               "TX End Control Number is missing.", controlNumber));
    RaiseEvent(edi_events::kEndTransaction, trailer.Tag(), controlNumber, CountIn(trailer),
               parser_.FullSegment());
    return 0;
}

// For "GE*1*7" the handler gets control number 7 and count 1.
int EdiReader::EndFunctionalGroup(EdiSegment& trailer) {
    ByteString controlNumber;
    RETURN_IF_ERROR(CloseLevel(DomNodeKind::Group, groupOpen_, trailer,
                               "GS End Control Number is missing.", controlNumber));
    RaiseEvent(edi_events::kEndFunctionalGroup, trailer.Tag(), controlNumber, CountIn(trailer),
               parser_.FullSegment());
    return 0;
}

// Passes no count, unlike the other two trailers. The interchange is already marked closed when
// the event is raised, so a handler that sets a delimiter here gets 1100.
int EdiReader::EndInterchange(EdiSegment& trailer) {
    ByteString controlNumber;
    RETURN_IF_ERROR(CloseLevel(DomNodeKind::Interchange, interchangeOpen_, trailer,
                               "IX End Control Number is missing.", controlNumber));
    RaiseEvent(edi_events::kEndInterchange, trailer.Tag(), controlNumber, parser_.FullSegment());
    return 0;
}

// Asks twice, with the event in between. If the second lookup finds nothing either, the result is
// still 0 and the schema stays null, so the caller has to test the pointer and not the code.
int EdiReader::ResolveSchema(const EdiStandard& standard, std::string_view transactionType,
                             std::shared_ptr<const SchemaTransactionSet>& schema) {
    schema = ResolveTransactionSchema(transactionType);
    if (schema == nullptr) {
        // The handler may load it.
        RaiseEvent(edi_events::kResolveSchema, transactionType, standard.GetVersion());
        schema = ResolveTransactionSchema(transactionType);
    }
    return 0;
}
