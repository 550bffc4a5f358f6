/*
 * Writes a document piece by piece. Calls that have something to write pass through Prepare, which
 * opens the output, checks the call against the last action and finishes what is pending. A start
 * tag stays open after StartElement so that attributes and namespaces can still join it; the next
 * content, comment or element closes it, and CloseStartTag then writes the declarations noted so
 * far. The stack of open elements supplies the end tags, the indentation and the prefixes in
 * scope. EndAllElements ends the document.
 */
#include "xml/XmlWriter.h"

#include <algorithm>

#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"
#include "xml/XmlEscape.h"

namespace {

constexpr int kWrongPlace = 401;
constexpr int kBadName = 402;
constexpr Failure kNoOpenElement{kWrongPlace, "No elements are currently open."};
constexpr Failure kNoAttributeHere{kWrongPlace, "Attributes cannot be written at this time."};
constexpr Failure kNoTextHere{kWrongPlace, "Can't write content text here."};
constexpr Failure kNoDeclarationHere{kWrongPlace, "Cannot write an XML declaration at this time."};

bool IsValidName(std::string_view name) {
    const auto startsName = [](char c) { return IsAsciiLetter(c) || c == '_'; };
    return !name.empty() && startsName(name.front()) &&
           std::all_of(name.begin(), name.end(), [&](char c) {
               return startsName(c) || IsAsciiDigit(c) || c == '-' || c == '.';
           });
}

}  // namespace

