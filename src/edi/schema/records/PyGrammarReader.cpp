/*
 * Builds one transaction set in two phases: text is parsed into plain entries and records, and
 * schema nodes are then built from those. ParseFile finds the import first and reads the whole
 * records file into records_ before it goes on to the structure, so the building methods can look
 * up tags there. The parsers are recursive and hand a token that is already read down to the next
 * method. Steps return zero or an error code, and the first error ends the load.
 */
#include "edi/schema/records/PyGrammarReader.h"

#include <algorithm>

#include "edi/schema/SchemaLoaders.h"
#include "runtime/text/TextHelpers.h"

namespace {

// What the tag of a segment is called among its fields.
constexpr std::string_view kTagField = "BOTSID";

int ReadInt(SchemaTextReader& reader, std::string_view what, int& value) {
    std::string token;
    RETURN_IF_ERROR(reader.ReadRequired(what, token));
    value = StrToInt(token.c_str());
    return 0;
}

}  // namespace

// The set joins the load before anything is read, so a failure leaves it there, filled as far as
// the reader got.
int LoadPySchema(SchemaLoad& load) {
    return PyGrammarReader(load).Read(load.AddTransactionSet());
}

int PyGrammarReader::Read(SchemaTransactionSet& set) {
    ReadFileName(load_.Path(), set);
    // Needs the parts that ReadFileName sets: 850004010.py gives X12_00401_850, and
    // ORDERSD96AUN.py gives EFACT_D96A_ORDERS.
    set.name = set.specName + "_" + set.version + "_" + set.docType;
    StructureEntry root;
    RETURN_IF_ERROR(ParseFile(root));
    // The first segment encloses the message: the others stand beside it, not below.
    SchemaSegment& first = set.AddChild(std::make_unique<SchemaSegment>());
    RETURN_IF_ERROR(BuildSegment(root, first));
    for (const StructureEntry& entry : root.level) {
        RETURN_IF_ERROR(BuildNode(entry, set));
    }
    return 0;
}

void PyGrammarReader::ReadFileName(std::string_view path, SchemaTransactionSet& set) {
    const std::size_t slash = path.find_last_of("/\\");
    // A path with another ending, or a name of neither shape below, leaves the members of the set
    // as they were.
    if (!path.ends_with(".py")) {
        return;
    }
    const std::string_view name = slash == std::string_view::npos ? path : path.substr(slash + 1);
    // Twelve characters are nine digits and .py. The size is tested first, since begin() + 9 must
    // not lie behind the end of a shorter name.
    if (name.size() >= 12 && std::all_of(name.begin(), name.begin() + 9, IsAsciiDigit)) {
        set.specName = "X12";  // 850004010.py, 837005010X222.py
        set.docType = UpperCased(name.substr(0, 3));
        // Five digits from index 3, so 004010 is cut to 00401; what follows, such as X222, is not
        // used.
        set.version = UpperCased(name.substr(3, 5));
    } else if (name.size() >= 15) {
        // Fifteen characters are six for the type, four for the version, two more and .py. Their
        // content is not checked.
        set.specName = "EFACT";  // ORDERSD96AUN.py
        set.docType = UpperCased(name.substr(0, 6));
        set.version = UpperCased(name.substr(6, 4));
    }
}

// --- The structure ---

int PyGrammarReader::ParseFile(StructureEntry& root) {
    SchemaTextReader reader(load_.Owner());
    RETURN_IF_ERROR(reader.Open(load_.Path()));
    std::string token;
    // The reader only moves forward, so the import has to stand before the structure. The records
    // file gets a reader of its own, and this one keeps its place meanwhile.
    RETURN_IF_ERROR(FindImport(reader, token));
    RETURN_IF_ERROR(ReadRecordsFile(token));

    RETURN_IF_ERROR(reader.SkipPast("structure", "structure"));
    RETURN_IF_ERROR(reader.ReadExpected("="));
    RETURN_IF_ERROR(reader.ReadExpected("["));
    RETURN_IF_ERROR(reader.NextToken(token));
    // The outer list holds exactly one entry, the root, with at most one comma behind it.
    RETURN_IF_ERROR(ParseStructureEntry(reader, token, root));
    RETURN_IF_ERROR(reader.NextToken(token));
    if (token == ",") {
        RETURN_IF_ERROR(reader.NextToken(token));
    }
    return reader.Expect(token, "]");
}

