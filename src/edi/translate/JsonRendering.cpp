// Segments in the JSON form. The nesting is kept here, so that exactly what is open gets closed.
#include "edi/translate/JsonInputStandard.h"
#include "edi/translate/SegmentWalk.h"
#include "json/JsonDocument.h"

namespace {

constexpr std::string_view kArrayKeys[] = {"", "functionalgroups", "transactionsets", "segments"};

// In the default code page and in UTF-8, printable ASCII without these needs no escapes.
bool IsPlain(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) {
        return c >= ' ' && c < 0x7F && c != '"' && c != '\\' && c != '/';
    });
}

}  // namespace

// Puts tokens behind each other, with the commas between them.
class JsonInputStandard::Writer {
public:
    Writer(JsonInputStandard& standard, ByteString& out) : standard_(standard), out_(out) {}

    int Open(char bracket) {
        RETURN_IF_ERROR(Separate());
        standard_.needsComma_ = false;
        return out_.AppendChar(bracket);
    }
    int Close(char bracket) {
        standard_.needsComma_ = true;
        return out_.AppendChar(bracket);
    }
    int Key(std::string_view key) {
        RETURN_IF_ERROR(String(key));
        standard_.needsComma_ = false;
        return out_.AppendChar(':');
    }
    // One of the keys that a host can mark with a prefix.
    int MarkedKey(std::string_view key) {
        const std::string& prefix = standard_.settings.jsonPrefix;
        return prefix.empty() ? Key(key) : Key(prefix.substr(0, 1).append(key));
    }
    int String(std::string_view text) {
        RETURN_IF_ERROR(Separate());
        standard_.needsComma_ = true;
        RETURN_IF_ERROR(out_.AppendChar('"'));
        if (IsPlain(text)) {
            RETURN_IF_ERROR(out_.Append(text));
        } else {
            const ObjectBase* owner = standard_.Owner();
            RETURN_IF_ERROR(JsonDocument::EscapeString(
                text, owner == nullptr ? 0 : owner->GetCodePage(), true, out_));
        }
        return out_.AppendChar('"');
    }
    int Null() {
        RETURN_IF_ERROR(Separate());
        standard_.needsComma_ = true;
        return out_.Append("null");
    }
    int MarkedMember(std::string_view key, std::string_view value) {
        RETURN_IF_ERROR(MarkedKey(key));
        return String(value);
    }
    int Describe(std::string_view description) {
        return description.empty() || !standard_.settings.describeInJson
                   ? 0
                   : MarkedMember("desc", description);
    }

    // --- The sink of a SegmentWalk ---
    int OnValue(const FormPart& part, std::string_view value) {
        RETURN_IF_ERROR(Key(part.name));
        RETURN_IF_ERROR(Open('{'));
        RETURN_IF_ERROR(WriteFlags(part));
        RETURN_IF_ERROR(MarkedKey("value"));
        const SchemaElement* definition = part.definition;
        const bool isNull = part.isElement && value.empty() && definition != nullptr &&
                            definition->IsOptional() && definition->minLength >= 1;
        RETURN_IF_ERROR(isNull ? Null() : String(value));
        return Close('}');
    }
    int OnCompositeStart(const FormPart& part) {
        RETURN_IF_ERROR(Key(part.name));
        RETURN_IF_ERROR(Open('{'));
        if (part.isElement) {
            RETURN_IF_ERROR(MarkedMember("type", "Composite"));
            return WriteFlags(part);
        }
        RETURN_IF_ERROR(WriteFlags(part));
        return MarkedMember("type", "Composite");
    }
    int OnCompositeEnd(const FormPart&) { return Close('}'); }

private:
    int Separate() { return standard_.needsComma_ ? out_.AppendChar(',') : 0; }
    int WriteFlags(const FormPart& part) {
        if (part.isSeparate) {
            RETURN_IF_ERROR(Key("repeat"));
            RETURN_IF_ERROR(String("false"));
        }
        return part.definition == nullptr ? 0 : Describe(part.definition->description);
    }

    JsonInputStandard& standard_;
    ByteString& out_;
};

int JsonInputStandard::RenderSegment(const EdiSegment& segment, ByteString& out) {
    Writer writer(*this, out);
    const Envelope which = Classify(segment.Tag());
    if (which >= Envelope::TransactionTrailer && which != Envelope::None) {
        return CloseLevel(which, writer);
    }
    RETURN_IF_ERROR(which == Envelope::None ? StartSegment(segment, writer)
                                            : StartHeader(segment, which, writer));
    RETURN_IF_ERROR(
        SegmentWalk<Writer>(settings, writer).WriteElements(segment, InnerTag(segment)));
    return writer.Close('}');
}

