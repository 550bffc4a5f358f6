// Segments in the XML form.
#include "edi/translate/SegmentWalk.h"
#include "edi/translate/XmlInputStandard.h"
#include "xml/XmlEscape.h"

namespace {

constexpr std::string_view kSchemaInstance = "http://www.w3.org/2001/XMLSchema-instance";
using Comments = EdiFormSettings::XmlComments;

template <class... Texts>
int AppendAll(ByteString& out, const Texts&... texts) {
    int code = 0;
    (void)((code = out.Append(std::string_view(texts)), code == 0) && ...);
    return code;
}

int AppendAttribute(std::string_view name, std::string_view value, ByteString& out) {
    RETURN_IF_ERROR(AppendAll(out, " ", name, "=\""));
    RETURN_IF_ERROR(XmlEscape(value, out));
    return out.AppendChar('"');
}

// A comment must neither contain two hyphens in a row nor end with one.
int AppendCommentText(std::string_view text, ByteString& out) {
    for (std::size_t hyphen = text.find('-'); hyphen != std::string_view::npos;
         hyphen = text.find('-')) {
        RETURN_IF_ERROR(XmlEscape(text.substr(0, hyphen + 1), out));
        text.remove_prefix(hyphen + 1);
        if (text.empty() || text.front() == '-') {
            RETURN_IF_ERROR(out.AppendChar(' '));
        }
    }
    return XmlEscape(text, out);
}

class XmlSink {
public:
    XmlSink(const EdiFormSettings& settings, ByteString& out) : settings_(settings), out_(out) {}

    // Before a tag, and inside one.
    int WriteComment(std::string_view description) {
        if (settings_.xmlComments != Comments::Comments || description.empty()) {
            return 0;
        }
        RETURN_IF_ERROR(AppendAll(out_, "<!--"));
        RETURN_IF_ERROR(AppendCommentText(description, out_));
        return AppendAll(out_, "-->", settings_.suffix);
    }
    int WriteDescription(std::string_view description) {
        return settings_.xmlComments != Comments::Attributes || description.empty()
                   ? 0
                   : AppendAttribute("desc", description, out_);
    }

    int OnValue(const FormPart& part, std::string_view value) {
        RETURN_IF_ERROR(Describe(part));
        RETURN_IF_ERROR(AppendAll(out_, "<", part.name, part.isSeparate ? kSeparate : ""));
        RETURN_IF_ERROR(DescribeInTag(part));
        if (part.isElement && value.empty()) {
            const SchemaElement* definition = part.definition;
            const bool isNil =
                definition != nullptr && definition->IsOptional() && definition->minLength >= 1;
            return AppendAll(out_, isNil ? " xsi:nil=\"true\"" : "", "/>", settings_.suffix);
        }
        RETURN_IF_ERROR(out_.AppendChar('>'));
        RETURN_IF_ERROR(part.definition == nullptr || part.definition->codes == nullptr
                            ? XmlEscape(value, out_)
                            : WriteCode(*part.definition, value));
        return AppendAll(out_, "</", part.name, ">", settings_.suffix);
    }

    int OnCompositeStart(const FormPart& part) {
        constexpr std::string_view kComposite = " type=\"Composite\"";
        RETURN_IF_ERROR(Describe(part));
        RETURN_IF_ERROR(AppendAll(out_, "<", part.name, part.isElement ? kComposite : "",
                                  part.isSeparate ? kSeparate : ""));
        RETURN_IF_ERROR(DescribeInTag(part));
        return AppendAll(out_, part.isElement ? "" : kComposite, ">", settings_.suffix);
    }

    int OnCompositeEnd(const FormPart& part) {
        return AppendAll(out_, "</", part.name, ">", settings_.suffix);
    }

private:
    static constexpr std::string_view kSeparate = " repeat=\"false\"";

    int Describe(const FormPart& part) {
        return part.definition == nullptr ? 0 : WriteComment(part.definition->description);
    }
    int DescribeInTag(const FormPart& part) {
        return part.definition == nullptr ? 0 : WriteDescription(part.definition->description);
    }

    int WriteCode(const SchemaElement& definition, std::string_view value) {
        const bool asComment = settings_.xmlComments == Comments::Comments;
        const std::string_view description =
            asComment || settings_.expandCodes ? definition.codes->Describe(value) : "";
        if (asComment && !description.empty()) {
            RETURN_IF_ERROR(AppendAll(out_, "<!--"));
            RETURN_IF_ERROR(AppendCommentText(description, out_));
            RETURN_IF_ERROR(AppendAll(out_, "-->"));
        }
        if (!settings_.expandCodes || description.empty()) {
            return XmlEscape(value, out_);
        }
        RETURN_IF_ERROR(AppendAll(out_, "<Code>"));
        RETURN_IF_ERROR(XmlEscape(value, out_));
        RETURN_IF_ERROR(AppendAll(out_, "</Code><Value>"));
        RETURN_IF_ERROR(XmlEscape(description, out_));
        return AppendAll(out_, "</Value>");
    }