// from records004010 import recorddefs
int PyGrammarReader::FindImport(SchemaTextReader& reader, std::string& module) {
    // Other imports are passed over: in "from a.b import c" the token after "from" is a.b, as a
    // dot belongs to a word. Without a records import the search fails at the end of the file.
    do {
        RETURN_IF_ERROR(reader.SkipPast("from", "records file name"));
        RETURN_IF_ERROR(reader.ReadRequired("import file name", module));
    } while (!module.starts_with("records"));
    return 0;
}

int PyGrammarReader::ParseLevel(SchemaTextReader& reader, std::vector<StructureEntry>& entries) {
    // Recursion follows the input, since a LEVEL leads through ParseStructureEntry and ParsePair
    // back here. The nesting is therefore checked before anything deeper is read.
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    RETURN_IF_ERROR(reader.ReadExpected("["));
    std::string token;
    RETURN_IF_ERROR(reader.NextToken(token));
    while (token != "]") {
        // Deeper levels grow the vector of the new entry and not this one, so the reference holds
        // during the call. At the end of the file the token is empty, which is rejected there and
        // ends the loop.
        RETURN_IF_ERROR(ParseStructureEntry(reader, token, entries.emplace_back()));
        RETURN_IF_ERROR(reader.ReadRequired(", or ]", token));
        if (token != "]") {
            // This may be the closing bracket, so a comma behind the last entry is accepted.
            RETURN_IF_ERROR(reader.NextToken(token));
        }
    }
    return 0;
}

int PyGrammarReader::ParseStructureEntry(SchemaTextReader& reader, std::string token,
                                         StructureEntry& entry) {
    // A first token other than a brace is taken as the first key.
    if (token == "{") {
        RETURN_IF_ERROR(reader.NextToken(token));
    }
    for (;;) {
        RETURN_IF_ERROR(reader.Require(token, "field name"));
        RETURN_IF_ERROR(reader.ReadExpected(":"));
        RETURN_IF_ERROR(ParsePair(reader, token, entry));
        RETURN_IF_ERROR(reader.NextToken(token));
        if (token == "}") {
            return 0;
        }
        RETURN_IF_ERROR(reader.Expect(token, ","));
        RETURN_IF_ERROR(reader.NextToken(token));
    }
}

// Keys match with or without quotes, since the tokens carry none. A key that is left out keeps its
// default, so an entry without MAX has 0.
int PyGrammarReader::ParsePair(SchemaTextReader& reader, std::string_view key,
                               StructureEntry& entry) {
    if (EqualsNoCase(key, "ID")) {
        return reader.ReadRequired("segment tag", entry.id);
    }
    if (EqualsNoCase(key, "MIN")) {
        return ReadInt(reader, "min occurs", entry.min);
    }
    if (EqualsNoCase(key, "MAX")) {
        return ReadInt(reader, "max occurs", entry.max);
    }
    // The value of any other key is then found where a comma should be.
    return EqualsNoCase(key, "LEVEL") ? ParseLevel(reader, entry.level) : 0;
}

// --- The records ---

int PyGrammarReader::ReadRecordsFile(std::string_view module) {
    const std::string& path = load_.Path();
    const std::size_t slash = path.find_last_of("/\\");
    // grammars/850004010.py with the module records004010 leads to grammars/records004010.py.
    std::string records = slash == std::string::npos ? "." : path.substr(0, slash);
    records = load_.FindFile(records.append("/").append(module).append(".py"));
    SchemaTextReader reader(load_.Owner());
    // The result of Fail is dropped, so the caller gets the code of Open.
    if (const int code = reader.Open(records); code != 0) {
        (void)load_.Fail(
            {"Failed to parse records file ", records, " : ", CodecErrorText(code, records)});
        return code;
    }
    return ParseRecordDefs(reader);
}