int JsonInputStandard::StartHeader(const EdiSegment& header, Envelope which, Writer& writer) {
    if (which == Envelope::InterchangeHeader) {
        levels_.clear();
        needsComma_ = false;
    } else {
        RETURN_IF_ERROR(OpenArrayOf(
            which == Envelope::GroupHeader ? Array::Groups : Array::Transactions, writer));
    }
    RETURN_IF_ERROR(writer.Open('{'));
    levels_.push_back({which});
    RETURN_IF_ERROR(writer.MarkedKey("meta"));
    RETURN_IF_ERROR(writer.Open('{'));
    RETURN_IF_ERROR(writer.MarkedMember("type", header.Tag()));
    ByteString delimiters;
    RETURN_IF_ERROR(which == Envelope::InterchangeHeader ? DescribeDelimiters(delimiters) : 0);
    return delimiters.IsEmpty() ? 0 : writer.MarkedMember("delimiters", delimiters.View());
}

int JsonInputStandard::StartSegment(const EdiSegment& segment, Writer& writer) {
    const std::string_view tag = segment.Tag();
    const bool isTrailer = IsInnerTrailer(tag);
    RETURN_IF_ERROR(OpenArrayOf(isTrailer ? Array::None : Array::Segments, writer));
    RETURN_IF_ERROR(isTrailer ? writer.Key(tag) : 0);
    RETURN_IF_ERROR(writer.Open('{'));
    RETURN_IF_ERROR(writer.MarkedMember("type", "Segment"));
    RETURN_IF_ERROR(isTrailer ? 0 : writer.MarkedMember("name", tag));
    const SchemaSegment* definition = segment.Definition();
    return definition == nullptr ? 0 : writer.Describe(definition->notes);
}

// Trailers of the data stand beside the arrays of their level.
bool JsonInputStandard::IsInnerTrailer(std::string_view tag) const {
    const EdiStandard* inner = GetInnerStandard();
    const Envelope which = inner == nullptr ? Envelope::None : inner->Classify(tag);
    return which >= Envelope::TransactionTrailer && which != Envelope::None;
}

// Makes it the open array of the innermost level.
int JsonInputStandard::OpenArrayOf(Array array, Writer& writer) {
    if (levels_.empty() || levels_.back().array == array) {
        return 0;
    }
    if (levels_.back().array != Array::None) {
        RETURN_IF_ERROR(writer.Close(']'));
    }
    levels_.back().array = array;
    if (array == Array::None) {
        return 0;
    }
    RETURN_IF_ERROR(writer.Key(kArrayKeys[static_cast<int>(array)]));
    return writer.Open('[');
}

// Closes the level that the trailer belongs to, with all that is open inside it.
int JsonInputStandard::CloseLevel(Envelope trailer, Writer& writer) {
    // The trailers stand in the opposite order of their headers.
    const auto header = static_cast<Envelope>(static_cast<int>(Envelope::InterchangeTrailer) -
                                              static_cast<int>(trailer));
    const auto isWanted = [header](const OpenLevel& level) { return level.header == header; };
    if (std::none_of(levels_.begin(), levels_.end(), isWanted)) {
        return 0;
    }
    for (bool found = false; !found;) {
        found = isWanted(levels_.back());
        RETURN_IF_ERROR(OpenArrayOf(Array::None, writer));
        RETURN_IF_ERROR(writer.Close('}'));
        levels_.pop_back();
    }
    return 0;
}

int JsonInputStandard::RenderLoopStart(std::string_view name, ByteString& out) {
    if (name == "*") {
        return 0;
    }
    Writer writer(*this, out);
    RETURN_IF_ERROR(OpenArrayOf(Array::Segments, writer));
    RETURN_IF_ERROR(writer.Open('{'));
    RETURN_IF_ERROR(writer.MarkedMember("type", "Loop"));
    RETURN_IF_ERROR(writer.Key(name));
    levels_.push_back({Envelope::None, Array::Segments});
    return writer.Open('[');
}

int JsonInputStandard::RenderLoopEnd(std::string_view name, ByteString& out) {
    if (name == "*" || levels_.empty() || levels_.back().header != Envelope::None) {
        return 0;
    }
    Writer writer(*this, out);
    levels_.pop_back();
    RETURN_IF_ERROR(writer.Close(']'));
    return writer.Close('}');
}
