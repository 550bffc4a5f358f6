// Segments in the JSON form. The nesting is kept here, so that exactly what is open gets closed.
#include <algorithm>

#include "edi/translate/FormCharacters.h"
#include "edi/translate/JsonInputStandard.h"
#include "json/JsonDocument.h"

namespace {

// Indexed by the value of Array, so both must keep the same order; None has no key, and
// OpenArrayOf returns before it would read the first entry.
constexpr std::string_view kArrayKeys[] = {"", "functionalgroups", "transactionsets", "segments"};

constexpr PlainBytes kPlainBytes("\"\\/");

bool IsPlain(std::string_view text) {
    return kPlainBytes.HasAllOf(text);
}

}  // namespace

// Puts tokens behind each other, with the commas between them, and writes the elements that a
// SegmentWalk finds.
class JsonInputStandard::Writer {
public:
    // Just the first character of the setting counts: with "@#" the key meta becomes "@meta". An
    // empty setting leaves the prefix empty.
    explicit Writer(JsonInputStandard& standard)
        : standard_(standard),
          out_(standard.text_),
          prefix_(std::string_view(standard.settings.jsonPrefix).substr(0, 1)) {}

    // needsComma_ belongs to the standard and not to the Writer, since each call renders with a
    // new Writer and the next segment must still know whether something stands before it.
    void Open(char bracket) {
        Separate();
        standard_.needsComma_ = false;
        out_.Add(bracket);
    }
    void Close(char bracket) {
        standard_.needsComma_ = true;
        out_.Add(bracket);
    }
    int Key(std::string_view key) {
        RETURN_IF_ERROR(String(key));
        standard_.needsComma_ = false;
        out_.Add(':');
        return 0;
    }
    // One of the keys that a host can mark with a prefix, which it may choose freely.
    int MarkedKey(std::string_view key) {
        // A chosen prefix may itself need an escape, so this way goes through String. Without one
        // the key is written as it is, and callers must pass keys that need none.
        if (!prefix_.empty()) {
            return Key(std::string(prefix_).append(key));
        }
        Separate();
        out_.Add("\"", key, "\":");
        standard_.needsComma_ = false;
        return 0;
    }
    int String(std::string_view text) {
        Separate();
        standard_.needsComma_ = true;
        if (IsPlain(text)) {
            out_.Add("\"", text, "\"");
            return 0;
        }
        ByteString escaped;
        const int code = ForEachRun(
            text, standard_.CodePage(), [&escaped](std::string_view run, std::uint32_t codePage) {
                return JsonDocument::EscapeString(run, codePage, true, escaped);
            });
        if (code != 0) {
            return code == kNotInCodePage.code     ? standard_.ReportToOwner(kNotInCodePage)
                   : code == kUnknownCodePage.code ? standard_.ReportToOwner(kUnknownCodePage)
                                                   : code;
        }
        out_.Add("\"", escaped.View(), "\"");
        return 0;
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

    int OnValue(const FormPart& part, std::string_view value) {
        if (part.isBinary && !standard_.HoldsAsText(value)) {
            return WriteEncoded(part, value);
        }
        // Without a definition there is no description and no null, and without isSeparate no
        // repeat flag, so the long way below would give the same text: value 00 of BEG01 becomes
        // "BEG01":{"value":"00"}.
        if (part.definition == nullptr && !part.isSeparate && prefix_.empty() && IsPlain(value)) {
            // As most values are: written at once.
            Separate();
            standard_.needsComma_ = true;
            out_.Add("\"", part.name, "\":{\"value\":\"", value, "\"}");
            return 0;
        }
        OpenPart(part);
        RETURN_IF_ERROR(WriteFlags(part));
        RETURN_IF_ERROR(MarkedKey("value"));
        if (value.empty() && part.IsNullable()) {
            out_.Add("null");
        } else {
            RETURN_IF_ERROR(String(value));
        }
        Close('}');
        return 0;
    }
    int OnCompositeStart(const FormPart& part) {
        OpenPart(part);
        // An element names its type before its flags, a component with sub-components after them.
        // The object stays open for the children until OnCompositeEnd.
        RETURN_IF_ERROR(part.isElement ? MarkedMember("type", "Composite") : 0);
        RETURN_IF_ERROR(WriteFlags(part));
        return part.isElement ? 0 : MarkedMember("type", "Composite");
    }
    int OnCompositeEnd(const FormPart&) {
        Close('}');
        return 0;
    }

private:
    int WriteEncoded(const FormPart& part, std::string_view value) {
        ByteString text;
        // Encoded first, so that a failure leaves no half-written part in the text.
        RETURN_IF_ERROR(standard_.EncodeBinary(value, text));
        OpenPart(part);
        RETURN_IF_ERROR(Key("encoding"));
        RETURN_IF_ERROR(String("base64"));
        RETURN_IF_ERROR(MarkedMember("value", text.View()));
        Close('}');
        return 0;
    }
    void Separate() {
        if (standard_.needsComma_) {
            out_.Add(',');
        }
    }
    // Names of parts are XML names, which need no escapes.
    void OpenPart(const FormPart& part) {
        Separate();
        out_.Add("\"", part.name, "\":{");
        standard_.needsComma_ = false;
    }
    int WriteFlags(const FormPart& part) {
        if (part.isSeparate) {
            // Tells a second element of the same name from a repetition of the first, which would
            // carry the same key.
            RETURN_IF_ERROR(Key("repeat"));
            RETURN_IF_ERROR(String("false"));
        }
        return Describe(part.Description());
    }

    JsonInputStandard& standard_;
    FormText& out_;
    const std::string_view prefix_;
};

int JsonInputStandard::RenderSegment(const EdiSegment& segment, ByteString& out) {
    text_.Clear();
    Writer writer(*this);
    const Envelope which = Classify(segment.Tag());
    if (which >= Envelope::TransactionTrailer && which != Envelope::None) {
        RETURN_IF_ERROR(CloseLevel(which, writer));
        return text_.MoveTo(out);
    }
    RETURN_IF_ERROR(which == Envelope::None ? StartSegment(segment, writer)
                                            : StartHeader(segment, which, writer));
    const EdiSegment* shown = &segment;
    RETURN_IF_ERROR(which == Envelope::None ? 0 : ShowHeader(shown, which));
    RETURN_IF_ERROR(
        SegmentWalk<Writer>(settings, names_, writer)
            .WriteElements(*shown, InnerTag(segment, which), BinaryElementIn(segment, which)));
    // For a header this ends only its meta object; the object of the level stays open for the
    // arrays until the trailer comes.
    writer.Close('}');
    return text_.MoveTo(out);
}

int JsonInputStandard::StartHeader(const EdiSegment& header, Envelope which, Writer& writer) {
    if (which == Envelope::InterchangeHeader) {
        // A new interchange starts from nothing: levels left from the last one are dropped without
        // their brackets.
        levels_.clear();
        needsComma_ = false;
    } else {
        // Has to come before the new level is pushed, since OpenArrayOf works on the innermost
        // one, here the parent.
        RETURN_IF_ERROR(OpenArrayOf(
            which == Envelope::GroupHeader ? Array::Groups : Array::Transactions, writer));
    }
    writer.Open('{');
    levels_.push_back({which});
    RETURN_IF_ERROR(writer.MarkedKey("meta"));
    writer.Open('{');
    RETURN_IF_ERROR(writer.MarkedMember("type", header.Tag()));
    const std::string delimiters = which == Envelope::InterchangeHeader ? DescribeDelimiters() : "";
    return delimiters.empty() ? 0 : writer.MarkedMember("delimiters", delimiters);
}

int JsonInputStandard::StartSegment(const EdiSegment& segment, Writer& writer) {
    const std::string_view tag = segment.Tag();
    // A trailer of the data becomes a member under its own tag, for which the open array is closed
    // first. Other segments are items of the segments array and have no key, so they carry their
    // tag as name.
    const bool isTrailer = IsInnerTrailer(tag);
    RETURN_IF_ERROR(OpenArrayOf(isTrailer ? Array::None : Array::Segments, writer));
    RETURN_IF_ERROR(isTrailer ? writer.Key(tag) : 0);
    writer.Open('{');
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
    // After the meta object of an interchange, the first group gets ,"functionalgroups":[ before
    // it. The second finds that array still open and adds nothing, so Open puts just a comma
    // before its bracket. With no level open, no array is written either.
    if (levels_.empty() || levels_.back().array == array) {
        return 0;
    }
    if (levels_.back().array != Array::None) {
        writer.Close(']');
    }
    levels_.back().array = array;
    if (array == Array::None) {
        return 0;
    }
    static_assert(std::size(kArrayKeys) == static_cast<std::size_t>(Array::Count));
    RETURN_IF_ERROR(writer.Key(kArrayKeys[static_cast<int>(array)]));
    writer.Open('[');
    return 0;
}

// Closes the level that the trailer belongs to, with all that is open inside it.
int JsonInputStandard::CloseLevel(Envelope trailer, Writer& writer) {
    // The trailers stand in the opposite order of their headers.
    const auto header = static_cast<Envelope>(static_cast<int>(Envelope::InterchangeTrailer) -
                                              static_cast<int>(trailer));
    const auto isWanted = [header](const OpenLevel& level) { return level.header == header; };
    // Checked before the loop below, which would otherwise run out of levels; a trailer without
    // its header writes nothing and is no error.
    if (std::none_of(levels_.begin(), levels_.end(), isWanted)) {
        return 0;
    }
    // An interchange trailer with a transaction and its group still open takes three rounds, and
    // each closes the open array and then the object. Loops are levels too and end the same way.
    for (bool found = false; !found;) {
        found = isWanted(levels_.back());
        RETURN_IF_ERROR(OpenArrayOf(Array::None, writer));
        writer.Close('}');
        levels_.pop_back();
    }
    return 0;
}

int JsonInputStandard::RenderLoopStart(std::string_view name, ByteString& out) {
    if (name == "*") {
        return 0;
    }
    Writer writer(*this);
    RETURN_IF_ERROR(OpenArrayOf(Array::Segments, writer));
    writer.Open('{');
    RETURN_IF_ERROR(writer.MarkedMember("type", "Loop"));
    RETURN_IF_ERROR(writer.Key(name));
    // The array under the loop's name counts as Segments, so that the segments and inner loops
    // that follow go right into it, without a key of their own.
    levels_.push_back({Envelope::None, Array::Segments});
    writer.Open('[');
    return text_.MoveTo(out);
}

int JsonInputStandard::RenderLoopEnd(std::string_view name, ByteString& out) {
    // The name "*" is skipped as at the start, which keeps the two paired. If a trailer has closed
    // the loop already, a header's level or none is innermost, and the late end writes nothing.
    if (name == "*" || levels_.empty() || levels_.back().header != Envelope::None) {
        return 0;
    }
    Writer writer(*this);
    levels_.pop_back();
    writer.Close(']');
    writer.Close('}');
    return text_.MoveTo(out);
}
