// Segments in the XML form.
#include "edi/translate/XmlInputStandard.h"
#include "xml/XmlEscape.h"

namespace {

constexpr std::string_view kSchemaInstance = "http://www.w3.org/2001/XMLSchema-instance";
using Comments = EdiFormSettings::XmlComments;

}  // namespace

// Writes markup, and the elements that a SegmentWalk finds.
class XmlInputStandard::Writer {
public:
    Writer(const EdiFormSettings& settings, FormText& out)
        : settings_(settings), suffix_(settings.suffix), out_(out) {}

    template <class... Texts>
    [[gnu::always_inline]] void Add(const Texts&... texts) {
        out_.Add(texts...);
    }
    // Ends a line of the document.
    template <class... Texts>
    [[gnu::always_inline]] void AddLine(const Texts&... texts) {
        out_.Add(texts..., suffix_);
    }
    void AddEscaped(std::string_view text) {
        while (true) {
            const std::size_t plain = PlainXmlLength(text);
            out_.Add(text.substr(0, plain));
            if (plain == text.size()) {
                return;
            }
            out_.Add(XmlEntityOf(text[plain]));
            text.remove_prefix(plain + 1);
        }
    }
    void AddAttribute(std::string_view name, std::string_view value) {
        out_.Add(" ", name, "=\"");
        AddEscaped(value);
        out_.Add('"');
    }

    // Descriptions stand in a comment before the tag, or inside the tag.
    void DescribeBefore(std::string_view description) {
        if (settings_.xmlComments == Comments::Comments && !description.empty()) {
            AddComment(description);
            out_.Add(suffix_);
        }
    }
    void DescribeInside(std::string_view description) {
        if (settings_.xmlComments == Comments::Attributes && !description.empty()) {
            AddAttribute("desc", description);
        }
    }

    int OnValue(const FormPart& part, std::string_view value) {
        const SchemaElement* definition = part.definition;
        if (definition == nullptr && !part.isSeparate && !value.empty() &&
            PlainXmlLength(value) == value.size()) {
            // As most values are: written at once.
            AddLine("<", part.name, ">", value, "</", part.name, ">");
            return 0;
        }
        DescribeBefore(part.Description());
        out_.Add("<", part.name);
        if (part.isSeparate) {
            out_.Add(kSeparate);
        }
        DescribeInside(part.Description());
        if (part.isElement && value.empty()) {
            AddLine(part.IsNullable() ? kNil : "", "/>");
            return 0;
        }
        out_.Add('>');
        if (definition == nullptr || definition->codes == nullptr) {
            AddEscaped(value);
        } else {
            AddCode(*definition, value);
        }
        AddLine("</", part.name, ">");
        return 0;
    }

    int OnCompositeStart(const FormPart& part) {
        DescribeBefore(part.Description());
        out_.Add("<", part.name, part.isElement ? kComposite : "",
                 part.isSeparate ? kSeparate : "");
        DescribeInside(part.Description());
        AddLine(part.isElement ? "" : kComposite, ">");
        return 0;
    }

    int OnCompositeEnd(const FormPart& part) {
        AddLine("</", part.name, ">");
        return 0;
    }

private:
    static constexpr std::string_view kSeparate = " repeat=\"false\"";
    static constexpr std::string_view kComposite = " type=\"Composite\"";
    static constexpr std::string_view kNil = " xsi:nil=\"true\"";

    // A comment must neither contain two hyphens in a row nor end with one.
    void AddComment(std::string_view text) {
        out_.Add("<!--");
        for (std::size_t i = text.find('-'); i != std::string_view::npos; i = text.find('-')) {
            AddEscaped(text.substr(0, i + 1));
            text.remove_prefix(i + 1);
            if (text.empty() || text.front() == '-') {
                out_.Add(' ');
            }
        }
        AddEscaped(text);
        out_.Add("-->");
    }

    void AddCode(const SchemaElement& definition, std::string_view value) {
        const bool asComment = settings_.xmlComments == Comments::Comments;
        const std::string_view description =
            asComment || settings_.expandCodes ? definition.codes->Describe(value) : "";
        if (asComment && !description.empty()) {
            AddComment(description);
        }
        const bool expand = settings_.expandCodes && !description.empty();
        out_.Add(expand ? "<Code>" : "");
        AddEscaped(value);
        if (expand) {
            out_.Add("</Code><Value>");
            AddEscaped(description);
            out_.Add("</Value>");
        }
    }

