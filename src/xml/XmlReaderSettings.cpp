// The settings of the XML reader and the events that it hands on.
#include "runtime/SettingTable.h"
#include "xml/XmlReader.h"

namespace {

// A flag of the parser. Some answer "1" and "0", the others "True" and "False".
template <bool XmlParserSettings::*kFlag, bool kAsNumber = false>
constexpr SettingRow ParserSetting(const char* name) {
    return {name, [](ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
                bool& flag = static_cast<XmlReader&>(self).Parser().settings.*kFlag;
                if (request.isQuery && kAsNumber) {
                    return reply.AssignStr(flag ? "1" : "0");
                }
                return ConfigValue(flag, request, reply);
            }};
}

}  // namespace

const SettingRow XmlReader::kSettings[] = {
    ParserSetting<&XmlParserSettings::ignoreBadAttributePrefixes>("IgnoreBadAttributePrefixes"),
    ParserSetting<&XmlParserSettings::ignoreBadElementPrefixes>("IgnoreBadElementPrefixes"),
    ParserSetting<&XmlParserSettings::allowMoreThanOneRoot>("AllowMoreThanOneRoot"),
    ParserSetting<&XmlParserSettings::allowTextOutsideRoot>("AllowTextOutsideRoot"),
    ParserSetting<&XmlParserSettings::includeUnknownPrefixes>("IncludeUnknownPrefixes"),
    ParserSetting<&XmlParserSettings::keepOriginalText, true>("KeepOriginalText"),
    ParserSetting<&XmlParserSettings::keepOriginalText, true>("CacheContent"),
    ParserSetting<&XmlParserSettings::disableEvalEntityEvent>("DisableEvalEntityEvent"),
    ParserSetting<&XmlParserSettings::htmlComments, true>("HTMLComments"),
    ParserSetting<&XmlParserSettings::preserveWhitespace>("PreserveWhitespace"),
    ParserSetting<&XmlParserSettings::allowLeadingDigit>("AllowLeadingDigit"),
    ParserSetting<&XmlParserSettings::validateLessThanSign, true>("ValidateLessThanSign"),
    FieldSetting<&XmlReader::errorOnEmptyAttribute_>("ErrorOnEmptyAttr"),
    FunctionSetting<&XmlReader::ConfigSubTree>("XSubTree"),
    FunctionSetting<&XmlReader::ConfigContents>("XContents"),
    FunctionSetting<&XmlReader::ConfigEncoding>("UseEncoding"),
    FunctionSetting<&XmlReader::ConfigCodePage>("CodePage"),
};

int XmlReader::Config(const ConfigSetting& request, ByteString& reply) {
    if (const SettingRow* row = FindSetting(kSettings, request)) {
        return row->apply(*this, request, reply);
    }
    return ObjectBase::Config(request, reply);
}

int XmlReader::ConfigSubTree(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(GetSubTree()) : 0;
}

int XmlReader::ConfigContents(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(GetContents()) : 0;
}

int XmlReader::ConfigEncoding(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignStr(parser_.GetEncodingName());
    }
    parser_.SetEncoding(request.value.View());
    return 0;
}

int XmlReader::ConfigCodePage(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ObjectBase::Config(request, reply));
    if (!request.isQuery) {
        parser_.settings.codePage = GetCodePage();
    }
    return 0;
}

// --- Events. The sink's result doesn't count: a host cannot end the parse. ---

using enum EventParameterKind;

const EventType kXmlTextEvent{"Text", {{"Text", Text}}};
const EventType kXmlCommentEvent{"Comment", {{"Text", Text}}};
const EventType kXmlEndElementEvent{
    "EndElement",
    {{"Namespace", Text}, {"Name", Text}, {"QualifiedName", Text}, {"Empty", Boolean}}};
const EventType kXmlEndPrefixMappingEvent{"EndPrefixMapping", {{"Prefix", Text}}};
const EventType kXmlEvalEntityEvent{"EvalEntity", {{"Name", Text}, {"Value", TextInOut}}};
const EventType kXmlIgnorableWhitespaceEvent{"IgnorableWhitespace", {{"Text", Text}}};
const EventType kXmlMetaEvent{"Meta", {{"Text", Text}}};
const EventType kXmlProcessingInstructionEvent{"ProcessingInstruction", {{"Text", Text}}};
const EventType kXmlSpecialSectionEvent{"SpecialSection", {{"Name", Text}, {"Content", Text}}};
const EventType kXmlStartElementEvent{
    "StartElement",
    {{"Namespace", Text}, {"Name", Text}, {"QualifiedName", Text}, {"Empty", Boolean}}};
const EventType kXmlStartPrefixMappingEvent{"StartPrefixMapping",
                                            {{"Prefix", Text}, {"URI", Text}}};

int XmlReader::OnText(std::string_view text) {
    RaiseEvent(kXmlTextEvent, text);
    return 0;
}

int XmlReader::OnComment(std::string_view text) {
    RaiseEvent(kXmlCommentEvent, text);
    return 0;
}

int XmlReader::OnEndElement(const XmlName& name, bool empty) {
    RaiseEvent(kXmlEndElementEvent, name.uri, name.local, name.qualified, empty);
    return 0;
}

int XmlReader::OnEndPrefixMapping(std::string_view prefix) {
    RaiseEvent(kXmlEndPrefixMappingEvent, prefix);
    return 0;
}

int XmlReader::OnError(int code, std::string_view text) {
    RaiseEvent(kErrorEvent, code, text);
    return 0;
}

int XmlReader::OnEvalEntity(std::string_view name, std::string_view& value) {
    RETURN_IF_ERROR(entityValue_.Assign(value));
    RaiseEvent(kXmlEvalEntityEvent, name, &entityValue_);
    value = entityValue_.View();
    return 0;
}

int XmlReader::OnIgnorableWhitespace(std::string_view text) {
    RaiseEvent(kXmlIgnorableWhitespaceEvent, text);
    return 0;
}

int XmlReader::OnMeta(std::string_view text) {
    RaiseEvent(kXmlMetaEvent, text);
    return 0;
}

int XmlReader::OnProcessingInstruction(std::string_view text) {
    RaiseEvent(kXmlProcessingInstructionEvent, text);
    return 0;
}

int XmlReader::OnSpecialSection(std::string_view name, std::string_view content) {
    RaiseEvent(kXmlSpecialSectionEvent, name, content);
    return 0;
}

int XmlReader::OnStartElement(const XmlName& name, bool empty) {
    RaiseEvent(kXmlStartElementEvent, name.uri, name.local, name.qualified, empty);
    return 0;
}

int XmlReader::OnStartPrefixMapping(std::string_view prefix, std::string_view uri) {
    RaiseEvent(kXmlStartPrefixMappingEvent, prefix, uri);
    return 0;
}