// recorddefs = { 'ST': [ ['BOTSID','M',3,'AN'], ... ], ... }
int PyGrammarReader::ParseRecordDefs(SchemaTextReader& reader) {
    RETURN_IF_ERROR(reader.SkipPast("recorddefs", "recorddefs"));
    RETURN_IF_ERROR(reader.ReadExpected("="));
    RETURN_IF_ERROR(reader.ReadExpected("{"));
    std::string tag;
    RETURN_IF_ERROR(reader.NextToken(tag));
    // An empty token, such as the one at the end of the file, ends the list as a closing brace
    // does.
    while (!tag.empty() && tag != "}") {
        RETURN_IF_ERROR(reader.ReadExpected(":"));
        RETURN_IF_ERROR(reader.ReadExpected("["));
        Record record;
        RETURN_IF_ERROR(ParseFields(reader, record.fields));
        records_.emplace(tag, std::move(record));  // the first record of a tag counts
        RETURN_IF_ERROR(reader.ReadRequired(", or }", tag));
        if (tag != "}") {
            RETURN_IF_ERROR(reader.Expect(tag, ","));
            RETURN_IF_ERROR(reader.NextToken(tag));
        }
    }
    return 0;
}

// Serves the fields of a record and the components of a composite alike; the caller has read the
// opening bracket, and the closing one is consumed here.
int PyGrammarReader::ParseFields(SchemaTextReader& reader, std::vector<Field>& fields) {
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    std::string token;
    RETURN_IF_ERROR(reader.NextToken(token));
    while (token != "]") {
        RETURN_IF_ERROR(ParseField(reader, token, fields.emplace_back()));
        RETURN_IF_ERROR(reader.ReadRequired(", or ]", token));
        if (token != "]") {
            RETURN_IF_ERROR(reader.Expect(token, ","));
            RETURN_IF_ERROR(reader.NextToken(token));
        }
    }
    return 0;
}

int PyGrammarReader::ParseField(SchemaTextReader& reader, std::string token, Field& field) {
    if (token == "[") {
        RETURN_IF_ERROR(reader.NextToken(token));
    }
    RETURN_IF_ERROR(reader.Require(token, "element name"));
    field.name = token;
    RETURN_IF_ERROR(reader.ReadExpected(","));
    RETURN_IF_ERROR(reader.ReadRequired("element usage", token));
    // ReadRequired has refused an empty token, so there is a first character. Only a capital M
    // makes the field mandatory.
    field.isMandatory = token[0] == 'M';
    RETURN_IF_ERROR(reader.ReadExpected(","));
    RETURN_IF_ERROR(reader.ReadRequired("element max length, '(' or '['", token));
    // The third item decides the kind. In ['C001','M',[['C001.01','M',3,'AN']]] it is a bracket:
    // ParseFields reads to the end of the inner list, and the last bracket closes the field
    // itself. Lengths and type keep their defaults then.
    if (token == "[") {
        RETURN_IF_ERROR(ParseFields(reader, field.fields));
        return reader.ReadExpected("]");
    }
    RETURN_IF_ERROR(ParseLengths(reader, token, field));
    RETURN_IF_ERROR(reader.ReadExpected(","));
    RETURN_IF_ERROR(reader.ReadRequired("element data type", token));
    field.dataType = ParseDataTypeName(token);
    return reader.ReadExpected("]");
}

