/*
 * Connects the JSON object to its host: named settings come in, parse events go out. Most rows of
 * the setting table reach straight into a field or the settings of the parser; the others go
 * through a Config method, where a value needs a check, a translation or a further step. The
 * overrides of the nested parser turn its callbacks into events of the owner. Reset brings parser,
 * writer and output back to the start, and has to come before a second text is written.
 */
#include "json/JsonDocument.h"

#include "runtime/SettingTable.h"

namespace {

constexpr Failure kBadInputFormat{202, "Invalid InputFormat value."};
constexpr Failure kExtraCharsInSequence{
    202, "IgnoreExtraChars must be False when InputFormat is set to a non-zero value."};

}  // namespace

const SettingTable& JsonDocument::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&JsonDocument::ConfigCacheContent>(
            "CacheContent", "1", "Keeps the text of the input beside the tree"),
        FieldSetting<&JsonDocument::closeInputStream_>("CloseInputStreamAfterProcess", "True",
                                                       "Closes the input stream when it is read"),
        FieldSetting<&JsonDocument::closeOutputStream_>(
            "CloseOutputStreamAfterProcess", "True", "Closes the output stream when it is written"),
        FunctionSetting<&JsonDocument::ConfigReturnRawString>(
            "ReturnRawString", "1", "Strings keep their quotes and escapes"),
        FlagSetting<&JsonDocument::parser_, &JsonParser::settings,
                    &JsonParserSettings::ignoreExtraChars>("IgnoreExtraChars", "0",
                                                           "Accepts anything behind the document"),
        FlagSetting<&JsonDocument::parser_, &JsonParser::settings,
                    &JsonParserSettings::fireEventsOnBrackets>(
            "FireEventsOnBrackets", "0", "Reports opening brackets as elements"),
        FieldSetting<&JsonDocument::parser_, &JsonParser::settings,
                     &JsonParserSettings::stringProcessingOptions>(
            "StringProcessingOptions", "0",
            "1 strips the quotes of strings, 2 decodes their escapes, 3 does both"),
        FieldSetting<&JsonDocument::parser_, &JsonParser::settings,
                     &JsonParserSettings::xpathNotation>("XpathNotation", "0",
                                                         "2 reads every path as a JSON path"),
        FlagSetting<&JsonDocument::parser_, &JsonParser::settings,
                    &JsonParserSettings::showXTextForComplexElement>(
            "ShowXTextForComplexElement", "0", "Objects and arrays have their text as value"),
        FieldSetting<&JsonDocument::parser_, &JsonParser::settings,
                     &JsonParserSettings::recordStartDelimiter>(
            "RecordStartDelimiter", "", "What stands before each record of a sequence"),
        FieldSetting<&JsonDocument::parser_, &JsonParser::settings,
                     &JsonParserSettings::recordEndDelimiter>(
            "RecordEndDelimiter", "", "What stands behind each record of a sequence"),
        FunctionSetting<&JsonDocument::ConfigInputFormat>(
            "InputFormat", "0", "0 for one document; the other formats are sequences of them"),
        FieldSetting<&JsonDocument::prettyPrint_>("PrettyPrint", "False",
                                                  "Writes line breaks and indents"),
    };
    // Built on the first call and shared by all documents. The qualified call gets the table of
    // the base class; a plain one would call this override again.
    static const SettingTable kTable{"JSON documents", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

int JsonDocument::ConfigCacheContent(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(parser_.settings.cacheContent ? 1 : 0);
    }
    parser_.settings.cacheContent = request.GetBool();
    // Done for either value: the text kept so far goes, except for a token that is only half read.
    // Objects and arrays that were read before can then no longer take their text from it.
    parser_.DropCachedText();
    return 0;
}

// One switch over the two string options: raw means that neither is on, not raw means both.
// Setting it overwrites a finer choice made with StringProcessingOptions.
int JsonDocument::ConfigReturnRawString(const ConfigSetting& request, ByteString& reply) {
    constexpr std::uint32_t kProcessed =
        JsonParserSettings::kStripQuotes | JsonParserSettings::kDecodeEscapes;
    std::uint32_t& options = parser_.settings.stringProcessingOptions;
    if (request.isQuery) {
        // Only both options together count as processed: with kStripQuotes alone the answer is
        // still 1.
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
    // Checked before the cast, so that no number beyond the enum gets into inputFormat.
    if (format > static_cast<std::uint32_t>(JsonInputFormat::SequenceToo)) {
        return ReportFailure(kBadInputFormat);
    }
    // In a sequence, what stands behind one document is the next one, so it cannot be passed over
    // as extra characters too. A refusal leaves the old format in place.
    if (format != 0 && parser_.settings.ignoreExtraChars) {
        return ReportFailure(kExtraCharsInSequence);
    }
    parser_.settings.inputFormat = static_cast<JsonInputFormat>(format);
    return 0;
}

// May be called in the middle of a text. token_ needs no clearing here, because WriteToken empties
// it before each use.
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
    // Asked first, so that a parse without a listener does not build a ByteString for every name
    // and value.
    if (Sink() != nullptr) {
        (void)RaiseEvent(type, ByteString(text));
    }
}

// StepDocumentStart ends the parse on any result other than 0, so the answer of the host is
// dropped here.
int JsonDocument::JsonDocumentParser::OnStartDocument() {
    (void)owner_.RaiseEvent(kJsonStartDocumentEvent);
    return 0;
}

int JsonDocument::JsonDocumentParser::OnEndDocument() {
    (void)owner_.RaiseEvent(kJsonEndDocumentEvent);
    return 0;
}

// The name is the raw text between the quotes, with its escapes; StepName gives the processed form
// to the tree only. It is empty for an array element that a comma announces.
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

// Gets a whole run of white space at once, even if the run was cut between two calls of ParseText.
void JsonDocument::JsonDocumentParser::OnIgnorableWhitespace(std::string_view text) {
    owner_.RaiseTextEvent(kJsonIgnorableWhitespaceEvent, text);
}
