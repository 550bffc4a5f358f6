/*
 * Runs EDI data or a file through the parser and mirrors the parser's events into a document tree.
 * Parse picks the source; the parser calls back into the Start, Segment and End overrides, which
 * update the tree, if one is built, before they pass the event on to EdiInputEngine. The loop
 * counters tie TellEndOfMessage, which raises end events early, to EndLoop and EndTransaction,
 * which then do not raise them again. The rest answers settings: plain fields are bound to rows of
 * a table, while other settings go through the Config methods.
 */
#include "edi/engine/reader/EdiReader.h"

#include "edi/translate/EdiFormStandard.h"
#include "edi/translate/EdiTranslatorCore.h"
#include "runtime/ScopedValue.h"
#include "runtime/SettingTable.h"
#include "runtime/encoder/CodecStream.h"

namespace {

constexpr std::int64_t kFileBuffer = 256 * 1024;
constexpr Failure kNoInterchange{
    1100, "Cannot change delimiter before the 'StartInterchange' event is fired."};

}  // namespace

EdiReader::EdiReader() {
    selectedSegment_.SetOwner(this);
}

EdiReader::~EdiReader() = default;

// The base call comes first, because Standard() must already be the chosen one when it is cast.
// The white space flag is copied at this moment, so a change of the setting needs another
// selection to take effect.
int EdiReader::SelectStandard(int id) {
    RETURN_IF_ERROR(EdiInputEngine::SelectStandard(id));
    if (id == static_cast<int>(StandardId::XmlInput)) {
        static_cast<EdiFormStandard&>(Standard()).settings.preserveWhitespace = preserveWhitespace_;
    }
    return 0;
}

// --- Input ---

int EdiReader::Parse() {
    // The check has to come before the scope marks the reader as busy, or the call would refuse
    // itself. A handler that calls Parse again during a parse is turned away here.
    RETURN_IF_ERROR(CheckBusy());
    const BusyScope scope(*this);
    return inputFile_.IsEmpty() ? ParseData() : ParseFile();
}

// Leaves the tree and the selected path as they are and does not finish the parser, so a document
// may arrive in pieces over several calls.
int EdiReader::ParseData() {
    parsingFile_ = false;
    RETURN_IF_ERROR(parser_.BeginParse());
    // Holding a share of the text keeps it alive during the feed, even when a handler sets other
    // input data meanwhile.
    const std::shared_ptr<const ByteString> text = inputData_;
    return parser_.Feed(Standard().TextIn(text->View()));
}

// Finish runs only after a feed without error, but pending text is ended in both cases, so the
// error waits in code until then. With a tree, a successful parse ends with the root selected.
int EdiReader::ParseFile() {
    ResetDocument();
    parsingFile_ = true;
    int code = FeedFile();
    code = code != 0 ? code : parser_.Finish();
    (void)EndPendingText();
    RETURN_IF_ERROR(code);
    return BuildsTree() ? SetXPath("/") : 0;
}

int EdiReader::FeedFile() {
    const std::string path(inputFile_.View());  // a handler may set another
    CodecFileStream file({.codePage = GetCodePage()});
    if (const int code = file.Open(path, CodecAccess::Read, true, kFileBuffer)) {
        return ReportFailure(1000, CodecErrorText(code, path));
    }
    RETURN_IF_ERROR(parser_.BeginParse());
    RETURN_IF_ERROR(FeedStream(file));
    // A read error that FeedStream did not return itself still has to fail the parse, or a file
    // cut short would pass for a complete one.
    return file.Error() == 0 ? 0 : ReportFailure(1000, CodecErrorText(file.Error(), path));
}

int EdiReader::Reset() {
    RETURN_IF_ERROR(CheckBusy());
    buildDom_ = BuildDom::Document;
    useSchemaId_ = false;
    preserveWhitespace_ = false;
    parser_.allowShortIsa = false;
    ResetInput();
    ResetDocument();
    return encoding_.AssignStr("ASCII");
}

// lastSegment_ points into the parser and the path describes a node of the tree, so both must go
// together with the state they refer to.
void EdiReader::ResetDocument() {
    ResetParseState();
    resolveXPathOnSet_ = false;
    lastSegment_ = nullptr;
    tree_.Clear();
    path_.Clear();
}

