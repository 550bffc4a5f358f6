/*
 * Generates an XML Schema for the XML form of EDI. Definitions first become trees of XsdNode, in
 * which renaming rules and settings are already applied, and the trees then become lines. While
 * lines are made, the types that elements need are collected in types_ and lengthTypes_ and shared
 * between equal elements. Generate therefore writes envelopes and transaction sets first and
 * appends the collected types last. Failures on the way are only noted, and hold back the whole
 * result at the end.
 */
#include "edi/translate/XsdGenerator.h"

#include <algorithm>
#include <climits>

#include "edi/engine/standards/EnvelopeDefinitions.h"
#include "edi/translate/RenamingRules.h"
#include "edi/translate/XmlNames.h"
#include "edi/translate/XsdLines.h"
#include "xml/XmlEscape.h"

using namespace xsd;

namespace {

// A maximum below 1 means no limit. A minimum of 3 with a maximum of 1 gives 1 and 1, and a
// negative minimum gives 0.
std::string Occurrence(int minOccurs, int maxOccurs) {
    // Schemas may ask for more than they allow; XML Schema refuses that.
    const int least = std::max(maxOccurs < 1 ? minOccurs : std::min(minOccurs, maxOccurs), 0);
    return " minOccurs=\"" + std::to_string(least) + "\" maxOccurs=\"" +
           (maxOccurs < 1 ? "unbounded" : std::to_string(maxOccurs)) + "\"";
}

XsdNode MakeNode(XsdNode::Kind kind, std::string name = {}, int minOccurs = 1, int maxOccurs = 1) {
    XsdNode node;
    node.kind = kind;
    node.name = std::move(name);
    node.minOccurs = minOccurs;
    node.maxOccurs = maxOccurs;
    return node;
}

// The sign and the decimal mark of a number do not count for its length.
XsdTypeEntry LengthsOf(const SchemaElement& element) {
    XsdTypeEntry lengths(element.minLength, element.maxLength);
    const bool isNumber =
        element.dataType == SchemaDataType::N || element.dataType == SchemaDataType::R;
    // Adds one place for each, so a number of up to 15 digits may take 17 characters. A maximum of
    // -1, which means none, stays as it is, and the upper check keeps the sum from overflowing.
    if (isNumber && lengths.maxLength > 0 && lengths.maxLength <= INT_MAX - 2) {
        lengths.maxLength += 2;
    }
    return lengths;
}

}  // namespace

// --- Lengths ---

