/*
 * Selects nodes of the document tree by path and lists the tree as indented text. SetXPath and
 * TrySelectPath share SelectPath, which moves the tree's selection and keeps selectedSegment_ and
 * path_ in step with it; HasXPath only resolves the path and changes no selection. A path that
 * names no node is an error for SetXPath alone. DumpAll walks the nodes below the root and writes
 * into listing_, whose buffer the caller is given.
 */
#include "edi/engine/reader/EdiReader.h"
#include "edi/engine/reader/EdiXPath.h"
#include "xml/XmlEscape.h"

namespace {

constexpr Failure kInvalidPath{1012, "Invalid XPath."};
constexpr Failure kNoTree{1013, "DOM tree unavailable (set BuildDOM and reparse)."};

// Such a path would leave the selection where it is, so SetXPath succeeds without doing anything,
// while HasXPath and TrySelectPath answer that nothing was found.
bool NamesNothing(std::string_view path) {
    return path.empty() || path == ".";
}

// The listing is a text, which a NUL would end.
int AppendValue(std::string_view value, ByteString& out) {
    for (std::size_t end = value.find('\0'); end != value.npos; end = value.find('\0')) {
        RETURN_IF_ERROR(XmlEscape(value.substr(0, end), out));
        RETURN_IF_ERROR(out.Append("&#0;"));
        value.remove_prefix(end + 1);
    }
    return XmlEscape(value, out);
}

int DumpElements(const EdiSegment& segment, ByteString& out) {
    for (int i = 0; i < segment.ElementCount(); ++i) {
        const EdiElement element = segment.GetElement(i);
        RETURN_IF_ERROR(out.AppendChar(' '));
        RETURN_IF_ERROR(out.Append(element.GetName()));
        RETURN_IF_ERROR(out.AppendStr("=\""));
        RETURN_IF_ERROR(AppendValue(element.Value(), out));
        RETURN_IF_ERROR(out.AppendChar('"'));
    }
    return 0;
}

int DumpNode(const DomNode& node, int depth, EdiSegment& segment, ByteString& out) {
    RETURN_IF_ERROR(out.AppendRepeat(2 * depth, ' '));
    RETURN_IF_ERROR(out.AppendChar('<'));
    RETURN_IF_ERROR(XmlEscape(node.Name(), out));
    if (!node.Tag().empty()) {
        RETURN_IF_ERROR(out.AppendStr(" tag=\""));
        RETURN_IF_ERROR(XmlEscape(node.Tag(), out));
        RETURN_IF_ERROR(out.AppendChar('"'));
    }
    if (node.Segment() != nullptr) {
        segment.Load(node.Segment());
        RETURN_IF_ERROR(DumpElements(segment, out));
    }
    // A node without children closes itself and gets no DumpEnd, so this test has to agree with
    // the FirstChild test in DumpChildren.
    return out.AppendStr(node.ChildCount() == 0 ? "/>\r\n" : ">\r\n");
}

int DumpEnd(const DomNode& node, int depth, ByteString& out) {
    RETURN_IF_ERROR(out.AppendRepeat(2 * depth, ' '));
    RETURN_IF_ERROR(out.AppendStr("</"));
    RETURN_IF_ERROR(XmlEscape(node.Name(), out));
    return out.AppendStr(">\r\n");
}

// Everything below the node.
int DumpChildren(const DomNode& top, ByteString& out) {
    EdiSegment segment;
    int depth = 0;
    const DomNode* node = top.FirstChild();
    while (node != nullptr) {
        RETURN_IF_ERROR(DumpNode(*node, depth, segment, out));
        if (node->FirstChild() != nullptr) {
            node = node->FirstChild();
            ++depth;
            continue;
        }
        // After a last child the walk climbs and closes each parent on its way. With IX, FG and TX
        // nested as only children, TX is written at depth 2, then the ends of FG at 1 and IX at 0.
        // There the climb stops, as the parent of IX is the top, and the missing sibling ends the
        // listing.
        while (node->next == nullptr && node->Parent() != &top) {
            node = node->Parent();
            RETURN_IF_ERROR(DumpEnd(*node, --depth, out));
        }
        node = node->next;
    }
    return 0;
}

}  // namespace

int EdiReader::SelectPath(std::string_view path, bool& found) {
    const DomNode* node = ResolvePath(tree_, path);
    found = node != nullptr;
    if (!found) {
        return 0;
    }
    tree_.Select(node);
    // Names are read without the schema's unless SetXPath turns them on afterwards, so a selection
    // made by TrySelectPath leaves them off.
    selectedSegment_.SetUseSchemaNames(false);
    // For a node without a segment the old content stays loaded; CurrentSegment looks at the node
    // itself and returns null then.
    if (node->Segment() != nullptr) {
        selectedSegment_.Load(node->Segment());
    }
    // Normally the text is kept as given, so selecting ".." leaves ".." as the path. With the
    // switch on it is replaced by the full path of the node, such as /IX[1]/FG[1].
    if (!resolveXPathOnSet_) {
        return path_.Assign(path);
    }
    path_.Clear();
    return AppendPath(*node, path_);
}

int EdiReader::SetXPath(const char* path) {
    if (NamesNothing(path)) {
        return 0;
    }
    if (tree_.Root() == nullptr) {
        return ReportFailure(kNoTree);
    }
    bool found = false;
    RETURN_IF_ERROR(SelectPath(path, found));
    if (!found) {
        return ReportFailure(kInvalidPath);
    }
    selectedSegment_.SetUseSchemaNames(useSchemaId_);
    return 0;
}

int EdiReader::HasXPath(const char* path, bool& found) {
    found = false;
    if (NamesNothing(path)) {
        return 0;
    }
    if (tree_.Root() == nullptr) {
        return ReportFailure(kNoTree);
    }
    found = ResolvePath(tree_, path) != nullptr;
    return 0;
}

// Unlike SetXPath, a missing tree is no error here but simply not found.
int EdiReader::TrySelectPath(const char* path, bool& found) {
    found = false;
    return NamesNothing(path) || tree_.Root() == nullptr ? 0 : SelectPath(path, found);
}

int EdiReader::DumpAll(const char*& text) {
    listing_.Clear();
    const int code = tree_.Root() == nullptr ? 0 : DumpChildren(*tree_.Root(), listing_);
    // Set on failure as well, when the listing may be incomplete. Without a tree the listing is
    // empty and the call succeeds.
    text = listing_.Data();
    return code;
}
