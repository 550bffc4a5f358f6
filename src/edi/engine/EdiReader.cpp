/*
 * Runs a parse over a named file or over data in memory and keeps the state that outlives it.
 * Parse picks the source, and the parser calls back into this object while it reads, which fills
 * the tree and raises the events from inside Feed. The busy flag spans that whole time, so
 * handlers that call Parse, Reset or SelectStandard get 1100. Calls with data build on one
 * another, while a file first clears the open levels, the tree and the parser. Settings are looked
 * up in a table, and names it lacks go to the base class.
 */
#include "edi/engine/EdiReader.h"

#include "runtime/CodecStream.h"
#include "runtime/SettingTable.h"

namespace {

constexpr std::int64_t kFileBuffer = 256 * 1024;
constexpr Failure kBusy{1100, "Component is busy."};
constexpr Failure kNoInterchange{
    1100, "Cannot change delimiter before the 'StartInterchange' event is fired."};
constexpr Failure kIncompleteSegment{1014, "Invalid input: Document contains incomplete segments."};
constexpr Failure kOpenTransaction{1015,
                                   "Invalid input: Document contains an open transaction set."};
constexpr Failure kOpenGroup{1015, "Invalid input: Document contains an open functional group."};
constexpr Failure kOpenInterchange{1015, "Invalid input: Document contains an open interchange."};

// Cleared on every way out, an exception included.
class BusyScope {
public:
    explicit BusyScope(bool& busy) : busy_(busy) { busy_ = true; }
    ~BusyScope() { busy_ = false; }

private:
    bool& busy_;
};

}  // namespace

// The input is never null, since GetInputData dereferences it without a check. The parser is given
// the address of the standard, so SelectStandard has to hand it over again after a change.
EdiReader::EdiReader() : inputData_(std::make_shared<ByteString>()), parser_(*this, *this, *this) {
    selectedSegment_.SetOwner(this);
    parser_.SetStandard(&Standard());
}

EdiReader::~EdiReader() = default;

int EdiReader::CheckBusy() {
    return busy_ ? ReportFailure(kBusy) : 0;
}

int EdiReader::SelectStandard(int id) {
    RETURN_IF_ERROR(CheckBusy());
    RETURN_IF_ERROR(EdiEngine::SelectStandard(id));
    parser_.SetStandard(&Standard());
    return 0;
}

// --- Input ---

int EdiReader::SetInputData(const char* text) {
    // Filled before it replaces the old input, so a failed copy leaves that in place. A new buffer
    // also spares a running parse, which still reads the former one.
    const auto data = std::make_shared<ByteString>();
    RETURN_IF_ERROR(data->AssignStr(text));
    inputData_ = data;
    return 0;
}

int EdiReader::Parse() {
    RETURN_IF_ERROR(CheckBusy());
    const BusyScope scope(busy_);
    return inputFile_.IsEmpty() ? ParseData() : ParseFile();
}

// Neither resets nor finishes, so a segment cut at the end of one call can go on in the next: with
// "SE*4*00" and then "01~" it is complete only in the second call.
int EdiReader::ParseData() {
    parsingFile_ = false;
    RETURN_IF_ERROR(parser_.BeginParse());
    // Feed reads through a view, and a handler may set new input meanwhile. This second owner
    // keeps the bytes alive until Feed returns.
    const std::shared_ptr<const ByteString> text = inputData_;
    return parser_.Feed(text->View());
}

// The reset comes first, so the old tree is gone even when the file can't be opened. A failure
// returns before the root is selected.
int EdiReader::ParseFile() {
    ResetParseState();
    parsingFile_ = true;
    RETURN_IF_ERROR(FeedFile());
    RETURN_IF_ERROR(parser_.Finish());
    return BuildsTree() ? SetXPath("/") : 0;
}

int EdiReader::FeedFile() {
    CodecFileStream file({.codePage = GetCodePage()});
    if (const int code = file.Open(inputFile_.View(), CodecAccess::Read, true, kFileBuffer)) {
        return ReportFailure(1000, CodecErrorText(code));
    }
    RETURN_IF_ERROR(parser_.BeginParse());
    // A handler may have destroyed the instance: nobody waits for the rest then.
    while (KeepsWaiting()) {
        const std::string_view block = file.Peek();
        // Tested before the empty block, so that a failed read doesn't pass for the end of the
        // file.
        if (file.Error() != 0) {
            return ReportFailure(1000, CodecErrorText(file.Error()));
        }
        if (block.empty()) {
            break;
        }
        RETURN_IF_ERROR(parser_.Feed(block));
        file.Consume(block.size());
    }
    return 0;
}

int EdiReader::Reset() {
    RETURN_IF_ERROR(CheckBusy());
    buildDom_ = BuildDom::Document;
    useSchemaId_ = false;
    preserveWhitespace_ = false;
    parser_.allowShortIsa = false;
    inputData_ = std::make_shared<ByteString>();
    inputFile_.Clear();
    ResetParseState();
    // Comes last because the assignment can fail; the rest is reset by then.
    return encoding_.AssignStr("ASCII");
}

