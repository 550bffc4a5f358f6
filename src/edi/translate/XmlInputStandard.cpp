/*
 * Turns an XML document into EDI segments, one small piece of input at a time. ReadDocument feeds
 * the parser up to the next '>', the parser calls the event methods, and these open and close
 * scopes in builder_, from which a finished segment is then taken. The first failure in failure_
 * stops later feeding until RestartDocument clears it, and skipped_ tells of a piece that
 * completed something other than a segment. A header given as a setting runs through a second
 * parser into the same builder.
 */
#include "edi/translate/XmlInputStandard.h"

#include <charconv>
#include <utility>

#include "edi/translate/FormCharacters.h"
#include "platform/text/text.h"
#include "runtime/text/TextHelpers.h"

XmlInputStandard::XmlInputStandard() : EdiFormStandard(kTable) {
    parser_.SetEvents(this);
}

XmlInputStandard::~XmlInputStandard() = default;

void XmlInputStandard::RestartDocument() {
    EdiFormStandard::RestartDocument();
    builder_.Reset();
    parser_.Reset();
    failure_ = 0;
    skipped_ = false;
}

// Blanks hold the places of fields in records without separators.
bool XmlInputStandard::KeepsBlanks() const {
    const EdiStandard* inner = GetInnerStandard();
    // An inner standard may not be chosen yet, hence the test for null. A fixed tag length above 0
    // marks records whose fields are found by position.
    return settings.preserveWhitespace || (inner != nullptr && inner->GetFixedTagLength() > 0);
}

void XmlInputStandard::ApplySettings(XmlParser& parser) {
    parser.settings.preserveWhitespace = KeepsBlanks();
    parser.settings.decodeReferences = true;
    parser.settings.keepOriginalText = false;
    parser.settings.codePage = CodePage();
}

// Stores 0 as well, so a success passed through here erases an earlier failure. Event methods that
// can run after a failure have to look at failure_ first.
int XmlInputStandard::Fail(int code) {
    failure_ = code;
    return code;
}

int XmlInputStandard::ReadDocument(std::string_view block, std::size_t& used, EdiSegment& segment,
                                   DocumentStep& step) {
    // Only an end tag can complete a segment, so at most one is complete after each piece.
    const std::size_t end = block.find('>');
    // For "<BEG01>00</BEG01>" the first call uses 7 bytes, and the caller has to come back with
    // the rest. Without a '>' the whole block is used. A '>' inside a text only makes the piece
    // shorter.
    used = end == std::string_view::npos ? block.size() : end + 1;
    // Counts only what is used, since the rest of the block comes in again and would be counted
    // twice.
    CountLines(block.substr(0, used));
    // Settings are taken over only while no element is open, so the parser's do not change in the
    // middle of a document.
    if (builder_.Current() == Scope::None) {
        ApplySettings(parser_);
    }
    skipped_ = false;
    const int code = failure_ != 0 ? failure_ : parser_.Feed(block.substr(0, used));
    if (code != 0) {
        // A failure from an event has been stored already and goes before the parser's code. A
        // failure of the parser itself is translated and stored here, so the next call returns it
        // without feeding.
        return failure_ != 0 ? failure_ : Fail(ReportParserFailure(code));
    }
    // With no scope open, skipped_ can only come from something outside the root element, such as
    // what precedes it.
    if (skipped_ && builder_.Current() == Scope::None) {
        KeepUtf8();
    }
    step = skipped_ ? DocumentStep::Skipped : DocumentStep::More;
    if (builder_.HasSegment()) {
        builder_.TakeSegment(segment);
        // Comes after the choice above so that a segment that is ready wins over Skipped.
        step = DocumentStep::SegmentRead;
    }
    return 0;
}

int XmlInputStandard::ReportParserFailure(int code) const {
    if (code == kUnknownCodePage.code) {
        return ReportToOwner(kUnknownCodePage);
    }
    // Codes other than these two mean a document that cannot be understood.
    if (code != kOutOfMemory.code) {
        return builder_.FailUnknown();
    }
    // The parser has the same limit, and no code of its own for it.
    return builder_.IsFull() ? builder_.FailTooDeep() : ReportToOwner(kOutOfMemory);
}

// The detour over references would only bring the bytes back, where values are UTF-8 too.
void XmlInputStandard::KeepUtf8() {
    if (platform::ResolveCodePage(parser_.settings.codePage) == platform::kUtf8CodePage &&
        std::string_view(parser_.GetEncodingName()) == "UTF-8") {
        parser_.SetDocumentEncoding({});
    }
}

// --- Events. A failure ends the parse. ---

