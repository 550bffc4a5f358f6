/*
 * Reads an XML schema through one parser that has a single current position. Both ways of loading
 * end in Finish, which yields the root element for all later queries. Queries that go through
 * Select move the parser to their element first, and answer with empty text or 0 when that fails,
 * so a loader sees no error from them.
 */
#include "edi/schema/SchemaDocument.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"

int SchemaDocument::Parse(const std::string& path, XmlNodeRef& root) {
    reader_.Parser().SetBuildDOM(true);
    reader_.Parser().settings.keepOriginalText = false;
    return Finish(reader_.ParseFile(path), root);
}

int SchemaDocument::LoadDomFile(const std::string& path, XmlNodeRef& root) {
    return Finish(reader_.LoadDomFile(path), root);
}

// The parser has to stand on the first element before `root` is taken from it. On failure `root`
// keeps its old value.
int SchemaDocument::Finish(int code, XmlNodeRef& root) {
    if (code == 0) {
        code = reader_.SetXPath("/[1]");
    }
    if (code != 0) {
        return load_.ReportToOwner(code, reader_.LastErrorText());
    }
    root = XmlNodeRef(reader_.Parser());
    return 0;
}

std::string_view SchemaDocument::Name(const XmlNodeRef& element) {
    return element.Select() == 0 ? reader_.Parser().GetLocalName() : "";
}

std::string_view SchemaDocument::Text(const XmlNodeRef& element) {
    return element.Select() == 0 ? reader_.Parser().GetText() : "";
}

int SchemaDocument::CountChildren(const XmlNodeRef& element) {
    return element.Select() == 0 ? std::max(reader_.Parser().GetChildCount(), 0) : 0;
}

std::uint32_t SchemaDocument::Offset(const XmlNodeRef& element) {
    return element.Select() == 0 ? reader_.Parser().Selection() : 0;
}

// Names are compared with their case, and the first match wins.
std::string_view SchemaDocument::Attribute(const XmlNodeRef& element, std::string_view name) {
    // The parser takes no more of them, but a DOM file may hold any number.
    const int count = std::min(element.GetAttributeCount(), ResourceTable::kMaxCount);
    for (int i = 0; i < count; ++i) {
        if (name == reader_.Parser().GetAttributeName(i)) {
            return reader_.Parser().GetAttributeValue(i);
        }
    }
    return "";
}

std::string_view SchemaDocument::AttributeInAnyCase(const XmlNodeRef& element,
                                                    std::string_view name) {
    return element.Select() == 0 ? ViewOf(reader_.GetAttribute(name)) : "";
}

// An attribute that is present but empty also gives `missing`.
int SchemaDocument::Number(const XmlNodeRef& element, std::string_view name, int missing) {
    const std::string_view text = Attribute(element, name);
    return text.empty() ? missing : StrToInt(text.data());
}
