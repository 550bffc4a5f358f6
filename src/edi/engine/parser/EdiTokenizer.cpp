/*
 * Reads a segment byte by byte and adds each finished value to segment_ at once, asking the schema
 * definition, where one is bound, how to split it. Bytes collect raw in token_ until a delimiter
 * closes the value according to state_, and TakeToken then resolves its escapes. TagRead comes
 * behind a tag that a separator ended, which is the moment to bind a definition. SegmentRead
 * leaves the result in segment_ until the next tag is complete, and Flush closes a last value that
 * has no terminator.
 */
#include "edi/engine/parser/EdiTokenizer.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Several bytes share a bit: + (43) and k (107) both give bit 43. A clear bit proves that a byte
// is no delimiter; a set one only calls for the exact test.
std::uint64_t BitOf(char byte) {
    return std::uint64_t{1} << (static_cast<unsigned char>(byte) % 64);
}

}  // namespace

void EdiTokenizer::SetDelimiters(const EdiDelimiters& delimiters) {
    delimiters_ = delimiters;
    delimiterBits_ = 0;
    // Each byte that EndsSubComponent can react to belongs here, because TakePlainBytes takes a
    // byte with a clear bit as text without asking further.
    for (const char byte :
         {delimiters.segmentTerminator, delimiters.elementSeparator, delimiters.componentSeparator,
          delimiters.subComponentSeparator, delimiters.repetitionSeparator,
          delimiters.releaseCharacter, delimiters.tagSeparator, '\r', '\n'}) {
        delimiterBits_ |= BitOf(byte);
    }
}

// Leaves segment_ alone, so a finished segment can still be read. StartSegment comes through here
// too, so the position of a binary element has to be set after the tag, for each segment anew.
void EdiTokenizer::Reset() {
    state_ = State::Tag;
    escape_.Reset();
    hasEscapes_ = false;
    tokenLength_ = 0;
    binaryPosition_ = 0;
    binaryLeft_ = 0;
}

// Escapes enter the token raw, with their release character, and are resolved when the value is
// taken. Until then AddFirstComponent can tell an escaped separator from a real one.
int EdiTokenizer::Put(char byte, Step& step) {
    step = Step::More;
    if (escape_.IsActive() && escape_.Takes(byte, delimiters_)) {
        AddToToken({&byte, 1});
        return 0;
    }
    // Where no release character is set, a NUL is one.
    if (byte == delimiters_.releaseCharacter && (state_ != State::Tag || !IsHl7())) {
        escape_.Begin();
        hasEscapes_ = true;
        AddToToken({&byte, 1});
        return 0;
    }
    return state_ == State::Tag ? PutTagByte(byte, step) : PutDataByte(byte, step);
}

// Copies runs of bytes in bulk and gives Put only the byte behind them. `used` includes the byte
// that produced a step, so the caller goes on right after it. Binary data is taken by count,
// before Put could see delimiters in it, and may continue in the next call.
int EdiTokenizer::PutText(std::string_view text, std::size_t& used, Step& step) {
    step = Step::More;
    int code = 0;
    for (used = 0; used < text.size() && code == 0 && step == Step::More;) {
        used += binaryLeft_ > 0 ? TakeBinary(text.substr(used)) : TakePlainBytes(text.substr(used));
        if (used < text.size()) {
            code = Put(text[used++], step);
        }
    }
    return code;
}

// Takes the bytes before the next one that may mean something, and answers how many they were.
std::size_t EdiTokenizer::TakePlainBytes(std::string_view text) {
    // In a tag blanks need a decision, and in an escape the tracker must see each byte, so these
    // go through Put singly.
    if (state_ == State::Tag || escape_.IsActive()) {
        return 0;
    }
    const auto isPlain = [this](char byte) {
        return (delimiterBits_ & BitOf(byte)) == 0 ||
               (!delimiters_.EndsSubComponent(byte) && byte != delimiters_.releaseCharacter);
    };
    std::size_t count = 0;
    while (count < text.size() && isPlain(text[count])) {
        ++count;
    }
    AddToToken(text.substr(0, count));
    return count;
}

std::size_t EdiTokenizer::TakeBinary(std::string_view text) {
    const std::size_t count = std::min(text.size(), binaryLeft_);
    AddToToken(text.substr(0, count));
    binaryLeft_ -= count;
    return count;
}

// What the last complete element says; 0 when it is no number.
std::size_t EdiTokenizer::BinaryLength() const {
    const std::string_view digits = segment_.ValueAt(segment_.ElementCount() - 1);
    std::size_t length = 0;
    // The whole value must be a number: 12A, an empty value and one too large for size_t give 0,
    // and the next element is then read as ordinary data.
    const std::from_chars_result read =
        std::from_chars(digits.data(), digits.data() + digits.size(), length);
    return read.ec == std::errc() && read.ptr == digits.data() + digits.size() ? length : 0;
}