    const EdiFormSettings& settings_;
    const std::string_view suffix_;
    FormText& out_;
};

int XmlInputStandard::RenderSegment(const EdiSegment& segment, ByteString& out) {
    text_.Clear();
    Writer writer(settings, text_);
    const Envelope which = Classify(segment.Tag());
    if (which >= Envelope::TransactionTrailer && which != Envelope::None) {
        EndLevel(which, writer);
        return text_.MoveTo(out);
    }
    std::string_view name = "Meta";
    bool hasElements = true;
    RETURN_IF_ERROR(which == Envelope::None ? StartSegment(segment, name, writer)
                                            : StartLevel(segment, which, hasElements, writer));
    if (hasElements) {
        RETURN_IF_ERROR(SegmentWalk<Writer>(settings, names_, writer)
                            .WriteElements(segment, InnerTag(segment, which)));
        writer.Add("</", name, ">");
    }
    return text_.MoveTo(out);
}

int XmlInputStandard::StartSegment(const EdiSegment& segment, std::string_view& name,
                                   Writer& writer) {
    const std::string_view tag = segment.Tag();
    name = tag;
    RETURN_IF_ERROR(UseXmlName(name, kSegmentNamePrefix, segmentName_));
    const std::string_view originalTag = !segment.SegmentName().empty() ? segment.SegmentName()
                                         : name != tag                  ? tag
                                                                        : std::string_view();
    const SchemaSegment* definition = segment.Definition();
    const std::string_view description =
        definition == nullptr ? std::string_view() : std::string_view(definition->notes);
    writer.DescribeBefore(description);
    writer.Add("<", name, " type=\"Segment\"");
    if (!originalTag.empty()) {
        writer.AddAttribute("SegmentName", originalTag);
    }
    writer.DescribeInside(description);
    writer.AddLine(">");
    return 0;
}

int XmlInputStandard::StartLevel(const EdiSegment& header, Envelope which, bool& hasElements,
                                 Writer& writer) {
    if (which == Envelope::InterchangeHeader) {
        writer.Add("<Interchange");
        ByteString delimiters;
        RETURN_IF_ERROR(DescribeDelimiters(delimiters));
        if (!delimiters.IsEmpty()) {
            writer.AddAttribute("Delimiters", delimiters.View());
        }
        if (!NamespaceUri().IsEmpty()) {
            writer.AddAttribute("xmlns", NamespaceUri().View());
        }
        writer.AddAttribute("xmlns:xsi", kSchemaInstance);
        const EdiStandard* inner = GetInnerStandard();
        hasElements = inner == nullptr || inner->HasHeaderInData();
        if (!hasElements) {
            writer.Add(">");
            return 0;
        }
    } else if (which == Envelope::GroupHeader) {
        writer.Add("<FunctionalGroup");
    } else {
        transactionName_.Clear();
        RETURN_IF_ERROR(FindTransactionSetName(header.Definition(), transactionName_));
        writer.AddLine("<TransactionSet>");
        writer.Add("<", transactionName_.View(), " type=\"TransactionSet\"");
    }
    writer.AddLine(">");
    writer.AddLine("<Meta>");
    return 0;
}

void XmlInputStandard::EndLevel(Envelope trailer, Writer& writer) {
    if (trailer == Envelope::TransactionTrailer && !transactionName_.IsEmpty()) {
        writer.AddLine("</", transactionName_.View(), ">");
        transactionName_.Clear();
    }
    writer.Add("<", Tag(trailer), ">");
}

int XmlInputStandard::RenderLoopStart(std::string_view name, ByteString& out) {
    if (name == "*") {
        return 0;
    }
    RETURN_IF_ERROR(out.AppendChar('<'));
    RETURN_IF_ERROR(MakeXmlName(name, kSegmentNamePrefix, out));
    return out.Append(" type=\"Loop\">");
}

int XmlInputStandard::RenderLoopEnd(std::string_view name, ByteString& out) {
    if (name == "*") {
        return 0;
    }
    RETURN_IF_ERROR(out.Append("</"));
    RETURN_IF_ERROR(MakeXmlName(name, kSegmentNamePrefix, out));
    return out.AppendChar('>');
}
