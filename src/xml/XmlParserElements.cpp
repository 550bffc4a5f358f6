// What the parser does with what it has read: it reports it, collects it for the document, and
// keeps track of open elements and namespaces.
#include <algorithm>

#include "runtime/text/TextHelpers.h"
#include "xml/XmlCharacters.h"
#include "xml/XmlParser.h"
#include "xml/XmlReferences.h"

using namespace xml;

namespace {

constexpr std::string_view kXmlNamespace = "http://www.w3.org/XML/1998/namespace";

constexpr struct {
    std::string_view name;
    char character;
} kEntities[] = {{"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"apos", '\''}, {"quot", '"'}};

bool IsBlank(std::string_view text) {
    for (const char c : text) {
        if (!IsAny(c, kWhitespace)) {
            return false;
        }
    }
    return true;
}

}  // namespace

// The copy lies in scratch_, so the next call overwrites it, and a handler's view holds no longer
// than that. Both parameters may be the same variable, because text is passed by value.
int XmlParser::CopyText(std::string_view text, std::string_view& copy) {
    RETURN_IF_ERROR(scratch_.Assign(text));
    copy = scratch_.View();
    return 0;
}

// --- Character data. ---

int XmlParser::FlushLine(int lineFeed) {
    // With "ab", two blanks and a line feed at 4, end goes back to 2 and "ab" is reported. The
    // blanks and the line feed stay pending from 2 on, so they still come out when more text
    // follows.
    int end = lineFeed;
    while (end > marks_.line && IsAny(CharAt(end - 1), kWhitespace)) {
        --end;
    }
    const bool blank = end == marks_.line;
    marks_.line = lineFeed + 1;
    if (blank) {
        return 0;
    }
    const std::string_view text = Slice(marks_.text, end);
    marks_.text = end;
    return ReportText(text);
}

int XmlParser::FlushText(int end) {
    int textEnd = end;
    if (!settings.preserveWhitespace || state_ == State::AfterTag) {
        while (textEnd > marks_.line && IsAny(CharAt(textEnd - 1), kWhitespace)) {
            --textEnd;
        }
        textEnd = textEnd == marks_.line ? marks_.text : textEnd;
    }
    const std::string_view text = Slice(marks_.text, textEnd);
    marks_.text = marks_.line = end;
    RETURN_IF_ERROR(ReportText(text));
    return ReportWhitespace(Slice(textEnd, end));
}

int XmlParser::ReportText(std::string_view text) {
    if (text.empty()) {
        return 0;
    }
    if (events_ != nullptr) {
        std::string_view copy;
        RETURN_IF_ERROR(CopyText(text, copy));
        RETURN_IF_ERROR(events_->OnText(copy));
    }
    return buildDocument_ ? AddText(text) : 0;
}

int XmlParser::AddText(std::string_view text) {
    // The text of an element gathers here across its children until EndElement hands it to the
    // document. Outside the root it is dropped if the settings allow it; otherwise text that is
    // not blank fails.
    if (StringPair* element = openElements_.Last()) {
        return element->second.Append(text);
    }
    return settings.allowTextOutsideRoot || IsBlank(text) ? 0 : Fail(kTextOutsideRoot);
}

int XmlParser::ReportWhitespace(std::string_view text) {
    if (text.empty() || events_ == nullptr) {
        return 0;
    }
    std::string_view copy;
    RETURN_IF_ERROR(CopyText(text, copy));
    return events_->OnIgnorableWhitespace(copy);
}

// --- Entities. ---

int XmlParser::ResolveEntity(std::string_view name, bool terminated) {
    entity_.Recycle();
    bool decoded = false;
    if (DecodesReferences()) {
        RETURN_IF_ERROR(DecodeEntity(name, decoded));
    }
    // A reference that is not decoded goes on as it was written: "&foo;" keeps its semicolon, and
    // an unterminated "&foo" gets none.
    if (!decoded) {
        RETURN_IF_ERROR(entity_.AppendChar('&'));
        RETURN_IF_ERROR(entity_.Append(name));
        RETURN_IF_ERROR(entity_.Append(terminated ? ";" : ""));
    }
    if (events_ == nullptr || settings.disableEvalEntityEvent) {
        return 0;
    }
    std::string_view copy;
    RETURN_IF_ERROR(CopyText(name, copy));
    std::string_view value = entity_.View();
    RETURN_IF_ERROR(events_->OnEvalEntity(copy, value));
    // The handler may have put another text into value. If the content is the same, nothing is
    // assigned, which also spares entity_ from being assigned a view of itself.
    return value == entity_.View() ? 0 : entity_.Assign(value);
}

int XmlParser::DecodeEntity(std::string_view name, bool& decoded) {
    decoded = true;
    if (name.starts_with('#')) {
        const char32_t character = ParseCharacterNumber(name);
        decoded = character != 0;
        return decoded ? AppendCharacterIn(settings.codePage, character, entity_) : 0;
    }
    // Names are compared with their case, so "LT" is not found. An unknown name is no error, just
    // not decoded.
    for (const auto& entity : kEntities) {
        if (name == entity.name) {
            return entity_.AppendChar(entity.character);
        }
    }
    decoded = false;
    return 0;
}

// --- Start tags. ---

int XmlParser::AddAttribute(std::string_view value) {
    const std::string_view name = Slice(marks_.attribute, marks_.attributeEnd);
    // value_ holds the value up to its last entity, and value the rest: for "x&amp;y" with
    // decoding on, "x&" and "y" are joined. Without entities value_ is empty and the input is used
    // directly.
    if (!value_.IsEmpty()) {
        RETURN_IF_ERROR(value_.Append(value));
        value = value_.View();
    }
    constexpr std::string_view kDeclaration = "xmlns";
    if (strict_ && name.starts_with(kDeclaration) &&
        (name.size() == kDeclaration.size() || name[kDeclaration.size()] == ':')) {
        // "xmlns:a" has 7 characters, so the prefix starts at 6 and is "a". For plain "xmlns" the
        // minimum is its size 5, which gives the empty prefix of the default namespace; a start of
        // 6 would make substr throw.
        const std::size_t prefix = std::min(kDeclaration.size() + 1, name.size());
        RETURN_IF_ERROR(DeclareNamespace(name.substr(prefix), value));
    } else {
        RETURN_IF_ERROR(attributes_.Add(name, value));
    }
    value_.Recycle();
    return 0;
}

int XmlParser::DeclareNamespace(std::string_view prefix, std::string_view uri) {
    RETURN_IF_ERROR(namespaces_.Add(prefix, uri));
    // The element is added to openElements_ later, in EndStartTag, so its depth is one more than
    // the count: a declaration on the root gets 1. BlockEnd has to be read before AppendNamespace
    // adds the record.
    scopes_.push_back({openElements_.Count() + 1, buildDocument_ ? BlockEnd() : 0});
    if (events_ != nullptr) {
        const StringPair& declared = *namespaces_.Last();
        RETURN_IF_ERROR(
            events_->OnStartPrefixMapping(declared.first.View(), declared.second.View()));
    }
    return buildDocument_ ? AppendNamespace(prefix, uri) : 0;
}

int XmlParser::EndStartTag(bool empty) {
    const std::string_view written = Slice(marks_.markup + 1, marks_.nameEnd);
    ResolvedName name;
    if (strict_) {
        // The stored copy backs the views in name, whereas scratch_ may be overwritten while the
        // tag is reported. The name is resolved now, after the attributes were read, so a prefix
        // declared in this same tag is known.
        RETURN_IF_ERROR(openElements_.Add(written, {}));
        RETURN_IF_ERROR(Resolve(openElements_.Last()->first.View(), false, name));
    } else {
        RETURN_IF_ERROR(CopyText(written, name.qualified));
        name.local = name.qualified;
        inScript_ = inScript_ || ::EqualsNoCase(written, "SCRIPT");
    }
    if (events_ != nullptr) {
        readingTag_ = true;
        const int code = events_->OnStartElement(name, empty);
        // Cleared before the code is checked, so that a failing handler does not leave the
        // attribute getters on the tag.
        readingTag_ = false;
        RETURN_IF_ERROR(code);
    }
    if (buildDocument_) {
        RETURN_IF_ERROR(AppendRecords(name, empty));
    }
    attributes_.Clear();
    EnterAfterTag(true);
    return empty ? EndElement(written, true) : 0;
}

int XmlParser::AppendRecords(const ResolvedName& name, bool empty) {
    const auto recordOf = [&](int scope) {
        return scope < 0 ? 0 : scopes_[static_cast<std::size_t>(scope)].record;
    };
    ElementStart start;
    start.name = name.local;
    start.namespaceRecord = recordOf(name.scope);
    start.namespacesInScope = static_cast<std::uint32_t>(scopes_.size());
    start.firstRecord = firstRecord_;
    start.tagStart = static_cast<std::uint32_t>(marks_.markup);
    start.contentStart = static_cast<std::uint32_t>(marks_.position);
    start.empty = empty;
    RETURN_IF_ERROR(AppendElement(start));
    for (int i = 0; i < attributes_.Count(); ++i) {
        const StringPair& attribute = *attributes_.At(i);
        ResolvedName resolved;
        RETURN_IF_ERROR(Resolve(attribute.first.View(), true, resolved));
        RETURN_IF_ERROR(
            AppendAttribute(recordOf(resolved.scope), resolved.local, attribute.second.View()));
    }
    return 0;
}

// --- Names. ---

int XmlParser::Resolve(std::string_view name, bool attribute, ResolvedName& resolved) {
    const std::size_t colon = name.find(':');
    const bool prefixed = colon != std::string_view::npos;
    // "p:item" gives the prefix "p" and the local name "item"; "item" gives an empty prefix, with
    // which an element finds the default namespace.
    const std::string_view prefix = name.substr(0, prefixed ? colon : 0);
    resolved.qualified = name;
    resolved.local = name.substr(prefixed ? colon + 1 : 0);
    if (attribute && (!prefixed || prefix == "xml")) {
        resolved.uri = prefixed ? kXmlNamespace : std::string_view(kEmptyText);
        return 0;
    }
    // Searched from the newest declaration back, so an inner one hides an outer one of the same
    // prefix. The index also fits scopes_, as both lists grow and shrink together.
    for (int i = namespaces_.Count() - 1; i >= 0; --i) {
        const StringPair& declared = *namespaces_.At(i);
        if (declared.first.Equals(prefix)) {
            resolved.uri = declared.second.View();
            resolved.scope = i;
            return 0;
        }
    }
    resolved.uri = kEmptyText;
    return prefix.empty() ? 0 : ReportUnknownPrefix(prefix, attribute, resolved);
}

int XmlParser::ReportUnknownPrefix(std::string_view prefix, bool attribute,
                                   ResolvedName& resolved) {
    const int code = attribute ? kUnknownAttributePrefix.code : kUnknownElementPrefix.code;
    ByteString text(attribute ? "Unknown attribute prefix (can't find namespace): "
                              : "Unknown element prefix (can't find namespace): ");
    RETURN_IF_ERROR(text.Append(prefix));
    if (!(attribute ? settings.ignoreBadAttributePrefixes : settings.ignoreBadElementPrefixes)) {
        return Fail(code, text.View());
    }
    // For an ignored element prefix this happens twice, as EndElement resolves the name again.
    if (events_ != nullptr) {
        (void)events_->OnError(code, text.View());
    }
    if (settings.includeUnknownPrefixes) {
        resolved.local = resolved.qualified;
    }
    return 0;
}

// --- End tags. ---

int XmlParser::EndElement(std::string_view written, bool empty) {
    const StringPair* const open = openElements_.Last();
    const bool balanced = open != nullptr && open->first.Equals(written);
    ResolvedName name;
    if (balanced) {
        name.qualified = open->first.View();
    } else {
        RETURN_IF_ERROR(CopyText(written, name.qualified));
    }
    name.local = name.qualified;
    if (strict_) {
        RETURN_IF_ERROR(Resolve(name.qualified, false, name));
    } else if (::EqualsNoCase(written, "SCRIPT")) {
        inScript_ = false;
    }
    if (buildDocument_ && open != nullptr) {
        const ByteString& text = open->second.IsEmpty() ? blankText_ : open->second;
        const auto end = static_cast<std::uint32_t>(marks_.position);
        RETURN_IF_ERROR(CloseElement(text.View(),
                                     empty ? end : static_cast<std::uint32_t>(marks_.markup), end));
    }
    if (events_ != nullptr) {
        RETURN_IF_ERROR(events_->OnEndElement(name, empty));
    }
    if (!strict_) {
        return 0;
    }
    // A wrong end tag fails after the handler has been told of the end, and the open element stays
    // on the list.
    if (!balanced) {
        ByteString text("Unbalanced element tag: ");
        RETURN_IF_ERROR(text.Append(written));
        return Fail(kUnbalancedTag.code, text.View());
    }
    // Has to come before RemoveLast: the depths are compared with a count that still includes this
    // element.
    RETURN_IF_ERROR(CloseNamespaces());
    openElements_.RemoveLast();
    return 0;
}

int XmlParser::CloseNamespaces() {
    // The newest declarations go first, and the loop stops at the first that belongs to an outer
    // element. Record 0 is what DeclareNamespace stores while no document is built.
    while (!scopes_.empty() && scopes_.back().depth == openElements_.Count()) {
        if (scopes_.back().record != 0) {
            CloseNamespace(scopes_.back().record);
        }
        if (events_ != nullptr) {
            RETURN_IF_ERROR(events_->OnEndPrefixMapping(namespaces_.Last()->first.View()));
        }
        scopes_.pop_back();
        namespaces_.RemoveLast();
    }
    return 0;
}

// --- Other markup. ---

int XmlParser::EndInstruction(std::string_view text) {
    EnterAfterTag(false);
    // Done before the event, so the handler sees the new encoding and can still replace it by
    // SetDocumentEncoding. Feed cuts its pieces at the end of an instruction, so the bytes behind
    // it are converted with the new decoder.
    ApplyDeclaredEncoding(text);
    if (events_ == nullptr) {
        return 0;
    }
    RETURN_IF_ERROR(CopyText(text, text));
    return events_->OnProcessingInstruction(text);
}

void XmlParser::ApplyDeclaredEncoding(std::string_view instruction) {
    // The instruction could be read: wide characters are read as they should be, whatever it says,
    // and others are no wide ones.
    constexpr std::string_view kKey = " encoding";
    const std::size_t key = instruction.find(kKey);
    if (decoder_.IsWide() || key == std::string_view::npos) {
        return;
    }
    ByteString rest;
    // Blanks are dropped so that the equals sign and the quote lie at 0 and 1. With "UTF-8" in
    // quotes behind them the closing quote is at 7, and the 5 characters from 2 on are the name.
    for (const char c : instruction.substr(key + kKey.size())) {
        if (!IsBlankChar(c)) {
            (void)rest.AppendChar(c);
        }
    }
    const char quote = rest.CharAt(1);
    const int end = rest.FindChar(quote, 2);
    if (rest.CharAt(0) != '=' || (quote != '"' && quote != '\'') || end < 0) {
        return;
    }
    XmlInputDecoder declared = decoder_;
    declared.SetEncoding(rest.View().substr(2, static_cast<std::size_t>(end) - 2),
                         settings.codePage);
    if (!declared.IsWide()) {
        decoder_ = declared;
    }
}

int XmlParser::ReportComment(std::string_view text) {
    if (events_ == nullptr) {
        return 0;
    }
    RETURN_IF_ERROR(CopyText(text, text));
    return events_->OnComment(text);
}

int XmlParser::ReportMeta(std::string_view text) {
    if (events_ == nullptr) {
        return 0;
    }
    RETURN_IF_ERROR(CopyText(text, text));
    return events_->OnMeta(text);
}

int XmlParser::EndSection(std::string_view writtenName, std::string_view content) {
    EnterText();
    blankText_.Recycle();
    ByteString name;
    RETURN_IF_ERROR(name.Assign(writtenName));
    name.StripChar(' ');
    scratch_.Recycle();
    RETURN_IF_ERROR(DecodeSection(content, scratch_));
    if (events_ != nullptr) {
        RETURN_IF_ERROR(events_->OnSpecialSection(name.View(), scratch_.View()));
    }
    return buildDocument_ && name.Equals("CDATA") ? AddText(scratch_.View()) : 0;
}

// Appends the content as it was in the document: only the references that the decoder wrote are
// characters, others were written by the author and are text.
int XmlParser::DecodeSection(std::string_view content, ByteString& text) {
    // The content must be a view into input_: references_ holds ascending offsets into that
    // buffer, which the binary search needs.
    const auto start = static_cast<std::size_t>(content.data() - input_.Data());
    std::size_t done = 0;
    for (auto reference = std::lower_bound(references_.begin(), references_.end(), start);
         reference != references_.end() && *reference < start + content.size(); ++reference) {
        // With the content "abc&#233;d" at 20 and a reference at 23, begin is 3 and end is 8, so
        // "#233" is decoded. "abc" and the character are appended, done becomes 9, and the "d" is
        // left for the last line.
        const std::size_t begin = *reference - start;
        const std::size_t end = content.find(';', begin);
        entity_.Recycle();
        bool decoded = false;
        RETURN_IF_ERROR(DecodeEntity(content.substr(begin + 1, end - begin - 1), decoded));
        RETURN_IF_ERROR(text.Append(content.substr(done, begin - done)));
        RETURN_IF_ERROR(text.AppendString(entity_));
        done = end + 1;
    }
    return text.Append(content.substr(done));
}
