// The XML Schema of the XML form of EDI, for the transaction sets that a translator has loaded.
//
// It accepts the XML of every document that has no findings. Elements and composites become global
// types under their own names, with a number where one name has several forms. Loops and segments
// are described where they stand.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "edi/engine/standards/EdiStandard.h"
#include "edi/schema/SchemaSet.h"
#include "edi/translate/XsdModel.h"

class RenamingRules;

// What the translator does to documents. All is borrowed.
struct XsdSettings {
    const EdiStandard& standard;  // of the EDI side
    std::string_view namespaceUri;
    bool useSchemaId = false;
    bool includeFooters = true;
    bool allowShortIsa = false;
    const RenamingRules* rules = nullptr;  // null for none
};

// Serves one schema.
class XsdGenerator {
public:
    explicit XsdGenerator(const XsdSettings& settings) : settings_(settings) {}

    // Appends the text, which has no line end after its last line.
    [[nodiscard]] int Generate(const SchemaSet& schemas, ByteString& out);

private:
    // --- From definitions to nodes ---
    XsdNode DescribeEnvelope(std::string_view x12Tag, std::string_view edifactTag);
    void DescribeChildren(const SchemaNode& parent, int first, XsdNode& out);
    void DescribeLoop(const SchemaNode& loop, XsdNode& out);
    void DescribeSegment(const SchemaSegment& segment, int minOccurs, XsdNode& out);
    void DescribeElements(const SchemaSegment& segment, XsdNode& out);
    XsdNode DescribeElement(const SchemaElement& element, std::string name, bool mayBeEmpty);
    std::string ElementName(const SchemaElement& element, std::string_view id);

    // --- From nodes to lines ---
    void AddEnvelopes(std::string& out);
    void AddTrailer(Envelope which, int indent, std::string& out);
    void AddTransactionSets(const SchemaSet& schemas, std::string& out);
    void AddTransactionSet(const SchemaTransactionSet& set, const std::string& typeName,
                           std::string& out);
    void AddChildren(const XsdNode& parent, int indent, std::string& out);
    void AddNode(const XsdNode& node, int indent, std::string& out);
    // These define the type when it is first asked for.
    std::string TypeOf(const XsdNode& element);
    std::string LengthType(const XsdTypeEntry& lengths);
    std::string LengthTypeOrEmpty(const XsdTypeEntry& lengths);

    std::string MakeTypeName(const std::string& wanted);
    std::string XmlName(std::string_view name, char prefix);
    std::string Escaped(std::string_view text);

    void Note(int code) { code_ = code_ != 0 ? code_ : code; }

    const XsdSettings& settings_;
    int code_ = 0;             // the first failure
    std::string types_;        // of elements and composites
    std::string lengthTypes_;  // the simple types that these use
    std::map<std::pair<std::string, std::string>, std::string> typeByElement_;  // name and lines
    std::map<XsdTypeEntry, std::string> typeOrEmptyByLengths_;
    std::map<XsdTypeEntry, std::string> typeByLengths_;
    std::set<std::string> typeNames_{"functionalgroup", "transactionset"};
};
