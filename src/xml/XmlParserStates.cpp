// The tokenizer. A state reads on until a character matters to it, or the input ends; what it knows
// is in the marks, so that it goes on with the next block as if there had been one.
#include "xml/XmlCharacters.h"
#include "xml/XmlParser.h"

using namespace xml;

namespace {
constexpr std::string_view kBareAmpersand = "Unescaped character & in the XML";
}

// An action returns 0 both when it has run out of input and when it has set the next state, so
// state_ and the marks must be right before it returns.
const XmlParser::Action XmlParser::kActions[] = {
    &XmlParser::ReadText,
    &XmlParser::ReadAfterTag,
    &XmlParser::ReadTextEntity,
    &XmlParser::ReadMarkup,
    &XmlParser::ReadElementName,
    &XmlParser::ReadEndTagName,
    &XmlParser::ReadAfterEndTagName,
    &XmlParser::ReadEndTagRest,
    &XmlParser::ReadTag,
    &XmlParser::ReadAttributeName,
    &XmlParser::ReadAfterAttributeName,
    &XmlParser::ReadBeforeValue,
    &XmlParser::ReadQuotedValue,
    &XmlParser::ReadUnquotedValue,
    &XmlParser::ReadValueEntity,
    &XmlParser::ReadInstruction,
    &XmlParser::ReadDeclarationStart,
    &XmlParser::ReadCommentStart,
    &XmlParser::ReadComment,
    &XmlParser::ReadCommentEnd,
    &XmlParser::ReadHtmlComment,
    &XmlParser::ReadDeclaration,
    &XmlParser::ReadDeclarationPart,
    &XmlParser::ReadSectionName,
    &XmlParser::ReadSectionContent,
};

// --- Scanning. ---

bool XmlParser::SkipWhile(unsigned classes) {
    // True means that a character outside the classes was found. False means that the input ended
    // first; the position is then the end, so that a later call tests only new characters.
    const char* at = input_.Data() + marks_.position;
    const char* const end = input_.Data() + input_.Length();
    while (at != end && IsAny(*at, classes)) {
        ++at;
    }
    marks_.position = static_cast<int>(at - input_.Data());
    return at != end;
}

bool XmlParser::SkipUntil(unsigned classes) {
    const char* at = input_.Data() + marks_.position;
    const char* const end = input_.Data() + input_.Length();
    while (at != end && !IsAny(*at, classes)) {
        ++at;
    }
    marks_.position = static_cast<int>(at - input_.Data());
    return at != end;
}

bool XmlParser::SkipTo(char character) {
    const int found = input_.FindChar(character, marks_.position);
    marks_.position = found < 0 ? input_.Length() : found;
    return found >= 0;
}

// A '#' counts as part of the name. In &#65; the scan stops at '#', steps over it, takes 65 and
// gives true at ';'. False means that the name may go on in the next block.
bool XmlParser::SkipEntityName() {
    while (SkipWhile(kNameCharacter)) {
        if (CharAt(marks_.position) != '#') {
            return true;
        }
        ++marks_.position;
    }
    return false;
}

unsigned XmlParser::NameStart() const {
    return settings.allowLeadingDigit ? kNameStart | kDigit : kNameStart;
}

void XmlParser::EnterText() {
    state_ = State::Text;
    marks_.text = marks_.line = marks_.position;
}

// Like EnterText, but ReadAfterTag first deals with the white space that follows. blankText_ is
// recycled so that blanks kept at an earlier tag don't count for this one.
void XmlParser::EnterAfterTag(bool startTag) {
    state_ = State::AfterTag;
    marks_.text = marks_.line = marks_.position;
    afterStartTag_ = startTag;
    blankText_.Recycle();
}

// --- Character data. ---

int XmlParser::ReadText() {
    if (!SkipUntil(kTextStop)) {
        return 0;
    }
    // The position goes past the stop character while marks_.text stays: a '<' or '&' may still
    // prove to be plain text, and the run then goes on unbroken.
    const int at = marks_.position++;
    switch (CharAt(at)) {
        case '<':
            marks_.markup = at;
            state_ = State::Markup;
            return 0;
        case '&':
            marks_.entity = at;
            state_ = State::TextEntity;
            return 0;
        case '\n':
            return FlushLine(at);
        default:
            return strict_ ? Fail(kInvalidMarkup.code, "Unescaped character > in the XML") : 0;
    }
}