int EdiTokenizer::PutTagByte(char byte, Step& step) {
    // A line end that is the segment terminator is passed before a tag but ends one that has
    // begun.
    if (IsBlankChar(byte) && byte != delimiters_.TagEnd() &&
        (tokenLength_ == 0 || !delimiters_.IsSegmentTerminator(byte))) {
        const bool isText = IsHl7() && (tokenLength_ > 0 || byte == ' ' || byte == '\t');
        AddToToken({&byte, isText ? 1U : 0U});
        return 0;
    }
    if (!delimiters_.EndsTag(byte)) {
        AddToToken({&byte, 1});
        return 0;
    }
    const bool ended = delimiters_.IsSegmentTerminator(byte);
    const std::string_view token = TakeToken();
    const std::string_view trimmed = Trimmed(token);
    const std::string_view tag = IsHl7() && !ended && IsHl7Tag(trimmed) ? trimmed : token;
    RETURN_IF_ERROR(StartSegment(tag.empty() ? " " : tag, nullptr));
    if (ended) {
        // StartSegment left the state at the first element. A bare tag is complete with that, so
        // the next byte must begin a new tag.
        Reset();
    }
    step = ended ? Step::SegmentRead : Step::TagRead;
    return 0;
}

int EdiTokenizer::StartSegment(std::string_view tag, const SchemaSegment* definition) {
    // Copied first, because the tag may be a view into buffers that are reset or reused below.
    const std::string kept(tag);
    Reset();
    segment_.Reset(definition);
    segment_.SetDelimiters(delimiters_);
    state_ = State::Element;
    RETURN_IF_ERROR(segment_.SetTag(kept));
    return segment_.AddElement();
}

int EdiTokenizer::PutDataByte(char byte, Step& step) {
    bool plain = !delimiters_.EndsRepetition(byte) && byte != delimiters_.componentSeparator;
    // In an element the separator stays in the token, for AddFirstComponent to judge later. In a
    // component it counts unless the definition says that component is simple.
    if (state_ != State::Element && byte == delimiters_.subComponentSeparator) {
        plain = plain && !SplitsComponents();
    }
    if (plain) {
        AddToToken({&byte, 1});
        return 0;
    }
    if (state_ == State::Element) {
        RETURN_IF_ERROR(CloseElement(byte == delimiters_.componentSeparator));
        // An element defined as composite may end without any component separator. CloseElement
        // then leaves the state at a component, which this byte ends as well.
        if (state_ == State::Component && delimiters_.EndsRepetition(byte)) {
            state_ = State::Element;
        }
    } else if (state_ == State::Component) {
        RETURN_IF_ERROR(CloseComponent(byte));
    } else {
        RETURN_IF_ERROR(CloseSubComponent(byte));
    }
    if (byte == delimiters_.elementSeparator) {
        // Asked before AddElement, while the element with the length is still the last. With
        // binaryPosition_ 2 and *5*ab*cd~, the separator behind 5 finds 1 + 1, and the next five
        // bytes, ab*cd, are taken without looking for delimiters.
        const bool isBinary = segment_.ElementCount() + 1 == binaryPosition_;
        binaryLeft_ = isBinary ? BinaryLength() : 0;
        RETURN_IF_ERROR(segment_.AddElement());
    } else if (byte == delimiters_.repetitionSeparator) {
        RETURN_IF_ERROR(segment_.AddRepetition());
    }
    if (delimiters_.IsSegmentTerminator(byte)) {
        Reset();
        step = Step::SegmentRead;
    }
    return 0;
}

// Of the element in progress.
const SchemaElement* EdiTokenizer::ElementDefinition() const {
    const SchemaSegment* definition = segment_.Definition();
    return definition == nullptr ? nullptr : definition->GetElement(segment_.ElementCount() - 1);
}

// By definition a composite gets a component even for a single value: ABC becomes an element with
// the component ABC. An empty simple value adds nothing to the element already opened.
int EdiTokenizer::CloseElement(bool atComponentSeparator) {
    const SchemaElement* definition = ElementDefinition();
    if (!atComponentSeparator && (definition == nullptr || !definition->IsComposite())) {
        return tokenLength_ == 0 ? 0 : segment_.SetLastValue(TakeToken());
    }
    RETURN_IF_ERROR(AddFirstComponent());
    componentIndex_ = 1;
    state_ = State::Component;
    return 0;
}

// Only now that the element turns out to be composite do sub-component separators count: in a
// simple value they are plain text.
int EdiTokenizer::AddFirstComponent() {
    // SplitsComponents looks at the state and the index, so both must describe the first component
    // before it is asked.
    state_ = State::Component;
    componentIndex_ = 0;
    const std::string_view read(token_.data(), tokenLength_);
    if (delimiters_.subComponentSeparator == 0 ||
        read.find(delimiters_.subComponentSeparator) == std::string::npos || !SplitsComponents()) {
        return segment_.AddComponent(TakeToken());
    }
    // Read again from a copy, because AddToToken refills the buffer in which the token lies.
    const std::string token(read);
    tokenLength_ = 0;
    EscapeTracker escape;
    for (const char byte : token) {
        if (escape.IsActive() && escape.Takes(byte, delimiters_)) {
            AddToToken({&byte, 1});
        } else if (byte == delimiters_.releaseCharacter) {
            escape.Begin();
            hasEscapes_ = true;
            AddToToken({&byte, 1});
        } else if (byte == delimiters_.subComponentSeparator) {
            // In A&B this closes A as the component and as its first sub-component; B stays in the
            // token and is added after the loop.
            RETURN_IF_ERROR(state_ == State::Component ? CloseComponent(byte)
                                                       : CloseSubComponent(byte));
        } else {
            AddToToken({&byte, 1});
        }
    }
    return state_ == State::Component ? segment_.AddComponent(TakeToken())
                                      : segment_.AddSubComponent(TakeToken());
}

