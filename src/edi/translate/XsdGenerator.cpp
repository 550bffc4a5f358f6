#include "edi/translate/XsdGenerator.h"

#include <algorithm>

#include "edi/engine/standards/EnvelopeDefinitions.h"
#include "edi/translate/RenamingRules.h"
#include "edi/translate/XmlNames.h"
#include "edi/translate/XsdLines.h"
#include "xml/XmlEscape.h"

using namespace xsd;

namespace {

std::string Occurrence(int minOccurs, int maxOccurs) {
    // Schemas may ask for more than they allow; XML Schema refuses that.
    const int least = std::max(maxOccurs < 1 ? minOccurs : std::min(minOccurs, maxOccurs), 0);
    return " minOccurs=\"" + std::to_string(least) + "\" maxOccurs=\"" +
           (maxOccurs < 1 ? "unbounded" : std::to_string(maxOccurs)) + "\"";
}

}  // namespace

// --- Lengths ---

XsdTypeEntry::XsdTypeEntry(int minimum, int maximum)
    : minLength(std::max(minimum, 0)),
      maxLength(maximum >= minLength && maximum >= 1 ? maximum : -1) {}

std::string XsdTypeEntry::TypeName() const {
    return "String_" + std::to_string(minLength) + "_" + std::to_string(maxLength) + "_Type";
}

std::string XsdGenerator::LengthType(const XsdTypeEntry& lengths) {
    if (lengths.IsPlain()) {
        return "xs:string";
    }
    std::string& name = typeByLengths_[lengths];
    if (name.empty()) {
        name = MakeTypeName(lengths.TypeName());
        AddLines(lengthTypes_, 2, kLengthTypeStart, {name});
        if (lengths.maxLength != -1) {
            AddLines(lengthTypes_, 2, kLengthLimits,
                     {std::to_string(lengths.minLength), std::to_string(lengths.maxLength)});
        }
        AddLines(lengthTypes_, 2, kLengthTypeEnd);
    }
    return name;
}

// --- Names ---

std::string XsdGenerator::XmlName(std::string_view name, char prefix) {
    ByteString text;
    Note(MakeXmlName(name, prefix, text));
    return std::string(text.View());
}

std::string XsdGenerator::Escaped(std::string_view text) {
    ByteString escaped;
    Note(XmlEscape(text, escaped));
    return std::string(escaped.View());
}

// Names of elements come from schema files, and may be those of other types.
std::string XsdGenerator::MakeTypeName(const std::string& wanted) {
    std::string name = wanted;
    for (int i = 2; !typeNames_.insert(name).second; ++i) {
        name = wanted + "_" + std::to_string(i);
    }
    return name;
}

// As documents have it: rules know elements by their ids, and act neither on components nor on
// names from the schema. Components without a name are counted.
std::string XsdGenerator::ElementName(const SchemaElement& element, std::string_view composite,
                                      int position) {
    std::string_view name = element.id;
    if (composite.empty() && settings_.rules != nullptr) {
        if (const std::string* newName = settings_.rules->Find(name); newName != nullptr) {
            name = *newName;
        }
        if (name.empty()) {
            return {};
        }
    }
    if (settings_.useSchemaId && !element.alias.empty()) {
        name = element.alias;
    }
    return name.empty() && !composite.empty()
               ? std::string(composite) + "." + std::to_string(position)
               : XmlName(name, kElementNamePrefix);
}

// --- Elements ---

bool XsdGenerator::Content::Claim(const std::string& name) {
    const bool isNew = names.insert(name).second;
    hasRepeatedNames = hasRepeatedNames || !isNew;
    return isNew;
}

void XsdGenerator::Content::AppendTo(std::string& out, int indent) const {
    if (!hasRepeatedNames) {
        out += lines;
        return;
    }
    // The order of equal names among the others is then free.
    AddLines(out, indent, "<xs:choice maxOccurs=\"unbounded\">\n");
    out += lines;
    AddLines(out, indent, "</xs:choice>\n");
}

XsdGenerator::Content XsdGenerator::DescribeElements(const std::vector<SchemaElement>& elements,
                                                     std::string_view composite, int indent) {
    Content content;
    int position = 0;
    for (const SchemaElement& element : elements) {
        const std::string name = ElementName(element, composite, ++position);
        if (name.empty() || !content.Claim(name)) {
            continue;
        }
        const bool isNillable =
            !element.IsComposite() && element.IsOptional() && element.minLength > 0;
        AddLines(content.lines, indent, "<xs:element name=\"$\" type=\"$\"$ $/>\n",
                 {name, TypeOf(element, name), Occurrence(element.minOccurs, element.maxOccurs),
                  isNillable ? "nillable=\"true\"" : ""});
    }
    return content;
}

const std::string& XsdGenerator::TypeOf(const SchemaElement& element, const std::string& name) {
    std::string& type = typeByElement_[{name, element.kind}];
    if (!type.empty()) {
        return type;
    }
    type = MakeTypeName(name);
    if (!element.IsComposite()) {
        const std::string base = LengthType({element.minLength, element.maxLength});
        AddLines(types_, 2, kSimpleElementType, {type, base});
        return type;
    }
    const Content components = DescribeElements(element.components, name, 6);
    AddLines(types_, 2, kCompositeStart, {type});
    components.AppendTo(types_, 6);
    AddLines(types_, 2, kCompositeEnd);
    return type;
}

// --- Segments and loops ---

