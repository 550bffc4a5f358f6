#include "json/JsonDocument.h"

#include "runtime/SettingTable.h"

namespace {

constexpr Failure kBadInputFormat{202, "Invalid InputFormat value."};
constexpr Failure kExtraCharsInSequence{
    202, "IgnoreExtraChars must be False when InputFormat is set to a non-zero value."};

// A setting of the parser. Here booleans read as 0 and 1.
template <auto kField>
constexpr SettingRow ParserSetting(const char* name) {
    return {name, [](ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
                auto& value = static_cast<JsonDocument&>(self).Parser().settings.*kField;
                if constexpr (std::is_same_v<decltype(value), bool&>) {
                    if (request.isQuery) {
                        return reply.AssignInt64(value ? 1 : 0);
                    }
                }
                return ConfigValue(value, request, reply);
            }};
}

}  // namespace

const SettingRow JsonDocument::kSettings[] = {
    FunctionSetting<&JsonDocument::ConfigCacheContent>("CacheContent"),
    FieldSetting<&JsonDocument::closeInputStream_>("CloseInputStreamAfterProcess"),
    FieldSetting<&JsonDocument::closeOutputStream_>("CloseOutputStreamAfterProcess"),
    FunctionSetting<&JsonDocument::ConfigReturnRawString>("ReturnRawString"),
    ParserSetting<&JsonParserSettings::ignoreExtraChars>("IgnoreExtraChars"),
    ParserSetting<&JsonParserSettings::fireEventsOnBrackets>("FireEventsOnBrackets"),
    ParserSetting<&JsonParserSettings::stringProcessingOptions>("StringProcessingOptions"),
    ParserSetting<&JsonParserSettings::xpathNotation>("XpathNotation"),
    ParserSetting<&JsonParserSettings::showXTextForComplexElement>("ShowXTextForComplexElement"),
    ParserSetting<&JsonParserSettings::recordStartDelimiter>("RecordStartDelimiter"),
    ParserSetting<&JsonParserSettings::recordEndDelimiter>("RecordEndDelimiter"),
    FunctionSetting<&JsonDocument::ConfigInputFormat>("InputFormat"),
    FieldSetting<&JsonDocument::prettyPrint_>("PrettyPrint"),
};

int JsonDocument::Config(const ConfigSetting& request, ByteString& reply) {
    if (const SettingRow* row = FindSetting(kSettings, request)) {
        return row->apply(*this, request, reply);
    }
    return ObjectBase::Config(request, reply);
}

int JsonDocument::ConfigCacheContent(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(parser_.settings.cacheContent ? 1 : 0);
    }
    parser_.settings.cacheContent = request.GetBool();
    parser_.DropCachedText();
    return 0;
}

int JsonDocument::ConfigReturnRawString(const ConfigSetting& request, ByteString& reply) {
    constexpr std::uint32_t kProcessed =
        JsonParserSettings::kStripQuotes | JsonParserSettings::kDecodeEscapes;
    std::uint32_t& options = parser_.settings.stringProcessingOptions;
    if (request.isQuery) {
        return reply.AssignInt64(options == kProcessed ? 0 : 1);
    }
    options = request.GetBool() ? 0 : kProcessed;
    return 0;
}

int JsonDocument::ConfigInputFormat(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery
               ? reply.AssignInt64(static_cast<std::int64_t>(parser_.settings.inputFormat))
               : SetInputFormat(request.GetUInt());
}

int JsonDocument::SetInputFormat(std::uint32_t format) {
    if (format > static_cast<std::uint32_t>(JsonInputFormat::SequenceToo)) {
        return ReportFailure(kBadInputFormat);
    }
    if (format != 0 && parser_.settings.ignoreExtraChars) {
        return ReportFailure(kExtraCharsInSequence);
    }
    parser_.settings.inputFormat = static_cast<JsonInputFormat>(format);
    return 0;
}

void JsonDocument::Reset() {
    ResetState();
    parser_.Reset();
    containers_.clear();
    topState_ = WriterState::Start;
    outputFile_.Close();
    output_ = {};  // the host may have freed its stream already
    outputText_.Clear();
    outputFileName_.Clear();
    hostOutput_ = nullptr;
    closeInputStream_ = true;
    closeOutputStream_ = true;
    prettyPrint_ = false;
    escapeSlash_ = true;
}

// The host cannot stop a parse: what its handlers return is of no interest.
void JsonDocument::RaiseTextEvent(const EventType& type, std::string_view text) {
    if (Sink() != nullptr) {
        (void)RaiseEvent(type, ByteString(text));
    }
}

int JsonDocument::JsonDocumentParser::OnStartDocument() {
    (void)owner_.RaiseEvent(kJsonStartDocumentEvent);
    return 0;
}

int JsonDocument::JsonDocumentParser::OnEndDocument() {
    (void)owner_.RaiseEvent(kJsonEndDocumentEvent);
    return 0;
}

void JsonDocument::JsonDocumentParser::OnStartElement(std::string_view name) {
    owner_.RaiseTextEvent(kJsonStartElementEvent, name);
}

int JsonDocument::JsonDocumentParser::OnEndElement(std::string_view name) {
    owner_.RaiseTextEvent(kJsonEndElementEvent, name);
    return 0;
}

void JsonDocument::JsonDocumentParser::OnCharacters(std::string_view text) {
    owner_.RaiseTextEvent(kJsonCharactersEvent, text);
}

void JsonDocument::JsonDocumentParser::OnIgnorableWhitespace(std::string_view text) {
    owner_.RaiseTextEvent(kJsonIgnorableWhitespaceEvent, text);
}
