/*
 * Runs a parse from block to block. Feed cuts the bytes where a processing instruction may end;
 * FeedPiece has the decoder add them to input_ and then runs the action of the current state until
 * the read position reaches the end. State and marks outlive the call, so a block may stop in the
 * middle of markup. Feed and Finish pass their results through Stop, which keeps a failure so that
 * later calls return it; Reset and Wipe clear it. Finish reports pending text before it checks the
 * end.
 */
#include "xml/XmlParser.h"

#include <algorithm>

namespace {

constexpr Failure kNoUtf16Text{306, "UTF-16 support not currently available."};
constexpr Failure kNoMarkup{210, "DOM tree unavailable: no XML markup was found in input text."};

// The length of the input up to where a processing instruction may end. It may change the encoding
// of what follows, which must not be converted before.
std::size_t LengthToInstructionEnd(std::string_view bytes, bool strict) {
    if (bytes.front() == '>') {
        return 1;  // the question mark may have ended the last block
    }
    // With the mark found at 5, strict mode cuts after 7 bytes and HTML mode, whose mark is one
    // long, after 6. A block without the mark is taken whole.
    const std::string_view mark = strict ? "?>" : ">";
    const std::size_t end = bytes.find(mark);
    return end == std::string_view::npos ? bytes.size() : end + mark.size();
}

}  // namespace

void XmlParser::SetStrict(bool strict) {
    strict_ = strict;
    // Turning strict mode on again brings back neither of these two; SetBuildDOM(true) does.
    if (!strict) {
        buildDocument_ = false;
        settings.keepOriginalText = false;
    }
}

void XmlParser::SetBuildDOM(bool build) {
    buildDocument_ = build;
    settings.keepOriginalText = build;
    if (build) {
        strict_ = true;
    }
}

void XmlParser::SetEncoding(std::string_view name) {
    decoder_.SetEncoding(name, settings.codePage);
    ownDecoder_ = decoder_;
    ownDecoder_.Restart();
}

void XmlParser::Reset() {
    // After a failure, what is left of the document is nothing that a handler should see.
    const bool pending = state_ <= State::EndTagName && state_ != State::AfterTag;
    // The check of the state relies on the order of State. The text goes out untrimmed, and the
    // handler's code is dropped because Reset has no way to return it.
    if (failure_ == 0 && events_ != nullptr && pending && marks_.text < marks_.position) {
        (void)events_->OnText(Slice(marks_.text, marks_.position));
    }
    ResetState();
}

void XmlParser::Wipe() {
    for (ByteString* text : {&input_, &value_, &entity_, &blankText_, &scratch_, &errorText_}) {
        text->Wipe();
    }
    for (ResourceTable* table : {&attributes_, &openElements_, &namespaces_}) {
        table->Wipe();
    }
    WipeDocument();
    ResetState();
}

void XmlParser::ResetState() {
    state_ = State::Text;
    marks_ = {};
    failure_ = 0;
    readingTag_ = inScript_ = textLost_ = afterStartTag_ = false;
    decoder_ = ownDecoder_;
    references_.clear();
    attributes_.Clear();
    openElements_.Clear();
    namespaces_.Clear();
    scopes_.clear();
    for (ByteString* text : {&input_, &value_, &entity_, &blankText_, &scratch_, &errorText_}) {
        text->Recycle();
    }
    ClearDocument();
}

int XmlParser::Feed(std::string_view bytes) {
    RETURN_IF_ERROR(failure_);
    errorText_.Recycle();
    CompactInput();
    while (!bytes.empty()) {
        // A search for single bytes does not fit wide characters, and ApplyDeclaredEncoding leaves
        // a wide decoder as it is, so such a block needs no cut.
        const std::size_t length =
            decoder_.IsWide() ? bytes.size() : LengthToInstructionEnd(bytes, strict_);
        RETURN_IF_ERROR(Stop(FeedPiece(bytes.substr(0, length))));
        bytes.remove_prefix(length);
    }
    return 0;
}

