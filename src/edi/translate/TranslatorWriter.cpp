/*
 * Writes the segments of a translation as EDI or, when form_ is set, as a document form.
 * BeginOutput must run first for each document, because it selects the standard and sets form_, on
 * which rendering, loops and tag checks depend. A segment copied under rules becomes the pending
 * segment, gets its elements, and leaves through Flush; NameDelimiters corrects a header while it
 * is still pending. Loops are tracked in loops_ for either kind of output, but only a form gets
 * text for them. Output and errors end at the owner.
 */
#include "edi/translate/TranslatorWriter.h"

#include "edi/engine/standards/Hl7Standard.h"
#include "edi/engine/standards/X12Standard.h"
#include "edi/translate/EdiTranslatorCore.h"
#include "edi/translate/RenamingRules.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Both failures share the code 1010, so only the text tells them apart.
constexpr Failure kNoTransaction{1010, "Cannot start a loop before creating a transaction first."};
constexpr Failure kNoLoop{1010, "No loop need to end."};

// The parameter is a reference because the view points at the caller's byte, which must outlive
// it. A delimiter of '\0' means none and gives an empty view.
std::string_view ViewOfByte(const char& byte) {
    return {&byte, byte == '\0' ? 0U : 1U};
}

}  // namespace

int TranslatorWriter::BeginOutput(StandardId output, StandardId inner,
                                  const EdiFormSettings& settings) {
    loops_.clear();
    RETURN_IF_ERROR(SelectStandard(static_cast<int>(output)));
    Standard().NameRepetitionSeparator();  // the translator has decided on it
    // form_ points into the selected standard, so it has to be set again after each selection. The
    // cast checks nothing: IsForm may be true only for standards that derive from EdiFormStandard.
    form_ = IsForm(output) ? static_cast<EdiFormStandard*>(&Standard()) : nullptr;
    if (form_ != nullptr) {
        form_->settings = settings;
        form_->SelectInnerStandard(inner);
        // The whole struct was copied just above, so these three assignments must come after it.
        // They let the writer's own options win over what the caller passed.
        form_->settings.includeEmptyElements = includeEmptyElements_;
        form_->settings.expandCodes = expandQualifierValues_;
        form_->settings.suffix = SuffixText();
    } else if (settings.allowShortIsa) {
        Standard().AcceptUnusualHeader(true);
    }
    return 0;
}

// --- Segments ---

int TranslatorWriter::CopySegment(EdiSegment& segment, const std::string& newTag, bool isTrailer,
                                  const RenamingRules* rules) {
    if (rules == nullptr) {
        return WriteComplete(segment, isTrailer);
    }
    const std::string tag(segment.Tag());
    // The path keeps the tag that was read, while the tag may be new. The old tag is passed as
    // segmentName only on a renaming: BEG written as Order has the path BEG, the tag Order and the
    // segmentName BEG.
    RETURN_IF_ERROR(
        StartSegment({.path = tag,
                      .tag = newTag,
                      .segmentName = newTag.empty() ? std::string_view() : segment.Tag(),
                      .definition = segment.Definition(),
                      .isCopy = true,
                      .isTrailer = isTrailer}));
    RETURN_IF_ERROR(CopyElements(segment, rules));
    return Flush();
}

int TranslatorWriter::CopyElements(const EdiSegment& source, const RenamingRules* rules) {
    EdiSegment& pending = PendingSegment();
    RETURN_IF_ERROR(pending.CopyElements(source));
    // A definition that the pending segment already has stays; that of the source only fills a
    // gap.
    if (pending.Definition() == nullptr) {
        pending.BindDefinition(source.Definition());
    }
    if (pending.Tag() != source.Tag()) {
        // Elements without definition are named after the tag that was read.
        const SchemaSegment* definition = pending.Definition();
        // Starts behind the elements that the definition covers. With 4 defined and 6 read, the
        // elements at 4 and 5 get the source's names; without a definition all 6 do.
        for (int i = definition == nullptr ? 0 : definition->ElementCount();
             i < source.ElementCount(); ++i) {
            RETURN_IF_ERROR(pending.SetElementName(i, source.GetElement(i).GetName()));
        }
    }
    return rules == nullptr ? 0 : ApplyRules(source, *rules);
}

