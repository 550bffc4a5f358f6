// Segments in the XML form.
#include "edi/translate/FormCharacters.h"
#include "edi/translate/XmlInputStandard.h"
#include "platform/text/utf8.h"
#include "xml/XmlEscape.h"

namespace {

constexpr std::string_view kSchemaInstance = "http://www.w3.org/2001/XMLSchema-instance";
using Comments = EdiFormSettings::XmlComments;

constexpr Failure kNotInXml{1099, "A value contains a control character that XML cannot hold."};

// Bytes that may be written as they are. A text made of nothing else skips both the escaping and
// the look at its code page.
constexpr PlainBytes kPlainBytes("<>&'\"");

bool IsPlain(std::string_view text) {
    return kPlainBytes.HasAllOf(text);
}

}  // namespace

// Writes markup, and the elements that a SegmentWalk finds.
class XmlInputStandard::Writer {
public:
    explicit Writer(XmlInputStandard& standard)
        : standard_(standard),
          settings_(standard.settings),
          suffix_(settings_.suffix),
          out_(standard.text_) {}

    // The first failure of all that was added.
    int Result() const { return code_; }

    template <class... Texts>
    [[gnu::always_inline]] void Add(const Texts&... texts) {
        out_.Add(texts...);
    }
    // Ends a line of the document.
    template <class... Texts>
    [[gnu::always_inline]] void AddLine(const Texts&... texts) {
        out_.Add(texts..., suffix_);
    }
    void AddEscaped(std::string_view text, bool isAttribute = false) {
        if (IsPlain(text)) {
            out_.Add(text);
            return;
        }
        // Each run comes with its own code page: UTF-8 is kept, and text in others is converted
        // character by character.
        const int code = ForEachRun(text, standard_.CodePage(),
                                    [&](std::string_view run, std::uint32_t codePage) {
                                        return codePage == platform::kUtf8CodePage
                                                   ? AddUtf8(run, isAttribute)
                                                   : AddConverted(run, codePage, isAttribute);
                                    });
        // The failure for a control character arrives here too and would be taken for
        // kNotInCodePage. Fail keeps the first one, so the more exact report stays.
        if (code != 0) {
            (void)Fail(code == kOutOfMemory.code       ? kOutOfMemory
                       : code == kUnknownCodePage.code ? kUnknownCodePage
                                                       : kNotInCodePage);
        }
    }
    void AddAttribute(std::string_view name, std::string_view value) {
        out_.Add(" ", name, "=\"");
        AddEscaped(value, true);
        out_.Add('"');
    }

    // Descriptions stand in a comment before the tag, or inside the tag.
    void DescribeBefore(std::string_view description) {
        if (settings_.xmlComments == Comments::Comments && !description.empty()) {
            AddComment(description);
            out_.Add(suffix_);
        }
    }
    // Callers use this together with DescribeBefore; the setting lets at most one of the two
    // write.
    void DescribeInside(std::string_view description) {
        if (settings_.xmlComments == Comments::Attributes && !description.empty()) {
            AddAttribute("desc", description);
        }
    }