int XmlParser::FeedPiece(std::string_view bytes) {
    // Inside a section, DecodeSection still needs the offsets from earlier blocks; in other states
    // they are stale and would pile up.
    if (state_ != State::SectionContent) {
        references_.clear();
    }
    RETURN_IF_ERROR(decoder_.Convert(bytes, input_, DecodesReferences() ? &references_ : nullptr));
    while (marks_.position < input_.Length()) {
        const Action action = kActions[static_cast<int>(state_)];
        RETURN_IF_ERROR((this->*action)());
    }
    return 0;
}

int XmlParser::FeedText(const char* text) {
    // This failure bypasses Stop: failure_ stays as it was, so Feed can still be used.
    return decoder_.IsUtf16() ? Fail(kNoUtf16Text) : Feed(ViewOf(text));
}

int XmlParser::Stop(int code) {
    failure_ = code;
    if (code != 0 && errorText_.IsEmpty()) {
        return Fail(code, XmlErrorText(code));  // buffers and handlers fail without a text
    }
    return code;
}

void XmlParser::CompactInput() {
    const int unneeded = marks_.text;
    if (settings.keepOriginalText || unneeded == 0) {
        return;
    }
    textLost_ = true;
    input_.DeleteLeft(unneeded);
    // The marks are offsets into input_ and move with the deletion: with 40 bytes gone, a position
    // of 55 becomes 15. Marks of markup already done may lie before the cut and end at 0.
    for (int* mark : {&marks_.position, &marks_.text, &marks_.line, &marks_.markup, &marks_.nameEnd,
                      &marks_.attribute, &marks_.attributeEnd, &marks_.value, &marks_.entity}) {
        *mark = std::max(*mark - unneeded, 0);
    }
    for (std::uint32_t& reference : references_) {
        reference -= std::min(reference, static_cast<std::uint32_t>(unneeded));
    }
}

int XmlParser::Finish(bool markupRequired) {
    RETURN_IF_ERROR(failure_);
    errorText_.Recycle();
    if (state_ <= State::EndTagName) {
        RETURN_IF_ERROR(Stop(FlushText(marks_.position)));
    }
    return Stop(CheckEnd(markupRequired));
}

int XmlParser::CheckEnd(bool markupRequired) {
    // The order decides which code is returned when several checks fail: input that ends inside a
    // nested element is reported as unbalanced, even if it also breaks off within a tag.
    if (strict_ && openElements_.Count() > 0) {
        return Fail(kUnbalancedDocument);
    }
    if (buildDocument_ && markupRequired && !HasRoot()) {
        return Fail(kNoMarkup);
    }
    if (buildDocument_ && !settings.allowMoreThanOneRoot && CountRoots() != 1) {
        return Fail(kSeveralRoots);
    }
    return state_ == State::Text || state_ == State::AfterTag ? 0 : Fail(kInvalidEndState);
}

int XmlParser::GetAttributeCount() const {
    return readingTag_ ? attributes_.Count() : XmlDocument::GetAttributeCount();
}

const char* XmlParser::GetAttributeName(int index) const {
    if (!readingTag_) {
        return XmlDocument::GetAttributeName(index);
    }
    const char* const name = attributes_.NameAt(index);
    const char* const colon = name == nullptr || !strict_ ? nullptr : std::strchr(name, ':');
    return colon == nullptr ? name : colon + 1;
}

const char* XmlParser::GetAttributeValue(int index) const {
    return readingTag_ ? attributes_.ValueAt(index) : XmlDocument::GetAttributeValue(index);
}

bool XmlParser::GetOriginalText(bool withTags, std::string_view& text) const {
    InputRange range;
    if (!settings.keepOriginalText || textLost_ || !GetInputRange(range)) {
        return false;
    }
    const std::uint32_t begin = withTags ? range.tagStart : range.contentStart;
    const std::uint32_t end = withTags ? range.elementEnd : range.contentEnd;
    if (begin > end || end > static_cast<std::uint32_t>(input_.Length())) {
        return false;
    }
    // The view points into input_, so it holds only until that buffer changes.
    text = input_.View().substr(begin, end - begin);
    return true;
}

std::string XmlParser::OpenPath() const {
    std::string path;
    for (int i = 0; i < openElements_.Count(); ++i) {
        path.append("/").append(openElements_.NameAt(i));
    }
    return path;
}