int XmlInputStandard::OnStartElement(const XmlName& name, bool /*empty*/) {
    // Blanks held back before a tag belong to no text that goes on, so they are dropped.
    blanks_.clear();
    // Inside a segment an element is a value or a composite; outside it is a level, a loop, a
    // header or a segment. Only the local name counts, so a namespace prefix makes no difference.
    return Fail(builder_.IsInSegment() ? OpenPart(name.local) : OpenMember(name.local));
}

int XmlInputStandard::OnEndElement(const XmlName&, bool /*empty*/) {
    // Read before Close, which changes the current scope.
    const Scope scope = builder_.Current();
    if (scope == Scope::None) {
        return 0;  // the parser reports it
    }
    blanks_.clear();
    skipped_ = scope == Scope::Neutral || scope == Scope::Trailer;
    return Fail(builder_.Close());
}

int XmlInputStandard::OnText(std::string_view text) {
    const Scope scope = builder_.Current();
    // Without the test of failure_, a successful AddText below would overwrite an earlier failure
    // with 0.
    if (failure_ != 0 || scope == Scope::None || scope == Scope::Ignored) {
        return failure_;
    }
    // More text shows that the held blanks stood inside the value. In "a", a comment, a blank, a
    // comment and "b", the blank is added first and the value is "a b".
    if (!blanks_.empty() && !text.empty()) {
        RETURN_IF_ERROR(Fail(builder_.AddText(std::exchange(blanks_, {}))));
    }
    return Fail(builder_.AddText(text));
}

// The parser puts a question mark for a character that the code page lacks.
int XmlInputStandard::OnEvalEntity(std::string_view name, std::string_view& value) {
    // Only numeric references inside a value matter here. The plain 0 returned leaves failure_
    // untouched.
    if (!name.starts_with('#') || !value.starts_with('?') || builder_.Current() != Scope::Part) {
        return 0;
    }
    const bool isHex = name.starts_with("#x");
    unsigned character = 0;
    // "#x20AC" is read from index 2 as 8364, so its question mark stands for a lost character.
    // "#63" is read from index 1 as 63, the question mark itself, and passes. A number that cannot
    // be read leaves 0 and is reported as lost.
    std::from_chars(name.data() + (isHex ? 2 : 1), name.data() + name.size(), character,
                    isHex ? 16 : 10);
    return character == '?' ? 0 : Fail(ReportToOwner(kCharacterLost));
}

// To the parser a comment or CDATA section ends a text, but the value goes on.
int XmlInputStandard::OnIgnorableWhitespace(std::string_view text) {
    const bool isInPart = builder_.Current() == Scope::Part;
    if (KeepsBlanks() || (isInPart && builder_.Elements().IsBinary())) {
        return OnText(text);
    }
    // Blanks before the first text are dropped at once. Later ones wait in blanks_ until OnText
    // shows that the value goes on, or a tag shows that it has ended.
    if (isInPart && builder_.Elements().HasText()) {
        blanks_.append(text);
    }
    return 0;
}

int XmlInputStandard::OnSpecialSection(std::string_view, std::string_view content) {
    return OnText(content);
}

// What stands around the document is complete in itself, and no unfinished segment.
int XmlInputStandard::SkipOutside() {
    skipped_ = skipped_ || builder_.Current() == Scope::None;
    return 0;
}

std::string_view XmlInputStandard::Attribute(std::string_view name) const {
    // Reads from source_ and not parser_, because ReadMeta puts another parser there for a while.
    // A missing attribute and an empty one give the same empty view.
    for (int i = 0; i < source_->GetAttributeCount(); ++i) {
        if (name == source_->GetAttributeName(i)) {
            return source_->GetAttributeValue(i);
        }
    }
    return {};
}

int XmlInputStandard::OpenPart(std::string_view name) {
    RETURN_IF_ERROR(builder_.Open(Scope::Part, name));
    // Needed only when blanks are otherwise dropped; the mark makes OnIgnorableWhitespace pass
    // them on as data.
    if (!KeepsBlanks() && builder_.IsBinaryOpen()) {
        builder_.Elements().MarkBinary();
    }
    if (source_->GetAttributeCount() == 0) {
        return 0;
    }
    const std::string_view type = Attribute("type");
    // The encoding is looked at only for an element that is not composite, since a composite has
    // no text of its own to decode. Other structure types cannot stand inside a segment.
    if (EqualsNoCase(type, "Composite")) {
        builder_.Elements().MarkComposite();
    } else if (IsStructureType(type)) {
        return builder_.FailUnknown();
    } else if (EqualsNoCase(Attribute("encoding"), "base64")) {
        builder_.Elements().MarkEncoded();
    }
    if (EqualsNoCase(Attribute("repeat"), "false")) {
        builder_.Elements().MarkSeparate();
    }
    return 0;
}

