// The settings of the XML reader and the events that it hands on.
#include "runtime/SettingTable.h"
#include "xml/XmlReader.h"

// Rows with a path through parser_ reach the parser's settings directly; FunctionSetting rows call
// a method of the reader. KeepOriginalText and CacheContent name the same field, so a change to
// either changes both.
const SettingTable& XmlReader::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::ignoreBadAttributePrefixes>(
            "IgnoreBadAttributePrefixes", "True",
            "An unknown prefix of an attribute raises `Error` and the parse goes on"),
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::ignoreBadElementPrefixes>("IgnoreBadElementPrefixes",
                                                                   "True", "The same for elements"),
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::allowMoreThanOneRoot>(
            "AllowMoreThanOneRoot", "True", "Accepts several elements at the top"),
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::allowTextOutsideRoot>(
            "AllowTextOutsideRoot", "True", "Accepts text around the root element"),
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::includeUnknownPrefixes>(
            "IncludeUnknownPrefixes", "False", "Keeps an ignored prefix in the local name"),
        FlagSetting<&XmlReader::parser_, &XmlParser::settings,
                    &XmlParserSettings::keepOriginalText>(
            "KeepOriginalText", "1", "Keeps the whole input, for `XSubTree` and `XContents`"),
        FlagSetting<&XmlReader::parser_, &XmlParser::settings,
                    &XmlParserSettings::keepOriginalText>("CacheContent", "1",
                                                          "The same as `KeepOriginalText`"),
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::disableEvalEntityEvent>("DisableEvalEntityEvent", "False",
                                                                 "Raises no `EvalEntity` events"),
        FlagSetting<&XmlReader::parser_, &XmlParser::settings, &XmlParserSettings::htmlComments>(
            "HTMLComments", "0", "Comments end at `-->` only"),
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::preserveWhitespace>(
            "PreserveWhitespace", "False", "Keeps white space at both ends of character data"),
        FieldSetting<&XmlReader::parser_, &XmlParser::settings,
                     &XmlParserSettings::allowLeadingDigit>("AllowLeadingDigit", "False",
                                                            "Digits may start names"),
        FlagSetting<&XmlReader::parser_, &XmlParser::settings,
                    &XmlParserSettings::validateLessThanSign>(
            "ValidateLessThanSign", "1", "A `<` that starts no markup is an error"),
        FieldSetting<&XmlReader::errorOnEmptyAttribute_>(
            "ErrorOnEmptyAttr", "False", "Asking for an attribute that is not there is an error"),
        FunctionSetting<&XmlReader::ConfigSubTree>("XSubTree", kReadOnly,
                                                   "The selected element as it was read"),
        FunctionSetting<&XmlReader::ConfigContents>("XContents", kReadOnly,
                                                    "The same without its own tags"),
        FunctionSetting<&XmlReader::ConfigEncoding>("UseEncoding", "ASCII",
                                                    "The encoding of the input"),
        FunctionSetting<&XmlReader::ConfigCodePage>(
            "CodePage", "0", "Also the code page into which references are decoded"),
    };
    // The base table is asked for by its qualified name; a virtual call would come back to this
    // method. The table is built once, at the first call, and shared by all readers.
    static const SettingTable kTable{"XML readers", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

// A request that isn't a query changes nothing and gives 0. A query fills subTree_ anew from the
// present selection.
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
    // The base class handles the request first, through its own table, since the reader's table
    // would lead back here. Only then does GetCodePage give the new value for the parser. If the
    // base fails, the parser keeps its old code page.
    RETURN_IF_ERROR(ConfigFrom(ObjectBase::GetSettingTable(), request, reply));
    if (!request.isQuery) {
        parser_.settings.codePage = GetCodePage();
    }
    return 0;
}

// --- Events. The sink's result doesn't count: a host cannot end the parse. ---

using enum EventParameterKind;

// The order of the parameters in these lists is the order in which the handlers below pass them to
// RaiseEvent, so the two must change together.
const EventType kXmlTextEvent{"Text", {{"Text", Text}}};
const EventType kXmlCommentEvent{"Comment", {{"Text", Text}}};
const EventType kXmlEndElementEvent{
    "EndElement",
    {{"Namespace", Text}, {"Name", Text}, {"QualifiedName", Text}, {"Empty", Boolean}}};
const EventType kXmlEndPrefixMappingEvent{"EndPrefixMapping", {{"Prefix", Text}}};
// Value is the only parameter here that a sink can change, so OnEvalEntity passes a pointer to a
// ByteString and not a view.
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

// A run of text may raise several events, so a sink that wants the whole has to join them: a&lt;b
// comes as a, the entity, and b.
int XmlReader::OnText(std::string_view text) {
    RaiseEvent(kXmlTextEvent, text);
    return 0;
}

// Without HTMLComments this comes at the two dashes, before the '>' is checked. For <!--a--b the
// sink hears a, and then the parse fails.
int XmlReader::OnComment(std::string_view text) {
    RaiseEvent(kXmlCommentEvent, text);
    return 0;
}

// Three texts of the same type follow each other, so a swapped pair would still compile and reach
// the sink under the wrong names.
int XmlReader::OnEndElement(const XmlName& name, bool empty) {
    RaiseEvent(kXmlEndElementEvent, name.uri, name.local, name.qualified, empty);
    return 0;
}

// Only the prefix is passed; a sink that needs the URI must keep it from StartPrefixMapping.
int XmlReader::OnEndPrefixMapping(std::string_view prefix) {
    RaiseEvent(kXmlEndPrefixMappingEvent, prefix);
    return 0;
}

// Raises the general error event without ReportFailure, as the parse goes on after it.
int XmlReader::OnError(int code, std::string_view text) {
    RaiseEvent(kErrorEvent, code, text);
    return 0;
}

int XmlReader::OnEvalEntity(std::string_view name, std::string_view& value) {
    // The sink needs a text that it can change, and the result must outlive this call, so the
    // value is copied into a member. The view given back holds until the next entity overwrites
    // it. If the copy fails, the code ends the parse.
    RETURN_IF_ERROR(entityValue_.Assign(value));
    RaiseEvent(kXmlEvalEntityEvent, name, &entityValue_);
    value = entityValue_.View();
    return 0;
}

// With PreserveWhitespace, blanks between a tag and character data are left in the text and don't
// come here.
int XmlReader::OnIgnorableWhitespace(std::string_view text) {
    RaiseEvent(kXmlIgnorableWhitespaceEvent, text);
    return 0;
}

// For <!DOCTYPE a> the text is DOCTYPE a, with quoted and bracketed parts left as they were read.
int XmlReader::OnMeta(std::string_view text) {
    RaiseEvent(kXmlMetaEvent, text);
    return 0;
}

// The target isn't split off: <?a b?> gives a b as one text.
int XmlReader::OnProcessingInstruction(std::string_view text) {
    RaiseEvent(kXmlProcessingInstructionEvent, text);
    return 0;
}

// References in the content stay as written, since ReadSectionContent looks only for the end.
int XmlReader::OnSpecialSection(std::string_view name, std::string_view content) {
    RaiseEvent(kXmlSpecialSectionEvent, name, content);
    return 0;
}

// Attributes aren't among the parameters; a sink asks the reader for them before it returns.
int XmlReader::OnStartElement(const XmlName& name, bool empty) {
    RaiseEvent(kXmlStartElementEvent, name.uri, name.local, name.qualified, empty);
    return 0;
}

int XmlReader::OnStartPrefixMapping(std::string_view prefix, std::string_view uri) {
    RaiseEvent(kXmlStartPrefixMappingEvent, prefix, uri);
    return 0;
}