int TranslatorWriter::ApplyRules(const EdiSegment& source, const RenamingRules& rules) {
    EdiSegment& pending = PendingSegment();
    // With a definition, an element that is left out keeps its place among others.
    const bool keepsPlace = pending.Definition() != nullptr;
    // The index i runs over the source and place over the pending segment. Take A, B, C with a
    // rule that removes B. Without a definition B goes, place stays 1, and C is named again at 1.
    // With one, place moves on to 2, and C needs no new name.
    int place = 0;
    int end = 0;  // behind the last element that stays
    for (int i = 0; i < source.ElementCount(); ++i) {
        const std::string_view name = source.GetElement(i).GetName();
        // Names are looked up in the source and only once, so rules A to B and B to C turn A into
        // B and not into C. Null means no rule, an empty name means removal.
        const std::string* newName = rules.Find(name);
        if (newName != nullptr && newName->empty()) {
            pending.RemoveElement(place, keepsPlace);
            place += keepsPlace ? 1 : 0;
            continue;
        }
        // One that has moved up would take the name of its new place.
        if (newName != nullptr || place < i) {
            RETURN_IF_ERROR(pending.SetElementName(place, newName == nullptr ? name : *newName));
        }
        end = ++place;
    }
    // Matters when places are kept: with A, B, C and both B and C removed, end is 1, and the two
    // places behind A are cut off from the back. Removed elements before the last one that stays
    // are not cut.
    while (pending.ElementCount() > end) {
        pending.RemoveElement(pending.ElementCount() - 1, false);
    }
    return 0;
}

int TranslatorWriter::NameDelimiters(bool isa11IsSeparator) {
    const int count = PendingSegment().ElementCount();
    // The count protects the fixed indexes used later: up to 15 in the X12 header, 0 and 1 in the
    // HL7 one. Segments that fit neither case pass unchanged with result 0.
    if (Standard().Id() == StandardId::X12 && OpenLevel() == Level::Interchange && count >= 16) {
        return NameX12Delimiters(isa11IsSeparator);
    }
    return Standard().Id() == StandardId::Hl7 && count >= 2 ? NameHl7Delimiters() : 0;
}

int TranslatorWriter::NameX12Delimiters(bool isa11IsSeparator) {
    EdiSegment& header = PendingSegment();
    EdiDelimiters delimiters = Standard().Delimiters();
    const std::string_view isa11 = header.GetElement(10).Value();
    // Kept in a member because AllowsRepetition answers from it for the segments that follow this
    // header.
    versionHasRepetitions_ =
        StrToInt(header.GetElement(11).Value().data()) >= kOldestX12VersionWithRepetitions;
    if (isa11IsSeparator && versionHasRepetitions_ && isa11 != "U" && isa11 != " ") {
        const std::string_view separator = ViewOfByte(delimiters.repetitionSeparator);
        // A header that should name a separator while none is set gets "U" here, so the element
        // does not become empty.
        RETURN_IF_ERROR(header.SetElementValue(10, separator.empty() ? "U" : separator));
    } else {
        // ISA11 stays as it is here. Since it then names no separator, the output must not use one
        // either, and the standard's delimiters are changed to match.
        delimiters.repetitionSeparator = '\0';
        Standard().SetDelimiters(delimiters);
    }
    return header.SetElementValue(15, ViewOfByte(delimiters.componentSeparator));
}

int TranslatorWriter::NameHl7Delimiters() {
    EdiSegment& header = PendingSegment();
    EdiDelimiters delimiters = Standard().Delimiters();
    std::string encoding;
    bool hasEnded = false;
    for (const auto delimiter : kEncodingCharacters) {
        // The characters are told apart by position alone, so a gap would shift those behind it.
        // If the second is unset, the third and fourth are cleared too and the text has one
        // character.
        hasEnded = hasEnded || delimiters.*delimiter == '\0';
        delimiters.*delimiter = hasEnded ? '\0' : delimiters.*delimiter;
        encoding.append(ViewOfByte(delimiters.*delimiter));
    }
    Standard().SetDelimiters(delimiters);
    // What follows the fourth character has no part in the delimiters.
    const std::string_view old = header.GetElement(1).Value();
    // An old value of "^~\&#" has "#" at index 4, which is appended again behind the four current
    // characters. This has to happen before element 1 is set, because old is a view of its value.
    if (!hasEnded && old.size() > encoding.size() &&
        old[encoding.size()] != delimiters.subComponentSeparator) {
        encoding.append(old.substr(encoding.size()));
    }
    RETURN_IF_ERROR(header.SetElementValue(0, ViewOfByte(delimiters.elementSeparator)));
    return header.SetElementValue(1, encoding);
}

