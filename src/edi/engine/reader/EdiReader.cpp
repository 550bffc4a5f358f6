#include "edi/engine/reader/EdiReader.h"

#include "edi/translate/EdiFormStandard.h"
#include "edi/translate/EdiTranslatorCore.h"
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

int EdiReader::SelectStandard(int id) {
    RETURN_IF_ERROR(EdiInputEngine::SelectStandard(id));
    if (id == static_cast<int>(StandardId::XmlInput)) {
        static_cast<EdiFormStandard&>(Standard()).settings.preserveWhitespace = preserveWhitespace_;
    }
    return 0;
}

// --- Input ---

int EdiReader::Parse() {
    RETURN_IF_ERROR(CheckBusy());
    const BusyScope scope(*this);
    return inputFile_.IsEmpty() ? ParseData() : ParseFile();
}

int EdiReader::ParseData() {
    parsingFile_ = false;
    RETURN_IF_ERROR(parser_.BeginParse());
    const std::shared_ptr<const ByteString> text = inputData_;
    return parser_.Feed(text->View());
}

int EdiReader::ParseFile() {
    ResetDocument();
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
    RETURN_IF_ERROR(FeedStream(file));
    return file.Error() == 0 ? 0 : ReportFailure(1000, CodecErrorText(file.Error()));
}

int EdiReader::Reset() {
    RETURN_IF_ERROR(CheckBusy());
    buildDom_ = BuildDom::Document;
    useSchemaId_ = false;
    preserveWhitespace_ = false;
    parser_.allowShortIsa = false;
    parser_.crossFieldValidation = false;
    ResetInput();
    ResetDocument();
    return encoding_.AssignStr("ASCII");
}

void EdiReader::ResetDocument() {
    ResetParseState();
    resolveXPathOnSet_ = false;
    lastSegment_ = nullptr;
    tree_.Clear();
    path_.Clear();
}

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
    return EdiInputEngine::StartTransaction(header);
}

int EdiReader::StartLoop(std::string_view name) {
    if (BuildsTree()) {
        tree_.StartLoop(name);
    }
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
    return EdiInputEngine::EndLoop();
}

int EdiReader::EndTransaction(EdiSegment& trailer) {
    CloseLevel(DomNodeKind::Transaction, trailer);
    return EdiInputEngine::EndTransaction(trailer);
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
    FunctionSetting<&EdiReader::ConfigConvertToXml>("ConvertToXML"),
    FunctionSetting<&EdiReader::ConfigHasXPath>("HasXPath"),
    FunctionSetting<&EdiReader::ConfigPrintTree>("PrintXElements"),
    FunctionSetting<&EdiReader::ConfigPrintTree>("PrintXML"),
};

int EdiReader::Config(const ConfigSetting& request, ByteString& reply) {
    if (const SettingRow* row = FindSetting(kSettings, request)) {
        return row->apply(*this, request, reply);
    }
    return EdiInputEngine::Config(request, reply);
}

template <bool EdiParser::*kFlag>
int EdiReader::ConfigParserFlag(const ConfigSetting& request, ByteString& reply) {
    return ConfigFlag(parser_.*kFlag, request, reply);
}

template <bool EdiReader::*kFlag>
int EdiReader::ConfigReaderFlag(const ConfigSetting& request, ByteString& reply) {
    return ConfigFlag(this->*kFlag, request, reply);
}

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

// The value is the EDI text to convert. One that cannot be converted gives an empty reply.
int EdiReader::ConfigConvertToXml(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery && ConvertToXml(*this, request.value.View(), reply) != 0) {
        reply.Clear();
    }
    return 0;
}

int EdiReader::ConfigHasXPath(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return EdiInputEngine::Config(request, reply);
    }
    bool found = false;
    RETURN_IF_ERROR(HasXPath(request.value.Data(), found));
    return reply.AssignInt64(found ? 1 : 0);
}

int EdiReader::ConfigPrintTree(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return EdiInputEngine::Config(request, reply);
    }
    const char* text = nullptr;
    RETURN_IF_ERROR(DumpAll(text));
    return reply.AssignStr(text);
}