std::string XsdGenerator::LengthType(const XsdTypeEntry& lengths) {
    if (lengths.IsPlain()) {
        return "xs:string";
    }
    // An empty name means that these lengths are new. Their type is then written once, and later
    // elements with the same lengths get its name.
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

std::string XsdGenerator::LengthTypeOrEmpty(const XsdTypeEntry& lengths) {
    // Lowering a minimum of 1 to 0 admits just the empty value in addition. With lengths of 2 to 3
    // it would also admit a single character, so those get a second type that builds on the filled
    // one. Without a maximum LengthType writes no limits anyway.
    if (lengths.minLength <= 1 || lengths.maxLength == -1) {
        return LengthType({0, lengths.maxLength});
    }
    std::string& name = typeOrEmptyByLengths_[lengths];
    if (name.empty()) {
        const std::string filled = LengthType(lengths);
        name = MakeTypeName(filled + "_OrEmpty");
        AddLines(lengthTypes_, 2, kLengthTypeOrEmpty, {name, filled});
    }
    return name;
}

// --- Names ---

std::string XsdGenerator::XmlName(std::string_view name, char prefix) {
    ByteString text;
    // After a failure callers go on with whatever text there is, since Generate gives out nothing
    // in that case.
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
    // Types for lengths, elements and transactions share this one set of names. If N1 is taken,
    // the next becomes N1_2, then N1_3.
    for (int i = 2; !typeNames_.insert(name).second; ++i) {
        name = wanted + "_" + std::to_string(i);
    }
    return name;
}

// As documents have it: a name from the schema comes before the one that a rule gave.
std::string XsdGenerator::ElementName(const SchemaElement& element, std::string_view id) {
    return XmlName(settings_.useSchemaId && !element.alias.empty() ? element.alias : id,
                   kElementNamePrefix);
}

// --- From definitions to nodes ---

// An optional composite may come with all its components empty, the required ones too.
XsdNode XsdGenerator::DescribeElement(const SchemaElement& element, std::string name,
                                      bool mayBeEmpty) {
    XsdNode node = MakeNode(element.IsComposite() ? XsdNode::Kind::Composite : XsdNode::Kind::Value,
                            std::move(name), element.minOccurs, element.maxOccurs);
    node.lengths = LengthsOf(element);
    // An empty optional value comes as nil, because its type asks for at least minLength
    // characters. With a minimum of 0 the empty text fits the type already.
    node.isNillable = !element.IsComposite() && element.IsOptional() && element.minLength > 0;
    node.mayBeEmpty = mayBeEmpty;
    int position = 0;
    for (const SchemaElement& component : element.components) {
        ++position;
        // Components without an id are named by their place, as REF04.2 for the second one in
        // REF04. The permission to be empty passes down to all levels.
        XsdNode child =
            DescribeElement(component,
                            component.id.empty() ? node.name + "." + std::to_string(position)
                                                 : ElementName(component, component.id),
                            mayBeEmpty || component.IsOptional());
        node.Add(std::move(child));
    }
    return node;
}

// Rules know elements by their ids, and do not act on components.
void XsdGenerator::DescribeElements(const SchemaSegment& segment, XsdNode& out) {
    const auto newId = [this](const SchemaElement& element) -> const std::string& {
        const std::string* id =
            settings_.rules == nullptr ? nullptr : settings_.rules->Find(element.id);
        return id == nullptr ? element.id : *id;
    };
    int count = segment.ElementCount();
    // Trailing elements that rules leave out are dropped, as none behind them needs its place
    // kept. Of five elements with 2, 4 and 5 left out, three remain, and the second stays as an
    // optional empty one.
    while (count > 0 && newId(*segment.GetElement(count - 1)).empty()) {
        --count;
    }
    std::string previous;
    for (int i = 0; i < count; ++i) {
        const SchemaElement& element = *segment.GetElement(i);
        // One that a rule leaves out stays as an empty one, to keep the places of those behind it.
        const bool isLeftOut = newId(element).empty();
        // A left-out element goes by its old id, since the new one is empty and would give no
        // name.
        std::string name = ElementName(element, isLeftOut ? element.id : newId(element));
        if (name.empty()) {
            continue;
        }
        XsdNode node = DescribeElement(
            element, name, isLeftOut || (element.IsComposite() && element.IsOptional()));
        node.minOccurs = isLeftOut ? 0 : node.minOccurs;
        // Two neighbours of one name would look like repetitions of one element. The mark makes
        // TypeOf add the repeat attribute to the second.
        node.isSeparate = name == previous;
        previous = std::move(name);
        out.Add(std::move(node));
    }
}

void XsdGenerator::DescribeSegment(const SchemaSegment& segment, int minOccurs, XsdNode& out) {
    const std::string_view tag = segment.GetTag();
    const std::string* newTag =
        settings_.rules == nullptr ? nullptr : settings_.rules->FindSegment(segment.name, tag);
    XsdNode node =
        MakeNode(XsdNode::Kind::Segment,
                 XmlName(newTag != nullptr ? std::string_view(*newTag) : tag, kSegmentNamePrefix),
                 minOccurs, segment.maxOccurs);
    if (node.name.empty()) {
        return;
    }
    // Set under the same condition as the SegmentName attribute in documents: a rule or the limits
    // of XML names changed the tag.
    if (newTag != nullptr || node.name != tag) {
        node.originalTag = tag;
    }
    DescribeElements(segment, node);
    out.Add(std::move(node));
}

void XsdGenerator::DescribeLoop(const SchemaNode& loop, XsdNode& out) {
    if (loop.name == "*") {  // documents show its children in its place
        // The children mix with those of the parent, and the loop can repeat without a mark in the
        // document, so the parent as a whole gives up its fixed order.
        out.hasFreeOrder = true;
        DescribeChildren(loop, 0, out);
        return;
    }
    XsdNode node = MakeNode(XsdNode::Kind::Loop, XmlName(loop.name, kSegmentNamePrefix),
                            loop.minOccurs, loop.maxOccurs);
    if (!node.name.empty()) {
        node.hasFreeOrder = loop.Kind() == SchemaNodeKind::Choice;
        DescribeChildren(loop, 0, node);
        out.Add(std::move(node));
    }
}

void XsdGenerator::DescribeChildren(const SchemaNode& parent, int first, XsdNode& out) {
    int position = -1;
    for (int i = first; i < parent.ChildCount(); ++i) {
        const SchemaNode& child = *parent.Child(i);
        // Skipped before its position is noted, so an unused node does not make its neighbour an
        // alternative.
        if (child.notUsed) {
            continue;
        }
        // Alternatives for one position come in any order.
        out.hasFreeOrder = out.hasFreeOrder || (position >= 0 && child.position == position);
        // Compared with the next used child only: at positions 20, 30, 30 the third one frees the
        // order.
        position = child.position;
        if (child.IsLoopOrChoice()) {
            DescribeLoop(child, out);
        } else if (child.Kind() == SchemaNodeKind::Segment) {
            const bool isLeftOut =
                !settings_.includeFooters &&
                settings_.standard.IsTag(Envelope::TransactionTrailer, child.GetTag());
            DescribeSegment(static_cast<const SchemaSegment&>(child),
                            isLeftOut ? 0 : child.minOccurs, out);
        }
    }
}

// The header in every form that documents may have.
XsdNode XsdGenerator::DescribeEnvelope(std::string_view x12Tag, std::string_view edifactTag) {
    const auto describe = [this](const SchemaSegment& definition) {
        XsdNode node = MakeNode(XsdNode::Kind::Segment);
        DescribeElements(definition, node);
        return node;
    };
    // Every standard except X12 gets the EDIFACT headers, with the definitions of syntax 3 and 4
    // merged into one.
    if (settings_.standard.Id() != StandardId::X12) {
        XsdNode node =
            describe(*FindEnvelopeDefinition(EnvelopeTable::EdifactSyntax3, edifactTag, false));
        node.Merge(
            describe(*FindEnvelopeDefinition(EnvelopeTable::EdifactSyntax4, edifactTag, false)));
        return node;
    }
    XsdNode node = describe(*FindEnvelopeDefinition(EnvelopeTable::X12, x12Tag, false));
    // GS gets its variants in any case, ISA only where the settings allow a short one.
    if (x12Tag != "ISA" || settings_.allowShortIsa) {
        node.Merge(describe(*FindEnvelopeDefinition(EnvelopeTable::X12Variants, x12Tag, false)));
    }
    return node;
}

// --- From nodes to lines ---

std::string XsdGenerator::TypeOf(const XsdNode& element) {
    // Collected apart from types_, because the components below add their own types there while
    // this one is still being put together.
    std::string lines;
    if (element.kind == XsdNode::Kind::Value) {
        AddLines(lines, 2, kValueStart,
                 {element.mayBeEmpty ? LengthTypeOrEmpty(element.lengths)
                                     : LengthType(element.lengths)});
        AddLines(lines, 8, element.isSeparate ? kRepeat : "");
        AddLines(lines, 2, kValueEnd);
    } else {
        AddLines(lines, 4, "<xs:sequence$>\n", {element.mayBeEmpty ? " minOccurs=\"0\"" : ""});
        AddChildren(element, 6, lines);
        AddLines(lines, 2, kCompositeContentEnd);
        AddLines(lines, 4, element.isSeparate ? kRepeat : "");
        AddLines(lines, 2, "</xs:complexType>\n");
    }
    // The key holds name and content. Elements alike in both share a type; if REF01 comes with
    // other lengths elsewhere, that one gets a type such as REF01_2.
    std::string& type = typeByElement_[{element.name, lines}];
    if (type.empty()) {
        type = MakeTypeName(element.name);
        AddLines(types_, 2, kTypeStart, {type});
        types_ += lines;
    }
    return type;
}

void XsdGenerator::AddNode(const XsdNode& node, int indent, std::string& out) {
    const std::string occurrence = Occurrence(node.minOccurs, node.maxOccurs);
    if (node.kind != XsdNode::Kind::Segment && node.kind != XsdNode::Kind::Loop) {
        AddLines(out, indent, "<xs:element name=\"$\" type=\"$\"$ $/>\n",
                 {node.name, node.kind == XsdNode::Kind::Anything ? "xs:anyType" : TypeOf(node),
                  occurrence, node.isNillable ? "nillable=\"true\"" : ""});
        return;
    }
    // Documents have a line end in it, also when rules leave out all that it holds.
    AddLines(out, indent, kNodeStart,
             {node.name, occurrence, node.Children().empty() ? " mixed=\"true\"" : ""});
    AddChildren(node, indent + 6, out);
    if (node.kind == XsdNode::Kind::Loop) {
        AddLines(out, indent, kLoopEnd);
        return;
    }
    AddLines(out, indent, kSegmentContentEnd);
    if (!node.originalTag.empty()) {
        AddLines(out, indent, kSegmentName, {Escaped(node.originalTag)});
    }
    AddLines(out, indent, kSegmentEnd);
}

void XsdGenerator::AddChildren(const XsdNode& parent, int indent, std::string& out) {
    // Free order is written as a choice repeated without limit, so the schema then accepts
    // documents in which a required child is missing. Without children there is no choice, for an
    // empty one would match nothing.
    const bool isChoice = parent.hasFreeOrder && !parent.Children().empty();
    AddLines(out, indent, isChoice ? "<xs:choice maxOccurs=\"unbounded\">\n" : "");
    for (const XsdNode& child : parent.Children()) {
        AddNode(child, indent, out);
    }
    AddLines(out, indent, isChoice ? "</xs:choice>\n" : "");
}

// --- Transaction sets ---

void XsdGenerator::AddTransactionSet(const SchemaTransactionSet& set, const std::string& typeName,
                                     std::string& out) {
    AddLines(out, 2, kTransactionStart, {typeName});
    const SchemaNode* first = set.Child(0);
    // The first child is the header. Its elements go into Meta, so they are described without the
    // segment around them, and the content below starts at child 1.
    if (first != nullptr && first->Kind() == SchemaNodeKind::Segment) {
        XsdNode header;
        DescribeElements(static_cast<const SchemaSegment&>(*first), header);
        AddChildren(header, 12, out);
    }
    AddLines(out, 2, kTransactionContent);
    XsdNode content;
    DescribeChildren(set, 1, content);
    AddChildren(content, 6, out);
    AddLines(out, 2, kTransactionEnd);
}

void XsdGenerator::AddTransactionSets(const SchemaSet& schemas, std::string& out) {
    const std::string_view group = schemas.Count() > 1 ? "choice" : "sequence";
    AddLines(out, 2, "<xs:complexType name=\"transactionset\">\n  <xs:$>\n", {group});
    // Holds the types back until the complexType opened above is closed, as named types cannot be
    // nested in it.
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

void XsdGenerator::AddTrailer(Envelope which, int indent, std::string& out) {
    const EdiStandard& standard = settings_.standard;
    const SchemaSegment* trailer = standard.GetEnvelopeDefinition(standard.Tag(which));
    if (trailer != nullptr) {
        // The extra node only takes up the segment, so that AddChildren can write it. A minimum of
        // 0 makes the trailer optional whatever its definition says.
        XsdNode content;
        DescribeSegment(*trailer, 0, content);
        AddChildren(content, indent, out);
    }
}

void XsdGenerator::AddEnvelopes(std::string& out) {
    const bool isX12 = settings_.standard.Id() == StandardId::X12;
    AddLines(out, 2, kInterchangeStart);
    AddChildren(DescribeEnvelope("ISA", "UNB"), 14, out);
    AddLines(out, 2, kInterchangeContent);
    AddLines(out, 2, isX12 ? kAcknowledgments : "");
    AddLines(out, 2, kInterchangeLevels, {kAnyNumber, kAnyNumber});
    AddTrailer(Envelope::InterchangeTrailer, 8, out);
    AddLines(out, 2, kInterchangeEnd);

    AddLines(out, 2, kGroupStart);
    AddChildren(DescribeEnvelope("GS", "UNG"), 12, out);
    AddLines(out, 2, kGroupContent, {kAnyNumber});
    AddTrailer(Envelope::GroupTrailer, 6, out);
    AddLines(out, 2, kGroupEnd);
}

int XsdGenerator::Generate(const SchemaSet& schemas, ByteString& out) {
    std::string text;
    // A target namespace may not be empty.
    const std::string uri = Escaped(settings_.namespaceUri);
    // Without a namespace the start tag is closed here; otherwise kNamespace goes on with it.
    AddLines(text, 0, kStart, {uri.empty() ? ">" : ""});
    if (!uri.empty()) {
        AddLines(text, 0, kNamespace, {uri, uri});
    }
    AddEnvelopes(text);
    AddTransactionSets(schemas, text);
    // Filled by the calls above, so they cannot be appended earlier. XML Schema allows types to be
    // defined behind their use.
    text += types_;
    text += lengthTypes_;
    text += "</xs:schema>";
    // A noted failure comes first, and then nothing is appended to the output.
    return code_ != 0 ? code_ : out.Append(text);
}