// Whether the component in progress may have sub-components: one defined as simple keeps the
// separator as text.
bool EdiTokenizer::SplitsComponents() const {
    if (state_ == State::SubComponent) {
        return true;
    }
    const SchemaElement* definition = ElementDefinition();
    if (definition == nullptr || !definition->IsComposite()) {
        return true;
    }
    // Null, where the definition gives no such component, counts as one that may be split.
    const SchemaElement* component = definition->GetComponent(componentIndex_);
    return component == nullptr || component->IsComposite();
}

int EdiTokenizer::CloseComponent(char byte) {
    const std::string_view value = TakeToken();
    RETURN_IF_ERROR(segment_.AddComponent(value));
    // Counted already when the first sub-component ends, so CloseSubComponent does not count
    // again. Meanwhile SplitsComponents answers from the state and ignores the index.
    ++componentIndex_;
    if (byte == delimiters_.subComponentSeparator) {
        RETURN_IF_ERROR(segment_.AddSubComponent(value));
    }
    // Where both separators are the same byte, it acts as the component separator.
    state_ = delimiters_.EndsRepetition(byte) ? State::Element
             : byte == delimiters_.subComponentSeparator && byte != delimiters_.componentSeparator
                 ? State::SubComponent
                 : State::Component;
    return 0;
}

int EdiTokenizer::CloseSubComponent(char byte) {
    RETURN_IF_ERROR(segment_.AddSubComponent(TakeToken()));
    state_ = delimiters_.EndsRepetition(byte)         ? State::Element
             : byte == delimiters_.componentSeparator ? State::Component
                                                      : State::SubComponent;
    return 0;
}

// The token without its escapes; valid until the next byte.
std::string_view EdiTokenizer::TakeToken() {
    std::size_t length = std::exchange(tokenLength_, 0);
    if (std::exchange(hasEscapes_, false)) {
        length = UnescapeInPlace(token_.data(), length, delimiters_);
    }
    return {token_.data(), length};
}

// The size of token_ is room, and tokenLength_ is the part in use. With room for 10, 8 in use and
// 5 to add, it grows to 8 + 5 + 10 = 23, so a long value is moved only a few times. The bytes must
// not lie in token_ itself, which resize may move.
void EdiTokenizer::AddToToken(std::string_view bytes) {
    if (token_.size() - tokenLength_ < bytes.size()) {
        token_.resize(tokenLength_ + bytes.size() + token_.size());
    }
    bytes.copy(token_.data() + tokenLength_, bytes.size());
    tokenLength_ += bytes.size();
}

// A tag that neither a separator nor a terminator has ended makes no segment and is dropped.
int EdiTokenizer::Flush(bool& hasSegment) {
    hasSegment = state_ != State::Tag;
    if (!hasSegment) {
        Reset();
        return 0;
    }
    int code = 0;
    if (state_ == State::Element) {
        code = CloseElement(false);
    } else if (state_ == State::Component) {
        code = segment_.AddComponent(TakeToken());
    } else {
        code = segment_.AddSubComponent(TakeToken());
    }
    Reset();
    return code;
}

// Works with a tokenizer of its own, so no other segment in progress is disturbed. Text behind the
// first terminator is not read.
int EdiTokenizer::ReadHeader(std::string_view text, const EdiDelimiters& delimiters,
                             const SchemaSegment* definition, EdiSegment& segment) {
    EdiTokenizer tokenizer;
    std::swap(tokenizer.segment_, segment);  // to use its memory again
    tokenizer.SetDelimiters(delimiters);
    // Asked of the raw text, as the values in the segment have their escapes resolved.
    const bool keepsRelease = KeepsReleaseCharacters(text, delimiters);
    Step step = Step::More;
    int code = 0;
    while (!text.empty() && code == 0 && step != Step::SegmentRead) {
        std::size_t used = 0;
        code = tokenizer.PutText(text, used, step);
        text.remove_prefix(used);
        // PutText returns right behind the tag, so the definition is bound before CloseElement
        // first asks for it.
        if (step == Step::TagRead) {
            tokenizer.segment_.BindDefinition(definition);
        }
    }
    if (code == 0 && step != Step::SegmentRead) {
        bool hasSegment = false;
        code = tokenizer.Flush(hasSegment);
    }
    // Also after an error, so the caller gets its segment's memory back.
    std::swap(tokenizer.segment_, segment);
    segment.SetKeepsRelease(keepsRelease);
    return code;
}
