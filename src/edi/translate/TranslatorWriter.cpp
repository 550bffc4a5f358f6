#include "edi/translate/TranslatorWriter.h"

#include "edi/translate/EdiTranslatorCore.h"
#include "edi/translate/RenamingRules.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoTransaction{1010, "Cannot start a loop before creating a transaction first."};
constexpr Failure kNoLoop{1010, "No loop need to end."};

constexpr int kOldestVersionWithSeparator = 404;

std::string_view ViewOfByte(const char& byte) {
    return {&byte, byte == '\0' ? 0U : 1U};
}

// What follows the fourth character has no part in the delimiters.
std::string EncodingCharacters(const EdiDelimiters& delimiters, std::string_view old) {
    std::string text;
    for (const char byte : {delimiters.componentSeparator, delimiters.repetitionSeparator,
                            delimiters.releaseCharacter, delimiters.subComponentSeparator}) {
        if (byte == '\0') {
            return text;
        }
        text.push_back(byte);
    }
    return old.size() > text.size() ? text.append(old.substr(text.size())) : text;
}

}  // namespace

int TranslatorWriter::BeginOutput(StandardId output, StandardId inner,
                                  const EdiFormSettings& settings) {
    loops_.clear();
    RETURN_IF_ERROR(SelectStandard(static_cast<int>(output)));
    const bool isForm = output == StandardId::XmlInput || output == StandardId::JsonInput;
    form_ = isForm ? static_cast<EdiFormStandard*>(&Standard()) : nullptr;
    if (form_ != nullptr) {
        form_->SelectInnerStandard(inner);
        form_->settings = settings;
        form_->settings.includeEmptyElements = includeEmptyElements_;
        form_->settings.expandCodes = expandQualifierValues_;
        form_->settings.suffix = SuffixText();
    }
    return 0;
}

// --- Segments ---

int TranslatorWriter::CopySegment(EdiSegment& segment, const std::string& newTag, bool isTrailer,
                                  const RenamingRules* rules) {
    const std::string_view tag = newTag.empty() ? segment.Tag() : std::string_view(newTag);
    if (form_ != nullptr && form_->Classify(tag) != Envelope::None) {
        // A document could otherwise close levels that it never opened.
        return ReportFailure(1099, {"Segment tag ", tag, " names a level of the output."});
    }
    const bool isKnown = KnowsDefinition(segment);
    if (rules == nullptr && isKnown) {
        return WriteComplete(segment, isTrailer);
    }
    const std::string path(isKnown ? std::string(segment.Tag()) : PathOf(segment));
    RETURN_IF_ERROR(
        StartSegment({.path = path,
                      .tag = newTag,
                      .segmentName = newTag.empty() ? std::string_view() : segment.Tag(),
                      .definition = segment.Definition(),
                      .isTrailer = isTrailer}));
    RETURN_IF_ERROR(CopyElements(segment, rules));
    return Flush();
}

