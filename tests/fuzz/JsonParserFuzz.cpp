// JSON text of any kind: one piece or many, with a tree or without, the events are the same; every
// node can be asked for its paths, and every text survives its own escaping.
#include <string>

#include "fuzz/Require.h"
#include "json/JsonDocument.h"
#include "json/JsonText.h"

namespace {

// Checks the parser from three sides, with settings taken from the last byte of the input.
// ComparePieces parses the text whole and in pieces, each with a Recorder that writes the events
// down, and requires equal results. WalkTree builds a tree and asks its nodes for their paths,
// which it then looks up. EscapeAndDecode needs no parser: it escapes the text and requires the
// decoder to restore it.
class Recorder final : public JsonParser {
public:
    int OnStartDocument() override { return Note('<', {}); }
    int OnEndDocument() override { return Note('>', {}); }
    void OnStartElement(std::string_view name) override { (void)Note('+', name); }
    int OnEndElement(std::string_view name) override { return Note('-', name); }
    void OnCharacters(std::string_view text) override { (void)Note('=', text); }
    void OnIgnorableWhitespace(std::string_view text) override { (void)Note('_', text); }

    std::string events;

private:
    // Writes one record per event, so a start of element "a" becomes "+a" and a line end. The 0
    // returned lets the parser go on.
    int Note(char event, std::string_view text) {
        events += event;
        events += text;
        events += '\n';
        return 0;
    }
};

// Each setting has its own bits: 13 is 8 + 4 + 1, which gives input format 1, extra characters
// ignored, a line feed as end delimiter and no start delimiter.
void Configure(JsonParser& parser, unsigned options) {
    parser.settings.inputFormat = static_cast<JsonInputFormat>(options & 3);
    parser.settings.ignoreExtraChars = (options & 4) != 0;
    parser.settings.recordEndDelimiter = ByteString((options & 8) != 0 ? "\n" : "");
    parser.settings.recordStartDelimiter = ByteString((options & 16) != 0 ? "ab" : "");
}

void ComparePieces(std::string_view text, unsigned options) {
    Recorder whole;
    Configure(whole, options);
    // Only this run builds a tree, so the comparison also shows that the tree does not change the
    // events.
    whole.settings.buildDom = true;
    const int code = whole.ParseText(text);

    Recorder pieces;
    Configure(pieces, options);
    // Pieces have 1 to 7 bytes: options of 16 give 16 % 7 + 1 = 3.
    const std::size_t pieceLength = options % 7 + 1;
    int pieceCode = 0;
    // Stops at the first error, so that its code can be compared with that of the whole text.
    for (std::size_t at = 0; at < text.size() && pieceCode == 0; at += pieceLength) {
        pieceCode = pieces.ParseText(text.substr(at, pieceLength));
    }
    Require(pieceCode == code && pieces.events == whole.events);
    Require(pieces.IsComplete() == whole.IsComplete());
}

void WalkTree(std::string_view text, unsigned options) {
    JsonParser parser;
    Configure(parser, options);
    parser.settings.buildDom = true;
    // The shift binds tighter than the mask, so this takes bits 5 and 6: options of 96 give 3.
    parser.settings.stringProcessingOptions = options >> 5 & 3;
    parser.settings.showXTextForComplexElement = true;
    (void)parser.ParseText(text);
    const JsonNode* node = parser.Root();
    // The limit bounds the time, as every node costs several lookups. A parse that leaves no root
    // skips the loop.
    for (int i = 0; i < 100 && node != nullptr; ++i) {
        ByteString path;
        Require(node->GetXPath(path) == 0);
        (void)parser.HasXPath(path.View());
        Require(node->GetJsonPath(path) == 0);
        (void)parser.HasXPath(path.View());
        (void)parser.GetValue();
        const JsonNode* next = node->firstChild != nullptr ? node->firstChild : node->nextSibling;
        // Goes to the first child, else the next sibling, else the next sibling of the parent. It
        // climbs one level only, so the walk ends when the parent is the last of its siblings.
        node = next != nullptr || node->parent == nullptr ? next : node->parent->nextSibling;
    }
    (void)parser.HasXPath(text);
}

void EscapeAndDecode(std::string_view text) {
    ByteString escaped;
    ByteString decoded;
    // 65001 is the Windows code page number of UTF-8. The text may hold bytes that are not valid
    // UTF-8, and these must come back unchanged as well.
    Require(JsonDocument::EscapeString(text, 65001, true, escaped) == 0);
    Require(AppendJsonDecoded(escaped.View(), 65001, decoded) == 0);
    Require(decoded.View() == text);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) {
        return 0;
    }
    // The last byte chooses the settings, so that plain texts serve as seeds.
    const unsigned options = data[size - 1];
    const std::string_view text(reinterpret_cast<const char*>(data), size - 1);
    // The end of a piece ends a number or literal at the top, so only one document is compared.
    const std::size_t first = text.find_first_not_of(" \t\r\n\f");
    // Cut after its first digit, a top-level 12 would be read as 1 and 2. Texts that start with a
    // bracket, a brace or a quote do not have this problem.
    if ((options & 3) == 0 && first != std::string_view::npos &&
        std::string_view("[{\"").find(text[first]) != std::string_view::npos) {
        ComparePieces(text, options);
    }
    WalkTree(text, options);
    EscapeAndDecode(text);
    return 0;
}