// --- Loops ---

int TranslatorWriter::StartLoop(std::string_view name) {
    if (OpenLevel() != Level::Transaction) {
        return ReportFailure(kNoTransaction);
    }
    // A handler may change the schema while the segment before goes out.
    loops_.emplace_back(name);
    // The segment before the loop must be out before the loop's opening text, or it would land
    // inside.
    RETURN_IF_ERROR(Flush());
    if (form_ == nullptr) {
        return 0;
    }
    ByteString text;
    // Uses the stored copy of the name, since the view passed in may no longer hold after the
    // flush.
    RETURN_IF_ERROR(form_->RenderLoopStart(loops_.back(), text));
    return WriteRaw(text.View());
}

int TranslatorWriter::EndLoop() {
    if (loops_.empty()) {
        return ReportFailure(kNoLoop);
    }
    // The last segment of the loop goes out before its closing text. If that fails, the loop still
    // counts as open.
    RETURN_IF_ERROR(Flush());
    // The name is moved out first, because pop_back destroys the entry and the closing text still
    // needs it.
    const std::string name = std::move(loops_.back());
    loops_.pop_back();
    if (form_ == nullptr) {
        return 0;
    }
    ByteString text;
    RETURN_IF_ERROR(form_->RenderLoopEnd(name, text));
    return WriteRaw(text.View());
}

// --- What the writer asks and tells its owner ---

std::shared_ptr<const SchemaTransactionSet> TranslatorWriter::ResolveTransactionSchema(
    std::string_view transactionType) const {
    return owner_.ResolveTransactionSchema(transactionType);
}

int TranslatorWriter::CheckTag(std::string_view tag) {
    if (form_ == nullptr) {
        return EdiWriter::CheckTag(tag);
    }
    // A document could otherwise close levels that it never opened.
    return form_->Classify(tag) == Envelope::None
               ? 0
               : ReportFailure(1099, {"Segment tag ", tag, " names a level of the output."});
}

// A translation keeps the repetitions of HL7, which its writer component does not offer.
bool TranslatorWriter::AllowsRepetition() const {
    const StandardId id = Standard().Id();
    // X12 is decided by the version in the interchange header, HL7 always has repetitions, and for
    // the rest the standard itself answers.
    return id == StandardId::X12 ? versionHasRepetitions_
                                 : id == StandardId::Hl7 || Standard().AllowsRepetition();
}

int TranslatorWriter::RenderSegment(const EdiSegment& segment, ByteString& out) {
    if (form_ != nullptr) {
        return form_->RenderSegment(segment, out);
    }
    const char terminator = Standard().Delimiters().segmentTerminator;
    std::string_view value;
    // The order of the conditions matters: GetPlainValue fills value before it is tested for being
    // empty.
    if (segment.ElementCount() == 1 && segment.GetPlainValue(0, value) && value.empty() &&
        terminator != '\0' && !IsBlankChar(terminator)) {
        // A tag alone is read as a segment with one empty element. On a line it would be dropped.
        EdiSegment tagAlone(segment);
        tagAlone.RemoveElement(0, false);
        return EdiWriter::RenderSegment(tagAlone, out);
    }
    return EdiWriter::RenderSegment(segment, out);
}

int TranslatorWriter::WriteOutput(std::initializer_list<std::string_view> texts,
                                  std::string_view suffix) {
    for (const std::string_view text : texts) {
        // The first failure stops the rest; texts before it have already been handed to the owner.
        RETURN_IF_ERROR(owner_.WriteOutput(text, suffix));
    }
    return 0;
}

// A missing schema fails nothing, and ResolveSchema has told of it.
int TranslatorWriter::FireError(int code, std::string_view text) {
    return code == kNoSchemaFound ? 0 : owner_.RaiseEvent(kErrorEvent, code, text);
}