// 35 or (4,9)
int PyGrammarReader::ParseLengths(SchemaTextReader& reader, const std::string& first,
                                  Field& field) {
    // 35 sets only the maximum and leaves the minimum at 1, while (4,9) sets both.
    if (first != "(") {
        field.maxLength = StrToInt(first.c_str());
        return 0;
    }
    RETURN_IF_ERROR(ReadInt(reader, "element min length", field.minLength));
    RETURN_IF_ERROR(reader.ReadExpected(","));
    RETURN_IF_ERROR(ReadInt(reader, "element max length", field.maxLength));
    return reader.ReadExpected(")");
}

// --- Building ---

int PyGrammarReader::BuildNode(const StructureEntry& entry, SchemaNode& parent) {
    // {ID:'N1',MIN:0,MAX:200,LEVEL:[...]} becomes a loop of 0 to 200 whose first child is the
    // segment N1 itself. An empty LEVEL counts as none.
    if (entry.level.empty()) {
        return BuildSegment(entry, parent.AddChild(std::make_unique<SchemaSegment>()));
    }
    SchemaLoop& loop = parent.AddChild(std::make_unique<SchemaLoop>());
    SchemaSegment& first = loop.AddChild(std::make_unique<SchemaSegment>());
    RETURN_IF_ERROR(BuildSegment(entry, first));
    // BuildSegment has just copied the bounds of the entry, which belong to the loop here, so they
    // are overwritten after that call.
    first.minOccurs = 1;
    first.maxOccurs = 1;
    RETURN_IF_ERROR(load_.CountNode(entry.id.size()));
    loop.name = names_.Make(entry.id + "Loop", true);
    loop.minOccurs = entry.min;
    loop.maxOccurs = entry.max;
    for (const StructureEntry& child : entry.level) {
        RETURN_IF_ERROR(BuildNode(child, loop));
    }
    return 0;
}

int PyGrammarReader::BuildSegment(const StructureEntry& entry, SchemaSegment& segment) {
    const auto found = records_.find(entry.id);
    if (found == records_.end()) {
        return load_.Fail({"Could not find segment ", entry.id});
    }
    RETURN_IF_ERROR(load_.CountNode(entry.id.size()));
    segment.tag = entry.id;
    segment.name = names_.Make(entry.id, false);
    segment.minOccurs = entry.min;
    segment.maxOccurs = entry.max;
    Record& record = found->second;
    // The elements are built once for a tag and shared by its segments. The member is set only
    // when the whole list has succeeded.
    if (record.built == nullptr) {
        std::vector<SchemaElement> elements;
        elements.reserve(record.fields.size());
        for (const Field& field : record.fields) {
            if (field.name != kTagField) {
                RETURN_IF_ERROR(BuildElement(field, elements.emplace_back()));
            }
        }
        record.built = MakeSharedElements(std::move(elements));
    }
    segment.ShareElements(record.built);
    return 0;
}

int PyGrammarReader::BuildElement(const Field& field, SchemaElement& element) {
    // The simple part comes first, since the names of the components are made from element.id.
    RETURN_IF_ERROR(BuildSimpleElement(field, element));
    if (field.fields.empty()) {
        return 0;
    }
    element.kind = SchemaElementKind::Composite;
    element.components.reserve(field.fields.size());
    for (const Field& part : field.fields) {
        SchemaElement& component = element.components.emplace_back();
        RETURN_IF_ERROR(BuildSimpleElement(part, component));
        // Replaces the id that came from the field name. The component is already in the list when
        // the count is taken, so the first one gets position 1.
        component.id = MakePositionName(element.id, element.ComponentCount());
    }
    return 0;
}

int PyGrammarReader::BuildSimpleElement(const Field& field, SchemaElement& element) {
    RETURN_IF_ERROR(load_.CountObjects(1, field.name.size()));
    element.id = field.name;
    // A name such as A#1 becomes A_1.
    std::replace(element.id.begin(), element.id.end(), '#', '_');
    element.minOccurs = field.isMandatory ? 1 : 0;
    element.minLength = field.minLength;
    element.maxLength = field.maxLength;
    element.dataType = field.dataType;
    return 0;
}