// A mode outside 0 to 3 is no error but switches the tree off: -1 and 4 both give Nothing. The
// bounds must follow the values of BuildDom, since the cast checks nothing.
void EdiReader::SetBuildDom(int mode) {
    buildDom_ = mode < 0 || mode > 3 ? BuildDom::Nothing : static_cast<BuildDom>(mode);
}

// --- The document tree ---

void EdiReader::OpenLevel(DomNodeKind kind, EdiSegment& header) {
    lastSegment_ = &header;
    if (BuildsTree()) {
        tree_.StartContainer(kind, header, buildDom_);
    }
}

void EdiReader::CloseLevel(DomNodeKind kind, EdiSegment& trailer) {
    lastSegment_ = &trailer;
    if (BuildsTree()) {
        tree_.EndContainer(kind);
    }
}

int EdiReader::StartInterchange(EdiSegment& header) {
    OpenLevel(DomNodeKind::Interchange, header);
    return EdiInputEngine::StartInterchange(header);
}

int EdiReader::StartFunctionalGroup(EdiSegment& header) {
    OpenLevel(DomNodeKind::Group, header);
    return EdiInputEngine::StartFunctionalGroup(header);
}

int EdiReader::StartTransaction(EdiSegment& header) {
    OpenLevel(DomNodeKind::Transaction, header);
    // Loops are counted per transaction, so both counters start again before a handler hears of
    // the new one.
    openLoops_ = 0;
    toldLoops_ = 0;
    return EdiInputEngine::StartTransaction(header);
}

int EdiReader::StartLoop(std::string_view name) {
    if (BuildsTree()) {
        tree_.StartLoop(name);
    }
    // Counted without a tree too, because EndLoop needs the number to decide whether its event is
    // still due.
    ++openLoops_;
    return EdiInputEngine::StartLoop(name);
}

int EdiReader::Segment(EdiSegment& segment) {
    lastSegment_ = &segment;
    if (BuildsTree()) {
        tree_.AddSegment(segment);
    }
    return EdiInputEngine::Segment(segment);
}

int EdiReader::EndLoop() {
    if (BuildsTree()) {
        tree_.EndLoop();
    }
    // The told loops are the outermost ones, so the loop that ends now is told only when the two
    // counts are equal. Say two loops were told and a third opened later: at 3 open and 2 told the
    // event is raised, then at 2 and 2 it is held back and both counts drop to 1.
    const bool isTold = toldLoops_ > 0 && toldLoops_ == openLoops_;
    --openLoops_;
    toldLoops_ -= isTold ? 1 : 0;
    return isTold ? 0 : EdiInputEngine::EndLoop();
}

// The tree is closed in either case; only the event is left out when TellEndOfMessage has raised
// it already.
int EdiReader::EndTransaction(EdiSegment& trailer) {
    CloseLevel(DomNodeKind::Transaction, trailer);
    return parser_.EndOfMessageIsTold() ? 0 : EdiInputEngine::EndTransaction(trailer);
}

// Only the events come: the tree takes the segments that may still follow.
void EdiReader::TellEndOfMessage() {
    EdiSegment trailer;
    if (!parser_.TellEndOfMessage(trailer)) {
        return;
    }
    // The qualified call bypasses the override, so neither the tree nor openLoops_ changes.
    // Raising toldLoops_ to openLoops_ makes EndLoop silent when these loops really end.
    for (; toldLoops_ < openLoops_; ++toldLoops_) {
        (void)EdiInputEngine::EndLoop();
    }
    // Handlers see the local trailer as the current segment when no tree is built. The scope is
    // declared after the trailer and so ends before it, which keeps lastSegment_ from pointing at
    // a dead object.
    const ScopedValue shown(lastSegment_, &trailer);
    (void)EdiInputEngine::EndTransaction(trailer);
}

int EdiReader::EndFunctionalGroup(EdiSegment& trailer) {
    CloseLevel(DomNodeKind::Group, trailer);
    return EdiInputEngine::EndFunctionalGroup(trailer);
}

int EdiReader::EndInterchange(EdiSegment& trailer) {
    CloseLevel(DomNodeKind::Interchange, trailer);
    return EdiInputEngine::EndInterchange(trailer);
}

// --- Settings ---