void XsdGenerator::AddSegment(const SchemaSegment& segment, int minOccurs, int indent,
                              Content& out) {
    const std::string_view tag = segment.GetTag();
    const std::string* newTag =
        settings_.rules == nullptr ? nullptr : settings_.rules->Find(segment.name);
    const std::string name =
        XmlName(newTag != nullptr ? std::string_view(*newTag) : tag, kSegmentNamePrefix);
    if (segment.notUsed || name.empty() || !out.Claim(name)) {
        return;
    }
    AddLines(out.lines, indent, kNodeStart, {name, Occurrence(minOccurs, segment.maxOccurs)});
    DescribeElements(segment.Elements(), {}, indent + 6).AppendTo(out.lines, indent + 6);
    AddLines(out.lines, indent, kSegmentContentEnd);
    if (newTag != nullptr || name != tag) {
        AddLines(out.lines, indent, kSegmentName, {Escaped(tag)});
    }
    AddLines(out.lines, indent, kSegmentEnd);
}

void XsdGenerator::AddLoop(const SchemaNode& loop, int indent, Content& out) {
    const std::string name = XmlName(loop.name, kSegmentNamePrefix);
    if (loop.notUsed || name.empty() || !out.Claim(name)) {
        return;
    }
    AddLines(out.lines, indent, kNodeStart, {name, Occurrence(loop.minOccurs, loop.maxOccurs)});
    DescribeChildren(loop, 0, indent + 6).AppendTo(out.lines, indent + 6);
    AddLines(out.lines, indent, kLoopEnd);
}

XsdGenerator::Content XsdGenerator::DescribeChildren(const SchemaNode& parent, int first,
                                                     int indent) {
    Content content;
    for (int i = first; i < parent.ChildCount(); ++i) {
        const SchemaNode& child = *parent.Child(i);
        if (child.Kind() == SchemaNodeKind::Loop) {
            AddLoop(child, indent, content);
        } else if (child.Kind() == SchemaNodeKind::Segment) {
            const bool isLeftOut =
                !settings_.includeFooters &&
                settings_.standard.IsTag(Envelope::TransactionTrailer, child.GetTag());
            AddSegment(static_cast<const SchemaSegment&>(child), isLeftOut ? 0 : child.minOccurs,
                       indent, content);
        }
    }
    return content;
}

// --- Transaction sets ---

void XsdGenerator::AddTransactionSet(const SchemaTransactionSet& set, const std::string& typeName,
                                     std::string& out) {
    AddLines(out, 2, kTransactionStart, {typeName});
    const SchemaNode* header = set.Child(0);
    if (header != nullptr && header->Kind() == SchemaNodeKind::Segment) {
        AddHeader(static_cast<const SchemaSegment&>(*header), 12, out);
    }
    AddLines(out, 2, kTransactionContent);
    DescribeChildren(set, 1, 6).AppendTo(out, 6);
    AddLines(out, 2, kTransactionEnd);
}

void XsdGenerator::AddTransactionSets(const SchemaSet& schemas, std::string& out) {
    const std::string_view group = schemas.Count() > 1 ? "choice" : "sequence";
    AddLines(out, 2, "<xs:complexType name=\"transactionset\">\n  <xs:$>\n", {group});
    std::string types;
    std::set<std::string> names;
    for (int i = 0; i < schemas.Count(); ++i) {
        ByteString name;
        Note(TransactionSetName(&schemas.At(i), name));
        // Of two sets whose documents look the same, the first one counts.
        if (names.emplace(name.View()).second) {
            const std::string typeName = MakeTypeName(std::string(name.View()) + "-Type");
            AddLines(out, 6, "<xs:element name=\"$\" type=\"$\"/>\n", {name.View(), typeName});
            AddTransactionSet(schemas.At(i), typeName, types);
        }
    }
    AddLines(out, 2, "  </xs:$>\n</xs:complexType>\n", {group});
    out += types;
}

// --- Envelopes ---

void XsdGenerator::AddHeader(const SchemaSegment& header, int indent, std::string& out) {
    DescribeElements(header.Elements(), {}, indent).AppendTo(out, indent);
}

void XsdGenerator::AddTrailer(Envelope which, int indent, std::string& out) {
    const EdiStandard& standard = settings_.standard;
    const SchemaSegment* trailer = standard.GetEnvelopeDefinition(standard.Tag(which));
    if (trailer != nullptr) {
        Content content;
        AddSegment(*trailer, 0, indent, content);
        out += content.lines;
    }
}

void XsdGenerator::AddEnvelopes(std::string& out) {
    const bool isX12 = settings_.standard.Id() == StandardId::X12;
    const EnvelopeTable table = isX12 ? EnvelopeTable::X12 : EnvelopeTable::EdifactSyntax3;
    AddLines(out, 2, kInterchangeStart);
    AddHeader(*FindEnvelopeDefinition(table, isX12 ? "ISA" : "UNB", false), 14, out);
    AddLines(out, 2, kInterchangeContent, {kAnyNumber, kAnyNumber});
    AddTrailer(Envelope::InterchangeTrailer, 8, out);
    AddLines(out, 2, kInterchangeEnd);

    AddLines(out, 2, kGroupStart);
    AddHeader(*FindEnvelopeDefinition(table, isX12 ? "GS" : "UNG", false), 12, out);
    AddLines(out, 2, kGroupContent, {kAnyNumber});
    AddTrailer(Envelope::GroupTrailer, 6, out);
    AddLines(out, 2, kGroupEnd);
}

int XsdGenerator::Generate(const SchemaSet& schemas, ByteString& out) {
    std::string text;
    // A target namespace may not be empty.
    const std::string uri = Escaped(settings_.namespaceUri);
    AddLines(text, 0, kStart, {uri.empty() ? ">" : ""});
    if (!uri.empty()) {
        AddLines(text, 0, kNamespace, {uri, uri});
    }
    AddEnvelopes(text);
    AddTransactionSets(schemas, text);
    text += types_;
    text += lengthTypes_;
    text += "</xs:schema>";
    return code_ != 0 ? code_ : out.Append(text);
}
