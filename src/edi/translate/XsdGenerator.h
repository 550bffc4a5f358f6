// The XML Schema of the XML form of EDI, for the transaction sets that a translator has loaded.
//
// Elements and composites become global types under their own names, made from the first one of
// each name: dictionaries define them once, and schemas repeat that at every use. Loops and
// segments are described where they stand. Choices are left out.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "edi/engine/standards/EdiStandard.h"
#include "edi/schema/SchemaSet.h"

class RenamingRules;

// What the translator does to documents. All is borrowed.
struct XsdSettings {
    const EdiStandard& standard;  // of the EDI side
    std::string_view namespaceUri;
    bool useSchemaId = false;
    bool includeFooters = true;
    const RenamingRules* rules = nullptr;  // null for none
};

// The limits of a value's length.
struct XsdTypeEntry {
    // Limits that make no sense count as missing.
    XsdTypeEntry(int minimum, int maximum);

    int minLength;
    int maxLength;  // -1 for none

    bool IsPlain() const { return minLength == 0 && maxLength == -1; }
    std::string TypeName() const;
    auto operator<=>(const XsdTypeEntry&) const = default;
};

// Serves one schema.
class XsdGenerator {
public:
    explicit XsdGenerator(const XsdSettings& settings) : settings_(settings) {}

    // Appends the text, which has no line end after its last line.
    [[nodiscard]] int Generate(const SchemaSet& schemas, ByteString& out);

private:
    // The lines of what stands side by side, without those whose name an earlier one has: a schema
    // may not define one name twice in the same place.
    struct Content {
        std::string lines;
        std::set<std::string> names;
        bool hasRepeatedNames = false;

        bool Claim(const std::string& name);
        void AppendTo(std::string& out, int indent) const;
    };

    void AddEnvelopes(std::string& out);
    void AddHeader(const SchemaSegment& header, int indent, std::string& out);
    void AddTrailer(Envelope which, int indent, std::string& out);
    void AddTransactionSets(const SchemaSet& schemas, std::string& out);
    void AddTransactionSet(const SchemaTransactionSet& set, const std::string& typeName,
                           std::string& out);

    Content DescribeChildren(const SchemaNode& parent, int first, int indent);
    void AddLoop(const SchemaNode& loop, int indent, Content& out);
    void AddSegment(const SchemaSegment& segment, int minOccurs, int indent, Content& out);

    // Of a segment, or of a composite with that name.
    Content DescribeElements(const std::vector<SchemaElement>& elements, std::string_view composite,
                             int indent);
    std::string ElementName(const SchemaElement& element, std::string_view composite, int position);
    // These two define the type when it is first asked for.
    const std::string& TypeOf(const SchemaElement& element, const std::string& name);
    std::string LengthType(const XsdTypeEntry& lengths);

    std::string MakeTypeName(const std::string& wanted);
    std::string XmlName(std::string_view name, char prefix);
    std::string Escaped(std::string_view text);

    void Note(int code) { code_ = code_ != 0 ? code_ : code; }

    const XsdSettings& settings_;
    int code_ = 0;             // the first failure
    std::string types_;        // of elements and composites
    std::string lengthTypes_;  // the simple types that these use
    std::map<std::pair<std::string, SchemaElementKind>, std::string> typeByElement_;
    std::map<XsdTypeEntry, std::string> typeByLengths_;
    std::set<std::string> typeNames_{"functionalgroup", "transactionset"};
};