void EdiReader::ResetParseState() {
    interchangeOpen_ = false;
    groupOpen_ = false;
    transactionOpen_ = false;
    resolveXPathOnSet_ = false;
    // Points to a segment of the parser, so it must not outlive the parser's reset below.
    lastSegment_ = nullptr;
    tree_.Clear();
    path_.Clear();
    parser_.ResetState();
}

// Checks from the inside out and reports the first hit: after ISA, GS and ST without trailers the
// answer is the open transaction set, not the group or the interchange.
int EdiReader::CheckEndOfInput() {
    RETURN_IF_ERROR(CheckBusy());
    // A line break left behind the last terminator is no segment, but "SE*4" without its
    // terminator gives 1014.
    if (!Trimmed(parser_.GetPendingText()).empty()) {
        return ReportFailure(kIncompleteSegment);
    }
    // A structure that ends without a trailer is never seen to be complete.
    if (transactionOpen_ && Standard().HasTransactionTrailer()) {
        return ReportFailure(kOpenTransaction);
    }
    if (groupOpen_) {
        return ReportFailure(kOpenGroup);
    }
    return interchangeOpen_ && Standard().HasInterchangeTrailer() ? ReportFailure(kOpenInterchange)
                                                                  : 0;
}

// Values from 0 to 3 are taken as they are; others, such as -1 or 4, switch the tree off instead
// of failing.
void EdiReader::SetBuildDom(int mode) {
    buildDom_ = mode < 0 || mode > 3 ? BuildDom::Nothing : static_cast<BuildDom>(mode);
}

// --- Settings ---

// "ConvertToXML" belongs here as well; it needs the translator.
const SettingRow EdiReader::kSettings[] = {
    FieldSetting<&EdiReader::encoding_>("Encoding"),
    FunctionSetting<&EdiReader::ConfigParserFlag<&EdiParser::crossFieldValidation>>(
        "CrossFieldValidationEnabled"),
    FunctionSetting<&EdiReader::ConfigParserFlag<&EdiParser::allowShortIsa>>("AllowShortISA"),
    FunctionSetting<&EdiReader::ConfigParserFlag<&EdiParser::allowTrailingSeparator>>(
        "AllowTrailingSeparator"),
    FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::elementSeparator>>(
        "ElementDelimiter"),
    FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::segmentTerminator>>(
        "SegmentDelimiter"),
    FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::componentSeparator>>(
        "ComponentDelimiter"),
    FunctionSetting<&EdiReader::ConfigDelimiter<&EdiDelimiters::releaseCharacter>>("ReleaseChar"),
    FunctionSetting<&EdiReader::ConfigReaderFlag<&EdiReader::resolveXPathOnSet_>>(
        "ResolveXPathOnSet"),
    FunctionSetting<&EdiReader::ConfigReaderFlag<&EdiReader::useSchemaId_>>("UseSchemaId"),
    FunctionSetting<&EdiReader::ConfigReaderFlag<&EdiReader::preserveWhitespace_>>(
        "PreserveWhitespace"),
    FunctionSetting<&EdiReader::ConfigHasXPath>("HasXPath"),
    FunctionSetting<&EdiReader::ConfigPrintTree>("PrintXElements"),
    FunctionSetting<&EdiReader::ConfigPrintTree>("PrintXML"),
};

int EdiReader::Config(const ConfigSetting& request, ByteString& reply) {
    if (const SettingRow* row = FindSetting(kSettings, request)) {
        return row->apply(*this, request, reply);
    }
    return EdiEngine::Config(request, reply);
}

template <bool EdiParser::*kFlag>
int EdiReader::ConfigParserFlag(const ConfigSetting& request, ByteString& reply) {
    return ConfigFlag(parser_.*kFlag, request, reply);
}

template <bool EdiReader::*kFlag>
int EdiReader::ConfigReaderFlag(const ConfigSetting& request, ByteString& reply) {
    return ConfigFlag(this->*kFlag, request, reply);
}

// Reading works at any time, but setting needs an open interchange. OpenLevel marks it open before
// StartInterchange is raised, so the handler of that event can already change a delimiter. Only
// the first character counts: "|*" sets '|'.
template <char EdiDelimiters::*kDelimiter>
int EdiReader::ConfigDelimiter(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return FormatDelimiter(GetDelimiter(kDelimiter), reply);
    }
    if (!interchangeOpen_) {
        return ReportFailure(kNoInterchange);
    }
    SetDelimiter(kDelimiter, request.value.CharAt(0));
    return 0;
}

// Setting it is the question: the path comes in as the value, and 1 or 0 goes back in the reply.
int EdiReader::ConfigHasXPath(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return EdiEngine::Config(request, reply);
    }
    bool found = false;
    RETURN_IF_ERROR(HasXPath(request.value.Data(), found));
    return reply.AssignInt64(found ? 1 : 0);
}

int EdiReader::ConfigPrintTree(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return EdiEngine::Config(request, reply);
    }
    const char* text = nullptr;
    // The text is valid only until the next listing, so it goes into the reply at once.
    RETURN_IF_ERROR(DumpAll(text));
    return reply.AssignStr(text);
}
