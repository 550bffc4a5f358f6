/*
 * Turns a built document into lines of text, so that a test can compare whole trees as strings.
 * The walk goes depth first, parents before children, and keeps the path from the root on a stack.
 * A node is selected before its line is written, since the line is made from the document's
 * current selection.
 */
#include "xml/XmlTestTools.h"

#include <algorithm>
#include <vector>

namespace {

void AddWithoutBlanks(std::string_view text, std::string& out) {
    std::copy_if(text.begin(), text.end(), std::back_inserter(out),
                 [](char c) { return std::string_view(" \t\r\n").find(c) == std::string::npos; });
}

void AddElement(XmlDocument& document, std::string& out) {
    out += "{" + std::string(document.GetNamespaceURI()) + "}" + document.GetLocalName();
    std::vector<std::string> attributes;
    for (int i = 0; i < document.GetAttributeCount(); ++i) {
        std::string attribute = std::string(" ") + document.GetAttributeName(i) + "=";
        AddWithoutBlanks(document.GetAttributeValue(i), attribute);
        attributes.push_back(attribute);
    }
    std::sort(attributes.begin(), attributes.end());
    for (const std::string& attribute : attributes) {
        out += attribute;
    }
    out += " : ";
    AddWithoutBlanks(document.GetText(), out);
    out += "\n";
}

}  // namespace

std::string OutlineOf(XmlDocument& document, std::size_t limit) {
    std::string out;
    std::vector<XmlNodeRef> path;
    if (document.HasRoot() && document.Select(0) == 0) {
        path.emplace_back(document);
    }
    while (!path.empty() && out.size() < limit) {
        (void)path.back().Select();
        AddElement(document, out);
        XmlNodeRef next;
        if (path.back().FirstChild(next) == 0) {
            path.push_back(next);
            continue;
        }
        // NextSibling overwrites the last node in place. Without a sibling the node is finished
        // and its parent is asked next; once the root has none, the path is empty and the walk
        // ends.
        while (!path.empty() && path.back().NextSibling(path.back()) != 0) {
            path.pop_back();
        }
    }
    return out;
}