int XmlParser::ReadAfterTag() {
    if (!SkipWhile(kWhitespace)) {
        return 0;
    }
    const bool markup = CharAt(marks_.position) == '<';
    state_ = State::Text;
    marks_.line = marks_.position;
    // Preserved blanks belong to the text after them. With <a> at 0 and two blanks before x, the
    // text mark stays at 3 and the line mark becomes 5. Otherwise both become 5 and the blanks are
    // reported apart.
    if (!markup && settings.preserveWhitespace) {
        return 0;
    }
    const std::string_view blanks = Slice(marks_.text, marks_.position);
    marks_.text = marks_.position;
    if (markup && settings.preserveWhitespace && afterStartTag_ && buildDocument_) {
        RETURN_IF_ERROR(blankText_.Assign(blanks));
    }
    return ReportWhitespace(blanks);
}

int XmlParser::ReadTextEntity() {
    if (!SkipEntityName()) {
        return 0;
    }
    const std::string_view name = Slice(marks_.entity + 1, marks_.position);
    // Without a name, marks_.text is left alone, so outside strict mode the '&' stays in the
    // running text.
    if (name.empty()) {
        state_ = State::Text;
        return strict_ ? Fail(kInvalidMarkup.code, kBareAmpersand) : 0;
    }
    const bool terminated = CharAt(marks_.position) == ';';
    marks_.position += terminated ? 1 : 0;
    // The text before the reference goes out first, to keep the order of the document. For a&lt;b
    // at 0 this reports a; EnterText then moves the text mark to 5, so that the raw reference
    // isn't reported as well.
    RETURN_IF_ERROR(ReportText(Slice(marks_.text, marks_.entity)));
    RETURN_IF_ERROR(ResolveEntity(name, terminated));
    EnterText();
    return ReportText(entity_.View());
}

// --- Tags. ---

int XmlParser::ReadMarkup() {
    // There must be a character at the position, as the end isn't tested here. In a script, a '<'
    // before a letter starts no element.
    const char c = CharAt(marks_.position);
    if (c == '/') {
        state_ = State::EndTagName;
        ++marks_.position;
    } else if (c == '?' || c == '!') {
        // After '?' or '!' there is no way back to text, so the text is flushed at once. After '/'
        // there is, so ReadEndTagName does the flush.
        state_ = c == '?' ? State::Instruction : State::DeclarationStart;
        ++marks_.position;
        return FlushText(marks_.markup);
    } else if (!inScript_ && IsAny(c, NameStart())) {
        state_ = State::ElementName;
    } else if (strict_ && settings.validateLessThanSign) {
        return Fail(kInvalidMarkup.code, "Unescaped character < in the XML");
    } else {
        state_ = State::Text;
    }
    return 0;
}

int XmlParser::ReadElementName() {
    if (!SkipWhile(kNameCharacter)) {
        return 0;
    }
    marks_.nameEnd = marks_.position;
    state_ = State::Tag;
    if (buildDocument_) {
        firstRecord_ = BlockEnd();
    }
    return FlushText(marks_.markup);
}

int XmlParser::ReadEndTagName() {
    const int start = marks_.markup + 2;
    // The position is still at the start only while no character of the name has been read, so a
    // name that goes on in the next block isn't tested again as if it began there.
    if (marks_.position == start && !IsAny(CharAt(start), NameStart())) {
        state_ = State::Text;
        return 0;
    }
    if (!SkipWhile(kNameCharacter)) {
        return 0;
    }
    marks_.nameEnd = marks_.position;
    state_ = State::AfterEndTagName;
    return FlushText(marks_.markup);
}

int XmlParser::ReadAfterEndTagName() {
    if (!SkipWhile(kWhitespace)) {
        return 0;
    }
    const bool closed = CharAt(marks_.position) == '>';
    marks_.position += closed ? 1 : 0;
    // The element ends even when no '>' follows its name. For </a x> the a is ended first; then
    // strict mode fails, and otherwise ReadEndTagRest drops the x.
    RETURN_IF_ERROR(EndElement(Slice(marks_.markup + 2, marks_.nameEnd), false));
    if (closed) {
        EnterAfterTag(false);
        return 0;
    }
    state_ = State::EndTagRest;
    return strict_ ? Fail(kInvalidMarkup) : 0;
}

int XmlParser::ReadEndTagRest() {
    if (SkipTo('>')) {
        ++marks_.position;
        EnterText();
    }
    return 0;
}