int TranslatorWriter::CopyElements(const EdiSegment& source, const RenamingRules* rules) {
    EdiSegment& pending = PendingSegment();
    RETURN_IF_ERROR(pending.CopyElements(source));
    if (pending.Definition() == nullptr) {
        pending.BindDefinition(source.Definition());
    }
    if (pending.Tag() != source.Tag()) {
        // Elements without definition are named after the tag that was read.
        const SchemaSegment* definition = pending.Definition();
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
    bool keepsPlace = false;
    for (int i = source.ElementCount() - 1; i >= 0; --i) {
        const std::string* name = rules.Find(source.GetElement(i).GetName());
        if (name != nullptr && name->empty()) {
            pending.RemoveElement(i, keepsPlace);
            continue;
        }
        keepsPlace = pending.Definition() != nullptr;
        if (name != nullptr) {
            RETURN_IF_ERROR(pending.SetElementName(i, *name));
        }
    }
    return 0;
}

int TranslatorWriter::NameDelimiters(bool isa11IsSeparator) {
    const EdiDelimiters& delimiters = Standard().Delimiters();
    EdiSegment& header = PendingSegment();
    if (Standard().Id() == StandardId::X12 && header.ElementCount() >= 16) {
        const std::string_view isa11 = header.GetElement(10).Value();
        const int version = StrToInt(header.GetElement(11).Value().data());
        if (isa11IsSeparator && version >= kOldestVersionWithSeparator && isa11 != "U" &&
            isa11 != " ") {
            RETURN_IF_ERROR(
                header.SetElementValue(10, delimiters.repetitionSeparator == '\0'
                                               ? "U"
                                               : ViewOfByte(delimiters.repetitionSeparator)));
        }
        return header.SetElementValue(15, ViewOfByte(delimiters.componentSeparator));
    }
    if (Standard().Id() == StandardId::Hl7 && header.ElementCount() >= 2) {
        const std::string encoding = EncodingCharacters(delimiters, header.GetElement(1).Value());
        RETURN_IF_ERROR(header.SetElementValue(0, ViewOfByte(delimiters.elementSeparator)));
        return header.SetElementValue(1, encoding);
    }
    return 0;
}

// --- Loops ---

int TranslatorWriter::StartLoop(std::string_view name) {
    if (OpenLevel() != Level::Transaction) {
        return ReportFailure(kNoTransaction);
    }
    // A handler may change the schema while the segment before goes out.
    loops_.emplace_back(name);
    RETURN_IF_ERROR(Flush());
    if (form_ == nullptr) {
        return 0;
    }
    ByteString text;
    RETURN_IF_ERROR(form_->RenderLoopStart(loops_.back(), text));
    return WriteRaw(text.View());
}

int TranslatorWriter::EndLoop() {
    if (loops_.empty()) {
        return ReportFailure(kNoLoop);
    }
    RETURN_IF_ERROR(Flush());
    const std::string name = std::move(loops_.back());
    loops_.pop_back();
    if (form_ == nullptr) {
        return 0;
    }
    ByteString text;
    RETURN_IF_ERROR(form_->RenderLoopEnd(name, text));
    return WriteRaw(text.View());
}

std::string TranslatorWriter::PathOf(const EdiSegment& segment) const {
    std::string path;
    for (const std::string& name : loops_) {
        path.append(name).push_back('/');
    }
    return path.append(segment.Tag());
}

// --- What the writer asks and tells its owner ---

std::shared_ptr<const SchemaTransactionSet> TranslatorWriter::ResolveTransactionSchema(
    std::string_view transactionType) const {
    return owner_.ResolveTransactionSchema(transactionType);
}

int TranslatorWriter::RenderSegment(const EdiSegment& segment, ByteString& out) {
    if (form_ != nullptr) {
        return form_->RenderSegment(segment, out);
    }
    // A document could otherwise smuggle in segments of its own.
    const EdiDelimiters& delimiters = Standard().Delimiters();
    for (const char byte : segment.Tag()) {
        if (delimiters.EndsElement(byte) || byte == delimiters.releaseCharacter) {
            return ReportFailure(1099, {"Segment tag ", segment.Tag(), " contains a delimiter."});
        }
    }
    const char terminator = delimiters.segmentTerminator;
    std::string_view value;
    if (segment.ElementCount() == 1 && segment.GetPlainValue(0, value) && value.empty() &&
        terminator != '\0' && !IsBlankChar(terminator)) {
        // A tag alone is read as a segment with one empty element. On a line it would be dropped.
        EdiSegment tagAlone(segment);
        tagAlone.RemoveElement(0, false);
        return EdiWriter::RenderSegment(tagAlone, out);
    }
    return EdiWriter::RenderSegment(segment, out);
}

int TranslatorWriter::WriteOutput(std::string_view text, std::string_view suffix) {
    return owner_.WriteOutput(text, suffix);
}

int TranslatorWriter::FireError(int code, std::string_view text) {
    return owner_.RaiseEvent(kErrorEvent, code, text);
}

int TranslatorWriter::ReportWarning(const ValidationWarning& warning) {
    ValidationWarning passed = warning;
    passed.interchangeCode = "000";
    return owner_.ReportWriterWarning(passed);
}
