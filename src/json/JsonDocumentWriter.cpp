// The token writer of JsonDocument.
#include <new>

#include "json/JsonDocument.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kInvalidAction = 10232;
constexpr Failure kBadBoolean{kInvalidAction, "Bool values must be either 'true' or 'false'."};
constexpr Failure kCannotOpenOutput{302, "Cannot open file for writing."};

// One bit for each token, at the position of its enum value: EndObject, EndArray and Name give 2 +
// 8 + 16 = 26. The enum values must therefore stay below the number of bits in unsigned.
constexpr unsigned Tokens(std::initializer_list<JsonToken> tokens) {
    unsigned bits = 0;
    for (const JsonToken token : tokens) {
        bits |= 1U << static_cast<int>(token);
    }
    return bits;
}

struct WriterRule {
    unsigned refused;
    const char* text;
};
// The row is picked by the number of the state, and its bits are the tokens refused there. At the
// start a lone scalar is allowed, and it is then the whole text.
constexpr WriterRule kWriterRules[] = {
    // In the order of WriterState.
    {Tokens({JsonToken::EndObject, JsonToken::EndArray, JsonToken::Name}),
     "Invalid Action: EndObject, EndArray and Property operations are not permitted in the current "
     "state."},
    {~Tokens({JsonToken::EndObject, JsonToken::Name}),
     "Invalid Action: Only properties may be written in the current state."},
    {Tokens({JsonToken::EndObject, JsonToken::EndArray, JsonToken::Name}),
     "Invalid Action: EndObject, EndArray and Property operations are not allowed in the current "
     "state."},
    {Tokens({JsonToken::EndObject, JsonToken::Name}),
     "Invalid Action: EndObject and Property operations are not allowed in the current state."},
    {~0U, "Invalid Action: Data cannot be written in the current state."},
};

constexpr bool IsEnd(JsonToken token) {
    return token == JsonToken::EndObject || token == JsonToken::EndArray;
}

}  // namespace

// When the value is refused, the name is already in the output and the writer waits for its value.
// Go on with WriteToken and a value then; another WriteMember would be refused for its name.
int JsonDocument::WriteMember(std::string_view name, std::string_view value, JsonToken token) {
    RETURN_IF_ERROR(WriteToken(name, JsonToken::Name));
    return WriteToken(value, token);
}

// Clearing empties the buffer but not the nesting, so a long text can be taken in pieces while it
// is being written.
int JsonDocument::TakeText(ByteString& out, bool clear) {
    RETURN_IF_ERROR(out.AssignString(outputText_));
    // The buffer is kept: this happens for every segment of a message.
    return clear ? outputText_.SetLength(0) : 0;
}

// The piece is put together in token_ first, so a refused token or a bad value changes neither
// output nor nesting. With pretty print, an object with the member a = 1 goes out as four pieces:
// the brace, a line break with two spaces and "a":, a space and 1, a line break and the closing
// brace.
int JsonDocument::WriteToken(std::string_view text, JsonToken token) {
    RETURN_IF_ERROR(CheckWriteAction(State(), token));
    RETURN_IF_ERROR(token_.SetLength(0));
    RETURN_IF_ERROR(AppendSeparator(token));
    RETURN_IF_ERROR(FillErrorText(FormatToken(text, token)));
    // Only the first good token opens the output, so a refused one creates no file. If the opening
    // fails, the state is still Start and the next token tries again.
    if (State() == WriterState::Start) {
        RETURN_IF_ERROR(OpenOutput());
    }
    RETURN_IF_ERROR(WriteOutput(token_));
    return Advance(token);
}

int JsonDocument::CheckWriteAction(WriterState state, JsonToken token) {
    static_assert(std::size(kWriterRules) == static_cast<std::size_t>(WriterState::Count));
    const WriterRule& rule = kWriterRules[static_cast<int>(state)];
    return (rule.refused & Tokens({token})) != 0 ? ReportFailure(kInvalidAction, rule.text) : 0;
}