const SettingTable& EdiReader::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FlagSetting<&EdiReader::parser_, &EdiParser::crossFieldValidation>(
            "CrossFieldValidationEnabled", "0",
            "Also checks the rules between elements that a schema has"),
        FlagSetting<&EdiReader::parser_, &EdiParser::allowShortIsa>(
            "AllowShortISA", "0", "X12: accepts an ISA whose values are not padded, or too long"),
        FlagSetting<&EdiReader::parser_, &EdiParser::allowTrailingSeparator>(
            "AllowTrailingSeparator", "1",
            "Off reports an empty optional element at the end of a segment"),
        FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::elementSeparator>>(
            "ElementDelimiter", Varies("that of the document"), "Separates elements"),
        FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::segmentTerminator>>(
            "SegmentDelimiter", Varies("that of the document"), "Ends a segment"),
        FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::componentSeparator>>(
            "ComponentDelimiter", Varies("that of the document"), "Separates components"),
        FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::releaseCharacter>>(
            "ReleaseChar", Varies("that of the document"), "Makes data of the next character"),
        FlagSetting<&EdiReader::resolveXPathOnSet_>(
            "ResolveXPathOnSet", "0",
            "`XPath` then answers the full path of the selected node; parsing a file switches it "
            "off"),
        FlagSetting<&EdiReader::useSchemaId_>(
            "UseSchemaId", "0",
            "Names elements by their numbers in the dictionary of the schema (`353`), where it has "
            "them, not by their positions (`BEG01`)"),
        FlagSetting<&EdiReader::preserveWhitespace_>(
            "PreserveWhitespace", "0",
            "Keeps white space around the values of XML input; set it before `EDIStandard`"),
        FieldSetting<&EdiReader::encoding_>("Encoding", "ASCII",
                                            "Kept for hosts that set it; it changes nothing"),
        FunctionSetting<&EdiReader::ConfigConvertToXml>(
            "ConvertToXML", kAction,
            "Answers the EDI text that is its value as XML; empty when it cannot be converted"),
        FunctionSetting<&EdiReader::ConfigHasXPath>(
            "HasXPath", kAction,
            "Answers 1 when the document tree has the path that is its value, else 0"),
        FunctionSetting<&EdiReader::ConfigPrintTree>("PrintXElements", kReadOnly,
                                                     "The document tree as indented text"),
        FunctionSetting<&EdiReader::ConfigPrintTree>("PrintXML", kReadOnly,
                                                     "The same as `PrintXElements`"),
    };
    // Rows and table are static because the table is returned by reference and has to outlive the
    // call.
    static const SettingTable kTable{"EDI readers", kRows, &EdiInputEngine::GetSettingTable()};
    return kTable;
}

// One instance serves one delimiter, chosen by the member pointer. A query formats the delimiter
// in use; a change is refused until an interchange is open.
template <char EdiDelimiters::*kDelimiter>
int EdiReader::ConfigDelimiter(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return FormatDelimiter(GetDelimiter(kDelimiter), reply);
    }
    if (!interchangeOpen_) {
        return ReportFailure(kNoInterchange);
    }
    EdiDelimiters delimiters = Standard().Delimiters();
    // Only the first character counts: a value of "*~" sets "*". The other delimiters keep their
    // values, as the whole set is copied, changed and handed back.
    delimiters.*kDelimiter = request.value.CharAt(0);
    Standard().ChangeDelimiters(delimiters);
    return 0;
}

// The value is the EDI text to convert. One that cannot be converted gives an empty reply.
int EdiReader::ConfigConvertToXml(const ConfigSetting& request, ByteString& reply) {
    // A failed conversion may leave part of its output in the reply, hence the clearing. The
    // setting itself reports success even then, and a query leaves the reply untouched.
    if (!request.isQuery && ConvertToXml(*this, request.value.View(), reply) != 0) {
        reply.Clear();
    }
    return 0;
}

// The path comes as the value, so a query has nothing to look up and is answered like an unknown
// setting. Without a tree the error of HasXPath is passed on instead of a 0.
int EdiReader::ConfigHasXPath(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    bool found = false;
    RETURN_IF_ERROR(HasXPath(request.value.Data(), found));
    return reply.AssignInt64(found ? 1 : 0);
}

// Serves both listing settings, which can be read but not set.
int EdiReader::ConfigPrintTree(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    const char* text = nullptr;
    RETURN_IF_ERROR(DumpAll(text));
    return reply.AssignStr(text);
}