const SettingTable& XmlWriter::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&XmlWriter::quote_>("QuoteChar", "\"", "Encloses the values of attributes"),
        FieldSetting<&XmlWriter::charset_>("Charset", "utf-8",
                                           "The encoding that the declaration names"),
        FieldSetting<&XmlWriter::closeStream_>("CloseStream", "True",
                                               "Closes the output stream with the document"),
    };
    static const SettingTable kTable{"XML writers", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

void XmlWriter::Reset() {
    quote_ = ByteString("\"");
    charset_ = ByteString("utf-8");
    indent_ = ByteString("\t");
    lineBreak_ = ByteString("\r\n");
    XmlWriter::ResetState();
    ObjectBase::ResetState();
}

void XmlWriter::ResetState() {
    output_.Clear();
    last_ = Action::None;
    written_ = false;
    elements_.clear();
    hostStream_ = nullptr;
    // This setting goes back to its default with every reset, so a caller who wants the host
    // stream left open has to set it again afterwards.
    closeStream_ = true;
}

int XmlWriter::FireError(int code, std::string_view text) {
    RaiseEvent(kErrorEvent, code, text);
    return 0;
}

// --- Elements and attributes. ---

int XmlWriter::StartElement(std::string_view name, std::string_view uri) {
    std::string_view prefix;
    std::string_view local;
    // Checked before Prepare, so that a bad name leaves the output and an open start tag
    // untouched.
    RETURN_IF_ERROR(CheckName(name, prefix, local));
    RETURN_IF_ERROR(Prepare(Action::Start));
    Element element;
    RETURN_IF_ERROR(element.name.Assign(local));
    RETURN_IF_ERROR(element.prefix.Assign(prefix));
    if (elements_.empty()) {
        // Marked as declared, so a root without a namespace finds its mapping here and no empty
        // xmlns is written for it.
        element.mappings.push_back({{}, {}, true});  // names without prefix have no namespace
    }
    // Prepare has already indented by the number of elements open before this one. Declare below
    // adds to the innermost element, so this one must be in place by then.
    elements_.push_back(std::move(element));
    // Lenient, because a root with a namespace but no prefix meets its own entry from above, which
    // would otherwise count as a conflict.
    RETURN_IF_ERROR(Declare(prefix, uri, true));
    RETURN_IF_ERROR(Write("<"));
    return Write(name);
}

int XmlWriter::EndElement() {
    return Prepare(Action::End);
}

int XmlWriter::WriteAttribute(std::string_view name, std::string_view uri, std::string_view value) {
    std::string_view prefix;
    std::string_view local;
    RETURN_IF_ERROR(CheckName(name, prefix, local));
    RETURN_IF_ERROR(Prepare(Action::Attribute));
    // Declarations are only noted here and written by CloseStartTag; none is noted if the prefix
    // already stands for that namespace. The name xmlns:p notes the prefix p, plain xmlns the
    // empty one.
    if (prefix == "xmlns" || name == "xmlns") {
        return Declare(prefix.empty() ? prefix : local, value, true);
    }
    RETURN_IF_ERROR(WriteQuotedAttribute(name, value));
    // The XML standard itself binds the prefix xml, and an attribute with neither prefix nor
    // namespace needs no declaration.
    if (prefix == "xml" || (prefix.empty() && uri.empty())) {
        return 0;
    }
    return Declare(prefix.empty() ? elements_.back().prefix.View() : prefix, uri, false);
}

int XmlWriter::WriteIntAttribute(std::string_view name, std::string_view uri, std::int32_t value) {
    ByteString digits;
    RETURN_IF_ERROR(digits.AppendInt(value));
    return WriteAttribute(name, uri, digits.View());
}

int XmlWriter::WriteElement(std::string_view name, std::string_view uri, std::string_view text) {
    RETURN_IF_ERROR(StartElement(name, uri));
    // An empty text does not reach Prepare, so the start tag is still open at EndElement and
    // becomes a self-closing one.
    RETURN_IF_ERROR(WriteText(text));
    return EndElement();
}

int XmlWriter::EndAllElements() {
    int code = 0;
    // Each successful turn removes one element, so the loop ends. After a failure the stream is
    // still closed and the state cleared, and that failure is the one returned.
    while (code == 0 && !elements_.empty()) {
        code = EndElement();
    }
    const int closed = stream_.Close();
    hostStream_ = nullptr;
    elements_.clear();
    last_ = Action::None;
    // The next document starts without a line break. Text in memory stays for GetOutput until
    // ResetState; without that call, another document is appended to it.
    written_ = false;
    return code != 0 ? code : closed;
}

// --- Content. ---

int XmlWriter::WriteText(std::string_view text) {
    if (text.empty()) {
        return 0;
    }
    RETURN_IF_ERROR(Prepare(Action::Text));
    // Only after Prepare: closing a start tag there may write declarations, and WriteQuoted uses
    // escaped_ for them too.
    escaped_.Recycle();
    RETURN_IF_ERROR(XmlEscape(text, escaped_));
    return Write(escaped_.View());
}

int XmlWriter::WriteRaw(std::string_view text) {
    if (text.empty()) {
        return 0;
    }
    RETURN_IF_ERROR(Prepare(Action::Raw));
    return Write(text);
}

int XmlWriter::WriteComment(std::string_view text) {
    if (text.empty()) {
        return 0;
    }
    RETURN_IF_ERROR(Prepare(Action::Comment));
    escaped_.Recycle();
    RETURN_IF_ERROR(XmlEscape(text, escaped_));
    RETURN_IF_ERROR(Write("<!-- "));
    RETURN_IF_ERROR(Write(escaped_.View()));
    return Write(" -->");
}

int XmlWriter::WriteCData(std::string_view text) {
    if (text.empty()) {
        return 0;
    }
    RETURN_IF_ERROR(Prepare(Action::CData));
    // The end mark cannot stand inside a section; it is spread over two.
    RETURN_IF_ERROR(escaped_.Assign(text));
    // For a]]>b the first section then holds a]] and the second >b, which a parser reads as the
    // same text.
    RETURN_IF_ERROR(escaped_.ReplaceAll("]]>", "]]]]><![CDATA[>"));
    RETURN_IF_ERROR(Write("<![CDATA["));
    RETURN_IF_ERROR(Write(escaped_.View()));
    return Write("]]>");
}

int XmlWriter::WriteXmlDeclaration(std::string_view version, bool encoding, bool standalone) {
    RETURN_IF_ERROR(Prepare(Action::Declaration));
    RETURN_IF_ERROR(Write("<?xml"));
    RETURN_IF_ERROR(WriteQuotedAttribute("version", version));
    if (encoding) {
        RETURN_IF_ERROR(WriteQuotedAttribute("encoding", charset_.View()));
    }
    if (standalone) {
        RETURN_IF_ERROR(WriteQuotedAttribute("standalone", "yes"));
    }
    return Write("?>");
}

// --- What comes before. ---

int XmlWriter::Prepare(Action action) {
    RETURN_IF_ERROR(OpenOutput());
    switch (action) {
        case Action::Start:
        case Action::Comment:
            RETURN_IF_ERROR(StartTagIsOpen() ? CloseStartTag(false) : 0);
            // Comes after the start tag is closed, or the line break would fall inside the tag.
            RETURN_IF_ERROR(NewLine(elements_.size()));
            break;
        case Action::End:
            RETURN_IF_ERROR(WriteEndTag());
            break;
        case Action::Attribute:
            if (!StartTagIsOpen()) {
                return ReportFailure(kNoAttributeHere);
            }
            break;
        case Action::Declaration:
            if (last_ == Action::End) {
                return ReportFailure(kNoDeclarationHere);
            }
            break;
        default:
            RETURN_IF_ERROR(PrepareText(action));
            break;
    }
    // Until here last_ was the previous action, which StartTagIsOpen relies on. A refused action
    // returns earlier and leaves it so.
    last_ = action;
    return 0;
}

int XmlWriter::PrepareText(Action action) {
    if (elements_.empty() && action == Action::Text) {
        return ReportFailure(kNoTextHere);
    }
    RETURN_IF_ERROR(StartTagIsOpen() ? CloseStartTag(false) : 0);
    if (!elements_.empty()) {
        // From now on NewLine adds nothing directly inside this element, neither before later
        // children nor before its end tag.
        elements_.back().hasText = true;
    }
    return 0;
}

int XmlWriter::WriteEndTag() {
    if (elements_.empty()) {
        return ReportFailure(kNoOpenElement);
    }
    if (StartTagIsOpen()) {
        // CloseStartTag reads the declarations from the innermost element, so that is removed only
        // afterwards.
        RETURN_IF_ERROR(CloseStartTag(true));
        elements_.pop_back();
        return 0;
    }
    // Must come before the element is removed, because NewLine looks at its hasText. The level is
    // that of its start tag: with two elements open, the inner end tag gets one indent.
    RETURN_IF_ERROR(NewLine(elements_.size() - 1));
    const Element element = std::move(elements_.back());
    elements_.pop_back();
    RETURN_IF_ERROR(Write("</"));
    RETURN_IF_ERROR(Write(element.prefix.View()));
    RETURN_IF_ERROR(Write(element.prefix.IsEmpty() ? "" : ":"));
    RETURN_IF_ERROR(Write(element.name.View()));
    return Write(">");
}

int XmlWriter::CloseStartTag(bool empty) {
    for (Mapping& mapping : elements_.back().mappings) {
        if (mapping.declared) {
            continue;
        }
        mapping.declared = true;
        ByteString name("xmlns");
        if (!mapping.prefix.IsEmpty()) {
            RETURN_IF_ERROR(name.AppendChar(':'));
            RETURN_IF_ERROR(name.AppendString(mapping.prefix));
        }
        // A child without a namespace inside a default namespace gets an empty xmlns here, which
        // takes that namespace back.
        RETURN_IF_ERROR(WriteQuotedAttribute(name.View(), mapping.uri.View()));
    }
    return Write(empty ? " />" : ">");
}

int XmlWriter::NewLine(std::size_t level) {
    if (!written_ || (!elements_.empty() && elements_.back().hasText)) {
        return 0;
    }
    RETURN_IF_ERROR(Write(lineBreak_.View()));
    for (std::size_t i = 0; i < level; ++i) {
        RETURN_IF_ERROR(Write(indent_.View()));
    }
    return 0;
}

// --- Names. ---

int XmlWriter::CheckName(std::string_view name, std::string_view& prefix, std::string_view& local) {
    const std::size_t colon = name.find(':');
    const bool prefixed = colon != std::string_view::npos;
    // Both parts are views into name. Only the first colon splits: a:b:c leaves b:c as the local
    // part and :a an empty prefix, and IsValidName refuses both.
    prefix = name.substr(0, prefixed ? colon : 0);
    local = name.substr(prefixed ? colon + 1 : 0);
    if ((prefixed && !IsValidName(prefix)) || !IsValidName(local)) {
        return ReportFailure(kBadName, {"Invalid XML name: \"", name, "\"."});
    }
    return 0;
}

int XmlWriter::FindPrefix(std::string_view prefix, std::string_view uri, bool lenient,
                          bool& missing) {
    missing = false;
    for (auto element = elements_.rbegin(); element != elements_.rend(); ++element) {
        // From the last one: the first element has an entry for "no namespace" before its own.
        const auto mapping =
            std::find_if(element->mappings.rbegin(), element->mappings.rend(),
                         [&](const Mapping& each) { return each.prefix.Equals(prefix); });
        if (mapping == element->mappings.rend()) {
            continue;
        }
        // The innermost mapping hides those further out. A different namespace from an outer
        // element can be overridden by a new declaration, but one element cannot give a prefix two
        // meanings, which fails unless lenient.
        missing = !mapping->uri.Equals(uri);
        if (missing && !lenient && element == elements_.rbegin()) {
            return ReportFailure(
                kWrongPlace,
                {"The prefix \"", prefix, "\" cannot be mapped to namespace \"", uri,
                 "\" because it has already been mapped to \"", mapping->uri.View(), "\"."});
        }
        return 0;
    }
    missing = true;
    return 0;
}

int XmlWriter::Declare(std::string_view prefix, std::string_view uri, bool lenient) {
    bool missing = false;
    RETURN_IF_ERROR(FindPrefix(prefix, uri, lenient, missing));
    if (missing) {
        Mapping mapping;
        RETURN_IF_ERROR(mapping.prefix.Assign(prefix));
        RETURN_IF_ERROR(mapping.uri.Assign(uri));
        elements_.back().mappings.push_back(std::move(mapping));
    }
    return 0;
}

// --- Output. ---

int XmlWriter::OpenOutput() {
    if (stream_.IsOpen()) {
        return 0;
    }
    // A file name wins over a host stream. With neither, the stream stays closed and Write appends
    // to output_.
    if (outputFile_.Length() > 0) {
        if (const int code = file_.OpenWritePath(outputFile_)) {
            return ReportFailure(
                code, {"Could not open file \"", outputFile_.GetAnsi(GetCodePage()), "\".",
                       FileCauseInBrackets()});
        }
        stream_ = {nullptr, &file_, true};
        written_ = false;
    } else if (hostStream_ != nullptr) {
        stream_ = {hostStream_, nullptr, closeStream_};
        written_ = false;
    }
    return 0;
}

int XmlWriter::Write(std::string_view text) {
    written_ = true;
    if (stream_.IsOpen()) {
        return text.empty() ? 0
                            : stream_.WriteAll(text.data(), static_cast<std::int64_t>(text.size()));
    }
    return output_.Append(text);
}

int XmlWriter::WriteQuoted(std::string_view value) {
    // The methods for content share escaped_, so value must not be a view into it.
    escaped_.Recycle();
    RETURN_IF_ERROR(XmlEscape(value, escaped_));
    RETURN_IF_ERROR(Write(quote_.View()));
    RETURN_IF_ERROR(Write(escaped_.View()));
    return Write(quote_.View());
}

int XmlWriter::WriteQuotedAttribute(std::string_view name, std::string_view value) {
    RETURN_IF_ERROR(Write(" "));
    RETURN_IF_ERROR(Write(name));
    RETURN_IF_ERROR(Write("="));
    return WriteQuoted(value);
}