int JsonDocument::FormatToken(std::string_view text, JsonToken token) {
    switch (token) {
        case JsonToken::StartObject:
            return token_.AppendChar('{');
        case JsonToken::EndObject:
            return token_.AppendChar('}');
        case JsonToken::StartArray:
            return token_.AppendChar('[');
        case JsonToken::EndArray:
            return token_.AppendChar(']');
        case JsonToken::Name:
        case JsonToken::String:
            RETURN_IF_ERROR(token_.AppendChar('"'));
            RETURN_IF_ERROR(EscapeString(text, GetCodePage(), escapeSlash_, token_));
            // The colon belongs to the name; the space behind it comes with the value, from
            // AppendSeparator.
            return token_.Append(token == JsonToken::Name ? "\":" : "\"");
        case JsonToken::Number:
            // For example, -007.50 becomes -7.50 and -.5 becomes -0.5.
            return NormalizeNumber(text, token_);
        case JsonToken::Boolean:
            // Any case is accepted, but the lower-case spelling is written, as JSON knows no
            // other.
            for (const std::string_view value : {"true", "false"}) {
                if (EqualsNoCase(text, value)) {
                    return token_.Append(value);
                }
            }
            return ReportFailure(kBadBoolean);
        case JsonToken::Null:
            return token_.Append("null");
        // Nothing looks into raw text, so the caller must pass exactly one valid value.
        case JsonToken::Raw:
            break;
    }
    return token_.Append(text);
}

int JsonDocument::AppendSeparator(JsonToken token) {
    if (containers_.empty()) {
        return 0;
    }
    const Container& container = containers_.back();
    if (container.state == WriterState::BehindName) {
        return prettyPrint_ ? token_.AppendChar(' ') : 0;
    }
    if (IsEnd(token)) {
        // An end stands one level further out than the content: with two containers open it is
        // indented by two spaces. An empty container stays on one line.
        return container.isEmpty ? 0 : AppendLineBreak(containers_.size() - 1);
    }
    if (!container.isEmpty) {
        RETURN_IF_ERROR(token_.AppendChar(','));
    }
    return AppendLineBreak(containers_.size());
}

int JsonDocument::AppendLineBreak(std::size_t level) {
    if (!prettyPrint_) {
        return 0;
    }
    RETURN_IF_ERROR(token_.Append("\r\n"));
    return token_.AppendRepeat(static_cast<std::int64_t>(level) * 2, ' ');
}

// Moves on behind a written token.
int JsonDocument::Advance(JsonToken token) {
    // The flags of the outer container are left alone until the inner one ends. After PopContainer
    // the outer one is at the back again, and the lines below mark it as filled and take it from
    // BehindName back to InObject.
    if (token == JsonToken::StartObject || token == JsonToken::StartArray) {
        return PushContainer(token == JsonToken::StartObject ? WriterState::InObject
                                                             : WriterState::InArray);
    }
    if (IsEnd(token)) {
        PopContainer();
    }
    // Reached by a scalar at the top as well as by the end of the outermost container.
    if (containers_.empty()) {
        SetWriterState(WriterState::Complete);
        return CloseOutput();
    }
    containers_.back().isEmpty = false;
    if (token == JsonToken::Name) {
        SetWriterState(WriterState::BehindName);
    } else if (State() == WriterState::BehindName) {
        SetWriterState(WriterState::InObject);
    }
    return 0;
}

// Writes to the same place that State() reads: the innermost container, or topState_ when none is
// open.
void JsonDocument::SetWriterState(WriterState state) {
    (containers_.empty() ? topState_ : containers_.back().state) = state;
}

int JsonDocument::PushContainer(WriterState state) {
    try {
        containers_.push_back({state});
    } catch (const std::bad_alloc&) {
        return ReportFailure(kOutOfMemory);
    }
    return 0;
}

// There is a container to remove, and of the right kind, because CheckWriteAction has refused an
// end that does not fit the state.
void JsonDocument::PopContainer() {
    containers_.pop_back();
}

// A file name goes before a host stream, and memory is used when neither is set. The choice holds
// for the whole text, as this runs only in the state Start.
int JsonDocument::OpenOutput() {
    if (!outputFileName_.IsEmpty()) {
        if (outputFile_.OpenWrite(outputFileName_.View()) != 0) {
            return ReportFailure(kCannotOpenOutput);
        }
        output_ = {nullptr, &outputFile_, true};
    } else if (hostOutput_ != nullptr) {
        output_ = {hostOutput_, nullptr, closeOutputStream_};
    } else {
        return outputText_.SetLength(0);
    }
    return 0;
}

int JsonDocument::WriteOutput(const ByteString& text) {
    (void)RaiseEvent(kJsonOutputEvent, text);
    // A file that failed is closed, and must go on failing.
    const bool inMemory = output_.file == nullptr && output_.hostStream == nullptr;
    return inMemory ? outputText_.AppendString(text) : output_.WriteAll(text.Data(), text.Length());
}

int JsonDocument::CloseOutput() {
    return output_.Close();
}
