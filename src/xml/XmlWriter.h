// Writes XML call by call: it balances and indents the tags, escapes texts, checks names and writes
// the declarations of the namespaces that were used.
//
// The output stays in memory (GetOutput) unless a file name or a host stream is given.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "runtime/ObjectBase.h"
#include "runtime/io/HostStream.h"
#include "runtime/io/StreamAdapter.h"
#include "runtime/text/DualString.h"

class XmlWriter : public ObjectBase {
public:
    XmlWriter() { Reset(); }

    void Reset();       // and the default quote, charset, line break and indent
    void ResetState();  // ready for a new document

    // Both hold for one document. The stream is borrowed.
    [[nodiscard]] int SetOutputFile(const char* name) { return outputFile_.SetAnsi(name); }
    void SetOutputStream(HostStream* stream) { hostStream_ = stream; }

    // 401 for a call that does not fit here, 402 for a bad name. Names may have a prefix; a
    // namespace that the prefix does not stand for yet is declared.
    [[nodiscard]] int StartElement(std::string_view name, std::string_view uri = {});
    [[nodiscard]] int EndElement();
    [[nodiscard]] int WriteAttribute(std::string_view name, std::string_view uri,
                                     std::string_view value);
    [[nodiscard]] int WriteIntAttribute(std::string_view name, std::string_view uri,
                                        std::int32_t value);
    // Empty texts write nothing.
    [[nodiscard]] int WriteText(std::string_view text);
    [[nodiscard]] int WriteRaw(std::string_view text);  // not escaped
    [[nodiscard]] int WriteComment(std::string_view text);
    [[nodiscard]] int WriteCData(std::string_view text);
    [[nodiscard]] int WriteXmlDeclaration(std::string_view version, bool encoding, bool standalone);
    [[nodiscard]] int WriteElement(std::string_view name, std::string_view uri,
                                   std::string_view text);
    // Ends the document and closes its output.
    [[nodiscard]] int EndAllElements();

    std::string_view GetOutput() const { return output_.View(); }

    // Raises the Error event. The writer itself reports by results alone.
    int FireError(int code, std::string_view text);
    const SettingTable& GetSettingTable() const override;

private:
    enum class Action { None, Start, End, Attribute, Text, Comment, CData, Declaration, Raw };

    struct Mapping {
        ByteString prefix;
        ByteString uri;
        bool declared = false;
    };
    struct Element {
        ByteString name;
        ByteString prefix;
        bool hasText = false;  // then white space before the end tag would change it
        std::vector<Mapping> mappings;
    };

    // Checks the action and writes what has to come before it.
    int Prepare(Action action);
    int PrepareText(Action action);
    int OpenOutput();
    int CloseStartTag(bool empty);
    int WriteEndTag();
    int NewLine(std::size_t level);
    int CheckName(std::string_view name, std::string_view& prefix, std::string_view& local);
    // Finds out whether the innermost element has to declare the prefix.
    int FindPrefix(std::string_view prefix, std::string_view uri, bool lenient, bool& missing);
    int Declare(std::string_view prefix, std::string_view uri, bool lenient);
    int Write(std::string_view text);
    int WriteQuoted(std::string_view value);
    int WriteQuotedAttribute(std::string_view name, std::string_view value);
    bool StartTagIsOpen() const { return last_ == Action::Start || last_ == Action::Attribute; }

    ByteString quote_;
    ByteString charset_;
    ByteString indent_;
    ByteString lineBreak_;
    bool closeStream_ = true;

    Action last_ = Action::None;
    bool written_ = false;
    std::vector<Element> elements_;  // the open ones, innermost last
    ByteString output_;
    ByteString escaped_;
    DualString outputFile_;
    File file_;
    HostStream* hostStream_ = nullptr;
    StreamAdapter stream_;
};