    const EdiFormSettings& settings_;
    ByteString& out_;
};

}  // namespace

int XmlInputStandard::RenderSegment(const EdiSegment& segment, ByteString& out) {
    const Envelope which = Classify(segment.Tag());
    if (which >= Envelope::TransactionTrailer && which != Envelope::None) {
        return RenderLevelEnd(which, out);
    }
    std::string_view name = "Meta";
    bool hasElements = true;
    RETURN_IF_ERROR(which == Envelope::None ? RenderSegmentStart(segment, name, out)
                                            : RenderLevelStart(segment, which, hasElements, out));
    if (!hasElements) {
        return 0;
    }
    XmlSink sink(settings, out);
    RETURN_IF_ERROR(SegmentWalk<XmlSink>(settings, sink).WriteElements(segment, InnerTag(segment)));
    return AppendAll(out, "</", name, ">");
}

int XmlInputStandard::RenderSegmentStart(const EdiSegment& segment, std::string_view& name,
                                         ByteString& out) {
    const std::string_view tag = segment.Tag();
    segmentName_.Clear();
    RETURN_IF_ERROR(MakeXmlName(tag, kSegmentNamePrefix, segmentName_));
    name = segmentName_.View();
    const std::string_view originalTag = !segment.SegmentName().empty() ? segment.SegmentName()
                                         : name != tag                  ? tag
                                                                        : std::string_view();
    const SchemaSegment* definition = segment.Definition();
    const std::string_view description =
        definition == nullptr ? std::string_view() : std::string_view(definition->notes);
    XmlSink sink(settings, out);
    RETURN_IF_ERROR(sink.WriteComment(description));
    RETURN_IF_ERROR(AppendAll(out, "<", name, " type=\"Segment\""));
    if (!originalTag.empty()) {
        RETURN_IF_ERROR(AppendAttribute("SegmentName", originalTag, out));
    }
    RETURN_IF_ERROR(sink.WriteDescription(description));
    return AppendAll(out, ">", settings.suffix);
}

int XmlInputStandard::RenderLevelStart(const EdiSegment& header, Envelope which, bool& hasElements,
                                       ByteString& out) {
    const std::string_view suffix = settings.suffix;
    if (which == Envelope::InterchangeHeader) {
        RETURN_IF_ERROR(AppendAll(out, "<Interchange"));
        ByteString delimiters;
        RETURN_IF_ERROR(DescribeDelimiters(delimiters));
        if (!delimiters.IsEmpty()) {
            RETURN_IF_ERROR(AppendAttribute("Delimiters", delimiters.View(), out));
        }
        if (!NamespaceUri().IsEmpty()) {
            RETURN_IF_ERROR(AppendAttribute("xmlns", NamespaceUri().View(), out));
        }
        RETURN_IF_ERROR(AppendAttribute("xmlns:xsi", kSchemaInstance, out));
        const EdiStandard* inner = GetInnerStandard();
        hasElements = inner == nullptr || inner->HasHeaderInData();
        if (!hasElements) {
            return out.AppendChar('>');
        }
    } else if (which == Envelope::GroupHeader) {
        RETURN_IF_ERROR(AppendAll(out, "<FunctionalGroup"));
    } else {
        transactionName_.Clear();
        RETURN_IF_ERROR(FindTransactionSetName(header.Definition(), transactionName_));
        RETURN_IF_ERROR(AppendAll(out, "<TransactionSet>", suffix, "<", transactionName_.View(),
                                  " type=\"TransactionSet\""));
    }
    return AppendAll(out, ">", suffix, "<Meta>", suffix);
}

int XmlInputStandard::RenderLevelEnd(Envelope which, ByteString& out) {
    if (which == Envelope::TransactionTrailer && !transactionName_.IsEmpty()) {
        RETURN_IF_ERROR(AppendAll(out, "</", transactionName_.View(), ">", settings.suffix));
        transactionName_.Clear();
    }
    return AppendAll(out, "<", Tag(which), ">");
}

int XmlInputStandard::RenderLoopStart(std::string_view name, ByteString& out) {
    if (name == "*") {
        return 0;
    }
    RETURN_IF_ERROR(out.AppendChar('<'));
    RETURN_IF_ERROR(MakeXmlName(name, kSegmentNamePrefix, out));
    return AppendAll(out, " type=\"Loop\">");
}

int XmlInputStandard::RenderLoopEnd(std::string_view name, ByteString& out) {
    if (name == "*") {
        return 0;
    }
    RETURN_IF_ERROR(AppendAll(out, "</"));
    RETURN_IF_ERROR(MakeXmlName(name, kSegmentNamePrefix, out));
    return out.AppendChar('>');
}