int XmlParser::ReadTag() {
    const char* const data = input_.Data();
    while (marks_.position < input_.Length()) {
        const char c = data[marks_.position++];
        if (c == '>') {
            // The position is already past the '>', so 2 back is the character before it. In <br/>
            // the position is 5 and data[3] is '/', which makes the element empty.
            return EndStartTag(data[marks_.position - 2] == '/');
        }
        if (c == '/' || IsAny(c, kWhitespace)) {
            continue;
        }
        if (strict_ && !IsAny(c, NameStart())) {
            return FailAtAttributeName(c);
        }
        marks_.attribute = marks_.position - 1;
        state_ = State::AttributeName;
        return 0;
    }
    return 0;
}

int XmlParser::FailAtAttributeName(char character) {
    ByteString text;
    RETURN_IF_ERROR(text.Format("Invalid character %c used as the Attribute Name", character));
    return Fail(kInvalidMarkup.code, text.View());
}

int XmlParser::ReadAttributeName() {
    while (SkipWhile(kNameCharacter)) {
        const char c = CharAt(marks_.position);
        // Set at each stop, because outside strict mode a character that doesn't belong in names
        // is taken into this one and the name goes on.
        marks_.attributeEnd = marks_.position;
        if (IsAny(c, kWhitespace)) {
            state_ = State::AfterAttributeName;
            return 0;
        }
        if (c == '=') {
            state_ = State::BeforeValue;
            ++marks_.position;
            return 0;
        }
        if (c == '>' || c == '/') {
            // The character isn't consumed, since ReadTag needs it to end the tag. The attribute
            // gets an empty value, like checked in <input checked>.
            state_ = State::Tag;
            return AddAttribute({});
        }
        if (strict_) {
            return FailAtAttributeName(c);
        }
        ++marks_.position;
    }
    return 0;
}

int XmlParser::ReadAfterAttributeName() {
    if (!SkipWhile(kWhitespace)) {
        return 0;
    }
    if (CharAt(marks_.position) == '=') {
        state_ = State::BeforeValue;
        ++marks_.position;
        return 0;
    }
    state_ = State::Tag;
    return AddAttribute({});
}

int XmlParser::ReadBeforeValue() {
    if (!SkipWhile(kWhitespace)) {
        return 0;
    }
    const char c = CharAt(marks_.position);
    if (c == '>') {
        state_ = State::Tag;
        return strict_ ? Fail(kInvalidMarkup) : AddAttribute({});
    }
    const bool quoted = c == '"' || c == '\'';
    marks_.position += quoted ? 1 : 0;
    marks_.value = marks_.position;
    // The '\0' stands for an unquoted value; ReadValueEntity goes by it to return to the right
    // state.
    delimiter_ = quoted ? c : '\0';
    state_ = quoted ? State::QuotedValue : State::UnquotedValue;
    return 0;
}

int XmlParser::ReadQuotedValue() {
    if (!SkipUntil(kAmpersand | (delimiter_ == '"' ? kDoubleQuote : kSingleQuote))) {
        return 0;
    }
    const int at = marks_.position++;
    if (CharAt(at) == '&') {
        marks_.entity = at;
        state_ = State::ValueEntity;
        return 0;
    }
    state_ = State::Tag;
    // This is only the last piece when the value has references: for "x&amp;y" ReadValueEntity has
    // put x and the entity into value_, and y is passed here.
    return AddAttribute(Slice(marks_.value, at));
}

int XmlParser::ReadUnquotedValue() {
    while (marks_.position < input_.Length()) {
        const int at = marks_.position;
        const char c = CharAt(at);
        if (c == '&') {
            marks_.entity = at;
            ++marks_.position;
            state_ = State::ValueEntity;
            return 0;
        }
        if (c == '>' || IsAny(c, kWhitespace)) {
            // In <a b=c/> the value starts at 5 and the '>' is at 7, so the '/' at 6 is cut and
            // the value is c. The '>' isn't consumed: ReadTag finds the '/' before it and sees an
            // empty element. Before a blank, the '/' stays in the value.
            const bool slash = c == '>' && at > marks_.value && CharAt(at - 1) == '/';
            state_ = State::Tag;
            return AddAttribute(Slice(marks_.value, slash ? at - 1 : at));
        }
        ++marks_.position;
    }
    return 0;
}

int XmlParser::ReadValueEntity() {
    if (!SkipEntityName()) {
        return 0;
    }
    state_ = delimiter_ == 0 ? State::UnquotedValue : State::QuotedValue;
    const std::string_view name = Slice(marks_.entity + 1, marks_.position);
    if (name.empty()) {
        return strict_ ? Fail(kInvalidMarkup.code, kBareAmpersand) : 0;
    }
    const bool terminated = CharAt(marks_.position) == ';';
    marks_.position += terminated ? 1 : 0;
    RETURN_IF_ERROR(value_.Append(Slice(marks_.value, marks_.entity)));
    marks_.value = marks_.position;
    RETURN_IF_ERROR(ResolveEntity(name, terminated));
    return value_.AppendString(entity_);
}