    int OnValue(const FormPart& part, std::string_view value) {
        const SchemaElement* definition = part.definition;
        // Such bytes bypass the escaping and the descriptions: base64 contains nothing that XML
        // would need escaped.
        if (part.isBinary && !standard_.HoldsAsText(value)) {
            return WriteEncoded(part, value);
        }
        // The short way needs all these conditions: a definition may bring a description or codes,
        // a separate part needs its attribute, an empty value may become nil, and other bytes need
        // escaping.
        if (definition == nullptr && !part.isSeparate && !value.empty() && IsPlain(value)) {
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
        // An empty element closes itself and, if it may be null, says so with xsi:nil. Other empty
        // parts go on and get a start and an end tag with nothing between.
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
        // The type attribute has two places, of which one is used: an element has it first, any
        // other part last, behind repeat and desc.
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

    int WriteEncoded(const FormPart& part, std::string_view value) {
        ByteString text;
        RETURN_IF_ERROR(standard_.EncodeBinary(value, text));
        AddLine("<", part.name, " encoding=\"base64\">", text.View(), "</", part.name, ">");
        return 0;
    }

    // UTF-8 stays as it is, for that is what a document without declaration is read as.
    int AddUtf8(std::string_view text, bool isAttribute) {
        // These are U+FFFE and U+FFFF, which XML excludes. The loop below would miss them, as it
        // looks only at bytes under 0x7F.
        if (text.find("\xEF\xBF\xBE") != text.npos || text.find("\xEF\xBF\xBF") != text.npos) {
            return Fail(kNotInXml);
        }
        std::size_t added = 0;
        // Copies whole stretches between the bytes that need care; added is the first byte not yet
        // written. For a&b it writes a at i = 1, then the entity, sets added to 2, and the b
        // follows behind the loop.
        for (std::size_t i = 0; i < text.size(); ++i) {
            const auto byte = static_cast<unsigned char>(text[i]);
            if (byte < 0x7F && !kPlainBytes.Has(byte)) {
                out_.Add(text.substr(added, i - added));
                RETURN_IF_ERROR(AddCharacter(byte, isAttribute));
                added = i + 1;
            }
        }
        out_.Add(text.substr(added));
        return 0;
    }

    int AddConverted(std::string_view text, std::uint32_t codePage, bool isAttribute) {
        ByteString wide;
        RETURN_IF_ERROR(wide.AssignAsWideN(text, codePage));
        const std::u16string_view units = wide.WideView();
        for (std::size_t i = 0; i < units.size(); ++i) {
            std::uint32_t character = units[i];
            // A pair has to become one character, since XML allows no reference to half of it:
            // D83D and DE00 give 0x1F600, written as reference 128512.
            if (platform::IsHighSurrogate(character) && i + 1 < units.size()) {
                character = platform::JoinSurrogates(character, units[++i]);
            }
            RETURN_IF_ERROR(AddCharacter(character, isAttribute));
        }
        return 0;
    }

    // Readers make a line feed of a CR, and in attributes a blank of tabs and line ends.
    int AddCharacter(std::uint32_t character, bool isAttribute) {
        const bool isSpacing = character == '\t' || character == '\n';
        if ((character < ' ' && !isSpacing && character != '\r') || character == 0xFFFE ||
            character == 0xFFFF) {
            return Fail(kNotInXml);
        }
        // Numeric references keep converted text in ASCII, whatever encoding a reader assumes: an
        // ö from code page 1252 is written as reference 246.
        if (character >= 0x7F || character == '\r' || (isSpacing && isAttribute)) {
            out_.Add("&#", std::to_string(character), ";");
        } else if (isSpacing || kPlainBytes.Has(character)) {
            out_.Add(static_cast<char>(character));
        } else {
            out_.Add(XmlEntityOf(static_cast<char>(character)));
        }
        return 0;
    }

    // Reports once per writer: later failures return the first code and are not passed on.
    int Fail(const Failure& failure) {
        code_ = code_ != 0 ? code_ : standard_.ReportToOwner(failure);
        return code_;
    }

    // A comment must neither contain two hyphens in a row nor end with one.
    void AddComment(std::string_view text) {
        out_.Add("<!--");
        // Puts a blank behind a hyphen that another one or the end follows. For a--b- it writes
        // a-, a blank, -b- and a blank: the first hyphen meets the second, the last one meets the
        // end.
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
        // A code without a description is written bare even when expanding, so an element holds
        // either Code and Value or plain text.
        const bool expand = settings_.expandCodes && !description.empty();
        out_.Add(expand ? "<Code>" : "");
        AddEscaped(value);
        if (expand) {
            out_.Add("</Code><Value>");
            AddEscaped(description);
            out_.Add("</Value>");
        }
    }

    const XmlInputStandard& standard_;
    const EdiFormSettings& settings_;
    const std::string_view suffix_;
    FormText& out_;
    int code_ = 0;
};

int XmlInputStandard::RenderSegment(const EdiSegment& segment, ByteString& out) {
    text_.Clear();
    Writer writer(*this);
    const Envelope which = Classify(segment.Tag());
    // Relies on the order in Envelope, where the trailers stand from TransactionTrailer on. None
    // is excluded by itself, because ordinary segments must not end a level.
    if (which >= Envelope::TransactionTrailer && which != Envelope::None) {
        EndLevel(which, writer);
        return text_.MoveTo(out);
    }
    // A header's elements go into the Meta element that StartLevel opens. For other segments
    // StartSegment puts their own name here.
    std::string_view name = "Meta";
    bool hasElements = true;
    RETURN_IF_ERROR(which == Envelope::None ? StartSegment(segment, name, writer)
                                            : StartLevel(segment, which, hasElements, writer));
    if (hasElements) {
        const EdiSegment* shown = &segment;
        RETURN_IF_ERROR(which == Envelope::None ? 0 : ShowHeader(shown, which));
        RETURN_IF_ERROR(
            SegmentWalk<Writer>(settings, names_, writer)
                .WriteElements(*shown, InnerTag(segment, which), BinaryElementIn(segment, which)));
        writer.Add("</", name, ">");
    }
    // AddEscaped returns nothing, so a value that could not be written shows only here. Asking
    // before MoveTo keeps the incomplete text from the caller's output.
    RETURN_IF_ERROR(writer.Result());
    return text_.MoveTo(out);
}

int XmlInputStandard::StartSegment(const EdiSegment& segment, std::string_view& name,
                                   Writer& writer) {
    const std::string_view tag = segment.Tag();
    name = tag;
    // The name views either the tag or segmentName_. RenderSegment needs it again for the end tag,
    // so that buffer must not change before then.
    RETURN_IF_ERROR(UseXmlName(name, kSegmentNamePrefix, segmentName_));
    // The attribute keeps what the name lost: the segment's own SegmentName if it has one, else
    // the tag if the name differs from it. A tag 9A without one gives the name S9A and the
    // attribute 9A.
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
        const std::string delimiters = DescribeDelimiters();
        if (!delimiters.empty()) {
            writer.AddAttribute("Delimiters", delimiters);
        }
        if (!NamespaceUri().IsEmpty()) {
            writer.AddAttribute("xmlns", NamespaceUri().View());
        }
        // Declares the prefix that nil elements use anywhere below.
        writer.AddAttribute("xmlns:xsi", kSchemaInstance);
        const EdiStandard* inner = GetInnerStandard();
        // Without a header in the data there is nothing for Meta to hold, so neither its start nor
        // its end is written.
        hasElements = inner == nullptr || inner->HasHeaderInData();
        if (!hasElements) {
            writer.Add(">");
            return 0;
        }
    } else if (which == Envelope::GroupHeader) {
        writer.Add("<FunctionalGroup");
    } else {
        // Kept in a member because the trailer comes in a later call and has to close the element
        // by the same name.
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
    // The inner element closes before the one around it. The name is empty if no transaction
    // header was rendered since the last trailer, and then there is nothing to close.
    if (trailer == Envelope::TransactionTrailer && !transactionName_.IsEmpty()) {
        writer.AddLine("</", transactionName_.View(), ">");
        transactionName_.Clear();
    }
    writer.Add("<", Tag(trailer), ">");
}

int XmlInputStandard::RenderLoopStart(std::string_view name, ByteString& out) {
    // Nothing marks this loop in the document. RenderLoopEnd has to skip it as well, or the tags
    // would not match.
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
    // Converts the name with the same prefix as RenderLoopStart, since nothing is remembered
    // between the two calls: 2000A closes as S2000A.
    RETURN_IF_ERROR(out.Append("</"));
    RETURN_IF_ERROR(MakeXmlName(name, kSegmentNamePrefix, out));
    return out.AppendChar('>');
}