int XmlInputStandard::OpenMember(std::string_view name) {
    const Scope around = builder_.Current();
    // Must come first: whatever stands inside an ignored element is ignored too, without a check
    // of its name or type.
    if (around == Scope::Ignored) {
        return builder_.Open(Scope::Ignored);
    }
    if (around == Scope::None) {
        if (name != "Interchange") {
            return builder_.FailUnknown();
        }
        // The delimiters come before the level, because OpenLevel may already build the header
        // from a setting.
        RETURN_IF_ERROR(ReadDelimiters(Attribute("Delimiters")));
        return OpenLevel(Scope::Interchange);
    }
    const std::string_view type = Attribute("type");
    // With a type attribute the same name is an ordinary member, so a Meta of type Segment becomes
    // a segment with that tag.
    if (name == "Meta" && type.empty()) {
        return OpenMeta();
    }
    if (name == "FunctionalGroup" || name == "TransactionSet") {
        return OpenLevel(name == "TransactionSet" ? Scope::Transaction : Scope::Group);
    }
    // A type attribute decides over the name: N1Loop1 without one is a loop, but with type Segment
    // it is a segment.
    const bool isLoop =
        type.empty() ? name.find("Loop") != std::string_view::npos : EqualsNoCase(type, "Loop");
    if (isLoop || EqualsNoCase(type, "TransactionSet")) {
        skipped_ = isLoop;
        return builder_.Open(Scope::Neutral);
    }
    if (!type.empty() && !EqualsNoCase(type, "Segment")) {
        return ReportToOwner(1099, "Invalid type value (" + std::string(type) +
                                       "), it must be TransactionSet, Loop, or Segment.");
    }
    const std::string_view originalTag = Attribute("SegmentName");
    // A renamed segment gets its tag back here: an element Order with SegmentName BEG is read as
    // BEG.
    const std::string_view tag = originalTag.empty() ? name : originalTag;
    const Envelope which = Classify(tag);
    // Relies on the order of the enumerators: the trailers have to stand from TransactionTrailer
    // on, with nothing else behind them but None.
    const bool isTrailer = which >= Envelope::TransactionTrailer && which != Envelope::None;
    return builder_.Open(isTrailer ? Scope::Trailer : Scope::Segment, tag);
}

const std::string& XmlInputStandard::MetaSetting(Scope level) const {
    return level == Scope::Interchange ? settings.interchangeMeta
           : level == Scope::Group     ? settings.groupMeta
                                       : settings.transactionMeta;
}

// It is passed over only where a setting takes its place, or the data has no such header.
int XmlInputStandard::OpenMeta() {
    // The first Meta of a level becomes its header. A further one is ignored or refused below.
    if (builder_.NeedsHeader()) {
        return builder_.Open(Scope::Header);
    }
    const Scope level = builder_.CurrentLevel();
    return !MetaSetting(level).empty() || !GetInnerStandard()->HasHeaderInData()
               ? builder_.Open(Scope::Ignored)
               : builder_.FailUnknown();
}

int XmlInputStandard::OpenLevel(Scope scope) {
    // The level has to be open before a header can go into it. A header read from a setting also
    // fills the need for one, so that OpenMeta then ignores the document's own.
    RETURN_IF_ERROR(builder_.Open(scope));
    const std::string& meta = MetaSetting(scope);
    if (!meta.empty()) {
        return ReadMeta(meta);
    }
    // Such a document has no "Meta" for its interchange.
    const EdiStandard* inner = GetInnerStandard();
    if (scope != Scope::Interchange || inner == nullptr || inner->HasHeaderInData()) {
        return 0;
    }
    // Opening and closing an empty header gives the builder the one it waits for.
    RETURN_IF_ERROR(builder_.Open(Scope::Header));
    return builder_.Close();
}

// The "Meta" that a host gave, in place of that of the document.
int XmlInputStandard::ReadMeta(const std::string& document) {
    // parser_ is still inside the event for the level's start tag, so the setting needs a parser
    // of its own. Its events come to this object, where OpenMember finds the level open and takes
    // the Meta as its header.
    XmlParser parser;
    ApplySettings(parser);
    parser.SetEvents(this);
    source_ = &parser;
    const int code = parser.Feed(document);
    // Has to happen before any return, since the local parser ends with this method and source_
    // would point to nothing.
    source_ = &parser_;
    if (failure_ != 0) {
        return failure_;
    }
    // A setting that parses well but holds no Meta leaves the header still needed, and that is an
    // error too.
    return code != 0 || builder_.NeedsHeader() ? builder_.FailUnknown() : 0;
}
