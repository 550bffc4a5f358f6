// The JSON object of the library: a parser whose events go to the sink, and a writer that puts a
// text together token by token and refuses tokens that don't fit.
//
// The output goes to a file, to a host stream, or stays in memory until TakeText. The writer closes
// file and stream when the top value is complete; Reset starts the next text.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "json/JsonParser.h"
#include "runtime/ObjectBase.h"
#include "runtime/io/File.h"
#include "runtime/io/StreamAdapter.h"

inline constexpr EventType kJsonCharactersEvent{"Characters", {{"Text", EventParameterKind::Text}}};
inline constexpr EventType kJsonEndDocumentEvent{"EndDocument"};
inline constexpr EventType kJsonEndElementEvent{"EndElement",
                                                {{"Element", EventParameterKind::Text}}};
inline constexpr EventType kJsonIgnorableWhitespaceEvent{"IgnorableWhitespace",
                                                         {{"Text", EventParameterKind::Text}}};
// Every piece of output.
inline constexpr EventType kJsonOutputEvent{"JSON", {{"Text", EventParameterKind::Text}}};
inline constexpr EventType kJsonStartDocumentEvent{"StartDocument"};
inline constexpr EventType kJsonStartElementEvent{"StartElement",
                                                  {{"Element", EventParameterKind::Text}}};

enum class JsonToken : int {
    StartObject = 0,
    EndObject = 1,
    StartArray = 2,
    EndArray = 3,
    Name = 4,
    String = 5,
    Number = 6,
    Boolean = 7,
    Null = 8,
    Raw = 9,  // a whole value, written as it is given
};

class JsonDocument : public ObjectBase {
public:
    JsonDocument() : parser_(*this) {}

    // Forgets parsed and written text, and where the output goes.
    void Reset();
    const SettingTable& GetSettingTable() const override;
    [[nodiscard]] int SetInputFormat(std::uint32_t format);

    JsonParser& Parser() { return parser_; }

    void SetPrettyPrint(bool on) { prettyPrint_ = on; }
    void SetOutputFile(std::string_view path) { (void)outputFileName_.Assign(path); }
    void SetOutputStream(HostStream* stream) { hostOutput_ = stream; }  // borrowed

    // Writes a token with the comma and the white space before it. The text is used for names and
    // scalars. A failure leaves the nesting as it was.
    [[nodiscard]] int WriteToken(std::string_view text, JsonToken token);
    // A name and its value.
    [[nodiscard]] int WriteMember(std::string_view name, std::string_view value, JsonToken token);
    // Copies the output that is still in memory.
    [[nodiscard]] int TakeText(ByteString& out, bool clear);

    // Appends the text as the content of a JSON string. UTF-8 stays as it is, everything else that
    // is not ASCII becomes \uXXXX; 434 for an unknown code page.
    [[nodiscard]] static int EscapeString(std::string_view text, std::uint32_t codePage,
                                          bool escapeSlash, ByteString& out);
    // Appends the number without the leading zeros that JSON forbids.
    [[nodiscard]] static int NormalizeNumber(std::string_view text, ByteString& out);

private:
    // The parser tells the host and uses the code page of the document.
    class JsonDocumentParser final : public JsonParser {
    public:
        explicit JsonDocumentParser(JsonDocument& owner) : owner_(owner) {}
        std::uint32_t GetCodePage() const override { return owner_.GetCodePage(); }

        int OnStartDocument() override;
        int OnEndDocument() override;
        void OnStartElement(std::string_view name) override;
        int OnEndElement(std::string_view name) override;
        void OnCharacters(std::string_view text) override;
        void OnIgnorableWhitespace(std::string_view text) override;

    private:
        JsonDocument& owner_;
    };

    // What may be written next.
    enum class WriterState : std::uint8_t {
        Start,       // nothing written yet
        InObject,    // a name, or the end of the object
        BehindName,  // the value
        InArray,     // a value, or the end of the array
        Complete,    // nothing more
        Count,
    };
    struct Container {
        WriterState state;
        bool isEmpty = true;
    };

    int ConfigCacheContent(const ConfigSetting& request, ByteString& reply);
    int ConfigReturnRawString(const ConfigSetting& request, ByteString& reply);
    int ConfigInputFormat(const ConfigSetting& request, ByteString& reply);

    void RaiseTextEvent(const EventType& type, std::string_view text);

    WriterState State() const { return containers_.empty() ? topState_ : containers_.back().state; }
    void SetWriterState(WriterState state);
    int CheckWriteAction(WriterState state, JsonToken token);
    int PushContainer(WriterState state);
    void PopContainer();
    int FormatToken(std::string_view text, JsonToken token);
    int AppendSeparator(JsonToken token);
    int AppendLineBreak(std::size_t level);
    int Advance(JsonToken token);

    int OpenOutput();
    int WriteOutput(const ByteString& text);
    int CloseOutput();

    JsonDocumentParser parser_;
    std::vector<Container> containers_;
    WriterState topState_ = WriterState::Start;
    ByteString token_;  // the one being written

    File outputFile_;
    StreamAdapter output_;
    ByteString outputText_;  // without a file or a stream
    ByteString outputFileName_;
    HostStream* hostOutput_ = nullptr;

    bool closeInputStream_ = true;
    bool closeOutputStream_ = true;
    bool prettyPrint_ = false;
    bool escapeSlash_ = true;
};