// --- Instructions, comments, declarations and special sections. ---

int XmlParser::ReadInstruction() {
    const int start = marks_.markup + 2;
    while (SkipTo('>')) {
        const int at = marks_.position++;
        // In <?> the only '?' belongs to the opening, so the test against start leaves it out.
        // Strict mode reads past a '>' without '?': <?a>b?> gives a>b there, and a otherwise.
        const bool questionMark = at > start && CharAt(at - 1) == '?';
        if (questionMark || !strict_) {
            return EndInstruction(Slice(start, questionMark ? at - 1 : at));
        }
    }
    return 0;
}

int XmlParser::ReadDeclarationStart() {
    switch (CharAt(marks_.position)) {
        case '-':
            state_ = State::CommentStart;
            ++marks_.position;
            return 0;
        case '>':
            ++marks_.position;
            EnterAfterTag(false);
            return 0;
        case '[':
            if (!settings.htmlComments) {
                state_ = State::SectionName;
                ++marks_.position;
                return 0;
            }
            break;
        default:
            break;
    }
    state_ = State::Declaration;
    return 0;
}

int XmlParser::ReadCommentStart() {
    if (CharAt(marks_.position) != '-') {
        state_ = State::Declaration;
        return 0;
    }
    ++marks_.position;
    state_ = settings.htmlComments ? State::HtmlComment : State::Comment;
    return 0;
}

int XmlParser::ReadComment() {
    const int start = marks_.markup + 4;
    while (SkipTo('-')) {
        const int at = marks_.position++;
        // A dash of the opening can't help to close: in <!---> the '-' at 4 follows one that
        // belongs to <!--. With <!----> the comment is empty.
        if (at > start && CharAt(at - 1) == '-') {
            state_ = State::CommentEnd;
            return ReportComment(Slice(start, at - 1));
        }
    }
    return 0;
}

int XmlParser::ReadCommentEnd() {
    // Two dashes must be followed by '>' in strict mode or not. By then ReadComment has already
    // reported the comment.
    if (CharAt(marks_.position) != '>') {
        return Fail(kInvalidMarkup);
    }
    ++marks_.position;
    EnterAfterTag(false);
    return 0;
}

int XmlParser::ReadHtmlComment() {
    const int start = marks_.markup + 4;
    while (SkipTo('>')) {
        const int at = marks_.position++;
        // Both dashes must lie after the opening ones. Dashes without a '>' are content here, so
        // <!--a--b--> gives a--b.
        if (at >= start + 2 && Slice(at - 2, at) == "--") {
            const std::string_view comment = Slice(start, at - 2);
            EnterAfterTag(false);
            return ReportComment(comment);
        }
    }
    return 0;
}

int XmlParser::ReadDeclaration() {
    while (marks_.position < input_.Length()) {
        const int at = marks_.position++;
        const char c = CharAt(at);
        if (c == '"' || c == '\'' || c == '[') {
            // A '>' inside quotes or brackets doesn't end the declaration, as in <!DOCTYPE a
            // [<!ELEMENT a ANY>]>. ReadDeclarationPart skips to this delimiter and comes back.
            delimiter_ = c == '[' ? ']' : c;
            state_ = State::DeclarationPart;
            return 0;
        }
        if (c == '>') {
            EnterAfterTag(false);
            return ReportMeta(Slice(marks_.markup + 2, at));
        }
    }
    return 0;
}

int XmlParser::ReadDeclarationPart() {
    if (SkipTo(delimiter_)) {
        ++marks_.position;
        state_ = State::Declaration;
    }
    return 0;
}

int XmlParser::ReadSectionName() {
    if (SkipTo('[')) {
        marks_.nameEnd = marks_.position++;
        state_ = State::SectionContent;
    }
    return 0;
}

int XmlParser::ReadSectionContent() {
    const int start = marks_.nameEnd + 1;
    while (SkipTo('>')) {
        const int at = marks_.position++;
        // In <![CDATA[x]]> the content starts at 9 and the '>' is at 12. The slice from 10 to 12
        // is ]], so the content is x. A '>' without ]] before it is content.
        if (at >= start + 2 && Slice(at - 2, at) == "]]") {
            return EndSection(Slice(marks_.markup + 3, marks_.nameEnd), Slice(start, at - 2));
        }
    }
    return 0;
}
